/*
 * Turns spectra, stored as real and imaginary parts in turn, into powers, cross spectra,
 * coherences and levels, bin by bin. Nothing is remembered here: the smoothed arrays belong to the
 * caller, are updated in place and must come back with the next frame. For a coherence, the powers
 * of both signals and their cross spectrum are smoothed first, and AecCrossCoh then divides them.
 */
#include "algo/aec_float/bins.h"

#include <algorithm>
#include <cstdlib>

#include "algo/common/alias.h"
#include "algo/common/float/floatmath.h"

using namespace aec_float;

// `last` is included. Bins 0 to 9 are added as 0-3 and 4-7 in four lanes, then 8 and 9 singly; an
// empty band gives 0. The lanes change the order of adding, so the last bits can differ from a
// plain loop.
float aec_float::band_sum(const float* values, int first, int last)
{
    FloatX4 sums = {};
    int k = first;
    for (; k + 3 <= last; k += 4) {
        sums += load4(values + k);
    }
    float sum = sum_lanes(sums);
    for (; k <= last; ++k) {
        sum += values[k];
    }
    return sum;
}

// Without the check an empty band with last = first - 1 would divide by zero.
float aec_float::band_mean(const float* values, int first, int last)
{
    return last < first ? 0.0f : band_sum(values, first, last) / static_cast<float>(last - first + 1);
}

// Unlike the bands above, `end` is not included. Bin k takes up the floats 2k and 2k + 1.
void aec_float::scale_bins(float* spectrum, int first, int end, float factor)
{
    for (int i = 2 * first; i < 2 * end; ++i) {
        spectrum[i] *= factor;
    }
}

void AudioVqeAecPowerFloat(const float* spectrum, float* power, int16_t count)
{
    for (int k = 0; k < count; ++k) {
        power[k] = power_of(bin_at(spectrum, k));
    }
}

void AecSmooth(const float* input, float* smooth, int16_t count, float memory)
{
    for (int k = 0; k < count; ++k) {
        smooth[k] = smoothed(smooth[k], input[k], memory);
    }
}

void AudioAecAutoCorrelationD(const float* spectrum, float* smooth, int32_t count, float memory)
{
    for (int k = 0; k < count; ++k) {
        smooth[k] = smoothed(smooth[k], power_of(bin_at(spectrum, k)), memory);
    }
}

void AecPowerSmooth(const float* spectrum, float* smooth, int16_t count, float memory)
{
    AudioAecAutoCorrelationD(spectrum, smooth, count, memory);
}
TALKWELL_ALIAS(AudioVqeAecCorrelation, AecPowerSmooth);

void AudioAecAutoCorrelation(const float* spectrum, float* power, float* smooth, int32_t count, float memory)
{
    for (int k = 0; k < count; ++k) {
        const float now = power_of(bin_at(spectrum, k));
        power[k] = now;
        smooth[k] = smoothed(smooth[k], now, memory);
    }
}

// The real and imaginary parts are smoothed separately, so a steady phase between x and y builds
// up while a changing one averages out. That is what makes the coherence tell them apart.
void AudioAecCrossCorrelation(const float* x, const float* y, float* cross, int16_t count, float memory)
{
    for (int k = 0; k < count; ++k) {
        const Bin now = times_conjugate(bin_at(x, k), bin_at(y, k));
        const Bin old = bin_at(cross, k);
        set_bin(cross, k, {smoothed(old.re, now.re, memory), smoothed(old.im, now.im, memory)});
    }
}
TALKWELL_ALIAS(AudioVqeAecCrossCorrelation, AudioAecCrossCorrelation);

// Stays within 0 to 1, apart from rounding, only if cross and both powers were smoothed with the
// same memory over the same frames. A single unsmoothed frame gives 1 whatever the signals. The
// lower bound keeps silent bins from dividing by zero.
void AecCrossCoh(float* coherence, const float* cross, const float* power_x, const float* power_y, int16_t count)
{
    for (int k = 0; k < count; ++k) {
        coherence[k] = power_of(bin_at(cross, k)) / at_least(power_x[k] * power_y[k], kTiny);
    }
}
TALKWELL_ALIAS(AudioVqeAecCrossCoh, AecCrossCoh);

void AudioVqeAecDivergeRistrict(float* spectrum, const float* power, const float* limit, int16_t count, float scale)
{
    for (int k = 0; k < count; ++k) {
        // The root turns a ratio of powers into a gain: power 4 with limit 1 gives 0.5, which
        // brings the power down to 1. A bin below its limit is never raised, only scaled.
        const float gain = at_most(std::sqrt(at_least(limit[k], kTiny) / at_least(power[k], kTiny)), 1.0f);
        set_bin(spectrum, k, scale * gain * bin_at(spectrum, k));
    }
}

float AecPow2dB(const float* power, int32_t first, int32_t last, int32_t window_length)
{
    constexpr double kLog10OfE = 0.434294481903252;
    const float window_energy = 0.5f * static_cast<float>(window_length);
    const float mean = at_least(band_mean(power, first, last) / window_energy, kTiny);
    // The logarithm is natural, so log10(e) converts it before the factor 10 for power. Only one
    // of the four equal lanes is used. The bound on the mean keeps silence from reaching log(0).
    return static_cast<float>(log4(splat4(mean))[0] * kLog10OfE * 10.0);
}

int16_t AudioVqeAecShortAbs(int16_t x)
{
    // -32768 has no positive partner in 16 bits, so it is negated as an int and held at 32767.
    return static_cast<int16_t>(std::min(std::abs(int{x}), INT16_MAX));
}

// ---- For hosts: nothing in the library calls these ----

void AudioVqeAecClearFloat(float* values, int16_t count)
{
    std::fill_n(values, count, 0.0f);
}

void AudioVqeAecSmoothFloat(const float* input, float* smooth, const float* memories, int16_t count, int16_t one_memory)
{
    for (int k = 0; k < count; ++k) {
        // With one_memory set only memories[0] is read, so a single value is enough.
        smooth[k] = blended(smooth[k], input[k], memories[one_memory != 0 ? 0 : k]);
    }
}

void AudioAecAutoCorrelationB(const float* spectrum, float* power, float* smooth_a, float* smooth_b, int32_t count,
                              float memory_a, float memory_b)
{
    // Two smoothings of the same frame, each with its own memory. The second call works the power
    // out again from the spectrum, so no output may overlap it.
    AudioAecAutoCorrelation(spectrum, power, smooth_a, count, memory_a);
    AudioAecAutoCorrelationD(spectrum, smooth_b, count, memory_b);
}

void AudioAecAutoCorrelationC(const float* spectrum, float* smooth, const float* memories, int32_t count)
{
    for (int k = 0; k < count; ++k) {
        smooth[k] = smoothed(smooth[k], power_of(bin_at(spectrum, k)), memories[k]);
    }
}
