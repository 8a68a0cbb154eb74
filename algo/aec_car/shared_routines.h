// What the float echo canceller uses of the car's, beside its state.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

extern "C" {

// power[k] = re² + im² of `count` interleaved bins.
TALKWELL_API void CarAudioVqeAecPowerFloat(const float* spectrum, float* power, int16_t count);
TALKWELL_API decltype(CarAudioVqeAecPowerFloat) CarAecPower, AecPower;

// Where the gains shut most of 600 to 2400 Hz, nobody talks, and what they let pass
// above is echo too: those gains become 0. `bins` is at least 77.
TALKWELL_API void CarAecHighFreqProc(float* gains, int32_t bins);
TALKWELL_API decltype(CarAecHighFreqProc) AudioVqeAiresHighFreqProc;

}  // extern "C"
