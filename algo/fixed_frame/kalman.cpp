// In each bin, with P the uncertainty, S the references' power and Phi the error's:
//
//   K = P / (Phi + S P)      tap += 2 K E conj(R)      P += 0.0001 - P K S / 3
//
// Powers are doubled squares. They span 63 bits, so K is a mantissa and a shift.
#include "algo/fixed_frame/kalman.h"

#include <algorithm>

#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/tables.h"

using namespace fix;

namespace {

constexpr int32_t kLeastUncertaintyQ31 = q31(0.01);
constexpr int32_t kDriftQ31 = q31(0.0001);  // what each frame adds: the path may have moved
constexpr int32_t kLearnQ31 = q31(1.0 / 3);
constexpr int32_t kErrorFollowQ31 = 1288490188;  // 0.6
constexpr int kTapBits = 28;

using Wide = __int128;

// 1 / m in Q62 for m in Q63 from 0.5 to 1: a seed of eight bits and two Newton steps.
int64_t reciprocal_q62(int64_t m_q63)
{
    int64_t y = G_AUDIO_COMMON_TAB_INVQ62[static_cast<size_t>(m_q63 >> 55) & 127];
    for (int step = 0; step < 2; ++step) {
        const int64_t error_q61 = (int64_t{1} << 61) - static_cast<int64_t>((Wide{m_q63} * y) >> 64);
        y += 8 * static_cast<int64_t>((Wide{y} * error_q61) >> 64);
    }
    return y;
}

// K = mantissa / 2^shift
struct Gain {
    int32_t mantissa;
    int shift;
};

// S = mantissa * 2^(32 - norm), for S above 0.
struct ReferencePower {
    int32_t mantissa;
    int norm;
};

Gain kalman_gain(int32_t uncertainty_q31, int64_t error_power, ReferencePower power)
{
    // Both terms of the divisor times 2^scale, each below 2^62.
    const int scale = std::min(headroom64(error_power), power.norm) - 1;
    const int64_t divisor = (scale < 0 ? error_power >> 1 : error_power << scale) +
                            ((int64_t{power.mantissa} * uncertainty_q31) >> (power.norm - 1 - scale));
    const int divisor_norm = headroom64(divisor);
    const int uncertainty_norm = headroom32(uncertainty_q31);
    const int64_t reciprocal_q30 = reciprocal_q62(divisor << divisor_norm) >> 32;
    return {static_cast<int32_t>((reciprocal_q30 * (uncertainty_q31 << uncertainty_norm)) >> 31),
            93 + uncertainty_norm - scale - divisor_norm};
}

// K times a power of at most S, which is at most 1.
int32_t explained_share_q31(Gain gain, int32_t power_mantissa, int power_norm)
{
    const int shift = std::min(gain.shift + power_norm - 63, 63);
    return sat32((int64_t{gain.mantissa} * power_mantissa) >> shift);
}

void move_taps(int32_t* taps_q28, Gain gain, const int32_t* error, const int32_t* const* references, int32_t tap_count,
               int32_t bin, int32_t bins)
{
    const int error_norm = std::min(headroom32(error[0]), headroom32(error[1]));
    const int64_t step_re = (int64_t{gain.mantissa} * (error[0] << error_norm)) >> 31;
    const int64_t step_im = (int64_t{gain.mantissa} * (error[1] << error_norm)) >> 31;
    const int shift = gain.shift + error_norm - 31 - kTapBits - 1;
    for (int32_t t = 0; t < tap_count; ++t) {
        const int32_t* const reference = references[t] + 2 * bin;
        int32_t* const tap = taps_q28 + 2 * (t * bins + bin);
        tap[0] = sat32(add64(tap[0], shr_round64(step_re * reference[0] + step_im * reference[1], shift)));
        tap[1] = sat32(add64(tap[1], shr_round64(step_im * reference[0] - step_re * reference[1], shift)));
    }
}

int64_t bin_power(const int32_t* spectrum, int32_t bin)
{
    return power2_64(spectrum[2 * bin], spectrum[2 * bin + 1]);
}

int32_t take_away(int32_t value, Wide sum_q28)
{
    return sub32(value, sat32(static_cast<int64_t>(sum_q28 >> kTapBits)));
}

}  // namespace

extern "C" {

void AudioCommonFiltering(const int32_t* in, const int32_t* const* references, const int32_t* taps_q28, int32_t* out,
                          int32_t tap_count, int32_t bins)
{
    for (int32_t k = 0; k < bins; ++k) {
        Wide re_q28 = 0;
        Wide im_q28 = 0;
        for (int32_t t = 0; t < tap_count; ++t) {
            const int64_t tap_re = taps_q28[2 * (t * bins + k)];
            const int64_t tap_im = taps_q28[2 * (t * bins + k) + 1];
            const int32_t* const reference = references[t] + 2 * k;
            re_q28 += tap_re * reference[0] - tap_im * reference[1];
            im_q28 += add64(tap_re * reference[1], tap_im * reference[0]);
        }
        out[2 * k] = take_away(in[2 * k], re_q28);
        out[2 * k + 1] = take_away(in[2 * k + 1], im_q28);
    }
}

void AudioCommonFilterKalman(int32_t* taps_q28, uint32_t* uncertainty_q31, int64_t* error_power, int32_t tap_count,
                             const int32_t* const* references, const int32_t* error, int32_t* factor_q31,
                             const int16_t* adapt, int32_t force, int32_t bins)
{
    for (int32_t k = 0; k < bins; ++k) {
        const bool adapting = force != 0 || adapt[k] != 0;
        int32_t uncertainty =
            static_cast<int32_t>(std::clamp<uint32_t>(uncertainty_q31[k], kLeastUncertaintyQ31, kMax32));
        int64_t phi = std::max<int64_t>(error_power[k], 0);
        if (force != 0 || !adapting) {
            phi += static_cast<int64_t>((Wide{bin_power(error, k) - phi} * kErrorFollowQ31) >> 31);
            error_power[k] = phi;
        }

        int64_t total = 0;
        for (int32_t t = 0; t < tap_count; ++t) {
            total = add64(total, bin_power(references[t], k));
        }

        int32_t factor = kMax32;
        int32_t learned_q31 = 0;
        if (total > 0) {
            const int norm = headroom64(total);
            const ReferencePower power = {high32(total << norm), norm};
            const Gain gain = kalman_gain(uncertainty, phi, power);
            for (int32_t t = 0; t < tap_count; ++t) {
                const int32_t share_q31 = explained_share_q31(gain, high32(bin_power(references[t], k) << norm), norm);
                factor = static_cast<int32_t>(shr_round64(int64_t{factor} * (kMax32 - share_q31), 31));
            }
            if (adapting && taps_q28 != nullptr) {
                move_taps(taps_q28, gain, error + 2 * k, references, tap_count, k, bins);
            }
            learned_q31 = mul_q31(mul_q31(explained_share_q31(gain, power.mantissa, norm), kLearnQ31), uncertainty);
        }
        if (adapting) {
            uncertainty = add32(uncertainty, kDriftQ31 - learned_q31);
        }
        uncertainty_q31[k] = static_cast<uint32_t>(uncertainty);
        factor_q31[k] = factor;
    }
}

int64_t AudioCommonRecipf64(uint64_t x, int32_t in_exponent, int32_t out_exponent)
{
    if (x == 0) {
        return kMax64;
    }
    const int zeros = std::countl_zero(x);
    const auto m_q63 = static_cast<int64_t>((x << zeros) >> 1);
    return shl64(reciprocal_q62(m_q63), sat32(int64_t{in_exponent} + zeros - 2 - out_exponent));
}

}  // extern "C"
