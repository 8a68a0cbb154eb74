// The frame of the nonlinear stage, and what opens and closes its decisions.
#include "algo/aec_car/nonlinear/nonlinear_stage.h"

#include "algo/aec_car/nonlinear/stage_tools.h"
#include "algo/aec_car/shared_routines.h"

using namespace car_aec;

namespace {

constexpr NonlinearSettings kSettings = {
    .farActiveDb = 35.0f,
    .farPresentDb = 10.0f,
    .strongEchoDb = 72.0f,
    .overNoiseMarginDb = 10,
    .overestimateLow = 20.0f,
    .overestimateHigh = 20.0f,
    .overestimateHeld = 20.0f,
    .noiseFirstBin = 150,
    .noiseLastBin = 900,  // all that there are
    .minDecayFrames = 7,
    .decisionDirected = 0,
};

// An index into the cepstrum; the lag reported is one more, so the shortest is 6.
constexpr int kShortestPitchLag = 5;
constexpr float kHeldExtraMarginDb = 5.0f;

constexpr int32_t kStrongEchoHoldFrames = 500;  // 8 s

constexpr float kOutPowerMemory = 0.7f;
constexpr float kSuppressedGain = 0.1f;
constexpr int32_t kSuppressedFrames = 5;
constexpr float kNearSpeechRangeDb = 8.0f;
constexpr int32_t kNearSpeechKnownFrames = 20;
constexpr float kInaudibleDb = 0.0f;
constexpr float kLoudOutputDb = 20.0f;
constexpr float kOpenGain = 0.2f;

// The output must be more than 10 dB above the noise, or 15 dB while coherentHoldFrames runs. At
// 12 dB it is audible without the hold and not with it.
bool output_is_audible(const CarAecNonlinearState& stage)
{
    const float margin_db = static_cast<float>(stage.settings.overNoiseMarginDb) +
                            (stage.activity.coherentHoldFrames == 0 ? 0.0f : kHeldExtraMarginDb);
    return stage.now.limitedOutDb - stage.now.noiseDb > margin_db;
}

// Later rules overrule earlier ones, so their order counts. In a steady scene with strong echo and
// little reverberation, the first block starts the dry hold and the last one clears it again,
// leaving neither running.
void start_holds(CarAecNonlinearState& stage)
{
    Holds& holds = stage.holds;
    if (stage.scene.kind == kSceneSteady || !holds.strongEcho) {
        holds.dryFrames = kRoomHoldFrames;
        holds.reverberantFrames = 0;
    }
    if (stage.scene.kind == kSceneRestless) {
        holds.reverberantFrames = kRoomHoldFrames;
        holds.dryFrames = 0;
    } else if (stage.reverb.degree == kVeryReverberant && holds.reverberantFrames == 0) {
        // The count is 0 if the hold ran out or if the first block has just cleared it. A hold
        // still running is not extended here, unlike in a restless scene.
        holds.reverberantFrames = kRoomHoldFrames;
    }
    if (stage.reverb.degree == kReverberant || holds.strongEcho) {
        holds.dryFrames = 0;
    }
}

OutputVerdict judge_output(SreCarAecState& state, float out_db)
{
    CarAecNonlinearState& stage = state.nonlinear;
    DoubleTalk& talk = stage.talk;
    // Counts frames in a row: a single one with a higher gain or a louder average starts the count
    // again.
    if (stage.post.meanGain < kSuppressedGain && power_to_db(talk.outPowerAverage) < kInaudibleDb) {
        count_up(talk.suppressedFrames);
    } else {
        talk.suppressedFrames = 0;
    }
    const float speech_db = stage.tracks.nearSpeechDb;
    const float noise_db = band_level_db(state, stage.noise.noisePsd.data(), kWideBand);
    // Near talk needs a speech level known for more than 20 frames, and noise below both that
    // level and the output. With speech at 60 dB, an output of 53 dB will do and one of 52 won't.
    // This verdict goes before suppression.
    if (out_db > speech_db - kNearSpeechRangeDb && stage.tracks.nearSpeechFrames > kNearSpeechKnownFrames &&
        noise_db < speech_db && noise_db < out_db) {
        return kOutputIsNearTalk;
    }
    // Strictly more than 5, so the sixth such frame in a row is the first to count.
    return talk.suppressedFrames > kSuppressedFrames ? kOutputSuppressed : kOutputUnclear;
}

void learn_margins_from_output(CarAecNonlinearState& stage, float out_db)
{
    DoubleTalk& talk = stage.talk;
    // CarAecSrlTrack may have noted the same event earlier in this frame; its margins must not
    // enter twice.
    if (talk.lastOutput == kOutputSuppressed && !talk.echoEvent.now) {
        note_event(talk.echoEvent, stage.now.margins);
    }
    // Two ways to tell that no echo is being held down: the output is loud, or it is inaudible
    // although the gains are well open.
    if ((out_db > kLoudOutputDb || (stage.post.meanGain > kOpenGain && out_db < kInaudibleDb)) && !talk.nearEvent.now) {
        note_event(talk.nearEvent, stage.now.margins);
    }
}

}  // namespace

// Sets only what must not start at zero; the rest relies on the state having been cleared.
void start_nonlinear_stage(CarAecNonlinearState& stage)
{
    stage.settings = kSettings;
    stage.tracks.farFloorDb = kSettings.farActiveDb;
    start_detectors(stage.activity.farDetector, stage.activity.micDetector);
    stage.scene.runningMin = 1.0f;
    stage.holds.residualMemory = kUsualRoomMemory;
}

extern "C" {

void CarAudioVqeVoiceAecNonlinearProcessing(SreCarAecState* state, const float* mic, const float* second,
                                            const float* error, float* out, const float* echo, SreCarAecCommon* common)
{
    CarAecNonlinearState& stage = state->nonlinear;
    const float* const reference = state->referenceHistory[0][state->delaySlot];
    float residual[kBins] = {};

    // Must come before CarAecPostFilter, which changes `out` in place: the pitch is that of the
    // spectrum before suppression.
    CarAecSearchPitch(state, out, common);
    CarAecSrAutoBefor(state, mic, reference, second, out, echo);
    // While echo is judged to be alone, the memory is at least the usual one. This holds for the
    // one frame; the stored memory is not touched.
    const float memory =
        stage.talk.combined ? std::max(stage.holds.residualMemory, kUsualRoomMemory) : stage.holds.residualMemory;
    CarAecResEstimate(state, echo, residual, kBins, common, memory);
    // Settled before the echo path and the gains are worked out, from the levels that
    // CarAecSrAutoBefor measured.
    stage.activity.outAudible = output_is_audible(stage);
    CarAecErlEst(state, reference, echo, residual, kBins);
    CarAecPostFilter(state, residual, error, out, kBins, common);
    CarAecSrAutoAfter(state, out);
}

void CarAecSearchPitch(SreCarAecState* state, const float* out, SreCarAecCommon* common)
{
    float log_power[kBins];
    float cepstrum[kSpectrumFloats];
    log_power_of(out, log_power);
    cepstrum_of(log_power, kFftLength, cepstrum, common);
    const float* const end = cepstrum + kBins + 1;
    // Takes the first value above the threshold, not the largest.
    const float* const peak = std::find_if(static_cast<const float*>(cepstrum) + kShortestPitchLag, end,
                                           [state](float value) { return value > state->pitchThreshold; });
    // 0 means no pitch, and no real lag can be mistaken for it. A peak at cepstrum[79] gives a lag
    // of 80.
    state->nonlinear.now.pitchLag = static_cast<int16_t>(peak == end ? 0 : peak - cepstrum + 1);
}

void CarAecSrAutoBefor(SreCarAecState* state, const float* mic, const float* reference, const float* second,
                       const float* out, const float* echo)
{
    CarAecNonlinearState& stage = state->nonlinear;
    DoubleTalk& talk = stage.talk;
    CarAecCoefficient(state, mic, reference, second, out, echo);
    CarAecStd(state);

    const bool by_trend = talk.trend == kTowardsEcho;
    // Three degrees of strictness. Short-term coherence alone sets just `any`; the long-term
    // verdict alone allows learning the path but not its low band, which wants both. A trend
    // towards echo sets all three.
    talk.learnPath = talk.longTerm || by_trend;
    talk.learnLowPath = (talk.shortTerm && talk.longTerm) || by_trend;
    talk.any = talk.learnPath || talk.shortTerm;

    CarAecReverbSr(state, talk.learnPath);
    CarAecSrAutosS(state, talk.any);
    CarAecEchoJud(state, talk.any);
    // Reads the reverberation, the scene and the strong echo, so it has to follow the three calls
    // above.
    start_holds(stage);
    Holds& holds = stage.holds;
    holds.residualMemory = next_room_memory(holds.residualMemory, holds.dryFrames, holds.reverberantFrames);
    stage.last.coherence = stage.now.coherence;
}

void CarAecEchoJud(SreCarAecState* state, int32_t echo_alone)
{
    CarAecNonlinearState& stage = state->nonlinear;
    Holds& holds = stage.holds;
    // Counted down before it is set, so a frame with strong echo leaves the full 500. The flag
    // then stays for 499 frames after the last such frame.
    count_down(holds.strongEchoFrames);
    if (echo_alone != 0 && stage.now.smoothedFarDb > stage.settings.strongEchoDb) {
        holds.strongEchoFrames = kStrongEchoHoldFrames;
    }
    holds.strongEcho = holds.strongEchoFrames > 0;
}

void CarAecSrAutoAfter(SreCarAecState* state, const float* out)
{
    CarAecNonlinearState& stage = state->nonlinear;
    float power[kBins];
    CarAudioVqeAecPowerFloat(out, power, kBins);
    // Of the whole band, not of its mean bin as the other levels: 23 dB more.
    const float total = band_sum(power, kWideBand) / (0.5f * state->windowLen);
    const float out_db = power_to_db(total);
    // The average must take in this frame before judge_output reads it, and the verdict must be
    // stored before the margins are learnt from it.
    stage.talk.outPowerAverage = blended(stage.talk.outPowerAverage, total, kOutPowerMemory);
    stage.talk.lastOutput = judge_output(*state, out_db);
    if (far_end_is_present(stage)) {
        learn_margins_from_output(stage, out_db);
    }
    // Kept for the next frame's comparisons, once all steps of this one are done with the old
    // values. The coherence was already stored in CarAecSrAutoBefor.
    stage.last.pitchLag = stage.now.pitchLag;
    stage.last.micDb = stage.now.micDb;
    stage.last.outLowDb = stage.now.outLowDb;
    stage.last.margins = stage.now.margins;
}

}  // extern "C"
