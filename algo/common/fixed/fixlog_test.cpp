/*
 * Pins the logarithms at chosen points, then bounds their errors over many spread inputs. The
 * chosen points cover exact powers of two, zero and negative inputs, and counts that are no
 * multiple of four. Expected values carry the approximation's error, so a level of 0 dB may appear
 * as -23 or 144.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "algo/common/fixed/fixed.h"
#include "algo/common/test_tools.h"

namespace {

constexpr int32_t kMax32 = INT32_MAX;
constexpr int32_t kMin32 = INT32_MIN;

TEST(FixLog, KnownLogarithms)
{
    int16_t exponent = 77;
    int16_t fraction = 77;
    AudioCommonLlog2(1 << 30, &exponent, &fraction);
    EXPECT_EQ(exponent, 30);
    EXPECT_EQ(fraction, 0);
    AudioCommonLlog2(-5, &exponent, &fraction);
    EXPECT_EQ(exponent, 0);
    EXPECT_EQ(fraction, 0);
    EXPECT_EQ(AudioCommonLog2(32768), 491520);
    EXPECT_EQ(AudioCommonLog2(-1), 0);
    EXPECT_EQ(AudioCommonLog(32768), 0);
    // The true value would be -340695; the scalar form answers 1 as it answers silence.
    EXPECT_EQ(AudioCommonLog(1), 0);

    EXPECT_EQ(AudioCommonLlog10(1000, 0), 6143);
    EXPECT_EQ(AudioCommonLlog10(32768, 15), 0);
    EXPECT_EQ(AudioCommonLlog10(kMax32, 0), 19111);
    EXPECT_EQ(AudioCommonLlog10(0, 0), -20480);
    EXPECT_EQ(AudioCommon10xlog10Sq(1000, 10), -3404);
    EXPECT_EQ(AudioCommon10log10(32768), -23);
    EXPECT_EQ(AudioCommon10log10(327680), 327652);
    EXPECT_EQ(AudioCommon10log10(0), -1479623);
    // An offset of 367 in Q25 is 1.09e-5 octaves, just inside the 1.2e-5 allowed in the sweep
    // below.
    EXPECT_EQ(AudioCommonLog2Ns(32768), 367);
    EXPECT_EQ(AudioCommonLog2Ns(65536), 33554799);
    EXPECT_EQ(AudioCommonLog2Ns(0), kMin32);
}

TEST(FixLog, VectorsTellWhereAGroupOfFourEnds)
{
    const int32_t ones[] = {1, 1, 1, 1, 1, 1, 1};
    int32_t out[7] = {};
    AudioCommonVecLog(ones, 5, out);
    // Five ones make one group and one left over, which is why the fifth result differs from the
    // first four.
    EXPECT_EQ(std::vector<int32_t>(out, out + 6), (std::vector<int32_t>{-340695, -340695, -340695, -340695, 0, 0}));

    const int32_t x[] = {32768, 327680, 0, -4, 1};
    AudioCommonVec10log1032x32(out, x, 22, 3);
    // In Q22, 10 dB is 41943040, so both levels are about 0.00003 dB high. The zero input must
    // give kMin32.
    EXPECT_EQ(std::vector<int32_t>(out, out + 3), (std::vector<int32_t>{144, 41943136, kMin32}));

    // Any count is converted exactly, not only whole groups.
    const int32_t levels[] = {3200, 32, 31, 1 << 30, 3200};
    out[5] = 77;
    AudioCommonVec20xlog10q64(out, levels, 5);
    EXPECT_EQ(std::vector<int32_t>(out, out + 6), (std::vector<int32_t>{1310714, 0, 0, 4932075, 1310714, 77}));

    // With every bit set beforehand, an upper word left unwritten would show.
    int64_t slots[2] = {-1, -1};
    AudioCommonVecLnoQ15(slots, x, 15, 2, 10);
    EXPECT_EQ(slots[0], 0);
    EXPECT_NEAR(static_cast<double>(slots[1]), 1024 * std::log(10.0), 1.5);
    AudioCommonVecLnoQ15(slots, levels, 31, 1, 15);  // negative: only the low word carries it
    EXPECT_NEAR(static_cast<int32_t>(slots[0]), 32768 * std::log(3200 / 2147483648.0), 3);
    EXPECT_EQ(slots[0] >> 32, 0);
}

TEST(FixLog, EveryIntervalStaysWithinItsError)
{
    for (uint32_t i = 1; i < 1000000; ++i) {
        // The mask clears the sign and the low bit is set, so x is positive and the logarithm
        // exists.
        const int32_t x = (spread32(i) & kMax32) | 1;
        const double log2 = std::log2(static_cast<double>(x));
        ASSERT_NEAR(AudioCommonLog2(x) / 32768.0, log2, 3e-4) << x;
        // The 15 octaves come off because this function counts from 32768, while AudioCommonLog2
        // counts from 1.
        ASSERT_NEAR(AudioCommonLog2Ns(x) / 33554432.0, log2 - 15, 1.2e-5) << x;
        ASSERT_NEAR(AudioCommon10log10(x) / 32768.0, 3.0103 * (log2 - 15), 2.5e-3) << x;
    }
}

}  // namespace
