/*
 * Pins the control's division, exponential and logarithm to exact integers, including where they
 * differ slightly from the true value. Checksums over 20000 inputs then catch a change of even one
 * bit between those points. The float division and the other host functions are held to tolerances
 * or small hand-made sums.
 */
#include "algo/vqe/level/drc_math.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>

#include "algo/common/test_tools.h"

namespace {

TEST(DrcMath, DividesToAGivenFormat)
{
    const struct {
        int32_t a, d, q, result;
    } cases[] = {
        {10, 20, 20, 524288},      {1, 3, 15, 10922},         {-5, 20, 15, -8192},
        {32768, 65536, 15, 16383}, {32768, 32768, 15, 32767}, {0, 7, 15, 0},
    };
    // Half in Q15 would be 16384, yet 32768 / 65536 gives 16383; the tolerance of 1 lets the float
    // version round its own way.
    for (const auto& test : cases) {
        EXPECT_EQ(AudioVqeVoiceDrcLDivideQ2(test.a, test.d, test.q), test.result) << test.a << " / " << test.d;
        EXPECT_NEAR(AudioVqeVoiceDrcLDivideQ2Vc(test.a, test.d, test.q), test.result, 1);
    }
    AudioVqeVoiceDrcLDivideQ2(5, 0, 15);  // has no meaning, but an end
}

TEST(DrcMath, ExponentialStaysAHairAboveTenToTheX)
{
    EXPECT_EQ(AudioVqeVoiceDrcLExp10i(0), 32888);
    EXPECT_EQ(AudioVqeVoiceDrcLExp10i(8192), 58310);
    EXPECT_EQ(AudioVqeVoiceDrcLExp10i(16384), 103728);
    EXPECT_EQ(AudioVqeVoiceDrcLExp10i(49152), 1037280);
    EXPECT_EQ(AudioVqeVoiceDrcLExp10i(157286), 2069520000);
    // An exact 10^x would reach 2^31 near x = 157826.4, but the result runs high enough to be
    // capped already at 157811.
    for (const int32_t x : {157811, 157826, 157827}) {
        EXPECT_EQ(AudioVqeVoiceDrcLExp10i(x), 0x7fffffff) << x;
    }
}

TEST(DrcMath, LogarithmIsExactForPowersOfTwo)
{
    EXPECT_EQ(AudioVqeDrcLog2(1), 0);
    EXPECT_EQ(AudioVqeDrcLog2(32768), 491520);
    EXPECT_EQ(AudioVqeDrcLog2(10), 108853);
    EXPECT_EQ(AudioVqeDrcLog2(1000), 326556);
    EXPECT_EQ(AudioVqeDrcLog2(2147483647), 1015806);
    EXPECT_EQ(AudioVqeDrcLog2(0), 0);
    EXPECT_EQ(AudioVqeDrcLog2(-5), 0);
}

TEST(DrcMath, KeepsItsBits)
{
    Crc32 quotients, powers, logarithms;
    for (uint32_t i = 0; i < 20000; ++i) {
        // Setting the lowest bit keeps the divisor from being 0.
        quotients.add(AudioVqeVoiceDrcLDivideQ2(spread32(i), spread32(i * 5 + 11) | 1, 15));
        powers.add(AudioVqeVoiceDrcLExp10i(static_cast<int32_t>(i * 8)));
        logarithms.add(AudioVqeDrcLog2(spread32(i)));
    }
    EXPECT_EQ(quotients.value(), 3162681774u);
    EXPECT_EQ(powers.value(), 359971148u);
    EXPECT_EQ(logarithms.value(), 765430750u);
}

TEST(DrcMath, SplitsALogarithmRaisesAFractionAndSumsMagnitudes)
{
    int16_t exponent = -1, fraction_q15 = -1;
    // 3 << 10 is 1.5 * 2^11, hence exponent 11 and the fraction log2(1.5).
    AudioVqeVoiceDrcLlog2(3 << 10, &exponent, &fraction_q15);
    EXPECT_EQ(exponent, 11);
    EXPECT_NEAR(fraction_q15 / 32768.0, std::log2(1.5), 0.01);
    EXPECT_NEAR(AudioVqeVoiceDrcExp2s(16384) / 16384.0, std::sqrt(2.0), 0.005);

    const int32_t values[] = {3, -4, 0, 5, INT32_MIN, 0, 0, 0};
    EXPECT_EQ(AudioVqeDrcCalcSumAbsInt32(values, 4), 12);
    EXPECT_EQ(AudioVqeDrcCalcSumAbsInt32(values + 4, 4), INT32_MAX);
    EXPECT_EQ(AudioVqeDrcCalcSumAbsInt32(values, 8), INT32_MIN + 11) << "the sum goes round";
}

}  // namespace
