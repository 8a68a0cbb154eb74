/*
 * Finds the source angle of a frame by steering over whole degrees. Process copies the spectra
 * into the state, matches the microphones' levels, renews the smoothed correlation of each pair,
 * splines it to fiftieths of a sample and picks the angle at which the pairs' curves sum highest.
 * Init must run first, since it sets the sizes and the angle-to-point tables that later frames
 * only read. What lasts between frames lies in DoaState, while DoaWork carries curves and scratch
 * from one stage to the next.
 */
#include "algo/multimic_float/beamformer/direction.h"

#include <algorithm>
#include <cstring>

#include "algo/common/constmath.h"
#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/common/float/lanes.h"
#include "algo/multimic_float/beamformer/beamformer.h"

using namespace mic_array;

namespace {

constexpr int kRateHz = 16000;
constexpr float kSpeedOfSound = 342.0f;  // m/s
constexpr float kPointsPerMetre = kRateHz * kPointsPerLag / kSpeedOfSound;

constexpr float kFirstMicWeight = 0.15f;
constexpr float kMicWeightMemory = 0.9f;
constexpr float kMicWeightGrowth = 0.1f;     // of one microphone, per frame
constexpr float kFadedMicWeight = 1.0e-20f;  // counts as 0, before it slows every product down
constexpr float kFirstMagnitude = 0.1f;
constexpr float kMagnitudeMemory = 0.97f;
constexpr float kLeastMagnitude = 1.0e-10f;
constexpr float kLeastSquaredProduct = 1.0e-6f;
constexpr float kLagMemory = 0.75f;
constexpr int kLowestHz = 1000;  // that is correlated
constexpr int kHighestHz = 6000;

// The count of frames never comes back to 1.
constexpr uint16_t kLastFrame = 65529;
constexpr uint16_t kFrameAfterLast = 10;

// The pairs come as (0, 2), (0, 3), (1, 3), (1, 4), ...
constexpr int first_mic_of(int pair)
{
    return pair / 2;
}

constexpr int second_mic_of(int pair)
{
    return pair / 2 + 2 + pair % 2;
}

constexpr std::array<float, 360> cosines()
{
    std::array<float, 360> table{};
    for (int degrees = 0; degrees < 360; ++degrees) {
        table[degrees] = static_cast<float>(constmath::cos_turn(degrees, 360));
    }
    return table;
}
constexpr std::array<float, 360> kCosine = cosines();

// Where a source at `angle` puts the peak of two microphones; not yet a whole number.
constexpr float peak_point(float distance_m, int angle, int lag_count)
{
    // With 18 lags the middle is 451. At 180 degrees, microphones 0.105 m apart give 451 - 245.6 =
    // 205.4.
    return distance_m * kCosine[angle] * kPointsPerMetre + static_cast<float>(lag_count * kPointsPerLag / 2 + 1);
}

// Many angles and pairs share a point, so points are marked first and then gathered once each, in
// ascending order. My_spline evaluates just these, which is enough because pointOfAngle refers to
// no others.
void lay_out_points(DoaState& state, float spacing_m)
{
    bool needed[kPoints] = {};
    for (int pair = 0; pair < state.pairCount; ++pair) {
        const float distance_m = static_cast<float>(second_mic_of(pair) - first_mic_of(pair)) * spacing_m;
        for (int angle = 1; angle <= kAngles; ++angle) {
            const int point = std::clamp(fix::to_int32(peak_point(distance_m, angle, state.lagCount)), 0, kPoints - 1);
            state.pointOfAngle[pair][angle - 1] = static_cast<int16_t>(point);
            needed[point] = true;
        }
    }
    for (int16_t point = 0; point < kPoints; ++point) {
        if (needed[point]) {
            state.points[state.pointCount++] = point;
        }
    }
}

FloatX4 magnitude4(const float* spectrum)
{
    const ComplexX4 x = load_complex4(spectrum);
    return root4(x.re * x.re + x.im * x.im);
}

void correlate(const DoaState& state, int pair, DoaWork& work)
{
    // Bins outside the band must be zero for the inverse transform, and the buffer still holds the
    // last pair's result, as the transform runs in place.
    std::fill_n(work.correlation, state.fftLength + 2, 0.0f);
    for (int k = state.firstBin; k < state.endBin; k += 4) {
        const ComplexX4 a = load_complex4(state.spectra[first_mic_of(pair)] + 2 * k);
        const ComplexX4 b = load_complex4(state.spectra[second_mic_of(pair)] + 2 * k);
        const FloatX4 re = a.re * b.re + a.im * b.im;
        const FloatX4 im = a.im * b.re - a.re * b.im;
        // Dividing by the product's own magnitude leaves only its phase. The floor holds
        // near-silent bins down: a product of 0.0001 is scaled by 1000 to 0.1, not to 1, and a
        // zero stays zero.
        const FloatX4 scale = reciprocal_root4(max4(re * re + im * im, splat4(kLeastSquaredProduct)));
        store_complex4(work.correlation + 2 * k, {scale * re, scale * im});
    }
    AudioVqeVoiceCommonIFFTFloat(work.correlation, work.correlation, state.fftLength, work.fftWork);
}

// The second derivative at each value. Without a knot at the second and the last but one,
// it is the plain second difference there, and runs straight on to the ends.
void find_bends(const float* y, int count, float* bend)
{
    const int last = count - 1;
    const auto difference = [y](int i) { return y[i - 1] - 2.0f * y[i] + y[i + 1]; };
    // Three values give one parabola with a constant bend, two a straight line with none.
    if (count < 4) {
        std::fill_n(bend, count, count == 3 ? difference(1) : 0.0f);
        return;
    }
    // Between them: bend[i - 1] + 4 bend[i] + bend[i + 1] = 6 difference(i).
    float coupling[kMostLags] = {};
    // Both inner ends are known beforehand, so coupling[1] stays 0 and the elimination starts
    // cleanly at 2. Its divisors stay above 3.7, so no pivoting is needed.
    bend[1] = difference(1);
    bend[last - 1] = difference(last - 1);
    for (int i = 2; i < last - 1; ++i) {
        coupling[i] = 1.0f / (4.0f - coupling[i - 1]);
        bend[i] = (6.0f * difference(i) - bend[i - 1]) * coupling[i];
    }
    // Back substitution runs downwards because each bend needs the finished one to its right,
    // beginning with the known bend[last - 1].
    for (int i = last - 2; i >= 2; --i) {
        bend[i] -= coupling[i] * bend[i + 1];
    }
    bend[0] = 2.0f * bend[1] - bend[2];
    bend[last] = 2.0f * bend[last - 1] - bend[last - 2];
}

}  // namespace

extern "C" {

int32_t Zelvo_QEL_TV_DOA_Init(DoaState* state, int16_t mic_count, int16_t mode, int16_t fft_length, float spacing_m)
{
    // Later steps rely on the zeros: lay_out_points appends from pointCount 0, and frame 0 makes
    // the first processed frame number 1.
    std::memset(state, 0, sizeof(*state));
    state->bins = static_cast<int16_t>(fft_length / 2);
    state->fftLength = fft_length;
    state->micCount = mic_count;
    state->mode = mode;
    if (!known_mic_count(mic_count)) {
        return kBeamformBadMicCount;
    }
    std::ranges::fill(state->micWeight, kFirstMicWeight);
    for (auto& magnitude : state->magnitude) {
        std::ranges::fill(magnitude, kFirstMagnitude);
    }
    state->firstBin = static_cast<int16_t>(fft_length * kLowestHz / kRateHz);
    state->endBin = static_cast<int16_t>(fft_length * kHighestHz / kRateHz);
    state->pairCount = static_cast<int16_t>(2 * mic_count - 5);
    const int longest_delay = fix::to_int32(static_cast<float>(mic_count - 1) * spacing_m * kRateHz / kSpeedOfSound);
    // The count is even, from 2 to 20, and has one more negative lag than positive ones. A longest
    // delay of 8 samples gives 18 lags, -9 to 8.
    state->lagCount = static_cast<int16_t>(2 * std::clamp(longest_delay, 0, kMostLags / 2 - 1) + 2);
    lay_out_points(*state, spacing_m);
    return 0;
}

// From a mean of all, the common level passes to the microphone before the middle.
void MicCalibration(DoaState* state, DoaWork* work)
{
    // Borrows the transform's scratch for the common level, which is used up before correlate
    // overwrites it.
    float* const common = work->fftWork;
    std::fill_n(common, state->bins, 0.0f);
    for (int mic = 0; mic < state->micCount; ++mic) {
        const float kept = state->micWeight[mic] > kFadedMicWeight ? kMicWeightMemory * state->micWeight[mic] : 0.0f;
        // The favoured weight tends to 1, as 0.9 * 1 + 0.1 = 1, while the others fade to 0 in
        // about 420 frames. With six microphones the weights sum to 0.91 in the first frame.
        const float weight = state->micWeight[mic] = mic == state->micCount / 2 - 1 ? kept + kMicWeightGrowth : kept;
        for (int k = 0; k < state->bins; k += 4) {
            const FloatX4 now = magnitude4(state->spectra[mic] + 2 * k);
            const FloatX4 smoothed = now + kMagnitudeMemory * (load4(state->magnitude[mic] + k) - now);
            store4(state->magnitude[mic] + k, smoothed);
            store4(common + k, load4(common + k) + weight * smoothed);
        }
    }
    // A second pass, because the common level is complete only after the last microphone. The gain
    // is real and not negative, so the phases, which carry the delays, stay as they are.
    for (int mic = 0; mic < state->micCount; ++mic) {
        for (int k = 0; k < state->bins; k += 4) {
            const FloatX4 own = max4(load4(state->magnitude[mic] + k), splat4(kLeastMagnitude));
            const FloatX4 gain = divide4(load4(common + k), own);
            const ComplexX4 x = load_complex4(state->spectra[mic] + 2 * k);
            store_complex4(state->spectra[mic] + 2 * k, {gain * x.re, gain * x.im});
        }
    }
}

void GetGccPHAT(DoaState* state, int32_t places, DoaWork* work)
{
    // Even pairs are two places apart and odd ones three, so places 2 takes pairs 0, 2, 4 and 6 of
    // six microphones, and places 3 takes 1, 3 and 5.
    for (int pair = places - 2; pair < state->pairCount; pair += 2) {
        correlate(*state, pair, *work);
        for (int i = 0; i < state->lagCount; ++i) {
            const int lag = i - state->lagCount / 2;
            // The inverse transform is circular and puts negative lags at its end: lag -9 of 512
            // is read at 503.
            const float now = work->correlation[lag < 0 ? state->fftLength + lag : lag];
            float& smoothed = state->lags[pair][i];
            // The first frame is taken whole, since blending it with the zeroed lags would shrink
            // it to a quarter.
            smoothed = state->frame == 1 ? now : (1.0f - kLagMemory) * now + kLagMemory * smoothed;
        }
    }
}

void getGCCFunction(DoaState* state, DoaWork* work)
{
    GetGccPHAT(state, 2, work);
    GetGccPHAT(state, 3, work);
}

// Needs room for 4 * (count - 1) floats. The values 0, 1, 4, 9 have a bend of 2 throughout, so the
// second piece becomes x * x + 2 * x + 1, which runs from 1 to 4.
void splinepp(const float* values, int32_t count, float* coefficients)
{
    float bend[kMostLags];
    find_bends(values, count, bend);
    const int pieces = count - 1;
    for (int i = 0; i < pieces; ++i) {
        coefficients[i] = (bend[i + 1] - bend[i]) / 6.0f;
        coefficients[pieces + i] = 0.5f * bend[i];
        coefficients[2 * pieces + i] = values[i + 1] - values[i] - (2.0f * bend[i] + bend[i + 1]) / 6.0f;
        coefficients[3 * pieces + i] = values[i];
    }
}

void My_spline(const DoaState* state, const float* lags, float* curve)
{
    float coefficients[4 * (kMostLags - 1)];
    splinepp(lags, state->lagCount, coefficients);
    const int pieces = state->lagCount - 1;
    for (int i = 0; i < state->pointCount; ++i) {
        const int point = state->points[i];
        // Points beyond the last lag continue the last cubic. With 2 lags, point 51 is read from
        // piece 0 at x = 1.02.
        const int piece = std::min(point / kPointsPerLag, pieces - 1);
        const float x = static_cast<float>(point - piece * kPointsPerLag) * (1.0f / kPointsPerLag);
        const float* const c = coefficients + piece;
        curve[point] = ((c[0] * x + c[pieces]) * x + c[2 * pieces]) * x + c[3 * pieces];
    }
}

// Takes angles from 1 to 180 and reads this frame's curves, so My_spline must have filled them for
// every pair.
float zelvo_qel_tv_doa_FindSumGcc(const DoaState* state, const DoaWork* work, int32_t angle)
{
    float power = 0.0f;
    for (int pair = 0; pair < state->pairCount; ++pair) {
        power += work->curves[pair][state->pointOfAngle[pair][angle - 1]];
    }
    return power;
}

// The added 1 turns an index into degrees. Equal values go to the smallest angle, so a flat curve
// answers 1, as does a count of 0 or less.
int16_t findMaxSRP(const float* power, int32_t count)
{
    return static_cast<int16_t>(1 + (std::max_element(power, power + std::max(count, 0)) - power));
}

int16_t zelvo_qel_tv_doa_Srp(const DoaState* state, DoaWork* work)
{
    for (int pair = 0; pair < state->pairCount; ++pair) {
        My_spline(state, state->lags[pair], work->curves[pair]);
    }
    float power[kAngles];
    for (int angle = 1; angle <= kAngles; ++angle) {
        power[angle - 1] = zelvo_qel_tv_doa_FindSumGcc(state, work, angle);
    }
    return findMaxSRP(power, kAngles);
}

int16_t zelvo_qel_tv_doa_EstiDOA(DoaState* state, DoaWork* work)
{
    getGCCFunction(state, work);
    state->angle = zelvo_qel_tv_doa_Srp(state, work);
    return state->angle;
}

int32_t Zelvo_qel_tv_doa_Process(DoaState* state, const float* const* spectra, int16_t* angle, DoaWork* work)
{
    // A refused call leaves both the frame count and *angle untouched.
    if (state->micCount < 1 || state->micCount > kMostMics) {
        return kBeamformBadMicCount;
    }
    state->frame = state->frame < kLastFrame ? static_cast<uint16_t>(state->frame + 1) : kFrameAfterLast;
    for (int mic = 0; mic < state->micCount; ++mic) {
        std::copy_n(spectra[mic], state->fftLength, state->spectra[mic]);
    }
    // Calibration rewrites the state's copy of the spectra, so it comes after the copying and
    // before the correlation. The caller's spectra are not changed.
    MicCalibration(state, work);
    *angle = zelvo_qel_tv_doa_EstiDOA(state, work);
    return 0;
}

}  // extern "C"

// ---- For hosts: nothing in the library calls these ----

namespace {

constexpr std::array<int32_t, 281> points_of_six_at_35_mm()
{
    bool needed[kPoints] = {};
    for (int angle = 1; angle <= kAngles; ++angle) {
        // Two and three places of 35 mm. The 18 lags follow from 5 * 0.035 m, or 8.19 samples.
        for (const float distance_m : {0.07f, 0.105f}) {
            needed[static_cast<int>(peak_point(distance_m, angle, 18))] = true;
        }
    }
    // The size must match exactly: one point more would write out of bounds, which fails during
    // constant evaluation, and one fewer would leave a 0 at the end, which the assertion on back()
    // catches.
    std::array<int32_t, 281> points{};
    size_t count = 0;
    for (int point = 0; point < kPoints; ++point) {
        if (needed[point]) {
            points[count++] = point;
        }
    }
    return points;
}

}  // namespace

extern "C" {

// The extern declarations in the header give these tables external linkage, which constexpr alone
// would not.
constexpr std::array<float, 360> g_zelvoQelTVDoaCosAlpha = kCosine;
constexpr std::array<int32_t, 281> g_zelvoGccSplineMask = points_of_six_at_35_mm();
static_assert(g_zelvoGccSplineMask.front() == 205 && g_zelvoGccSplineMask.back() == 696);

// After Process this reads the level-matched spectrum, not the one the caller passed in. It writes
// four values at a time, so magnitude needs room for all bins.
void zelvo_qel_tv_doa_GetMicDataMag(const DoaState* state, float* magnitude)
{
    for (int k = 0; k < state->bins; k += 4) {
        store4(magnitude + k, magnitude4(state->spectra[0] + 2 * k));
    }
}

}  // extern "C"
