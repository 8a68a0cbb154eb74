// Microphone management: finds a microphone that is blocked or dead, and one that hears the
// talker better or the echo less than the main one. It only judges; the uplink's
// pre-processing carries the verdicts out.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;
struct AudioMaintainTrace;

struct [[gnu::packed]] AudioMcParams {
    uint8_t enableBits;              // bits 0-3: judge slot k for being blocked, bits 4-7 for being dead
    uint8_t noiseDifferenceLimitDb;  // 50 at most
    uint8_t noEchoSwitchBits;        // on (1), current slot (2), candidate slot (2), threshold (3)
    uint8_t echoSwitchBits;
    uint16_t optionBits;
    uint8_t disabledHoldFrames;     // 20 ... 250
    uint8_t disabledDifferenceDb;   // 1 ... 60
    int8_t disabledLoudDb;          // -45 ... -20
    int8_t disabledQuietDb;         // -70 ... -45
    uint8_t blockedHoldFrames;      // 20 ... 250
    int8_t blockedQuietDb;          // -90 ... -50
    uint8_t blockedThresholdDb[3];  // 1 ... 60
    uint8_t adaptiveThresholds;
    int8_t adaptiveSlopeQ7[2];
    int8_t noiseMarginDb;
    int8_t holdMarginQuarterDb;
    int8_t noiseBoundDb;
    uint8_t bypass;  // 1: the verdicts are reported, but not carried out
};
static_assert(sizeof(AudioMcParams) == 22);

// Indexes into the shared record's `mic`, or -1.
struct AudioMcPair {
    int8_t current;
    int8_t candidate;
};

// The fields by name are the ones that the pre-processing reads. Flags are 0 or 1.
struct AudioMcState {
    AudioMcParams params;
    AudioMcPair echoPair;
    AudioMcPair noEchoPair;
    uint8_t echoSwitchState;    // the candidate replaces the current microphone
    uint8_t noEchoSwitchState;  // the two change places
    uint8_t changeFlagY;
    uint8_t blocked[4];  // by position
    uint8_t disabled[4];
    uint8_t farEndActive;
    uint8_t periodic;
    uint8_t echoSwitchPulse;
    uint8_t echoSwitchActive;
    // Set by the pre-processing's own level tests.
    uint8_t handsfreeLevelFlag;
    uint8_t handsetLevelFlag;
    uint8_t handsetDiffFlag;
    alignas(8) uint8_t measures[5792];
};
static_assert(sizeof(AudioMcState) <= 5840);

extern "C" {

TALKWELL_API int32_t AudioMcInit(AudioMcState* state, uint16_t ignored);
TALKWELL_API int32_t AudioMcSetParams(AudioMcState* state, const AudioMcParams* params);
TALKWELL_API int32_t AudioMcGetParams(const AudioMcState* state, AudioMcParams* params);
// Neither the gains nor the trace are read.
TALKWELL_API int32_t AudioMcApply(AudioMcState* state, AudioCommonState* common, uint8_t hfnr_enabled,
                                  const int16_t* hf_gains, int8_t device_mode, AudioMaintainTrace* trace,
                                  void* scratch);

}  // extern "C"
