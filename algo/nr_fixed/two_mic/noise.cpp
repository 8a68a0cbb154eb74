// The noise that the filters leave, estimated twice: slowly from the output's own bins
// while speech is unlikely in them, and at once from the noise reference. The larger counts.
#include <algorithm>

#include "algo/common/fixed/fixblocks.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/nr_fixed/shared/bin_math.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;
using namespace per_bin;

namespace {

// The odds for speech in a bin are kPriorOdds e^(l (magnitude / noise)^2).
constexpr int32_t kPriorOddsQ15 = 2344;  // 0.0715
constexpr int32_t kLargestExponentQ15 = qn(20, 15);
constexpr int32_t kPresenceKeepQ15 = q15(0.9);
constexpr int32_t kPresenceTakeQ15 = q15(0.1);

// After 2 s of noise above this no bin is ever sure to be speech, so that a rise is learnt.
constexpr int32_t kAudibleLevelHalfDb = 55;
constexpr int16_t kFramesBeforeCap = 200;
constexpr int16_t kPresenceCapQ15 = q15(0.99);

constexpr int kSceneInputBins = 70;

// The reference's scale.
constexpr int16_t kFrozenBelowKeepQ15 = q15(0.35);
constexpr int16_t kUsualBiasKeepQ15 = q15(0.98);
constexpr int kLowLevelBins = 24;
constexpr int16_t kSceneLowNearQ15 = q15(0.4);  // 7.4 dB
constexpr int32_t kCoveredWeakBins = 6;

// A steady rumble is loud in the first stretch, and changes little in the second.
constexpr TmnrBins kRumbleBins = {1, 11};  // 30...340 Hz
constexpr TmnrBins kFluxBins = {19, 29};   // 600...900 Hz
constexpr int kSumShift = 6;
constexpr int32_t kLeastRumble = 3000;
constexpr int32_t kRumbleKeepQ31 = q31(0.9);
constexpr int16_t kFluxFrames = 50;
constexpr int32_t kFluxKeepQ31 = q31(0.6);
constexpr int32_t kSteadyFluxQ15 = qn(4, 15);

// The caller's work buffer as named arrays. `words` serves three times in a frame: for the ratios,
// for the odds plus one, and for the weighted input of the slow estimate.
struct PresenceWork {
    int64_t exponentQ16[kTmnrWideBins];
    int32_t oddsQ15[kTmnrWideBins];
    int32_t words[kTmnrWideBins];
    int16_t presenceQ15[kTmnrWideBins];
};
static_assert(sizeof(PresenceWork) <= kTmnrScratchBytes);

struct HarmonicWork {
    int32_t speech[kTmnrLowBins];
    int16_t harmonics[kTmnrLowBins + 1];
    int32_t selection[kHarmSelectionScratchWords];
};

// Takes the first frame as noise. A harmonic bin starts from 0 and, with the full weight from
// choose_weights, stays there until its flag goes. With the countdown at 0 the cap holds at once
// if the call begins loud.
void start_estimate(AudioTmnrState& state, const int32_t* magnitudes, const int16_t* harmonics)
{
    for (int k = 0; k < state.bins; ++k) {
        state.perBin.slowNoise[k] = harmonics[k] == 1 ? 0 : magnitudes[k];
    }
    std::fill_n(state.perBin.presenceQ15, state.bins, q15(0.5));
    state.noise.capCountdown = 0;
}

// Judges against the slow estimate of the frame before, so it has to run before the update. This
// frame's probability sets the weights; the smoothed one serves cap_lasting_presence. At magnitude
// = noise and a share of 0.969 the odds are 0.0715 e^0.969 = 0.19 and the probability is 0.16.
void estimate_presence(AudioTmnrState& state, const int32_t* magnitudes, PresenceWork& work)
{
    const int bins = state.bins;
    const TmnrSettings& settings = state.settings;
    int32_t* const ratio_q15 = work.words;
    AudioCommonVecvec2iLdivideQ(magnitudes, state.perBin.slowNoise, 15, bins, ratio_q15);
    const int32_t share_q31 = settings.presence.shareQ31;
    const int32_t largest_q15 = kLargestExponentQ15 - settings.presence.logRestQ15;
    for (int k = 0; k < bins; ++k) {
        const int32_t exponent_q15 = times_share(squared_q15(ratio_q15[k]), share_q31);
        work.exponentQ16[k] = 2 * std::min(exponent_q15, largest_q15);
    }
    AudioCommonVecExpoQs(work.oddsQ15, work.exponentQ16, bins, 15);
    for (int k = 0; k < bins; ++k) {
        // At most the int32 limit times 0.0715, so the one added next can't overflow. Odds / (odds
        // + 1) is the probability.
        work.oddsQ15[k] = times_gain(work.oddsQ15[k], kPriorOddsQ15);
        work.words[k] = work.oddsQ15[k] + qn(1, 15);
    }
    AudioCommonVecvec2sLdivideQ(work.oddsQ15, work.words, 15, bins, work.presenceQ15);

    int16_t* const smoothed_q15 = state.perBin.presenceQ15;
    for (int k = 0; k < bins; ++k) {
        smoothed_q15[k] =
            sat16(shr_round32(smoothed_q15[k] * kPresenceKeepQ15 + work.presenceQ15[k] * kPresenceTakeQ15, 15));
    }
}

// A bin at full probability has a weight near 1 and would hardly learn. After 200 loud frames in a
// row the cap applies: with a least weight of 0.65 it gives 0.65 + 0.35 * 0.99 = 0.9965, so 0.35 %
// of the input enters per frame. One quiet frame starts the count anew.
void cap_lasting_presence(AudioTmnrState& state, int32_t low_level_half_db, int16_t* presence_q15)
{
    int16_t& countdown = state.noise.capCountdown;
    countdown = low_level_half_db > kAudibleLevelHalfDb ? sat16(std::max(countdown - 1, 0)) : kFramesBeforeCap;
    if (countdown > 0) {
        return;
    }
    const int bins = state.bins;
    const int16_t* const lasting_q15 = state.perBin.presenceQ15;
    for (int k = 0; k < bins; ++k) {
        const int16_t cap_q15 = lasting_q15[k] > kPresenceCapQ15 ? kPresenceCapQ15 : kMax16;
        presence_q15[k] = std::min(presence_q15[k], cap_q15);
    }
}

// The weight is the part of the old estimate that stays. It rises in a line from the least weight
// to 1 with the probability, and is 1 in harmonic and windy bins, so that neither is learnt as
// noise. While wind is active, the bins from kWindBins up keep their earlier weights.
void choose_weights(AudioTmnrState& state, const int16_t* presence_q15, const int16_t* harmonics, const int16_t* windy)
{
    const bool wind_on = tmnr_has(state, kTmnrWind);
    const int bins = wind_on && state.wind.active != 0 ? kWindBins : state.bins;
    const int16_t least_q15 = state.settings.noiseKeepQ15;
    const int16_t rest_q15 = sub16(kMax16, least_q15);
    int16_t* const keep_q15 = state.perBin.noiseKeepQ15;
    for (int k = 0; k < bins; ++k) {
        const int16_t by_presence_q15 = add16(least_q15, mul_round_q15(rest_q15, presence_q15[k]));
        keep_q15[k] = harmonics[k] == 1 ? kMax16 : by_presence_q15;
    }
    if (wind_on) {
        for (int k = 0; k < kWindBins; ++k) {
            keep_q15[k] = windy[k] == 1 ? kMax16 : keep_q15[k];
        }
    }
}

// Smooths the ratio of output to reference, capped first so that a nearly empty reference can't
// throw it off. Bins with a weight below 0.35 hold their bias if the keep is tuned; otherwise both
// weights are 0.98 and the threshold changes nothing.
void track_bias(AudioTmnrState& state, int32_t* ratio_q13)
{
    const TmnrVectors& v = state.perBin;
    AudioCommonVecvec2iLdivideQ(v.outputMagnitude, v.referenceMagnitude, 13, state.bins, ratio_q13);
    const bool tuned = tmnr_has(state, kTmnrTunedBiasKeep);
    const int16_t usual_keep_q15 = tuned ? state.settings.biasKeepQ15 : kUsualBiasKeepQ15;
    const int16_t frozen_keep_q15 = tuned ? kMax16 : kUsualBiasKeepQ15;
    const int32_t cap_q13 = state.settings.biasCapQ13;
    for (int k = 0; k < state.bins; ++k) {
        const int16_t keep_q15 = v.noiseKeepQ15[k] < kFrozenBelowKeepQ15 ? frozen_keep_q15 : usual_keep_q15;
        v.biasQ13[k] = smoothed(v.biasQ13[k], std::min(ratio_q13[k], cap_q13), keep_q15);
    }
}

// Where the talker plainly is, the reference holds only what leaked into it.
void ignore_reference_in_speech(AudioTmnrState& state, const int16_t* difference_q15, const int16_t* near)
{
    for (int k = 0; k < state.bins; ++k) {
        if (near[k] > 0 && difference_q15[k] > (k < kLowLevelBins ? kSceneLowNearQ15 : kTmnrNearQ15)) {
            // With 1 the slow estimate wins the maximum in TMNR_Bias, and the bin stays above 0
            // even where that estimate is 0.
            state.perBin.noise[k] = 1;
        }
    }
}

}  // namespace

void TMNR_HendrixNoiseEst(AudioTmnrState* state, const int32_t* magnitudes, const int16_t* harmonics,
                          const int16_t* windy, int32_t low_level_half_db, int32_t frames, int32_t* work)
{
    PresenceWork& w = *reinterpret_cast<PresenceWork*>(work);
    if (frames == 1) {
        start_estimate(*state, magnitudes, harmonics);
    }
    estimate_presence(*state, magnitudes, w);
    cap_lasting_presence(*state, low_level_half_db, w.presenceQ15);
    choose_weights(*state, w.presenceQ15, harmonics, windy);

    const int32_t weight_q15 = state->sceneClass == kTmnrClass1 ? state->settings.sceneNoiseInputQ15 : kMax16;
    // The probabilities were judged on the plain input; in class 1 the estimate learns from a copy
    // whose first 70 bins are weighted. `words` is free again by now.
    std::copy_n(magnitudes, state->bins, w.words);
    for (int k = 0; k < kSceneInputBins; ++k) {
        w.words[k] = times_gain(w.words[k], weight_q15);
    }
    AudioCommonVecSmoothByFrm(state->perBin.slowNoise, w.words, state->perBin.noiseKeepQ15, state->bins);
}

// Call it after TMNR_HendrixNoiseEst, whose weights and slow estimate it reads. `difference_q15`
// and `near` are read in class 1 alone. The level is taken before speech bins are emptied and the
// slow estimate comes in, so it is that of the scaled reference.
int32_t TMNR_Bias(AudioTmnrState* state, const void*, const int32_t* reference_magnitudes,
                  const int16_t* difference_q15, const int16_t* near, int32_t* work)
{
    const TmnrVectors& v = state->perBin;
    const bool class1 = state->sceneClass == kTmnrClass1;
    track_bias(*state, work);
    const int32_t weight_q15 = class1 ? state->settings.sceneReferenceQ15 : kMax16;
    for (int k = 0; k < state->bins; ++k) {
        v.noise[k] = scale_q(reference_magnitudes[k], times_gain(v.biasQ13[k], weight_q15), 13);
    }
    state->noise.lowLevelHalfDb = AudioCommon10xlog10Sq(tmnr_sum(v.noise, {0, kLowLevelBins - 1}), kTmnrExponent) >> 14;
    if (class1) {
        ignore_reference_in_speech(*state, difference_q15, near);
    }

    // A covered second microphone tells nothing, and the slow estimate has to stand alone.
    const int slow_shift = state->noise.weakSecondBins < kCoveredWeakBins ? 0 : 1;
    // With 6 or more weak bins the slow estimate counts double: a slow 300 against a reference of
    // 500 gives 500 normally and 600 with the microphone covered.
    for (int k = 0; k < state->bins; ++k) {
        v.noise[k] = std::max(v.noise[k], shl32(v.slowNoise[k], slow_shift));
    }
    return state->noise.lowLevelHalfDb;
}

// The rumble level rises at once and falls by a tenth of the way: from 10000 with a new sum of
// 5000 it goes to 9500. A sum below 3000 is taken as it is, so the end of a rumble shows in the
// same frame.
void TMNR_BGNC(AudioTmnrState* state, const int32_t* reference_magnitudes)
{
    TmnrNoiseState& noise = state->noise;
    const int32_t low_sum = tmnr_sum(reference_magnitudes, kRumbleBins, kSumShift);
    const int32_t mid_sum = tmnr_sum(reference_magnitudes, kFluxBins, kSumShift);
    const int32_t before = low_sum < kLeastRumble ? low_sum : noise.rumble;
    noise.rumble = std::max(low_sum, blend_q31(before, low_sum, kRumbleKeepQ31));
    noise.flux = add32(noise.flux, abs32(sub32(mid_sum, noise.lastMidSum)));
    noise.lastMidSum = mid_sum;

    const bool loud = noise.rumble > kLeastRumble;
    // The changes summed over 50 frames are set against the rumble. The limit of 4 allows a mean
    // change of 8 % of the rumble per frame: before smoothing, 10000 at a rumble of 5000 gives 2,
    // which is steady, and 30000 gives 6, which isn't.
    if (noise.fluxFrames >= kFluxFrames) {
        const int32_t flux_q15 = divide_q(noise.flux, noise.rumble, 15);
        noise.smoothedFluxQ15 = loud ? blend_q31(noise.smoothedFluxQ15, flux_q15, kFluxKeepQ31) : 0;
        noise.flux = 0;
        noise.fluxFrames = 0;
    }
    ++noise.fluxFrames;
    noise.steadyRumble = loud && noise.smoothedFluxQ15 < kSteadyFluxQ15 ? 1 : 0;
}

// Opens the low bins that carry the voice's harmonics. The magnitudes are weighted by the gains
// first, so noise that is already held down is less apt to pass for a harmonic. A gain is raised
// to 1 or left as it is.
void TMNR_SLE(const AudioTmnrState* state, const int32_t* magnitudes, int16_t* gains_q15, int16_t pitch, int32_t* work)
{
    HarmonicWork& w = *reinterpret_cast<HarmonicWork*>(work);
    for (int k = 0; k < kTmnrLowBins; ++k) {
        w.speech[k] = times_gain(magnitudes[k], gains_q15[k]);
    }
    AudioCommonHarmSelection(pitch, w.speech, state->settings.harmonicFactorQ8, w.harmonics, kTmnrLowBins, w.selection);
    for (int k = 0; k < kTmnrLowBins; ++k) {
        gains_q15[k] = w.harmonics[k] != 0 ? kMax16 : gains_q15[k];
    }
}

// ---- For hosts: nothing in the library calls these ----

int32_t TMNR_CalcNoiseType(AudioCommonState* common, const int32_t* magnitudes, int32_t noise_frame, int32_t bins)
{
    return AudioCommonCalcNoiseType(common, noise_frame, magnitudes, bins);
}
