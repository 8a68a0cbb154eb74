// The exported names of the functions that work on the processor's vectors: one,
// two or four floats at a time, and whole arrays of them.
#include <cmath>

#include "algo/common/alias.h"
#include "algo/common/float/float.h"
#include "algo/common/float/floatmath.h"
#include "algo/common/float/lanes.h"

namespace {

FloatX4 widen(FloatX2 x)
{
    return FloatX4{x[0], x[1], x[0], x[1]};
}

FloatX2 narrow(FloatX4 x)
{
    return FloatX2{x[0], x[1]};
}

}  // namespace

extern "C" {

float AudioVqeVoiceNeonRecpOne(float x)
{
    return reciprocal4(splat4(x))[0];
}
TALKWELL_ALIAS(zelvo_voipShf_recp_f1, AudioVqeVoiceNeonRecpOne);

FloatX2 AudioVqeVoiceNeonRecpTwo(FloatX2 x)
{
    return narrow(reciprocal4(widen(x)));
}
TALKWELL_ALIAS(zelvo_voipShf_recp_f2, AudioVqeVoiceNeonRecpTwo);

FloatX4 AudioVqeVoiceNeonRecpFour(FloatX4 x)
{
    return reciprocal4(x);
}
TALKWELL_ALIAS(zelvo_voipShf_recp_f4, AudioVqeVoiceNeonRecpFour);

float AudioVqeVoiceNeonSqrtOne(float x)
{
    return root4(splat4(x))[0];
}
TALKWELL_ALIAS(zelvo_voipShf_sqrt_f1, AudioVqeVoiceNeonSqrtOne);

FloatX2 AudioVqeVoiceNeonSqrtTwo(FloatX2 x)
{
    return narrow(root4(widen(x)));
}
TALKWELL_ALIAS(zelvo_voipShf_sqrt_f2, AudioVqeVoiceNeonSqrtTwo);

FloatX4 AudioVqeVoiceNeonSqrtFour(FloatX4 x)
{
    return root4(x);
}
TALKWELL_ALIAS(zelvo_voipShf_sqrt_f4, AudioVqeVoiceNeonSqrtFour);

FloatX2 AudioVqeVoiceNeonSqrtRecpTwo(FloatX2 x)
{
    return narrow(reciprocal_root4(widen(x)));
}
TALKWELL_ALIAS(zelvo_voipShf_sqrt_recp_f2, AudioVqeVoiceNeonSqrtRecpTwo);

FloatX4 AudioVqeVoiceNeonSqrtRecpFour(FloatX4 x)
{
    return reciprocal_root4(x);
}
TALKWELL_ALIAS(zelvo_voipShf_sqrt_recp_f4, AudioVqeVoiceNeonSqrtRecpFour);

FloatX4 AudioVqeVoiceNeonDivFour(FloatX4 a, FloatX4 b)
{
    return divide4(a, b);
}
TALKWELL_ALIAS(zelvo_voipShf_div_f4, AudioVqeVoiceNeonDivFour);

FloatX4 AudioVqeVoiceNeonExpFour(FloatX4 x)
{
    return exp4(x);
}
TALKWELL_ALIAS(AEC_NeonExpFour, AudioVqeVoiceNeonExpFour);
TALKWELL_ALIAS(AudioNeonExpFour, AudioVqeVoiceNeonExpFour);

// The rest behind the last four takes the maths library's logarithm, which gives
// -infinity for 0 where the lanes give no number.
void LogVec(const float* src, float* dst, int32_t n)
{
    int32_t i = 0;
    for (; n - i >= 4; i += 4) {
        store4(dst + i, log4(load4(src + i)));
    }
    for (; i < n; i++) {
        dst[i] = static_cast<float>(std::log(static_cast<double>(src[i])));
    }
}

}  // extern "C"
