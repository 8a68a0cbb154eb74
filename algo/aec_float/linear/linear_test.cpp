// The arithmetic of the two filters, on spectra that have the same value in every bin.
#include <gtest/gtest.h>

#include "algo/aec_float/test_canceller.h"

namespace {

using namespace aec_float;

// All zero, the top bin's flag included. The other bins still learn in these tests because the
// filters run with kAllBinsAdapt.
constexpr int8_t kNoFlags[kMaxBins + 1] = {};

// Fills the top bin as well, so that a test would notice if it were adapted.
Spectrum flat(float re, float im = 0.0f)
{
    Spectrum spectrum;
    for (int k = 0; k <= kMaxBins; ++k) {
        set_bin(spectrum.data(), k, {re, im});
    }
    return spectrum;
}

struct FloatAecLinear : testing::Test {
    TestCanceller aec{{}};
    // These references point into aec.state, so aec has to be declared before them.
    AecKalmanRecord& kalman = aec.state.klmRecords[0][0];
    AecNlmsRecord& nlms = aec.state.nlmsRecords[0][0];
    Spectrum error;

    // Bypasses the ring: the single partition reads the given spectrum directly. The pointer is
    // set anew at each step because the reference may be a temporary that lives only as long as
    // the call.
    void step_kalman(const Spectrum& reference, const Spectrum& input)
    {
        kalman.partCount = 1;
        kalman.partSpec[0] = reference.data();
        AudioVqeAecKalmanFilter(&kalman, input.data(), error.data(), kNoFlags, kMaxBins, 48);
    }
};

TEST_F(FloatAecLinear, KalmanStepsShrinkAsItGrowsSure)
{
    // Row 2 by hand: the error is 1 − 0.5 = 0.5 and errPsd is 0.85 · 1 + 0.15 · 0.25 = 0.8875.
    // expected is 0.5001 + 0.8875 = 1.3876, so mu is 0.5001 / 1.3876 = 0.360406. The weight grows
    // by mu · 0.5 to 0.680203, and the factor is 1 − mu = 0.639594.
    const struct {
        float error, weight, covariance, error_psd, factor;
    } steps[] = {{1, 0.5f, 0.5001f, 1, 0.5f},
                 {0.5f, 0.680203f, 0.324959f, 0.8875f, 0.639594f},
                 {0.319797f, 0.775136f, 0.234139f, 0.769715f, 0.703146f}};
    for (const auto& step : steps) {
        step_kalman(flat(0, 1), flat(0, 1));
        for (const int k : {0, 511}) {
            EXPECT_NEAR(bin_at(error.data(), k).im, step.error, 1e-6);
            EXPECT_NEAR(bin_at(kalman.coef, k).re, step.weight, 1e-6);
            EXPECT_NEAR(kalman.cov[k], step.covariance, 1e-6);
            EXPECT_NEAR(kalman.errPsd[k], step.error_psd, 1e-6);
            EXPECT_NEAR(kalman.posteriorFactor[k], step.factor, 1e-6);
        }
        // The reference has sound in the top bin too, yet its flag of 0 keeps the coefficient at
        // 0.
        EXPECT_EQ(power_of(bin_at(kalman.coef, 512)), 0.0f);
    }
}

TEST_F(FloatAecLinear, KalmanUpdatesLearnWhatItsStepsDo)
{
    TestCanceller other({});
    AecKalmanRecord& updated = other.state.klmRecords[0][0];
    const Spectrum sound = flat(0, 1);
    updated.partCount = 1;
    updated.partSpec[0] = sound.data();
    PerBinWithTop power;
    // The bare update does not count frames, so the loop does it for that record, while
    // step_kalman counts for the other. Both do the same arithmetic on the same error, so the rows
    // have to match exactly.
    for (updated.frameCount = 1; updated.frameCount <= 3; ++updated.frameCount) {
        step_kalman(sound, sound);
        AudioVqeAecFilterUpdateKlm(&updated, error.data(), power.data(), kNoFlags);
        EXPECT_TRUE(std::equal(kalman.coef, kalman.coef + kalman.coefStride, updated.coef));
        EXPECT_TRUE(std::equal(kalman.cov, kalman.cov + kalman.covStride, updated.cov));
    }
}

TEST_F(FloatAecLinear, KalmanFloorsChangeAtTheSplit)
{
    kalman.covFloorLo = 0.25f;
    kalman.factorFloorHi = 0.125f;
    // A reference power of 1000² against an error power of 1 explains nearly everything:
    // covariance and factor would fall almost to 0, and what remains is the floor on each side of
    // the split.
    step_kalman(flat(1000), flat(1));
    const int split = kalman.splitBin;
    EXPECT_EQ(kalman.cov[split - 1], 0.25f);
    EXPECT_EQ(kalman.cov[split], 0.01f);
    EXPECT_EQ(kalman.posteriorFactor[split - 1], 0.5f);
    EXPECT_EQ(kalman.posteriorFactor[split], 0.125f);
    AudioVqeAecKalmanReset(&aec.state, &kalman);
    // With a silent reference nothing is explained: the factor stays 1, and the reset covariance
    // of 1 meets the cap of 0.99.
    step_kalman(flat(0), flat(1));
    EXPECT_EQ(kalman.cov[split], 0.99f);
    EXPECT_EQ(kalman.posteriorFactor[split], 1.0f);
}

TEST_F(FloatAecLinear, KalmanForgetsAllWhenItsErrorIsMoreThan20DbAboveTheInput)
{
    // A weight of 11 leaves 1 − 11 = −10, whose power of 100 is exactly 100 times the input's and
    // not yet more. 11.1 leaves −10.1 with a power of 102.01, and the coefficients are cleared.
    for (const float weight : {11.0f, 11.1f}) {
        std::ranges::copy(flat(weight), kalman.coef);
        step_kalman(flat(1), flat(1));
        EXPECT_EQ(kalman.coef[0] == 0.0f, weight > 11.0f);
    }
}

TEST_F(FloatAecLinear, NlmsStepsAreClampedAndElseNormalised)
{
    const Spectrum reference = flat(0, 2);
    nlms.partCount = 2;
    nlms.partSpec[0] = nlms.partSpec[1] = reference.data();
    PerBin power;
    power.fill(9);
    aec.state.refPower[0].fill(4);
    // Bin 1 gets a loud reference so that its normalised error, about 0.00005, stays under the
    // clamp. In bin 0 it would be about 0.045 and is cut to 0.002, which gives 0.1 · 0.002 · 2 =
    // 0.0004.
    aec.state.refPower[0][1] = 4000;
    AudioVqeAecFilterUpdateNlms(&nlms, flat(3).data(), power.data(), kMaxBins);
    // Both partitions read the same reference, so both rows, 1026 floats apart, must have taken
    // the same step. It is negative imaginary because the reference is conjugated.
    for (const float* row : {nlms.coef, nlms.coef + 1026}) {
        EXPECT_NEAR(bin_at(row, 0).im, -0.0004, 1e-9);
        EXPECT_NEAR(bin_at(row, 1).im, -0.1 * std::sqrt(0.02) * 3 / (2 * 4000 + 0.15 * 9) * 2, 1e-11);
    }
}

// New parameters may bring some in the middle of a call.
TEST_F(FloatAecLinear, NlmsWithoutPartitionsStillFollowsTheError)
{
    nlms.partCount = 0;
    PerBin power;
    power.fill(100);
    AudioVqeAecFilterUpdateNlms(&nlms, flat(10).data(), power.data(), kMaxBins);
    // One frame of power 100 brings the averages to 15 and 2, as weights of 0.15 and 0.02 do from
    // a start at 0.
    EXPECT_NEAR(nlms.errPowFast[511], 15, 1e-4);
    EXPECT_NEAR(nlms.errPowSlow[511], 2, 1e-4);
}

TEST_F(FloatAecLinear, TheArrayFilterShiftsAndConjugatesItsCoefficients)
{
    const Spectrum reference = flat(0, 1);
    const float* const spectra[] = {reference.data(), reference.data()};
    const float rows[] = {9, 9, 1, 2, 3, 4, /* second partition */ 9, 9, 10, 20, 30, 40};
    // Bin 2 takes coefficient 1 and bin 3 takes coefficient 2. In bin 2, conj(1 + 2i) · i = 2 + i,
    // and the second partition adds 20 + 10i: 22, 11. Bin 4 has no coefficient left and becomes 0;
    // bins outside 2 .. 4 keep their −1.
    const AecArrayFilterShape shape = {.firstBin = 2,
                                       .lastBin = 4,
                                       .firstCoefBin = 1,
                                       .lastCoefBin = 2,
                                       .rowStride = 6,
                                       .partitions = 2,
                                       .conjugate = 1};
    std::vector<float> out(12, -1);
    AudioVqeAecLinearArrayFilterOrg(spectra, rows, out.data(), &shape);
    EXPECT_EQ(out, (std::vector<float>{-1, -1, -1, -1, 22, 11, 44, 33, 0, 0, -1, -1}));
}

TEST_F(FloatAecLinear, StagesOfOneFilterLearnToo)
{
    AecStageBlock& block = aec.state.stageBlocks[0][0];
    nlms.partCount = kalman.partCount = 1;
    std::ranges::copy(flat(10), aec.state.refRing[0]);
    aec.state.refPower[0].fill(100);
    AudioVqeAecNlmsAdaptiveFilter(&aec.state, &block, flat(10).data(), error.data());
    // The clamped step makes the weight 0.1 · 0.002 · 10 = 0.002. Times the reference of 10 that
    // is an echo of 0.02, so the error after the update is 9.98.
    EXPECT_NEAR(error[0], 10 - 0.1 * 0.002 * 100, 1e-5);
    AudioVqeAecKalmanAdaptiveFilter(&aec.state, &block, flat(10).data(), error.data());
    EXPECT_NEAR(error[0], 5, 1e-5);
    block.aPosteriori = 0;
    AudioVqeAecKalmanAdaptiveFilter(&aec.state, &block, flat(10).data(), error.data());
    // Without aPosteriori the result is still the error of 5 times the second factor from
    // KalmanStepsShrinkAsItGrowsSure. That factor holds here because all powers are 100 times
    // larger and their ratios are unchanged.
    EXPECT_NEAR(error[0], 5 * 0.639594, 1e-5);
}

TEST_F(FloatAecLinear, NewParametersKeepTheCoefficientsAndOneStageJoinsBothHalves)
{
    TestCanceller two({.refs = 2}, AUDIO_VQE_AEC_CFG_TAB);
    const AecKalmanRecord& first = two.state.klmRecords[0][0];
    first.coef[5] = 0.5f;
    first.cov[5] = 0.1f;
    AudioVqeAecParams params = AUDIO_VQE_AEC_CFG_TAB;
    params.stageCount = 1;
    ASSERT_EQ(AudioVqeAecSetParams(&two.state, &params), 0);
    EXPECT_EQ(first.coef[5], 0.5f);
    // The small covariance is gone although the coefficient survived: the filter must be ready to
    // move again under the new layout.
    EXPECT_EQ(first.cov[5], 1.0f);
    // The single stage takes 12 partitions of reference 0 and then 20 of reference 1, whose delays
    // start again at 0.
    ASSERT_EQ(first.partCount, 12 + 20);
    EXPECT_EQ(std::tuple(first.partChan[11], first.partDelay[11]), std::tuple(0, 11));
    EXPECT_EQ(std::tuple(first.partChan[12], first.partDelay[12]), std::tuple(1, 0));
}

}  // namespace
