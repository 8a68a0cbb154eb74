// The normalised LMS filter: weight_p += mu * G * conj(X_p), with one G for all partitions
// of a bin. G is the error over the power of reference and error together, so that a loud
// near talker slows the filter down; a sudden error and a large G are both cut back.
#include "algo/aec_fixed/state.h"
#include "algo/fixed_frame/kalman.h"
#include "algo/fixed_frame/table_tools.h"

using namespace aec_fixed;

constinit const std::array<int16_t, 129> G_AUDIO_AEC_GASGAIN_2POW_0TO1_DIV2_Q15 =
    fixed_frame::rounded_table<int16_t, 129>([](int i) { return constmath::exp2(i / 128.0) * 16384; });

namespace {

// The largest |G| for each nlmsStepMode, in units of 1 / sample.
constexpr int32_t kLargestUpdateQ31[] = {q31(5e-7), q31(5e-6), q31(5e-5), q31(5e-4)};
constexpr int kWeightBits = 28;

// Turns a bin's error into the words of error / power, and returns their fraction bits.
int divide_bin(int32_t* bin, int64_t power)
{
    const Normalised den = leading_word(std::max<int64_t>(power, 1));
    const int64_t reciprocal_q30 = recip_q30(den.mantissa);
    const int norm = std::min(headroom32(bin[0]), headroom32(bin[1]));
    bin[0] = static_cast<int32_t>(((bin[0] << norm) * reciprocal_q30) >> 31);
    bin[1] = static_cast<int32_t>(((bin[1] << norm) * reciprocal_q30) >> 31);
    return 62 + norm - den.norm;
}

}  // namespace

void AecNlmsAdjustStepCoef(const AudioAecState* state, const int32_t* updates, const int16_t* exponents,
                           int32_t* factors_q31)
{
    const int64_t largest_q31 = kLargestUpdateQ31[state->tuning.nlmsStepMode];
    const int bins = state->binCount;
    for (int k = 0; k < bins; ++k) {
        const Normalised square = leading_word(std::max<int64_t>(power_at(updates, k), 1));
        // The logarithm of a square in Q15 is that of its root in Q16.
        const int32_t square_log_q15 = (log2_coarse_q31(square.mantissa) >> 16) + (62 - square.norm) * 32768;
        const int32_t inverse_log_q16 = exponents[k] * 65536 - square_log_q15;
        const int32_t inverse_q14 = G_AUDIO_AEC_GASGAIN_2POW_0TO1_DIV2_Q15[(inverse_log_q16 >> 9) & 127];
        // Unshifted, the product is far above 1 already.
        const int64_t factor = (largest_q31 * inverse_q14 << 16) >> std::clamp(30 - (inverse_log_q16 >> 16), 0, 63);
        factors_q31[k] = static_cast<int32_t>(std::min<int64_t>(factor, kMax32));
    }
}

void AecFilterUpdateNlms(const AudioAecState* state, AecFilterChannel* channel, const int32_t* error,
                         const int64_t* error_power)
{
    const int bins = state->binCount;
    const int partitions = channel->partCount;
    int32_t updates[2 * kMaxBins];
    int16_t exponents[kMaxBins] = {};
    int32_t factors_q31[kMaxBins];

    AecAdjustSignal(state, error, updates, error_power, channel->errPowSlow);
    for (int k = 0; k < bins; ++k) {
        const int64_t power = add64(scaled(channel->farPower[k], partitions, 0), channel->errPowFast[k]);
        exponents[k] = static_cast<int16_t>(divide_bin(updates + 2 * k, power) - state->specExp);
    }
    AecNlmsAdjustStepCoef(state, updates, exponents, factors_q31);

    const int32_t mu_q31 = channel->nlmsMu;
    const int to_weight_bits = state->specExp - kWeightBits;
    int32_t shifts[kMaxBins];
    for (int k = 0; k < bins; ++k) {
        const int32_t factor_q31 = factors_q31[k];
        updates[2 * k] = mul_q31(mul_round_q31(updates[2 * k], factor_q31), mu_q31);
        updates[2 * k + 1] = mul_q31(mul_round_q31(updates[2 * k + 1], factor_q31), mu_q31);
        // The divisor holds the error's own power, which keeps the shift positive.
        shifts[k] = std::clamp(exponents[k] + to_weight_bits, 1, 62) - 1;
    }
    const auto far = spectra_by_age(*state, *channel);
    for (int p = 0; p < partitions; ++p) {
        fixed_frame::move_taps(channel->nlmsWeights + 2 * p * bins, updates, shifts, far[p], bins);
    }
}
