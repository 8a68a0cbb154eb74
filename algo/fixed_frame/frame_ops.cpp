/*
 * Builds analysis frames and windows them, adds overlapping blocks back together, applies gains
 * and ramps, and smooths values between frames. The functions keep nothing themselves: histories,
 * running gains and smoother states lie in the caller's memory and must be handed back unchanged
 * for the next frame. Shifts are arranged so that the fraction bits cancel, and sums and products
 * that could leave their type are widened or clamped.
 */
#include "algo/fixed_frame/frame_ops.h"

#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;

namespace {

// 2ab, clamped, without leaving 32 bits: loops over it become vector code.
int32_t doubled_product(int16_t a, int16_t b)
{
    const int32_t product = int32_t{a} * b;
    // Only -32768 * -32768 = 2^30 is too large to double; the next largest product, 32768 * 32767,
    // still fits.
    return product == 1 << 30 ? kMax32 : wrap_add32(product, product);
}

int32_t apply_gain(int32_t x, int32_t gain, int32_t q)
{
    return sat32(shr_round64(int64_t{x} * gain, q));
}

}  // namespace

extern "C" {

// ---- Frames and windows ----

void AudioCommonFrame(const int16_t* in, int16_t* history, int32_t history_len, int32_t n, int16_t* out)
{
    std::copy_n(history, history_len, out);
    std::copy_n(in, n, out + history_len);
    // The new history is the tail of what was just assembled. With two old samples and three new
    // ones it is out[3] and out[4]; a history longer than n keeps part of its old content.
    std::copy_n(out + n, history_len, history);
}

void AudioCommonWindowPre(const int16_t* in, const int16_t* window_q15, int32_t n, int32_t total, int32_t* out)
{
    for (int32_t i = 0; i < n; ++i) {
        out[i] = doubled_product(in[i], window_q15[i]);
    }
    std::fill_n(out + n, total - n, 0);
}

void AudioCommonRecoveryFromAddWin32(const int32_t* in, int32_t* out, const int16_t* reciprocal_q7, int32_t n)
{
    for (int32_t i = 0; i < n; ++i) {
        // Eight bits here and seven in the reciprocal cancel the Q15 shift: 1001 with 192 (1.5)
        // gives 1502.
        out[i] = scale_round_q15(shl32(in[i], 8), reciprocal_q7[i]);
    }
}

void AudioCommonOverlap2frame(const int32_t* block, int32_t* out, const AudioCommonOverlapContext* context)
{
    const auto [shift, extension, frame_len, block_len, history1, history2] = *context;
    // For frames of 160, blocks of 512 and an extension of 32, this is 32 + 96 = 128. Output
    // samples below 128 then have three contributors, the rest two.
    const int32_t reach = extension + ((block_len - 2 * frame_len) >> 1);  // of a block into its third frame
    const int32_t threefold = std::min(reach, frame_len);

    for (int32_t k = 0; k < extension; ++k) {
        // In time order the block begins at its index block_len - extension, and it wraps to index
        // 0 once the extension is over.
        out[k] = add32(add32(history1[k], history2[k]), block[block_len - extension + k]);
    }
    for (int32_t k = extension; k < threefold; ++k) {
        out[k] = add32(add32(history1[k], history2[k]), block[k - extension]);
    }
    for (int32_t k = threefold; k < frame_len; ++k) {
        out[k] = add32(history1[k], block[k - extension]);
    }
    for (int32_t k = 0; k < frame_len; ++k) {
        // Rounding waits until all parts are added, so that each output is rounded once.
        out[k] = shr_round32(out[k], shift);
    }
    // history1 has to move on before the next line overwrites it. In the example above, block
    // samples 128 to 415 are then kept, and 416 to 479 are not used.
    std::copy_n(history1 + frame_len, reach, history2);
    std::copy_n(block + frame_len - extension, reach + frame_len, history1);
}

// ---- Gains ----

void AudioCommonGain(const int16_t* in, int16_t* out, int16_t gain, int32_t q, int32_t n)
{
    for (int32_t i = 0; i < n; ++i) {
        out[i] = sat16(shr_round32(int32_t{in[i]} * gain, q));
    }
}

void AudioCommonGainFrm(int16_t* samples, int16_t gain, int32_t q, int32_t n)
{
    for (int32_t i = 0; i < n; ++i) {
        // The product is already doubled, which the extra bit of shift takes back.
        samples[i] = sat16(shr32(doubled_product(samples[i], gain), q + 1));
    }
}

void AudioSimpleFadin(int16_t* samples, int16_t from_q10, int16_t to_q10, int32_t, int32_t n)
{
    // The factor 32 turns Q10 into Q15, and the 15 bits in the divisor cancel the quotient's,
    // leaving the change per sample.
    const int16_t step_q15 = sat16(divide_q(32 * (to_q10 - from_q10), shl32(n, 15), 15));
    // Unity would be 32768 and clamps to 32767, so even a constant gain of 1.0 takes 10000 to
    // 9999.
    int16_t gain_q15 = sat16(32 * from_q10);
    for (int32_t i = 0; i < n; ++i) {
        gain_q15 = add16(gain_q15, step_q15);
        samples[i] = mul_q15(samples[i], gain_q15);
    }
}

void AudioCommonFadeFrm(int16_t* to, const int16_t* from)
{
    for (int32_t i = 0; i < kCrossFadeSamples; ++i) {
        const int32_t weight_q15 = i * (32768 / kCrossFadeSamples);
        // The two weights add up to 32767, which keeps the sum within 32 bits and the result
        // within 16.
        to[i] = static_cast<int16_t>((to[i] * weight_q15 + from[i] * (kMax16 - weight_q15)) >> 15);
    }
}

void AudioCommonTimeGainCtrl(const int32_t* in, int32_t* out, int32_t* gain, int32_t target, int32_t q, int32_t n)
{
    // A rise smaller than n has a step of 0, and is put off until it has grown.
    int32_t current = *gain;
    const int32_t distance = sub32(target, current);
    const int32_t step = divide_q(distance, n, 0);
    // Ends the ramp before it can pass the target; the remaining samples hold the gain. A rise of
    // 500 over 160 samples takes 160 steps of 3 and leaves 20 for the next call.
    const int32_t ramp_len = distance == 0 ? 0 : std::min(divide_q(distance, step, 0), n);

    int32_t i = 0;
    for (; i < ramp_len; ++i) {
        current = add32(current, step);
        out[i] = apply_gain(in[i], current, q);
    }
    for (; i < n; ++i) {
        out[i] = apply_gain(in[i], current, q);
    }
    *gain = current;
}

// ---- Energy and smoothers ----

int32_t AudioCommonSpeechEner(const int16_t* samples, int32_t n)
{
    int64_t sum = 0;
    for (int32_t i = 0; i < n; ++i) {
        // Each square loses its low 8 bits before the sum, so samples below 16 in magnitude add
        // nothing. At full scale 512 samples reach 2^31, hence the wide sum and the clamp.
        sum += (samples[i] * samples[i]) >> 8;
    }
    return sat32(sum);
}

void AudioCommonVecSmoothByFrm(int32_t* state, const int32_t* fresh, const int16_t* keep_q15, int32_t n)
{
    for (int32_t i = 0; i < n; ++i) {
        state[i] = smooth_q15(state[i], fresh[i], keep_q15[i]);
    }
}

void AudioCommonSmoothByFrmInt16(int16_t* out, const int16_t* old, const int16_t* fresh, int16_t keep_q15, int32_t n)
{
    for (int32_t i = 0; i < n; ++i) {
        // The difference is clamped to 16 bits before weighting, so values far apart are smoothed
        // as if they were 32767 apart.
        out[i] = add16(fresh[i], mul_round_q15(sub16(old[i], fresh[i]), keep_q15));
    }
}

// ---- For hosts: nothing in the library calls these ----

void AudioCommonWindowPost(const int16_t* in, const int16_t* window_q15, int32_t n, int16_t* out)
{
    for (int32_t i = 0; i < n; ++i) {
        out[i] = mul_round_q15(in[i], window_q15[i]);
    }
}

int32_t AudioCommonSmooth32X32AlphaQ31(int32_t a, int32_t b, int32_t alpha_q31)
{
    return blend_q31(a, b, alpha_q31);
}

}  // extern "C"
