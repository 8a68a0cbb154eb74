/*
 * Splits a time frame into four octave bands and measures the energy of each. Every stage runs the
 * even and the odd samples through an all-pass each, and their sums and differences are the two
 * half bands. The upper one is measured and the lower one split again, so 160 samples give bands
 * of 20, 20, 40 and 80. The filter memories last from frame to frame, apart for each mode and
 * stage.
 */
#include "algo/nr_fixed/shared/splitter.h"

#include <algorithm>

#include "algo/common/fixed/fixmath.h"
#include "algo/nr_fixed/shared/vectors.h"

constexpr std::array<int16_t, 2> zelvo_anr_RadixFilterBank = {10788, -24290};

namespace {

// 8478, or about 0.26; the odd factor is about 0.33. Both are below the 1/3 that all_pass relies
// on.
constexpr int32_t kEvenFactorQ15 = 32768 + zelvo_anr_RadixFilterBank[1];
constexpr int32_t kOddFactorQ15 = zelvo_anr_RadixFilterBank[0];

// Where the four bands lie in the work vector.
constexpr int kBandStart[4] = {0, 80, 160, 240};

// With a factor below 1/3 the memory stays within twice the largest input, 2^26.
int32_t all_pass(int32_t& memory_q10, int16_t sample, int32_t factor_q15)
{
    const int32_t in_q10 = sample * 1024;
    const auto step = static_cast<int32_t>(((int64_t{in_q10} - memory_q10) * factor_q15 + 0x4000) >> 15);
    const int32_t out_q10 = memory_q10 + step;
    memory_q10 = in_q10 + step;
    return out_q10;
}

// `lower` may be `in`.
void split(int32_t* memory_q10, const int16_t* in, int n, bool inverted, int16_t* lower, int16_t* upper)
{
    int16_t* const sums = inverted ? upper : lower;
    int16_t* const differences = inverted ? lower : upper;
    for (int i = 0; i < n / 2; ++i) {
        const int32_t even = all_pass(memory_q10[0], in[2 * i], kEvenFactorQ15);
        const int32_t odd = all_pass(memory_q10[1], in[2 * i + 1], kOddFactorQ15);
        // Ten of the bits undo the Q10 scale, and the last halves the sum. Both inputs are read
        // before index i is written, which is why `lower` may be `in`.
        sums[i] = fix::sat16((even + odd) >> 11);
        differences[i] = fix::sat16((odd - even) >> 11);
    }
}

int32_t energy_of(const int16_t* samples, int n)
{
    int64_t sum = 0;
    for (int i = 0; i < n; ++i) {
        sum += samples[i] * samples[i];
    }
    // Doubling before the clamp and halving after it limits the energy to 2^30 - 1.
    return fix::sat32(2 * sum) >> 1;
}

}  // namespace

void zelvo_ANR_HmPreProcess(AnrSplitterState* state, int16_t* frame, int32_t* energies, int16_t* work, int16_t mode,
                            int16_t length)
{
    Zelvo_ANR_SetMinShort(frame, length, 0);

    const bool inverted = mode == kAnrSplitHighBand;
    const int16_t* in = frame;
    int n = length;
    for (int stage = 0; stage < 3; ++stage) {
        int16_t* const upper = work + kBandStart[3 - stage];
        split(state->allPassQ10[inverted][stage], in, n, inverted, work, upper);
        in = work;
        n /= 2;
        energies[3 - stage] = energy_of(upper, n);
    }
    energies[0] = energy_of(work, n);
}
