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
#include "algo/common/float/bin_lanes.h"

using namespace aec_float;

namespace {

// Upper limit of P after an update. A reset writes 1.0, so a reset coefficient drops to at most
// 0.99 at the next update, even if that one learns nothing.
constexpr float kLargestCovariance = 0.99f;
constexpr float kProcessNoiseRate = 0.02f;  // of a frame
// Both sides are sums of power, so 100 stands for an error 20 dB above what the filter aimed at.
constexpr float kRunAwayRatio = 100.0f;     // error power over input power
constexpr int32_t kLastFrameCount = 2147483600;

// What the partitions share in one update.
struct Update {
    int bins;
    PerBinWithTop share;    // how far each bin adapts, 0 or 1
    PerBinWithTop inverse;  // 1 / expected
    PerBinWithTop covFloor;
};

// The split is clamped to 0 .. binCount + 1, so neither fill can leave the array: a splitBin of 0
// or less makes all values high, one beyond the top bin makes them all low.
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
    // Only binCount entries are overwritten, so the top bin keeps its own flag in this mode too.
    // With a flag of 0 its coefficients stay as they are.
    if (kalman.mode == kAllBinsAdapt) {
        std::fill_n(update.share.begin(), kalman.binCount, 1.0f);
    }
}

void smooth_error_power(AecKalmanRecord& kalman, const float* error_power, const Update& update)
{
    // Frame 1 has no average to go on from, so memory 0 takes its error power whole, whatever the
    // share. Later a share of 0 means memory 1 and the old average stays, except when all bins
    // adapt: then even an unflagged top bin is averaged. With smoothA = 0.15, an average of 1 and
    // a new power of 0.25 give 0.85 + 0.0375 = 0.8875.
    const bool first = kalman.frameCount == 1;
    const bool everywhere = kalman.mode == kAllBinsAdapt;
    const float rate = kalman.smoothA;
    for (int k = 0; k < update.bins; ++k) {
        const float share = update.share[k];
        const float memory = first ? 0.0f : 1.0f - rate * (everywhere ? 1.0f : share);
        kalman.errPsd[k] = smoothed(kalman.errPsd[k], error_power[k], memory);
    }
}

template <class V>
V power_of(bin_lanes::Complex<V> a)
{
    return bin_lanes::fused(a.re, a.re, a.im * a.im);
}

// The echo that the filter predicts, and the error power that its covariances foresee. Both read
// every X_p, so they share the way through memory.
void predict(const AecKalmanRecord& kalman, float* __restrict echoes, float* __restrict powers)
{
    using namespace bin_lanes;
    const float* const* const spectra = kalman.partSpec;
    const float* const rows = kalman.coef;
    const float* const covs = kalman.cov;
    const std::ptrdiff_t row_stride = kalman.coefStride;
    const std::ptrdiff_t cov_stride = kalman.covStride;
    const int bins = kalman.binCount + 1;
    // A tile loads the sums so far, adds its own partitions and stores them again, so both buffers
    // must start at 0, the top bin included.
    std::fill_n(echoes, 2 * bins, 0.0f);
    std::fill_n(powers, bins, 0.0f);
    for_each_tile(kalman.partCount, bins, [=]<class V, int kCount>(Tile<V, kCount> tile) {
        Complex<V> echo = load_bins<V>(echoes, tile.k);
        V power = load_values<V>(powers, tile.k);
        for (const int p : tile.partitions) {
            const Complex<V> x = load_bins<V>(spectra[p], tile.k);
            echo = add_product(echo, load_bins<V>(rows + p * row_stride, tile.k), x);
            // Adds P_p·|X_p|² to the running sum. errPsd is still missing from it; learn adds that
            // once it has been brought up to date.
            power = fused(load_values<V>(covs + p * cov_stride, tile.k), power_of(x), power);
        }
        store_bins(echoes, tile.k, echo);
        store_values(powers, tile.k, power);
    });
}

// Leaves in posteriorFactor the share of the error that no partition has explained.
void update_partitions(AecKalmanRecord& kalman, const Update& update, const float* errors)
{
    using namespace bin_lanes;
    const float* const* const spectra = kalman.partSpec;
    float* const rows = kalman.coef;
    float* const covs = kalman.cov;
    float* const noises = kalman.procNoise;
    float* const lefts = kalman.posteriorFactor.data();
    const std::ptrdiff_t row_stride = kalman.coefStride;
    const std::ptrdiff_t cov_stride = kalman.covStride;
    // The factor is a product over the partitions, each taking its part of what is left, so it
    // starts at 1 and is carried from tile to tile in the same way as the sums in predict.
    std::fill_n(lefts, update.bins, 1.0f);
    for_each_tile(kalman.partCount, update.bins, [=, &update]<class V, int kCount>(Tile<V, kCount> tile) {
        const int k = tile.k;
        const Complex<V> error = load_bins<V>(errors, k);
        const V share = load_values<V>(update.share.data(), k);
        const V inverse = load_values<V>(update.inverse.data(), k);
        const V floor = load_values<V>(update.covFloor.data(), k);
        V left = load_values<V>(lefts, k);
        for (const int p : tile.partitions) {
            const Complex<V> x = load_bins<V>(spectra[p], k);
            const Complex<V> w = load_bins<V>(rows + p * row_stride, k);
            const V cov = load_values<V>(covs + p * cov_stride, k);
            const V noise = load_values<V>(noises + p * cov_stride, k);

            // On a first step with P = 1, |X|² = 1 and an error power of 1, expected is 2, so mu
            // and explained are both 0.5: the step covers half the error and left falls from 1 to
            // 0.5. explained stays below 1 because P·|X|² is itself one of the terms of expected;
            // this needs an inverse made from these same covariances, before the update.
            const V mu = cov * inverse;
            const V explained = mu * power_of(x);
            const Complex<V> step = scaled(mu, times_conjugate(error, x));
            // explained · P is the P²·|X|² / expected of the formula. A share of 0 cancels both
            // that and the noise, and P keeps its value.
            const V new_cov = fused(share, fused(-explained, cov, noise), cov);
            // Uses the old noise, while new_cov above has taken that same old value: this frame's
            // step reaches P only at the next update.
            const V new_noise = fused(kProcessNoiseRate * share, power_of(step) - noise, noise);
            left = fused(-explained, left, left);

            store_bins<V>(rows + p * row_stride, k, {fused(share, step.re, w.re), fused(share, step.im, w.im)});
            // The limits hold for bins with share 0 as well. The cap comes last, so it wins over a
            // floor that is set above it.
            store_values(covs + p * cov_stride, k,
                         at_most(at_least(new_cov, floor), in_all_lanes<V>(kLargestCovariance)));
            // An average that has faded below kFadedAverage becomes exactly 0 instead of shrinking
            // on through ever smaller numbers.
            store_values(noises + p * cov_stride, k, new_noise < kFadedAverage ? V{} : new_noise);
        }
        store_values(lefts, k, left);
    });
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

// `foreseen` is the error power that the covariances foresee.
void learn(AecKalmanRecord& kalman, const PerBinWithTop& foreseen, const float* error, float* error_power,
           const int8_t* flags)
{
    // The order counts: the shares steer the smoothing, the smoothing needs this frame's error
    // power, and the inverse needs the new errPsd. foreseen must come from the covariances as they
    // are before update_partitions changes them.
    Update update;
    update.bins = kalman.binCount + 1;
    choose_bins(kalman, flags, update);
    AudioVqeAecPowerFloat(error, error_power, static_cast<int16_t>(update.bins));
    smooth_error_power(kalman, error_power, update);
    for (int k = 0; k < update.bins; ++k) {
        // kTiny keeps the division defined when reference and error are both silent.
        update.inverse[k] = 1.0f / (foreseen[k] + kalman.errPsd[k] + kTiny);
    }
    fill_split(kalman, kalman.covFloorLo, kalman.covFloorHi, update.covFloor);
    update_partitions(kalman, update, error);
    limit_posterior_factor(kalman);
}

// error_power belongs to the error before the update, so this judges the coefficients that the
// frame began with. The filter aims at alpha times the input, hence alpha squared in the power.
// With a silent input kTiny stands in for the aim, and an error power above 100 · kTiny counts as
// running away.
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
    // count is passed as the top bin, so count + 1 bins are computed. The rows come from the
    // caller but must be spaced by the record's coefStride; the record itself is not changed.
    predict_echo(*kalman, rows, kalman->coefStride, count, kalman->alpha, input, echo, error);
}

void AudioVqeAecKalmanFilter(AecKalmanRecord* kalman, const float* input, float* error, const int8_t* flags, int16_t,
                             int32_t)
{
    // Counted before learn, which takes the count of 1 as the sign to start errPsd afresh. The
    // last two parameters are ignored; the sizes come from the record.
    count_up(kalman->frameCount, kLastFrameCount);
    Spectrum echo;
    PerBinWithTop foreseen;
    PerBinWithTop error_power;
    predict(*kalman, echo.data(), foreseen.data());
    // The caller gets this a-priori error. Neither the update nor the clearing below touches it.
    subtract_echo(kalman->alpha, input, echo.data(), error, kalman->binCount);
    learn(*kalman, foreseen, error, error_power.data(), flags);
    if (has_run_away(*kalman, input, error_power.data())) {
        // Only the coefficients are cleared. Covariances, process noise and errPsd stay as the
        // update left them, and the filter learns again from there.
        std::fill_n(kalman->coef, kalman->partCount * kalman->coefStride, 0.0f);
    }
}

void AudioVqeAecKalmanReset(const AudioVqeAecState* state, AecKalmanRecord* kalman)
{
    // The coefficients and the process noise are kept, so the filter goes on predicting as before
    // but takes larger steps. The top bin's covariance is left alone.
    for (int p = 0; p < kalman->partCount; ++p) {
        std::fill_n(kalman->cov + p * kalman->covStride, state->binCount, 1.0f);
    }
}

// ---- For hosts: nothing in the library calls these ----

void AudioVqeAecFilterUpdateKlm(AecKalmanRecord* kalman, const float* error, float* error_power, const int8_t* flags)
{
    // frameCount is not raised here. The caller has to keep it, with 1 for the first frame, or
    // errPsd does not start from that frame's power. The error must be the one before the update,
    // as AudioVqeAecKalmanFilter returns it.
    Spectrum echo;
    PerBinWithTop foreseen;
    predict(*kalman, echo.data(), foreseen.data());
    learn(*kalman, foreseen, error, error_power, flags);
}
