// Powers of 2, 10 and e of fixed-point values. Four methods, from a parabola to a
// rational function, each with its own callers and its own errors.
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"

using namespace fix;

// f is a fraction in Q15 and the result is in Q14: 16384, a half, gives 23169, where 16384 times
// the root of 2 is 23170.
int16_t AudioCommonExp2s(int16_t f)
{
    return exp2_parabola_q14(f);
}

int32_t AudioCommonLexp10i(int32_t x)
{
    return exp10_q15(x);
}

namespace {

// 2^(x / 2^11) in Q15
inline int32_t exp2_q11(int16_t x)
{
    // The shift rounds down and the mask keeps what is left, so the fraction is never negative.
    // For x = -1024 the octave is -1 and f_q14 is 8192, a half.
    const int octave = x >> 11;
    const auto f_q14 = static_cast<int16_t>((x & 0x7FF) << 3);
    const auto mul_q14 = [](int32_t a, int32_t b) { return sat16((a * b) >> 14); };
    // 1 + 0.69318 f + 0.22742 f^2 + 0.07947 f^3
    const int16_t cubic = add16(3726, mul_q14(1302, f_q14));
    const int16_t quadratic = add16(11357, mul_q14(f_q14, cubic));
    // The largest f_q14, 16376, gives 32757 here, so the power stays below 2.0 (32768) and no sum
    // is clamped.
    const int16_t power_q14 = add16(16384, mul_q14(f_q14, quadratic));
    // The extra place takes Q14 to Q15. For x = 1024, f_q14 = 8192 leads to 4377, 13545 and 23156,
    // and one place to the left gives 46312.
    return shl32(power_q14, octave + 1);
}

// e^(x / 2^11) in Q15
inline int32_t exp_q11(int16_t x)
{
    // Above this e^(x / 2^11) reaches 2^16, which Q15 can't hold in 32 bits; below its negative
    // the result is less than one half and rounds down to 0.
    constexpr int16_t kLargest = 22712;  // 16 ln 2
    if (x > kLargest) {
        return kMax32;
    }
    if (x < -kLargest) {
        return 0;
    }
    constexpr int32_t kLog2OfEQ14 = 23637;
    // Q14 times Q11, shifted by 14, stays in Q11. At the limit 22712 the exponent is 32766, just
    // inside 16 bits.
    return exp2_q11(sat16((kLog2OfEQ14 * x) >> 14));
}

}  // namespace

int32_t AudioCommonFnExp2(int16_t x)
{
    return exp2_q11(x);
}

int32_t AudioCommonFnExp(int16_t x)
{
    return exp_q11(x);
}

void AudioCommonVecFnExp(const int16_t* x, int16_t n, int32_t* out, int16_t q_out)
{
    for (int32_t i = 0; i < n; ++i) {
        // exp_q11 answers in Q15, so the shift only changes the format: 88996 becomes 5562 for
        // q_out = 11.
        out[i] = shl32(exp_q11(x[i]), q_out - 15);
    }
}

// 10^v = e^y with y = v ln 10 = n ln 2 + r, and e^r = 1 + 2r / (P(r^2) - r).
int32_t AudioCommonExp10(int32_t x, int32_t q)
{
    // The constants are stored in Q28 and shifted down by 28 - q, so q must not pass 28.
    q = std::clamp(q, 0, 28);
    const int32_t one = 1 << q;
    if (x == 0) {
        return one;
    }
    const auto constant = [q](int32_t value_q28) { return value_q28 >> (28 - q); };
    const auto mul = [q](int32_t a, int32_t b) { return mul_shift(a, b, q); };

    const int32_t y = mul(x, constant(618095479));               // ln 10
    const int32_t octaves = mul(abs32(y), constant(387270501));  // log2 e
    // Adding a half rounds to the nearest whole octave, in 64 bits because octaves may be near the
    // 32-bit limit. For x = 4096 in Q12, y is 9431 and octaves 13605, so n = 3.
    const auto whole = static_cast<int32_t>((int64_t{octaves} + (one >> 1)) >> q);
    const int32_t n = y < 0 ? -whole : whole;
    // n is a plain integer, hence the shift by 0. In the same example r = 9431 - 3 * 2839 = 914.
    const int32_t r = wrap_sub32(y, mul_shift(n, constant(186065279), 0));  // ln 2
    const int32_t z = mul(r, r);
    // 2 + z / 6 - z^2 / 360 + z^3 / 21600
    const int32_t inner = wrap_add32(constant(-745654), mul(z, constant(12428)));
    const int32_t p = wrap_add32(2 * one, mul(z, wrap_add32(constant(44739243), mul(z, inner))));
    const int32_t power = wrap_add32(one, divide_q(wrap_add32(r, r), wrap_sub32(p, r), q));
    // With r = 914 the power is 5120, or 1.25 in Q12, and 8 times that is 40960, ten. A negative n
    // shifts one to the right, down to 0 when n < -q.
    return mul(shl32(one, n), power);
}

int32_t AudioCommonExp10W32(int32_t x)
{
    constexpr int32_t kLog2Of10Q29 = 1783446566;
    // Q25 times Q29 is Q54; three more places make it Q57, whose upper word is Q25 again.
    // Exponents beyond 64 octaves are clamped by shl64 and round_high32.
    const int32_t log2_q25 = round_high32(shl64(int64_t{x} * kLog2Of10Q29, 3));
    // The whole octaves become a shift, and the 14 takes Q29 to Q15.
    return shl32(exp2_fraction_q29(log2_q25), (log2_q25 >> 25) - 14);
}

void AudioCommonVecExpoQs(int32_t* out, const int64_t* x, int32_t n, int16_t q_out)
{
    for (int32_t i = 0; i < n; ++i) {
        // The cast keeps the low word of the slot. Its argument is in Q16: 65536 stands for 1.
        const int32_t log2_q25 = log2_of_exp_q25(static_cast<int32_t>(x[i]));
        out[i] = shl32(exp2_fraction_q29(log2_q25), (log2_q25 >> 25) - 14 + q_out - 15);
    }
}
