// Four bins in double precision, for the few steps that single precision can't hold.
#pragma once

#include "algo/common/float/lanes.h"

using DoubleX4 = double __attribute__((vector_size(32)));

inline DoubleX4 widen(FloatX4 v)
{
    return DoubleX4{v[0], v[1], v[2], v[3]};
}

inline FloatX4 narrow(const DoubleX4& v)
{
    return __builtin_convertvector(v, FloatX4);
}
