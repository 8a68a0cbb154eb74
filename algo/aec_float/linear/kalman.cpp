// The Kalman filter. Every coefficient has a covariance P, which says how wrong it
// may be, and a process noise S, which says how fast it has been moving. In each bin
//
//   expected = Σ P_p·|X_p|² + errPsd      the error power that the filter foresees
//   G_p      = P_p / expected · E · conj(X_p)
//   W_p     += G_p
//   P_p     += S_p − P_p²·|X_p|² / expected
//   S_p     → |G_p|²                      slowly
#include <algorithm>

#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

constexpr float kLargestCovariance = 0.99f;
constexpr float kProcessNoiseRate = 0.02f;  // of a frame
constexpr float kRunAwayRatio = 100.0f;     // error power over input power
constexpr int32_t kLastFrameCount = 2147483600;

// What the partitions share in one update.
struct Update {
    int bins;
    PerBinWithTop share;    // how far each bin adapts, 0 or 1
    PerBinWithTop inverse;  // 1 / expected
    PerBinWithTop covFloor;
};

void fill_split(const AecKalmanRecord& kalman, float low, float high, PerBinWithTop& values)
{
    const int bins = kalman.binCount + 1;
    const int split = std::clamp(kalman.splitBin, 0, bins);
    std::fill_n(values.begin(), split, low);
    std::fill_n(values.begin() + split, bins - split, high);
}

void choose_bins(const AecKalmanRecord& kalman, const int8_t* flags, Update& update)
{
    std::copy_n(flags, update.bins, update.share.begin());
    if (kalman.mode == 1) {
        std::fill_n(update.share.begin(), kalman.binCount, 1.0f);
    }
}

void smooth_error_power(AecKalmanRecord& kalman, const float* error_power, const Update& update)
{
    const bool first = kalman.frameCount == 1;
    const bool everywhere = kalman.mode == 1;
    const float rate = kalman.smoothA;
    for (int k = 0; k < update.bins; ++k) {
        const float share = update.share[k];
        const float memory = first ? 0.0f : 1.0f - rate * (everywhere ? 1.0f : share);
        kalman.errPsd[k] = smoothed(kalman.errPsd[k], error_power[k], memory);
    }
}

void add_expected_power(const float* __restrict spectrum, const float* __restrict cov, float* __restrict sum, int bins)
{
    for (int k = 0; k < bins; ++k) {
        sum[k] = std::fma(cov[k], power_of(bin_at(spectrum, k)), sum[k]);
    }
}

void expect_error(const AecKalmanRecord& kalman, Update& update)
{
    float* const sum = update.inverse.data();
    std::fill_n(sum, update.bins, 0.0f);
    for (int p = 0; p < kalman.partCount; ++p) {
        add_expected_power(kalman.partSpec[p], kalman.cov + p * kalman.covStride, sum, update.bins);
    }
    for (int k = 0; k < update.bins; ++k) {
        sum[k] = 1.0f / (sum[k] + kalman.errPsd[k] + kTiny);
    }
}

//   left   the share of the error that the partitions so far have left
void update_partition(const Update& update, const float* __restrict error, const float* __restrict spectrum,
                      float* __restrict row, float* __restrict cov, float* __restrict noise, float* __restrict left)
{
    for (int k = 0; k < update.bins; ++k) {
        const Bin x = bin_at(spectrum, k);
        const Bin w = bin_at(row, k);
        const float share = update.share[k];
        const float mu = cov[k] * update.inverse[k];
        const float explained = mu * power_of(x);
        const Bin step = mu * times_conjugate(bin_at(error, k), x);
        set_bin(row, k, {std::fma(share, step.re, w.re), std::fma(share, step.im, w.im)});
        const float moved = std::fma(share, std::fma(-explained, cov[k], noise[k]), cov[k]);
        cov[k] = at_most(at_least(moved, update.covFloor[k]), kLargestCovariance);
        noise[k] = faded(std::fma(kProcessNoiseRate * share, power_of(step) - noise[k], noise[k]));
        left[k] = std::fma(-explained, left[k], left[k]);
    }
}

void limit_posterior_factor(AecKalmanRecord& kalman)
{
    PerBinWithTop floor;
    fill_split(kalman, kalman.factorFloorLo, kalman.factorFloorHi, floor);
    const int bins = kalman.binCount + 1;
    for (int k = 0; k < bins; ++k) {
        kalman.posteriorFactor[k] = at_most(at_least(kalman.posteriorFactor[k], floor[k]), 1.0f);
    }
}

bool has_run_away(const AecKalmanRecord& kalman, const float* input, const float* error_power)
{
    PerBinWithTop input_power;
    AudioVqeAecPowerFloat(input, input_power.data(), static_cast<int16_t>(kalman.binCount + 1));
    const float aim = kalman.alpha * kalman.alpha * band_sum(input_power.data(), 0, kalman.binCount);
    return band_sum(error_power, 0, kalman.binCount) > kRunAwayRatio * at_least(aim, kTiny);
}

}  // namespace

void AudioVqeAecFilter2(const AecKalmanRecord* kalman, const float* input, float* echo, float* error, const float* rows,
                        int16_t count)
{
    predict_echo(*kalman, rows, kalman->coefStride, count, kalman->alpha, input, echo, error);
}

void AudioVqeAecFilterUpdateKlm(AecKalmanRecord* kalman, const float* error, float* error_power, const int8_t* flags)
{
    Update update;
    update.bins = kalman->binCount + 1;
    choose_bins(*kalman, flags, update);
    AudioVqeAecPowerFloat(error, error_power, static_cast<int16_t>(update.bins));
    smooth_error_power(*kalman, error_power, update);
    expect_error(*kalman, update);
    fill_split(*kalman, kalman->covFloorLo, kalman->covFloorHi, update.covFloor);
    std::fill_n(kalman->posteriorFactor.begin(), update.bins, 1.0f);
    for (int p = 0; p < kalman->partCount; ++p) {
        update_partition(update, error, kalman->partSpec[p], kalman->coef + p * kalman->coefStride,
                         kalman->cov + p * kalman->covStride, kalman->procNoise + p * kalman->covStride,
                         kalman->posteriorFactor.data());
    }
    limit_posterior_factor(*kalman);
}

void AudioVqeAecKalmanFilter(AecKalmanRecord* kalman, const float* input, float* error, const int8_t* flags, int16_t,
                             int32_t)
{
    if (kalman->frameCount < kLastFrameCount) {
        ++kalman->frameCount;
    }
    Spectrum echo;
    PerBinWithTop error_power;
    AudioVqeAecFilter2(kalman, input, echo.data(), error, kalman->coef, kalman->binCount);
    AudioVqeAecFilterUpdateKlm(kalman, error, error_power.data(), flags);
    if (has_run_away(*kalman, input, error_power.data())) {
        std::fill_n(kalman->coef, kalman->partCount * kalman->coefStride, 0.0f);
    }
}

void AudioVqeAecKalmanReset(const AudioVqeAecState* state, AecKalmanRecord* kalman)
{
    for (int p = 0; p < kalman->partCount; ++p) {
        std::fill_n(kalman->cov + p * kalman->covStride, state->binCount, 1.0f);
    }
}
