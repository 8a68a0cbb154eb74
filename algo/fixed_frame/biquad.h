// One bell filter of the loudspeaker compensation, on 32-bit samples. Boost and cut of
// the same size undo each other exactly.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

// H(z) = (b0 + b1 / z + b2 / z^2) / (1 + a1 / z + a2 / z^2), transposed direct form II.
struct AudioBiquadState {
    int32_t rate;                      // Hz
    int32_t type;                      // 0, the bell; there is no other
    int32_t b0, b1, b2, a1Neg, a2Neg;  // Q26
    int64_t s1, s2;                    // samples in Q27
};
static_assert(sizeof(AudioBiquadState) == 48);

// Indexes of the three design values, all in Q15.
enum AudioBiquadParamIndex { kBiquadCentreHz, kBiquadGainDb, kBiquadQuality, kBiquadParamCount };

// False: the section would ring for ever. Rounding and clamping do that to bells centred below an 800th of the rate,
// to most of those above 0.48 of it, and to some of the deepest and widest cuts.
bool biquad_is_stable(const AudioBiquadState& state);

extern "C" {

// Both answer 0 or kBiquadNullPointer. A fresh section passes its input unchanged.
TALKWELL_API int32_t AudioBiquadInit(AudioBiquadState* state, int32_t rate, int32_t type);
// The centre lies below half the rate. The section's history stays. Ask biquad_is_stable before running it.
TALKWELL_API int32_t AudioBiquadSetparam(AudioBiquadState* state, const int32_t* params_q15);
// In place. Scale 16-bit audio by 2^10 first: the feedback works on the rounded output.
TALKWELL_API void AudioBiquadProcess(AudioBiquadState* state, int32_t* samples, int32_t count);

}  // extern "C"
