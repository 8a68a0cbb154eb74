// The envelope that the pre-gain and the limiter follow: a share of its old value,
// `rise` or `fall`, and the rest of the new level.
//
// All four lanes hold the same. Choosing between lanes costs the same for every
// sound, while no processor can foresee a branch on the next sample of speech.
#pragma once

#include "algo/common/float/lanes.h"

constexpr float kEnvelopeRiseKept = 0.3f;
constexpr float kEnvelopeFallKept = 0.7f;

inline FloatX4 next_envelope(FloatX4 envelope, float level, float rise, float fall)
{
    return select4(level > envelope, rise * envelope + (1.0f - rise) * level, fall * envelope + (1.0f - fall) * level);
}
