// The handset's noise reducer: tells the talker from the noise by what two microphones
// hear differently. From `aecOut` and the further microphones' spectra to `nrOut`.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;
struct AudioMaintainTrace;
struct AudioTmnrState;

// Bytes to reserve for a state, by rate flag.
constexpr uint32_t kAudioTmnrStateBytes[2] = {47592, 78968};

// The noise reducers' shared block as this one reads it. A `Step` counts from a default.
struct [[gnu::packed]] AudioTmnrParams {
    uint16_t features;
    uint8_t halfMicDistanceMm;
    uint8_t gainFloorDb;  // below unity
    int8_t harmonicFactorStep;
    int8_t frameGainBits;  // frame-gain target (3), weight of the harmonic enhancement (5)
    uint8_t harmonicBits;  // a priori SNR of speech presence (4), harmonic threshold (4)
    int8_t pitchKeepingStep;
    int8_t noiseUpdateFloorStep;
    int8_t biasSmoothingStep;
    int8_t speechAlphaStep;
    int8_t noiseAlphaStep;
    int8_t gainRuleWeightStep;
    uint8_t beamLimitBits;
    int8_t biasCapStep;
    int8_t uncertaintyResetStep;
    uint8_t highBandBits;
    uint8_t highBandFloorStep;
    uint8_t highSnrBits;  // level threshold (4), SNR smoothing of the harmonic enhancement (4)
    int8_t unused;        // only checked and stored
    uint8_t windBurstDb;
    int8_t windBits;
    uint16_t secondaryFloorFactor;
    uint8_t highSnrHoldFrames;
    uint8_t levelWeightBits;
    uint8_t beamNarrowing;
    uint8_t classOneBits;
};
static_assert(sizeof(AudioTmnrParams) == 28);

// What SetParams derives and the noise-scene classifier overrides between frames.
struct AudioTmnrSceneTuning {
    int16_t gainFloorQ15;          // from gainFloorDb
    int16_t harmonicWeightQ13;     // 8192 + 820 steps
    int16_t harmonicSmoothingQ15;  // 1966 steps
};
AudioTmnrSceneTuning tmnr_scene_tuning(const AudioTmnrState* state);
void tmnr_set_scene_tuning(AudioTmnrState* state, const AudioTmnrSceneTuning& tuning);

extern "C" {

// rate_flag: 0 for 8 kHz, 1 for 16 kHz and the low band of 32 kHz.
TALKWELL_API int32_t AudioTmnrInit(AudioTmnrState* state, int16_t rate_flag);
TALKWELL_API int32_t AudioTmnrSetParams(AudioTmnrState* state, const AudioTmnrParams* params);
TALKWELL_API int32_t AudioTmnrGetParams(const AudioTmnrState* state, AudioTmnrParams* params);
// None of the five frames is read or written.
TALKWELL_API int32_t AudioTmnrApply(AudioTmnrState* state, AudioCommonState* common, const int16_t* main_mic,
                                    const int16_t* third_mic, const int16_t* second_mic, const int16_t* reference,
                                    int16_t* out, AudioMaintainTrace* trace, void* scratch);

}  // extern "C"
