/*
 * Checks the powers against fixed values, against the double-precision library and, for the vector
 * forms, against the scalar ones. The fixed values include each method's own error, so they pin
 * the present approximation and not the ideal result. The sweep then bounds that error over the
 * 16-bit arguments, and the vector test looks at element counts, formats and what lies past the
 * end.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "algo/common/fixed/fixed.h"

namespace {

constexpr int32_t kMax32 = INT32_MAX;

TEST(FixExp, KnownPowers)
{
    EXPECT_EQ(AudioCommonExp2s(0), 16444);
    EXPECT_EQ(AudioCommonExp2s(16384), 23169);
    EXPECT_EQ(AudioCommonExp2s(32767), 32701);

    EXPECT_EQ(AudioCommonLexp10i(0), 32888);
    // A half in Q15: the exact power is 103622, so this method is about 0.1 percent high here.
    EXPECT_EQ(AudioCommonLexp10i(16384), 103728);
    EXPECT_EQ(AudioCommonLexp10i(20000), 133928);
    EXPECT_EQ(AudioCommonLexp10i(32768), 328880);
    // The first Q15 argument whose power reaches 2^16, which is past the largest 32-bit value in
    // Q15.
    EXPECT_EQ(AudioCommonLexp10i(157827), kMax32);
    EXPECT_EQ(AudioCommonLexp10i(-32768), 32888);  // the whole part of a negative argument is ignored

    EXPECT_EQ(AudioCommonFnExp2(0), 32768);
    EXPECT_EQ(AudioCommonFnExp2(2048), 65536);
    EXPECT_EQ(AudioCommonFnExp2(-2048), 16384);
    EXPECT_EQ(AudioCommonFnExp2(1024), 46312);
    EXPECT_EQ(AudioCommonFnExp(2048), 88996);
    // One step past the limit of 22712 on either side, where the series is no longer evaluated.
    EXPECT_EQ(AudioCommonFnExp(22713), kMax32);
    EXPECT_EQ(AudioCommonFnExp(-22713), 0);

    EXPECT_EQ(AudioCommonExp10W32(0), 32766);
    EXPECT_EQ(AudioCommonExp10W32(1 << 25), 327676);
    EXPECT_EQ(AudioCommonExp10W32(-(1 << 25)), 3276);
    EXPECT_EQ(AudioCommonExp10W32(10000000), 65083);
    EXPECT_EQ(AudioCommonExp10W32(kMax32), kMax32);
}

TEST(FixExp, PowersOfTenInTheCallersFormat)
{
    // x and power share the format q: 4096 in Q12 is 1, and its power 40960 is 10. The power of -1
    // is 409.6 and comes out as 409.
    struct Case {
        int32_t x, q, power;
    };
    for (const Case& c : {Case{4096, 12, 40960},
                          {0, 12, 4096},
                          {-4096, 12, 409},
                          {8192, 12, 409600},
                          {-2000, 12, 1330},
                          {3000000, 24, 25324088},
                          {0, 0, 1}}) {
        EXPECT_EQ(AudioCommonExp10(c.x, c.q), c.power) << c.x << " in Q" << c.q;
    }
    // Out of range in every format: some value, but nothing undefined (the sanitizers watch).
    for (int32_t q = 0; q <= 28; ++q) {
        for (const int32_t x : {kMax32, INT32_MIN, 12345678, -12345678}) {
            AudioCommonExp10(x, q);
        }
    }
}

TEST(FixExp, Every16BitArgument)
{
    // The counter is an int because an int16_t could never exceed 32767, and the loop would not
    // end.
    for (int value = -32768; value <= 32767; ++value) {
        const auto x = static_cast<int16_t>(value);
        const double power = std::min(std::exp2(value / 2048.0) * 32768, 2147483647.0);
        // The error grows with the power, while the added 1 covers rounding down: at -32768 the
        // power is 0.5 and the result 0.
        ASSERT_NEAR(AudioCommonFnExp2(x), power, power * 1e-3 + 1) << value;
        // AudioCommonExp2s takes a fraction from 0 to 1. Its error is 60 at 0 and about 66 at
        // 32767, so 67 leaves little room.
        if (value >= 0) {
            ASSERT_NEAR(AudioCommonExp2s(x), std::exp2(value / 32768.0) * 16384, 67) << value;
        }
    }
}

TEST(FixExp, VectorsComputeTheLastElementToo)
{
    // Only the low 23 bits of a slot count: the upper word and bit 23 are somebody else's.
    const int64_t x[] = {0, 65536, (int64_t{5} << 40) | 0x7F0000, 3 * 65536};
    // The fourth input is valid, but the count is 3, so the 77 must survive.
    int32_t out[4] = {0, 0, 0, 77};
    AudioCommonVecExpoQs(out, x, 3, 15);
    EXPECT_NEAR(out[0], 32768, 4);
    EXPECT_NEAR(out[1], 32768 * std::exp(1.0), 12);
    // 0x7F0000 has bit 22 set; read as a signed number of 23 bits it is -65536, or -1 in Q16.
    EXPECT_NEAR(out[2], 32768 * std::exp(-1.0), 4);
    EXPECT_EQ(out[3], 77);

    const int16_t y[] = {0, 2048, -2048, 22713, 1024};
    int32_t exact[5];
    // In Q15 the vector form shifts by 0, so it must match the scalar form bit for bit, the
    // clamped 22713 included.
    AudioCommonVecFnExp(y, 5, exact, 15);
    for (size_t i = 0; i < 5; ++i) {
        EXPECT_EQ(exact[i], AudioCommonFnExp(y[i]));
    }
    AudioCommonVecFnExp(y, 5, exact, 11);
    EXPECT_EQ(exact[1], 88996 >> 4);
}

}  // namespace
