// Does the echo linger? When the far end stops after echo alone, the microphone's fall
// is timed; long falls mark a reverberant cabin. aec_float does the same by
// slightly different rules.
#include "algo/aec_car/nonlinear/stage_tools.h"

using namespace car_aec;

namespace {

constexpr float kFarLoudDb = 25.0f;  // above its floor
constexpr float kMicLevelMemory = 0.6f;
constexpr float kSteadyCoherenceFall = 0.02f;
constexpr float kFairlySteadyCoherenceChange = 0.05f;
constexpr float kFlatDb = 1.0f;
constexpr int kMostFlatFrames = 3;
constexpr float kAboveFirstLevelDb = 2.0f;
constexpr float kAboveFloorDb = 2.0f;
constexpr float kDecayCoherence = 0.1f;

constexpr int kShortRunFrames = 4;
constexpr int kVeryLongRunFrames = 10;
constexpr float kRealFallDb = 5.0f;
constexpr int kManyLongRuns = 4;

bool pitch_is_unchanged(const CarAecNonlinearState& stage)
{
    return stage.now.pitchLag != 0 && stage.now.pitchLag == stage.last.pitchLag;
}

// Needs a run in progress, so a decay whose first steady frame did not fall is over on the next.
// With the same nonzero pitch lag the microphone may rise above the run's first level; otherwise
// it has to stay less than 2 dB above it.
bool tail_is_still_heard(const CarAecNonlinearState& stage)
{
    const Decay& decay = stage.reverb.decay;
    return decay.runFrames > 0 &&
           (pitch_is_unchanged(stage) || stage.now.micDb < decay.firstMicDb + kAboveFirstLevelDb) &&
           stage.now.micDb > stage.tracks.micFloorDb + kAboveFloorDb && stage.now.coherence.max > kDecayCoherence;
}

void extend_run(CarAecNonlinearState& stage, float smoothed_db)
{
    Decay& decay = stage.reverb.decay;
    // smoothedMicDb still holds the previous frame's level here, because CarAecReverbSr stores the
    // new one only after time_decay.
    const float rise_db = smoothed_db - stage.reverb.smoothedMicDb;
    if (rise_db < 0.0f) {
        if (decay.runFrames == 0) {
            decay.firstSmoothedDb = smoothed_db;
            decay.firstMicDb = stage.now.micDb;
        }
        decay.lastSmoothedDb = smoothed_db;
        decay.lastMicDb = stage.now.micDb;
        count_up(decay.runFrames);
        if (pitch_is_unchanged(stage)) {
            count_up(decay.pitchFrames);
        }
    } else if (decay.runFrames > 0 && rise_db < kFlatDb && decay.flatFrames < kMostFlatFrames) {
        // A pause in the fall lengthens the run without moving its last levels: changes of -1,
        // +0.4 and -2 dB make a run of 3 frames, one of them flat. The flat frames are rationed
        // over the whole decay, since a broken run does not clear their count.
        count_up(decay.runFrames);
        count_up(decay.flatFrames);
    } else {
        decay.runFrames = 0;
    }
    decay.longestRunFrames = std::max(decay.longestRunFrames, decay.runFrames);
}

// Returns whether the decay goes on.
bool time_decay(CarAecNonlinearState& stage, float smoothed_db)
{
    // A change of 0.05 either way ends the decay at once; a run already timed is still judged.
    if (std::fabs(stage.last.coherence.max - stage.now.coherence.max) >= kFairlySteadyCoherenceChange) {
        return false;
    }
    Decay& decay = stage.reverb.decay;
    count_up(decay.steadyFrames);
    if (decay.steadyFrames == 1 || tail_is_still_heard(stage)) {
        extend_run(stage, smoothed_db);
    } else {
        decay.runFrames = 0;
        // Cut short by something else, a run says nothing about the cabin.
        if (decay.longestRunFrames < stage.settings.minDecayFrames && stage.now.micDb > stage.tracks.micFloorDb) {
            // Zero makes CarAecReverbJud skip the verdict. A short run that ended at the floor is
            // kept and can count as a short one.
            decay.longestRunFrames = 0;
        }
    }
    return decay.steadyFrames == 1 || decay.runFrames > 0;
}

bool is_reverberant(const Decay& decay, int min_decay_frames)
{
    // Half the run is rounded down: 9 frames need at least 5 with unchanged pitch when the
    // smoothed fall is 5 dB or less. The unsmoothed fall has to exceed 5 dB in either case.
    return decay.longestRunFrames >= min_decay_frames && decay.firstMicDb - decay.lastMicDb > kRealFallDb &&
           (decay.firstSmoothedDb - decay.lastSmoothedDb > kRealFallDb ||
            decay.longestRunFrames / 2 < decay.pitchFrames);
}

// The two counters outlive the decay and carry the history from one to the next. Runs of 5 to 9
// frames leave shortRuns as it is. With min_decay_frames 8, both counters at 0 and a dry start,
// four reverberant decays of 12 frames lead to kReverberant at the first and to kVeryReverberant
// at the fourth, when longRuns reaches 4. Nothing here leads back to kDry.
void judge_decay(Reverb& room, int min_decay_frames)
{
    const int frames = room.decay.longestRunFrames;
    if (frames > min_decay_frames) {
        count_up(room.longRuns);
    } else {
        count_down(room.longRuns);
    }
    if (frames <= kShortRunFrames) {
        count_up(room.shortRuns);
    } else if (frames >= kVeryLongRunFrames) {
        count_down(room.shortRuns);
    }

    if (!is_reverberant(room.decay, min_decay_frames)) {
        if (room.degree == kVeryReverberant && room.shortRuns > 0) {
            room.degree = kReverberant;
        }
    } else if (room.degree == kDry && room.shortRuns == 0) {
        room.degree = kReverberant;
    } else if (frames >= kVeryLongRunFrames && room.longRuns >= kManyLongRuns) {
        room.degree = room.degree == kDry ? kReverberant : kVeryReverberant;
    }
}

}  // namespace

extern "C" {

void CarAecReverbSr(SreCarAecState* state, int32_t echo_alone)
{
    CarAecNonlinearState& stage = state->nonlinear;
    Reverb& room = stage.reverb;
    // Kept before the phase is overwritten, because CarAecReverbJud has to know that a decay was
    // under way when this frame began.
    const DecayPhase last_phase = room.phase;
    float smoothed_db = 0.0f;
    room.phase = static_cast<DecayPhase>(CarAecVadJud(state, echo_alone, &smoothed_db));
    if (room.phase == kEchoDecays && !time_decay(stage, smoothed_db)) {
        room.phase = kDecayOver;
    }
    room.smoothedMicDb = smoothed_db;
    CarAecReverbJud(state, stage.settings.minDecayFrames, last_phase);
}

int32_t CarAecVadJud(SreCarAecState* state, int32_t echo_alone, float* smoothed_db)
{
    CarAecNonlinearState& stage = state->nonlinear;
    Reverb& room = stage.reverb;
    begin_at(room.smoothedMicDb, stage.now.micDb);
    *smoothed_db = blended(room.smoothedMicDb, stage.now.micDb, kMicLevelMemory);

    const bool sounded = room.phase == kEchoSounds;
    const bool steady = stage.last.coherence.max - stage.now.coherence.max < kSteadyCoherenceFall &&
                        stage.last.coherence.min - stage.now.coherence.min < kSteadyCoherenceFall;
    if (stage.now.farDb > stage.tracks.farFloorDb + kFarLoudDb) {
        return echo_alone != 0 || (sounded && steady) ? kEchoSounds : kDecayIdle;
    }
    const bool nobody_began = echo_alone != 0 || (steady && stage.last.micDb > stage.now.micDb - kFlatDb);
    // Once begun, a decay goes on here without further conditions while the far end is not loud;
    // time_decay is what ends it.
    return room.phase == kEchoDecays || (sounded && nobody_began) ? kEchoDecays : kDecayIdle;
}

void CarAecReverbJud(SreCarAecState* state, int32_t min_decay_frames, int32_t last_phase)
{
    Reverb& room = state->nonlinear.reverb;
    if (room.phase == kEchoDecays) {
        return;
    }
    // Also reached when the far end grows loud again in mid-decay, so an interrupted run is judged
    // too.
    if (last_phase == kEchoDecays && room.decay.longestRunFrames > 0) {
        judge_decay(room, min_decay_frames);
    }
    room.decay = {};
}

}  // extern "C"
