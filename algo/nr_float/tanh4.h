// The hyperbolic tangent of both networks.
#pragma once

#include "algo/common/float/floatmath.h"
#include "algo/common/float/lanes.h"

// (e − 1/e) / (e + 1/e). Near its own limits exp4 gives 0, or a number without a
// reciprocal; the result would be no number, and would stay in a recurrent state.
inline FloatX4 tanh4(FloatX4 x)
{
    constexpr float kLimit = 87.0f;
    const FloatX4 e = exp4(max4(splat4(-kLimit), min4(splat4(kLimit), x)));
    const FloatX4 inverse = reciprocal4(e);
    return (e - inverse) * reciprocal4(e + inverse);
}
