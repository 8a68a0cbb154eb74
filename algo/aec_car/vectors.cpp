/*
 * Offers plain loops over arrays and a few scalar operations, all without state. Same-type copies
 * go through one memmove helper and fills through std::fill_n, while narrowing and shifting are
 * left to the fixed-point helpers. Callers own all buffers and vouch for their lengths, as nothing
 * here checks a pointer.
 */
#include "algo/aec_car/vectors.h"

#include <algorithm>
#include <cstring>

#include "algo/common/alias.h"
#include "algo/common/fixed/fixmath.h"

extern "C" {

// 13 gives 20 and then 16, while 16 gives 23 and stays 16.
int32_t AudioQelSedAlign32Num(int32_t count)
{
    return fix::wrap_add32(count, 7) & ~7;
}

void AudioSrecarCommonShr32Vec(const int32_t* in, int32_t n, int16_t shift, int32_t* out)
{
    for (int i = 0; i < n; ++i) {
        out[i] = fix::shr32(in[i], shift);
    }
}

void AudioSrecarCommonSaturate16Vec(const int32_t* in, int16_t* out, int32_t n)
{
    for (int i = 0; i < n; ++i) {
        out[i] = fix::sat16(in[i]);
    }
}

}  // extern "C"

// ---- For hosts: nothing in the library calls these ----

namespace {

// Source and destination may overlap. The test on n comes before the cast, which would turn a
// negative count into a huge size.
template <typename Value>
void move_values(const Value* src, int64_t n, Value* dst)
{
    if (n > 0) {
        std::memmove(dst, src, static_cast<size_t>(n) * sizeof(Value));
    }
}

}  // namespace

extern "C" {

// The product is formed in 64 bits, so even the two lowest int32_t values, with 2^62, can't
// overflow before the shift.
int64_t AudioSrecarCommonMul(int32_t a, int32_t b, int16_t shift)
{
    return fix::shr64(int64_t{a} * b, shift);
}

int32_t AudioSrecarCommonMul16x16(int32_t a, int32_t b)
{
    return static_cast<int16_t>(a) * static_cast<int16_t>(b);
}

// Products beyond 24 significant bits are rounded: 32767 * 32767 = 1073676289 becomes 1073676288.
float AudioSrecarCommonMul16x16Float(int32_t a, int32_t b)
{
    return static_cast<float>(AudioSrecarCommonMul16x16(a, b));
}

int32_t AudioSrecarCommonFloat2Int32(float x)
{
    return fix::to_int32(x);
}

int32_t AudioSrecarCommonMaxId32Vec(const int32_t* values, int32_t first, int32_t last, int32_t* largest)
{
    // A `last` below `first` still leaves one value to look at, the one at `first`. The index
    // returned counts from `values`, not from `first`.
    const int32_t* const place = std::max_element(values + first, values + std::max(first, last) + 1);
    *largest = *place;
    return static_cast<int32_t>(place - values);
}

int16_t AudioSrecarCommonMaxAbs16Vec(const int16_t* values, int32_t n)
{
    int16_t largest = fix::abs16(values[0]);
    for (int i = 1; i < n; ++i) {
        largest = std::max(largest, fix::abs16(values[i]));
    }
    return largest;
}

int32_t AudioSrecarCommonMaxAbs32Vec(const int32_t* values, int32_t n)
{
    int32_t largest = fix::abs32(values[0]);
    for (int i = 1; i < n; ++i) {
        largest = std::max(largest, fix::abs32(values[i]));
    }
    return largest;
}

void Zelvo_srecar_common_vecMultFLOAT(const float* src, float* dst, int32_t n, float factor)
{
    for (int i = 0; i < n; ++i) {
        dst[i] = src[i] * factor;
    }
}

void AudioSrecarCommonVecSetInt8(int8_t* dst, int32_t n, int8_t value)
{
    std::fill_n(dst, n, value);
}

void AudioSrecarCommonVecSetInt16(int16_t* dst, int32_t n, int16_t value)
{
    std::fill_n(dst, n, value);
}

void Zelvo_srecar_common_vecSetInt32(int32_t* dst, int32_t n, int32_t value)
{
    std::fill_n(dst, n, value);
}

void Zelvo_srecar_common_vecSetFLOAT(float* dst, int32_t n, float value)
{
    std::fill_n(dst, n, value);
}

void Zelvo_srecar_common_vecCopyInt8(const int8_t* src, int32_t n, int8_t* dst)
{
    move_values(src, n, dst);
}

void Zelvo_srecar_common_vecCopyInt16(const int16_t* src, int32_t n, int16_t* dst)
{
    move_values(src, n, dst);
}

void AudioSrecarCommonVecCopyInt32toInt32(const int32_t* src, int32_t n, int32_t* dst)
{
    move_values(src, n, dst);
}

void AudioSrecarCommonVecCopyInt16toInt32(const int16_t* src, int32_t n, int32_t* dst)
{
    // Each value is widened, so memmove can't serve here. The arrays must not overlap, or a write
    // could destroy sources not yet read.
    std::copy_n(src, n, dst);
}

void Zelvo_srecar_common_vecCopyFLOAT(const float* src, int32_t n, float* dst)
{
    move_values(src, n, dst);
}

void Zelvo_srecar_common_vecCopyNeonFloat(const float* src, int32_t n, float* dst)
{
    // An n of 5 copies 8 values, so both arrays need room for the full groups. The 64-bit sum
    // keeps the rounding from overflowing near the largest n.
    move_values(src, (int64_t{n} + 3) & ~3, dst);
}

void Zelvo_srecar_common_vecCopyVoipOut(const int16_t* src, int32_t n, int16_t* dst, int32_t mix)
{
    for (int i = 0; i < n; ++i) {
        // Products are int and only the result is cut to 16 bits: 32767 gives 40958, stored as
        // -24578. Division goes towards zero, so when mixing, samples from -3 to 3 add nothing.
        dst[i] = static_cast<int16_t>(mix == 0 ? src[i] * 5 / 4 : dst[i] + src[i] / 4);
    }
}

}  // extern "C"

TALKWELL_ALIAS(CommonFloattoInt32, AudioSrecarCommonFloat2Int32);
TALKWELL_ALIAS(Zelvo_srecar_common_vecSetFloat, Zelvo_srecar_common_vecSetFLOAT);
TALKWELL_ALIAS(AudioAecVecvecCopyInt16, Zelvo_srecar_common_vecCopyInt16);
TALKWELL_ALIAS(AudioVqeVoiceCommonVecCopyInt16toInt32, AudioSrecarCommonVecCopyInt16toInt32);
TALKWELL_ALIAS(AudioAecVecvecCopyFLOAT, Zelvo_srecar_common_vecCopyFLOAT);
