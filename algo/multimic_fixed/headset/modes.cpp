// Two reasons to do without the second microphone. The method: the talker is louder there
// than at the main one, so it is no noise reference. The mode: there is hardly any noise,
// so the canceller could only harm the voice.
#include <algorithm>

#include "algo/common/fixed/fixed.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"

using namespace fix;
using namespace mmhes;

constexpr std::array<int16_t, 4> ZELVO_MMHES_MODE_ADAPT = {500, 1000, 1500, 2000};

namespace {

// ---- The method ----

constexpr int32_t kCalibratedMarginQ11 = qn(-3, 11);
constexpr int kOneKhzBin = 32;
constexpr int kFourKhzBin = 128;
constexpr int kMostSpeechFrames = 120;
constexpr int kOnsetFrames = 10;
constexpr int32_t kOnsetKeepQ31 = q31(0.7);
constexpr int32_t kSpeechKeepQ31 = q31(0.9);
constexpr int kMostNoiseFrames = 300;
constexpr int kNoiseRunFall = -15;
constexpr int kStaleLevelsFrames = 20;  // of noise: from here on the speech levels are no evidence,
constexpr int kForgettingFrames = 200;  // and from here on the old evidence fades
constexpr int kMostSingleEvidence = 150;
constexpr int16_t kHandoverFrames = 21;  // with the frame of the change

int32_t harmonics_level_q11(const int32_t* magnitude, const int16_t* harmonics)
{
    int64_t sum = 0;
    for (int k = kOneKhzBin; k < kFourKhzBin; ++k) {
        sum += harmonics[k] != 0 ? magnitude[k] : 0;
    }
    return 10 * AudioCommonLlog10(sat32(sum), kMmhesExponent);
}

void note_speech(MmhesChoice& choice, int32_t main_q11, int32_t second_q11)
{
    count_by(choice.speech_run, 1, kMostSpeechFrames);
    count_by(choice.speech_hold, 2, kMostSpeechFrames);
    count_by(choice.noise_run, kNoiseRunFall);
    const int32_t keep_q31 = choice.speech_run < kOnsetFrames ? kOnsetKeepQ31 : kSpeechKeepQ31;
    choice.main_speech_q11 = blend_q31(choice.main_speech_q11, main_q11, keep_q31);
    choice.second_speech_q11 = blend_q31(choice.second_speech_q11, second_q11, keep_q31);
}

void note_pause(MmhesChoice& choice)
{
    choice.speech_run = 0;
    count_by(choice.speech_hold, -3);
    count_by(choice.noise_run, choice.speech_hold > 0 ? kNoiseRunFall : 1, kMostNoiseFrames);
}

void weigh_speech_levels(MmhesChoice& choice, int32_t margin_q11)
{
    if (choice.noise_run < kStaleLevelsFrames) {
        const bool second_is_louder = choice.main_speech_q11 < choice.second_speech_q11 + margin_q11;
        count_by(choice.single_evidence, second_is_louder ? 1 : -2, kMostSingleEvidence);
    } else if (choice.noise_run > kForgettingFrames) {
        count_by(choice.single_evidence, -3);
    }
}

void choose_method(AudioMmhesState& state)
{
    MmhesChoice& choice = state.choice;
    const bool was_single = choice.method == kMmhesSingle || choice.method == kMmhesToSingle;
    const bool single = choice.single_evidence > state.settings.single_frames;
    if (single == was_single) {
        choice.method = single ? kMmhesSingle : kMmhesDual;
    } else {
        choice.method = single ? kMmhesToSingle : kMmhesToDual;
        (single ? choice.single_handover_frames : choice.dual_handover_frames) = kHandoverFrames;
        std::copy_n(state.estimator.noise, state.bins, choice.noise_at_change);
    }
    count_by(choice.single_handover_frames, -1);
    count_by(choice.dual_handover_frames, -1);
}

// ---- The mode ----

constexpr int32_t kClearlyVoicedQ15 = q15(0.16);
constexpr int32_t kLevelOffsetDbQ16 = qn(97, 16);
constexpr int kMostVoicedInPause = 2;  // of the last 8 frames
constexpr int kPauseFrames = 11;
constexpr int32_t kNoiseFollowQ31 = q31(0.025);
constexpr int32_t kSpeechFollowQ31 = q31(0.05);
constexpr int kKnownTalkerFrames = 21;
constexpr int32_t kSoftSpeechDbQ16 = qn(75, 16);
constexpr int32_t kDrownedSnrDbQ16 = qn(10, 16);
constexpr int32_t kAlwaysLoudDbQ16 = qn(85, 16);
constexpr int kLoudAfterFrames = 400;
constexpr int kNormalAfterQuietFrames = 400;
constexpr int kNormalAfterLoudFrames = 600;

void follow_level(int32_t& level_db_q16, int16_t frame_db_q8, int32_t follow_q31)
{
    level_db_q16 += times_q31(frame_db_q8 * 256 + kLevelOffsetDbQ16 - level_db_q16, follow_q31);
}

void track_levels(MmhesModes& modes, MmhesVoice& voice)
{
    const bool voiced = voice.voicing_q15 > kClearlyVoicedQ15;
    const int recently_voiced = note_voiced(voice, voiced);
    const bool oldest_voiced = voice.voiced_ring[voice.ring_index] != 0;
    modes.unvoiced_run = voiced ? int16_t{0} : add16(modes.unvoiced_run, 1);
    if (oldest_voiced) {
        count_by(modes.voiced_frames, 1);
        follow_level(modes.speech_db_q16, voice.level_db_q8, kSpeechFollowQ31);
    } else if (recently_voiced <= kMostVoicedInPause && modes.unvoiced_run >= kPauseFrames) {
        follow_level(modes.noise_db_q16, voice.previous_level_db_q8, kNoiseFollowQ31);
    }
}

// What this frame speaks for. A verdict that is not sure leaves the other modes' counts standing.
struct Verdict {
    MmhesMode mode;
    bool sure = true;
};

Verdict judge(const MmhesModes& modes, const MmhesSettings& settings)
{
    constexpr int32_t kHalfDbQ16 = qn(0.5, 16);
    const int32_t noise = modes.noise_db_q16;
    const int32_t quiet_below = settings.quiet_noise_db_q1 * kHalfDbQ16;
    if (modes.voiced_frames < kKnownTalkerFrames) {
        return {noise < quiet_below ? kMmhesQuiet : noise > kAlwaysLoudDbQ16 ? kMmhesLoud : kMmhesNormal};
    }
    const int32_t snr = modes.speech_db_q16 - noise;
    const bool clear_talker = snr > settings.quiet_snr_db_q1 * kHalfDbQ16;
    const bool loud_noise = noise > settings.loud_noise_db_q1 * kHalfDbQ16;
    if (noise < quiet_below && clear_talker) {
        return {kMmhesQuiet};
    }
    if (modes.speech_db_q16 < kSoftSpeechDbQ16 && loud_noise && snr < kDrownedSnrDbQ16) {
        return {kMmhesLoud};
    }
    return {kMmhesNormal, (noise > quiet_below && clear_talker) || (loud_noise && snr > kDrownedSnrDbQ16)};
}

void count_verdict(MmhesModes& modes, Verdict verdict)
{
    const auto tally = [&](int16_t& frames, MmhesMode mode) {
        frames = verdict.mode == mode ? add16(frames, 1) : verdict.sure ? int16_t{0} : frames;
    };
    tally(modes.quiet_frames, kMmhesQuiet);
    tally(modes.normal_frames, kMmhesNormal);
    tally(modes.loud_frames, kMmhesLoud);
}

void choose_mode(MmhesModes& modes, int quiet_after_frames)
{
    if (modes.quiet_frames > quiet_after_frames) {
        modes.mode = kMmhesQuiet;
    } else if (modes.loud_frames > kLoudAfterFrames) {
        modes.mode = kMmhesLoud;
        modes.normal_frames = 0;
    } else if (modes.normal_frames > (modes.mode == kMmhesLoud ? kNormalAfterLoudFrames : kNormalAfterQuietFrames)) {
        modes.mode = kMmhesNormal;
    }
}

}  // namespace

void AudioMmhesNsMethodChg(AudioMmhesState* state, const int16_t* harmonics, const int32_t* main_magnitude,
                           const int32_t* second_magnitude)
{
    if (state->settings.calibration_on) {
        state->settings.single_margin_q11 = kCalibratedMarginQ11;
    }
    if (state->voice.harmonic_bins > 0) {
        note_speech(state->choice, harmonics_level_q11(main_magnitude, harmonics),
                    harmonics_level_q11(second_magnitude, harmonics));
    } else {
        note_pause(state->choice);
    }
    weigh_speech_levels(state->choice, state->settings.single_margin_q11);
    choose_method(*state);
}

void AudioMmhesModeAdapt(AudioMmhesState* state)
{
    track_levels(state->modes, state->voice);
    count_verdict(state->modes, judge(state->modes, state->settings));
    choose_mode(state->modes, ZELVO_MMHES_MODE_ADAPT[state->settings.quiet_wait]);
}
