// The recursive filters that the fixed-point modules share: two kinds of second-order
// section, the split of 32 kHz into two bands, and a bank of crossovers. States are the
// caller's and start at zero. Counts are multiples of 4.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

// Three first-order all-passes in a row.
struct AudioCommonApState {
    struct {
        int32_t in, out;
    } last[3];
};
static_assert(sizeof(AudioCommonApState) == 24);

// Indexes of the two words of history of AudioCommonFilt16Order2.
enum AudioCommonHistoryIndex { kHistoryIn, kHistoryOut };

// A fourth-order low-pass and high-pass whose outputs add up to an all-pass.
struct AudioCommonCrossoverGroup {
    int64_t highState[2][2];  // [section][AudioCommonHistoryIndex]
    int64_t lowState[2][2];
    const int32_t* feedbackQ20;
    const int32_t* highPassQ20;
    const int32_t* lowPassQ20;
};

constexpr int kQmfWorkWords = 1121;

extern "C" {

// y = b0 (x + x2) + b1 x1 + c1 y1 + c2 y2 with feedback {c1, c2} and numerator {b0, b1}
// in Q20. Each state word holds two past values in Q15, the older in its low half.
// `in` may be `out`.
TALKWELL_API void AudioCommonFilt16Order2(const int16_t* in, int16_t* out, const int32_t* feedback_q20,
                                          const int32_t* numerator_q20, int64_t* state_x, int64_t* state_y, int32_t n);
// y = b0 x + b1 x1 + b2 x2 + a1 y1 + a2 y2 with feedback {a2, a1, 0, 0} and numerator
// {b0, 0, b2, b1} in Q12. States are two values, the latest first, y in Q6. `in` may be `out`.
TALKWELL_API void AudioCommonFiltOrder2(const int32_t* in, int32_t* out, const int16_t* feedback_q12,
                                        const int16_t* numerator_q12, int32_t* state_x, int32_t* state_y, int32_t n);

// `in` is overwritten, and may be `out`.
TALKWELL_API void AudioCommonApFilter(int32_t* in, int32_t n, int32_t* out, const int32_t* coefs_q16,
                                      AudioCommonApState* state);
// n samples (at most 320) become n / 2 of each band; the high band is mirrored. `low` may be `in`.
TALKWELL_API void AudioCommonAnalysisQmf(const int16_t* in, int32_t n, int16_t* low, int16_t* high,
                                         AudioCommonApState* odd_state, AudioCommonApState* even_state, int32_t* work);

// `high` may be `in`.
TALKWELL_API void AudioCommonCrossover(const int16_t* in, int16_t* low, int16_t* high, int32_t n,
                                       AudioCommonCrossoverGroup* group);
// One gain more than crossovers, the lowest band first. `work` holds 3n + 8 samples.
TALKWELL_API void AudioCommonMultiBandGain(const int16_t* in, int16_t* out, AudioCommonCrossoverGroup* groups,
                                           const int16_t* gains_q10, int32_t crossovers, int32_t n, int16_t* work);

}  // extern "C"
