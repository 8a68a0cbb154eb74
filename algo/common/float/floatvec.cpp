// Gain and level of whole frames; for hosts also smoothing in time and frequency,
// convolution and sorting.
#include <algorithm>
#include <cmath>
#include <utility>

#include "algo/common/fixed/fixmath.h"
#include "algo/common/float/float.h"
#include "algo/common/float/floatmath.h"

extern "C" {

void AudioVqeVoiceCommonDpgaOnFft(int16_t* x, uint32_t n, int16_t gain)
{
    for (uint32_t k = 0; k < n; k++) {
        x[k] = fix::sat16(fix::mul2_16(x[k], gain));
    }
}

// Rounded down to whole dB. A single 1 in a long frame lies below the -110 that
// stands for silence.
int16_t AudioVqeVoiceCommonCalcRMS(int32_t n, const int16_t* samples)
{
    constexpr int16_t kSilenceDb = -110;
    int64_t energy = 0;
    for (int32_t k = 0; k < n; k++) {
        energy += int32_t{samples[k]} * samples[k];
    }
    if (energy == 0) {
        return kSilenceDb;
    }
    const float amplitude_q15 = approx::log10(approx::root(static_cast<float>(energy))) * 32768.0f * 20.0f;
    const float count_q15 = approx::log10(static_cast<float>(n)) * 32768.0f * -10.0f;
    return static_cast<int16_t>(
        fix::to_int32(amplitude_q15 + count_q15 - static_cast<float>(fix::kLargestSampleDbQ15)) >> 15);
}

// ---- For hosts: nothing in the library calls these ----

// Row by row of the products, so that a row is vector code and each output still
// gathers its products in the order of x.
void AudioVqeVoiceCommonVecConvFLOAT(const float* x, int32_t nx, const float* h, int32_t nh, float* y, int32_t* ny)
{
    const int32_t n = nx + nh - 1;
    *ny = n;
    if (n > 0) {
        std::fill_n(y, n, 0.0f);
    }
    for (int32_t m = 0; m < nx; m++) {
        const float factor = x[m];
        float* row = y + m;
        for (int32_t i = 0; i < nh; i++) {
            row[i] = std::fma(factor, h[i], row[i]);
        }
    }
}

void AudioVqeVoiceCommonVecTimeSmoothFLOAT(const float* x, int32_t n, float* y, float alpha)
{
    const float fresh = 1.0f - alpha;
    for (int32_t k = 0; k < n; k++) {
        y[k] = std::fma(alpha, y[k], fresh * x[k]);
    }
}

// Bin 0 (the offset) keeps out of it. Bin 1 and the last one have a single
// neighbour and keep the other's share themselves.
void AudioVqeVoiceCommonVecFreqSmoothFLOAT(const float* x, int32_t n, float* y, float alpha)
{
    if (n < 3) {
        AudioVqeVoiceCommonVecCopyFloattoFloat(x, n, y);
        return;
    }
    const float side = (1.0f - alpha) * 0.5f;
    const float edge = (alpha + 1.0f) * 0.5f;
    y[0] = x[0];
    y[1] = std::fma(edge, x[1], side * x[2]);
    for (int32_t k = 2; k < n - 1; k++) {
        y[k] = std::fma(alpha, x[k], side * (x[k - 1] + x[k + 1]));
    }
    y[n - 1] = std::fma(edge, x[n - 1], side * x[n - 2]);
}

// Neighbours change places until all are in order; equal values keep theirs.
void AudioVqeVoiceCommonVecQsort(float* x, int16_t n, int16_t* index, int32_t descending)
{
    const auto exchange_if = [x, index](bool wrong, int32_t j) {
        if (wrong) {
            std::swap(x[j], x[j + 1]);
            std::swap(index[j], index[j + 1]);
        }
    };
    for (int32_t i = 0; i < n - 1; i++) {
        if (descending != 0) {
            for (int32_t j = n - 2; j >= i; j--) {
                exchange_if(x[j + 1] > x[j], j);
            }
        } else {
            for (int32_t j = 0; j < n - 1 - i; j++) {
                exchange_if(x[j] > x[j + 1], j);
            }
        }
    }
}

}  // extern "C"
