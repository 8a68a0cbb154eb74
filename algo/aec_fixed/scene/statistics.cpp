// The frame's spectra as a few dozen numbers, on which all later decisions rest.
#include <numeric>

#include "algo/aec_fixed/state.h"

using namespace aec_fixed;

namespace {

// Used for powers and cross spectra alike. A coherence sets one against the other, and averages
// that forget at different speeds would no longer fit together.
constexpr int32_t kSpectraKeepQ31 = q31(0.9);
constexpr int32_t kLowErrorKeepQ31 = q31(0.7);
constexpr int16_t kSteadyKeepQ15 = 24575;  // 0.75

// ---- Noise ----
constexpr Band kVoiceBand = {3, 19};  // 100 ... 600 Hz
constexpr int16_t kNoiseMode = 2;
constexpr int16_t kSpeechOverFloorDbQ8 = db_q8(15);
constexpr int16_t kSpeechOverNoiseDbQ8 = db_q8(14);
constexpr int16_t kFarOverNoiseDbQ8 = db_q8(24);
constexpr int16_t kSomewhatOverNoiseDbQ8 = db_q8(5);

// ---- Coherences ----
struct Windows {
    // A window of `width` bins is slid over the spectrum, and `starts` holds its first and last
    // starting bin, both included. end() is the bin after the last one read: for {19, {10, 48}}
    // that is 67.
    int width;
    Band starts;

    constexpr int end() const { return starts.last + width; }
};
constexpr Windows kFarMicWindows = {19, {10, 48}};
constexpr Windows kNarrowFarMicWindows = {13, {3, 32}};
constexpr Windows kErrMicWindows = {10, {3, 32}};
constexpr Band kFarMicLowBand = {10, 19};
constexpr Band kFarMicMeanBand = {10, 77};
constexpr Band kErrMicMeanBand = {10, 38};
// The largest of 67, 45, 20 and 78, so 78 bins. In an ordinary frame no coherence is worked out
// beyond this, and deriving the number from the bands keeps it right when one of them is moved.
constexpr int kFarMicJudgedBins =
    std::max({kFarMicWindows.end(), kNarrowFarMicWindows.end(), kFarMicLowBand.last + 1, kFarMicMeanBand.last + 1});
constexpr int kErrMicJudgedBins = std::max(kErrMicWindows.end(), kErrMicMeanBand.last + 1);
constexpr int16_t kUnexplainedQ15 = q15(0.3);
constexpr int16_t kFloorRiseFrames = 2999;

// ---- The far end's first word after a pause, frames ----
constexpr int kPauseFrames = 20;
constexpr int16_t kOnsetFrames = 10;

// Scratch memory that the caller lends for one frame; nothing in it outlasts the call. The powers
// have two words per bin because the same space later takes a cross spectrum.
struct Work {
    int16_t coherencesQ15[3 * kMaxBins];
    int64_t powers[2 * kMaxBins];  // this frame's, later a cross spectrum
};
static_assert(sizeof(Work) <= kWorkBytes);

int16_t band_mean(const int16_t* coherence, Band band)
{
    // The last bin belongs to the band, hence the + 1. The start value 0 is an int, so the sum is
    // formed in 32 bits and not in the 16 of a coherence.
    return rounded_mean(std::accumulate(coherence + band.first, coherence + band.last + 1, 0), band.count());
}

struct Extremes {
    int16_t least;
    int16_t most;
};

// Keeps one running sum: a step to the right adds the bin that enters and takes off the one that
// leaves. From start 10 to 11 with width 19, bin 29 comes in and bin 10 goes. Sums of equal width
// compare like their means, so only the two extremes are divided.
Extremes window_means(const int16_t* coherence, Windows windows)
{
    const int16_t* const first = coherence + windows.starts.first;
    int32_t sum = std::accumulate(first, first + windows.width, 0);
    int32_t least = sum;
    int32_t most = sum;
    for (int i = 1; i < windows.starts.count(); ++i) {
        sum += first[i + windows.width - 1] - first[i - 1];
        least = std::min(least, sum);
        most = std::max(most, sum);
    }
    return {rounded_mean(least, windows.width), rounded_mean(most, windows.width)};
}

void measure_far_end(AudioAecState& state, int64_t* power)
{
    AecStatistics& s = state.stats;
    if (state.secondRefOn == 1) {
        AecAutoCorrelation2(state.frame.far, state.frame.far2, power, s.farPowSmooth, state.binCount);
    } else {
        AecAutoCorrelation(state.frame.far, power, s.farPowSmooth, kSpectraKeepQ31, state.binCount);
    }
    for (int64_t& smooth : std::span(s.farPowSmooth, static_cast<size_t>(state.binCount))) {
        // A silent far end would let this average sink to 0. The floor of 1 keeps it a usable
        // power when the coherence with the microphone is formed from it.
        smooth = std::max<int64_t>(smooth, 1);
    }
    s.farDb = band_level(state, power, kSpeechBand);
    s.farMidDb = band_level(state, power, kMidBand);
}

// Leaves the error's power.
void measure_error(AudioAecState& state, const int32_t* echo, int64_t* power)
{
    AecStatistics& s = state.stats;
    // Both calls write to `power`. The echo's has to come first, because the levels below and
    // later the noise tracking expect to find the error's power there.
    AecAutoCorrelation(echo, power, s.echoPowSmooth, kSpectraKeepQ31, state.binCount);
    AecAutoCorrelation(state.frame.error, power, s.errPowSmooth, kSpectraKeepQ31, state.binCount);
    s.errDb = band_level(state, power, kSpeechBand);
    s.errLowDb = band_level(state, power, kLowBand);
}

// Sets how fast four averages forget by how far the far end's power is from the mean of its own
// average and the echo's. The factors for the bins are complete before an average is touched,
// since two of these averages are part of the ratio.
void smooth_adaptively(AudioAecState& state, const int32_t* echo)
{
    const AecStatistics& s = state.stats;
    const int bins = state.binCount;
    int16_t keep_q15[kMaxBins] = {};
    for (int k = 0; k < bins; ++k) {
        const int32_t ratio_q15 =
            ratio32(power_at(state.frame.far, k), s.farPowAdapt[k] / 2 + s.echoPowAdapt[k] / 2, 15);
        // At half or one and a half times the average the change is 16384, and 24575 - 8192 =
        // 16383 is kept. The cap at 32767 means that at least 8192, a quarter, is kept however far
        // the power jumps.
        const int32_t change_q15 = std::min<int32_t>(std::abs(ratio_q15 - qn(1, 15)), kMax16);
        keep_q15[k] = static_cast<int16_t>(kSteadyKeepQ15 - change_q15 / 2);
    }
    AecAutoCorrelationc(state.frame.error, s.errPowAdapt, keep_q15, bins);
    AecAutoCorrelationc(state.frame.mic, s.micPowAdapt, keep_q15, bins);
    AecAutoCorrelationc(state.frame.far, s.farPowAdapt, keep_q15, bins);
    AecAutoCorrelationc(echo, s.echoPowAdapt, keep_q15, bins);
}

void measure_distances(AudioAecState& state)
{
    constexpr int kSumShift = 6;
    AecStatistics& s = state.stats;
    const int16_t error_db = band_level(state, s.errPowSmooth, kSpeechBand);
    // What the microphone has more than the error is the echo that was removed. The sum is scaled
    // by kSumShift, which level_of is told along with twice specExp, as a power carries the
    // spectrum's exponent twice.
    const int64_t removed =
        band_sum(kSpeechBand, kSumShift, [&s](int k) { return s.micPowSmooth[k] - s.errPowSmooth[k]; });
    const int16_t removed_db = level_of(removed, kSpeechBand.count() * state.winLen, kSumShift - 2 * state.specExp);
    s.farSmoothDb = band_level(state, s.farPowSmooth, kSpeechBand);
    s.farErrDiffDb = sub16(s.farSmoothDb, error_db);
    s.echoErrDiffDb = sub16(removed_db, error_db);
    // Unlike the two distances above, this one compares the levels of the present frame and not
    // smoothed ones.
    s.micErrDiffDb = sub16(state.nearDb, s.errDb);
}

// Needs the levels that measure_far_end and measure_error have just written; run earlier, the
// detectors would follow the frame before.
void track_levels(AudioAecState& state)
{
    AecStatistics& s = state.stats;
    s.farVad = AecVad2(&state, &s.farDetector, s.farDb);
    s.nearVad = AecVad2(&state, &s.nearDetector, state.nearDb);
    AecCoefFarVad(&state);
    s.errLowAvgDb = smoothed(s.errLowAvgDb, s.errLowDb, kLowErrorKeepQ31);
    AecCoefUpDataDbsm(&state);
    AecCoefUpdataXbMin(&state);
    AecCoefDbMin(&state);
}

// Voice activity, an error 15 dB over a known floor, or a pitch is a sign of speech, but it counts
// only if the error is also at least 14 dB over the noise. With the noise at 30 dB, an error at 43
// dB still feeds the estimate whatever the signs say.
bool error_holds_speech(const AudioAecState& state)
{
    const AecStatistics& s = state.stats;
    const bool above_floor = s.errLowDb >= s.errLowFloorDb + kSpeechOverFloorDbQ8 && near_level_is_known(s);
    return (s.nearVad != 0 || above_floor || state.pitchLag != 0) &&
           s.noiseLowDb <= s.errLowSmoothDb - kSpeechOverNoiseDbQ8;
}

void track_noise(AudioAecState& state, int64_t* error_power)
{
    AecStatistics& s = state.stats;
    const bool first_frame = state.frameCount == 1;
    s.errLowSmoothDb = band_level(state, s.errPowSmooth, kVoiceBand);
    // The first frame has no estimate to compare with, so the estimator is run before the noise
    // level is read.
    if (first_frame) {
        AecMcra2Estimator(&state, &s.noise, kNoiseMode);
        AecGetNoiseEstimate(&state, &s.noise, error_power);
    }
    s.noiseLowDb = band_level(state, s.noise.noisePow, kVoiceBand);
    // In later frames the level read just above still comes from the previous estimate. It decides
    // whether this frame may enter the estimate at all, so speech does not get learned as noise.
    if (!first_frame && !error_holds_speech(state)) {
        AecGetNoiseEstimate(&state, &s.noise, error_power);
    }
    AecUpdateFix(&state);
}

void compare_far_end_with_microphone(AudioAecState& state, int bins, int16_t* coherence, int64_t* spare_cross)
{
    AecStatistics& s = state.stats;
    const int64_t* cross = s.farMicCross;
    AecCrossCorrelation(state.frame.far, state.frame.mic, s.farMicCross, kSpectraKeepQ31, bins);
    if (state.secondRefOn == 1) {
        AecCrossCorrelation(state.frame.far2, state.frame.mic, s.far2MicCross, kSpectraKeepQ31, bins);
        // Written to scratch space, so that both stored averages stay as they are and are smoothed
        // on from their own values in the next frame.
        std::transform(s.farMicCross, s.farMicCross + 2 * bins, s.far2MicCross, spare_cross, std::ranges::max);
        cross = spare_cross;
    }
    AecCrossCoh2(coherence, cross, s.farPowSmooth, s.micPowSmooth, bins);

    const Extremes wide = window_means(coherence, kFarMicWindows);
    s.cohFarMicMax = wide.most;
    s.cohFarMicMin = wide.least;
    s.cohFarMicNarrowMin = window_means(coherence, kNarrowFarMicWindows).least;
    s.cohFarMicLow = band_mean(coherence, kFarMicLowBand);
    s.cohFarMicMean = band_mean(coherence, kFarMicMeanBand);
    // errOverNoise is this frame's flag, so the noise has to be tracked before this comparison.
    s.lowCohErr = s.cohFarMicNarrowMin < kUnexplainedQ15 && s.errOverNoise == 1;
}

void compare_error_with_microphone(AudioAecState& state, int16_t* coherence)
{
    AecStatistics& s = state.stats;
    // The average is taken on in all bins although few coherences are read from it here.
    // find_residual_coherence may want the others in a later frame and needs an unbroken average.
    AecCrossCorrelation(state.frame.error, state.frame.mic, s.errMicCross, kSpectraKeepQ31, state.binCount);
    AecCrossCoh2(coherence, s.errMicCross, s.errPowSmooth, s.micPowSmooth, kErrMicJudgedBins);
    s.cohErrMicMax = window_means(coherence, kErrMicWindows).most;
    s.cohErrMicMean = band_mean(coherence, kErrMicMeanBand);
    AecCoefUpCnt(&state);
}

// `with_mic` has its judged bins already.
void find_residual_coherence(AudioAecState& state, int16_t* with_echo, int16_t* with_mic)
{
    constexpr int kFrom = kErrMicJudgedBins;
    const AecStatistics& s = state.stats;
    const int bins = state.binCount;
    AecCrossCoh2(with_echo, s.errEchoCross, s.errPowSmooth, s.echoPowSmooth, bins);
    // The first kFrom coherences are there already, so the work starts behind them. The cross
    // spectrum is offset by 2 * kFrom because it has two words per bin.
    AecCrossCoh2(with_mic + kFrom, s.errMicCross + 2 * kFrom, s.errPowSmooth + kFrom, s.micPowSmooth + kFrom,
                 bins - kFrom);
    for (int k = 0; k < bins; ++k) {
        // High where the error resembles the estimated echo but not the microphone: with
        // coherences of 0.25 with the microphone and 0.8 with the echo, (1 - 0.25) * 0.8 = 0.6.
        s.residualCoherence[k] = mul_q15(sub16(kMax16, with_mic[k]), with_echo[k]);
    }
}

// Coherences are the dearest of the statistics, and most of their bins are read in some frames or in none.
enum class Coherences { kAll, kThoseThatAreRead };

void measure(AudioAecState& state, Work& work, const int32_t* echo, Coherences wanted)
{
    const bool all = wanted == Coherences::kAll;
    // The three coherences lie one after the other, binCount values apart, and fit because the
    // buffer has room for three times kMaxBins.
    int16_t* const error_with_echo = work.coherencesQ15;
    int16_t* const error_with_mic = error_with_echo + state.binCount;
    int16_t* const far_with_mic = error_with_mic + state.binCount;

    measure_far_end(state, work.powers);
    measure_error(state, echo, work.powers);
    smooth_adaptively(state, echo);
    measure_distances(state);
    track_levels(state);
    track_noise(state, work.powers);
    // From here on work.powers may hold a cross spectrum. What needs the error's power, the noise
    // tracking, has to be done by now.
    compare_far_end_with_microphone(state, all ? state.binCount : kFarMicJudgedBins, far_with_mic, work.powers);
    AecCoefMute(&state);
    compare_error_with_microphone(state, error_with_mic);
    AecCrossCorrelation(state.frame.error, echo, state.stats.errEchoCross, kSpectraKeepQ31, state.binCount);
    // In other frames residualCoherence is left with its old values.
    if (all || hands_free(state) || near_end_is_surely_present(state)) {
        find_residual_coherence(state, error_with_echo, error_with_mic);
    }
}

}  // namespace

void AecUpdateFix(AudioAecState* state)
{
    AecStatistics& s = state->stats;
    const int over_noise_db = s.errLowSmoothDb - s.noiseLowDb;
    // Exactly 24 dB is not enough: with the error at 60 dB, noise at 36 dB gives 0 and at 35 dB
    // gives 1.
    s.errOverNoise = over_noise_db > kFarOverNoiseDbQ8;
    // Between 0 and 5 dB neither branch is taken and the flag stays as it was, so small movements
    // around one limit don't make it flicker.
    if (over_noise_db < 0) {
        s.errNoiseHyst = 0;
    } else if (over_noise_db > kSomewhatOverNoiseDbQ8) {
        s.errNoiseHyst = 1;
    }
}

void AecCoefMute(AudioAecState* state)
{
    AecStatistics& s = state->stats;
    // Counted down before it may be set, so the first frame after a pause sees the full 10.
    count_down(s.farMuteHold);
    if (s.farDb < s.farQuietDb) {
        count_up(s.farQuietRun);
        return;
    }
    // After 21 quiet frames a loud one starts the hold; after 20 it doesn't. The run is cleared in
    // either case.
    if (s.farQuietRun > kPauseFrames) {
        s.farMuteHold = kOnsetFrames;
    }
    s.farQuietRun = 0;
}

void AecCoefUpCnt(AudioAecState* state)
{
    AecStatistics& s = state->stats;
    const int32_t step_q15 = state->band == 0 ? 2 : 1;
    // A value below the floor becomes the new floor, plus one step. While the coherence rests
    // there, this branch is taken again and renews the hold; the rise starts once the coherence
    // reaches the floor. With steps of 2 it ends after 2999 frames, 5998 or about 0.18 higher.
    if (s.cohErrMicMax < s.cohErrMicFloor) {
        s.cohErrMicHold = kFloorRiseFrames;
        s.cohErrMicFloor = s.cohErrMicMax + step_q15;
    } else {
        s.cohErrMicFloor += s.cohErrMicHold > 0 ? step_q15 : 0;
        count_down(s.cohErrMicHold);
    }
    s.cohErrMicFloor = std::min<int32_t>(s.cohErrMicFloor, kMax16);
}

void aec_fixed::measure_for_this_frame(AudioAecState& state, void* work, const int32_t* echo)
{
    // `work` stays the caller's. It must have kWorkBytes and be aligned for 64-bit values.
    measure(state, *static_cast<Work*>(work), echo, Coherences::kThoseThatAreRead);
}

// ---- For hosts: nothing in the library calls these ----

void AecCoefficient2(AudioAecState* state, void* work, const int32_t* echo)
{
    // Works out all bins and the residual coherence in each frame, where the library's own path
    // stops at the bins that are read.
    measure(*state, *static_cast<Work*>(work), echo, Coherences::kAll);
}
