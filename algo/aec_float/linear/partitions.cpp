// The echo estimate as a sum over partitions. Both kinds of filter spend much of
// their time here.
#include <algorithm>

#include "algo/aec_float/state.h"
#include "algo/common/float/bin_lanes.h"

using namespace aec_float;

namespace {

// out[k] += Σ rows_p[k] · spectra_p[first_bin + k]
template <bool kConjugateRows>
void add_partitions(const float* const* __restrict spectra, int first_bin, const float* __restrict rows,
                    std::ptrdiff_t row_stride, int partitions, float* __restrict out, int bins)
{
    using namespace bin_lanes;
    for_each_tile(partitions, bins, [=]<class V, int kCount>(Tile<V, kCount> tile) {
        // The sum starts from what out already holds, so tiles over the same bins but other
        // partitions add up. The caller must therefore clear out first.
        Complex<V> sum = load_bins<V>(out, tile.k);
        for (const int p : tile.partitions) {
            const Complex<V> w = load_bins<V>(rows + p * row_stride, tile.k);
            // Only the spectra are shifted by first_bin here; the caller has already moved rows
            // and out to their first bin.
            sum = add_product(sum, kConjugateRows ? conjugate(w) : w, load_bins<V>(spectra[p], first_bin + tile.k));
        }
        store_bins(out, tile.k, sum);
    });
}

}  // namespace

void AudioVqeAecLinearArrayFilter(const float* const* spectra, const float* rows, float* out,
                                  const AecArrayFilterShape* shape, int32_t first, int32_t last)
{
    // Both ends count, and the whole range is cleared, even where the rows have no coefficients.
    // With first 0, last 256 and coefficient bins 0 to 99, count is min(256, 99) + 1 = 100, and
    // bins 100 to 256 stay zero.
    std::fill_n(out + 2 * first, 2 * (last - first + 1), 0.0f);
    const int count = std::min(last - first, shape->lastCoefBin - shape->firstCoefBin) + 1;
    const auto add = shape->conjugate == 1 ? add_partitions<true> : add_partitions<false>;
    add(spectra, first, rows + 2 * shape->firstCoefBin, shape->rowStride, shape->partitions, out + 2 * first, count);
}

void AudioVqeAecLinearArrayFilterOrg(const float* const* spectra, const float* rows, float* out,
                                     const AecArrayFilterShape* shape)
{
    AudioVqeAecLinearArrayFilter(spectra, rows, out, shape, shape->firstBin, shape->lastBin);
}

// Stores pointers into the history of spectra, not copies. They must be found again for each frame
// before a filter runs, as the stages do.
void aec_float::find_partition_spectra(const AudioVqeAecState& state, Partitions& partitions)
{
    for (int p = 0; p < partitions.partCount; ++p) {
        partitions.partSpec[p] =
            past_spectrum(state, partitions.partChan[p], partitions.partDelay[p] + partitions.fixedDelay);
    }
}

// top_bin is itself included: 256 means 257 bins, or 514 floats.
void aec_float::subtract_echo(float input_factor, const float* input, const float* echo, float* error, int top_bin)
{
    for (int i = 0; i < 2 * top_bin + 2; ++i) {
        error[i] = input_factor * input[i] - echo[i];
    }
}

// row_stride counts floats, not bins. The echo is complete before it is subtracted, and
// input_factor scales only the input, never the echo.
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
    subtract_echo(input_factor, input, echo, error, top_bin);
}
