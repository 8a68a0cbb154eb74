// Division, square roots and the magnitude of complex values.
#include "algo/common/alias.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"

using namespace fix;

namespace {

// The vector forms of a quotient of two vectors take their elements in pairs and
// keep the whole product until the last shift; a single last element goes the
// way of the scalar division. The two may differ in the last digit.
template <typename Out, typename Clamp>
void divide_vectors(const int32_t* num, const int32_t* den, int q, int32_t n, Out* out, Clamp clamp)
{
    for (int32_t i = 0; i < n; ++i) {
        if (i == n - 1 && n % 2 != 0) {
            out[i] = clamp(divide_q(num[i], den[i], q));
            return;
        }
        // Nearly all callers divide magnitudes: the same bits without the signs and most of the clamps.
        if (num[i] >= 0 && den[i] > 0 && q >= 0 && q <= 31) {
            const int norm = headroom32(den[i]);
            out[i] = clamp(sat32((int64_t{num[i]} * recip_q30(den[i] << norm)) >> (61 - q - norm)));
            continue;
        }
        const Recip recip = make_recip(den[i]);
        const int64_t product = mul2_32(abs32(num[i]), recip.value_q30);
        const int32_t magnitude = high32(shl64(product, q - 30 + recip.shift));
        out[i] = clamp((num[i] < 0) != recip.negative ? -magnitude : magnitude);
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
