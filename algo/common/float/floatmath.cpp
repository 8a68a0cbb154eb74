// The exported names of the scalar approximations.
#include "algo/common/float/floatmath.h"
#include "algo/common/alias.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/float/float.h"

extern "C" {

float AudioVqeVoiceAbsFloat(float x)
{
    return approx::abs(x);
}
TALKWELL_ALIAS(SreCarAbsFloat, AudioVqeVoiceAbsFloat);
TALKWELL_ALIAS(Zelvo_voipShf_fabsf_c, AudioVqeVoiceAbsFloat);
TALKWELL_ALIAS(CarAudioVqeVoiceAbsFloat, AudioVqeVoiceAbsFloat);

float AudioVqeVoiceSinFloat(float x)
{
    return approx::sin(x);
}
TALKWELL_ALIAS(AudioSrecarCommonSinfc, AudioVqeVoiceSinFloat);
TALKWELL_ALIAS(CarAudioVqeVoiceSinFloat, AudioVqeVoiceSinFloat);

float AudioVqeVoiceCosFloat(float x)
{
    return approx::cos(x);
}
TALKWELL_ALIAS(AudioSrecarCommonCosfc, AudioVqeVoiceCosFloat);
TALKWELL_ALIAS(CarAudioVqeVoiceCosFloat, AudioVqeVoiceCosFloat);

float AudioVqeVoiceArcsinFloat(float x)
{
    return approx::asin(x);
}
TALKWELL_ALIAS(CarAudioVqeVoiceArcsinFloat, AudioVqeVoiceArcsinFloat);
TALKWELL_ALIAS(AudioSrecarCommonAsinfc, AudioVqeVoiceArcsinFloat);

float AudioVqeVoiceArccosFloat(float x)
{
    return approx::acos(x);
}
TALKWELL_ALIAS(CarAudioVqeVoiceArccosFloat, AudioVqeVoiceArccosFloat);
TALKWELL_ALIAS(AudioSrecarCommonAcosfc, AudioVqeVoiceArccosFloat);

float AudioVqeVoiceArctanFloat(float x)
{
    return approx::atan(x);
}
TALKWELL_ALIAS(CarAudioVqeVoiceArctanFloat, AudioVqeVoiceArctanFloat);
TALKWELL_ALIAS(AudioSrecarCommonAtanfc, AudioVqeVoiceArctanFloat);

float AudioVqeVoiceArctanFloatOverFloat(float y, float x)
{
    return approx::atan2(y, x);
}
TALKWELL_ALIAS(AudioSrecarCommonAtan2fc, AudioVqeVoiceArctanFloatOverFloat);

float AudioVqeVoiceExpFloat(float x)
{
    return approx::exp(x);
}
TALKWELL_ALIAS(AecAudioVqeVoiceExpFloat, AudioVqeVoiceExpFloat);

float AudioVqeVoiceLogFloat(float x)
{
    return approx::log(x);
}

float AudioVqeVoiceLog10Float(float x)
{
    return approx::log10(x);
}

float AudioVqeVoicePowFloat(float x, float y)
{
    return approx::pow(x, y);
}

float AudioVqeVoiceFloorFloat(float x)
{
    return approx::floor(x);
}
TALKWELL_ALIAS(AudioSrecarCommonFloorfc, AudioVqeVoiceFloorFloat);

float AudioVqeVoiceCeilFloat(float x)
{
    return approx::ceil(x);
}
TALKWELL_ALIAS(Zelvo_voipShf_ceilf_c, AudioVqeVoiceCeilFloat);

float AudioVqeVoiceModFloat(float x, float y)
{
    return approx::fmod(x, y);
}
TALKWELL_ALIAS(Zelvo_voipShf_fmodf_c, AudioVqeVoiceModFloat);

float AudioVqeVoiceIntegerDecimal(float x, int32_t* integer)
{
    *integer = fix::to_int32(x);
    return x - static_cast<float>(*integer);
}
TALKWELL_ALIAS(Zelvo_voipShf_modf_c, AudioVqeVoiceIntegerDecimal);

float AudioVqeVoiceSqrt(float x)
{
    return approx::root(x);
}
TALKWELL_ALIAS(Zelvo_voipShf_sqrtf_c, AudioVqeVoiceSqrt);
TALKWELL_ALIAS(AecnnRef_sqrtf_c, AudioVqeVoiceSqrt);
TALKWELL_ALIAS(AudioQelSedFloatFftSqrtfC, AudioVqeVoiceSqrt);

float AudioVqeVoiceRsqrt(float x)
{
    return approx::reciprocal_root(x);
}
TALKWELL_ALIAS(Zelvo_voipShf_invsqrtf_c, AudioVqeVoiceRsqrt);

}  // extern "C"

// ---- For hosts: nothing in the library calls these ----
//
// Those named after the car echo canceller (...fc) clamp, do not guard, or shift exponents
// with the flagged operator; for a valid argument they agree with the others in every bit.
// The canceller itself takes the functions of floatmath.h.

namespace {

// x with the exponent field raised by n, by way of the saturating shift.
float scaled_with_flag(float x, int32_t n)
{
    return approx::from_bits(approx::bits(x) + static_cast<uint32_t>(LShl(n, 23)));
}

// As the other family's logarithm, but the sign of x counts as part of its exponent.
float logarithm_with_flag(float x, float of_two, const float (&of_mantissa)[8])
{
    const int32_t e = (static_cast<int32_t>(approx::bits(x)) >> 23) - 127;
    const float m = approx::from_bits(approx::bits(x) - static_cast<uint32_t>(LShl(e, 23)));
    return std::fma(static_cast<float>(e), of_two, approx::polynomial(m, of_mantissa));
}

}  // namespace

extern "C" {

float AudioVqeVoiceTanFloat(float x)
{
    constexpr float kSmallestCosine = 0x1p-52f;
    const float cosine = approx::cos(x);
    return approx::abs(cosine) < kSmallestCosine ? 0.0f : approx::sin(x) / cosine;
}

float AudioSrecarCommonTanfc(float x)
{
    return approx::sin(x) / approx::cos(x);
}

float AudioSrecarCommonExpfc(float x)
{
    constexpr float kLimit = 20.0f;
    return approx::exp(x > kLimit ? kLimit : x < -kLimit ? -kLimit : x);
}

float AudioSrecarCommonLogfc(float x)
{
    return logarithm_with_flag(x, approx::kLn2, approx::kLnOfMantissa);
}

float AudioSrecarCommonLog10fc(float x)
{
    return logarithm_with_flag(x, approx::kLog10Of2, approx::kLog10OfMantissa);
}

float AudioSrecarCommonPowfc(float x, float y)
{
    const approx::ExpParts parts = approx::exp_parts(y * AudioSrecarCommonLogfc(x));
    return scaled_with_flag(parts.p, parts.n);
}

}  // extern "C"
