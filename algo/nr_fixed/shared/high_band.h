// The noise reducer for the upper half of a 32 kHz spectrum: bins 256...512, 8 to
// 16 kHz, as eight bands of 32 bins and the last bin alone. It is ANR's rule in small.
// Every low-band reducer keeps an AnrHighBandState and an AnrSplitterState, both all 0
// at the start, writes the owner's words, and calls for each frame (all but ANR through steered_high_band.h):
//
//   zelvo_anr_CalcNoisyPow                  band_rules.h
//   Zelvo_ANR_HighBinToBand                 with the exponent that this returned
//   zelvo_ANR_HmPreProcess                  splitter.h; the upper band's 160 samples
//   Zelvo_ANR_VAD1_Frame_HighBand
//   Zelvo_ANR_VAD3_HighSubband
//   Zelvo_ANR_EstimateNoiseLevel_HighBand
//   Zelvo_ANR_CalcGain_HighBand             then limits the gains as it likes
//   Zelvo_ANR_BandToHighBin
//   zelvo_anr_GetNrSpec                     band_rules.h
//
// Magnitudes and noise are |X| * 2^9 whatever the spectrum's exponent. `frames` is the
// owner's frame count, 1 in the first frame. No `work` here is touched; it may be null.
#pragma once

#include <cstdint>

#include "algo/nr_fixed/shared/band_rules.h"
#include "algo/nr_fixed/shared/splitter.h"
#include "talkwell/export.h"

constexpr int kHighBands = 9;
constexpr int kHighBandBins = 257;
constexpr int kHighBandWidth = 32;       // bins
constexpr int kHighBandFirstWord = 512;  // in a 32 kHz spectrum
// The gain array: entry 0 is the owner's gain of bin 255, entry k + 1 that of band k.
// Entry k is also the gain at bin 32 k, from where a straight line leads to the next.
constexpr int kHighBandGains = kHighBands + 1;

struct AnrHighBandState {
    int32_t magnitude[kHighBands];
    int32_t smoothed[kHighBands];        // what the noise estimate follows
    int32_t deliveredNoise[kHighBands];  // the estimate above its floor
    int32_t noise[kHighBands];
    int32_t gainMagnitude[kHighBands];  // the gain rule's own smoothed magnitude
    int32_t snrMemoryQ15[kHighBands];
    int32_t smoothedPriorQ15[kHighBands];

    int32_t tracked[kHighBands];  // this and the next five: see anr::Minima
    int32_t slowMinimum[kHighBands];
    int32_t windowMinimum[kHighBands];
    int32_t storedMinima[kAnrStoredMinima][kHighBands];
    int16_t presenceQ15[kHighBands];
    int16_t windowFrames;
    int16_t windowSlot;

    anr::SteadyCount steady;
    int16_t gainFloorOffsetQ15;  // owner's word: added to the least gain of 0.05
    int32_t levelSumDbQ15;       // of the last frame's four energies
    int8_t averagingOn;          // owner's word, for its own limits
    int8_t presenceGate;         // owner's word: 1 lets the minima move during voiced speech
    int16_t vadThresholdDb;      // owner's word: the background follows rises below 25 dB plus this
    int16_t weightAddendQ15;     // owner's word, for high_band_default_params
    int32_t backgroundDbQ15[anr::kOctaves];
};

struct AnrHighBandNoiseParams {
    int32_t frameLevelQ16;  // level units of the low band
    int32_t slowLevelQ16;
    int16_t silentFrames;
    int16_t updateMode;   // an AnrNoiseMode; quiet mode learns with care
    int16_t speechCount;  // positive: quiet mode learns in every frame despite the gate
    int16_t presenceThresholdQ15;
    int16_t bandWeightQ15;  // of the posterior SNR: below 1.0 the noise counts as more than it is
    int16_t pauseKeepQ15;   // weight of the old noise estimate in a noise frame
    int8_t floorShift;      // least delivered noise / 512
    int8_t ceiling;         // most that quiet mode learns from / 512; none unless positive
    int8_t gate;            // 1: quiet mode learns in noise frames only
};

// The record of the reducers that have no noise modes of ANR's kind.
AnrHighBandNoiseParams high_band_default_params(const AnrHighBandState& state);

extern "C" {

TALKWELL_API void Zelvo_ANR_HighBinToBand(const int32_t* power, AnrHighBandState* state, int16_t power_exponent,
                                          int32_t unused, void* work);
// 1 for a noise frame. With follow_loud 1 the background also follows a rise between two loud frames.
TALKWELL_API int32_t Zelvo_ANR_VAD1_Frame_HighBand(AnrHighBandState* state, const int32_t* energies, int32_t unused,
                                                   int32_t frames, int32_t follow_loud);
// Leaves the speech presence of each band in the state.
//   downlink_frames   above 2 a downlink doesn't start its minima
//   pitched           1 freezes the minima's window; voiced, voiced_count and mode choose the presence rule
//   bias_q7           the noise over its minimum
//   keep_q15          weight of the old value in the magnitudes whose minima are sought
TALKWELL_API void Zelvo_ANR_VAD3_HighSubband(AnrHighBandState* state, int32_t frames, int16_t downlink_frames,
                                             void* work, int16_t tonal, int16_t rise_q15, int16_t downlink,
                                             int16_t pitched, int16_t voiced, int16_t voiced_count, int16_t mode,
                                             int16_t bias_q7, int16_t keep_q15, int16_t table_index);
// The four arguments before `frames` are not read.
TALKWELL_API void Zelvo_ANR_EstimateNoiseLevel_HighBand(AnrHighBandState* state, const AnrHighBandNoiseParams* params,
                                                        int32_t noise_frame, int32_t bins, int16_t power_exponent,
                                                        int32_t noisy, int32_t downlink, int32_t frames, void* work);
// Reads gains_q15[0] and writes the other nine. `noisy` makes the rule slower and its rest of noise smoother.
TALKWELL_API void Zelvo_ANR_CalcGain_HighBand(AnrHighBandState* state, const AnrHighBandNoiseParams* params,
                                              int16_t* gains_q15, int32_t noisy, void* work, void* work2,
                                              int32_t downlink, int32_t frames, int32_t use_estimator_magnitude,
                                              void* work3);
// Raises all entries but the last to the floor, in place, and writes kHighBandBins gains.
TALKWELL_API void Zelvo_ANR_BandToHighBin(int16_t* gains_q15, int16_t floor_q15, int16_t* bin_gains_q15);

}  // extern "C"
