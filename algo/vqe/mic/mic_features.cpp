// Levels of the microphones and the far end, and how periodic the voice is.
#include <algorithm>
#include <cmath>

#include "algo/common/fixed/fixmath.h"
#include "algo/common/float/floatmath.h"
#include "algo/vqe/mic/mic_state.h"

namespace {

using State = AudioVqeMcState;

// The share of a level that a frame keeps.
constexpr float kRiseKept = 0.6f;
// A fall keeps more of the old level than a rise does, so a level climbs quickly and sinks slowly.
constexpr float kFallKept = 0.9f;
constexpr float kBandKept = 0.6f;

constexpr int32_t kFarQuietestDb = q15_db(-60);
constexpr int32_t kFarActiveDb = q15_db(-50);
// At 16 ms a frame this is 240 ms.
constexpr int kFarHoldFrames = 15;

constexpr int32_t kNoiseLikeQ15 = 6553;     // periodicity 0.2
constexpr int32_t kPeriodicQ15 = 8192;      // 0.25
constexpr int32_t kLeastPitchEnergy = 200;  // of samples / 64

int32_t approach(int32_t from, int32_t to, float kept)
{
    // One step from -60 to -20 dB with 0.6 kept gives -20 - 40 * 0.6 = -44 dB. The same distance
    // down with 0.9 kept gives -60 + 40 * 0.9 = -24 dB.
    return fix::to_int32(static_cast<float>(to) + static_cast<float>(from - to) * kept);
}

void follow_far_end(State& state, const float* frame)
{
    // A null frame is measured as zeros, so a missing reference counts as silence.
    float copy[kMcFrame] = {};
    if (frame != nullptr) {
        std::copy_n(frame, kMcFrame, copy);
    }
    const int32_t level = fix::to_int32(AudioVqeMcCalcRMS(kMcFrame, copy));
    int32_t& smooth = state.farLevel;
    smooth = std::max(approach(smooth, level, smooth < level ? kRiseKept : kFallKept), kFarQuietestDb);
    const int change = level > kFarActiveDb || smooth > kFarActiveDb ? 1 : -1;
    // One loud frame is enough to make the count positive. After a long loud stretch it takes 15
    // frames below both limits to get back to 0.
    state.farFrames = static_cast<int16_t>(std::clamp(state.farFrames + change, 0, kFarHoldFrames));
}

void measure_bands(State& state, int mic, const float* spectrum)
{
    constexpr int kFirst = 7;  // float of the lowest band
    // fftSize must lie between 1 and 16000, or one of these two divisions is by zero. With 512,
    // bin_hz is 31 and width is 64, so the lowest band covers floats 7 to 70.
    const int32_t bin_hz = 16000 / state.fftSize;
    const int32_t width = 2000 / bin_hz;
    for (int band = 0; band < kMcBands; ++band) {
        const float level = AudioVqeMcCalcEnergy(width, spectrum + kFirst + band * width);
        state.rawLevels[mic][band] = fix::to_int32(level) - q15_db(6);
    }
    if (state.lowBandMargin != 0) {
        state.lowBandLevels[mic] = fix::to_int32(AudioVqeMcCalcEnergy(120 / bin_hz, spectrum));
    }
}

void measure_periodicity(State& state, int mic, const int16_t* frame, void* work)
{
    int16_t* const history = state.history[mic];
    // The newer half moves down before the new frame takes its place, so the history holds two
    // frames in order of time.
    std::copy_n(history + kMcFrame, kMcFrame, history);
    std::copy_n(frame, kMcFrame, history + kMcFrame);
    int32_t lag = 0;
    state.periodicities[mic] =
        static_cast<int32_t>(AudioVqeMcCalcCxx(history, kMcFrame, 0, &lag, kLeastPitchEnergy, 0, work));
}

// Runs only on frames without far end activity, so echo doesn't enter these levels and means.
void follow_near_end(State& state, int mics)
{
    for (int mic = 0; mic < mics; ++mic) {
        for (int band = 0; band < kMcBands; ++band) {
            state.levels[mic][band] = approach(state.levels[mic][band], state.rawLevels[mic][band], kBandKept);
        }
    }
    state.smoothPeriodicity = state.frameCounter < 2
                                  ? state.periodicity
                                  : state.smoothPeriodicity + (state.periodicity - state.smoothPeriodicity) / 4;
    for (int mic = 0; mic < mics; ++mic) {
        int32_t* const history = state.periodicityHistory[mic];
        std::copy(history + 1, history + 16, history);
        history[15] = state.periodicities[mic];
        int32_t sum = 0;
        for (int i = 0; i < 16; ++i) {
            sum += history[i];
        }
        // The history starts as zeros, so early sums are divided by the frame count instead of 16.
        // The cast keeps the division signed, as an unsigned divisor would turn a negative sum
        // into a huge number.
        state.meanPeriodicities[mic] = sum / static_cast<int32_t>(std::clamp(state.frameCounter, 1u, 16u));
        // The slow levels learn the background: they move by an eighth, and only while the mean
        // periodicity is at most 0.2. The test gives the same answer for each band, so the bands
        // move together or not at all.
        for (int band = 0; band < kMcBands && state.meanPeriodicities[mic] <= kNoiseLikeQ15; ++band) {
            state.slowLevels[mic][band] += (state.levels[mic][band] - state.slowLevels[mic][band]) / 8;
        }
    }
    state.periodic = state.smoothPeriodicity > kPeriodicQ15 ? 1 : 0;
}

float level_db(float sum_of_squares, float factor, float count)
{
    // Zero has no logarithm. This also catches a count of 0, whose sum is 0, before its logarithm
    // is taken below.
    if (sum_of_squares == 0.0f) {
        return static_cast<float>(kMcSilenceDb);
    }
    return 20.0f * approx::log10(factor * approx::root(sum_of_squares)) * 32768.0f -
           10.0f * approx::log10(count) * 32768.0f - static_cast<float>(fix::kLargestSampleDbQ15);
}

float sum_of_squares(int count, const float* values)
{
    float sum = 0.0f;
    for (int i = 0; i < count; ++i) {
        sum += values[i] * values[i];
    }
    return sum;
}

int32_t twice_product(const int32_t* x, const int32_t* y, int count)
{
    int32_t sum = 0;
    for (int i = 0; i < count; ++i) {
        // The sum stays within int32 because the samples were cut down first: 128 products of at
        // most 513 * 513, doubled, make 67,371,264.
        sum += x[i] * y[i];
    }
    return 2 * sum;
}

}  // namespace

extern "C" {

int32_t AudioVqeVoiceMcFeature(AudioVqeMcState* state, const VqeFreqData* mics, const VqeFreqData* refs,
                               const int16_t* const* frames, int32_t, int32_t mic_count, int32_t, void* scratch)
{
    follow_far_end(*state, refs->entries[0][0]);
    // Starts below the range of the measured values, so the maximum belongs to this frame and not
    // to the last one.
    state->periodicity = -32767;
    for (int mic = 0; mic < mic_count; ++mic) {
        measure_bands(*state, mic, mics->entries[mic][0]);
        measure_periodicity(*state, mic, frames[mic], scratch);
        state->periodicity = std::max(state->periodicity, state->periodicities[mic]);
    }
    for (int slot = 0; slot < kMcSlots; ++slot) {
        if (state->slots[slot] != kMcEmpty) {
            // Slot levels follow the lowest band on frames with far end activity too, unlike the
            // levels in follow_near_end.
            const int32_t level = state->rawLevels[state->slots[slot]][0];
            int32_t& smooth = state->slotLevels[slot];
            smooth = approach(smooth, level, level > smooth ? kRiseKept : kFallKept);
        }
    }
    state->farActive = state->farFrames > 0 ? 1 : 0;
    if (state->farActive == 0) {
        follow_near_end(*state, mic_count);
    }
    return 0;
}

float AudioVqeMcCalcRMS(int32_t count, const float* values)
{
    return level_db(sum_of_squares(count, values), 1.0f, static_cast<float>(count));
}

float AudioVqeMcCalcEnergy(int32_t count, const float* values)
{
    // An odd count loses its last value but still divides by the full count: 3 sums two values and
    // divides by 180. A count of 1 gives silence.
    const float sum = count >= 2 ? sum_of_squares(count / 2 * 2, values) : 0.0f;
    return level_db(sum, 2.0f, 60.0f * static_cast<float>(count));
}

// Correlates one half of the history with later (earlier) parts of it, at 8 kHz.
float AudioVqeMcCalcCxx(const int16_t* history, int32_t frame_length, int32_t, int32_t* lag, int32_t energy_floor,
                        int32_t template_switch, void* work)
{
    constexpr int kHalf = 128;
    constexpr int kLags = 96;
    auto* const y = static_cast<int32_t*>(work);
    // A frame length of 256 gives a step of 2. The history must hold twice the frame length, and
    // work must have room for 256 int32 values.
    const int step = frame_length / kHalf;
    for (int i = 0; i < 2 * kHalf; ++i) {
        const int32_t x = history[i * step];
        // Not a plain shift for negative samples: -1 gives -1, but -64 gives -2.
        y[i] = x >= 0 ? x >> 6 : -(-x >> 6) - 1;
    }
    const int32_t energies[2] = {twice_product(y, y, kHalf), twice_product(y + kHalf, y + kHalf, kHalf)};
    const bool use_second = template_switch == 1 && energies[1] > 2 * energies[0];
    const int32_t* const pattern = use_second ? y + kHalf : y;
    // Both starts keep the lags between 32 and 127 samples. From y + 32 the last segment ends at
    // index 32 + 94 + 127 = 253, inside the 256 values.
    const int32_t* const start = use_second ? y + 1 : y + 32;
    int32_t best = 1;
    int best_at = 0;
    for (int i = 0; i < kLags; i += 2) {
        // Starting best at 1 leaves out correlations that are zero or negative. Of equal peaks the
        // first one found wins.
        if (const int32_t correlation = twice_product(pattern, start + i, kHalf); correlation > best) {
            best = correlation;
            best_at = i;
        }
    }
    const int32_t reference = energies[use_second ? 1 : 0];
    const int32_t segment = twice_product(start + best_at, start + best_at, kHalf);
    if (segment <= energy_floor || reference <= energy_floor) {
        *lag = 1;
        return 0.0f;
    }
    *lag = use_second ? kHalf - 1 - best_at : best_at + 32;
    // Two Q7 ratios multiplied and doubled give Q15. A perfect repeat gives 2 * 128 * 128 = 32768,
    // held at 32767; two ratios of 0.5 give 2 * 64 * 64 = 8192, which is 0.25.
    const int32_t r1 = fix::sat16(AudioVqeVoiceMcCommonLDivideQ(best, reference, 7));
    const int32_t r2 = fix::sat16(AudioVqeVoiceMcCommonLDivideQ(best, segment, 7));
    return fix::sat16(2 * int64_t{r1} * r2);
}

int32_t AudioVqeVoiceMcCommonLDivideQ(int32_t a, int32_t b, int32_t q)
{
    // Divisors below 1 count as 1, so zero can't divide. For example 3 / 2 with q = 7 gives 192.
    return fix::to_int32(std::ldexp(static_cast<float>(a) / static_cast<float>(std::max(b, 1)), q));
}

}  // extern "C"
