// The window pairs of the float chains. Frames overlap by three (480 points,
// 10 ms frames) or four (1024 points, 16 ms frames), and the products of the
// analysis and the synthesis window add up to 1.
#pragma once

#include <array>

#include "talkwell/export.h"

extern "C" {

// sin(pi n / 480), and two thirds of it
extern TALKWELL_API const std::array<float, 480> AUDIO_VQE_VOICE_WA_512, AUDIO_VQE_VOICE_WS_512;
// 0.62 - 0.48 |n / 1023 - 0.5| - 0.38 cos(2 pi n / 1023), and the same over the
// sum of its squares at n, n + 256, n + 512, n + 768
extern TALKWELL_API const std::array<float, 1024> AUDIO_VQE_VOICE_WA_1024, AUDIO_VQE_VOICE_WS_1024,
    AUDIO_VQE_VOICE_Wa16K, AUDIO_VQE_VOICE_Ws16K;

// The same analysis windows, as the echo canceller knows them for its references.
extern TALKWELL_API const std::array<float, 480> AUDIO_VQE_AEC_AF_WA16K_480;
extern TALKWELL_API const std::array<float, 1024> AUDIO_VQE_AEC_AF_WA16K_1024;

}  // extern "C"
