// The microphone management on sounds, through the chain.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

#include "algo/chain_fixed/level/test_stages.h"
#include "algo/chain_fixed/test_chain.h"
#include "algo/fixed_frame/idioms.h"

namespace {

using namespace signals;
using testing::Each;
using testing::ElementsAre;

// Drives the whole voice chain with synthetic talkers, noises and tones, then reads the verdicts,
// switch states and common record it leaves behind. The helpers build parameter sets that turn on
// one mechanism at a time, and the gains in each case are picked to fall on a known side of its
// thresholds. A chain keeps its state between sends, so within a test the order of the sends
// matters: later ones often check that an earlier verdict is withdrawn. The last tests check
// refused parameters and packed bits.
constexpr int kRate = 16000;
constexpr uint8_t kAllBlocked = 0x0F;
constexpr uint8_t kAllDisabled = 0xF0;

// Base set for the tests here: the mask chooses the judgements, and 0 leaves the thresholds in
// place with nothing judged. The thresholds must stay within the accepted ranges; -50, -45 and -70
// dB each sit at a limit.
AudioVoiceParams watching(uint8_t judgements, int mics = 2)
{
    AudioVoiceParams set = ready_voice_params(kVoiceUpMc);
    set.mc.enableBits = judgements;
    // With 10 ms frames, 30 of them are 0.3 s, well inside the 2 s that talker lasts by default.
    set.mc.blockedHoldFrames = set.mc.disabledHoldFrames = 30;
    set.mc.blockedQuietDb = -50;
    set.mc.blockedAlikeDb = 15;
    set.mc.blockedMouthDb = 8;
    set.mc.blockedTopDb = set.mc.disabledDifferenceDb = 30;
    set.mc.disabledLoudDb = -45;
    set.mc.disabledQuietDb = -70;
    change_common(set, [&](AudioCommonParam& common) {
        common.micNum = static_cast<uint8_t>(mics);
        for (uint8_t slot = 0; slot < kCommonMaxMics; ++slot) {
            // Slots beyond the microphones in use all point at input 0.
            common.slotInput[slot] = slot < mics ? slot : 0;
        }
    });
    return set;
}

// A talker at -26 dBFS, at each microphone with its gain, over a faint hiss.
std::vector<Signal> talker(const std::vector<double>& gains_db, double seconds = 2, int rate = kRate)
{
    // One voice serves all microphones, so their levels differ by exactly the gains given. Each
    // hiss gets its own third argument, taken from the count of signals made so far.
    const Signal voice = speech(rate, seconds, 1, -26);
    std::vector<Signal> mics;
    for (const double gain_db : gains_db) {
        mics.push_back(mix(scaled(voice, gain_db), noise(rate, seconds, 1 + static_cast<uint32_t>(mics.size()), -86)));
    }
    return mics;
}

TEST(MicManagement, BandLevels)
{
    EXPECT_EQ(AudioMcCalcEnergy(64, std::vector<int32_t>(64, 1000).data()), -2759545);
    // Ones are so weak that the result stops at the -90 dB floor.
    EXPECT_EQ(AudioMcCalcEnergy(64, std::vector<int32_t>(64, 1).data()), fix::db_q15(-90));
    // Words are counted in fours, so three of them make no group and give the floor however large
    // they are.
    EXPECT_EQ(AudioMcCalcEnergy(3, std::vector<int32_t>(3, 1000000).data()), fix::db_q15(-90));

    for (const uint8_t high_pass : {0, 2}) {
        AudioVoiceParams set = watching(0);
        change_common(set, [&](AudioCommonParam& common) { common.hpfUpSel = high_pass; });
        TestChain chain(set);
        chain.send({tone(kRate, 0.1, 2500, -30)}, {tone(kRate, 0.1, 1000, -38)});
        const AudioMcState& mc = chain.state->mc;
        // 2500 Hz falls into band 2, which spans 2 to 3 kHz, and band levels read 6 dB above dBFS:
        // -30 becomes -24.
        EXPECT_NEAR(mc.rawDbQ15[0][2] / 32768.0, -30 + 6, 0.2);
        // The second microphone is sent nothing, so all its bands rest at their lowest level,
        // which depends on the high-pass setting.
        EXPECT_THAT(mc.rawDbQ15[1], Each((high_pass != 0 ? -90 : -96) * 32768));
        EXPECT_NEAR(mc.farEndDbQ15 / 32768.0, -38, 0.3);
        EXPECT_EQ(chain.common().refActive, 32767);
    }
}

TEST(MicManagement, ReplacesABlockedMainMicrophoneAndTakesItBack)
{
    for (const uint16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        TestChain chain(watching(kAllBlocked), voice_config(kVoiceHandset, rate_index));
        // Gives the sent level relative to the unattenuated talker. The second microphone is 12 dB
        // below that, hence the final -12: a result of 0 means the main microphone at full level
        // is heard, -12 means the second one. Measuring from 1.3 s leaves time for the verdict to
        // settle.
        const auto sent_db = [&](double main_db) {
            const std::vector<Signal> mics = talker({main_db, -12}, 2, chain.rate());
            return level_db(chain.send(mics), chain.rate(), 1.3, 2) - level_db(mics[1], chain.rate(), 1.3, 2) - 12;
        };
        EXPECT_NEAR(sent_db(0), 0, 1);
        // The main microphone alone would give -30. It lies 18 dB below the top one, beyond the 8
        // dB allowed at the mouth.
        EXPECT_NEAR(sent_db(-30), -12, 1);
        EXPECT_THAT(chain.state->mc.blocked, ElementsAre(1, 0, 0, 0));
        // The same chain goes on, so this shows that the verdict is withdrawn once the microphone
        // is free.
        EXPECT_NEAR(sent_db(0), 0, 1);
    }
}

// Four microphones; a mask has bit k for position k.
TEST(MicManagement, JudgesEachPositionByItsOwnThreshold)
{
    // Limits are 15 dB against the neighbour, 8 dB for the mouth below the top and 30 dB for the
    // top below the mouth. In the third case position 1 is 35 dB below the mouth and is blocked;
    // in the fourth, position 2 is only 18 dB below the mouth but also 18 below its neighbour. In
    // the fifth, 11 dB is within 15 but beyond 8. The last case gives positions 0 and 2 one
    // judgement each, and only that one may be reported.
    const struct {
        std::vector<double> gainsDb;
        uint8_t judgements;
        int blocked, disabled;
    } cases[] = {
        {{0, -12, -12, 0}, kAllBlocked | kAllDisabled, 0, 0},
        {{0, -25, -25, 0}, kAllBlocked | kAllDisabled, 0, 0},  // on top, that is no fault
        {{0, -35, -25, 0}, kAllBlocked, 0b0010, 0},
        {{-10, -10, -28, -10}, kAllBlocked, 0b0100, 0},  // against its neighbour
        {{-12, -12, -12, -23}, kAllBlocked, 0b1000, 0},
        {{0, 0, -60, 0}, kAllBlocked | kAllDisabled, 0b0100, 0b0100},
        {{-60, 0, -60, 0}, mc_judge_disabled(0) | mc_judge_blocked(2), 0b0100, 0b0001},
    };
    for (const auto& c : cases) {
        TestChain chain(watching(c.judgements, 4));
        chain.send(talker(c.gainsDb));
        for (int position = 0; position < 4; ++position) {
            EXPECT_EQ(chain.state->mc.blocked[position], c.blocked >> position & 1) << &c - cases;
            EXPECT_EQ(chain.state->mc.disabled[position], c.disabled >> position & 1) << &c - cases;
        }
        // Equal levels at all four positions must lift the verdicts of the first send.
        chain.send(talker({0, 0, 0, 0}));
        EXPECT_THAT(chain.state->mc.disabled, Each(0));
    }
}

// Each test finds the main microphone covered; then a set without it comes, and the microphone is freed.
TEST(MicManagement, AVerdictCountsOnlyWhileItsTestIsOn)
{
    const AudioVoiceParams without_tests = watching(0);
    // Leaves microphone management's own judgements off and sets up the level tests of the common
    // parameters instead; each caller then turns on one of them.
    const auto with_common = [&](auto change) {
        AudioVoiceParams set = without_tests;
        change_common(set, [&](AudioCommonParam& common) {
            common.micLevelThrLow = -50;
            common.micLevelThrHigh = -45;
            common.micLevelDiffThr = 10;
            common.micBlockCount = 5;
            change(common);
        });
        return set;
    };
    const std::pair<uint16_t, AudioVoiceParams> cases[] = {
        {kVoiceHandset, watching(kAllBlocked)},
        {kVoiceHandset, watching(kAllDisabled)},
        {kVoiceHandset, with_common([](AudioCommonParam& common) { common.hsBlockTestEnable = 1; })},
        {kVoiceHandset, with_common([](AudioCommonParam& common) { common.hsBlockCount = 1; })},
        {kVoiceHandsFree, with_common([](AudioCommonParam& common) { common.hfBlockTestEnable = 1; })},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        TestChain chain(c.second, voice_config(c.first));
        chain.send(talker({-60, 0}));
        EXPECT_EQ(chain.common().micBlockedA[0], 1);

        ASSERT_EQ(chain.set(without_tests), kVoiceOk);
        const std::vector<Signal> freed = talker({0, -12});
        // Were the second microphone still in use, the output would be 12 dB too low, far beyond
        // the tolerance of 1.
        EXPECT_NEAR(level_db(chain.send(freed), 8000), level_db(freed[0], 8000), 1);
        EXPECT_EQ(chain.common().micBlockedA[0], 0);
    }
}

TEST(MicManagement, AdaptiveThresholdsMoveWithTheirSlope)
{
    for (const int8_t slope_q7 : {0, -64}) {
        AudioVoiceParams set = watching(kAllBlocked);
        set.mc.adaptiveThresholds = 1;
        // -64 in Q7 is -0.5, and from -50 up to -70 dB the distance is -20, so the threshold gains
        // 10 dB.
        set.mc.differenceSlopeQ7 = slope_q7;  // 8 dB become 18
        TestChain chain(set);
        chain.send(talker({-26, -12}));
        // The main microphone lies 14 dB below the other: beyond 8, so blocked with slope 0, but
        // within 18.
        EXPECT_EQ(chain.state->mc.blocked[0], slope_q7 == 0 ? 1 : 0);
    }
}

TEST(MicManagement, TakesNeitherNoiseNorEchoNorRubbingForEvidence)
{
    // These levels differ by 18 dB and would count as blocked in a quiet call, so in the last two
    // cases only the echo or the rumble holds the verdict back. The first case has a gap of 50 dB
    // but no voice.
    const std::vector<Signal> blocked = talker({-30, -12});
    const struct {
        std::vector<Signal> mics;
        Signal farEnd;
    } cases[] = {{{noise(kRate, 2, 1, -80), noise(kRate, 2, 2, -30)}, {}},
                 {blocked, noise(kRate, 2, 3, -45)},
                 {{blocked[0], mix(blocked[1], tone(kRate, 2, 60, -20))}, {}}};
    // A new chain for each case keeps one case's evidence out of the next.
    for (const auto& c : cases) {
        TestChain chain(watching(kAllBlocked));
        chain.send(c.mics, {c.farEnd});
        EXPECT_EQ(chain.state->micStatusChanges, 0) << &c - cases;
    }
}

TEST(MicManagement, FindsATopMicrophoneThatHearsNoEcho)
{
    for (const uint8_t position_of_second : {1, 2}) {
        AudioVoiceParams set = watching(kAllBlocked);
        // Moves the second microphone between the two top positions without altering the signals.
        change_common(set, [&](AudioCommonParam& common) { common.slotOrder[1] = position_of_second; });
        TestChain chain(set);
        const Signal far_end = noise(kRate, 0.6, 1, -20);
        // The first microphone hears the far end at -40 dBFS, the other nothing but hiss at -90.
        chain.send({scaled(far_end, -20), noise(kRate, 0.6, 2, -90)}, {far_end});
        // The missing echo counts against position 1 but not against position 2.
        EXPECT_THAT(chain.state->mc.blocked, ElementsAre(0, position_of_second == 1, 0, 0));
    }
}

// ---- Switches ----

AudioVoiceParams switching(int mics, uint8_t candidate)
{
    AudioVoiceParams set = watching(0, mics);
    // Both rules lead from position 0 to the candidate with the same threshold, so a test chooses
    // between them by its signals alone. The judgements stay off and can't interfere.
    set.mc.noEchoSwitchBits = set.mc.echoSwitchBits = pack_mc_switch({true, 0, candidate, 4});  // 6 dB
    return set;
}

TEST(MicManagement, SwitchesToTheMicrophoneThatHearsTheTalkerBetter)
{
    TestChain chain(switching(2, 1));
    // The cases run in one chain and build on each other. A lead of 3 dB is under the threshold of
    // 6, one of 12 swaps the microphones, and in the last case the first microphone leads again
    // and the swap is undone.
    for (const auto& [first_db, second_db, swapped] : {std::tuple{0, 3, 0}, {-12, 0, 1}, {0, -6, 0}}) {
        // The factor 1.0 turns the integers into doubles, as a braced list for a vector of double
        // allows no narrowing.
        chain.send(talker({1.0 * first_db, 1.0 * second_db}, 3));
        EXPECT_EQ(chain.state->mc.noEchoSwitchState, swapped) << first_db;
    }
}

TEST(MicManagement, BlendsOverToTheMicrophoneWithLessEcho)
{
    TestChain chain(switching(2, 1));
    const Signal far_end = tone(kRate, 0.4, 1000, -20);
    // 20 dB less is a tenth of the amplitude, so the candidate alone reads as 10 percent.
    const std::vector<Signal> mics = {far_end, scaled(far_end, -20)};
    std::vector<long> percent;
    std::vector<int> pulses;
    for (size_t frame = 0; frame < 7; ++frame) {
        ASSERT_EQ(chain.frame_up(mics, {far_end}, 160 * frame), kVoiceOk);
        // A frame of 160 samples holds ten whole periods of 1000 Hz, so sample 4 has the same
        // phase in every frame and can be compared with far_end[4].
        percent.push_back(std::lround(100 * chain.common().mic[0].frame[4] / far_end[4]));
        pulses.push_back(chain.common().mcPulse);
    }
    // Two frames of the old microphone, three of the average, (100 + 10) / 2 = 55, then the new
    // one alone.
    EXPECT_THAT(percent, ElementsAre(100, 100, 55, 55, 55, 10, 10));
    // The pulse marks just the first frame in which the candidate stands alone.
    EXPECT_THAT(pulses, ElementsAre(0, 0, 0, 0, 0, 1, 0));
    // With equal echo at both microphones the candidate has no advantage left, and the switch
    // ends.
    chain.send({far_end, far_end}, {far_end});
    EXPECT_EQ(chain.state->mc.echoSwitchState, 0);
}

TEST(MicManagement, ASwitchEndsWithItsRuleOrItsMicrophone)
{
    // The three ways to end: the rules are gone, the candidate's position 2 has no microphone
    // among two, or a single microphone is left.
    for (const AudioVoiceParams& next : {watching(0, 3), switching(2, 2), switching(1, 2)}) {
        TestChain chain(switching(3, 2));
        const AudioMcState& mc = chain.state->mc;
        // The voice sets off the no-echo switch here, and the far end below sets off the echo
        // switch. Both must be on before the new set comes, or the test would prove nothing.
        chain.send(talker({-12, -12, 0}, 3));
        const Signal far_end = noise(kRate, 0.2, 1, -20);
        chain.send({far_end, far_end, scaled(far_end, -20)}, {far_end});
        ASSERT_EQ(mc.noEchoSwitchState + mc.echoSwitchState, 2);
        ASSERT_EQ(chain.set(next), kVoiceOk);
        // One frame of 10 ms has to be enough, with no fading out over several.
        chain.send({silence(kRate, 0.01)});
        EXPECT_EQ(mc.noEchoSwitchState + mc.echoSwitchState, 0);
    }
}

// ---- Hands-free ----

AudioVoiceParams changing()
{
    AudioVoiceParams set = watching(0);
    // Decoding 0 gives a set with everything off and both margins 0, so the bare 12 dB and 1 dB
    // apply.
    AudioMcOptions options = unpack_mc_options(0);
    options.changeMainMic = true;
    options.farEndPeakDb = -40;
    set.mc.optionBits = pack_mc_options(options);
    return set;
}

struct HandsFree : TestChain {
    explicit HandsFree(const AudioVoiceParams& set) : TestChain(set, voice_config(kVoiceHandsFree)) {}

    // Returns the number of changes.
    int talk(const std::vector<Signal>& mics, const Signal& far_end = {})
    {
        int events = 0;
        // Downlink goes before uplink in each frame, so that the far end's level is known when the
        // uplink is judged.
        for (size_t at = 0; at < mics[0].size(); at += frame_length()) {
            EXPECT_EQ(frame_down(far_end, at), kVoiceOk);
            EXPECT_EQ(frame_up(mics, {far_end}, at), kVoiceOk);
            // The event is 0 or 1 per frame, so the sum is the number of changes.
            events += common().mcEvent;
        }
        return events;
    }
};

TEST(MainMicChange, FollowsTheTalkerAndYieldsToTheFarEnd)
{
    HandsFree call(changing());
    // A lead of 10 dB falls short of the 12 needed; the 16 in the next step is enough.
    EXPECT_EQ(call.talk(talker({-10, 0})), 0);
    EXPECT_EQ(call.talk(talker({-16, 0})), 1);
    EXPECT_EQ(call.common().mcState, 1);
    // 555 / 1024 is about -5.3 dB, so the gain makes up for part of the 16 dB between the
    // microphones.
    EXPECT_NEAR(call.common().mic2GainQ10, 555, 15);
    // Equal levels don't undo the change: the second microphone has to trail by more than 1 dB, as
    // it does in the next step with 3.
    EXPECT_EQ(call.talk(talker({0, 0})), 0);
    EXPECT_EQ(call.talk(talker({0, -3})), 1);
    EXPECT_EQ(call.common().mic2GainQ10, 1024);

    EXPECT_EQ(call.talk(talker({-16, 0})), 1);
    // The tone at -30 dB exceeds the far-end limit of -40, so the first microphone returns within
    // 0.1 s although the second still leads by 16 dB.
    EXPECT_EQ(call.talk(talker({-16, 0}, 0.1), tone(kRate, 0.1, 500, -30)), 1);
    EXPECT_EQ(call.common().mcState, 0);
}

TEST(MainMicChange, ALastingDifferenceOutlastsTheFarEnd)
{
    AudioVoiceParams set = changing();
    set.mc.noiseDifferenceLimitDb = 50;
    change_common(set, [](AudioCommonParam& common) { common.aecBandMode = 10; });
    HandsFree call(set);
    EXPECT_EQ(call.talk(talker({-16, 0})), 1);
    // Two seconds aren't enough to raise the flag; the four that follow are.
    EXPECT_EQ(call.common().mcDeltaFlag, 0);
    call.talk(talker({-16, 0}, 4));
    EXPECT_EQ(call.common().mcDeltaFlag, 1);
    // The same tone forced a change back in the test above. With the flag up there is no event.
    EXPECT_EQ(call.talk(talker({-16, 0}, 0.1), tone(kRate, 0.1, 500, -30)), 0);
    call.talk(talker({0, 0}));
    EXPECT_EQ(call.common().mcDeltaFlag, 0);
}

TEST(MainMicChange, LeavesANoisyMicrophone)
{
    // In quarter decibels, 40 means 10 dB; 0 means that the change never outlasts the far end.
    for (const int8_t hold_margin_quarter_db : {0, 40}) {
        AudioVoiceParams set = changing();
        set.mc.noiseMarginDb = 10;
        set.mc.noiseBoundDb = -50;
        set.mc.holdMarginQuarterDb = hold_margin_quarter_db;
        HandsFree call(set);
        // Both hear the talker alike, so level gives no reason to change and only the noise added
        // to the first can.
        std::vector<Signal> mics = talker({0, 0});
        mics[0] = mix(mics[0], noise(kRate, 2, 7, -18));
        EXPECT_EQ(call.talk(mics), 1);
        EXPECT_EQ(call.common().mcFlagX, 1);
        call.talk(mics, tone(kRate, 2, 500, -30));
        EXPECT_EQ(call.common().mcState, hold_margin_quarter_db != 0 ? 1 : 0);
    }
}

TEST(MainMicChange, EndsWithItsRule)
{
    HandsFree call(changing());
    // Sets off the change first; the new set then has to end it within 0.1 s, though the levels
    // still favour the second microphone.
    call.talk(talker({-16, 0}));
    ASSERT_EQ(call.common().mcState, 1);
    ASSERT_EQ(call.set(watching(0)), kVoiceOk);
    call.talk(talker({-16, 0}, 0.1));
    EXPECT_EQ(call.common().mcState, 0);
}

TEST(MainMicChange, TrustsNoClippedFrame)
{
    HandsFree call(changing());
    std::vector<Signal> mics = talker({-16, 0});
    // At 160 samples a frame, 1600 apart puts one near-full-scale sample into every tenth frame.
    // The 16 dB lead would otherwise bring a change.
    for (size_t i = 0; i < mics[1].size(); i += 1600) {
        mics[1][i] = -32701;
    }
    EXPECT_EQ(call.talk(mics), 0);
}

// ---- Parameters ----

TEST(MicManagement, Refusals)
{
    using P = AudioMcParams&;
    // Each entry but the first spoils a single field of a valid set, so the code can come from
    // that field alone. The switch byte names position 2 twice with its rule off.
    const std::pair<std::function<void(P)>, AudioMcCode> cases[] = {
        {[](P p) { p = {}; }, kAudioMcBadHold},
        {[](P p) { p.noiseDifferenceLimitDb = 51; }, kAudioMcBadNoiseDifference},
        {[](P p) { p.disabledDifferenceDb = 61; }, kAudioMcBadDisabledDifference},
        {[](P p) { p.disabledLoudDb = -46; }, kAudioMcBadDisabledLoud},
        {[](P p) { p.disabledQuietDb = -71; }, kAudioMcBadDisabledQuiet},
        {[](P p) { p.blockedHoldFrames = 251; }, kAudioMcBadHold},
        {[](P p) { p.blockedQuietDb = -49; }, kAudioMcBadBlockedQuiet},
        {[](P p) { p.blockedAlikeDb = 0; }, kAudioMcBadAlikeDifference},
        {[](P p) { p.blockedMouthDb = 0; }, kAudioMcBadMouthDifference},
        {[](P p) { p.blockedTopDb = 61; }, kAudioMcBadTopDifference},
        {[](P p) { p.echoSwitchBits = 0b010100; }, kAudioMcSwitchToItself},
        {[](P p) { p.bypass = 2; }, kAudioMcBadBypass},
    };
    const AudioVoiceParams set = watching(kAllBlocked);
    TestChain chain(set);
    AudioMcState& mc = chain.state->mc;
    for (const auto& [spoil, code] : cases) {
        AudioMcParams params = set.mc;
        spoil(params);
        EXPECT_EQ(AudioMcSetParams(&mc, &params), code);
        // Reads back into the same variable, so the comparison is between the stored set and the
        // last accepted one, and shows that a refusal stores nothing.
        ASSERT_EQ(AudioMcGetParams(&mc, &params), kAudioMcOk);
        EXPECT_EQ(level_test::bytes_of(params), level_test::bytes_of(set.mc));
    }
    // With both pointers null, the missing state is reported first.
    EXPECT_EQ(AudioMcSetParams(nullptr, nullptr), kAudioMcNoState);
    EXPECT_EQ(AudioMcGetParams(&mc, nullptr), kAudioMcNoParams);
    // Has to stay at the end: the broken guard makes every later frame of this chain fail.
    mc.middleGuard[1] = 0;
    EXPECT_EQ(chain.frame_up({}, {}), voice_code(kVoiceCommonBase, kVoiceMcBase + int{kAudioMcGuardBroken}));
}

TEST(MicManagement, OptionsLieAtTheirBits)
{
    const AudioMcOptions options = {true, false, 5, 2, -38, false, true};
    // The separators follow the fields from bit 12 downwards; 110 is the peak, (-38 + 50) / 2 = 6.
    EXPECT_EQ(pack_mc_options(options), 0b1'0'110'010'101'0'1);
    // Comparing bytes works because each member takes one byte, which leaves no padding between
    // them.
    EXPECT_EQ(level_test::bytes_of(unpack_mc_options(pack_mc_options(options))), level_test::bytes_of(options));
    EXPECT_EQ(pack_mc_switch({true, 1, 2, 6}), 0b110'10'01'1);
}

}  // namespace
