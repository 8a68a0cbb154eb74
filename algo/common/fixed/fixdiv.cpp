// Division, square roots and the magnitude of complex values.
#include "algo/common/alias.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"

using namespace fix;

namespace {

constexpr int32_t kDivisionBlock = 64;

// One of recip_q30's steps, in products and shifts that vector units have.
uint32_t refine_recip(uint32_t m, uint32_t x_q30, int dropped_bits)
{
    const auto error = static_cast<int32_t>((uint64_t{m} * x_q30) >> dropped_bits);
    const auto product = static_cast<uint64_t>(int64_t{error} * static_cast<int32_t>(x_q30));
    const int32_t step = static_cast<int32_t>(product >> 32) >> (29 - dropped_bits);
    return std::min<uint32_t>(x_q30 - static_cast<uint32_t>(step), kMax32);
}

// Nearly all callers divide by magnitudes: the same bits, with all but the norms and the
// look-ups in a loop that becomes vector code. No divisor is negative, and q is 0...31.
void divide_block(const int32_t* num, const int32_t* den, int q, int32_t n, int32_t* quotients)
{
    uint32_t mantissas[kDivisionBlock];
    uint32_t seeds_q30[kDivisionBlock];
    uint32_t shifts[kDivisionBlock];
    for (int32_t i = 0; i < n; ++i) {
        const int norm = norm32(den[i]);
        mantissas[i] = static_cast<uint32_t>(den[i]) << norm;
        seeds_q30[i] = static_cast<uint32_t>(G_AUDIO_COMMON_TAB_INVQ30[(mantissas[i] >> 23) & 127]);
        shifts[i] = static_cast<uint32_t>(61 - q - norm);
    }
    for (int32_t i = 0; i < n; ++i) {
        const uint32_t recip = refine_recip(mantissas[i], refine_recip(mantissas[i], seeds_q30[i], 23), 24);
        const uint64_t product = (uint64_t{static_cast<uint32_t>(abs32(num[i]))} * recip) >> uint64_t{shifts[i]};
        const auto magnitude = static_cast<int32_t>(std::min<int64_t>(static_cast<int64_t>(product), kMax32));
        quotients[i] = num[i] < 0 ? -magnitude : magnitude;
    }
}

int32_t divide_element(int32_t num, int32_t den, int q)
{
    const Recip recip = make_recip(den);
    const int32_t magnitude = high32(shl64(mul2_32(abs32(num), recip.value_q30), q - 30 + recip.shift));
    return (num < 0) != recip.negative ? -magnitude : magnitude;
}

// The vector forms of a quotient of two vectors take their elements in pairs and
// keep the whole product until the last shift; a single last element goes the
// way of the scalar division. The two may differ in the last digit.
template <typename Out, typename Clamp>
void divide_vectors(const int32_t* num, const int32_t* den, int q, int32_t n, Out* out, Clamp clamp)
{
    const int32_t paired = std::max(n, 0) & ~1;
    for (int32_t at = 0; at < paired; at += kDivisionBlock) {
        const int32_t count = std::min(paired - at, kDivisionBlock);
        int32_t signs = 0;
        for (int32_t i = 0; i < count; ++i) {
            signs |= den[at + i];
        }
        int32_t quotients[kDivisionBlock];
        if (signs >= 0 && q >= 0 && q <= 31) {
            divide_block(num + at, den + at, q, count, quotients);
        } else {
            for (int32_t i = 0; i < count; ++i) {
                quotients[i] = divide_element(num[at + i], den[at + i], q);
            }
        }
        std::transform(quotients, quotients + count, out + at, clamp);
    }
    if (paired < n) {
        out[paired] = clamp(divide_q(num[paired], den[paired], q));
    }
}

}  // namespace

int32_t AudioCommonLdivideQ(int32_t num, int32_t den, int16_t q)
{
    return divide_q(num, den, q);
}

void AudioCommonVecvec2iLdivideQ(const int32_t* num, const int32_t* den, int16_t q, int32_t n, int32_t* out)
{
    divide_vectors(num, den, q, n, out, [](int32_t x) { return x; });
}

void AudioCommonVecvec2sLdivideQ(const int32_t* num, const int32_t* den, int16_t q, int32_t n, int16_t* out)
{
    divide_vectors(num, den, q, n, out, [](int32_t x) { return sat16(x); });
}

void AudioCommonVecscl2iLdivideQ(const int32_t* num, int32_t den, int16_t q, int32_t n, int32_t* out)
{
    const Recip recip = make_recip(den);
    for (int32_t i = 0; i < n; ++i) {
        out[i] = divide_by(num[i], norm32(num[i]) - 1, recip, q);
    }
}

void AudioCommonSclvec2iLdivideQ(int32_t num, const int32_t* den, int16_t q, int32_t n, int32_t* out)
{
    const int headroom = norm32(num) - 1;
    for (int32_t i = 0; i < n; ++i) {
        const bool last_single = i == n - 1 && n % 2 != 0;
        out[i] = divide_by(num, last_single ? headroom + 1 : headroom, make_recip(den[i]), q);
    }
}

int32_t AudioCommonDivide32(int32_t num, int32_t den, int32_t* mantissa)
{
    if (den == 0) {
        *mantissa = 0;
        return 0;
    }
    const int32_t a = abs32(num);
    const int32_t b = abs32(den);
    const int a_norm = norm32(a);
    const int b_norm = norm32(b);
    const int32_t divisor_q31 = b << b_norm;

    // 1 / (2 divisor) by a straight line in each 1/256, then one Newton step.
    const int32_t offset_q15 = (divisor_q31 >> 16) - 16384;
    const RecipEntry& entry = G_AUDIO_COMMON_RECIP_TABLE[offset_q15 >> 7];
    const int32_t between_q15 = 2 * (offset_q15 & 127);
    const int32_t seed_q15 = entry.value_q15 - ((entry.slope_q15 * between_q15 + 0x4000) >> 15);
    int32_t recip_q31 = seed_q15 * 65536;
    const int32_t error_q31 = shl32(mul_round_q31(divisor_q31, recip_q31 >> 1) - (1 << 29), 2);
    recip_q31 = sub32(recip_q31, mul_round_q31(recip_q31, error_q31));

    const int32_t quotient_q31 = mul_round_q31(recip_q31, a << a_norm);
    const int quotient_norm = norm32(quotient_q31);
    const int32_t magnitude = quotient_q31 << quotient_norm;
    *mantissa = (num < 0) != (den < 0) ? -magnitude : magnitude;
    return b_norm - a_norm - quotient_norm + 1;
}
TALKWELL_ALIAS(AudioDivide32, AudioCommonDivide32);

int32_t AudioCommonSqrti32(int32_t x, int16_t /*ignored*/)
{
    return sqrt32_q16(x);
}

void AudioCommonVecSqrti32(const int32_t* x, int32_t /*ignored*/, int16_t shift_right, int32_t n, int32_t* out)
{
    for (int32_t i = 0; i < n; ++i) {
        out[i] = shr32(sqrt32_q16(x[i]), shift_right);
    }
}

int32_t AudioCommonSqrti64(int64_t x)
{
    return sqrt64(x);
}

void AudioCommonVecSqrti64(const int64_t* x, int32_t n, int16_t shift_left, int32_t* out)
{
    for (int32_t i = 0; i < n; ++i) {
        out[i] = shl32(sqrt64(x[i]), shift_left);
    }
}

void AudioCommonQuickAmplitude(const int32_t* z, uint32_t n, int32_t q, int32_t* out)
{
    for (uint32_t i = 0; i < n; ++i) {
        const int32_t re = abs32(z[2 * size_t{i}]);
        const int32_t im = abs32(z[2 * size_t{i} + 1]);
        const int32_t larger = std::max(re, im);
        const int32_t smaller = std::min(re, im);
        // Three planes (Q15) over the ratio of the two parts stand in for the root.
        int32_t larger_weight = 26951;
        int32_t smaller_weight = 18927;
        if (larger >> 2 > smaller) {
            larger_weight = 32584;
            smaller_weight = 4249;
        } else if (larger >> 1 > smaller) {
            larger_weight = 30879;
            smaller_weight = 11072;
        }
        const int64_t sum_q16 = 2 * (int64_t{larger_weight} * larger + int64_t{smaller_weight} * smaller);
        out[i] = high32(shl64(sum_q16, add32(q, 16)));
    }
}
