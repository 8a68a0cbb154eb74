// Integer arithmetic that clamps instead of wrapping, for every fixed-point
// routine. Raw operators overflow, shift by too much or shift negative values;
// these never do, and give the same bits on every processor.
//
// A value in Qn is an integer v that stands for v / 2^n. Shift counts may be any
// int: a negative count shifts the other way. Right shifts round down.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <limits>
#include <type_traits>

#if defined(__aarch64__)
#include <arm_neon.h>
#endif

namespace fix {

constexpr int16_t kMax16 = std::numeric_limits<int16_t>::max();
constexpr int16_t kMin16 = std::numeric_limits<int16_t>::min();
constexpr int32_t kMax32 = std::numeric_limits<int32_t>::max();
constexpr int32_t kMin32 = std::numeric_limits<int32_t>::min();
constexpr int64_t kMax64 = std::numeric_limits<int64_t>::max();
constexpr int64_t kMin64 = std::numeric_limits<int64_t>::min();

constexpr int32_t kLargestSampleDbQ15 = 2959245;  // 20 log10(32768): what a level in dB re full scale counts from

// ---- Clamping ----

constexpr int16_t sat16(int64_t x)
{
    return static_cast<int16_t>(std::clamp<int64_t>(x, kMin16, kMax16));
}
constexpr int16_t sat16(int32_t x)
{
    return static_cast<int16_t>(std::clamp<int32_t>(x, kMin16, kMax16));
}
constexpr int32_t sat32(int64_t x)
{
    return static_cast<int32_t>(std::clamp<int64_t>(x, kMin32, kMax32));
}

// ---- Sums ----

// The sum's low 32 bits, for sums that are meant to wrap.
constexpr int32_t wrap_add32(int32_t a, int32_t b)
{
    return static_cast<int32_t>(static_cast<uint32_t>(a) + static_cast<uint32_t>(b));
}
constexpr int32_t wrap_sub32(int32_t a, int32_t b)
{
    return static_cast<int32_t>(static_cast<uint32_t>(a) - static_cast<uint32_t>(b));
}

constexpr int16_t add16(int16_t a, int16_t b)
{
    return sat16(int32_t{a} + b);
}
constexpr int16_t sub16(int16_t a, int16_t b)
{
    return sat16(int32_t{a} - b);
}
#if defined(__aarch64__) && __has_builtin(__builtin_elementwise_add_sat)
// Arm clamps a sum in the instruction that adds. clang uses it when told so, but not in constants.
constexpr int32_t add32(int32_t a, int32_t b)
{
    return std::is_constant_evaluated() ? sat32(int64_t{a} + b) : __builtin_elementwise_add_sat(a, b);
}
constexpr int32_t sub32(int32_t a, int32_t b)
{
    return std::is_constant_evaluated() ? sat32(int64_t{a} - b) : __builtin_elementwise_sub_sat(a, b);
}
#else
// These two tell an overflow by the signs: vector code then stays in lanes of 32 bits.
constexpr int32_t add32(int32_t a, int32_t b)
{
    const int32_t sum = wrap_add32(a, b);
    return ((a ^ sum) & (b ^ sum)) < 0 ? (a >> 31) ^ kMax32 : sum;
}
constexpr int32_t sub32(int32_t a, int32_t b)
{
    const int32_t difference = wrap_sub32(a, b);
    return ((a ^ b) & (a ^ difference)) < 0 ? (a >> 31) ^ kMax32 : difference;
}
#endif
constexpr int64_t add64(int64_t a, int64_t b)
{
    int64_t sum = 0;
    return !__builtin_add_overflow(a, b, &sum) ? sum : a < 0 ? kMin64 : kMax64;
}
constexpr int64_t sub64(int64_t a, int64_t b)
{
    int64_t difference = 0;
    return !__builtin_sub_overflow(a, b, &difference) ? difference : a < 0 ? kMin64 : kMax64;
}
constexpr int16_t neg16(int16_t x)
{
    return sat16(-int32_t{x});
}
constexpr int32_t neg32(int32_t x)
{
    return x == kMin32 ? kMax32 : -x;
}
constexpr int16_t abs16(int16_t x)
{
    return x < 0 ? neg16(x) : x;
}
constexpr int32_t abs32(int32_t x)
{
    // Clamped first, so that a plain absolute value is left: loops become vector code.
    const int32_t has_opposite = std::max(x, -kMax32);
    return has_opposite < 0 ? -has_opposite : has_opposite;
}

// ---- Shifts ----

constexpr int32_t shl32(int32_t x, int count)
{
    if (count < 0) {
        return x >> (count > -31 ? -count : 31);
    }
    // From 32 places on every value but 0 is out of range, as it is at 32.
    return sat32(int64_t{x} << std::min(count, 32));
}
constexpr int32_t shr32(int32_t x, int count)
{
    return count >= 0 ? x >> std::min(count, 31) : shl32(x, count > -32 ? -count : 32);
}
constexpr int16_t shl16(int16_t x, int count)
{
    return sat16(shl32(x, count));
}
constexpr int16_t shr16(int16_t x, int count)
{
    return sat16(shr32(x, count));
}
constexpr int64_t shl64(int64_t x, int count)
{
    if (count < 0) {
        return x >> (count > -63 ? -count : 63);
    }
    const int64_t limit = x < 0 ? kMin64 : kMax64;
    if (count > 63) {
        return x == 0 ? 0 : limit;
    }
    const auto shifted = static_cast<int64_t>(static_cast<uint64_t>(x) << count);
    return (shifted >> count) == x ? shifted : limit;
}
constexpr int64_t shr64(int64_t x, int count)
{
    return count >= 0 ? x >> std::min(count, 63) : shl64(x, count > -64 ? -count : 64);
}

// ---- Norms: how far a value can be shifted left ----
//
// Zero has no norm; callers rely on three different answers.

// 31 for 0 and -1.
constexpr int headroom32(int32_t x)
{
    return std::countl_zero(static_cast<uint32_t>(x < 0 ? ~x : x)) - 1;
}
// 63 for 0 and -1.
constexpr int headroom64(int64_t x)
{
    return std::countl_zero(static_cast<uint64_t>(x < 0 ? ~x : x)) - 1;
}
// 0 for 0, 31 for -1.
constexpr int norm32(int32_t x)
{
    return x == 0 ? 0 : headroom32(x);
}

// ---- Products ----

// 2ab. Only the square of the most negative value has to be clamped.
constexpr int32_t mul2_16(int16_t a, int16_t b)
{
    return sat32(int64_t{2} * a * b);
}
constexpr int64_t mul2_32(int32_t a, int32_t b)
{
    const int64_t product = int64_t{a} * b;
    return product == int64_t{1} << 62 ? kMax64 : 2 * product;
}

// The upper half of a 64-bit value, rounded down or to the nearest (halves up).
constexpr int32_t high32(int64_t x)
{
    return static_cast<int32_t>(x >> 32);
}
constexpr int32_t round_high32(int64_t x)
{
    return high32(add64(x, int64_t{1} << 31));
}

// Q31 by Q31 gives Q31: ab / 2^31. Only -1 times -1 has to be clamped.
constexpr int32_t mul_q31(int32_t a, int32_t b)
{
    return static_cast<int32_t>(std::min<int64_t>((int64_t{a} * b) >> 31, kMax32));
}
constexpr int32_t mul_round_q31(int32_t a, int32_t b)
{
    return static_cast<int32_t>(std::min<int64_t>((int64_t{a} * b + (1 << 30)) >> 31, kMax32));
}
// Q15 by Q15 gives Q15: ab / 2^15, clamped.
constexpr int16_t mul_q15(int16_t a, int16_t b)
{
    return sat16((int32_t{a} * b) >> 15);
}
constexpr int16_t mul_round_q15(int16_t a, int16_t b)
{
    return sat16((int32_t{a} * b + 0x4000) >> 15);
}

// The low 32 bits of ab >> q; no rounding, no clamping.
constexpr int32_t mul_shift(int32_t a, int32_t b, int q)
{
    const int64_t product = int64_t{a} * b;
    if (q < 0) {
        return q > -32 ? static_cast<int32_t>(static_cast<uint64_t>(product) << -q) : 0;
    }
    return static_cast<int32_t>(product >> std::min(q, 63));
}

// ---- From float: towards zero, clamped, 0 for NaN ----
//
// On Arm the processor's own conversion does just that.

#if defined(__aarch64__)
inline int32_t to_int32(float x)
{
    // Not the intrinsic: g++ takes that for a bare cast, and folds it with a following
    // conversion to float as if nothing were out of range.
    int32_t result;
    asm("fcvtzs %w0, %s1" : "=r"(result) : "w"(x));
    return result;
}
inline int16_t to_int16(float x)
{
    return sat16(to_int32(x));
}
#else
inline int32_t to_int32(float x)
{
    constexpr float kTwo31 = 2147483648.0f;
    constexpr float kBelowTwo31 = 2147483520.0f;
    const float in_range = std::min(std::max(x == x ? x : 0.0f, -kTwo31), kBelowTwo31);
    return x >= kTwo31 ? kMax32 : static_cast<int32_t>(in_range);
}
inline int16_t to_int16(float x)
{
    return static_cast<int16_t>(static_cast<int32_t>(std::min(std::max(x == x ? x : 0.0f, -32768.0f), 32767.0f)));
}
#endif

}  // namespace fix
