// The small records, beside the frame record, at which the fixed-point chain and its
// modules meet. The three variables here are process-wide.
#pragma once

#include <cstddef>
#include <cstdint>

#include "talkwell/export.h"

// What the chain tells its caller about one frame. Every module's Apply gets it.
struct AudioMaintainTrace {
    int32_t frames;  // of this direction since the last reset
    int8_t deviceMode;
    int8_t rateIndex;
    int8_t uplink;  // 1 uplink, 0 downlink
    // The uplink pre-processing reports the microphone management's verdicts here.
    uint8_t mcBlockedBits;  // bits 0-3 blocked, 4-7 disabled; each in the order of positions 0, 2, 1, 3
    uint8_t mcSwitchBits;   // bit 0 no-echo switch, 1 echo switch under way, 2 and 3 main-microphone change
    uint8_t mcLevelFlag;    // 1: a level test found the main microphone blocked
    int8_t mcLvl1Db;        // input levels of the first two microphones
    int8_t mcLvl2Db;
    uint8_t mcInfoBits;  // bit 0 management runs, 1 slot 0 unusable, 2-5 the position of slot 0
    uint8_t unused[7];
    int32_t position;  // cleared by AudioMaintainTraceInit
    uint8_t moduleBytes[36];
    int32_t endStamps[3];  // cleared by the uplink after the output gain, the statistics and the fade
};
static_assert(sizeof(AudioMaintainTrace) == 72);
static_assert(offsetof(AudioMaintainTrace, mcBlockedBits) == 7 && offsetof(AudioMaintainTrace, position) == 20 &&
              offsetof(AudioMaintainTrace, endStamps) == 60);

// Carries the handset reducer's last gains over a change of device, so that the next
// reducer can start from them instead of letting the noise in at once.
struct AudioNrGain {
    int16_t gainsQ15[257];  // TMNR writes them every frame
    int16_t previousMode;   // device modes of the last two resets; -1 before there was one
    int16_t currentMode;
    int16_t countdown;       // frames of hand-over left: the reset arms it, ANR and MMHF count it down
    int16_t stepQ15;         // weight of the old gains for each frame left, 256
    int16_t downlinkFrames;  // counted by the downlink, stops at 32767; read by the reducers
};
static_assert(sizeof(AudioNrGain) == 524);

// One block of the parameter blob that TMNR, MMHF, MMHES, HFNR and WNR each decode in
// their own way.
struct AudioVoiceSharedNrParams {
    uint8_t bytes[28];
};

extern "C" {

extern TALKWELL_API AudioNrGain g_stAudioNrGain;
// 1 once the uplink has run for 40 frames in this process. Set by the uplink, never
// cleared; from then on the AGC and the downlink ANR start from what they last had.
extern TALKWELL_API int32_t g_audioHifiState;
// The downlink DRC's make-up gain, Q12: after a new parameter set its ramp goes on from here.
extern TALKWELL_API int32_t g_audioDnDrcGain;

TALKWELL_API AudioMaintainTrace* AudioMaintainTraceInit(AudioMaintainTrace* trace);

}  // extern "C"
