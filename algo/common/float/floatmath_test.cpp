/*
 * Pins the scalar approximations and the four-lane functions to exact results, so that one changed
 * bit in a pinned value fails. Single values are compared as bit patterns, while long sweeps and
 * mixed lanes run into a Crc32 whose final value stands for the whole sequence, order included.
 * The sweeps also measure the error against the double-precision library, which tells a small
 * change of bits from a loss of accuracy. The test of the car forms clears the global giOverflow
 * before it relies on it.
 */
#include "algo/common/float/floatmath.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <limits>
#include <vector>

#include "algo/common/fixed/fixed.h"
#include "algo/common/float/float.h"
#include "algo/common/float/lanes.h"
#include "algo/common/test_tools.h"

namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

// Comparing patterns is stricter than comparing floats: 0 and -0 differ here, and a NaN equals
// itself when its bits agree.
uint32_t bits(float x)
{
    return std::bit_cast<uint32_t>(x);
}

std::array<uint32_t, 4> patterns(FloatX4 v)
{
    return {bits(v[0]), bits(v[1]), bits(v[2]), bits(v[3])};
}

TEST(FastMath, ScalarsHaveTheirExactBits)
{
    // The functions run while this table is built, before the first comparison. Expected values
    // stand as hex or as a decimal literal that goes through bits(), which must then name the very
    // float that is meant.
    const struct {
        const char* what;
        float value;
        uint32_t expected;
    } cases[] = {
        {"abs -2.5", AudioVqeVoiceAbsFloat(-2.5f), bits(2.5f)},
        {"sin 0", AudioVqeVoiceSinFloat(0.0f), 0},
        {"sin 1", AudioVqeVoiceSinFloat(1.0f), 0x3F576AA4},
        {"sin -2.5", AudioVqeVoiceSinFloat(-2.5f), 0xBF19357F},
        {"sin 100", AudioSrecarCommonSinfc(100.0f), 0xBF01A185},
        {"cos 1", AudioVqeVoiceCosFloat(1.0f), 0x3F0A5141},
        {"cos 0", AudioVqeVoiceCosFloat(0.0f), 0x3F7FFFF3},
        {"tan of a quarter turn", AudioVqeVoiceTanFloat(1.5707964f), 0},
        {"tan of a quarter turn in the car", AudioSrecarCommonTanfc(1.5707964f), bits(kInfinity)},
        {"asin 0.75", AudioVqeVoiceArcsinFloat(0.75f), 0x3F5919B4},
        {"asin 1", AudioVqeVoiceArcsinFloat(1.0f), 0x3FC90FDB},
        {"asin -1", AudioVqeVoiceArcsinFloat(-1.0f), 0xBFC90FDB},
        {"acos -1", AudioVqeVoiceArccosFloat(-1.0f), 0x40490FDB},
        {"acos 1", AudioVqeVoiceArccosFloat(1.0f), 0},
        {"atan 1", AudioVqeVoiceArctanFloat(1.0f), 0x3F4904F0},
        {"atan 0", AudioVqeVoiceArctanFloat(0.0f), 0},
        {"atan of a subnormal", AudioVqeVoiceArctanFloat(1e-40f), bits(0.99978787f * 1e-40f)},
        {"atan 3e38", AudioVqeVoiceArctanFloat(3e38f), 0x3FC90FDB},
        {"atan -infinity", AudioVqeVoiceArctanFloat(-kInfinity), 0xBFC90FDB},
        {"atan2(1, -3)", AudioVqeVoiceArctanFloatOverFloat(1.0f, -3.0f), 0x4034773A},
        {"atan2(-1, -1)", AudioVqeVoiceArctanFloatOverFloat(-1.0f, -1.0f), bits(-2.3563612f)},
        {"atan2(0, 0)", AudioVqeVoiceArctanFloatOverFloat(0.0f, 0.0f), 0},
        {"atan2(-1, 0)", AudioVqeVoiceArctanFloatOverFloat(-1.0f, 0.0f), 0xBFC90FDB},
        {"atan2(0, -1)", AudioVqeVoiceArctanFloatOverFloat(0.0f, -1.0f), 0x40490FDB},
        {"exp 0", AudioVqeVoiceExpFloat(0.0f), bits(1.0f)},
        {"exp 1", AudioVqeVoiceExpFloat(1.0f), bits(2.7182817f)},
        {"exp 30, held at 20", AudioSrecarCommonExpfc(30.0f), bits(AudioVqeVoiceExpFloat(20.0f))},
        {"exp -30, held at -20", AudioSrecarCommonExpfc(-30.0f), bits(AudioVqeVoiceExpFloat(-20.0f))},
        {"ln 1", AudioVqeVoiceLogFloat(1.0f), 0},
        {"ln 0", AudioVqeVoiceLogFloat(0.0f), bits(-88.02969f)},
        {"log10 0", AudioVqeVoiceLog10Float(0.0f), bits(-38.230812f)},
        {"log10 1000", AudioVqeVoiceLog10Float(1000.0f), bits(3.0f)},
        {"2^10", AudioVqeVoicePowFloat(2.0f, 10.0f), bits(1024.0f)},
        {"10^-2", AudioVqeVoicePowFloat(10.0f, -2.0f), 0x3C23D709},
        {"10^-0.3", AudioVqeVoicePowFloat(10.0f, -0.3f), 0x3F004DCD},
        {"floor -1.5", AudioVqeVoiceFloorFloat(-1.5f), bits(-2.0f)},
        {"floor 2", AudioVqeVoiceFloorFloat(2.0f), bits(2.0f)},
        {"ceil -1.5", AudioVqeVoiceCeilFloat(-1.5f), bits(-1.0f)},
        {"ceil -0.5", AudioVqeVoiceCeilFloat(-0.5f), bits(0.0f)},
        {"ceil -3e9", AudioVqeVoiceCeilFloat(-3e9f), bits(-2147483648.0f)},
        {"floor 3e9", AudioVqeVoiceFloorFloat(3e9f), bits(2147483648.0f)},
        {"fmod 3e9 by 1", AudioVqeVoiceModFloat(3e9f, 1.0f), bits(3e9f - 2147483648.0f)},
        {"ceil 1.5", AudioVqeVoiceCeilFloat(1.5f), bits(2.0f)},
        {"fmod(7, 7)", AudioVqeVoiceModFloat(7.0f, 7.0f), bits(7.0f)},
        {"fmod(5, 3)", AudioVqeVoiceModFloat(5.0f, 3.0f), bits(2.0f)},
        {"fmod(-5, 3)", AudioVqeVoiceModFloat(-5.0f, 3.0f), bits(-2.0f)},
        {"root of 4", AudioVqeVoiceSqrt(4.0f), bits(1.9999847f)},
        {"root of 0", AudioVqeVoiceSqrt(0.0f), 0x1F1EDBCA},
        {"1 / root of 0", AudioVqeVoiceRsqrt(0.0f), bits(2.972663e19f)},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(bits(c.value), c.expected) << c.what << " gave " << c.value;
    }
    // The split goes towards zero, so both parts carry the sign: -2.25 gives -2 and -0.25, where a
    // floor would give -3 and 0.75.
    int32_t whole = 0;
    EXPECT_EQ(AudioVqeVoiceIntegerDecimal(-2.25f, &whole), -0.25f);
    EXPECT_EQ(whole, -2);
}

// The errors are part of the behaviour, so each bound is a little above what the
// function reaches, and the checksum holds the values themselves.
TEST(FastMath, SweepsStayWithinTheirErrorsAndKeepTheirBits)
{
    using Function = float (*)(float);
    // One of the two bounds is 0 in each row. exp takes the relative one, since its results run
    // from about 1e-38 to 1e38 and no single absolute bound would mean anything at both ends.
    const struct {
        const char* name;
        Function function;
        double (*exact)(double);
        float from, to;
        double absolute, relative;
        uint32_t checksum;
    } cases[] = {
        {"sin", AudioVqeVoiceSinFloat, std::sin, -100.0f, 100.0f, 7e-6, 0, 0xF7580A69},
        {"cos", AudioVqeVoiceCosFloat, std::cos, -3.1415927f, 3.1415927f, 1e-6, 0, 0xA29CD8DB},
        {"asin", AudioVqeVoiceArcsinFloat, std::asin, -1.0f, 1.0f, 6e-5, 0, 0x92A4C3B2},
        {"acos", AudioVqeVoiceArccosFloat, std::acos, -1.0f, 1.0f, 6e-5, 0, 0xBC633E5C},
        {"atan", AudioVqeVoiceArctanFloat, std::atan, -20.0f, 20.0f, 2e-4, 0, 0x691BEE83},
        {"exp", AudioVqeVoiceExpFloat, std::exp, -87.0f, 88.0f, 0, 4e-7, 0xC70566A4},
        {"log", AudioVqeVoiceLogFloat, std::log, 1e-6f, 100.0f, 5e-6, 0, 0x5DF9156F},
        {"log10", AudioVqeVoiceLog10Float, std::log10, 1e-6f, 1e6f, 2.6e-6, 0, 0xB0A7D440},
        {"root", AudioVqeVoiceSqrt, std::sqrt, 1e-3f, 1e6f, 0, 1.2e-5, 0xBFF19869},
    };
    constexpr int kPoints = 200000;
    for (const auto& c : cases) {
        Crc32 checksum;
        double worst = 0;
        for (int i = 0; i <= kPoints; i++) {
            // Computed afresh from i, so that no rounding error builds up along the sweep. Both
            // ends are included: for sin, i = 0 gives -100, i = 100000 gives 0 and i = 200000
            // gives 100.
            const float x = c.from + (c.to - c.from) * (static_cast<float>(i) / kPoints);
            const float y = c.function(x);
            // Takes the float x after its rounding, so that only the function's own error is
            // measured and not that of the sample point.
            const double exact = c.exact(static_cast<double>(x));
            // The error as a share of what is allowed, so that 1.0 is the limit for absolute and
            // relative bounds alike. An error of 3.5e-6 in sin counts as 0.5.
            worst = std::max(worst, std::abs(y - exact) / (c.absolute + c.relative * std::abs(exact)));
            checksum.add(y);
        }
        EXPECT_LE(worst, 1.0) << c.name;
        EXPECT_EQ(checksum.value(), c.checksum) << c.name;
    }
}

// Both families agree for valid arguments; outside them only the car's marks the overflow.
TEST(FastMath, CarFormsDifferOnlyOutsideTheirDomain)
{
    // The flag is global and may still be set from earlier calls. It has to be 0 before the loop
    // for the check behind the loop to mean anything.
    giOverflow = 0;
    // The sweep begins at 0, so a logarithm of 0 must not raise the flag either. The power gets x
    // + 0.1, which keeps its base above 0 for the negative exponent.
    for (float x = 0.0f; x < 50.0f; x += 0.37f) {
        EXPECT_EQ(AudioSrecarCommonLogfc(x), AudioVqeVoiceLogFloat(x)) << x;
        EXPECT_EQ(AudioSrecarCommonLog10fc(x), AudioVqeVoiceLog10Float(x)) << x;
        EXPECT_EQ(AudioSrecarCommonPowfc(x + 0.1f, -1.7f), AudioVqeVoicePowFloat(x + 0.1f, -1.7f)) << x;
    }
    EXPECT_EQ(giOverflow, 0);
    // Only the flag matters here, so the result is dropped. This call has to follow the check for
    // 0, as it sets the flag.
    AudioSrecarCommonLogfc(-0.5f);
    EXPECT_EQ(giOverflow, 1);
}

TEST(Lanes, KnownValuesHaveTheirExactBits)
{
    using P = std::array<uint32_t, 4>;
    EXPECT_EQ(patterns(AudioVqeVoiceNeonRecpFour(FloatX4{0, 3, 1.625f, -1.625f})),
              (P{0x7F800000, 0x3EAAAAAB, 0x3F1D89D8, 0xBF1D89D8}));
    // The root of 2 is one unit below the correctly rounded 0x3FB504F3, and that is the value to
    // keep. Unlike the scalar root, the lanes give exactly 0 for 0.
    EXPECT_EQ(patterns(AudioVqeVoiceNeonSqrtFour(FloatX4{0, 2, 0.5f, 1e10f})),
              (P{0, 0x3FB504F2, 0x3F3504F2, 0x47C35000}));
    EXPECT_EQ(patterns(AudioVqeVoiceNeonSqrtRecpFour(FloatX4{0, 2, 0.5f, 1e10f})),
              (P{0x7F800000, 0x3F3504F4, 0x3FB504F4, 0x3727C5AC}));
    // 1000 gives a large finite value and not infinity, while -200 below comes out as exactly 0.
    EXPECT_EQ(patterns(AudioNeonExpFour(FloatX4{1.25f, 6.5f, -8.625f, 1000})),
              (P{0x405F61C8, 0x44264910, 0x393C4853, 0x7F3504A4}));
    EXPECT_EQ(AudioNeonExpFour(splat4(-200.0f))[2], 0.0f);
    // Division multiplies by the reciprocal, so 6 / 0 becomes 6 times infinity. Lane 1 is the one
    // with the zero divisor.
    EXPECT_EQ(AudioVqeVoiceNeonDivFour(splat4(6.0f), FloatX4{3, 0, kInfinity, 2})[1], kInfinity);

    // One, two and four lanes are the same function.
    const FloatX2 pair = {1.625f, 0.0f};
    EXPECT_EQ(bits(AudioVqeVoiceNeonRecpOne(1.625f)), 0x3F1D89D8u);
    EXPECT_EQ(AudioVqeVoiceNeonRecpTwo(pair)[0], AudioVqeVoiceNeonRecpOne(1.625f));
    EXPECT_EQ(AudioVqeVoiceNeonRecpTwo(pair)[1], kInfinity);
    EXPECT_EQ(bits(AudioVqeVoiceNeonSqrtOne(2.0f)), 0x3FB504F2u);
    EXPECT_EQ(AudioVqeVoiceNeonSqrtTwo(pair)[0], AudioVqeVoiceNeonSqrtOne(1.625f));
    EXPECT_EQ(AudioVqeVoiceNeonSqrtTwo(pair)[1], 0.0f);
    EXPECT_EQ(AudioVqeVoiceNeonSqrtRecpTwo(pair)[1], kInfinity);
}

// All kinds of lanes, mixed: zeros, infinities, subnormal and gigantic values, no
// numbers. The checksums were made by an Arm processor's own instructions.
TEST(Lanes, EstimatesAndStepsAreThoseOfTheArmProcessor)
{
    // A fixed start makes the sequence the same in each run. The unsigned product wraps by
    // definition, and the shift mixes high bits into the low ones, which repeat after a short
    // period in such a generator.
    uint32_t state = 1;
    const auto next = [&state] {
        state = state * 1664525u + 1013904223u;
        return static_cast<int32_t>(state ^ (state >> 15));
    };
    // One checksum for each operation, so that a failure names the operation that changed.
    Crc32 estimates, roots, steps, reciprocals, square_roots, exponentials, logarithms, integers;
    const auto add_lanes = [](Crc32& checksum, FloatX4 v) {
        for (int k = 0; k < 4; k++) {
            checksum.add(v[k]);
        }
    };
    for (int i = 0; i < 100000; i++) {
        // Braces evaluate next() from left to right, which function arguments would not promise.
        // Eight numbers are drawn in each pass, even when fixed lanes replace them below, so the
        // later passes do not shift.
        IntX4 a = {next(), next(), next(), next()};
        IntX4 b = {next(), next(), next(), next()};
        if (i % 8 == 0) {
            // Leaves the sign, the fraction and the lowest exponent bit, so the exponent field is
            // 0 or 1: zeros, subnormals and the smallest normal values.
            a &= static_cast<int32_t>(0x80FFFFFF);
        } else if (i % 8 == 1) {
            // The lanes are 0, infinity, -0 and -infinity. Together with b, the first three make
            // the step multiply zero by infinity, which must count as a product of 0 and give 2;
            // the last is an ordinary infinite product.
            a = IntX4{0, 0x7F800000, INT32_MIN, INT32_MIN | 0x7F800000};
            b = IntX4{0x7F800000, 0, 0x7F800000, 0x40000000};
        } else if (i % 8 == 2) {
            // Sets the upper six exponent bits, so the field lies between 252 and 255: values from
            // 2^125 up, infinities and NaNs. From field 253 on, the reciprocal of a finite value
            // falls below the normal range.
            a |= 0x7E000000;
        }
        const FloatX4 x = floats4(a);
        const FloatX4 y = floats4(b);
        add_lanes(estimates, reciprocal_estimate4(x));
        add_lanes(roots, reciprocal_root_estimate4(x));
        add_lanes(steps, reciprocal_step4(x, y));
        add_lanes(reciprocals, reciprocal4(x));
        add_lanes(square_roots, root4(x));
        add_lanes(exponentials, exp4(x));
        add_lanes(logarithms, log4(abs4(x)));
        // Converted back to float so that add_lanes can take it. This covers the ends of int32 for
        // values out of range, and 0 for NaN.
        add_lanes(integers, to_float4(truncate4(x)));
    }
    EXPECT_EQ(estimates.value(), 0x4A701008u);
    EXPECT_EQ(roots.value(), 0xA8808663u);
    EXPECT_EQ(steps.value(), 0x23C7BA92u);
    EXPECT_EQ(reciprocals.value(), 0x9BB1BF08u);
    EXPECT_EQ(square_roots.value(), 0x3EFD7478u);
    EXPECT_EQ(exponentials.value(), 0x26708332u);
    EXPECT_EQ(logarithms.value(), 0x6C5F7085u);
    EXPECT_EQ(integers.value(), 0x99F98DFBu);
}

TEST(Lanes, LogVecTakesFoursByPolynomialAndTheRestByTheLibrary)
{
    // The first four go through the lanes and the last two through the library, with a 0 in both
    // groups because the two treat it differently.
    std::vector<float> x = {0.001f, 1.0f, 0.0f, 12345.0f, 2.5f, 0.0f};
    std::vector<float> longer(10, 1.0f);
    std::copy(x.begin(), x.end(), longer.begin() + 4);
    // Source and destination are the same array. With n = 8 both groups of four are vector code,
    // and element 8 must keep its 2.5, which shows that nothing is written behind n.
    LogVec(longer.data(), longer.data(), 8);
    EXPECT_NEAR(longer[4], std::log(0.001f), 2e-6);
    EXPECT_EQ(longer[8], 2.5f);
    LogVec(x.data(), x.data(), 6);
    EXPECT_NEAR(x[0], std::log(0.001f), 2e-6);
    EXPECT_EQ(x[1], 0.0f);
    EXPECT_TRUE(std::isnan(x[2]));
    EXPECT_NEAR(x[3], std::log(12345.0f), 2e-6);
    // Exact equality holds here because the rest is computed in double and then rounded, just as
    // on the right-hand side. The lanes only get a tolerance.
    EXPECT_EQ(x[4], static_cast<float>(std::log(2.5)));
    EXPECT_EQ(x[5], -kInfinity);
    // A negative count enters neither loop, so the call must return without touching the array.
    LogVec(x.data(), x.data(), -1);
}

}  // namespace
