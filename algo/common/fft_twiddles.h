// The complex exponentials of the float FFTs, computed by the compiler in
// double precision and rounded once.
#pragma once

#include <array>

namespace fft {

constexpr int kCircle = 1024;  // steps of a full turn

// sin(2 pi step / 1024), by power series within an eighth of a turn.
constexpr double sine_of_step(int step)
{
    step &= kCircle - 1;
    if (step >= kCircle / 2)
        return -sine_of_step(step - kCircle / 2);
    if (step > kCircle / 4)
        step = kCircle / 2 - step;
    const bool as_cosine = step > kCircle / 8;
    const double x = (as_cosine ? kCircle / 4 - step : step) * (6.283185307179586476925 / kCircle);
    double term = as_cosine ? 1.0 : x;
    double sum = term;
    for (int i = as_cosine ? 1 : 2; i < 20; i += 2) {
        term *= -x * x / (i * (i + 1));
        sum += term;
    }
    return sum;
}

constexpr double cosine_of_step(int step)
{
    return sine_of_step(step + kCircle / 4);
}

// A later stage of radix r that joins sub-transforms of `bins` bins has r - 1
// rows m = 1 ... of exp(-+ 2 pi i t m / (r * bins)), t < bins.
struct Stage {
    int bins, radix;

    constexpr int entries() const { return bins * (radix - 1); }

    constexpr int step(int entry) const
    {
        return (entry / bins + 1) * (entry % bins) * (kCircle / (radix * bins)) % kCircle;
    }
};

}  // namespace fft
