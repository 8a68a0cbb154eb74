// Turns a stepped gain curve into a smooth response, and lays responses on a spectrum.
//
//   square roots of the gains --> impulse response --> Kaiser window of 10 ms --> |H|^2
//
// The response has no phase, and it is short enough that a block filtered in its spectrum hardly wraps
// around. The price is width: a step in the curve becomes a slope of about 400 Hz.
//
// A spectrum is N/2 + 1 bins (re, im), 31.25 Hz apart at every rate, times 2^exponent.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

extern "C" {

// The rising half of the window with its peak, Q14.
extern TALKWELL_API const std::array<int16_t, 40> Zelvo_EQ_FIR_swin_8k;
extern TALKWELL_API const std::array<int16_t, 80> Zelvo_EQ_FIR_swin_16k;
extern TALKWELL_API const std::array<int16_t, 160> Zelvo_EQ_FIR_swin_32k;

//   out        N/2 + 1 amplitude gains in Qq
//   gains_q24  N/2 + 1 SQUARE ROOTS of the wanted amplitude gains
//   rate       8000, 16000, else 32000 Hz
//   tap_shift  0; 1 and 2 halve and quarter the window
//   work       2N + 4 words; it may be `out`, and may begin at or inside the gains
TALKWELL_API int32_t Zelvo_DEQ_Init_Coe_FFT_common(int16_t* out, const int32_t* gains_q24, int32_t rate, int32_t q,
                                                   int16_t tap_shift, int32_t* work);
// The finest format of a response that reaches this gain.
TALKWELL_API int32_t Zelvo_EQ_GetQ_Coe(int32_t largest_gain_db);
// The square root of the amplitude gain of value / 2^q dB, Q24.
TALKWELL_API int32_t Zelvo_EQ_FIR_get_gain(int32_t value, int32_t q);
// Such roots for each bin up to the last band's upper edge, with one more gain between two frequencies.
TALKWELL_API void Zelvo_DEQ_FreqPnt_Gain_Sqrt(int32_t* out_q24, const int8_t* gains_db, const int32_t* edges_hz,
                                              int32_t bands, int32_t range_low_hz, int32_t range_high_hz,
                                              int32_t range_gain_db);

// Both clamp. The first takes the response as Q15 and leaves the difference to the caller's exponent.
TALKWELL_API void Zelvo_DEQ_FIR_Filter(int32_t* spectrum, const int16_t* response, int32_t bins);
TALKWELL_API void Zelvo_DEQ_FIR_Filter_Q(int32_t* spectrum, const int16_t* response, int32_t q, int32_t bins);

// The power of some bins for each of a block's `samples`; 2^24 is a sine at full scale. It clamps about
// 5 dB below that. The last argument isn't read.
TALKWELL_API int32_t Zelvo_EQ_FIR_get_POWER(const int32_t* spectrum, int32_t exponent, int32_t fft_length, int32_t bins,
                                            int32_t samples, const void* unused);

}  // extern "C"
