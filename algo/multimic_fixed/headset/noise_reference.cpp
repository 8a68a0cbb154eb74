// What the second microphone is for. In each bin:
//
//   reference = second - transfer * main        the talker is taken out,
//   cancelled = main - taps * reference         what the rest predicts is subtracted,
//   noise     = bias * scale * |reference|      and it stands for the noise that is left.
#include <algorithm>

#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/kalman.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"
#include "algo/nr_fixed/shared/coherence.h"

using namespace fix;
using namespace mmhes;

namespace {

constexpr int kMostReferenceOverSecond = 4;
constexpr int32_t kMostCancelled = 25600000;  // a tone at about -24 dBFS; above it the taps are not trusted

// The scale.
constexpr int32_t kMainKeepQ31 = q31(0.9);
constexpr int32_t kHarmonicMainKeepQ31 = q31(0.95);
constexpr int32_t kHarmonicNoiseShareQ31 = q31(0.1);
constexpr int32_t kReferenceKeepQ31 = q31(0.8);
constexpr int32_t kReferenceWeightQ31 = q31(0.8);
// See follow_or_drop: it limits falls only, so rises stay as slow as the keep factor makes them.
constexpr int32_t kMostOverFreshQ28 = qn(1.2, 28);  // smoothed values fall at once to this much of the new one

// The bias. The estimator's gain from 0.3 to 1.0 counts as speech from 0 to 1.0.
constexpr int32_t kSpeechlessGainQ15 = q15(0.3);
constexpr int32_t kSpeechPerGainQ28 = 383479223;  // 1 / 0.7
constexpr int32_t kSureSpeechQ15 = q15(0.6);
constexpr int32_t kLevelKeepQ15 = q15(0.7);
constexpr int32_t kBiasKeepQ15 = q15(0.96);
constexpr int16_t kMostBiasQ13 = 18318;  // sqrt(5)

// The words are halved, so that the sum of two products fits.
void learn_transfer(MmhesReference& r, int k, const int32_t* main, const int32_t* second)
{
    const int64_t main_re = main[2 * k] >> 1;
    const int64_t main_im = main[2 * k + 1] >> 1;
    const int64_t second_re = second[2 * k] >> 1;
    const int64_t second_im = second[2 * k + 1] >> 1;
    int64_t* const cross = r.crossPower + 2 * k;
    // Cross power is second times the conjugate of main. Divided by the main power it gives the
    // complex factor that best predicts second from main: if second is half of main, it is 0.5.
    // The halving of the words cancels out in the quotient.
    take_quarter(r.mainPower[k], main_re * main_re + main_im * main_im);
    take_quarter(cross[0], main_re * second_re + main_im * second_im);
    take_quarter(cross[1], main_re * second_im - second_re * main_im);
    r.transferQ15[2 * k] = AudioTmnrDiv64BitQ15(cross[0], r.mainPower[k]);
    r.transferQ15[2 * k + 1] = AudioTmnrDiv64BitQ15(cross[1], r.mainPower[k]);
}

// Turns the reference down where the main microphone is so loud that it must be leaked speech,
// and never lets it grow far beyond the microphone that it came from.
void suppress_leak(AudioMmhesState& state, const int32_t* main, const int32_t* second, const int16_t* harmonics,
                   int32_t* reference, int32_t* kept_q31)
{
    const int bins = state.bins;
    const MmhesKalman& leak = state.reference.leak;
    // Run without taps, with the main spectrum as its only frame: what is wanted is the share in
    // kept_q31 by which each reference bin is turned down.
    AudioCommonFilterKalman(nullptr, leak.uncertaintyQ31, leak.errorPower, /*tap_count=*/1, &main, reference, kept_q31,
                            harmonics, /*force=*/0, bins);
    for (int k = 0; k < bins; ++k) {
        const int32_t* const heard = second + 2 * k;
        int32_t* const bin = reference + 2 * k;
        bin[0] = times_share(bin[0], kept_q31[k]);
        bin[1] = times_share(bin[1], kept_q31[k]);
        // Widened to 64 bits, because four times a large word would not fit into 32.
        if (larger_part(bin) > int64_t{kMostReferenceOverSecond} * larger_part(heard)) {
            std::copy_n(heard, 2, bin);
        }
        // Tighter where the talker has a harmonic: at most half of the second microphone. It
        // follows the first limit, so with 1000 heard, a reference of 5000 becomes 1000 there and
        // 500 here.
        if (harmonics[k] > 0 && larger_part(bin) > larger_part(heard) >> 1) {
            bin[0] = heard[0] >> 1;
            bin[1] = heard[1] >> 1;
        }
    }
}

void cancel(AudioMmhesState& state, const int32_t* main, const int32_t* reference, const int16_t* harmonics,
            int32_t* cancelled, int32_t* kept_q31)
{
    const int bins = state.bins;
    MmhesReference& r = state.reference;
    const int32_t* const frames[kMmhesTaps] = {reference, r.earlier[0], r.earlier[1]};
    // Filters with the taps of the frame before. The Kalman step then adapts them from the result
    // and reports the share of it that would be left.
    AudioCommonFiltering(main, frames, r.tapsQ28, cancelled, kMmhesTaps, bins);
    AudioCommonFilterKalman(r.tapsQ28, r.canceller.uncertaintyQ31, r.canceller.errorPower, kMmhesTaps, frames,
                            cancelled, kept_q31, harmonics, /*force=*/1, bins);
    for (int k = 0; k < bins; ++k) {
        int32_t* const bin = cancelled + 2 * k;
        // Falls back to the main microphone's bin, which the step below still scales unless the
        // bin is harmonic.
        if (larger_part(bin) > kMostCancelled) {
            std::copy_n(main + 2 * k, 2, bin);
        }
        if (harmonics[k] == 0) {  // as if the new taps had been used already
            bin[0] = times_share(bin[0], kept_q31[k]);
            bin[1] = times_share(bin[1], kept_q31[k]);
        } else {
            // Puts the leak filter's uncertainty back to its setting, so in the next frame
            // suppress_leak adapts afresh in this bin.
            r.leak.uncertaintyQ31[k] = static_cast<uint32_t>(state.settings.uncertaintyQ31);
        }
    }
    // The previous reference becomes the older one and this frame's takes its place. Both filter
    // calls read the old order, so this has to stay behind them.
    std::swap(r.earlier[0], r.earlier[1]);
    std::copy_n(reference, 2 * bins, r.earlier[0]);
}

int32_t follow_or_drop(int32_t old, int32_t fresh, int32_t keep_q31)
{
    // From 1000 with a new value of 100 and a keep of 0.9, smoothing gives 910 but the limit is
    // 120, so 120 is taken. From 100 with a new value of 1000 it gives 190, far below the limit.
    return std::min(follow_q31(old, fresh, keep_q31), scale_q(fresh, kMostOverFreshQ28, 28));
}

}  // namespace

void AudioMmhesDMWF(AudioMmhesState* state, const int32_t* main, const int32_t* second, const int16_t* harmonics,
                    int32_t* reference, int32_t* transfer_q15)
{
    const int bins = state->bins;
    MmhesReference& r = state->reference;
    for (int k = 0; k < bins; ++k) {
        // Learns only where the flag is exactly 1; elsewhere the transfer of earlier frames goes
        // on being used.
        if (harmonics[k] == 1) {
            learn_transfer(r, k, main, second);
        }
    }
    for (int i = 0; i < 2 * bins; i += 2) {
        const int64_t re_q15 = r.transferQ15[i];
        const int64_t im_q15 = r.transferQ15[i + 1];
        // Complex product of transfer and main, in 64 bits until it is back in range. With a
        // transfer of 0.5, a main of 1000 and a second of 540, the talker's 500 goes and 40 stays
        // as reference.
        reference[i] = sub32(second[i], sat32(sub64(re_q15 * main[i], im_q15 * main[i + 1]) >> 15));
        reference[i + 1] = sub32(second[i + 1], sat32(add64(re_q15 * main[i + 1], im_q15 * main[i]) >> 15));
    }
    if (transfer_q15 != nullptr) {
        std::copy_n(r.transferQ15, 2 * bins, transfer_q15);
    }
}

void AudioMmhesFbss(AudioMmhesState* state, const int32_t* main, const int32_t* second, const int32_t*, const int32_t*,
                    const int32_t*, int32_t* cancelled, int32_t* reference, int32_t* cancelled_magnitude,
                    int32_t* reference_magnitude, const int16_t* learning_harmonics, const int16_t* harmonics, int16_t,
                    int16_t, int16_t, int32_t* work)
{
    // In the first frame no transfer has been learned, so the second microphone itself serves as
    // the reference.
    if (state->frames < 2) {
        std::copy_n(second, 2 * state->bins, reference);
    } else {
        AudioMmhesDMWF(state, main, second, learning_harmonics, reference, nullptr);
    }
    // Has to precede both the magnitude and cancel(), which must see the reference with the leak
    // turned down. The same scratch then serves cancel() for its own shares.
    suppress_leak(*state, main, second, harmonics, reference, work);
    AudioCommonQuickAmplitude(reference, state->bins, 0, reference_magnitude);
    cancel(*state, main, reference, harmonics, cancelled, work);
    AudioCommonQuickAmplitude(cancelled, state->bins, 0, cancelled_magnitude);
}

void AudioMmhesZSpecCompensation(AudioMmhesState* state, const int16_t* harmonics, const int32_t* main_magnitude,
                                 const int32_t* noise, int32_t* reference_magnitude, int32_t* work)
{
    const int bins = state->bins;
    MmhesReference& r = state->reference;
    // The smoothed values start at the first frame's own, and the scale at 1.0, so there is no
    // slow climb from zero.
    if (state->frames == 1) {
        std::copy_n(main_magnitude, bins, r.mainNoise);
        std::copy_n(reference_magnitude, bins, r.magnitude);
        std::fill_n(r.scaleQ25, bins, qn(1, 25));
    }
    for (int k = 0; k < bins; ++k) {
        // Under a harmonic the main magnitude is mostly voice, so a guess stands in: a tenth of it
        // or twice the estimated noise, whichever is less. A magnitude of 1000 with noise of 30
        // gives 60.
        const bool harmonic = harmonics[k] == 1;
        const int32_t under_harmonic =
            std::min(times_share(main_magnitude[k], kHarmonicNoiseShareQ31), add32(noise[k], noise[k]));
        r.mainNoise[k] = follow_or_drop(r.mainNoise[k], harmonic ? under_harmonic : main_magnitude[k],
                                        harmonic ? kHarmonicMainKeepQ31 : kMainKeepQ31);
    }
    int32_t* const weighted = work;
    for (int k = 0; k < bins; ++k) {
        r.magnitude[k] = follow_q31(r.magnitude[k], reference_magnitude[k], kReferenceKeepQ31);
        // Weighing the reference by 0.8 makes the ratio 1.25 times larger: main noise of 80 over a
        // reference of 100 gives a scale of 1.0.
        weighted[k] = times_share(r.magnitude[k], kReferenceWeightQ31);
    }
    // Second half of the scratch, which thus needs room for twice the bins.
    int32_t* const ratio_q25 = work + bins;
    AudioCommonVecvec2iLdivideQ(r.mainNoise, weighted, 25, bins, ratio_q25);
    const int32_t keep_q31 = state->settings.referenceKeepQ31;
    for (int k = 0; k < bins; ++k) {
        r.scaleQ25[k] = follow_or_drop(r.scaleQ25[k], ratio_q25[k], keep_q31);
        // Scaled in place, after r.magnitude has taken in the unscaled value. Otherwise the scale
        // would feed back into its own measurement.
        reference_magnitude[k] = scale_q(reference_magnitude[k], r.scaleQ25[k], 25);
    }
}

void AudioMmhesBias(AudioMmhesState* state, const int32_t* cancelled_magnitude, const int32_t* reference_magnitude,
                    const int32_t* estimator_gain_q15, const int16_t* harmonics, int32_t* work)
{
    struct Work {
        int16_t speechQ15[kMmhesMaxBins];
        int16_t ratioQ13[kMmhesMaxBins];
    };
    auto& [speech_q15, ratio_q13] = work_as<Work>(work);
    const int bins = state->bins;
    MmhesReference& r = state->reference;
    if (state->frames == 1) {
        std::copy_n(cancelled_magnitude, bins, r.leftNoise);
        std::copy_n(reference_magnitude, bins, r.scaledMagnitude);
    }
    for (int k = 0; k < bins; ++k) {
        // A gain of 0.65 becomes 0.35 / 0.7 = 0.5. Gains below 0.3 turn negative and are cut to 0
        // in the next line.
        const int32_t by_gain_q15 = scale_q(estimator_gain_q15[k] - kSpeechlessGainQ15, kSpeechPerGainQ28, 28);
        speech_q15[k] = harmonics[k] == 1 ? kMax16 : sat16(std::max(by_gain_q15, 0));
        // Above 0.6, which is a gain of 0.72, speech would spoil both levels, so they are held.
        // One keep factor for both keeps their ratio fair.
        const int32_t keep_q15 = speech_q15[k] > kSureSpeechQ15 ? kMax16 : kLevelKeepQ15;
        r.leftNoise[k] = per_bin::smoothed(r.leftNoise[k], cancelled_magnitude[k], keep_q15);
        r.scaledMagnitude[k] = per_bin::smoothed(r.scaledMagnitude[k], reference_magnitude[k], keep_q15);
    }
    AudioCommonVecvec2sLdivideQ(r.leftNoise, r.scaledMagnitude, 13, bins, ratio_q13);
    for (int k = 0; k < bins; ++k) {
        // Speech slows the bias further: the keep factor is 0.96 without speech, 0.98 at 0.5 and
        // nearly 1 at full speech.
        const int32_t keep_q15 = kBiasKeepQ15 + ((kOneQ15 - kBiasKeepQ15) * speech_q15[k] >> 15);
        r.biasQ13[k] =
            static_cast<int16_t>(per_bin::smoothed(r.biasQ13[k], std::min(ratio_q13[k], kMostBiasQ13), keep_q15));
        // The main microphone's own estimate is the floor, so a weak reference cannot hide noise
        // that the estimator has found. AudioMmhesHsnr may weight the result afterwards.
        state->gains.noise[k] = std::max(scale_q(reference_magnitude[k], r.biasQ13[k], 13), state->estimator.noise[k]);
    }
}
