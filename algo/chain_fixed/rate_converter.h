// Halves, doubles or quarters the rate of a frame: the fixed-point chain brings 32 kHz
// microphones down to its own 8 or 16 kHz with it, and an 8 kHz downlink up to 16 kHz.
// The filters delay all frequencies alike. Their past is in the state, so each channel
// needs one of its own.
//
//   ratio   taps   flat up to   stop band   delay, in samples of the higher rate
//     2      185      0.88        79 dB        92
//     4      385      0.92        64 dB       192       (flat: of the lower rate's band)
#pragma once

#include <cstdint>

#include "talkwell/export.h"

enum AudioVoiceSrcCode : int32_t {
    kSrcNullState = -1,
    kSrcNullConfig = -5,
    kSrcUnsupportedRates = -6,
    kSrcNotInitialised = -8,
    kSrcNullInput = -9,
    kSrcNullOutput = -10,
    kSrcBadBitWidth = -13,
};

struct AudioVoiceSrcConfig {
    int32_t inRateIndex;  // 0, 1, 2: 8, 16, 32 kHz
    int32_t outRateIndex;
    int32_t bitWidth;  // 16, or 24: a 32 kHz input and its output are int32_t then
};

struct AudioVoiceSrcState {
    uint32_t magic;
    uint32_t size;
    AudioVoiceSrcConfig config;
    int16_t history16[384];
    int32_t history32[384];
    uint8_t padding[4];
};
static_assert(sizeof(AudioVoiceSrcState) == 2328);

extern "C" {

// One side of each filter, from the tap beside the middle one outwards, Q30.
extern TALKWELL_API const int32_t AUDIO_VOICE_SRC_UPSAMPLE_2_FIR[92];
extern TALKWELL_API const int32_t AUDIO_VOICE_SRC_UPSAMPLE_4_FIR[196];  // ends in four zeros

// Converts any two different rates but 16 to 8 kHz; up to 32 kHz only with 16 bits.
TALKWELL_API int32_t AudioVoiceSrcInit(AudioVoiceSrcState* state, const AudioVoiceSrcConfig* config);
// `in` and `out` may be one buffer if it holds the longer frame.
TALKWELL_API int32_t AudioVoiceSrcApply(AudioVoiceSrcState* state, const void* in, void* out);

// What Apply chooses from.
TALKWELL_API void AudioVoiceSrcProc32KTo16K(AudioVoiceSrcState* state, const int16_t* in, int16_t* out);
TALKWELL_API void AudioVoiceSrcProc32KTo16KBit32(AudioVoiceSrcState* state, const int32_t* in, int32_t* out);
TALKWELL_API void AudioVoiceSrcProc32KTo8K(AudioVoiceSrcState* state, const int16_t* in, int16_t* out);
TALKWELL_API void AudioVoiceSrcProc32KTo8KBit32(AudioVoiceSrcState* state, const int32_t* in, int32_t* out);
TALKWELL_API void AudioVoiceSrcProc8KTo16K(AudioVoiceSrcState* state, const int16_t* in, int16_t* out);
TALKWELL_API void AudioVoiceSrcProc16KTo32K(AudioVoiceSrcState* state, const int16_t* in, int16_t* out);
TALKWELL_API void AudioVoiceSrcProc8KTo32K(AudioVoiceSrcState* state, const int16_t* in, int16_t* out);
// Two outputs for each of `count` samples from `centre` on; reads 46 more on either side.
TALKWELL_API void AudioVoiceSrcUpsampleBy2(const int16_t* centre, int16_t* out, int32_t count);

}  // extern "C"
