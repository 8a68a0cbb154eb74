// The arithmetic that the reducer's stages share. Nothing here branches, so that
// their loops over bins become vector code.
#pragma once

#include <algorithm>
#include <cstdint>

#include "algo/common/counters.h"
#include "algo/common/float/floatmath.h"
#include "algo/common/float/lanes.h"
#include "algo/float_frame/idioms.h"

namespace mmhf_float {

using float_frame::at_least;
using float_frame::at_most;
using float_frame::bin_power;
using float_frame::within;

constexpr float kTiny = 2.220446e-16f;  // keeps divisors and logarithms from 0

// Held within the range that approx::exp has.
inline float bounded_exp(float x)
{
    return approx::exp(within(x, -87.0f, 88.0f));
}

inline float power_of_ten(float x)
{
    constexpr float kLn10 = 2.3025851f;
    return bounded_exp(x * kLn10);
}

inline float decibels(float power)
{
    return 10.0f * approx::log10(power);
}

// `memory` is the share that the old value keeps. float_frame::blended rounds differently.
inline float smooth(float old_value, float new_value, float memory)
{
    return new_value + memory * (old_value - new_value);
}

// In eight lanes, whatever the processor, so that all round alike.
inline float sum(const float* x, int count)
{
    FloatX4 even = splat4(0.0f);
    FloatX4 odd = splat4(0.0f);
    const int whole = count / 8 * 8;
    for (int i = 0; i < whole; i += 8) {
        even += load4(x + i);
        odd += load4(x + i + 4);
    }
    float total = sum_lanes(even + odd);
    for (int i = whole; i < count; ++i) {
        total += x[i];
    }
    return total;
}

inline float mean(const float* x, int count)
{
    return sum(x, count) / static_cast<float>(count);
}

}  // namespace mmhf_float
