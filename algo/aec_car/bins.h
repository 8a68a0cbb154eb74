// One bin of an interleaved spectrum, for loops that the compiler turns into vector code.
#pragma once

#include <cmath>

namespace car_aec {

struct Bin {
    float re;
    float im;
};

inline Bin bin(const float* spectrum, int k)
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

inline float power_of(Bin a)
{
    return a.re * a.re + a.im * a.im;
}

// a conj(b)
inline Bin cross(Bin a, Bin b)
{
    return {std::fma(a.re, b.re, a.im * b.im), std::fma(a.im, b.re, -(a.re * b.im))};
}

// An average that decays in silence would end among the subnormal numbers and stay
// there, and some processors take a hundred times as long over those. Far below every
// floor and guard of the canceller it becomes 0 instead.
constexpr float kSettledAverage = 1e-30f;

inline float settled(float average)
{
    return std::fabs(average) < kSettledAverage ? 0.0f : average;
}

inline Bin settled(Bin average)
{
    return {settled(average.re), settled(average.im)};
}

}  // namespace car_aec
