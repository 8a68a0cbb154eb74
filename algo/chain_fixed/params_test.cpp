// Which parameter sets the chain takes, and what it makes of them.
#include <gtest/gtest.h>

#include "algo/chain_fixed/test_chain.h"

namespace {

// Unpacks the switches held in the chain's state into an uplink and a downlink word, so that the
// tests compare what the chain kept and not what was asked of it.
AudioVoiceModuleEnBits enables_in_force(const TestChain& chain)
{
    AudioVoiceModuleEnBits on{};
    AudioVoiceModuleEnChar2Bits(&chain.state->en, &on.up, &on.down);
    return on;
}

// Each step mends one fault and expects the next code, which pins the order of the checks:
// pointers, then the length, then the common record.
TEST(VoiceParams, AreRefusedForTheirFirstFault)
{
    TestChain chain(voice_config());
    uint8_t blob[kVoiceMaxParamBytes + 1] = {};
    const auto set = [&](uint32_t length) { return AudioVoiceSetParams(chain.state, blob, &chain.scratch, length); };
    EXPECT_EQ(AudioVoiceSetParams(nullptr, blob, &chain.scratch, 512), kVoiceNullState);
    EXPECT_EQ(AudioVoiceSetParams(chain.state, nullptr, &chain.scratch, 512), kVoiceNullParams);
    EXPECT_EQ(AudioVoiceSetParams(chain.state, blob, nullptr, 512), kVoiceNullScratch);
    // The blob is still all zeros here, yet the answer is about the length, so no content is
    // judged before the length fits. The same zeros at 512 get as far as the microphone count.
    EXPECT_EQ(set(511), kVoiceBadParamLength);
    EXPECT_EQ(set(1025), kVoiceBadParamLength);
    EXPECT_EQ(set(512), voice_code(kVoiceCommonBase, kCommonBadMicCount));
    blob[offsetof(AudioVoiceParams, common)] = 1;
    EXPECT_EQ(set(512), voice_code(kVoiceCommonBase, kCommonBadNoiseTypeThreshold));
    // The set is laid out for 512 bytes and then handed over as 1024. Both lengths pass the check,
    // while 511 and 1025, one step outside, don't.
    write_voice_params(ready_voice_params(), blob, 512);
    EXPECT_EQ(set(1024), kVoiceOk);
}

TEST(VoiceParams, AModulesRefusalNamesItAndStopsTheFrames)
{
    using Params = AudioVoiceParams;
    // Each row breaks one field of a valid set and gives the code expected: the base of the module
    // joined with that module's own code. Modules that exist in both directions have a row for
    // each, so a mixed-up base shows.
    const struct {
        void (*spoil)(Params&);
        uint32_t code;
    } cases[] = {
        {[](Params& p) { p.dpga.gainDb = 30; }, voice_code(kVoiceDpgaBase, kAudioDpgaGainTooHigh)},
        {[](Params& p) { p.fmp.comfortLevel = 0; }, voice_code(kVoiceFmpBase, kFmpLevelOutOfRange)},
        {[](Params& p) { p.agcUp = {}; }, voice_code(kVoiceAgcUpBase, kAudioAgcSpeechThresholdTooHigh)},
        {[](Params& p) { p.agcDn = {}; }, voice_code(kVoiceAgcDnBase, kAudioAgcSpeechThresholdTooHigh)},
        {[](Params& p) { p.drcUp = {}; }, voice_code(kVoiceDrcUpBase, kAudioDrcKneesOutOfOrder)},
        {[](Params& p) { p.drcDn = {}; }, voice_code(kVoiceDrcDnBase, kAudioDrcKneesOutOfOrder)},
        {[](Params& p) { p.eqUp.gainsDb[0] = 21; }, voice_code(kVoiceEqUpBase, kAudioEqGainOutOfRange)},
        {[](Params& p) { p.eqDn.gainsDb[0] = 21; }, voice_code(kVoiceEqDnBase, kAudioEqGainOutOfRange)},
        {[](Params& p) { p.limiterUp.thresholdDb = 1; },
         voice_code(kVoiceLimiterUpBase, kAudioLimiterThresholdAboveZero)},
        {[](Params& p) { p.limiterDn.thresholdDb = 1; },
         voice_code(kVoiceLimiterDnBase, kAudioLimiterThresholdAboveZero)},
        {[](Params& p) { p.deesser.strengthDb = 31; }, voice_code(kVoiceDeesserBase, kAudioDeesserTooStrong)},
        {[](Params& p) { p.ddrc.noiseCeilingDb = 1; }, voice_code(kVoiceDdrcBase, kAudioDdrcNoiseCeilingOutOfRange)},
    };
    // Only a module that is switched on has its record checked, so the starting set must switch on
    // every module that the rows spoil.
    const Params all = ready_voice_params(0x0FF1, 0x01FF);
    TestChain chain(all);
    // One chain serves all rows, so each row also needs the chain to have recovered from the
    // refusal before it.
    for (const auto& c : cases) {
        Params params = all;
        c.spoil(params);
        EXPECT_EQ(chain.set(params), c.code);
        // After a refusal by a module the chain takes no frames until a good set arrives, so it
        // can't run on half-applied parameters.
        EXPECT_EQ(chain.frame_up({}, {}), kVoiceNotReady);
        // The spoiled field stays as it is; only the switches are cleared. That the set now passes
        // shows the record is skipped, and the frame after it shows that the refusal is over.
        params.enables = {};
        EXPECT_EQ(chain.set(params), kVoiceOk) << "the record of a module that is off isn't read";
        EXPECT_EQ(chain.frame_up({}, {}), kVoiceOk);
    }
}

TEST(VoiceParams, TheDeviceDecidesWhichReducersMayRun)
{
    // No 16-bit set of switches can equal -1, so the column can hold either a refusal or the bits
    // that remain.
    constexpr int kRefused = -1;
    // Besides refusing, the chain may drop or add switches and still answer kVoiceOk. In mode 1,
    // HFNR with ANR stays as asked when there is a second microphone, but HFNR alone without one
    // leaves 0. In mode 0, AEC with ANR comes back with FMP added.
    const struct {
        uint16_t mode;
        int16_t second_mic;
        uint16_t asked;
        int in_force;
    } cases[] = {
        {0, 0, kVoiceUpTmnr, kVoiceUpTmnr},
        {2, 0, kVoiceUpTmnr, kRefused},
        {0, 1, kVoiceUpHfnr, kRefused},
        {0, 0, kVoiceUpMmhes, kRefused},
        {0, 0, kVoiceUpTmnr | kVoiceUpAnr, kRefused},
        {0, 0, kVoiceUpWnr | kVoiceUpFmp, 0},
        {0, 0, kVoiceUpAec | kVoiceUpAnr, kVoiceUpAec | kVoiceUpAnr | kVoiceUpFmp},
        {1, 1, kVoiceUpHfnr | kVoiceUpAnr, kVoiceUpHfnr | kVoiceUpAnr},
        {1, 0, kVoiceUpHfnr, 0},
        {1, 1, kVoiceUpMmhf | kVoiceUpAnr, kRefused},
        {9, 1, kVoiceUpHfnr | kVoiceUpMmhf, kVoiceUpMmhf},
        {3, 0, kVoiceUpMmhf, kRefused},
        {8, 0, kVoiceUpWnr | kVoiceUpAec, kVoiceUpWnr | kVoiceUpAec | kVoiceUpFmp},
        {3, 0, kVoiceUpWnr | kVoiceUpMmhes, kVoiceUpMmhes},
        {4, 0, kVoiceUpMmhes, kRefused},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "mode " << c.mode << ", bits " << c.asked);
        AudioVoiceSysConfig config = voice_config(c.mode);
        config.secondMic = c.second_mic;
        // The chain starts with just the equaliser on, a value that no row asks for, so an
        // untouched state can be told from a new one.
        TestChain chain(ready_voice_params(kVoiceUpEq), config);
        EXPECT_EQ(chain.set(ready_voice_params(c.asked)),
                  c.in_force == kRefused ? kVoiceModulesExcludeEachOther : kVoiceOk);
        // A refused combination leaves the earlier switches in force, and the next frame still
        // runs. A refusal by a single module differs: it stops the frames.
        EXPECT_EQ(enables_in_force(chain).up, c.in_force == kRefused ? kVoiceUpEq : c.in_force);
        EXPECT_EQ(chain.frame_up({}, {}), kVoiceOk);
    }
}

TEST(VoiceParams, ReducersNeverWorkOnEachOthersMemory)
{
    const signals::Signal talker = signals::speech(16000, 0.5, 1, -26);
    const signals::Signal behind = signals::scaled(talker, -10);
    {
        const AudioVoiceParams tmnr = ready_voice_params(kVoiceUpTmnr);
        // The reference output comes from a chain that has never run another reducer. The second
        // chain is set up for ANR first, so anything ANR left behind in memory would make the two
        // outputs differ.
        const signals::Signal fresh = TestChain(tmnr).send({talker, behind});
        TestChain chain(ready_voice_params(kVoiceUpAnr));
        ASSERT_EQ(chain.set(tmnr), kVoiceOk);
        EXPECT_EQ(chain.send({talker, behind}), fresh);
    }
    const AudioVoiceParams both = ready_voice_params(kVoiceUpMmhf | kVoiceUpHfnr);
    EXPECT_EQ(TestChain(voice_config(kVoiceHandsFree)).set(both), kVoiceModulesExcludeEachOther);
    // The pair refused just above is accepted once the chain is given kAudioHfnrStateBytes more,
    // so the refusal was about room.
    TestChain roomy(both, voice_config(kVoiceHandsFree), kVoiceMinScratchBytes, kAudioHfnrStateBytes);
    // The difference is signed, so this fails both when the two states overlap and when HFNR's
    // lies before MMHF's.
    EXPECT_GE(reinterpret_cast<uint8_t*>(roomy.state->hfnr) - reinterpret_cast<uint8_t*>(roomy.state->mmhf),
              kAudioMmhfStateBytes);
    EXPECT_NO_THROW(roomy.send({talker, behind}));
}

TEST(VoiceParams, ComeBackAsTheyWereSet)
{
    // Hands-free, 8 kHz and stereo together leave room for all the records set below. With less,
    // the chain would clear some switches and the bytes read back couldn't match.
    AudioVoiceSysConfig config = voice_config(kVoiceHandsFree, kRateIndex8k);
    config.stereo = 1;
    AudioVoiceParams params = ready_voice_params(0x0FF1, 0x01FF);
    change_common(params, [](AudioCommonParam& common) { common.stereoEnable = 1; });
    // No two records of one kind alike.
    params.anrUp.packed[0] = 3, params.anrDn.packed[0] = 4;
    // Twin records get different values, so a getter or setter that swaps the directions or the
    // two speakers fails the comparison.
    params.agcUp.packed[0] = 20, params.agcDn.packed[0] = 30;
    params.drcUp.makeupQuarterDb = 5, params.drcDn.makeupQuarterDb = 6;
    params.eqUp.gainsDb[3] = 1, params.eqDn.gainsDb[3] = 2, params.second.eq.gainsDb[3] = 3;
    params.limiterUp.thresholdDb = -1, params.limiterDn.thresholdDb = -2, params.second.limiter.thresholdDb = -3;
    params.deesser.strengthDb = 7, params.second.deesser.strengthDb = 8;
    params.ddrc.gateDepthDb = 9, params.second.ddrc.gateDepthDb = 10;
    params.dmdWord = 0x1234;
    params.second.enables = 0x01F8;
    params.second.mutes = kVoiceMuteSecond;
    params.second.stereoWord = -5;
    TestChain chain(params, config);

    AudioVoiceParams back{};
    // Starts at 1 so that the comparison fails if the getter merely leaves this field alone.
    back.zeroWhenRead[0] = 1;
    ASSERT_EQ(AudioVoiceGetParams(chain.state, &back, sizeof(back)), kVoiceOk);
    using Bytes = std::array<uint8_t, sizeof(params)>;
    // Comparing bytes also covers the fields this test doesn't name.
    EXPECT_EQ(std::bit_cast<Bytes>(back), std::bit_cast<Bytes>(params));

    EXPECT_EQ(AudioVoiceGetParams(chain.state, &back, sizeof(back) - 1), kVoiceBadParamLength);
    EXPECT_EQ(AudioVoiceSetParams(chain.state, &params, &chain.scratch, sizeof(params) - 1), kVoiceBadParamLength);
}

TEST(VoiceParams, LoseWhatTheConfigurationHasNoRoomFor)
{
    AudioVoiceParams params = ready_voice_params(0, kVoiceDnEq | kVoiceDnAve | kVoiceDnBwe);
    params.second.enables = kVoiceDnEq | kVoiceDnBwe;
    change_common(
        params, [](AudioCommonParam& common) { common.dnnEnable = common.stereoEnable = common.secondRefEnable = 1; });
    // Nothing is refused here: the average and bandwidth extension switches, and the common stereo
    // and second reference switches, are quietly cleared.
    TestChain handset(params);
    EXPECT_EQ(enables_in_force(handset).down, kVoiceDnEq) << "their places hold the scene classifier's sets";
    EXPECT_EQ(handset.common().param.stereoEnable + handset.common().param.secondRefEnable, 0);

    AudioVoiceSysConfig config = voice_config(kVoiceHandsFree);
    config.stereo = 1;
    TestChain stereo(params, config);
    // The same set now goes in through the soft entry, which has to drop the same switches.
    ASSERT_EQ(AudioVoiceSoftSetParams(&stereo.io, &params, &stereo.scratch, sizeof(params), 0), kVoiceOk);
    EXPECT_EQ(enables_in_force(stereo).down, kVoiceDnEq);
    EXPECT_EQ(speaker_bits(stereo.state->en2), kVoiceDnEq) << "only 8 kHz has a bandwidth extension";
}

}  // namespace
