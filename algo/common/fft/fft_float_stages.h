// The stages of the float FFTs. Each works on as many butterflies at once as
// the processor has lanes, and takes its input and output in any layout of
// fft_lanes.h.
//
//   N = r1 * r2 (* r3) points, j = position in time, k = bin
//
//   first_stage   transforms every (N / r1)th value without twiddles and lays
//                 the r1 results of each butterfly side by side
//   later_stage   turns the twiddles of a radix and joins r sub-transforms of
//                 L bins into one of r * L; may work in place
//
// Forward transforms use exp(-2 pi i jk / N), backward ones exp(+). None scales.
#pragma once

#include "algo/common/fft/fft_lanes.h"

namespace fft {

constexpr float kSqrtHalf = 0.70710677f;
constexpr float kCosPi8 = 0.9238795f;
constexpr float kSinPi8 = 0.38268343f;

// A quarter turn in the transform's direction: -i forward, +i backward.
template <bool kBackward, class V>
FFT_INLINE Complex<V> quarter_turn(Complex<V> a)
{
    if constexpr (kBackward) {
        return {-a.im, a.re};
    } else {
        return {a.im, -a.re};
    }
}

// Multiplies by exp(-i angle) forward, exp(+i angle) backward.
template <bool kBackward, class V>
FFT_INLINE Complex<V> turn(Complex<V> a, float cosine, float sine)
{
    const V c = V{} + cosine, s = V{} + (kBackward ? sine : -sine);
    return a * Complex<V>{c, s};
}

template <bool kBackward, class V>
FFT_INLINE void butterfly4(Complex<V>& x0, Complex<V>& x1, Complex<V>& x2, Complex<V>& x3)
{
    const Complex<V> a = x0 + x2, b = x0 - x2, c = x1 + x3, d = quarter_turn<kBackward>(x1 - x3);
    x0 = a + c;
    x1 = b + d;
    x2 = a - c;
    x3 = b - d;
}

template <bool kBackward, class V>
FFT_INLINE void butterfly8(Complex<V>* x)
{
    butterfly4<kBackward>(x[0], x[2], x[4], x[6]);
    butterfly4<kBackward>(x[1], x[3], x[5], x[7]);
    const V h = V{} + kSqrtHalf;
    const Complex<V> q1 = quarter_turn<kBackward>(x[3]), q5 = quarter_turn<kBackward>(x[5]);
    const Complex<V> q3 = quarter_turn<kBackward>(x[7]);
    const Complex<V> even[4] = {x[0], x[2], x[4], x[6]};
    const Complex<V> s1 = x[3] + q1, s3 = q3 - x[7];
    x[0] = even[0] + x[1];
    x[4] = even[0] - x[1];
    x[1] = {fused(h, s1.re, even[1].re), fused(h, s1.im, even[1].im)};
    x[2] = even[2] + q5;
    x[6] = even[2] - q5;
    x[3] = {fused(h, s3.re, even[3].re), fused(h, s3.im, even[3].im)};
    x[5] = {fused(-h, s1.re, even[1].re), fused(-h, s1.im, even[1].im)};
    x[7] = {fused(-h, s3.re, even[3].re), fused(-h, s3.im, even[3].im)};
}

template <bool kBackward, class V>
FFT_INLINE void butterfly16(Complex<V>* x)
{
    for (int i = 0; i < 4; ++i) {
        butterfly4<kBackward>(x[i], x[i + 4], x[i + 8], x[i + 12]);
    }
    x[5] = turn<kBackward>(x[5], kCosPi8, kSinPi8);
    x[6] = turn<kBackward>(x[6], kSqrtHalf, kSqrtHalf);
    x[7] = turn<kBackward>(x[7], kSinPi8, kCosPi8);
    x[9] = turn<kBackward>(x[9], kSqrtHalf, kSqrtHalf);
    x[10] = quarter_turn<kBackward>(x[10]);
    x[11] = turn<kBackward>(x[11], -kSqrtHalf, kSqrtHalf);
    x[13] = turn<kBackward>(x[13], kSinPi8, kCosPi8);
    x[14] = turn<kBackward>(x[14], -kSqrtHalf, kSqrtHalf);
    x[15] = turn<kBackward>(x[15], -kCosPi8, -kSinPi8);
    for (int i = 0; i < 16; i += 4) {
        butterfly4<kBackward>(x[i], x[i + 1], x[i + 2], x[i + 3]);
    }
    // Bin a + 4b now stands at 4a + b.
    for (int a = 0; a < 4; ++a) {
        for (int b = 0; b < a; ++b) {
            std::swap(x[4 * a + b], x[4 * b + a]);
        }
    }
}

template <int kRadix, bool kBackward, class V>
FFT_INLINE void butterfly(Complex<V>* x)
{
    if constexpr (kRadix == 8) {
        butterfly8<kBackward>(x);
    } else {
        butterfly16<kBackward>(x);
    }
}

template <int kRadix, bool kBackward, class V, class Out, class In>
FFT_INLINE void first_stage_step(Out out, In in, int stride, int j)
{
    Complex<V> x[kRadix];
    for (int m = 0; m < kRadix; ++m) {
        x[m] = in.template load<V>(j + stride * m);
    }
    butterfly<kRadix, kBackward>(x);
    if constexpr (kLanes<V> == 1) {
        for (int k = 0; k < kRadix; ++k) {
            out.store(kRadix * j + k, x[k]);
        }
    } else {
        for (int k = 0; k < kRadix; k += kLanes<V>) {
            V re[kLanes<V>], im[kLanes<V>];
            for (int i = 0; i < kLanes<V>; ++i) {
                re[i] = x[k + i].re;
                im[i] = x[k + i].im;
            }
            transpose(re);
            transpose(im);
            for (int i = 0; i < kLanes<V>; ++i) {
                out.store(kRadix * (j + i) + k, Complex<V>{re[i], im[i]});
            }
        }
    }
}

// For each j from `begin` to `end`, a whole number of vectors: the transform of
// in[j + stride * m], m < radix, to out[radix * j + k].
template <int kRadix, bool kBackward, class V, class Out, class In>
FFT_INLINE void first_stage(Out out, In in, int stride, int begin, int end)
{
    for (int j = begin; j < end; j += kLanes<V>) {
        first_stage_step<kRadix, kBackward, V>(out, in, stride, j);
    }
}

template <int kRadix, bool kBackward, class V, class Out, class In, class Twiddles>
FFT_INLINE void later_stage_step(Out out, In in, Twiddles twiddles, int in_stride, int out_stride, int t)
{
    Complex<V> x[kRadix];
    x[0] = in.template load<V>(t);
    for (int m = 1; m < kRadix; ++m) {
        x[m] = in.template load<V>(t + in_stride * m) * twiddles.template load<V>((m - 1) * out_stride + t);
    }
    butterfly<kRadix, kBackward>(x);
    for (int k = 0; k < kRadix; ++k) {
        out.store(t + out_stride * k, x[k]);
    }
}

// For each t from `begin` to `end`, a whole number of vectors: in[t + in_stride * m]
// times twiddle m - 1 of t, m < radix, transformed to out[t + out_stride * k]. A
// twiddle row has `out_stride` entries.
template <int kRadix, bool kBackward, class V, class Out, class In, class Twiddles>
FFT_INLINE void later_stage(Out out, In in, Twiddles twiddles, int in_stride, int out_stride, int begin, int end)
{
    for (int t = begin; t < end; t += kLanes<V>) {
        later_stage_step<kRadix, kBackward, V>(out, in, twiddles, in_stride, out_stride, t);
    }
}

// The complex transform of kFirstRadix * kRadix points. `scratch` may be `out`.
template <int kFirstRadix, int kRadix, bool kBackward, class Out, class In, class Scratch, class Twiddles>
FFT_INLINE void two_stages(Out out, In in, Scratch scratch, Twiddles twiddles)
{
    first_stage<kFirstRadix, kBackward, Wide>(scratch, in, kRadix, 0, kRadix);
    later_stage<kRadix, kBackward, Wide>(out, scratch, twiddles, kFirstRadix, kFirstRadix, 0, kFirstRadix);
}

// The complex transform of kFirstRadix * 64 points. `scratch` and `scratch2` differ;
// `scratch2` may be `out`.
template <int kFirstRadix, bool kBackward, class Out, class In, class Scratch, class Scratch2, class Twiddles>
FFT_INLINE void three_stages(Out out, In in, Scratch scratch, Scratch2 scratch2, Twiddles twiddles)
{
    constexpr int kBins = 8 * kFirstRadix;
    first_stage<kFirstRadix, kBackward, Wide>(scratch, in, 64, 0, 64);
    for (int group = 0; group < 8; ++group) {
        later_stage<8, kBackward, Wide>(scratch2.from(kBins * group), scratch.from(kFirstRadix * group), twiddles,
                                        kBins, kFirstRadix, 0, kFirstRadix);
    }
    later_stage<8, kBackward, Wide>(out, scratch2, twiddles.from(7 * kFirstRadix), kBins, kBins, 0, kBins);
}

}  // namespace fft
