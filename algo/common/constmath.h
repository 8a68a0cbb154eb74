// Real functions for tables that the compiler builds. Good to about 1e-15, which
// fixes every rounded 32-bit entry. Not for use at run time.
#pragma once

#include <cstdint>

namespace constmath {

constexpr double kPi = 3.14159265358979323846;
constexpr double kLn2 = 0.69314718055994530942;

// To the nearest, halves away from zero.
constexpr int64_t round(double x)
{
    return static_cast<int64_t>(x < 0 ? x - 0.5 : x + 0.5);
}

constexpr double sqrt(double x)
{
    double root = x > 1 ? x : 1;
    for (double next = (root + x / root) / 2; next < root; next = (root + x / root) / 2) {
        root = next;
    }
    return root;
}

// 2^x for 0 <= x <= 1, by the exponential's series.
constexpr double exp2(double x)
{
    double sum = 1;
    double term = 1;
    for (int i = 1; i < 30; ++i) {
        term *= x * kLn2 / i;
        sum += term;
    }
    return sum;
}

// log2(x) for 1 <= x <= 2, from ln x = 2 artanh((x - 1) / (x + 1)).
constexpr double log2(double x)
{
    const double z = (x - 1) / (x + 1);
    double sum = 0;
    double power = z;
    for (int i = 1; i < 60; i += 2) {
        sum += power / i;
        power *= z * z;
    }
    return 2 * sum / kLn2;
}

// ln x for 0 < x <= 2.
constexpr double log(double x)
{
    int halvings = 0;
    for (; x < 1; x *= 2) {
        ++halvings;
    }
    return (log2(x) - halvings) * kLn2;
}

// atan(x) for 0 <= x <= 1/2.
constexpr double atan_small(double x)
{
    double sum = 0;
    double power = x;
    for (int i = 1; i < 80; i += 4) {
        sum += power / i - power * x * x / (i + 2);
        power *= x * x * x * x;
    }
    return sum;
}

// The sine and cosine of a whole number of n-th parts of a turn. Only angles up to
// an eighth of a turn go through the series, so that symmetric entries of a table
// are exactly symmetric.
constexpr double cos_turn(int64_t k, int64_t n);
constexpr double sin_turn(int64_t k, int64_t n)
{
    if (n % 4 != 0) {  // the mirrors below need a whole quarter
        return sin_turn(4 * k, 4 * n);
    }
    k = ((k % n) + n) % n;
    if (k > n / 2) {
        return -sin_turn(n - k, n);
    }
    if (k > n / 4) {
        return sin_turn(n / 2 - k, n);
    }
    if (k > n / 8) {
        return cos_turn(n / 4 - k, n);
    }
    const double x = 2 * kPi * static_cast<double>(k) / static_cast<double>(n);
    double sum = 0;
    double term = x;
    for (int i = 2; i < 24; i += 2) {
        sum += term;
        term *= -x * x / (i * (i + 1));
    }
    return sum;
}
constexpr double cos_turn(int64_t k, int64_t n)
{
    if (n % 4 != 0) {
        return cos_turn(4 * k, 4 * n);
    }
    k = ((k % n) + n) % n;
    if (k > n / 2) {
        return cos_turn(n - k, n);
    }
    if (k > n / 4) {
        return -cos_turn(n / 2 - k, n);
    }
    if (k > n / 8) {
        return sin_turn(n / 4 - k, n);
    }
    const double x = 2 * kPi * static_cast<double>(k) / static_cast<double>(n);
    double sum = 0;
    double term = 1;
    for (int i = 1; i < 24; i += 2) {
        sum += term;
        term *= -x * x / (i * (i + 1));
    }
    return sum;
}

// The modified Bessel function I0 of the root of `square`, for roots up to 15.
constexpr double bessel_i0_of_root(double square)
{
    double term = 1.0;
    double sum = 1.0;
    for (int k = 1; term > sum * 1e-17; ++k) {
        term *= square / 4 / (k * k);
        sum += term;
    }
    return sum;
}

// The window's value at `place` from its middle (0) to its ends (-1 and 1).
constexpr double kaiser(double beta, double place)
{
    const double square = beta * beta;
    return bessel_i0_of_root(square * (1 - place * place)) / bessel_i0_of_root(square);
}

}  // namespace constmath
