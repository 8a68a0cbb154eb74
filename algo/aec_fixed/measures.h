// What several stages measure on samples and spectra: levels, powers, cross spectra and
// coherences, and the transforms. arithmetic.h has the number formats.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

struct AudioAecState;

extern "C" {

// ---- Levels, dB in Q8. `exponent` is the number of fraction bits of the values. ----

// Of the mean square.
TALKWELL_API int16_t AecGetFrameDb(const int16_t* frame, int32_t length);
// Of the mean power of bins `first` to `last`, over the window's length.
TALKWELL_API int16_t AecPow2Db(const int64_t* power, int32_t exponent, int32_t first, int32_t last, int32_t window_len);
TALKWELL_API int16_t AecPow2DbScalar(const int64_t* power, int32_t exponent, int32_t window_len);
// The mean of the bins' levels, at 6 dB for each whole octave and 3 dB for the fraction of one.
TALKWELL_API int16_t AecNumMean2Db(const int32_t* values, int32_t exponent, int32_t first, int32_t last);

// ---- Averages over time. `alpha_q31` is the weight of the old value; powers are not negative. ----

TALKWELL_API void AecSmooth2(const int64_t* fresh, int64_t* average, int32_t alpha_q31, int32_t count);
// Each leaves the frame's own power in `power`.
TALKWELL_API void AecAutoCorrelation(const int32_t* spectrum, int64_t* power, int64_t* average, int32_t alpha_q31,
                                     int32_t bins);
// Of the stronger of two spectra in each bin, with 0.9.
TALKWELL_API void AecAutoCorrelation2(const int32_t* spectrum, const int32_t* other, int64_t* power, int64_t* average,
                                      int32_t bins);
// With 0.85 and 0.98.
TALKWELL_API void AecAutoCorrelationB(const int32_t* spectrum, int64_t* power, int64_t* fast, int64_t* slow,
                                      int32_t bins);
// With a weight of its own for each bin.
TALKWELL_API void AecAutoCorrelationc(const int32_t* spectrum, int64_t* average, const int16_t* alpha_q15,
                                      int32_t bins);
// Of x conj(y), as pairs (re, im).
TALKWELL_API void AecCrossCorrelation(const int32_t* x, const int32_t* y, int64_t* cross, int32_t alpha_q31,
                                      int32_t bins);

// |cross|^2 / (x_power y_power)
TALKWELL_API void AecCrossCoh2(int16_t* coherence_q15, const int64_t* cross, const int64_t* x_power,
                               const int64_t* y_power, int32_t bins);

// Brings each bin, whose power is `power`, down to the power `limit`. In place is fine.
TALKWELL_API void AecAdjustSignal(const AudioAecState* state, const int32_t* in, int32_t* out, const int64_t* power,
                                  const int64_t* limit);

// ---- Real transforms in place, on n + 2 words. `work` is not used. ----

// The result is the transform times 2^exponent.
TALKWELL_API void AecRealfft(int32_t* buffer, int32_t n, int16_t exponent, void* work);
TALKWELL_API void AecRealifft(int32_t* buffer, int32_t n, int16_t exponent, void* work);
// Chooses the exponent and returns it.
TALKWELL_API int16_t AecRealifftOpt(int32_t* buffer, int32_t n, void* work);

}  // extern "C"

namespace aec_fixed {

// Sets the negative samples of a spectrum's signal to 0, which makes harmonics as a
// loudspeaker or a throat does. Returns the bits by which the result is scaled up:
// 0 when `keep_scale` is set, else whatever keeps the most precision.
int rectify(int32_t* spectrum, int32_t fft_len, bool keep_scale);

}  // namespace aec_fixed

// ---- For hosts: nothing in the library calls these ----

using AecFourLevels = int16_t __attribute__((vector_size(8)));

extern "C" {

// One of the averages over time, for four levels at once.
TALKWELL_API AecFourLevels AecSmooth16X4AlphaQ31(int32_t alpha_q31, AecFourLevels old, AecFourLevels fresh);

// The same values as G_AUDIO_COMMON_TAB_INVQ30 and G_AUDIO_COMMON_POW2_TAB, which the stages use.
extern TALKWELL_API const std::array<int32_t, 128> G_AUDIO_AEC_GASINVQ30TAB;
extern TALKWELL_API const std::array<int32_t, 32> G_AUDIO_AEC_POW2_TAB;

}  // extern "C"
