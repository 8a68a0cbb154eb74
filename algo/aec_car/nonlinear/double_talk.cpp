// Who talks: the rules of float_frame/talk_rules.h on this canceller's measurements.
#include "algo/aec_car/nonlinear/stage_tools.h"

using namespace car_aec;

namespace {

constexpr CoherenceRange kSureCoherence = {.max = 0.85f, .min = 0.6f};
constexpr Margins kTellingGap = {.farDb = 5.0f, .removedDb = 10.0f};
constexpr float kVoiceAboveNoiseDb = 10.0f;

// A template because both the present frame's measures and the kept ones of the last frame go
// through it; either needs just these two fields.
template <typename Frame>
EchoSigns signs_of(const Frame& frame)
{
    return {frame.coherence, frame.margins};
}

}  // namespace

extern "C" {

// The order matters: the coherence envelope is brought up to date before the judgement reads it,
// and the envelope of the low band's output before CarAecStdDuration compares the output with it.
// That envelope learns only while the far end is present and the margins or the trend speak for
// echo.
void CarAecStd(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    DoubleTalk& talk = stage.talk;
    CarAecCohxdEnvelope(state);
    CarAecStdDoubleTalkJud(state);
    if ((talk.longTerm || talk.trend == kTowardsEcho) && far_end_is_present(stage)) {
        talk.outLowEnvelopeDb = next_echo_level_db(talk.outLowEnvelopeDb, stage.now.outLowDb);
        count_up(talk.outLowEnvelopeFrames);
    }
    CarAecStdDuration(state);
}

void CarAecCohxdEnvelope(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    DoubleTalk& talk = stage.talk;
    // Either sign of a far end is enough. Without one, the envelope and its frame count stay as
    // they are.
    if (stage.activity.farActive || stage.now.farDb > stage.settings.farActiveDb) {
        talk.coherenceEnvelope = next_coherence_envelope(talk.coherenceEnvelope, stage.now.coherence.max);
        count_up(talk.coherenceEnvelopeFrames);
    }
}

// The two cases come first, since the tracking steps read the coherent frames and the trend they
// leave. The long-term verdict comes last and so already uses this frame's margin envelope and
// events.
void CarAecStdDoubleTalkJud(SreCarAecState* state)
{
    DoubleTalk& talk = state->nonlinear.talk;
    CarAecStdDoubleTalkJudCaseOne(state);
    CarAecStdDoubleTalkJudCaseTwo(state);
    CarAecSrlTrack(state);
    CarAecSrlEnvelope(state);
    talk.longTerm = margins_are_those_of_echo(state->nonlinear.now.margins, talk.marginEnvelope, talk.echoEvent.usual,
                                              talk.nearEvent.usual, kTellingGap);
}

void CarAecStdDoubleTalkJudCaseOne(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    DoubleTalk& talk = stage.talk;
    const bool high = coherence_is_high(stage.now.coherence, kSureCoherence, talk.coherenceEnvelope,
                                        talk.coherenceEnvelopeFrames, stage.now.erleDb);
    // Positive when coherence fell: from 0.9 to 0.7 is a drop of 0.2. This needs last.coherence to
    // be still that of the frame before, so CarAecSrAutoBefor overwrites it only after CarAecStd.
    const float drop = stage.last.coherence.max - stage.now.coherence.max;
    talk.shortTerm = count_coherent_frames(talk.coherentFrames, talk.coherenceGap, high, drop);
}

void CarAecStdDoubleTalkJudCaseTwo(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    DoubleTalk& talk = stage.talk;
    // lastOutput is the verdict that CarAecSrAutoAfter gave on the previous frame.
    talk.trend = next_trend(talk.trend, talk.lastOutput, signs_of(stage.now), signs_of(stage.last));
}

void CarAecSrlTrack(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    DoubleTalk& talk = stage.talk;
    // Cleared before the early return, so that without a far end neither event counts as seen.
    // learn_margins_from_output reads these flags later in the frame, to avoid noting an event
    // twice.
    talk.echoEvent.now = false;
    talk.nearEvent.now = false;
    if (!far_end_is_present(stage)) {
        return;
    }
    // nearEnd is still the previous frame's here, because CarAecStdDuration runs later.
    if (hints_at_echo(talk.coherentFrames, talk.trend) && state->frameCount >= 2 && talk.nearEnd == kOutputIsEcho) {
        note_event(talk.echoEvent, stage.now.margins);
    }
    if (talk.trend == kTowardsNearTalk) {
        note_event(talk.nearEvent, stage.now.margins);
    }
}

void CarAecSrlEnvelope(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    DoubleTalk& talk = stage.talk;
    // Goes by the smoothed level, so a short dip in the far end need not stop the envelope.
    if (stage.now.smoothedFarDb > stage.settings.farPresentDb) {
        Margins& envelope = talk.marginEnvelope;
        const Margins now = stage.now.margins;
        envelope = {next_margin_envelope(envelope.farDb, now.farDb, talk.coherentFrames, talk.trend),
                    next_margin_envelope(envelope.removedDb, now.removedDb, talk.coherentFrames, talk.trend)};
        count_up(talk.marginEnvelopeFrames);
    }
}

void CarAecStdDuration(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    const FrameMeasures& now = stage.now;
    DoubleTalk& talk = stage.talk;
    // The last term can only prolong a verdict, not start one: once the other three are gone, it
    // lasts as long as the signs of echo hold or grow from frame to frame.
    talk.combined = talk.longTerm || talk.shortTerm || talk.trend == kTowardsEcho ||
                    (talk.combined && echo_holds_or_grows(signs_of(now), signs_of(stage.last)));

    const LowBand levels = {.nowDb = now.outLowDb,
                            .beforeDb = stage.last.outLowDb,
                            .floorDb = stage.tracks.secondLowFloorDb,
                            .echoDb = talk.outLowEnvelopeDb,
                            .echoFrames = talk.outLowEnvelopeFrames};
    // One of the two will do. An output 12 dB above the noise counts as voice without a steady
    // pitch; exactly 10 dB doesn't.
    const bool voice_heard =
        pitch_is_steady(now.pitchLag, stage.last.pitchLag) || now.limitedOutDb - now.noiseDb > kVoiceAboveNoiseDb;
    talk.nearEnd = next_output_duration(talk.nearEnd, talk.trend, talk.combined, levels, voice_heard);
}

}  // extern "C"
