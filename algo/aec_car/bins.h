// The bins of a spectrum, for all files of the canceller.
#pragma once

#include "algo/float_frame/idioms.h"

namespace car_aec {

using namespace float_frame;

// Not fused, unlike aec_float's.
inline float power_of(Bin a)
{
    return a.re * a.re + a.im * a.im;
}

}  // namespace car_aec
