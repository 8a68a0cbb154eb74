// Small arithmetic and vector routines under the names by which the car's hosts know them.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

extern "C" {

TALKWELL_API int32_t AudioQelSedAlign32Num(int32_t count);  // up to a multiple of 8
TALKWELL_API void AudioSrecarCommonShr32Vec(const int32_t* in, int32_t n, int16_t shift, int32_t* out);
TALKWELL_API void AudioSrecarCommonSaturate16Vec(const int32_t* in, int16_t* out, int32_t n);

// ---- For hosts: nothing in the library calls these ----
//
// Fills are (dst, n, value), copies (src, n, dst); a count below 1 does nothing. Where one
// body has several names, the others stand below it as decltype(first name).

TALKWELL_API int64_t AudioSrecarCommonMul(int32_t a, int32_t b, int16_t shift);  // ab >> shift
// Of the low 16 bits of both.
TALKWELL_API int32_t AudioSrecarCommonMul16x16(int32_t a, int32_t b);
TALKWELL_API float AudioSrecarCommonMul16x16Float(int32_t a, int32_t b);
TALKWELL_API int32_t AudioSrecarCommonFloat2Int32(float x);  // towards zero, clamped, 0 for NaN
TALKWELL_API decltype(AudioSrecarCommonFloat2Int32) CommonFloattoInt32;

// The index of the first largest of values[first .. last].
TALKWELL_API int32_t AudioSrecarCommonMaxId32Vec(const int32_t* values, int32_t first, int32_t last, int32_t* largest);
// These two always read the first value.
TALKWELL_API int16_t AudioSrecarCommonMaxAbs16Vec(const int16_t* values, int32_t n);
TALKWELL_API int32_t AudioSrecarCommonMaxAbs32Vec(const int32_t* values, int32_t n);
TALKWELL_API void Zelvo_srecar_common_vecMultFLOAT(const float* src, float* dst, int32_t n, float factor);

TALKWELL_API void AudioSrecarCommonVecSetInt8(int8_t* dst, int32_t n, int8_t value);
TALKWELL_API void AudioSrecarCommonVecSetInt16(int16_t* dst, int32_t n, int16_t value);
TALKWELL_API void Zelvo_srecar_common_vecSetInt32(int32_t* dst, int32_t n, int32_t value);
TALKWELL_API void Zelvo_srecar_common_vecSetFLOAT(float* dst, int32_t n, float value);
TALKWELL_API decltype(Zelvo_srecar_common_vecSetFLOAT) Zelvo_srecar_common_vecSetFloat;

TALKWELL_API void Zelvo_srecar_common_vecCopyInt8(const int8_t* src, int32_t n, int8_t* dst);
TALKWELL_API void Zelvo_srecar_common_vecCopyInt16(const int16_t* src, int32_t n, int16_t* dst);
TALKWELL_API decltype(Zelvo_srecar_common_vecCopyInt16) AudioAecVecvecCopyInt16;
TALKWELL_API void AudioSrecarCommonVecCopyInt32toInt32(const int32_t* src, int32_t n, int32_t* dst);
TALKWELL_API void AudioSrecarCommonVecCopyInt16toInt32(const int16_t* src, int32_t n, int32_t* dst);
TALKWELL_API decltype(AudioSrecarCommonVecCopyInt16toInt32) AudioVqeVoiceCommonVecCopyInt16toInt32;
TALKWELL_API void Zelvo_srecar_common_vecCopyFLOAT(const float* src, int32_t n, float* dst);
TALKWELL_API decltype(Zelvo_srecar_common_vecCopyFLOAT) AudioAecVecvecCopyFLOAT;
// Whole groups of four: up to three values more than n.
TALKWELL_API void Zelvo_srecar_common_vecCopyNeonFloat(const float* src, int32_t n, float* dst);
// dst = 1.25 src, or with `mix` dst += src / 4; both wrap.
TALKWELL_API void Zelvo_srecar_common_vecCopyVoipOut(const int16_t* src, int32_t n, int16_t* dst, int32_t mix);

}  // extern "C"
