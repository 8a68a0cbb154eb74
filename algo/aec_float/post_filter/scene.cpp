// How steady is the echo path? While the far end talks alone, the coherence of far end
// and microphone is recorded. When it stops, the recording is judged: high and flat is
// a linear path that the filters can learn wholly; wavering is a phone that moves or distorts.
#include <algorithm>

#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

// ---- What is worth recording ----
constexpr float kTrustedEnvelope = 0.75f;
constexpr int kTrustedEnvelopeFrames = 60;
constexpr float kAtEnvelope = 0.05f;
constexpr float kNearEnvelope = 0.1f;
constexpr float kCoherenceJump = 0.3f;
// The jump sets 5 and later frames count down, while AecTraceCohJud asks for at least 2. So the
// jump frame itself and the three after it (4, 3, 2) can qualify.
constexpr int16_t kJumpHangFrames = 5;
constexpr float kLeastCoherence = 0.3f;

// ---- What a recording says ----
constexpr int kShortestRecording = 21;  // frames
constexpr int kLongRecording = 51;
constexpr float kHighMean = 0.9f;
constexpr float kVeryHighMean = 0.93f;
constexpr float kFlatDeviation = 0.01f;
constexpr float kFlatRange = 0.05f;
constexpr float kFlatSpread = 0.03f;
constexpr float kFairlyFlatSpread = 0.05f;
constexpr float kWaveringDeviation = 0.02f;
constexpr float kWaveringRange = 0.1f;
constexpr float kWaveringSpread = 0.07f;
constexpr int kConvincingRecordings = 3;

struct TraceShape {
    float mean;
    float deviation;  // mean distance from it
    float range;
};

// The ring is filled backwards, so age 0 is the newest value and larger ages lie further on. At
// most kTraceLength values are used. The frame count must be at least 1 because of the division;
// the callers here ask for 21 or more.
TraceShape shape_of_newest(const Scene& scene, int frames)
{
    const int count = std::min(frames, kTraceLength);
    const auto value = [&](int age) { return scene.traceRing[(scene.traceIndex + age) % kTraceLength]; };
    float sum = 0.0f;
    float lowest = 1.0f;
    float highest = 0.0f;
    for (int age = 0; age < count; ++age) {
        sum += value(age);
        lowest = std::min(lowest, value(age));
        highest = std::max(highest, value(age));
    }
    const float mean = sum / static_cast<float>(count);
    float distances = 0.0f;
    for (int age = 0; age < count; ++age) {
        distances += std::abs(value(age) - mean);
    }
    // The values 0.8, 0.9 and 1.0 give a mean of 0.9, a deviation of about 0.067 and a range of
    // 0.2.
    return {mean, distances / static_cast<float>(count), highest - lowest};
}

bool wavers(const TraceShape& shape, float spread)
{
    // All four signs are needed. A path with a high mean doesn't count as wavering, however much
    // it varies.
    return shape.deviation > kWaveringDeviation && shape.mean < kHighMean && shape.range > kWaveringRange &&
           spread > kWaveringSpread;
}

//   spread        of the latest recording
//   whole_spread  of all recordings that went into the shape
bool is_high_and_flat(const TraceShape& shape, float spread, float whole_spread)
{
    // A small deviation is required in both cases. Above a mean of 0.93 it is enough that the
    // latest spread stays under 0.05; between 0.9 and 0.93 the range and the spread of all
    // recordings must be tight as well.
    return shape.deviation < kFlatDeviation &&
           ((shape.mean > kHighMean && shape.range < kFlatRange && whole_spread < kFlatSpread) ||
            (shape.mean > kVeryHighMean && spread < kFairlyFlatSpread));
}

// A short steady recording needs the one before it to agree.
bool was_steady_for_long(const Scene& scene)
{
    // Recordings of 30 and 25 frames make 55, which reaches the 51 needed. The shape is then taken
    // over both together, with the larger of the two spreads.
    const int frames = scene.prevTraceCount + scene.traceCount;
    return scene.traceCount >= kLongRecording ||
           (frames >= kLongRecording && is_high_and_flat(shape_of_newest(scene, frames), scene.traceSpread,
                                                         std::max(scene.prevTraceSpread, scene.traceSpread)));
}

}  // namespace

void AecTraceCohJud(AudioVqeAecState* state)
{
    const Features& f = state->features;
    const Talk& talk = state->talk;
    Scene& scene = state->scene;
    const float change = f.cohXdMax - state->previous.prevCohMax;
    const float below_envelope = talk.cohEnv - f.cohXdMax;
    if (change > kCoherenceJump) {
        scene.traceHang = kJumpHangFrames;
    } else {
        count_down(scene.traceHang);
    }
    const bool envelope_trusted = talk.cohEnv > kTrustedEnvelope || talk.cohEnvCount > kTrustedEnvelopeFrames;
    const bool at_its_best = envelope_trusted && below_envelope < kAtEnvelope;
    // On the jump frame itself the coherence is rising, so it must already be within 0.1 of the
    // envelope. On the frames after it, any fall in coherence will do.
    const bool just_jumped = scene.traceHang >= 2 && (change < 0.0f || below_envelope < kNearEnvelope);
    scene.traceFlag = (at_its_best || just_jumped) && f.cohXdMax >= kLeastCoherence && far_end_is_audible(f) &&
                      talk.dtTrendState != kTowardsNearTalk;
}

int16_t AecSrAutosScene(AudioVqeAecState* state, int16_t echo_dominates)
{
    Scene& scene = state->scene;
    if (!far_end_at_speech_level(state->features) || echo_dominates != 1 || scene.traceFlag != 1 ||
        state->talk.dtTrendState == kTowardsNearTalk) {
        return 0;
    }
    const float coherence = state->features.cohXdMax;
    // Adding the length less one steps back by one without going negative: index 0 wraps to the
    // last slot.
    scene.traceIndex = static_cast<int16_t>((scene.traceIndex + kTraceLength - 1) % kTraceLength);
    scene.traceRing[scene.traceIndex] = coherence;
    count_up(scene.traceCount);
    scene.traceMax = std::max(scene.traceMax, coherence);
    scene.traceMin = std::min(scene.traceMin, coherence);
    // traceMax and traceMin start afresh after each pause, but the spread keeps its largest value.
    // It is the widest range within one unbroken stretch, not across pauses.
    scene.traceSpread = std::max(scene.traceSpread, scene.traceMax - scene.traceMin);
    return 1;
}

EchoPath AecSrAutosSdd1Jud(AudioVqeAecState* state)
{
    Scene& scene = state->scene;
    const TraceShape shape = shape_of_newest(scene, scene.traceCount);
    if (wavers(shape, scene.traceSpread)) {
        // sceneStable counts the recordings that wavered.
        count_up(scene.sceneStable);
        return kPathFluctuates;
    }
    const bool steady = is_high_and_flat(shape, scene.traceSpread, scene.traceSpread);
    // The first recording that is neither wavering nor steady leaves the count standing. The next
    // such one clears it, and so does a steady one at once. A wavering recording in between raises
    // the count but doesn't renew this grace.
    if (!steady && scene.sceneStable >= 1 && scene.sceneStableHeld == 0) {
        scene.sceneStableHeld = 1;
    } else {
        scene.sceneStable = scene.sceneStableHeld = 0;
    }
    return steady ? kPathSteady : kNeitherPath;
}

EchoPath AecSrAutosSddJud(AudioVqeAecState* state, EchoPath candidate)
{
    Scene& scene = state->scene;
    EchoPath verdict = kPathUndecided;
    // Three wavering recordings convince, but one is enough in a room that isn't dry.
    // AecSrAutosSdd1Jud must have run before, since it brings the count up to date.
    if (scene.sceneStable >= kConvincingRecordings || (scene.sceneStable > 0 && state->reverb.reverbState != kDry)) {
        verdict = kPathFluctuates;
    } else if (scene.sceneStable == 0 && candidate == kPathSteady && was_steady_for_long(scene)) {
        verdict = kPathSteady;
    }
    // The recording becomes the previous one only after was_steady_for_long has compared the two.
    scene.prevTraceCount = scene.traceCount;
    scene.prevTraceSpread = scene.traceSpread;
    scene.traceCount = 0;
    scene.traceSpread = 0.0f;
    return verdict;
}

void AecSrAutosS(AudioVqeAecState* state, int16_t echo_dominates)
{
    Scene& scene = state->scene;
    // A verdict stands for one frame only, the one on which a recording is judged. On the others
    // the path is undecided.
    scene.scene = kPathUndecided;
    AecTraceCohJud(state);
    if (AecSrAutosScene(state, echo_dominates) == 1) {
        return;
    }
    scene.traceMax = 0.0f;
    scene.traceMin = 1.0f;
    // This must be worked out before the judgement, which sets traceCount to 0.
    const bool only_paused = far_end_is_audible(state->features) && scene.traceFlag == 1 && scene.traceCount >= 1;
    if (scene.traceCount >= kShortestRecording) {
        scene.scene = AecSrAutosSddJud(state, AecSrAutosSdd1Jud(state));
    }
    // After a mere pause a recording under 21 frames goes on growing, and a judged one stays
    // available as the previous one. After a real end both counts go, so that stretches from
    // different occasions aren't joined.
    if (!only_paused) {
        scene.traceCount = scene.prevTraceCount = 0;
    }
}
