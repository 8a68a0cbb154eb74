// How long does the room ring? When the far end stops after a stretch of echo, an
// episode begins: it counts the frames in which the microphone's level keeps falling.
// Long and deep decays make the room reverberant, short ones take that back in part.
#include <algorithm>

#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

constexpr float kLevelMemory = 0.6f;
constexpr float kFarTalksAboveNoiseDb = 25.0f;
constexpr float kSteadyCoherenceDrop = 0.02f;
constexpr float kHoldingCoherenceChange = 0.05f;
constexpr float kFlatDb = 1.0f;  // from one frame to the next
constexpr float kRiseDb = 2.0f;  // more is a new sound
constexpr float kAboveNoiseDb = 2.0f;
constexpr float kLeastZeroCrossRate = 0.1f;
// A falling frame doesn't renew this allowance. It is shared by all plateaus until the run of
// decay frames breaks off.
constexpr int kMostPlateauFrames = 4;

constexpr float kDeepDecayDb = 5.0f;
constexpr int kShortDecayFrames = 4;
constexpr int kLongDecayFrames = 9;
constexpr int kManyLongDecays = 3;

bool decay_goes_on(const AudioVqeAecState& state, bool pitch_holds)
{
    const Features& f = state.features;
    const Reverb& r = state.reverb;
    // The level may lie at most 2 dB above the start of the decay, and must be more than 2 dB
    // above the noise. With a start of 60 and noise at 40, the range runs from just over 42 up to
    // 62.
    const bool level_fits = f.nearDb - r.decayStartNear <= kRiseDb && f.nearNoiseLevel + kAboveNoiseDb < f.nearDb;
    // A steady pitch can stand in for the level, but a decay must have begun and the zero crossing
    // rate must be high enough in either case.
    return r.decayFrames > 0 && (level_fits || pitch_holds) && state.zeroCrossRate > kLeastZeroCrossRate;
}

void count_falling_frame(Reverb& r, float near_db, float smooth_db, bool pitch_holds)
{
    if (r.decayFrames == 0) {
        r.decayStartSmooth = smooth_db;
        r.decayStartNear = near_db;
    }
    if (pitch_holds) {
        // A steady pitch moves the starting level along. The drop that decay_was_deep measures on
        // this level therefore counts from the last frame in which the pitch held.
        r.decayStartNear = near_db;
        count_up(r.pitchSteadyFrames);
    }
    count_up(r.decayFrames);
    r.decayLastSmooth = smooth_db;
    r.decayLastNear = near_db;
}

// A ringing vowel and a short plateau belong to the decay.
void count_level_frame(Reverb& r, float near_db, float smooth_db, bool pitch_holds)
{
    if (r.decayFrames > 0 && pitch_holds) {
        count_up(r.decayFrames);
        count_up(r.pitchSteadyFrames);
        r.decayStartNear = near_db;
    } else if (r.decayFrames > 0 && std::abs(smooth_db - r.nearDbSmooth) < kFlatDb &&
               r.plateauFrames < kMostPlateauFrames) {
        count_up(r.decayFrames);
        count_up(r.plateauFrames);
    } else {
        // This ends the run, and follow_decay then reports an interruption unless it is the
        // episode's first frame. The longest run is kept in maxDecayFrames.
        r.decayFrames = r.plateauFrames = 0;
    }
}

void forget_short_decay(Reverb& r)
{
    // Runs shorter than reverbMinLen are wiped to 0, and AecReverbJud doesn't score an episode
    // with 0 frames.
    if (r.maxDecayFrames < r.reverbMinLen) {
        r.maxDecayFrames = 0;
    }
}

// False when the episode is interrupted.
bool follow_decay(AudioVqeAecState& state, float smooth_db)
{
    const Features& f = state.features;
    Reverb& r = state.reverb;
    if (!(std::abs(state.previous.prevCohMax - f.cohXdMax) < kHoldingCoherenceChange)) {
        return false;
    }
    count_up(r.cohSteadyFrames);
    // AecReverbJud holds the counter at 0 outside an episode, so it is 1 here on the first frame.
    // That frame is exempt from decay_goes_on, which would refuse it because no decay frame has
    // been counted yet.
    const bool first_frame = r.cohSteadyFrames < 2;
    const bool pitch_holds = f.pitchLag != 0 && f.pitchLag == state.previous.prevPitchLag;
    if (!first_frame && !decay_goes_on(state, pitch_holds)) {
        // When the level is still above the noise, something else cut the decay off, and a short
        // one is dropped. When the sound has sunk into the noise, the decay came to its end and
        // its length stays.
        if (f.nearNoiseLevel < f.nearDb) {
            forget_short_decay(r);
        }
        r.decayFrames = r.plateauFrames = 0;
    } else if (smooth_db < r.nearDbSmooth) {
        count_falling_frame(r, f.nearDb, smooth_db, pitch_holds);
    } else {
        count_level_frame(r, f.nearDb, smooth_db, pitch_holds);
    }
    r.maxDecayFrames = std::max(r.maxDecayFrames, r.decayFrames);
    return first_frame || r.decayFrames > 0;
}

void score_episode(Reverb& r, int least_frames)
{
    const int frames = r.maxDecayFrames;
    // Lengths from 9 up to least_frames leave the long score alone. If least_frames is 12, a decay
    // of 13 raises it and one of 8 lowers it. For the short score, 5 to 9 frames are neutral.
    if (frames > least_frames) {
        count_up(r.longDecayScore);
    } else if (frames < kLongDecayFrames) {
        count_down(r.longDecayScore);
    }
    if (frames <= kShortDecayFrames) {
        count_up(r.shortDecayScore);
    } else if (frames > kLongDecayFrames) {
        count_down(r.shortDecayScore);
    }
}

bool decay_was_deep(const Reverb& r)
{
    // The raw level must have dropped by more than 5 dB in any case. The smoothed level must have
    // done so too, unless the pitch held for more than half the decay: of 10 frames, at least 6.
    return (r.decayStartSmooth - r.decayLastSmooth > kDeepDecayDb || r.pitchSteadyFrames > r.maxDecayFrames / 2) &&
           r.decayStartNear - r.decayLastNear > kDeepDecayDb;
}

// A room that has once rung never counts as dry again.
void judge_room(Reverb& r, int least_frames)
{
    if (r.maxDecayFrames < least_frames || !decay_was_deep(r)) {
        // A short or shallow decay takes a very reverberant room back by one step, provided that
        // short decays have been scored. A dry room stays dry.
        if (r.reverbState != kDry && r.shortDecayScore > 0) {
            r.reverbState = kReverberant;
        }
    } else if (r.reverbState == kDry && r.shortDecayScore == 0) {
        r.reverbState = kReverberant;
    } else if (r.maxDecayFrames > kLongDecayFrames && r.longDecayScore > kManyLongDecays) {
        r.reverbState = r.reverbState == kDry ? kReverberant : kVeryReverberant;
    }
}

}  // namespace

void AecVadJud(AudioVqeAecState* state, int16_t echo_dominates)
{
    const Features& f = state->features;
    const PreviousFrame& before = state->previous;
    ReverbTrack& track = state->reverb.reverbTrack;
    const bool echo = echo_dominates != 0;
    // The differences carry a sign: only a drop in coherence counts against steadiness, and a rise
    // of any size passes.
    const bool steady =
        before.prevCohMax - f.cohXdMax < kSteadyCoherenceDrop && before.prevCohMin - f.cohXdMin < kSteadyCoherenceDrop;
    if (f.farDb > f.farNoiseLevel + kFarTalksAboveNoiseDb) {
        track = echo || (track == kEchoSounding && steady) ? kEchoSounding : kNoDecay;
    } else if (track == kEchoSounding) {
        // The decay begins on the first frame in which the far end is no longer loud. It needs
        // echo, or steady coherence with a microphone level that has risen by less than 1 dB.
        track = echo || (steady && f.nearDb - kFlatDb < before.prevNearDb) ? kDecaying : kNoDecay;
    } else if (track != kDecaying) {
        track = kNoDecay;
    }
}

void AecReverbJud(AudioVqeAecState* state, int16_t least_frames, int16_t track_before)
{
    Reverb& r = state->reverb;
    if (r.reverbTrack == kDecaying) {
        return;
    }
    // Only the frame that leaves the decay gets scored. On other frames outside an episode the
    // counters are just cleared, which gives the next episode a fresh start.
    if (track_before == kDecaying && r.maxDecayFrames >= 1) {
        score_episode(r, least_frames);
        judge_room(r, least_frames);
    }
    r.maxDecayFrames = r.cohSteadyFrames = r.decayFrames = r.pitchSteadyFrames = 0;
    r.decayStartSmooth = r.decayStartNear = r.decayLastSmooth = r.decayLastNear = 0.0f;
}

void AecReverbSr(AudioVqeAecState* state, int16_t echo_dominates)
{
    Reverb& r = state->reverb;
    const float near_db = state->features.nearDb;
    // Zero means that no level has been taken yet. The first one is adopted whole, so that the
    // smoothing doesn't creep up from 0.
    if (r.nearDbSmooth == 0.0f) {
        r.nearDbSmooth = near_db;
    }
    const float smooth_db = blended(r.nearDbSmooth, near_db, kLevelMemory);
    // The track before AecVadJud must be saved here, because the change away from kDecaying is
    // what tells AecReverbJud that an episode has ended.
    const ReverbTrack track_before = r.reverbTrack;

    AecVadJud(state, echo_dominates);
    const bool in_episode = r.reverbTrack == kDecaying;
    if (in_episode && !follow_decay(*state, smooth_db)) {
        r.reverbTrack = kDecayInterrupted;
    }
    // A decay that a new sound has cut short says nothing about the room.
    if (!in_episode || smooth_db - r.nearDbSmooth > kRiseDb || near_db - r.decayLastSmooth > kRiseDb) {
        forget_short_decay(r);
    }
    // Forgetting must come before judging, or a decay that was cut short would still be scored.
    // nearDbSmooth is written last because the steps above compare against the previous frame's
    // value.
    AecReverbJud(state, r.reverbMinLen, track_before);
    r.nearDbSmooth = smooth_db;
}
