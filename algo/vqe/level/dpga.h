// The digital pre-gain: raises the microphones by a fixed gain before anything
// else looks at them and keeps them below a ceiling. All channels get the gain
// of the loudest, so that their levels stay comparable.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct __attribute__((packed)) VqeDpgaParams {
    int8_t ceilingDb;    // up to 0
    uint8_t rampFrames;  // from 1; the release coefficient ramps over twice as many
    // The share of the way that a gain goes in a frame. Above 32768 counts as 32768.
    uint16_t rampStartQ15;  // of a rising gain, at first
    uint16_t rampEndQ15;    // and at last; it never goes less than 100
    uint16_t attackQ15;     // of a falling one
    uint8_t gainDb;         // up to 29
};
static_assert(sizeof(VqeDpgaParams) == 9);

enum VqeDpgaCode : int32_t {
    // Arguments
    kVqeDpgaNullState = -1,
    kVqeDpgaBadRate = -2,
    kVqeDpgaNullParams = -3,
    kVqeDpgaNullChannel = -4,
    kVqeDpgaBadChannels = -5,
    kVqeDpgaNullSize = -9,
    // A field out of its range
    kVqeDpgaBadGain = -6,
    kVqeDpgaBadRamp = -7,
    kVqeDpgaBadCeiling = -8,
};

constexpr int kDpgaChannels = 4;

struct VqeDpgaChannel {
    float envelope;
    float gainedEnvelope;
    float gainedPeak;
    int32_t releaseFrames;
    float gain;     // applied at the end of the previous frame
    float endGain;  // wanted at the end of this one
};
static_assert(sizeof(VqeDpgaChannel) == 24);

struct VqeDpgaState {
    int8_t ceilingDb;
    uint8_t rampFrames;
    float rampStart;
    float rampEnd;
    float attack;
    uint8_t gainDb;
    float ceiling;  // amplitude
    int32_t frameLength;
    float gain;  // linear
    float envelopeRise;
    float envelopeFall;
    float rampStep;
    float rampBase;
    VqeDpgaChannel channels[kDpgaChannels];
    uint8_t reserved[10];
    VqeDpgaParams params;  // as they came
};
static_assert(sizeof(VqeDpgaState) == 164);

extern "C" {

TALKWELL_API int32_t AudioGpgaGetSize(uint32_t* size);
TALKWELL_API int32_t AudioDpgaInit(VqeDpgaState* state, int32_t rate, int32_t frame_length);
TALKWELL_API int32_t AudioDpgaSetParams(VqeDpgaState* state, const VqeDpgaParams* params);
TALKWELL_API int32_t AudioDpgaGetParams(const VqeDpgaState* state, VqeDpgaParams* params);
// Channel i is channels[base + nibble i of map], changed in place.
TALKWELL_API int32_t AudioDpgaApply(VqeDpgaState* state, int16_t* const* channels, int32_t count, int32_t base,
                                    uint32_t map);

}  // extern "C"
