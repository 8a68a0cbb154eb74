// MMHES at 32 kHz: steers the shared reducer of 8 to 16 kHz, which hears the main microphone alone.
#include "algo/fixed_frame/common_state.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"

void AudioMmhesGainAdjustHighBin(AudioMmhesState* state, const int32_t* spectrum, int16_t* band_gains_q15,
                                 int16_t shift, int32_t* work)
{
    limit_high_band_gains(band_gains_q15, spectrum, shift, state->upper.allowedLevel, work);
}

void AudioMmhesNoiseReduceHighBand(AudioMmhesState* state, AudioCommonState* common, const int16_t* low_gains_q15,
                                   int32_t* work)
{
    // The mode's choice has taken this frame into the ring already: here it holds half as long a time.
    const bool voiced = state->voice.voicingQ15 > kMmhesVoicedQ15;
    note_voiced(state->voice.ring, voiced);

    const HighBandSteering steering = {
        .gainFloorOffsetQ15 = state->settings.upperFloorOffsetQ15,
        .weightAddendQ15 = state->settings.upperWeightAddendQ15,
        .vadThresholdDb = state->settings.upperRiseDb,
        .frames = state->frames,
        .voiced = voiced,
        .recentlyVoicedFrames = state->voice.ring.recentlyVoicedFrames,
        .lastLowGainQ15 = low_gains_q15[state->bins - 1],
    };
    AudioCommonMicSlot& main = common->mic[0];
    HighBandGains gains_q15 = find_high_band_gains(state->upper.reducer, state->upper.splitter, main, steering, work);
    AudioMmhesGainAdjustHighBin(state, main.spectrum, gains_q15.data(), fix::sub16(main.exponent, common->nrOutExp),
                                work);
    apply_high_band_gains(gains_q15, *common);
}
