// Judges the place of the call by the long-term levels of noise and speech: quiet,
// normal or loud. It runs last, so the other stages follow it a frame late.
#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;

namespace {

// Each call takes one frame through three steps: it updates running levels of noise and speech,
// counts for how long they have looked quiet, normal or loud, and picks the scene from those
// counts. Everything it remembers is in the band's SceneTracker. Apart from diffuse noise, which
// ends a quiet scene at once, a change of scene takes hundreds of frames of evidence. The frame's
// levels must be in band.levels before the call.
constexpr int kMostFrames = 32766;

constexpr int kRecentFrames = 8;
constexpr int kMostVoicedInPause = 2;  // of those
constexpr int kPauseFrames = 11;
constexpr float kNoiseMemory = 0.975f;
constexpr float kSpeechMemory = 0.95f;
constexpr float kChangedPlaceDb = 16.0f;
constexpr float kLowNoiseDbfs = -47.0f;

constexpr int kQuietDbfs = -60;
constexpr int kQuietSnrDb = 30;
constexpr int kVeryQuietMarginDb = 10;  // so much less noise needs so much less SNR
constexpr int kLoudDbfs = -30;
constexpr int kLoudSnrDb = 15;
constexpr int kLoudWithoutSpeechDbfs = 171;  // beyond any signal: only speech can show that a place is loud
constexpr int kSpeechFramesForSnr = 20;

// Frames of evidence that a scene needs.
constexpr int kQuietFrames = 2000;
constexpr int kSpeechFramesForQuiet = 11;
constexpr int kLoudFrames = 400;
constexpr int kNormalAfterQuietFrames = 400;
constexpr int kNormalAfterLoudFrames = 600;
constexpr int kDiffuseFramesAgainstQuiet = 21;
constexpr int16_t kQuietFramesKeptThen = 1000;
constexpr int16_t kFramesKeptInNoise = 10;

// Returns how many of the recent frames were voiced.
int note_voicing(SceneTracker& scene, bool voiced)
{
    scene.voicing[scene.oldest] = voiced;
    int recent = 0;
    for (int age = 0; age < kRecentFrames; ++age) {
        // Age 0 is the frame just stored. Adding kVoicingFrames keeps the index from turning
        // negative when the ring wraps.
        recent += scene.voicing[(scene.oldest + kVoicingFrames - age) % kVoicingFrames];
    }
    scene.oldest = static_cast<int16_t>((scene.oldest + 1) % kVoicingFrames);
    return recent;
}

void track_levels(MmhfFloatBandState& band, bool voiced)
{
    SceneTracker& scene = band.scene;
    Levels& levels = band.levels;
    const int recently_voiced = note_voicing(scene, voiced);
    // note_voicing has already moved on, so this entry is the one to be overwritten next: the
    // voicing of kVoicingFrames - 1 frames ago.
    const bool was_voiced = scene.voicing[scene.oldest] == 1;
    if (voiced) {
        // Voicing can only raise the flag; nothing here clears it. The silence count below depends
        // on it, so this comes first.
        levels.active = 1;
    }
    if (levels.active == 1) {
        scene.silentFrames = 0;
    } else {
        count_up(scene.silentFrames);
    }

    if (recently_voiced <= kMostVoicedInPause && !was_voiced && scene.silentFrames >= kPauseFrames) {
        scene.noiseDbfs = smooth(scene.noiseDbfs, levels.previousFrameDbfs, kNoiseMemory);
        if (approx::abs(band.floors.estimateDbfs - band.floors.boundedDbfs) >= kChangedPlaceDb &&
            approx::abs(levels.frameDbfs - scene.noiseDbfs) >= kChangedPlaceDb) {
            // After such a jump the old speech level no longer tells the SNR. It counts as unknown
            // until more than 20 new speech frames have come, and a quiet scene cannot be chosen
            // before the 11th.
            scene.speechFrames = 0;
        }
    }
    if (was_voiced && levels.active == 1) {
        scene.speechDbfs = smooth(scene.speechDbfs, levels.frameDbfs, kSpeechMemory);
        count_up(scene.speechFrames, kMostFrames);
    }
}

Scene scene_of_levels(int noise_dbfs, int snr_db, bool snr_known)
{
    if (!snr_known) {
        return noise_dbfs < kQuietDbfs ? kQuiet : noise_dbfs >= kLoudWithoutSpeechDbfs ? kLoud : kNormal;
    }
    // Noise at -65 dBFS needs an SNR above 30 dB to count as quiet, noise at -75 dBFS only one
    // above 20 dB.
    if ((noise_dbfs < kQuietDbfs && snr_db > kQuietSnrDb) ||
        (noise_dbfs < kQuietDbfs - kVeryQuietMarginDb && snr_db > kQuietSnrDb - kVeryQuietMarginDb)) {
        return kQuiet;
    }
    return noise_dbfs > kLoudDbfs && snr_db < kLoudSnrDb ? kLoud : kNormal;
}

// Evidence for one scene wipes out that for the others; only a normal frame among
// speech lets it fade.
void gather_evidence(SceneTracker& scene)
{
    const int noise_dbfs = fix::to_int32(scene.noiseDbfs);
    const bool snr_known = scene.speechFrames > kSpeechFramesForSnr;
    const Scene now = scene_of_levels(noise_dbfs, fix::to_int32(scene.speechDbfs) - noise_dbfs, snr_known);
    const auto weigh = [&](int16_t& frames, Scene candidate) {
        if (candidate == now) {
            count_up(frames, kMostFrames);
        } else if (now == kNormal && snr_known) {
            count_down(frames);
            // 1500 quiet frames become 1499 after a normal frame with noise at -65 dBFS, but 10
            // after one with noise at -50 dBFS.
            frames = noise_dbfs < kQuietDbfs ? frames : std::min(frames, kFramesKeptInNoise);
        } else {
            frames = 0;
        }
    };
    weigh(scene.quietFrames, kQuiet);
    weigh(scene.normalFrames, kNormal);
    weigh(scene.loudFrames, kLoud);
}

void choose_scene(SceneTracker& scene, int32_t diffuse_frames)
{
    const Scene before = scene.scene;
    if (diffuse_frames >= kDiffuseFramesAgainstQuiet) {
        // With at most 1000 frames kept, it takes at least 1001 more quiet ones to pass
        // kQuietFrames again.
        scene.quietFrames = std::min(scene.quietFrames, kQuietFramesKeptThen);
        scene.scene = before == kQuiet ? kNormal : before;
    } else if (scene.quietFrames > kQuietFrames && scene.speechFrames >= kSpeechFramesForQuiet) {
        scene.scene = kQuiet;
        // Quiet goes before the other scenes: while its evidence lasts, the counts of normal and
        // loud frames are not looked at, even beyond their limits.
        return;
    }
    if (scene.loudFrames > kLoudFrames) {
        // The way back to normal is counted only from when the loud evidence has dropped to its
        // limit.
        scene.normalFrames = 0;
        scene.scene = kLoud;
    } else if (scene.normalFrames > (before == kLoud ? kNormalAfterLoudFrames : kNormalAfterQuietFrames)) {
        scene.scene = kNormal;
    }
}

}  // namespace

extern "C" void AudioMmhfModeAdapt(MmhfFloatBandState* band, int32_t pitch)
{
    SceneTracker& scene = band->scene;
    track_levels(*band, pitch != kNoPitch);
    gather_evidence(scene);
    choose_scene(scene, band->limits.diffuseFrames);
    // Needs the scene chosen just above: the same noise level sets the flag in a normal place and
    // clears it in a quiet one.
    scene.lowNoise = scene.noiseDbfs < kLowNoiseDbfs && scene.scene != kQuiet;
}
