// The post filter: it estimates the echo that the linear stages have left in each bin,
// and turns down the bins in which that echo outweighs the near talker.
//
//   AecSrAutoBefor   AecCoefficient   levels, coherences, noise           features.cpp
//                    AecStd           who talks                           talk.cpp
//                    AecReverbSr      how long the room rings             reverb.cpp
//                    AecSrAutosS      how steady the echo path is         scene.cpp
//   AecResEstimate   the residual's power, from the echo estimate         residual.cpp
//   AecErlEst        corrected by what it has proved to be, and by who talks   erl.cpp
//   AecPostFilter    near talker over residual, gains, output             gains.cpp
//   AecSrAutoAfter   what came out, for the next frame                    verdicts.cpp
//
// Spectra and powers have binCount bins here; `count` is always that number.
#pragma once

#include <cstdint>

#include "algo/aec_float/post_filter/records.h"
#include "talkwell/export.h"

struct AudioVqeAecState;

namespace aec_float {

// Writes the start values that are not 0 into a cleared state.
void start_post_filter(AudioVqeAecState& state);

// The product of the Kalman posterior factors of microphone 0's stages.
PerBin posterior_factors(const AudioVqeAecState& state);

inline bool levels_say_echo(const Talk& talk)
{
    return talk.dtLevelFlag == 1 || talk.dtTrendState == kTowardsEcho;
}

inline bool anything_says_echo(const Talk& talk)
{
    return levels_say_echo(talk) || talk.dtCohFlag == 1;
}

inline bool far_end_is_audible(const Features& features)
{
    return features.farDb > features.farActiveThr;
}

inline bool far_end_at_speech_level(const Features& features)
{
    constexpr float kRangeDb = 15.0f;
    return std::abs(features.farSpeechLevel - features.farDb) < kRangeDb && far_end_is_audible(features);
}

}  // namespace aec_float

extern "C" {

// ---- Detectors (detectors.cpp) ----

// 1 while the level stands out from its floor.
TALKWELL_API int16_t AecVad(const AudioVqeAecState* state, AecVadState* vad, float level_db);
//   type   a NoisePace
TALKWELL_API void AudioAecMcra2Estimator(const AudioVqeAecState* state, AecMcra2State* mcra, int16_t type);
TALKWELL_API void AudioAecMcra2GetNoiseEstimate(const AudioVqeAecState* state, AecMcra2State* mcra, const float* power);

// ---- features.cpp ----

TALKWELL_API void AecCoefficient(AudioVqeAecState* state, const float* mic, const float* far_end,
                                 const float* unused_second_far_end, const float* a_priori, const float* out,
                                 const float* echo);

// ---- talk.cpp ----

// AecStd and AecStdDuration answer how far the pitch has moved, in samples.
TALKWELL_API int16_t AecStd(AudioVqeAecState* state);
TALKWELL_API void AecCohxdEnvelope(AudioVqeAecState* state);
TALKWELL_API void AecStdDoubleTalkJud(AudioVqeAecState* state);
TALKWELL_API void AecStdDoubleTalkJudCaseOne(AudioVqeAecState* state);  // by coherence
TALKWELL_API void AecStdDoubleTalkJudCaseTwo(AudioVqeAecState* state);  // by trend
TALKWELL_API void AecSrlEnvelope(AudioVqeAecState* state);
// Each pair of averages takes at most one value in a frame.
TALKWELL_API void AecSrlTrack(AudioVqeAecState* state, int16_t echo_frame, int16_t near_talk_frame, float far_to_out_db,
                              float echo_to_out_db);
TALKWELL_API int16_t AecStdDuration(AudioVqeAecState* state);

// ---- reverb.cpp ----

TALKWELL_API void AecReverbSr(AudioVqeAecState* state, int16_t echo_dominates);
TALKWELL_API void AecVadJud(AudioVqeAecState* state, int16_t echo_dominates);  // moves reverbTrack on
TALKWELL_API void AecReverbJud(AudioVqeAecState* state, int16_t least_frames, int16_t track_before);

// ---- scene.cpp ----

TALKWELL_API void AecSrAutosS(AudioVqeAecState* state, int16_t echo_dominates);
TALKWELL_API void AecTraceCohJud(AudioVqeAecState* state);
TALKWELL_API int16_t AecSrAutosScene(AudioVqeAecState* state, int16_t echo_dominates);  // 1: it recorded the frame
// What the finished recording looks like, and the verdict that follows.
TALKWELL_API aec_float::EchoPath AecSrAutosSdd1Jud(AudioVqeAecState* state);
TALKWELL_API aec_float::EchoPath AecSrAutosSddJud(AudioVqeAecState* state, aec_float::EchoPath candidate);

// ---- verdicts.cpp ----

TALKWELL_API void AecSrAutoBefor(AudioVqeAecState* state, const float* mic, const float* far_end,
                                 const float* second_far_end, const float* a_priori, const float* out,
                                 const float* echo);
TALKWELL_API void AecEchoJud(AudioVqeAecState* state, int16_t echo_dominates);
TALKWELL_API void AecSrAutoAfter(AudioVqeAecState* state, const float* out);

// ---- residual.cpp ----

TALKWELL_API void AecResEstimate(AudioVqeAecState* state, const float* echo, float* residual, int16_t count,
                                 float unused_factor, float unused_default, float memory);
TALKWELL_API void AecErlEst(AudioVqeAecState* state, const float* far_end, const float* echo, float* residual,
                            int16_t count);
//   direct   the residual's power as the far end and erlMic predict it
TALKWELL_API void AecResAdjust(AudioVqeAecState* state, float* residual, const float* far_power, const float* direct,
                               int16_t count);
// Changes the ratios, which come as 1, in the bins for which there is a better one.
TALKWELL_API void AecResAdjustRatio(const AudioVqeAecState* state, float* ratios, float plausibility);

// ---- erl.cpp ----

TALKWELL_API void AecErlUpdate(AudioVqeAecState* state);
TALKWELL_API void AecErlTh(AudioVqeAecState* state, const float* far_power);
TALKWELL_API void AecErlThAfla(AudioVqeAecState* state, const float* echo_power, const float* far_power, int16_t band);

// ---- gains.cpp ----
//
// `snr` is the power of the near talker over that of the residual echo.

//   source   the spectrum that is judged
//   out      the one that is turned down
TALKWELL_API void AecPostFilter(AudioVqeAecState* state, const float* residual, const float* source, float* out,
                                int16_t count);
TALKWELL_API void AecDecisionDirected(const AudioVqeAecState* state, float* snr, const float* source,
                                      const float* residual, float* previous_power, int16_t count);
TALKWELL_API void AecGainCalculation(const AudioVqeAecState* state, const float* snr, float* gains, int16_t count);
TALKWELL_API void AecHarmonicRestore(AudioVqeAecState* state, float* snr, const float* source, const float* residual);
TALKWELL_API void AecHighFreqProc(const AudioVqeAecState* state, float* gains, int16_t count);

// ---- cepstrum.cpp ----

// The memory of each quefrency; higher ones have that of the last.
extern TALKWELL_API const std::array<float, 16> AUDIO_VQE_AEC_CEP;

TALKWELL_API void AecSearchPitch(AudioVqeAecState* state, const float* spectrum);
TALKWELL_API void AecCepstralPrioriSnrOrsa(AudioVqeAecState* state, float* snr, const float* source,
                                           const float* residual);

// ---- For hosts: nothing in the library calls these ----

TALKWELL_API int16_t AudioVqeAecVad(AecVadState* vad, float level_db);  // AecVad that counts its own frames
// out = in, with each bin's power brought down from `power` to at most `wanted`.
TALKWELL_API void AudioAecAdjustSignal(const AudioVqeAecState* state, const float* in, float* out, const float* power,
                                       const float* wanted);

}  // extern "C"
