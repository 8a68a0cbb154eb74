// Division, square roots and the magnitude of complex values.
#include "algo/common/alias.h"
#include "algo/common/fixed/fixblocks.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"

using namespace fix;

namespace {

// Below, a loop has one long product at most: joined, they would be of 64 bits by 64, for
// which there is no vector code.

// norm32 of a value that is not negative, read off a float's exponent: not every vector unit
// counts zeros. Without the bit below the highest, the conversion can't round up.
int32_t norm_by_float(int32_t x)
{
    constexpr int32_t kExponentOfTwo30 = 127 + 30;
    const int32_t exponent = std::bit_cast<int32_t>(static_cast<float>(x & ~(x >> 1))) >> 23;
    return x == 0 ? 0 : kExponentOfTwo30 - exponent;
}

// One of recip_q30's Newton steps.
template <int kDroppedBits>
void refine_recips(const uint32_t* mantissas, int32_t n, uint32_t* x_q30)
{
    int32_t errors[kBlockValues];
    for (int32_t i = 0; i < n; ++i) {
        errors[i] = static_cast<int32_t>((uint64_t{mantissas[i]} * x_q30[i]) >> kDroppedBits);
    }
    for (int32_t i = 0; i < n; ++i) {
        const auto product = static_cast<uint64_t>(int64_t{errors[i]} * static_cast<int32_t>(x_q30[i]));
        const int32_t step = static_cast<int32_t>(product >> 32) >> (29 - kDroppedBits);
        x_q30[i] = std::min<uint32_t>(x_q30[i] - static_cast<uint32_t>(step), kMax32);
    }
}

// Nearly all callers divide by magnitudes. No divisor is negative, and q is 0...31.
void divide_block(const int32_t* num, const int32_t* den, int q, int32_t n, int32_t* quotients)
{
    Recips recips;
    make_recips(den, n, recips);
    uint32_t sizes[kBlockValues];
    for (int32_t i = 0; i < n; ++i) {
        sizes[i] = static_cast<uint32_t>(abs32(num[i]));
    }
    for (int32_t i = 0; i < n; ++i) {
        // The product's two words, shifted right by 0...61.
        const auto upper = static_cast<uint32_t>((uint64_t{sizes[i]} * recips.value_q30[i]) >> 32);
        const uint32_t lower = sizes[i] * recips.value_q30[i];
        const int32_t shift = 61 - q - recips.shift[i];
        const int32_t within = shift & 31;
        const uint32_t high = upper >> within;
        const uint32_t low = (upper << 1 << (31 - within)) | (lower >> within);
        const uint32_t size = shift >= 32 ? high : high != 0 ? kMax32 : std::min<uint32_t>(low, kMax32);
        quotients[i] = num[i] < 0 ? -static_cast<int32_t>(size) : static_cast<int32_t>(size);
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
    for (int32_t at = 0; at < paired; at += kBlockValues) {
        const int32_t count = std::min(paired - at, kBlockValues);
        int32_t signs = 0;
        for (int32_t i = 0; i < count; ++i) {
            signs |= den[at + i];
        }
        int32_t quotients[kBlockValues];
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

// A magnitude of 32 whole bits and 15 more.
struct Amplitude {
    uint32_t whole;
    uint32_t fraction_q15;
};

// Three planes over the ratio of the two parts stand in for the root. The parts are cut in two,
// so that 32 bits hold every product.
inline Amplitude quick_amplitude(const int32_t* z)
{
    const auto re = static_cast<uint32_t>(abs32(z[0]));
    const auto im = static_cast<uint32_t>(abs32(z[1]));
    const uint32_t larger = std::max(re, im);
    const uint32_t smaller = std::min(re, im);
    // Sums, not branches: which plane comes next can't be predicted.
    const uint32_t below_half = larger >> 1 > smaller ? ~0u : 0u;
    const uint32_t below_quarter = larger >> 2 > smaller ? ~0u : 0u;
    const uint32_t larger_weight = 26951 + (below_half & (30879 - 26951)) + (below_quarter & (32584 - 30879));
    const uint32_t smaller_weight = 18927 - (below_half & (18927 - 11072)) - (below_quarter & (11072 - 4249));
    const uint32_t lower_q15 = larger_weight * (larger & 0x7FFF) + smaller_weight * (smaller & 0x7FFF);
    return {larger_weight * (larger >> 15) + smaller_weight * (smaller >> 15) + (lower_q15 >> 15), lower_q15 & 0x7FFF};
}

}  // namespace

void fix::make_recips(const int32_t* den, int32_t n, Recips& recips)
{
    uint32_t mantissas[kBlockValues];
    for (int32_t i = 0; i < n; ++i) {
        recips.shift[i] = norm_by_float(den[i]);
        mantissas[i] = static_cast<uint32_t>(den[i]) << recips.shift[i];
    }
    for (int32_t i = 0; i < n; ++i) {
        recips.value_q30[i] = static_cast<uint32_t>(G_AUDIO_COMMON_TAB_INVQ30[(mantissas[i] >> 23) & 127]);
    }
    refine_recips<23>(mantissas, n, recips.value_q30);
    refine_recips<24>(mantissas, n, recips.value_q30);
}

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
    if (q > 15 || q < -31) {
        for (size_t i = 0; i < n; ++i) {
            const auto [whole, fraction_q15] = quick_amplitude(z + 2 * i);
            out[i] = sat32(shl64(int64_t{whole} << 15 | fraction_q15, sub32(q, 15)));
        }
        return;
    }
    const int left = std::max(q, 0);
    const int right = std::max(-q, 0);
    const uint32_t most = kMax32 >> left;
    for (size_t i = 0; i < n; ++i) {
        const auto [whole, fraction_q15] = quick_amplitude(z + 2 * i);
        const uint32_t kept = whole >> right;
        out[i] = kept > most ? kMax32 : static_cast<int32_t>(kept << left | fraction_q15 >> (15 - left));
    }
}
