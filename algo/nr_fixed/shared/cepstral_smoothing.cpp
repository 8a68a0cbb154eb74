// Temporal cepstrum smoothing of a reducer's speech estimate, in stretches of 4 kHz.
#include <algorithm>

#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/nr_fixed/shared/bin_math.h"
#include "algo/nr_fixed/shared/cepstrum.h"
#include "algo/nr_fixed/shared/gain_stage.h"

using namespace fix;
using namespace per_bin;

// Turns a frame's magnitudes and first gains into a steadier speech estimate and derives the final
// gains from it. The estimate's log spectrum is transformed to a cepstrum, smoothed over time
// there, transformed back and raised to magnitudes again; the lower and the upper half go through
// this separately, each with its own part of the caller's memory. Squared and divided by the
// noise, the result is the prior ratio for the gain rule. The caller's scratch carries all
// intermediate values, and its memories must persist from frame to frame.
constexpr std::array<int16_t, 16> G_AUDIO_COMMON_SMOOTH_COEF = {0,     0,     0,     0,     0,     0,     3277,  13108,
                                                                19661, 26214, 26214, 27853, 29491, 31130, 31130, 32670};

namespace {

// The logarithm is of magnitude / 2^bits, below and above 4 kHz.
constexpr int16_t kLowerFractionBits = 4;
// The logarithm and the exponential of a half must use the same number of bits, or the magnitudes
// come back scaled.
constexpr int16_t kUpperFractionBits = 5;

// The shortest pitch period, in each cepstrum's own samples: about 420 Hz.
constexpr int kFirstPitchQuefrency = 19;
// This cepstrum covers a narrower range of frequencies, so its samples lie further apart and the
// same period takes about half as many.
constexpr int kFirstLowBandPitchQuefrency = 10;

// The bins that take the louder of the two smoothings, and those below that carry no speech.
constexpr int kFirstLowBandBin = 3;
// Inclusive. Bin 2 lies between the two groups and takes the full-band smoothing alone.
constexpr int kLastLowBandBin = 15;
constexpr int kSpeechlessBins = 2;

// The exponential's argument wraps beyond 44; long before that its result is 0 or full scale.
constexpr int32_t kLargestLogQ16 = qn(40.0, 16);

// Laid over the caller's scratch words, so it holds nothing from one frame to the next. Both
// halves use the log spectrum and the work area in turn.
struct Scratch {
    int32_t speech[2 * cepstrum::kBins];  // the estimate, then its smoothed form
    int32_t logSpectrumQ16[cepstrum::kWords];
    int32_t lowBandQ16[cepstrum::kWords];
    int32_t work[cepstrum::kWorkWords];
};
static_assert(sizeof(Scratch) <= kTcsScratchWords * sizeof(int32_t));
static_assert(kTcsScratchWords >= 4 * 2 * cepstrum::kBins, "the gain rule's work");

// A log spectrum of `bins` bins becomes its smoothed form, in place.
void smooth_log_spectrum(int32_t* data_q16, int bins, int32_t* memory_q16, int first_pitch_quefrency,
                         int32_t pitch_peak_q16, int32_t* work)
{
    const int points = 2 * bins;
    AudioCommonRealIfft(data_q16, points, work);
    constexpr int kEnvelope = G_AUDIO_COMMON_SMOOTH_COEF.size();
    for (int q = 0; q < kEnvelope; ++q) {
        // The weight is the share of the old value. The first six are 0, so the coarse shape of
        // the spectrum follows at once; finer detail follows more slowly. At 32670 a step from 0
        // to 32768 moves the memory by only 98 in one frame.
        memory_q16[q] = smoothed(memory_q16[q], data_q16[q], G_AUDIO_COMMON_SMOOTH_COEF[q]);
    }
    for (int q = kEnvelope; q < bins; ++q) {
        memory_q16[q] = smoothed(memory_q16[q], data_q16[q], G_AUDIO_COMMON_SMOOTH_COEF.back());
    }
    // Below the shortest pitch period the smoothed value is used even if the new one is large.
    std::copy_n(memory_q16, first_pitch_quefrency, data_q16);
    for (int q = first_pitch_quefrency; q < bins; ++q) {
        const int32_t smoothed_q16 = memory_q16[q];
        // A value above the threshold is taken as pitch and passes unsmoothed, so that a voice's
        // onset is not delayed. One exactly at the threshold is smoothed. The memory has been
        // updated in either case.
        data_q16[q] = data_q16[q] > pitch_peak_q16 ? data_q16[q] : smoothed_q16;
    }
    data_q16[bins] = 0;
    // Mirrors the first half so that the sequence is even and its transform real. With 4 bins,
    // word 5 takes word 3 and word 7 takes word 1.
    std::reverse_copy(data_q16 + 1, data_q16 + bins, data_q16 + bins + 1);
    AudioCommonRealfft(data_q16, points, work);
}

void magnitudes_of_log_spectrum(const int32_t* log_spectrum_q16, int16_t fraction_bits, int32_t* magnitudes)
{
    int64_t logs_q16[cepstrum::kBins];
    for (int k = 0; k < cepstrum::kBins; ++k) {
        // Takes the real parts only, which are the even words; the clamp must come before the
        // exponential.
        logs_q16[k] = std::clamp(log_spectrum_q16[2 * k], -kLargestLogQ16, kLargestLogQ16);
    }
    AudioCommonVecExpoQs(magnitudes, logs_q16, cepstrum::kBins, fraction_bits);
}

// low_band_memory_q16 may be null.
void smooth_lower_half(Scratch& scratch, int32_t* memory_q16, int32_t* low_band_memory_q16, int32_t pitch_peak_q16)
{
    int32_t* const full = scratch.logSpectrumQ16;
    int32_t* const low = scratch.lowBandQ16;
    cepstrum::log_spectrum(scratch.speech, kLowerFractionBits, full);
    if (low_band_memory_q16 != nullptr) {
        // Has to be copied before the full band is smoothed, as that overwrites the log spectrum
        // in place.
        std::copy_n(full, 2 * kTcsLowBandWords, low);
        cepstrum::close_log_spectrum(low, kTcsLowBandWords);
        smooth_log_spectrum(low, kTcsLowBandWords, low_band_memory_q16, kFirstLowBandPitchQuefrency, pitch_peak_q16,
                            scratch.work);
    }
    smooth_log_spectrum(full, cepstrum::kBins, memory_q16, kFirstPitchQuefrency, pitch_peak_q16, scratch.work);
    if (low_band_memory_q16 != nullptr) {
        for (int k = kFirstLowBandBin; k <= kLastLowBandBin; ++k) {
            // The larger logarithm also belongs to the larger magnitude, so the choice can be made
            // before the exponential.
            full[2 * k] = std::max(full[2 * k], low[2 * k]);
        }
    }
    magnitudes_of_log_spectrum(full, kLowerFractionBits, scratch.speech);
    // Zero speech makes the prior ratio 0 for these bins. It must be set after the exponential,
    // which writes all bins.
    std::fill_n(scratch.speech, kSpeechlessBins, 0);
}

void smooth_upper_half(Scratch& scratch, int32_t* memory_q16, int32_t pitch_peak_q16)
{
    int32_t* const speech = scratch.speech + cepstrum::kBins;
    cepstrum::log_spectrum(speech, kUpperFractionBits, scratch.logSpectrumQ16);
    smooth_log_spectrum(scratch.logSpectrumQ16, cepstrum::kBins, memory_q16, kFirstPitchQuefrency, pitch_peak_q16,
                        scratch.work);
    magnitudes_of_log_spectrum(scratch.logSpectrumQ16, kUpperFractionBits, speech);
}

}  // namespace

void AudioCommonTcs(AudioCommonState* common, int16_t bins, int16_t scratch_offset, int16_t pitch_peak_q16,
                    int16_t judge_on, int16_t snr_class, int32_t* residual, int16_t* noise_type, int32_t* low_band_q16,
                    int32_t* full_band_q16, int16_t rule_weight_q15, int16_t floor_q15, const int32_t* magnitudes,
                    const int32_t* noise, int32_t* prior_q15, const int32_t* posterior_q15, int16_t* gains_q15,
                    int32_t* scratch, int8_t full_band_only)
{
    auto& work = *reinterpret_cast<Scratch*>(scratch + scratch_offset);
    for (int k = 0; k < bins; ++k) {
        // The residual is the exact difference, so both parts add up to the input: 80000 at a gain
        // of 16384 gives 40000 and 40000.
        work.speech[k] = times_gain(magnitudes[k], gains_q15[k]);
        residual[k] = magnitudes[k] - work.speech[k];
    }
    // Both arrays need one entry more than `bins`. The last one has no gain and borrows that of
    // the bin below.
    residual[bins] = magnitudes[bins] - times_gain(magnitudes[bins], gains_q15[bins - 1]);
    // The noise is judged from what the first gains removed, in the lower half only. Otherwise the
    // caller's noise type stays as it was.
    if (judge_on == 1 && full_band_only == 0) {
        AudioCommonCalcNoiseType(common, 1, residual, cepstrum::kBins);
        *noise_type = common->noiseTypeState.noiseTypeOut;
    }

    // In noise the pitch peak is lower.
    const int32_t kept_peak_q16 = judge_on == 1 && snr_class > 0 ? pitch_peak_q16 >> 1 : pitch_peak_q16;
    // Without the low band its memory is neither read nor updated, so it resumes later from its
    // old values.
    const bool with_low_band = full_band_only == 0 && snr_class > 0;
    smooth_lower_half(work, full_band_q16, with_low_band ? low_band_q16 : nullptr, kept_peak_q16);
    if (bins > cepstrum::kBins) {
        smooth_upper_half(work, full_band_q16 + cepstrum::kBins, kept_peak_q16);
    }

    AudioCommonVecvec2iLdivideQ(work.speech, noise, 15, bins, prior_q15);
    for (int k = 0; k < bins; ++k) {
        // The division gives a ratio of magnitudes, but the rule needs one of powers: 40000 over
        // 10000 is 4.0 and becomes 16.0. Ratios of 256.0 and more end at full scale.
        prior_q15[k] = squared_q15(prior_q15[k]);
    }
    // The rule works in the same scratch words as the smoothing, so nothing in `work` may be used
    // after this call.
    AudioCommonMapGain(gains_q15, prior_q15, posterior_q15, bins, rule_weight_q15, floor_q15, scratch + scratch_offset);
}
