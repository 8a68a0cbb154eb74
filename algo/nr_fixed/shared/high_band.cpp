/*
 * Reduces noise in the upper band one frame at a time, with an AnrHighBandState carrying
 * everything from call to call. Bin powers become band magnitudes, from which the minima tracker
 * derives a speech presence for each band. Presence and the frame detector's verdict then set how
 * fast the noise estimate follows the magnitudes. The gain rule weighs magnitudes against the
 * delivered noise, and its band gains are spread over the bins. Each step reads what earlier ones
 * left in the state, so another order would mix values of different frames.
 */
#include "algo/nr_fixed/shared/high_band.h"

#include <algorithm>

#include "algo/common/counters.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/vectors.h"

using namespace fix;

namespace {

// The frame detector. Sums are of the four octave levels.
constexpr int32_t kFollowedRiseDbQ15 = db_q15(25);
constexpr int32_t kLoudSumDbQ15 = db_q15(100);
constexpr int32_t kLoudRiseDbQ15 = db_q15(5);
constexpr int32_t kSilentSumDbQ15 = db_q15(-100);
constexpr int32_t kSteadyRiseDbQ15 = db_q15(15);
constexpr int kSteadyFramesOfPause = 10;

// The noise estimate.
constexpr int32_t kMagnitudeTakeQ15 = q15(0.875);
constexpr int32_t kFastLearningFrames = 29;
constexpr int32_t kCappedAboveLevelQ16 = anr_level_q16(35.0);
// Magnitudes carry 9 fractional bits, so a step is a magnitude of 1.0 and a ceiling of 4 is 2048.
constexpr int32_t kMagnitudeStep = 512;  // of floor and ceiling

// The record points into the state, so what the minima routines change through it is still there
// in the next frame.
anr::Minima minima_of(AnrHighBandState& state)
{
    return {kHighBands, state.tracked,       state.slowMinimum, state.windowMinimum, &state.storedMinima[0][0],
            kHighBands, &state.windowFrames, &state.windowSlot};
}

void smooth_magnitude(int32_t* memory, const int32_t* magnitude, int32_t frames)
{
    // The first frame seeds the memory, which would otherwise have to climb from 0.
    if (frames < 2) {
        std::copy_n(magnitude, kHighBands, memory);
    } else {
        anr::smooth_over_time_and_bands(memory, magnitude, kHighBands, kMagnitudeTakeQ15);
    }
}

void learn_noise(AnrHighBandState& state, const AnrHighBandNoiseParams& params, bool noise_frame, int32_t frames)
{
    // Frames 2 to 29 learn at the fast rate whatever the detector and the presence say; frame 1
    // does not.
    const bool starting = frames >= 2 && frames <= kFastLearningFrames;
    for (int b = 0; b < kHighBands; ++b) {
        const int16_t keep_q15 = starting      ? anr::kFastNoiseKeepQ15
                                 : noise_frame ? params.pauseKeepQ15
                                               : anr::noise_keep_q15(state.presenceQ15[b]);
        // The weight is that of the old estimate. At the default pause weight of 0.00625, an
        // estimate of 1000 and a magnitude of 2000 give about 1994, so a single noise frame nearly
        // replaces the estimate.
        state.noise[b] = smooth_q15(state.noise[b], state.smoothed[b], keep_q15);
    }
}

const int32_t* magnitude_for_gain(AnrHighBandState& state, int mode, bool as_estimator, int32_t frames)
{
    if (mode == kAnrModeQuiet) {
        return state.magnitude;
    }
    // This holds the current frame only once Zelvo_ANR_EstimateNoiseLevel_HighBand has run for it.
    if (as_estimator) {
        return state.smoothed;
    }
    smooth_magnitude(state.gainMagnitude, state.magnitude, frames);
    return state.gainMagnitude;
}

}  // namespace

AnrHighBandNoiseParams high_band_default_params(const AnrHighBandState& state)
{
    // The slow level, speech count, ceiling and gate are read in quiet mode only, so they have no
    // effect while updateMode stays normal. The owner must have set weightAddendQ15 before this
    // call.
    return {.frameLevelQ16 = anr_level_q16(50.0),
            .slowLevelQ16 = anr_level_q16(50.0),
            .silentFrames = 2,
            .updateMode = kAnrModeNormal,
            .speechCount = -1,
            .presenceThresholdQ15 = q15(0.1),
            .bandWeightQ15 = add16(q15(0.685), state.weightAddendQ15),
            .pauseKeepQ15 = q15(0.00625),
            .floorShift = -1,
            .ceiling = 4,
            .gate = 1};
}

void Zelvo_ANR_HighBinToBand(const int32_t* power, AnrHighBandState* state, int16_t power_exponent, int32_t /*unused*/,
                             void* /*work*/)
{
    for (int b = 0; b < kHighBands; ++b) {
        // Band 7 takes powers 224 to 255, and band 8 the single power 256, which is bin 512 of the
        // whole spectrum.
        const int width = b < kHighBands - 1 ? kHighBandWidth : 1;
        state->magnitude[b] = Zelvo_ANR_sumEnergy_Mag(power + b * kHighBandWidth, width, power_exponent);
    }
}

int32_t Zelvo_ANR_VAD1_Frame_HighBand(AnrHighBandState* state, const int32_t* energies, int32_t /*unused*/,
                                      int32_t frames, int32_t follow_loud)
{
    const anr::OctaveLevels levels = anr::measure_octaves(energies, frames, state->backgroundDbQ15, state->steady);
    const int32_t sum = levels.sumDbQ15;
    const int32_t rise = levels.riseDbQ15;

    bool follow = frames > anr::kBackgroundStartFrames && rise < kFollowedRiseDbQ15 + state->vadThresholdDb * db_q15(1);
    if (follow_loud == 1) {
        const int32_t last_sum = state->levelSumDbQ15;
        // A jump between loud frames is followed even in the first frames and however far it is
        // above the background. With a last sum of 110 dB, 118 dB now is enough, as 8 is more than
        // 5.
        follow = follow || (last_sum > kLoudSumDbQ15 && sub32(sum, last_sum) > kLoudRiseDbQ15);
        state->levelSumDbQ15 = sum;
    }
    if (follow) {
        anr::follow_background(state->backgroundDbQ15, levels.eachDbQ15);
    }

    bool noise_frame = sum < kSilentSumDbQ15 || levels.silentBass;
    // A frame that isn't silent counts as steady if it is less than 15 dB above the background, as
    // measured before the update above. It is called noise once the count has reached 10.
    if (!noise_frame && sum > kSilentSumDbQ15 && rise < kSteadyRiseDbQ15) {
        count_up(state->steady.frames);
        noise_frame = state->steady.frames >= kSteadyFramesOfPause;
    }
    anr::restart_if_stalled(state->steady);
    return noise_frame ? 1 : 0;
}

void Zelvo_ANR_VAD3_HighSubband(AnrHighBandState* state, int32_t frames, int16_t downlink_frames, void* /*work*/,
                                int16_t tonal, int16_t rise_q15, int16_t downlink, int16_t pitched, int16_t voiced,
                                int16_t voiced_count, int16_t mode, int16_t bias_q7, int16_t keep_q15,
                                int16_t table_index)
{
    const anr::Minima minima = minima_of(*state);
    // A frozen frame stops the window as well as the tracking. Quiet mode gives track_minima the
    // same band count but lets the window advance.
    const bool frozen = pitched == 1 && state->presenceGate != 1;
    anr::smooth_for_minima(minima, state->magnitude, frames, keep_q15);
    if (anr::minima_start(frames, downlink == 1, downlink_frames)) {
        anr::start_minima(minima, tonal != 0);
    } else {
        anr::track_minima(minima, frozen || mode == kAnrModeQuiet ? kHighBands : 0, rise_q15);
    }
    if (!frozen) {
        anr::advance_window(minima);
    }

    int16_t presence_q15[kHighBands];
    if (anr::presence_by_ramp(voiced_count, voiced != 0, mode)) {
        anr::ramp_presence(minima, state->magnitude, bias_q7, presence_q15);
    } else {
        // The delivered noise is still that of the previous frame here, because the estimate is
        // updated after this call.
        anr::gaussian_presence(minima, state->magnitude, state->deliveredNoise, table_index, presence_q15);
    }
    ANR_ThreePointSmooth(presence_q15, kHighBands, state->presenceQ15, 1);
}

void Zelvo_ANR_EstimateNoiseLevel_HighBand(AnrHighBandState* state, const AnrHighBandNoiseParams* params,
                                           int32_t noise_frame, int32_t /*bins*/, int16_t /*power_exponent*/,
                                           int32_t /*noisy*/, int32_t /*downlink*/, int32_t frames, void* /*work*/)
{
    // Done even in frames that teach nothing, so that the memory has no gaps and the gain rule can
    // use it.
    smooth_magnitude(state->smoothed, state->magnitude, frames);

    bool learn = params->frameLevelQ16 >= kAnrSilenceLevelQ16 || params->silentFrames >= kAnrIgnoredSilentFrames;
    if (learn && params->updateMode == kAnrModeQuiet) {
        if (params->gate == 1 && params->speechCount <= 0) {
            learn = noise_frame != 0;
        } else if (params->slowLevelQ16 > kCappedAboveLevelQ16 && params->ceiling > 0) {
            // The cap is applied to the smoothing memory itself, so it also holds down what the
            // next frame starts from.
            Zelvo_ANR_vecSmaller(state->smoothed, kHighBands, params->ceiling * kMagnitudeStep);
        }
    }
    if (learn) {
        learn_noise(*state, *params, noise_frame != 0, frames);
    }
    // The floor is applied to the copy, so the estimate goes on learning from its own unraised
    // value. The default floor of -512 leaves an estimate of 0 or more as it is.
    std::copy_n(state->noise, kHighBands, state->deliveredNoise);
    Zelvo_ANR_SetMinInt(state->deliveredNoise, kHighBands, params->floorShift * kMagnitudeStep);
}

void Zelvo_ANR_CalcGain_HighBand(AnrHighBandState* state, const AnrHighBandNoiseParams* params, int16_t* gains_q15,
                                 int32_t noisy, void* /*work*/, void* /*work2*/, int32_t downlink, int32_t frames,
                                 int32_t use_estimator_magnitude, void* /*work3*/)
{
    const int32_t* const magnitude =
        magnitude_for_gain(*state, params->updateMode, use_estimator_magnitude == 1 || downlink != 0, frames);
    int32_t posterior_q15[kHighBands];
    ANR_Calc_Xi_postSnr(magnitude, state->deliveredNoise, state->snrMemoryQ15, kHighBands, posterior_q15,
                        state->smoothedPriorQ15);

    int32_t presence_q15[kHighBands];
    // Smoothed into a local array, as the prior in the state must stay unsmoothed across bands for
    // the next frame.
    Zelvo_ANR_SmoothMagSpec(state->smoothedPriorQ15, kHighBands, presence_q15);
    anr::presence_of_prior(presence_q15, kHighBands);

    int16_t floor_q15[kHighBands];
    ANR_CalcMinGain(state->deliveredNoise, floor_q15, kHighBands, anr::kLeastGainQ15 + state->gainFloorOffsetQ15);

    int16_t weights_q15[kHighBands];
    std::fill_n(weights_q15, kHighBands, params->bandWeightQ15);
    int16_t wiener_q15[kHighBands];
    ANR_Calc_GH1(posterior_q15, weights_q15, anr::prior_keep_q15(noisy != 0, params->updateMode), kHighBands,
                 state->snrMemoryQ15, wiener_q15);

    // The low band's last gain is the left neighbour of band 0.
    int16_t unsmoothed_q15[kHighBandGains] = {gains_q15[0]};
    ANR_CalcEterm(wiener_q15, posterior_q15, presence_q15, params->presenceThresholdQ15, floor_q15, kHighBands,
                  state->snrMemoryQ15, unsmoothed_q15 + 1);
    // Mode 0 copies entry 0, so the owner's gain survives while it still pulls on band 0: gains of
    // 32000, 16000 and 8000 give band 0 8000 + 8000 + 2000 = 18000.
    ANR_ThreePointSmooth(unsmoothed_q15, kHighBandGains, gains_q15, 0);
}

void Zelvo_ANR_BandToHighBin(int16_t* gains_q15, int16_t floor_q15, int16_t* bin_gains_q15)
{
    Zelvo_ANR_SetMinShort(gains_q15, kHighBandGains - 1, floor_q15);
    for (int b = 0; b < kHighBands - 1; ++b) {
        // The shift divides by kHighBandWidth and must change with it. From 3200 to 6400 the step
        // is 100, so the line ends at 6300 and the next band starts at 6400.
        const int step = sub16(gains_q15[b + 1], gains_q15[b]) >> 5;
        for (int j = 0; j < kHighBandWidth; ++j) {
            bin_gains_q15[b * kHighBandWidth + j] = sat16(gains_q15[b] + j * step);
        }
    }
    bin_gains_q15[kHighBandBins - 1] = gains_q15[kHighBandGains - 1];
}
