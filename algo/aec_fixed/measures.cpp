/*
 * Measures frames and spectra in fixed point, and wraps the transforms that lead from one to the
 * other. Levels sum or pick an energy and leave the conversion to dB to shared helpers, passing
 * along the scale of the sum. Averages blend an old value with a fresh one in place, so the
 * caller's arrays carry the state from frame to frame and must start from defined values. Smoothed
 * cross spectra and powers then feed the coherence, which expects all three to be on the same
 * scale and smoothed alike.
 */
#include "algo/aec_fixed/measures.h"

#include "algo/aec_fixed/state.h"
#include "algo/common/mmhf/mmhf.h"
#include "algo/fixed_frame/table_tools.h"

using namespace aec_fixed;

namespace {

constexpr int32_t kTwoReferencesKeepQ31 = q31(0.9);
constexpr int32_t kFastKeepQ31 = q31(0.85);
constexpr int32_t kSlowKeepQ31 = q31(0.98);
constexpr int32_t kOctaveQ8 = 771;  // 10 log10(2)

// Rounds towards 0, so that a cross spectrum dies away in silence as the powers do.
int64_t blended_cross(int64_t old, int64_t fresh, int32_t keep_q31)
{
    // Subtracted with a negative weight: both products are then single signed multiplications.
    const auto down =
        static_cast<int64_t>((Wide{old} * keep_q31 - Wide{fresh} * (int64_t{keep_q31} - (int64_t{1} << 31))) >> 31);
    // The shift rounds down, so -1 with no fresh input and a weight of 0.9 would stay -1 for good.
    // Adding 1 brings it to 0, just as +1 falls to 0.
    return down < 0 ? down + 1 : down;
}

int16_t coherence_of(int64_t re, int64_t im, int64_t x_power, int64_t y_power)
{
    // There is nothing to divide by: a cross spectrum without power counts as fully coherent, and
    // complete silence as not coherent.
    if (x_power < 1 || y_power < 1) {
        return re != 0 || im != 0 ? kMax16 : int16_t{0};
    }
    // The exclusive or with the sign gives a magnitude without overflow at the lowest int64_t. One
    // norm serves both parts, as they must keep their ratio.
    const int norm = leading_word((re ^ (re >> 63)) | (im ^ (im >> 63))).norm;
    const Normalised x = leading_word(x_power);
    const Normalised y = leading_word(y_power);
    // After the shift by 33 each part is at most 2^30 in size, so the two squares add up to 2^61
    // at most and fit.
    const int64_t short_re = (re << norm) >> 33;
    const int64_t short_im = (im << norm) >> 33;
    const int64_t square = (short_re * short_re + short_im * short_im) >> 30;
    // The product of two mantissas lacks one bit at most.
    const int64_t product = int64_t{x.mantissa} * y.mantissa;
    const int lacking = product < int64_t{1} << 61 ? 1 : 0;
    // Brings the product into 2^30 to 2^31, where the reciprocal is taken. Two mantissas of 2^30
    // give 2^60, which lacks one bit and is shifted by 30 instead of 31.
    const int64_t quotient = square * recip_q30(static_cast<int32_t>(product >> (31 - lacking)));
    // Undoes the normalisation and leaves Q15. The norm of the cross spectrum counts twice because
    // it was squared. The clamp keeps the shift count defined, and the cap catches quotients of 1
    // or more.
    const int shift = 45 + 2 * norm - x.norm - y.norm - lacking;
    return static_cast<int16_t>(std::min<int64_t>(quotient >> std::clamp(shift, 0, 63), kMax16));
}

}  // namespace

int16_t AecGetFrameDb(const int16_t* frame, int32_t length)
{
    int64_t energy = 0;
    for (int32_t i = 0; i < (length & ~3); ++i) {
        energy += frame[i] * frame[i];
    }
    return level_of(energy, length, 0);
}

int16_t AecPow2Db(const int64_t* power, int32_t exponent, int32_t first, int32_t last, int32_t window_len)
{
    const Band band = {first, last};
    // More bins need a larger shift to keep the sum in range; level_of gets it back through shift
    // - exponent. The max keeps an empty band from asking for the headroom of 0.
    const int shift = 30 - headroom32(std::max(band.count(), 1));
    const int64_t sum = band_sum(band, shift, [power](int k) { return power[k]; });
    return level_of(sum, band.count() * window_len, shift - exponent);
}

int16_t AecPow2DbScalar(const int64_t* power, int32_t exponent, int32_t window_len)
{
    return level_of(*power, window_len, -exponent);
}

int16_t AecNumMean2Db(const int32_t* values, int32_t exponent, int32_t first, int32_t last)
{
    // An octave is 2 * 771 = 1542 in Q8, so -21 octaves give -32382 and still fit in 16 bits,
    // while -22 would give -33924.
    constexpr int kLowestOctave = -21;
    int32_t sum = 0;
    for (int32_t k = first; k <= last; ++k) {
        // A value of 0 or less is raised to 1, since it has no logarithm.
        const Log2 log = log2_coarse(std::max(values[k], 1));
        const int32_t octaves = log.exponent - exponent;
        const int32_t fraction_db_q8 = scale_round_q15(log.fraction_q31 >> 16, kOctaveQ8);
        sum += octaves < kLowestOctave ? kMin16 : sat16(octaves * 2 * kOctaveQ8 + fraction_db_q8);
    }
    return rounded_mean(sum, last - first + 1);
}

void AecSmooth2(const int64_t* fresh, int64_t* average, int32_t alpha_q31, int32_t count)
{
    for (int32_t k = 0; k < count; ++k) {
        average[k] = blended(average[k], fresh[k], alpha_q31);
    }
}

void AecAutoCorrelation(const int32_t* spectrum, int64_t* power, int64_t* average, int32_t alpha_q31, int32_t bins)
{
    // Bins are taken in pairs: of 129 bins, the last keeps its old power and average.
    for (int32_t k = 0; k < (bins & ~1); ++k) {
        power[k] = power_at(spectrum, k);
        average[k] = blended(average[k], power[k], alpha_q31);
    }
}

void AecAutoCorrelation2(const int32_t* spectrum, const int32_t* other, int64_t* power, int64_t* average, int32_t bins)
{
    for (int32_t k = 0; k < bins; ++k) {
        power[k] = std::max(power_at(spectrum, k), power_at(other, k));
        average[k] = blended(average[k], power[k], kTwoReferencesKeepQ31);
    }
}

void AecAutoCorrelationB(const int32_t* spectrum, int64_t* power, int64_t* fast, int64_t* slow, int32_t bins)
{
    // The fast average reaches back about 7 frames, 1 / 0.15, and the slow one about 50, 1 / 0.02.
    for (int32_t k = 0; k < bins; ++k) {
        const int64_t now = power[k] = power_at(spectrum, k);
        fast[k] = blended(fast[k], now, kFastKeepQ31);
        slow[k] = blended(slow[k], now, kSlowKeepQ31);
    }
}

void AecAutoCorrelationc(const int32_t* spectrum, int64_t* average, const int16_t* alpha_q15, int32_t bins)
{
    for (int32_t k = 0; k < bins; ++k) {
        // Multiplying by 65536 turns Q15 into Q31; even 32767 gives 2147418112, which fits in
        // int32_t.
        average[k] = blended(average[k], power_at(spectrum, k), alpha_q15[k] * 65536);
    }
}

void AecCrossCorrelation(const int32_t* x, const int32_t* y, int64_t* cross, int32_t alpha_q31, int32_t bins)
{
    for (int32_t i = 0; i < 2 * bins; i += 2) {
        const int64_t x_re = x[i];
        const int64_t x_im = x[i + 1];
        // Two products of 2^62 can add up to 2^63, one too many for int64_t, hence add64. The
        // difference in the imaginary part stays within range for all inputs.
        cross[i] = blended_cross(cross[i], add64(x_re * y[i], x_im * y[i + 1]), alpha_q31);
        cross[i + 1] = blended_cross(cross[i + 1], x_im * y[i] - x_re * y[i + 1], alpha_q31);
    }
}

void AecCrossCoh2(int16_t* coherence_q15, const int64_t* cross, const int64_t* x_power, const int64_t* y_power,
                  int32_t bins)
{
    for (int32_t k = 0; k < bins; ++k) {
        coherence_q15[k] = coherence_of(cross[2 * k], cross[2 * k + 1], x_power[k], y_power[k]);
    }
}

void AecAdjustSignal(const AudioAecState* state, const int32_t* in, int32_t* out, const int64_t* power,
                     const int64_t* limit)
{
    const int bins = state->binCount;
    for (int k = 0; k < bins; ++k) {
        int32_t re = in[2 * k];
        int32_t im = in[2 * k + 1];
        if (power[k] > limit[k]) {
            // The gain on the amplitude is the root of the power ratio, and the root of a Q62
            // value is in Q31: a limit of a quarter of the power gives 2^60, then 2^30, or 0.5.
            // Bins at or below their limit pass unchanged.
            const int32_t gain_q31 = sqrt64(ratio64(limit[k], power[k], 62));
            re = mul_round_q31(re, gain_q31);
            im = mul_round_q31(im, gain_q31);
        }
        out[2 * k] = re;
        out[2 * k + 1] = im;
    }
}

void AecRealfft(int32_t* buffer, int32_t n, int16_t exponent, void*)
{
    MMHF_Realfft(buffer, n, exponent);
}

void AecRealifft(int32_t* buffer, int32_t n, int16_t exponent, void*)
{
    MMHF_Realifft(buffer, n, exponent);
}

int16_t AecRealifftOpt(int32_t* buffer, int32_t n, void*)
{
    return MMHF_Realifft_opt(buffer, n);
}

int aec_fixed::rectify(int32_t* spectrum, int32_t fft_len, bool keep_scale)
{
    // The last pair, bin fft_len / 2, does not take part.
    spectrum[fft_len] = spectrum[fft_len + 1] = 0;
    const int16_t exponent = AecRealifftOpt(spectrum, fft_len, nullptr);
    for (int32_t i = 0; i < fft_len; ++i) {
        spectrum[i] = std::max(spectrum[i], 0);
    }
    // The samples are scaled up by 2^exponent at this point. The forward transform either takes
    // that out again or leaves it in for the caller, who then gets the exponent back.
    AecRealfft(spectrum, fft_len, keep_scale ? neg16(exponent) : int16_t{0}, nullptr);
    return keep_scale ? 0 : exponent;
}

// ---- For hosts: nothing in the library calls these ----

AecFourLevels AecSmooth16X4AlphaQ31(int32_t alpha_q31, AecFourLevels old, AecFourLevels fresh)
{
    for (int lane = 0; lane < 4; ++lane) {
        old[lane] = smoothed(old[lane], fresh[lane], alpha_q31);
    }
    return old;
}

// Q30 reciprocals for the middles of 128 equal steps from 0.5 to 1: 512 / 257, about 1.99, down to
// 512 / 511. The division is in integers and rounds down.
constinit const std::array<int32_t, 128> G_AUDIO_AEC_GASINVQ30TAB = fixed_frame::rounded_table<int32_t, 128>(
    [](int k) { return static_cast<double>((int64_t{1} << 39) / (257 + 2 * k)); });
// Powers of 2 in Q30 at the middles of 32 steps of an octave. All stay below 2, so they fit in
// int32_t.
constinit const std::array<int32_t, 32> G_AUDIO_AEC_POW2_TAB =
    fixed_frame::rounded_table<int32_t, 32>([](int k) { return constmath::exp2((k + 0.5) / 32) * (1 << 30); });
