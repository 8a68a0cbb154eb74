/*
 * Judges from coherence, trend and margins whether a frame is echo alone, and from the output's
 * level and pitch how long near talk lasts. The functions keep no state: the caller stores
 * envelopes, averages, run lengths and the trend, and passes them back in the next frame. The run
 * of coherent frames and the trend also steer how the margin envelope learns, and the trend has
 * the first word on the output's duration. Comparisons between frames need the signs of the
 * previous frame, so those must be kept until the trend has been updated.
 */
#include "algo/float_frame/talk_rules.h"

#include <algorithm>
#include <cstdlib>

#include "algo/common/counters.h"
#include "algo/float_frame/idioms.h"

namespace float_frame {
namespace {

// ---- Coherence ----
constexpr float kLeastEnvelope = 0.3f;
constexpr float kNearEnvelope = 0.1f;
constexpr float kEnvelopeRiseMemory = 0.9f;
constexpr float kEnvelopeNearMemory = 0.995f;
constexpr float kEnvelopeFarMemory = 0.9995f;
constexpr int kEnvelopeKnownFrames = 21;
constexpr float kLeastHighestCoherence = 0.6f;
constexpr float kEnoughLowestCoherence = 0.7f;
constexpr float kCancellingWellDb = 12.0f;
constexpr float kLargestCoherenceStep = 0.1f;
constexpr float kToleratedSteps = 1.2f;
constexpr int kCoherentRunFrames = 6;

// ---- Trend ----
constexpr float kDropDb = 1.0f;  // from one frame to the next

// ---- Margins ----
constexpr float kAverageMemory = 0.98f;
constexpr float kMarginJumpDb = 15.0f;
constexpr float kMarginRiseMemory = 0.9f;
constexpr float kCloseDb = 3.0f;
constexpr float kCloseMemory = 0.995f;
constexpr float kFairlyCloseDb = 5.0f;
constexpr float kFairlyCloseMemory = 0.999f;
constexpr int kAverageKnownFrames = 101;
constexpr int kLoneAverageKnownFrames = 201;
constexpr float kShareOfGap = 0.2f;  // of the way from the echo's margin to the talker's

// ---- The output's level ----
constexpr Pace kEchoLevelPace = {0.9f, 0.99f};
constexpr int kEchoLevelKnownFrames = 20;
constexpr float kAboveFloorDb = 10.0f;
constexpr float kAboveFloorOnceKnownDb = 5.0f;
constexpr float kAboveEchoLevelDb = 2.0f;
constexpr int kSteadyPitchSamples = 3;

// Positive where a margin has shrunk since the previous frame, which speaks for a near talker.
Margins drop_of(const EchoSigns& now, const EchoSigns& before)
{
    return {before.margins.farDb - now.margins.farDb, before.margins.removedDb - now.margins.removedDb};
}

bool near_talk_grows(const EchoSigns& now, const EchoSigns& before)
{
    const Margins drop = drop_of(now, before);
    return (now.coherence.max < before.coherence.max && now.coherence.min < before.coherence.min) ||
           (drop.farDb > kDropDb && drop.removedDb > kDropDb);
}

bool is_typical_of_echo(float margin_db, float envelope_db, float echo_db, float near_talk_db, float telling_gap_db)
{
    // With averages of 20 dB for echo and 10 dB for near talk, the gap is 10 and the margin must
    // exceed 18 dB. If the gap is too small to tell, only closeness to the envelope can still
    // decide.
    const float gap_db = echo_db - near_talk_db;
    return (gap_db > telling_gap_db && echo_db - margin_db < kShareOfGap * gap_db) ||
           envelope_db - margin_db < kCloseDb;
}

bool output_is_low(const LowBand& levels)
{
    // Until 20 echo frames have gone into echoDb, a wider range above the floor counts as low.
    const float range_db = levels.echoFrames >= kEchoLevelKnownFrames ? kAboveFloorOnceKnownDb : kAboveFloorDb;
    return levels.nowDb < levels.floorDb + range_db || levels.nowDb < levels.echoDb;
}

bool output_is_loud_or_rising(const LowBand& levels)
{
    const float loud_db = std::max(levels.echoDb + kAboveEchoLevelDb, levels.floorDb + kAboveFloorDb);
    // Being above the smaller of the two means being loud or being louder than in the previous
    // frame; either is enough.
    return levels.nowDb > std::min(loud_db, levels.beforeDb);
}

}  // namespace

float next_coherence_envelope(float envelope, float coherence)
{
    envelope = std::max(envelope, kLeastEnvelope);
    // A coherence far below the envelope hardly pulls it down, so a stretch of near talk does not
    // wear away what was learnt from echo. The choice matters only on the way down, as tracked()
    // takes the rising memory otherwise.
    const float falling_memory = envelope - coherence < kNearEnvelope ? kEnvelopeNearMemory : kEnvelopeFarMemory;
    return tracked(envelope, coherence, {kEnvelopeRiseMemory, falling_memory});
}

bool coherence_is_high(CoherenceRange now, CoherenceRange sure, float envelope, int32_t envelope_frames, float erle_db)
{
    if (now.min > sure.min && now.max > sure.max) {
        return true;
    }
    // An envelope of 0.95 asks for more than 0.85 in the best window, but only 0.7 in the worst.
    // At 0.65 the lower limit takes over and both must exceed 0.6.
    const float threshold = std::max(envelope - kNearEnvelope, kLeastHighestCoherence);
    return now.max > threshold && now.min > std::min(threshold, kEnoughLowestCoherence) &&
           erle_db > kCancellingWellDb && envelope_frames >= kEnvelopeKnownFrames;
}

bool count_coherent_frames(int32_t& run_frames, float& step, bool high, float drop)
{
    if (high) {
        count_up(run_frames);
        // Only high frames renew the step; the cap keeps one big jump from excusing an equally big
        // drop later.
        step = std::min(std::abs(drop), kLargestCoherenceStep);
    } else if (run_frames >= kCoherentRunFrames && drop < kToleratedSteps * step) {
        count_up(run_frames);
    } else {
        run_frames = 0;
    }
    return run_frames >= kCoherentRunFrames;
}

bool echo_holds_or_grows(const EchoSigns& now, const EchoSigns& before)
{
    const Margins drop = drop_of(now, before);
    // One margin that holds is enough here, whereas near_talk_grows needs both to shrink by more
    // than 1 dB.
    return (now.coherence.max > before.coherence.max && now.coherence.min > before.coherence.min) ||
           drop.farDb < kDropDb || drop.removedDb < kDropDb;
}

Trend next_trend(Trend trend, OutputVerdict output, const EchoSigns& now, const EchoSigns& before)
{
    // If the old trend and the output's verdict disagree, both flags are set and the result is
    // kNoTrend. A reversal therefore passes through at least one frame without a trend.
    const bool echo = output == kOutputSuppressed || trend == kTowardsEcho;
    const bool near_talk = output == kOutputIsNearTalk || trend == kTowardsNearTalk;
    if (echo && !near_talk && echo_holds_or_grows(now, before)) {
        return kTowardsEcho;
    }
    return near_talk && !echo && near_talk_grows(now, before) ? kTowardsNearTalk : kNoTrend;
}

float next_usual_margin(float average_db, float margin_db)
{
    return blended(std::abs(average_db) < kTiny ? margin_db : average_db, margin_db, kAverageMemory);
}

float next_margin_envelope(float envelope_db, float margin_db, int32_t coherent_frames, Trend trend)
{
    // Comes before the trend is looked at, so a margin more than 15 dB above the envelope is taken
    // over even while near talk grows.
    if (margin_db - envelope_db > kMarginJumpDb) {
        envelope_db = margin_db;
    }
    // The near talker shrinks the margins; following them would lower the mark that echo is
    // measured against.
    if (trend == kTowardsNearTalk) {
        return envelope_db;
    }
    const float below_db = envelope_db - margin_db;
    if (below_db < 0.0f) {
        return blended(envelope_db, margin_db, kMarginRiseMemory);
    }
    if (hints_at_echo(coherent_frames, trend) || below_db < kCloseDb) {
        return blended(envelope_db, margin_db, kCloseMemory);
    }
    // Without a hint of echo, a margin 3 to 5 dB below moves the envelope very slowly, and one
    // further below leaves it alone.
    return below_db < kFairlyCloseDb ? blended(envelope_db, margin_db, kFairlyCloseMemory) : envelope_db;
}

bool margins_are_those_of_echo(Margins now, Margins envelope, const UsualMargins& with_echo,
                               const UsualMargins& with_near_talk, Margins telling_gap)
{
    const Margins echo = with_echo.average;
    // Too little near talk has been heard to compare with, so the echo average must rest on more
    // frames and both margins must lie less than 3 dB below it.
    if (with_near_talk.frames < kAverageKnownFrames) {
        return with_echo.frames >= kLoneAverageKnownFrames && echo.farDb - now.farDb < kCloseDb &&
               echo.removedDb - now.removedDb < kCloseDb;
    }
    const Margins talk = with_near_talk.average;
    // Both envelopes must exceed the echo averages, but then one typical margin is enough.
    return with_echo.frames >= kAverageKnownFrames && envelope.farDb > echo.farDb &&
           envelope.removedDb > echo.removedDb &&
           (is_typical_of_echo(now.farDb, envelope.farDb, echo.farDb, talk.farDb, telling_gap.farDb) ||
            is_typical_of_echo(now.removedDb, envelope.removedDb, echo.removedDb, talk.removedDb,
                               telling_gap.removedDb));
}

float next_echo_level_db(float echo_db, float now_db)
{
    // A level of exactly 0 stands for not yet learnt and starts at the current one. After that it
    // rises faster than it falls, and so stays near the louder echo.
    return tracked(echo_db == 0.0f ? now_db : echo_db, now_db, kEchoLevelPace);
}

bool pitch_is_steady(int lag, int lag_before)
{
    // A lag of 100 may be followed by 98 to 102; 103 is no longer steady.
    return lag != 0 && std::abs(lag - lag_before) < kSteadyPitchSamples;
}

OutputDuration next_output_duration(OutputDuration duration, Trend trend, bool recent_echo, const LowBand& levels,
                                    bool voice_heard)
{
    // Asked first, so a trend towards near talk overrides recent echo and a low output.
    if (trend == kTowardsNearTalk) {
        return kNearTalkBegins;
    }
    if (recent_echo || output_is_low(levels)) {
        return kOutputIsEcho;
    }
    // Out of kOutputIsEcho only that trend leads: voice or loudness can prolong near talk but not
    // start it. With neither, the earlier state stays, so kNearTalkBegins may last several frames.
    return duration != kOutputIsEcho && (voice_heard || output_is_loud_or_rising(levels)) ? kNearTalkLasts : duration;
}

}  // namespace float_frame
