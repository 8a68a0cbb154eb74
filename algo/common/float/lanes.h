// Four floats side by side, as the float chains work on their spectra.
//
// On Arm the type is the processor's own vector, and the estimates below are its
// instructions. Elsewhere the estimates are computed by the rule that the Arm
// architecture lays down for them, so that every result has the same bits on
// both: an estimate is good to 8 bits, and what the refinement steps leave of
// its error shows in the last bit of nearly every second quotient and root.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

#include "algo/common/float/float.h"

#if defined(__aarch64__)
#include <arm_neon.h>
#elif defined(__FMA__) && defined(__SSE4_1__)
#include <immintrin.h>
#else
#error "The four-lane functions need 64-bit Arm, or x86-64 with FMA and SSE4.1"
#endif

inline FloatX4 load4(const float* p)
{
    FloatX4 v;
    std::memcpy(&v, p, sizeof(v));
    return v;
}

inline void store4(float* p, FloatX4 v)
{
    std::memcpy(p, &v, sizeof(v));
}

// Four complex values that lie interleaved in memory: re, im, re, im, ...
struct ComplexX4 {
    FloatX4 re, im;
};

inline ComplexX4 load_complex4(const float* p)
{
    const FloatX4 low = load4(p);
    const FloatX4 high = load4(p + 4);
    return {__builtin_shufflevector(low, high, 0, 2, 4, 6), __builtin_shufflevector(low, high, 1, 3, 5, 7)};
}

inline void store_complex4(float* p, ComplexX4 v)
{
    store4(p, __builtin_shufflevector(v.re, v.im, 0, 4, 1, 5));
    store4(p + 4, __builtin_shufflevector(v.re, v.im, 2, 6, 3, 7));
}

inline FloatX4 splat4(float x)
{
    return FloatX4{x, x, x, x};
}

inline IntX4 bits4(FloatX4 v)
{
    return std::bit_cast<IntX4>(v);
}

inline FloatX4 floats4(IntX4 bits)
{
    return std::bit_cast<FloatX4>(bits);
}

// The lanes of a where the mask is all ones, those of b where it is 0.
// Comparisons of lanes (x < y) give such masks.
inline FloatX4 select4(IntX4 mask, FloatX4 a, FloatX4 b)
{
#if defined(__aarch64__)
    return vbslq_f32(std::bit_cast<uint32x4_t>(mask), a, b);
#else
    return _mm_blendv_ps(b, a, floats4(mask));
#endif
}

// Lanes of a where they are smaller (larger), else of b: also when one of the
// two is not a number, or when they are zeros of different sign.
inline FloatX4 min4(FloatX4 a, FloatX4 b)
{
#if defined(__aarch64__)
    return select4(a < b, a, b);
#else
    return _mm_min_ps(a, b);
#endif
}

inline FloatX4 max4(FloatX4 a, FloatX4 b)
{
#if defined(__aarch64__)
    return select4(a > b, a, b);
#else
    return _mm_max_ps(a, b);
#endif
}

inline FloatX4 abs4(FloatX4 v)
{
    return floats4(bits4(v) & 0x7FFFFFFF);
}

// a·b + c with one rounding. `a * b + c` on lanes rounds twice.
inline FloatX4 fma4(FloatX4 a, FloatX4 b, FloatX4 c)
{
#if defined(__aarch64__)
    return vfmaq_f32(c, a, b);
#else
    return _mm_fmadd_ps(a, b, c);
#endif
}

// c − a·b with one rounding.
inline FloatX4 fnma4(FloatX4 a, FloatX4 b, FloatX4 c)
{
#if defined(__aarch64__)
    return vfmsq_f32(c, a, b);
#else
    return _mm_fnmadd_ps(a, b, c);
#endif
}

// Towards zero; values out of range stop at the ends of int32, NaN gives 0.
inline IntX4 truncate4(FloatX4 v)
{
#if defined(__aarch64__)
    IntX4 result;  // not the intrinsic, for the reason given at fix::to_int32
    asm("fcvtzs %0.4s, %1.4s" : "=w"(result) : "w"(v));
    return result;
#else
    // The instruction answers 0x80000000 for all that it cannot hold.
    const IntX4 converted = std::bit_cast<IntX4>(_mm_cvttps_epi32(v));
    return (converted ^ (v >= 2147483648.0f)) & (v == v);
#endif
}

inline FloatX4 to_float4(IntX4 v)
{
    return __builtin_convertvector(v, FloatX4);
}

inline FloatX4 floor4(FloatX4 v)
{
#if defined(__aarch64__)
    return vrndmq_f32(v);
#else
    return _mm_floor_ps(v);
#endif
}

// ((l0 + l1) + l2) + l3
inline float sum_lanes(FloatX4 v)
{
    return ((v[0] + v[1]) + v[2]) + v[3];
}

#if defined(__aarch64__)
constexpr bool kNativeSteps = true;

inline FloatX4 reciprocal_estimate4(FloatX4 x)
{
    return vrecpeq_f32(x);
}

inline FloatX4 reciprocal_root_estimate4(FloatX4 x)
{
    return vrsqrteq_f32(x);
}

// 2 − a·b: the factor that refines a as an estimate of 1/b.
inline FloatX4 reciprocal_step4(FloatX4 a, FloatX4 b)
{
    return vrecpsq_f32(a, b);
}

// (3 − a·b)/2: the factor that refines y as an estimate of 1/√b, with a = y².
inline FloatX4 reciprocal_root_step4(FloatX4 a, FloatX4 b)
{
    return vrsqrtsq_f32(a, b);
}

#else
constexpr bool kNativeSteps = false;

// The architecture's estimate of 1/x for one value of any kind, as bits.
constexpr uint32_t reciprocal_estimate_bits(uint32_t x)
{
    const uint32_t sign = x & 0x80000000u;
    uint32_t fraction = x & 0x007FFFFFu;
    int32_t exponent = static_cast<int32_t>((x >> 23) & 0xFF);
    if (exponent == 0xFF) {
        return fraction != 0 ? x | 0x00400000u : sign;
    }
    if (exponent == 0) {
        if (fraction < 0x00200000u) {
            return sign | 0x7F800000u;
        }
        const int shift = fraction < 0x00400000u ? 2 : 1;
        fraction = (fraction << shift) & 0x007FFFFFu;
        exponent = 1 - shift;
    }
    const uint32_t a = 256 + (fraction >> 15);
    const uint32_t estimate = ((1u << 19) / (2 * a + 1) + 1) >> 1;
    const int32_t result = 253 - exponent;
    if (result <= 0) {  // below the normal range the leading one is written out
        return sign | ((estimate << 15) >> (1 - result));
    }
    return sign | (static_cast<uint32_t>(result) << 23) | ((estimate & 0xFF) << 15);
}

// The architecture's estimate of 1/√x for one value of any kind, as bits.
constexpr uint32_t reciprocal_root_estimate_bits(uint32_t x)
{
    uint32_t fraction = x & 0x007FFFFFu;
    int32_t exponent = static_cast<int32_t>((x >> 23) & 0xFF);
    if (exponent == 0xFF && fraction != 0) {
        return x | 0x00400000u;
    }
    if ((x & 0x7FFFFFFFu) == 0) {
        return x | 0x7F800000u;
    }
    if ((x & 0x80000000u) != 0) {
        return 0x7FC00000u;
    }
    if (exponent == 0xFF) {
        return 0;
    }
    if (exponent == 0) {
        const int shift = std::countl_zero(fraction) - 8;
        fraction = (fraction << shift) & 0x007FFFFFu;
        exponent = 1 - shift;
    }
    const bool even = (exponent & 1) == 0;
    const uint64_t a = even ? 2 * ((256 + (fraction >> 15)) | 1) : 2 * (128 + (fraction >> 16)) + 1;
    uint64_t b = 512;
    while (a * (b + 1) * (b + 1) < (1u << 28)) {
        b++;
    }
    const uint32_t estimate = static_cast<uint32_t>((b + 1) >> 1);
    return (static_cast<uint32_t>((380 - exponent) >> 1) << 23) | ((estimate & 0xFF) << 15);
}

// Puts right the lanes for which the vector formula does not hold. Zeros and
// infinities fill every silent frame and stay vector code.
template <uint32_t (*kRule)(uint32_t)>
inline IntX4 mended_estimate4(IntX4 estimate, IntX4 bits, IntX4 ordinary)
{
    const IntX4 infinite = bits == 0x7F800000;
    const IntX4 zero = bits == 0;
    estimate = (estimate & ~(infinite | zero)) | (zero & 0x7F800000);
    if (_mm_movemask_ps(floats4(ordinary | infinite | zero)) != 0xF) [[unlikely]] {
        for (int i = 0; i < 4; i++) {
            estimate[i] = static_cast<int32_t>(kRule(static_cast<uint32_t>(bits[i])));
        }
    }
    return estimate;
}

// Both estimates are the rounded 8-bit fractions of 1/m and 1/√m, where m is x
// cut to 8 (7) bits and a half, in [1, 2) ([1, 4)). No such value lies nearer
// than 2^−17 to a rounding boundary, so a float of 22 good bits rounds right.

inline FloatX4 reciprocal_estimate4(FloatX4 x)
{
    const IntX4 magnitude = bits4(x) & 0x7FFFFFFF;
    const FloatX4 m = floats4((magnitude & 0x007F8000) | 0x3F804000);
    IntX4 estimate = (bits4(1.0f / m) + 0x4000) & ~0x7FFF;
    estimate += 0x3F800000 - (magnitude & 0x7F800000);
    const IntX4 ordinary = (magnitude >= 0x00800000) & (magnitude < 0x7E800000);
    if (_mm_movemask_ps(floats4(ordinary)) != 0xF) {
        estimate = mended_estimate4<reciprocal_estimate_bits>(estimate, magnitude, ordinary);
    }
    return floats4(estimate | (bits4(x) & INT32_MIN));
}

inline FloatX4 reciprocal_root_estimate4(FloatX4 x)
{
    const IntX4 bits = bits4(x);
    const FloatX4 m = floats4((((bits & 0x00FF0000) ^ 0x00800000) | 0x8000) + 0x3F800000);
    const FloatX4 seed = _mm_rsqrt_ps(m);
    const FloatX4 root = seed * fnma4(seed * m * 0.5f, seed, splat4(1.5f));
    IntX4 estimate = (bits4(root) + 0x4000) & ~0x7FFF;
    estimate += ((0x40000000 - (bits & 0x7F800000)) >> 1) & ~0x007FFFFF;
    const IntX4 ordinary = (bits >= 0x00800000) & (bits < 0x7F800000);
    if (_mm_movemask_ps(floats4(ordinary)) != 0xF) {
        estimate = mended_estimate4<reciprocal_root_estimate_bits>(estimate, bits, ordinary);
    }
    return floats4(estimate);
}

// The steps take infinity times zero as a product of 0, or 1/0 and √0 would
// not be numbers.
inline FloatX4 zero_times_infinity(FloatX4 step, FloatX4 a, FloatX4 b, float value)
{
    return select4((step != step) & (a == a) & (b == b), splat4(value), step);
}

// 2 − a·b: the factor that refines a as an estimate of 1/b.
inline FloatX4 reciprocal_step4(FloatX4 a, FloatX4 b)
{
    return zero_times_infinity(fnma4(a, b, splat4(2.0f)), a, b, 2.0f);
}

// (3 − a·b)/2: the factor that refines y as an estimate of 1/√b, with a = y².
// The halving comes last and is exact; a product beyond 2^128 is no refinement.
inline FloatX4 reciprocal_root_step4(FloatX4 a, FloatX4 b)
{
    return zero_times_infinity(fnma4(a, b, splat4(3.0f)) * 0.5f, a, b, 1.5f);
}

#endif

// 1/x, with ±infinity for ±0. Two steps leave an error in the last bit only;
// some modules ask for a third. Without the processor's steps, the lanes of 0
// and infinity come out as no number, and their estimate is the result.
template <int kSteps = 2>
inline FloatX4 reciprocal4(FloatX4 x)
{
    const FloatX4 estimate = reciprocal_estimate4(x);
    FloatX4 y = estimate;
    for (int i = 0; i < kSteps; i++) {
        y *= kNativeSteps ? reciprocal_step4(x, y) : fnma4(x, y, splat4(2.0f));
    }
    return kNativeSteps ? y : select4(y == y, y, estimate);
}

// 1/√x, with infinity for 0.
template <int kSteps = 2>
inline FloatX4 reciprocal_root4(FloatX4 x)
{
    const FloatX4 estimate = reciprocal_root_estimate4(x);
    FloatX4 y = estimate;
    for (int i = 0; i < kSteps; i++) {
        y *= kNativeSteps ? reciprocal_root_step4(y * y, x) : fnma4(y * y, x, splat4(3.0f)) * 0.5f;
    }
    return kNativeSteps ? y : select4(y == y, y, estimate);
}

// √x as the reciprocal of 1/√x: the way that gives 0 for 0.
template <int kSteps = 2>
inline FloatX4 root4(FloatX4 x)
{
    return reciprocal4<kSteps>(reciprocal_root4<kSteps>(x));
}

inline FloatX4 divide4(FloatX4 a, FloatX4 b)
{
    return a * reciprocal4(b);
}
