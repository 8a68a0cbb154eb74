/*
 * Pins the fixed-point quotients and roots in two ways, through their exported names. Known cases
 * fix the exact integers, approximation errors and clamps included, so even a change that brings a
 * result nearer to the truth fails here. Sweeps over spread32 values then hold the results within
 * small bounds of double arithmetic, or a vector form within a few units of the scalar one.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "algo/common/fixed/fixed.h"
#include "algo/common/test_tools.h"

namespace {

constexpr int32_t kMax32 = INT32_MAX;
constexpr int32_t kMin32 = INT32_MIN;

TEST(FixDivision, KnownQuotients)
{
    struct Case {
        int32_t num, den;
        int16_t q;
        int32_t quotient;
    };
    // The sign is applied before the last right shift, which rounds down: 10922.67 gives 10922,
    // but -10922.67 gives -10923. With a zero divisor the Newton steps see an error of 0 and leave
    // the table's seed as it is, hence 12296 for 12345.
    for (const Case& c : {Case{1, 3, 15, 10922},
                          {-1, 3, 15, -10923},
                          {7, 100, 31, 150323855},
                          {100, 7, 0, 14},
                          {1 << 30, 1, 0, (1 << 30) - 1},
                          {1 << 30, 1, 2, kMax32},
                          {1000, 1, 0, 999},
                          {160, 160, 0, 1},
                          {-7, 2, 0, -4},
                          {kMin32, 3, 1, -1431655765},
                          {12345, 0, 30, 12296},
                          {0, 0, 15, 0},
                          {5, 7, -32768, 0}}) {
        EXPECT_EQ(AudioCommonLdivideQ(c.num, c.den, c.q), c.quotient) << c.num << " / " << c.den << " in Q" << c.q;
    }
}

TEST(FixDivision, QuotientsStayWithinAFewUnits)
{
    for (uint32_t i = 1; i < 2000000; ++i) {
        const int32_t num = spread32(i);
        const int32_t den = spread32(i * 7 + 3);
        if (den == 0) {
            continue;
        }
        const auto q = static_cast<int16_t>(i % 32);
        const double exact = std::ldexp(static_cast<double>(num), q) / den;
        // Quotients at or beyond the 32-bit limits clamp, so they can't be held to 3 units.
        if (std::fabs(exact) < 2147483640.0) {
            ASSERT_NEAR(AudioCommonLdivideQ(num, den, q), exact, 3) << num << " / " << den << " in Q" << q;
        }
    }
}

// Odd counts, so that both the pairs and the single last element are seen.
TEST(FixDivision, VectorFormsFollowTheScalarOne)
{
    constexpr int32_t kCount = 4097;
    std::vector<int32_t> num(kCount);
    std::vector<int32_t> den(kCount);
    std::vector<int32_t> out(kCount);
    std::vector<int16_t> out16(kCount);
    for (uint32_t i = 0; i < kCount; ++i) {
        num[i] = spread32(i);
        den[i] = spread32(i * 5 + 11);
    }
    // Reads `out` as the latest call left it, so it has to run before the next call overwrites it.
    const auto expect_near_scalar = [&](auto num_at, auto den_at, int32_t units) {
        for (size_t i = 0; i < kCount; ++i) {
            ASSERT_NEAR(int64_t{out[i]}, int64_t{AudioCommonLdivideQ(num_at(i), den_at(i), 12)}, units) << i;
        }
    };
    const auto num_at = [&](size_t i) { return num[i]; };
    const auto den_at = [&](size_t i) { return den[i]; };

    AudioCommonVecvec2iLdivideQ(num.data(), den.data(), 12, kCount, out.data());
    expect_near_scalar(num_at, den_at, 1);
    EXPECT_EQ(out.back(), AudioCommonLdivideQ(num.back(), den.back(), 12));
    // `out` still holds the 32-bit quotients here; the 16-bit form must be those same values,
    // clamped.
    AudioCommonVecvec2sLdivideQ(num.data(), den.data(), 12, kCount, out16.data());
    for (size_t i = 0; i < kCount; ++i) {
        ASSERT_EQ(out16[i], std::clamp(out[i], -32768, 32767)) << i;
    }
    AudioCommonVecscl2iLdivideQ(num.data(), -12345, 12, kCount, out.data());
    expect_near_scalar(
        num_at, [](size_t) { return -12345; }, 4);
    // The headroom is one less than the scalar form's, here 0. A divisor of norm 20 then ends in a
    // left shift by 12 - 0 + 20 - 30 = 2, so one unit of the product becomes 4.
    AudioCommonSclvec2iLdivideQ(987654321, den.data(), 12, kCount, out.data());
    expect_near_scalar([](size_t) { return 987654321; }, den_at, 4);
    EXPECT_EQ(out.back(), AudioCommonLdivideQ(987654321, den.back(), 12));
}

TEST(FixDivision, MantissaAndExponent)
{
    struct Case {
        int32_t num, den, mantissa, exponent;
    };
    for (const Case& c :
         {Case{1, 3, 1431655766, -1}, {100, 7, 1917396112, 4}, {1, -3, -1431655766, -1}, {9, 0, 0, 0}}) {
        // Not 0, so that 9 / 0 shows that the zero is really stored.
        int32_t mantissa = 77;
        EXPECT_EQ(AudioDivide32(c.num, c.den, &mantissa), c.exponent);
        EXPECT_EQ(mantissa, c.mantissa);
    }
    for (uint32_t i = 1; i < 500000; ++i) {
        // The lowest bit keeps both values from being 0, which has no normalised mantissa.
        const int32_t num = spread32(i) | 1;
        const int32_t den = spread32(i * 7 + 3) | 1;
        int32_t mantissa = 0;
        const int32_t exponent = AudioCommonDivide32(num, den, &mantissa);
        ASSERT_GE(std::abs(int64_t{mantissa}), 1 << 30);
        ASSERT_NEAR(mantissa, std::ldexp(static_cast<double>(num) / den, 31 - exponent), 40) << num << " / " << den;
    }
}

TEST(FixRoots, KnownRoots)
{
    EXPECT_EQ(AudioCommonSqrti32(1, 0), 65536);
    EXPECT_EQ(AudioCommonSqrti32(4, 0), 131072);
    // The exact root is 2^31 - 1 in Q16, the largest that fits; 1 << 30 is the first input to
    // clamp.
    EXPECT_EQ(AudioCommonSqrti32((1 << 30) - 1, 0), kMax32);
    EXPECT_EQ(AudioCommonSqrti32(1 << 30, 0), kMax32);
    EXPECT_EQ(AudioCommonSqrti32(0, 0), 0);
    EXPECT_EQ(AudioCommonSqrti32(-5, 0), 0);

    // The root of x / 2 is rounded first: 1.41 becomes 1 for x = 4 and ends as 1, while 1.58
    // becomes 2 for x = 5 and ends as 2.83, so 3.
    const int64_t squares[] = {1, 4, 5, 100, 1 << 20, int64_t{1} << 40, 0, -5, INT64_MAX};
    const int32_t roots[] = {1, 1, 3, 10, 1024, 1048584, 0, 0, kMax32};
    int32_t out[9];
    AudioCommonVecSqrti64(squares, 9, 0, out);
    for (size_t i = 0; i < 9; ++i) {
        EXPECT_EQ(out[i], roots[i]) << squares[i];
    }
    AudioCommonVecSqrti64(squares, 5, -2, out);
    EXPECT_EQ(out[4], 256);
    const int32_t x[] = {4, 1 << 20, -1};
    AudioCommonVecSqrti32(x, 0, 16, 3, out);
    EXPECT_EQ(out[0], 2);
    AudioCommonVecSqrti32(x, 0, -40, 3, out);
    EXPECT_EQ(out[1], kMax32);
    EXPECT_EQ(out[2], 0);
}

TEST(FixRoots, RootsStayWithinTheirError)
{
    for (uint32_t i = 1; i < 1000000; ++i) {
        const int32_t x = spread32(i) & kMax32;
        const double root = std::sqrt(static_cast<double>(x)) * 65536;
        ASSERT_NEAR(AudioCommonSqrti32(x, 0), std::min(root, 2147483647.0), root * 3e-5 + 1) << x;
        const int64_t wide = (int64_t{x} << 31) + i;
        const double wide_root = std::sqrt(static_cast<double>(wide));
        // The two roundings in sqrt64 add up to 0.5 * 1.414 + 0.5, about 1.21 units.
        ASSERT_NEAR(AudioCommonSqrti64(wide), std::min(wide_root, 2147483647.0), wide_root * 3e-5 + 1.5) << wide;
    }
}

TEST(FixRoots, Magnitudes)
{
    // One pair or more for each plane: (3, 4) gives (26951 * 4 + 18927 * 3) / 2^15 = 5.02, (4, 0)
    // gives 3.98, cut to 3, and (-1000, 300) takes the middle plane.
    const int32_t z[] = {3, 4, 4, 0, 1000, 1000, -1000, 300};
    int32_t out[4];
    AudioCommonQuickAmplitude(z, 4, 0, out);
    EXPECT_EQ(std::vector<int32_t>(out, out + 4), (std::vector<int32_t>{5, 3, 1400, 1043}));
    const int32_t extremes[] = {kMin32, kMin32, -300000, 100000, 7, -7};
    // Fraction bits move up with the shift: 316494.75 doubled is 632989, not 632988.
    AudioCommonQuickAmplitude(extremes, 3, 1, out);
    EXPECT_EQ(std::vector<int32_t>(out, out + 3), (std::vector<int32_t>{kMax32, 632989, 19}));
    AudioCommonQuickAmplitude(extremes, 3, -100, out);
    EXPECT_EQ(out[0], 0);
}

}  // namespace
