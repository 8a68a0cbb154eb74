// The power of the echo that the filters have left, for each bin: `resEcho`.
//
//   estimate.cpp  begins with the power of the echo estimate, spread as distortion spreads it
//   erl.cpp       learns the echo path's power gain, and predicts from it what the filters miss
//   adjust.cpp    raises the estimate to that prediction with echo alone, and lowers it in double talk
//
// "ERL gain" is that gain, the inverse of the echo return loss, in Q21. Its levels come from
// AecNumMean2Db, and so count about twice.
#pragma once

#include <cstdint>

#include "algo/aec_fixed/arithmetic.h"
#include "talkwell/export.h"

struct AudioAecState;

constexpr int kAecErlBins = 128;  // up to 4 kHz; above, nothing is predicted
constexpr int kAecErlBits = 21;
constexpr int kAecErlBands = 4;

struct AecResidual {
    int64_t resEcho[aec_fixed::kMaxBins];
    int64_t* resSmooth;  // its decay
    // Q31: the weight of the distortion, a keep that nothing uses, and the keep of resSmooth.
    // Later in the frame AecClcAfla's first bin, last bin and mode.
    int32_t resLimitA, resLimitB, resLimitC;

    // ---- Hands-free: around the estimate's highest bin ----
    int16_t resPeakBin;
    int16_t resPeakDb;
    int16_t resPeakRatioDb;  // what the filters remove there
};

enum AecErlChangeState : int16_t { kAecErlSteady = 0, kAecErlRaised = 1, kAecErlJumps = 2 };

// Hands-free: notices the residual echo jump, as when the volume is turned up. All are levels.
struct AecErlChangeTracker {
    int16_t erlFirst;       // residual over far end, in the first frame that counted
    int16_t erlTrackCount;  // frames that counted
    int16_t lvlSmooth;      // of the residual
    int16_t erlSmooth;      // of residual over far end
    int16_t erlSmooth2;     // smoothed twice
    int16_t erlSlow;        // floors of erlSmooth and lvlSmooth
    int16_t lvlSlow;
    int16_t erlAtJump;
    AecErlChangeState erlChangeState;
};

struct AecErl {
    int32_t erlGain[kAecErlBins];
    int32_t erlGainMax;
    int16_t erlUpdateCount;   // frames in which it has moved
    int16_t filterDiverged;   // flag
    int16_t resFarActiveRun;  // frames with a loud far end so far; not hands-free

    // ---- Hands-free ----
    int32_t* hfErlGain;  // the error over resEchoSmooth, Q21
    int64_t* resEchoSmooth;
    int16_t resPeakAvgDb;                // the predicted residual's peak with echo alone
    int16_t erlBandLevel[kAecErlBands];  // the echo's level in the bands of erlThA...D
    int32_t erlBandThr[kAecErlBands];    // 1 for each 5 dB that it is above them, at least 1; Q15
};

// `predicted` is the residual that the ERL gain predicts: kAecErlBins powers.
extern "C" {

// ---- The first estimate ----

TALKWELL_API void AecResData(const AudioAecState* state, int32_t* limit_a, int32_t* limit_b, int32_t* limit_c);
// From the frame's `echo`.
TALKWELL_API void AecResEstimate2(AudioAecState* state, void* work, const void* unused, int64_t* res_echo);
// Returns the level of `power` from 250 to 2000 Hz.
TALKWELL_API int16_t AecErlChange(AudioAecState* state, const int64_t* power, int32_t far_correlation_q31);

// ---- The ERL gain. `now` and `learnt` are the levels of this frame's gain and of erlGain. ----

// Predicts, learns, looks for divergence and adjusts `res_echo`.
TALKWELL_API void AecErlEst2(AudioAecState* state, void* work, const int32_t* far, const int32_t* echo,
                             int64_t* res_echo);
TALKWELL_API void AecErlUpdate2(AudioAecState* state);
// A gain below the learnt one can only be echo alone.
TALKWELL_API void AecEerToSigleTalk(AudioAecState* state, int16_t now_db, int16_t learnt_db);
// The gain's keep in this frame: 0 takes the new gain whole, 2^31 - 1 freezes.
TALKWELL_API int32_t AecErlUpdateAlpha(const AudioAecState* state, int16_t now_db, int16_t learnt_db, int16_t hf_now_db,
                                       int16_t hf_learnt_db);
TALKWELL_API int32_t AecErlUpdateAlphaInit(const AudioAecState* state, int16_t now_db, int16_t learnt_db);
TALKWELL_API int32_t AecErlUpdateAlphaHs(const AudioAecState* state, int16_t now_db, int16_t learnt_db,
                                         int32_t base_q31);
TALKWELL_API int32_t AecErlUpdateAlphaHf(const AudioAecState* state, int16_t now_db, int16_t learnt_db,
                                         int16_t hf_now_db, int16_t hf_learnt_db, int32_t base_q31);
TALKWELL_API void AecErlUpdateHf(AudioAecState* state, const int32_t* gain_q21, const int32_t* hf_gain_q21,
                                 int32_t keep_q31);

// ---- filterDiverged. Outside hands-free mode they return the prediction's level when they
// set it, else the echo estimate's over the prediction's; 0 when they didn't look. ----

TALKWELL_API int16_t AecFilterDiverge(AudioAecState* state, const int64_t* predicted, const int64_t* echo_power);
TALKWELL_API int16_t AecOtherDiverge(AudioAecState* state, const int64_t* predicted, const int64_t* echo_power);
TALKWELL_API void AecHfDiverge(AudioAecState* state, const int64_t* predicted);

// ---- Adjustment: handset and headset ----

TALKWELL_API void AecResAdjusts(AudioAecState* state, int64_t* res_echo, const int64_t* far_power,
                                const int64_t* predicted, int16_t unused);
// 0 echo alone, 1 unclear, 2 near talk
TALKWELL_API int16_t AecRseJudgeDt(const AudioAecState* state);
// The bits by which the prediction is raised. Counts resFarActiveRun.
TALKWELL_API int16_t AecResAlfaq(AudioAecState* state);

// ---- Adjustment: hands-free, by a factor with `q` fraction bits for each bin ----

TALKWELL_API void AecResAdjust2(AudioAecState* state, int64_t* res_echo, const int64_t* far_power,
                                const int64_t* predicted);
// 1, or 2 with a loud echo; Q15
TALKWELL_API int32_t AecResAdjustSer(const AudioAecState* state);
TALKWELL_API void AecErlTh2(AudioAecState* state, const int64_t* far_power);
TALKWELL_API void AecErlThAfla2(AudioAecState* state, const int64_t* far_power);  // the band above 3.6 kHz
// Changes factors that are all 1.
TALKWELL_API void AecResAdjustRatio2(AudioAecState* state, int32_t* factors, int16_t q, int32_t base_q15);
TALKWELL_API void AecResAdjustAlfa(const AudioAecState* state, int32_t* factors_q28);
// Bins resLimitA to resLimitB get hfErlGain * c * b (resLimitC 1; b in Q15) or * c * 2^b (0), at most 1.
TALKWELL_API void AecClcAfla(const AudioAecState* state, int32_t* factors, int16_t q, int32_t b, int32_t c_q15);

}  // extern "C"

namespace aec_fixed {

constexpr int kErlRoughlyKnownFrames = 11;
constexpr int kErlKnownFrames = 21;

// Echo alone, in the middle of a loud word.
bool echo_is_measurable(const AudioAecState& state);
// The first `bins` of the estimate, as far as the error resembles the echo estimate.
void weigh_by_coherence(const AudioAecState& state, int64_t* res_echo, int bins);

}  // namespace aec_fixed
