// ANR's three voice detectors. Each answers 1 for a frame of noise alone:
//   VAD1   the four octaves' levels have stayed at their background
//   VAD2   the spectrum has the shape of the noise estimate
//   VAD3   few bands stand above their minima; it also gives each band's speech presence
#include <algorithm>

#include "algo/common/counters.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/vectors.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;

namespace {

// VAD1. Sums and rises are of all four octaves' levels together, dB in Q15.
constexpr int32_t kFollowedRiseDbQ15 = 350000;         // 10.7 dB
constexpr int32_t kRelaxedFollowedRiseDbQ15 = 400000;  // 12.2 dB
// Half a second at 10 ms a frame.
constexpr int kFramesBeforeCreeping = 50;
constexpr int32_t kCreepTakeQ15 = q15(0.01);
// Bounds on sums over four octaves; an octave's share is a quarter, such as -22.9 dB for the
// uplink's silence. Of the two, the downlink's noise may rise higher, but must be far weaker to
// count as silence.
struct Limits {
    int32_t silentSumDbQ15;
    int32_t steadyRiseDbQ15;
};
constexpr Limits kUplinkLimits = {-3000000, 100000};    // -91.6 dB, 3.1 dB
constexpr Limits kDownlinkLimits = {-8000000, 200000};  // -244 dB, 6.1 dB
constexpr int kSilentScore = 20;
// Serves both as the pause length in relaxed operation and as the run needed for the early noise
// flag.
constexpr int kEarlyPauseFrames = 2;
constexpr int32_t kEarlyNoiseAfterFrame = 100;

// VAD2
constexpr int16_t kDeviationHoldFrames = 10;
constexpr int kVoicedFramesOfSpeech = 2;  // among the last 8

// VAD3
constexpr int32_t kLoudModeRiseQ15 = 491;  // 0.015
constexpr int32_t kPresenceSumKeepQ15 = q15(0.9);
// An average presence of 0.56. With the smoothing above, voice in all bands after silence needs 8
// frames to cross it: 81 * (1 - 0.9^8) = 46.1.
constexpr int32_t kSpeechPresenceSumQ15 = qn(45, 15);  // of 81 bands

// A straight line from 0.2 to 1.8: noise and voice alike are weak at the top.
constexpr std::array<int32_t, kAnrSummaries> summary_weights()
{
    // Weights above 1.0 do not fit 16 bits in Q15, hence the 32-bit table.
    constexpr double kFirst = 6554;
    constexpr double kLast = 58835;
    std::array<int32_t, kAnrSummaries> weights{};
    for (size_t i = 0; i < weights.size(); ++i) {
        weights[i] = sat32(constmath::round(kFirst + (kLast - kFirst) * static_cast<double>(i) / (kAnrSummaries - 1)));
    }
    return weights;
}

}  // namespace

// A constexpr at namespace scope would be local to this translation unit; the earlier extern
// declaration gives the table its external linkage and C name.
extern "C" TALKWELL_API const std::array<int32_t, kAnrSummaries> zelvo_anr_smoothCoef;
constexpr std::array<int32_t, kAnrSummaries> zelvo_anr_smoothCoef = summary_weights();

namespace {

// Quickly where the level is near it; after half a second away from it, slowly in unvoiced frames.
void move_background(AnrVadState& vad, const int32_t* levels_db_q15, bool near, bool voiced)
{
    if (near) {
        anr::follow_background(vad.backgroundDbQ15, levels_db_q15);
        vad.framesSinceBackground = 0;
        return;
    }
    count_up(vad.framesSinceBackground);
    // Voiced frames far from the background still count towards the 50, but do not move it
    // themselves.
    if (!voiced && vad.framesSinceBackground >= kFramesBeforeCreeping) {
        for (int k = 0; k < anr::kOctaves; ++k) {
            // The level comes first, so the small weight is its own and the background keeps 0.99.
            // A level 10 dB higher moves the background by 0.1 dB in a frame.
            vad.backgroundDbQ15[k] = smooth_q15(levels_db_q15[k], vad.backgroundDbQ15[k], kCreepTakeQ15);
        }
    }
}

// True after 0.2 s of silence, until the first louder frame.
bool count_silence(AnrVadState& vad, bool silent)
{
    const int score = silent ? vad.silentScore + 1 : std::max(vad.silentScore - 2, 0);
    // The cap of 22 lets one louder frame end even a long silence: 22 - 2 is 20, which is no
    // longer above the limit. Without it the score would need many frames to come down.
    vad.silentScore = static_cast<int16_t>(score > kSilentScore ? kSilentScore + 2 : score);
    return score > kSilentScore;
}

// Weights the summaries, and gives each over their mean.
void shape_of(int32_t* summaries, int32_t* shape_q15)
{
    // Overwrites the caller's summaries with their weighted form, so anything that needs the plain
    // ones must read them before.
    for (size_t i = 0; i < kAnrSummaries; ++i) {
        summaries[i] = scale_q15(summaries[i], zelvo_anr_smoothCoef[i]);
    }
    const int32_t mean = divide_q(Zelvo_ANR_vecSum32Int32(summaries, kAnrSummaries), kAnrSummaries << 15, 15);
    AudioCommonVecscl2iLdivideQ(summaries, mean, 15, kAnrSummaries, shape_q15);
}

// Both shapes are relative to their own means, so the distance does not depend on loudness: a
// frame twice as strong as the noise but of the same shape is at about 0.
int32_t shape_distance_q15(int32_t* frame_summaries, int32_t* noise_summaries)
{
    int32_t frame_q15[kAnrSummaries];
    int32_t noise_q15[kAnrSummaries];
    shape_of(frame_summaries, frame_q15);
    shape_of(noise_summaries, noise_q15);
    int32_t distance_q15 = 0;
    for (int i = 0; i < kAnrSummaries; ++i) {
        distance_q15 = add32(distance_q15, abs32(sub32(frame_q15[i], noise_q15[i])));
    }
    return distance_q15;
}

// Keeps a peak for 10 frames after it was set and falls to the current value in the 11th. An equal
// value does not renew the hold. The answer of VAD2 itself uses the deviation before holding.
void hold_deviation(AnrVadState& vad, int32_t deviation_q15)
{
    if (deviation_q15 > vad.heldDeviationQ15) {
        vad.heldDeviationQ15 = deviation_q15;
        vad.holdFrames = kDeviationHoldFrames;
    } else if (vad.holdFrames > 0) {
        --vad.holdFrames;
    } else {
        vad.heldDeviationQ15 = deviation_q15;
    }
}

}  // namespace

// Noise is either a lasting silence or a steady level close to the background. The voice flag has
// no say in this frame's answer; it only keeps the background from creeping towards speech.
int16_t Zelvo_ANR_VAD1_Frame(AnrVadState* vad, const int32_t* energies, int16_t voiced, int16_t pause_frames,
                             int8_t downlink, int32_t frames, int16_t* early_noise, int16_t noise_class,
                             int16_t relax_on)
{
    // The rise is measured against the background as it was before this frame moves it.
    const anr::OctaveLevels levels = anr::measure_octaves(energies, frames, vad->backgroundDbQ15, vad->steady);
    const int32_t sum = levels.sumDbQ15;
    const int32_t rise = levels.riseDbQ15;
    const bool relaxed = relax_on != 0 && noise_class == kAnrClass3;
    move_background(
        *vad, levels.eachDbQ15,
        frames > anr::kBackgroundStartFrames && rise < (relaxed ? kRelaxedFollowedRiseDbQ15 : kFollowedRiseDbQ15),
        voiced != 0);

    const Limits& limits = downlink != 0 ? kDownlinkLimits : kUplinkLimits;
    bool noise_frame = count_silence(*vad, sum < limits.silentSumDbQ15 || levels.silentBass);
    *early_noise = 0;
    // Steady frames are counted only while the level is above silence, so the two ways to a pause
    // do not add up.
    if (!noise_frame && sum > limits.silentSumDbQ15 && rise < limits.steadyRiseDbQ15) {
        count_up(vad->steady.frames);
        // Relaxed operation needs 2 steady frames in place of the tuned number.
        noise_frame = vad->steady.frames >= (relaxed ? kEarlyPauseFrames : pause_frames);
        *early_noise = frames > kEarlyNoiseAfterFrame && vad->steady.frames >= kEarlyPauseFrames ? 1 : 0;
    }
    anr::restart_if_stalled(vad->steady);
    return noise_frame ? 1 : 0;
}

// Overwrites both summary arrays. Gives 0 until the ring of distances has been filled once, as
// there is no least distance to compare with before.
int16_t Zelvo_ANR_VAD2_Frame(AnrVadState* vad, int32_t frames, int32_t* frame_summaries, int32_t* noise_summaries,
                             int16_t noisy, int16_t pitch_band, int16_t voiced_count)
{
    const int32_t distance_q15 = shape_distance_q15(frame_summaries, noise_summaries);
    // After the start only frames without a pitch band enter the ring, so that voiced spectra do
    // not set the reference.
    if (frames < kAnrDistances || pitch_band == 0) {
        vad->distancesQ15[vad->distanceIndex] = distance_q15;
        vad->distanceIndex = static_cast<int16_t>((vad->distanceIndex + 1) % kAnrDistances);
    }
    if (frames < kAnrDistances) {
        return 0;
    }
    int32_t least_q15 = 0;
    Zelvo_ANR_vecMinInt32(vad->distancesQ15, kAnrDistances, &least_q15);
    // A frame left out of the ring may lie below the least distance, hence the absolute value.
    const int32_t deviation_q15 = abs32(sub32(distance_q15, least_q15));
    hold_deviation(*vad, deviation_q15);
    // Both bounds are whole multiples of 1.0. One limits the departure from the best recent match,
    // the other the mismatch itself.
    const bool alike = deviation_q15 < vad->mostDeviation * kOneQ15 && distance_q15 < vad->mostDistance * kOneQ15;
    return alike && voiced_count < kVoicedFramesOfSpeech && noisy != 0 ? 1 : 0;
}

int16_t Zelvo_ANR_VAD3_Subband(AnrVadState* vad, const int32_t* magnitude, const int32_t* delivered_noise,
                               int16_t bands, int32_t frames, int16_t downlink_frames, void* /*work*/, int16_t tonal,
                               int16_t rise_q15, int8_t downlink, int16_t pitched, int16_t voiced, int16_t voiced_count,
                               int16_t mode, int16_t bias_q7, int16_t table_index)
{
    // A view onto the arrays in `vad`: the helpers below write through it, and the results are
    // kept for the next frame.
    const anr::Minima minima = {
        bands,        vad->tracked,       vad->slowMinimum, vad->windowMinimum, &vad->storedMinima[0][0],
        kAnrMaxBands, &vad->windowFrames, &vad->windowSlot};
    // Must precede the search, which works on the smoothed magnitudes and not on the frame's own.
    anr::smooth_for_minima(minima, magnitude, frames, vad->trackedKeepQ15);
    if (anr::minima_start(frames, downlink != 0, downlink_frames)) {
        anr::start_minima(minima, tonal != 0);
    } else {
        anr::track_minima(minima, mode == kAnrModeQuiet || pitched != 0 ? bands : kAnrFirstPairBand,
                          mode == kAnrModeLoud ? kLoudModeRiseQ15 : rise_q15);
    }
    // Pitched frames do not use up the window, so a long vowel cannot fill one with its own level.
    if (pitched == 0) {
        anr::advance_window(minima);
    }

    // Either branch fills the presence of the bands, which the sum below relies on.
    if (anr::presence_by_ramp(voiced_count, voiced != 0, mode)) {
        anr::ramp_presence(minima, magnitude, bias_q7, vad->presenceQ15);
    } else {
        anr::gaussian_presence(minima, magnitude, delivered_noise, table_index, vad->presenceQ15);
    }
    const int32_t sum_q15 = Zelvo_ANR_vecSum32Int16(vad->presenceQ15, kAnrNarrowBands);
    // The first frames take the sum as it is, since there is nothing yet to smooth with.
    vad->presenceSumQ15 = frames < 2 ? sum_q15 : smooth_q15(vad->presenceSumQ15, sum_q15, kPresenceSumKeepQ15);
    return vad->presenceSumQ15 < kSpeechPresenceSumQ15 ? 1 : 0;
}
