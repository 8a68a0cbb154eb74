// The hands-free noise reducer for two microphones: one gain for each bin, from `aecOut`
// and the second microphone's spectrum to `nrOut` of the shared record.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;
struct AudioMaintainTrace;
struct AudioMmhfState;

constexpr uint32_t kAudioMmhfStateBytes = 79752;

// The noise reducers' shared block as this one reads it. Floors are attenuations; Qdb is a quarter of a dB.
struct [[gnu::packed]] AudioMmhfParams {
    uint8_t abfEnable;          // 0, 1
    int8_t noiseSmoothIdx;      // 0 ... 3
    uint8_t snrSmoothStep;      // 0 ... 204
    uint8_t snrFloorHalfDb;     // 0 ... 100
    uint8_t mmGainFloorQdb;     // 0 ... 200
    uint8_t preNrGainFloorQdb;  // 0 ... 200
    uint8_t levelRefDb;         // 0 ... 150
    uint8_t noiseRefDb;         // 0 ... 100, below levelRefDb
    uint8_t nrFloorSel;         // 0 ... 200
    uint8_t mmGainScale;        // 0 ... 50
    int8_t noiseTypeLevelDb;
    uint8_t cepThreshPct;     // 0 ... 200
    uint8_t gainMapFloorQdb;  // 0 ... 200
    uint8_t gainMapEnable;    // 0, 1
    int16_t highBandFloorOffset;
    int16_t highBandWeightAdd;
    uint8_t highBandVadDb;
    int8_t modeQuietNoiseDb;
    int8_t modeLoudNoiseDb;
    int8_t modeQuietSnrDb;
    int8_t adjustNoiseCapDb;
    int8_t adjustCepNoiseDb;
    int8_t lowNoiseDb;
    uint8_t reverbBits;  // reverbEnable (1), reverbLevelMin (2)
    int8_t lowCutLevelDb;
    uint8_t lowCutBits;  // lowCutGainDb (4, -6 ... 6), lowNoiseBoost (4, 0 ... 8)
};
static_assert(sizeof(AudioMmhfParams) == 28);

// How much the room rings, as the chain's caller says before each frame.
void mmhf_set_reverb_level(AudioMmhfState* state, uint8_t level);

extern "C" {

// band: 0 for 8 kHz, 1 for 16 kHz and the low band of 32 kHz.
TALKWELL_API int32_t AudioMmhfInit(AudioMmhfState* state, uint32_t band);
TALKWELL_API int32_t AudioMmhfSetParams(AudioMmhfState* state, const AudioMmhfParams* params);
TALKWELL_API int32_t AudioMmhfGetParams(const AudioMmhfState* state, AudioMmhfParams* params);
// Of the four frames only the reference is read; none may be null.
TALKWELL_API int32_t AudioMmhfApply(AudioMmhfState* state, AudioCommonState* common, const int16_t* main_mic,
                                    const int16_t* second_mic, const int16_t* reference, int16_t* out, void* scratch,
                                    AudioMaintainTrace* trace);

}  // extern "C"
