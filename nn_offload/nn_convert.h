// Between the DSP's fixed-point blocks and the networks' floats.
//
// What comes in is outside data, exponents and network outputs included: every
// value has a result.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>

// A block's array counts in units of 2^-(15 + exponent).
inline constexpr float kDspUnit = 1.0f / 32768;

// In every value of a result: the DSP goes on without the network.
inline constexpr int16_t kNoResult = 0x7FFF;

// value / 2^exponent for the values of one array. Beyond +-1000 nothing changes
// any more: the quotient is 0 or infinite in single precision.
inline double dsp_scale(int32_t exponent)
{
    return std::ldexp(1.0, -std::clamp(exponent, -1000, 1000));
}

// value / 2^exponent in double precision, rounded to single, times 2^-15.
// `Rounded` is the type that a value passes through first: double for the
// hands-free network, float for those of the handset.
template <typename Rounded>
inline void floats_from_dsp(std::span<const int32_t> values, int32_t exponent, float* floats)
{
    const double scale = dsp_scale(exponent);
    for (size_t i = 0; i < values.size(); ++i) {
        floats[i] = static_cast<float>(static_cast<double>(static_cast<Rounded>(values[i])) * scale) * kDspUnit;
    }
}

// Truncated toward zero; the ends of the range for what lies beyond it, 0 for not-a-number.
inline int32_t int32_from_float(float value)
{
    constexpr float kEnd = 2147483648.0f;
    const float inside = value > -kEnd ? value : (value <= -kEnd ? -kEnd : 0.0f);
    return inside < kEnd ? static_cast<int32_t>(inside) : std::numeric_limits<int32_t>::max();
}

// A float of +-1 becomes +-32767. Larger ones aren't clipped: the DSP gets the
// low 16 bits, so that 2.0 arrives as -2.
inline int16_t q15_from_float(float value)
{
    return static_cast<int16_t>(static_cast<uint16_t>(int32_from_float(value * 32767.0f)));
}

inline void q15_from_floats(std::span<const float> floats, int16_t* values)
{
    for (size_t i = 0; i < floats.size(); ++i) {
        values[i] = q15_from_float(floats[i]);
    }
}
