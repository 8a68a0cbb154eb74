// The elementary functions of the float chains, as inline cores for their loops:
// range reduction, one short polynomial, and bit patterns in place of divisions
// and exponents. Thresholds were tuned on their errors (√4 is 1.9999847, cos 0
// is 0.9999992), so nothing here is to be made more exact.
//
// Every std::fma is one instruction and one rounding; everything else rounds on
// its own. The functions choose but never branch, so that a loop over bins becomes
// vector code. float.h has the same functions under their exported names.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>

#include "algo/common/fixed/fixmath.h"
#include "algo/common/float/lanes.h"

namespace approx {

constexpr float kPi = 3.1415927f;
constexpr float kHalfPi = 1.5707964f;
constexpr float kLog2E = 1.442695f;
constexpr float kLn2 = 0.6931472f;
constexpr float kLog10Of2 = 0.30103f;

constexpr uint32_t kOneBits = 0x3F800000;
constexpr uint32_t kExponentMask = 0x7F800000;

inline uint32_t bits(float x)
{
    return std::bit_cast<uint32_t>(x);
}

inline float from_bits(uint32_t pattern)
{
    return std::bit_cast<float>(pattern);
}

inline float abs(float x)
{
    return from_bits(bits(x) & 0x7FFFFFFF);
}

// ---- Seeds and polynomials ----

// 1/v for v > 0. The seed is the line 24/17 − 8/17·m through the mantissa m, with
// the exponent negated; each step squares its relative error of 1/17.
template <int kSteps>
inline float reciprocal(float v)
{
    const uint32_t to_one = kOneBits - (bits(v) & kExponentMask);
    const float mantissa = from_bits(bits(v) + to_one);
    float e = from_bits(bits(std::fma(mantissa, -0.47058824f, 1.4117647f)) + to_one);
    for (int i = 0; i < kSteps; i++) {
        e *= std::fma(-e, v, 2.0f);
    }
    return e;
}

// 1/√x for x > 0, seeded by halving and negating the exponent within the bits.
template <int kSteps = 2>
inline float reciprocal_root(float x)
{
    float y = from_bits(0x5F3759DF - (bits(x) >> 1));
    for (int i = 0; i < kSteps; i++) {
        y = y * std::fma(-y, y * x, 3.0f) * 0.5f;
    }
    return y;
}

// √x; 3.4e-20 for 0.
inline float root(float x)
{
    return reciprocal<2>(reciprocal_root(x));
}

// c1·r + c3·r³ + c5·r⁵ + c7·r⁷
inline float odd_polynomial(float r, float c1, float c3, float c5, float c7)
{
    const float r2 = r * r;
    return std::fma(std::fma(r * c7, r2, r * c5), r2 * r2, std::fma(r * c3, r2, r * c1));
}

// c[0] + c[1]·x + ... + c[7]·x⁷, in pairs, so that the products do not wait for
// each other.
inline float polynomial(float x, const float (&c)[8])
{
    const float x2 = x * x;
    const float upper = std::fma(std::fma(c[7], x, c[6]), x2, std::fma(c[5], x, c[4]));
    const float lower = std::fma(std::fma(c[3], x, c[2]), x2, std::fma(c[1], x, c[0]));
    return std::fma(upper, x2 * x2, lower);
}

// ---- Angles, in radians ----

// |x| below 2^31·π/2. The angle goes to within a quarter turn of 0, where the
// number of half turns taken off and the sign of x decide about the sign.
inline float sin(float x)
{
    const float a = abs(x);
    const int32_t quarters = fix::to_int32((a + a) / kPi);
    const float odd = static_cast<float>(quarters & 1);
    const float r = a - static_cast<float>(quarters) * kPi * 0.5f - odd * kPi * 0.5f;
    const uint32_t turns = static_cast<uint32_t>(quarters);
    const uint32_t negate = (turns ^ (turns >> 1) ^ (x < 0.0f ? 1u : 0u)) << 31;
    return odd_polynomial(from_bits(bits(r) ^ negate), 0.9999966f, -0.16664831f, 0.00830636f, -0.00018365f);
}

inline float cos(float x)
{
    return sin(x + kHalfPi);
}

// −1 to 1. Above 1/2 the angle comes from that of √((1 − |x|)/2), twice.
inline float asin(float x)
{
    const float a = abs(x);
    const float half_chord = root(std::fma(-0.5f, a, 0.5f));
    const float through_a = (half_chord - a) + a;
    const bool steep = a > 0.5f;
    const float p = odd_polynomial(steep ? through_a : a, 0.9999548f, 0.16930342f, 0.051599987f, 0.10531246f);
    const float doubled = std::fma(-2.0f, p, kHalfPi);
    const float angle = steep ? doubled : p;
    return x < 0.0f ? -angle : angle;
}

inline float acos(float x)
{
    return kHalfPi - asin(x);
}

// Above 1 it is π/2 − atan(1/|x|). The detour a − (1/a + a) loses digits of 1/a
// that belong to the result; far out, where the seeded reciprocal ends, the angle
// is π/2 itself.
inline float atan(float x)
{
    constexpr float kFar = 0x1p100f;
    const float a = abs(x);
    const bool steep = a > 1.0f;
    const float inverse = a - (reciprocal<2>(a) + a);
    const float beyond = a >= kFar ? 0.0f : inverse;
    const float p = odd_polynomial(steep ? beyond : a, 0.99978787f, -0.3258084f, 0.15557866f, -0.044326555f);
    const float angle = (steep ? kHalfPi : 0.0f) + p;
    return x < 0.0f ? -angle : angle;
}

// The angle of the point (x, y); 0 for the origin.
inline float atan2(float y, float x)
{
    const float angle = atan(y / x);
    const float turned = angle + (y < 0.0f ? -kPi : kPi);
    const float upright = y > 0.0f ? kHalfPi : y < 0.0f ? -kHalfPi : 0.0f;
    return x == 0.0f ? upright : x < 0.0f ? turned : angle;
}

// ---- Exponentials and logarithms ----

// e^t = p·2^n, with p = e^r for the rest r. The caller puts n into the exponent
// of p: see exp().
struct ExpParts {
    float p;
    int32_t n;
};

constexpr float kExpSeries[8] = {1.0f,        1.0000001f,   0.5000006f,    0.1666657f,
                                 0.04165989f, 0.008336937f, 0.0014122663f, 0.00019578093f};

inline ExpParts exp_parts(float t)
{
    const int32_t n = fix::to_int32(t * kLog2E);
    return {polynomial(std::fma(static_cast<float>(n), -kLn2, t), kExpSeries), n};
}

// −87 to 88; beyond, the exponent wraps.
inline float exp(float x)
{
    const ExpParts parts = exp_parts(x);
    return from_bits(bits(parts.p) + (static_cast<uint32_t>(parts.n) << 23));
}

// Polynomials in the mantissa m itself, 1 to 2; both are 0 for 1.
constexpr float kLnOfMantissa[8] = {-2.295615f,  5.1759124f, -5.686926f,   4.584459f,
                                    -2.4707117f, 0.844007f,  -0.16525355f, 0.014127822f};
constexpr float kLog10OfMantissa[8] = {-0.99697286f, 2.2478702f,  -2.4698007f, 1.9910052f,
                                       -1.0730164f,  0.36654758f, -0.0717687f, 0.006135635f};

// x ≥ 0; ln 0 is −88.03.
inline float log(float x)
{
    const int32_t e = static_cast<int32_t>(bits(x) >> 23) - 127;
    const float m = from_bits(bits(x) - (static_cast<uint32_t>(e) << 23));
    return std::fma(static_cast<float>(e), kLn2, polynomial(m, kLnOfMantissa));
}

// x ≥ 0; log10 0 is −38.23.
inline float log10(float x)
{
    const int32_t e = static_cast<int32_t>(bits(x) >> 23) - 127;
    const float m = from_bits(bits(x) - (static_cast<uint32_t>(e) << 23));
    return std::fma(static_cast<float>(e), kLog10Of2, polynomial(m, kLog10OfMantissa));
}

// x^y for x > 0 and y·ln x within the range of exp().
inline float pow(float x, float y)
{
    return exp(y * log(x));
}

// ---- Whole numbers, |x| below 2^31 ----

inline float trunc(float x)
{
    int32_t whole = fix::to_int32(x);
    asm("" : "+r"(whole));  // or g++ makes one rounding of both conversions, which keeps the sign of -0.5
    return static_cast<float>(whole);
}

inline float floor(float x)
{
    const float t = trunc(x);
    return t > x ? t - 1.0f : t;
}

inline float ceil(float x)
{
    const float t = trunc(x);
    return t < x ? t + 1.0f : t;
}

// The rest of x/y with the sign of x, for y > 0. The seeded quotient can fall short of a
// whole number: fmod(7, 7) is 7.
inline float fmod(float x, float y)
{
    return std::fma(-trunc(x * reciprocal<4>(y)), y, x);
}

}  // namespace approx

// ---- Four lanes ----

// e^x, with x held within ±88.37626. The result is 2^k·e^r with k = floor(x/ln 2 + 1/2),
// and ln 2 is taken off in two parts, 0.693359375 − 0.00021219444.
inline FloatX4 exp4(FloatX4 x)
{
    constexpr float kLimit = 88.37626f;
    x = max4(splat4(-kLimit), min4(splat4(kLimit), x));
    const FloatX4 k = floor4(fma4(x, splat4(approx::kLog2E), splat4(0.5f)));
    const FloatX4 r = x - k * 0.693359375f + k * 0.00021219444f;
    FloatX4 y = r * 0.00019875691f + 0.0013981999f;
    y = y * r + 0.008333452f;
    y = y * r + 0.041665796f;
    y = y * r + 0.16666666f;
    y = y * r + 0.5f;
    y = y * (r * r) + r + 1.0f;
    // Between −127 and 128, so that the exponent field holds it: 2^-127 counts as 0.
    const IntX4 exponent = __builtin_convertvector(k, IntX4);
    return y * floats4((exponent << 23) + 0x3F800000);
}

// ln x; not a number for x ≤ 0. The mantissa is taken from √½ to √2 and the
// polynomial is in its distance from 1.
inline FloatX4 log4(FloatX4 x)
{
    const IntX4 pattern = bits4(x);
    const FloatX4 m = floats4((pattern & 0x007FFFFF) | 0x3F000000);
    const IntX4 low = m < 0.70710677f;
    const FloatX4 e = to_float4((pattern >> 23) - 126 + low);
    const FloatX4 r = select4(low, m + m, m) - 1.0f;
    const FloatX4 z = r * r;
    FloatX4 p = r * 0.070376836f - 0.1151461f;
    p = p * r + 0.116769984f;
    p = p * r - 0.12420141f;
    p = p * r + 0.14249323f;
    p = p * r - 0.16668057f;
    p = p * r + 0.20000714f;
    p = p * r - 0.24999994f;
    p = p * r + 0.3333333f;
    const FloatX4 y = p * r * z + e * -0.00021219444f - z * 0.5f;
    return floats4(bits4(r + y + e * 0.693359375f) | (x <= 0.0f));
}
