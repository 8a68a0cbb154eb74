// Tells a quiet, a normal and a loud scene apart by the long-term levels of noise and speech.
// It takes 20 s to believe in quiet, 4 s in loudness, and 3 to 6 s to return.
#include <cstdlib>

#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

constexpr int kMostVoicedInPause = 2;  // of the recent frames
constexpr int kPauseFrames = 11;
// One update takes over 2.5 % of the difference: a frame 20 dB above the noise level lifts it by
// 0.5 dB.
constexpr int32_t kKeepNoiseQ31 = q31(0.975);
constexpr int32_t kKeepSpeechQ31 = q31(0.95);
constexpr int kLevelJumpDb = 15;  // after which the speech level is measured anew

constexpr int kKnownSpeechFrames = 21;
constexpr int kFewestQuietSpeechFrames = 11;
constexpr int16_t kVeryQuietDbQ8 = db_q8(10);  // below the quiet limit, so much less SNR will do
constexpr int16_t kLoudSnrDbQ8 = db_q8(15);
constexpr int16_t kMostKeptFrames = 10;  // of a scene that the noise speaks against

constexpr int kQuietFrames = 2001;
constexpr int kLoudFrames = 401;
constexpr int kNormalFrames[] = {301, 401, 601};  // from each Scene
constexpr int kLongHoldFrames = 21;               // of the gain limits: only a jump of the level gives so many
constexpr int16_t kQuietFramesAfterJump = 1000;

bool noise_has_jumped(const AudioMmhfState& state)
{
    // Both differences must pass 15 dB, so one loud frame over steady long-term levels is no jump.
    return abs32(sub32(state.floors.longTermDbQ15, state.floors.floorDbQ15)) > db_q15(kLevelJumpDb) &&
           std::abs(state.levels.frameDbfsQ8 - state.scene.noiseDbfsQ8) > db_q8(kLevelJumpDb);
}

void follow_levels(AudioMmhfState& state)
{
    SceneTracker& scene = state.scene;
    const Levels& levels = state.levels;
    if (levels.active == 1) {
        scene.silentFrames = 0;
    } else {
        count_up(scene.silentFrames);
    }
    const bool was_voiced = oldest_was_voiced(scene.voicing);
    // The noise level learns only deep in a pause, and from the previous frame, which already lies
    // within the inactive run.
    if (scene.silentFrames >= kPauseFrames && scene.voicing.recentlyVoicedFrames <= kMostVoicedInPause && !was_voiced) {
        scene.noiseDbfsQ8 = smooth16(scene.noiseDbfsQ8, levels.previousFrameDbfsQ8, kKeepNoiseQ31);
        if (noise_has_jumped(state)) {
            // With the count at 0, count_evidence ignores the SNR for 21 speech frames and
            // choose_scene cannot enter quiet for 11.
            scene.speechFrames = 0;
        }
    }
    if (was_voiced && levels.active == 1) {
        count_up(scene.speechFrames);
        scene.speechDbfsQ8 = smooth16(scene.speechDbfsQ8, levels.frameDbfsQ8, kKeepSpeechQ31);
    }
}

void count_only(SceneTracker& scene, int16_t SceneTracker::*counter)
{
    // The counter is one of the three cleared next, so its new value has to be saved first.
    const int16_t counted = add16(scene.*counter, 1);
    scene.quietFrames = scene.normalFrames = scene.loudFrames = 0;
    scene.*counter = counted;
}

void count_evidence(SceneTracker& scene, const AudioMmhfParams& params)
{
    // With limits of -60 dB for noise and 30 dB for SNR, noise at -65 and speech at -30 leave 5 dB
    // of each to spare, which is quiet. Noise at -72 needs an SNR above 20 dB only.
    const int below_quiet_db_q8 = params.modeQuietNoiseDb * 256 - scene.noiseDbfsQ8;
    const int snr_db_q8 = sub16(scene.speechDbfsQ8, scene.noiseDbfsQ8);
    const int spare_snr_db_q8 = snr_db_q8 - params.modeQuietSnrDb * 256;
    if (scene.speechFrames < kKnownSpeechFrames) {
        // Noise alone decides here, and loudFrames is cleared either way, so loudness gathers no
        // evidence until the speech level is known.
        count_only(scene, below_quiet_db_q8 > 0 ? &SceneTracker::quietFrames : &SceneTracker::normalFrames);
    } else if ((below_quiet_db_q8 > 0 && spare_snr_db_q8 > 0) ||
               (below_quiet_db_q8 > kVeryQuietDbQ8 && spare_snr_db_q8 > -kVeryQuietDbQ8)) {
        count_only(scene, &SceneTracker::quietFrames);
    } else if (scene.noiseDbfsQ8 > params.modeLoudNoiseDb * 256 && snr_db_q8 < kLoudSnrDbQ8) {
        count_only(scene, &SceneTracker::loudFrames);
    } else {
        for (int16_t* const frames : {&scene.quietFrames, &scene.loudFrames}) {
            // With noise at or above the quiet limit, both counts drop to 10 or less in one frame.
            // Below it they are only counted down, so a long quiet outlasts a spell of poor SNR.
            count_down(*frames);
            *frames = std::min(*frames, below_quiet_db_q8 > 0 ? kMax16 : kMostKeptFrames);
        }
        count_up(scene.normalFrames);
    }
}

void choose_scene(SceneTracker& scene, bool level_jumped)
{
    if (level_jumped) {
        // Quiet then needs 1001 more frames, and the quiet branch below cannot undo the change to
        // normal in this same call.
        scene.quietFrames = std::min(scene.quietFrames, kQuietFramesAfterJump);
        scene.scene = scene.scene == kQuiet ? kNormal : scene.scene;
    }
    if (scene.quietFrames >= kQuietFrames && scene.speechFrames >= kFewestQuietSpeechFrames) {
        scene.scene = kQuiet;
    } else if (scene.loudFrames >= kLoudFrames) {
        // While a high loudFrames is still being counted down, this holds the way back to normal
        // at its start.
        scene.normalFrames = 0;
        scene.scene = kLoud;
    } else if (scene.normalFrames >= kNormalFrames[scene.scene]) {
        scene.scene = kNormal;
    }
}

}  // namespace

// The order matters: a pitch overrides the activity flag and enters the voicing history before the
// levels are followed, the evidence uses those levels, and lowNoise depends on the scene just
// chosen.
extern "C" int16_t Zelvo_MMHF_ModeAdapt(AudioMmhfState* state, int16_t pitch)
{
    SceneTracker& scene = state->scene;
    const bool voiced = pitch != kNoPitch;
    if (voiced) {
        state->levels.active = 1;
    }
    note_voiced(scene.voicing, voiced);
    follow_levels(*state);
    count_evidence(scene, state->params);
    choose_scene(scene, state->limits.holdFrames >= kLongHoldFrames);
    scene.lowNoise = scene.noiseDbfsQ8 < state->params.lowNoiseDb * 256 && scene.scene != kQuiet;
    return voiced;
}
