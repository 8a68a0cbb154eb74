// One frame of one band, and the gain that it ends in. The order of the stages
// matters: the prior SNR reads enhPow and noisePrev while they still belong to the
// frame before.
#include <algorithm>
#include <numeric>

#include "algo/nr_float/wiener/two_mic.h"
#include "algo/nr_float/wiener/wiener_band.h"

using namespace pmwf;

namespace {

constexpr float kHarmonicThreshold = 1.0f;  // tooth over valley, in power
constexpr int kFirstHarmonicBin = 3;
constexpr float kPriorSmoothing = 0.995f;        // the frame before's share in the prior SNR
// With presence 1 the share is at most 0.995 - 0.055 = 0.94.
constexpr float kPresenceRelief = 0.055000007f;  // taken off it where speech is surely present
constexpr float kLeastNoiseBefore = 1e-10f;      // power
constexpr float kIndicatorSnr = 4.0f;            // 6 dB
constexpr int kRemovedBins = 2;
constexpr uint32_t kBandRateHz = 16000;

// Lies at the start of the caller's work memory; the scratch of the stages follows right behind
// it.
struct FrameWork {
    float power[kBinRoom];           // of microphone 0
    float cleanPower[kMaxBins / 2];  // below 4 kHz
};

// (ξ + √(ξ² + ξ(1 + ξ)/γ)) / (2(1 + ξ)): the amplitude most likely together with its phase.
void find_gains(const float* prior_snr, const float* post_snr, float floor, int bins, float* gains)
{
    // `gains` holds the value under the root, then its reciprocal, then the reciprocal root of
    // that, which is the root itself. For ξ = 1 and γ = 2 these are 2, 0.5 and 1.414, and the gain
    // is 2.414 / 4 = 0.604. Since ξ is read again in the last pass, `gains` must not overlap
    // prior_snr. Every pass stores four values at a time, so the arrays need room up to the next
    // multiple of four.
    for (int k = 0; k < bins; k += 4) {
        const FloatX4 xi = load4(prior_snr + k);
        store4(gains + k, xi * xi + reciprocal4<3>(load4(post_snr + k)) * xi * (xi + 1.0f));
    }
    for (int k = 0; k < bins; k += 4) {
        store4(gains + k, reciprocal4<3>(load4(gains + k)));
    }
    for (int k = 0; k < bins; k += 4) {
        store4(gains + k, reciprocal_root4<3>(load4(gains + k)));
    }
    for (int k = 0; k < bins; k += 4) {
        const FloatX4 xi = load4(prior_snr + k);
        const FloatX4 gain = (xi + load4(gains + k)) * reciprocal4<3>(2.0f * (xi + 1.0f));
        // Without any noise ξ is infinite and the gain no number. In this order it becomes 1.
        store4(gains + k, max4(min4(gain, splat4(1.0f)), splat4(floor)));
    }
}

// Renews noisePrev too.
void find_post_snr(PmwfBandState& band, const float* noise, float* post_snr)
{
    const int bins = band.bins();
    for (int k = 0; k < bins; k += 4) {
        const FloatX4 noise4 = load4(noise + k);
        store4(post_snr + k, divide4(load4(band.enhPowIn + k), noise4));
        // The prior SNR needs the old value, so AudioVoicePmwfDDA has to run before this.
        store4(band.noisePrev + k, noise4);
    }
}

void estimate_clean_power(const PmwfBandState& band, const float* prior_snr, const float* post_snr, int bins,
                          float* clean_power)
{
    // The gains are built in the output array, and each is replaced by its power below: gain 0.5
    // on power 8 leaves 2.
    float* const gains = clean_power;
    find_gains(prior_snr, post_snr, band.gainFloor, bins, gains);
    for (int k = 0; k < bins; ++k) {
        clean_power[k] = gains[k] * gains[k] * band.enhPowIn[k];
    }
}

// Weighs the SNR that the frame before ended with against the present excess over the noise. With
// smoothing 0.995, clean power 4, power 3 and noise 1 it gives 3.98 + 0.01 = 3.99. Power below the
// noise makes the second part negative; the floor catches the sum.
inline FloatX4 prior_snr4(FloatX4 smoothing, FloatX4 clean_before, FloatX4 power, FloatX4 noise, float floor)
{
    return max4(divide4(smoothing * clean_before + (1.0f - smoothing) * (power - noise), noise), splat4(floor));
}

// More power in 5-7 kHz than in 0-2 kHz.
bool highs_dominate(const PmwfBandState& band)
{
    // As many bins as fit in 1 kHz at the band's 16 kHz rate: 32 for a length of 512. Both sums
    // then cover 64 bins and can be compared directly.
    const int sixteenth = band.fftLength / 16;
    const float low = std::accumulate(band.enhPow, band.enhPow + 2 * sixteenth, 0.0f);
    const float high = std::accumulate(band.enhPow + 5 * sixteenth, band.enhPow + 7 * sixteenth, 0.0f);
    return low < high;
}

// The gain is taken from the final power against that of microphone 0, so it includes what the
// two-microphone stage changed, not just the Wiener gain. enhPow must already belong to this
// frame.
void write_results(const PmwfBandState& band, const float* power, const PmwfBandFrame& frame)
{
    const int bins = band.bins();
    for (int k = 0; k < bins; ++k) {
        frame.gains[k] = gain_between(band.enhPow[k], power[k]);
    }
    for (int k = 0; k < bins; ++k) {
        frame.indicator[k] = band.postSnr[k] > kIndicatorSnr ? 1.0f : 0.0f;
    }
}

void limit_highs(const PmwfBandState& band, float* gains)
{
    // Multiplied before dividing, so it rounds down only once: 512 * 4000 / 16000 = 128, and
    // limiting starts at bin 129. Bands above the first are limited from bin 0.
    const uint32_t cutoff_bin = band.fftLength * static_cast<uint32_t>(band.params.attenuationCutoffHz) / kBandRateHz;
    for (uint32_t k = band.bandIndex == 0 ? cutoff_bin + 1 : 0; k < static_cast<uint32_t>(band.bins()); ++k) {
        gains[k] = std::min(gains[k], band.attenGain);
    }
}

}  // namespace

extern "C" {

void AudioVoicePMWFWfnrApply(PmwfBandState* band, const PmwfBandFrame* frame, int32_t, void* work)
{
    auto& own = *static_cast<FrameWork*>(work);
    void* const stage_work = &own + 1;
    const int bins = band->bins();

    AudioPmwfCalPow(frame->mic0, 0, own.power, bins);
    // The work memory isn't cleared here, so the entry after the last bin would otherwise hold
    // leftovers.
    own.power[bins] = 0.0f;
    AudioVoiceHarmonicsTrack(&band->harmMic0, own.power, stage_work, kHarmonicThreshold);
    // Sums the harmonic mask, so it must come after the tracking.
    AudioVoicePmwfHarmSumCal(band, band->fftLength);
    AudioVoicePmwfDSANoiseEstimate(band, own.power, stage_work);

    AudioVoicePmwfDualMicProcess(band, frame->mic0, frame->mic1, band->enhSpec, stage_work);
    AudioPmwfCalPow(band->enhSpec, 0, band->enhPowIn, bins);

    // enhPow and noisePrev are still those of the frame before; find_post_snr renews the one and
    // AudioVoiceNRoutAfterTCS the other.
    AudioVoicePmwfDDA(band, band->enhPowIn, band->noisePsd, band->priorSnr);
    find_post_snr(*band, band->noisePsd, band->postSnr);
    if (band->bandIndex == 0 && band->sampleRate != 48000) {
        estimate_clean_power(*band, band->priorSnr, band->postSnr, band->cepBins, own.cleanPower);
        AudioPmwfTempCespSmooth(band, own.cleanPower, band->noisePrev, band->priorSnr, stage_work);
    }
    AudioVoiceNRoutAfterTCS(band, band->postSnr, band->priorSnr);

    write_results(*band, own.power, *frame);
    if (band->attenFlag == 1) {
        // Changes only the gains handed out. enhSpec and enhPow stay as they are, so the next
        // frame's prior SNR doesn't see the limit.
        limit_highs(*band, frame->gains);
    }
    // Moves on last, because the prior SNR reads the presence ring at this slot.
    band->frameSlot = (band->frameSlot + 1) % kSlots;
}

void AudioVoicePmwfHarmSumCal(PmwfBandState* band, int32_t fft_length)
{
    const int8_t* const mask = band->harmMic0.harmonicMask;
    std::shift_left(band->harmHistory, band->harmHistory + kHistoryFrames, 1);
    // Counts bins 3 to 127 for a length of 512. The max keeps the range from ending before it
    // begins when the length is below 12; the sum is then 0.
    band->harmHistory[kHistoryFrames - 1] =
        std::accumulate(mask + kFirstHarmonicBin, mask + std::max(fft_length / 4, kFirstHarmonicBin), 0);
}

void AudioVoicePmwfDDA(const PmwfBandState* band, const float* power, const float* noise, float* prior_snr)
{
    const float* const presence = band->sppRingWf[band->frameSlot];
    const int bins = band->ddaBins;
    // The output array first holds the SNR of the frame before; the second loop reads each group
    // of four before replacing it.
    float* const snr_before = prior_snr;
    for (int k = 0; k < bins; k += 4) {
        store4(snr_before + k,
               divide4(load4(band->enhPow + k), max4(load4(band->noisePrev + k), splat4(kLeastNoiseBefore))));
    }
    for (int k = 0; k < bins; k += 4) {
        // The louder the frame before was, the faster the estimate follows.
        const FloatX4 before = load4(snr_before + k);
        // 1 - s / (s + 1) equals 1 / (1 + s): an SNR of 3 before gives 0.25, while 0 gives 1 and
        // is cut to at most 0.995.
        const FloatX4 smoothing =
            min4(1.0f - divide4(before, before + 1.0f), kPriorSmoothing - kPresenceRelief * load4(presence + k));
        store4(prior_snr + k,
               prior_snr4(smoothing, load4(band->enhPow + k), load4(power + k), load4(noise + k), band->xiFloor));
    }
    AudioVoicePmwfDDAHighBand(band, power, noise, prior_snr);
}

// Takes over at ddaBins with a fixed smoothing, without the speech presence or the SNR of the
// frame before.
void AudioVoicePmwfDDAHighBand(const PmwfBandState* band, const float* power, const float* noise, float* prior_snr)
{
    for (int k = band->ddaBins; k < band->bins(); k += 4) {
        store4(prior_snr + k, prior_snr4(splat4(kPriorSmoothing), load4(band->enhPow + k), load4(power + k),
                                         load4(noise + k), band->xiFloor));
    }
}

void AudioVoiceNRoutAfterTCS(PmwfBandState* band, const float* post_snr, const float* prior_snr)
{
    const int bins = band->bins();
    float* const gains = band->enhPow;  // free until it is renewed below
    find_gains(prior_snr, post_snr, band->gainFloor, bins, gains);
    for (int k = 0; k < bins; k += 4) {
        const FloatX4 gain = load4(gains + k);
        const ComplexX4 x = load_complex4(band->enhSpec + 2 * k);
        store_complex4(band->enhSpec + 2 * k, {x.re * gain, x.im * gain});
    }
    // Must come before the power is renewed, so that the next frame also finds these two bins
    // empty.
    std::fill_n(band->enhSpec, 2 * kRemovedBins, 0.0f);
    AudioPmwfCalPow(band->enhSpec, 0, band->enhPow, bins);
    // Reads the enhPow just renewed. The flag is only set here, not taken back when the highs no
    // longer dominate.
    if (band->params.attenuationOn == 1 && band->bandIndex == 0 && highs_dominate(*band)) {
        band->attenFlag = 1;
    }
}

void AudioPmwfCalPow(const float* spectrum, int32_t, float* power, int32_t count)
{
    // Fills whole groups of four only: a count of 10 writes 8 values and leaves the last two as
    // they were. kTinyPower keeps a silent bin above zero.
    for (int k = 0; k + 4 <= count; k += 4) {
        const ComplexX4 x = load_complex4(spectrum + 2 * k);
        store4(power + k, x.re * x.re + x.im * x.im + kTinyPower);
    }
}

// ---- For hosts: nothing in the library calls these ----

void AudioVoiceNRoutBeforeTCS(PmwfBandState* band, const float* noise, float* post_snr, const float* prior_snr,
                              float* clean_power)
{
    // Goes first because the clean power is computed from its post SNR. It renews noisePrev as
    // well.
    find_post_snr(*band, noise, post_snr);
    estimate_clean_power(*band, prior_snr, post_snr, band->bins(), clean_power);
}

float AudioPmwfGainCalc(float mu, float xi, float gamma, float floor)
{
    // With mu = 1 this is the formula of find_gains. With mu = 0.5 the second term vanishes and
    // the gain is ξ / (0.5 + ξ), or 0.667 for ξ = 1.
    const float square = xi * xi + (2.0f * mu - 1.0f) * (mu + xi) * xi / std::max(gamma, kTinyPower);
    return std::min(std::max(floor, (xi + approx::root(square)) / (2.0f * (mu + xi))), 1.0f);
}

FloatX4 ZelvoPmwfLogF32q(FloatX4 x)
{
    return FloatX4{approx::log(x[0]), approx::log(x[1]), approx::log(x[2]), approx::log(x[3])};
}

FloatX4 ZelvoPmwfExpF32q(FloatX4 x)
{
    return pmwf::exp(x);
}

FloatX4 ZelvoPmwfInverse32F32q(FloatX4 x)
{
    // The same variant that find_gains uses, so a host gets matching values.
    return reciprocal4<3>(x);
}

FloatX4 ZelvoPmwfInSqrt32F32q(FloatX4 x)
{
    return reciprocal_root4<3>(x);
}

}  // extern "C"
