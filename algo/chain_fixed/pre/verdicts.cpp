/*
 * Carries the microphone verdicts out on the current frame by swapping, copying or silencing
 * slots, and packs them into the trace. The switches have to run before the fault handling, which
 * for a handset clears the marks of slots 0 and 2 once the no-echo switch is on. Fault handling
 * joins the verdicts in AudioMcState with level tests, whose counters live in the common record
 * and whose findings stay in AudioMcState. Swaps and copies check that both slots are in use, so a
 * single microphone stays where it is.
 */
#include "algo/chain_fixed/pre/verdicts.h"

#include <algorithm>

#include "algo/chain_fixed/voice_state.h"
#include "algo/common/counters.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"

namespace {

constexpr int kMostEvidenceFrames = 32768;
constexpr int kFramesPerBlockCount = 15;
// At the ear the main microphone is the louder one. Below the second by this, plus the
// parameter's margin, it counts twice; by the smaller amount, plus half the margin, once.
constexpr int32_t kFarBelowDbQ15 = fix::db_q15(6.2);
constexpr int32_t kBelowDbQ15 = fix::db_q15(0.5);
constexpr int32_t kLevelMatchFrames = 180;  // after a change of the main microphone
constexpr int16_t kUnityQ10 = 1024;

bool in_use(const AudioCommonState& common, int slot)
{
    return slot >= 0 && slot < common.param.micNum;
}

// Calls move(a's values, b's values, count) for the samples and the bins of this frame.
template <typename Move>
void for_each_signal(const AudioCommonState& common, AudioCommonMicSlot& a, AudioCommonMicSlot& b, Move move)
{
    move(a.frame, b.frame, common.frameLen);
    move(a.spectrum, b.spectrum, common.fftLen + 2);
    if (common.rateIndex == kRateIndex32k) {
        move(a.lowBand, b.lowBand, kCommonBandFrame);
        move(a.highBand, b.highBand, kCommonBandFrame);
    }
}

void copy_slot(AudioCommonState& common, int from, int to)
{
    if (from != to && in_use(common, from) && in_use(common, to)) {
        for_each_signal(common, common.mic[from], common.mic[to],
                        [](auto* a, auto* b, int n) { std::copy_n(a, n, b); });
        // The bins are scaled by this exponent and mean nothing without it. The slot copied from
        // keeps its signal.
        common.mic[to].exponent = common.mic[from].exponent;
    }
}

void silence_slot(const AudioCommonState& common, AudioCommonMicSlot& slot)
{
    for_each_signal(common, slot, slot, [](auto* values, auto*, int n) { std::fill_n(values, n, 0); });
}

// Nothing would ever take back a verdict whose judgement is off, so only those of running ones count.
bool is_unusable(const AudioMcState& mc, int position)
{
    const uint8_t judgements = mc.params.enableBits;
    return (mc.blocked[position] != 0 && (judgements & mc_judge_blocked(position)) != 0) ||
           (mc.disabled[position] != 0 && (judgements & mc_judge_disabled(position)) != 0);
}

void mark_unusable_slots(AudioCommonState& common, const AudioMcState& mc)
{
    for (int position = 0; position < kCommonMaxMics; ++position) {
        // Verdicts go by position, marks by slot; an index outside the slots is passed over.
        const int slot = common.micOfOrder[position];
        if (is_unusable(mc, position) && slot >= 0 && slot < kCommonMaxMics) {
            common.micBlockedA[slot] = common.micBlockedB[slot] = 1;
        }
    }
}

// The main microphone has been quiet for long while the second one was loud.
bool main_mic_stays_deaf(AudioCommonState& common)
{
    // The difference is taken in 64 bits, since two 32-bit levels can be further apart than 32
    // bits hold. A single frame that fails one condition sets the counter back.
    const bool deaf = common.micLvl1 < common.micThrLow && common.micLvl2 > common.micThrHigh &&
                      int64_t{common.micLvl2} - common.micLvl1 > common.micDiffThr;
    if (!deaf) {
        common.micBlockCounter = 0;
        return false;
    }
    count_up(common.micBlockCounter, kMostEvidenceFrames);
    // A count of 10 trips at the eleventh frame in a row. Read as unsigned, -1 is 65535; as a
    // signed limit it would trip at once.
    return common.micBlockCounter > static_cast<uint16_t>(common.param.micBlockCount);
}

// To be asked while only the near end talks.
bool main_mic_stays_quieter(AudioCommonState& common)
{
    const int64_t below_db_q15 = int64_t{common.micLvl2} - common.micLvl1;
    const int32_t margin_db_q15 = common.param.hsBlockMargin * fix::db_q15(1);
    // With a margin of 2 dB the steps lie at 8.2 and 1.5 dB. Above 0 and up to the lower step the
    // counter holds, so evidence survives small swings; only a main microphone at least as loud as
    // the second clears it.
    if (below_db_q15 > kFarBelowDbQ15 + margin_db_q15) {
        count_up(common.hsBlockCounter, kMostEvidenceFrames);
        count_up(common.hsBlockCounter, kMostEvidenceFrames);
    } else if (below_db_q15 > kBelowDbQ15 + margin_db_q15 / 2) {
        count_up(common.hsBlockCounter, kMostEvidenceFrames);
    } else if (below_db_q15 <= 0) {
        common.hsBlockCounter = 0;
    }
    return common.hsBlockCounter > kFramesPerBlockCount * common.param.hsBlockCount;
}

// What a level test has found stands for as long as the test is on.
template <typename Test>
void run_level_test(uint8_t& verdict, bool on, Test finds_fault)
{
    // The test is asked before the old verdict, so its counter goes on following the levels while
    // the verdict stands. Switched off, the test is not asked at all and the verdict falls.
    verdict = on && (finds_fault() || verdict != 0) ? 1 : 0;
}

void handle_hands_free_fault(const AudioVoiceState& state, AudioCommonState& common, AudioMcState& mc)
{
    run_level_test(mc.handsfreeLevelFlag, common.param.hfBlockTestEnable != 0,
                   [&] { return main_mic_stays_deaf(common); });
    if (mc.handsfreeLevelFlag != 0) {
        common.micBlockedA[0] = 1;
    }
    // A copy, not a swap: slot 1 keeps its signal, so both slots then carry the second microphone.
    // Marks from the verdicts count here as well as the level test's.
    if ((state.en.anrUp != 0 || state.en.mmhf != 0) && common.micBlockedA[0] != 0) {
        copy_slot(common, 1, 0);
    }
}

void handle_handset_fault(AudioCommonState& common, AudioMcState& mc)
{
    if (mc.noEchoSwitchState == 1) {
        // The switch has moved the better microphone there already.
        common.micBlockedA[0] = common.micBlockedA[2] = 0;
    }
    run_level_test(mc.handsetLevelFlag, common.param.hsBlockTestEnable != 0,
                   [&] { return main_mic_stays_deaf(common); });
    // While the far end is active or `periodic` is not 1, the counter is neither raised nor
    // cleared.
    run_level_test(mc.handsetDiffFlag, common.param.hsBlockCount != 0,
                   [&] { return mc.farEndActive == 0 && mc.periodic == 1 && main_mic_stays_quieter(common); });
    // run_level_test() does not ask a test that is off, so its counter is cleared here.
    if (common.param.hsBlockCount == 0) {
        common.hsBlockCounter = 0;
    }
    common.hsDiffFlag = mc.handsetDiffFlag;
    if (mc.handsetLevelFlag == 1 || mc.handsetDiffFlag == 1) {
        common.micBlockedA[0] = 1;
    }
    if (common.micBlockedA[0] == 1 && in_use(common, 1)) {
        // A blocked microphone is no noise reference either.
        AudioCommonSwapMicData(common, 0, 1);
        silence_slot(common, common.mic[1]);
    }
}

void match_second_mic_level(AudioCommonState& common)
{
    if (common.mcEvent == 1) {
        common.mic2GainCount = 0;
        common.mic2GainActive = 1;
    }
    if (common.mic2GainQ10 != kUnityQ10 && common.mic2GainActive == 1) {
        AudioCommonGainFrm(common.mic[1].frame, common.mic2GainQ10, 10, common.frameLen);
        // Compared before counting, so the frame of the event and 180 more are matched, 181 in
        // all.
        if (common.mic2GainCount++ >= kLevelMatchFrames) {
            common.mic2GainActive = 0;
        }
    }
}

int bit(int flag, int place)
{
    return (flag & 1) << place;
}

// Positions 1 and 2 trade bits: flags[1] gives 0b0100 and flags[2] gives 0b0010.
int by_position(const uint8_t (&flags)[kCommonMaxMics])
{
    return bit(flags[0], 0) | bit(flags[2], 1) | bit(flags[1], 2) | bit(flags[3], 3);
}

}  // namespace

void AudioCommonSwapMicData(AudioCommonState& common, int a, int b)
{
    if (a != b && in_use(common, a) && in_use(common, b)) {
        for_each_signal(common, common.mic[a], common.mic[b],
                        [](auto* x, auto* y, int n) { std::swap_ranges(x, x + n, y); });
        std::swap(common.mic[a].exponent, common.mic[b].exponent);
    }
}

// The copy works on slots already swapped. From microphones {1, 2, 3}, swapping 0 and 2 and
// copying slot 0 over slot 1 gives {3, 2, 1} and then {3, 3, 1}.
void AudioCommonMicReplace(AudioCommonState& common, const AudioMcState& mc)
{
    if (mc.noEchoSwitchState == 1) {
        AudioCommonSwapMicData(common, mc.noEchoPair.current, mc.noEchoPair.candidate);
    }
    if (mc.echoSwitchState == 1) {
        copy_slot(common, mc.echoPair.candidate, mc.echoPair.current);
    }
}

void AudioCommonMicFaultProc(const AudioVoiceState& state, AudioCommonState& common, AudioMcState& mc)
{
    mark_unusable_slots(common, mc);
    if (state.deviceMode == kVoiceHandsFree) {
        handle_hands_free_fault(state, common, mc);
    } else if (state.deviceMode == kVoiceHandset) {
        handle_handset_fault(common, mc);
    }
}

void follow_main_mic_change(AudioCommonState& common)
{
    if (!in_use(common, 1)) {
        return;
    }
    // Before the swap below, slot 1 is still the second microphone, so the gain meets the right
    // signal and the fade runs between matched levels.
    match_second_mic_level(common);
    if (common.mcEvent == 1) {
        const int coming = common.mcState != 0 ? 1 : 0;
        AudioCommonFadeFrm(common.mic[coming].frame, common.mic[1 - coming].frame);
    }
    if (common.mcState == 1 && common.refQuiet == 1 && common.deviceMode == kVoiceHandsFree) {
        AudioCommonSwapMicData(common, 0, 1);
    }
}

void report_mic_verdicts(const AudioVoiceState& state, AudioMaintainTrace& trace)
{
    const AudioCommonState& common = *state.common;
    const AudioMcState& mc = state.mc;
    trace.mcBlockedBits = static_cast<uint8_t>(by_position(mc.blocked) | by_position(mc.disabled) << 4);
    trace.mcSwitchBits = static_cast<uint8_t>(bit(mc.noEchoSwitchState, 0) | bit(mc.echoSwitchActive, 1) |
                                              bit(mc.change.forLevel, 2) | bit(common.mcFlagX, 3));
    trace.mcInfoBits = static_cast<uint8_t>(bit(1, 0) | bit(common.micBlockedA[0] | common.micBlockedB[0], 1) |
                                            bit(1, 2 + common.param.slotOrder[0]));
    // A frame refreshes only the flags of its own device; the other device's may be left from
    // earlier and must not be reported.
    const bool at_ear = state.deviceMode == kVoiceHandset && (mc.handsetLevelFlag != 0 || mc.handsetDiffFlag != 0);
    const bool hands_free = state.deviceMode == kVoiceHandsFree && mc.handsfreeLevelFlag != 0;
    trace.mcLevelFlag = at_ear || hands_free ? 1 : 0;
    // From Q15 to whole dB, rounded down: -69.5 becomes -70.
    trace.mcLvl1Db = static_cast<int8_t>(common.micLvl1 >> 15);
    trace.mcLvl2Db = static_cast<int8_t>(common.micLvl2 >> 15);
}
