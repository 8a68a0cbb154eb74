// Bin gains from a speech estimate whose fine structure is averaged over seconds in the
// cepstrum, while its envelope and its pitch follow at once. Leaves no musical noise.
#include <algorithm>

#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/vectors.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;

// The weight of the old value in the envelope's quefrencies, Q15.
extern "C" TALKWELL_API const std::array<int16_t, 15> zelvo_anr_cep_low_tab;
const std::array<int16_t, 15> zelvo_anr_cep_low_tab = {0,     0,     0,     0,     0,     0,     3277, 13107,
                                                       19661, 26214, 26214, 27853, 29491, 31130, 32604};

namespace {

constexpr int kFirstFineQuefrency = zelvo_anr_cep_low_tab.size();
constexpr int16_t kFineKeepQ15 = 32670;  // 0.997: 3.3 s
constexpr int32_t kCepsParamStep = 256;
constexpr int32_t kLeastPriorQ15 = q15(0.01);
constexpr int kExponentialBits = 11;  // of the exponential's argument

// `cepstrum_q15` becomes its smoothed form, up to and with `last`.
void smooth_cepstrum(AudioAnrState& state, int last, int32_t* cepstrum_q15)
{
    int32_t* const memory_q15 = state.cepstrumQ15;
    int32_t pitch_peak_q15 = 0;
    const int pitch =
        AudioCommonMaxId32Vec(cepstrum_q15, kFirstFineQuefrency, static_cast<int16_t>(last), &pitch_peak_q15);
    for (int q = 0; q < kFirstFineQuefrency; ++q) {
        memory_q15[q] = cepstrum_q15[q] = smooth_q15(memory_q15[q], cepstrum_q15[q], zelvo_anr_cep_low_tab[q]);
    }
    const int32_t kept_above_q15 = state.tuning.cepsParam * kCepsParamStep;
    for (int q = kFirstFineQuefrency; q <= last; ++q) {
        memory_q15[q] = smooth_q15(memory_q15[q], cepstrum_q15[q], kFineKeepQ15);
        cepstrum_q15[q] = cepstrum_q15[q] > kept_above_q15 ? cepstrum_q15[q] : memory_q15[q];
    }
    cepstrum_q15[pitch] = pitch_peak_q15;
}

}  // namespace

int16_t Zelvo_ANR_FFT(int16_t n, int32_t* data, int32_t* out, int16_t* exponent_out)
{
    *exponent_out = sat16(AudioCommonFft(n, data, out, nullptr) + 16);
    return *exponent_out;
}

void Zelvo_ANR_Cepstral_PriSnr(AudioAnrState* state, const int32_t* speech, const int32_t* noise, int32_t /*unused*/,
                               int32_t* prior_q15, int32_t* transform, int32_t* cepstrum)
{
    const int16_t points = state->fftLength;
    const int last = points / 2;
    AudioCommonCalcCeps(speech, cepstrum, points, transform);
    smooth_cepstrum(*state, last, cepstrum);
    std::reverse_copy(cepstrum + 1, cepstrum + last, cepstrum + last + 1);

    // The cepstrum of the power in Q15 is that of the magnitude in Q16.
    int16_t exponent = 0;
    Zelvo_ANR_FFT(points, cepstrum, transform, &exponent);
    int16_t logs_q11[kAnrBinWords];
    for (int k = 0; k <= last; ++k) {
        logs_q11[k] = sat16(shr32(transform[2 * k], exponent - kExponentialBits));
    }
    int32_t* const smoothed = cepstrum;
    AudioCommonVecFnExp(logs_q11, static_cast<int16_t>(last + 1), smoothed, 15);
    AudioCommonVecvec2iLdivideQ(smoothed, noise, 15, last + 1, prior_q15);
}

void zelvo_ANR_TcsProcess(AudioAnrState* state, const int32_t* bin_magnitudes, const int32_t* noise, int32_t* speech,
                          int16_t* bin_gains_q15, int32_t* transform, int32_t* cepstrum)
{
    const int bins = anr_bins(*state);
    for (int k = 0; k < bins; ++k) {
        speech[k] = scale_round_q15(bin_magnitudes[k], bin_gains_q15[k]);
    }
    int32_t* const prior_q15 = speech;
    Zelvo_ANR_Cepstral_PriSnr(state, speech, noise, 0, prior_q15, transform, cepstrum);
    Zelvo_ANR_SetMinInt(prior_q15, bins, kLeastPriorQ15);
    Zelvo_ANR_Wiener_Gain(prior_q15, bins, bin_gains_q15);
}
