// The cepstrum is the transform of a logarithmic spectrum: the envelope lies in its first
// few values (quefrencies), a voice's harmonics make one peak at the pitch period, and the
// rest is chance. Averaging only that rest over time steadies a spectrum without blurring speech.
#include <algorithm>

#include "algo/aec_float/state.h"
#include "algo/common/float/floatmath.h"

using namespace aec_float;

constinit const std::array<float, 16> AUDIO_VQE_AEC_CEP = kCepstrumMemories;

namespace {

constexpr int kHighestPitchHz = 400;
constexpr int kLowestPitchHz = 70;
constexpr float kTopBinDrop = 4.0f;  // ln of power: the missing top bin, below its neighbour

PerBin log_power_of(const float* spectrum, int16_t bins)
{
    PerBin log_power;
    AudioVqeAecPowerFloat(spectrum, log_power.data(), bins);
    for (int k = 0; k < bins; k += 4) {
        store4(&log_power[k], log4(load4(&log_power[k]) + kTiny));
    }
    return log_power;
}

// Of as many of the lowest bins as the transform has.
Spectrum cepstrum_of(Transform& transform, const PerBin& log_power)
{
    const auto bins = static_cast<int>(transform.cfg.n / 2);
    Spectrum cepstrum;
    for (int k = 0; k < bins; ++k) {
        set_bin(cepstrum.data(), k, {log_power[k], 0.0f});
    }
    set_bin(cepstrum.data(), bins, {log_power[bins - 1] - kTopBinDrop, 0.0f});
    to_samples(transform, cepstrum.data());
    return cepstrum;
}

// Back from the first half of a cepstrum, which is used up, to power over residual in bins first to end.
void take_snr(Transform& transform, Spectrum& cepstrum, const float* residual, int first, int end, float* snr)
{
    const auto middle = cepstrum.begin() + transform.cfg.n / 2;
    *middle = 0.0f;
    std::reverse_copy(cepstrum.begin() + 1, middle, middle + 1);
    to_spectrum(transform, cepstrum.data());
    for (int k = first; k < end; k += 4) {
        store4(snr + k, exp4(load_complex4(&cepstrum[2 * k]).re) / max4(load4(residual + k), splat4(kTiny)));
    }
}

// Up to 4 kHz. Pitch peaks pass unsmoothed, and up to 2 kHz they are emphasised.
void smooth_low_band(AudioVqeAecState& state, const PerBin& log_power, const float* residual, float* snr)
{
    Gains& g = state.gains;
    const int bins = state.binCount / 2;
    Spectrum plain = cepstrum_of(state.halfFft, log_power);
    Spectrum emphasised;
    for (int q = 0; q < bins; ++q) {
        const float now = plain[q];
        const float smooth = smoothed(g.cepSmoothLow[q], now, cepstrum_memory(q));
        const bool peak = q >= g.cepLen && now > g.cepThrA;
        g.cepSmoothLow[q] = peak ? 0.0f : smooth;
        plain[q] = peak ? now : smooth;
        emphasised[q] = peak ? g.cepScale * now : smooth;
    }
    take_snr(state.halfFft, emphasised, residual, 0, bins / 2, snr);
    take_snr(state.halfFft, plain, residual, bins / 2, bins, snr);
}

// From 4 kHz up. The cepstrum is that of all bins, with quefrencies half as far apart.
void smooth_high_band(AudioVqeAecState& state, const PerBin& log_power, const float* residual, float* snr)
{
    const int bins = state.binCount;
    PerBin& smooth = state.gains.cepSmoothFull;
    Spectrum cepstrum = cepstrum_of(state.fft, log_power);
    for (int q = 0; q < bins; ++q) {
        smooth[q] = cepstrum[q] = smoothed(smooth[q], cepstrum[q], cepstrum_memory(q / 2));
    }
    take_snr(state.fft, cepstrum, residual, bins / 2, bins, snr);
}

}  // namespace

void AecSearchPitch(AudioVqeAecState* state, const float* spectrum)
{
    const Spectrum cepstrum = cepstrum_of(state->fft, log_power_of(spectrum, state->binCount));
    const int last = std::min<int>(state->binCount, state->sampleRate / kLowestPitchHz - 1);
    state->features.pitchLag = 0;
    for (int q = state->sampleRate / kHighestPitchHz - 1; q <= last; ++q) {
        if (cepstrum[q] > state->gains.cepThreshold) {
            state->features.pitchLag = static_cast<int16_t>(q + 1);
            return;
        }
    }
}

void AecCepstralPrioriSnrOrsa(AudioVqeAecState* state, float* snr, const float* source, const float* residual)
{
    const PerBin log_power = log_power_of(source, state->binCount);
    smooth_low_band(*state, log_power, residual, snr);
    smooth_high_band(*state, log_power, residual, snr);
}
