#include "algo/fixed_frame/biquad.h"

#include <cstdlib>

#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_param.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;

namespace {

constexpr int32_t kOneQ23 = 1 << 23;
constexpr int32_t kOneQ26 = 1 << 26;

// num * 2^q / den, rounded; 0 for a zero divisor. Poles near the unit circle need the
// rounding, which the chain's usual division lacks.
int32_t divide_rounded(int32_t num, int32_t den, int q)
{
    if (den == 0) {
        return 0;
    }
    const int num_norm = norm32(abs32(num));
    const int den_norm = norm32(abs32(den));
    const int64_t mantissa_q31 = abs32(den) << den_norm;

    const RecipEntry& entry = G_AUDIO_COMMON_RECIP_TABLE[static_cast<size_t>(mantissa_q31 >> 23) & 127];
    int64_t recip_q30 = (int64_t{entry.value_q15} << 16) - ((entry.slope_q15 * (mantissa_q31 & 0x7FFFFF)) >> 14);
    const int64_t error_q41 = ((int64_t{1} << 61) - mantissa_q31 * recip_q30) >> 20;
    recip_q30 += shr_round64(recip_q30 * error_q41, 41);

    const int32_t quotient = sat32(shr_round64((abs32(num) << num_norm) * recip_q30, 61 + num_norm - den_norm - q));
    return (num < 0) != (den < 0) ? -quotient : quotient;
}

// The product keeps 15 fraction bits.
int32_t mul_q23(int32_t a, int32_t b)
{
    return shl32(mul_round_q31(a, b), 8);
}

// tan(pi f / rate), the centre after the bilinear transform's warping.
int32_t warped_centre_q23(int32_t centre_hz_q15, int32_t rate)
{
    const int32_t half_angle = divide_rounded(centre_hz_q15, rate, 16);
    return divide_rounded(AudioCommonSin(half_angle), AudioCommonCos(half_angle), 23);
}

}  // namespace

// Both poles lie inside the unit circle when |a2| < 1 and |a1| < 1 + a2.
bool biquad_is_stable(const AudioBiquadState& state)
{
    // Rounding leaves up to 480 of a distance that is none; the least real one is 1040.
    constexpr int64_t kRoundingQ26 = 1000;
    const int64_t a2 = -int64_t{state.a2Neg};
    return a2 < kOneQ26 && kOneQ26 + a2 - std::abs(int64_t{state.a1Neg}) > kRoundingQ26;
}

extern "C" {

int32_t AudioBiquadInit(AudioBiquadState* state, int32_t rate, int32_t type)
{
    if (state == nullptr) {
        return kBiquadNullPointer;
    }
    *state = {};
    state->rate = rate;
    state->type = type;
    state->b0 = kOneQ26;
    return kCommonOk;
}

// With K the warped centre, both polynomials are (1 + w + K^2) + 2 (K^2 - 1) / z + (1 - w + K^2) / z^2.
// The width w is K / Q in one and that times the gain in the other.
int32_t AudioBiquadSetparam(AudioBiquadState* state, const int32_t* params_q15)
{
    if (state == nullptr || params_q15 == nullptr) {
        return kBiquadNullPointer;
    }
    const int32_t centre_q23 = warped_centre_q23(params_q15[kBiquadCentreHz], state->rate);
    const int32_t square_q23 = mul_q23(centre_q23, centre_q23);
    const int32_t gain_q15 = AudioCommonLexp10i(divide_rounded(abs32(params_q15[kBiquadGainDb]), 20, 0));
    const int32_t narrow_q23 = divide_rounded(centre_q23, params_q15[kBiquadQuality], 15);
    const int32_t wide_q23 = mul_q23(shl32(gain_q15, 8), narrow_q23);

    const bool boost = params_q15[kBiquadGainDb] >= 0;
    const int32_t zero_width_q23 = boost ? wide_q23 : narrow_q23;
    const int32_t pole_width_q23 = boost ? narrow_q23 : wide_q23;
    const auto first = [&](int32_t width_q23) { return add32(add32(kOneQ23, width_q23), square_q23); };
    const auto last = [&](int32_t width_q23) { return add32(sub32(kOneQ23, width_q23), square_q23); };
    const int32_t a0_q23 = first(pole_width_q23);
    const int32_t half_middle_q16 = shr_round32(sub32(square_q23, kOneQ23), 7);

    state->b0 = divide_rounded(first(zero_width_q23), a0_q23, 26);
    state->b1 = divide_rounded(half_middle_q16, a0_q23, 26 + 7 + 1);
    state->b2 = divide_rounded(last(zero_width_q23), a0_q23, 26);
    state->a1Neg = -state->b1;
    state->a2Neg = divide_rounded(neg32(last(pole_width_q23)), a0_q23, 26);
    return kCommonOk;
}

void AudioBiquadProcess(AudioBiquadState* state, int32_t* samples, int32_t count)
{
    AudioBiquadState section = *state;
    for (int32_t i = 0; i < count; ++i) {
        const int32_t x = samples[i];
        const int32_t y = sat32(shr_round64(add64(section.s1, mul2_32(section.b0, x)), 27));
        section.s1 = add64(add64(section.s2, mul2_32(section.b1, x)), mul2_32(section.a1Neg, y));
        section.s2 = add64(mul2_32(section.b2, x), mul2_32(section.a2Neg, y));
        samples[i] = y;
    }
    *state = section;
}

}  // extern "C"
