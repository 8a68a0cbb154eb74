// Averages, coherence and limits over the first n bins of interleaved spectra.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

extern "C" {

// power = |spectrum|², and its average with `memory` of the old value.
TALKWELL_API void ZelvoSreCarAecAutoCorrelation(float memory, const float* spectrum, float* power, float* average,
                                                int32_t n);
TALKWELL_API void ZelvoSreCarAecAutoCorrelationB(float memory1, float memory2, const float* spectrum, float* power,
                                                 float* average1, float* average2, int32_t n);
// average += weight (|a|² - average)
TALKWELL_API void ZelvoSreCarAecAutoCorrelationA(float weight, const float* a, float* average, int32_t n);
// average += weight (a conj(b) - average), complex
TALKWELL_API void ZelvoSreCarAecCrossCorrelationA(float weight, const float* a, const float* b, float* average,
                                                  int32_t n);
// |cross|² / (power_a power_b), 0 .. 1
TALKWELL_API void ZelvoSreCarAecCrossCoh(const float* cross, const float* power_a, const float* power_b,
                                         float* coherence, int32_t n);

// Brings bins whose power is above the limit down to it. `out` may be `in`.
TALKWELL_API void ZelvoSreCarAecAdjustSignal(int32_t n, const float* in, float* out, const float* power,
                                             const float* limit);

// ---- For hosts: nothing in the library calls these ----

// The same in place, and all bins times `scale`.
TALKWELL_API void CarAudioVqeAecDivergeRistrict(float* spectrum, const float* power, const float* limit, int16_t n,
                                                float scale);

}  // extern "C"
