// The downlink's two tests for tones and music, which a noise estimate would take for noise.
#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/vectors.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;

namespace {

// Steady peaks. Correlations are Q15.
constexpr int32_t kCorrelationKeepQ15 = 29491;  // 0.9
// Keep and take add up to 32767, so a smoothed correlation can't leave Q15 and the sum of the two
// products fits 32 bits.
constexpr int32_t kCorrelationTakeQ15 = 3276;
constexpr int16_t kSteadyCorrelationQ15[2] = {30000, 29491};  // by band index
constexpr int16_t kSureCorrelationQ15 = q15(0.95);
constexpr int32_t kThresholdStepQ15 = q15(0.1);
// The run must be longer than this, so the 16th steady frame in a row is the first to count as a
// tone.
constexpr int kRunFramesOfTone = 15;
constexpr int16_t kHoldFrames = 10;
constexpr int kSteadyFramesOfTone = 36;  // of the last 40

// Steep lines.
constexpr int32_t kSteadyMagnitudeKeepQ15 = q15(0.95);
constexpr int32_t kSteepStepAt8k = 786432;  // a band magnitude; doubles with the rate, as magnitudes do
constexpr int kMostSteepFlanks = 2;

// Turns the division by a valley distance into a multiplication. Entry 0 stays 0 and isn't used,
// since valleys never coincide; entry 1 would be 32768 and saturates to 32767; entry 3 is 10923.
constexpr std::array<int16_t, kAnrTonalBands> reciprocals_q15()
{
    std::array<int16_t, kAnrTonalBands> table{};
    for (size_t k = 1; k < table.size(); ++k) {
        table[k] = sat16(constmath::round(32768.0 / static_cast<double>(k)));
    }
    return table;
}

// sum(a b)^2 / (sum(a^2) sum(b^2)); 0 for opposite shapes. Without the square, any two
// humps would pass for alike, and noise for a tone.
int16_t correlation_of(const int16_t* a, const int16_t* b, int n)
{
    int64_t ab = 0;
    int64_t aa = 0;
    int64_t bb = 0;
    for (int i = 0; i < n; ++i) {
        ab += a[i] * b[i];
        aa += a[i] * a[i];
        bb += b[i] * b[i];
    }
    // Both energies are shifted by the same amount so that their product fits 64 bits. The
    // product's root then has the scale of ab >> shift, and the shift cancels in the quotient.
    const int shift = std::max(32 - headroom64(std::max(aa, bb)), 0);
    const int32_t norm = sqrt64((aa >> shift) * (bb >> shift));
    // A span without any peak, in either frame, has a norm of 0 and counts as unlike.
    if (ab <= 0 || norm == 0) {
        return 0;
    }
    // Equal shapes give a quotient of 1, or 32768, which saturates. Squaring then widens the gap
    // between good and perfect matches: a cosine of 0.95 becomes 0.9025.
    const int16_t cosine_q15 = sat16(divide_q(sat32(ab >> shift), norm, 15));
    return mul_round_q15(cosine_q15, cosine_q15);
}

}  // namespace

// A constexpr variable has internal linkage by default. This earlier extern declaration gives the
// table its external C name, so it must stay ahead of the definition.
extern "C" TALKWELL_API const std::array<int16_t, kAnrTonalBands> zelvo_anr_MinDisTab;
constexpr std::array<int16_t, kAnrTonalBands> zelvo_anr_MinDisTab = reciprocals_q15();

// Fills `valleys` in rising order with the bands that lie strictly below their neighbours and
// returns how many there are. An end band has only one neighbour to beat, and a flat stretch has
// no valley. Two adjacent bands can't both qualify, so valleys are at least two apart.
int32_t ANR_TonalDet_MiniFreqEnerg(AnrTonalState* tonal, const int32_t* magnitude, int16_t* valleys)
{
    int16_t* const log2_q10 = tonal->log2Q10;
    for (int b = 0; b < kAnrTonalBands; ++b) {
        // The sum with the previous frame evens out flicker before the logarithm. lastMagnitude
        // may only be overwritten after this.
        log2_q10[b] = static_cast<int16_t>(AudioCommonLog2(add32(magnitude[b], tonal->lastMagnitude[b])) >> 5);
        tonal->lastMagnitude[b] = magnitude[b];
    }
    int32_t count = 0;
    for (int b = 0; b < kAnrTonalBands; ++b) {
        if ((b == 0 || log2_q10[b] < log2_q10[b - 1]) && (b == kAnrTonalBands - 1 || log2_q10[b] < log2_q10[b + 1])) {
            valleys[count++] = static_cast<int16_t>(b);
        }
    }
    return count;
}

// Measures how far each band rises above the straight line between the two valleys around it, then
// compares that hump with the same bands of the previous frame. Bands outside the outermost
// valleys keep 0, and so does everything when there are fewer than two valleys.
void ANR_TonalDet_EnergDev_Relation(const AnrTonalState* tonal, const int16_t* valleys, int32_t valley_count,
                                    int16_t* peaks_q10, int16_t* correlation_q15)
{
    std::fill_n(peaks_q10, kAnrTonalBands, int16_t{0});
    std::fill_n(correlation_q15, kAnrTonalBands, int16_t{0});
    for (int32_t i = 0; i + 1 < valley_count; ++i) {
        const int first = valleys[i];
        const int width = valleys[i + 1] - first;
        const int16_t* const log2_q10 = tonal->log2Q10 + first;
        for (int j = 1; j < width; ++j) {
            // With valleys at 1000 and 1400, four bands apart, the line at j = 1 is 1000 + 400 *
            // 8192 / 32768 = 1100. A band at 2100 there gets a peak of 1000.
            const int32_t line_q10 =
                log2_q10[0] + scale_round_q15((log2_q10[width] - log2_q10[0]) * j, zelvo_anr_MinDisTab[width]);
            peaks_q10[first + j] = sat16(log2_q10[j] - line_q10);
        }
        // One score serves the whole hump, including its left valley, whose own peak is 0. The
        // right valley belongs to the next hump.
        std::fill_n(correlation_q15 + first, width,
                    correlation_of(peaks_q10 + first, tonal->lastPeaksQ10 + first, width));
    }
}

// Returns the sum over the bands, which the caller holds against a moving threshold, and reports
// the largest value for the tests of a single strong peak.
int32_t ANR_EngerDev_Smooth(int16_t* smoothed_q15, const int16_t* correlation_q15, int16_t* largest_q15)
{
    for (int b = 0; b < kAnrTonalBands; ++b) {
        smoothed_q15[b] =
            sat16(shr_round32(smoothed_q15[b] * kCorrelationKeepQ15 + correlation_q15[b] * kCorrelationTakeQ15, 15));
    }
    *largest_q15 = *std::max_element(smoothed_q15, smoothed_q15 + kAnrTonalBands);
    return Zelvo_ANR_vecSum32Int16(smoothed_q15, kAnrTonalBands);
}

int16_t ANR_LongVoiceJudge(AnrTonalState* tonal, int16_t steady)
{
    // The saturating add keeps an endless tone from wrapping the count to a negative number.
    tonal->runFrames = steady != 0 ? add16(tonal->runFrames, 1) : int16_t{0};
    if (tonal->runFrames > kRunFramesOfTone) {
        tonal->holdFrames = kHoldFrames;
        return 1;
    }
    // After a long run, ten more frames pass as tone, which bridges short breaks.
    if (tonal->holdFrames > 0) {
        --tonal->holdFrames;
        return 1;
    }
    // The history holds its own flags, set from the largest correlation alone, so a tone with gaps
    // can pass here although no run of `steady` was long enough.
    return std::ranges::count(tonal->steadyHistory, 1) > kSteadyFramesOfTone ? 1 : 0;
}

int16_t Zelvo_ANR_TonalStabDet(AnrTonalState* tonal, const int32_t* magnitude, int16_t band_index, void* /*work*/)
{
    int16_t valleys[kAnrTonalBands / 2];
    int16_t peaks_q10[kAnrTonalBands];
    int16_t correlation_q15[kAnrTonalBands];
    const int32_t valley_count = ANR_TonalDet_MiniFreqEnerg(tonal, magnitude, valleys);
    ANR_TonalDet_EnergDev_Relation(tonal, valleys, valley_count, peaks_q10, correlation_q15);
    // Has to follow the comparison above, which still needs the previous frame's peaks.
    std::ranges::copy(peaks_q10, tonal->lastPeaksQ10);

    int16_t largest_q15 = 0;
    int32_t sum_q15 = 0;
    // The first frame has no predecessor to compare with, so it only stores its peaks and leaves
    // the sum at 0. Later, the shift moves the history down by one and returns its last slot,
    // where the newest flag goes.
    if (tonal->started != 0) {
        sum_q15 = ANR_EngerDev_Smooth(tonal->correlationQ15, correlation_q15, &largest_q15);
        *std::shift_left(std::begin(tonal->steadyHistory), std::end(tonal->steadyHistory), 1) =
            largest_q15 > kSteadyCorrelationQ15[band_index != 0] ? 1 : 0;
    }
    tonal->started = 1;

    // Once the sum is high, less keeps it a tone.
    const int32_t step_q15 = sum_q15 > tonal->referenceQ15 ? -kThresholdStepQ15 : kThresholdStepQ15;
    // The threshold moves by 0.1 a frame and stays between its two limits, so one odd frame hardly
    // shifts it.
    tonal->thresholdQ15 =
        std::clamp(tonal->thresholdQ15 + step_q15, tonal->lowestThresholdQ15, tonal->highestThresholdQ15);
    const bool steady = largest_q15 > kSureCorrelationQ15 || sum_q15 > tonal->thresholdQ15;
    tonal->tonal = static_cast<int8_t>(ANR_LongVoiceJudge(tonal, steady));
    return tonal->tonal;
}

// Counts the places where the present frame crosses the mean of the smoothed spectrum and the
// smoothed spectrum is steep as well. A flickering peak fails the second condition.
int16_t Zelvo_ANR_MusicCheck(AudioAnrState* state)
{
    const int32_t* const now = state->magnitude;
    int32_t* const steady = state->steadyMagnitude;
    int32_t mean = 0;
    for (int b = 0; b < kAnrTonalBands; ++b) {
        steady[b] = smooth_q15(steady[b], now[b], kSteadyMagnitudeKeepQ15);
        // Dividing before adding keeps the sum within 32 bits, at the cost of each band's
        // remainder.
        mean += steady[b] / kAnrTonalBands;
    }
    const auto steep = [&](int b) {
        return abs32(sub32(steady[b], steady[b + 1])) > shl32(kSteepStepAt8k, state->rateIndex);
    };
    int flanks = 0;
    // A single line crosses the mean once on its way up and once on its way down. More than two
    // flanks therefore need a second line. The range of b keeps b - 1 and b + 1 inside the bands.
    for (int b = 2; b < kAnrTonalBands - 1; ++b) {
        flanks += now[b] > mean && mean > now[b + 1] && steep(b - 1);
        flanks += now[b] < mean && mean < now[b + 1] && steep(b);
    }
    return flanks > kMostSteepFlanks ? 1 : 0;
}
