// When the far end stops, its echo dies away as the room lets it. Several decays of more
// than 150 ms make the room a ringing one for three minutes, and the residual echo is then
// taken to last longer.
#include "algo/aec_fixed/state.h"

using namespace aec_fixed;

namespace {

// Follows the microphone's level after the far end has stopped, and sorts rooms by how long it
// keeps falling. AecReverbSr2 drives each frame: AecReverbStJuge moves the state,
// AecReverbStTailPro measures the tail while there is one, and AecReverbUp judges its length once
// it has ended. The tail's fields live from its first frame to that judgement, then are cleared.
// AecInitSrb turns the verdict, or the classifier's sceneWord, into holds and the factor for the
// residual echo.
constexpr int32_t kNearKeepQ31 = q31(0.6);
constexpr int16_t kFarOverFloorDbQ8 = db_q8(5);
constexpr int16_t kSteadyCoherenceQ15 = q15(0.02);
constexpr int16_t kCoherenceJumpQ15 = q15(0.05);

// ---- Following a tail ----
constexpr int32_t kLeastCrossingsQ31 = q31(0.1);  // fewer is hum, not reverberation
constexpr int16_t kRiseDbQ8 = db_q8(2);
constexpr int16_t kFlatDbQ8 = db_q8(1);
constexpr int kMostBreaks = 3;

// ---- Its length, frames ----
constexpr int kShortTail = 7;
constexpr int kFairlyShortTail = 10;
constexpr int kDoubtfulTail = 14;
constexpr int kLongTail = 16;
constexpr int kVeryLongTail = 20;
constexpr int16_t kClearDecayDbQ8 = db_q8(8);
constexpr int kLongTailsNeeded = 4;

constexpr int16_t kHoldFrames = 18000;

// A tail of up to 14 frames that something cut short says nothing about the room, whereas a longer
// one has proved its point already.
void forget_doubtful_tail(AecReverb& r)
{
    if (r.tailLen <= kDoubtfulTail) {
        r.tailLen = 0;
    }
}

bool run_may_go_on(const AudioAecState& state, int16_t near_db, bool same_pitch)
{
    const AecReverb& r = state.reverb;
    const bool still_decaying = near_db - r.tailRefNearDb <= kRiseDbQ8 && near_db > state.stats.nearFloorDb + kRiseDbQ8;
    // tailFrames already includes this frame, so a tail's first frame may always try to start a
    // run. From the second on there must be one to continue.
    return r.tailFrames < 2 || (r.tailRun > 0 && state.micZcr > kLeastCrossingsQ31 && (same_pitch || still_decaying));
}

void extend_run(AecReverb& r, int16_t near_db, int16_t smoothed_db, bool same_pitch)
{
    // reverbNearRef is still the level of the frame before, as AecReverbSr2 replaces it only after
    // the tail has been followed.
    const bool falling = smoothed_db < r.reverbNearRef;
    if (falling) {
        if (r.tailRun == 0) {
            r.tailStartSmoothDb = smoothed_db;
            r.tailRefNearDb = near_db;
        }
        r.tailLastSmoothDb = smoothed_db;
        r.tailLastNearDb = near_db;
    } else if (!same_pitch || r.tailRun <= 0) {
        // A frame that doesn't fall is tolerated if it rises by less than 1 dB. Four such frames
        // fit into a run, the fifth ends it; falling frames between them don't reset the count.
        if (smoothed_db - r.reverbNearRef >= kFlatDbQ8 || r.tailRun <= 0 || r.tailBreak > kMostBreaks) {
            r.tailRun = r.tailBreak = 0;
            return;
        }
        count_up(r.tailBreak);
    }
    // With the pitch kept, the reference moves along with the level, so the 2 dB allowed in
    // run_may_go_on count from the latest pitched frame.
    if (same_pitch) {
        r.tailRefNearDb = near_db;
        count_up(r.tailPitchCount);
    }
    count_up(r.tailRun);
}

// Returns true for a tail that counts as short.
bool count_tail(AecReverb& r)
{
    // Lengths 14 to 16 leave the long count alone. For the short count, 8 and 9 frames pass as
    // short only if shorter tails have been counted before.
    if (r.tailLen >= kLongTail) {
        count_up(r.tailLongCount);
    } else if (r.tailLen < kDoubtfulTail) {
        count_down(r.tailLongCount);
    }
    if (r.tailLen <= kShortTail) {
        count_up(r.tailShortCount);
        return true;
    }
    if (r.tailShortCount > 0 && r.tailLen < kFairlyShortTail) {
        return true;
    }
    count_down(r.tailShortCount);
    return false;
}

bool tail_is_long(const AecReverb& r)
{
    // The level must have dropped by more than 8 dB, and either the smoothed level shows the same
    // or the pitch held: with 17 frames, 17 / 2 = 8, so nine pitched ones are enough.
    return r.tailLen > kDoubtfulTail && r.tailRefNearDb - r.tailLastNearDb > kClearDecayDbQ8 &&
           (r.tailStartSmoothDb - r.tailLastSmoothDb > kClearDecayDbQ8 || r.tailLen / 2 < r.tailPitchCount);
}

}  // namespace

void AecReverbStJuge(AudioAecState* state, int16_t echo_alone)
{
    const AecStatistics& s = state->stats;
    const AecPreviousFrame& p = state->previous;
    AecReverbState& now = state->reverb.reverbState;
    // Only a fall in coherence counts as unsteady; a rise of any size passes.
    const bool steady = p.prevCohFarMicMax - s.cohFarMicMax < kSteadyCoherenceQ15 &&
                        p.prevCohFarMicMin - s.cohFarMicMin < kSteadyCoherenceQ15;
    if (s.farDb > s.farFloorDb + kFarOverFloorDbQ8) {
        now = echo_alone == 1 || (now == kAecEchoSounds && steady) ? kAecEchoSounds : kAecReverbIdle;
    } else if (now == kAecEchoSounds) {
        now = echo_alone == 1 || (steady && p.prevNearDb >= state->nearDb) ? kAecInTail : kAecReverbIdle;
    } else if (now != kAecInTail) {
        now = kAecReverbIdle;
    }
}

void AecReverbStTailPro(AudioAecState* state, int16_t near_db, int16_t smoothed_db)
{
    AecReverb& r = state->reverb;
    if (r.reverbState != kAecInTail) {
        return;
    }
    // A change of 0.05 either way means that something other than the decay has reached the
    // microphone. What has been measured in tailLen stays for the judgement.
    if (std::abs(state->previous.prevCohFarMicMax - state->stats.cohFarMicMax) >= kCoherenceJumpQ15) {
        r.reverbState = kAecTailEnded;
        return;
    }
    count_up(r.tailFrames);
    const bool same_pitch = state->pitchLag != 0 && state->pitchLag == state->previous.prevPitchLag;
    if (run_may_go_on(*state, near_db, same_pitch)) {
        extend_run(r, near_db, smoothed_db, same_pitch);
    } else {
        // Above the noise floor the decay was broken off; at the floor it ran its course, and even
        // a short length is a valid measurement.
        if (near_db > state->stats.nearFloorDb) {
            forget_doubtful_tail(r);
        }
        r.tailRun = r.tailBreak = 0;
    }
    r.tailLen = std::max(r.tailLen, r.tailRun);
    if (r.tailRun == 0 && r.tailFrames >= 2) {
        r.reverbState = kAecTailEnded;
    }
}

void AecReverbUp(AudioAecState* state)
{
    AecReverb& r = state->reverb;
    // count_tail stands first because it must update the counts for every tail; tail_is_long is
    // asked only if the tail wasn't short.
    if (count_tail(r) || !tail_is_long(r)) {
        if (r.tailState != kAecShortTails && r.tailShortCount > 0) {
            r.tailState = kAecSomeLongTails;
        }
    } else if (r.tailShortCount == 0 && r.tailState == kAecShortTails) {
        r.tailState = kAecSomeLongTails;
    } else if (r.tailLen > kVeryLongTail && r.tailLongCount >= kLongTailsNeeded) {
        r.tailState = r.tailState == kAecShortTails ? kAecSomeLongTails : kAecLongTails;
    }
}

void AecReverbSr2(AudioAecState* state, int16_t echo_alone)
{
    AecReverb& r = state->reverb;
    const int16_t near_db = state->nearDb;
    if (r.reverbNearRef == 0) {
        r.reverbNearRef = near_db;
    }
    const int16_t smoothed_db = smoothed(r.reverbNearRef, near_db, kNearKeepQ31);
    // Read before the state moves, since a tail is judged in the frame in which it is left.
    const bool was_in_tail = r.reverbState == kAecInTail;

    AecReverbStJuge(state, echo_alone);
    AecReverbStTailPro(state, near_db, smoothed_db);
    const bool interrupted = r.reverbState == kAecReverbIdle || r.reverbState == kAecEchoSounds ||
                             smoothed_db - r.reverbNearRef > kRiseDbQ8 || near_db - r.tailLastSmoothDb > kRiseDbQ8;
    if (interrupted) {
        forget_doubtful_tail(r);
    }
    r.reverbNearRef = smoothed_db;
    if (r.reverbState == kAecInTail) {
        return;
    }
    if (was_in_tail && r.tailLen > 0) {
        AecReverbUp(state);
    }
    // Cleared only after AecReverbUp has read them, so that the next tail starts from nothing.
    r.tailLen = r.tailPitchCount = r.tailFrames = r.tailRun = 0;
    r.tailStartSmoothDb = r.tailRefNearDb = r.tailLastSmoothDb = r.tailLastNearDb = 0;
}

void AecInitSrb(AudioAecState* state)
{
    AecReverb& r = state->reverb;
    if (r.sceneWord == kAecRoomIsDry) {
        r.sceneHold = kHoldFrames;
        r.reverbHold = 0;
    } else if (r.sceneWord == kAecRoomRings || (r.tailState == kAecLongTails && r.reverbHold == 0)) {
        r.sceneHold = 0;
        r.reverbHold = kHoldFrames;
    }

    // Leaving a dry room passes through 0.7 for one call before 0.8. The factor works per frame:
    // after ten, 0.6 leaves under 1 % and 0.9 about 35 %.
    const int32_t neither_q31 = r.residualFactor == kAecDryRoomQ31 ? kAecFormerlyDryRoomQ31 : kAecUsualRoomQ31;
    // A few long tails are enough to suspend the dry factor.
    if (r.sceneHold != 0 && r.tailState != kAecSomeLongTails) {
        r.residualFactor = r.reverbHold == 0 ? kAecDryRoomQ31 : neither_q31;
        count_down(r.sceneHold);
    } else if (r.reverbHold > 0) {
        r.residualFactor = kAecRingingRoomQ31;
        r.sceneHold = 0;
    } else {
        r.residualFactor = neither_q31;
    }
    count_down(r.reverbHold);
}
