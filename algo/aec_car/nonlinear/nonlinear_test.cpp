/*
 * Feeds the nonlinear stage synthetic signals or hand-set state and checks levels, verdicts and
 * counters. The end-to-end tests go through run(), where the linear stage supplies the error
 * spectrum and the nonlinear stage turns a copy of it into the output. The other tests write the
 * inputs of one function into `stage` and call it directly, so they must themselves carry over
 * what the next frame reads. State lasts from call to call within a test, and a test that needs a
 * fresh start calls the init again.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/aec_car/nonlinear/stage_tools.h"
#include "algo/aec_car/test_car.h"
#include "algo/common/test_tools.h"

namespace {

using namespace car_aec;
using namespace signals;
using testing::Each;
using testing::FloatEq;
using testing::FloatNear;

// Microphone 0's spectra of every second frame, one after the other.
struct Spectra {
    Signal before;
    Signal after;

    double loss_db(double from_s, double to_s) const
    {
        // The cast cuts to whole frames before the multiplication, so an index falls on a frame's
        // first bin: 5 s is 312.5 frames and gives frame 312.
        const auto at = [](double seconds) { return static_cast<size_t>(seconds / 0.016) * kSpectrumFloats; };
        return level_db(before, at(from_s), at(to_s)) - level_db(after, at(from_s), at(to_s));
    }
};

// A loudspeaker radiates nothing of what its clipping adds near 0 Hz: -3 dB at 130 Hz.
void block_dc(Signal& signal)
{
    float mean = 0;
    for (float& sample : signal) {
        // The mean takes in the new sample before it is subtracted, so a lone first sample x
        // leaves as 0.95 x.
        mean += 0.05f * (sample - mean);
        sample -= mean;
    }
}

class CarNonlinear : public testing::Test {
protected:
    Spectra run(const Signal& mic_signal, const Signal& far)
    {
        const TestCar::Samples mic = to_int16(mic_signal);
        // The silent signal has the microphone's length, so that a test may pass a shorter far end
        // or none.
        const TestCar::Samples reference = to_int16(mix(far, Signal(mic.size())));
        car.set(switched(kCarAecKalman));
        Spectra spectra;
        // One call of the nonlinear stage covers two hops of 8 ms; an odd hop at the end is
        // dropped.
        for (size_t frame = 0; frame + 2 <= mic.size() / kHop8ms; frame += 2) {
            car.step(mic, reference, frame);
            car.step(mic, reference, frame + 1);
            const float* const heard = car.common->channels[0].spectrum;
            const Signal error(car.common->linearError[0], car.common->linearError[0] + kSpectrumFloats);
            Signal echo(kSpectrumFloats);
            // What the linear stage has taken away from the microphone serves as the echo
            // estimate.
            std::transform(heard, heard + kSpectrumFloats, error.begin(), echo.begin(), std::minus());
            Signal out = error;
            CarAudioVqeVoiceAecNonlinearProcessing(state, heard, error.data(), error.data(), out.data(), echo.data(),
                                                   car.common.get());
            spectra.before.insert(spectra.before.end(), error.begin(), error.end());
            spectra.after.insert(spectra.after.end(), out.begin(), out.end());
        }
        return spectra;
    }

    // A stretch of echo alone whose coherence swings about a mean, and the frame that ends it.
    SceneKind stretch(int frames, float mean, float swing)
    {
        stage.now.farDb = stage.tracks.farDb = 60;
        stage.talk.coherenceEnvelope = 0.76f;
        // Runs one frame more than asked: the last call passes false, which ends the stretch and
        // brings on the judgement. A mean of 0.95 with a swing of 0.005 alternates between 0.955
        // and 0.945.
        for (int frame = 0; frame <= frames; ++frame) {
            stage.now.coherence.max = mean + (frame % 2 == 0 ? swing : -swing);
            CarAecSrAutosS(state, frame < frames);
        }
        return stage.scene.kind;
    }

    // Echo alone, then a tail that falls to the floor within so many frames.
    void echo_with_tail(int tail_frames)
    {
        stage.tracks.micFloorDb = 20;
        stage.now.coherence = stage.last.coherence = {0.9f, 0.7f};
        for (int frame = -20; frame < 30; ++frame) {
            stage.now.farDb = frame < 0 ? 70 : 0;
            // Stays at 70 dB through frame -1, then falls evenly to the floor of 20 dB: with 15
            // tail frames by 3.3 dB a frame, reaching it at frame 14.
            stage.now.micDb = 70 - 50 * std::clamp(static_cast<float>(frame + 1) / tail_frames, 0.0f, 1.0f);
            CarAecReverbSr(state, frame < 0);
            stage.last.micDb = stage.now.micDb;
        }
    }

    // Must be declared before the two members below, which are initialised from it in this order.
    TestCar car;
    SreCarAecState* const state = car.state.get();
    CarAecNonlinearState& stage = state->nonlinear;
};

// Far end alone to 5 s, the talker alone from 6 to 8 s, both from 8 to 10 s.
TEST_F(CarNonlinear, LowersADistortedEchoAndLetsTheTalkerPass)
{
    const Signal far =
        followed_by(followed_by(speech(kRateHz, 5, 1, -20), silence(kRateHz, 3)), speech(kRateHz, 2, 4, -20));
    Signal played = far;
    // Unequal limits make the clipping lopsided, which adds even harmonics and an offset; block_dc
    // then takes the offset out.
    std::ranges::transform(far, played.begin(), [](float x) { return std::clamp(x, -3000.0f, 5000.0f); });
    block_dc(played);
    block_dc(played);
    const Signal near = followed_by(silence(kRateHz, 6), speech(kRateHz, 4, 2, -22));
    const Signal mic = mix(mix(near, noise(kRateHz, 10, 3, -65)), heard_in({1, 8, 0.06, -3}, played, kRateHz));
    for (const auto& [decision_directed, checksum] : {std::pair<uint8_t, uint32_t>{0, 2386992407}, {1, 1813643332}}) {
        ZelvoSreCarAECInit(state);
        stage.settings.decisionDirected = decision_directed;
        const Spectra spectra = run(mic, far);
        // The first 2 s are left out of the measurement, as the filters are still adapting there.
        EXPECT_GT(spectra.loss_db(2, 5), 35);
        EXPECT_LT(spectra.loss_db(6, 8), 0.5);
        EXPECT_LT(spectra.loss_db(8, 10), 3);
        EXPECT_NEAR(stage.tracks.nearSpeechDb, 67, 8);
        EXPECT_NEAR(stage.now.noiseDb, 25, 6);
        Crc32 crc;  // the same on every processor
        // Pins the exact output values, so a change in rounding or in the order of the arithmetic
        // shows here even when the levels above still pass.
        std::ranges::for_each(spectra.after, [&](float value) { crc.add(value); });
        EXPECT_EQ(crc.value(), checksum);
    }
}

TEST_F(CarNonlinear, SilenceStaysSilentAndFullScaleFinite)
{
    EXPECT_THAT(run(silence(kRateHz, 2.5), {}).after, Each(0));
    EXPECT_NEAR(stage.now.micDb, -156.5, 0.1);
    // 2.5 s hold 156 whole frames of 16 ms, and each of them must count as silent.
    EXPECT_EQ(stage.activity.micDetector.longSilence, 156);

    const Signal square = scaled(tone(kRateHz, 0.5, 500, 0), 60);
    const Signal roar = noise(kRateHz, 0.5, 1, 20);
    for (const auto& [mic, far] :
         {std::pair(square, Signal()), {square, square}, {roar, square}, {Signal(8000), roar}}) {
        const Spectra spectra = run(mic, far);
        for (size_t i = 0; i < spectra.after.size(); ++i) {
            // A comparison with NaN is false, so this also catches an output that is not a number.
            ASSERT_LE(std::abs(spectra.after[i]), std::abs(spectra.before[i]));
        }
    }
}

TEST_F(CarNonlinear, NoiseEstimateFollowsTheFloorButNotABurst)
{
    CarAecNoiseEstimator& noise = stage.noise;
    CarAudioAecMcra2Estimator(state, &noise, kSlowNoisePace);
    EXPECT_THAT((std::array{noise.alphaS, noise.gamma, noise.beta, noise.alphaP, noise.alphaD}),
                testing::Pointwise(FloatNear(3e-5f), {0.564718f, 0.996805f, 0.798718f, 0.069483f, 0.923116f}));
    EXPECT_EQ(std::pair(noise.delta[96], noise.delta[97]), std::pair(2.0f, 5.0f));
    const auto feed = [&](int frames, float power) {
        for (int frame = 0; frame < frames; ++frame) {
            // The spectrum is flat, so bin 200 can stand for its neighbours.
            CarAudioAecMcra2GetNoiseEstimate(state, &noise, Signal(kBins, power).data());
        }
        return noise.noisePsd[200];
    };
    EXPECT_NEAR(feed(16, 100), 50, 0.01);
    EXPECT_NEAR(feed(100, 100), 100, 0.1);
    // 20 frames are 0.32 s. A burst 20 dB above the floor may lift the estimate by less than 3 dB
    // in that time.
    EXPECT_LT(feed(20, 10000), 200);
}

TEST_F(CarNonlinear, DetectorCountsAnHourWithoutWrapping)
{
    AecVadState& detector = stage.activity.micDetector;
    // 225000 frames of 16 ms make an hour, far more than a 16-bit counter can hold.
    for (state->frameCount = 1; state->frameCount < 225000; ++state->frameCount) {
        CarAecVad(state, &detector, 30);
    }
    EXPECT_EQ(detector.longSilence, INT16_MAX);
    EXPECT_EQ(CarAecVad(state, &detector, 38), 0);
    int active_frames = 0;
    // The bound of 1000 ends the loop if the detector should stay active for good.
    while (active_frames < 1000 && CarAecVad(state, &detector, 60) == 1) {
        ++active_frames;
    }
    EXPECT_NEAR(active_frames, 330, 20);  // a lasting level becomes the floor
}

TEST_F(CarNonlinear, FindsThePitch)
{
    for (const auto& [depth, lag] : {std::pair(1.0f, 101), {0.3f, 0}}) {
        float spectrum[kSpectrumFloats] = {};
        for (int k = 0; k < kBins; ++k) {
            // The quarter turn makes the sine a cosine, so the logarithm of the spectrum ripples
            // as a signal with a period of 100 samples would make it. The lag is stored plus 1,
            // hence 101; the ripple of depth 0.3 is too shallow and must give 0.
            spectrum[2 * k] = 1000 * std::exp(depth * static_cast<float>(sine(k * 100.0 / kFftLength + 0.25)));
        }
        CarAecSearchPitch(state, spectrum, car.common.get());
        EXPECT_EQ(stage.now.pitchLag, lag);
    }
}

TEST_F(CarNonlinear, ShortTermJudgeNeedsSixCoherentFrames)
{
    const auto frame = [&](float max, float min) {
        stage.now.coherence = {max, min};
        CarAecStdDoubleTalkJudCaseOne(state);
        stage.last.coherence = stage.now.coherence;
        return stage.talk.shortTerm;
    };
    for (int i = 1; i <= 6; ++i) {
        // The maximum falls by 0.02 a frame, from 0.98 to 0.88, and the verdict may come with the
        // sixth frame, not sooner. Further down, a fall from 0.88 to 0.86 keeps it, and one of
        // 0.03 ends it.
        EXPECT_EQ(frame(1 - 0.02f * static_cast<float>(i), 0.7f), i == 6);
    }
    EXPECT_TRUE(frame(0.86f, 0.5f));  // no longer coherent, but falling as slowly as before
    EXPECT_FALSE(frame(0.83f, 0.5f));
}

TEST_F(CarNonlinear, TrendCarriesTheLastVerdictOn)
{
    const struct {
        OutputVerdict lastOutput;
        Trend trend;
        float marginDropDb;
        Trend result;
    } cases[] = {{kOutputSuppressed, kNoTrend, 0, kTowardsEcho},     {kOutputUnclear, kTowardsEcho, 3, kNoTrend},
                 {kOutputIsNearTalk, kNoTrend, 3, kTowardsNearTalk}, {kOutputUnclear, kTowardsNearTalk, 0, kNoTrend},
                 {kOutputSuppressed, kTowardsNearTalk, 0, kNoTrend}, {kOutputIsNearTalk, kTowardsEcho, 3, kNoTrend}};
    for (const auto& test : cases) {
        stage.talk.lastOutput = test.lastOutput;
        stage.talk.trend = test.trend;
        // This frame's margins are left as they are, so what is written into the last frame's is
        // the drop between the two.
        stage.last.margins = {test.marginDropDb, test.marginDropDb};
        CarAecStdDoubleTalkJudCaseTwo(state);
        EXPECT_EQ(stage.talk.trend, test.result);
    }
}

TEST_F(CarNonlinear, LongTermJudgeLearnsTheEchosMargins)
{
    state->frameCount = 2;
    stage.now.farDb = stage.now.smoothedFarDb = 60;
    stage.now.coherence = {0.9f, 0.7f};
    stage.now.margins = {30, 25};
    for (int frame = 1; frame <= 201; ++frame) {
        CarAecStd(state);
        // 200 frames of steady margins must not be enough. Once they are learnt, a single frame 10
        // dB lower takes the verdict back.
        ASSERT_EQ(stage.talk.longTerm, frame == 201);
    }
    stage.now.margins = {20, 15};
    CarAecStd(state);
    EXPECT_FALSE(stage.talk.longTerm);
}

TEST_F(CarNonlinear, LongTailsMarkAReverberantCabin)
{
    // The degree builds up over the tails: three of 15 frames give the first step, and the fourth
    // gives the next.
    for (const Reverberation degree : {kReverberant, kReverberant, kReverberant, kVeryReverberant}) {
        echo_with_tail(15);
        EXPECT_EQ(stage.reverb.degree, degree);
    }
    ZelvoSreCarAECInit(state);
    echo_with_tail(3);
    EXPECT_EQ(stage.reverb.degree, kDry);
}

TEST_F(CarNonlinear, SceneIsJudgedWhenAStretchEnds)
{
    EXPECT_EQ(stretch(30, 0.95f, 0.005f), kSceneUnknown);
    EXPECT_EQ(stretch(30, 0.95f, 0.005f), kSceneSteady);  // the two together are long enough
    // The coherence now swings between 0.74 and 0.86. One such stretch withdraws the steady
    // verdict, but three are needed for a restless one.
    for (const SceneKind kind : {kSceneUnknown, kSceneUnknown, kSceneRestless}) {
        EXPECT_EQ(stretch(30, 0.8f, 0.06f), kind);
    }
    EXPECT_EQ(stretch(150, 0.95f, 0.005f), kSceneSteady);
}

TEST_F(CarNonlinear, StrongEchoLengthensTheResidualHoldFor500Frames)
{
    const Signal quiet(kSpectrumFloats);
    const auto keep_after = [&](int frames) {
        for (int frame = 0; frame < frames; ++frame) {
            CarAecSrAutoBefor(state, quiet.data(), quiet.data(), quiet.data(), quiet.data(), quiet.data());
        }
        return stage.holds.residualMemory;
    };
    EXPECT_EQ(keep_after(1), kDryRoomMemory);
    stage.now.smoothedFarDb = 73;
    CarAecEchoJud(state, 1);
    EXPECT_EQ(keep_after(1), kLeavingDryRoomMemory);
    // With the frame before, this makes 499 frames of hold; the 500th, in the next line, is back
    // at the dry memory.
    EXPECT_EQ(keep_after(498), kUsualRoomMemory);
    EXPECT_EQ(keep_after(1), kDryRoomMemory);
}

TEST_F(CarNonlinear, PathIsLearntOnlyWhileNobodyTalks)
{
    std::ranges::fill(stage.spectra.mic, 250.0f);
    std::ranges::fill(stage.spectra.reference, 1000.0f);
    stage.now.farDb = 60;
    stage.activity.outAboveNoise = true;
    CarAecErlUpdate(state);
    // The measured gain is 250 / 1000 = 0.25, and one quick update from 0 goes 0.4 of the way. Bin
    // 25 lies below the path band and stays untouched unless the low path may be learnt too.
    EXPECT_FLOAT_EQ(stage.path.gain[26], 0.1f);
    EXPECT_EQ(stage.path.gain[25], 0);

    // Clears a learnPath that the first update may have set, as it would open the way to learning
    // again.
    stage.talk = {};
    stage.talk.nearEnd = kNearTalkBegins;
    std::ranges::fill(stage.spectra.mic, 5000.0f);
    CarAecErlUpdate(state);
    EXPECT_FLOAT_EQ(stage.path.gain[26], 0.1f);
    EXPECT_EQ(stage.path.updates, 1);

    // Even on the word of the judges, only from a far end at its usual level.
    stage.talk.learnPath = true;
    // The far end is at 60 dB. A usual level of 80 or 40 dB is too far from it, while 50 dB lets
    // the second update through.
    for (const auto& [usual_db, updates] : {std::pair{80.0f, 1}, {40.0f, 1}, {50.0f, 2}}) {
        stage.tracks.farDb = usual_db;
        CarAecErlUpdate(state);
        EXPECT_EQ(stage.path.updates, updates) << usual_db;
    }
}

TEST_F(CarNonlinear, ResidualIsScaledByWhoTalks)
{
    const auto factors = [&] {
        float all[kBins];
        CarAecResAdjustRatio(state, all, 0.5f);
        return std::array{all[10], all[30], all[76], all[100], all[255]};
    };
    EXPECT_EQ(factors(), (std::array{1.0f, 1.0f, 5.0f, 5.0f, 5.0f}));  // no echo removed yet
    stage.talk.nearEnd = kNearTalkLasts;
    EXPECT_EQ(factors(), (std::array{0.01f, 0.01f, 0.01f, 0.01f, 3.0f}));
    stage.path.updates = 21;
    std::ranges::fill(stage.path.residualRatio, 0.5f);
    std::ranges::copy(std::array{2.0f, 1.0f, 1.0f, 9.0f}, stage.path.bandFactor);
    // Ratio 0.5 times trust 0.5 is 0.25. Bin 10 lies below the learnt bands and keeps 1; bin 30 is
    // halved to 0.125; bin 76 follows the formant band and not the factor 2 that bin 100 gets; bin
    // 255 would reach 2.25 and is capped at 1.
    EXPECT_EQ(factors(), (std::array{1.0f, 0.125f, 0.25f, 0.5f, 1.0f}));
}

TEST_F(CarNonlinear, PostFilterShutsByAtMost60DbAndCutsTheHighBand)
{
    const Signal error = noise(kSpectrumFloats, 1, 1, -40);
    // With an input of 1 in every float, the output shows the gains themselves. The huge residual
    // drives the gain to its floor, which after squaring is 0.001, or -60 dB.
    Signal out(kSpectrumFloats, 1.0f);
    CarAecPostFilter(state, Signal(kBins, 1e12f).data(), error.data(), out.data(), kBins, car.common.get());
    EXPECT_THAT(std::span(out).first(2 * 76), Each(FloatEq(0.001f)));
    EXPECT_THAT(std::span(out).subspan(2 * 76, 2 * 180), Each(0));
}

}  // namespace
