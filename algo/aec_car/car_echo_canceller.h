// The car's echo canceller: works on time samples, two microphones against two
// references, in halves of 8 ms.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct SreCarAecState;
struct SreCarAecCommon;

struct CarAecNlpParams {
    uint8_t on;
    uint8_t reserved[3];
    int16_t factors[16];  // hundredths, one for each band
};
static_assert(sizeof(CarAecNlpParams) == 36);

extern "C" {

TALKWELL_API uint32_t ZelvoSreCarAECGetSize();
TALKWELL_API uint32_t ZelvoSreCarAECCommonGetSize();
TALKWELL_API int32_t ZelvoSreCarAECInit(SreCarAecState* state);
TALKWELL_API int32_t AudioSrecarCommonInit(SreCarAecCommon* common, int32_t rate);
TALKWELL_API int32_t CarAecNLPSetParams(SreCarAecState* state, const CarAecNlpParams* params, int32_t selector);

// One 16 ms frame: 256 samples at 16 kHz, 768 at 48 kHz. `out` takes `channels`
// frames one after the other: the two cancelled microphones, then two more.
TALKWELL_API int32_t TKV_AEC_Process_16ms(SreCarAecState* state, SreCarAecCommon* common, const int16_t* mic0,
                                          const int16_t* mic1, const int16_t* ref0, const int16_t* ref1, void* scratch,
                                          int16_t* out, int32_t channels);
TALKWELL_API int32_t TKV_AEC_Process_16ms_48k(SreCarAecState* state, SreCarAecCommon* common, const int16_t* mic0,
                                              const int16_t* mic1, const int16_t* ref0, const int16_t* ref1,
                                              void* scratch, int16_t* out, int32_t channels);

}  // extern "C"

// How much of its high band the last 48 kHz frame left to microphone 0 or 1.
float car_high_band_ratio(const SreCarAecCommon* common, int microphone);
