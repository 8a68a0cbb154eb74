/*
 * Predicts each reference's echo in one microphone's spectrum, once with NLMS and once with Kalman
 * weights, subtracts it and keeps the smaller error in each bin. run_filters sets the order:
 * filter through the blocks in turn, average their common error, step the weights, then choose,
 * limit to the microphone's power and copy out. The spectra come from each block's
 * referenceHistory, a ring entered at state.newestSlot, so the frame's newest spectrum must be
 * stored there before. The NLMS and Kalman weights adapt apart, each from its own error.
 */
#include "algo/aec_car/linear/adaptive_filters.h"

#include <algorithm>
#include <array>
#include <initializer_list>

#include "algo/aec_car/bins.h"
#include "algo/aec_car/linear/spectrum_math.h"
#include "algo/aec_car/shared_routines.h"
#include "algo/common/float/bin_lanes.h"

using namespace bin_lanes;
using namespace car_aec;

namespace {

// What an average keeps of itself, each frame.
constexpr float kFastErrorMemory = 0.85f;
constexpr float kSlowErrorMemory = 0.98f;
constexpr float kKalmanErrorMemory = 0.85f;
constexpr float kProcessNoiseMemory = 0.98f;
constexpr float kProcessNoiseRate = 0.02f;

constexpr float kMaxNlmsStep = 2e-6f;  // before mu, for a reference bin of 1
// The square of kMaxNlmsStep. Change them together: a step below the limit gets a factor of 1 just
// because they agree.
constexpr float kMaxNlmsStepSquared = 4e-12f;
constexpr float kKalmanGuard = 1e-6f;

// The blocks of one microphone. They have one error, and so share its averages.
using Blocks = std::initializer_list<SreCarAecFilterBlock*>;
using Weights = const float (*)[2 * kBins];

// The reference's spectra, the newest first.
std::array<const float*, kPartitions> spectra_of(const SreCarAecState& state, const SreCarAecFilterBlock& block)
{
    std::array<const float*, kPartitions> spectra;
    for (int j = 0; j < kPartitions; ++j) {
        // newestSlot moves down one slot per frame, so going up from it goes back in time: with
        // newestSlot 11, partition 1 is slot 0.
        spectra[j] = block.referenceHistory[(state.newestSlot + j) % kPartitions];
    }
    return spectra;
}

// Sums each partition's spectrum times its weights. mic and error may be one buffer, because mic
// is read only in the last loop, but echo must be another. Floats 512 and 513, the Nyquist bin,
// stay as they were, so a caller that passes on whole spectra has to clear them.
void subtract_echo(const SreCarAecState& state, const SreCarAecFilterBlock& block, Weights weights, const float* mic,
                   float* error, float* echo)
{
    const auto spectra = spectra_of(state, block);
    std::fill_n(echo, 2 * kBins, 0.0f);
    for_each_tile(block.partitions, kBins, [&]<class V, int kCount>(Tile<V, kCount> tile) {
        // The sum goes on from what echo holds, so a bin's partitions can be spread over several
        // tiles. This is why echo is cleared first.
        Complex<V> sum = load_bins<V>(echo, tile.k);
        for (const int j : tile.partitions) {
            sum = add_product(sum, load_bins<V>(spectra[j], tile.k), load_bins<V>(weights[j], tile.k));
        }
        store_bins(echo, tile.k, sum);
    });
    for (int i = 0; i < 2 * kBins; ++i) {
        error[i] = mic[i] - echo[i];
    }
}

// ---- NLMS ----

void take_nlms_error(const SreCarAecState& state, Blocks blocks, const float* mic, float* error, float* echo)
{
    for (const SreCarAecFilterBlock* block : blocks) {
        ZelvoSreCarAecFilter(&state, block, mic, error, echo);
        // The next reference works on what this one left: 10 with estimates of 3 and 4 goes to 7,
        // then to 3.
        mic = error;
    }
}

// From the error to mu times its normalised, limited step, in place.
void normalise_step(const SreCarAecFilterBlock& block, float* __restrict step)
{
    const float partitions = block.partitions;
    for (int k = 0; k < kBins; ++k) {
        // The average reference power times the number of partitions stands for the power in the
        // whole filter. The error's own power makes the steps smaller while the error is loud.
        const float norm = block.fastErrorPower[k] + partitions * block.referencePower[k] + kTiny;
        const Bin free_step = (1.0f / norm) * bin_at(step, k);
        // Below the limit the root gives kMaxNlmsStep and the factor is 1. A free step of 1e-3
        // gets 2e-6 / 1e-3 = 0.002 and comes down to 2e-6, its phase kept.
        const float allowed = kMaxNlmsStep / std::sqrt(std::max(power_of(free_step), kMaxNlmsStepSquared));
        set_bin(step, k, block.nlmsStep * std::min(1.0f, allowed) * free_step);
    }
}

void step_weights(const SreCarAecState& state, SreCarAecFilterBlock& block, const float* steps)
{
    const auto spectra = spectra_of(state, block);
    for_each_tile(block.partitions, kBins, [&]<class V, int kCount>(Tile<V, kCount> tile) {
        const Complex<V> step = load_bins<V>(steps, tile.k);
        for (const int j : tile.partitions) {
            float* const weights = block.nlmsWeights[j];
            const Complex<V> reference = load_bins<V>(spectra[j], tile.k);
            store_bins(weights, tile.k, add_product(load_bins<V>(weights, tile.k), step, conjugate(reference)));
        }
    });
}

// The averages come before the update, which divides by the fast one and clips the error to the
// slow one, both with this frame in them.
void run_nlms(const SreCarAecState& state, Blocks blocks, bool adapt, const float* mic, float* error_power,
              float* error, float* echo)
{
    take_nlms_error(state, blocks, mic, error, echo);
    SreCarAecFilterBlock& first = **blocks.begin();
    ZelvoSreCarAecAutoCorrelationB(kFastErrorMemory, kSlowErrorMemory, error, error_power, first.fastErrorPower,
                                   first.slowErrorPower, kBins);
    for (SreCarAecFilterBlock* block : blocks) {
        if (block != &first) {
            std::ranges::copy(first.fastErrorPower, block->fastErrorPower);
            std::ranges::copy(first.slowErrorPower, block->slowErrorPower);
        }
        if (adapt) {
            ZelvoSreCarAecFilterUpdateNlms(&state, block, error, error_power);
        }
    }
    // A second pass with the stepped weights, again from the microphone, so mic and error must be
    // separate buffers here. error_power and the averages stay those of the first pass.
    if (adapt && state.recomputeError == 1) {
        take_nlms_error(state, blocks, mic, error, echo);
    }
}

// ---- Kalman ----

float* partition_power(CarAecKalmanScratch& scratch, int j)
{
    // Partition j has floats 512 j to 512 j + 255, with a gap of 256 before the next. The last
    // begins at 5632 and ends the array at 5888 = 23 x 256.
    return scratch.referencePower + 2 * kBins * j;
}

void take_kalman_error(const SreCarAecState& state, Blocks blocks, const float* mic, float* error,
                       CarAecKalmanScratch& scratch)
{
    float* const echo = scratch.referencePower;  // free between updates
    for (const SreCarAecFilterBlock* block : blocks) {
        subtract_echo(state, *block, block->kalmanWeights, mic, error, echo);
        mic = error;
    }
    set_bin(error, kBins, {});
}

template <class V>
V power_of(Complex<V> a)
{
    return a.re * a.re + a.im * a.im;
}

// Adds to the denominator the error power that the partitions' uncertainty lets us expect.
void add_expected_error(const SreCarAecState& state, const SreCarAecFilterBlock& block, CarAecKalmanScratch& scratch)
{
    const auto spectra = spectra_of(state, block);
    for_each_tile(block.partitions, kBins, [&]<class V, int kCount>(Tile<V, kCount> tile) {
        V expected = load_values<V>(scratch.denominator, tile.k);
        for (const int j : tile.partitions) {
            const V power = power_of(load_bins<V>(spectra[j], tile.k));
            store_values(partition_power(scratch, j), tile.k, power);
            expected = fused(load_values<V>(block.kalmanCovariance[j], tile.k), power, expected);
        }
        store_values(scratch.denominator, tile.k, expected);
    });
}

// One step per partition and bin. With covariance 1, noise 1e-4, reference 10, error 10 and an
// average error power of 100, the expected power is about 100 + 1 x 100 = 200, the gain 0.005 and
// the weight change 0.005 x 10 x 10 = 0.5. The covariance becomes 1 x (1 - 0.005 x 100) + 1e-4 =
// 0.5001.
void correct_partitions(const SreCarAecState& state, SreCarAecFilterBlock& block, const float* errors,
                        const float* inverse_expected, CarAecKalmanScratch& scratch)
{
    const auto spectra = spectra_of(state, block);
    const float lowest = block.covarianceMin;
    const float highest = block.covarianceMax;
    for_each_tile(block.partitions, kBins, [&]<class V, int kCount>(Tile<V, kCount> tile) {
        const int k = tile.k;
        const Complex<V> error = load_bins<V>(errors, k);
        const V inverse = load_values<V>(inverse_expected, k);
        for (const int j : tile.partitions) {
            const V power = load_values<V>(partition_power(scratch, j), k);
            const V covariance = load_values<V>(block.kalmanCovariance[j], k);
            const V noise = load_values<V>(block.kalmanProcessNoise[j], k);

            const V gain = covariance * inverse;
            const Complex<V> change = scaled(gain, times_conjugate(error, load_bins<V>(spectra[j], k)));
            const V unsure = fused(covariance, fused(-gain, power, in_all_lanes<V>(1.0f)), noise);
            // Large changes raise the noise and with it the next covariances, so a moving path is
            // learnt faster. A change of 0.5 gives 0.98 x 1e-4 + 0.02 x 0.25 = 0.005098.
            const V new_noise =
                fused(in_all_lanes<V>(kProcessNoiseMemory), noise, kProcessNoiseRate * power_of(change));

            store_bins(block.kalmanWeights[j], k, load_bins<V>(block.kalmanWeights[j], k) + change);
            // While the reference is silent the covariance only gains noise, frame after frame;
            // the upper bound stops that growth.
            store_values(block.kalmanCovariance[j], k,
                         at_most(at_least(unsure, in_all_lanes<V>(lowest)), in_all_lanes<V>(highest)));
            store_values(block.kalmanProcessNoise[j], k, new_noise < kFadedAverage ? V{} : new_noise);
        }
    });
}

// Every block is corrected by the one error that was taken before any of them moved. They share
// the scratch, so one block's update must be finished before the next begins.
void run_kalman(const SreCarAecState& state, Blocks blocks, const float* mic, float* error_power, float* error,
                CarAecKalmanScratch& scratch)
{
    take_kalman_error(state, blocks, mic, error, scratch);
    SreCarAecFilterBlock& first = **blocks.begin();
    ZelvoSreCarAecAutoCorrelation(kKalmanErrorMemory, error, error_power, first.kalmanErrorPower, kBins);
    for (SreCarAecFilterBlock* block : blocks) {
        if (block != &first) {
            std::ranges::copy(first.kalmanErrorPower, block->kalmanErrorPower);
        }
        ZelvoSreCarAecUpdateKalman(&state, block, error, &scratch);
    }
    if (state.recomputeError == 1) {
        take_kalman_error(state, blocks, mic, error, scratch);
    }
}

// ---- Both ----

void keep_smaller_error(CarAecFilterWork& __restrict work, float* __restrict error)
{
    for (int k = 0; k < kBins; ++k) {
        const Bin nlms = bin_at(error, k);
        const Bin kalman = bin_at(work.kalmanError, k);
        // A tie keeps the NLMS error: a microphone of 10 with estimates of 8 and 12 leaves 2 and
        // -2, and 2 is passed on.
        const bool kalman_wins = work.kalmanPower[k] < work.errorPower[k];
        set_bin(error, k, {kalman_wins ? kalman.re : nlms.re, kalman_wins ? kalman.im : nlms.im});
        work.errorPower[k] = std::min(work.errorPower[k], work.kalmanPower[k]);
    }
}

// An error of -20 where the microphone has 10 has power 400 against 100 and becomes -10.
// kalmanPower is overwritten with the microphone's power, so the choice between the filters must
// be made before.
void limit_to_microphone(CarAecFilterWork& work, const float* mic, float* error)
{
    CarAudioVqeAecPowerFloat(mic, work.kalmanPower, kBins);
    ZelvoSreCarAecAdjustSignal(kBins, error, error, work.errorPower, work.kalmanPower);
    set_bin(error, kBins, {});
}

void fill_second_output(const SreCarAecState& state, const CarAecFilterWork& work, const float* error, float* out)
{
    std::copy_n(error, kSpectrumFloats, out);
    if (state.outputGainOn != 0) {
        apply_gains(error, work.binGain, out, kBins);
    }
}

// adapt_nlms freezes the NLMS weights alone; the Kalman weights adapt either way while kalmanOn is
// 1.
void run_filters(SreCarAecState& state, Blocks blocks, bool adapt_nlms, CarAecFilterWork& work, const float* mic,
                 float* error, float* second_out, float* echo)
{
    std::ranges::fill(work.kalmanError, 0.0f);
    std::ranges::fill(work.errorPower, 0.0f);
    std::ranges::fill(work.kalmanPower, 0.0f);
    std::fill_n(work.binGain, kBins, 1.0f);
    run_nlms(state, blocks, adapt_nlms, mic, work.errorPower, error, echo);
    if (state.kalmanOn == 1) {
        run_kalman(state, blocks, mic, work.kalmanPower, work.kalmanError, work.kalman);
        std::copy_n(work.binGain, kBins, state.nonlinear.gainLimit);
        keep_smaller_error(work, error);
    }
    limit_to_microphone(work, mic, error);
    fill_second_output(state, work, error, second_out);
}

}  // namespace

extern "C" {

void ZelvoSreCarAecTwoAdaptivefilterHybird(SreCarAecState* state, SreCarAecFilterBlock* block0,
                                           SreCarAecFilterBlock* block1, CarAecFilterWork* work, const float* mic,
                                           float* error, float* second_out, float* echo)
{
    run_filters(*state, {block0, block1}, true, *work, mic, error, second_out, echo);
}

void ZelvoSreCarAecFilter(const SreCarAecState* state, const SreCarAecFilterBlock* block, const float* mic,
                          float* error, float* echo)
{
    subtract_echo(*state, *block, block->nlmsWeights, mic, error, echo);
}

void ZelvoSreCarAecFilterUpdateNlms(const SreCarAecState* state, SreCarAecFilterBlock* block, const float* error,
                                    const float* error_power)
{
    // An error above its long-term level is more likely a talker than a new path.
    float step[2 * kBins];
    // Clips a copy, so error stays whole for the blocks still to be updated. An error of 2, power
    // 4, against a long-term power of 1 goes on as 1.
    ZelvoSreCarAecAdjustSignal(kBins, error, step, error_power, block->slowErrorPower);
    normalise_step(*block, step);
    step_weights(*state, *block, step);
}

void ZelvoSreCarAecUpdateKalman(const SreCarAecState* state, SreCarAecFilterBlock* block, const float* error,
                                CarAecKalmanScratch* scratch)
{
    for (int k = 0; k < kBins; ++k) {
        scratch->denominator[k] = block->kalmanErrorPower[k] + kKalmanGuard;
    }
    // Must come before correct_partitions: it stores the partitions' powers and needs the
    // covariances as they were before the correction.
    add_expected_error(*state, *block, *scratch);
    float* const inverse = partition_power(*scratch, 0) + kBins;  // between two partitions' powers
    for (int k = 0; k < kBins; ++k) {
        inverse[k] = 1.0f / scratch->denominator[k];
    }
    correct_partitions(*state, *block, error, inverse, *scratch);
}

// ---- For hosts: nothing in the library calls these ----

void ZelvoSreCarAecTwoAdaptivefilterHybird2(SreCarAecState* state, SreCarAecFilterBlock* block0,
                                            SreCarAecFilterBlock* block1, CarAecFilterWork* work, const float* mic,
                                            float* error, float* second_out, float* echo)
{
    run_filters(*state, {block0, block1}, false, *work, mic, error, second_out, echo);
}

void ZelvoSreCarAecTwoAdaptivefilter(SreCarAecState* state, SreCarAecFilterBlock* block, CarAecFilterWork* work,
                                     const float* mic, float* error, float* second_out, float* echo)
{
    run_filters(*state, {block}, true, *work, mic, error, second_out, echo);
}

void ZelvoSreCarAecFilter0(const SreCarAecState* state, const SreCarAecFilterBlock* block, Weights weights,
                           const float* mic, float* error, float* echo)
{
    subtract_echo(*state, *block, weights, mic, error, echo);
    set_bin(echo, kBins, {});
    set_bin(error, kBins, {});
}

void ZelvoSreCarAecKalmanHybird(const SreCarAecState* state, SreCarAecFilterBlock* block0, SreCarAecFilterBlock* block1,
                                const float* mic, float* error_power, float* error, CarAecKalmanScratch* scratch)
{
    // Unlike run_filters this does not limit the result, so the error may exceed the microphone.
    run_kalman(*state, {block0, block1}, mic, error_power, error, *scratch);
}

void ZelvoSreCarAecKalman(const SreCarAecState* state, SreCarAecFilterBlock* block, const float* mic,
                          float* error_power, float* error, CarAecKalmanScratch* scratch)
{
    run_kalman(*state, {block}, mic, error_power, error, *scratch);
}

}  // extern "C"
