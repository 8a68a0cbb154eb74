// The band gains: a decision-directed Wiener rule that opens a band only where the
// SNR of its near and of its far neighbourhood both say that there is speech.
#include <algorithm>

#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/vectors.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;

namespace {

// Turns one frame's band magnitudes and noise estimate into a Q15 gain for each band.
// Zelvo_ANR_CalcGain first derives the SNRs, then a speech presence from the smoothed prior, a
// floor and an SNR weight for each band; the Wiener gains follow from these, and the final gains
// from the Wiener gains. The weights, the presence threshold and the floors in minGainsQ15 are set
// by Zelvo_ANR_ModeParaAdjust, so the mode step has to come first. Bin gains are made only when
// the cepstral stage is switched on.
constexpr int16_t kLoudVoiceWeightQ15 = q15(0.9);

// Rumble: the mean noise below 500 Hz, over 2^15. From the first value on the bands
// under the voice count their noise as more, at the second as ten times as much.
constexpr int kRumbleBands = 16;
constexpr int32_t kLeastRumble = 18;
// Counted from kLeastRumble, so the full loss is reached at a mean of 18 + 32 = 50.
constexpr int32_t kRumbleRange = 32;
constexpr int16_t kLeastWeightQ15 = q15(0.1);
constexpr int kLeastLowBandCount = 5;
constexpr int kRampBands = 8;
constexpr int16_t kRampStepQ15 = 3072;

// A fixed count, whatever bandCount says: the wind magnitudes, the noise and the gains must all
// hold at least 80 bands.
constexpr int kWindBands = 80;
constexpr int16_t kLeastWindGainQ15 = 327;  // -40 dB

// Voice and the special modes use the raw magnitude, so that smoothing cannot blur them. The
// downlink shares the smoothed spectrum of the noise estimate; the uplink keeps a memory of its
// own in gainMagnitude, which moves only in frames that get past both returns.
const int32_t* magnitude_for_gain(AudioAnrState& state, bool downlink)
{
    if (anr_voiced(state) || state.mode.mode != kAnrModeNormal) {
        return state.magnitude;
    }
    if (downlink) {
        return state.smoothed;
    }
    // Not used here, but the callee writes through the pointer whenever it smooths.
    int16_t smoothed = 0;
    Zelvo_ANR_InterFrameSmooth(&state, nullptr, state.magnitude, state.gainMagnitude, state.bandCount, &smoothed);
    return state.gainMagnitude;
}

void speech_presence(const AudioAnrState& state, int32_t* presence_q15, int32_t* work)
{
    const int n = state.bandCount;
    int32_t wide_q15[kAnrMaxBands];
    Zelvo_ANR_Smooth31Point(state.smoothedPriorQ15, zelvo_anr_xi_win_global.data(), n, wide_q15, work);
    Zelvo_ANR_SmoothMagSpec(state.smoothedPriorQ15, n, presence_q15);
    anr::presence_of_prior(wide_q15, n);
    anr::presence_of_prior(presence_q15, n);
    for (int b = 0; b < n; ++b) {
        // Either neighbourhood can veto the other: 0.8 near and 0.5 far give 0.4. Two values of
        // 32768 would give 32768 again, which the cap brings back into the int16 range.
        presence_q15[b] = std::min<int32_t>((presence_q15[b] * wide_q15[b]) >> 15, kMax16);
    }
}

void least_gains(const AudioAnrState& state, int16_t* floor_q15)
{
    const AnrTuning& tuning = state.tuning;
    // A single index other than 0 is enough to bypass minGainsQ15 and take the floors from the
    // delivered noise.
    if (tuning.minGainIdxNormal == 0 && tuning.minGainIdxQuiet == 0 && tuning.minGainIdxLoud == 0) {
        std::copy_n(state.minGainsQ15, state.bandCount, floor_q15);
    } else {
        ANR_CalcMinGain(state.deliveredNoise, floor_q15, state.bandCount, anr::kLeastGainQ15);
    }
}

void weights_by_pitch(const AudioAnrState& state, int16_t* weights_q15)
{
    const AnrMode& mode = state.mode;
    // A pitch in loud mode overrides both weights of the mode, below the voice as well as above.
    if (state.pitch.band > 0 && mode.mode == kAnrModeLoud) {
        std::fill_n(weights_q15, state.bandCount, kLoudVoiceWeightQ15);
        return;
    }
    // The high weight goes everywhere first, then the low one replaces it below the first voice
    // band; the other order would lose the low weight.
    std::fill_n(weights_q15, state.bandCount, mode.highWeightQ15);
    std::fill_n(weights_q15, anr_first_voice_band(state), mode.lowWeightQ15);
}

void weigh_down_rumble(const AudioAnrState& state, int noise_exponent, int16_t* weights_q15)
{
    int32_t sum = 0;
    for (int b = 0; b < kRumbleBands; ++b) {
        // Shifted before the addition, so that 16 large bands do not fill up the sum.
        sum = add32(sum, shr32(state.deliveredNoise[b], noise_exponent + 15));
    }
    const int16_t rumble = sat16(sum / kRumbleBands - kLeastRumble);
    if (rumble <= 0) {
        return;
    }
    const int16_t full_weight_q15 = weights_q15[state.bandCount - 1];
    // The loss is scaled by the top band's weight, not by each band's own. With a mean of 34,
    // rumble is 16, and a top weight of 0.685 gives 16 * 0.585 / 32, about 0.29. A low band at
    // 0.685 falls to about 0.39, one at 0.25 stops at 0.1.
    const int16_t less_q15 = sat16(rumble * (full_weight_q15 - kLeastWeightQ15) / kRumbleRange);
    // At least 4 bands remain, so the ramp below can always read the band before its first.
    const int low_bands = std::max<int>(state.pitch.lowBandCount, kLeastLowBandCount) - 1;
    for (int b = 0; b < low_bands; ++b) {
        weights_q15[b] = std::max(sub16(weights_q15[b], less_q15), kLeastWeightQ15);
    }
    // Must run upwards, because each limit builds on the band just limited. From 0.1 the next
    // bands may reach about 0.19, 0.29 and so on, which avoids a step in the weights.
    for (int b = low_bands; b < low_bands + kRampBands; ++b) {
        weights_q15[b] = std::min(weights_q15[b], add16(weights_q15[b - 1], kRampStepQ15));
    }
}

// Where the wind is above the noise estimate, a band loses that many times more.
void deepen_for_wind(const AudioAnrState& state, const int32_t* wind_magnitude, int16_t* gains_q15)
{
    int32_t ratio_q15[kWindBands];
    AudioCommonVecvec2iLdivideQ(wind_magnitude, state.deliveredNoise, 15, kWindBands, ratio_q15);
    for (int b = 0; b < kWindBands; ++b) {
        if (ratio_q15[b] > qn(1.0, 15)) {
            // The loss, 1 minus the gain, grows with the square of the ratio. At a ratio of 1.5 a
            // gain of 0.8 loses 0.2 * 2.25 = 0.45 and becomes 0.55; at a ratio of 3 the loss is
            // 1.8 and the floor holds. A band at full gain has no loss to multiply and stays open.
            const int32_t loss_q15 = scale_q15(scale_q15(ratio_q15[b], ratio_q15[b]), kMax16 - gains_q15[b]);
            gains_q15[b] = std::max(sat16(kMax16 - loss_q15), kLeastWindGainQ15);
        }
    }
}

void smooth_cepstrally(AudioAnrState& state, const int32_t* magnitude, const int16_t* wiener_q15,
                       const int32_t* bin_magnitudes, AnrCepstrumWork& work, int16_t* bin_gains_q15)
{
    const int n = state.bandCount;
    int32_t noise[kAnrMaxBands] = {};
    for (int b = 0; b < n; ++b) {
        // Noise above the magnitude itself would make no sense for this frame, and the 1 keeps it
        // from being zero.
        noise[b] = std::max(std::min(magnitude[b], state.deliveredNoise[b]), 1);
    }
    Zelvo_ANR_BandToBin_INT(noise, state.bandIndex, work.noise);
    int16_t raised_q15[kAnrMaxBands];
    // The spreading takes a buffer that it may write to, and wiener_q15 has to stay as it is.
    std::copy_n(wiener_q15, n, raised_q15);
    Zelvo_ANR_BandToBin(&state, raised_q15, 0, bin_gains_q15);
    zelvo_ANR_TcsProcess(&state, bin_magnitudes, work.noise, work.speech, bin_gains_q15, work.transform, work.cepstrum);
}

}  // namespace

// The work buffers are needed even with the cepstral stage off, since the presence borrows one. In
// that case bin_gains_q15 is left untouched.
void Zelvo_ANR_CalcGain(AudioAnrState* state, const AudioCommonState* common, int16_t* gains_q15, int16_t noisy,
                        int16_t* wiener_q15, int32_t* posterior_q15, int8_t downlink, int16_t noise_exponent,
                        const int32_t* bin_magnitudes, AnrCepstrumWork* work, int16_t* bin_gains_q15,
                        const int32_t* /*power*/, int16_t /*noise_class*/, void* /*work2*/)
{
    const int n = state->bandCount;
    const bool uplink = downlink == 0;
    const int32_t* const magnitude = magnitude_for_gain(*state, !uplink);
    // Has to come first: the presence is read from the smoothedPriorQ15 handed over here.
    ANR_Calc_Xi_postSnr(magnitude, state->deliveredNoise, state->snrMemoryQ15, n, posterior_q15,
                        state->smoothedPriorQ15);
    int32_t presence_q15[kAnrMaxBands];
    speech_presence(*state, presence_q15, work->transform);
    int16_t floor_q15[kAnrMaxBands];
    least_gains(*state, floor_q15);

    int16_t weights_q15[kAnrMaxBands];
    weights_by_pitch(*state, weights_q15);
    // Lowers the weights in place, so it belongs between their choice and the Wiener rule that
    // reads them.
    if (uplink && state->mode.mode != kAnrModeQuiet && !anr_wind_reported(*common)) {
        weigh_down_rumble(*state, noise_exponent, weights_q15);
    }
    ANR_Calc_GH1(posterior_q15, weights_q15, anr::prior_keep_q15(noisy != 0, state->mode.mode), n, state->snrMemoryQ15,
                 wiener_q15);

    int16_t rough_q15[kAnrMaxBands];
    ANR_CalcEterm(wiener_q15, posterior_q15, presence_q15, state->mode.presenceThresholdQ15, floor_q15, n,
                  state->snrMemoryQ15, rough_q15);
    ANR_SmoothGain(rough_q15, n, gains_q15);
    // After the smoothing across bands, which would otherwise spread the wind's loss to its
    // neighbours. The bin gains start from wiener_q15 and do not get this loss.
    if (uplink && state->deviceMode == kVoiceHeadset && common->windActive != 0) {
        deepen_for_wind(*state, common->windBandMag, gains_q15);
    }
    if (state->tuning.tcsGainModes != 0) {
        smooth_cepstrally(*state, magnitude, wiener_q15, bin_magnitudes, *work, bin_gains_q15);
    }
}
