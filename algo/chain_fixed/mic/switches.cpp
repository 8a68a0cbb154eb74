// Two rules that put a candidate in the place of a healthy microphone: when the talker stands
// out more from the candidate's noise, and when the candidate hears less of the echo.
#include <algorithm>
#include <optional>

#include "algo/chain_fixed/mic/mic_state.h"
#include "algo/common/counters.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;
using namespace fixed_mc;

namespace {

// Decides frame by frame whether a candidate microphone should take over from the current one.
// Each rule is unpacked from the parameters, its two positions are turned into microphone indexes,
// and a check then moves a count up or down and derives the switch state from it. The counts live
// in the microphone state between frames, so a decision needs several frames of evidence and is
// given up at a lower count than it was made at. The echo rule also mixes the two microphones'
// samples while its count is still climbing.
constexpr int kMostCount = 50;  // frames that spoke for the candidate

constexpr int32_t kVoicedQ15 = q15(0.3);
constexpr int32_t kStandsOutMoreDbQ15 = db_q15(1);
constexpr int32_t kAsLoudWithinDbQ15 = db_q15(2);
constexpr int kNoEchoSwitchAbove = 10;
constexpr int kNoEchoBackAt = 4;

constexpr int32_t kEchoAboveFarEndDbQ15 = db_q15(-45);
constexpr int kEchoBlendFrom = 3;
constexpr int kEchoSwitchAt = 6;
constexpr int kEchoBackAt = 1;

// Up to 2 kHz.
int32_t speech_band_db_q15(const Bands& bands)
{
    // This is the mean of two decibel values, not of two powers: bands at -40 and -50 dB give -45
    // dB.
    return (bands[0] + bands[1]) >> 1;
}

// In both bands up to 2 kHz, `mic` stands out more from its noise than `other`, and is not the quieter one by
// `slack_db_q15`.
bool hears_talker_better(const AudioMcState& state, int mic, int other, int32_t by_db_q15, int32_t slack_db_q15)
{
    const auto in_band = [&](int band) {
        const auto over_noise_db_q15 = [&](int m) { return state.nearDbQ15[m][band] - state.noiseDbQ15[m][band]; };
        // For example, 30 dB over noise against 23 dB passes a margin of 6 dB but not one of 7,
        // because the comparison is strict.
        return over_noise_db_q15(mic) - over_noise_db_q15(other) > by_db_q15 &&
               state.nearDbQ15[mic][band] > state.nearDbQ15[other][band] - slack_db_q15;
    };
    return state.periodicityQ15[mic] > kVoicedQ15 && in_band(0) && in_band(1);
}

// Nothing when the rule is off, or names a position without a microphone.
std::optional<AudioMcPair> pair_of(const AudioMcState& state, const AudioMcSwitch& rule)
{
    // Both positions are looked up before the rule is known to be on, so they must be valid
    // indexes even for a rule that is off.
    const AudioMcPair pair = {state.micAt[rule.currentPosition], state.micAt[rule.candidatePosition]};
    return rule.on && is_mic(pair.current) && is_mic(pair.candidate) ? std::optional{pair} : std::nullopt;
}

// The state outlives parameter sets: a switch that can't run any more must be undone.
void end_no_echo_switch(AudioMcState& state)
{
    state.noEchoSwitchState = 0;
    state.noEchoCount = 0;
}

void end_echo_switch(AudioMcState& state)
{
    // The blend flag is cleared as well, or run_echo_switch could go on mixing for a pair that no
    // longer exists.
    state.echoSwitchState = state.echoSwitchPulse = state.echoSwitchActive = 0;
    state.echoCount = 0;
}

void run_no_echo_switch(AudioMcState& state)
{
    const AudioMcSwitch rule = unpack_mc_switch(state.params.noEchoSwitchBits);
    const std::optional<AudioMcPair> pair = pair_of(state, rule);
    if (!pair) {
        end_no_echo_switch(state);
    } else if (state.farEndActive == 0 && state.periodic == 1) {
        // Frames with far-end speech or without periodicity skip the check, so count and state
        // hold still through them.
        AudioMcCheckNoEchoMicSwitch(&state, pair->current, pair->candidate,
                                    ZELVO_MC_NO_ECHO_SWITCH_TAB[rule.thresholdIndex]);
        state.noEchoPair = *pair;
    }
}

void run_echo_switch(AudioMcState& state, AudioCommonState& common)
{
    const AudioMcSwitch rule = unpack_mc_switch(state.params.echoSwitchBits);
    const std::optional<AudioMcPair> pair = pair_of(state, rule);
    if (!pair) {
        end_echo_switch(state);
        return;
    }
    // The check runs on every frame because it tests the far end itself. It must precede the
    // blend, which acts on the flag it has just set.
    AudioMcCheckEchoSwitch(&state, pair->current, pair->candidate, ZELVO_MC_NO_ECHO_SWITCH_TAB[rule.thresholdIndex]);
    state.echoPair = *pair;
    if (state.echoSwitchActive == 1) {
        int16_t* const current = common.mic[pair->current].frame;
        const int16_t* const candidate = common.mic[pair->candidate].frame;
        for (int i = 0; i < state.frameLen; ++i) {
            // The sum is formed in int, so two samples of 32767 average to 32767 without overflow.
            // The mix replaces the current microphone's own frame.
            current[i] = static_cast<int16_t>((current[i] + candidate[i]) >> 1);
        }
    }
}

}  // namespace

void fixed_mc::run_switches(AudioMcState& state, AudioCommonState& common)
{
    run_no_echo_switch(state);
    run_echo_switch(state, common);
}

void fixed_mc::end_switches(AudioMcState& state)
{
    end_no_echo_switch(state);
    end_echo_switch(state);
}

extern "C" {

// Decibels, shared by both rules; an index must lie in 0 to 7.
const int16_t ZELVO_MC_NO_ECHO_SWITCH_TAB[8] = {2, 3, 4, 5, 6, 7, 8, 10};

void AudioMcCheckNoEchoMicSwitch(AudioMcState* state, int32_t current, int32_t candidate, int16_t threshold_db)
{
    if (std::max(speech_band_db_q15(state->nearDbQ15[current]), speech_band_db_q15(state->nearDbQ15[candidate])) >
        kFloorDbQ15) {
        // The candidate has to win by the configured margin and be louder in both bands. The
        // current microphone wins its place back with 1 dB, even when almost 2 dB quieter.
        if (hears_talker_better(*state, candidate, current, threshold_db * kOneDbQ15, 0)) {
            count_by(state->noEchoCount, 1, kMostCount);
        } else if (hears_talker_better(*state, current, candidate, kStandsOutMoreDbQ15, kAsLoudWithinDbQ15)) {
            count_by(state->noEchoCount, -1, kMostCount);
        }
    }
    // From 0 it takes 11 net votes to switch, and from 11 it takes 7 opposing ones to return to 4.
    // Counts of 5 to 10 keep the state as it is.
    if (state->noEchoCount > kNoEchoSwitchAbove) {
        state->noEchoSwitchState = 1;
    } else if (state->noEchoCount <= kNoEchoBackAt) {
        state->noEchoSwitchState = 0;
    }
}

void AudioMcCheckEchoSwitch(AudioMcState* state, int32_t current, int32_t candidate, int16_t threshold_db)
{
    int16_t& frames = state->echoCount;
    if (state->farEndActive == 1) {
        const int32_t more_echo_db_q15 =
            speech_band_db_q15(state->rawDbQ15[current]) - speech_band_db_q15(state->rawDbQ15[candidate]);
        if (state->farEndDbQ15 <= kEchoAboveFarEndDbQ15) {
            state->echoSwitchActive = 0;
        } else if (more_echo_db_q15 > threshold_db * kOneDbQ15) {
            count_by(frames, 1, kMostCount);
            // An upward vote sets the blend at counts 3, 4 and 5, and clears it from 6 on, where
            // the full switch takes over.
            state->echoSwitchActive = frames >= kEchoBlendFrom && frames < kEchoSwitchAt ? 1 : 0;
        } else {
            count_by(frames, -1, kMostCount);
        }
    }
    if (frames >= kEchoSwitchAt) {
        // The old state is read before it is set on the next line, so the pulse lasts for one
        // frame. In the other order it would never be raised.
        state->echoSwitchPulse = state->echoSwitchState == 0 ? 1 : 0;
        state->echoSwitchState = 1;
    } else if (state->echoSwitchState == 1) {
        state->echoSwitchPulse = 0;
        if (frames <= kEchoBackAt) {
            state->echoSwitchState = state->echoSwitchActive = 0;
        }
    }
}

}  // extern "C"
