/*
 * Checks the equalizer's design functions against worked numbers: window tables, gain roots, the
 * choice of format, whole designs and the two filters. The design tests go through one helper,
 * which takes square roots of gains in Q24 and returns the response in Qq. A root of 1.0 therefore
 * stands for a gain of 1, and a root of 2.0 for a gain of 4.
 */
#include "algo/chain_fixed/eq/fir_design.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

constexpr int32_t kUnity = 1 << 24;

std::vector<int16_t> design(std::vector<int32_t> gains, int32_t q, int16_t tap_shift = 0)
{
    const auto bins = static_cast<int32_t>(gains.size());
    std::vector<int16_t> response(gains.size());
    gains.resize(4 * gains.size());  // the gains lie in the work area, which is no larger than promised
    // The bin count fixes the rate: 129, 257 and 513 bins give 8000, 16000 and 32000 Hz. Four
    // words for each bin are exactly the 2N + 4 of the work area.
    Zelvo_DEQ_Init_Coe_FFT_common(response.data(), gains.data(), (bins - 1) * 125 / 2, q, tap_shift, gains.data());
    return response;
}

TEST(FirDesign, WorkedValues)
{
    EXPECT_EQ(std::vector(Zelvo_EQ_FIR_swin_8k.begin(), Zelvo_EQ_FIR_swin_8k.begin() + 5),
              (std::vector<int16_t>{38, 76, 129, 199, 290}));
    EXPECT_EQ(Zelvo_EQ_FIR_swin_32k.back(), 16384);
    for (const auto& [db, root] : {std::pair(0, kUnity), {6, 23687168}, {12, 33456128}, {-6, 11870208}}) {
        EXPECT_EQ(Zelvo_EQ_FIR_get_gain(db, 0), root);
        EXPECT_EQ(Zelvo_EQ_FIR_get_gain(4 * db, 2), root);
    }
    EXPECT_EQ(Zelvo_EQ_FIR_get_gain(INT32_MAX, 0), INT32_MAX);
    EXPECT_EQ(Zelvo_EQ_FIR_get_gain(INT32_MIN, 0), 0);
    // 6 dB is about 1.995, which still fits 16 bits in Q14; 7 dB is about 2.24 and needs Q13.
    for (const auto& [db, q] : {std::pair(-1, 15), {0, 14}, {6, 14}, {7, 13}, {12, 13}, {13, 12}, {18, 12}, {19, 10}}) {
        EXPECT_EQ(Zelvo_EQ_GetQ_Coe(db), q);
    }
}

TEST(FirDesign, FlatGainsGiveAFlatResponse)
{
    for (const int bins : {129, 257, 513}) {
        for (const int32_t q : {9, 14}) {
            const auto [low, high] = std::ranges::minmax(design(std::vector(bins, kUnity), q));
            // The transforms' 1.0 is 32767 / 32768, which Q14 begins to show.
            EXPECT_GE(low, (1 << q) - (q == 14 ? 4 : 1)) << bins;
            EXPECT_LE(high, (1 << q) + 1) << bins;
        }
    }
}

TEST(FirDesign, AStepBecomesASlopeThatAShorterWindowWidens)
{
    std::vector gains(257, kUnity);
    std::fill(gains.begin() + 100, gains.end(), 2 * kUnity);
    for (const int16_t tap_shift : {0, 1, 2}) {
        const std::vector<int16_t> response = design(gains, 12, tap_shift);
        const int half_width = 9 << tap_shift;
        EXPECT_NEAR(response[100 - half_width], 4096, 8);
        EXPECT_GT(response[100 - half_width / 3], 4600);
        EXPECT_NEAR(response[100 + half_width], 16384, 16);
    }
    // A gain of 4 would be 65536 in Q14, so it clamps.
    EXPECT_EQ(design(gains, 14).back(), 32767);
}

TEST(FirDesign, ABandThatEndsTooEarlyIsEmpty)
{
    const int8_t gains_db[] = {6, 20, 12, 0};
    const int32_t edges_hz[] = {125, 32, 94, 188};
    std::vector<int32_t> roots(8, -1);
    // The edges fall on bins 4, 1, 3 and 6. The 20 dB band would run from bin 5 to bin 1 and so
    // gets nothing, and bin 7 lies above the last edge and keeps its -1.
    Zelvo_DEQ_FreqPnt_Gain_Sqrt(roots.data(), gains_db, edges_hz, 4, 160, 4000, -6);
    EXPECT_EQ(roots, (std::vector{23687168, 23687168, 33456128, 33456128, kUnity, 11870208, 11870208, -1}));
}

TEST(FirDesign, FiltersRoundDownAndClamp)
{
    const int16_t response[] = {16384, -32768, 1024};
    std::vector<int32_t> spectrum = {-3, 3, INT32_MIN, 7, INT32_MAX, INT32_MIN};
    Zelvo_DEQ_FIR_Filter(spectrum.data(), response, 2);
    Zelvo_DEQ_FIR_Filter_Q(spectrum.data() + 4, response + 2, 9, 1);
    EXPECT_EQ(spectrum, (std::vector{-2, 1, INT32_MAX, -7, INT32_MAX, INT32_MIN}));
}

}  // namespace
