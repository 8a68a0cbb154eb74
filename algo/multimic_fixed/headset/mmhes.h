// The headset's noise reducer for two microphones: from `aecOut` and the second
// microphone's spectrum to `nrOut` of the shared record.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;
struct AudioMaintainTrace;
struct AudioMmhesState;

// Bytes to reserve for a state, by rate flag.
constexpr uint32_t kAudioMmhesStateBytes[2] = {46600, 78120};

// The noise reducers' shared block as this one reads it. A `Step` counts from a default.
struct [[gnu::packed]] AudioMmhesParams {
    uint8_t switches;     // third spectrum, wind, adaptive calibration
    uint8_t gainFloorDb;  // below unity
    int8_t harmonicFactorStep;
    uint8_t harmonicBits;  // a priori SNR of speech presence (4), voicing threshold (4)
    uint8_t unused;        // only stored
    uint8_t windBits;
    uint8_t bandRatioQ4;
    uint8_t bandRatioQ8;
    uint8_t stationaryBits;
    uint8_t secondToMainRatio;
    uint8_t energyThreshold;
    uint8_t holdThreshold;
    uint8_t calibrationScale;  // 128 at most
    int8_t methodMargin;
    uint8_t methodHold;
    int8_t filterResetStep;
    int8_t zSmoothingStep;
    uint8_t modeLevelBits;
    uint8_t highBandBits;
    uint8_t lowerLevelDb;
    uint8_t upperLevelDb;  // 16 above the lower
    int8_t speechAlphaStep;
    int8_t noiseAlphaStep;
    int8_t gainRuleWeightStep;
    int8_t snrFloorStep;
    int8_t pitchKeepingStep;
    uint8_t highBandFloorStep;
    uint8_t modeBits;  // hold (5, 5 ... 25), table row (2)
};
static_assert(sizeof(AudioMmhesParams) == 28);

extern "C" {

// rate_flag: 0 for 8 kHz, 1 for 16 kHz and the low band of 32 kHz. The device mode isn't read.
TALKWELL_API int32_t AudioMmhesInit(AudioMmhesState* state, uint16_t rate_flag, int16_t device_mode);
TALKWELL_API int32_t AudioMmhesSetParams(AudioMmhesState* state, const AudioMmhesParams* params);
TALKWELL_API int32_t AudioMmhesGetParams(const AudioMmhesState* state, AudioMmhesParams* params);
// `out` isn't written, but may not be null.
TALKWELL_API int32_t AudioMmhesApply(AudioMmhesState* state, AudioCommonState* common, int16_t* out,
                                     AudioMaintainTrace* trace, void* scratch);

}  // extern "C"
