// The microphones' spectra on one scale, and the adaptive filters between them.
#include <algorithm>

#include "algo/common/fixed/fixblocks.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/kalman.h"
#include "algo/nr_fixed/shared/bin_math.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;
using namespace per_bin;

namespace {

// Is the second microphone far below the noise from 2 to 4 kHz, as when it is covered?
constexpr int kFirstWeakBin = 64;
// Factors on the second microphone's magnitude before it is held against the slow noise. A setting
// of 0 takes the usual 5, and other settings are clamped to 3...10; a smaller factor makes more
// bins count as weak.
constexpr int32_t kUsualFloorQ8 = 5 * 256;
constexpr int32_t kLowestFloorQ8 = 3 * 256;
constexpr int32_t kHighestFloorQ8 = 10 * 256;
constexpr int32_t kWeakBinsTakeQ31 = q31(0.2);

// The low bins' filter of scene class 1.
constexpr TmnrBins kLowRatioBins = {4, 23};    // 125...720 Hz
constexpr TmnrBins kLowestRatioBins = {2, 5};  // 60...160 Hz
constexpr int32_t kMostPauseRatioQ15 = 42597;  // 1.3
constexpr int16_t kMostNoiseDifferenceQ15 = 6653;
// Below this a bin of the second microphone is too small to learn from, whatever the level ratios
// say.
constexpr int32_t kLeastLowReference = 100000;

// Filter 1's taps are put aside when the main microphone stops being the louder one.
constexpr int16_t kTalkerHoldFrames = 5;
// Until this frame the hold counter runs, but no taps are copied either way.
constexpr int32_t kFirstSavingFrame = 6;

constexpr int32_t kFirstFilteredFrame = 2;  // filter 1 needs the frame before
constexpr int kReferenceGrowthShift = 2;    // between harmonics it may make a bin up to 12 dB larger

// Parts of bins. Beyond the first, filter 2 has run away; the echo filter learns above the second.
constexpr int32_t kLargestOutput = 25600000;
// Held against the far end after TMNR_SecMicEcKlmProc has shifted it down, not against the
// spectrum as it comes in.
constexpr int32_t kLeastFarEnd = 1500;

// Where a filter learns.
constexpr int32_t kWhereFlagged = 0;
constexpr int32_t kEverywhere = 1;

// Laid over the caller's `work`, so each entry point here overwrites what the last one left.
// Within TMNR_FBSS both filters share `factorQ31`: filter 1's values must be used up by
// finish_reference before cancel_reference writes its own.
struct Work {
    int32_t error[kTmnrSpectrumWords];
    int32_t factorQ31[kTmnrBinWords];
    int32_t magnitudes[kTmnrBinWords];
    int32_t selection[kHarmSelectionScratchWords];
    int16_t adapt[kTmnrBinWords];
};
static_assert(sizeof(Work) <= kTmnrScratchBytes);

void measure(const int32_t* spectrum, int bins, int32_t* magnitudes)
{
    AudioCommonQuickAmplitude(spectrum, static_cast<uint32_t>(bins), 0, magnitudes);
}

// ---- The microphones ----

void align(int32_t* spectrum, int words, int16_t exponent)
{
    // Brings a spectrum from its own exponent to the common one. With an exponent two above
    // kTmnrExponent the words go down by two bits.
    AudioCommonShr32Vec(spectrum, words, sub16(exponent, kTmnrExponent), spectrum);
}

// Changes `main` in place. The magnitudes measured here are those before the change and cover the
// low bins alone, so the caller has to measure again afterwards.
void cancel_in_low_bins(AudioTmnrState& state, int32_t* main, const int32_t* second, int32_t* work)
{
    int32_t main_magnitudes[kTmnrLowBins];
    int32_t second_magnitudes[kTmnrLowBins];
    int16_t difference_q15[kTmnrLowBins];
    measure(main, kTmnrLowBins, main_magnitudes);
    measure(second, kTmnrLowBins, second_magnitudes);
    // The results lie in local arrays because `work` is handed on to TMNR_PriMicPreCCF, which lays
    // its own scratch over it.
    tmnr_level_differences(main_magnitudes, second_magnitudes, kTmnrLowBins, difference_q15, work);
    // Main over second, as sums over a range that includes both ends; 32768 means equally loud.
    const auto ratio_q15 = [&](TmnrBins bins) {
        return divide_q(tmnr_sum(main_magnitudes, bins), tmnr_sum(second_magnitudes, bins), 15);
    };
    TMNR_PriMicPreCCF(&state, main, second, difference_q15, ratio_q15(kLowRatioBins), ratio_q15(kLowestRatioBins),
                      kTmnrLowBins, work);
}

// Keeps a running average of how many of the bins from kFirstWeakBin up to the narrow band's end
// are weak at the second microphone. The slow noise it compares with is the one that stands before
// this frame's noise estimate.
void count_weak_second_bins(AudioTmnrState& state, const int32_t* second_magnitudes)
{
    const int32_t set_q8 = state.settings.secondFloorQ8;
    // 64 bits wide, so that the product with a 32-bit magnitude cannot overflow.
    const int64_t factor_q8 = set_q8 == 0 ? kUsualFloorQ8 : std::clamp(set_q8, kLowestFloorQ8, kHighestFloorQ8);
    int32_t count = 0;
    for (int k = kFirstWeakBin; k < kTmnrNarrowBins; ++k) {
        count += (factor_q8 * second_magnitudes[k]) >> 8 < state.perBin.slowNoise[k] ? 1 : 0;
    }
    // A fifth of the difference is taken each frame, in whole bins. A count 10 above the average
    // moves it by 2, while a difference of 2 gives 0.4 and is rounded away, so the average may
    // rest slightly beside a steady count.
    state.noise.weakSecondBins += mul_round_q31(count - state.noise.weakSecondBins, kWeakBinsTakeQ31);
}

// ---- Filter 1 ----

// What it learns while the talker is away is noise; when the talker is back it goes on from before.
void save_or_restore_blocker(AudioTmnrState& state, int32_t ratio_q15)
{
    TmnrFilterState& filters = state.filters;
    const int16_t before = filters.talkerHoldFrames;
    // One louder frame sets the counter to 5, and each other frame takes one off. The talker
    // therefore counts as gone on the fifth frame in a row without a louder main microphone, and
    // short gaps change nothing.
    const int16_t now = ratio_q15 > kOneQ15 ? kTalkerHoldFrames : sat16(std::max(before - 1, 0));
    filters.talkerHoldFrames = now;
    if (state.frames < kFirstSavingFrame) {
        return;
    }
    // Complex taps, hence two words for each tap and bin. The uncertainty and the error power are
    // not put aside with them.
    const int words = 2 * kTmnrTaps * state.bins;
    // Taps are saved when the counter reaches 0, so the next louder frame finds `tapsSaved` set
    // and brings them back. Clearing the flag lets each copy be used once.
    if (now > before && filters.tapsSaved != 0) {
        std::copy_n(state.perBin.savedBlockerTapsQ28, words, state.perBin.blocker.tapsQ28);
        filters.tapsSaved = 0;
    } else if (now == 0 && before > 0) {
        // Runs on the step from 1 to 0 alone; on later quiet frames the saved taps stay as they
        // are while the filter goes on learning.
        std::copy_n(state.perBin.blocker.tapsQ28, words, state.perBin.savedBlockerTapsQ28);
        filters.tapsSaved = 1;
    }
}

// It learns where the talker's harmonics still stand out of the reference.
void choose_learning_bins(const AudioTmnrState& state, const int32_t* reference, const int32_t* second_magnitudes,
                          const int16_t* harmonics, int16_t pitch, Work& work)
{
    const int16_t bins = state.bins;
    // Going by level, the harmonics already are the level decision and are taken as they stand.
    // With no harmonics flagged the copy is all zero, and filter 1 learns nowhere in this frame.
    if (tmnr_goes_by_level(state) || tmnr_sum(harmonics, {0, bins - 1}) == 0) {
        std::copy_n(harmonics, bins, work.adapt);
        return;
    }
    const int32_t* magnitudes = second_magnitudes;
    // In the earlier frames the reference is a plain copy of the second spectrum, so the
    // magnitudes passed in serve.
    if (state.frames >= kFirstFilteredFrame) {
        measure(reference, bins, work.magnitudes);
        magnitudes = work.magnitudes;
    }
    AudioCommonHarmSelection(pitch, magnitudes, state.settings.harmonicFactorQ8, work.adapt, bins, work.selection);
    for (int k = 0; k < bins; ++k) {
        // The selection can only take bins away: a bin that isn't a harmonic is not learned from.
        work.adapt[k] &= harmonics[k];
    }
}

// Takes off what this frame's step would have, and undoes the filter where it has made things worse.
void finish_reference(const AudioTmnrState& state, const int32_t* second, const int16_t* harmonics,
                      const int16_t* speech, const int32_t* factor_q31, int32_t* reference)
{
    const int bins = state.bins;
    // With the full reference, bins without speech keep their whole remainder; without it, the
    // factor is applied to each bin.
    const int16_t always_lowered = tmnr_has(state, kTmnrFullReference) ? 0 : 1;
    for (int k = 0; k < bins; ++k) {
        const Bin filtered = Bin::of(reference, k);
        choose((speech[k] | always_lowered) != 0, times_share(filtered, factor_q31[k]), filtered).store(reference, k);
    }
    // A second pass, because the comparison has to see the bin as the factor has left it.
    for (int k = 0; k < bins; ++k) {
        const Bin filtered = Bin::of(reference, k);
        const Bin unfiltered = Bin::of(second, k);
        // In a harmonic no growth is allowed, since what has grown there may be the talker's
        // voice. Elsewhere the limit is four times the unfiltered part: with 100 before, 400 gives
        // 399 >> 2 = 99 and stays, while 401 gives 100 and is undone.
        const int growth_shift = harmonics[k] != 0 ? 0 : kReferenceGrowthShift;
        // Above the unfiltered part times the growth, without a shift that would have to clamp.
        const bool worse = (filtered.larger_part() - 1) >> growth_shift >= unfiltered.larger_part();
        choose(worse, unfiltered, filtered).store(reference, k);
    }
}

// ---- Filter 2 ----

void cancel_reference(AudioTmnrState& state, const int32_t* main, const int32_t* reference, const int16_t* harmonics,
                      bool never_larger, int32_t* output, Work& work)
{
    const TmnrFilter& filter = state.perBin.canceller;
    // This frame's reference and the two before it, newest first. They must still be the old ones
    // here, so remember_frame comes after this function.
    const int32_t* const sources[kTmnrTaps] = {reference, state.perBin.lastReferences[0],
                                               state.perBin.lastReferences[1]};
    AudioCommonFiltering(main, sources, filter.tapsQ28, output, kTmnrTaps, state.bins);
    AudioCommonFilterKalman(filter.tapsQ28, filter.uncertaintyQ31, filter.errorPower, kTmnrTaps, sources, output,
                            work.factorQ31, work.adapt, kEverywhere, state.bins);
    const int bins = state.bins;
    for (int k = 0; k < bins; ++k) {
        const Bin filtered = Bin::of(output, k);
        const Bin unfiltered = Bin::of(main, k);
        const int32_t unfiltered_part = unfiltered.larger_part();
        // A bin that has run away, or that has grown at all while `never_larger` holds, falls back
        // to the main microphone's.
        const Bin kept =
            choose(filtered.larger_part() > (never_larger ? unfiltered_part : kLargestOutput), unfiltered, filtered);
        // The factor is left out in harmonics to spare the talker. Elsewhere it also lowers a bin
        // that has just fallen back to the main microphone's.
        choose(harmonics[k] == 0, times_share(kept, work.factorQ31[k]), kept).store(output, k);
    }
}

// The handset moves, so filter 1 must never be sure of the mouth's path.
void unsettle_blocker(AudioTmnrState& state, const int16_t* harmonics)
{
    // Called after filter 1 has learned, so the reset takes effect in the next frame's step.
    const auto reset_q31 = static_cast<uint32_t>(state.settings.uncertaintyResetQ31);
    uint32_t* const uncertainty_q31 = state.perBin.blocker.uncertaintyQ31;
    for (int k = 0; k < state.bins; ++k) {
        uncertainty_q31[k] = harmonics[k] != 0 ? reset_q31 : uncertainty_q31[k];
    }
}

void remember_frame(AudioTmnrState& state, const int32_t* output, const int32_t* reference)
{
    const TmnrVectors& v = state.perBin;
    std::copy_n(output, state.fftLength, v.lastOutput);
    // Move the older reference on before the newer one is overwritten; the other way round both
    // slots would hold this frame.
    std::copy_n(v.lastReferences[0], state.fftLength, v.lastReferences[1]);
    std::copy_n(reference, state.fftLength, v.lastReferences[0]);
}

}  // namespace

void TMNR_GetMicData(AudioTmnrState* state, AudioCommonState* common, int32_t* main, int32_t* second, int32_t* third,
                     int32_t* main_magnitudes, int32_t* second_magnitudes, int32_t* third_magnitudes, int32_t* work)
{
    // At 32 kHz the first two spectra are aligned over their whole length, upper band included;
    // the third is needed in the low band alone.
    const int low_band_words = state->fftLength + 2;
    const int words = common->rateIndex == kRateIndex32k ? common->fftLen + 2 : low_band_words;
    const bool has_third = tmnr_has(*state, kTmnrThirdMic);
    if (common->param.micNum < 2) {  // nobody has filled it
        std::fill_n(second, words, 0);
    }
    align(main, words, common->mic[0].exponent);
    align(second, words, common->mic[1].exponent);
    if (has_third) {
        align(third, low_band_words, common->mic[2].exponent);
    } else {
        // Filter 1 always has three sources. The copy is taken before the low bins are cancelled,
        // so it keeps the main microphone's spectrum as it was.
        std::copy_n(main, low_band_words, third);
    }
    // The exponents must follow the shifts, or a later reader would scale the spectra a second
    // time.
    common->mic[0].exponent = common->mic[1].exponent = common->mic[2].exponent = kTmnrExponent;

    // Has to come before the magnitudes are measured, because it alters the main spectrum.
    if (tmnr_goes_by_level(*state)) {
        cancel_in_low_bins(*state, main, second, work);
    }
    measure(main, state->bins + 1, main_magnitudes);
    measure(second, state->bins + 1, second_magnitudes);
    if (has_third) {
        measure(third, state->bins + 1, third_magnitudes);
    }
    count_weak_second_bins(*state, second_magnitudes);
}

void TMNR_PriMicPreCCF(AudioTmnrState* state, int32_t* main, const int32_t* second, const int16_t* difference_q15,
                       int32_t ratio_q15, int32_t lowest_ratio_q15, int16_t bins, int32_t* work)
{
    Work& w = *reinterpret_cast<Work*>(work);
    const int n = std::min<int>(bins, kTmnrLowBins);
    // Either range is enough. A talker with a low voice may stand out in the lowest bins alone.
    const bool talker = ratio_q15 > kMostPauseRatioQ15 || lowest_ratio_q15 > kMostPauseRatioQ15;
    for (int k = 0; k < n; ++k) {
        // Without a talker each bin is noise; with one, those where the main microphone is hardly
        // the louder still are.
        const bool noise = !talker || difference_q15[k] <= kMostNoiseDifferenceQ15;
        w.adapt[k] = noise && larger_part(second + 2 * k) > kLeastLowReference ? 1 : 0;
    }
    TmnrFilterState& filter = state->filters;
    AudioCommonFiltering(main, &second, filter.lowTapsQ28, w.error, 1, n);
    AudioCommonFilterKalman(filter.lowTapsQ28, filter.lowUncertaintyQ31, filter.lowErrorPower, 1, &second, w.error,
                            w.factorQ31, w.adapt, kWhereFlagged, n);
    for (int k = 0; k < n; ++k) {
        const Bin error = Bin::of(w.error, k);
        const Bin left = w.adapt[k] != 0 ? times_share(error, w.factorQ31[k]) : error;
        // A bin is replaced only if that lowers its power, so this filter cannot make the main
        // spectrum louder. The powers are taken in 64 bits.
        if (power64(left.re, left.im) < power64(main[2 * k], main[2 * k + 1])) {
            left.store(main, k);
        }
    }
}

void TMNR_FBSS(AudioTmnrState* state, const int32_t* main, const int32_t* second, const int32_t* third, const void*,
               const int32_t* second_magnitudes, int32_t* output, int32_t* reference, int32_t* output_magnitudes,
               int32_t* reference_magnitudes, const int16_t* harmonics, const int16_t* speech, int16_t pitch,
               int32_t ratio_q15, int16_t far_end_active, int32_t* work)
{
    Work& w = *reinterpret_cast<Work*>(work);
    const int bins = state->bins;
    const TmnrFilter& blocker = state->perBin.blocker;
    // Filter 1 takes the talker out of the second microphone, using the other two and the last
    // frame's output; this frame's doesn't exist yet.
    const int32_t* const sources[kTmnrTaps] = {third, main, state->perBin.lastOutput};
    // Before the filtering, so that restored taps already count in this frame.
    save_or_restore_blocker(*state, ratio_q15);
    if (state->frames < kFirstFilteredFrame) {
        std::copy_n(second, 2 * bins, reference);
    } else {
        AudioCommonFiltering(second, sources, blocker.tapsQ28, reference, kTmnrTaps, bins);
    }
    choose_learning_bins(*state, reference, second_magnitudes, harmonics, pitch, w);
    AudioCommonFilterKalman(blocker.tapsQ28, blocker.uncertaintyQ31, blocker.errorPower, kTmnrTaps, sources, reference,
                            w.factorQ31, w.adapt, kWhereFlagged, bins);
    if (state->frames >= kFirstFilteredFrame) {
        finish_reference(*state, second, harmonics, speech, w.factorQ31, reference);
    }

    cancel_reference(*state, main, reference, harmonics, tmnr_has(*state, kTmnrLimitInEcho) && far_end_active > 0,
                     output, w);
    unsettle_blocker(*state, harmonics);
    remember_frame(*state, output, reference);
    // The filters cover `bins` bins, but the magnitudes are measured for one more, so that last
    // bin is set to zero first.
    std::fill_n(output + 2 * bins, 2, 0);
    std::fill_n(reference + 2 * bins, 2, 0);

    measure(output, bins + 1, output_magnitudes);
    measure(reference, bins + 1, reference_magnitudes);
    std::copy_n(output_magnitudes, bins + 1, state->perBin.outputMagnitude);
    std::copy_n(reference_magnitudes, bins + 1, state->perBin.referenceMagnitude);
}

void TMNR_SecMicEcKlmProc(AudioTmnrState* state, int32_t* reference, int32_t* far_end, int32_t* work)
{
    Work& w = *reinterpret_cast<Work*>(work);
    const int bins = state->bins;
    // Shifts the caller's spectrum in place: whoever reads the far end later in the frame gets it
    // on this lower scale.
    AudioCommonShr32Vec(far_end, state->fftLength + 2, bins < kTmnrWideBins ? 2 : 1, far_end);
    for (int k = 0; k < bins; ++k) {
        w.adapt[k] = larger_part(far_end + 2 * k) > kLeastFarEnd ? 1 : 0;
    }
    const TmnrFilter& filter = state->perBin.echoFilter;
    const int32_t* const source = far_end;
    // The result goes to scratch first, since the unfiltered reference is still needed for the
    // comparison below.
    AudioCommonFiltering(reference, &source, filter.tapsQ28, w.error, 1, bins);
    AudioCommonFilterKalman(filter.tapsQ28, filter.uncertaintyQ31, filter.errorPower, 1, &source, w.error, nullptr,
                            w.adapt, kWhereFlagged, bins);
    for (int k = 0; k < bins; ++k) {
        const Bin filtered = Bin::of(w.error, k);
        const Bin unfiltered = Bin::of(reference, k);
        // Bins that the echo filter has made larger are dropped, so the reference's larger part
        // cannot grow here.
        choose(filtered.larger_part() <= unfiltered.larger_part(), filtered, unfiltered).store(reference, k);
    }
}
