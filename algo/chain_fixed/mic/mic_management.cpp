// The parameters, and the order of a frame.
#include <algorithm>
#include <cstring>

#include "algo/chain_fixed/mic/mic_state.h"
#include "algo/common/bit_fields.h"
#include "algo/common/rules.h"
#include "algo/fixed_frame/common_state.h"

using namespace fixed_mc;

namespace {

// Accepts or refuses a parameter set as a whole, then runs the frame stages in a fixed order over
// one shared state. AudioMcInit has to come first, since it writes the guard words without which
// AudioMcApply refuses every frame. In a frame, features are measured, positions judged and
// switches run, and hands-free mode adds the choice of main microphone. The outcome is then copied
// into the common record for the other stages.
constexpr int32_t kFirstLevelDbQ15 = -60 * kOneDbQ15;
constexpr int32_t kFirstSpeechDbQ15 = -50 * kOneDbQ15;
constexpr int16_t kFirstFrameLen = 80;
constexpr int kLowestFarEndPeakDb = -50;

// The on bit plays no part: 0b010100 names position 2 twice and is refused although its rule is
// off. Two zeros pass, so a byte of 0 remains valid.
bool switches_to_itself(uint8_t bits)
{
    const AudioMcSwitch rule = unpack_mc_switch(bits);
    return rule.currentPosition == rule.candidatePosition && rule.currentPosition != 0;
}

// Rows are tried in order and the first that fails gives the code. A set of zeros therefore yields
// kAudioMcBadHold: its noise limit of 0 passes, its hold of 0 does not.
int32_t check(const AudioMcParams& p)
{
    return first_failure({
        {p.noiseDifferenceLimitDb > 50, kAudioMcBadNoiseDifference},
        {outside(p.disabledHoldFrames, 20, 250), kAudioMcBadHold},
        {outside(p.disabledDifferenceDb, 1, 60), kAudioMcBadDisabledDifference},
        {outside(p.disabledLoudDb, -45, -20), kAudioMcBadDisabledLoud},
        {outside(p.disabledQuietDb, -70, -45), kAudioMcBadDisabledQuiet},
        {outside(p.blockedHoldFrames, 20, 250), kAudioMcBadHold},
        {outside(p.blockedQuietDb, -90, -50), kAudioMcBadBlockedQuiet},
        {outside(p.blockedAlikeDb, 1, 60), kAudioMcBadAlikeDifference},
        {outside(p.blockedMouthDb, 1, 60), kAudioMcBadMouthDifference},
        {outside(p.blockedTopDb, 1, 60), kAudioMcBadTopDifference},
        {switches_to_itself(p.noEchoSwitchBits) || switches_to_itself(p.echoSwitchBits), kAudioMcSwitchToItself},
        {p.bypass > 1, kAudioMcBadBypass},
    });
}

bool guards_intact(const AudioMcState& state)
{
    return std::ranges::all_of(std::array{state.headGuard, state.middleGuard, state.tailGuard},
                               [](const uint32_t* pair) { return pair[0] == kGuardWord && pair[1] == kGuardWord; });
}

void publish(const AudioMcState& state, AudioCommonState& common)
{
    const MainMicChange& change = state.change;
    common.mcState = change.secondPreferred;
    common.mcFlagX = change.forNoise;
    // Tells only whether noise may be a reason for a change, not whether changeMainMic is on.
    common.mcSwitchEnable = state.params.noiseMarginDb != 0 ? 1 : 0;
    common.mcEvent = change.event;
    common.mcDeltaFlag = change.delta.flag;
    common.mic2GainQ10 = change.secondGainQ10;
    common.mcRefQ10 = kUnityQ10;
}

}  // namespace

uint8_t pack_mc_switch(const AudioMcSwitch& rule)
{
    using bit_field::put;
    // From the lowest bit: on, two bits for each position, three for the index. {true, 1, 2, 6}
    // gives 1 + 2 + 16 + 192 = 211.
    return static_cast<uint8_t>(put(rule.on, 0, 1) | put(rule.currentPosition, 1, 2) |
                                put(rule.candidatePosition, 3, 2) | put(rule.thresholdIndex, 5, 3));
}

AudioMcSwitch unpack_mc_switch(uint8_t bits)
{
    using namespace bit_field;
    return {flag(bits, 0), get(bits, 1, 2), get(bits, 3, 2), get(bits, 5, 3)};
}

uint16_t pack_mc_options(const AudioMcOptions& options)
{
    using bit_field::put;
    // The peak is stored as steps of 2 dB above -50: -38 becomes 6. An odd value loses its half
    // step, so -37 also becomes 6 and returns as -38.
    return static_cast<uint16_t>(put(options.changeMainMic, 0, 1) | put(options.compareSnr, 1, 1) |
                                 put(options.toSecondMarginDb, 2, 3) | put(options.toFirstMarginDb, 5, 3) |
                                 put((options.farEndPeakDb - kLowestFarEndPeakDb) / 2, 8, 3) |
                                 put(options.ignoreLevelLead, 11, 1) | put(options.judgeDisabledWithFarEnd, 12, 1));
}

AudioMcOptions unpack_mc_options(uint16_t bits)
{
    using namespace bit_field;
    return {.changeMainMic = flag(bits, 0),
            .compareSnr = flag(bits, 1),
            .toSecondMarginDb = get(bits, 2, 3),
            .toFirstMarginDb = get(bits, 5, 3),
            .farEndPeakDb = static_cast<int8_t>(kLowestFarEndPeakDb + 2 * get(bits, 8, 3)),
            .ignoreLevelLead = flag(bits, 11),
            .judgeDisabledWithFarEnd = flag(bits, 12)};
}

extern "C" {

int32_t AudioMcInit(AudioMcState* state, uint16_t)
{
    // Must precede the guards and levels below, which it would otherwise wipe.
    std::memset(static_cast<void*>(state), 0, sizeof(*state));
    for (uint32_t* const pair : {state->headGuard, state->middleGuard, state->tailGuard}) {
        std::fill_n(pair, 2, kGuardWord);
    }
    state->frameLen = kFirstFrameLen;
    state->farEndDbQ15 = kFirstLevelDbQ15;
    std::fill_n(state->lowDbQ15, kPositions - 1, kFirstLevelDbQ15);  // the last starts at 0 dB
    std::ranges::fill(state->upperMidDbQ15, kFirstLevelDbQ15);
    // Zero would mean 0 dB, a very loud noise, so the noise levels begin at the -70 dB floor.
    for (Bands& bands : state->noiseDbQ15) {
        bands.fill(kFloorDbQ15);
    }
    for (Contender& mic : state->change.mics) {
        mic.speechDbQ15 = kFirstSpeechDbQ15;
    }
    state->change.secondGainQ10 = kUnityQ10;
    return kAudioMcOk;
}

int32_t AudioMcSetParams(AudioMcState* state, const AudioMcParams* params)
{
    if (state == nullptr) {
        return kAudioMcNoState;
    }
    if (params == nullptr) {
        return kAudioMcNoParams;
    }
    const int32_t code = check(*params);
    // A refused set leaves the former parameters and options in force together. The options are
    // decoded here once, so both must change in the same place.
    if (code == kAudioMcOk) {
        state->params = *params;
        state->options = unpack_mc_options(params->optionBits);
    }
    return code;
}

int32_t AudioMcGetParams(const AudioMcState* state, AudioMcParams* params)
{
    if (state == nullptr) {
        return kAudioMcNoState;
    }
    if (params == nullptr) {
        return kAudioMcNoParams;
    }
    *params = state->params;
    return kAudioMcOk;
}

int32_t AudioMcApply(AudioMcState* state, AudioCommonState* common, uint8_t hfnr_enabled, const int16_t* hf_gains,
                     int8_t device_mode, AudioMaintainTrace*, void* scratch)
{
    // Stops at UINT32_MAX instead of wrapping to 0.
    state->frames += state->frames != UINT32_MAX ? 1 : 0;
    state->frameLen = common->frameLen;
    if (!guards_intact(*state)) {
        return kAudioMcGuardBroken;
    }
    const int mic_count = common->param.micNum;
    // Returns before features, judgements and publish, so their fields aren't written in such a
    // frame.
    if (outside(mic_count, 2, kMics)) {
        end_switches(*state);
        return kAudioMcOk;
    }
    const int16_t* frames[kMics];
    for (int mic = 0; mic < kMics; ++mic) {
        frames[mic] = common->mic[mic].frame;
    }
    // Copied anew each frame, because a new parameter set may have routed the microphones
    // differently.
    std::ranges::copy(common->micOfOrder, state->micAt);

    // Comes first because the later stages work from the levels and activity it stores.
    AudioMcFeature(state, common, frames, common->refFrame[0], 0, mic_count, scratch);
    AudioMcProcess(state, device_mode, common);
    run_switches(*state, *common);
    // In other modes the change's memory stays as it was, apart from the event, and publish still
    // reports it.
    if (device_mode == kVoiceHandsFree) {
        AudioMcMicChange(common, state, frames[0], frames[1], hfnr_enabled, hf_gains);
    } else {
        state->change.event = 0;  // the last hands-free frame's would be repeated for good
    }
    publish(*state, *common);
    return kAudioMcOk;
}

}  // extern "C"
