// The bands above 8 kHz have no filters of their own. What the canceller took away
// between 4 and 8 kHz says how much of them is echo; the top of the lowest band is
// turned down with them, so that the spectrum has no step at 8 kHz.
#include <algorithm>

#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

constexpr float kLargestRatio = 0.9f;  // of magnitudes
constexpr int kTopHz = 3125;           // how much of the lowest band follows the others

// The mean of |out| / |mic| over the upper half of the band.
float surviving_share(const float* mic, const float* out, int bins)
{
    PerBin ratios;
    for (int k = bins / 2; k < bins; ++k) {
        ratios[k] = std::sqrt(power_of(bin_at(out, k)) / (power_of(bin_at(mic, k)) + kTiny));
    }
    return band_mean(ratios.data(), bins / 2, bins - 1);
}

}  // namespace

void aec_float::follow_in_upper_bands(const AudioVqeAecState& state, float* const (&mic)[kMaxBands],
                                      float* const (&out)[kMaxBands])
{
    const int bins = state.binCount;
    const float share = at_most(surviving_share(mic[0], out[0], bins), kLargestRatio);
    const float gain = share * share;
    scale_bins(out[0], bins - bin_of(state, kTopHz), bins, gain);

    std::copy_n(mic[1], state.fftLen, out[1]);
    scale_bins(out[1], 0, bins, gain * gain);

    std::copy_n(mic[2], state.fftLen, out[2]);
    scale_bins(out[2], 0, bins, gain);
}
