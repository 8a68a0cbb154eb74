// How alike two microphones are in each bin, and the 64-bit sums and quotients that
// the two-microphone reducers need. Spectra are pairs of words (re, im).
#pragma once

#include <cstdint>

#include "talkwell/export.h"

// Three spectra of 128 points, one after the other.
constexpr int kCoherenceBlocks = 3;
constexpr int kCoherenceBlockBins = 65;

extern "C" {

// The magnitude-squared coherence, 0...32767: 1.0 for one source; about 0.15 for
// unrelated sounds, as only some eight overlapping frames are averaged. The spectra must
// keep their exponents from frame to frame.
//   power1, power2, cross   the state, 0 at the start: means of |X / 2|^2 for each bin,
//                           and of X1 conj(X2) / 4 as a pair for each bin
TALKWELL_API void AudioTmnrCalcCoherence(const int32_t* spectrum1, const int32_t* spectrum2, int64_t* power1,
                                         int64_t* power2, int64_t* cross, int16_t* coherence_q15, int32_t bins);

// 2 sum |bin >> shift|^2, clamped.
TALKWELL_API int64_t AudioTmnrSumPower64BitFp(const int32_t* spectrum, int16_t shift, int32_t bins);
// a / b in Q15, not limited to 1.0; b counts as at least 1.
TALKWELL_API int32_t AudioTmnrDiv64BitQ15(int64_t a, int64_t b);

// Sums over three blocks, clamped to 32 bits: X conj(Y) for the bins 0...last_bin,
TALKWELL_API void TMNR_Complex_Conj_Mult(const int32_t* x, const int32_t* y, int32_t last_bin, int32_t* cross);
// and |X|^2 for the first (words + 1) / 2 bins.
TALKWELL_API void TMNR_Complex_Conj_MultSelf(const int32_t* x, int32_t words, int32_t* power);

}  // extern "C"
