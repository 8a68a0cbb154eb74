// TMNR at 32 kHz: steers the shared reducer of 8 to 16 kHz, which hears the main microphone only.
#include <algorithm>

#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;

namespace {

constexpr int kFirstAveragedGain = 6;

}  // namespace

int32_t TMNR_GainAdjust_HighBin(const AudioTmnrState* state, const int32_t* spectrum, int16_t* gains_q15,
                                int16_t exponent_difference, int32_t* work)
{
    const int32_t limit_q15 =
        limit_high_band_gains(gains_q15, spectrum, exponent_difference, state->upper.allowedLevel, work);
    if (state->upper.band.averagingOn == 1) {
        const int16_t mean_q15 = sat16(tmnr_sum(gains_q15, {0, kLimitedHighBands - 1}) / kLimitedHighBands);
        for (int b = kFirstAveragedGain; b < kHighBands; ++b) {
            gains_q15[b] = std::min(gains_q15[b], mean_q15);
        }
    }
    return limit_q15;
}

void TMNR_NoiseReduce_HighBand(AudioTmnrState* state, AudioCommonState* common, const int16_t* low_gains_q15,
                               int32_t* work)
{
    TmnrUpperBand& upper = state->upper;
    const bool voiced = state->pitch.voicingQ15 > kTmnrVoicedQ15;
    note_voiced(upper.voicing, voiced);

    const HighBandSteering steering = {
        .gainFloorOffsetQ15 = state->settings.highBandFloorOffsetQ15,
        .weightAddendQ15 = state->settings.highBandWeightAddendQ15,
        .vadThresholdDb = state->settings.highBandRiseDb,
        .frames = state->frames,
        .voiced = voiced,
        .recentlyVoicedFrames = upper.voicing.recentlyVoicedFrames,
        .lastLowGainQ15 = low_gains_q15[kTmnrWideBins - 1],
    };
    AudioCommonMicSlot& main = common->mic[0];
    HighBandGains gains_q15 = find_high_band_gains(upper.band, upper.splitter, main, steering, work);
    TMNR_GainAdjust_HighBin(state, main.spectrum, gains_q15.data(), sub16(main.exponent, common->nrOutExp), work);
    if (state->level.bypass == 1) {
        std::fill_n(gains_q15.begin(), kHighBands, kMax16);
    }
    apply_high_band_gains(gains_q15, *common);
}
