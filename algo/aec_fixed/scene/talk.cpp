// Is the microphone all echo, or does the near end talk too? Two distances tell: that of
// the far end from the error, and that of the removed echo from the error. With echo alone
// they stay near their upper envelopes and the microphone follows the far end closely; a
// near talker enters the error and pulls all three down.
#include "algo/aec_fixed/state.h"

using namespace aec_fixed;

namespace {

// Compared with the fall of a distance since the previous frame.
constexpr int16_t kDropDbQ8 = db_q8(1);  // from one frame to the next
constexpr int16_t kCloseDbQ8 = db_q8(3);

// ---- Envelopes of the distances ----
constexpr int16_t kEnvelopeJumpDbQ8 = db_q8(15);
constexpr int16_t kFairlyCloseDbQ8 = db_q8(5);
constexpr int32_t kRiseKeepQ31 = q31(0.9);
constexpr int32_t kCloseKeepQ31 = q31(0.995);
constexpr int32_t kFairlyCloseKeepQ31 = q31(0.999);

// ---- Handset and headset ----
constexpr int kEnvelopeKnownFrames = 10;
constexpr int16_t kSpeechOverFloorDbQ8 = db_q8(15);
constexpr int16_t kLingeringOverFloorDbQ8 = db_q8(10);
constexpr int16_t kLingeringOverNoiseDbQ8 = db_q8(20);
constexpr int16_t kBelowNearSpeechDbQ8 = db_q8(10);
constexpr int16_t kRemovingMuchDbQ8 = db_q8(15);
constexpr int16_t kRemovingLittleDbQ8 = db_q8(5);
constexpr int16_t kRemovingAnythingDbQ8 = db_q8(3);
constexpr int16_t kVeryCoherentQ15 = 29490;  // 0.9
constexpr int16_t kCoherentQ15 = q15(0.8);
constexpr int16_t kHalfCoherentQ15 = q15(0.5);
constexpr int16_t kForeignQ15 = 11468;  // 0.35
constexpr int16_t kIncoherentQ15 = q15(0.3);

// ---- Hands-free: coherence ----
constexpr int16_t kNearEnvelopeQ15 = q15(0.1);
constexpr int32_t kFarBelowKeepQ31 = q31(0.9995);
constexpr int16_t kEnoughCoherenceQ15 = 19660;  // 0.6
constexpr int16_t kRemovingWellDbQ8 = db_q8(12);
constexpr int kCoherenceKnownFrames = 20;
constexpr int kStableFrames = 5;

// ---- Hands-free: the tracks ----
constexpr int32_t kTrackKeepQ31 = q31(0.98);
constexpr int kTrackKnownFrames = 100;
constexpr int kLoneTrackKnownFrames = 200;
constexpr int16_t kTellingGapDbQ8 = db_q8(10);  // between the two tracks
constexpr int16_t kShareOfGapQ15 = q15(0.2);

// ---- Hands-free: the error's level ----
constexpr Keep kEchoErrorKeep = {q31(0.9), q31(0.99)};
constexpr int kEchoErrorKnownFrames = 20;
constexpr int16_t kOverFloorOnceKnownDbQ8 = db_q8(5);
constexpr int16_t kOverEchoErrorDbQ8 = db_q8(2);
constexpr int16_t kOverNoiseDbQ8 = db_q8(10);
constexpr int kSteadyPitchSamples = 768;

// One distance that falls by less than 1 dB is enough, or both coherences rising together. This is
// not the opposite of near_talk_grows: with steady distances and falling coherences both are true.
bool echo_holds_or_grows(const AudioAecState& state)
{
    const AecStatistics& s = state.stats;
    const AecPreviousFrame& p = state.previous;
    return p.prevFarErrDiffDb - s.farErrDiffDb < kDropDbQ8 || p.prevEchoErrDiffDb - s.echoErrDiffDb < kDropDbQ8 ||
           (p.prevCohFarMicMax < s.cohFarMicMax && p.prevCohFarMicMin < s.cohFarMicMin);
}

// Asks for agreement: both distances must fall by more than 1 dB, or both coherences must fall by
// any amount.
bool near_talk_grows(const AudioAecState& state)
{
    const AecStatistics& s = state.stats;
    const AecPreviousFrame& p = state.previous;
    return (p.prevFarErrDiffDb - s.farErrDiffDb > kDropDbQ8 && p.prevEchoErrDiffDb - s.echoErrDiffDb > kDropDbQ8) ||
           (s.cohFarMicMax < p.prevCohFarMicMax && s.cohFarMicMin < p.prevCohFarMicMin);
}

bool a_distance_is_at_its_envelope(const AecStatistics& s, const AecTalk& t)
{
    // A distance above its envelope counts too, since the difference is then negative.
    return t.farErrEnvDb - s.farErrDiffDb < kCloseDbQ8 || t.echoErrEnvDb - s.echoErrDiffDb < kCloseDbQ8;
}

void follow_envelope(int16_t& envelope_db, int16_t distance_db, bool permitted, bool echo_alone)
{
    // A distance more than 15 dB above the envelope is taken over at once, even in a frame that is
    // not permitted to move it otherwise.
    if (distance_db - envelope_db > kEnvelopeJumpDbQ8) {
        envelope_db = distance_db;
    }
    const int below_db = envelope_db - distance_db;
    // Unless echo is known to be alone, a distance 5 dB or more below is ignored, so a near talker
    // can't drag the envelope down. With the envelope at 20 dB, 18 dB pulls with a keep of 0.995,
    // 16 dB with 0.999, and 14 dB not at all.
    if (permitted && (echo_alone || below_db < kFairlyCloseDbQ8)) {
        follow(envelope_db, distance_db,
               {kRiseKeepQ31, echo_alone || below_db < kCloseDbQ8 ? kCloseKeepQ31 : kFairlyCloseKeepQ31});
    }
}

// ---- Handset and headset ----

bool error_is_near_its_floor(const AecStatistics& s)
{
    return s.errLowDb < s.errLowFloorDb + kSpeechOverFloorDbQ8;
}

// Any one of three proofs will do: a distance close to an envelope that has been followed for more
// than 10 frames; a low error with a very high coherence; or a low band that follows the far end.
// The last needs 0.8, or just 0.5 if the error is low, and fails if the error is well over the
// noise with 15 dB or less removed.
bool surely_echo_alone(const AecStatistics& s, const AecTalk& t)
{
    const bool error_is_low = error_is_near_its_floor(s);
    const bool much_is_left = s.errOverNoise == 1 && s.micErrDiffDb <= kRemovingMuchDbQ8;
    return (t.envCount > kEnvelopeKnownFrames && a_distance_is_at_its_envelope(s, t)) ||
           (error_is_low && s.cohFarMicMax > kVeryCoherentQ15 && near_level_is_known(s)) ||
           (!much_is_left && s.cohFarMicLow > (error_is_low ? kHalfCoherentQ15 : kCoherentQ15));
}

// The last output was speech, and the microphone's low band is not the far end's.
bool near_talker_is_heard(const AudioAecState& state)
{
    const AecStatistics& s = state.stats;
    // The error is loud if a loud far end is removed by less than 5 dB, or if it comes within 10
    // dB of the near talker's known level: at 80 dB for the talker, 71 dB counts and 70 dB
    // doesn't.
    const bool error_is_loud = (far_end_is_loud(state) && s.micErrDiffDb < kRemovingLittleDbQ8) ||
                               (s.nearSpeechDb - s.errDb < kBelowNearSpeechDbQ8 && near_level_is_known(s));
    return error_is_loud && s.cohFarMicLow <= kForeignQ15 && state.output.quietOutState == kAecOutputIsSpeech;
}

// Near talk can linger here but not begin: without it in the frame before, the answer is
// kAecNoNearTalk. It also ends when the averaged error is less than 10 dB over its floor, when the
// coherence passes 0.5, or when the error is less than 20 dB over the noise.
AecEchoScene scene_after_near_talk(const AecStatistics& s, AecEchoScene before)
{
    const int over_noise_db = s.errLowSmoothDb - s.noiseLowDb;
    if (before == kAecNoNearTalk || s.errLowAvgDb < s.errLowFloorDb + kLingeringOverFloorDbQ8 ||
        s.cohFarMicMax > kHalfCoherentQ15 || over_noise_db < kLingeringOverNoiseDbQ8) {
        return kAecNoNearTalk;
    }
    // Exactly on the line the error proves nothing: a low coherence or the voice detector must speak for the talker.
    const bool undecided =
        s.cohFarMicMax >= kIncoherentQ15 && over_noise_db == kLingeringOverNoiseDbQ8 && s.nearVad != 1;
    return undecided ? before : kAecNearTalkLingers;
}

// ---- Hands-free ----

bool coherence_is_high(const AecStatistics& s, const AecTalk& t)
{
    // The limit follows the envelope but stops at 0.6: an envelope of 0.9 gives 0.6 and one of
    // 0.65 gives 0.55. This relative test needs an envelope of more than 20 frames and over 12 dB
    // removed; the absolute one after it needs no history.
    const int threshold_q15 = std::min<int>(t.cohFarMicEnv - kNearEnvelopeQ15, kEnoughCoherenceQ15);
    return (threshold_q15 < std::min(s.cohFarMicMax, s.cohFarMicMin) && s.micErrDiffDb > kRemovingWellDbQ8 &&
            t.cohEnvCount > kCoherenceKnownFrames) ||
           (s.cohFarMicMin > kCoherentQ15 && s.cohFarMicMax > kVeryCoherentQ15);
}

// An average that is still 0 begins at its first value.
void add_to_average(int16_t& average_db, int16_t level_db, Keep keep)
{
    average_db = average_db == 0 ? level_db : average_db;
    follow(average_db, level_db, keep);
}

void add_to_track(AecRatioTrack& track, const AecStatistics& s)
{
    // AecStd2 clears the mark in both tracks first, so a set mark means that the track was fed in
    // this frame.
    track.on = 1;
    count_up(track.count, kMax16);
    add_to_average(track.farErrDb, s.farErrDiffDb, {kTrackKeepQ31, kTrackKeepQ31});
    add_to_average(track.echoErrDb, s.echoErrDiffDb, {kTrackKeepQ31, kTrackKeepQ31});
}

// The two averages must be more than 10 dB apart to tell anything. The distance may then lie below
// the echo's average by less than a fifth of the gap: with 3 and -13 dB the gap is 16 and the
// fifth 3.2, so 0 dB is typical and -1 dB is not.
bool is_typical_of_echo(int16_t distance_db, int16_t with_echo_db, int16_t with_near_talk_db)
{
    const int16_t gap_db = sub16(with_echo_db, with_near_talk_db);
    return gap_db > kTellingGapDbQ8 && with_echo_db - distance_db < mul_q15(gap_db, kShareOfGapQ15);
}

bool distances_are_those_of_echo(const AecStatistics& s, const AecTalk& t)
{
    const AecRatioTrack& echo = t.stTrack;
    const AecRatioTrack& both = t.dtTrack;
    // Too little double talk has been seen to compare with, so more is asked of the echo's track:
    // over 200 frames, and both distances less than 3 dB under their averages.
    if (both.count <= kTrackKnownFrames) {
        return echo.count > kLoneTrackKnownFrames && echo.farErrDb - s.farErrDiffDb < kCloseDbQ8 &&
               echo.echoErrDb - s.echoErrDiffDb < kCloseDbQ8;
    }
    // With both tracks known, one fitting distance is enough. The echo's averages must lie below
    // the envelopes, as an average at or above its own upper envelope describes nothing yet.
    return echo.count > kTrackKnownFrames && echo.farErrDb < t.farErrEnvDb && echo.echoErrDb < t.echoErrEnvDb &&
           (is_typical_of_echo(s.farErrDiffDb, echo.farErrDb, both.farErrDb) ||
            is_typical_of_echo(s.echoErrDiffDb, echo.echoErrDb, both.echoErrDb) || a_distance_is_at_its_envelope(s, t));
}

bool error_is_low(const AecStatistics& s, const AecTalk& t)
{
    // Until the error's level with echo alone rests on 20 frames, the wider margin of 10 dB over
    // the floor makes up for it; after that 5 dB will do.
    const int16_t margin_db =
        t.errSingleCount < kEchoErrorKnownFrames ? kLingeringOverFloorDbQ8 : kOverFloorOnceKnownDbQ8;
    return s.errLowAvgDb < s.errLowFloorDb + margin_db || s.errLowDb < t.errSingleDb;
}

bool near_talk_is_confirmed(const AudioAecState& state)
{
    const AecStatistics& s = state.stats;
    // The error must pass the higher of two marks, 2 dB over its level with echo alone and 10 dB
    // over its floor. With a floor of 30 dB and no echo level yet, that is 40 dB.
    const int loud_db =
        std::max(state.talk.errSingleDb + kOverEchoErrorDbQ8, s.errLowFloorDb + kLingeringOverFloorDbQ8);
    return (state.pitchLag != 0 && std::abs(state.previous.prevPitchLag - state.pitchLag) < kSteadyPitchSamples) ||
           s.errLowDb > std::min<int>(loud_db, state.previous.prevErrLowDb) ||
           s.errLowSmoothDb > s.noiseLowDb + kOverNoiseDbQ8;
}

void judge_hands_free_scene(AudioAecState& state)
{
    AecTalk& t = state.talk;
    // A frame with a sign of echo sets the hold, and it then lasts without one as long as the echo
    // holds or grows.
    t.singleTalkHold = t.cohStable == 1 || t.trackMatch == 1 || t.ratioTrend == kAecTowardsEcho ||
                       (t.singleTalkHold == 1 && echo_holds_or_grows(state));
    // The order is a ranking. A trend towards near talk wins even over the hold just set, and if
    // no branch applies the scene stays what it was. Lingering can follow near talk but not start
    // it.
    if (t.ratioTrend == kAecTowardsNearTalk) {
        t.echoScene = kAecDoubleTalk;
    } else if (t.singleTalkHold == 1 || error_is_low(state.stats, t)) {
        t.echoScene = kAecNoNearTalk;
    } else if (t.echoScene != kAecNoNearTalk && near_talk_is_confirmed(state)) {
        t.echoScene = kAecNearTalkLingers;
    }
}

}  // namespace

void AecSrlEnvelope2(AudioAecState* state, bool permitted, bool echo_alone)
{
    const AecStatistics& s = state->stats;
    AecTalk& t = state->talk;
    // With the far end at or below its active level there is no echo to measure, and the distances
    // would say nothing about it. The count must not grow either, because it vouches for the
    // envelopes.
    if (s.farSmoothDb <= s.farActiveDb) {
        return;
    }
    follow_envelope(t.farErrEnvDb, s.farErrDiffDb, permitted, echo_alone);
    follow_envelope(t.echoErrEnvDb, s.echoErrDiffDb, permitted, echo_alone);
    if (permitted) {
        count_up(t.envCount, kMax16);
    }
}

int16_t AecStds(AudioAecState* state)
{
    const AecStatistics& s = state->stats;
    AecTalk& t = state->talk;
    // The verdict uses the envelopes as the frames before left them; they are moved at the end,
    // once it is known whether this frame may do so.
    const bool strong = far_end_is_loud(*state) && surely_echo_alone(s, t);
    const bool was_single = t.singleTalkHold == 1 || state->output.quietOutState == kAecOutputQuiet;
    // Strong proof makes echo alone, and a quiet last output or the previous hold carries it on
    // until the distances or coherences give way.
    const bool single = strong || (was_single && echo_holds_or_grows(*state));
    // A talker who is heard counts even against strong proof. Double talk that is merely carried
    // on gives way to echo alone.
    const bool double_talk =
        near_talker_is_heard(*state) || (!single && t.doubleTalkPrev == 1 && near_talk_grows(*state));

    // Double talk comes first, so the scene can say near talk while singleTalk is set as well.
    t.echoScene = double_talk ? kAecDoubleTalk : single ? kAecNoNearTalk : scene_after_near_talk(s, t.echoScene);
    t.singleTalk = t.singleTalkHold = single;
    t.singleTalkStrong = strong;
    t.doubleTalkPrev = double_talk;

    // An envelope may follow without a verdict of echo alone, if the scene has no near talk, over
    // 3 dB are removed and the error is not both loud over the noise and away from its floor.
    const bool mostly_echo = t.echoScene == kAecNoNearTalk && s.micErrDiffDb > kRemovingAnythingDbQ8 &&
                             (s.errOverNoise != 1 || error_is_near_its_floor(s));
    AecSrlEnvelope2(state, mostly_echo || single, strong);
    return double_talk;
}

void AecCohxdEnvelope2(AudioAecState* state)
{
    const AecStatistics& s = state->stats;
    AecTalk& t = state->talk;
    if (s.farActive != 1 && !far_end_is_loud(*state)) {
        return;
    }
    count_up(t.cohEnvCount, kMax16);
    // Starts the envelope at 0.3 or more, so a new call does not have to climb from nothing.
    t.cohFarMicEnv = std::max(t.cohFarMicEnv, kIncoherentQ15);
    // Less than 0.1 below, the envelope sinks with a keep of 0.995; further down with 0.9995. At
    // 0.9 with a coherence of 0.4 it gives up about 0.00025 per frame, so a talker hardly moves
    // it.
    const bool near_envelope = t.cohFarMicEnv - s.cohFarMicMax < kNearEnvelopeQ15;
    follow(t.cohFarMicEnv, s.cohFarMicMax, {kRiseKeepQ31, near_envelope ? kCloseKeepQ31 : kFarBelowKeepQ31});
}

void AecJudgeDtOne(AudioAecState* state)
{
    AecTalk& t = state->talk;
    const int drop_q15 = state->previous.prevCohFarMicMax - state->stats.cohFarMicMax;
    // With a step of 0.09 a drop of 0.1 is under 0.108 and the count goes on; with 0.08 the limit
    // is 0.096 and it starts over.
    const int tolerated_q15 = t.cohStep + mul_q15(t.cohStep, kShareOfGapQ15);  // 1.2 steps
    if (coherence_is_high(state->stats, t)) {
        count_up(t.cohStableCount, kMax16);
        // The usual step is learned in frames of high coherence alone and is capped at 0.1, so a
        // drop during near talk can't widen its own tolerance.
        t.cohStep = static_cast<int16_t>(std::min<int>(std::abs(drop_q15), kNearEnvelopeQ15));
    } else if (t.cohStableCount > kStableFrames && drop_q15 < tolerated_q15) {
        count_up(t.cohStableCount, kMax16);
    } else {
        t.cohStableCount = 0;
    }
    t.cohStable = t.cohStableCount > kStableFrames;
}

// The last output starts a trend, or ends one that runs against it.
void AecJudgeDtTwo(AudioAecState* state)
{
    AecTrend& trend = state->talk.ratioTrend;
    const AecOutputState output = state->output.quietOutState;
    const bool was_echo = output == kAecOutputQuiet || trend == kAecTowardsEcho;
    const bool was_near_talk = output == kAecOutputIsSpeech || trend == kAecTowardsNearTalk;
    // Either there is no sign at all, or the output and the old trend contradict each other, as
    // when near talk was growing and the output went quiet. Both end the trend.
    if (was_echo == was_near_talk) {
        trend = kAecNoTrend;
    } else if (was_echo) {
        trend = echo_holds_or_grows(*state) ? kAecTowardsEcho : kAecNoTrend;
    } else {
        trend = near_talk_grows(*state) ? kAecTowardsNearTalk : kAecNoTrend;
    }
}

// A frame with a quieter far end feeds neither track, since its distances would blur the averages.
void AecSrlTrack2(AudioAecState* state, bool echo_alone, bool double_talk)
{
    if (echo_alone && far_end_is_loud(*state)) {
        add_to_track(state->talk.stTrack, state->stats);
    }
    if (double_talk && far_end_is_loud(*state)) {
        add_to_track(state->talk.dtTrack, state->stats);
    }
}

void AecUpdateEdb(AudioAecState* state)
{
    AecTalk& t = state->talk;
    // Reads trackMatch, so it has to run after that is set for this frame, and before the scene is
    // judged by the level it learns.
    if ((t.ratioTrend == kAecTowardsEcho || t.trackMatch == 1) && far_end_is_loud(*state)) {
        count_up(t.errSingleCount);
        add_to_average(t.errSingleDb, state->stats.errLowDb, kEchoErrorKeep);
    }
}

void AecStd2(AudioAecState* state)
{
    AecTalk& t = state->talk;
    // The envelope comes first because the coherence judgement is made against it.
    AecCohxdEnvelope2(state);
    AecJudgeDtOne(state);
    AecJudgeDtTwo(state);

    // One frame of high coherence is a hint already, while cohStable waits for six. Hints feed the
    // tracks and envelopes; the verdict rests on more.
    const bool hints_at_echo = t.cohStableCount > 0 || t.ratioTrend == kAecTowardsEcho;
    const bool hints_at_near_talk = t.ratioTrend == kAecTowardsNearTalk;
    t.stTrack.on = t.dtTrack.on = 0;
    // echoScene is still the previous frame's here, and a frame that follows near talk must not be
    // learned as echo. The first frame has no predecessor and is left out.
    AecSrlTrack2(state, hints_at_echo && state->frameCount > 1 && t.echoScene == kAecNoNearTalk, hints_at_near_talk);
    AecSrlEnvelope2(state, !hints_at_near_talk, hints_at_echo);
    t.trackMatch = distances_are_those_of_echo(state->stats, t);
    AecUpdateEdb(state);
    // Last, because it reads the trend, the match and the error's level with echo alone, all set
    // above.
    judge_hands_free_scene(*state);
}

void AecSrAutoBefor2(AudioAecState* state, void* work, const int32_t* echo)
{
    // The statistics must be this frame's before either set of rules reads them.
    measure_for_this_frame(*state, work, echo);
    if (!hands_free(*state)) {
        AecStds(state);
        return;
    }
    AecStd2(state);
    AecTalk& t = state->talk;
    // The handset path has set these flags inside AecStds; for hands-free they are derived here
    // from what AecStd2 found.
    t.singleTalkStrong = t.trackMatch == 1 || t.ratioTrend == kAecTowardsEcho;
    t.singleTalk = t.cohStable == 1 || t.singleTalkStrong == 1;
    // A match of the tracks counts here only together with a stable coherence; without one, the
    // trend towards echo has to be there.
    t.singleTalkTrend = t.cohStable == 1 ? t.singleTalkStrong : t.ratioTrend == kAecTowardsEcho;
    AecReverbSr2(state, t.singleTalkStrong);
    AecInitSrb(state);
}
