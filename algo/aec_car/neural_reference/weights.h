// The neural reference's two sets of weights. The second, *_top, is for hosts: nothing in the
// library runs with it. Every kernel has its oldest tap first.
#pragma once

#include <array>

#include "talkwell/export.h"

extern "C" {

// Layer 1: [output channel][tap]
extern TALKWELL_API const std::array<float, 50> kernel, kernel_top;
// Layers 2, 3 and 4: [output channel][tap][input channel]
extern TALKWELL_API const std::array<float, 125> kernel2, kernel2_top, kernel2_2, kernel2_2_top, kernel2_3,
    kernel2_3_top;
// Of layers 2 and 4
extern TALKWELL_API const std::array<float, 5> bias, bias_top, bias_2, bias_2_top;
// Layer 5: [input channel], and its bias
extern TALKWELL_API const std::array<float, 5> kernel3, kernel3_top;
extern TALKWELL_API const std::array<float, 1> bias2, bias2_top;
// The decimator and the output filter
extern TALKWELL_API const std::array<float, 151> lowpassDecimate3fir, lowpassDecimate3fir_top;
extern TALKWELL_API const std::array<float, 256> kernel5, kernel5_top;

}  // extern "C"
