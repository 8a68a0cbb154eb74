// The tables of the de-esser's loudness model.
#include <cstddef>

#include "algo/chain_fixed/eq/deesser_state.h"
#include "algo/common/constmath.h"

using namespace fixed_deesser;

namespace {

// Makes dB tables in Q10. An int16_t holds just under 32 dB that way, so the largest entry, 30 dB
// or 30720, is near the limit. The size is taken from the braced list, so a list with too few or
// too many bands doesn't compile.
template <size_t kCount>
constexpr std::array<int16_t, kCount> rounded_q10(const double (&values)[kCount])
{
    std::array<int16_t, kCount> table{};
    for (size_t i = 0; i < kCount; ++i) {
        table[i] = static_cast<int16_t>(constmath::round(values[i] * 1024));
    }
    return table;
}

// Cuts toward zero instead of rounding: 6.1 in Q15 becomes 199884, not 199885. The limits in
// zelvo_deesser_ZUP are whole or half numbers and so lose nothing.
template <size_t kCount>
constexpr std::array<int32_t, kCount> truncated(int q, const double (&values)[kCount])
{
    std::array<int32_t, kCount> table{};
    for (size_t i = 0; i < kCount; ++i) {
        table[i] = static_cast<int32_t>(values[i] * (1 << q));
    }
    return table;
}

// Along straight lines through values at whole Barks, of which the first belongs to `first_bark`.
constexpr int16_t between_barks(const int16_t* values, int first_bark, int deci_bark)
{
    const int16_t* below = values + (deci_bark / 10 - first_bark);
    // A whole Bark takes its own value without looking at the next one; at 240 the next one would
    // lie past the table's end. Between them, 7.9 Bark in the bin table gives 25 + (29 - 25) * 9 /
    // 10 = 28, the fraction being dropped.
    const int tenths = deci_bark % 10;
    return static_cast<int16_t>(tenths == 0 ? below[0] : below[0] + (below[1] - below[0]) * tenths / 10);
}

// 0.011 z g(z), with g = 1 up to 14 Bark and rising to 4.059 at 24.
constexpr std::array<int16_t, kBarkSteps> sharpness_weights_q14()
{
    constexpr int kFirstRaisedBark = 14;
    // One value for each whole Bark from 14 to 24. The first one meets the straight part: 0.0011 *
    // 140 * 16384 is 2523 too. The last is 1.07 in Q14 and still fits 16 bits.
    constexpr int16_t kRaisedQ14[] = {2523, 2770, 3075, 3491, 4080, 4924, 6127, 7819, 10157, 13329, 17555};
    std::array<int16_t, kBarkSteps> weights{};
    for (int deci_bark = 1; deci_bark <= kBarkSteps; ++deci_bark) {
        // Step n lies in entry n - 1, as in the loudness pattern, so that weight and loudness of a
        // step share an index.
        weights[deci_bark - 1] = deci_bark < 10 * kFirstRaisedBark
                                     ? static_cast<int16_t>(constmath::round(0.0011 * deci_bark * 16384))
                                     : between_barks(kRaisedQ14, kFirstRaisedBark, deci_bark);
    }
    return weights;
}

constexpr std::array<int16_t, kBarkSteps> bins_of_steps()
{
    constexpr int16_t kBins[] = {3,  6,  10, 13,  16,  20,  25,  29,  34,  40,  47,  55,
                                 64, 75, 87, 102, 120, 142, 169, 204, 249, 309, 390, 500};
    std::array<int16_t, kBarkSteps> bins{};
    for (int deci_bark = 1; deci_bark <= kBarkSteps; ++deci_bark) {
        // There is no value below 1 Bark to start from, so the line comes from bin 0 and is
        // rounded: step 5 gives (15 + 5) / 10 = 2.
        bins[deci_bark - 1] =
            deci_bark < 10 ? static_cast<int16_t>((kBins[0] * deci_bark + 5) / 10) : between_barks(kBins, 1, deci_bark);
    }
    return bins;
}

}  // namespace

// The extern declarations in deesser_state.h give these constants external linkage; constexpr
// alone would keep them local to this file. Equal neighbours mean a third octave without any bin,
// as in the first one, which runs from 0 to 0.
constexpr std::array<int16_t, kThirdOctaves + 1> zelvo_deesser_indexBandsFreq = {
    0, 0, 1, 1, 1, 2, 2, 3, 4, 5, 7, 8, 11, 14, 17, 22, 28, 35, 45, 57, 71, 90, 114, 143, 181, 228, 287, 362, 456};

constexpr std::array<int8_t, kLevelRanges> zelvo_deesser_RAP = {45, 55, 65, 71, 80, 90, 100, 120};
// Added to the level, so 60 dB in the lowest third octave counts as 28 dB. The louder the range,
// the smaller the correction.
constexpr std::array<std::array<int8_t, kLowThirdOctaves>, kLevelRanges> zelvo_deesser_DLL = {{
    {-32, -24, -16, -10, -5, 0, -7, -3, 0, -2, 0},
    {-29, -22, -15, -10, -4, 0, -7, -2, 0, -2, 0},
    {-27, -19, -14, -9, -4, 0, -6, -2, 0, -2, 0},
    {-25, -17, -12, -9, -3, 0, -5, -2, 0, -2, 0},
    {-23, -16, -11, -7, -3, 0, -4, -1, 0, -1, 0},
    {-20, -14, -10, -6, -3, 0, -4, -1, 0, -1, 0},
    {-18, -12, -9, -6, -2, 0, -3, -1, 0, -1, 0},
    {-15, -10, -8, -4, -2, 0, -3, -1, 0, -1, 0},
}};

constexpr std::array<int16_t, kCriticalBands> zelvo_deesser_LTQ =
    rounded_q10({30, 18, 12, 8, 7, 6, 5, 4, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3});
// This and zelvo_deesser_DCB are subtracted from the level, so a negative entry makes a band
// louder: -5.6 adds 5.6 dB.
constexpr std::array<int16_t, kCriticalBands> zelvo_deesser_A0 =
    rounded_q10({0, 0, 0, 0, 0, 0, 0, 0, 0, 0, -0.5, -1.6, -3.2, -5.4, -5.6, -4, -1.5, 2, 5, 12});
constexpr std::array<int16_t, kCriticalBands> zelvo_deesser_DCB = rounded_q10(
    {-0.25, -0.6, -0.8, -0.8, -0.5, 0, 0.5, 1.1, 1.5, 1.7, 1.8, 1.8, 1.7, 1.6, 1.4, 1.2, 0.8, 0.5, 0, -0.5});
constexpr std::array<int16_t, kCriticalBands> zelvo_deesser_DDF =
    rounded_q10({0, 0, 0.5, 0.9, 1.2, 1.6, 2.3, 2.8, 3, 2, 0, -1.4, -2, -1.9, -1, 0.5, 3, 4, 4.3, 4});
// Worked out from zelvo_deesser_LTQ, so the two change together: 30 dB gives 0.0635 * 10^0.75 =
// 0.357, or 11701.
constexpr std::array<int16_t, kCriticalBands> zelvo_deesser_MP1 = {11701, 5864, 4151, 3297, 3113, 2939, 2774,
                                                                   2619,  2472, 2472, 2472, 2472, 2472, 2472,
                                                                   2472,  2472, 2472, 2472, 2472, 2472};

// loudness_pattern shifts these right by 15 to get steps: 4.5 becomes 9, or 0.9 Bark. They must
// rise, and the last must give kBarkSteps, or the pen would leave the pattern.
constexpr std::array<int32_t, kCriticalBands + 1> zelvo_deesser_ZUP = truncated(
    16, {4.5, 9, 14, 17.5, 22, 27, 33, 39.5, 46, 53, 61.5, 69, 76, 83.5, 90.5, 96.5, 103, 109, 113.5, 118, 120});
// Falls from entry to entry and ends with 0, where the search for a range stops. Each entry is the
// floor of its range.
constexpr std::array<int32_t, kLoudnessRanges> zelvo_deesser_RNS = truncated(
    15, {21.5, 18.0, 15.1, 11.5, 9.0, 6.1, 4.4, 3.1, 2.13, 1.36, 0.82, 0.42, 0.30, 0.22, 0.15, 0.10, 0.035, 0});
// Row r holds while the loudness falls towards entry r of zelvo_deesser_RNS. No slope may be 0, as
// draw_slope divides by it. From 2 sone/Bark down to 1.36 at 1.5 for each Bark takes 0.43 Bark,
// drawn as 4 steps.
constexpr std::array<std::array<int32_t, kSlopeGroups>, kLoudnessRanges> zelvo_deesser_USL = {
    truncated(15, {13.0, 8.2, 6.3, 5.5, 5.5, 5.5, 5.5, 5.5}),
    truncated(15, {9.0, 7.5, 6.0, 5.1, 4.5, 4.5, 4.5, 4.5}),
    truncated(15, {7.8, 6.7, 5.6, 4.9, 4.4, 3.9, 3.9, 3.9}),
    truncated(15, {6.2, 5.4, 4.6, 4.0, 3.5, 3.2, 3.2, 3.2}),
    truncated(15, {4.5, 3.8, 3.6, 3.2, 2.9, 2.7, 2.7, 2.7}),
    truncated(15, {3.7, 3.0, 2.8, 2.35, 2.2, 2.2, 2.2, 2.2}),
    truncated(15, {2.9, 2.3, 2.1, 1.9, 1.8, 1.7, 1.7, 1.7}),
    truncated(15, {2.4, 1.7, 1.5, 1.35, 1.3, 1.3, 1.3, 1.3}),
    truncated(15, {1.95, 1.45, 1.3, 1.15, 1.1, 1.1, 1.1, 1.1}),
    truncated(15, {1.5, 1.2, 0.94, 0.86, 0.82, 0.82, 0.82, 0.82}),
    truncated(15, {0.72, 0.67, 0.64, 0.63, 0.62, 0.62, 0.62, 0.62}),
    truncated(15, {0.59, 0.53, 0.51, 0.5, 0.42, 0.42, 0.42, 0.42}),
    truncated(15, {0.4, 0.33, 0.26, 0.24, 0.24, 0.22, 0.22, 0.22}),
    truncated(15, {0.27, 0.21, 0.2, 0.18, 0.17, 0.17, 0.17, 0.17}),
    truncated(15, {0.16, 0.15, 0.14, 0.12, 0.11, 0.11, 0.11, 0.11}),
    truncated(15, {0.12, 0.11, 0.1, 0.08, 0.08, 0.08, 0.08, 0.08}),
    truncated(15, {0.09, 0.08, 0.07, 0.06, 0.06, 0.06, 0.06, 0.05}),
    truncated(15, {0.06, 0.05, 0.03, 0.02, 0.02, 0.02, 0.02, 0.02}),
};

constexpr std::array<int16_t, kBarkSteps> zelvo_deesser_sharpCoe = sharpness_weights_q14();
constexpr std::array<int16_t, kBarkSteps> zelvo_deesser_bark2Hz = bins_of_steps();
