// The arithmetic that the reducer's stages share, on 64-bit powers and 16-bit levels.
#pragma once

#include <cstdint>

#include "algo/common/counters.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/mmhf/mmhf_core.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/multimic_fixed/handsfree/mmhf_state.h"

namespace mmhf_fixed {

using namespace fix;

constexpr int32_t kLargestExponentQ16 = qn(63, 16);  // that the exponential kernels take

constexpr int32_t q31_from_q15(int16_t x)
{
    return x * 65536;
}

// x * factor for a factor that is not negative, rounded down; it can't overflow.
constexpr int64_t scale64(int64_t x, int32_t factor_q31)
{
    return (x >> 31) * factor_q31 + (((x & kMax32) * factor_q31) >> 31);
}

// keep * old + (1 - keep) * fresh, as blend_q31 but for 64 bits, and rounded down.
constexpr int64_t smooth64(int64_t old, int64_t fresh, int32_t keep_q31)
{
    return scale64(old, keep_q31) + scale64(fresh, kMax32 - keep_q31);
}
// The same, rounded once and to the nearest, where blend_q31 rounds each product.
// A slow smoother stalls a little short of its target.
constexpr int16_t smooth16(int16_t old, int16_t fresh, int32_t keep_q31)
{
    const int64_t sum_q31 = int64_t{old} * keep_q31 + int64_t{fresh} * (kMax32 - keep_q31);
    return static_cast<int16_t>((sum_q31 + (1 << 30)) >> 31);
}

// A small whole multiple of a power.
constexpr int64_t times(int64_t power, int factor)
{
    return power > kMax64 / factor ? kMax64 : power * factor;
}

// About a tenth.
constexpr int64_t tenth(int64_t x)
{
    return (x >> 10) * 102;
}

// num / den in Qq, clamped. A divisor below 1 counts as 1.
inline int32_t ratio(int64_t num, int64_t den, int q)
{
    return rounded_quotient(normalise(num), normalise(std::max<int64_t>(den, 1)), q + 32);
}

inline int64_t bin_power(const int32_t* spectrum, int k)
{
    return power2_64(spectrum[2 * k], spectrum[2 * k + 1]);
}

inline int16_t power_db_q8(int64_t power)
{
    const auto [mantissa, norm] = normalise(power);
    return level_db_q8(mantissa, 62 - norm - kPowerBits);
}

// Of the powers from `first` to before `end`, at most 512.
inline int64_t mean_power(const int64_t* power, int first, int end)
{
    int64_t sum = 0;
    for (int k = first; k < end; ++k) {
        sum += power[k] >> 9;
    }
    return sum / (end - first) * 512;
}

struct Complex64 {
    int64_t re, im;
};

// x * y and x * conj(y), for bins of two words.
inline Complex64 product(const int32_t* x, const int32_t* y)
{
    return {sub64(int64_t{x[0]} * y[0], int64_t{x[1]} * y[1]), add64(int64_t{x[0]} * y[1], int64_t{x[1]} * y[0])};
}
inline Complex64 product_with_conjugate(const int32_t* x, const int32_t* y)
{
    return {add64(int64_t{x[0]} * y[0], int64_t{x[1]} * y[1]), sub64(int64_t{x[1]} * y[0], int64_t{x[0]} * y[1])};
}

// factor / power, for when several values are to be multiplied by it.
struct Reciprocal {
    Reciprocal(int32_t factor_q31, int64_t power)
    {
        const Normalised divisor = normalise(std::max<int64_t>(power, 1));
        mantissa = mul_q31(factor_q31, recip_q30(divisor.mantissa));
        norm = divisor.norm;
    }
    // The product in Qq, clamped.
    int32_t times(int64_t x, int q) const { return sat32(shl64(scale64(x, mantissa), norm - 62 + q)); }

    int32_t mantissa;
    int norm;
};

constexpr int kWeightBits = 28;  // of the adaptive filters

// The echo is as coherent as the talker, and as harmonic: above this weight there is none.
constexpr int32_t kEchoFreeQ31 = q31(0.2);

inline bool echo_free(const AudioMmhfState& state)
{
    return state.levels.echoFreeQ31 > kEchoFreeQ31;
}

// Of `talkerShareQ31`: below it the talker counts as gone.
constexpr int32_t kTalkerPresentQ31 = q31(0.5);

inline bool noise_is_loud(const AudioMmhfState& state)
{
    return std::min(state.floors.lowerDbQ15, state.floors.upperDbQ15) > state.params.noiseTypeLevelDb * kOneQ15;
}

inline bool is_wide(const AudioMmhfState& state)
{
    return state.lastBin == kWideBins;
}

}  // namespace mmhf_fixed
