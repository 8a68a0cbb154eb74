// ANR's input: the spectrum as it is to be reduced, and the wind module's magnitudes.
#include <algorithm>

#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/wind_regions.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;

namespace {

// Peaks from 310 Hz to 2.8 kHz that the canceller has lowered by less than 14 dB are the near end's.
constexpr int kComparedBins = 92;
// One bin is 31.25 Hz. The last peak bin is 89 and its upper neighbour 90, which the compared bins
// have to cover.
constexpr int kFirstPeakBin = 10;
constexpr int kLastPeakBin = 89;
constexpr int kMicAmplitudeBits = 6;
// 85 / 256 is a little under a third, so a flat stretch passes for a peak: three bins of 3000 have
// a mean of 2988.
constexpr int32_t kThirdQ8 = 85;
constexpr int32_t kLargestRestoredRatioQ15 = qn(5.0, 15);
constexpr int32_t kRestoreMarginQ15 = 2000;

// The low band at 32 kHz, in groups of 1 kHz of which 30 bins count.
constexpr int kGroupBins = 32;
constexpr int kCountedBins = 30;
constexpr int32_t kLeastHissMagnitude = 300000;
constexpr int32_t kHissMagnitudeStep = 100000;
constexpr int kMostUnvoicedStrengthQ15 = 11795;     // 0.36
constexpr int kMostUnvoicedPeriodicityQ15 = 13106;  // 0.4

// Raises peaks in common.aecOut itself. The magnitudes are all taken beforehand, so a bin already
// raised does not affect the test of its neighbour.
void restore_peaks(AudioCommonState& common)
{
    int32_t magnitude[kComparedBins];
    int32_t ratio_q15[kComparedBins];
    // The shift makes up for the canceller's exponent, so that both magnitudes are on one scale
    // and can be divided.
    AudioCommonQuickAmplitude(common.aecOut, kComparedBins, kMicAmplitudeBits - common.aecOutExp, magnitude);
    AudioCommonVecvec2iLdivideQ(common.micAmplitude, magnitude, 15, kComparedBins, ratio_q15);
    for (int k = kFirstPeakBin; k <= kLastPeakBin; ++k) {
        const int64_t mean = ((int64_t{magnitude[k - 1]} + magnitude[k] + magnitude[k + 1]) * kThirdQ8) >> 8;
        // The margin keeps the result a little below the microphone. At a ratio of 2.0 the gain is
        // 1.94; up to a ratio of about 1.06 nothing is raised.
        const int32_t gain_q15 = sub32(ratio_q15[k], kRestoreMarginQ15);
        if (gain_q15 > qn(1.0, 15) && ratio_q15[k] < kLargestRestoredRatioQ15 && magnitude[k] > mean) {
            // Real and imaginary parts get the same gain, which keeps the phase.
            common.aecOut[2 * k] = scale_round_q15(common.aecOut[2 * k], gain_q15);
            common.aecOut[2 * k + 1] = scale_round_q15(common.aecOut[2 * k + 1], gain_q15);
        }
    }
}

void judge_low_band_top(AudioAnrState& state, const int32_t* power, int16_t power_exponent)
{
    int32_t* const khz = state.groupMagnitude;
    for (size_t group = 0; group < std::size(state.groupMagnitude); ++group) {
        khz[group] = Zelvo_ANR_sumEnergy_Mag(power + group * kGroupBins, kCountedBins, power_exponent);
    }
    // The smaller of the groups from 6 and 7 kHz, so one loud group alone does not raise it.
    state.guardMagnitude = std::min(khz[6], khz[7]);

    const AnrPitch& pitch = state.pitch;
    // Either a weak cepstral peak or a low periodicity will do. Both come from the pitch state, so
    // they are as recent as its last update.
    const bool unvoiced = (pitch.strengthQ15 <= kMostUnvoicedStrengthQ15 && pitch.smoothPeakQ15 < kVoicedPeakQ15) ||
                          pitch.periodicityQ15 <= kMostUnvoicedPeriodicityQ15;
    // The limit grows with the tuning: a lowBandFlagThr of 2 makes it 500000.
    const bool loud_top = khz[5] > kLeastHissMagnitude + kHissMagnitudeStep * state.tuning.lowBandFlagThr;
    // The first test asks nothing about voicing: the lowest group is weaker than both upper ones.
    // The second needs an unvoiced frame and a loud top.
    state.hiss = khz[0] < std::min(khz[5], khz[6]) || (unvoiced && loud_top) ? 1 : 0;
}

}  // namespace

// Fills both arrays and returns the exponent of `power`, without which its values can't be
// compared with another frame's.
int16_t anr_measure_bands(const AudioAnrState& state, const int32_t* spectrum, int exponent, int32_t* power,
                          int32_t* magnitude)
{
    const int16_t power_exponent =
        zelvo_anr_CalcNoisyPow(spectrum, power, anr_bins(state), anr::power_exponent_of(exponent), nullptr);
    Zelvo_ANR_BinToBand(power, magnitude, state.bandIndex, power_exponent, nullptr);
    return power_exponent;
}

void Zelvo_ANR_PrepareSpectrum(AudioAnrState* state, AudioCommonState* common, int32_t* magnitude_out,
                               int16_t* exponent_out, int16_t* power_exponent_out, int16_t power_exponent,
                               int32_t* power, int32_t* spectrum, int16_t pre_shift, int16_t /*fft_length*/,
                               int16_t bins, int8_t downlink)
{
    // Only the uplink fills the outputs here. For the downlink, `power` and its exponent must come
    // in ready, and the other outputs are not touched.
    if (downlink == 0) {
        if (common->refQuiet == 0) {
            restore_peaks(*common);
        }
        // Copied after the peaks were restored, so the spectrum contains them. Of pre_shift only a
        // positive value lowers the exponent.
        std::copy_n(common->aecOut, 2 * bins, spectrum);
        *exponent_out = sub16(common->aecOutExp, std::max<int16_t>(pre_shift, 0));
        // Also replaces the parameter, because the judgement below needs the exponent that belongs
        // to the new power.
        power_exponent = anr_measure_bands(*state, spectrum, *exponent_out, power, magnitude_out);
        *power_exponent_out = power_exponent;
    }
    if (state->rateIndex == kRateIndex32k) {
        judge_low_band_top(*state, power, power_exponent);
        if (downlink != 0) {
            common->dnLowBandFlag = state->hiss;
        }
    }
}

// The magnitudes are taken to be on the bands' scale, one for each bin up to 4 kHz.
void Zelvo_ANR_WnrMagToAnrMag(const AudioAnrState* state, AudioCommonState* common, int8_t downlink,
                              AnrCepstrumWork* work)
{
    // Cleared before the conditions, so an early return leaves zeros and not the last frame's
    // wind. windBandExp keeps its old value then.
    std::ranges::fill(common->windBandMag, 0);
    if (downlink != 0 || state->deviceMode != kVoiceHeadset || common->windActive == 0 ||
        (common->windMode != 0 && common->tmnrBurstFlag != 1)) {
        return;
    }
    // Borrows two buffers of the cepstrum's work space, `transform` for the spectrum and `speech`
    // for the power; whatever they held is lost.
    int32_t* const spectrum = work->transform;
    std::fill_n(spectrum, 2 * (kWindBins + 1), 0);
    for (int k = 0; k < kWindBins; ++k) {
        // The magnitude goes in as the real part with a zero imaginary part, so the power of the
        // bin is its square. The one bin beyond the wind's stays zero.
        spectrum[2 * k] = common->windMag[k];
    }
    common->windBandExp = zelvo_anr_CalcNoisyPow(spectrum, work->speech, kWindBins + 1,
                                                 anr::power_exponent_of(kAnrMagnitudeBits), nullptr);
    Zelvo_ANR_BinToBand(work->speech, common->windBandMag, 0, common->windBandExp, nullptr);
}
