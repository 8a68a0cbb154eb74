// The last level stage of the float chains: brings the frame's peak to a
// ceiling, lowers quiet frames by 5 dB where that is switched on, and turns the
// int32 samples into int16. The gain ramps over the frame.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct VqeLimiterParams {
    int8_t ceilingHalfDb;  // up to 0
    uint8_t useEnvelope;   // 0: the peak of the samples
    int8_t quietDb;        // mean level, -100 .. 0
    uint8_t lowerQuiet;    // 1: frames below it lose 5 dB
    uint8_t reserved[4];
};
static_assert(sizeof(VqeLimiterParams) == 8);

enum VqeLimiterCode : int32_t {
    // GetSize and Init
    kVqeLimiterSizeBadChannels = -1,
    kVqeLimiterNullSize = -2,
    kVqeLimiterMisalignedSize = -3,
    kVqeLimiterInitNullState = -4,
    kVqeLimiterInitMisalignedState = -5,
    kVqeLimiterBadRate = -6,
    kVqeLimiterInitBadChannels = -7,
    // SetParams
    kVqeLimiterSetNullState = -9,
    kVqeLimiterSetMisalignedState = -10,
    kVqeLimiterNullParams = -11,
    kVqeLimiterMisalignedParams = -12,
    kVqeLimiterSetBadChannels = -13,
    kVqeLimiterSetNullChannel = -14,
    kVqeLimiterSetMisalignedChannel = -15,
    kVqeLimiterBadCeiling = -16,
    kVqeLimiterBadQuietLevel = -17,
    kVqeLimiterBadLowerQuiet = -18,
    kVqeLimiterGuardBroken = -19,
    // Apply
    kVqeLimiterMisalignedOutput = -25,
    kVqeLimiterNullOutputs = -26,
    kVqeLimiterApplyNullState = -27,
    kVqeLimiterApplyMisalignedState = -28,
    kVqeLimiterNullInputs = -29,
    kVqeLimiterMisalignedInput = -30,
    kVqeLimiterNullScratch = -31,
    kVqeLimiterMisalignedScratch = -32,
    kVqeLimiterApplyBadChannels = -33,
    kVqeLimiterApplyNullChannel = -34,
    kVqeLimiterApplyMisalignedChannel = -35,
};

struct VqeLimiterChannel {
    uint32_t guard1;
    int8_t ceilingHalfDb;
    uint8_t useEnvelope;
    int32_t rate;
    int32_t frameLength;
    float envelopeRise;
    float envelopeFall;
    float envelope;
    float gain;  // applied at the end of the previous frame
    float targetGain;
    float ceiling;  // amplitude
    float meanLevel;
    int32_t quietDb;
    int16_t lowerQuiet;
    uint8_t reserved[18];
    uint32_t guard2;
};
static_assert(sizeof(VqeLimiterChannel) == 72);

struct VqeLimiterState {
    int16_t channelCount;
    VqeLimiterChannel* channels[8];
    uint64_t reserved;  // the channels follow
};
static_assert(sizeof(VqeLimiterState) == 80);

extern "C" {

TALKWELL_API int32_t AudioVqeLimiterGetSize(int32_t channels, uint32_t* size);
TALKWELL_API int32_t AudioVqeLimiterInit(VqeLimiterState* state, int32_t rate, int32_t channels, int32_t frame_length);
TALKWELL_API int32_t AudioVqeLimiterSetParams(VqeLimiterState* state, const VqeLimiterParams* params);
// Scratch: channels * 2 * (frame length + 8) words.
TALKWELL_API int32_t AudioVqeVoiceLimiterApply(VqeLimiterState* state, int32_t* const* in, int16_t* const* out,
                                               int32_t* scratch);

// The stages of the functions above.
TALKWELL_API int32_t AudioVqeLimiterSetParamsCheckInput(const VqeLimiterState* state, const VqeLimiterParams* params);
TALKWELL_API int32_t AudioVqeLimiterCheckMem(const VqeLimiterChannel* channel);
TALKWELL_API int32_t AudioVqeVoiceLimiterApplyCheckInput(const VqeLimiterState* state, int32_t* const* in,
                                                         int16_t* const* out, const int32_t* scratch);
TALKWELL_API void AudioVqeLimiterGainApply(VqeLimiterChannel* channel, const int32_t* in, int16_t* out,
                                           int32_t least_peak, int32_t* work);
TALKWELL_API void AudioVqeLimiterGainCalc(VqeLimiterChannel* channel, int32_t peak);
TALKWELL_API void AudioVqeLimiterTimeGainCtrl(const int32_t* in, int32_t* out, float* gain, int32_t count,
                                              float target);
TALKWELL_API int32_t AudioVqeLimiteMaxAbs32Vec(const int32_t* x, int32_t count);

}  // extern "C"
