// The headset's wind-noise module. It checks and keeps its parameters and changes no sound.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;
struct AudioMaintainTrace;
struct AudioWnrState;

// Bytes to reserve for a state, by band.
constexpr uint32_t kAudioWnrStateBytes[2] = {11416, 18840};

enum WnrCode : int32_t {
    kWnrOk = 0,
    kWnrNoState = -1,  // or no shared record
    kWnrNoParams = -5,
    kWnrNoFrame = -8,
    kWnrNoSecondFrame = -9,
    kWnrGuardDamaged = -12,
    kWnrBadBandIndex = -15,
    kWnrEnableOutOfRange = -16,
    kWnrModeOutOfRange = -18,
    kWnrHoldLimitOutOfRange = -19,
    kWnrThresholdOutOfRange = -25,
    kWnrStrengthOutOfRange = -33,
    kWnrSmoothingOutOfRange = -34,
};

// The start of the noise reducers' shared block as this one reads it. The values are checked and
// stored; as nothing works with them, they have ranges but no units.
struct [[gnu::packed]] AudioWnrParams {
    uint8_t enable;      // 0, 1
    uint8_t mode;        // 0...2
    uint8_t threshold;   // 10...126
    uint8_t strength;    // 0...4
    uint16_t holdLimit;  // 10...30000
    uint8_t smoothing;   // 0...10
};
static_assert(sizeof(AudioWnrParams) == 7);

extern "C" {

// band: 0 for 8 kHz, 1 for 16 kHz and the low band of 32 kHz.
TALKWELL_API int32_t AudioWnrInit(AudioWnrState* state, uint16_t band);
TALKWELL_API int32_t AudioWnrSetParams(AudioWnrState* state, const AudioWnrParams* params);
TALKWELL_API int32_t AudioWnrGetParams(const AudioWnrState* state, AudioWnrParams* params);
TALKWELL_API int32_t AudioWnrApply(AudioWnrState* state, AudioCommonState* common, const int16_t* frame,
                                   const int16_t* second_frame, int32_t count, AudioMaintainTrace* trace,
                                   void* scratch);

// Pieces of the functions above.
TALKWELL_API void Zelvo_WNR_InitMemDetect(AudioWnrState* state);
TALKWELL_API int32_t Zelvo_WNR_MemErrDetect(const AudioWnrState* state);
// Where a wind detector would work; it does nothing.
TALKWELL_API void Zelvo_WNR_Process(AudioWnrState* state, AudioCommonState* common, const int16_t* frame,
                                    const int16_t* second_frame, int32_t count, AudioMaintainTrace* trace,
                                    void* scratch);

}  // extern "C"
