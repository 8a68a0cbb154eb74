// A second opinion on the room. In a dry one the microphone follows the far end closely
// and steadily all through a word; in a ringing one the coherence wanders.
// For hosts: nothing in the library calls these.
#include "algo/aec_fixed/state.h"

using namespace aec_fixed;

namespace {

// ---- Has the coherence reached its envelope? ----
constexpr int16_t kHighEnvelopeQ15 = 24575;  // 0.75
// Until then an envelope of 0.75 or less may simply not have risen yet, and being close to it
// proves nothing.
constexpr int kEnvelopeKnownFrames = 60;
constexpr int16_t kAtEnvelopeQ15 = q15(0.05);
constexpr int16_t kNearEnvelopeQ15 = q15(0.1);
constexpr int16_t kJumpQ15 = q15(0.3);
constexpr int16_t kIncoherentQ15 = q15(0.3);
constexpr int16_t kAfterJumpFrames = 5;
constexpr int16_t kUsualLevelSpanDbQ8 = db_q8(15);

// ---- Runs ----
constexpr int kShortRunFrames = 20;
constexpr int kLongRunFrames = 51;
constexpr int kVaryingRunsNeeded = 3;
constexpr int16_t kHighMeanQ15 = 29490;      // 0.9
constexpr int16_t kVeryHighMeanQ15 = 30474;  // 0.93
constexpr int16_t kSteadyDeviationQ15 = q15(0.01);
constexpr int16_t kVaryingDeviationQ15 = q15(0.02);
constexpr int16_t kTightRangeQ15 = q15(0.03);
constexpr int16_t kSteadyRangeQ15 = q15(0.05);
constexpr int16_t kWideRangeQ15 = q15(0.07);
constexpr int16_t kVaryingRangeQ15 = q15(0.1);

// whole_range_q15 also covers what has left the ring.
bool is_steady(AecRunStatistics run, int16_t whole_range_q15)
{
    // A mean of 0.95 with a whole range of 0.04 is steady by the second rule; with a mean of 0.91
    // the same range is too wide.
    return run.deviation < kSteadyDeviationQ15 &&
           ((run.range < kSteadyRangeQ15 && run.mean > kHighMeanQ15 && whole_range_q15 < kTightRangeQ15) ||
            (run.mean > kVeryHighMeanQ15 && whole_range_q15 < kSteadyRangeQ15));
}

void extend_run(AecRoomClassifier& r, int16_t coherence_q15)
{
    // The ring is written backwards, so that age 0 is the newest entry and higher ages follow it.
    // Adding kAecRoomRing keeps the remainder from going negative: position 0 is followed by 99.
    r.sceneRingPos = static_cast<int16_t>((r.sceneRingPos + kAecRoomRing - 1) % kAecRoomRing);
    r.sceneCohRing[r.sceneRingPos] = coherence_q15;
    count_up(r.sceneRunLen);
    r.sceneCohMaxRun = std::max(r.sceneCohMaxRun, coherence_q15);
    r.sceneCohMinRun = std::min(r.sceneCohMinRun, coherence_q15);
    // The extremes restart after each pause, but the range keeps the widest stretch of the run.
    r.sceneCohRange = std::max(r.sceneCohRange, sub16(r.sceneCohMaxRun, r.sceneCohMinRun));
}

void end_run(AudioAecState& state)
{
    AecRoomClassifier& r = state.room;
    // Decided before the length is cleared below. A judged run leaves length 0, so a second frame
    // of pause breaks the link to it, while a single one lets AecAutoDdd join both runs.
    const bool broken_off = !far_end_is_loud(state) || r.sceneCohOk != 1 || r.sceneRunLen == 0;
    r.sceneCohMaxRun = 0;
    r.sceneCohMinRun = kMax16;
    // A run of up to 20 frames isn't judged. Unless broken off, it keeps its length and goes on
    // after the pause.
    if (r.sceneRunLen > kShortRunFrames) {
        const bool steady = AecAutoDd(&state, AecUpdateFar(&state, r.sceneRunLen));
        AecUpdateSdd(&state, steady, (steady && r.sceneRunLen >= kLongRunFrames) || AecAutoDdd(&state));
        // Only now, because AecAutoDdd needs the previous run's figures beside those of this one.
        r.scenePrevRange = r.sceneCohRange;
        r.scenePrevRunLen = r.sceneRunLen;
        r.sceneCohRange = r.sceneRunLen = 0;
    }
    if (broken_off) {
        r.sceneRunLen = r.scenePrevRunLen = 0;
    }
}

}  // namespace

void AecUpdateReach(AudioAecState* state)
{
    AecRoomClassifier& r = state->room;
    const AecTalk& t = state->talk;
    const int16_t coherence_q15 = state->stats.cohFarMicMax;
    const int below_envelope_q15 = t.cohFarMicEnv - coherence_q15;
    const int rise_q15 = coherence_q15 - state->previous.prevCohFarMicMax;

    count_down(r.sceneCohHold);
    // Set after the countdown, so the frame of the jump has the full 5. The easier test asks for
    // at least 2 and thus holds for four frames.
    if (rise_q15 > kJumpQ15) {
        r.sceneCohHold = kAfterJumpFrames;
    }
    const bool envelope_known = t.cohFarMicEnv > kHighEnvelopeQ15 || t.cohEnvCount > kEnvelopeKnownFrames;
    // Against an envelope of 0.92, a coherence of 0.88 has arrived; 0.84 is accepted only shortly
    // after a jump. Once set, the flag stays until the conditions below clear it.
    if ((envelope_known && below_envelope_q15 < kAtEnvelopeQ15) ||
        (r.sceneCohHold >= 2 && (rise_q15 < 0 || below_envelope_q15 < kNearEnvelopeQ15))) {
        r.sceneCohOk = 1;
    }
    // Comes last, so that a reason against outweighs the arrival found above.
    if (coherence_q15 < kIncoherentQ15 || !far_end_is_loud(*state) || t.ratioTrend == kAecTowardsNearTalk) {
        r.sceneCohOk = 0;
    }
}

AecRunStatistics AecUpdateFar(const AudioAecState* state, int32_t frames)
{
    const AecRoomClassifier& r = state->room;
    // A run can outlast the ring, and then its newest 100 frames speak for it. The lower limit
    // keeps the divisor from being 0.
    const int count = std::clamp(frames, 1, kAecRoomRing);
    const auto value = [&r](int age) { return r.sceneCohRing[(r.sceneRingPos + age) % kAecRoomRing]; };
    int32_t sum = 0;
    int16_t least = kMax16;
    int16_t most = 0;
    for (int age = 0; age < count; ++age) {
        sum += value(age);
        least = std::min(least, value(age));
        most = std::max(most, value(age));
    }
    const int16_t mean = rounded_mean(sum, count);
    int32_t deviations = 0;
    for (int age = 0; age < count; ++age) {
        // The mean absolute deviation, which needs a second pass because the mean must be known
        // first.
        deviations += std::abs(value(age) - mean);
    }
    return {mean, rounded_mean(deviations, count), sub16(most, least)};
}

bool AecAutoDd(AudioAecState* state, AecRunStatistics run)
{
    AecRoomClassifier& r = state->room;
    const bool varying =
        run.range > kVaryingRangeQ15 && run.mean < kHighMeanQ15 && run.deviation > kVaryingDeviationQ15;
    const bool steady = is_steady(run, r.sceneCohRange);
    // Varying, varying, other, varying counts 1, 2, 2, 3: the one run that is neither varying nor
    // steady sets the latch. The next such run clears the count, and only a steady run clears the
    // latch.
    if (varying && r.sceneCohRange > kWideRangeQ15) {
        count_up(r.sceneVaryCount);
    } else if (steady) {
        r.sceneVaryCount = r.sceneVaryLatch = 0;
    } else if (r.sceneVaryCount <= 0 || r.sceneVaryLatch != 0) {
        r.sceneVaryCount = 0;
    } else {
        r.sceneVaryLatch = 1;
    }
    return steady;
}

bool AecAutoDdd(const AudioAecState* state)
{
    const AecRoomClassifier& r = state->room;
    // Runs of 30 and 25 frames, each too short alone, make 55 and are judged together. They lie
    // next to each other in the ring, as pauses write nothing to it.
    const int frames = r.scenePrevRunLen + r.sceneRunLen;
    if (frames < kLongRunFrames) {
        return false;
    }
    const AecRunStatistics both = AecUpdateFar(state, frames);
    const int16_t range_q15 =
        both.mean > kVeryHighMeanQ15 ? r.sceneCohRange : std::max(r.sceneCohRange, r.scenePrevRange);
    return is_steady(both, range_q15);
}

void AecUpdateSdd(AudioAecState* state, bool steady, bool for_long)
{
    const int16_t varying_runs = state->room.sceneVaryCount;
    AecReverb& reverb = state->reverb;
    // Where the tails were short, three varying runs are needed to contradict them; otherwise one
    // will do.
    if (varying_runs >= (reverb.tailState == kAecShortTails ? kVaryingRunsNeeded : 1)) {
        reverb.sceneWord = kAecRoomRings;
    } else {
        reverb.sceneWord = varying_runs == 0 && steady && for_long ? kAecRoomIsDry : kAecRoomUnknown;
    }
}

void AecSrAutoS(AudioAecState* state, int16_t echo_alone)
{
    const AecStatistics& s = state->stats;
    // Goes first, as the test below reads the sceneCohOk that it sets.
    AecUpdateReach(state);
    // The word holds for one call: only a run judged in end_run sets another, so it has to be read
    // before the next frame.
    state->reverb.sceneWord = kAecRoomUnknown;
    if (echo_alone == 1 && state->room.sceneCohOk == 1 && std::abs(s.farSpeechDb - s.farDb) < kUsualLevelSpanDbQ8) {
        extend_run(state->room, s.cohFarMicMax);
    } else {
        end_run(*state);
    }
}
