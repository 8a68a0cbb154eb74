// The normalised LMS filter: W_p += step · conj(X_p), with one step for all partitions
// of a bin. The step is the error over the power of reference and error together, so
// that a loud near talker slows the filter down.
#include "algo/aec_float/linear/linear.h"
#include "algo/common/float/bin_lanes.h"

using namespace aec_float;

namespace {

constexpr float kFastErrorMemory = 0.85f;
constexpr float kSlowErrorMemory = 0.98f;
constexpr float kTinyMagnitude = 0x1p-26f;  // the root of kTiny

void find_steps(const AecNlmsRecord& nlms, const float* error, const float* error_power, int count,
                float* __restrict steps)
{
    const auto partitions = static_cast<float>(nlms.partCount);
    for (int k = 0; k < count; ++k) {
        const float burst = at_least(error_power[k] / at_least(nlms.errPowSlow[k], kTiny), kTiny);
        const float calm = at_most(1.0f / std::sqrt(burst), 1.0f);
        const float norm = at_least(nlms.normPower[k] * partitions + nlms.errPowFast[k], kTiny);
        const Bin normalised = calm / norm * bin_at(error, k);
        const float limit = at_most(nlms.clamp / at_least(std::sqrt(power_of(normalised)), kTinyMagnitude), 1.0f);
        set_bin(steps, k, nlms.mu * limit * normalised);
    }
}

void take_steps(const float* __restrict steps, const float* const* __restrict spectra, float* __restrict rows,
                std::ptrdiff_t row_stride, int partitions, int bins)
{
    using namespace bin_lanes;
    for_each_tile(partitions, bins, [=]<class V, int kCount>(Tile<V, kCount> tile) {
        const Complex<V> step = load_bins<V>(steps, tile.k);
        for (const int p : tile.partitions) {
            float* const row = rows + p * row_stride;
            const Complex<V> x = load_bins<V>(spectra[p], tile.k);
            store_bins(row, tile.k, add_product(load_bins<V>(row, tile.k), conjugate(x), step));
        }
    });
}

}  // namespace

void AudioVqeAecFilter(const AecNlmsRecord* nlms, const float* input, float* echo, float* error, int16_t count)
{
    predict_echo(*nlms, nlms->coef, 2 * count + 2, count, 1.0f, input, echo, error);
}

void AudioVqeAecFilterUpdateNlms(AecNlmsRecord* nlms, const float* error, const float* error_power, int16_t count)
{
    AecSmooth(error_power, nlms->errPowFast.data(), count, kFastErrorMemory);
    AecSmooth(error_power, nlms->errPowSlow.data(), count, kSlowErrorMemory);
    if (nlms->partCount == 0) {
        return;  // the averages go on, for parameters that bring partitions during the call
    }
    Spectrum steps;
    find_steps(*nlms, error, error_power, count, steps.data());
    take_steps(steps.data(), nlms->partSpec, nlms->coef, 2 * nlms->binCount + 2, nlms->partCount, count);
}
