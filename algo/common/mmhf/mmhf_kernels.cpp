// Levels, logarithms, exponentials and quotients over the bins of the hands-free
// noise reducer, in integers: powers have 64 bits, spectra 32.
#include "algo/common/fft/fft.h"
#include "algo/common/mmhf/mmhf.h"
#include "algo/common/mmhf/mmhf_core.h"

using namespace fix;

namespace {

// e^x = fraction / 2^60 * 2^(octaves + 14), for |x| < 64 in Q16.
struct Exponential {
    int64_t fraction_q60;
    int octaves;
};

Exponential exponential(int32_t x_q16)
{
    const int32_t log2_q25 = log2_of_exp_q25(x_q16);
    return {exp2_fraction_q60(log2_q25), (log2_q25 >> 25) - 14};
}

int64_t bin_power(const int32_t* bin)
{
    return add64(int64_t{bin[0]} * bin[0], int64_t{bin[1]} * bin[1]);
}

// `power` gives the k-th of n powers. Each is shifted before the sum, which costs
// quiet bins their last bits.
template <class Power>
int16_t mean_level_db_q8(uint32_t n, Power power)
{
    if (n == 0) {
        return 0;
    }
    const int shift = std::bit_width(n) - 1;
    int64_t sum = 0;
    for (uint32_t k = 0; k < n; ++k) {
        sum = add64(sum, power(k) >> shift);
    }
    const int norm = headroom64(sum);
    const Normalised mean = normalise(quotient(normalise(shl64(sum, norm)), normalise(n), shift));
    return level_db_q8(mean.mantissa, 48 - mean.norm - norm);
}

// log2 of the power of a bin in Qq, in Q15. No power counts less than 1 before its
// format is taken off.
int32_t log2_power_q15(const int32_t* bin, int16_t q)
{
    const auto [mantissa, norm] = normalise(std::max<int64_t>(bin_power(bin), 1));
    const int32_t fraction_q25 = log2_fine_q25(mantissa);
    const int32_t log2_q15 = (fraction_q25 - norm * (1 << 25) + 48 * (1 << 25)) >> 10;
    return add32(sat32((int64_t{15} - 2 * q) * 32768), log2_q15);
}

int64_t natural_log_q47(int32_t log2_q15)
{
    constexpr int32_t kLn2Q31 = 1488522236;
    return int64_t{2} * log2_q15 * kLn2Q31;
}

// 10^-|x|
int16_t negative_power_of_ten_q15(int32_t x_q15)
{
    constexpr int32_t kLargestQ15 = 157810;  // 4.816 decades
    const int32_t power_q15 = exp10_q15(std::min(abs32(x_q15), kLargestQ15));
    const int norm = headroom32(power_q15);  // at most 15
    return sat16(((recip_q30(power_q15 << norm) >> (30 - norm)) + 1) >> 1);
}

}  // namespace

void Zelvo_MMHF_Sigmoid_HIFI(int32_t* out_q31, const int32_t* x_q16, int32_t n)
{
    for (int32_t k = 0; k < (n & ~1); ++k) {
        const auto [fraction_q60, octaves] = exponential(x_q16[k]);
        // 1 + e^x in as many fraction bits as the larger of the two leaves.
        const int one_q = std::min(46 - octaves, 61);
        const int64_t sum = shr64(fraction_q60, 46 - octaves - one_q) + shr64(int64_t{1} << 61, 61 - one_q);
        const Normalised den = normalise(sum);
        // The sum is at least 1, so the result is shifted left by one place at most.
        out_q31[k] = sat32((int64_t{recip_q30(den.mantissa)} * 2) >> std::min(63 - one_q - den.norm, 63));
    }
}

void Zelvo_MMHF_10Log10_HIFI(const int64_t* x, int16_t q, int16_t* out_db_q8, int32_t n)
{
    for (int32_t k = 0; k < n; ++k) {
        const auto [mantissa, norm] = normalise(x[k]);
        out_db_q8[k] = level_db_q8(mantissa, static_cast<int16_t>(62 - norm - q));
    }
}

int16_t Zelvo_MMHF_Power_HIFI(const int32_t* bins, uint32_t n)
{
    return mean_level_db_q8(n, [bins](uint32_t k) { return bin_power(bins + 2 * size_t{k}); });
}

int16_t Zelvo_MMHF_Power_opt(const int64_t* powers, uint32_t n)
{
    return mean_level_db_q8(n, [powers](uint32_t k) { return powers[k]; });
}

void Zelvo_MMHF_PrioriSNRCep_HIFI(const int32_t* x, int32_t n, int16_t q, const int64_t* noise, int32_t* out)
{
    for (int32_t k = 0; k < (n & ~1); ++k) {
        const auto [fraction_q60, octaves] = exponential(x[2 * k]);
        const Normalised den = normalise(std::max<int64_t>(noise[k], 1));
        out[k] = rounded_quotient(normalise(fraction_q60), den, q + 1 + octaves);
    }
}

int32_t Zelvo_MMHF_VecPowLn_Q_HIFI(int32_t* out, const int32_t* bins, int16_t q, int32_t n)
{
    if (n < 2) {
        return 78;
    }
    // The smallest headroom sets the format of all.
    const int32_t count = n & ~1;
    int32_t lowest_q15 = 0;
    int32_t highest_q15 = 0;
    for (int32_t k = 0; k < count; ++k) {
        const int32_t log2_q15 = out[2 * k] = log2_power_q15(bins + 2 * k, q);
        lowest_q15 = std::min(lowest_q15, log2_q15);
        highest_q15 = std::max(highest_q15, log2_q15);
    }
    const int headroom = std::min(headroom64(natural_log_q47(lowest_q15)), headroom64(natural_log_q47(highest_q15)));
    for (int32_t k = 0; k < count; ++k) {
        out[2 * k] = round_high32(natural_log_q47(out[2 * k]) << headroom);
        out[2 * k + 1] = 0;
    }
    return headroom + 15;
}

void Zelvo_MMHF_L_exp10_i_vec(const int32_t* x_q15, int16_t* out_q15, int32_t n)
{
    for (int32_t k = 0; k < (n & ~1); ++k) {
        out_q15[k] = negative_power_of_ten_q15(x_q15[k]);
    }
}

void Zelvo_MMHF_L64_divide_vec(const int64_t* num, const int64_t* den, int32_t* out, int16_t q, int32_t n)
{
    for (int32_t k = 0; k < (n & ~1); ++k) {
        out[k] = rounded_quotient(normalise(num[k]), normalise(std::max<int64_t>(den[k], 1)), q + 32);
    }
}

namespace {

constexpr int32_t kMaxSamples = 512;
using Block = std::array<int32_t, kMaxSamples + 2>;

// The inverse transform, in place, of a spectrum that was shifted left by all but one bit of
// its headroom. Returns the transform's exponent; 0 where there is no such size.
int32_t inverse_with_headroom(int32_t* x, int32_t n, int32_t headroom)
{
    Block shifted;
    AudioFftVecShift32x32(shifted.data(), x, headroom - 1, n + 2);
    const int32_t exponent = AudioIfftReal32x16(x, shifted.data(), n);
    if (exponent != 0) {
        x[n] = x[n + 1] = 0;
    }
    return exponent;
}

int32_t inverse_scale(int32_t n)
{
    return n == 256 ? 9 : 10;
}

}  // namespace

void MMHF_Realfft(int32_t* x, int32_t n, int16_t q)
{
    if (n > kMaxSamples) {
        return;
    }
    Block shifted, spectrum;
    const int32_t headroom = AudioCommonFftNorm(x, n + 2);
    AudioFftVecShift32x32(shifted.data(), x, headroom, n + 2);
    const int32_t exponent = AudioFftReal32x16(spectrum.data(), shifted.data(), n);
    if (exponent != 0) {
        AudioFftVecShift32x32(x, spectrum.data(), q + exponent - headroom, n + 2);
    }
}

void MMHF_Realifft(int32_t* x, int32_t n, int16_t q)
{
    if (n > kMaxSamples) {
        return;
    }
    const int32_t headroom = AudioCommonFftNorm(x, n + 2);
    const int32_t exponent = inverse_with_headroom(x, n, headroom);
    if (exponent != 0) {
        AudioFftVecShift32x32(x, x, inverse_scale(n) + q - exponent - headroom + 1, n + 2);
    }
}

int16_t MMHF_Realifft_opt(int32_t* x, int32_t n)
{
    if (n > kMaxSamples) {
        return 0;
    }
    const int32_t headroom = AudioCommonFftNorm(x, n + 2);
    const int32_t exponent = inverse_with_headroom(x, n, headroom);
    if (exponent == 0) {
        return 0;
    }
    return static_cast<int16_t>(exponent + headroom - 1 - inverse_scale(n));
}
