// An adaptive filter in each bin of a spectrum, whose step size a Kalman rule sets: large
// while the taps are uncertain, small while the error is louder than the reference can
// explain. The echo canceller and the noise reducers all use it.
//
// Spectra are pairs of words (re, im). Taps are in Q28, a row of `bins` pairs for each
// tap, and `references` points at one spectrum for each tap.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

extern "C" {

// out = in - sum of tap * reference. `in` may be `out`.
TALKWELL_API void AudioCommonFiltering(const int32_t* in, const int32_t* const* references, const int32_t* taps_q28,
                                       int32_t* out, int32_t tap_count, int32_t bins);

// One step of adaptation.
//   taps_q28         may be null: then only the other values move
//   uncertainty_q31  for each bin; raised to 0.01 first
//   error_power      for each bin, the smoothed 2 |error|^2
//   error            what AudioCommonFiltering left
//   factor_q31       receives for each bin the share of the error that the new taps would leave;
//                    null saves that work
//   adapt            for each bin: not 0 moves taps and uncertainty, 0 moves the error power
//   force            not 0: all three move in every bin, and `adapt` is not read
TALKWELL_API void AudioCommonFilterKalman(int32_t* taps_q28, uint32_t* uncertainty_q31, int64_t* error_power,
                                          int32_t tap_count, const int32_t* const* references, const int32_t* error,
                                          int32_t* factor_q31, const int16_t* adapt, int32_t force, int32_t bins);

}  // extern "C"

namespace fixed_frame {

// One row of taps: tap += step * conj(reference) / 2^(shift + 1), rounded and clamped. Each bin has its own
// step, whose parts are above -2^31, and its own shift, 0 ... 63.
void move_taps(int32_t* taps, const int32_t* steps, const int32_t* shifts, const int32_t* reference, int32_t bins);

}  // namespace fixed_frame

// ---- For hosts: nothing in the library calls these ----

extern "C" {

// 2^(124 + in_exponent - out_exponent) / x, good to 30 bits and clamped. With 62 as
// `out_exponent`, that is the reciprocal in Q62 of a value with `in_exponent` fraction bits.
TALKWELL_API int64_t AudioCommonRecipf64(uint64_t x, int32_t in_exponent, int32_t out_exponent);

}  // extern "C"
