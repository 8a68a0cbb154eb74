// What the float modules write again and again: bins of a spectrum, limits and averages.
//
// A spectrum is a row of floats, real and imaginary parts interleaved. These functions
// choose but never branch, so that loops over bins become vector code.
#pragma once

#include <cmath>
#include <cstdint>

namespace float_frame {

// ---- Bins ----

struct Bin {
    float re;
    float im;
};

inline Bin bin_at(const float* spectrum, int k)
{
    return {spectrum[2 * k], spectrum[2 * k + 1]};
}
inline void set_bin(float* spectrum, int k, Bin value)
{
    spectrum[2 * k] = value.re;
    spectrum[2 * k + 1] = value.im;
}

inline Bin operator+(Bin a, Bin b)
{
    return {a.re + b.re, a.im + b.im};
}
inline Bin operator-(Bin a, Bin b)
{
    return {a.re - b.re, a.im - b.im};
}
inline Bin operator*(float factor, Bin a)
{
    return {factor * a.re, factor * a.im};
}
// a·conj(b)
inline Bin times_conjugate(Bin a, Bin b)
{
    return {std::fma(a.re, b.re, a.im * b.im), std::fma(a.im, b.re, -(a.re * b.im))};
}

// The echo canceller of aec_float fuses this sum, which rounds differently, and keeps its own.
inline float bin_power(const float* spectrum, int k)
{
    return spectrum[2 * k] * spectrum[2 * k] + spectrum[2 * k + 1] * spectrum[2 * k + 1];
}

// out[k] = gains[k] · in[k]; `out` may be `in`.
inline void apply_gains(const float* in, const float* gains, float* out, int bins)
{
    for (int k = 0; k < bins; ++k) {
        set_bin(out, k, gains[k] * bin_at(in, k));
    }
}

// ---- Limits. A value that is no number gives the limit, or the lower one. ----

// Stands in for a power of 0 under a division or a logarithm.
constexpr float kTiny = 0x1p-52f;

inline float at_least(float value, float limit)
{
    return value > limit ? value : limit;
}
inline float at_most(float value, float limit)
{
    return value < limit ? value : limit;
}
inline float within(float value, float low, float high)
{
    return at_most(at_least(value, low), high);
}

// ---- Averages. `memory` is the weight of the old value. ----

// In silence an average would sink for ever, into the subnormal numbers that some
// processors take a hundred times longer for. Far below every floor it becomes 0 instead.
constexpr float kFadedAverage = 1e-30f;

inline float faded(float average)
{
    return std::abs(average) < kFadedAverage ? 0.0f : average;
}
inline Bin faded(Bin average)
{
    return {faded(average.re), faded(average.im)};
}

// For levels and weights, where a memory of 1 must keep the old value exactly.
inline float blended(float old, float input, float memory)
{
    return faded(memory * old + (1.0f - memory) * input);
}

// A tracker's memory on its way up and down.
struct Pace {
    float rising;
    float falling;
};

inline float tracked(float tracker, float level, Pace pace)
{
    return blended(tracker, level, level > tracker ? pace.rising : pace.falling);
}

// ---- Frames ----

// For the number of a frame, from 1. When it is full it goes on behind every start-up.
inline void count_frame(int32_t& frame)
{
    constexpr int32_t kLastFrame = 0x7FFFFFFE;
    constexpr int32_t kFrameAfterLast = 1000;
    frame = frame < kLastFrame ? frame + 1 : kFrameAfterLast;
}

}  // namespace float_frame
