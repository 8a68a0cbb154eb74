/*
 * Plain loops over arrays for the noise reducers: reductions, limits in place and three-point
 * smoothers. The exported functions share a few templates for 16 and 32 bits, and the smoothers
 * add only their own treatment of the two ends to a common inner loop.
 */
#include "algo/nr_fixed/shared/vectors.h"

#include <algorithm>

#include "algo/common/fixed/fixed.h"
#include "algo/common/fixed/fixmath.h"

namespace {

template <typename T>
void smooth_inner(const T* __restrict src, int32_t n, T* __restrict dst)
{
    for (int32_t i = 1; i < n - 1; ++i) {
        // Each term is shifted before the addition, so the sum can't overflow, but the dropped
        // bits add up: three values of 3 give 0 + 1 + 0 = 1. The ends are left to the caller.
        dst[i] = static_cast<T>((src[i - 1] >> 2) + (src[i] >> 1) + (src[i + 1] >> 2));
    }
}

template <typename T>
void raise_to(T* x, int32_t n, T floor)
{
    for (int32_t i = 0; i < n; ++i) {
        x[i] = std::max(x[i], floor);
    }
}

template <typename T>
void raise_to_each(T* x, int32_t n, const T* floors)
{
    for (int32_t i = 0; i < n; ++i) {
        x[i] = std::max(x[i], floors[i]);
    }
}

}  // namespace

void Zelvo_ANR_vecMinInt32(const int32_t* x, int32_t n, int32_t* minimum)
{
    // This is also the result for an empty array.
    int32_t least = fix::kMax32;
    for (int32_t i = 0; i < n; ++i) {
        least = std::min(least, x[i]);
    }
    *minimum = least;
}

int32_t Zelvo_ANR_vecSum32Int16(const int16_t* x, int32_t n)
{
    int64_t sum = 0;
    for (int32_t i = 0; i < n; ++i) {
        sum += x[i];
    }
    // Clamped once at the end, so a partial sum beyond 32 bits does no harm if later values bring
    // it back.
    return fix::sat32(sum);
}

int32_t Zelvo_ANR_vecSum32Int32(const int32_t* x, int32_t n)
{
    return AudioCommonSum32Vec(x, n);
}

int64_t Zelvo_ANR_vecSum64Int32(const int32_t* x, int32_t n)
{
    int64_t sum = 0;
    for (int32_t i = 0; i < n; ++i) {
        sum += x[i];
    }
    return sum;
}

int32_t Zelvo_ANR_vecMeanSegment(const int32_t* x, int32_t start, int32_t end, int16_t weight_q15)
{
    int64_t sum_q16 = 0;
    for (int32_t i = start; i < end; ++i) {
        // The doubled product is Q16, and the fractions are kept until the final shift. Four
        // values of 100 with a weight of 8192 add up to 6553600, which gives 100.
        sum_q16 = fix::add64(sum_q16, fix::mul2_32(x[i], weight_q15));
    }
    return fix::sat32(sum_q16 >> 16);
}

void Zelvo_ANR_vecSmaller(int32_t* x, int32_t n, int32_t ceiling)
{
    for (int32_t i = 0; i < n; ++i) {
        x[i] = std::min(x[i], ceiling);
    }
}

void Zelvo_ANR_SetMinInt(int32_t* x, int32_t n, int32_t floor)
{
    raise_to(x, n, floor);
}

void Zelvo_ANR_SetMinShort(int16_t* x, int32_t n, int16_t floor)
{
    raise_to(x, n, floor);
}

void Zelvo_ANR_SetMinVecInt(int32_t* x, int32_t n, const int32_t* floors)
{
    raise_to_each(x, n, floors);
}

void Zelvo_ANR_SetMinVecShort(int16_t* x, int32_t n, const int16_t* floors)
{
    raise_to_each(x, n, floors);
}

void Zelvo_ANR_InitShortArray(int16_t* x, int32_t n)
{
    std::fill_n(x, n, int16_t{0});
}

void ANR_SmoothGain(const int16_t* src, int32_t n, int16_t* dst)
{
    dst[0] = src[0];
    smooth_inner(src, n, dst);
    dst[n - 1] = src[n - 1];
}

void Zelvo_ANR_SmoothMagSpec(const int32_t* src, int32_t n, int32_t* dst)
{
    // With nothing beyond the ends, a constant 1000 comes out as 750 at both of them.
    dst[0] = (src[0] >> 1) + (src[1] >> 2);
    smooth_inner(src, n, dst);
    dst[n - 1] = (src[n - 1] >> 1) + (src[n - 2] >> 2);
}

void ANR_ThreePointSmooth(const int16_t* src, int32_t n, int16_t* dst, int32_t edge_mode)
{
    // For a start of 1000 and 0, mode 1 gives 500 and any other mode keeps 1000. The gain rule
    // needs the copy to preserve its left neighbour.
    dst[0] = edge_mode == 1 ? static_cast<int16_t>((src[0] >> 1) + (src[1] >> 1)) : src[0];
    smooth_inner(src, n, dst);
    dst[n - 1] = static_cast<int16_t>((src[n - 2] >> 1) + (src[n - 1] >> 1));
}

// ---- For hosts: nothing in the library calls these ----

void Zelvo_ANR_InitIntArray(int32_t* x, int32_t n)
{
    std::fill_n(x, n, 0);
}
