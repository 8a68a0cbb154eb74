// Complex numbers in lanes, and the layouts in which the FFTs keep them. Lanes are
// floats or 32-bit integers.
//
// A `Complex<V>` holds as many complex numbers as V has lanes: real parts in
// one vector, imaginary parts in another. The arithmetic of a lane never
// depends on the width, so a wide and a narrow processor, and the single-lane
// form for the remainders, give the same bits. lanes.h has the four lanes that
// everything else works with.
#pragma once

#include <cmath>
#include <cstdint>
#include <cstring>

#if defined(__AVX2__) && defined(__FMA__)
#include <immintrin.h>
#elif defined(__aarch64__)
#include <arm_neon.h>
#endif

#define FFT_INLINE [[gnu::always_inline]] inline

namespace fft {

using Float4 = float __attribute__((vector_size(16)));
#if defined(__AVX2__) && defined(__FMA__)
using Float8 = float __attribute__((vector_size(32)));
using Wide = Float8;
using IntWide = int32_t __attribute__((vector_size(32)));
#else
using Wide = Float4;
using IntWide = int32_t __attribute__((vector_size(16)));
#endif

template <class V>
constexpr int kLanes = sizeof(V) / sizeof(float);

template <class V>
FFT_INLINE V load(const void* from)
{
    V v;
    std::memcpy(&v, from, sizeof(V));
    return v;
}

template <class V>
FFT_INLINE void store(void* to, V v)
{
    std::memcpy(to, &v, sizeof(V));
}

// a * b + c, rounded once.
template <class V>
FFT_INLINE V fused(V a, V b, V c)
{
    if constexpr (kLanes<V> == 1) {
        return std::fma(a, b, c);
#if defined(__AVX2__) && defined(__FMA__)
    } else if constexpr (kLanes<V> == 8) {
        return (V)_mm256_fmadd_ps((__m256)a, (__m256)b, (__m256)c);
    } else {
        return (V)_mm_fmadd_ps((__m128)a, (__m128)b, (__m128)c);
#elif defined(__aarch64__)
    } else {
        return (V)vfmaq_f32((float32x4_t)c, (float32x4_t)a, (float32x4_t)b);
#else
    } else {
        for (int i = 0; i < kLanes<V>; ++i) {
            c[i] = std::fma(a[i], b[i], c[i]);
        }
        return c;
#endif
    }
}

template <class V>
FFT_INLINE V reversed(V v)
{
    if constexpr (kLanes<V> == 8) {
        return __builtin_shufflevector(v, v, 7, 6, 5, 4, 3, 2, 1, 0);
    } else if constexpr (kLanes<V> == 4) {
        return __builtin_shufflevector(v, v, 3, 2, 1, 0);
    } else {
        return v;
    }
}

template <class V>
struct Complex {
    V re, im;
};

template <class V>
FFT_INLINE Complex<V> operator+(Complex<V> a, Complex<V> b)
{
    return {a.re + b.re, a.im + b.im};
}

template <class V>
FFT_INLINE Complex<V> operator-(Complex<V> a, Complex<V> b)
{
    return {a.re - b.re, a.im - b.im};
}

template <class V>
FFT_INLINE Complex<V> operator*(Complex<V> a, Complex<V> w)
{
    return {fused(a.re, w.re, -(a.im * w.im)), fused(a.re, w.im, a.im * w.re)};
}

template <class V>
FFT_INLINE Complex<V> reversed(Complex<V> a)
{
    return {reversed(a.re), reversed(a.im)};
}

// Real and imaginary part side by side, as callers keep their spectra.
template <class T>
struct Interleaved {
    T* data;

    FFT_INLINE Interleaved from(int index) const { return {data + 2 * index}; }

    template <class V>
    FFT_INLINE Complex<V> load(int index) const
    {
        const T* p = data + 2 * index;
        if constexpr (kLanes<V> == 1) {
            return {p[0], p[1]};
        } else {
            const V a = fft::load<V>(p), b = fft::load<V>(p + kLanes<V>);
            if constexpr (kLanes<V> == 8) {
                return {__builtin_shufflevector(a, b, 0, 2, 4, 6, 8, 10, 12, 14),
                        __builtin_shufflevector(a, b, 1, 3, 5, 7, 9, 11, 13, 15)};
            } else {
                return {__builtin_shufflevector(a, b, 0, 2, 4, 6), __builtin_shufflevector(a, b, 1, 3, 5, 7)};
            }
        }
    }

    template <class V>
    FFT_INLINE void store(int index, Complex<V> z) const
    {
        T* p = data + 2 * index;
        if constexpr (kLanes<V> == 1) {
            p[0] = z.re;
            p[1] = z.im;
        } else if constexpr (kLanes<V> == 8) {
            fft::store(p, __builtin_shufflevector(z.re, z.im, 0, 8, 1, 9, 2, 10, 3, 11));
            fft::store(p + 8, __builtin_shufflevector(z.re, z.im, 4, 12, 5, 13, 6, 14, 7, 15));
        } else {
            fft::store(p, __builtin_shufflevector(z.re, z.im, 0, 4, 1, 5));
            fft::store(p + 4, __builtin_shufflevector(z.re, z.im, 2, 6, 3, 7));
        }
    }
};

// All real parts, then all imaginary parts: the layout between the stages,
// which needs no shuffling.
template <class T>
struct Planar {
    T* re;
    T* im;

    FFT_INLINE Planar from(int index) const { return {re + index, im + index}; }

    template <class V>
    FFT_INLINE Complex<V> load(int index) const
    {
        return {fft::load<V>(re + index), fft::load<V>(im + index)};
    }

    template <class V>
    FFT_INLINE void store(int index, Complex<V> z) const
    {
        fft::store(re + index, z.re);
        fft::store(im + index, z.im);
    }
};

// Turns a square of as many vectors as they have lanes: row i becomes column i.
template <class V>
FFT_INLINE void transpose(V* rows)
{
    if constexpr (kLanes<V> == 4) {
        const V a = __builtin_shufflevector(rows[0], rows[1], 0, 4, 1, 5);
        const V b = __builtin_shufflevector(rows[0], rows[1], 2, 6, 3, 7);
        const V c = __builtin_shufflevector(rows[2], rows[3], 0, 4, 1, 5);
        const V d = __builtin_shufflevector(rows[2], rows[3], 2, 6, 3, 7);
        rows[0] = __builtin_shufflevector(a, c, 0, 1, 4, 5);
        rows[1] = __builtin_shufflevector(a, c, 2, 3, 6, 7);
        rows[2] = __builtin_shufflevector(b, d, 0, 1, 4, 5);
        rows[3] = __builtin_shufflevector(b, d, 2, 3, 6, 7);
    } else if constexpr (kLanes<V> == 8) {
        // Each half of a vector is turned as a four by four square first; then
        // the halves change places.
        V half[8];
        for (int i = 0; i < 8; i += 4) {
            const V a = __builtin_shufflevector(rows[i], rows[i + 1], 0, 8, 1, 9, 4, 12, 5, 13);
            const V b = __builtin_shufflevector(rows[i], rows[i + 1], 2, 10, 3, 11, 6, 14, 7, 15);
            const V c = __builtin_shufflevector(rows[i + 2], rows[i + 3], 0, 8, 1, 9, 4, 12, 5, 13);
            const V d = __builtin_shufflevector(rows[i + 2], rows[i + 3], 2, 10, 3, 11, 6, 14, 7, 15);
            half[i] = __builtin_shufflevector(a, c, 0, 1, 8, 9, 4, 5, 12, 13);
            half[i + 1] = __builtin_shufflevector(a, c, 2, 3, 10, 11, 6, 7, 14, 15);
            half[i + 2] = __builtin_shufflevector(b, d, 0, 1, 8, 9, 4, 5, 12, 13);
            half[i + 3] = __builtin_shufflevector(b, d, 2, 3, 10, 11, 6, 7, 14, 15);
        }
        for (int i = 0; i < 4; ++i) {
            rows[i] = __builtin_shufflevector(half[i], half[i + 4], 0, 1, 2, 3, 8, 9, 10, 11);
            rows[i + 4] = __builtin_shufflevector(half[i], half[i + 4], 4, 5, 6, 7, 12, 13, 14, 15);
        }
    }
}

}  // namespace fft
