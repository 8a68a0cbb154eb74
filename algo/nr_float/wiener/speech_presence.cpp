// How likely speech is in each bin, judged on both microphones. A first pass decides
// how much of this frame belongs to the noise; a second judges against that noise.
#include <algorithm>
#include <numeric>

#include "algo/nr_float/wiener/two_mic.h"

using namespace pmwf;

namespace {

constexpr int kFirstJudgedFrame = 20;
constexpr int kMics = 2;
constexpr float kMostTrace = 100.0f;
constexpr float kLeastPriorSnr = -0.99f;
constexpr float kMostAbsence = 0.99f;
constexpr int kNeighbourBins = 8;  // to each side: loud ones rule out absence

// The second pass keeps 0.92 of the noise where speech is absent, and all where present.
constexpr float kNoiseSmoothing = 0.92f;
constexpr float kNoiseSmoothingByPresence = 0.08f;
constexpr float kFrameBeforeShare = 0.6f;
constexpr float kFirstPassShare = 0.4f;
// What passes 0.3. Its nearest float lies above it, and counts.
constexpr float kLeastPresence = 0.3f;

// Between 500 Hz and 5 kHz, presence at bin j (o) stays only with enough around it (x):
//
//   this frame and the one before      x x x . o . x x x
//   the three frames before them     x x x x x x x x x x
constexpr float kLeastCompany = 4.0f;
constexpr int kRecentNeighbours[] = {-4, -3, -2, 2, 3, 4};
constexpr int kEarlierFirst = -5;
constexpr int kEarlierLast = 4;

struct PresenceWork {
    Presence pass;
    NoiseCovariance noise;
};

const float* presence_before(const PmwfBandState& band, int frames)
{
    return band.sppRingWf[(band.frameSlot + kSlots - frames) % kSlots];
}

// The outermost bins stand in for those beyond them. `bins` is a multiple of sixteen.
void neighbourhood_means(const float* values, int bins, float* means)
{
    constexpr int kWindow = 2 * kNeighbourBins + 1;
    float padded[kMaxBins + 2 * kNeighbourBins];
    std::fill_n(padded, kNeighbourBins, values[0]);
    std::fill_n(std::copy_n(values, bins, padded + kNeighbourBins), kNeighbourBins, values[bins - 1]);
    for (int k = 0; k < bins; k += 4 * kSumGroups) {
        const auto sums = window_sums(padded + k, kWindow);
        for (int g = 0; g < kSumGroups; ++g) {
            store4(means + k + 4 * g, sums[g] / static_cast<float>(kWindow));
        }
    }
}

// 1 / (1 + q/(1 − q)·(1 + ξ)·exp(−β/(1 + ξ))) for the bins from `first` to before `end`.
void find_probability(Presence& pass, int first, int end)
{
    float* const result = pass.probability;
    for (int k = first; k < end; k += 4) {
        store4(result + k, divide4(-load4(pass.exponent + k), 1.0f + load4(pass.priorSnr + k)));
    }
    for (int k = first; k < end; k += 4) {
        store4(result + k, exp4(load4(result + k)));
    }
    for (int k = first; k < end; k += 4) {
        const FloatX4 absence = load4(pass.absence + k);
        const FloatX4 spread = 1.0f + load4(pass.priorSnr + k);
        store4(result + k, 1.0f + divide4(absence, 1.0f - absence) * spread * load4(result + k));
    }
    for (int k = first; k < end; k += 4) {
        store4(result + k, reciprocal4(load4(result + k)));
    }
}

}  // namespace

extern "C" {

void AudioVoicePmwfMCSPPEstimator(PmwfBandState* band, const Covariance* noisy, const float* mic0, const float* mic1,
                                  void* scratch)
{
    float* const slot = band->sppRingWf[band->frameSlot];
    if (band->frameCount < kFirstJudgedFrame) {
        std::fill_n(slot, band->bins(), 0.0f);
        return;
    }
    auto& [pass, noise] = *static_cast<PresenceWork*>(scratch);
    pass.mic0 = mic0;
    pass.mic1 = mic1;
    pass.noise = band->noiseCov;
    ZelvoSppEstimatorProcess(band, noisy, &pass);
    AudioVoicePmwfMCSPPNoiseMatrixSmooth(band, &noise, &pass);
    pass.noise = noise.terms;
    ZelvoSppEstimatorProcess(band, noisy, &pass);
    for (int k = 0; k < band->bins(); k += 4) {
        const FloatX4 probability = load4(pass.probability + k);
        store4(slot + k, select4(probability >= kLeastPresence, probability, splat4(band->gainFloor)));
    }
    AudioVoicePmwfMCSPPClean(band);
}

void AudioVoicePmwfMCSPPNoiseMatrixSmooth(const PmwfBandState* band, NoiseCovariance* noise, const Presence* first_pass)
{
    const float* const before = presence_before(*band, 1);
    for (int k = 0; k < band->bins(); k += 4) {
        const FloatX4 presence =
            kFrameBeforeShare * load4(before + k) + kFirstPassShare * load4(first_pass->probability + k);
        const FloatX4 smoothing = kNoiseSmoothing + kNoiseSmoothingByPresence * presence;
        for (int term = 0; term < kTerms; ++term) {
            store4(noise->terms[term] + k, smoothing * load4(band->noiseCov[term] + k) +
                                               (1.0f - smoothing) * load4(band->covRing[term][band->frameSlot] + k));
        }
    }
}

void AudioVoicePmwfMCSPPClean(PmwfBandState* band)
{
    const int first = band->fftLength / 32;
    const int end = 5 * band->fftLength / 16;
    // Summed first, so that what is removed still counts for its neighbours.
    float recent[5 * kMaxBins / 8 + 8];
    float earlier[5 * kMaxBins / 8 + 8];
    for (int k = first - 8; k < end + 4; k += 4) {
        const auto frame = [&](int frames_ago) { return load4(presence_before(*band, frames_ago) + k); };
        store4(recent + k, frame(0) + frame(1));
        store4(earlier + k, frame(2) + frame(3) + frame(4));
    }
    float* const slot = band->sppRingWf[band->frameSlot];
    for (int k = first; k < end; k += 4) {
        FloatX4 company = {};
        for (const int j : kRecentNeighbours) {
            company += load4(recent + k + j);
        }
        for (int j = kEarlierFirst; j <= kEarlierLast; ++j) {
            company += load4(earlier + k + j);
        }
        store4(slot + k, select4(company < kLeastCompany, splat4(band->gainFloor), load4(slot + k)));
    }
}

[[gnu::flatten]] void ZelvoSppEstimatorProcess(const PmwfBandState* band, const Covariance* noisy, Presence* pass)
{
    const AbsenceConfig config = {band->bins(), kMics, band->sapPsiThreshold, band->sapXiThreshold,
                                  static_cast<int16_t>(band->fftLength)};
    for (int k = 0; k < config.bins; k += 4) {
        ZelvoSppEstimatorParaCal(noisy, pass, k);
    }
    ZelvoSapEstimator(pass->frameSnr, pass->trace, pass->absence, &config);
    find_probability(*pass, 0, config.bins);
}

void ZelvoSppEstimatorParaCal(const Covariance* noisy, Presence* pass, int32_t first_bin)
{
    const MatrixX4 y = load_matrix(*noisy, first_bin);
    const MatrixX4 noise = load_matrix(pass->noise, first_bin);
    const MatrixX4 speech = {y.m00 - noise.m00, y.m01Re - noise.m01Re, y.m01Im - noise.m01Im, y.m11 - noise.m11};
    const SpectraX4 x = load_spectra(pass->mic0, pass->mic1, first_bin);
    MatrixX4 inverse;
    ZelvoSppEstimatorInvDet(&noise, &inverse);
    const FloatX4 trace = ZelvoSppEstimatorSmoothPhiCal(&inverse, &y);
    store4(pass->trace + first_bin, trace);
    store4(pass->priorSnr + first_bin, max4(trace - static_cast<float>(kMics), splat4(kLeastPriorSnr)));
    store4(pass->frameSnr + first_bin, ZelvoSppEstimatorTempPhiCal(&inverse, &x));
    store4(pass->exponent + first_bin, ZelvoSppEstimatorBetaCal(&inverse, &speech, &x));
}

void ZelvoSppEstimatorInvDet(const MatrixX4* noise, MatrixX4* inverse)
{
    const DoubleX4 h = inverse_determinant(*noise);
    *inverse = {noise->m11 * h, -noise->m01Re * h, -noise->m01Im * h, noise->m00 * h};
}

FloatX4 ZelvoSppEstimatorSmoothPhiCal(const MatrixX4* inverse, const MatrixX4* noisy)
{
    const auto& [a, b, c, d] = *inverse;
    const DoubleX4 trace = a * noisy->m00 + 2.0 * b * noisy->m01Re + 2.0 * c * noisy->m01Im + d * noisy->m11;
    return min4(narrow(trace), splat4(kMostTrace));
}

FloatX4 ZelvoSppEstimatorTempPhiCal(const MatrixX4* inverse, const SpectraX4* x)
{
    const auto& [a, b, c, d] = *inverse;
    const auto& [x0r, x0i, x1r, x1i] = *x;
    return narrow(a * (x0r * x0r + x0i * x0i) + d * (x1r * x1r + x1i * x1i) + 2.0 * b * (x0r * x1r + x0i * x1i) +
                  2.0 * c * (x0i * x1r - x0r * x1i));
}

// After zᴴ S z with z = N⁻¹ x. The signs of z0r are not those of that product. The
// thresholds are tuned to them, and the exact product sounds no better.
FloatX4 ZelvoSppEstimatorBetaCal(const MatrixX4* inverse, const MatrixX4* speech, const SpectraX4* x)
{
    const auto& [a, b, c, d] = *inverse;
    const auto& [x0r, x0i, x1r, x1i] = *x;
    const DoubleX4 z0r = a * x0r - b * x1r + c * x1i;
    const DoubleX4 z0i = a * x0i + b * x1i + c * x1r;
    const DoubleX4 z1r = b * x0r + c * x0i + d * x1r;
    const DoubleX4 z1i = c * x0r - b * x0i - d * x1i;
    return narrow(speech->m00 * (z0r * z0r + z0i * z0i) + speech->m11 * (z1r * z1r + z1i * z1i) +
                  2.0 * speech->m01Re * (z0r * z1r - z0i * z1i) + 2.0 * speech->m01Im * (z1r * z0i + z0r * z1i));
}

// Absence is nearly sure up to the trace of noise alone, and falls to 0 at the threshold.
void ZelvoSapEstimator(const float* frame_snr, const float* trace, float* absence, const AbsenceConfig* config)
{
    const int bins = config->bins;
    const auto noise_trace = static_cast<float>(config->mics);
    const float frame_threshold = config->frameThreshold;
    const float trace_threshold = config->traceThreshold;
    float* const around = absence;
    neighbourhood_means(frame_snr, bins, around);
    for (int k = 0; k < bins; k += 4) {
        const FloatX4 t = load4(trace + k);
        const FloatX4 ramp = min4((trace_threshold - t) / (trace_threshold - noise_trace), splat4(kMostAbsence));
        const FloatX4 above_noise = select4((t > noise_trace) & (t < trace_threshold), ramp, splat4(0.0f));
        const FloatX4 by_trace = select4(t < noise_trace, splat4(kMostAbsence), above_noise);
        const IntX4 quiet = (load4(frame_snr + k) < frame_threshold) & ~(load4(around + k) > frame_threshold);
        store4(absence + k, select4(quiet, by_trace, splat4(0.0f)));
    }
}

// ---- For hosts: nothing in the library calls these ----

float AudioVoicePmwfmcSPPSum(const PmwfBandState* band, int32_t first_bin, int32_t bins, int32_t slot)
{
    const float* const first = band->sppRingWf[slot] + first_bin;
    return std::accumulate(first, first + std::max(bins, 0), 0.0f);
}

void ZelvoSppCal(Presence* pass, int32_t first_bin)
{
    find_probability(*pass, first_bin, first_bin + 4);
}

}  // extern "C"
