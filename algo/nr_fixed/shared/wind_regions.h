// Finds the bins that wind occupies at one microphone. A gust comes suddenly and from
// the lowest bins up, is well above the noise, has no harmonics, and is not the same at
// two microphones. For each frame and microphone:
//
//   AudioCommonWnRegionDecision   where does the level rise?
//   AudioCommonWnRegionAdjust     where is it also loud and not a voice?
//
// then, once, AudioCommonWnRegiondelete and AudioCommonDeltaYcalc.
//
// Levels are 20 log10(magnitude / 32) in Q15, as AudioCommonVec20xlog10q64 gives them;
// magnitudes and noise are |X| * 2^6. Flags are 0 or 1, one for each bin. All memory is
// the caller's and starts at 0.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

constexpr int kWindBins = 128;  // wind is sought below 4 kHz
constexpr int kWindGradientFlags = 130;
// A bin with this coherence, 0.4, or more holds a sound that both microphones hear.
constexpr int16_t kLeastCoherentQ15 = 13107;

// The levels of the last three frames: 129 each, or 257 where burst flags are made at 16 kHz.
struct WindLevelHistory {
    int32_t* oldestDbQ15;
    int32_t* middleDbQ15;
    int32_t* newestDbQ15;
};

// Index of a voicing history of three flags.
enum WindVoicingIndex { kWindVoicedBeforeLast = 0, kWindVoicedLast = 1, kWindVoicedNow = 2 };

struct WindDecisionWork {
    int32_t riseDbQ15[2 * kWindBins + 1];  // over two frames
    int16_t rising[kWindBins + 1];
};

struct WindDeltaYWork {
    int32_t gradientDbQ15[kWindBins - 2];  // over two bins
    int32_t meanDbQ15;
    int8_t steep[kWindGradientFlags];
    int8_t confirmed[kWindGradientFlags];
};

extern "C" {

// Takes the frame's levels into the history and grows a region from bin 0 over the bins that rise.
//   levels_db_q15      129, or 257 when burst flags are made and `wide` is 1
//   region             out, 129 flags
//   harmonic_top_bin   up to this bin a voice's harmonic continues a region only from the bin below
//   bins               the caller's bin count, 128 or 256
//   last_region        128 flags: what AudioCommonWnRegionAdjust gave in the last frame
//   burst              null, or out: as many flags as levels, where the rise exceeds burst_db_q15
//   voiced_rise_db_q15 the least rise in a voiced frame; in others it is 1 dB
TALKWELL_API void AudioCommonWnRegionDecision(const int32_t* levels_db_q15, const WindLevelHistory* history,
                                              int16_t* region, int16_t harmonic_top_bin, int16_t bins,
                                              const int16_t* last_region, const int16_t* harmonics, int8_t voiced,
                                              int16_t* burst, int32_t burst_db_q15, int32_t voiced_rise_db_q15,
                                              int16_t burst_on, int16_t wide, WindDecisionWork* work);

// Keeps the bins of the decision or of the last region that are loud, and 3 dB above the noise.
// All vectors have 128 entries; the three `last` ones are renewed.
//   type   how loud: 0, 1, 3, 4, 5, 6 ask for magnitudes of 32000, 64000, 160000, 320000, 640000, 960000,
//          others as 4; type 2 asks for 96000, or 9600 if the other microphone is quieter and below 16000
//   work   not used
TALKWELL_API void AudioCommonWnRegionAdjust(int16_t type, const int32_t* noise, const int32_t* magnitudes,
                                            const int32_t* other_magnitudes, const int16_t* decision,
                                            const int8_t* voicing_history, int16_t* last_decision, int16_t* last_region,
                                            int16_t* region_before_last, int16_t* region, const int16_t* harmonics,
                                            int8_t voiced, int16_t* work);

// wind = the bins of each region with a coherence below 0.4. Then ends each region above the first gap in its
// wind: one of ten bins, or of five where wind is unlikely. `hold` counts down after wind; bins is at most 128.
TALKWELL_API void AudioCommonWnRegiondelete(int16_t* wind1, int16_t* wind2, int16_t* region1, int16_t* region2,
                                            int8_t voiced, int16_t hold, const int16_t* coherence_q15, int16_t bins);

// Looks at the slope across the bins. A ragged spectrum is not wind: it clears the region from bin 64 on, or,
// with clear_all and in an unvoiced frame, all of it.
//   persistence   128 counts: for how many frames (up to 10) a bin has been on a steep upward slope
//   last_steep, last_confirmed   kWindGradientFlags each
TALKWELL_API void AudioCommonDeltaYcalc(const int8_t* voicing_history, int16_t* persistence, int8_t* last_steep,
                                        int8_t* last_confirmed, int16_t* region, const WindLevelHistory* history,
                                        int32_t frames, WindDeltaYWork* work, int16_t clear_all);
TALKWELL_API decltype(AudioCommonDeltaYcalc) TMNR_DeltaYCalc;

}  // extern "C"
