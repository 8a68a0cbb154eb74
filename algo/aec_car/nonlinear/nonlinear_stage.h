// Suppresses the echo that linear filters can't model, such as a loudspeaker's
// distortion, in one microphone. The uplink does not run it: it is for hosts that call
// it themselves after the linear stage, once in 16 ms.
//
//   statistics.cpp     levels, activity, coherences       noise.cpp  the background
//   double_talk.cpp    is the echo alone?
//   reverberation.cpp  does it linger?                    scene.cpp  is its path steady?
//   residual.cpp       how much of it is left in each bin
//   post_filter.cpp    a gain for each bin, down to -60 dB
//
// Most rules are those of aec_float's post filter and lie in algo/float_frame.
//
// Spectra have 257 interleaved bins. Bands and bin counts are cut to the 256 bins that
// the state has. Nothing is checked.
#pragma once

#include "algo/aec_car/car_aec_state.h"
#include "algo/aec_car/framing.h"
#include "talkwell/export.h"

constexpr int32_t kCarAecNoSteadyHistory = 0xFFFF;

extern "C" {

// One frame.
//   mic      before the linear filters
//   second   after them: the noise is estimated in it, and the less it is like `mic`, the
//            more echo is expected to be left
//   error    what the gains are worked out on, usually the same
//   out      what they are applied to, in place
//   echo     the linear estimate: mic - error
//   common   for its transforms
// The reference is reference 0, as late as its strongest echo.
TALKWELL_API void CarAudioVqeVoiceAecNonlinearProcessing(SreCarAecState* state, const float* mic, const float* second,
                                                         const float* error, float* out, const float* echo,
                                                         SreCarAecCommon* common);

// ==== The frame's steps, in their order ====

TALKWELL_API void CarAecSearchPitch(SreCarAecState* state, const float* out, SreCarAecCommon* common);
TALKWELL_API void CarAecSrAutoBefor(SreCarAecState* state, const float* mic, const float* reference,
                                    const float* second, const float* out, const float* echo);
// `memory`: of the peak hold, 0 .. 1.
TALKWELL_API void CarAecResEstimate(SreCarAecState* state, const float* echo, float* residual, int32_t bins,
                                    SreCarAecCommon* common, float memory);
TALKWELL_API void CarAecErlEst(SreCarAecState* state, const float* reference, const float* echo, float* residual,
                               int32_t bins);
TALKWELL_API void CarAecPostFilter(SreCarAecState* state, const float* residual, const float* error, float* out,
                                   int32_t bins, SreCarAecCommon* common);
TALKWELL_API void CarAecSrAutoAfter(SreCarAecState* state, const float* out);

// ==== Statistics and noise ====

// The level of power[first .. last] under a window of that many samples; -156.5 for silence.
TALKWELL_API float CarAecPow2dB(const float* power, int32_t first, int32_t last, int32_t window);
TALKWELL_API void CarAecCoefficient(SreCarAecState* state, const float* mic, const float* reference,
                                    const float* second, const float* out, const float* echo);
TALKWELL_API int32_t CarAecVad(const SreCarAecState* state, AecVadState* detector, float level_db);
// `mode`: a NoisePace.
TALKWELL_API void CarAudioAecMcra2Estimator(const SreCarAecState* state, CarAecNoiseEstimator* noise, int32_t mode);
TALKWELL_API void CarAudioAecMcra2GetNoiseEstimate(const SreCarAecState* state, CarAecNoiseEstimator* noise,
                                                   const float* power);

// ==== Double talk ====

TALKWELL_API void CarAecStd(SreCarAecState* state);
TALKWELL_API void CarAecCohxdEnvelope(SreCarAecState* state);
TALKWELL_API void CarAecStdDoubleTalkJud(SreCarAecState* state);
TALKWELL_API void CarAecStdDoubleTalkJudCaseOne(SreCarAecState* state);  // by coherence
TALKWELL_API void CarAecStdDoubleTalkJudCaseTwo(SreCarAecState* state);  // by trend
TALKWELL_API void CarAecSrlTrack(SreCarAecState* state);                 // the usual margins
TALKWELL_API void CarAecSrlEnvelope(SreCarAecState* state);              // the largest margins
TALKWELL_API void CarAecStdDuration(SreCarAecState* state);

// ==== Reverberation and scene; `echo_alone` is 1 or 0 ====

TALKWELL_API void CarAecReverbSr(SreCarAecState* state, int32_t echo_alone);
// Returns the next DecayPhase, and the microphone's next smoothed level; stores neither.
TALKWELL_API int32_t CarAecVadJud(SreCarAecState* state, int32_t echo_alone, float* smoothed_db);
TALKWELL_API void CarAecReverbJud(SreCarAecState* state, int32_t min_decay_frames, int32_t last_phase);
TALKWELL_API void CarAecSrAutosS(SreCarAecState* state, int32_t echo_alone);
TALKWELL_API void CarAecTraceCohJud(SreCarAecState* state);
TALKWELL_API void CarAecSrAutosScene(SreCarAecState* state);  // the frame enters the ring
// kSceneSteady if the last two stretches together were, else kCarAecNoSteadyHistory.
TALKWELL_API int32_t CarAecSrAutosSdd1Jud(const SreCarAecState* state);
// The SceneKind, from that of the last stretch and that of the last two.
TALKWELL_API int32_t CarAecSrAutosSddJud(const SreCarAecState* state, int32_t stretch, int32_t history);
TALKWELL_API void CarAecEchoJud(SreCarAecState* state, int32_t echo_alone);

// ==== Echo path and residual ====

TALKWELL_API void CarAecErlUpdate(SreCarAecState* state);
TALKWELL_API void CarAecResAdjust(SreCarAecState* state, float* residual, const float* reference_power,
                                  const float* mismatch, int32_t bins);
TALKWELL_API void CarAecErlTh(SreCarAecState* state, const float* reference_power);
// Tracks one band's level while the reference has that band; returns the band's factor.
// power[0] is bin `origin`.
TALKWELL_API float CarAecErlThAfla(const SreCarAecState* state, int32_t origin, int32_t first, int32_t last,
                                   const float* power, const float* reference_power, float* level_db);
// 256 factors for the residual; `trust` scales the learnt ones.
TALKWELL_API void CarAecResAdjustRatio(const SreCarAecState* state, float* factors, float trust);

// ==== Post filter; an `snr` is the talker's power over the residual's ====

TALKWELL_API void CarAecDecisionDirected(float* snr, const float* spectrum, const float* residual,
                                         const float* last_speech_power, int32_t bins);
TALKWELL_API void CarAecGainCalculation(const float* snr, float* gains, int32_t bins);
TALKWELL_API void CarAecHarmonicRestore(const SreCarAecState* state, float* snr, const float* spectrum,
                                        const float* residual, SreCarAecCommon* common);
TALKWELL_API void CarAecCepstralPrioriSnrOrsa(SreCarAecState* state, float* snr, const float* spectrum,
                                              const float* residual, float pitch_weight, SreCarAecCommon* common);

}  // extern "C"

// Gives a cleared state its settings.
void start_nonlinear_stage(CarAecNonlinearState& stage);
