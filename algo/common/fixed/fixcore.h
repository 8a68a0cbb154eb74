// The cores behind the fixed-point divisions, roots, logarithms and
// exponentials, inline for hot loops. Each is a table and one or two correcting
// steps; their errors are part of the behaviour.
#pragma once

#include "algo/common/fixed/fixmath.h"
#include "algo/common/fixed/fixtables.h"

namespace fix {

constexpr int32_t kHalfRootQ31 = 1518500250;  // 1 / sqrt(2)

// ---- Division ----

// 2^61 / m for a normalised m (2^30 <= m < 2^31): the reciprocal of m / 2^31 in
// Q30. A seed good to eight bits, then two Newton steps.
inline int32_t recip_q30(int32_t m)
{
    int64_t x = G_AUDIO_COMMON_TAB_INVQ30[(m >> 23) & 127];
    // The upper bits that the casts drop belong to the 1 in m x - 1.
    const auto error1_q38 = static_cast<int32_t>((m * x) >> 23);
    x -= (error1_q38 * x) >> 38;
    const auto error2_q37 = static_cast<int32_t>((m * x) >> 24);
    x -= (error2_q37 * x) >> 37;
    // Only the reciprocal of 2^30 itself doesn't fit.
    return static_cast<int32_t>(std::min<uint32_t>(static_cast<uint32_t>(x), kMax32));
}

// A divisor, ready to be multiplied with. Zero counts as 2^-1 with no shift.
struct Recip {
    int32_t value_q30;
    int shift;  // norm of the divisor
    bool negative;
};

inline Recip make_recip(int32_t den)
{
    const int shift = norm32(den);
    return {recip_q30(abs32(shl32(den, shift))), shift, den < 0};
}

// num * 2^q / den with num shifted left by `headroom` first, so that the product
// keeps its bits. `headroom` is the norm of num, or one less.
inline int32_t divide_by(int32_t num, int headroom, const Recip& den, int q)
{
    const int32_t quotient_q30 = mul_q31(abs32(shl32(num, headroom)), den.value_q30);
    return shl32((num < 0) != den.negative ? -quotient_q30 : quotient_q30, q - headroom + den.shift - 30);
}

inline int32_t divide_q(int32_t num, int32_t den, int q)
{
    return divide_by(num, norm32(num), make_recip(den), q);
}

// ---- Roots ----

// Root of m / 2^31 in Q31, for m from 2^29; `rest` is what the table's square lacks.
inline int32_t refine_root(const SqrtEntry& entry, int32_t rest)
{
    return static_cast<int32_t>(
        std::min<int64_t>(entry.root_q31 + ((int64_t{entry.half_recip_q31} * rest) >> 31), kMax32));
}

// sqrt(x) * 2^16, clamped; 0 for x <= 0.
inline int32_t sqrt32_q16(int32_t x)
{
    if (x <= 0) {
        return 0;
    }
    const int half_norm = norm32(x) / 2;
    const int32_t m = x << (2 * half_norm);
    const SqrtEntry& entry = G_AUDIO_COMMON_SQRT_32_TAB[m >> 24];
    const int32_t root = refine_root(entry, m - mul_q31(entry.root_q31, entry.root_q31));
    return high32(shl64(mul2_32(root >> half_norm, kHalfRootQ31), 1));
}

// sqrt(x), rounded; 0 for x <= 0. Coarse for small x: sqrt(4) is 1.
inline int32_t sqrt64(int64_t x)
{
    if (x <= 0) {
        return 0;
    }
    const int half_norm = headroom64(x) / 2;
    const int64_t m = x << (2 * half_norm);
    const SqrtEntry& entry = G_AUDIO_COMMON_SQRT_32_TAB[m >> 56];
    const int64_t root = refine_root(entry, high32(m - 2 * int64_t{entry.root_q31} * entry.root_q31));
    // The root of x / 2 is rounded to an integer before it is multiplied by sqrt(2).
    const int64_t half_root = (((2 * root) >> half_norm) + 1) >> 1;
    return static_cast<int32_t>(std::min<int64_t>((half_root * kHalfRootQ31 + (1 << 29)) >> 30, kMax32));
}

// ---- Logarithms ----

struct Log2 {
    int32_t exponent;  // 0 ... 30
    int32_t fraction_q31;

    int32_t q15() const { return exponent * 32768 + (fraction_q31 >> 16); }
};

// log2(m) for a mantissa 1 <= m < 2 in Q30: 32 straight lines, good to about 2 * 10^-4.
inline int32_t log2_coarse_q31(int32_t m_q30)
{
    const int i = (m_q30 >> 25) - 32;
    const int32_t between_q15 = (m_q30 >> 10) & 0x7FFF;
    const int32_t value = G_AUDIO_COMMON_WNR_LOG2_TABLE[i];
    const int32_t step = G_AUDIO_COMMON_WNR_LOG2_TABLE[i + 1] - value;
    return value * 65536 + 2 * step * between_q15;
}

// The same for any x > 0.
inline Log2 log2_coarse(int32_t x)
{
    const int norm = norm32(x);
    return {30 - norm, log2_coarse_q31(x << norm)};
}

// log2(m) - 1 in Q63 for a mantissa 1 <= m < 2 in Q30: 128 straight lines through
// the middle of each interval, good to about 10^-5.
inline int64_t log2_fine_q63(int32_t m_q30)
{
    const int32_t u = m_q30 - (1 << 30);
    const Log2Entry& entry = G_AUDIO_COMMON_LOG2_TABLE[u >> 23];
    const int32_t from_middle = ((u & 0x7FFFFF) << 2) - (1 << 24);
    return int64_t{entry.value_q31} * (int64_t{1} << 32) + 2 * int64_t{entry.slope_q30} * from_middle;
}

// The same, rounded to Q25.
inline int32_t log2_fine_q25(int32_t m_q30)
{
    return static_cast<int32_t>(((log2_fine_q63(m_q30) >> 37) + 1) >> 1);
}

// log2(x / 2^15) in Q25, for x > 0.
inline int32_t log2_q25(int32_t x)
{
    const int norm = norm32(x);
    return log2_fine_q25(x << norm) + (16 - norm) * (1 << 25);
}

// ---- Exponentials ----

// log2(e^x) in Q25 for |x| < 64 in Q16: of other values the low 23 bits count.
inline int32_t log2_of_exp_q25(int32_t x_q16)
{
    constexpr int32_t kLog2OfEQ30 = 1549082005;
    const auto x_q25 = static_cast<int32_t>(static_cast<uint32_t>(x_q16) << 9);
    return sat32((int64_t{x_q25} * kLog2OfEQ30 + (1 << 29)) >> 30);
}

// 2^x for the fraction of x in Q25; the whole part is the caller's shift.
inline int64_t exp2_fraction_q60(int32_t x_q25)
{
    const int32_t from_middle = ((x_q25 & 0xFFFFF) << 6) - (1 << 25);
    constexpr int32_t kHalfLn2Q31 = 744261115;
    const auto correction_q30 =
        (1 << 30) + static_cast<int32_t>((int64_t{from_middle} * kHalfLn2Q31 + (1 << 30)) >> 31);
    return int64_t{G_AUDIO_COMMON_POW2_TAB[(x_q25 >> 20) & 31]} * correction_q30;
}
inline int32_t exp2_fraction_q29(int32_t x_q25)
{
    return static_cast<int32_t>((exp2_fraction_q60(x_q25) + (1 << 30)) >> 31);
}

// 2^(f / 2^15) as 1.00366 + 0.6496 f + 0.3427 f^2: 0 gives a little more than 1.
inline int16_t exp2_parabola_q14(int16_t f)
{
    const int32_t square_q15 = std::min((f * f + 16384) >> 15, 32767);
    const int32_t power_q30 = 16444 * 65536 + 21286 * f + 11230 * square_q15;
    return static_cast<int16_t>(add32(power_q30, 32768) >> 16);
}

// 10^(x / 2^15): a parabola for the octave's part, then whole octaves and decades.
inline int32_t exp10_q15(int32_t x_q15)
{
    constexpr int32_t kLargest = 157826;  // 10^4.82 is the last power that fits
    if (x_q15 > kLargest) {
        return kMax32;
    }
    constexpr int32_t kQuarterLog2Of10Q16 = 54426;
    const int32_t octaves_q15 = (((x_q15 & 0x7FFF) * kQuarterLog2Of10Q16 + 32768) >> 16) * 4;
    const int32_t fraction_q14 = exp2_parabola_q14(static_cast<int16_t>(octaves_q15 & 0x7FFF));
    const int32_t power_q15 = fraction_q14 * 2 * (1 << (octaves_q15 >> 15));
    constexpr int32_t kDecades[] = {1, 10, 100, 1000, 10000};
    const int32_t decade = x_q15 >> 15;
    return decade > 0 ? sat32(int64_t{power_q15} * kDecades[decade]) : power_q15;
}

}  // namespace fix
