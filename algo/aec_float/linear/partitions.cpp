// The echo estimate as a sum over partitions. Both kinds of filter spend much of
// their time here: each row is streamed once, and the sum stays in the nearest cache.
#include <algorithm>
#include <utility>

#include "algo/aec_float/state.h"
#include "algo/common/fft/fft_lanes.h"

using namespace aec_float;

namespace {

using fft::Wide;

// Wide holds whole bins as they lie in memory: re, im, re, im, ... With each lane taking
// one part of its own bin, no value has to cross the vector.
template <int kForRe, int kForIm, size_t... kLane>
Wide parts(Wide bins, std::index_sequence<kLane...>)
{
    return __builtin_shufflevector(bins, bins, (kLane / 2 * 2 + (kLane % 2 == 0 ? kForRe : kForIm))...);
}

template <int kForRe, int kForIm>
Wide parts(Wide bins)
{
    return parts<kForRe, kForIm>(bins, std::make_index_sequence<fft::kLanes<Wide>>());
}

}  // namespace

// a·b = a.re · (b.re, b.im) + a.im · (−b.im, b.re)
void aec_float::add_products(const float* a, bool conjugate_a, const float* b, float* sum, int count)
{
    const float sign = conjugate_a ? -1.0f : 1.0f;
    Wide signs = {};
    for (int lane = 0; lane < fft::kLanes<Wide>; ++lane) {
        signs[lane] = lane % 2 == 0 ? -sign : sign;
    }
    int i = 0;
    for (; i + fft::kLanes<Wide> <= 2 * count; i += fft::kLanes<Wide>) {
        const Wide some_a = fft::load<Wide>(a + i);
        const Wide some_b = fft::load<Wide>(b + i);
        const Wide half_done = fft::fused(parts<0, 0>(some_a), some_b, fft::load<Wide>(sum + i));
        fft::store(sum + i, fft::fused(parts<1, 1>(some_a) * signs, parts<1, 0>(some_b), half_done));
    }
    for (; i < 2 * count; i += 2) {
        sum[i] = std::fma(-sign * a[i + 1], b[i + 1], std::fma(a[i], b[i], sum[i]));
        sum[i + 1] = std::fma(sign * a[i + 1], b[i], std::fma(a[i], b[i + 1], sum[i + 1]));
    }
}

void AudioVqeAecLinearArrayFilter(const float* const* spectra, const float* rows, float* out,
                                  const AecArrayFilterShape* shape, int32_t first, int32_t last)
{
    std::fill_n(out + 2 * first, 2 * (last - first + 1), 0.0f);
    const int count = std::min(last - first, shape->lastCoefBin - shape->firstCoefBin) + 1;
    for (int p = 0; p < shape->partitions; ++p) {
        add_products(rows + p * shape->rowStride + 2 * shape->firstCoefBin, shape->conjugate == 1,
                     spectra[p] + 2 * first, out + 2 * first, count);
    }
}

void AudioVqeAecLinearArrayFilterOrg(const float* const* spectra, const float* rows, float* out,
                                     const AecArrayFilterShape* shape)
{
    AudioVqeAecLinearArrayFilter(spectra, rows, out, shape, shape->firstBin, shape->lastBin);
}

void aec_float::find_partition_spectra(const AudioVqeAecState& state, Partitions& partitions)
{
    for (int p = 0; p < partitions.partCount; ++p) {
        partitions.partSpec[p] =
            past_spectrum(state, partitions.partChan[p], partitions.partDelay[p] + partitions.fixedDelay);
    }
}

void aec_float::predict_echo(const Partitions& partitions, const float* rows, int row_stride, int top_bin,
                             float input_factor, const float* input, float* echo, float* error)
{
    const AecArrayFilterShape shape = {.firstBin = 0,
                                       .lastBin = top_bin,
                                       .firstCoefBin = 0,
                                       .lastCoefBin = top_bin,
                                       .rowStride = row_stride,
                                       .partitions = partitions.partCount,
                                       .conjugate = 0};
    AudioVqeAecLinearArrayFilterOrg(partitions.partSpec, rows, echo, &shape);
    for (int i = 0; i < 2 * top_bin + 2; ++i) {
        error[i] = input_factor * input[i] - echo[i];
    }
}
