// The downlink's power spectrum, and the detector of signalling tones that works on it.
#include <algorithm>

#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/pitch.h"

using namespace fix;

namespace {

constexpr int kPowerExponentOffset = 12;

constexpr int16_t kFirstToneBin = 3;
constexpr int kToneReach = 2;            // bins to either side of the peak
constexpr int kTestToneBin = 32;         // 1 kHz counts as a tone
constexpr int32_t kTestToneEnergy = 11;  // from this energy on
constexpr int kLongestCount = 100;       // frames
constexpr int kHoldAfterVoice = 50;      // frames
constexpr int kHoldEnd = 8;              // frames left of the hold when a tone may start again

int16_t limit_count(int count)
{
    return static_cast<int16_t>(std::clamp(count, 0, kLongestCount));
}

bool loud_enough(const AudioCommonToneState& state, int32_t energy, int peak_bin)
{
    const bool test_tone = peak_bin >= kTestToneBin - kToneReach && peak_bin <= kTestToneBin + kToneReach;
    return energy > state.energyThr || (test_tone && energy >= kTestToneEnergy);
}

}  // namespace

extern "C" {

int32_t AudioCommonToneDet(AudioCommonToneState* state, const int32_t* power, int32_t energy, int32_t bins,
                           int32_t voicing_q15)
{
    int32_t peak = 0;
    const int16_t peak_bin = AudioCommonMaxId32Vec(power, kFirstToneBin, static_cast<int16_t>(bins - 1), &peak);
    const int32_t around_peak = sum32(power, peak_bin - kToneReach, std::min(peak_bin + kToneReach + 1, bins));
    const int32_t total = sum32(power, 0, bins);

    const bool voiced = voicing_q15 > kVoicedPeakQ15;
    state->holdCount = limit_count(voiced ? std::max(state->holdCount + 1, kHoldAfterVoice) : state->holdCount - 1);

    bool tonal = false;
    int count = state->count;
    if (around_peak > (int64_t{state->ratioQ7} * total) >> 7) {
        tonal = loud_enough(*state, energy, peak_bin);
        count += tonal ? 1 : 0;
        // A vowel can end in one strong harmonic.
        if (count == 1 && state->holdCount > kHoldEnd) {
            count = 0;
            tonal = false;
        }
    } else {
        --count;
    }
    state->count = limit_count(count);
    state->toneFlag = tonal ? 1 : 0;
    state->prevBin = tonal ? peak_bin : state->bin;
    state->bin = tonal ? peak_bin : int16_t{-1};
    return total;
}

int64_t AudioCommonFreqPow64(const int32_t* spectrum, int64_t* out, int32_t n)
{
    int64_t largest = 0;
    for (int32_t k = 0; k <= n >> 1; ++k) {
        out[k] = power64(spectrum[2 * k], spectrum[2 * k + 1]);
        largest = std::max(largest, out[k]);
    }
    return largest;
}

int32_t AudioCommonFreqPow32(const int32_t* spectrum, int32_t exponent, int32_t* out, int32_t n, int64_t* work)
{
    // Even, so that the roots of the powers have a whole exponent.
    const int shift = (33 - headroom64(AudioCommonFreqPow64(spectrum, work, n)) + 1) & ~1;
    for (int32_t k = 0; k <= n >> 1; ++k) {
        out[k] = static_cast<int32_t>(shr_round64(work[k], shift));
    }
    return 2 * exponent - shift + kPowerExponentOffset;
}

}  // extern "C"
