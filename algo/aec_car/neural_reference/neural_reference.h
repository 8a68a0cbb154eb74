// Predicts what the car's loudspeakers make of the far-end signal, as a better
// reference for the echo canceller. A fixed network of convolutions over time, run at
// 32 kHz so that the overtones it adds don't fold back:
//
//   far end ─ up by 2 ─ 10 taps, to 5 channels ─ 3 dilated layers (logistic, linear,
//   logistic) ─ to 1 channel ─ 151 taps, down by 2 ─ 256 taps ─ reference
//
// THERE ARE NO TRAINED WEIGHTS. Those in weights.cpp make a wire of the network: its
// output is its input, 100 samples later, or 102 with the second set. The canceller
// can't take out echo that comes sooner than its reference.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioAecNNRefState;

constexpr int kNeuralReferenceFrame = 256;  // samples at 16 kHz
constexpr uint32_t kNeuralReferenceScratchBytes = 10536;

extern "C" {

TALKWELL_API uint32_t AudioAecNNRefGetSize();
TALKWELL_API void AudioAecNNRefInit(AudioAecNNRefState* state);
// One frame; in and out may be one buffer. The first five frames pass unchanged while
// the delay lines fill. Samples beyond 16 bits wrap.
TALKWELL_API void AudioAecNNRefApply(const int16_t* in, int16_t* out, AudioAecNNRefState* state, void* scratch);

// ---- For hosts: nothing in the library calls these ----

TALKWELL_API void AudioAecNNRefInit2(AudioAecNNRefState* state);  // with the second set of weights

}  // extern "C"
