// For the loops in which the float echo cancellers spend most of their time: those over
// all bins of all partitions of an adaptive filter.
//
// They take as many bins at once as the processor has lanes, and a few partitions in one
// pass, so that what the partitions share stays in registers. Every bin still meets its
// partitions one after the other: neither number changes a bit of the result.
//
// Lanes hold their bins in the order that is cheapest to load, which on x86-64 is
// 0 1 4 5 2 3 6 7. Whatever is loaded here must therefore be stored here.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <numeric>

#include "algo/common/fft/fft_lanes.h"

namespace bin_lanes {

using fft::Complex;
using fft::fused;
using fft::kLanes;
using fft::Wide;

// ---- Loading and storing. V is Wide, or float for a single bin ----

// From the order in memory to that of the lanes, and back.
template <class V>
FFT_INLINE V reordered(V values)
{
    if constexpr (kLanes<V> == 8) {
        using Pairs = double __attribute__((vector_size(32)));
        const auto pairs = reinterpret_cast<Pairs>(values);
        return reinterpret_cast<V>(__builtin_shufflevector(pairs, pairs, 0, 2, 1, 3));
    } else {
        return values;
    }
}

// Of an array with one float for each bin.
template <class V>
FFT_INLINE V load_values(const float* values, int k)
{
    return reordered(fft::load<V>(values + k));
}

template <class V>
FFT_INLINE void store_values(float* values, int k, V lanes)
{
    fft::store(values + k, reordered(lanes));
}

// Of a spectrum with real and imaginary parts interleaved.
template <class V>
FFT_INLINE Complex<V> load_bins(const float* spectrum, int k)
{
    if constexpr (kLanes<V> == 8) {
        const V a = fft::load<V>(spectrum + 2 * k);
        const V b = fft::load<V>(spectrum + 2 * k + 8);
        return {__builtin_shufflevector(a, b, 0, 2, 8, 10, 4, 6, 12, 14),
                __builtin_shufflevector(a, b, 1, 3, 9, 11, 5, 7, 13, 15)};
#if defined(__aarch64__)
    } else if constexpr (kLanes<V> == 4) {
        const float32x4x2_t parts = vld2q_f32(spectrum + 2 * k);
        return {parts.val[0], parts.val[1]};
#endif
    } else {
        return fft::Interleaved<const float>{spectrum}.load<V>(k);
    }
}

template <class V>
FFT_INLINE void store_bins(float* spectrum, int k, Complex<V> bins)
{
    if constexpr (kLanes<V> == 8) {
        fft::store(spectrum + 2 * k, __builtin_shufflevector(bins.re, bins.im, 0, 8, 1, 9, 4, 12, 5, 13));
        fft::store(spectrum + 2 * k + 8, __builtin_shufflevector(bins.re, bins.im, 2, 10, 3, 11, 6, 14, 7, 15));
#if defined(__aarch64__)
    } else if constexpr (kLanes<V> == 4) {
        const float32x4x2_t parts{{bins.re, bins.im}};
        vst2q_f32(spectrum + 2 * k, parts);
#endif
    } else {
        fft::Interleaved<float>{spectrum}.store(k, bins);
    }
}

// ---- Arithmetic ----

template <class V>
FFT_INLINE V in_all_lanes(float value)
{
    return value - V{};
}

// Both give the limit for a value that is no number.
template <class V>
FFT_INLINE V at_least(V value, V limit)
{
    return value > limit ? value : limit;
}

template <class V>
FFT_INLINE V at_most(V value, V limit)
{
    return value < limit ? value : limit;
}

template <class V>
FFT_INLINE Complex<V> scaled(V factor, Complex<V> a)
{
    return {factor * a.re, factor * a.im};
}

template <class V>
FFT_INLINE Complex<V> conjugate(Complex<V> a)
{
    return {a.re, -a.im};
}

// a·conj(b)
template <class V>
FFT_INLINE Complex<V> times_conjugate(Complex<V> a, Complex<V> b)
{
    return {fused(a.re, b.re, a.im * b.im), fused(a.im, b.re, -(a.re * b.im))};
}

// sum + a·b. It rounds differently when a and b change places.
template <class V>
FFT_INLINE Complex<V> add_product(Complex<V> sum, Complex<V> a, Complex<V> b)
{
    return {fused(-a.im, b.im, fused(a.re, b.re, sum.re)), fused(a.im, b.re, fused(a.re, b.im, sum.im))};
}

// ---- The loop ----

// More rows at once would evict each other from a cache of four ways.
constexpr int kPartitionsInOnePass = 3;

// One call of a loop's body: the bins from k on, as many as V has lanes, of these partitions.
template <class V, int kCount>
struct Tile {
    int k;
    std::array<int, kCount> partitions;
};

template <int kCount, class Body>
FFT_INLINE void pass_over_bins(int first, int bins, Body& body)
{
    std::array<int, kCount> partitions;
    std::iota(partitions.begin(), partitions.end(), first);
    const int whole = std::max(bins, 0) / kLanes<Wide> * kLanes<Wide>;
    for (int k = 0; k < whole; k += kLanes<Wide>) {
        body(Tile<Wide, kCount>{k, partitions});
    }
    for (int k = whole; k < bins; ++k) {
        body(Tile<float, kCount>{k, partitions});
    }
}

template <class Body>
FFT_INLINE void for_each_tile(int partitions, int bins, Body body)
{
    int first = 0;
    for (; first + kPartitionsInOnePass <= partitions; first += kPartitionsInOnePass) {
        pass_over_bins<kPartitionsInOnePass>(first, bins, body);
    }
    for (; first < partitions; ++first) {
        pass_over_bins<1>(first, bins, body);
    }
}

}  // namespace bin_lanes
