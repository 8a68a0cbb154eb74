// From the residual echo's power to the output. The ratio of near talker to echo is
// refined up to three times, each time on the spectrum that the gain so far has cleaned:
//
//   decision-directed   mostly what the previous frame let through: no flicker
//   harmonic            brings back the harmonics that this has swallowed
//   cepstral            steadies the fine structure, but for the pitch
//
// The Wiener gain of the last ratio is then made steeper and applied.
#include <algorithm>

#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

constexpr float kRegeneratedShare = 0.8f;
constexpr int kHighBandSquarings = 4;  // the 16th power

void refine_by_decision(AudioVqeAecState& state, const float* residual, const float* source, const float* out,
                        PerBin& snr, Spectrum& cleaned)
{
    const int16_t bins = state.binCount;
    PerBin& previous_power = state.gains.pfPrevPower;
    PerBin gains;
    AecDecisionDirected(&state, snr.data(), source, residual, previous_power.data(), bins);
    AecGainCalculation(&state, snr.data(), gains.data(), bins);
    for (int k = 0; k < bins; ++k) {
        previous_power[k] = power_of(gains[k] * bin_at(out, k));
    }
    apply_gains(source, gains.data(), cleaned.data(), bins);
}

void square(PerBin& gains, int first, int end)
{
    for (int k = first; k < end; ++k) {
        gains[k] *= gains[k];
    }
}

void sharpen(const AudioVqeAecState& state, PerBin& gains)
{
    const Verdicts& v = state.verdicts;
    const int16_t bins = state.binCount;
    AecHighFreqProc(&state, gains.data(), bins);
    square(gains, 0, bins);
    if ((v.dtMain == 1 || v.dtStrict == 1) && v.outAboveNoise == 0) {
        const PerBin limits = posterior_factors(state);
        for (int k = 0; k < bins; ++k) {
            gains[k] = at_most(gains[k], limits[k]);
        }
    }
    if (state.params.resSwitch == 1) {
        for (int i = 0; i < kHighBandSquarings; ++i) {
            square(gains, state.splitBin, bins);
        }
    }
}

}  // namespace

// A ratio beyond the range of floats (no residual at all) gives no number, and so a gain of 1.
void AecGainCalculation(const AudioVqeAecState* state, const float* snr, float* gains, int16_t count)
{
    const float floor = state->gains.gainFloor;
    for (int k = 0; k < count; ++k) {
        gains[k] = at_least(at_most(snr[k] / (snr[k] + 1.0f), 1.0f), floor);
    }
}

void AecDecisionDirected(const AudioVqeAecState* state, float* snr, const float* source, const float* residual,
                         float* previous_power, int16_t count)
{
    if (post_filter_begins(*state)) {
        std::copy_n(residual, count, previous_power);
    }
    const float memory = state->gains.ddAlpha;
    const float floor = state->gains.ddMinSnr;
    for (int k = 0; k < count; ++k) {
        const float beyond_echo = at_least(power_of(bin_at(source, k)) - residual[k], 0.0f);
        snr[k] = at_least(blended(previous_power[k], beyond_echo, memory) / at_least(residual[k], kTiny), floor);
    }
}

// Each half-wave of a voiced sound has all its harmonics, also those that the sound has lost.
void AecHarmonicRestore(AudioVqeAecState* state, float* snr, const float* source, const float* residual)
{
    const int bins = state->binCount;
    Spectrum upper_half;
    std::copy_n(source, 2 * bins, upper_half.begin());
    set_bin(upper_half.data(), bins, {0.0f, 0.0f});
    to_samples(state->fft, upper_half.data());
    for (int i = 0; i < 2 * bins; ++i) {
        upper_half[i] = at_least(upper_half[i], 0.0f);
    }
    to_spectrum(state->fft, upper_half.data());
    for (int k = 0; k < bins; ++k) {
        const Bin upper = bin_at(upper_half.data(), k);
        const float regenerated = 0.5f * (power_of(upper) + power_of(bin_at(source, k) - upper));
        snr[k] = blended(regenerated / at_least(residual[k], kTiny), snr[k], kRegeneratedShare);
    }
}

void AecHighFreqProc(const AudioVqeAecState* state, float* gains, int16_t count)
{
    cut_above_shut_voice(gains, state->freqDict.bin300, state->freqDict.bin1200, count);
}

void AecPostFilter(AudioVqeAecState* state, const float* residual, const float* source, float* out, int16_t count)
{
    PerBin snr = {};
    PerBin gains;
    Spectrum cleaned = {};
    if (state->params.pfSwitch == 1) {
        refine_by_decision(*state, residual, source, out, snr, cleaned);
    } else {
        std::copy_n(source, 2 * count, cleaned.begin());
    }

    AecHarmonicRestore(state, snr.data(), cleaned.data(), residual);
    AecGainCalculation(state, snr.data(), gains.data(), count);
    apply_gains(source, gains.data(), cleaned.data(), count);

    // Without a near talker, a pitch peak is the echo's.
    float& emphasis = state->gains.cepScale;
    emphasis = state->verdicts.outAboveNoise != 0 ? state->params.cepScaleTenths / 10.0f : std::min(emphasis, 1.0f);
    AecCepstralPrioriSnrOrsa(state, snr.data(), cleaned.data(), residual);
    AecGainCalculation(state, snr.data(), gains.data(), count);

    sharpen(*state, gains);
    apply_gains(out, gains.data(), out, count);
    state->gains.meanGain = band_mean(gains.data(), 0, count - 1);
}

// ---- For hosts: nothing in the library calls these ----

void AudioAecAdjustSignal(const AudioVqeAecState* state, const float* in, float* out, const float* power,
                          const float* wanted)
{
    for (int k = 0; k < state->binCount; ++k) {
        set_bin(out, k, at_most(std::sqrt(wanted[k] / at_least(power[k], kTiny)), 1.0f) * bin_at(in, k));
    }
}
