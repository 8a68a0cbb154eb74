// The fixed-point kernels of the hands-free noise reducer by their exported names.
// The element-wise ones work on pairs: the last element of an odd count stays as it is.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

extern "C" {

TALKWELL_API void Zelvo_MMHF_Sigmoid_HIFI(int32_t* out_q31, const int32_t* x_q16, int32_t n);           // 1 / (1 + e^x)
TALKWELL_API void Zelvo_MMHF_10Log10_HIFI(const int64_t* x, int16_t q, int16_t* out_db_q8, int32_t n);  // all n
// Mean power of n bins, dB in Q8 relative to 2^14.
TALKWELL_API int16_t Zelvo_MMHF_Power_HIFI(const int32_t* bins, uint32_t n);
TALKWELL_API int16_t Zelvo_MMHF_Power_opt(const int64_t* powers, uint32_t n);
// e^x / noise * 2^(q + 15), x being the real parts of n complex values in Q16.
TALKWELL_API void Zelvo_MMHF_PrioriSNRCep_HIFI(const int32_t* x, int32_t n, int16_t q, const int64_t* noise,
                                               int32_t* out);
// {ln |bin|^2, 0} for each bin in Qq; returns the fraction bits of the results.
TALKWELL_API int32_t Zelvo_MMHF_VecPowLn_Q_HIFI(int32_t* out, const int32_t* bins, int16_t q, int32_t n);
TALKWELL_API void Zelvo_MMHF_L_exp10_i_vec(const int32_t* x_q15, int16_t* out_q15, int32_t n);  // 10^-|x|
TALKWELL_API void Zelvo_MMHF_L64_divide_vec(const int64_t* num, const int64_t* den, int32_t* out, int16_t q, int32_t n);
// In place; x holds n + 2 words, n up to 512.
TALKWELL_API void MMHF_Realfft(int32_t* x, int32_t n, int16_t q);
TALKWELL_API void MMHF_Realifft(int32_t* x, int32_t n, int16_t q);
TALKWELL_API int16_t MMHF_Realifft_opt(int32_t* x, int32_t n);  // returns the result's block exponent

// The smoothed levels that the hands-free noise reducer keeps between frames. It
// embeds this record in its state, sets the counts, flags and the microphone
// level before each call, and reads the levels after it.
struct MmhfLevels {
    int16_t frames;  // 1 in the first frame
    int16_t micLevelDbQ8;
    int16_t voicing[16];    // ring: 1 for a frame with a pitch
    int16_t oldestVoicing;  // its place
    int16_t hold;           // keeps floor and long-term level
    int32_t floorDbQ15;
    int32_t longTermDbQ15;
    int16_t quietFrames;  // 0 ... 15
    int16_t quiet;
    int16_t jumpFrames;  // in a row, with a level far above the usual one
    int32_t framesSinceHarmonics;
    int32_t speechFrames;  // 0 until the talker has been heard
    int32_t lowerDbQ15;
    int32_t upperDbQ15;
};
TALKWELL_API void Zelvo_MMHF_CalcSpecDb(MmhfLevels* levels, const int64_t* powers);  // 128 bins

}  // extern "C"
