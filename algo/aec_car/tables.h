// The windows and gains of the car's echo canceller, all for 16 kHz.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

extern "C" {

// Analysis, Q15: w(i) = 0.62 - 0.48 |x| + 0.38 cos(2 pi x), x = 2i / 1023 - 0.5, and 1 at the end
extern TALKWELL_API const std::array<int16_t, 512> Zelvo_srecar_common_addWinTab30ms_16K;
// Synthesis of 8 ms frames: w(i) over the sum of the four squares that overlap there.
extern TALKWELL_API const std::array<float, 512> testfilter1;
// Synthesis of 10 ms frames: 2/3 sin(pi i / 480), and the same in Q15.
extern TALKWELL_API const std::array<float, 480> Zelvo_srecar_common_delWinTab30ms_float_16k;
extern TALKWELL_API const std::array<int16_t, 480> Zelvo_srecar_common_delWinTab30ms_16K;

// -20 to +30 dB in steps of 1 dB, Q10, rounded down.
extern TALKWELL_API const std::array<int16_t, 51> Zelvo_srecar_common_gainTab;

// Zeros: the car has no high pass here, but the common block has pointers to one.
extern TALKWELL_API const std::array<int16_t, 28> Zelvo_srecar_common_hpFilterCoefA_16k,
    Zelvo_srecar_common_hpFilterCoefB_16k;

}  // extern "C"
