// Two reasons to do without the second microphone. The method: the talker is louder there
// than at the main one, so it is no noise reference. The mode: there is hardly any noise,
// so the canceller could only harm the voice.
#include <algorithm>

#include "algo/common/fixed/fixed.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"

using namespace fix;
using namespace mmhes;

// Indexed by settings.quietWait, which must lie in 0 to 3. The entry is the count of quiet frames
// that choose_mode wants exceeded before it goes quiet.
constexpr std::array<int16_t, 4> ZELVO_MMHES_MODE_ADAPT = {500, 1000, 1500, 2000};

namespace {

// ---- The method ----

constexpr int32_t kCalibratedMarginQ11 = qn(-3, 11);
constexpr int kMostSpeechFrames = 120;
constexpr int kOnsetFrames = 10;
constexpr int32_t kOnsetKeepQ31 = q31(0.7);
constexpr int32_t kSpeechKeepQ31 = q31(0.9);
constexpr int kMostNoiseFrames = 300;
constexpr int kStaleLevelsFrames = 20;  // of noise: from here on the speech levels are no evidence,
constexpr int kForgettingFrames = 200;  // and from here on the old evidence fades
constexpr int kMostSingleEvidence = 150;
constexpr int16_t kHandoverFrames = 21;  // with the frame of the change

// Steps of the counts, in frames for each frame.
constexpr int kNoiseRunFall = -15;
constexpr int kSpeechHoldRise = 2;
// 60 frames of speech fill the hold to 120, and 40 frames of pause drain it. Until it is empty,
// note_pause pushes the noise run down instead of up, so gaps between words are not taken for
// noise.
constexpr int kSpeechHoldFall = -3;
// A frame against the single method undoes two frames for it, so the evidence grows only while the
// second microphone wins more than two frames in three.
constexpr int kEvidenceFall = -2;
constexpr int kEvidenceFade = -3;

int32_t harmonics_level_q11(const int32_t* magnitude, const int16_t* harmonics)
{
    int64_t sum = 0;
    for (int k = kBinAt1kHz; k < kBinAt4kHz; ++k) {
        sum += harmonics[k] != 0 ? magnitude[k] : 0;
    }
    // Ten times the logarithm of a sum of magnitudes, not of powers: a difference of 3 between two
    // such levels is a factor of about 2 in magnitude.
    return 10 * AudioCommonLlog10(sat32(sum), kMmhesExponent);
}

void note_speech(MmhesChoice& choice, int32_t main_q11, int32_t second_q11)
{
    count_up(choice.speechRunFrames, kMostSpeechFrames);
    count_by(choice.speechHoldFrames, kSpeechHoldRise, kMostSpeechFrames);
    // Speech after a long pause must first work off the noise run, while the smoothed levels catch
    // up. From 300, 19 frames leave 15, which is below kStaleLevelsFrames, and the levels count as
    // evidence again.
    count_by(choice.noiseRunFrames, kNoiseRunFall);
    const int32_t keep_q31 = choice.speechRunFrames < kOnsetFrames ? kOnsetKeepQ31 : kSpeechKeepQ31;
    choice.mainSpeechQ11 = blend_q31(choice.mainSpeechQ11, main_q11, keep_q31);
    choice.secondSpeechQ11 = blend_q31(choice.secondSpeechQ11, second_q11, keep_q31);
}

void note_pause(MmhesChoice& choice)
{
    choice.speechRunFrames = 0;
    count_by(choice.speechHoldFrames, kSpeechHoldFall);
    count_by(choice.noiseRunFrames, choice.speechHoldFrames > 0 ? kNoiseRunFall : 1, kMostNoiseFrames);
}

// Below 20 frames of noise run the evidence moves, from 20 to 200 it stands, and above 200 it
// fades by 3 a frame. This also runs in pauses, where the last speech levels are weighed again.
void weigh_speech_levels(MmhesChoice& choice, int32_t margin_q11)
{
    if (choice.noiseRunFrames < kStaleLevelsFrames) {
        // With the calibrated margin of -3, the main level has to be more than 3 below the second
        // one to count here.
        const bool second_is_louder = choice.mainSpeechQ11 < choice.secondSpeechQ11 + margin_q11;
        count_by(choice.singleEvidenceFrames, second_is_louder ? 1 : kEvidenceFall, kMostSingleEvidence);
    } else if (choice.noiseRunFrames > kForgettingFrames) {
        count_by(choice.singleEvidenceFrames, kEvidenceFade);
    }
}

void choose_method(AudioMmhesState& state)
{
    MmhesChoice& choice = state.choice;
    // The two "To" values last for one call: they count as already being in the new method, so the
    // next call with the same decision settles on kMmhesSingle or kMmhesDual.
    const bool was_single = choice.method == kMmhesSingle || choice.method == kMmhesToSingle;
    const bool single = choice.singleEvidenceFrames > state.settings.singleFrames;
    if (single == was_single) {
        choice.method = single ? kMmhesSingle : kMmhesDual;
    } else {
        choice.method = single ? kMmhesToSingle : kMmhesToDual;
        (single ? choice.singleHandoverFrames : choice.dualHandoverFrames) = kHandoverFrames;
        // Kept as a floor for the estimator: hold_up_after_change reads it while the handover
        // count is above zero.
        std::copy_n(state.estimator.noise, state.bins, choice.noiseAtChange);
    }
    count_down(choice.singleHandoverFrames);
    count_down(choice.dualHandoverFrames);
}

// ---- The mode ----

constexpr int32_t kClearlyVoicedQ15 = q15(0.16);
constexpr int32_t kLevelOffsetDbQ16 = qn(97, 16);
constexpr int kMostVoicedInPause = 2;  // of the recent frames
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

void follow_level(int32_t& level_db_q16, int16_t frame_db_q8, int32_t share_q31)
{
    // Q8 times 256 is Q16. A frame of -37 dB becomes 60 on this scale, and with a share of 0.025
    // it lifts a level of 50 to 50.25.
    level_db_q16 += times_share(frame_db_q8 * 256 + kLevelOffsetDbQ16 - level_db_q16, share_q31);
}

void track_levels(MmhesModes& modes, MmhesVoice& voice)
{
    const bool voiced = voice.voicingQ15 > kClearlyVoicedQ15;
    note_voiced(voice.ring, voiced);
    modes.unvoicedRunFrames = voiced ? int16_t{0} : add16(modes.unvoicedRunFrames, 1);
    if (oldest_was_voiced(voice.ring)) {
        count_up(modes.voicedFrames);
        follow_level(modes.speechDbQ16, voice.levelDbQ8, kSpeechFollowQ31);
    } else if (voice.ring.recentlyVoicedFrames <= kMostVoicedInPause && modes.unvoicedRunFrames >= kPauseFrames) {
        // Takes the level of the frame before. If speech sets in softly and the next frame is
        // voiced, the unvoiced run is reset before the onset's level could enter the noise.
        follow_level(modes.noiseDbQ16, voice.previousLevelDbQ8, kNoiseFollowQ31);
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
    const int32_t noise = modes.noiseDbQ16;
    const int32_t quiet_below = settings.quietNoiseDbQ1 * kHalfDbQ16;
    // Until 21 voiced frames have been counted the speech level means little, so the noise alone
    // decides, and that verdict is sure.
    if (modes.voicedFrames < kKnownTalkerFrames) {
        return {noise < quiet_below ? kMmhesQuiet : noise > kAlwaysLoudDbQ16 ? kMmhesLoud : kMmhesNormal};
    }
    const int32_t snr = modes.speechDbQ16 - noise;
    const bool clear_talker = snr > settings.quietSnrDbQ1 * kHalfDbQ16;
    const bool loud_noise = noise > settings.loudNoiseDbQ1 * kHalfDbQ16;
    if (noise < quiet_below && clear_talker) {
        return {kMmhesQuiet};
    }
    if (modes.speechDbQ16 < kSoftSpeechDbQ16 && loud_noise && snr < kDrownedSnrDbQ16) {
        return {kMmhesLoud};
    }
    // The fallback. With noise at 70, speech at 76 and a loud limit of 65, the speech is not soft
    // enough for loud, yet 6 dB is no clear margin: a normal frame is counted, but the loud count
    // survives.
    return {kMmhesNormal, (noise > quiet_below && clear_talker) || (loud_noise && snr > kDrownedSnrDbQ16)};
}

void count_verdict(MmhesModes& modes, Verdict verdict)
{
    const auto tally = [&](int16_t& frames, MmhesMode mode) {
        frames = verdict.mode == mode ? add16(frames, 1) : verdict.sure ? int16_t{0} : frames;
    };
    tally(modes.quietFrames, kMmhesQuiet);
    tally(modes.normalFrames, kMmhesNormal);
    tally(modes.loudFrames, kMmhesLoud);
}

void choose_mode(MmhesModes& modes, int quiet_after_frames)
{
    if (modes.quietFrames > quiet_after_frames) {
        modes.mode = kMmhesQuiet;
    } else if (modes.loudFrames > kLoudAfterFrames) {
        modes.mode = kMmhesLoud;
        // Cleared on every frame in which the loud count stands above its limit. Unsure normal
        // verdicts leave that count alone, so the way back starts with a sure verdict against
        // loud, and from there takes more than 600 normal frames.
        modes.normalFrames = 0;
    } else if (modes.normalFrames > (modes.mode == kMmhesLoud ? kNormalAfterLoudFrames : kNormalAfterQuietFrames)) {
        modes.mode = kMmhesNormal;
    }
}

}  // namespace

void AudioMmhesNsMethodChg(AudioMmhesState* state, const int16_t* harmonics, const int32_t* main_magnitude,
                           const int32_t* second_magnitude)
{
    if (state->settings.calibrationOn) {
        state->settings.singleMarginQ11 = kCalibratedMarginQ11;
    }
    if (state->voice.harmonicBins > 0) {
        note_speech(state->choice, harmonics_level_q11(main_magnitude, harmonics),
                    harmonics_level_q11(second_magnitude, harmonics));
    } else {
        note_pause(state->choice);
    }
    weigh_speech_levels(state->choice, state->settings.singleMarginQ11);
    choose_method(*state);
}

void AudioMmhesModeAdapt(AudioMmhesState* state)
{
    // The order matters: the verdict needs this frame's levels, and the mode needs this frame's
    // counts. Each call enters the frame into the ring and the counts, so call it once a frame.
    track_levels(state->modes, state->voice);
    count_verdict(state->modes, judge(state->modes, state->settings));
    choose_mode(state->modes, ZELVO_MMHES_MODE_ADAPT[state->settings.quietWait]);
}
