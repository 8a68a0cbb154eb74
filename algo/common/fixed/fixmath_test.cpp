/*
 * Checks the saturating integer arithmetic of namespace fix at the ends of its ranges. Shifts are
 * compared with a slow model that moves one bit at a time in 128 bits; sums, products, norms and
 * float conversions are compared with fixed results. The tests share no state, so they can run in
 * any order.
 */
#include "algo/common/fixed/fixmath.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using namespace fix;

TEST(FixMath, ShiftsTakeAnyCountAndClamp)
{
    // Both signs, both extremes and single high bits are here, since clamping and rounding down
    // differ between them.
    const int64_t values[] = {0, 1, -1, 5, -5, 0x40000000, kMax32, kMin32, int64_t{1} << 62, kMax64, kMin64};
    for (const int64_t x : values) {
        for (int count = -200; count <= 200; ++count) {
            // Doubling and halving one step at a time, in a wider type, is the definition.
            __int128 wide = x;
            for (int i = 0; i < std::abs(count); ++i) {
                // Clamping at every doubling keeps 200 steps from overflowing even 128 bits.
                // Halving uses an arithmetic shift, so -5 goes to -3, -2, -1 and then stays at -1.
                wide = count > 0 ? std::clamp<__int128>(wide * 2, kMin64, kMax64) : wide >> 1;
            }
            EXPECT_EQ(shl64(x, count), static_cast<int64_t>(wide)) << x << " << " << count;
            EXPECT_EQ(shr64(x, -count), static_cast<int64_t>(wide)) << x << " >> " << -count;
            // Only values that fit in 32 bits reach the 32-bit shifts. Clamping once more at the
            // end is enough, because a value stopped at a 64-bit limit is also beyond the 32-bit
            // one.
            if (const int32_t y = sat32(x); y == x) {
                const int32_t expected = static_cast<int32_t>(std::clamp<__int128>(wide, kMin32, kMax32));
                EXPECT_EQ(shl32(y, count), expected) << x << " << " << count;
                EXPECT_EQ(shr32(y, -count), expected) << x << " >> " << -count;
            }
        }
    }
    // The smallest int has no positive counterpart, so a shift that simply negated its count would
    // overflow here.
    EXPECT_EQ(shl32(1, std::numeric_limits<int>::min()), 0);
    EXPECT_EQ(shr32(1, std::numeric_limits<int>::min()), kMax32);
    EXPECT_EQ(shr64(-1, std::numeric_limits<int>::min()), kMin64);
}

TEST(FixMath, SumsProductsAndNormsAtTheEnds)
{
    EXPECT_EQ(add32(kMax32, 1), kMax32);
    EXPECT_EQ(add32(kMin32, -1), kMin32);
    EXPECT_EQ(sub32(kMin32, 1), kMin32);
    EXPECT_EQ(sub32(0, kMin32), kMax32);
    static_assert(add32(kMax32, 1) == kMax32 && sub32(kMin32, 1) == kMin32);  // constants take another way
    EXPECT_EQ(add64(kMax64, 1), kMax64);
    EXPECT_EQ(sub64(kMin64, 1), kMin64);
    EXPECT_EQ(sub64(0, kMin64), kMax64);
    EXPECT_EQ(abs32(kMin32), kMax32);
    EXPECT_EQ(mul2_32(kMin32, kMin32), kMax64);
    EXPECT_EQ(mul_round_q31(kMin32, kMin32), kMax32);
    EXPECT_EQ(mul_q15(kMin16, kMin16), kMax16);
    // The exact product is -0.5 units, and halves round up, hence 0 and not -1.
    EXPECT_EQ(mul_round_q15(-1, 16384), 0);
    // The product 2^32 has only zeros in its low 32 bits: this function wraps where its neighbours
    // clamp.
    EXPECT_EQ(mul_shift(1 << 30, 4, 0), 0);
    // A negative shift goes left: 15 * 4 = 60.
    EXPECT_EQ(mul_shift(3, 5, -2), 60);
    EXPECT_EQ(headroom32(0), 31);
    EXPECT_EQ(headroom64(-1), 63);
    EXPECT_EQ(norm32(0), 0);
    EXPECT_EQ(norm32(-1), 31);
    // One shift left gives exactly kMin32, which still fits.
    EXPECT_EQ(norm32(-0x40000000), 1);
}

TEST(FixMath, FloatsBecomeIntegersTowardsZeroAndClamped)
{
    const float inf = std::numeric_limits<float>::infinity();
    EXPECT_EQ(to_int32(-1.9f), -1);
    // This is the largest float below 2^31, so it must pass through unclamped.
    EXPECT_EQ(to_int32(2147483520.0f), 2147483520);
    EXPECT_EQ(to_int32(2147483648.0f), kMax32);
    EXPECT_EQ(to_int32(inf), kMax32);
    EXPECT_EQ(to_int32(-inf), kMin32);
    EXPECT_EQ(to_int32(std::nanf("")), 0);
    EXPECT_EQ(to_int16(40000.7f), kMax16);
    EXPECT_EQ(to_int16(-40000.0f), kMin16);
    EXPECT_EQ(to_int16(std::nanf("")), 0);
}

}  // namespace
