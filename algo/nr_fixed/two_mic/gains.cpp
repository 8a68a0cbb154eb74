// From magnitudes and noise to a gain for each bin, and a cap on all of them between words.
#include <algorithm>

#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixblocks.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/nr_fixed/shared/bin_math.h"
#include "algo/nr_fixed/shared/coherence.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;
using namespace per_bin;

namespace {

// Turns magnitudes and a noise estimate into gains in three steps that hand their arrays on. The
// first derives prior and posterior SNRs from amplitude ratios and maps them to gains. The second
// needs those gains and SNRs: it rebuilds harmonics from the speech they let through, corrects the
// prior SNR in place and maps again. The last measures how much energy the gains keep, follows
// that over the frames in the state, and caps the gains while it is low. Each step overwrites the
// caller's scratch memory, so nothing in there survives from one to the next.
constexpr int32_t kLeastPriorRatioQ15 = 5676;  // -15.2 dB
constexpr int kWindowFrames = 3;

// The frame gain is a ratio of energies. It falls slowly and rises at once.
constexpr int32_t kFallingByQ15 = q15(0.01);
constexpr int32_t kFallingKeepQ31 = 2061684302;  // 0.96005
constexpr int32_t kFallingTakeQ31 = q31(0.04);
constexpr int32_t kHighestCapQ15 = 3275;  // 0.1
constexpr int32_t kNoisyTargetKeepQ31 = q31(0.95);
constexpr int32_t kQuietTargetKeepQ31 = q31(0.8);
constexpr int32_t kQuietTargetQ15 = 10001;

struct HarmonicWork {
    int32_t speech[kTmnrSpectrumWords];
    int32_t rectified[kTmnrSpectrumWords];
    int32_t transform[2 * kTmnrSpectrumWords];
};
// TMNR_HEM lays this struct over the caller's scratch memory, so it must not outgrow it.
static_assert(sizeof(HarmonicWork) <= kTmnrScratchBytes);

void gains_of_snrs(const AudioTmnrState& state, const int32_t* prior_q15, const int32_t* posterior_q15,
                   int16_t* gains_q15, int32_t* work)
{
    AudioCommonMapGain(gains_q15, prior_q15, posterior_q15, state.bins, state.settings.ruleWeightQ15,
                       state.settings.scene.gainFloorQ15, work);
    // The SNRs cover state.bins bins, but the spectrum has one more at its top. That one borrows
    // its neighbour's gain, so gains_q15 needs room for bins + 1 values.
    gains_q15[state.bins] = gains_q15[state.bins - 1];
}

void apply(const int16_t* gains_q15, int16_t floor_q15, const int32_t* __restrict spectrum, int bins,
           int32_t* __restrict out)
{
    for (int k = 0; k < bins; ++k) {
        times_gain(Bin::of(spectrum, k), std::max<int32_t>(gains_q15[k], floor_q15)).store(out, k);
    }
}

// A rectified voice has all multiples of its pitch again, also those that the gains took for noise.
void rectify(const AudioTmnrState& state, HarmonicWork& work)
{
    const int words = state.fftLength + 2;
    const int window = kWindowFrames * state.frameLength;
    int32_t* const samples = work.rectified;
    // The transforms work in place, and restored_powers still needs the speech spectrum
    // afterwards.
    std::copy_n(work.speech, words, samples);
    AudioCommonRealIfft(samples, state.fftLength, work.transform);
    std::transform(samples, samples + window, samples, [](int32_t sample) { return std::max(sample, 0); });
    // Clears what lies behind the three frames, along with the two extra words that the spectrum
    // needs and the samples don't.
    std::fill(samples + window, samples + words, 0);
    AudioCommonRealfft(samples, state.fftLength, work.transform);
}

// The mean power of the weighted harmonics and of what the speech has beside them. Overwrites both spectra.
void restored_powers(HarmonicWork& work, int bins, int32_t weight_q13, int64_t* powers)
{
    for (int i = 0; i < 2 * bins; ++i) {
        // Four times a Q13 weight is the same weight in Q15: 8192 becomes 32768, which is 1.0.
        // This has to come before the subtraction below, which takes the weighted harmonics out of
        // the speech.
        work.rectified[i] = scale_round_q15(work.rectified[i], 4 * weight_q13);
    }
    for (int i = 0; i < 2 * bins; ++i) {
        work.speech[i] = sub32(work.speech[i], work.rectified[i]);
    }
    for (int k = 0; k < bins; ++k) {
        const Bin harmonic = Bin::of(work.rectified, k);
        const Bin rest = Bin::of(work.speech, k);
        // Each half is shifted before the addition, which leaves the sum of two large powers room
        // in 64 bits.
        powers[k] = (power64(harmonic.re, harmonic.im) >> 1) + (power64(rest.re, rest.im) >> 1);
    }
}

void follow_frame_gain(AudioTmnrState& state, int32_t now_q15)
{
    TmnrGainState& gain = state.gain;
    if (state.frames == 1) {
        gain.lastFrameGainQ15 = gain.frameGainQ15 = state.settings.scene.gainFloorQ15;
        gain.frameGainTargetQ15 = state.settings.frameGainTargetQ15;
    }
    // Compares the previous frame's gain, not the present one, so a rise takes effect a frame
    // late. From 0.5, with the last and the present gain at 0.1, the mean goes to 0.484. A jump to
    // 0.9 then still counts for only 4 % and gives 0.50; the next 0.9 is averaged half and half
    // and gives 0.70.
    if (gain.lastFrameGainQ15 + kFallingByQ15 < gain.frameGainQ15) {
        gain.frameGainQ15 = mul_round_q31(gain.frameGainQ15, kFallingKeepQ31) + mul_round_q31(now_q15, kFallingTakeQ31);
    } else {
        gain.frameGainQ15 = (gain.frameGainQ15 + now_q15) >> 1;
    }
    gain.lastFrameGainQ15 = now_q15;

    const bool noisy = tmnr_has(state, kTmnrSnrJudge) && state.judge.snrClass > kTmnrSnrHigh;
    gain.frameGainTargetQ15 = noisy ? blend_q31(gain.frameGainTargetQ15, now_q15, kNoisyTargetKeepQ31)
                                    : blend_q31(gain.frameGainTargetQ15, kQuietTargetQ15, kQuietTargetKeepQ31);
}

}  // namespace

void TMNR_DDA(const AudioTmnrState* state, const int32_t* magnitudes, const int32_t* noise, int32_t* prior_q15,
              int32_t* ratio_q15, int32_t* posterior_q15, int16_t* gains_q15, int16_t pause, int32_t* work)
{
    const int bins = state->bins;
    const TmnrSettings& settings = state->settings;

    // Below 4 kHz the past counts less in a bin that had speech, so that it can end without a tail.
    int32_t* const most_alpha_q31 = work;
    for (int k = 0; k < kTmnrNarrowBins; ++k) {
        // The limit is 1 / (1 + SNR): a weighted SNR of 1.0 allows the past a share of 0.5, one of
        // 3.0 only 0.25.
        most_alpha_q31[k] = add32(state->perBin.weightedSnrQ15[k], kMax16);
    }
    AudioCommonSclvec2iLdivideQ(kMax16, most_alpha_q31, 31, kTmnrNarrowBins, most_alpha_q31);
    std::fill(most_alpha_q31 + kTmnrNarrowBins, most_alpha_q31 + bins, settings.pauseAlphaQ31);

    int32_t* const last_q15 = work + bins;
    AudioCommonVecvec2iLdivideQ(magnitudes, noise, 15, bins, ratio_q15);
    AudioCommonVecvec2iLdivideQ(state->perBin.speech, noise, 15, bins, last_q15);
    const int32_t alpha_q31 = pause == 1 ? settings.pauseAlphaQ31 : settings.speechAlphaQ31;
    for (int k = 0; k < bins; ++k) {
        const int32_t now_q15 = ratio_q15[k] - kMax16;
        // Together with the next line this is alpha * last + (1 - alpha) * now, in amplitudes. For
        // a ratio of 3.0, a last value of 1.0 and an alpha of 0.5, now is 2.0, the past adds -0.5
        // and the speech is 1.5, so the prior SNR is 2.25 and the posterior 9. A ratio below 1
        // makes now negative; the lower limit keeps the square from turning that into a high SNR.
        const int32_t past_q15 = times_share(sub32(last_q15[k], now_q15), std::min(alpha_q31, most_alpha_q31[k]));
        const int32_t speech_q15 = std::max(now_q15 + past_q15, kLeastPriorRatioQ15);
        prior_q15[k] = squared_q15(speech_q15);
        posterior_q15[k] = squared_q15(ratio_q15[k]);
    }
    gains_of_snrs(*state, prior_q15, posterior_q15, gains_q15, work);
}

void TMNR_HEM(const AudioTmnrState* state, const int32_t* spectrum, const int32_t* noise, int32_t* prior_q15,
              const int32_t* posterior_q15, int16_t* gains_q15, int32_t* work)
{
    HarmonicWork& w = *reinterpret_cast<HarmonicWork*>(work);
    const int bins = state->bins;
    const AudioTmnrSceneTuning& tuning = state->settings.scene;
    apply(gains_q15, 0, spectrum, bins + 1, w.speech);
    rectify(*state, w);

    int64_t powers[kTmnrWideBins];
    restored_powers(w, bins, tuning.harmonicWeightQ13, powers);
    // The transforms are done, so their work area can hold both sides of the division.
    int32_t* const snr_q15 = w.transform;
    int32_t* const noise_power = w.transform + bins;
    for (int k = 0; k < bins; ++k) {
        const int64_t power = powers[k];
        const int64_t divisor = int64_t{noise[k]} * noise[k];
        // Both sides get the same shift, so their ratio stays while the larger one fills the upper
        // 32 bits. A power of 2^40 over 2^36, shifted by 22, becomes 2^30 over 2^26, still 16.
        const int headroom = headroom64(power | divisor);
        snr_q15[k] = high32(power << headroom);
        // A noise that is merely far below the speech must not become the divisor 0, which gives no SNR.
        noise_power[k] = std::max(high32(divisor << headroom), divisor > 0 ? 1 : 0);
    }
    AudioCommonVecvec2iLdivideQ(snr_q15, noise_power, 15, bins, snr_q15);
    AudioCommonSmoothAmplitude(prior_q15, prior_q15, snr_q15, tuning.harmonicSmoothingQ15, bins);
    // This takes the memory under w as its scratch, so nothing in w may be read from here on.
    gains_of_snrs(*state, prior_q15, posterior_q15, gains_q15, work);
}

int32_t TMNR_CalcFrmGainSm(AudioTmnrState* state, const int32_t* spectrum, int16_t* gains_q15, int32_t* work)
{
    const int bins = state->bins + 1;
    const int16_t floor_q15 = state->settings.scene.gainFloorQ15;
    apply(gains_q15, floor_q15, spectrum, bins, work);
    const int32_t kept_q15 = AudioTmnrDiv64BitQ15(AudioTmnrSumPower64BitFp(work, kTmnrEnergyShift, bins),
                                                  AudioTmnrSumPower64BitFp(spectrum, kTmnrEnergyShift, bins));
    follow_frame_gain(*state, std::clamp<int32_t>(kept_q15, floor_q15, kMax16));

    if (state->gain.frameGainQ15 <= kHighestCapQ15) {
        // The energy ratio serves as an amplitude here, which cuts deeper than the ratio itself:
        // 0.05 is -13 dB of energy but a gain of -26 dB. A bin at 0.3 comes down to 0.05, one at
        // 0.02 stays.
        const int16_t cap_q15 = sat16(state->gain.frameGainQ15);
        std::transform(gains_q15, gains_q15 + bins, gains_q15,
                       [cap_q15](int16_t gain) { return std::min(gain, cap_q15); });
    }
    return state->gain.frameGainTargetQ15;
}
