// The frame of the nonlinear stage, and what opens and closes its decisions.
#include "algo/aec_car/nonlinear/nonlinear_stage.h"

#include "algo/aec_car/nonlinear/stage_tools.h"
#include "algo/aec_car/shared_routines.h"

using namespace car_aec;

namespace {

constexpr NonlinearSettings kSettings = {
    .far_active_db = 35.0f,
    .far_present_db = 10.0f,
    .strong_echo_db = 72.0f,
    .over_noise_margin_db = 10,
    .overestimate_low = 20.0f,
    .overestimate_high = 20.0f,
    .overestimate_held = 20.0f,
    .noise_first_bin = 150,
    .noise_last_bin = 900,  // all that there are
    .min_decay_frames = 7,
    .decision_directed = 0,
};
constexpr float kOnsetThresholdDb = 3.0f;
constexpr float kFarLevelThresholdDb = 12.0f;
constexpr float kMicLevelThresholdDb = 10.0f;

constexpr int kShortestPitchLag = 5;
constexpr float kHeldExtraMarginDb = 5.0f;

constexpr int32_t kStrongEchoHoldFrames = 500;  // 8 s
constexpr int16_t kSceneHoldFrames = 18000;     // 288 s

constexpr float kOutPowerKeep = 0.7f;
constexpr float kSuppressedGain = 0.1f;
constexpr int32_t kSuppressedFrames = 5;
constexpr float kNearSpeechRangeDb = 8.0f;
constexpr int32_t kNearSpeechKnownFrames = 20;
constexpr float kLoudOutputDb = 20.0f;
constexpr float kOpenGain = 0.2f;

bool output_is_audible(const CarAecNonlinearState& stage)
{
    const float margin_db = static_cast<float>(stage.settings.over_noise_margin_db) +
                            (stage.activity.coherent_hold_frames == 0 ? 0.0f : kHeldExtraMarginDb);
    return stage.now.limited_out_db - stage.now.noise_db > margin_db;
}

void start_holds(CarAecNonlinearState& stage)
{
    Holds& holds = stage.holds;
    if (stage.scene.kind == kSceneSteady || !holds.strong_echo) {
        holds.dry_frames = kSceneHoldFrames;
        holds.reverberant_frames = 0;
    }
    if (stage.scene.kind == kSceneRestless) {
        holds.reverberant_frames = kSceneHoldFrames;
        holds.dry_frames = 0;
    } else if (stage.reverberation.degree == 2 && holds.reverberant_frames == 0) {
        holds.reverberant_frames = kSceneHoldFrames;
    }
    if (stage.reverberation.degree == 1 || holds.strong_echo) {
        holds.dry_frames = 0;
    }
}

// Where the holds contradict each other, or none runs, the way leads back to the usual.
void choose_residual_keep(Holds& holds)
{
    const bool dry = holds.dry_frames > 0;
    const bool reverberant = holds.reverberant_frames > 0;
    if (dry != reverberant) {
        holds.residual_keep = dry ? kDryKeep : kReverberantKeep;
    } else {
        holds.residual_keep = holds.residual_keep == kDryKeep ? kLeavingDryKeep : kUsualKeep;
    }
    count_down(holds.dry_frames);
    count_down(holds.reverberant_frames);
}

Verdict judge_output(SreCarAecState& state, float out_db)
{
    CarAecNonlinearState& stage = state.nonlinear;
    DoubleTalk& talk = stage.talk;
    if (stage.post.mean_gain < kSuppressedGain && power_to_db(talk.out_power_average) < 0.0f) {
        count_up(talk.suppressed_frames);
    } else {
        talk.suppressed_frames = 0;
    }
    const float speech_db = stage.tracks.near_speech_db;
    const float noise_db = band_level_db(state, stage.noise.estimate, kWideBand);
    if (out_db > speech_db - kNearSpeechRangeDb && stage.tracks.near_speech_frames > kNearSpeechKnownFrames &&
        noise_db < speech_db && noise_db < out_db) {
        return kNearEnd;
    }
    return talk.suppressed_frames > kSuppressedFrames ? kEchoAlone : kUndecided;
}

void learn_margins_from_output(CarAecNonlinearState& stage, float out_db)
{
    DoubleTalk& talk = stage.talk;
    if (talk.suppression == kEchoAlone && !talk.echo_event.now) {
        note_event(talk.echo_event, stage.now.margins);
    }
    if ((out_db > kLoudOutputDb || (stage.post.mean_gain > kOpenGain && out_db < 0.0f)) && !talk.near_event.now) {
        note_event(talk.near_event, stage.now.margins);
    }
}

}  // namespace

void start_nonlinear_stage(CarAecNonlinearState& stage)
{
    stage.settings = kSettings;
    stage.tracks.far_floor_db = kSettings.far_active_db;
    stage.activity.far_detector.onset_threshold_db = kOnsetThresholdDb;
    stage.activity.far_detector.level_threshold_db = kFarLevelThresholdDb;
    stage.activity.mic_detector.onset_threshold_db = kOnsetThresholdDb;
    stage.activity.mic_detector.level_threshold_db = kMicLevelThresholdDb;
    stage.scene.running_min = 1.0f;
    stage.holds.residual_keep = kUsualKeep;
}

extern "C" {

void CarAudioVqeVoiceAecNonlinearProcessing(SreCarAecState* state, const float* mic, const float* second,
                                            const float* error, float* out, const float* echo, SreCarAecCommon* common)
{
    CarAecNonlinearState& stage = state->nonlinear;
    const float* const reference = state->reference_history[0][state->delay_slot];
    float residual[kBins] = {};

    CarAecSearchPitch(state, out, common);
    CarAecSrAutoBefor(state, mic, reference, second, out, echo);
    const float keep =
        stage.talk.combined ? std::max(stage.holds.residual_keep, kUsualKeep) : stage.holds.residual_keep;
    CarAecResEstimate(state, echo, residual, kBins, common, keep);
    stage.activity.out_audible = output_is_audible(stage);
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
    const float* const peak = std::find_if(static_cast<const float*>(cepstrum) + kShortestPitchLag, end,
                                           [state](float value) { return value > state->pitch_threshold; });
    state->nonlinear.now.pitch_lag = static_cast<int16_t>(peak == end ? 0 : peak - cepstrum + 1);
}

void CarAecSrAutoBefor(SreCarAecState* state, const float* mic, const float* reference, const float* second,
                       const float* out, const float* echo)
{
    CarAecNonlinearState& stage = state->nonlinear;
    DoubleTalk& talk = stage.talk;
    CarAecCoefficient(state, mic, reference, second, out, echo);
    CarAecStd(state);

    const bool by_level_case = talk.level_case == kEchoAlone;
    talk.learn_path = talk.long_term || by_level_case;
    talk.learn_low_path = (talk.short_term && talk.long_term) || by_level_case;
    talk.any = talk.learn_path || talk.short_term;

    CarAecReverbSr(state, talk.learn_path);
    CarAecSrAutosS(state, talk.any);
    CarAecEchoJud(state, talk.any);
    start_holds(stage);
    choose_residual_keep(stage.holds);
    stage.last.coherence = stage.now.coherence;
}

void CarAecEchoJud(SreCarAecState* state, int32_t echo_alone)
{
    CarAecNonlinearState& stage = state->nonlinear;
    Holds& holds = stage.holds;
    count_down(holds.strong_echo_frames);
    if (echo_alone != 0 && stage.now.smoothed_far_db > stage.settings.strong_echo_db) {
        holds.strong_echo_frames = kStrongEchoHoldFrames;
    }
    holds.strong_echo = holds.strong_echo_frames > 0;
}

void CarAecSrAutoAfter(SreCarAecState* state, const float* out)
{
    CarAecNonlinearState& stage = state->nonlinear;
    float power[kBins];
    CarAudioVqeAecPowerFloat(out, power, kBins);
    // Of the whole band, not of its mean bin as the other levels: 23 dB more.
    const float total = band_sum(power, kWideBand) / (0.5f * state->window_length);
    const float out_db = power_to_db(total);
    stage.talk.out_power_average = blended(stage.talk.out_power_average, total, kOutPowerKeep);
    stage.talk.suppression = judge_output(*state, out_db);
    if (far_end_is_present(stage)) {
        learn_margins_from_output(stage, out_db);
    }
    stage.last.pitch_lag = stage.now.pitch_lag;
    stage.last.mic_db = stage.now.mic_db;
    stage.last.out_low_db = stage.now.out_low_db;
    stage.last.margins = stage.now.margins;
}

}  // extern "C"
