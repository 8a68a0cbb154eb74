// Arithmetic on the bins of a spectrum, for all files of the canceller.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>

#include "algo/common/counters.h"
#include "algo/float_frame/idioms.h"
#include "talkwell/export.h"

namespace aec_float {

using namespace float_frame;

constexpr int kMaxFftLength = 1024;
constexpr int kMaxBins = kMaxFftLength / 2;  // without the one at half the rate

using Spectrum = std::array<float, kMaxFftLength + 2>;
using PerBin = std::array<float, kMaxBins>;
using PerBinWithTop = std::array<float, kMaxBins + 1>;

// Fused, unlike the car canceller's; so are the averages of powers.
inline float power_of(Bin a)
{
    return std::fma(a.re, a.re, a.im * a.im);
}

// One step of a recursive average; `memory` is the weight of the old value.
inline float smoothed(float old, float input, float memory)
{
    return faded(std::fma(memory, old - input, input));
}

// Of values[first] to values[last], in the same order on every processor; 0 for an empty band.
float band_sum(const float* values, int first, int last);
float band_mean(const float* values, int first, int last);

void scale_bins(float* spectrum, int first, int end, float factor);

}  // namespace aec_float

// Counts are of bins; below 1 nothing happens. `memory` is the weight of the old value.
extern "C" {

TALKWELL_API void AudioVqeAecPowerFloat(const float* spectrum, float* power, int16_t count);

// Averages of values.
TALKWELL_API void AecSmooth(const float* input, float* smooth, int16_t count, float memory);

// Averages of a spectrum's power; the last hands out the frame's own power too.
TALKWELL_API void AudioAecAutoCorrelationD(const float* spectrum, float* smooth, int32_t count, float memory);
TALKWELL_API void AecPowerSmooth(const float* spectrum, float* smooth, int16_t count, float memory);
TALKWELL_API decltype(AecPowerSmooth) AudioVqeAecCorrelation;
TALKWELL_API void AudioAecAutoCorrelation(const float* spectrum, float* power, float* smooth, int32_t count,
                                          float memory);

// The average of x·conj(y), and from it the squared coherence |cross|² / (power_x · power_y).
TALKWELL_API void AudioAecCrossCorrelation(const float* x, const float* y, float* cross, int16_t count, float memory);
TALKWELL_API decltype(AudioAecCrossCorrelation) AudioVqeAecCrossCorrelation;
TALKWELL_API void AecCrossCoh(float* coherence, const float* cross, const float* power_x, const float* power_y,
                              int16_t count);
TALKWELL_API decltype(AecCrossCoh) AudioVqeAecCrossCoh;

// Turns down each bin whose `power` is above `limit` to that limit, and multiplies all by `scale`.
TALKWELL_API void AudioVqeAecDivergeRistrict(float* spectrum, const float* power, const float* limit, int16_t count,
                                             float scale);

// The level of the bins first to last, dB re a sample of 1 under a window of that
// length. Silence and an empty band give -156.5.
TALKWELL_API float AecPow2dB(const float* power, int32_t first, int32_t last, int32_t window_length);

TALKWELL_API int16_t AudioVqeAecShortAbs(int16_t x);  // 32767 for -32768

// ---- For hosts: nothing in the library calls these ----

TALKWELL_API void AudioVqeAecClearFloat(float* values, int16_t count);
// An average with a memory for each value; with `one_memory` only memories[0] is read.
TALKWELL_API void AudioVqeAecSmoothFloat(const float* input, float* smooth, const float* memories, int16_t count,
                                         int16_t one_memory);
// Averages of a spectrum's power: two at once, and one with a memory for each bin.
TALKWELL_API void AudioAecAutoCorrelationB(const float* spectrum, float* power, float* smooth_a, float* smooth_b,
                                           int32_t count, float memory_a, float memory_b);
TALKWELL_API void AudioAecAutoCorrelationC(const float* spectrum, float* smooth, const float* memories, int32_t count);

}  // extern "C"
