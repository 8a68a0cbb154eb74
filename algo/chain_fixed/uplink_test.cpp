/*
 * Feeds synthetic microphone signals through the uplink of a TestChain and checks what comes out,
 * or what the modules' states hold afterwards. Tones are judged by level once the fade-in is over,
 * noise and mixtures sample by sample. Parameter sets are built first, and most tests edit the
 * common block through change_common before the chain takes the set. The scene tests at the end
 * write classes and tunings straight into the state, so that no classifier has to reach them.
 */
#include <gtest/gtest.h>

#include "algo/chain_fixed/test_chain.h"

namespace {

using signals::Signal;

// The two levels differ by 10.5 dB.
Signal two_tones(int rate, double seconds = 0.5)
{
    return signals::mix(signals::tone(rate, seconds, 1000, -13.3), signals::tone(rate, seconds, 333, -23.8));
}

// Of the frames behind the fade-in.
double settled_db(const Signal& signal, int rate)
{
    // A new chain is silent or fading in for 20 frames, which is 200 ms, and the processed path is
    // about 20 ms late. Measuring from 0.25 s on leaves both out.
    return signals::level_db(signal, rate, 0.25, 10);
}

TEST(VoiceUplink, PassesTheChosenMicrophoneBitForBit)
{
    // A different seed for each microphone, so that a wrong route can't give equal samples.
    const std::vector<Signal> mics = {signals::noise(16000, 0.05, 1, -20), signals::noise(16000, 0.05, 2, -20),
                                      signals::noise(16000, 0.05, 3, -20)};
    // Slot 0 goes out by default, and bypassMic n picks slot n - 1. With slotInput {2, 0, 1, 1},
    // bypass 2 means slot 1 and so input 0, and bypass 4 means slot 3 and so input 1. In the third
    // and fourth cases modules are on, yet the bypassed slot must come out untouched by them, the
    // 12 dB included.
    const struct {
        uint16_t modules;
        uint8_t bypass;
        size_t heard;
    } cases[] = {{0, 0, 2}, {kVoiceUpFmp, 0, 2}, {kVoiceUpAgc | kVoiceUpDpga, 1, 2}, {kVoiceUpAnr, 2, 0}, {0, 4, 1}};
    for (const auto& c : cases) {
        AudioVoiceParams params = ready_voice_params(c.modules);
        params.dpga.gainDb = 12;
        change_common(params, [&](AudioCommonParam& common) {
            common.micNum = 3;
            std::ranges::copy(std::array<uint8_t, 4>{2, 0, 1, 1}, common.slotInput);
            std::ranges::copy(std::array<uint8_t, 4>{3, 0, 1, 2}, common.slotOrder);
            common.bypassMic = c.bypass;
        });
        TestChain chain(params);
        EXPECT_EQ(signals::to_int16(chain.send(mics)), signals::to_int16(mics[c.heard]));
        // The inverse of slotOrder: order 0 is held by slot 1, order 1 by slot 2 and order 3 by
        // slot 0. Order 2 belongs to slot 3, and with micNum 3 it gets -1.
        EXPECT_TRUE(std::ranges::equal(chain.common().micOfOrder, std::array{1, 2, -1, 0}));
    }
}

TEST(VoiceUplink, GivesTheInputBackThroughEveryNeutralPath)
{
    for (const uint16_t mode : {kVoiceHandset, kVoiceHandsFree, kVoiceHeadset}) {
        for (const uint16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
            // With the small scratch the spectra lie in the object's own memory, with the large
            // one in the scratch. The result must not depend on it.
            for (const uint32_t scratch : {kVoiceMinScratchBytes, kVoiceLargeScratchBytes}) {
                SCOPED_TRACE(testing::Message() << mode << " " << rate_index << " " << scratch);
                // One enabled module is enough to leave the pass-through; the equaliser is there
                // to take the signal through the spectra without changing it.
                TestChain chain(ready_voice_params(kVoiceUpEq), voice_config(mode, rate_index), scratch);
                const Signal input = two_tones(chain.rate());
                const std::vector<int16_t> given = signals::to_int16(input);
                // The second microphone carries noise, which would show in the comparison if it
                // leaked into the output.
                const Signal sent = chain.send({input, signals::noise(chain.rate(), 0.5, 1, -20)});
                // 20 ms for the chain and 1 ms for the equaliser: 168 samples at 8 kHz, 336 at 16
                // kHz, 672 at 32 kHz.
                const size_t delay = signals::samples_in(0.021, chain.rate());
                EXPECT_EQ(signals::level_db(sent, 0, chain.frame_length()), -200);
                // 24 frames cover the 20 of the fade and the delay of 2.1, so the gain is back at
                // one and i - delay can't go below 0.
                for (size_t i = 24 * chain.frame_length(); i < sent.size(); ++i) {
                    ASSERT_NEAR(sent[i], given[i - delay], rate_index == kRateIndex16k ? 4 : 6) << i;
                }
                EXPECT_EQ(chain.trace.frames, 50);
                EXPECT_EQ(chain.exported.rateIndex, rate_index);
            }
        }
    }
}

TEST(VoiceUplink, TakesWideAndFastMicrophones)
{
    // Steps of 6 dB let the level alone tell which input was taken, and all tones lie below 4 kHz,
    // so they survive a chain at 8 kHz.
    const std::vector<Signal> mics = {signals::tone(32000, 0.4, 500, -20), signals::tone(32000, 0.4, 900, -26),
                                      signals::tone(32000, 0.4, 1300, -32), signals::tone(32000, 0.4, 1700, -38)};
    for (const uint16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        for (const uint16_t bits : {16, 24}) {
            for (uint8_t input = 0; input < 4; ++input) {
                AudioVoiceSysConfig config = voice_config(kVoiceHandset, rate_index);
                config.inRateIndex = kRateIndex32k;
                config.bitWidth = bits;
                AudioVoiceParams params = ready_voice_params(kVoiceUpEq);
                change_common(params, [&](AudioCommonParam& common) {
                    common.micNum = 4;
                    common.slotInput[0] = input;
                });
                TestChain chain(params, config);
                EXPECT_NEAR(settled_db(chain.send(mics), chain.rate()), -20 - 6 * input, 0.1)
                    << rate_index << " " << bits << " " << int{input};
            }
        }
    }
}

TEST(VoiceUplink, GainsAddUpAndTheHighPassCostsNothing)
{
    const Signal tone = signals::tone(16000, 0.5, 1000, -30);
    AudioVoiceParams params = ready_voice_params(kVoiceUpDpga);
    params.dpga.gainDb = 6;
    change_common(params, [](AudioCommonParam& common) {
        common.hpfUpSel = 3;
        common.micGainIdx[0] = 4;
        common.upOutGainIdx = -3;
        common.slotInput[1] = 0;  // one input in two slots gets the pre-gain once
    });
    // -23 dB: the DPGA's 6, the pre-gain's 4 and the output gain's -3 on a tone of -30.
    EXPECT_NEAR(settled_db(TestChain(params).send({tone}), 16000), -30 + 6 + 4 - 3, 0.1);
    // With every uplink module off, the DPGA and the pre-gain drop out, but the output gain still
    // applies: -33 dB.
    params.enables.up = 0;
    EXPECT_NEAR(settled_db(TestChain(params).send({tone}), 16000), -30 - 3, 0.1);
}

TEST(VoiceUplink, SendsTheSecondMicrophoneInPlaceOfADeafMainOneWhateverThePreGain)
{
    AudioVoiceParams params = ready_voice_params(kVoiceUpMc | kVoiceUpDpga);
    params.dpga.gainDb = 12;
    change_common(params, [](AudioCommonParam& common) {
        common.hsBlockTestEnable = 1;
        common.micLevelThrLow = -60;
        common.micLevelThrHigh = -45;
        common.micLevelDiffThr = 10;
        common.micBlockCount = 10;
    });
    // At -62 the main microphone is below the low threshold of -60 while the second, at -40, is
    // above the high one, so the second goes out: -40 + 12 = -28. At -58 the main one stays: -58 +
    // 12 = -46. The 12 dB would lift -62 to -50, so the thresholds must be compared with levels
    // before that gain.
    for (const auto& [main_db, sent_db] : {std::pair(-62, -28), {-58, -46}}) {
        const std::vector<Signal> mics = {signals::tone(16000, 0.5, 1000, main_db),
                                          signals::tone(16000, 0.5, 1000, -40)};
        EXPECT_NEAR(settled_db(TestChain(params).send(mics), 16000), sent_db, 0.2) << main_db;
    }
}

TEST(VoiceUplink, TellsTheLaterStagesThatTheFarEndIsSilent)
{
    TestChain chain(ready_voice_params(kVoiceUpEq));
    chain.send({two_tones(16000, 0.1)});
    EXPECT_EQ(chain.common().refQuiet, 1);
    // The same chain goes on, so the flag has to fall again once a reference arrives.
    chain.send({two_tones(16000, 0.1)}, {two_tones(16000, 0.1)});
    EXPECT_EQ(chain.common().refQuiet, 0);
}

TEST(VoiceUplink, TheAgcGoesOnAfterAResetWithTheGainItHad)
{
    AudioVoiceParams params = ready_voice_params(kVoiceUpAgc);
    change_agc(params.agcUp, [](AudioAgcTuning& agc) { agc.maxGainQuarterDb = 4 * 3; });
    TestChain chain(params);
    // 40 frames, as many as the process-wide gain history holds, so that every entry is from this
    // chain.
    chain.send({signals::silence(16000, 0.4)});
    change_agc(params.agcUp, [](AudioAgcTuning& agc) { agc.maxGainQuarterDb = 4 * 15; });
    ASSERT_EQ(chain.reset_and_set(params), kVoiceOk);
    // 20 frames take a running chain to the bottom of its fade, where the parked reset and set are
    // carried out; upFrames at 0 proves that this has just happened.
    chain.send({signals::silence(16000, 0.2)});
    ASSERT_EQ(chain.state->upFrames, 0u);
    EXPECT_EQ(agc_main_gain_db_q10(chain.state->up.agc), 3 * 1024);
    // A new chain with the same set starts at 15 dB, so the 3 dB above can only have been carried
    // over the reset.
    EXPECT_EQ(agc_main_gain_db_q10(TestChain(params).state->up.agc), 15 * 1024);
}

TEST(VoiceUplink, HandsFreeRaisesTheCancellersLimitsWhileTheSecondMicrophoneLeads)
{
    AudioVoiceParams params = ready_voice_params(kVoiceUpAec);
    change_common(params, [](AudioCommonParam& common) {
        common.aecBandMode = 4;
        std::ranges::copy(std::array<uint8_t, 3>{1, 2, 7}, common.aecBandOffset);
    });
    TestChain chain(params, voice_config(kVoiceHandsFree));
    AudioCommonState& common = chain.common();
    std::ranges::copy(std::array<int16_t, 3>{5, 10, 20}, common.aecBandBase);
    // Leading twice in a row shows that the offsets are added to the base anew and don't pile up;
    // the 0 shows that the base returns. 5 + 1 and 10 + 2 give 6 and 12, while 20 + 7 stops at 23.
    for (const int16_t leads : {1, 1, 0}) {
        common.mcState = common.mcDeltaFlag = leads;
        ASSERT_EQ(chain.frame_up({}, {}), kVoiceOk);
        EXPECT_TRUE(std::ranges::equal(aec_band_limits(chain.state->up.aec),
                                       leads ? std::array{6, 12, 23} : std::array{5, 10, 20}));
    }
}

TEST(VoiceScenes, AClassIsAcceptedAtItsEighthDisagreement)
{
    AudioCommonState common{};
    AudioDnnState dnn{};
    common.dnnClassPrev = 10;
    // Agreeing and disagreeing frames alternate, so an agreement in between must not clear the
    // count. AudioDnnSm overwrites dnnClass with the class in force, which is why it is set before
    // each call.
    for (int i = 1; i <= 8; ++i) {
        common.dnnClass = 10;
        AudioDnnSm(&common, &dnn);
        common.dnnClass = 3;
        AudioDnnSm(&common, &dnn);
        EXPECT_EQ(common.dnnClass, i < 8 ? 10 : 3);
    }
    EXPECT_EQ(dnn.disagreements, 0);
}

TEST(VoiceScenes, RetuneReducerAndLimiterAndLeaveThemAsTheLastSetSays)
{
    AudioVoiceParams params = ready_voice_params(kVoiceUpTmnr | kVoiceUpLimiter);
    change_common(params, [](AudioCommonParam& common) { common.dnnEnable = 1; });
    params.limiterUp.thresholdDb = -4;
    TestChain chain(params);
    const AudioLimiterState& limiter = *chain.state->limUp;
    const auto frame_in_scene = [&](uint8_t scene) {
        chain.common().dnnClass = scene;
        EXPECT_EQ(chain.frame_up({}, {}), kVoiceOk);
        return tmnr_scene_tuning(chain.state->up.tmnr);
    };
    const AudioTmnrSceneTuning as_set = frame_in_scene(10);

    // Class 6 reads entry 4. Its 20 is a floor of -20 dB, 0.1 or 3277 in Q15; the 2 becomes about
    // 1.2 in Q13 and the 3 about 0.18 in Q15. The -9 and -6 go to the limiter.
    chain.state->dnn->tunings[4] = {20, 2, 3, -9, -6, {}};
    const AudioTmnrSceneTuning tuned = frame_in_scene(6);
    EXPECT_NEAR(tuned.gainFloorQ15, 3277, 30);
    EXPECT_EQ(tuned.harmonicWeightQ13, 9832);
    EXPECT_EQ(tuned.harmonicSmoothingQ15, 5898);
    // Adding 0 promotes the fields to int, so that both pairs have the same type.
    EXPECT_EQ(std::pair(limiter.thresholdDb + 0, limiter.smallGainDb + 0), std::pair(-9, -6));

    EXPECT_EQ(frame_in_scene(8).gainFloorQ15, as_set.gainFloorQ15);
    EXPECT_EQ(limiter.thresholdDb, -4);
    // The way back from a scene must lead to the latest set, not to the values the chain began
    // with.
    params.limiterUp.thresholdDb = -2;
    ASSERT_EQ(chain.set(params), kVoiceOk);
    frame_in_scene(10);
    EXPECT_EQ(limiter.thresholdDb, -2);
}

TEST(VoiceScenes, LeaveTheOneMicrophoneReducerAlone)
{
    AudioVoiceParams params = ready_voice_params(kVoiceUpAnr);
    change_common(params, [](AudioCommonParam& common) { common.dnnEnable = 1; });
    TestChain chain(params);
    ASSERT_EQ(chain.frame_up({}, {}), kVoiceOk);
    chain.state->dnn->tunings[0] = {20, 2, 3, -9, 0, {}};
    chain.common().dnnClass = 4;

    const std::span anr(reinterpret_cast<const uint8_t*>(chain.state->up.anr), kAnrStateBytes);
    const std::vector<uint8_t> before(anr.begin(), anr.end());
    // Called directly, because a whole frame would let the reducer change its own state and spoil
    // the comparison of bytes.
    ASSERT_EQ(follow_noise_scene(*chain.state, chain.scratch.memory), kVoiceOk);
    // Shows that the scene did take effect; otherwise an unchanged reducer would prove nothing.
    EXPECT_EQ(chain.state->limUp->thresholdDb, -9);
    EXPECT_TRUE(std::ranges::equal(anr, before));
}

TEST(VoiceUplink, ClassifiesTheNoiseThatTheReducerHears)
{
    for (const uint8_t enable : {0, 1}) {
        AudioVoiceParams params = ready_voice_params(kVoiceUpAnr);
        change_common(params, [&](AudioCommonParam& common) { common.noiseTypeEnable = enable; });
        TestChain chain(params);
        chain.send({signals::noise(16000, 3, 1, -30)});
        // Checks both ways: stationary noise is reported when the classifier is enabled, and not
        // when it is off.
        EXPECT_EQ(chain.common().noiseTypeState.noiseTypeOut == kNoiseStationary, enable == 1);
    }
}

}  // namespace
