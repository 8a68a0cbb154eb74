// The bandwidth extension: makes 16 kHz of an 8 kHz downlink. It runs on every such frame;
// when it is enabled and the near end is noisy, it keeps a shaped mirror image above 4 kHz.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioBweState;
struct AudioCommonState;

constexpr uint32_t kAudioBweStateBytes = 2624;

struct AudioBweParams {
    uint8_t cutoffBins;    // above 4 kHz, of 31.25 Hz; 96 at most
    uint8_t lowGainSlope;  // for each noise class; 11 at most
    uint8_t lowGainOffset;
    uint8_t highGainSlope;  // 11 at most
    uint8_t highGainOffset;
    uint8_t unused[6];      // only stored; the fourth is below 239
    uint8_t alwaysExtend;   // 1: in quiet too, as for the fallback class
    uint8_t fallbackClass;  // 0 ... 23
    uint8_t minClassBits;   // lowest A-weighted (4) and high-frequency (4) class of the near end's noise
    uint8_t minTiltQ10;
    uint8_t minBand3BoostDb;  // above 2 dB
};
static_assert(sizeof(AudioBweParams) == 16);

extern "C" {

// Leaves the overlap histories as they are: the caller clears the state's memory first.
TALKWELL_API int16_t AudioBweInit(AudioBweState* state);
TALKWELL_API int16_t AudioBweSetParams(AudioBweState* state, const AudioBweParams* params);
TALKWELL_API int16_t AudioBweGetParams(const AudioBweState* state, AudioBweParams* params);
//   frame, block  the equaliser's 80 samples, and its block before the overlap-add
//   out           160 samples; may be `frame`
TALKWELL_API int16_t AudioBweApply(AudioBweState* state, AudioCommonState* common, const int32_t* frame,
                                   const int32_t* block, int32_t* out, int32_t enable, void* scratch);

}  // extern "C"
