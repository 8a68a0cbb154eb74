// The dynamic range control's own names for the common division, logarithm and
// exponential.
#pragma once

#include <cstdint>

#include "algo/common/fixed/fixtables.h"
#include "talkwell/export.h"

extern "C" {

TALKWELL_API int32_t AudioVqeVoiceDrcLDivideQ2(int32_t a, int32_t d, int32_t q);  // a / d in Q(q)
TALKWELL_API int32_t AudioVqeVoiceDrcLExp10i(int32_t x);                          // 10^x, Q15 in and out
TALKWELL_API int32_t AudioVqeDrcLog2(int32_t x);                                  // Q15; 0 for x <= 0

// ---- For hosts: nothing in the library calls these ----
TALKWELL_API int32_t AudioVqeVoiceDrcLDivideQ2Vc(int32_t a, int32_t d, int32_t q);  // the same in float
TALKWELL_API int32_t AudioVqeVoiceDrcExp2s(int32_t x);                              // 2^x, Q15 in, Q14 out
TALKWELL_API int32_t AudioVqeVoiceDrcLlog2(int32_t x, int16_t* exponent, int16_t* fraction_q15);
TALKWELL_API int32_t AudioVqeDrcCalcSumAbsInt32(const int32_t* x, int32_t count);

}  // extern "C"
