// The complex exponentials of the fixed-point FFTs, for tables.
#pragma once

#include <algorithm>
#include <cstdint>

#include "algo/common/constmath.h"

namespace fft {

constexpr int16_t round_q15(double x)
{
    return static_cast<int16_t>(std::clamp<int64_t>(constmath::round(32768 * x), INT16_MIN, INT16_MAX));
}

struct TwiddleQ15 {
    int16_t re, im;
};

// exp(-2 pi i k / n) forward, exp(+2 pi i k / n) for the inverse. 1 is 32767, and
// stages multiply by it like by any other factor.
constexpr TwiddleQ15 twiddle_q15(int k, int n, bool inverse)
{
    return {round_q15(constmath::cos_turn(k, n)), round_q15(constmath::sin_turn(inverse ? k : -k, n))};
}

}  // namespace fft
