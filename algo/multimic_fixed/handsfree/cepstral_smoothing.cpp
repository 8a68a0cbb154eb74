// Smooths the enhanced spectrum over time in its cepstrum, where speech and twittering noise
// lie apart: the envelope (the first quefrencies) and the pitch (a peak) follow at once, all
// else slowly. Transformed back and divided by the noise, it is the a-priori SNR.
//
//   0 ... split ........ 4 kHz ............ 8 kHz
//   pitch     | pitch     | from the cepstrum
//   emphasised| as it is  | of the whole band
#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

constexpr int kEnvelopeQuefrencies = 15;
constexpr int32_t kPitchPeakQ24 = qn(0.36, kCepstrumBits);  // as clear as for the noise estimate's pitch
constexpr int32_t kKeepPeakQ31 = q31(0.98);

void to_cepstrum_q24(int32_t* logs, int bins, int fraction_bits)
{
    AudioCommonShr32Vec(logs, bins, sat16(cepstrum_of_logs(logs, bins, fraction_bits) - kCepstrumBits), logs);
}

void snr_from_cepstrum(int32_t* cepstrum_q24, int bins, int first, int end, const int64_t* noise, int32_t* prior_q15)
{
    logs_of_cepstrum(cepstrum_q24, bins);
    int32_t* const logs_q16 = cepstrum_q24;
    for (int i = 2 * first; i < 2 * end; ++i) {
        logs_q16[i] = std::clamp(logs_q16[i], -kLargestExponentQ16, kLargestExponentQ16);
    }
    Zelvo_MMHF_PrioriSNRCep_HIFI(logs_q16 + 2 * first, end - first, kPowerBits, noise + first, prior_q15 + first);
}

// The tracker names a lag even in noise.
bool comb_confirms(int16_t lag, const int32_t* enhanced, const int64_t* noise, SmootherWork& work)
{
    auto& [power, flags, teeth] = work.comb;
    for (int k = 0; k < kLowBins; ++k) {
        power[k] = bin_power(enhanced, k);
    }
    const Pitch pitch = {lag, nullptr};
    Zelvo_MMHF_fHarmonicsSelection_HIFI(flags, &pitch, kCombFromLag, power, noise, 0, teeth);
    return count_flags(flags, 0, kLowBins) > 0;
}

// `plain` comes as this frame's cepstrum. Without `emphasise` the two results are the same.
void smooth_low_band(CepstralSmoother& smoother, int32_t talker_q31, bool emphasise, int32_t emphasis_q15,
                     SmootherWork& work)
{
    if (smoother.frames == 1) {
        std::copy_n(work.plain, kLowBins, smoother.lowQ24);
        std::copy_n(work.plain, kLowBins, smoother.lowPeakQ24);
    }
    for (int q = 0; q < kLowBins; ++q) {
        const int32_t now = work.plain[q];
        int32_t& smoothed = smoother.lowQ24[q];
        int32_t& peak = smoother.lowPeakQ24[q];
        smoothed = blend_q31(smoothed, now, smoother.keepQ31[q]);
        peak = std::max(now, blend_q31(peak, now, kKeepPeakQ31));
        const bool pitch = q >= kEnvelopeQuefrencies && peak > kPitchPeakQ24;
        work.plain[q] = pitch ? blend_q31(now, smoothed, talker_q31) : smoothed;
        work.emphasised[q] = pitch && emphasise ? scale_round_q15(now, emphasis_q15) : work.plain[q];
    }
}

// A lag without a comb to show for it must not ring on.
void forget_pitch(CepstralSmoother& smoother, int lag, SmootherWork& work)
{
    for (int q = std::max(lag - 1, 0); q <= std::min(lag + 1, kLowBins - 1); ++q) {
        if (smoother.lowPeakQ24[q] <= kPitchPeakQ24) {
            smoother.lowQ24[q] = work.plain[q] = work.emphasised[q] = 0;
        }
    }
}

// Its quefrencies are half as long as the low band's.
void smooth_wide_band(CepstralSmoother& smoother, int32_t* cepstrum_q24)
{
    if (smoother.frames == 1) {
        std::copy_n(cepstrum_q24, kWideBins, smoother.wideQ24);
    }
    for (int q = 0; q < kWideBins; ++q) {
        cepstrum_q24[q] = smoother.wideQ24[q] =
            blend_q31(smoother.wideQ24[q], cepstrum_q24[q], smoother.keepQ31[q / 2]);
    }
}

}  // namespace

extern "C" void Zelvo_MMHF_CepstralPrioriSNROrsa_HIFI(CepstralSmoother* smoother, int32_t* prior_q15,
                                                      const int32_t* enhanced, const int64_t* noise, int16_t lag,
                                                      int32_t talker_q31, int32_t emphasis_q15, SmootherWork* work)
{
    ++smoother->frames;
    const bool wide = smoother->wideBand == 1;
    const int fraction_bits = Zelvo_MMHF_VecPowLn_Q_HIFI(work->wide, enhanced, kExponent, wide ? kWideBins : kLowBins);
    std::copy_n(work->wide, 2 * kLowBins, work->plain);
    to_cepstrum_q24(work->plain, kLowBins, fraction_bits);

    const bool refuted = lag != kNoLag && !comb_confirms(lag, enhanced, noise, *work);
    smooth_low_band(*smoother, talker_q31, !refuted, emphasis_q15, *work);
    if (refuted) {
        forget_pitch(*smoother, lag, *work);
    }
    snr_from_cepstrum(work->emphasised, kLowBins, 0, smoother->splitBin, noise, prior_q15);
    snr_from_cepstrum(work->plain, kLowBins, smoother->splitBin, kLowBins, noise, prior_q15);

    if (wide) {
        to_cepstrum_q24(work->wide, kWideBins, fraction_bits);
        smooth_wide_band(*smoother, work->wide);
        snr_from_cepstrum(work->wide, kWideBins, kLowBins, kWideBins, noise, prior_q15);
    }
}
