// At 32 kHz: steers the shared reducer of 8 to 16 kHz from the low band's verdicts, and lets no
// kHz of it come out louder than the top of the low band.
#include "algo/fixed_frame/common_state.h"
#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

// As sqrt64, with a second Newton step.
int32_t fine_root(int64_t x)
{
    // The shift is twice half_norm and so even, which lets the root be brought back by a whole
    // half_norm: 2^40 has 22 spare bits, goes up to 2^62, and its root comes down again by 11.
    const int half_norm = headroom64(x) / 2;
    const int64_t m = x << (2 * half_norm);
    // For a positive x the top byte lies between 32 and 127, since one spare bit may be left over.
    SqrtEntry entry = G_AUDIO_COMMON_SQRT_32_TAB[static_cast<size_t>(m >> 56)];
    for (int step = 0; step < 2; ++step) {
        entry.root_q31 = refine_root(entry, high32(sub64(m, mul2_32(entry.root_q31, entry.root_q31))));
    }
    const int32_t half_root = shr_round32(entry.root_q31, half_norm);
    return sat32(shr_round64(mul2_32(half_root, kHalfRootQ31), 31));
}

}  // namespace

// The bins' powers are added before a single root is taken, so this is the root of the whole kHz's
// energy. The exponent comes off after the root, where it counts once and not twice.
int32_t mmhf_fixed::magnitude_of_khz(const int32_t* spectrum, int first_bin, int exponent)
{
    int64_t energy = 0;
    for (int k = first_bin; k < first_bin + kHighBandWidth; ++k) {
        energy = add64(energy, power64(spectrum[2 * k], spectrum[2 * k + 1]));
    }
    return shr32(fine_root(energy), exponent);
}

extern "C" {

void Zelvo_MMHF_GainAdjust_HighBin(const AudioMmhfState* state, const int32_t* spectrum, int16_t* band_gains_q15,
                                   int16_t exponent)
{
    // The first band starts at bin kWideBins, and gains past kLimitedHighBands stay as they were
    // found.
    for (int band = 0; band < kLimitedHighBands; ++band) {
        limit_high_band_gain(band_gains_q15[band],
                             magnitude_of_khz(spectrum, kWideBins + band * kHighBandWidth, exponent),
                             state->upperBand.allowedMagnitude);
    }
}

void Zelvo_MMHF_NoiseReduce_HighBand(AudioMmhfState* state, AudioCommonState* common, const int16_t* low_gains_q15,
                                     int16_t voiced, int32_t* work)
{
    const HighBandSteering steering = {
        .gainFloorOffsetQ15 = state->params.highBandFloorOffset,
        .weightAddendQ15 = state->params.highBandWeightAdd,
        .vadThresholdDb = state->params.highBandVadDb,
        .frames = state->frames,
        .voiced = voiced,
        .recentlyVoicedFrames = state->scene.voicing.recentlyVoicedFrames,
        .lastLowGainQ15 = low_gains_q15[kWideBins - 1],
    };
    UpperBand& upper = state->upperBand;
    AudioCommonMicSlot& main = common->mic[0];
    HighBandGains gains_q15 = find_high_band_gains(upper.bands, upper.splitter, main, steering, work);
    // The limit must come after the gains are found and before they are applied, as it changes the
    // array in place and weighs it against the spectrum not yet reduced.
    Zelvo_MMHF_GainAdjust_HighBin(state, main.spectrum, gains_q15.data(), main.exponent);
    apply_high_band_gains(gains_q15, *common);
}

}  // extern "C"
