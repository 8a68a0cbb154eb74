// Products for the reducers' loops over all bins. Each gives the bits of its general form
// in idioms.h, for the values that it allows, but has no 64-bit result to clamp: so a
// vector register holds twice as many, in a third of the steps.
#pragma once

#include <algorithm>
#include <cstdint>

#include "algo/common/fixed/fixmath.h"

namespace per_bin {

// scale_round_q15, for a gain above -1.0 and up to 1.0.
constexpr int32_t times_gain(int32_t x, int32_t gain_q15)
{
    return (x >> 15) * gain_q15 + (((x & 0x7FFF) * gain_q15 + 0x4000) >> 15);
}

// mul_round_q31, for a share that is not negative.
constexpr int32_t times_share(int32_t x, int32_t share_q31)
{
    return static_cast<int32_t>(static_cast<uint64_t>(int64_t{x} * share_q31 + (1 << 30)) >> 31);
}

// scale_q15(x, x)
constexpr int32_t squared_q15(int32_t x_q15)
{
    constexpr int32_t kRootOfFullScale = 1 << 23;
    const auto size = static_cast<uint32_t>(std::min(fix::abs32(x_q15), kRootOfFullScale));
    const uint32_t fraction = size & 0x7FFF;
    const uint32_t square = (size >> 15) * (size + fraction) + (fraction * fraction >> 15);
    return static_cast<int32_t>(std::min<uint32_t>(square, fix::kMax32));
}

// smooth_q15, for a weight from 0 to 1.0 and two values whose difference fits, as that of magnitudes does.
constexpr int32_t smoothed(int32_t old, int32_t fresh, int32_t keep_q15)
{
    return fresh + times_gain(old - fresh, keep_q15);
}

// One bin of a spectrum, which a loop can choose without a branch.
struct Bin {
    int32_t re, im;

    static constexpr Bin of(const int32_t* spectrum, int k) { return {spectrum[2 * k], spectrum[2 * k + 1]}; }
    constexpr void store(int32_t* spectrum, int k) const
    {
        spectrum[2 * k] = re;
        spectrum[2 * k + 1] = im;
    }
    // Nearly the magnitude.
    constexpr int32_t larger_part() const { return std::max(fix::abs32(re), fix::abs32(im)); }
};

constexpr Bin choose(bool first, Bin a, Bin b)
{
    return {first ? a.re : b.re, first ? a.im : b.im};
}
constexpr Bin times_gain(Bin bin, int32_t gain_q15)
{
    return {times_gain(bin.re, gain_q15), times_gain(bin.im, gain_q15)};
}
constexpr Bin times_share(Bin bin, int32_t share_q31)
{
    return {times_share(bin.re, share_q31), times_share(bin.im, share_q31)};
}

}  // namespace per_bin
