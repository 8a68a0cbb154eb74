// Two steps of finding the delay between two microphones by cross-correlation.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

extern "C" {

// Takes the level out of a cross-spectrum and leaves its phase: cross / sqrt(auto1 auto2)
// in Q16. `work` holds two words for each bin.
TALKWELL_API void AudioCommonGccCxy(const int32_t* auto1, const int32_t* auto2, const int32_t* cross, int32_t* out_q16,
                                    int32_t bins, int32_t* work);

// Puts a parabola through the peak of a circular correlation of n lags and its neighbours.
// An index from `half` on is counted from there; one below it is moved up by `half` when
// `wrap` is 1. Returns that place plus 1, in Q10.
TALKWELL_API int32_t AudioCommonGccInterpTde(const int32_t* correlation, int32_t peak_index, int32_t peak, int32_t half,
                                             int32_t n, int32_t wrap);

}  // extern "C"
