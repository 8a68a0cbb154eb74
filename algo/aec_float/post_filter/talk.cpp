// Who talks: the rules of float_frame/talk_rules.h on this canceller's measurements.
#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

constexpr CoherenceRange kSureCoherence = {.max = 0.9f, .min = 0.8f};
constexpr Margins kTellingGap = {.farDb = 10.0f, .removedDb = 10.0f};
constexpr float kVoiceAboveNoiseDb = 10.0f;

EchoSigns signs_of(const Features& f)
{
    // The members are filled by position: maximum before minimum, and the far end's margin before
    // the echo's. The overload for the previous frame must keep the same order, since the two are
    // compared.
    return {{f.cohXdMax, f.cohXdMin}, {f.farToOutDb, f.echoToOutDb}};
}

EchoSigns signs_of(const PreviousFrame& before)
{
    return {{before.prevCohMax, before.prevCohMin}, {before.prevFarToOutDb, before.prevEchoToOutDb}};
}

void learn_once(int16_t& done, int32_t& frames, float& far_db, float& removed_db, Margins now)
{
    // The flag lets each kind of margin be learnt once per frame, although AecSrlTrack is called
    // both before and after the post filter's work. The first call that has evidence wins.
    if (done == 0) {
        done = 1;
        count_up(frames);
        far_db = next_usual_margin(far_db, now.farDb);
        removed_db = next_usual_margin(removed_db, now.removedDb);
    }
}

bool levels_are_those_of_echo(const Features& f, const Talk& talk)
{
    // The trackDt values are learnt on echo frames and the trackSt values on near talk frames, as
    // AecSrlTrack shows. Swapping them would turn the comparison around.
    return margins_are_those_of_echo(signs_of(f).margins, {talk.levelEnvFar, talk.levelEnvEcho},
                                     {talk.trackDtCount, {talk.trackDtFar, talk.trackDtEcho}},
                                     {talk.trackStCount, {talk.trackStFar, talk.trackStEcho}}, kTellingGap);
}

}  // namespace

void AecCohxdEnvelope(AudioVqeAecState* state)
{
    const Features& f = state->features;
    Talk& talk = state->talk;
    // Either sign of far end activity is enough. In silence both the envelope and its count stand
    // still, so the count measures frames with far end sound, not elapsed time.
    if (f.farActive == 1 || f.farDb > f.farSilenceThr) {
        count_up(talk.cohEnvCount);
        talk.cohEnv = next_coherence_envelope(talk.cohEnv, f.cohXdMax);
    }
}

void AecStdDoubleTalkJudCaseOne(AudioVqeAecState* state)
{
    const Features& f = state->features;
    Talk& talk = state->talk;
    const bool high = coherence_is_high(signs_of(f).coherence, kSureCoherence, talk.cohEnv, talk.cohEnvCount, f.erleDb);
    talk.dtCohFlag =
        count_coherent_frames(talk.dtCohCount, talk.cohStep, high, state->previous.prevCohMax - f.cohXdMax);
}

void AecStdDoubleTalkJudCaseTwo(AudioVqeAecState* state)
{
    Trend& trend = state->talk.dtTrendState;
    // afterState still belongs to the previous frame here, because AecSrAutoAfter sets it only
    // once the output is known.
    trend = next_trend(trend, state->verdicts.afterState, signs_of(state->features), signs_of(state->previous));
}

void AecSrlTrack(AudioVqeAecState* state, int16_t echo_frame, int16_t near_talk_frame, float far_to_out_db,
                 float echo_to_out_db)
{
    Talk& talk = state->talk;
    // Without an audible far end the margins would say nothing about echo, so neither set learns.
    if (!far_end_is_audible(state->features)) {
        return;
    }
    const Margins now = {far_to_out_db, echo_to_out_db};
    if (echo_frame == 1) {
        learn_once(talk.trackDtDone, talk.trackDtCount, talk.trackDtFar, talk.trackDtEcho, now);
    }
    if (near_talk_frame == 1) {
        learn_once(talk.trackStDone, talk.trackStCount, talk.trackStFar, talk.trackStEcho, now);
    }
}

void AecSrlEnvelope(AudioVqeAecState* state)
{
    const Features& f = state->features;
    Talk& talk = state->talk;
    // While the smoothed far end is at or below the threshold, both envelopes keep their last
    // values.
    if (f.farSmoothDb > f.farActiveThr) {
        talk.levelEnvFar = next_margin_envelope(talk.levelEnvFar, f.farToOutDb, talk.dtCohCount, talk.dtTrendState);
        talk.levelEnvEcho = next_margin_envelope(talk.levelEnvEcho, f.echoToOutDb, talk.dtCohCount, talk.dtTrendState);
    }
}

void AecStdDoubleTalkJud(AudioVqeAecState* state)
{
    const Features& f = state->features;
    Talk& talk = state->talk;
    AecStdDoubleTalkJudCaseOne(state);
    AecStdDoubleTalkJudCaseTwo(state);

    // The flags must be cleared before the first AecSrlTrack of the frame. They then stay set
    // until AecSrAutoAfter has made the second call.
    talk.trackDtDone = talk.trackStDone = 0;
    // The coherence count and the trend are new by now, but outDurState is still the previous
    // frame's, since AecStdDuration runs later. All three must point to echo.
    const bool echo_frame = hints_at_echo(talk.dtCohCount, talk.dtTrendState) && !post_filter_begins(*state) &&
                            talk.outDurState == kOutputIsEcho;
    AecSrlTrack(state, echo_frame, talk.dtTrendState == kTowardsNearTalk, f.farToOutDb, f.echoToOutDb);
    AecSrlEnvelope(state);
    // The level check comes last so that it sees the margins and envelopes just updated.
    talk.dtLevelFlag = levels_are_those_of_echo(f, talk);
}

int16_t AecStdDuration(AudioVqeAecState* state)
{
    const Features& f = state->features;
    const PreviousFrame& before = state->previous;
    Talk& talk = state->talk;
    // Any sign of echo sets the flag. After that it holds itself for as long as the signs keep up
    // or grow from frame to frame, and drops on the first frame where they don't.
    talk.dtRecentFlag =
        anything_says_echo(talk) || (talk.dtRecentFlag == 1 && echo_holds_or_grows(signs_of(f), signs_of(before)));

    const LowBand levels = {.nowDb = f.outDbLow,
                            .beforeDb = before.prevOutDbLow,
                            .floorDb = f.e1NoiseFloor,
                            .echoDb = talk.outLevelTrack,
                            .echoFrames = talk.outLevelCount};
    // A steady pitch is enough even in quiet sound, and so is an output more than 10 dB above the
    // noise without a pitch.
    const bool voice_heard =
        pitch_is_steady(f.pitchLag, before.prevPitchLag) || f.outScaledDb > f.noiseDb + kVoiceAboveNoiseDb;
    talk.outDurState =
        next_output_duration(talk.outDurState, talk.dtTrendState, talk.dtRecentFlag == 1, levels, voice_heard);
    // The result is how far the pitch lag has moved: from 40 to 46 gives 6.
    return AudioVqeAecShortAbs(static_cast<int16_t>(before.prevPitchLag - f.pitchLag));
}

int16_t AecStd(AudioVqeAecState* state)
{
    Talk& talk = state->talk;
    // The envelope goes first because the coherence test in AecStdDoubleTalkJud reads it together
    // with its count.
    AecCohxdEnvelope(state);
    AecStdDoubleTalkJud(state);
    // The echo level is learnt only after the flags for this frame are set, and before
    // AecStdDuration, which measures the output against it.
    if (levels_say_echo(talk) && far_end_is_audible(state->features)) {
        count_up(talk.outLevelCount);
        talk.outLevelTrack = next_echo_level_db(talk.outLevelTrack, state->features.outDbLow);
    }
    return AecStdDuration(state);
}
