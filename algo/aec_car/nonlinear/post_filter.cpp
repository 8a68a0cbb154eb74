// From the residual echo to a gain for each bin. The talker's share is estimated twice:
// first with its harmonics restored, then from the result of that, smoothed in the
// cepstrum, which removes musical noise but keeps formants and pitch.
#include "algo/aec_car/nonlinear/stage_tools.h"
#include "algo/aec_car/shared_routines.h"
#include "algo/common/float/floatmath.h"

using namespace car_aec;

namespace {

// The other 0.2 stays with the ratio that the caller passes in, which is 0 when the
// decision-directed start is switched off.
constexpr float kRestoredWeight = 0.8f;
// The range of ln power in which the quotient by any residual stays finite.
constexpr float kMinLogPower = -87.0f;
constexpr float kMaxLogPower = 50.0f;

// Mirrors the first half of a cepstrum and writes bins first .. n/2 - 1 of its transform.
void log_power_from(float* cepstrum, int n, int first, float* log_power, SreCarAecCommon* common)
{
    // The mirrored sequence is even, so its transform is real and the real part alone is the log
    // power. With n = 8, values 1, 2, 3 go to 7, 6, 5 and value 4 is zero. The cepstrum is
    // overwritten by the transform.
    cepstrum[n / 2] = 0.0f;
    std::reverse_copy(cepstrum + 1, cepstrum + n / 2, cepstrum + n / 2 + 1);
    float work[kFftWorkFloats];
    AudioCommonFftProFloat(n, cepstrum, cepstrum, 0, common, work);
    for (int k = first; k < n / 2; ++k) {
        log_power[k] = bin_at(cepstrum, k).re;
    }
}

void smooth_low_cepstrum(float* average, float pitch_weight, float* cepstrum)
{
    for (int q = 0; q < kBins / 2; ++q) {
        // A pitch peak passes without smoothing, so voiced speech gets its harmonics at once. Its
        // average restarts from 0, so nothing of the peak lingers when the voice stops.
        if (q >= kFirstPitchQuefrency && cepstrum[q] > kPitchPeak) {
            average[q] = 0.0f;
            cepstrum[q] *= pitch_weight;
        } else {
            average[q] = blended(average[q], cepstrum[q], cepstrum_memory(q));
            cepstrum[q] = average[q];
        }
    }
}

// Its quefrencies are half as far apart.
void smooth_full_cepstrum(float* average, float* cepstrum)
{
    for (int q = 0; q < kBins; ++q) {
        // Quefrency 100 here is the same time as 50 in the low cepstrum, hence the halved index.
        average[q] = blended(average[q], cepstrum[q], cepstrum_memory(q / 2));
        cepstrum[q] = average[q];
    }
}

void begin_decision_directed(SreCarAecState& state, const float* residual, const float* out, int bins, float* snr,
                             float* gains, float* speech)
{
    float* const last_power = state.nonlinear.post.lastSpeechPower;
    if (is_first_frame(state)) {
        // With no earlier speech to go by, the residual itself is taken, which starts the ratio
        // near kDecisionMemory instead of at its floor.
        std::copy_n(residual, bins, last_power);
    }
    CarAecDecisionDirected(snr, speech, residual, last_power, bins);
    CarAecGainCalculation(snr, gains, bins);
    for (int k = 0; k < bins; ++k) {
        // Must follow the ratio's calculation, which still needs the previous frame's power. `out`
        // has not yet received this frame's gains.
        last_power[k] = power_of(gains[k] * bin_at(out, k));
    }
    apply_gains(speech, gains, speech, bins);
}

void sharpen_gains(const CarAecNonlinearState& stage, float* gains, int bins)
{
    CarAecHighFreqProc(gains, bins);
    const bool limited = (stage.talk.learnPath || stage.talk.learnLowPath) && !stage.activity.outAudible;
    for (int k = 0; k < bins; ++k) {
        // Squaring doubles the attenuation in dB: 0.5 becomes 0.25. While the echo is surely alone
        // and the output inaudible, a limit of 0 shuts the bin altogether.
        gains[k] = std::min(gains[k] * gains[k], limited ? stage.gainLimit[k] : 1.0f);
    }
}

}  // namespace

extern "C" {

// Two passes of ratio and Wiener gain; the second works on what the first has made of the error.
// The final gains multiply `out` in place. Without usable bins, the output and the memories stay
// as they were.
void CarAecPostFilter(SreCarAecState* state, const float* residual, const float* error, float* out, int32_t bins,
                      SreCarAecCommon* common)
{
    CarAecNonlinearState& stage = state->nonlinear;
    bins = usable_bins(bins);
    if (bins == 0) {
        return;
    }
    float all_residual[kBins] = {};  // the transforms take every bin
    float speech[kSpectrumFloats] = {};
    float snr[kBins] = {};
    float gains[kBins];
    std::copy_n(residual, bins, all_residual);
    std::copy_n(error, 2 * bins, speech);

    if (stage.settings.decisionDirected == 1) {
        begin_decision_directed(*state, residual, out, bins, snr, gains, speech);
    }
    CarAecHarmonicRestore(state, snr, speech, all_residual, common);
    CarAecGainCalculation(snr, gains, bins);
    // Starts again from the error, so a decision-directed gain applied to `speech` earlier does
    // not count twice.
    apply_gains(error, gains, speech, bins);
    CarAecCepstralPrioriSnrOrsa(state, snr, speech, all_residual, 1.0f, common);
    CarAecGainCalculation(snr, gains, bins);
    sharpen_gains(stage, gains, bins);
    apply_gains(out, gains, out, bins);
    stage.post.meanGain = band_sum(gains, {0, bins - 1}) / static_cast<float>(bins);
}

void CarAecDecisionDirected(float* snr, const float* spectrum, const float* residual, const float* last_speech_power,
                            int32_t bins)
{
    for (int k = 0; k < bins; ++k) {
        // A spectrum weaker than its residual counts as holding no speech: power 500 over a
        // residual of 100 leaves 400, power 80 leaves 0.
        const float excess = std::max(power_of(bin_at(spectrum, k)) - residual[k], 0.0f);
        const float speech = kDecisionMemory * last_speech_power[k] + (1.0f - kDecisionMemory) * excess;
        snr[k] = std::max(speech / std::max(residual[k], kTiny), kLeastDecidedSnr);
    }
}

void CarAecGainCalculation(const float* snr, float* gains, int32_t bins)
{
    for (int k = 0; k < bins; ++k) {
        // A ratio of 1 gives 0.5 and one of 3 gives 0.75. The floor keeps a bin from being shut
        // here; sharpening may still do so.
        gains[k] = std::min(std::max(snr[k] / (snr[k] + 1.0f), kLeastWienerGain), 1.0f);
    }
}

void CarAecHarmonicRestore(const SreCarAecState*, float* snr, const float* spectrum, const float* residual,
                           SreCarAecCommon* common)
{
    float upper_half[kSpectrumFloats];
    std::copy_n(spectrum, 2 * kBins, upper_half);
    // Rectifying is nonlinear and so creates power at the harmonics, also where suppression had
    // removed them. It works in place, hence the copy: the untouched spectrum is needed for the
    // difference below.
    rectify(upper_half, kFftLength, common);
    for (int k = 0; k < kBins; ++k) {
        const Bin upper = bin_at(upper_half, k);
        const float restored = 0.5f * (power_of(upper) + power_of(bin_at(spectrum, k) - upper));
        snr[k] = (1.0f - kRestoredWeight) * snr[k] + kRestoredWeight * restored / std::max(residual[k], kTiny);
    }
}

void CarAecCepstralPrioriSnrOrsa(SreCarAecState* state, float* snr, const float* spectrum, const float* residual,
                                 float pitch_weight, SreCarAecCommon* common)
{
    PostFilter& post = state->nonlinear.post;
    float log_power[kBins];
    float cepstrum[kSpectrumFloats];
    log_power_of(spectrum, log_power);

    // The upper half first: it needs all of the log power, the lower half only its own.
    cepstrum_of(log_power, kFftLength, cepstrum, common);
    smooth_full_cepstrum(post.fullCepstrum, cepstrum);
    // Writes the upper half alone. The lower half must keep its unsmoothed log power, from which
    // the next cepstrum is taken.
    log_power_from(cepstrum, kFftLength, kBins / 2, log_power, common);
    cepstrum_of(log_power, kBins, cepstrum, common);
    smooth_low_cepstrum(post.lowCepstrum, pitch_weight, cepstrum);
    log_power_from(cepstrum, kBins, 0, log_power, common);

    for (int k = 0; k < kBins; ++k) {
        // The clamp comes before the exponential, so an extreme log power cannot overflow it.
        snr[k] = approx::exp(std::clamp(log_power[k], kMinLogPower, kMaxLogPower)) / std::max(residual[k], kTiny);
    }
}

}  // extern "C"
