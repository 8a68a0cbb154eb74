// The bandwidth extension's memory and tables.
#pragma once

#include <array>

#include "algo/chain_fixed/level/bwe.h"

struct AudioBweState {
    int32_t olderOverlap[192];
    int32_t newerOverlap[352];
    int16_t initialised;
    uint32_t guards[2];
    AudioBweParams params;
    int32_t minTiltQ20;
    int16_t lowGainQ14;
    int16_t highGainQ15;
};
static_assert(sizeof(AudioBweState) <= kAudioBweStateBytes);

extern "C" {

// Q15: the two curves over the image, and the plain path's edge from bin 122 on.
extern TALKWELL_API const std::array<int16_t, 50> Zelvo_BWE_coef;
extern TALKWELL_API const std::array<int16_t, 47> Zelvo_BWE_coef2;
extern TALKWELL_API const std::array<int16_t, 9> Zelvo_BWE_upSample;

TALKWELL_API int16_t Zelvo_BWE_CheckMem(const AudioBweState* state);

// ---- For hosts: nothing in the library calls these ----

// What SetParams would refuse of the record that the state holds.
TALKWELL_API int16_t Zelvo_BWE_CheckParams(const AudioBweState* state);

// A rising line, and half a sine.
extern TALKWELL_API const std::array<int16_t, 48> Zelvo_BWE_unvoiced;
extern TALKWELL_API const std::array<int16_t, 80> Zelvo_BWE_win_80;

// The steps of an analysis that would shape the image by the kind of sound. All are empty and answer 0.
TALKWELL_API void Zelvo_BWE_Autocorr(int32_t n, const int16_t* samples, int32_t order, int32_t* autocorrelation,
                                     int32_t* work);
TALKWELL_API void Zelvo_BWE_Levinson(const int32_t* autocorrelation, int32_t* lpc);
TALKWELL_API int32_t Zelvo_BWE_cal_zeroCross(const int16_t* frame);
TALKWELL_API int32_t Zelvo_BWE_cal_tilt(const int16_t* frame);
TALKWELL_API void Zelvo_BWE_cal_ener_lb(int32_t* low_band_energy, const int32_t* amplitudes);
TALKWELL_API int32_t Zelvo_BWE_mode_determin(int32_t zero_crossings, int32_t periodicity_q15, int32_t tilt,
                                             int16_t pitch_lag);
TALKWELL_API int32_t Zelvo_BWE_mode_modify(AudioBweState* state, const int32_t* low_band_energy,
                                           int32_t periodicity_q15, int32_t tilt, int16_t pitch_lag, int32_t mode);
TALKWELL_API int32_t Zelvo_BWE_prevent_classify_fast(AudioBweState* state, const int32_t* low_band_energy,
                                                     int32_t periodicity_q15, int32_t tilt, int16_t pitch_lag,
                                                     int32_t mode);
TALKWELL_API void Zelvo_BWE_cal_avrg_vari(const int32_t* amplitudes, int32_t* variance);
TALKWELL_API void Zelvo_BWE_modify_mdctWB(AudioBweState* state, const int32_t* amplitudes, int32_t* work,
                                          const int32_t* low_band_energy, int32_t variance, int32_t first_lpc,
                                          int32_t mode);

}  // extern "C"
