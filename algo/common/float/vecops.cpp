// Fills, copies and conversions of frames, spectra and states.
#include <algorithm>
#include <cstring>

#include "algo/common/alias.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/fixed/fixmath.h"
#include "algo/common/float/float.h"

namespace {

// Safe for regions that overlap: histories are shifted within one buffer.
template <typename T>
void copy(const T* src, int32_t n, T* dst)
{
    // A negative n cast to size_t would become a huge byte count, so the guard has to come before
    // the cast.
    if (n > 0) {
        std::memmove(dst, src, sizeof(T) * static_cast<size_t>(n));
    }
}

template <typename T>
void fill(T* dst, int32_t n, T v)
{
    if (n > 0) {
        // fill_n counts elements, where memmove above needs bytes.
        std::fill_n(dst, n, v);
    }
}

}  // namespace

extern "C" {

// n counts bytes whatever dst points to, and memset keeps only the low byte of v: 0x102 writes
// 0x02. Wider elements therefore get a repeated byte pattern, not the value v.
void AudioCommonVecSetInt8(void* dst, int32_t n, int32_t v)
{
    if (n > 0) {
        std::memset(dst, v, static_cast<size_t>(n));
    }
}
// An alias is a second symbol for the same body, so a change to the function reaches all its names
// at once.
TALKWELL_ALIAS(AudioAecVecSetInt8, AudioCommonVecSetInt8);
TALKWELL_ALIAS(AudioVqeEqFirVecSetInt8, AudioCommonVecSetInt8);
TALKWELL_ALIAS(CarAudioVqeVoiceCommonVecSetInt8, AudioCommonVecSetInt8);

void AudioVqeVoiceCommonVecSetInt8(int8_t* dst, int32_t n, int8_t v)
{
    fill(dst, n, v);
}

void AudioVqeVoiceCommonVecSetInt16(int16_t* dst, int32_t n, int16_t v)
{
    fill(dst, n, v);
}
TALKWELL_ALIAS(AudioCommonVecSetInt16, AudioVqeVoiceCommonVecSetInt16);

void AudioVqeVoiceCommonVecSetInt32(int32_t* dst, int32_t n, int32_t v)
{
    fill(dst, n, v);
}
TALKWELL_ALIAS(AudioCommonVecSetInt32, AudioVqeVoiceCommonVecSetInt32);

void AudioVqeVoiceCommonVecSetFloat(float* dst, int32_t n, float v)
{
    fill(dst, n, v);
}
TALKWELL_ALIAS(Zelvo_QEL_TV_common_vecSetFloat, AudioVqeVoiceCommonVecSetFloat);

void AudioVqeVoiceCommonVecCopyInt8toInt8(const int8_t* src, int32_t n, int8_t* dst)
{
    copy(src, n, dst);
}
TALKWELL_ALIAS(AudioCommonVecCopyInt8, AudioVqeVoiceCommonVecCopyInt8toInt8);

void AudioVqeVoiceCommonVecCopyInt16toInt16(const int16_t* src, int32_t n, int16_t* dst)
{
    copy(src, n, dst);
}
TALKWELL_ALIAS(AudioCommonVecCopyInt16, AudioVqeVoiceCommonVecCopyInt16toInt16);

void AudioVqeVoiceCommonVecCopyInt32toInt32(const int32_t* src, int32_t n, int32_t* dst)
{
    copy(src, n, dst);
}
TALKWELL_ALIAS(AudioCommonVecCopyInt32, AudioVqeVoiceCommonVecCopyInt32toInt32);

void AudioVqeVoiceCommonVecCopyFloattoFloat(const float* src, int32_t n, float* dst)
{
    copy(src, n, dst);
}
TALKWELL_ALIAS(CarAudioVqeVoiceCommonVecCopyFloattoFloat, AudioVqeVoiceCommonVecCopyFloattoFloat);

// The count is 16 bits wide, unlike in the neighbouring functions: a caller's 40000 would arrive
// as -25536 and convert nothing. Values are widened front to back, so in-place use would overwrite
// samples not yet read.
void AudioVqeVoiceCommonVecCopyInt16toFloat(const int16_t* src, int16_t n, float* dst)
{
    for (int32_t i = 0; i < n; i++) {
        dst[i] = src[i];
    }
}

void AudioVqeVoiceCommonVecCopyInt32toFloat(const int32_t* src, int32_t n, float* dst)
{
    for (int32_t i = 0; i < n; i++) {
        // Beyond 2^24 a float can't hold every integer, so the low bits are rounded: 16777217
        // becomes 16777216.
        dst[i] = static_cast<float>(src[i]);
    }
}

void AudioVqeVoiceCommonVecCopyInt32toInt16(const int32_t* src, int32_t n, int16_t* dst)
{
    for (int32_t i = 0; i < n; i++) {
        // Clamps where a plain cast would wrap: 70000 gives 32767, not 4464.
        dst[i] = fix::sat16(src[i]);
    }
}
TALKWELL_ALIAS(AudioSrecarCommonVecCopyInt32toInt16, AudioVqeVoiceCommonVecCopyInt32toInt16);

void AudioVqeVoiceCommonVecCopyFloattoInt16(const float* src, int32_t n, int16_t* dst)
{
    for (int32_t i = 0; i < n; i++) {
        // The fraction is cut towards zero, so -1.9 gives -1, and 40000.7 is clamped to 32767.
        dst[i] = fix::to_int16(src[i]);
    }
}

void AudioVqeVoiceCommonVecCopyFloattoInt32(const float* src, int32_t n, int32_t* dst)
{
    for (int32_t i = 0; i < n; i++) {
        // The helper covers input for which a plain cast is undefined: 3e9 gives INT32_MAX and NaN
        // gives 0.
        dst[i] = fix::to_int32(src[i]);
    }
}

int16_t CommonFloattoInt16(float x)
{
    // Shares its helper with the vector version, so single samples and whole frames convert alike.
    return fix::to_int16(x);
}

}  // extern "C"
