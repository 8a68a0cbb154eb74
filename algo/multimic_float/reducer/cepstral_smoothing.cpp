// Smooths the enhanced spectrum over time in its cepstrum, where speech and twittering
// noise lie apart: the envelope (the first quefrencies) and the pitch (a peak) follow at
// once, all else slowly. Transformed back and divided by the noise, it is the a-priori SNR.
//
//   0 ... split ........ 4 kHz ............ 8 kHz
//   pitch     | pitch     | from the cepstrum
//   emphasised| as it is  | of the whole band
#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;

namespace {

constexpr int kWideBins = 2 * kLowBins;
constexpr int kEnvelopeQuefrencies = 15;
constexpr float kPitchPeak = 0.36f;   // cepstral value
constexpr float kPeakMemory = 0.98f;  // per frame
constexpr float kPitchMemory = 0.05f;
constexpr float kPitchEmphasis = 1.6f;
constexpr int kMutedBins = 4;  // below 125 Hz the gain stays at its floor

// An emphasised comb over bins without any noise can pass the range of floats; the gain
// no longer changes long before.
constexpr float kLargestSnr = 1.0e30f;

struct SmootherArrays {
    float logPower[kWideBins];
    float cepstrum[2 * kWideBins + 2];
    float plain[2 * kLowBins + 2];
    float emphasised[2 * kLowBins + 2];
    float fftWork[2 * kWideBins + 2];
};

void snr_from_cepstrum(float* cepstrum, int bins, int first, int end, const float* __restrict noise,
                       float* __restrict prior_snr)
{
    log_spectrum_of(cepstrum, bins);
    for (int k = first; k < end; ++k) {
        prior_snr[k] = at_most(bounded_exp(cepstrum[2 * k]) / at_least(noise[k], kTiny), kLargestSnr);
    }
}

// The tracker names a lag even in noise; without a comb to show for it, it must not ring on.
void forget_pitch(CepstralSmoother& smoother, int lag, float* plain, float* emphasised)
{
    for (int q = std::max(lag - 1, 0); q <= lag + 1; ++q) {
        smoother.low[q] = 0.0f;
        if (smoother.lowPeak[q] <= kPitchPeak || q < kEnvelopeQuefrencies) {
            plain[q] = emphasised[q] = 0.0f;
        }
    }
}

}  // namespace

extern "C" {

int32_t AudioMmhfTcsCalAuc(const MmhfFloatBandState* band, const float* __restrict enhanced, const float* noise,
                           float* __restrict log_power, float* cepstrum, float* __restrict work)
{
    float* const power = work;
    for (int k = 0; k < kWideBins; ++k) {
        power[k] = bin_power(enhanced, k);
        log_power[k] = approx::log(power[k]);
    }
    cepstrum_of(log_power, kLowBins, cepstrum, work + kWideBins);

    uint8_t flags[kLowBins];
    uint8_t teeth[kLowBins];
    const float lag = band->harmonics.pitchLag;
    AudioMmhfHarmonicsSelType1(flags, &lag, power, noise, teeth);
    return static_cast<int32_t>(AudioVoiceMmhfHarmVecSumInt8(flags, 0, kLowBins));
}

void AudioMmhfTcsCepsSmLowFreq(MmhfFloatBandState* band, float* __restrict plain, float* __restrict emphasised,
                               const float* __restrict cepstrum, int32_t comb_bins)
{
    CepstralSmoother& smoother = band->smoother;
    if (smoother.frames == 1) {
        std::copy_n(cepstrum, kLowBins, smoother.low);
        std::copy_n(cepstrum, kLowBins, smoother.lowPeak);
    }
    for (int q = 0; q < kLowBins; ++q) {
        const float now = cepstrum[q];
        smoother.lowPeak[q] = at_least(now, smooth(smoother.lowPeak[q], now, kPeakMemory));
        smoother.low[q] = smooth(smoother.low[q], now, smoother.memory[q]);
        const bool pitch = (q >= kEnvelopeQuefrencies) & (smoother.lowPeak[q] >= kPitchPeak);
        plain[q] = pitch ? smooth(smoother.low[q], now, kPitchMemory) : smoother.low[q];
        emphasised[q] = (pitch & (comb_bins > 0)) ? kPitchEmphasis * now : plain[q];
    }
    if (comb_bins == 0) {
        forget_pitch(smoother, band->harmonics.pitchLag, plain, emphasised);
    }
    for (float* const shaped : {plain, emphasised}) {
        std::reverse_copy(shaped + 1, shaped + kLowBins, shaped + kLowBins + 1);
    }
}

// The harmonic flags pick quefrencies here, by their index: in a voiced frame the whole upper half.
void AudioMmhfTcsCepsSmHighFreq(MmhfFloatBandState* band, const float* log_power, float* __restrict cepstrum,
                                float* fft_work)
{
    CepstralSmoother& smoother = band->smoother;
    cepstrum_of(log_power, kWideBins, cepstrum, fft_work);
    if (smoother.frames == 1) {
        std::copy_n(cepstrum, kWideBins, smoother.wide);
    }
    for (int pair = 0; pair < kLowBins; ++pair) {
        for (int q = 2 * pair; q < 2 * pair + 2; ++q) {
            const bool as_it_is = band->harmonics.flags[q] != 0;
            const float smoothed = smooth(smoother.wide[q], cepstrum[q], smoother.memory[pair]);
            smoother.wide[q] = as_it_is ? smoother.wide[q] : smoothed;
            cepstrum[q] = as_it_is ? cepstrum[q] : smoothed;
        }
    }
}

void AudioMmhfTcsFixSnrLowFreqP1(const MmhfFloatBandState* band, float* prior_snr, float* emphasised,
                                 const float* noise)
{
    snr_from_cepstrum(emphasised, kLowBins, 0, band->smoother.splitBin, noise, prior_snr);
}

void AudioMmhfTcsFixSnrLowFreqP2(const MmhfFloatBandState* band, float* prior_snr, float* plain, const float* noise)
{
    snr_from_cepstrum(plain, kLowBins, band->smoother.splitBin, kLowBins, noise, prior_snr);
}

void AudioMmhfTcsFixSnrHighFreq(float* prior_snr, float* cepstrum, const float* noise)
{
    snr_from_cepstrum(cepstrum, kWideBins, kLowBins, kWideBins, noise, prior_snr);
}

void AudioMmhfTcs(MmhfFloatBandState* band, float* prior_snr, const float* enhanced, const float* noise, float* work)
{
    auto& arrays = arrays_in<SmootherArrays, kSmootherWorkFloats>(work);
    ++band->smoother.frames;
    const int32_t comb_bins =
        AudioMmhfTcsCalAuc(band, enhanced, noise, arrays.logPower, arrays.cepstrum, arrays.fftWork);
    AudioMmhfTcsCepsSmLowFreq(band, arrays.plain, arrays.emphasised, arrays.cepstrum, comb_bins);
    AudioMmhfTcsFixSnrLowFreqP1(band, prior_snr, arrays.emphasised, noise);
    AudioMmhfTcsFixSnrLowFreqP2(band, prior_snr, arrays.plain, noise);
    AudioMmhfTcsCepsSmHighFreq(band, arrays.logPower, arrays.cepstrum, arrays.fftWork);
    AudioMmhfTcsFixSnrHighFreq(prior_snr, arrays.cepstrum, noise);
    std::fill_n(prior_snr, kMutedBins, 0.0f);
}

}  // extern "C"
