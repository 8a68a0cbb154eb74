// The constant tables that the fixed-point maths exports by name. Each is made by a
// formula, which stands beside it; the compiler builds them.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

struct SqrtEntry {
    int32_t root_q31;
    int32_t half_recip_q31;
};

struct RecipEntry {
    uint16_t value_q15;
    uint16_t slope_q15;
};

struct Log2Entry {
    int32_t value_q31;  // log2 of the interval's middle, minus 1
    int32_t slope_q30;
};

extern "C" {

// ---- Division, roots, logarithms, exponentials ----

// 2^39 / (257 + 2k), rounded down: reciprocals of 0.5 ... 1 in Q30
extern TALKWELL_API const std::array<int32_t, 128> G_AUDIO_COMMON_TAB_INVQ30;
// root and half its reciprocal of (2k + 1) / 256
extern TALKWELL_API const std::array<SqrtEntry, 128> G_AUDIO_COMMON_SQRT_32_TAB;
// 1 / (2m) and 1 / (2m)^2 for m = 0.5 + k / 256
extern TALKWELL_API const std::array<RecipEntry, 129> G_AUDIO_COMMON_RECIP_TABLE, G_AUDIO_COMMON_SWS_RECIP_TABLE;
// log2(1 + i / 32) in Q15
extern TALKWELL_API const std::array<uint16_t, 33> G_AUDIO_COMMON_WNR_LOG2_TABLE;
// log2 around the middle of each 1/128
extern TALKWELL_API const std::array<Log2Entry, 128> G_AUDIO_COMMON_LOG2_TABLE, G_AUDIO_COMMON_SWS_LOG2_TABLE;
// 2^((k + 0.5) / 32) in Q30
extern TALKWELL_API const std::array<int32_t, 32> G_AUDIO_COMMON_POW2_TAB, G_AUDIO_COMMON_SWS_POW2_TABLE,
    ZELVO_MMHF_pow2_tab;

// ---- Angles ----

// sin(2 pi k / 512) in Q31
extern TALKWELL_API const std::array<int32_t, 514> G_AUDIO_COMMON_SINTAB32;
// atan(2^-i): as a part of a turn of 2^32, and as radians in Q25
extern TALKWELL_API const std::array<int32_t, 32> G_AUDIO_COMMON_ATAN_TABLE;
extern TALKWELL_API const std::array<int32_t, 25> G_AUDIO_COMMON_ATAN2TAB;

// ---- For hosts: nothing in the library reads these ----

// G_AUDIO_COMMON_TAB_INVQ30 and four zeros
extern TALKWELL_API const std::array<int32_t, 132> AUDIO_DRC_TAB_INVQ30;
// G_AUDIO_COMMON_WNR_LOG2_TABLE in the upper half, the (negative) step to the next value in the lower
extern TALKWELL_API const std::array<int32_t, 32> G_AUDIO_COMMON_LOG2TAB, AUDIO_DRC_LOG2_TAB;

}  // extern "C"
