// Converts 10 ms frames between 48 and 16 kHz for the fixed-point chain: a
// polyphase FIR filter with Q31 coefficients, flat to 7 kHz. A stream keeps one
// state for its whole life; a cleared state is silence.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

constexpr int32_t kIsrc48To16 = 0;  // 480 samples in, 160 out
constexpr int32_t kIsrc16To48 = 1;

enum VqeIsrcCode : int32_t {
    kIsrcNullState = -1,
    kIsrcNullInput = -16,
    kIsrcNullOutput = -17,
    kIsrcNullVersion = -18,
};

struct VqeIsrcDownState {
    int32_t size;
    int16_t history[276];
    int16_t work[756];
    int16_t out[160];
    uint8_t reserved[12];
};
static_assert(sizeof(VqeIsrcDownState) == 2400);

struct VqeIsrcUpState {
    int32_t size;
    int16_t history[92];
    int16_t work[252];
    int16_t out[480];
    uint8_t reserved[12];
};
static_assert(sizeof(VqeIsrcUpState) == 1664);

struct VqeIsrcVersion {
    char name[64];
    char banner[64];
    char buildTime[64];
};

extern "C" {

// state: the record that belongs to the mode. in and out may be one buffer if
// it holds the larger frame.
TALKWELL_API int32_t Zelvo_ISRC_Apply(void* state, const int16_t* in, int16_t* out, int32_t mode);
TALKWELL_API int32_t Zelvo_ISRC_GetVersion(const VqeIsrcVersion** version);

// The stages of Apply.
TALKWELL_API void Zelvo_ISRC_Proc_48TO16(VqeIsrcDownState* state, const int16_t* in, int16_t* out);
TALKWELL_API void Zelvo_ISRC_Proc_16TO48(VqeIsrcUpState* state, const int16_t* in, int16_t* out);
TALKWELL_API void Zelvo_ISRC_DownReSampleBy3(const int16_t* in, int16_t* out);
TALKWELL_API void Zelvo_ISRC_UpReSampleBy3(const int16_t* in, int16_t* out);

// ---- For hosts: nothing in the library calls these ----
TALKWELL_API void Zelvo_ISRC_HalfSample(const int16_t* in, int16_t* out);    // 160 samples in, 80 out
TALKWELL_API void Zelvo_ISRC_DoubleSample(const int16_t* in, int16_t* out);  // 80 in, 160 out
TALKWELL_API void Zelvo_ISRC_Memcopy(int16_t* destination, const int16_t* source, int32_t count);
TALKWELL_API int64_t Mpy_16X32_64(int16_t sample, int32_t coefficient);

}  // extern "C"
