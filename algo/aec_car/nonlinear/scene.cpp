// Is the echo path steady? The coherence of every stretch of echo alone goes into a ring,
// and is judged when the stretch has ended: high and even, or restless. aec_float
// does the same by slightly different rules.
#include "algo/aec_car/nonlinear/stage_tools.h"

using namespace car_aec;

namespace {

// ---- Tracing ----
constexpr float kHighEnvelope = 0.75f;
constexpr int32_t kEnvelopeKnownFrames = 60;
constexpr float kAtEnvelope = 0.05f;
constexpr float kNearEnvelope = 0.1f;
constexpr float kCoherenceJump = 0.3f;
constexpr int16_t kJumpFrames = 5;
constexpr float kLeastCoherence = 0.3f;

// ---- Judging ----
constexpr int32_t kShortestStretchFrames = 20;
constexpr int32_t kLongStretchFrames = 50;
constexpr int kManyRestlessStretches = 3;

struct Spread {
    float mean;
    float deviation;  // mean absolute
    float range;
    float largestRange;  // without a pause
};
constexpr Spread kRestless = {0.9f, 0.02f, 0.1f, 0.07f};
constexpr Spread kEven = {0.9f, 0.01f, 0.05f, 0.03f};
constexpr float kVeryHighMean = 0.93f;
constexpr float kVeryHighMeanLargestRange = 0.05f;

// The ring fills backwards, so age 0 is the newest entry and age 1 the one before it. The frame
// count has to lie between 1 and kSceneRingFrames: zero would divide by zero, more would count
// entries twice. The largest range is passed in because the ring does not show where the pauses
// were.
Spread spread_of_newest(const Scene& scene, int frames, float largest_range)
{
    const auto entry = [&scene](int age) { return scene.ring[(scene.newest + age) % kSceneRingFrames]; };
    float sum = 0.0f;
    CoherenceRange range = {entry(0), entry(0)};
    for (int age = 0; age < frames; ++age) {
        sum += entry(age);
        range = {std::max(range.max, entry(age)), std::min(range.min, entry(age))};
    }
    const float mean = sum / static_cast<float>(frames);
    float deviations = 0.0f;
    for (int age = 0; age < frames; ++age) {
        deviations += std::fabs(entry(age) - mean);
    }
    return {mean, deviations / static_cast<float>(frames), range.max - range.min, largest_range};
}

bool is_restless(const Spread& spread)
{
    return spread.deviation > kRestless.deviation && spread.mean < kRestless.mean && spread.range > kRestless.range &&
           spread.largestRange > kRestless.largestRange;
}

bool is_steady(const Spread& spread)
{
    const bool even =
        spread.mean > kEven.mean && spread.range < kEven.range && spread.largestRange < kEven.largestRange;
    // A very high mean excuses a wider overall range: mean 0.95, range 0.07 and largest range 0.04
    // fail as even but pass here.
    const bool very_high = spread.mean > kVeryHighMean && spread.largestRange < kVeryHighMeanLargestRange;
    return spread.deviation < kEven.deviation && (even || very_high);
}

// One unclear stretch between restless ones is forgiven.
SceneKind judge_stretch(Scene& scene)
{
    const Spread spread = spread_of_newest(scene, std::min(scene.frames, kSceneRingFrames), scene.largestRange);
    if (is_restless(spread)) {
        count_up(scene.restlessStretches);
        scene.doubted = false;
        return kSceneRestless;
    }
    const bool steady = is_steady(spread);
    // Restless, unclear, restless counts 2; a second unclear stretch in a row finds the doubt
    // already set, clears it and brings the count to 0. A steady stretch does so at once.
    scene.doubted = !steady && !scene.doubted && scene.restlessStretches > 0;
    if (!scene.doubted) {
        scene.restlessStretches = 0;
    }
    return steady ? kSceneSteady : kSceneUnknown;
}

void close_stretch(SreCarAecState& state)
{
    Scene& scene = state.nonlinear.scene;
    // Goes first, because CarAecSrAutosSddJud reads the count of restless stretches that it
    // updates. A steady stretch of more than 50 frames needs no history; a shorter one is weighed
    // together with the stretch before it.
    const SceneKind stretch = judge_stretch(scene);
    scene.kind = stretch == kSceneSteady && scene.frames > kLongStretchFrames
                     ? kSceneSteady
                     : static_cast<SceneKind>(CarAecSrAutosSddJud(&state, stretch, CarAecSrAutosSdd1Jud(&state)));
    scene.lastFrames = scene.frames;
    scene.lastLargestRange = scene.largestRange;
    scene.frames = 0;
    scene.largestRange = 0.0f;
}

}  // namespace

extern "C" {

void CarAecSrAutosS(SreCarAecState* state, int32_t echo_alone)
{
    CarAecNonlinearState& stage = state->nonlinear;
    Scene& scene = stage.scene;
    CarAecTraceCohJud(state);
    // The verdict lasts one frame: it is set when a stretch closes and is unknown again on the
    // next call.
    scene.kind = kSceneUnknown;
    if (echo_alone != 0 && scene.tracing && far_end_is_at_its_usual_level(stage)) {
        CarAecSrAutosScene(state);
        return;
    }
    // A pause restarts the running extremes but not the frame count, so while tracing goes on, a
    // stretch of up to 20 frames joins the next one.
    scene.runningMax = 0.0f;
    scene.runningMin = 1.0f;
    if (scene.frames > kShortestStretchFrames) {
        close_stretch(*state);
    }
    // Losing the trace also drops the previous stretch, after it has had its say in close_stretch,
    // so the history never spans the loss.
    if (!scene.tracing) {
        scene.frames = 0;
        scene.lastFrames = 0;
    }
}

void CarAecTraceCohJud(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    Scene& scene = stage.scene;
    const float coherence = stage.now.coherence.max;
    const float rise = coherence - stage.last.coherence.max;
    const float below_envelope = stage.talk.coherenceEnvelope - coherence;
    const bool envelope_is_known =
        stage.talk.coherenceEnvelope > kHighEnvelope || stage.talk.coherenceEnvelopeFrames > kEnvelopeKnownFrames;
    if (rise > kCoherenceJump) {
        scene.jumpFrames = kJumpFrames;
    } else {
        count_down(scene.jumpFrames);
    }
    // A jump sets the count to 5 and the following frames lower it to 4, 3 and 2, so the jump's
    // own frame and the next three can start the trace.
    const bool jump_has_peaked = scene.jumpFrames >= 2 && (rise < 0.0f || below_envelope < kNearEnvelope);
    if ((envelope_is_known && below_envelope < kAtEnvelope) || jump_has_peaked) {
        scene.tracing = true;
    }
    // These tests come last so that they win over a start in the same frame. When neither start
    // nor stop applies, the trace keeps its state.
    if (coherence < kLeastCoherence || !far_end_is_present(stage) || stage.talk.trend == kTowardsNearTalk) {
        scene.tracing = false;
    }
}

void CarAecSrAutosScene(SreCarAecState* state)
{
    Scene& scene = state->nonlinear.scene;
    const float coherence = state->nonlinear.now.coherence.max;
    scene.newest = static_cast<int16_t>((scene.newest + kSceneRingFrames - 1) % kSceneRingFrames);
    scene.ring[scene.newest] = coherence;
    count_up(scene.frames);
    scene.runningMax = std::max(scene.runningMax, coherence);
    scene.runningMin = std::min(scene.runningMin, coherence);
    scene.largestRange = std::max(scene.largestRange, scene.runningMax - scene.runningMin);
}

int32_t CarAecSrAutosSdd1Jud(const SreCarAecState* state)
{
    const Scene& scene = state->nonlinear.scene;
    const auto frames = static_cast<int>(std::min<int64_t>(int64_t{scene.frames} + scene.lastFrames, kSceneRingFrames));
    if (frames <= kLongStretchFrames) {
        return kCarAecNoSteadyHistory;
    }
    Spread spread = spread_of_newest(scene, frames, std::max(scene.largestRange, scene.lastLargestRange));
    // For coherences from 0 to 1 the mean deviation is at most 0.5, and 0.5 / 51 is already below
    // the limit of 0.01.
    spread.deviation /= static_cast<float>(frames);  // over two stretches the ranges decide
    return is_steady(spread) ? kSceneSteady : kCarAecNoSteadyHistory;
}

// In a cabin that is not dry a single restless stretch suffices where a dry one needs 3. A
// forgiven unclear stretch keeps the count and so can still return kSceneRestless.
int32_t CarAecSrAutosSddJud(const SreCarAecState* state, int32_t stretch, int32_t history)
{
    const int restless = state->nonlinear.scene.restlessStretches;
    if (restless >= kManyRestlessStretches || (restless > 0 && state->nonlinear.reverb.degree != kDry)) {
        return kSceneRestless;
    }
    return restless == 0 && stretch == kSceneSteady && history == kSceneSteady ? kSceneSteady : kSceneUnknown;
}

}  // extern "C"
