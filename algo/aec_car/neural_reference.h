// Predicts what the car's loudspeakers make of the far-end signal, as a better
// reference for the echo canceller.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioAecNNRefState;

extern "C" {

TALKWELL_API uint32_t AudioAecNNRefGetSize();
TALKWELL_API void AudioAecNNRefInit(AudioAecNNRefState* state);
// 256 samples; in and out may be one buffer. Scratch: 10,536 bytes.
TALKWELL_API void AudioAecNNRefApply(const int16_t* in, int16_t* out, AudioAecNNRefState* state, void* scratch);

}  // extern "C"
