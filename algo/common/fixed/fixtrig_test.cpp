/*
 * Checks sines, angles of vectors, the second-order filter and the crossover design through their
 * exported functions. Some tests pin exact integers, so that any change of rounding shows up;
 * others sweep a range and compare with the floating-point library within a tolerance. Angles
 * going in are parts of a turn of 2^32, while angles coming out are radians in Q25. The filter
 * tests keep the two state words themselves and pass them from call to call.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "algo/common/fixed/fixed.h"

namespace {

constexpr int32_t kMax32 = INT32_MAX;
constexpr int32_t kMin32 = INT32_MIN;
constexpr double kPi = 3.14159265358979323846;

TEST(FixTrig, KnownSines)
{
    EXPECT_EQ(AudioCommonSin(0), 0);
    // A quarter turn is 2^30, and its sine of 1.0 has to clamp to kMax32.
    EXPECT_EQ(AudioCommonSin(1 << 30), kMax32);
    // The exact sine is about 3. The index stops at 255 instead of 256, so the rest of the way is
    // 2^23 - 1, twice the usual half step, and the approximation is off by more.
    EXPECT_EQ(AudioCommonSin(kMax32), -736);  // the clamped table index
    EXPECT_EQ(AudioCommonSin(123456789), 385746036);
    EXPECT_EQ(AudioCommonCos(0), kMax32);
    EXPECT_EQ(AudioCommonCos(kMin32), kMin32);
    EXPECT_EQ(AudioCommonCos(-987654321), 269737643);

    struct Case {
        uint32_t angle;
        int32_t sine, cosine;
    };
    // These are the results of the rotation steps with their small errors, not ideal sines: angle
    // 0 gives -3. The angles are unsigned because three quarters of a turn don't fit in int32_t.
    for (const Case& c : {Case{0, -3, 2147483631},
                          {1u << 29, 1518500247, 1518500221},
                          {1u << 30, 2147483636, 2},
                          {1u << 31, 1, -2147483635},
                          {3u << 30, -2147483632, -1},
                          {123456789, 385745826, 2112554398}}) {
        int32_t cosine = 0;
        EXPECT_EQ(AudioCommonSincos(c.angle, &cosine), c.sine) << c.angle;
        EXPECT_EQ(cosine, c.cosine) << c.angle;
        // The cosine pointer may be null, and the sine must not depend on it.
        EXPECT_EQ(AudioCommonSincos(c.angle, nullptr), c.sine);
    }
}

TEST(FixTrig, SinesAllAroundTheTurn)
{
    // 399999 * 10737 is just below 2^32, so the sweep goes round once without wrapping.
    for (uint32_t i = 0; i < 400000; ++i) {
        const uint32_t angle = i * 10737u;
        const double radians = angle * (2 * kPi / 4294967296.0);
        const double sine = std::sin(radians) * 2147483648.0;
        const double cosine = std::cos(radians) * 2147483648.0;
        int32_t turned_cosine = 0;
        ASSERT_NEAR(AudioCommonSincos(angle, &turned_cosine), sine, 80) << angle;
        ASSERT_NEAR(turned_cosine, cosine, 80) << angle;
        // From 0x7FC00000 on, adding half a table step of 2^22 passes kMax32 and clamps, so the
        // wider error there would break the tolerance.
        if (angle < 0x7FC00000u || angle > 0x80000000u) {  // not in the clamped half step
            ASSERT_NEAR(AudioCommonSin(static_cast<int32_t>(angle)), sine, 400) << angle;
            ASSERT_NEAR(AudioCommonCos(static_cast<int32_t>(angle)), cosine, 400) << angle;
        }
    }
}

TEST(FixTrig, AnglesOfVectors)
{
    struct Case {
        int32_t x, y, angle;
    };
    // The equal pair 1000, 1000 lands visibly below pi / 4 (26353589): scaled up, it outgrows 32
    // bits on the way and is clamped. The pair 1, -1 is scaled to a shorter vector and stays
    // within one unit.
    for (const Case& c : {Case{1, 0, 0},
                          {0, 0, 0},
                          {3, 4, 31114864},
                          {0, 1 << 20, 52707254},
                          {1, -1, -26353588},
                          {-(1 << 20), 1 << 20, 79060769},
                          {-1, 0, 46919367},
                          {0, 5, 58494990},
                          {1000, 1000, 25523656}}) {
        EXPECT_EQ(AudioCommonAtan2(c.x, c.y), c.angle) << "x " << c.x << ", y " << c.y;
    }
    // Dividing by 33554432, which is 2^25, turns Q25 into radians.
    for (int32_t y = -5000; y <= 5000; y += 7) {
        // One part four times the other: no growth beyond 32 bits.
        ASSERT_NEAR(AudioCommonAtan2(20000, y) / 33554432.0, std::atan2(y, 20000), 0.002) << y;
        ASSERT_NEAR(AudioCommonAtan2(-20000, y | 1) / 33554432.0, std::atan2(y | 1, -20000), 0.002) << y;
    }
}

// y[n] = x[n] / 2 + x[n-1] / 4 - x[n-2] / 8 + y[n-1] / 2 - y[n-2] / 4, once for each
// kind of state.
TEST(FixFilter, EveryModeRunsTheSameRecursion)
{
    // Modes 0 and 1 keep the state in the scale of the products, mode 2 in that of the output
    // above 32 bits. All three must give the same samples.
    const AudioCommonFilterFormat formats[] = {{28, 28, 26, 26, 0}, {28, 27, 26, 26, 1}, {28, 28, 26, 26, 2}};
    for (const AudioCommonFilterFormat& format : formats) {
        const int32_t one_b = 1 << format.bQ;
        const int32_t one_a = 1 << format.aQ;
        const int32_t b[] = {one_b / 2, one_b / 4, -one_b / 8};
        // The feedback is subtracted, so -1/2 here adds half the last output. The filter never
        // reads the first element, and 12345 would show if it did.
        const int32_t a[] = {12345, -one_a / 2, one_a / 4};
        // The input is a single pulse of 2^20, or 16 sixteenths. In sixteenths: 8; 4 + 4 = 8; -2 +
        // 4 - 2 = 0; 0 - 2 = -2; -1 - 0 = -1.
        const int expected[] = {8, 8, 0, -2, -1};  // sixteenths
        std::vector<int32_t> x(7, 0);
        x[0] = 1 << 20;
        int64_t state[2] = {};
        // Two calls, the second in place: the state carries over.
        std::vector<int32_t> y(7);
        AudioCommonFilter(b, a, x.data(), y.data(), state, 2, &format, 5, 2);
        AudioCommonFilter(b, a, x.data() + 2, x.data() + 2, state, 2, &format, 5, 5);
        std::copy(x.begin() + 2, x.end(), y.begin() + 2);
        for (size_t i = 0; i < 5; ++i) {
            EXPECT_EQ(y[i], expected[i] * (1 << 16)) << "mode " << format.mode;
        }
    }
}

TEST(FixFilter, LoudInputClamps)
{
    const AudioCommonFilterFormat format{28, 28, 26, 26, 0};
    const int32_t b[] = {kMin32, kMin32, kMin32};
    const int32_t a[] = {0, kMin32, kMin32};
    // Each product of b and x is then the largest there is, so the first output must stop at
    // kMax32 instead of wrapping to a negative value.
    const std::vector<int32_t> x(8, kMin32);
    std::vector<int32_t> y(8);
    int64_t state[2] = {};
    AudioCommonFilter(b, a, x.data(), y.data(), state, 2, &format, 5, 8);
    EXPECT_EQ(y[0], kMax32);
}

TEST(FixFilter, CrossoverCoefficients)
{
    struct Case {
        int32_t rate, corner_hz, low[2], high[2], den[2];
    };
    // With q = 20, 1.0 is 1048576. The rate 44100 isn't among the known ones, so the corner falls
    // to 0 Hz: the low pass is all zeros and the high pass starts at 1.0. The halves are shifted
    // down, as in 62819 >> 1 = 31409.
    for (const Case& c : {Case{16000, 1000, {31409, 62819}, {793852, -1587705}, {1524885, -601948}},
                          {8000, 300, {12433, 24867}, {887577, -1775154}, {1750286, -751445}},
                          {44100, 1000, {0, 0}, {1048576, -2097152}, {2097151, -1048576}}}) {
        int32_t low[2];
        int32_t high[2];
        int32_t den[2];
        AudioCommonCrossOverFilterCoefs(c.rate, c.corner_hz, low, high, den, 20);
        for (size_t i = 0; i < 2; ++i) {
            EXPECT_EQ(low[i], c.low[i]) << c.rate;
            EXPECT_EQ(high[i], c.high[i]) << c.rate;
            EXPECT_EQ(den[i], c.den[i]) << c.rate;
        }
    }
}

}  // namespace
