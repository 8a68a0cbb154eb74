/*
 * Checks the filter and its Kalman adaptation against hand-worked numbers, a model in double
 * precision and a second run of the same code. A small struct holds the state of one bin, so a
 * case is set up, stepped once and compared field by field; other cases hand whole arrays to the
 * library. Adaptation overwrites taps, uncertainty and error power in place, so a test that needs
 * the old values must read them before the call.
 */
#include "algo/fixed_frame/kalman.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <cstring>

#include "algo/common/test_signals.h"
#include "algo/fixed_frame/idioms.h"

namespace {

using namespace fix;
using Complex = std::complex<double>;
using testing::ElementsAre;

// One bin of a filter with up to three taps.
struct Bin {
    int32_t tap_count = 1;
    // Pairs in Q28. With one bin a row is just two words, so tap t starts at 2 * t.
    int32_t taps[6] = {};
    uint32_t uncertainty = q31(0.1);
    int64_t error_power = 0;
    int32_t references[3][2] = {};
    int32_t error[2] = {};
    int32_t factor = 0;

    // The address of `flag` serves as the whole `adapt` array, since the bin count is 1. Three
    // pointers are handed over, but the library reads only the first `tap_count`.
    void adapt(int16_t flag, int32_t force)
    {
        const int32_t* const pointers[] = {references[0], references[1], references[2]};
        AudioCommonFilterKalman(taps, &uncertainty, &error_power, tap_count, pointers, error, &factor, &flag, force, 1);
    }
};

TEST(Kalman, OneStepAndWhoMoves)
{
    const Bin start = {.references = {{1 << 20, 0}}, .error = {1 << 19, 0}};
    Bin forced = start;
    forced.adapt(1, 1);
    // S is 2 * 2^40 = 2^41, and 0.6 of the error's 2^39 enters Phi before the gain is found. K =
    // 0.1 / (0.6 * 2^39 + 0.1 * 2^41) = 0.1 / 2^39, so the tap moves by 2 K * 2^39 = 0.2.
    EXPECT_NEAR(forced.taps[0], 53687091, 2);
    // K S = 0.4, which leaves 0.6 of the error.
    EXPECT_NEAR(forced.factor, 1288490189, 10);
    // 0.1 + 0.0001 - 0.1 * 0.4 / 3 = 0.0867667 in Q31.
    EXPECT_NEAR(forced.uncertainty, 186329998, 2);

    Bin frozen = start;
    frozen.adapt(0, 0);
    EXPECT_EQ(frozen.taps[0], 0);
    EXPECT_EQ(frozen.uncertainty, start.uncertainty);
    EXPECT_EQ(frozen.error_power, forced.error_power);

    Bin adapting = start;
    adapting.adapt(1, 0);
    // Without force the error power stays 0, so P cancels and K = 1 / S: the tap moves by 2 * 2^39
    // / 2^41 = 0.5.
    EXPECT_NEAR(adapting.taps[0], 1 << 27, 2);
    EXPECT_EQ(adapting.error_power, 0);

    // With references at zero K is 0: the uncertainty is raised to 0.01 and gains the drift, and
    // the whole error remains.
    Bin silent = {.uncertainty = 0, .error = {1000, 0}};
    silent.adapt(1, 1);
    EXPECT_EQ(silent.taps[0], 0);
    EXPECT_EQ(silent.uncertainty, 21474836u + 214748);
    EXPECT_EQ(silent.factor, kMax32);
}

TEST(Kalman, FollowsItsFormulaAtEveryLevel)
{
    signals::Random random(1);
    for (int trial = 0; trial < 5000; ++trial) {
        // At most 2^29 for each part keeps S below 3 * 2^60, so no power is clamped and the plain
        // formula holds.
        const double reference_size = std::exp2(random.between(1, 29));
        const double error_size = std::exp2(random.between(1, 30));
        const auto value = [&](double size) { return static_cast<int32_t>(size * random.between(-1, 1)); };
        Bin bin = {.tap_count = 3,
                   .uncertainty = static_cast<uint32_t>(random.between(0.01, 0.99) * kMax32),
                   .error_power = static_cast<int64_t>(std::exp2(random.between(-1, 62))),
                   .error = {value(error_size), value(error_size)}};
        Complex references[3];
        double total = 0;
        for (int t = 0; t < 3; ++t) {
            references[t] =
                Complex(bin.references[t][0] = value(reference_size), bin.references[t][1] = value(reference_size));
            total += 2 * std::norm(references[t]);
        }
        // Read before the step, which overwrites it.
        const double p = bin.uncertainty / 0x1p31;
        // Odd trials are forced and move the error power too; in even ones it stays as set. The
        // taps move in both.
        bin.adapt(1, trial % 2);

        // The error power is read after the step, because the gain uses the value already
        // smoothed.
        const double k = p / (static_cast<double>(bin.error_power) + total * p);
        double factor = 1;
        // Tiny references can truncate to 0, and with no error power either, `k` would be
        // infinite.
        for (int t = 0; t < 3 && total > 0; ++t) {
            const Complex step = 0x1p29 * k * Complex(bin.error[0], bin.error[1]) * std::conj(references[t]);
            // One unit for rounding, plus a relative part for the limited bits of the gain.
            const double tolerance = 1 + std::abs(step) * 1e-7;
            ASSERT_NEAR(bin.taps[2 * t], std::clamp(step.real(), -0x1p31, 0x1p31), tolerance) << trial;
            ASSERT_NEAR(bin.taps[2 * t + 1], std::clamp(step.imag(), -0x1p31, 0x1p31), tolerance) << trial;
            factor *= 1 - 2 * k * std::norm(references[t]);
        }
        ASSERT_NEAR(bin.factor / 0x1p31, factor, 1e-7) << trial;
        ASSERT_NEAR(bin.uncertainty / 0x1p31, p + 0.0001 - (total > 0 ? k * total * p / 3 : 0), 1e-7) << trial;
    }
}

TEST(Kalman, LearnsAPathInEveryBin)
{
    constexpr int kBins = 4;
    const Complex path[2][kBins] = {{{0.5, 0.1}, {-1.5, 0}, {0, 0.02}, {2, -2}},
                                    {{0.2, 0}, {0, 0.7}, {0, 0}, {-1, 0.3}}};
    int32_t taps[2][kBins][2] = {};
    int32_t references[2][kBins][2] = {};
    uint32_t uncertainty[kBins] = {q31(0.9), q31(0.9), q31(0.9), q31(0.9)};
    int64_t error_power[kBins] = {};
    signals::Random random(2);
    for (int frame = 0; frame < 1500; ++frame) {
        // The second tap hears the previous frame, so this copy must come before the new values
        // are drawn.
        std::memcpy(references[1], references[0], sizeof references[0]);
        int32_t heard[2 * kBins];
        for (int k = 0; k < kBins; ++k) {
            references[0][k][0] = static_cast<int32_t>(1e5 * random.normal());
            references[0][k][1] = static_cast<int32_t>(1e5 * random.normal());
            Complex sum(300 * random.normal(), 300 * random.normal());
            for (int t = 0; t < 2; ++t) {
                sum += path[t][k] * Complex(references[t][k][0], references[t][k][1]);
            }
            heard[2 * k] = static_cast<int32_t>(sum.real());
            heard[2 * k + 1] = static_cast<int32_t>(sum.imag());
        }
        const int32_t* const pointers[] = {references[0][0], references[1][0]};
        int32_t factors[kBins];
        // Works in place: from here on `heard` is the error that the adaptation needs.
        AudioCommonFiltering(heard, pointers, taps[0][0], heard, 2, kBins);
        AudioCommonFilterKalman(taps[0][0], uncertainty, error_power, 2, pointers, heard, factors, nullptr, 1, kBins);
    }
    for (int t = 0; t < 2; ++t) {
        for (int k = 0; k < kBins; ++k) {
            EXPECT_LT(std::abs(Complex(taps[t][k][0], taps[t][k][1]) / 0x1p28 - path[t][k]), 0.01) << t << k;
        }
    }
}

TEST(Kalman, ABinFaresAlikeAloneAndAmongOthers)
{
    // More than two blocks of 64: 64 + 64 + 7, so full blocks and a short last one are both
    // covered.
    constexpr int kBins = 135;
    signals::Random random(3);
    std::vector<Bin> alone(kBins);
    int32_t taps[3][kBins][2], references[3][kBins][2], error[kBins][2], factors[kBins], left[kBins][2];
    uint32_t uncertainty[kBins];
    int64_t error_power[kBins];
    int16_t adapt[kBins];
    for (int k = 0; k < kBins; ++k) {
        // Every seventh bin has silent references, in the same block as loud ones.
        const double size = k % 7 == 0 ? 0 : std::exp2(random.between(1, 30));
        Bin& bin = alone[k];
        bin.tap_count = 3;
        for (int part = 0; part < 2; ++part) {
            error[k][part] = bin.error[part] = static_cast<int32_t>(1e8 * random.between(-1, 1));
            for (int t = 0; t < 3; ++t) {
                taps[t][k][part] = bin.taps[2 * t + part] = static_cast<int32_t>(1e9 * random.between(-1, 1));
                references[t][k][part] = bin.references[t][part] = static_cast<int32_t>(size * random.between(-1, 1));
            }
        }
        uncertainty[k] = bin.uncertainty = static_cast<uint32_t>(random.between(0, 1) * kMax32);
        error_power[k] = bin.error_power = static_cast<int64_t>(std::exp2(random.between(0, 50)));
        adapt[k] = k % 3 != 0;
    }
    const int32_t* const pointers[] = {references[0][0], references[1][0], references[2][0]};
    AudioCommonFiltering(error[0], pointers, taps[0][0], left[0], 3, kBins);
    AudioCommonFilterKalman(taps[0][0], uncertainty, error_power, 3, pointers, error[0], factors, adapt, 0, kBins);

    for (int k = 0; k < kBins; ++k) {
        SCOPED_TRACE(k);
        Bin& bin = alone[k];
        // Six products, each below 2^60, fit into 64 bits.
        int64_t re_q28 = 0, im_q28 = 0;
        for (int t = 0; t < 3; ++t) {
            const int64_t tap_re = bin.taps[2 * t], tap_im = bin.taps[2 * t + 1];
            re_q28 += tap_re * bin.references[t][0] - tap_im * bin.references[t][1];
            im_q28 += tap_re * bin.references[t][1] + tap_im * bin.references[t][0];
        }
        EXPECT_THAT(left[k],
                    ElementsAre(sub32(bin.error[0], sat32(re_q28 >> 28)), sub32(bin.error[1], sat32(im_q28 >> 28))));
        // Comes after the prediction above, which needs the taps as they were before learning.
        bin.adapt(adapt[k], 0);
        for (int t = 0; t < 3; ++t) {
            EXPECT_THAT(taps[t][k], ElementsAre(bin.taps[2 * t], bin.taps[2 * t + 1]));
        }
        EXPECT_EQ(std::tie(uncertainty[k], error_power[k], factors[k]),
                  std::tie(bin.uncertainty, bin.error_power, bin.factor));
    }
}

TEST(Kalman, LearnsTheSameWhenNobodyAsksForTheFactor)
{
    // With flag 0 and no factor wanted, the library skips the block after moving the error power;
    // with 1 it learns and leaves out only the factor.
    for (const int16_t flag : {int16_t{0}, int16_t{1}}) {
        Bin asked = {.references = {{1 << 20, -5000}}, .error = {1 << 19, 70000}};
        Bin unasked = asked;
        asked.adapt(flag, 0);
        const int32_t* const reference = unasked.references[0];
        AudioCommonFilterKalman(unasked.taps, &unasked.uncertainty, &unasked.error_power, 1, &reference, unasked.error,
                                nullptr, &flag, 0, 1);
        EXPECT_THAT(unasked.taps, testing::ElementsAreArray(asked.taps));
        EXPECT_EQ(std::tie(unasked.uncertainty, unasked.error_power), std::tie(asked.uncertainty, asked.error_power));
    }
}

TEST(Kalman, FullScaleIsClamped)
{
    Bin bin = {.tap_count = 3, .uncertainty = UINT32_MAX, .error_power = kMax64, .error = {kMin32, kMin32}};
    std::ranges::fill(bin.taps, kMin32);
    for (auto& reference : bin.references) {
        std::ranges::fill(reference, kMin32);
    }
    const int32_t* const pointers[] = {bin.references[0], bin.references[1], bin.references[2]};
    int32_t out[2];
    AudioCommonFiltering(bin.error, pointers, bin.taps, out, 3, 1);
    // Each tap is -8 - 8i, so the real parts cancel and the imaginary sum clamps to the largest
    // word. Subtracting 0 and that from the least word gives the least word twice.
    EXPECT_THAT(out, ElementsAre(kMin32, kMin32));
    bin.adapt(1, 1);
    // S and Phi both clamp to about 2^63 and P to about 1, so K = 2^-64. The error times the
    // conjugate reference is 2^63, which makes the step 1.0, or 2^28.
    EXPECT_NEAR(bin.taps[0], kMin32 + (1 << 28), 2);
    // Each tap's power is clamped to S, so each leaves 1 - 0.5, and 0.5^3 = 0.125.
    EXPECT_NEAR(bin.factor, q31(0.125), 10);
}

TEST(Kalman, Reciprocal)
{
    for (const uint64_t x : {uint64_t{1}, uint64_t{3}, uint64_t{1000003}, uint64_t{1} << 40, uint64_t{kMax64}}) {
        // Reads x as a value from 1 to below 2: 3 has one fraction bit and stands for 1.5, so 2^63
        // / 3 is expected.
        const int bits = static_cast<int>(std::bit_width(x)) - 1;
        const double expected = std::ldexp(1.0, 62 + bits) / static_cast<double>(x);
        EXPECT_NEAR(static_cast<double>(AudioCommonRecipf64(x, bits, 62)) / expected, 1, 0x1p-30) << x;
    }
    EXPECT_EQ(AudioCommonRecipf64(0, 0, 62), kMax64);
    // 2^(124 + 10 - 62) = 2^72 does not fit and is clamped.
    EXPECT_EQ(AudioCommonRecipf64(1, 10, 62), kMax64);
}

}  // namespace
