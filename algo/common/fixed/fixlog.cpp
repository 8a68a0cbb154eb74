// Logarithms and levels of fixed-point values.
#include "algo/common/alias.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"

using namespace fix;

namespace {

constexpr int32_t kLn2Q31 = 22713 * 65536;  // rounded to 15 bits

// log2(x) in Q15, 0 for x <= 0.
int32_t log2_q15(int32_t x)
{
    // Zero and negative values give the same 0 as x = 1, so callers of this function can't tell
    // them apart.
    return x > 0 ? log2_coarse(x).q15() : 0;
}

// 10 log10(2^x) in Q15: x times 3.0103 in Q13.
int32_t power_db_q15(int32_t log2_q15_value)
{
    // For x = 32768 the log2 is 491520, which gives 1479600. That is 23 short of kDb32768Q15, so
    // AudioCommon10log10 returns -23 there and not 0.
    return sat32((int64_t{log2_q15_value} * 24660) >> 13);
}

// Subtracting one of these turns the logarithm of the raw integer into that of a Q15 value, where
// 32768 stands for 1.
constexpr int32_t kLn32768Q15 = 340695;
constexpr int32_t kDb32768Q15 = 1479623;  // 10 log10(32768)

}  // namespace

int32_t AudioCommonLog2(int32_t x)
{
    return log2_q15(x);
}

int32_t AudioCommonLog(int32_t x)
{
    const int32_t ln = mul_round_q31(log2_q15(x), kLn2Q31);
    // ln is 0 for x <= 0 and for x = 1. All of these return 0, the same answer as full scale,
    // 32768.
    return ln == 0 ? 0 : ln - kLn32768Q15;
}

void AudioCommonVecLog(const int32_t* x, int32_t n, int32_t* out)
{
    // Whole groups of four tell a 1 from silence; the rest, as the scalar form, doesn't.
    const int32_t grouped = n > 0 ? n & ~3 : 0;
    for (int32_t i = 0; i < grouped; ++i) {
        // The sign is tested on x itself, so a 1 gives -340695 here, while after the last whole
        // group it gives 0.
        out[i] = x[i] <= 0 ? 0 : mul_round_q31(log2_coarse(x[i]).q15(), kLn2Q31) - kLn32768Q15;
    }
    for (int32_t i = grouped; i < n; ++i) {
        out[i] = AudioCommonLog(x[i]);
    }
}

int16_t AudioCommonLlog10(int32_t x, int16_t q)
{
    if (x <= 0) {
        // -10 in Q11, standing in for the logarithm of zero and negative values.
        return -20480;
    }
    const Log2 log2 = log2_coarse(x);
    // Taking q off the exponent divides by 2^q before the logarithm is scaled. The fraction goes
    // from Q31 to Q13 to match.
    const int32_t log2_q13 = (log2.exponent - q) * (1 << 13) + (log2.fraction_q31 >> 18);
    constexpr int32_t kQuarterLog2Q15 = 2466;  // log10(2) / 4, which leaves Q11
    // The cast doesn't clamp: the result has to lie between -16 and 16 in Q11. 1000 with q = 0
    // gives 6143, where 3 is 6144.
    return static_cast<int16_t>((int64_t{log2_q13} * kQuarterLog2Q15) >> 15);
}

int32_t AudioCommon10xlog10Sq(int32_t x, int16_t q)
{
    constexpr int32_t kDb2Q15 = 98642;  // 10 log10(2)
    // Dividing by 2^q is a subtraction of q times 3.01 dB. The product is formed in 64 bits
    // because a large q would overflow 32.
    return sub32(power_db_q15(log2_q15(x)), sat32(int64_t{kDb2Q15} * q));
}

int32_t AudioCommon10log10(int32_t x)
{
    return power_db_q15(log2_q15(x)) - kDb32768Q15;
}

void AudioCommonVec10log10(int32_t* out, int32_t n, const int32_t* x)
{
    for (int32_t i = 0; i < n; ++i) {
        out[i] = AudioCommon10log10(x[i]);
    }
}

void AudioCommonVec10log1032x32(int32_t* out, const int32_t* x, int32_t q, int32_t n)
{
    constexpr int32_t kLog10Of2Q31 = 646456993;
    constexpr int32_t kTenSixteenthsQ31 = 1342177280;
    for (int32_t i = 0; i < n; ++i) {
        int32_t log10 = kMin32;
        if (x[i] > 0) {
            const int norm = norm32(x[i]);
            // The shift and the upper word together bring Q63 down to Qq, the format the whole
            // octaves are added in.
            const int32_t fraction = round_high32(shr64(log2_fine_q63(x[i] << norm), sub32(31, q)));
            // 16 - norm counts octaves relative to 32768: there norm is 15, which leaves 1, and
            // the fraction of nearly -1 cancels it to about 0 dB.
            log10 = mul_round_q31(add32(fraction, shl32(16 - norm, q)), kLog10Of2Q31);
        }
        // Ten doesn't fit in Q31, so the factor is 10/16 and the shift by 4 restores the 16. For x
        // <= 0 the shift clamps, and kMin32 comes out again.
        out[i] = shl32(mul_round_q31(log10, kTenSixteenthsQ31), 4);
    }
}

void AudioCommonVec20xlog10q64(int32_t* out, const int32_t* x, int32_t n)
{
    constexpr int32_t kAmplitudeDb2Q15 = 197283;  // 20 log10(2)
    for (int32_t i = 0; i < n; ++i) {
        // The five low bits are dropped first, so levels are relative to 32: 3200 becomes 100, or
        // 40 dB. Anything below 32 gives 0, as 32 does.
        out[i] = sat32((int64_t{log2_q15(x[i] >> 5)} * kAmplitudeDb2Q15) >> 15);
    }
}

// ---- For hosts: nothing in the library calls these ----

void AudioCommonLlog2(int32_t x, int16_t* exponent, int16_t* fraction_q15)
{
    const Log2 log2 = x > 0 ? log2_coarse(x) : Log2{0, 0};
    *exponent = static_cast<int16_t>(log2.exponent);
    *fraction_q15 = static_cast<int16_t>(log2.fraction_q31 >> 16);
}

int32_t AudioCommonLog2Ns(int32_t x)
{
    // The logarithm is relative to 32768, so real inputs stay near or above -15 octaves and kMin32
    // can't be mistaken for one.
    return x > 0 ? log2_q25(x) : kMin32;
}
TALKWELL_ALIAS(AudioTmnrLog2, AudioCommonLog2Ns);

void AudioCommonVecLnoQ15(int64_t* out, const int32_t* x, int16_t q_in, int32_t n, int16_t q_out)
{
    for (int32_t i = 0; i < n; ++i) {
        // AudioCommonLog2Ns treats x as Q15; 15 - q_in whole octaves correct that. For x <= 0 its
        // kMin32 becomes -64 octaves, a finite floor rather than a marker.
        const int32_t log2_q15_value = add32(shl32(15 - q_in, 15), AudioCommonLog2Ns(x[i]) >> 10);
        const int32_t ln = shl32(mul_round_q31(log2_q15_value, kLn2Q31), q_out - 15);
        // Going through uint32_t clears the upper word, so a negative logarithm must be read back
        // from the low 32 bits as signed.
        out[i] = static_cast<uint32_t>(ln);
    }
}
TALKWELL_ALIAS(AudioTmnrVecLnQ15, AudioCommonVecLnoQ15);
