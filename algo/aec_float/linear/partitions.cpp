// The echo estimate as a sum over partitions. Both kinds of filter spend much of
// their time here: each row is streamed once, and the sum stays in the nearest cache.
#include <algorithm>

#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

template <bool kConjugate>
void add_partition(const float* __restrict row, const float* __restrict spectrum, float* __restrict sum, int count)
{
    for (int k = 0; k < count; ++k) {
        const Bin weight = kConjugate ? conjugate(bin_at(row, k)) : bin_at(row, k);
        set_bin(sum, k, plus_product(bin_at(sum, k), weight, bin_at(spectrum, k)));
    }
}

}  // namespace

void AudioVqeAecLinearArrayFilter(const float* const* spectra, const float* rows, float* out,
                                  const AecArrayFilterShape* shape, int32_t first, int32_t last)
{
    std::fill_n(out + 2 * first, 2 * (last - first + 1), 0.0f);
    const int count = std::min(last - first, shape->lastCoefBin - shape->firstCoefBin) + 1;
    const auto add = shape->conjugate == 1 ? add_partition<true> : add_partition<false>;
    for (int p = 0; p < shape->partitions; ++p) {
        add(rows + p * shape->rowStride + 2 * shape->firstCoefBin, spectra[p] + 2 * first, out + 2 * first, count);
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
