// Is the microphone all echo, or does the near end talk too? Three opinions:
//
//   coherence   the microphone follows the far end closely
//   trend       the far end and the removed echo hold their distance from the output;
//               both distances shrink as soon as the near talker enters it
//   levels      the distances are where they have usually been with echo alone
#include <algorithm>

#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

// ---- Coherence ----
constexpr float kLeastEnvelope = 0.3f;
constexpr float kNearEnvelope = 0.1f;
constexpr float kEnvelopeRiseMemory = 0.9f;
constexpr float kEnvelopeNearMemory = 0.995f;
constexpr float kEnvelopeFarMemory = 0.9995f;
constexpr int kEnvelopeKnownFrames = 20;
constexpr float kSureLowestCoherence = 0.8f;
constexpr float kSureHighestCoherence = 0.9f;
constexpr float kLeastHighestCoherence = 0.6f;
constexpr float kEnoughLowestCoherence = 0.7f;
constexpr float kCancellingWellDb = 12.0f;
constexpr float kLargestCoherenceStep = 0.1f;
constexpr float kToleratedSteps = 1.2f;
constexpr int kCoherentRunFrames = 6;

// ---- Trend ----
constexpr float kDropDb = 1.0f;  // from one frame to the next

// ---- Levels ----
constexpr float kAverageMemory = 0.98f;
constexpr float kDistanceJumpDb = 15.0f;
constexpr float kDistanceRiseMemory = 0.9f;
constexpr float kCloseDb = 3.0f;
constexpr float kCloseMemory = 0.995f;
constexpr float kFairlyCloseDb = 5.0f;
constexpr float kFairlyCloseMemory = 0.999f;
constexpr int kAverageKnownFrames = 101;
constexpr int kLoneAverageKnownFrames = 201;
constexpr float kTellingGapDb = 10.0f;  // between the two averages
constexpr float kShareOfGap = 0.2f;

// ---- The output's level ----
constexpr float kOutRiseMemory = 0.9f;
constexpr float kOutFallMemory = 0.99f;
constexpr int kOutLevelKnownFrames = 20;
constexpr float kAboveFloorDb = 10.0f;
constexpr float kAboveFloorOnceKnownDb = 5.0f;
constexpr float kAboveEchoLevelDb = 2.0f;
constexpr float kAboveNoiseDb = 10.0f;
constexpr int kSteadyPitchSamples = 3;

bool coherence_is_high(const Features& f, const Talk& talk)
{
    if (f.cohXdMin > kSureLowestCoherence && f.cohXdMax > kSureHighestCoherence) {
        return true;
    }
    const float threshold = std::max(talk.cohEnv - kNearEnvelope, kLeastHighestCoherence);
    return f.cohXdMax > threshold && f.cohXdMin > std::min(threshold, kEnoughLowestCoherence) &&
           f.erleDb > kCancellingWellDb && talk.cohEnvCount > kEnvelopeKnownFrames;
}

bool echo_holds_or_grows(const Features& f, const PreviousFrame& before)
{
    return (f.cohXdMax > before.prevCohMax && f.cohXdMin > before.prevCohMin) ||
           before.prevFarToOutDb - f.farToOutDb < kDropDb || before.prevEchoToOutDb - f.echoToOutDb < kDropDb;
}

bool near_talk_grows(const Features& f, const PreviousFrame& before)
{
    return (f.cohXdMax < before.prevCohMax && f.cohXdMin < before.prevCohMin) ||
           (before.prevFarToOutDb - f.farToOutDb > kDropDb && before.prevEchoToOutDb - f.echoToOutDb > kDropDb);
}

bool hints_at_echo(const Talk& talk)
{
    return talk.dtCohCount >= 1 || talk.dtTrendState == kTowardsEcho;
}

// An average that is still 0 begins at its first value.
void add_to_average(float& average, float value)
{
    average = blended(std::abs(average) < kTiny ? value : average, value, kAverageMemory);
}

void follow_envelope(const Talk& talk, float& envelope, float distance_db)
{
    if (distance_db - envelope > kDistanceJumpDb) {
        envelope = distance_db;
    }
    if (talk.dtTrendState == kTowardsNearTalk) {
        return;
    }
    const float below_db = envelope - distance_db;
    if (below_db < 0.0f) {
        envelope = blended(envelope, distance_db, kDistanceRiseMemory);
    } else if (hints_at_echo(talk) || below_db < kCloseDb) {
        envelope = blended(envelope, distance_db, kCloseMemory);
    } else if (below_db < kFairlyCloseDb) {
        envelope = blended(envelope, distance_db, kFairlyCloseMemory);
    }
}

bool is_typical_of_echo(float distance_db, float envelope, float with_echo, float with_near_talk)
{
    const float gap_db = with_echo - with_near_talk;
    return (gap_db > kTellingGapDb && with_echo - distance_db < kShareOfGap * gap_db) ||
           envelope - distance_db < kCloseDb;
}

bool levels_are_those_of_echo(const Features& f, const Talk& t)
{
    if (t.trackStCount < kAverageKnownFrames) {
        return t.trackDtCount >= kLoneAverageKnownFrames && t.trackDtFar - f.farToOutDb < kCloseDb &&
               t.trackDtEcho - f.echoToOutDb < kCloseDb;
    }
    return t.trackDtCount >= kAverageKnownFrames && t.levelEnvFar > t.trackDtFar && t.levelEnvEcho > t.trackDtEcho &&
           (is_typical_of_echo(f.farToOutDb, t.levelEnvFar, t.trackDtFar, t.trackStFar) ||
            is_typical_of_echo(f.echoToOutDb, t.levelEnvEcho, t.trackDtEcho, t.trackStEcho));
}

void track_output_level(const Features& f, Talk& talk)
{
    count_up(talk.outLevelCount);
    const float level = talk.outLevelTrack == 0.0f ? f.outDbLow : talk.outLevelTrack;
    talk.outLevelTrack = blended(level, f.outDbLow, f.outDbLow > level ? kOutRiseMemory : kOutFallMemory);
}

bool output_is_low(const Features& f, const Talk& talk)
{
    const float margin_db = talk.outLevelCount >= kOutLevelKnownFrames ? kAboveFloorOnceKnownDb : kAboveFloorDb;
    return f.outDbLow < margin_db + f.e1NoiseFloor || f.outDbLow < talk.outLevelTrack;
}

bool near_talk_is_confirmed(const AudioVqeAecState& state, int pitch_change)
{
    const Features& f = state.features;
    const float loud_db = std::max(state.talk.outLevelTrack + kAboveEchoLevelDb, f.e1NoiseFloor + kAboveFloorDb);
    return f.outDbLow > std::min(loud_db, state.previous.prevOutDbLow) ||
           (pitch_change < kSteadyPitchSamples && f.pitchLag != 0) || f.outScaledDb > f.noiseDb + kAboveNoiseDb;
}

}  // namespace

void AecCohxdEnvelope(AudioVqeAecState* state)
{
    const Features& f = state->features;
    Talk& talk = state->talk;
    if (f.farActive != 1 && f.farDb <= f.farSilenceThr) {
        return;
    }
    count_up(talk.cohEnvCount);
    const float envelope = std::max(talk.cohEnv, kLeastEnvelope);
    const float falling_memory = envelope - f.cohXdMax < kNearEnvelope ? kEnvelopeNearMemory : kEnvelopeFarMemory;
    talk.cohEnv = blended(envelope, f.cohXdMax, envelope < f.cohXdMax ? kEnvelopeRiseMemory : falling_memory);
}

void AecStdDoubleTalkJudCaseOne(AudioVqeAecState* state)
{
    Talk& talk = state->talk;
    const float drop = state->previous.prevCohMax - state->features.cohXdMax;
    if (coherence_is_high(state->features, talk)) {
        count_up(talk.dtCohCount);
        talk.cohStep = std::min(std::abs(drop), kLargestCoherenceStep);
    } else if (talk.dtCohCount >= kCoherentRunFrames && drop < kToleratedSteps * talk.cohStep) {
        count_up(talk.dtCohCount);
    } else {
        talk.dtCohCount = 0;
    }
    talk.dtCohFlag = talk.dtCohCount >= kCoherentRunFrames;
}

// The previous frame's output starts a trend, or ends one that runs against it.
void AecStdDoubleTalkJudCaseTwo(AudioVqeAecState* state)
{
    Trend& trend = state->talk.dtTrendState;
    const OutputVerdict output = state->verdicts.afterState;
    const bool echo = output == kOutputSuppressed || trend == kTowardsEcho;
    const bool near_talk = output == kOutputIsNearTalk || trend == kTowardsNearTalk;
    if (echo && !near_talk && echo_holds_or_grows(state->features, state->previous)) {
        trend = kTowardsEcho;
    } else if (near_talk && !echo && near_talk_grows(state->features, state->previous)) {
        trend = kTowardsNearTalk;
    } else {
        trend = kNoTrend;
    }
}

void AecSrlTrack(AudioVqeAecState* state, int16_t echo_frame, int16_t near_talk_frame, float far_to_out_db,
                 float echo_to_out_db)
{
    Talk& talk = state->talk;
    if (!far_end_is_audible(state->features)) {
        return;
    }
    if (echo_frame == 1 && talk.trackDtDone == 0) {
        talk.trackDtDone = 1;
        count_up(talk.trackDtCount);
        add_to_average(talk.trackDtFar, far_to_out_db);
        add_to_average(talk.trackDtEcho, echo_to_out_db);
    }
    if (near_talk_frame == 1 && talk.trackStDone == 0) {
        talk.trackStDone = 1;
        count_up(talk.trackStCount);
        add_to_average(talk.trackStFar, far_to_out_db);
        add_to_average(talk.trackStEcho, echo_to_out_db);
    }
}

void AecSrlEnvelope(AudioVqeAecState* state)
{
    const Features& f = state->features;
    Talk& talk = state->talk;
    if (f.farSmoothDb > f.farActiveThr) {
        follow_envelope(talk, talk.levelEnvFar, f.farToOutDb);
        follow_envelope(talk, talk.levelEnvEcho, f.echoToOutDb);
    }
}

void AecStdDoubleTalkJud(AudioVqeAecState* state)
{
    const Features& f = state->features;
    Talk& talk = state->talk;
    AecStdDoubleTalkJudCaseOne(state);
    AecStdDoubleTalkJudCaseTwo(state);

    talk.trackDtDone = talk.trackStDone = 0;
    const bool echo_frame = hints_at_echo(talk) && !post_filter_begins(*state) && talk.outDurState == kOutputIsEcho;
    AecSrlTrack(state, echo_frame, talk.dtTrendState == kTowardsNearTalk, f.farToOutDb, f.echoToOutDb);
    AecSrlEnvelope(state);
    talk.dtLevelFlag = levels_are_those_of_echo(f, talk);
}

int16_t AecStdDuration(AudioVqeAecState* state)
{
    const Features& f = state->features;
    Talk& talk = state->talk;
    talk.dtRecentFlag = anything_says_echo(talk) || (talk.dtRecentFlag == 1 && echo_holds_or_grows(f, state->previous));

    const int16_t pitch_change = AudioVqeAecShortAbs(static_cast<int16_t>(state->previous.prevPitchLag - f.pitchLag));
    if (talk.dtTrendState == kTowardsNearTalk) {
        talk.outDurState = kNearTalkBegins;
    } else if (talk.dtRecentFlag == 1 || output_is_low(f, talk)) {
        talk.outDurState = kOutputIsEcho;
    } else if (talk.outDurState != kOutputIsEcho && near_talk_is_confirmed(*state, pitch_change)) {
        talk.outDurState = kNearTalkLasts;
    }
    return pitch_change;
}

int16_t AecStd(AudioVqeAecState* state)
{
    AecCohxdEnvelope(state);
    AecStdDoubleTalkJud(state);
    if (levels_say_echo(state->talk) && far_end_is_audible(state->features)) {
        track_output_level(state->features, state->talk);
    }
    return AecStdDuration(state);
}
