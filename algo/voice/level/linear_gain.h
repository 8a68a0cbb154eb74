// From a gain in dB to a factor, as the DRC and the limiter work it out.
#pragma once

#include "algo/common/fixed/fixcore.h"
#include "algo/fixed_frame/idioms.h"

inline int32_t linear_gain_q15(int32_t gain_db_q10)
{
    using namespace fix;
    // 410 / 256 takes dB in Q10 to twentieths in Q15.
    const int32_t amplitude_q15 = exp10_q15(scale_q(abs32(gain_db_q10), 410, 8));
    return gain_db_q10 < 0 ? divide_q(kOneQ15, amplitude_q15, 15) : amplitude_q15;
}
