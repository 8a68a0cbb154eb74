// The constant tables that the FFTs export by name; the source files build them
// when they are compiled.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

extern "C" {

// Float FFT: complex twiddles of each length, second stage before third
extern TALKWELL_API const std::array<float, 224> R16X8_LEN_128_FORWARD_TWIDDLES_FLOAT32,
    R16X8_LEN_128_BACKWARD_TWIDDLES_FLOAT32;
extern TALKWELL_API const std::array<float, 480> RADIX16_LEN256_FORWARD_TWIDDLES_FLOAT32,
    RADIX16_LEN256_BACKWARD_TWIDDLES_FLOAT32;
extern TALKWELL_API const std::array<float, 1008> RADIX8_LEN512_FORWARD_TWIDDLES_FLOAT32,
    RADIX8_LEN512_BACKWARD_TWIDDLES_FLOAT32;
extern TALKWELL_API const std::array<float, 2016> RADIX8_LEN1024_FORWARD_TWIDDLES_FLOAT32,
    RADIX8_LEN1024_BACKWARD_TWIDDLES_FLOAT32;

// ---- For hosts: nothing in the library reads these ----
//
// The fixed-point FFT has the same factors, sorted for lanes.

extern TALKWELL_API const std::array<float, 224> RADIX16_LEN128_FORWARD_TWIDDLES_FLOAT32;

// One size of the fixed-point real FFT.
struct AudioCommonRfft16Desc {
    int32_t N;                     // complex points
    const int16_t* inc;            // order of the butterflies in the middle stages
    const int16_t* const* stages;  // twiddle tables, first stage first
};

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

}  // extern "C"
