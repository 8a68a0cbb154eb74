// The reducer of 8 to 16 kHz as those with two microphones run it (TMNR, MMHF, MMHES): on the
// main microphone alone, and steered by what they have heard in the low band.
//
//   find_high_band_gains --> the owner limits them --> apply_high_band_gains
#pragma once

#include <array>
#include <cstdint>

#include "algo/nr_fixed/shared/high_band.h"

struct AudioCommonMicSlot;
struct AudioCommonState;

using HighBandGains = std::array<int16_t, kHighBandGains>;  // Q15

// The last band is a single bin, and has no level to speak of.
constexpr int kLimitedHighBands = kHighBands - 1;

struct HighBandSteering {
    // From the owner's parameters; see the owner's words of AnrHighBandState.
    int16_t gainFloorOffsetQ15;
    int16_t weightAddendQ15;
    int16_t vadThresholdDb;
    // From its low band.
    int32_t frames;  // 1 in the first
    int16_t voiced;  // 0, 1
    int16_t recentlyVoicedFrames;
    int16_t lastLowGainQ15;  // of bin 255
};

// `work`: kHighBandBins words. The slot's `highBand` samples are changed.
HighBandGains find_high_band_gains(AnrHighBandState& band, AnrSplitterState& splitter, AudioCommonMicSlot& main,
                                   const HighBandSteering& steering, int32_t* work);

// Raises a band's gain to -28 dB, unless its `level` would then come out above `allowed`.
// Returns the gain that would just reach that.
int32_t limit_high_band_gain(int16_t& gain_q15, int32_t level, int32_t allowed);
// The same for every band of a whole spectrum, with `allowed` as AudioCommonCalcNrSpec measures it.
// `shift` takes the spectrum to the output's exponent. `work`: 2 kHighBandBins words.
int32_t limit_high_band_gains(int16_t* gains_q15, const int32_t* spectrum, int16_t shift, int32_t allowed,
                              int32_t* work);

// From the main microphone to bins 256 ... 512 of `nrOut`, at its exponent.
void apply_high_band_gains(HighBandGains gains_q15, AudioCommonState& common);
