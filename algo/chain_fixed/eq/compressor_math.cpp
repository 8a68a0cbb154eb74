// The multi-band compressor's arithmetic.
#include <algorithm>

#include "algo/chain_fixed/eq/compressor_state.h"
#include "algo/common/alias.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/table_tools.h"

using namespace fix;

// The logarithm comes in Q11, so the shift is what q_out has beyond that: 8 bits up for dB in Q19.
int32_t zelvo_common_power2dB(int32_t x, int32_t q_in, int32_t q_out)
{
    return shl32(10 * AudioCommonLlog10(x, sat16(q_in)), sub32(q_out, 11));
}

int32_t zelvo_common_db2decimal(int32_t x, int32_t divisor, int32_t q_in, int32_t q_out)
{
    // The exponential is taken in Q24, which holds two decades: whole ones upwards are multiplied in.
    constexpr int32_t kDecadeQ24 = 1 << 24;
    // Ten decades on a Q24 value are about 1.7e17, which 64 bits still hold, so the loop below
    // can't overflow.
    constexpr int32_t kLimitQ24 = 10 * kDecadeQ24;
    const int32_t decades_q24 = std::clamp(divide_q(x, divisor, sat16(sub32(24, q_in))), -kLimitQ24, kLimitQ24);
    // Negative exponents give 0 here and go to the exponential whole, as their results are below 1
    // and fit.
    const int whole = std::max(decades_q24 / kDecadeQ24, 0);
    int64_t power_q24 = AudioCommonExp10(decades_q24 - whole * kDecadeQ24, 24);
    for (int i = 0; i < whole; ++i) {
        power_q24 *= 10;
    }
    return sat32(shl64(power_q24, sub32(q_out, 24)));
}

// ---- For hosts: nothing in the library calls these ----

namespace {

constexpr int kFadeBins = 8;

// Both parts of the complex bin take the same gain, so its phase stays. A Q26 gain must be below
// 32.
void scale_bin(int32_t* spectrum, int bin, int32_t gain_q26)
{
    spectrum[2 * bin] = scale_q(spectrum[2 * bin], gain_q26, 26);
    spectrum[2 * bin + 1] = scale_q(spectrum[2 * bin + 1], gain_q26, 26);
}

}  // namespace

// (1 - cos(pi (m + 1) / 9)) / 2
constexpr std::array<int32_t, kFadeBins> V_DRC_GAIN_SMOOTHING_COEFFS = fixed_frame::rounded_table<int32_t, kFadeBins>(
    [](int m) { return (1 - constmath::cos_turn(m + 1, 18)) * (1 << 30); });

void Zelvo_D_DRC_apply_gains(int32_t* spectrum, const int16_t* last_bins, const int32_t* gains_q26, int32_t bands,
                             int32_t fft_length)
{
    const auto& fade = V_DRC_GAIN_SMOOTHING_COEFFS;
    const int bins = fft_length / 2 + 1;
    int bin = 0;
    for (int band = 0; band < bands; ++band) {
        // A fade begins four bins before the band's last one: an edge at 10 fades over bins 6 to
        // 13. With the next edge at 14 the fade would begin at 10, but `bin` is already 14, so it
        // follows without a flat part.
        const int fade_start = band + 1 < bands ? std::min(last_bins[band] - kFadeBins / 2, bins) : bins;
        for (; bin < fade_start; ++bin) {
            scale_bin(spectrum, bin, gains_q26[band]);
        }
        // In the last band `bin` has reached `bins` by now, which keeps gains_q26[band + 1] from
        // being read past the end.
        for (int m = 0; m < kFadeBins && bin < bins; ++m, ++bin) {
            scale_bin(spectrum, bin,
                      add32(mul_round_q31(gains_q26[band], fade[kFadeBins - 1 - m]),
                            mul_round_q31(gains_q26[band + 1], fade[m])));
        }
    }
}
TALKWELL_ALIAS(Zelvo_D_DRC_apply_gains_base, Zelvo_D_DRC_apply_gains);

void Zelvo_D_DRC_compressor_post(int32_t* spectrum, const DdrcCompressor* compressor, int32_t fft_length)
{
    if (compressor->enabled == 0) {
        return;
    }
    int16_t last_bins[kDdrcMaxBands] = {};
    int32_t gains_q26[kDdrcMaxBands] = {};
    for (int band = 0; band < compressor->bandCount; ++band) {
        last_bins[band] = sat16(compressor->bands[band].lastBin);
        gains_q26[band] = compressor->bands[band].gainQ26;
    }
    Zelvo_D_DRC_apply_gains(spectrum, last_bins, gains_q26, compressor->bandCount, fft_length);
}

void Zelvo_D_DRC_int64_vec_power_cplx_int32(int64_t* out, const int32_t* bins, int32_t n)
{
    for (int k = 0; k < n; ++k) {
        out[k] = power2_64(bins[2 * k], bins[2 * k + 1]);
    }
}

int64_t Zelvo_D_DRC_int64_vec_sum_int64(const int64_t* values, int32_t n)
{
    int64_t sum = 0;
    for (int i = 0; i < n; ++i) {
        // Clamps at each step, so with mixed signs the order of the values matters once a limit is
        // hit.
        sum = add64(sum, values[i]);
    }
    return sum;
}

void Zelvo_D_DRC_int32_vec_mult_shl_int32_int32(int32_t* out, const int32_t* a, const int32_t* b, int32_t q, int32_t n)
{
    for (int i = 0; i < n; ++i) {
        // With q = 5 the shift is 26, which suits gains in Q26. It rounds down: -1.5 becomes -2.
        out[i] = sat32(shr64(int64_t{a[i]} * b[i], sub32(31, q)));
    }
}
