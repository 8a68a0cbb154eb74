/*
 * Gives the dynamic range control its division, logarithm and exponential by handing normalised or
 * clamped arguments to the shared fixed-point core; one division works in float instead.
 */
#include "algo/vqe/level/drc_math.h"

#include <cmath>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"

extern "C" {

// As AudioCommonLdivideQ, but a divisor of 0 counts as shifted by 31 places.
int32_t AudioVqeVoiceDrcLDivideQ2(int32_t a, int32_t d, int32_t q)
{
    const int shift = fix::headroom32(d);
    const fix::Recip recip = {fix::recip_q30(fix::abs32(fix::shl32(d, shift))), shift, d < 0};
    return fix::divide_by(a, fix::headroom32(a), recip, static_cast<int16_t>(q));
}

int32_t AudioVqeVoiceDrcLExp10i(int32_t x)
{
    return fix::exp10_q15(x);
}

int32_t AudioVqeDrcLog2(int32_t x)
{
    return AudioCommonLog2(x);
}

// ---- For hosts: nothing in the library calls these ----

int32_t AudioVqeVoiceDrcLDivideQ2Vc(int32_t a, int32_t d, int32_t q)
{
    float scale = 1.0f;
    // The cap stops the doubling at 2^100, which a float still holds, however large q is.
    for (int i = std::abs(static_cast<int16_t>(q)); i > 0 && scale < 1e30f; --i) {
        scale *= 2.0f;
    }
    const float quotient = static_cast<float>(a) / static_cast<float>(d);
    return fix::to_int32(static_cast<int16_t>(q) < 0 ? quotient / scale : quotient * scale);
}

int32_t AudioVqeVoiceDrcExp2s(int32_t x)
{
    // Clamping first keeps the exponent between -1 and just under 1.
    return fix::exp2_parabola_q14(fix::sat16(x));
}

int32_t AudioVqeVoiceDrcLlog2(int32_t x, int16_t* exponent, int16_t* fraction_q15)
{
    AudioCommonLlog2(x, exponent, fraction_q15);
    return 0;
}

int32_t AudioVqeDrcCalcSumAbsInt32(const int32_t* x, int32_t count)
{
    int32_t sum = 0;
    for (int32_t i = 0; i < count; ++i) {
        // A single magnitude is capped at INT32_MAX, but the sum wraps: 12 added to that gives
        // INT32_MIN + 11.
        sum = fix::wrap_add32(sum, fix::abs32(x[i]));
    }
    return sum;
}

}  // extern "C"
