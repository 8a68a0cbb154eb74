/*
 * Drives both directions with constant microphone signals, then hands verdicts straight to the
 * functions that carry them out, and last checks the calibration with tones. A test sets `param`
 * and the enables first, calls start(), which builds a new record and initialises the microphone
 * management, and then pushes frames with run(). Since each constant names its microphone, slots()
 * can tell a swap from a copy or a silenced slot. Levels and fields of `mc` are set after start(),
 * which would replace them.
 */
#include "algo/chain_fixed/pre/pre.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>

#include "algo/chain_fixed/pre/calibration.h"
#include "algo/chain_fixed/pre/verdicts.h"
#include "algo/chain_fixed/voice_state.h"
#include "algo/common/test_signals.h"
#include "algo/fixed_frame/test_frames.h"

namespace {

using namespace fixed_frame;
using fix::db_q15;
using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;

// Microphone k gives a constant of 1000 (k + 1), by which it is known in any slot.
class PreProcessing : public testing::Test {
protected:
    // Builds the record from `param`, so tests change that beforehand. `state.en` is not touched
    // and keeps its value through repeated starts.
    void start(int16_t device_mode, int16_t rate_index = kRateIndex16k)
    {
        frames = std::make_unique<TestFrames>(rate_index, device_mode, param);
        state.common = common = frames->common();
        state.deviceMode = static_cast<uint16_t>(device_mode);
        AudioMcInit(&mc, 0);
    }

    int32_t run(int frame_count = 1)
    {
        const Samples mics[] = {Samples(320, 1000), Samples(320, 2000), Samples(320, 3000), Samples(320, 4000)};
        int32_t code = kCommonOk;
        for (int i = 0; i < frame_count; ++i) {
            Samples references(640);
            code = AudioCommonPreProcUp(&state, mics[0].data(), mics[1].data(), mics[2].data(), mics[3].data(),
                                        references.data(), &trace, scratch.data());
        }
        return code;
    }

    // Whose frame, low band and spectrum each slot holds: 1 ... 4, 0 for silence, -1 for a mixture.
    std::vector<int> slots() const
    {
        std::vector<int> mics;
        for (int k = 0; k < param.micNum; ++k) {
            const AudioCommonMicSlot& slot = common->mic[k];
            // A constant under the window gives a zeroth bin of that constant times the window's
            // sum, about 2n / pi for a sine window of n samples. Undoing the exponent and dividing
            // by the sum returns the constant.
            const double window_sum = common->win30Len * 2 / constmath::kPi;
            const long by_spectrum = std::lround(std::ldexp(slot.spectrum[0], -slot.exponent) / window_sum);
            // Index 79 is the last sample of the shortest frame, so it exists at all three rates.
            // A move that forgot the spectrum or the low band shows up as -1.
            const bool agree =
                std::abs(by_spectrum - slot.frame[79]) < 5 && low_band(*common, slot)[79] == slot.frame[79];
            mics.push_back(agree ? slot.frame[79] / 1000 : -1);
        }
        return mics;
    }

    // Levels are dB in Q15. With these thresholds the main microphone is deaf when it is below -60
    // dB, the second above -45 dB, and the two more than 20 dB apart.
    void set_levels(double main_db, double second_db)
    {
        common->micLvl1 = static_cast<int32_t>(main_db * 32768);
        common->micLvl2 = static_cast<int32_t>(second_db * 32768);
        common->micThrLow = db_q15(-60);
        common->micThrHigh = db_q15(-45);
        common->micDiffThr = db_q15(20);
    }

    AudioCommonParam param = plain_param(3);
    std::unique_ptr<TestFrames> frames;
    AudioCommonState* common = nullptr;
    // Members are built in the order of declaration: `state` binds to `object` and `mc` to
    // `state`, so these three must stay in this order.
    std::unique_ptr<AudioVoiceState> object = std::make_unique<AudioVoiceState>();
    AudioVoiceState& state = *object;
    AudioMcState& mc = state.mc;
    AudioMaintainTrace trace = {};
    std::vector<int64_t> scratch = std::vector<int64_t>(11700 / sizeof(int64_t));
};

TEST_F(PreProcessing, FillsTheRecordWithinItsScratch)
{
    // Exactly the size callers are told to provide, in place of the roomier default, with four
    // microphones in use.
    scratch = std::vector<int64_t>(kPreProcScratchBytes / sizeof(int64_t));
    param = plain_param(4);
    param.toneCfg = 0x80;
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        start(kVoiceHandset, rate_index);
        common->micBlockedA[0] = common->micBlockedB[1] = 1;
        ASSERT_EQ(run(4), kCommonOk);
        EXPECT_THAT(slots(), ElementsAre(1, 2, 3, 4));
        EXPECT_THAT(Samples(common->hfGain, common->hfGain + kHfGainBins), Each(32767));
        EXPECT_THAT(common->micBlockedA, Each(0));
        EXPECT_THAT(common->micBlockedB, Each(0));
        EXPECT_EQ(common->refQuiet, 1);
        EXPECT_GT(common->micAmplitude[0], 0);

        ASSERT_EQ(AudioCommonPreProcDn(common, Samples(320, 500).data(), nullptr, scratch.data()), kCommonOk);
        EXPECT_EQ(common->dn.frame[79], 500);
    }
}

TEST_F(PreProcessing, DamagedRecordIsLeftAlone)
{
    start(kVoiceHandset);
    // With a broken guard the call must return before it writes, so the first sample keeps its
    // zero.
    common->guard5 = 0;
    EXPECT_EQ(run(), kCommonDamagedState);
    EXPECT_EQ(common->mic[0].frame[0], 0);
    EXPECT_EQ(AudioCommonPreProcDn(common, nullptr, nullptr, nullptr), kCommonDamagedState);
    EXPECT_EQ(AudioCommonPreProcDn(nullptr, nullptr, nullptr, nullptr), kCommonNullState);
    EXPECT_EQ(AudioCommonPreProcUp(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &trace, nullptr),
              kCommonNullState);
}

TEST_F(PreProcessing, BeamformerGetsTheMicrophonesBeforeTheyChangePlaces)
{
    int64_t reducer = 0;
    state.up.anr = reinterpret_cast<AudioAnrState*>(&reducer);
    state.en.hfnr = 1;
    param.hfnrSwapEnable = 1;
    start(kVoiceHandsFree, kRateIndex32k);
    run(4);
    // The first two microphones have changed places, yet the buffers checked next hold 1000 and
    // 2000, so they were filled before the swap.
    EXPECT_THAT(slots(), ElementsAre(2, 1, 3));
    EXPECT_THAT((std::vector{common->hfnrMic1[159], common->hfnrMic2[159], common->hfGain[kHfnrSwap]}),
                ElementsAre(1000, 2000, 1));

    param = plain_param(1);
    param.hfnrSwapEnable = 1;
    start(kVoiceHandsFree);
    run(4);
    EXPECT_THAT(slots(), ElementsAre(1));
}

TEST_F(PreProcessing, DeafMainMicrophoneIsReplacedAfterItsTime)
{
    state.en.mc = state.en.anrUp = 1;
    param.micBlockCount = 10;
    const struct {
        int16_t mode;
        uint8_t bypass;
        std::vector<int> slots;
    } cases[] = {{kVoiceHandset, 0, {2, 0, 3}},
                 {kVoiceHandsFree, 0, {2, 2, 3}},
                 {kVoiceHeadset, 0, {1, 2, 3}},
                 {kVoiceHandset, 1, {1, 2, 3}}};
    for (const auto& [mode, bypass, expected] : cases) {
        param.hsBlockTestEnable = mode != kVoiceHandsFree;
        param.hfBlockTestEnable = mode != kVoiceHandset;
        start(mode);
        mc.params.bypass = bypass;
        // A block count of 10 needs eleven deaf frames in a row, and each pair lasts ten. -62/-44
        // is only 18 dB apart, -59 is above the low threshold and -46 below the high one; each
        // breaks one condition and sets the counter back, so the slots stay as they were.
        for (const auto& [main_db, second_db] :
             {std::pair{-70, -40}, {-62, -44}, {-70, -40}, {-59, -20}, {-70, -46}, {-70, -40}}) {
            set_levels(main_db, second_db);
            ASSERT_EQ(run(10), kCommonOk);
        }
        EXPECT_THAT(slots(), ElementsAre(1, 2, 3));
        // The eleventh deaf frame tips the verdict: handset swaps and silences slot 1, hands-free
        // copies slot 1 over slot 0, headset runs no level test.
        run();
        EXPECT_EQ(slots(), expected);
        const bool replaced = expected[0] == 2;
        EXPECT_EQ(trace.mcLevelFlag, replaced ? 1 : 0);
        EXPECT_EQ(trace.mcInfoBits, replaced ? 0b111 : 0b101);
        EXPECT_EQ(trace.mcLvl1Db, -70);
    }
}

TEST_F(PreProcessing, TheLargestBlockCountIsNeverReached)
{
    state.en.mc = param.hsBlockTestEnable = 1;
    // Read as unsigned 16 bits this is 65535, so ten deaf frames are far too few; a signed
    // comparison would trip at the first.
    param.micBlockCount = -1;
    start(kVoiceHandset);
    set_levels(-70, -40);
    ASSERT_EQ(run(10), kCommonOk);
    EXPECT_THAT(slots(), ElementsAre(1, 2, 3));
}

// ---- Verdicts, handed in by hand ----

TEST_F(PreProcessing, QuieterMainMicrophoneCountsFasterTheQuieterItIs)
{
    param.hsBlockCount = 2;
    param.hsBlockMargin = 2;
    // Two block counts need more than 30 points. With a margin of 2 dB the steps lie at 6.2 + 2 =
    // 8.2 dB and 0.5 + 1 = 1.5 dB: 8.3 dB earns two points a frame and trips at frame 16, 8.1 and
    // 1.6 dB earn one and trip at 31, 1.4 dB earns none. An active far end stops the count even at
    // 20 dB. 100 means the loop gave up.
    const struct {
        double below_db;
        uint8_t far_end;
        int frames;
    } cases[] = {{8.3, 0, 16}, {8.1, 0, 31}, {1.6, 0, 31}, {1.4, 0, 100}, {20, 1, 100}};
    for (const auto& [below_db, far_end, expected] : cases) {
        start(kVoiceHandset);
        set_levels(-30 - below_db, -30);
        mc.periodic = 1;
        mc.farEndActive = far_end;
        int count = 0;
        for (; common->hsDiffFlag == 0 && count < 100; ++count) {
            AudioCommonMicFaultProc(state, *common, mc);
        }
        EXPECT_EQ(count, expected) << below_db;
    }
}

TEST_F(PreProcessing, VerdictsOnPositionsReachTheirSlotsAndTheTrace)
{
    param.slotOrder[0] = 1;
    param.slotOrder[1] = 0;
    start(kVoiceHandset, kRateIndex32k);
    run(4);
    // The first two positions are exchanged, so the verdict on position 1 marks slot 0. Position 3
    // is judged unusable too, but must not mark a fourth slot.
    mc.blocked[1] = mc.disabled[2] = mc.disabled[3] = 1;
    mc.params.enableBits = mc_judge_blocked(1) | mc_judge_disabled(2) | mc_judge_disabled(3);
    AudioCommonMicFaultProc(state, *common, mc);
    EXPECT_THAT(common->micBlockedA, ElementsAre(1, 0, 1, 0));
    EXPECT_THAT(slots(), ElementsAre(2, 0, 3));

    mc.echoSwitchActive = 1;
    common->mcFlagX = 1;
    report_mic_verdicts(state, trace);
    EXPECT_EQ(trace.mcBlockedBits, 0b1010'0100);
    EXPECT_EQ(trace.mcSwitchBits, 0b1010);
    EXPECT_EQ(trace.mcInfoBits, 0b1011);

    state.micStatusCode = 0x0A00;
    run(2);
    EXPECT_EQ(state.micStatusChanges, 1);
}

TEST_F(PreProcessing, SwitchesTouchOnlySlotsInUse)
{
    // In the third case the swap gives {3, 2, 1} and the copy of slot 0 over slot 1 then {3, 3,
    // 1}; the other order would end in {3, 1, 1}. Indices -1 and 3 lie outside the three slots.
    const struct {
        AudioMcPair no_echo, echo;
        std::vector<int> slots;
    } cases[] = {{{0, 2}, {0, 0}, {3, 2, 1}},
                 {{1, 1}, {0, 1}, {2, 2, 3}},
                 {{0, 2}, {1, 0}, {3, 3, 1}},
                 {{0, -1}, {-1, 0}, {1, 2, 3}},
                 {{0, 3}, {0, 3}, {1, 2, 3}}};
    for (const auto& [no_echo, echo, expected] : cases) {
        start(kVoiceHandset, kRateIndex32k);
        run(4);
        mc.noEchoSwitchState = mc.echoSwitchState = 1;
        mc.noEchoPair = no_echo;
        mc.echoPair = echo;
        AudioCommonMicReplace(*common, mc);
        EXPECT_EQ(slots(), expected);
    }
}

TEST_F(PreProcessing, MainMicrophoneChangesWithoutAJump)
{
    start(kVoiceHandsFree);
    const auto step = [&](int16_t second_is_main, int16_t event) {
        run();
        common->refQuiet = 1;
        common->mcState = second_is_main;
        common->mcEvent = event;
        follow_main_mic_change(*common);
        return std::vector{common->mic[0].frame[0], common->mic[0].frame[64]};
    };
    common->mic2GainQ10 = 768;
    // 768 / 1024 brings the second microphone from 2000 to 1500. The fade starts next to the old
    // 1000 and has arrived by sample 64.
    EXPECT_THAT(step(1, 1), ElementsAre(999, 1500));
    // The frame of the event and 180 more are matched; the one after them has the full 2000.
    for (int frame = 0; frame < 180; ++frame) {
        ASSERT_THAT(step(1, 0), Each(1500));
    }
    EXPECT_THAT(step(1, 0), Each(2000));
    // Handing back restarts the level match, so the fade leaves from 1500 and not from 2000.
    EXPECT_THAT(step(0, 1), ElementsAre(1499, 1000));
}

// ---- Calibration ----

TEST(Calibration, StoredBlockIsDecoded)
{
    const AudioCalibrationParams block = {{0xE1, 0xFB, 0x41, 0x0C, 0xA4, 0x18, 0x02, 0, 0, 0, 0, 0x78}};
    const AudioCalibrationCurves curves = unpack_calibration(block);
    EXPECT_EQ(curves[0].enable, 1);
    EXPECT_THAT(curves[0].bandGainBy2Db, ElementsAre(-16, 15, -1, 1, 2, 3, 4, 5, 6));
    EXPECT_EQ(curves[1].enable, 0);
    EXPECT_THAT(curves[1].bandGainBy2Db, ElementsAre(1, 0, 0, 0, 0, 0, 0, 0, -2));
    EXPECT_THAT(pack_calibration(curves).bytes, ElementsAreArray(block.bytes));
    EXPECT_EQ(G_AUDIO_COMMON_MICALIBLINEARGAIN_TABLE.front(), 2659010);
    EXPECT_EQ(G_AUDIO_COMMON_MICALIBLINEARGAIN_TABLE.back(), 94345219);
}

TEST_F(PreProcessing, CalibrationShapesTheSecondAndThirdMicrophone)
{
    const AudioCalibrationParams block =
        pack_calibration({{{1, {3, 3, 3, 3, -2, -2, -2, -2, 1}}, {1, {-4, -4, -4, -4, 0, 0, 0, 0, 0}}}});
    // Gains count in steps of 2 dB, so 3 is +6 dB and -4 is -8 dB. Bins are 31.25 Hz apart at
    // every rate: bin 96 is 3000 Hz, and bin 32, at 1000 Hz, must stay unchanged.
    const struct {
        int16_t rate_index;
        int bin;
        double second_db, third_db;
    } cases[] = {{kRateIndex8k, 32, 0, 0},    {kRateIndex8k, 110, 6, -8},  {kRateIndex16k, 96, 6, -8},
                 {kRateIndex16k, 200, -4, 0}, {kRateIndex32k, 200, -4, 0}, {kRateIndex32k, 400, 2, 0}};
    for (const auto& [rate_index, bin, second_db, third_db] : cases) {
        start(kVoiceHandset, rate_index);
        ASSERT_EQ(AudioCalibrationInit(&common->calib, rate_index), kCommonOk);
        ASSERT_EQ(AudioCalibrationSetParams(&common->calib, &block, scratch.data()), kCommonOk);
        Samples in = signals::to_int16(signals::tone(common->calib.rate, 0.01, 31.25 * bin, -20));
        // All three microphones get the same tone and the first is not calibrated, so the level
        // differences are the curves alone.
        AudioCommonPreProcUp(&state, in.data(), in.data(), in.data(), nullptr, Samples(320).data(), &trace,
                             scratch.data());
        const auto level_db = [&, re = 2 * bin](int k) {
            return 20 * std::log10(std::hypot(common->mic[k].spectrum[re], common->mic[k].spectrum[re + 1]));
        };
        EXPECT_NEAR(level_db(1) - level_db(0), second_db, 0.1) << bin;
        EXPECT_NEAR(level_db(2) - level_db(0), third_db, 0.1) << bin;
    }

    AudioCalibrationParams back = {};
    EXPECT_EQ(AudioCalibrationGetParams(&common->calib, &back), kCommonOk);
    EXPECT_THAT(back.bytes, ElementsAreArray(block.bytes));
    // The channel is checked before the state, and in SetParams the block before the scratch.
    EXPECT_EQ(AudioCalibrationApply(nullptr, 3, nullptr), kCalibrationBadChannel);
    EXPECT_EQ(AudioCalibrationApply(nullptr, 1, nullptr), kCalibrationNullState);
    EXPECT_EQ(AudioCalibrationSetParams(&common->calib, nullptr, nullptr), kCalibrationNullParams);
    EXPECT_EQ(AudioCalibrationSetParams(&common->calib, &block, nullptr), kCalibrationNullScratch);
}

}  // namespace
