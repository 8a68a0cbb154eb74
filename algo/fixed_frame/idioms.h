// What every fixed-point module of the chain writes again and again: constants that
// show their value, rounding shifts, products of a word and a Q15 factor, bins, sums,
// one-pole smoothers and powers. All clamp; rounding is to the nearest, halves up.
#pragma once

#include <cstdint>

#include "algo/common/carver.h"
#include "algo/common/constmath.h"
#include "algo/common/fixed/fixmath.h"

namespace fix {

// ---- Constants, rounded to the nearest. 1.0 gives the largest value in Q15 and Q31. ----

consteval int32_t qn(double value, int fraction_bits)
{
    return sat32(constmath::round(value * static_cast<double>(int64_t{1} << fraction_bits)));
}
consteval int16_t q15(double value)
{
    return sat16(qn(value, 15));
}
consteval int32_t q31(double value)
{
    return qn(value, 31);
}
consteval int16_t db_q8(double db)
{
    return sat16(qn(db, 8));
}
consteval int32_t db_q10(double db)
{
    return qn(db, 10);
}
consteval int32_t db_q15(double db)
{
    return qn(db, 15);
}

constexpr int32_t kOneQ15 = 32768;  // exactly, for words that have the room

// ---- Rounding shifts; a count below 1 shifts left ----

constexpr int64_t shr_round64(int64_t x, int count)
{
    if (count < 1) {
        return shr64(x, count);
    }
    const int64_t halves = x >> std::min(count - 1, 63);
    return (halves >> 1) + (halves & 1);
}
constexpr int32_t shr_round32(int32_t x, int count)
{
    if (count < 1) {
        return shr32(x, count);
    }
    const int32_t halves = x >> std::min(count - 1, 31);
    return (halves >> 1) + (halves & 1);
}

// ---- A word times a factor in Q15, which may be 1.0 or more ----

constexpr int32_t scale_q15(int32_t x, int32_t factor_q15)
{
    return sat32((int64_t{x} * factor_q15) >> 15);
}
constexpr int32_t scale_round_q15(int32_t x, int32_t factor_q15)
{
    return sat32((int64_t{x} * factor_q15 + 0x4000) >> 15);
}

// The same for a factor with q fraction bits, rounded down.
constexpr int32_t scale_q(int32_t x, int32_t factor, int q)
{
    return sat32((int64_t{x} * factor) >> q);
}

// ---- Bins: two words, real and imaginary part ----

// `out` may be `in`.
constexpr void scale_bin_q15(const int32_t* in, int32_t gain_q15, int32_t* out)
{
    out[0] = scale_round_q15(in[0], gain_q15);
    out[1] = scale_round_q15(in[1], gain_q15);
}
// Nearly the magnitude.
constexpr int32_t larger_part(const int32_t* bin)
{
    return std::max(abs32(bin[0]), abs32(bin[1]));
}

// ---- Sums ----

// Of the words from `first` to before `end`.
constexpr int32_t sum32(const int32_t* x, int first, int end)
{
    int64_t sum = 0;
    for (int k = first; k < end; ++k) {
        sum += x[k];
    }
    return sat32(sum);
}

// ---- One-pole smoothers. The two forms round differently. ----

// fresh + keep * (old - fresh)
constexpr int32_t smooth_q15(int32_t old, int32_t fresh, int32_t keep_q15)
{
    return add32(fresh, scale_round_q15(sub32(old, fresh), keep_q15));
}
// alpha * a + (1 - alpha) * b
constexpr int32_t blend_q31(int32_t a, int32_t b, int32_t alpha_q31)
{
    return add32(mul_round_q31(a, alpha_q31), mul_round_q31(b, sub32(kMax32, alpha_q31)));
}

// ---- Powers ----

// re^2 + im^2
constexpr int64_t power64(int32_t re, int32_t im)
{
    const uint64_t sum = static_cast<uint64_t>(int64_t{re} * re) + static_cast<uint64_t>(int64_t{im} * im);
    return static_cast<int64_t>(std::min<uint64_t>(sum, kMax64));
}
// 2 (re^2 + im^2), as doubling products give it
constexpr int64_t power2_64(int32_t re, int32_t im)
{
    const int64_t power = power64(re, im);
    return power > kMax64 / 2 ? kMax64 : 2 * power;
}
// The sum of 2 x^2 over n values.
constexpr int64_t energy2_64(const int32_t* x, int32_t n)
{
    // Halves are summed apart: neither can overflow, and the loop becomes vector code.
    uint64_t upper = 0;
    uint64_t lower = 0;
    for (int32_t i = 0; i < n; ++i) {
        const auto square = static_cast<uint64_t>(int64_t{x[i]} * x[i]);
        upper += square >> 32;
        lower += square & 0xFFFFFFFF;
    }
    upper += lower >> 32;
    return upper >= uint64_t{1} << 30 ? kMax64 : static_cast<int64_t>(2 * (upper << 32 | (lower & 0xFFFFFFFF)));
}

// ---- Work memory ----

// The first multiple of 8 in a work area whose size is not handed over.
template <typename T>
T* aligned_work(void* work)
{
    return reinterpret_cast<T*>(static_cast<uint8_t*>(work) + padding_to_8(work));
}

}  // namespace fix
