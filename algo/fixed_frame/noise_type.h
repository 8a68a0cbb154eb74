// The noise-type classifier alone, for a module that knows by itself which frames are noise.
#pragma once

#include <cstdint>

#include "algo/fixed_frame/levels.h"

namespace fixed_frame {

// Lets one frame vote, unless it is too quiet to judge. `amplitudes` holds at least 92 bins of
// |bin| * 2^6; a higher threshold calls more noises stationary.
void judge_noise_type(AudioCommonNoiseTypeState& state, const int32_t* amplitudes, int32_t bins, uint8_t threshold);

}  // namespace fixed_frame
