// Tells a quiet, a normal and a loud scene apart by the long-term levels of noise and speech.
// It takes 20 s to believe in quiet, 4 s in loudness, and 3 to 6 s to return.
#include <cstdlib>

#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

constexpr int kRecentFrames = 8;
constexpr int kMostVoicedInPause = 2;  // of those
constexpr int kPauseFrames = 11;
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

void note_voicing(SceneTracker& scene, bool voiced)
{
    scene.voicing[scene.oldest] = voiced;
    int count = 0;
    for (int back = 0; back < kRecentFrames; ++back) {
        count += scene.voicing[(scene.oldest + kVoicingFrames - back) % kVoicingFrames];
    }
    scene.voiced_count = static_cast<int16_t>(count);
    scene.oldest = static_cast<int16_t>((scene.oldest + 1) % kVoicingFrames);
}

bool noise_has_jumped(const AudioMmhfState& state)
{
    return abs32(sub32(state.floors.long_term_q15, state.floors.floor_q15)) > db_q15(kLevelJumpDb) &&
           std::abs(state.levels.frame_dbfs_q8 - state.scene.noise_dbfs_q8) > db_q8(kLevelJumpDb);
}

void follow_levels(AudioMmhfState& state)
{
    SceneTracker& scene = state.scene;
    const Levels& levels = state.levels;
    if (levels.active == 1) {
        scene.silent_frames = 0;
    } else {
        count_up(scene.silent_frames);
    }
    const bool was_voiced = scene.voicing[scene.oldest] == 1;
    if (scene.silent_frames >= kPauseFrames && scene.voiced_count <= kMostVoicedInPause && !was_voiced) {
        scene.noise_dbfs_q8 = smooth16(scene.noise_dbfs_q8, levels.previous_frame_dbfs_q8, kKeepNoiseQ31);
        if (noise_has_jumped(state)) {
            scene.speech_frames = 0;
        }
    }
    if (was_voiced && levels.active == 1) {
        count_up(scene.speech_frames);
        scene.speech_dbfs_q8 = smooth16(scene.speech_dbfs_q8, levels.frame_dbfs_q8, kKeepSpeechQ31);
    }
}

void count_only(SceneTracker& scene, int16_t SceneTracker::*counter)
{
    const int16_t counted = add16(scene.*counter, 1);
    scene.quiet_frames = scene.normal_frames = scene.loud_frames = 0;
    scene.*counter = counted;
}

void count_evidence(SceneTracker& scene, const AudioMmhfParams& params)
{
    const int below_quiet_db_q8 = params.modeQuietNoiseDb * 256 - scene.noise_dbfs_q8;
    const int snr_db_q8 = sub16(scene.speech_dbfs_q8, scene.noise_dbfs_q8);
    const int spare_snr_db_q8 = snr_db_q8 - params.modeQuietSnrDb * 256;
    if (scene.speech_frames < kKnownSpeechFrames) {
        count_only(scene, below_quiet_db_q8 > 0 ? &SceneTracker::quiet_frames : &SceneTracker::normal_frames);
    } else if ((below_quiet_db_q8 > 0 && spare_snr_db_q8 > 0) ||
               (below_quiet_db_q8 > kVeryQuietDbQ8 && spare_snr_db_q8 > -kVeryQuietDbQ8)) {
        count_only(scene, &SceneTracker::quiet_frames);
    } else if (scene.noise_dbfs_q8 > params.modeLoudNoiseDb * 256 && snr_db_q8 < kLoudSnrDbQ8) {
        count_only(scene, &SceneTracker::loud_frames);
    } else {
        for (int16_t* const frames : {&scene.quiet_frames, &scene.loud_frames}) {
            count_down(*frames);
            *frames = std::min(*frames, below_quiet_db_q8 > 0 ? kMax16 : kMostKeptFrames);
        }
        count_up(scene.normal_frames);
    }
}

void choose_scene(SceneTracker& scene, bool level_jumped)
{
    if (level_jumped) {
        scene.quiet_frames = std::min(scene.quiet_frames, kQuietFramesAfterJump);
        scene.scene = scene.scene == kQuiet ? kNormal : scene.scene;
    }
    if (scene.quiet_frames >= kQuietFrames && scene.speech_frames >= kFewestQuietSpeechFrames) {
        scene.scene = kQuiet;
    } else if (scene.loud_frames >= kLoudFrames) {
        scene.normal_frames = 0;
        scene.scene = kLoud;
    } else if (scene.normal_frames >= kNormalFrames[scene.scene]) {
        scene.scene = kNormal;
    }
}

}  // namespace

extern "C" int16_t Zelvo_MMHF_ModeAdapt(AudioMmhfState* state, int16_t pitch)
{
    SceneTracker& scene = state->scene;
    const bool voiced = pitch != kNoPitch;
    if (voiced) {
        state->levels.active = 1;
    }
    note_voicing(scene, voiced);
    follow_levels(*state);
    count_evidence(scene, state->params);
    choose_scene(scene, state->limits.hold_frames >= kLongHoldFrames);
    scene.low_noise = scene.noise_dbfs_q8 < state->params.lowNoiseDb * 256 && scene.scene != kQuiet;
    return voiced;
}
