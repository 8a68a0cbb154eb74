// What the kernels of the hands-free noise reducer share: 64-bit values as a
// mantissa and a norm, their quotients and their levels.
#pragma once

#include "algo/common/fixed/fixcore.h"

namespace fix {

// v = mantissa * 2^(32 - norm); a positive mantissa lies in 2^30 ... 2^31 - 1. Zero
// has the norm 63.
struct Normalised {
    int32_t mantissa;
    int norm;
};

inline Normalised normalise(int64_t v)
{
    const int norm = headroom64(v);
    const auto shifted = static_cast<int64_t>(static_cast<uint64_t>(v) << norm);
    return {static_cast<int32_t>(std::min<int64_t>(((shifted >> 31) + 1) >> 1, kMax32)), norm};
}

// num / den * 2^shift, for den > 0.
inline int64_t quotient(const Normalised& num, const Normalised& den, int shift)
{
    return shl64(mul2_32(num.mantissa, recip_q30(den.mantissa)), shift + den.norm - num.norm - 62);
}

// round_high32 of that; quicker, since most quotients need no clamping shift.
inline int32_t rounded_quotient(const Normalised& num, const Normalised& den, int shift)
{
    const int down = 92 - (shift + den.norm - num.norm);
    if (down < 0) {
        return round_high32(quotient(num, den, shift));
    }
    const int64_t halves = (int64_t{num.mantissa} * recip_q30(den.mantissa)) >> std::min(down, 63);
    return sat32((halves + 1) >> 1);
}

// 10 log10 of mantissa * 2^(octaves - 30) in Q8, at 771 for an octave; 0 for silence.
inline int16_t level_db_q8(int32_t mantissa, int octaves)
{
    constexpr int32_t kOctaveQ8 = 771;
    if (mantissa < 1) {
        return 0;
    }
    const int32_t fraction_q15 = log2_coarse(mantissa).fraction_q31 >> 16;
    return sat16(sat16(octaves * kOctaveQ8) + ((fraction_q15 * kOctaveQ8 + 16384) >> 15));
}

}  // namespace fix
