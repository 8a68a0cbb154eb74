#include "algo/vqe/level/drc_math.h"

#include <algorithm>

#include "algo/common/fixmath.h"
#include "algo/common/maths.h"

namespace {

constexpr int32_t kOneQ15 = 32768;
constexpr int32_t kLargestExponent = 157826;  // 10^x then reaches 2^31

// 2^31 over the middle of each 1/128 of [1, 2).
constexpr std::array<int32_t, 132> reciprocals()
{
    std::array<int32_t, 132> table{};
    for (int64_t i = 0; i < 128; ++i) {
        table[i] = static_cast<int32_t>((int64_t{1} << 39) / (2 * i + 257));
    }
    return table;
}

// log2(1 + i / 32) in the high half, the (negative) step to the next entry in the low one.
constexpr std::array<int32_t, 32> logarithms()
{
    constexpr int32_t kLog2[33] = {0,     1455,  2866,  4236,  5568,  6863,  8124,  9352,  10549, 11716, 12855,
                                   13967, 15054, 16117, 17156, 18172, 19167, 20142, 21097, 22033, 22951, 23852,
                                   24735, 25603, 26455, 27291, 28113, 28922, 29716, 30497, 31266, 32023, 32767};
    std::array<int32_t, 32> table{};
    for (int i = 0; i < 32; ++i) {
        table[i] = kLog2[i] * 65536 + ((kLog2[i] - kLog2[i + 1]) & 0xFFFF);
    }
    return table;
}

// The low 32 bits, as the processor's multiplier leaves them.
int32_t low32(int64_t x)
{
    return static_cast<int32_t>(static_cast<uint64_t>(x));
}

// 2^x for -1 < x < 1: Q15 in, Q14 out.
int32_t exp2_q14(int32_t x)
{
    const int16_t fraction = fix::sat16(x);
    const int32_t square = AudioVqeVoiceMultiInt16toInt16(fraction, fraction);
    return AudioVqeVoiceRound(2 * (5615 * square + 10643 * fraction) + 0x403c0000);
}

}  // namespace

extern "C" {

constinit const std::array<int32_t, 132> AUDIO_DRC_TAB_INVQ30 = reciprocals();
constinit const std::array<int32_t, 32> AUDIO_DRC_LOG2_TAB = logarithms();

int32_t AudioVqeVoiceDrcLDivideQ2(int32_t a, int32_t d, int32_t q)
{
    const int d_shift = AudioVqeVoiceNorm(d);
    const int a_shift = AudioVqeVoiceNorm(a);
    const int64_t divisor = fix::abs32(fix::shl32(d, d_shift));
    const int64_t dividend = fix::abs32(fix::shl32(a, a_shift));
    // Two steps towards 2^61 / divisor.
    const int32_t seed = AUDIO_DRC_TAB_INVQ30[static_cast<size_t>(divisor >> 23 & 127)];
    int32_t t = low32(divisor * seed >> 23);
    const int32_t first = fix::sub32(seed, low32(int64_t{t} * seed >> 38));
    t = low32(divisor * first >> 24);
    const int32_t second = fix::sub32(first, low32(int64_t{t} * first >> 37));
    const int32_t quotient = fix::sat32(2 * dividend * second >> 32);
    const bool negative = (a ^ d) < 0;
    return fix::shl32(negative ? fix::neg32(quotient) : quotient, static_cast<int16_t>(q) - 30 + d_shift - a_shift);
}

int32_t AudioVqeVoiceDrcLDivideQ2Vc(int32_t a, int32_t d, int32_t q)
{
    float scale = 1.0f;
    for (int i = std::abs(static_cast<int16_t>(q)); i > 0 && scale < 1e30f; --i) {
        scale *= 2.0f;
    }
    const float quotient = static_cast<float>(a) / static_cast<float>(d);
    return fix::to_int32(static_cast<int16_t>(q) < 0 ? quotient / scale : quotient * scale);
}

int32_t AudioVqeVoiceDrcExp2s(int32_t x)
{
    return exp2_q14(x);
}

int32_t AudioVqeVoiceDrcLExp10i(int32_t x)
{
    constexpr int16_t kLog2Of10Quarter = 27213;
    constexpr int32_t kPowers[] = {1, 10, 100, 1000, 10000};
    if (x > kLargestExponent) {
        return fix::kMax32;
    }
    const int32_t whole = x / kOneQ15;
    const int32_t quarter = AudioVqeVoiceMultiInt16toInt16(static_cast<int16_t>(x & 0x7fff), kLog2Of10Quarter);
    const int32_t log2_q15 = fix::shl32(quarter, 2);
    const int32_t octaves = log2_q15 >> 15;
    const auto mantissa = static_cast<int16_t>(exp2_q14(log2_q15 - octaves * kOneQ15));
    const int32_t result = AudioVqeVoiceMultiInt16toInt32(mantissa, static_cast<int16_t>(1 << octaves));
    return whole >= 1 && whole <= 4 ? fix::sat32(int64_t{result} * kPowers[whole]) : result;
}

int32_t AudioVqeVoiceDrcLlog2(int32_t x, int16_t* exponent, int16_t* fraction_q15)
{
    *exponent = 0;
    *fraction_q15 = 0;
    if (x <= 0) {
        return 0;
    }
    const int shift = AudioVqeVoiceNorm(x);
    const int32_t normal = fix::shl32(x, shift);
    const int32_t entry = AUDIO_DRC_LOG2_TAB[static_cast<size_t>((normal >> 25) - 32)];
    const int32_t within = AudioVqeVoiceMultiInt16toInt32(static_cast<int16_t>(entry & 0xFFFF),
                                                          static_cast<int16_t>(normal >> 10 & 0x7fff));
    *exponent = static_cast<int16_t>(30 - shift);
    *fraction_q15 = static_cast<int16_t>(fix::sub32(entry & ~0xFFFF, within) >> 16);
    return 0;
}

int32_t AudioVqeDrcLog2(int32_t x)
{
    int16_t exponent = 0;
    int16_t fraction = 0;
    AudioVqeVoiceDrcLlog2(x, &exponent, &fraction);
    return exponent * kOneQ15 + fraction;
}

int32_t AudioVqeDrcCalcSumAbsInt32(const int32_t* x, int32_t count)
{
    int32_t sum = 0;
    for (int32_t i = 0; i < count; ++i) {
        sum = fix::wrap_add32(sum, fix::abs32(x[i]));
    }
    return sum;
}

}  // extern "C"
