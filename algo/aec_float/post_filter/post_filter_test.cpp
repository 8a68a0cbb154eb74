// The post filter's stages one by one: fields in, fields out.
#include <gtest/gtest.h>

#include "algo/aec_float/bins.h"
#include "algo/aec_float/test_canceller.h"

namespace {

using namespace aec_float;

PerBin all(float value)
{
    PerBin values;
    values.fill(value);
    return values;
}

// The references point into aec's state, so a test writes its input fields there, calls one stage
// and reads the result from the same place. They must stay declared after aec, because members are
// initialised in the order of their declaration.
struct FloatAecPostFilter : testing::Test {
    TestCanceller aec{{}, defaults_for_one_reference()};
    AudioVqeAecState& state = aec.state;
    Features& features = state.features;
    Talk& talk = state.talk;

    Spectrum spectrum_of(const signals::Signal& signal)
    {
        Spectrum spectrum;
        aec.analyse(signal, 4, spectrum.data());
        return spectrum;
    }

    // The far end stops, the microphone falls by 3 dB a frame, and then the near talker begins.
    void ring_for(int frames)
    {
        state.zeroCrossRate = 0.2f;
        features.farDb = 70;
        // Level and smoothed level start out equal, so the decay begins at 70 dB without a lag of
        // the smoothing. At 3 dB a frame, 12 frames end at 34 dB.
        features.nearDb = state.reverb.nearDbSmooth = 70;
        AecReverbSr(&state, 1);
        features.farDb = 0;
        for (int i = 0; i < frames; ++i) {
            features.nearDb -= 3;
            AecReverbSr(&state, 1);
        }
        // The closing call, with echo_dominates at 0, ends the decay. The tests read reverbState
        // after it, and the score of one call carries over into the next.
        state.zeroCrossRate = 0.05f;
        AecReverbSr(&state, 0);
    }

    // The far end talks alone with a coherence that swings about its mean, and stops.
    EchoPath record(int frames, float mean, float swing)
    {
        features.farDb = features.farSpeechLevel = 60;
        talk.cohEnv = mean - swing;
        talk.cohEnvCount = 100;
        for (int i = 0; i < frames; ++i) {
            // The previous and the present coherence get the same value, so the swing does not
            // look like a jump between two frames. A mean of 0.7 with a swing of 0.06 alternates
            // between 0.76 and 0.64, a spread of 0.12.
            state.previous.prevCohMax = features.cohXdMax = mean + (i % 2 == 0 ? swing : -swing);
            AecSrAutosS(&state, 1);
        }
        features.farDb = 0;
        AecSrAutosS(&state, 0);
        return state.scene.scene;
    }
};

TEST_F(FloatAecPostFilter, LevelsAreThoseOfTheSamples)
{
    // The expected levels fit the mean power over half of the last argument: 512 / 512 is 0 dB,
    // and 24000 / 240 is 100, so 20 dB.
    EXPECT_NEAR(AecPow2dB(all(512).data(), 0, 511, 1024), 0, 1e-5);
    EXPECT_NEAR(AecPow2dB(all(24000).data(), 3, 9, 480), 20, 1e-5);
    // First bin 5 and last bin 4 make an empty range. It has to give a finite level, that of a
    // ratio of about 2.2e-16, and not the logarithm of 0.
    EXPECT_FLOAT_EQ(AecPow2dB(all(512).data(), 5, 4, 1024), -156.535598f);
}

TEST_F(FloatAecPostFilter, TheVoiceDetectorTakesASoundThatLastsForNoise)
{
    AecVadState vad = features.farVadState;
    for (int frame = 0; frame < 200; ++frame) {
        ASSERT_TRUE(AudioVqeAecVad(&vad, 30) == 0 || frame == 0);
    }
    EXPECT_GT(vad.longSilence, 150);
    int active = 0;
    // The bound of 1000 ends the loop should the detector never let go, so that a failure shows up
    // as a wrong count and not as a hang.
    while (AudioVqeAecVad(&vad, 60) == 1 && active < 1000) {
        ++active;
    }
    EXPECT_NEAR(active, 5 * 64, 2) << "the floor closes in from 31 to 12 dB as its rise doubles";
    EXPECT_EQ(vad.longSilence, 0);

    state.frameCount = 100;
    // The counter has to stop at its maximum. One more step in 16 bits would wrap to -32768 and
    // turn the longest silence into a negative run.
    vad.silenceRun = INT16_MAX;
    AecVad(&state, &vad, 0);
    EXPECT_EQ(vad.silenceRun, INT16_MAX) << "after nine minutes of silence";
}

TEST_F(FloatAecPostFilter, TheNoiseEstimateStartsAtHalfThePowerAndIgnoresAWord)
{
    AecMcra2State& mcra = features.noiseMcra;
    AudioAecMcra2Estimator(&state, &mcra, 2);
    EXPECT_NEAR(mcra.alphaS, 0.564718, 1e-6);
    EXPECT_NEAR(mcra.gamma, 0.996805, 1e-6);
    EXPECT_NEAR(mcra.beta, 0.798718, 1e-6);
    EXPECT_NEAR(mcra.alphaP, 0.0694835, 1e-6);
    EXPECT_NEAR(mcra.alphaD, 0.923116, 1e-6);
    EXPECT_EQ(std::tuple(mcra.delta[192], mcra.delta[193], mcra.initFrames), std::tuple(2.0f, 5.0f, 16));
    // The estimator keeps its state from one call to the next, so the three expectations below
    // form one history and cannot be reordered.
    const auto hear = [&](int frames, float power) {
        for (int i = 0; i < frames; ++i) {
            AudioAecMcra2GetNoiseEstimate(&state, &mcra, all(power).data());
        }
        return mcra.noisePsd[300];
    };
    EXPECT_NEAR(hear(16, 100), 50, 0.01);
    EXPECT_NEAR(hear(100, 100), 100, 0.1);
    // The power jumps by 20 dB for 20 frames. An estimate that followed it would near 10000, but
    // this one has to stay close to the 100 it had learnt.
    EXPECT_LT(hear(20, 10000), 170);
}

TEST_F(FloatAecPostFilter, FindsThePitchOfAVoiceAndNoneInNoise)
{
    const signals::Signal hiss = signals::noise(kRateHz, 0.1, 1, -70);
    signals::Signal voice = hiss;
    // One pulse in 100 samples stands for the voice. The lag expected below is 101, one more than
    // the distance of the pulses.
    for (size_t i = 0; i < voice.size(); i += 100) {
        voice[i] += 10000;
    }
    AecSearchPitch(&state, spectrum_of(voice).data());
    EXPECT_EQ(features.pitchLag, 101);
    // The same state has just held a pitch, so this also checks that a frame without one resets
    // pitchLag to 0 and does not keep the old lag.
    AecSearchPitch(&state, spectrum_of(hiss).data());
    EXPECT_EQ(features.pitchLag, 0);
}

TEST_F(FloatAecPostFilter, TellsEchoFromTheNearTalkerInACall)
{
    using namespace signals;
    // The signals make four phases of a second each: nobody, the far end alone, both, and the near
    // talker alone. The echo in the microphone is 6 dB below the far end, which is the level
    // difference expected at 1.98 s.
    const Signal far_end = followed_by(followed_by(silence(kRateHz, 1), noise(kRateHz, 2, 1, -26)), Signal(16000));
    const Signal near_talker = followed_by(silence(kRateHz, 2), noise(kRateHz, 2, 2, -20));
    const Signal mic = mix(mix(scaled(delayed(far_end, 20), -6), near_talker), noise(kRateHz, 4, 3, -75));
    // The frame counter lives outside the lambda, so that each play_until goes on where the last
    // one stopped. The times must therefore rise.
    size_t frame = 0;
    const auto play_until = [&](double seconds) {
        for (; frame < aec.frames_in(seconds); ++frame) {
            aec.step({mic}, {far_end}, frame);
        }
    };
    play_until(0.98);
    EXPECT_EQ(aec.out.echoFlag, 0);
    play_until(1.1);
    EXPECT_GT(features.farOnsetHang, 10);
    play_until(1.98);
    EXPECT_EQ(std::tuple(aec.out.echoFlag, features.farActive, talk.dtCohFlag), std::tuple(1, 1, 1));
    EXPECT_NEAR(features.farDb - features.nearDb, 6, 0.2);
    play_until(2.9);
    EXPECT_EQ(std::tuple(talk.dtCohFlag, state.verdicts.outAboveNoise), std::tuple(0, 1));
    play_until(3.9);
    EXPECT_EQ(aec.out.echoFlag, 0);
}

TEST_F(FloatAecPostFilter, ARunOfHighCoherenceSurvivesDropsOfItsUsualSize)
{
    const auto flag_after = [&](float highest, float lowest) {
        features.cohXdMax = highest;
        features.cohXdMin = lowest;
        AecStdDoubleTalkJudCaseOne(&state);
        // The caller keeps the previous frame's coherence, not the function under test. Without
        // this line no drop from frame to frame could be measured.
        state.previous.prevCohMax = highest;
        return talk.dtCohFlag;
    };
    for (int i = 0; i < 5; ++i) {
        EXPECT_EQ(flag_after(0.96f, 0.81f), 0);
    }
    EXPECT_EQ(flag_after(0.91f, 0.81f), 1);
    // The falls are 0.05 from 0.96 to 0.91 and 0.055 to 0.855, and the run outlives both, even
    // with the worst window down at 0.5. The next one, 0.065 to 0.79, ends it.
    EXPECT_EQ(flag_after(0.855f, 0.5f), 1);
    EXPECT_EQ(flag_after(0.79f, 0.5f), 0);
}

TEST_F(FloatAecPostFilter, TheOutputStartsATrendAndTheLevelsKeepIt)
{
    // Each row sets its own starting trend, so the rows do not depend on each other. An output
    // that contradicts the trend leads back to kNoTrend first, not straight to the opposite trend.
    const struct {
        Trend before;
        OutputVerdict output;
        float drop_db;
        Trend after;
    } cases[] = {{kNoTrend, kOutputUnclear, 0, kNoTrend},
                 {kNoTrend, kOutputSuppressed, 0, kTowardsEcho},
                 {kTowardsEcho, kOutputUnclear, 0, kTowardsEcho},
                 {kTowardsEcho, kOutputUnclear, 2, kNoTrend},
                 {kTowardsEcho, kOutputIsNearTalk, 0, kNoTrend},
                 {kNoTrend, kOutputIsNearTalk, 2, kTowardsNearTalk},
                 {kTowardsNearTalk, kOutputUnclear, 2, kTowardsNearTalk},
                 {kTowardsNearTalk, kOutputUnclear, 0, kNoTrend},
                 {kTowardsNearTalk, kOutputSuppressed, 2, kNoTrend}};
    for (const auto& c : cases) {
        talk.dtTrendState = c.before;
        state.verdicts.afterState = c.output;
        // Both level differences fall together by drop_db. A drop of 2 dB ends a trend towards the
        // echo, while a trend towards the near talker needs it to go on.
        features.farToOutDb = features.echoToOutDb = -c.drop_db;
        AecStdDoubleTalkJudCaseTwo(&state);
        EXPECT_EQ(talk.dtTrendState, c.after) << &c - cases;
    }
}

TEST_F(FloatAecPostFilter, LongDecaysMakeTheRoomReverberantAndAShortOneLessSo)
{
    ring_for(6);
    EXPECT_EQ(state.reverb.reverbState, kDry);
    for (const Reverberation room : {kReverberant, kReverberant, kReverberant, kVeryReverberant}) {
        ring_for(12);
        EXPECT_EQ(state.reverb.reverbState, room);
    }
    // Two frames bring the level from 70 to 64 dB, just below this noise level of 65.
    features.nearNoiseLevel = 65;  // the short decay ends in the noise, not in a new sound
    ring_for(2);
    EXPECT_EQ(state.reverb.reverbState, kReverberant);
}

TEST_F(FloatAecPostFilter, JudgesTheEchoPathByRecordingsOfTheCoherence)
{
    // The recordings build on each other in one state, so their order is part of the test.
    // Fluctuating ones add up over several calls, and the last one, of 130 frames, is longer than
    // the 100 that traceRing holds.
    EXPECT_EQ(record(50, 0.95f, 0.005f), kPathUndecided);
    EXPECT_EQ(record(60, 0.95f, 0.005f), kPathSteady);
    EXPECT_EQ(record(30, 0.7f, 0.06f), kPathUndecided);
    EXPECT_EQ(record(20, 0.7f, 0.06f), kPathUndecided) << "too short to count";
    EXPECT_EQ(record(30, 0.7f, 0.06f), kPathUndecided);
    EXPECT_EQ(record(30, 0.8f, 0.005f), kPathUndecided) << "forgiven";
    EXPECT_EQ(record(130, 0.7f, 0.06f), kPathFluctuates);
}

TEST_F(FloatAecPostFilter, TheResidualLastsAsLongAsTheRoomRings)
{
    const Spectrum none = {};
    const auto next_memory = [&] {
        // The stage is called directly here, so the test has to move the frame count on by itself.
        ++state.frameCount;
        AecSrAutoBefor(&state, none.data(), none.data(), none.data(), none.data(), none.data(), none.data());
        return state.verdicts.resGainFactor;
    };
    EXPECT_EQ(next_memory(), 0.6f);
    state.reverb.reverbState = kReverberant;
    EXPECT_EQ(next_memory(), 0.7f);
    // The room's state has not changed since the last call, yet the memory goes from 0.7 to 0.8:
    // it takes more than one frame to reach the value for a reverberant room.
    EXPECT_EQ(next_memory(), 0.8f);
    state.reverb.reverbState = kVeryReverberant;
    EXPECT_EQ(next_memory(), 0.9f);
}

TEST_F(FloatAecPostFilter, LearnsTheEchoReturnLossOnlyFromTheFarEndAlone)
{
    const Residual& residual = state.residual;
    features.farDb = features.farSpeechLevel = 60;
    features.snrState = features.highSnr = features.nearVad = 1;
    features.psdX = all(1000);
    features.noiseMcra.noisePsd = all(50);
    const auto learnt_from = [&](float mic_power, OutputDuration output, int16_t echo_dominates) {
        features.psdD = all(mic_power);
        talk.outDurState = output;
        state.verdicts.dtMain = echo_dominates;
        AecErlUpdate(&state);
        return residual.erlMic[100];
    };
    EXPECT_EQ(learnt_from(9000, kNearTalkLasts, 0), 0.0f);
    // The noise is taken off first: (300 - 50) / 1000 is 0.25.
    EXPECT_FLOAT_EQ(learnt_from(300, kNearTalkLasts, 1), 0.25f) << "the first value whole";
    // The new ratio is (1300 - 50) / 1000, or 1.25, and a tenth of the way from 0.25 to it gives
    // 0.35.
    EXPECT_FLOAT_EQ(learnt_from(1300, kNearTalkLasts, 1), 0.35f);
    // With kOutputIsEcho the step is larger: 0.35 moves four tenths of the way to 1.35, which is
    // 0.75, although dtMain was passed as 0.
    EXPECT_FLOAT_EQ(learnt_from(1400, kOutputIsEcho, 0), 0.75f);
    EXPECT_EQ(residual.erlMic[25], 0.0f) << "up to 400 Hz only with dtStrict";

    // An echo of 55 dB in the a-priori output, and a far end that has nothing above 3600 Hz.
    features.psdE1 = all(512 * 316228.0f);
    PerBin far_power = {};
    std::fill_n(far_power.begin(), 231, 1e9f);
    state.verdicts.dtMain = 1;
    // A hundred equal frames let the smoothed thresholds settle, so that the value they approach
    // can be compared.
    for (int frame = 0; frame < 100; ++frame) {
        AecErlTh(&state, far_power.data());
    }
    EXPECT_NEAR(residual.erlThr[2], 4, 0.01);
    EXPECT_EQ(residual.erlThr[3], 1.0f);
}

TEST_F(FloatAecPostFilter, WeighsTheResidualByWhoIsHeard)
{
    AudioVqeAecParams params = defaults_for_one_reference();
    params.klmSplitHz = 2000;
    params.erlCoefB = 20;
    ASSERT_EQ(AudioVqeAecSetParams(&state, &params), 0);
    features.erleDb = 20;
    features.cohEY[11] = 0.2f;
    features.cohEY[12] = 0.4f;
    // The weight climbs from 1 at bin 128, where the 2000 Hz split lies, towards 11 at bin 512.
    // Bin 200 gets 1 + 720 / 384, or 2.875.
    const auto ramp = [](int bin) { return 1 + 10 * static_cast<float>(bin - 128) / 384; };
    const int bins[] = {10, 11, 12, 200, 511};
    const struct {
        int16_t above_noise;
        uint16_t resembles_echo;
        float weights[5];
    } cases[] = {{0, 0, {0.2f, 1.5f, 2.5f, 0.2f * ramp(200), 5 * ramp(511)}},
                 {1, 0, {0.005f, 0.005f * 2.2f, 0.005f * 2.9f, 0.02f * ramp(200), 5 * ramp(511)}},
                 {1, 9, {5, 5, 5, 5 * ramp(200), 5 * ramp(511)}}};
    for (const auto& c : cases) {
        state.verdicts.outAboveNoise = c.above_noise;
        features.cohEYHang = c.resembles_echo;
        // A residual of 1 in all bins makes the output equal to the weight itself. It is filled
        // anew for each case because AecErlEst changes it in place.
        PerBin residual = all(1);
        AecErlEst(&state, Spectrum{}.data(), Spectrum{}.data(), residual.data(), kMaxBins);
        for (int i = 0; i < 5; ++i) {
            EXPECT_FLOAT_EQ(residual[bins[i]], c.weights[i]) << &c - cases << ", bin " << bins[i];
        }
    }
}

TEST_F(FloatAecPostFilter, ShutsTheHighBandWhenTheVoiceBandIsShut)
{
    // Shutting 40 bins (37 to 76) or 42 (19 to 60) is enough for the cut, 38 bins (39 to 76) are
    // not. After a cut the zeros start at bin 76, so 512 - 76 of them are counted.
    const struct {
        int first_shut;
        int last_shut;
        bool cut;
    } cases[] = {{37, 76, true}, {19, 60, true}, {39, 76, false}};
    for (const auto& c : cases) {
        PerBin gains = all(0.5f);
        std::fill(&gains[c.first_shut], &gains[c.last_shut + 1], 0.04f);
        AecHighFreqProc(&state, gains.data(), kMaxBins);
        EXPECT_NE(gains[75], 0.0f);
        EXPECT_EQ(std::count(gains.begin(), gains.end(), 0.0f), c.cut ? 512 - 76 : 0) << c.first_shut;
    }
}

TEST_F(FloatAecPostFilter, AFlatSpectrumKeepsItsRatioThroughTheCepstrum)
{
    // Real parts of 100 give each bin a power of 10000, which over a residual of 1000 is the ratio
    // of 10 expected below.
    Spectrum flat = {};
    for (int k = 0; k < kMaxBins; ++k) {
        flat[2 * k] = 100;
    }
    PerBin snr;
    AecCepstralPrioriSnrOrsa(&state, snr.data(), flat.data(), all(1000).data());
    for (const int k : {20, 127, 128, 200, 256, 400}) {
        EXPECT_NEAR(snr[k], 10, 0.5) << k;
    }
}

TEST_F(FloatAecPostFilter, PassesALoudSoundWithoutEchoAndShutsOneThatIsAllEcho)
{
    const Spectrum loud = spectrum_of(signals::noise(kRateHz, 0.1, 1, 0));
    Spectrum out = loud;
    AecPostFilter(&state, all(0).data(), loud.data(), out.data(), kMaxBins);
    // The comparison is exact: the gains have to be 1 to the last bit, also after the squarings in
    // sharpen, or a sound without echo would be altered.
    EXPECT_EQ(out, loud);
    EXPECT_EQ(state.gains.meanGain, 1.0f);

    AecPostFilter(&state, all(1e16f).data(), loud.data(), out.data(), kMaxBins);
    // Index 20 is the real part of bin 10. sharpen squares the gains, so 0.001 comes from a gain
    // of about 0.0316 before it.
    EXPECT_FLOAT_EQ(out[20], 0.001f * loud[20]);
    // Index 200 belongs to bin 100, above the 1200 Hz from which AecHighFreqProc sets the gains to
    // 0 once the voice band is shut.
    EXPECT_EQ(out[200], 0.0f);

    // Infinity over infinity is not a number, and the limits in AecGainCalculation have to turn
    // that into 1. With std::min(ratio, 1.0f) in their place it would pass through, since
    // comparisons with it are false.
    const float beyond_floats = INFINITY;
    float gain = 0;
    AecGainCalculation(&state, &beyond_floats, &gain, 1);
    EXPECT_EQ(gain, 1.0f);
}

TEST_F(FloatAecPostFilter, BringsBinsDownToAPowerButNeverUp)
{
    Spectrum in{}, out{};
    std::ranges::copy(std::array{6.0f, -8.0f, 6.0f, -8.0f}, in.begin());
    // Bin 0 has to go from 100 to 25, so its amplitude halves: 6, -8 becomes 3, -4. Bin 1 would
    // need a factor of 1.58, which is capped at 1. The powers of 0 elsewhere try the guard against
    // division by zero.
    PerBin power = all(0), wanted = all(25);
    power[0] = 100;
    power[1] = 10;
    AudioAecAdjustSignal(&state, in.data(), out.data(), power.data(), wanted.data());
    EXPECT_EQ(std::vector(out.begin(), out.begin() + 6), (std::vector<float>{3, -4, 6, -8, 0, 0}));
}

TEST(FloatAecBins, SmoothWithOneMemoryOrOneForEachBinAndClearSome)
{
    using Two = std::array<float, 2>;
    const float spectrum[] = {3, 4, -1, 2};
    const Two memories = {0.75f, 0.5f};
    const Two powers = {25, 5};
    Two one = {1, 1}, each = {1, 1}, of_spectrum = {1, 1};
    // A last argument of 1 applies the first memory to all bins: 0.75 * 1 + 0.25 * 5 is 2 in the
    // second. With 0 that bin uses its own 0.5 and gets 3.
    AudioVqeAecSmoothFloat(powers.data(), one.data(), memories.data(), 2, 1);
    AudioVqeAecSmoothFloat(powers.data(), each.data(), memories.data(), 2, 0);
    AudioAecAutoCorrelationC(spectrum, of_spectrum.data(), memories.data(), 2);
    EXPECT_EQ(one, (Two{7, 2}));
    EXPECT_EQ(each, (Two{7, 3}));
    EXPECT_EQ(of_spectrum, each);
    // The count of 1 clears just the first value. This must follow the comparison with
    // of_spectrum, which still needs the smoothed ones.
    AudioVqeAecClearFloat(each.data(), 1);
    EXPECT_EQ(each, (Two{0, 3}));

    Two found{}, slow = {1, 1}, fast = {1, 1};
    // One pass gives the powers 9 + 16 = 25 and 1 + 4 = 5 and smooths them twice, with a memory of
    // 0.75 into slow and of 0.5 into fast: 25 becomes 7 and 13.
    AudioAecAutoCorrelationB(spectrum, found.data(), slow.data(), fast.data(), 2, 0.75f, 0.5f);
    EXPECT_EQ(found, powers);
    EXPECT_EQ(slow, (Two{7, 2}));
    EXPECT_EQ(fast, (Two{13, 3}));
}

}  // namespace
