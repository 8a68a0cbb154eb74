// Hides a change of settings in a fade; voice_state.h has the picture.
#include "algo/chain_fixed/chain.h"
#include "algo/common/fixed/fixmath.h"

namespace {

// Values of a fade's count.
constexpr uint16_t kFadeOutBegins = 40;
// A count runs down from 40. The gain falls while it is 40 to 21, is zero at 20, rises from 19 to
// 1, and at 0 the fade is over.
constexpr uint16_t kFadeBottom = 21;
constexpr uint16_t kSilentFrame = 20;

// For each sample, by rate index: a fade takes 19 frames at 8 and 16 kHz, and 5 at 32 kHz.
constexpr int32_t kFadeStepQ15[] = {22, 11, 22};

constexpr uint32_t kFramesOfARunningCall = 3;

void apply_fade(AudioVoiceFade& fade, int16_t* first, int16_t* second, uint16_t rate_index, int n)
{
    const int32_t size = kFadeStepQ15[std::min<int>(rate_index, kRateIndex32k)];
    const int32_t step = fade.count == kSilentFrame ? 0 : fade.count > kSilentFrame ? -size : size;
    // The silent frame also stores its zero, so the rise that follows starts from silence whatever
    // the gain was before.
    int32_t gain_q15 = fade.count == kSilentFrame ? 0 : fade.gainQ15;
    for (int i = 0; i < n; ++i) {
        first[i] = fix::sat16((first[i] * gain_q15) >> 15);
        if (second != nullptr) {
            second[i] = fix::sat16((second[i] * gain_q15) >> 15);
        }
        // The clamp lets a fade finish early within its frames: at 16 kHz the gain is down to zero
        // after 2979 samples, in the 19th of 20 falling frames.
        gain_q15 = std::clamp<int32_t>(gain_q15 + step, 0, fix::kMax16);
    }
    fade.gainQ15 = static_cast<int16_t>(gain_q15);
}

bool is_fading(const AudioVoiceFade& fade)
{
    return fade.count >= 1 && fade.count <= kFadeOutBegins;
}

// Leaves both directions before their silent frame.
uint32_t carry_out_parked_reset(AudioVoiceState& state, AudioVoiceMemBlock* scratch)
{
    const AudioVoiceParked& parked = state.parked;
    // The parked settings are read out of the very state that is being reset, so this relies on
    // the reset leaving them in place.
    VoiceSteps steps{AudioVoiceReset(&parked.config, &state)};
    steps.run([&] { return AudioVoiceSetParams(&state, parked.params, scratch, parked.paramBytes); });
    steps.run([&] { return set_voice_compensation(state, parked.compensation, scratch); });
    return steps.code;
}

uint32_t advance(AudioVoiceState& state, AudioVoiceFade& fade, bool does_the_reset, AudioVoiceMemBlock* scratch)
{
    // At this count the frame has already been faded, so the reset falls between the last falling
    // frame and the silent one. If it fails, the code goes to the caller and the count isn't
    // lowered here.
    if (fade.count == kFadeBottom && does_the_reset) {
        if (const uint32_t code = carry_out_parked_reset(state, scratch); code != kVoiceOk) {
            return code;
        }
    }
    --fade.count;
    return kVoiceOk;
}

}  // namespace

bool reset_must_wait(const AudioVoiceState& state)
{
    // A direction that nobody drives never gets through its fade-in.
    const bool uplink_idle = state.upFade.count == 0 || state.upFrames == 0;
    const bool downlink_idle = state.dnFade.count == 0 || state.dnFrames == 0;
    // True only for a running call in which neither direction is in the middle of a fade.
    return state.magic == kVoiceRunning && std::max(state.upFrames, state.dnFrames) >= kFramesOfARunningCall &&
           uplink_idle && downlink_idle;
}

void park_reset(AudioVoiceState& state, const AudioVoiceSysConfig& config)
{
    state.parked.config = config;
    state.upFade = state.dnFade = {kFadeOutBegins, fix::kMax16};
}

// Holds until either direction has processed a frame, since that lowers its count from 40.
bool reset_was_just_parked(const AudioVoiceState& state)
{
    return state.magic == kVoiceRunning && state.upFade.count == kFadeOutBegins && state.dnFade.count == kFadeOutBegins;
}

bool is_fading_out(const AudioVoiceFade& fade)
{
    return fade.count >= kFadeBottom;
}

void fade_in_if_fresh(AudioVoiceState& state)
{
    if (state.magic == kVoiceReset && state.upFrames == 0 && state.dnFrames == 0) {
        state.upFade = state.dnFade = {kSilentFrame, 0};
    }
}

extern "C" {

uint32_t AudioVoiceUpFade(AudioVoiceState* state, int32_t n, int16_t* out, AudioVoiceMemBlock* scratch)
{
    if (!is_fading(state->upFade)) {
        return kVoiceOk;
    }
    apply_fade(state->upFade, out, nullptr, state->rateIndex, n);
    return advance(*state, state->upFade, state->upFrames >= kFramesOfARunningCall, scratch);
}

uint32_t AudioVoiceDnFade(AudioVoiceState* state, const AudioCommonState* common, int16_t* out, int16_t* second,
                          AudioVoiceMemBlock* scratch)
{
    if (!is_fading(state->dnFade)) {
        return kVoiceOk;
    }
    apply_fade(state->dnFade, out, second, common->dnChainWords.rateIndex, common->dnChainWords.frameLen);
    // Only one direction may carry out the reset. The uplink does it when it runs; the downlink
    // takes over if the uplink has never had a frame, or has had none since the reset was parked
    // and so still stands at 40.
    const bool uplink_stands_still = state->upFrames == 0 || state->upFade.count == kFadeOutBegins;
    return advance(*state, state->dnFade, uplink_stands_still && state->dnFrames >= kFramesOfARunningCall, scratch);
}

// ---- For hosts: nothing in the library calls these ----

uint16_t g_audioFadeFrmCntUp, g_audioFadeFrmCntDn;
int16_t g_audioFadeGainUp = fix::kMax16, g_audioFadeGainDn = fix::kMax16;

void AudioVoiceFadeInOutProcess(int16_t* first, int16_t* second, uint16_t rate_index, uint16_t n, int16_t direction)
{
    const bool uplink = direction == kVoiceUplink;
    int16_t& gain_q15 = uplink ? g_audioFadeGainUp : g_audioFadeGainDn;
    // The count is only read here, so the host has to lower it between frames. The gain is written
    // back.
    AudioVoiceFade fade = {uplink ? g_audioFadeFrmCntUp : g_audioFadeFrmCntDn, gain_q15};
    apply_fade(fade, first, second, rate_index, n);
    gain_q15 = fade.gainQ15;
}

}  // extern "C"
