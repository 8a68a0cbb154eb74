// The noise-adaptive volume: raises the downlink, band by band, when it is noisy at the
// near end. It only decides the gains; the equaliser applies them to the next frame.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioAveState;
struct AudioCommonState;
struct AudioMaintainTrace;

constexpr uint32_t kAudioAveStateBytes = 2104;

// As a parameter set holds them; bit fields from the lowest bit up.
struct AudioAveParams {
    uint8_t boostBits;         // base boost in steps of 2 dB (4), largest boost in dB (4)
    uint8_t bandBoostBits[3];  // largest boost of the bands 0 ... 5 in steps of 2 dB (4 each)
    uint8_t classBits;         // lower and upper class threshold (4 each)
    uint8_t fallBits;          // step of the band gains (4), falling step of the boost (4)
    uint8_t riseBits;          // rising step of the boost (5), tilt (1)
    uint8_t tiltBand0Bits;     // class at which the attenuation is complete (5), its depth (3)
    uint8_t tiltBand1Bits;
    uint8_t deviationLimitDb;  // 0 ... 15
    int8_t fixedNearEndDb;     // -30 ... 40; not 0: the near end isn't listened to
};
static_assert(sizeof(AudioAveParams) == 11);

extern "C" {

// band: 0 at 8 kHz, else 1.
TALKWELL_API int32_t AudioAveInit(AudioAveState* state, uint16_t rate_index, uint16_t band);
TALKWELL_API int32_t AudioAveSetParams(AudioAveState* state, const AudioAveParams* params);
TALKWELL_API int32_t AudioAveGetParams(const AudioAveState* state, AudioAveParams* params);
// `out` gets the frame, clamped to 16 bits.
TALKWELL_API int32_t AudioAveApply(AudioAveState* state, AudioCommonState* common, const int32_t* in, int16_t* out,
                                   AudioMaintainTrace* trace, void* scratch);

}  // extern "C"
