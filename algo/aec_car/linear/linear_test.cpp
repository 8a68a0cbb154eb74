// The filters' arithmetic, and what the linear stage does around them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/aec_car/linear/linear_stage.h"
#include "algo/aec_car/linear/spectrum_math.h"
#include "algo/aec_car/test_car.h"

namespace {

using namespace car_aec;
using namespace signals;
using testing::Each;
using testing::ElementsAre;
using testing::FloatEq;

// Gives each test a canceller of its own. car must stay the first member, since the references are
// bound to what it holds. work begins as all zeros, which the tests count on for the bins that
// they do not set.
class CarLinear : public testing::Test {
protected:
    TestCar car;
    SreCarAecState& state = *car.state;
    SreCarAecCommon& common = *car.common;
    SreCarAecFilterBlock& block = state.filters[0];
    std::unique_ptr<CarAecWork> work = std::make_unique<CarAecWork>();
};

TEST_F(CarLinear, KalmanStepsAsFarAsItIsUnsure)
{
    state.newestSlot = 7;
    state.referenceHistory[0][7][10] = 10;
    block.kalmanErrorPower[5] = 100;
    work->error[10] = 10;
    ZelvoSreCarAecUpdateKalman(&state, &block, work->error, &work->filters.kalman);
    // The expected power is 100 + 1 x 10 x 10 = 200, so partition 0 steps by 10 x 10 / 200 = 0.5.
    // The others see no reference: their weights stay, and a covariance of 1 plus 1e-4 is cut to
    // 0.99.
    for (int j = 0; j < kPartitions; ++j) {
        EXPECT_NEAR(block.kalmanWeights[j][10], j == 0 ? 0.5 : 0, 1e-6);
        EXPECT_NEAR(block.kalmanCovariance[j][5], j == 0 ? 0.5001 : 0.99, 1e-6);
        EXPECT_NEAR(block.kalmanProcessNoise[j][5], j == 0 ? 0.005098 : 9.8e-5, 1e-8);
    }
}

// Bins 0 to 2: a small step, one beyond the limit, and an error twice its long-term level.
TEST_F(CarLinear, NlmsLimitsErrorAndStep)
{
    const float errors[] = {1, 1000, 2};
    float power[kBins] = {};
    // Slot 0 is one step on from slot 11, so partition 1 is the one that learns.
    state.newestSlot = 11;
    for (int k = 0; k < 3; ++k) {
        state.referenceHistory[0][0][2 * k + 1] = 1000;  // of one frame ago
        state.referencePower[0][k] = 50000;
        // With 12 x 50000 from the reference this makes a norm of 1e6.
        block.fastErrorPower[k] = 400000;
        block.slowErrorPower[k] = k == 2 ? 1 : 1e9f;
        work->error[2 * k] = errors[k];
        power[k] = errors[k] * errors[k];
    }
    ZelvoSreCarAecFilterUpdateNlms(&state, &block, work->error, power);
    // The free steps are 1e-6, 1e-3 and, its error cut from 2 to 1, 1e-6; the second is limited to
    // 2e-6. Times a mu of 0.1 and the reference's 1000 that is 1e-4, 2e-4 and 1e-4, negative
    // because the imaginary reference is conjugated.
    EXPECT_THAT(std::span(block.nlmsWeights[1]).first(6),
                ElementsAre(0, FloatEq(-1e-4f), 0, FloatEq(-2e-4f), 0, FloatEq(-1e-4f)));
    EXPECT_THAT(block.nlmsWeights[0], Each(0));
}

// The microphone has 10 in bins 0 to 3, the reference 1; the weights are the estimates.
TEST_F(CarLinear, SmallerErrorWinsAndNeverExceedsTheMicrophone)
{
    // In turn: NLMS wins with 1 against 3, Kalman with -2 against 3, a tie of 2 and -2 keeps NLMS,
    // and -20 against -30 is halved to the microphone's 10.
    const struct {
        float nlms, kalman, error;
    } bins[] = {{9, 7, 1}, {7, 12, -2}, {8, 12, 2}, {30, 40, -10}};
    for (const int variant : {0, 1, 2}) {
        // Each run moves weights and averages, so every variant needs a fresh start.
        ZelvoSreCarAECInit(&state);
        for (int k = 0; k < 4; ++k) {
            work->mic[2 * k] = 10;
            state.referenceHistory[0][0][2 * k] = 1;
            block.nlmsWeights[0][2 * k] = bins[k].nlms;
            block.kalmanWeights[0][2 * k] = bins[k].kalman;
        }
        if (variant == 2) {
            ZelvoSreCarAecTwoAdaptivefilter(&state, &block, &work->filters, work->mic, work->error, work->secondOut,
                                            work->frame);
        } else {
            (variant == 0 ? ZelvoSreCarAecTwoAdaptivefilterHybird : ZelvoSreCarAecTwoAdaptivefilterHybird2)(
                &state, &block, &state.filters[1], &work->filters, work->mic, work->error, work->secondOut,
                work->frame);
        }
        for (int k = 0; k < 4; ++k) {
            EXPECT_FLOAT_EQ(work->error[2 * k], bins[k].error);
            EXPECT_FLOAT_EQ(work->secondOut[2 * k], bins[k].error);
        }
        EXPECT_NE(block.kalmanWeights[0][0], bins[0].kalman);
    }
}

TEST_F(CarLinear, FrozenVariantLeavesTheNlmsWeights)
{
    work->mic[0] = state.referenceHistory[0][0][0] = 1000;
    // The frozen variant must come first: the check at the top of the second round sees what it
    // did. The adapting variant then shows that this input does move the weights.
    for (const auto filters : {ZelvoSreCarAecTwoAdaptivefilterHybird2, ZelvoSreCarAecTwoAdaptivefilterHybird}) {
        EXPECT_EQ(block.nlmsWeights[0][0], 0);
        filters(&state, &block, &state.filters[1], &work->filters, work->mic, work->error, work->secondOut,
                work->frame);
    }
    EXPECT_GT(block.nlmsWeights[0][0], 0);
}

TEST_F(CarLinear, FilterWithOwnWeightsEndsAtTheirLastBin)
{
    for (auto& spectrum : state.referenceHistory[0]) {
        std::ranges::fill(spectrum, 1.0f);
    }
    const auto weights = std::make_unique<float[][2 * kBins]>(kPartitions);
    // The last bin of the last partition gives 2 x (1 + i) = 2 + 2i, and the negative as error,
    // since the microphone is zero. The 5 belongs to bin 0 and must not appear there; the 99s have
    // to be cleared.
    weights[11][510] = 2;
    weights[1][0] = 5;
    work->frame[512] = work->error[512] = 99;
    ZelvoSreCarAecFilter0(&state, &block, weights.get(), work->mic, work->error, work->frame);
    EXPECT_THAT(std::span(work->frame).last(4), ElementsAre(2, 2, 0, 0));
    EXPECT_THAT(std::span(work->error).last(4), ElementsAre(-2, -2, 0, 0));
}

TEST(CarSpectrumMath, DivergingBinsComeDownToTheLimit)
{
    // Bin 0 has power 100 against 25, so it is halved, and the factor 2 brings it back to 6 and 8.
    // Bin 1 is below its limit and just doubled.
    float spectrum[] = {6, 8, 3, 4};
    const float power[] = {100, 25};
    const float limit[] = {25, 100};
    CarAudioVqeAecDivergeRistrict(spectrum, power, limit, 2, 2.0f);
    EXPECT_THAT(spectrum, ElementsAre(6, 8, 6, 8));
}

TEST_F(CarLinear, ReferencesExchangeTheirLowestBins)
{
    car.step(to_int16(silence(kRateHz, 0.008)), to_int16(noise(kRateHz, 0.008, 1, -20)), 0);
    ASSERT_EQ(state.newestSlot, 11);
    // The noise was reference 0's. Float 24, the real part of bin 12, is the last to change
    // places, so reference 1 has noise up to there and zeros above.
    EXPECT_THAT(std::span(state.referenceHistory[0][11]).first(25), Each(0));
    EXPECT_NE(state.referenceHistory[1][11][24], 0);
    EXPECT_THAT(std::span(state.referenceHistory[1][11]).subspan(25), Each(0));
    EXPECT_EQ(state.referencePower[0][5], 0);
    EXPECT_GT(state.referencePower[1][5], 0);
}

TEST_F(CarLinear, FindsTheDelayAndBeginsToSuppressInFrame201)
{
    const Signal far = noise(kRateHz, 2, 1, -20);
    const TestCar::Samples reference = to_int16(far);
    const TestCar::Samples mic = to_int16(delayed(far, 5 * kHop8ms));
    size_t frames = 0;
    do {
        car.step(mic, reference, frames++);
    } while (frames < 250 &&
             std::equal(common.linearError[0], common.linearError[0] + kSpectrumFloats, common.outputSpectrum[0]));
    // frames counts finished steps, so 201 means that 200 frames passed with the output equal to
    // the linear error.
    EXPECT_EQ(frames, 201u);
    EXPECT_EQ((state.delaySlot - state.newestSlot + kPartitions) % kPartitions, 5);
    // Starts above the exchanged bins. The coherences in state are those of the microphone cleaned
    // last, hence index 1. The caps of 0.95 and 0.98 can be left out, as the floor of 0.05 gives
    // the same gain.
    for (int k = 13; k < kBins; ++k) {
        const float own = state.suppression.errorCoherence[k];
        const float mic_coherence = state.suppression.micCoherence[k];
        EXPECT_GT(mic_coherence, 0.6f);
        const float gain = std::max(1 - own * std::max(1.0f, 1 + 1.5f * (mic_coherence - own)), 0.05f);
        EXPECT_NEAR(common.outputSpectrum[1][2 * k] / common.linearError[1][2 * k], gain, 1e-5);
    }
}

TEST_F(CarLinear, EachKindOfFilterRunsAlone)
{
    constexpr int kBin = 5, kRe = 2 * kBin, kIm = kRe + 1;
    SreCarAecFilterBlock& second = state.filters[1];
    float power[kSpectrumFloats] = {};
    const auto start = [&] {
        ZelvoSreCarAECInit(&state);
        work->mic[kRe] = 10;
        state.referenceHistory[0][0][kRe] = 1;
        state.referenceHistory[0][0][kIm] = 2;
        state.referenceHistory[1][0][kRe] = 2;
        block.nlmsWeights[0][kRe] = 3;
        block.nlmsWeights[0][kIm] = 4;
        block.kalmanWeights[0][kRe] = 3;
        second.kalmanWeights[0][kRe] = 2;
        block.kalmanErrorPower[kBin] = 100;
    };
    const auto bin_of = [](const float* spectrum) { return std::pair(spectrum[kRe], spectrum[kIm]); };

    start();
    ZelvoSreCarAecFilter(&state, &block, work->mic, work->error, work->frame);
    // (3 + 4i)(1 + 2i) = -5 + 10i, which taken from 10 leaves 15 - 10i.
    EXPECT_EQ(bin_of(work->frame), std::pair(-5.0f, 10.0f));
    EXPECT_EQ(bin_of(work->error), std::pair(15.0f, -10.0f));

    ZelvoSreCarAecKalman(&state, &block, work->mic, power, work->error, &work->filters.kalman);
    // 3 x (1 + 2i) leaves 7 - 6i, with power 49 + 36 = 85.
    EXPECT_EQ(bin_of(work->error), std::pair(7.0f, -6.0f));
    EXPECT_EQ(power[kBin], 85);
    EXPECT_FLOAT_EQ(block.kalmanErrorPower[kBin], 0.85f * 100 + 0.15f * 85);
    EXPECT_EQ(second.kalmanWeights[0][kRe], 2);

    start();
    ZelvoSreCarAecKalmanHybird(&state, &block, &second, work->mic, power, work->error, &work->filters.kalman);
    EXPECT_EQ(bin_of(work->error), std::pair(3.0f, -6.0f));
    // The second reference takes off another 2 x 2, which leaves 3 - 6i with power 45. Only block
    // was given the average of 100, so this value shows that the second block's is a copy.
    EXPECT_FLOAT_EQ(second.kalmanErrorPower[kBin], 0.85f * 100 + 0.15f * 45);
    EXPECT_GT(second.kalmanWeights[0][kRe], 2);
}

}  // namespace
