// Sums and rotations of the fixed-point FFTs, in lanes of 32 bits. Every processor gives the same bits.
//
//   add_clamped, subtract_clamped
//   turn            z * (c + is) / 2^15, rounded; c and s are Q15, and the result must fit
//   turn_clamped    the same for any z, with c and s from 0 up
#pragma once

#include "algo/common/fft/fft_lanes.h"
#include "algo/common/fixed/fixmath.h"

namespace fft {

#if defined(__aarch64__)

// Arm has clamping sums, and takes products of 64 bits back to 32 rounded and clamped at once.

FFT_INLINE IntWide add_clamped(IntWide a, IntWide b)
{
    return vqaddq_s32(a, b);
}

FFT_INLINE IntWide subtract_clamped(IntWide a, IntWide b)
{
    return vqsubq_s32(a, b);
}

FFT_INLINE Complex<IntWide> turn_clamped(Complex<IntWide> z, IntWide c, IntWide s)
{
    const int32x2_t re = vget_low_s32(z.re), im = vget_low_s32(z.im), low_c = vget_low_s32(c), low_s = vget_low_s32(s);
    const auto narrowed = [](int64x2_t low, int64x2_t high) {
        return vqrshrn_high_n_s64(vqrshrn_n_s64(low, 15), high, 15);
    };
    return {narrowed(vmlsl_s32(vmull_s32(re, low_c), im, low_s), vmlsl_high_s32(vmull_high_s32(z.re, c), z.im, s)),
            narrowed(vmlal_s32(vmull_s32(re, low_s), im, low_c), vmlal_high_s32(vmull_high_s32(z.re, s), z.im, c))};
}

FFT_INLINE Complex<IntWide> turn(Complex<IntWide> z, IntWide c, IntWide s)
{
    return turn_clamped(z, c, s);
}

#else

// `overflow` is negative where the sum's sign is wrong.
FFT_INLINE IntWide clamped(IntWide wrapped, IntWide overflow, IntWide first)
{
    return overflow < 0 ? (first >> 31) ^ fix::kMax32 : wrapped;
}

using Bits = uint32_t __attribute__((vector_size(sizeof(IntWide))));

FFT_INLINE IntWide add_clamped(IntWide a, IntWide b)
{
    const IntWide sum = (IntWide)((Bits)a + (Bits)b);
    return clamped(sum, (a ^ sum) & (b ^ sum), a);
}

FFT_INLINE IntWide subtract_clamped(IntWide a, IntWide b)
{
    const IntWide difference = (IntWide)((Bits)a - (Bits)b);
    return clamped(difference, (a ^ b) & (a ^ difference), a);
}

// The upper 17 bits of z and the lower 15 are multiplied apart, so that 32 bits hold every sum.
template <class V>
FFT_INLINE Complex<V> turn(Complex<V> z, V c, V s)
{
    const V re = z.re >> 15, im = z.im >> 15, low_re = z.re & 0x7FFF, low_im = z.im & 0x7FFF;
    return {re * c - im * s + ((low_re * c - low_im * s + 0x4000) >> 15),
            re * s + im * c + ((low_re * s + low_im * c + 0x4000) >> 15)};
}

// c and s aren't negative, which leaves room for the lower part's carry; only the last sum can overflow.
FFT_INLINE Complex<IntWide> turn_clamped(Complex<IntWide> z, IntWide c, IntWide s)
{
    const IntWide re = z.re >> 15, im = z.im >> 15, low_re = z.re & 0x7FFF, low_im = z.im & 0x7FFF;
    return {subtract_clamped(re * c + ((low_re * c - low_im * s + 0x4000) >> 15), im * s),
            add_clamped(re * s + ((low_re * s + low_im * c + 0x4000) >> 15), im * c)};
}

#endif

}  // namespace fft
