// Kaiser windows for filters that the compiler designs.
#pragma once

#include "algo/common/constmath.h"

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
