// Division, logarithm and exponential of the dynamic range control. They are
// approximations that the control was tuned on: LExp10i, for one, lies 0.37 %
// above the exact value.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

extern "C" {

extern TALKWELL_API const std::array<int32_t, 132> AUDIO_DRC_TAB_INVQ30;
extern TALKWELL_API const std::array<int32_t, 32> AUDIO_DRC_LOG2_TAB;

TALKWELL_API int32_t AudioVqeVoiceDrcLDivideQ2(int32_t a, int32_t d, int32_t q);    // a / d in Q(q)
TALKWELL_API int32_t AudioVqeVoiceDrcLDivideQ2Vc(int32_t a, int32_t d, int32_t q);  // the same in float
TALKWELL_API int32_t AudioVqeVoiceDrcLExp10i(int32_t x);                            // 10^x, Q15 in and out
TALKWELL_API int32_t AudioVqeVoiceDrcExp2s(int32_t x);                              // 2^x, Q15 in, Q14 out
TALKWELL_API int32_t AudioVqeDrcLog2(int32_t x);                                    // Q15; 0 for x <= 0
TALKWELL_API int32_t AudioVqeVoiceDrcLlog2(int32_t x, int16_t* exponent, int16_t* fraction_q15);
TALKWELL_API int32_t AudioVqeDrcCalcSumAbsInt32(const int32_t* x, int32_t count);

}  // extern "C"
