// Is the echo alone, or do both ends talk? A near talker lowers the microphone's
// coherence with the reference and shrinks the margins by which the output lies below
// the far end. Three judges look at that over different spans of time.
#include "algo/aec_car/nonlinear/stage_tools.h"

using namespace car_aec;

namespace {

// ---- The coherence's envelope ----
constexpr float kLowestEnvelope = 0.3f;
constexpr float kEnvelopeReach = 0.1f;
constexpr float kEnvelopeRiseKeep = 0.9f;
constexpr float kEnvelopeNearKeep = 0.995f;
constexpr float kEnvelopeFarKeep = 0.9995f;

// ---- Short term ----
constexpr CoherenceRange kStrongCoherence = {0.85f, 0.6f};
constexpr float kLowestCoherenceMark = 0.6f;
constexpr float kHighestMinimumMark = 0.7f;
constexpr float kGoodErleDb = 12.0f;
constexpr int32_t kEnvelopeKnownFrames = 21;
constexpr float kLargestGap = 0.1f;
constexpr float kGapGrowth = 1.2f;
constexpr int32_t kShortTermFrames = 6;

constexpr float kMarginDropDb = 1.0f;  // from one frame to the next

// ---- Long term ----
constexpr float kMarginRiseKeep = 0.9f;
constexpr float kMarginNearKeep = 0.995f;
constexpr float kMarginFarKeep = 0.999f;
constexpr float kMarginNearDb = 3.0f;
constexpr float kMarginFarDb = 5.0f;
constexpr int32_t kEventKnownFrames = 100;
constexpr int32_t kEventWellKnownFrames = 200;
constexpr Margins kDistinctEvents = {5.0f, 10.0f};
constexpr float kEchoSideShare = 0.2f;  // of the way from the echo's margin to the talker's

// ---- The near end's state ----
constexpr float kAboveFloorDb = 10.0f;
constexpr float kAboveKnownFloorDb = 5.0f;
constexpr int32_t kOutEnvelopeKnownFrames = 20;
constexpr float kAboveEchoDb = 2.0f;
constexpr float kAboveNoiseDb = 10.0f;
constexpr int kPitchGlide = 3;

Margins margin_drop(const CarAecNonlinearState& stage)
{
    return {stage.last.margins.far_db - stage.now.margins.far_db,
            stage.last.margins.removed_db - stage.now.margins.removed_db};
}

bool echo_stays_alone(const CarAecNonlinearState& stage)
{
    const Margins drop = margin_drop(stage);
    return drop.far_db < kMarginDropDb || drop.removed_db < kMarginDropDb ||
           (stage.now.coherence.max > stage.last.coherence.max && stage.now.coherence.min > stage.last.coherence.min);
}

bool near_end_grows(const CarAecNonlinearState& stage)
{
    const Margins drop = margin_drop(stage);
    return (drop.far_db > kMarginDropDb && drop.removed_db > kMarginDropDb) ||
           (stage.now.coherence.max < stage.last.coherence.max && stage.now.coherence.min < stage.last.coherence.min);
}

bool frame_is_coherent(const CarAecNonlinearState& stage)
{
    const CoherenceRange now = stage.now.coherence;
    if (now.min > kStrongCoherence.min && now.max > kStrongCoherence.max) {
        return true;
    }
    const float mark = std::max(stage.talk.coherence_envelope - kEnvelopeReach, kLowestCoherenceMark);
    return now.max > mark && now.min > std::min(mark, kHighestMinimumMark) && stage.now.erle_db > kGoodErleDb &&
           stage.talk.coherence_envelope_frames >= kEnvelopeKnownFrames;
}

bool echo_seems_alone(const DoubleTalk& talk)
{
    return talk.coherent_frames >= 1 || talk.level_case == kEchoAlone;
}

void follow_margin(const DoubleTalk& talk, float& envelope_db, float margin_db)
{
    jump_up_to(envelope_db, margin_db);
    if (talk.level_case == kNearEnd) {
        return;
    }
    const float below_db = envelope_db - margin_db;
    if (below_db < 0.0f) {
        envelope_db = blended(envelope_db, margin_db, kMarginRiseKeep);
    } else if (echo_seems_alone(talk) || below_db < kMarginNearDb) {
        envelope_db = blended(envelope_db, margin_db, kMarginNearKeep);
    } else if (below_db < kMarginFarDb) {
        envelope_db = blended(envelope_db, margin_db, kMarginFarKeep);
    }
}

bool on_echo_side(float margin_db, float echo_db, float near_db, float distinct_db)
{
    const float between_db = echo_db - near_db;
    return between_db > distinct_db && echo_db - margin_db < kEchoSideShare * between_db;
}

bool margins_are_the_echos(const DoubleTalk& talk, Margins now)
{
    const Margins echo = talk.echo_event.average;
    if (talk.near_event.frames <= kEventKnownFrames) {
        return talk.echo_event.frames > kEventWellKnownFrames && echo.far_db - now.far_db < kMarginNearDb &&
               echo.removed_db - now.removed_db < kMarginNearDb;
    }
    const Margins near = talk.near_event.average;
    const Margins envelope = talk.margin_envelope;
    return envelope.far_db > echo.far_db && envelope.removed_db > echo.removed_db &&
           (on_echo_side(now.far_db, echo.far_db, near.far_db, kDistinctEvents.far_db) ||
            on_echo_side(now.removed_db, echo.removed_db, near.removed_db, kDistinctEvents.removed_db) ||
            envelope.far_db - now.far_db < kMarginNearDb || envelope.removed_db - now.removed_db < kMarginNearDb);
}

bool near_end_is_gone(const CarAecNonlinearState& stage)
{
    const DoubleTalk& talk = stage.talk;
    const float range_db = talk.out_low_envelope_frames >= kOutEnvelopeKnownFrames ? kAboveKnownFloorDb : kAboveFloorDb;
    return stage.now.out_low_db < stage.tracks.second_low_floor_db + range_db || talk.combined ||
           stage.now.out_low_db < talk.out_low_envelope_db;
}

bool near_end_lingers(const CarAecNonlinearState& stage)
{
    const FrameMeasures& now = stage.now;
    const bool same_voice = now.pitch_lag != 0 && std::abs(now.pitch_lag - stage.last.pitch_lag) < kPitchGlide;
    const float mark_db =
        std::max(stage.tracks.second_low_floor_db + kAboveFloorDb, stage.talk.out_low_envelope_db + kAboveEchoDb);
    return same_voice || now.out_low_db > std::min(mark_db, stage.last.out_low_db) ||
           now.limited_out_db - now.noise_db > kAboveNoiseDb;
}

}  // namespace

extern "C" {

void CarAecStd(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    DoubleTalk& talk = stage.talk;
    CarAecCohxdEnvelope(state);
    CarAecStdDoubleTalkJud(state);
    if ((talk.long_term || talk.level_case == kEchoAlone) && far_end_is_present(stage)) {
        begin_at(talk.out_low_envelope_db, stage.now.out_low_db);
        talk.out_low_envelope_db = tracked(talk.out_low_envelope_db, stage.now.out_low_db, kPeakPace);
        count_up(talk.out_low_envelope_frames);
    }
    CarAecStdDuration(state);
}

void CarAecCohxdEnvelope(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    if (!stage.activity.far_active && stage.now.far_db <= stage.settings.far_active_db) {
        return;
    }
    const float envelope = std::max(stage.talk.coherence_envelope, kLowestEnvelope);
    const float below = envelope - stage.now.coherence.max;
    const float keep = below < 0.0f ? kEnvelopeRiseKeep : below < kEnvelopeReach ? kEnvelopeNearKeep : kEnvelopeFarKeep;
    stage.talk.coherence_envelope = blended(envelope, stage.now.coherence.max, keep);
    count_up(stage.talk.coherence_envelope_frames);
}

void CarAecStdDoubleTalkJud(SreCarAecState* state)
{
    DoubleTalk& talk = state->nonlinear.talk;
    CarAecStdDoubleTalkJudCaseOne(state);
    CarAecStdDoubleTalkJudCaseTwo(state);
    CarAecSrlTrack(state);
    CarAecSrlEnvelope(state);
    talk.long_term =
        talk.echo_event.frames > kEventKnownFrames && margins_are_the_echos(talk, state->nonlinear.now.margins);
}

void CarAecStdDoubleTalkJudCaseOne(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    DoubleTalk& talk = stage.talk;
    const float fall = stage.last.coherence.max - stage.now.coherence.max;
    if (frame_is_coherent(stage)) {
        count_up(talk.coherent_frames);
        talk.coherence_gap = std::min(std::fabs(fall), kLargestGap);
    } else if (fall < kGapGrowth * talk.coherence_gap && talk.coherent_frames >= kShortTermFrames) {
        count_up(talk.coherent_frames);
    } else {
        talk.coherent_frames = 0;
    }
    talk.short_term = talk.coherent_frames >= kShortTermFrames;
}

// The last frame's two verdicts carry on, unless they contradict each other or this frame.
void CarAecStdDoubleTalkJudCaseTwo(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    DoubleTalk& talk = stage.talk;
    const bool was_echo = talk.suppression == kEchoAlone || talk.level_case == kEchoAlone;
    const bool was_near_end = talk.suppression == kNearEnd || talk.level_case == kNearEnd;
    if (was_echo && !was_near_end && echo_stays_alone(stage)) {
        talk.level_case = kEchoAlone;
    } else if (was_near_end && !was_echo && near_end_grows(stage)) {
        talk.level_case = kNearEnd;
    } else {
        talk.level_case = kUndecided;
    }
}

void CarAecSrlTrack(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    DoubleTalk& talk = stage.talk;
    talk.echo_event.now = false;
    talk.near_event.now = false;
    if (!far_end_is_present(stage)) {
        return;
    }
    if (echo_seems_alone(talk) && state->frame_count >= 2 && talk.near_end == kNoNearEnd) {
        note_event(talk.echo_event, stage.now.margins);
    }
    if (talk.level_case == kNearEnd) {
        note_event(talk.near_event, stage.now.margins);
    }
}

void CarAecSrlEnvelope(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    DoubleTalk& talk = stage.talk;
    if (stage.now.smoothed_far_db > stage.settings.far_present_db) {
        follow_margin(talk, talk.margin_envelope.far_db, stage.now.margins.far_db);
        follow_margin(talk, talk.margin_envelope.removed_db, stage.now.margins.removed_db);
        count_up(talk.margin_envelope_frames);
    }
}

void CarAecStdDuration(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    DoubleTalk& talk = stage.talk;
    talk.combined = talk.long_term || talk.short_term || talk.level_case == kEchoAlone ||
                    (talk.combined && echo_stays_alone(stage));
    if (talk.level_case == kNearEnd) {
        talk.near_end = kNearEndTalks;
    } else if (near_end_is_gone(stage)) {
        talk.near_end = kNoNearEnd;
    } else if (talk.near_end != kNoNearEnd && near_end_lingers(stage)) {
        talk.near_end = kNearEndLingers;
    }
}

}  // extern "C"
