// The covariances of the two microphones, and the Wiener filter Φy⁻¹(Φy − noise).
#include <algorithm>
#include <cstring>

#include "algo/nr_float/wiener/two_mic.h"

using namespace pmwf;

namespace {

// A covariance has no negative eigenvalue, so with this loading its determinant is at least 1 in
// exact arithmetic, even for silence or for two identical microphones.
constexpr double kDiagonalLoading = 1.0;  // power

// What is kept of a noise covariance in each frame, and what is taken of the sum of
// the eight frames.
struct Smoothing {
    // The shares belong together: oldShare + kSlots · sumShare = 1, as in 0.2 + 8 · 0.1. Steady
    // noise at full weight therefore settles at its own covariance. If one share changes, the
    // other must follow.
    float oldShare;
    float sumShare;
};
constexpr Smoothing kFastNoise = {0.2f, 0.1f};
constexpr Smoothing kSlowNoise = {0.99f, 0.00125f};
constexpr Smoothing kFilterNoise = {0.95f, 0.00625f};
constexpr float kFramesForFastNoise = 3.0f;  // without speech, of the eight

// Returns the sum of the weights.
inline FloatX4 sum_noise_frames(const PmwfBandState& band, const float (*presence)[kBinRoom], int bin, TermsX4& result)
{
    TermsX4 sums = {};
    FloatX4 weight_sum = {};
    for (int slot = 0; slot < kSlots; ++slot) {
        // In a zeroed ring every slot counts as free of speech. A new band thus starts with a
        // weight sum of 8, although its empty covariance slots add nothing.
        const FloatX4 weight = 1.0f - load4(presence[slot] + bin);
        weight_sum += weight;
        for (int term = 0; term < kTerms; ++term) {
            sums.terms[term] = fma4(weight, load4(band.covRing[term][slot] + bin), sums.terms[term]);
        }
    }
    result = sums;
    return weight_sum;
}

// The stored coefficients are conjugated already, so this is the plain complex sum w0·x0 + w1·x1.
void apply_filter(const PmwfBandState& band, const float* mic0, const float* mic1, float* out)
{
    for (int k = 0; k < band.bins(); k += 4) {
        const ComplexX4 x0 = load_complex4(mic0 + 2 * k);
        const ComplexX4 x1 = load_complex4(mic1 + 2 * k);
        const ComplexX4 w0 = {load4(band.wfFilter[kW0Re] + k), load4(band.wfFilter[kW0Im] + k)};
        const ComplexX4 w1 = {load4(band.wfFilter[kW1Re] + k), load4(band.wfFilter[kW1Im] + k)};
        store_complex4(out + 2 * k, {w0.re * x0.re - w0.im * x0.im + (w1.re * x1.re - w1.im * x1.im),
                                     w0.re * x0.im + w0.im * x0.re + (w1.re * x1.im + w1.im * x1.re)});
    }
}

}  // namespace

extern "C" {

void AudioVoicePmwfDualMicProcess(PmwfBandState* band, const float* mic0, const float* mic1, float* out, void* scratch)
{
    const int bins = band->bins();
    // With one microphone, mic1 is not read, and the covariances and the scratch stay as they are.
    if (band->micsUsed < 2) {
        std::copy_n(mic0, 2 * bins, out);
        return;
    }
    AudioVoicePmwfWFNRprocess(band, mic0, mic1, out, scratch);

    // Φy is no longer needed once the filter has run, so its place in the scratch is reused for
    // two power spectra. `out` must not be the buffer of mic0, which is read again here after
    // `out` was written.
    float* const power = static_cast<float*>(scratch);
    float* const filtered_power = power + bins;
    AudioPmwfCalPow(mic0, 0, power, bins);
    AudioPmwfCalPow(out, 0, filtered_power, bins);
    for (int k = 0; k < bins; ++k) {
        // A filtered power of 25 against 100 at microphone 0 gives √0.25 = 0.5. The bin keeps the
        // phase of mic0 and can't become louder than it was.
        const float gain = gain_between(filtered_power[k], power[k]);
        out[2 * k] = gain * mic0[2 * k];
        out[2 * k + 1] = gain * mic0[2 * k + 1];
    }
}

// The order is fixed: the presence stage takes Φy and writes the slot of sppRingWf that the filter
// stage then reads. Φy must last until the filter is made, so the presence stage gets the scratch
// behind it.
void AudioVoicePmwfWFNRprocess(PmwfBandState* band, const float* mic0, const float* mic1, float* out, void* scratch)
{
    auto* const noisy = static_cast<Covariance*>(scratch);
    ZelvoNoiseYcovarianceEstimator(band, mic0, mic1, noisy);
    AudioVoicePmwfMCSPPEstimator(band, noisy, mic0, mic1, noisy + 1);
    ZelvoPmwfWienerfilterEstimator(band, noisy);
    apply_filter(*band, mic0, mic1, out);
}

[[gnu::flatten]] void ZelvoNoiseYcovarianceEstimator(PmwfBandState* band, const float* mic0, const float* mic1,
                                                     Covariance* noisy)
{
    ZelvoNoiseYcovCal(band, mic0, mic1);
    for (int k = 0; k < band->bins(); k += 4) {
        TermsX4 weighted;
        TermsX4 plain;
        FloatX4 weight_sum;
        ZelvoNoiseCovCal(band, k, &weighted, &plain, &weight_sum);
        ZelvoNoiseYCovarianceCal(noisy, k, &plain);
        ZelvoNoiceCovSmoothcal(band, k, &weighted, weight_sum);
    }
}

void ZelvoNoiseYcovCal(PmwfBandState* band, const float* mic0, const float* mic1)
{
    // The slot is overwritten, not added to, and frameSlot is not advanced here.
    const int slot = band->frameSlot;
    for (int k = 0; k < band->bins(); k += 4) {
        const ComplexX4 x0 = load_complex4(mic0 + 2 * k);
        const ComplexX4 x1 = load_complex4(mic1 + 2 * k);
        store4(band->covRing[k00][slot] + k, x0.re * x0.re + x0.im * x0.im);
        // For x0 = 1 + 2i and x1 = 3 + 4i, element 01 becomes 11 + 2i. Element 10 is its conjugate
        // and is not stored.
        store4(band->covRing[k01Re][slot] + k, x0.re * x1.re + x0.im * x1.im);
        store4(band->covRing[k01Im][slot] + k, x0.im * x1.re - x0.re * x1.im);
        store4(band->covRing[k11][slot] + k, x1.re * x1.re + x1.im * x1.im);
    }
}

void ZelvoNoiseCovCal(const PmwfBandState* band, int32_t first_bin, TermsX4* weighted, TermsX4* plain,
                      FloatX4* weight_sum)
{
    *weight_sum = sum_noise_frames(*band, band->sppRingDsa, first_bin, *weighted);
    for (int term = 0; term < kTerms; ++term) {
        FloatX4 sum = {};
        for (int slot = 0; slot < kSlots; ++slot) {
            sum += load4(band->covRing[term][slot] + first_bin);
        }
        plain->terms[term] = sum;
    }
}

void ZelvoNoiseYCovarianceCal(Covariance* noisy, int32_t first_bin, const TermsX4* plain)
{
    for (int term = 0; term < kTerms; ++term) {
        const double loading = term == k00 || term == k11 ? kDiagonalLoading : 0.0;
        // The divisor stays 8 while the ring fills: a first frame of power 800 gives a mean of
        // 100, and 101 with the loading.
        const DoubleX4 mean = widen(plain->terms[term]) * (1.0 / kSlots) + loading;
        std::memcpy(noisy->terms[term] + first_bin, &mean, sizeof(mean));
    }
}

void ZelvoNoiceCovSmoothcal(PmwfBandState* band, int32_t first_bin, const TermsX4* weighted, FloatX4 weight_sum)
{
    // Each bin chooses for itself, and a sum of exactly 3 is still slow. From noise 100, eight
    // speechless frames of 200 lead to 0.2 · 100 + 0.1 · 1600 = 180. With a weight sum of 2 they
    // lead to 0.99 · 100 + 0.00125 · 400 = 99.5.
    const IntX4 fast = weight_sum > kFramesForFastNoise;
    const FloatX4 old_share = select4(fast, splat4(kFastNoise.oldShare), splat4(kSlowNoise.oldShare));
    const FloatX4 sum_share = select4(fast, splat4(kFastNoise.sumShare), splat4(kSlowNoise.sumShare));
    for (int term = 0; term < kTerms; ++term) {
        float* const noise = band->noiseCov[term] + first_bin;
        store4(noise, old_share * load4(noise) + sum_share * weighted->terms[term]);
    }
}

[[gnu::flatten]] void ZelvoPmwfWienerfilterEstimator(PmwfBandState* band, const Covariance* noisy)
{
    for (int k = 0; k < band->bins(); k += 4) {
        TermsX4 weighted;
        ZelvoPmwfWFUpdateCovNoiseCal(band, k, &weighted);
        ZelvoPmwfWFNoiseMatrixSmooth(band, k, &weighted);
        ZelvoPmwfWFUpdateCal(band, k, noisy);
    }
}

void ZelvoPmwfWFUpdateCovNoiseCal(const PmwfBandState* band, int32_t first_bin, TermsX4* weighted)
{
    sum_noise_frames(*band, band->sppRingWf, first_bin, *weighted);
}

void ZelvoPmwfWFNoiseMatrixSmooth(PmwfBandState* band, int32_t first_bin, const TermsX4* weighted)
{
    for (int term = 0; term < kTerms; ++term) {
        float* const noise = band->wfNoiseCov[term] + first_bin;
        // The sum is not divided by its weights, so speech lets the estimate sink: by 5 % a frame
        // when all eight slots have presence 1.
        store4(noise, kFilterNoise.oldShare * load4(noise) + kFilterNoise.sumShare * weighted->terms[term]);
    }
}

// The conjugate of the first column of Φy⁻¹ S, S being the speech's covariance.
void ZelvoPmwfWFUpdateCal(PmwfBandState* band, int32_t first_bin, const Covariance* noisy)
{
    const MatrixX4 y = load_matrix(*noisy, first_bin);
    const MatrixX4 noise = load_matrix(band->wfNoiseCov, first_bin);
    const DoubleX4 h = inverse_determinant(y);
    // The first column of S is enough, so the noise's m11 has no part in it. Noise equal to Φy
    // makes all coefficients 0. Noise of 0 gives w0 = 1 and w1 = 0, which passes microphone 0
    // unchanged.
    const DoubleX4 s00 = y.m00 - noise.m00;
    const DoubleX4 s01_re = y.m01Re - noise.m01Re;
    const DoubleX4 s01_im = y.m01Im - noise.m01Im;
    store4(band->wfFilter[kW0Re] + first_bin, narrow(h * (y.m11 * s00 - y.m01Re * s01_re - y.m01Im * s01_im)));
    store4(band->wfFilter[kW0Im] + first_bin, narrow(h * (y.m01Im * s01_re - y.m01Re * s01_im)));
    store4(band->wfFilter[kW1Re] + first_bin, narrow(h * (y.m00 * s01_re - y.m01Re * s00)));
    store4(band->wfFilter[kW1Im] + first_bin, narrow(h * (y.m00 * s01_im - y.m01Im * s00)));
}

}  // extern "C"
