// Does the echo linger? When the far end stops after echo alone, the microphone's fall
// is timed; long falls mark a reverberant cabin.
#include "algo/aec_car/nonlinear/stage_tools.h"

using namespace car_aec;

namespace {

constexpr float kFarLoudDb = 25.0f;  // above its floor
constexpr float kMicLevelKeep = 0.6f;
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
    return stage.now.pitch_lag != 0 && stage.now.pitch_lag == stage.last.pitch_lag;
}

bool tail_is_still_heard(const CarAecNonlinearState& stage)
{
    const Decay& decay = stage.reverberation.decay;
    return decay.run_frames > 0 &&
           (pitch_is_unchanged(stage) || stage.now.mic_db < decay.first_mic_db + kAboveFirstLevelDb) &&
           stage.now.mic_db > stage.tracks.mic_floor_db + kAboveFloorDb && stage.now.coherence.max > kDecayCoherence;
}

void extend_run(CarAecNonlinearState& stage, float smoothed_db)
{
    Decay& decay = stage.reverberation.decay;
    const float rise_db = smoothed_db - stage.reverberation.smoothed_mic_db;
    if (rise_db < 0.0f) {
        if (decay.run_frames == 0) {
            decay.first_smoothed_db = smoothed_db;
            decay.first_mic_db = stage.now.mic_db;
        }
        decay.last_smoothed_db = smoothed_db;
        decay.last_mic_db = stage.now.mic_db;
        count_up(decay.run_frames);
        if (pitch_is_unchanged(stage)) {
            count_up(decay.pitch_frames);
        }
    } else if (decay.run_frames > 0 && rise_db < kFlatDb && decay.flat_frames < kMostFlatFrames) {
        count_up(decay.run_frames);
        count_up(decay.flat_frames);
    } else {
        decay.run_frames = 0;
    }
    decay.longest_run_frames = std::max(decay.longest_run_frames, decay.run_frames);
}

// Returns whether the decay goes on.
bool time_decay(CarAecNonlinearState& stage, float smoothed_db)
{
    if (std::fabs(stage.last.coherence.max - stage.now.coherence.max) >= kFairlySteadyCoherenceChange) {
        return false;
    }
    Decay& decay = stage.reverberation.decay;
    count_up(decay.steady_frames);
    if (decay.steady_frames == 1 || tail_is_still_heard(stage)) {
        extend_run(stage, smoothed_db);
    } else {
        decay.run_frames = 0;
        // Cut short by something else, a run says nothing about the cabin.
        if (decay.longest_run_frames < stage.settings.min_decay_frames &&
            stage.now.mic_db > stage.tracks.mic_floor_db) {
            decay.longest_run_frames = 0;
        }
    }
    return decay.steady_frames == 1 || decay.run_frames > 0;
}

bool is_reverberant(const Decay& decay, int min_decay_frames)
{
    return decay.longest_run_frames >= min_decay_frames && decay.first_mic_db - decay.last_mic_db > kRealFallDb &&
           (decay.first_smoothed_db - decay.last_smoothed_db > kRealFallDb ||
            decay.longest_run_frames / 2 < decay.pitch_frames);
}

void judge_decay(Reverberation& room, int min_decay_frames)
{
    const int frames = room.decay.longest_run_frames;
    if (frames > min_decay_frames) {
        count_up(room.long_runs);
    } else {
        count_down(room.long_runs);
    }
    if (frames <= kShortRunFrames) {
        count_up(room.short_runs);
    } else if (frames >= kVeryLongRunFrames) {
        count_down(room.short_runs);
    }

    if (is_reverberant(room.decay, min_decay_frames)) {
        const bool first_sign = room.degree == 0 && room.short_runs == 0;
        if (room.degree < 2 && (first_sign || (frames >= kVeryLongRunFrames && room.long_runs >= kManyLongRuns))) {
            ++room.degree;
        }
    } else if (room.degree == 2 && room.short_runs > 0) {
        room.degree = 1;
    }
}

}  // namespace

extern "C" {

void CarAecReverbSr(SreCarAecState* state, int32_t echo_alone)
{
    CarAecNonlinearState& stage = state->nonlinear;
    Reverberation& room = stage.reverberation;
    const DecayPhase last_phase = room.phase;
    float smoothed_db = 0.0f;
    room.phase = static_cast<DecayPhase>(CarAecVadJud(state, echo_alone, &smoothed_db));
    if (room.phase == kEchoDecays && !time_decay(stage, smoothed_db)) {
        room.phase = kDecayOver;
    }
    room.smoothed_mic_db = smoothed_db;
    CarAecReverbJud(state, stage.settings.min_decay_frames, last_phase);
}

int32_t CarAecVadJud(SreCarAecState* state, int32_t echo_alone, float* smoothed_db)
{
    CarAecNonlinearState& stage = state->nonlinear;
    Reverberation& room = stage.reverberation;
    begin_at(room.smoothed_mic_db, stage.now.mic_db);
    *smoothed_db = blended(room.smoothed_mic_db, stage.now.mic_db, kMicLevelKeep);

    const bool sounded = room.phase == kEchoSounds;
    const bool steady = stage.last.coherence.max - stage.now.coherence.max < kSteadyCoherenceFall &&
                        stage.last.coherence.min - stage.now.coherence.min < kSteadyCoherenceFall;
    if (stage.now.far_db > stage.tracks.far_floor_db + kFarLoudDb) {
        return echo_alone != 0 || (sounded && steady) ? kEchoSounds : kDecayIdle;
    }
    const bool nobody_began = echo_alone != 0 || (steady && stage.last.mic_db > stage.now.mic_db - kFlatDb);
    return room.phase == kEchoDecays || (sounded && nobody_began) ? kEchoDecays : kDecayIdle;
}

void CarAecReverbJud(SreCarAecState* state, int32_t min_decay_frames, int32_t last_phase)
{
    Reverberation& room = state->nonlinear.reverberation;
    if (room.phase == kEchoDecays) {
        return;
    }
    if (last_phase == kEchoDecays && room.decay.longest_run_frames > 0) {
        judge_decay(room, min_decay_frames);
    }
    room.decay = {};
}

}  // extern "C"
