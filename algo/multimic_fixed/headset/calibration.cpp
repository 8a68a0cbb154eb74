// Brings the second microphone to the main one's level. Diffuse noise is equally loud at
// both, so the ratio of their floors in such noise is the ratio of their sensitivities.
#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/fixed_frame/table_tools.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"

using namespace fix;
using namespace mmhes;
using fixed_frame::rounded_table;

namespace {

constexpr int kFirstBandBin = 6;
constexpr int kFirstSummedBin = 3;
constexpr int kFastFloorFrames = 20;  // at the start

// Is it diffuse noise?
constexpr int32_t kBandKeepQ31 = q31(0.95);
constexpr int32_t kUpperSumKeepQ31 = q31(0.95);
constexpr int32_t kWholeSumKeepQ31 = q31(0.9);
constexpr int32_t kFirstBandRiseKeepQ31 = q31(0.98);
// The band floors rise by 0.5 % of the gap in a frame and fall by 5 %, so that speech hardly lifts
// them while a pause pulls them down soon.
constexpr int32_t kBandRiseKeepQ31 = q31(0.995);
constexpr int32_t kBandFallKeepQ31 = q31(0.95);
constexpr int32_t kDisagreementKeepQ31 = q31(0.9688);
constexpr int kMostEvidenceFrames = 1200;
// Evidence is slow to gather and quick to go: the full 1200 frames are used up by 12 frames
// without an odd band.
constexpr int kOddFall = -100;  // frames of evidence that one frame without it takes away
constexpr int kDisagreeingFall = -100;
constexpr int kUpperRatioFall = -80;
constexpr int kLastingUpperRatioFrames = 20;
constexpr int kLastingDisagreementFrames = 30;

// The bins' floors.
constexpr int32_t kFirstRiseKeepQ31 = q31(0.95);
constexpr int32_t kRiseKeepQ31 = q31(0.99);
constexpr int32_t kFallKeepQ31 = q31(0.7);
constexpr int32_t kFastestRiseQ28 = qn(1.03, 28);

// The gains.
constexpr int kMostSpeechFrames = 60;
// Speech counts down twice as fast as up, so a full count of 60 takes 30 frames without speech to
// clear.
constexpr int kSpeechFall = -2;
// The keep factor is the frame number times 0.1. At 10 it would reach 1.0 and take in nothing new,
// and at 11 the product would overflow 32 bits.
constexpr int kSettlingFrames = 9;
constexpr int32_t kSettlingKeepPerFrameQ31 = q31(0.1);
constexpr int32_t kLeastSettlingKeepQ31 = q31(0.7);
constexpr int32_t kNoiseKeepQ31 = q31(0.94);
constexpr int32_t kGainKeepQ31 = q31(0.98);
// Bounds how far a gain may stay above the newest ratio, so that a gain that is too high comes
// down at once and not by 2 % a frame.
constexpr int32_t kMostGainOverRatioQ28 = qn(1.2, 28);
constexpr int kLowestBins = 2;
struct Range {
    int32_t leastQ20, mostQ20;
};
constexpr Range kLowestBinsGains = {qn(0.3, 20), qn(2.0, 20)};
constexpr Range kOtherGains = {qn(0.2, 20), qn(1.05, 20)};

using Bands = std::array<int32_t, kMmhesBands>;

const std::array<int16_t, kMmhesBands>& band_starts(const AudioMmhesState& state)
{
    return state.rateFlag == 1 ? ZELVO_MMHES_NSEG_FREQINF_16_K : ZELVO_MMHES_NSEG_FREQINF_8_K;
}

// Returns the frame's own bands.
Bands measure(const AudioMmhesState& state, const int32_t* magnitude, MmhesMicLevels& mic)
{
    // Each band is a mean weighted by the window. The smoothed bands, the sums and the floors go
    // to the microphone's memory, while the caller gets the unsmoothed bands to compare with those
    // floors.
    Bands bands{};
    for (int b = 0; b < kMmhesBands; ++b) {
        for (int j = 0; j < kMmhesBandBins; ++j) {
            bands[b] += mul_shift(magnitude[band_starts(state)[b] + j], ZELVO_MMHES_NSEG_BAND_WIN[j], 15);
        }
    }
    // At 8 kHz the spectrum ends below 7 kHz, so the number of bins limits the sum.
    const int32_t upper_sum = sum32(magnitude, kBinAt2kHz, std::min<int>(state.bins, kBinAt7kHz));
    const int32_t whole_sum = sum32(magnitude, kFirstSummedBin, state.bins);
    // The first frame seeds the memories, and the smoothing below then blends equal values. It
    // relies on the frame count having been raised to 1 before the call.
    if (state.frames == 1) {
        std::ranges::copy(bands, mic.bands);
        std::ranges::copy(bands, mic.bandFloors);
        mic.upperSum = upper_sum;
        mic.wholeSum = whole_sum;
    }

    mic.upperSum = blend_q31(mic.upperSum, upper_sum, kUpperSumKeepQ31);
    mic.wholeSum = blend_q31(mic.wholeSum, whole_sum, kWholeSumKeepQ31);
    const int32_t rise_keep_q31 = state.frames < kFastFloorFrames ? kFirstBandRiseKeepQ31 : kBandRiseKeepQ31;
    for (int b = 0; b < kMmhesBands; ++b) {
        int32_t& floor = mic.bandFloors[b];
        mic.bands[b] = follow_q31(mic.bands[b], bands[b], kBandKeepQ31);
        floor = follow_q31(floor, bands[b], bands[b] > floor ? rise_keep_q31 : kBandFallKeepQ31);
    }
    return bands;
}

// Bands that stand out of the floor at one microphone and not at the other.
int disagreeing_bands(const MmhesCalibration& calibration, const Bands& main, const Bands& second)
{
    // Bands agree when both stand above twice their floor or both lie below it. With floors of
    // 100, levels of 250 and 150 disagree. An excess of exactly zero, as in digital silence, also
    // counts as disagreement.
    int agreeing = 0;
    for (int b = 0; b < kMmhesBands; ++b) {
        const int64_t main_excess = main[b] - 2 * int64_t{calibration.main.bandFloors[b]};
        const int64_t second_excess = second[b] - 2 * int64_t{calibration.second.bandFloors[b]};
        agreeing += (main_excess > 0 && second_excess > 0) || (main_excess < 0 && second_excess < 0);
    }
    return kMmhesBands - agreeing;
}

// Bands whose ratio is far from the gain in use.
int odd_bands(const AudioMmhesState& state)
{
    const MmhesCalibration& calibration = state.calibration;
    int odd = 0;
    for (int b = 0; b < kMmhesBands; ++b) {
        const int first = band_starts(state)[b];
        // The gains are kept for each bin, so their mean over the band is what the band's ratio is
        // held against.
        const int32_t gain_q20 = sum32(calibration.gainsQ20, first, first + kMmhesBandBins) / kMmhesBandBins;
        // Both levels are from before the gains are applied, which is why a well-levelled pair
        // shows a ratio near the gain and not near 1.0.
        const int32_t ratio_q20 = divide_q(calibration.main.bands[b], calibration.second.bands[b], 20);
        odd += ratio_q20 < scale_q(gain_q20, state.settings.leastBandRatioQ8, 8);
        odd += ratio_q20 > scale_q(gain_q20, state.settings.mostBandRatioQ4, 4);
    }
    return odd;
}

// Follows the magnitude down quickly and up slowly, so that the floor stays near the quiet
// stretches between sounds.
void track_floor(const AudioMmhesState& state, const int32_t* magnitude, int32_t* floor)
{
    const int bins = state.bins;
    if (state.frames == 1) {
        std::copy_n(magnitude, bins, floor);
        return;
    }
    const int32_t rise_keep_q31 = state.frames < kFastFloorFrames ? kFirstRiseKeepQ31 : kRiseKeepQ31;
    for (int k = 0; k < bins; ++k) {
        const int32_t keep_q31 = magnitude[k] > floor[k] ? rise_keep_q31 : kFallKeepQ31;
        // After digital silence 3 % are less than one unit, and the floor would never rise again.
        const int32_t highest = std::max(scale_q(floor[k], kFastestRiseQ28, 28), add32(floor[k], 1));
        // The cap holds back a rise and leaves a fall alone: from a floor of 1000 and a magnitude
        // of 5000, smoothing gives 1040 and the cap 1030.
        floor[k] = std::min(follow_q31(floor[k], magnitude[k], keep_q31), highest);
    }
}

// Both microphones are smoothed with the same factor. Otherwise a change in the noise would show
// up for a while as a change in their ratio.
void follow_floors(MmhesCalibration& calibration, int bins, int32_t keep_q31)
{
    for (MmhesMicLevels* const mic : {&calibration.main, &calibration.second}) {
        for (int k = 0; k < bins; ++k) {
            mic->noise[k] = follow_q31(mic->noise[k], mic->floor[k], keep_q31);
        }
    }
}

// Moves each gain towards main noise over second noise, with the main noise first scaled by the
// setting. Both noises must have been brought up to date for the frame.
void learn_gains(MmhesCalibration& calibration, int bins, int32_t scale_q6)
{
    for (int k = 0; k < bins; ++k) {
        const Range range = k < kLowestBins ? kLowestBinsGains : kOtherGains;
        const int32_t wanted = scale_q(calibration.main.noise[k], scale_q6, 6);
        const int32_t ratio_q20 =
            std::clamp(divide_q(wanted, calibration.second.noise[k], 20), range.leastQ20, range.mostQ20);
        int32_t& gain_q20 = calibration.gainsQ20[k];
        // A rise is smoothed, but a fall can be immediate: with a gain of 1.0 and a ratio of 0.5,
        // smoothing gives 0.99 and the cap brings it to 0.6.
        gain_q20 =
            std::min(follow_q31(gain_q20, ratio_q20, kGainKeepQ31), scale_q(ratio_q20, kMostGainOverRatioQ28, 28));
    }
}

}  // namespace

// The example device's two microphones are alike.
constexpr std::array<int32_t, kMmhesMaxBins> ZELVO_MMHES_MIC_CALIB_GAIN_OFF_LINE =
    rounded_table<int32_t, kMmhesMaxBins>([](int) { return qn(1, 20); });

// Side by side at 16 kHz; at 8 kHz they overlap.
constexpr std::array<int16_t, kMmhesBands> ZELVO_MMHES_NSEG_FREQINF_16_K =
    rounded_table<int16_t, kMmhesBands>([](int band) { return kFirstBandBin + kMmhesBandBins * band; });
// Starts are three bins apart here, at 6, 9, 12 and so on, so neighbouring windows of seven bins
// share four.
constexpr std::array<int16_t, kMmhesBands> ZELVO_MMHES_NSEG_FREQINF_8_K =
    rounded_table<int16_t, kMmhesBands>([](int band) { return kFirstBandBin + 3 * band; });
// A Hann window whose sum is 1.0.
constexpr std::array<int16_t, kMmhesBandBins> ZELVO_MMHES_NSEG_BAND_WIN = {1200, 4096, 6992, 8192, 6992, 4096, 1200};

// Decides whether the frame may teach the gains. Both microphones are measured first, because the
// tests below read the smoothed levels and floors that this leaves behind.
void AudioMmhesNoiseSegDet(AudioMmhesState* state, const int32_t* main_magnitude, const int32_t* second_magnitude,
                           int32_t* /*work*/)
{
    MmhesCalibration& c = state->calibration;
    const MmhesSettings& settings = state->settings;
    const Bands main = measure(*state, main_magnitude, c.main);
    const Bands second = measure(*state, second_magnitude, c.second);

    // The count of bands is smoothed in Q8, so a single frame in disagreement barely moves it.
    c.disagreeingBandsQ8 =
        blend_q31(c.disagreeingBandsQ8, disagreeing_bands(c, main, second) * qn(1, 8), kDisagreementKeepQ31);
    const bool disagreeing = c.disagreeingBandsQ8 > settings.disagreeingBands * qn(1, 8);
    const bool odd = odd_bands(*state) >= settings.oddBands;
    // A second microphone with much more above 2 kHz than the main one doesn't fit diffuse noise.
    const bool main_is_dull = divide_q(c.second.upperSum, c.main.upperSum, 6) > settings.mostUpperRatioQ6;
    const bool loud_enough =
        std::min(c.main.wholeSum, c.second.wholeSum) > shl32(settings.leastMagnitudeSum, kMmhesExponent);
    count_by(c.disagreeingFrames, disagreeing ? 1 : kDisagreeingFall, kMostEvidenceFrames);
    count_by(c.oddFrames, odd ? 1 : kOddFall, kMostEvidenceFrames);
    count_by(c.upperRatioFrames, main_is_dull ? 1 : kUpperRatioFall, kMostEvidenceFrames);

    // Bands that stay odd for seconds say that the gains are wrong, not the frame.
    const bool gains_are_wrong = c.oddFrames > settings.oddFrames && c.upperRatioFrames < kLastingUpperRatioFrames &&
                                 c.disagreeingFrames < kLastingDisagreementFrames;
    // Wrong gains make bands look odd, and odd bands would keep the gains from being learned.
    // Lasting evidence breaks that circle, though a frame that is too quiet is still refused.
    c.diffuseNoise = loud_enough && (gains_are_wrong || !(odd || main_is_dull || disagreeing));
}

// Needs the second magnitude before its gain is applied. A levelled floor would draw the learned
// ratio towards 1.0 whatever the microphones are.
void AudioMmhesFloorTracking(AudioMmhesState* state, const int32_t* main_magnitude, const int32_t* second_magnitude)
{
    track_floor(*state, main_magnitude, state->calibration.main.floor);
    track_floor(*state, second_magnitude, state->calibration.second.floor);
}

void AudioMmhesMicCalibration(AudioMmhesState* state, const int16_t* /*harmonics*/, const int32_t* main_magnitude,
                              int32_t* second_magnitude, int32_t* second, int32_t* /*work*/)
{
    MmhesCalibration& c = state->calibration;
    if (state->frames == 1) {
        std::copy_n(main_magnitude, state->bins, c.main.noise);
        std::copy_n(second_magnitude, state->bins, c.second.noise);
    }
    // Both values must already be this frame's, so the voice detector has to run before the
    // calibration.
    const bool speech = state->voice.harmonicBins > 0 || state->voice.slowVoicingQ15 > kMmhesVoicedQ15;
    count_by(c.speechFrames, speech ? 1 : kSpeechFall, kMostSpeechFrames);

    if (c.speechFrames == 0 && state->frames <= kSettlingFrames) {
        // The first frames only settle the noise and leave the gains alone. The keep factor is 0.7
        // up to frame 7, then 0.8 and 0.9.
        follow_floors(c, state->bins, std::max(kLeastSettlingKeepQ31, state->frames * kSettlingKeepPerFrameQ31));
    } else if (c.speechFrames == 0 && c.diffuseNoise) {
        follow_floors(c, state->bins, kNoiseKeepQ31);
        // Gains are learned here alone, with no recent speech and in diffuse noise, from the
        // noises updated just above.
        learn_gains(c, state->bins, state->settings.calibrationScaleQ6);
    }
    // The gains are applied in each frame, learned or not, and after the learning, which needs the
    // unlevelled values.
    AudioMmhesMicCalibrationOffline(state, second_magnitude, second);
}

// Spectrum and magnitude get the same gain so that they keep matching. Both are changed in place,
// so a second call in the same frame would apply the gains twice.
void AudioMmhesMicCalibrationOffline(AudioMmhesState* state, int32_t* second_magnitude, int32_t* second)
{
    const int bins = state->bins;
    for (int k = 0; k < bins; ++k) {
        const int32_t gain_q20 = state->calibration.gainsQ20[k];
        second[2 * k] = scale_q(second[2 * k], gain_q20, 20);
        second[2 * k + 1] = scale_q(second[2 * k + 1], gain_q20, 20);
        second_magnitude[k] = scale_q(second_magnitude[k], gain_q20, 20);
    }
}
