// Turns each bin down by its share of residual echo.
//
//   wiener.cpp     the ratio xi of near talker to residual echo, and the gain xi / (1 + xi)
//   cepstrum.cpp   the same ratio from a spectrum that is steadied over time
//   decisions.cpp  opens or closes whole bands and frames, and applies the gains
//
// Ratios are Q15 in 32 bits, and often far above 1.
#pragma once

#include <cstdint>

#include "algo/aec_fixed/arithmetic.h"
#include "talkwell/export.h"

struct AudioAecState;

constexpr int kAecLowCepstrum = 128;

// A smoothed cepstrum's format.
struct AecCepstrumScale {
    int16_t q;     // fraction bits
    int16_t head;  // bits that its largest value leaves free
};

struct AecPostFilterState {
    // ---- Constants ----
    int32_t ddAlpha;        // the weight of the last frame's output in xi, Q31
    int32_t xiMin;          // Q15
    int16_t postGainMin;    // Q15
    int16_t cepLowCount;    // the cepstrum below this is the envelope
    int32_t cepPeakThresh;  // Q16: a higher value beyond the envelope is the pitch
    int32_t cepPeakShift;   // bits by which that is emphasised

    int64_t* ddPrevPow;                  // the last frame's output after the first gain
    int32_t cepSmooth[kAecLowCepstrum];  // of the bins up to 4 kHz
    AecCepstrumScale cepSmoothScale;
    int32_t* cepSmoothWb;  // of all 256 bins
    AecCepstrumScale cepSmoothWbScale;
    int16_t* hnlmGain;  // see AudioAecTuning

    // ---- Have the filters had time to settle? Counts are frames. ----
    int16_t farActiveCount;
    int16_t cohHighCount;
    int16_t cohHighLatch;    // flag: the echo has once been clearly heard
    int8_t postHoldCount;    // after a change of microphone
    int16_t noiseHoldCount;  // after the first time that one was blocked
    int16_t noiseHoldOn;     // flag: that has happened

    // ---- The window in which a test tone passes ----
    int16_t dtWindowOn;  // flag: it opens with the far end's next sound
    int16_t dtFarCount;  // its frames with and without the far end
    int16_t dtQuietCount;
    int16_t dtFlag;  // it is open

    // ---- The result ----
    int64_t lowBandPowSmooth;  // without fraction bits
    int16_t postGainAvg;       // of all bins
    int16_t meanPostGain;      // of the top kHz
};

extern "C" {

// From the frame's `error`, which is used up, and `weighted` to the output in `weighted`.
TALKWELL_API void AecPostFilter2(AudioAecState* state, void* work, const int64_t* res_echo, int16_t pitch_lag);

// ---- Ratios. `speech` is the near talker's spectrum as far as it is known. ----

TALKWELL_API void AecDecisionDirected2(const AudioAecState* state, int32_t* xi_q15, const int32_t* error,
                                       const int64_t* res_echo, const int64_t* previous_power);
TALKWELL_API void AecGainCalculation2(const AudioAecState* state, const int32_t* xi_q15, int16_t* gain_q15);
// Brings back harmonics that the first gain has removed. `work` holds a spectrum.
TALKWELL_API void AecHarmonicRestore2(const AudioAecState* state, void* work, int32_t* xi_q15, const int32_t* speech,
                                      const int64_t* res_echo);
// `work` holds aec_fixed::kCepstrumWorkWords words.
TALKWELL_API void AecCepstralPrioriSnrOrsa2(AudioAecState* state, void* work, int32_t* xi_q15, const int32_t* speech,
                                            const int64_t* res_echo);
// e^x / res_echo, x being the real parts of `count` bins in Q16. `exponent`: the fraction bits of res_echo.
TALKWELL_API void AecPrioriSnrCep(const int32_t* log_power_q16, int32_t count, int16_t exponent,
                                  const int64_t* res_echo, int32_t* xi_q15);

// How much of each cepstral value is kept from frame to frame, Q31; the last serves all the rest.
extern TALKWELL_API const int32_t G_AUDIO_AEC_CEP_FIX[16];

// ---- Decisions ----

TALKWELL_API void AecHnlmGain(AudioAecState* state);
// 1 while the filters can't be trusted yet.
TALKWELL_API int16_t AecPostGetEcho(AudioAecState* state);
// Where the gains below have closed, closes those above.
TALKWELL_API void AecHighFreqProc2(int16_t* gain_q15, int16_t echo_flag, int32_t bins);
// Counts the test tone's window, and returns its frames so far; 0 while it is not open.
TALKWELL_API int16_t AecDtRealPro(AudioAecState* state);
TALKWELL_API void AecDtdtcPro(AudioAecState* state, int16_t* gain_q15);
// That window, then all gains 1 without echo, and 0 with nothing but echo.
TALKWELL_API void AecPostCalcGain(AudioAecState* state, int16_t* gain_q15);
// 1 when some part of the low band is clearly the near talker's.
TALKWELL_API int16_t AecPostGetTest(const AudioAecState* state);
// Squares the gains, and returns how many groups of four bins are spared.
TALKWELL_API int16_t AecPostGetFrq(const AudioAecState* state, int16_t near_talk, int16_t* gain_q15);
TALKWELL_API void AecPostMultGain(AudioAecState* state, int16_t* gain_q15, int32_t* spectrum);

}  // extern "C"

namespace aec_fixed {

constexpr int kCepstrumWorkWords = kSpectrumWords + 2 * (2 * kAecLowCepstrum + 2);

// out = gain * in, from bin `first` to before `end`. In place is fine.
inline void apply_gains(const int16_t* gain_q15, const int32_t* in, int32_t* out, int first, int end)
{
    for (int k = first; k < end; ++k) {
        scale_bin_q15(in + 2 * k, gain_q15[k], out + 2 * k);
    }
}

}  // namespace aec_fixed

// ---- For hosts: nothing in the library calls these ----

extern "C" {

// Writes AecHnlmGain's multiplier for each bin, Q15, to the frame's `input`: at least 184 of them.
TALKWELL_API void AecHnlmGainUpValue(const AudioAecState* state);

}  // extern "C"
