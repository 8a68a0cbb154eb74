// The arithmetic that the reducer's stages share. Nothing here branches, so that
// their loops over bins become vector code.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

#include "algo/common/float/floatmath.h"
#include "algo/common/float/lanes.h"

namespace mmhf_float {

constexpr float kTiny = 2.220446e-16f;  // keeps divisors and logarithms from 0

inline float at_least(float x, float low)
{
    return x > low ? x : low;
}

inline float at_most(float x, float high)
{
    return x < high ? x : high;
}

inline float within(float x, float low, float high)
{
    return at_most(at_least(x, low), high);
}

inline float bounded_exp(float x)
{
    return approx::exp(within(x, -87.0f, 88.0f));
}

inline float power_of_ten(float x)
{
    return bounded_exp(x * 2.3025851f);
}

inline float decibels(float power)
{
    return 10.0f * approx::log10(power);
}

// `memory` is the share that the old value keeps.
inline float smooth(float old_value, float new_value, float memory)
{
    return new_value + memory * (old_value - new_value);
}

inline float bin_power(const float* spectrum, int bin)
{
    return spectrum[2 * bin] * spectrum[2 * bin] + spectrum[2 * bin + 1] * spectrum[2 * bin + 1];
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

// No counter wraps, however long the call.
template <typename Counter>
void count_up(Counter& counter, int32_t limit = std::numeric_limits<Counter>::max())
{
    counter = static_cast<Counter>(counter < limit ? counter + 1 : limit);
}

template <typename Counter>
void count_down(Counter& counter)
{
    counter = static_cast<Counter>(counter > 0 ? counter - 1 : 0);
}

}  // namespace mmhf_float
