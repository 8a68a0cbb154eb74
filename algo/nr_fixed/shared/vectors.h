// Small vector routines of the noise reducers. They check nothing; sums clamp.
// A count below 1 does nothing, except where a smoother asks for two values.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

extern "C" {

// ---- Reductions ----

TALKWELL_API void Zelvo_ANR_vecMinInt32(const int32_t* x, int32_t n, int32_t* minimum);
TALKWELL_API int32_t Zelvo_ANR_vecSum32Int16(const int16_t* x, int32_t n);
TALKWELL_API int32_t Zelvo_ANR_vecSum32Int32(const int32_t* x, int32_t n);
TALKWELL_API int64_t Zelvo_ANR_vecSum64Int32(const int32_t* x, int32_t n);
// The sum of x[start] ... x[end - 1] times the weight: their mean if that is 1 / (end - start).
TALKWELL_API int32_t Zelvo_ANR_vecMeanSegment(const int32_t* x, int32_t start, int32_t end, int16_t weight_q15);

// ---- Limits, in place. "SetMin" raises to a floor. ----

TALKWELL_API void Zelvo_ANR_vecSmaller(int32_t* x, int32_t n, int32_t ceiling);
TALKWELL_API void Zelvo_ANR_SetMinInt(int32_t* x, int32_t n, int32_t floor);
TALKWELL_API void Zelvo_ANR_SetMinShort(int16_t* x, int32_t n, int16_t floor);
TALKWELL_API void Zelvo_ANR_SetMinVecInt(int32_t* x, int32_t n, const int32_t* floors);
TALKWELL_API void Zelvo_ANR_SetMinVecShort(int16_t* x, int32_t n, const int16_t* floors);
TALKWELL_API void Zelvo_ANR_InitShortArray(int16_t* x, int32_t n);

// ---- Smoothers with the weights 1/4, 1/2, 1/4. n >= 2; not in place. They differ at the ends: ----

// both are copied;
TALKWELL_API void ANR_SmoothGain(const int16_t* src, int32_t n, int16_t* dst);
// the missing neighbour counts as 0;
TALKWELL_API void Zelvo_ANR_SmoothMagSpec(const int32_t* src, int32_t n, int32_t* dst);
// the last is the mean of two, and so is the first if edge_mode is 1; else it is copied.
TALKWELL_API void ANR_ThreePointSmooth(const int16_t* src, int32_t n, int16_t* dst, int32_t edge_mode);

// ---- For hosts: nothing in the library calls these ----

// Zeros, as Zelvo_ANR_InitShortArray.
TALKWELL_API void Zelvo_ANR_InitIntArray(int32_t* x, int32_t n);

}  // extern "C"
