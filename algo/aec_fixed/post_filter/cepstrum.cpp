// The cepstrum is the transform of a logarithmic spectrum: the envelope lies in its first
// few values, a voice's harmonics make one peak at the pitch period, and the rest is chance.
// Averaging only that rest over time steadies a spectrum without blurring speech.
//
//   0 ... 2 kHz   from the cepstrum of the bins up to 4 kHz, with the pitch emphasised
//   2 ... 4 kHz   from the same, with the pitch as it is
//   4 ... 8 kHz   from the cepstrum of all bins, without regard to the pitch
#include "algo/aec_fixed/state.h"
#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/mmhf/mmhf.h"

using namespace aec_fixed;

constinit const int32_t G_AUDIO_AEC_CEP_FIX[16] = {0,        0,         0,         0,         0,        0,
                                                   q31(0.1), q31(0.4),  q31(0.6),  q31(0.8),  q31(0.8), q31(0.85),
                                                   q31(0.9), q31(0.95), q31(0.95), q31(0.997)};

namespace {

constexpr int kLogBits = 16;
constexpr int kLowWords = 2 * kAecLowCepstrum + 2;

struct Work {
    int32_t logPower[kSpectrumWords];
    int32_t plain[kLowWords];
    int32_t emphasised[kLowWords];
};
static_assert(sizeof(Work) == kCepstrumWorkWords * sizeof(int32_t));

// Moves the smoothed cepstrum towards this frame's. `spacing` neighbours share one weight of the table.
void steady(int32_t* smooth, const int32_t* now, int bins, int spacing)
{
    const auto step = [&](int i, int32_t keep_q31) {
        smooth[i] = add32(now[i], mul_round_q31(keep_q31, sub32(smooth[i], now[i])));
    };
    constexpr int kLastWeight = std::ssize(G_AUDIO_AEC_CEP_FIX) - 1;
    for (int i = 0; i < kLastWeight * spacing; ++i) {
        step(i, G_AUDIO_AEC_CEP_FIX[i / spacing]);
    }
    for (int i = kLastWeight * spacing; i < bins; ++i) {
        step(i, G_AUDIO_AEC_CEP_FIX[kLastWeight]);
    }
}

// Right shifts round to the nearest, left shifts clamp.
void rescale(int32_t* values, int count, int shift_right)
{
    if (shift_right > 0) {
        std::transform(values, values + count, values, [=](int32_t x) { return shr_round32(x, shift_right); });
    } else {
        AudioCommonShr32Vec(values, count, sat16(shift_right), values);
    }
}

// Turns `bins` logarithms with `bits` fraction bits into their cepstrum, and brings its first half and
// the smoothed one to one format, scale.q, that leaves `spare_bits` free in both.
void to_cepstrum(const AudioAecState& state, int32_t* values, int bins, int bits, int32_t* smooth,
                 AecCepstrumScale& scale, int spare_bits)
{
    add_top_bin(values, bins, bits);
    const int q = bits + AecRealifftOpt(values, 2 * bins, nullptr);
    const int head = AudioCommonFftNorm(values, 2 * bins);
    if (state.frameCount == 1) {
        std::copy_n(values, bins, smooth);
        scale = {sat16(q), sat16(norm32(AudioCommonMaxAbs32Vec(values, bins)))};
    }
    const int common_q = std::min(scale.q + scale.head, q + head) - spare_bits;
    rescale(values, bins, q - common_q);
    rescale(smooth, bins, scale.q - common_q);
    scale.q = sat16(common_q);
}

// Back from the first half of a cepstrum, which is used up, to the ratios of a band.
void take_ratios(const AudioAecState& state, int32_t* cepstrum, int bins, int q, Band band, const int64_t* res_echo,
                 int32_t* xi_q15)
{
    std::reverse_copy(cepstrum + 1, cepstrum + bins, cepstrum + bins + 1);
    cepstrum[bins] = cepstrum[2 * bins] = cepstrum[2 * bins + 1] = 0;
    AecRealfft(cepstrum, 2 * bins, sat16(kLogBits - q), nullptr);
    AecPrioriSnrCep(cepstrum + 2 * band.first, band.count(), sat16(2 * state.specExp), res_echo + band.first,
                    xi_q15 + band.first);
}

void smooth_low_band(AudioAecState& state, Work& work, int bits, const int64_t* res_echo, int32_t* xi_q15)
{
    constexpr int kBins = kAecLowCepstrum;
    AecPostFilterState& post = state.post;
    AecCepstrumScale& scale = post.cepSmoothScale;
    std::copy_n(work.logPower, 2 * kBins, work.plain);
    to_cepstrum(state, work.plain, kBins, bits, post.cepSmooth, scale, post.cepPeakShift);

    steady(post.cepSmooth, work.plain, kBins, 1);
    scale.head = sat16(norm32(AudioCommonMaxAbs32Vec(post.cepSmooth, kBins)));

    // The pitch passes unsmoothed, and leaves no trace in the average.
    const int32_t least_peak = shl32(post.cepPeakThresh, scale.q - kLogBits);
    for (int i = 0; i < kBins; ++i) {
        const int32_t now = work.plain[i];
        if (now > least_peak && i >= post.cepLowCount) {
            work.emphasised[i] = shl32(now, post.cepPeakShift);
            post.cepSmooth[i] = 0;
        } else {
            work.plain[i] = work.emphasised[i] = post.cepSmooth[i];
        }
    }
    take_ratios(state, work.emphasised, kBins, scale.q, {0, kBins / 2 - 1}, res_echo, xi_q15);
    take_ratios(state, work.plain, kBins, scale.q, {kBins / 2, kBins - 1}, res_echo, xi_q15);
}

// Twice the bins make a cepstrum whose values lie half as far apart.
void smooth_high_band(AudioAecState& state, int32_t* values, int bits, const int64_t* res_echo, int32_t* xi_q15)
{
    int32_t* const smooth = state.post.cepSmoothWb;
    AecCepstrumScale& scale = state.post.cepSmoothWbScale;
    to_cepstrum(state, values, kMaxBins, bits, smooth, scale, 0);
    steady(smooth, values, kMaxBins, 2);
    std::copy_n(smooth, kMaxBins, values);
    scale.head = sat16(norm32(AudioCommonMaxAbs32Vec(smooth, kMaxBins)));
    take_ratios(state, values, kMaxBins, scale.q, {kAecLowCepstrum, kMaxBins - 1}, res_echo, xi_q15);
}

}  // namespace

void AecPrioriSnrCep(const int32_t* log_power_q16, int32_t count, int16_t exponent, const int64_t* res_echo,
                     int32_t* xi_q15)
{
    Zelvo_MMHF_PrioriSNRCep_HIFI(log_power_q16, count, exponent, res_echo, xi_q15);
}

void AecCepstralPrioriSnrOrsa2(AudioAecState* state, void* work_area, int32_t* xi_q15, const int32_t* speech,
                               const int64_t* res_echo)
{
    Work& work = *static_cast<Work*>(work_area);
    const int bits = Zelvo_MMHF_VecPowLn_Q_HIFI(work.logPower, speech, state->specExp, state->binCount);
    smooth_low_band(*state, work, bits, res_echo, xi_q15);
    if (state->band == 1) {
        smooth_high_band(*state, work.logPower, bits, res_echo, xi_q15);
    }
}
