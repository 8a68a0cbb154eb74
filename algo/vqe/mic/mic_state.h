// The microphone management's memory, for its own source files.
#pragma once

#include "algo/vqe/mic/mic_management.h"

constexpr int kMcFrame = 256;
constexpr int kMcMostMics = 8;
constexpr int kMcSlots = 4;
constexpr int kMcBands = 4;  // of 1 kHz each, from 0.1 kHz up
constexpr int8_t kMcEmpty = -1;

constexpr int32_t q15_db(int32_t value)
{
    return value * 32768;
}

constexpr int32_t kMcSilenceDb = q15_db(-90);
constexpr int32_t kMcFloorDb = q15_db(-70);

// Two judgements run side by side: `blocked` on 2 to 4 kHz, `disabled` on the
// lowest band. Each watch slot holds the index of one microphone.
struct AudioVqeMcState {
    uint32_t guard1[2];
    AudioVqeMcParams params;
    uint32_t frameCounter;
    uint32_t micMap;
    uint8_t micCount;
    uint8_t refCount;
    int32_t rate;
    int16_t history[kMcMostMics][2 * kMcFrame];  // the previous and the current frame
    uint32_t guard2[2];
    int8_t slots[kMcSlots];
    uint8_t blockedOn[kMcSlots];
    uint8_t disabledOn[kMcSlots];
    uint8_t blockedOnCount;
    uint8_t disabledOnCount;
    int16_t suspectFrames[kMcSlots];
    int16_t releaseFrames[kMcSlots];
    int16_t disabledFrames[kMcSlots];
    uint8_t blocked[kMcSlots];
    uint8_t disabled[kMcSlots];
    int32_t periodicity;  // the largest of the frame
    int32_t smoothPeriodicity;
    int32_t farLevel;
    int32_t fftSize;
    int32_t periodicities[kMcMostMics];
    int32_t meanPeriodicities[kMcMostMics];
    int32_t periodicityHistory[kMcMostMics][16];
    int32_t slotLevels[kMcSlots];
    int32_t rawLevels[kMcMostMics][kMcBands];
    int32_t levels[kMcMostMics][kMcBands];
    int32_t slowLevels[kMcMostMics][kMcBands];
    int32_t floorLevels[kMcBands];
    int16_t farFrames;  // 0 .. 15; not 0 while the far end talks or has just stopped
    int16_t frameLength;
    uint8_t farActive;
    uint8_t periodic;
    uint8_t force;
    int32_t lowBandMargin;
    int32_t lowBandLevels[kMcMostMics];
    uint8_t judgeWithFarEnd;
    // Of the functions for hosts alone:
    uint8_t quietSwitch;
    int16_t quietSwitchFrames;
    uint8_t echoSwitch;
    int16_t echoSwitchFrames;
    uint8_t switchPulse;
    uint8_t switchActive;
    float deltaSmooth[2];
    float deltaPrevious[2];
    int16_t deltaCalls;
    int16_t deltaFlag;
    int16_t deltaFrames;
    int16_t deltaHold;
    uint32_t guard3[2];
};
static_assert(sizeof(AudioVqeMcState) <= kMcStateBytes);
