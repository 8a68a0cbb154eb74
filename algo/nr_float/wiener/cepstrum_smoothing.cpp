// The prior SNR below 4 kHz, found again from the cepstrum of the clean power. The
// lowest quefrencies (the envelope) and those of the pitch follow at once; all others
// hold the chance peaks that would sound as musical noise, and are smoothed heavily.
#include <algorithm>
#include <array>
#include <initializer_list>
#include <numeric>

#include "algo/nr_float/wiener/wiener_band.h"

using namespace pmwf;

namespace {

// Turns the clean power into a cepstrum, smooths that over time and transforms it back to a log
// spectrum, whose exponential divided by the noise is the prior SNR. The order of the steps
// matters: the cepstrum yields the pitch lag, the lag guides the choice of harmonics, and the
// harmonic mask decides how the cepstrum is treated. Two versions result, one plain and one with
// boosted peaks, and a frame with harmonics takes its lower bins from the boosted one. The band's
// `cepSmooth` carries the smoothing from frame to frame.
constexpr float kFineStructureSmoothing = 0.997f;
constexpr double kSurePitch = 0.9;      // probability
constexpr float kDbPerLn = 4.3429446f;  // 10 / ln 10
constexpr int kStalePitchWidth = 2;     // quefrencies below the lag

// No smoothing for the first quefrencies, then a ramp up to that of the fine structure.
template <size_t kLength>
constexpr std::array<float, kLength> smoothing_table(size_t unsmoothed, std::initializer_list<float> ramp)
{
    // The leading zeros are the part without smoothing. With 6 of them and a ramp of 9 values, the
    // heavy smoothing starts at quefrency 15.
    std::array<float, kLength> table = {};
    std::fill(std::ranges::copy(ramp, table.begin() + unsmoothed).out, table.end(), kFineStructureSmoothing);
    return table;
}

struct SmoothingWork {
    // Holds the cepstrum mirrored to twice its length, then its transform in place, which needs
    // two floats more than the real input.
    float smoothed[kMaxBins + 2];
    float boosted[kMaxBins + 2];
    float levelDb[kMaxBins / 2];
    float pitchProbability[kHarmLagRoom];
    float stages[kHarmWorkBytes / sizeof(float)];
};

}  // namespace

extern "C" {

constexpr std::array<float, 256> g_PMWF_ALPHA_CEP_512_FFT =
    smoothing_table<256>(6, {0.1f, 0.4f, 0.6f, 0.8f, 0.8f, 0.85f, 0.9f, 0.95f, 0.95f});
constexpr std::array<float, 512> g_PMWF_ALPHA_CEP_1024_FFT =
    smoothing_table<512>(11, {0.05f, 0.1f, 0.25f, 0.4f, 0.5f, 0.6f, 0.7f, 0.8f, 0.8f, 0.8f, 0.825f, 0.85f, 0.875f, 0.9f,
                              0.925f, 0.95f, 0.95f, 0.95f, 0.95f});

void AudioPmwfTempCespSmooth(PmwfBandState* band, const float* clean_power, const float* noise, float* prior_snr,
                             void* work)
{
    auto& own = *static_cast<SmoothingWork*>(work);
    AudioPmwfSpec2CepSpectrum(band, clean_power, band->cepBuffer, own.stages);
    AudioVoiceHarmPitchEstimation(&band->harmTcs, band->cepBuffer, &band->tcsLag, own.pitchProbability);
    AudioPmwfSpecTo10Log10Spectrum(band, clean_power, own.levelDb);
    AudioVoiceHarmonicsSelection(&band->harmTcs, band->tcsLag, band->cepBins, band->harmThreshold, own.levelDb,
                                 band->harmTcs.harmonicMask, own.stages);
    const int32_t harmonic_bins =
        AudioVoiceCeptrumJudge(band, band->cepBuffer, own.smoothed, own.boosted, own.pitchProbability);
    AudioVoiceCepstrumToLogSpectrum(band, own.smoothed, band->cepBins);
    if (harmonic_bins >= 1) {
        AudioVoiceCepstrumHarmEnhance(band, own.smoothed, own.boosted, band->cepBins);
    }
    AudioPmwfTCSOutCal(band, own.smoothed, prior_snr, nullptr, noise);
}

void AudioPmwfSpec2CepSpectrum(PmwfBandState* band, const float* clean_power, float* cepstrum, float* scratch)
{
    real_cepstrum(clean_power, 0.0f, cepstrum, band->halfFft, scratch);
}

void AudioPmwfSpecTo10Log10Spectrum(const PmwfBandState* band, const float* clean_power, float* level_db)
{
    const int bins = band->cepBins;
    for (int k = 0; k < bins; ++k) {
        level_db[k] = kDbPerLn * approx::log(clean_power[k]);
    }
}

int32_t AudioVoiceCeptrumJudge(PmwfBandState* band, const float* cepstrum, float* smoothed, float* boosted,
                               const float* pitch_probability)
{
    const int length = band->cepBins;
    const float* const smoothing =
        band->fftLength == 512 ? g_PMWF_ALPHA_CEP_512_FFT.data() : g_PMWF_ALPHA_CEP_1024_FFT.data();
    float* const memory = band->cepSmooth;
    for (int q = 0; q < length; ++q) {
        memory[q] = smoothing[q] * memory[q] + (1.0f - smoothing[q]) * cepstrum[q];
    }
    const int8_t* const mask = band->harmTcs.harmonicMask;
    const int32_t harmonic_bins = std::accumulate(mask, mask + length, 0);
    if (harmonic_bins <= 0) {
        // Without harmonics the last pitch has ended. At a factor of 0.997 its peak would take
        // some 231 frames to halve, so it is erased, for a lag of 50 at quefrencies 48 to 50. This
        // comes before the copies, so that the present frame profits too.
        std::fill(memory + std::max(band->tcsLag - kStalePitchWidth, 0), memory + band->tcsLag + 1, 0.0f);
    }

    std::copy_n(memory, length, smoothed);
    std::copy_n(memory, length, boosted);
    const int first_pitch = band->cepMinLag - 1;
    for (int q = first_pitch; q < length; ++q) {
        // The test against `cepMaxLag` comes first because it also bounds the read of the
        // probabilities, which start at `cepMinLag - 1`. Peaks pass into the outputs alone:
        // `cepSmooth` takes in just 0.3 % of them, so they leave no long trail.
        const bool is_pitch = q < band->cepMaxLag && pitch_probability[q - first_pitch] > kSurePitch;
        if (is_pitch || cepstrum[q] > band->cepKeepThreshold) {
            smoothed[q] = cepstrum[q];
            boosted[q] = band->cepBoost * cepstrum[q];
        }
    }
    return harmonic_bins;
}

void AudioVoiceCepstrumToLogSpectrum(PmwfBandState* band, float* cepstrum, int32_t length)
{
    // Mirroring makes the sequence even, so its transform is real and the real parts suffice.
    // Packing them in place works because each block is read at 2k, ahead of the values written at
    // k.
    cepstrum[length] = 0.0f;
    std::reverse_copy(cepstrum + 1, cepstrum + length, cepstrum + length + 1);
    AudioVqeVoiceFloatFftR2cFloat32Neon(cepstrum, cepstrum, &band->halfFft, nullptr);
    for (int k = 0; k < length; k += 4) {
        store4(cepstrum + k, load_complex4(cepstrum + 2 * k).re);
    }
}

void AudioVoiceCepstrumHarmEnhance(PmwfBandState* band, float* log_spectrum, float* cepstrum, int32_t length)
{
    AudioVoiceCepstrumToLogSpectrum(band, cepstrum, length);
    // Must follow the transform of the plain cepstrum, whose lower half it replaces. The upper
    // half stays without boost.
    std::copy_n(cepstrum, length / 2, log_spectrum);
}

void AudioPmwfTCSOutCal(const PmwfBandState* band, const float* log_spectrum, float* prior_snr, const void*,
                        const float* noise)
{
    const int first_speech_bin = band->fftLength / 128;  // 125 Hz
    // No speech is expected down here, so a prior SNR of 0 is set. The count is 4 or 8 bins for
    // FFT 512 or 1024, which keeps the blocks of four below aligned to it.
    std::fill_n(prior_snr, first_speech_bin, 0.0f);
    for (int k = first_speech_bin; k < band->cepBins; k += 4) {
        store4(prior_snr + k, divide4(pmwf::exp(load4(log_spectrum + k)), load4(noise + k)));
    }
}

}  // extern "C"
