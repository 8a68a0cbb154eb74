// Small operations on frames: analysis frames and windows, overlap-add, gains and their
// ramps, smoothers. All work in the caller's memory and clamp instead of wrapping.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

// The downlink's overlap-add. A block is `blockLen` samples of a circular filtering, so
// its first `extension` samples lie at its end. With m = extension + blockLen / 2 - frameLen:
struct AudioCommonOverlapContext {
    int32_t shift;  // fraction bits of the block
    int32_t extension;
    int32_t frameLen;
    int32_t blockLen;
    int32_t* history1;  // m + frameLen words: what is left of the last block
    int32_t* history2;  // m words: and of the one before
};

constexpr int kCrossFadeSamples = 64;

extern "C" {

// ---- Frames and windows ----

// out = history, then the n new samples; the history becomes the end of that.
TALKWELL_API void AudioCommonFrame(const int16_t* in, int16_t* history, int32_t history_len, int32_t n, int16_t* out);
// n windowed samples in Q16, then zeros up to `total`.
TALKWELL_API void AudioCommonWindowPre(const int16_t* in, const int16_t* window_q15, int32_t n, int32_t total,
                                       int32_t* out);
// Undoes the windows; inputs beyond 2^23 count as that.
TALKWELL_API void AudioCommonRecoveryFromAddWin32(const int32_t* in, int32_t* out, const int16_t* reciprocal_q7,
                                                  int32_t n);
// One frame of whole samples, `extension` samples late. `out` is not `block`.
TALKWELL_API void AudioCommonOverlap2frame(const int32_t* block, int32_t* out,
                                           const AudioCommonOverlapContext* context);

// ---- Gains ----

// in * gain / 2^q, rounded. `in` may be `out`.
TALKWELL_API void AudioCommonGain(const int16_t* in, int16_t* out, int16_t gain, int32_t q, int32_t n);
// The same in place, rounded down.
TALKWELL_API void AudioCommonGainFrm(int16_t* samples, int16_t gain, int32_t q, int32_t n);
// A straight ramp between two gains of at most 1.0. They are in Q10 whatever `q` says.
TALKWELL_API void AudioSimpleFadin(int16_t* samples, int16_t from_q10, int16_t to_q10, int32_t q, int32_t n);
// The first kCrossFadeSamples of `to` begin as `from` and end as themselves.
TALKWELL_API void AudioCommonFadeFrm(int16_t* to, const int16_t* from);
// Ramps `*gain` towards `target` (both in Qq) in equal whole steps. `in` may be `out`.
TALKWELL_API void AudioCommonTimeGainCtrl(const int32_t* in, int32_t* out, int32_t* gain, int32_t target, int32_t q,
                                          int32_t n);

// ---- Energy and smoothers; idioms.h has the last two for single values ----

// The sum of x^2 / 256.
TALKWELL_API int32_t AudioCommonSpeechEner(const int16_t* samples, int32_t n);
// state = fresh + keep (state - fresh), with a weight for each element
TALKWELL_API void AudioCommonVecSmoothByFrm(int32_t* state, const int32_t* fresh, const int16_t* keep_q15, int32_t n);
// out = fresh + keep (old - fresh)
TALKWELL_API void AudioCommonSmoothByFrmInt16(int16_t* out, const int16_t* old, const int16_t* fresh, int16_t keep_q15,
                                              int32_t n);

// ---- For hosts: nothing in the library calls these ----

// n windowed samples.
TALKWELL_API void AudioCommonWindowPost(const int16_t* in, const int16_t* window_q15, int32_t n, int16_t* out);
// alpha a + (1 - alpha) b
TALKWELL_API int32_t AudioCommonSmooth32X32AlphaQ31(int32_t a, int32_t b, int32_t alpha_q31);

}  // extern "C"
