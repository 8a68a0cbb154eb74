// What the nonlinear stage remembers.
#pragma once

#include "algo/aec_car/geometry.h"

struct CarAecNonlinearState {
    float gain_limit[car_aec::kBins];
};
