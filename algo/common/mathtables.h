// The constant tables that the maths exports by name. Each is made by a formula,
// which stands beside it; the source files build them when they are compiled.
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

// One size of the fixed-point real FFT.
struct AudioCommonRfft16Desc {
    int32_t N;                     // complex points
    const int16_t* inc;            // order of the butterflies in the middle stages
    const int16_t* const* stages;  // twiddle tables, first stage first
};

extern "C" {

// ---- Division, roots, logarithms, exponentials ----

// 2^39 / (257 + 2k), rounded down: reciprocals of 0.5 ... 1 in Q30
extern TALKWELL_API const std::array<int32_t, 128> G_AUDIO_COMMON_TAB_INVQ30;
extern TALKWELL_API const std::array<int32_t, 132> AUDIO_DRC_TAB_INVQ30;  // the same and four zeros
// root and half its reciprocal of (2k + 1) / 256
extern TALKWELL_API const std::array<SqrtEntry, 128> G_AUDIO_COMMON_SQRT_32_TAB;
// 1 / (2m) and 1 / (2m)^2 for m = 0.5 + k / 256
extern TALKWELL_API const std::array<RecipEntry, 129> G_AUDIO_COMMON_RECIP_TABLE, G_AUDIO_COMMON_SWS_RECIP_TABLE;
// log2(1 + i / 32) in Q15: the values, and packed with the (negative) step to the next one in the lower half
extern TALKWELL_API const std::array<uint16_t, 33> G_AUDIO_COMMON_WNR_LOG2_TABLE;
extern TALKWELL_API const std::array<int32_t, 32> G_AUDIO_COMMON_LOG2TAB, AUDIO_DRC_LOG2_TAB;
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

// ---- Fixed-point FFT ----

// For k = 0 ... L/4 - 1 the factors W^k, W^2k, W^3k as (re, im) in Q15, W being one L-th of a turn
extern TALKWELL_API const std::array<int16_t, 12> G_AUDIO_COMMON_FFT_TWD_R8, G_AUDIO_COMMON_IFFT_TWD_R8;
extern TALKWELL_API const std::array<int16_t, 24> G_AUDIO_COMMON_FFT_TWD16, G_AUDIO_COMMON_IFFT_TWD16;
extern TALKWELL_API const std::array<int16_t, 48> G_AUDIO_COMMON_FFT_TWD32, G_AUDIO_COMMON_IFFT_TWD32;
extern TALKWELL_API const std::array<int16_t, 96> G_AUDIO_COMMON_FFT_TWD64, G_AUDIO_COMMON_IFFT_TWD64;
extern TALKWELL_API const std::array<int16_t, 192> G_AUDIO_COMMON_FFT_TWD128, G_AUDIO_COMMON_IFFT_TWD128;
extern TALKWELL_API const std::array<int16_t, 384> G_AUDIO_COMMON_FFT_TWD256, G_AUDIO_COMMON_IFFT_TWD256;
extern TALKWELL_API const std::array<int16_t, 768> G_AUDIO_COMMON_FFT_TWD512, G_AUDIO_COMMON_IFFT_TWD512;
// (sin, cos) of 2 pi k / 1024 in Q15
extern TALKWELL_API const std::array<int16_t, 512> G_AUDIO_COMMON_TWIDDLESPLIT;
extern TALKWELL_API const std::array<int16_t, 4> G_AUDIO_COMMON_FFT_INC64;
extern TALKWELL_API const std::array<int16_t, 8> G_AUDIO_COMMON_FFT_INC128;
extern TALKWELL_API const std::array<int16_t, 32> G_AUDIO_COMMON_FFT_INC256;
extern TALKWELL_API const std::array<int16_t, 64> G_AUDIO_COMMON_FFT_INC512;
extern TALKWELL_API const AudioCommonRfft16Desc G_AUDIO_COMMON_RFFT16_128, G_AUDIO_COMMON_RFFT16_256,
    G_AUDIO_COMMON_RFFT16_512, G_AUDIO_COMMON_RFFT16_1024, G_AUDIO_COMMON_RIFFT16_128, G_AUDIO_COMMON_RIFFT16_256,
    G_AUDIO_COMMON_RIFFT16_512, G_AUDIO_COMMON_RIFFT16_1024;

// ---- Float FFT: complex twiddles of each length, second stage before third ----

extern TALKWELL_API const std::array<float, 224> R16X8_LEN_128_FORWARD_TWIDDLES_FLOAT32,
    R16X8_LEN_128_BACKWARD_TWIDDLES_FLOAT32, RADIX16_LEN128_FORWARD_TWIDDLES_FLOAT32;
extern TALKWELL_API const std::array<float, 480> RADIX16_LEN256_FORWARD_TWIDDLES_FLOAT32,
    RADIX16_LEN256_BACKWARD_TWIDDLES_FLOAT32;
extern TALKWELL_API const std::array<float, 1008> RADIX8_LEN512_FORWARD_TWIDDLES_FLOAT32,
    RADIX8_LEN512_BACKWARD_TWIDDLES_FLOAT32;
extern TALKWELL_API const std::array<float, 2016> RADIX8_LEN1024_FORWARD_TWIDDLES_FLOAT32,
    RADIX8_LEN1024_BACKWARD_TWIDDLES_FLOAT32;

}  // extern "C"
