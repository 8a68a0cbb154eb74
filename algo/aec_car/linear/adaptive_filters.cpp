#include "algo/aec_car/linear/adaptive_filters.h"

#include <algorithm>
#include <initializer_list>

#include "algo/aec_car/bins.h"
#include "algo/aec_car/linear/spectrum_math.h"
#include "algo/aec_car/shared_routines.h"

using namespace car_aec;

namespace {

// What an average keeps of itself, each frame.
constexpr float kFastErrorKeep = 0.85f;
constexpr float kSlowErrorKeep = 0.98f;
constexpr float kKalmanErrorKeep = 0.85f;
constexpr float kProcessNoiseKeep = 0.98f;
constexpr float kProcessNoiseTake = 0.02f;

constexpr float kMaxNlmsStep = 2e-6f;  // before mu, for a reference bin of 1
constexpr float kMaxNlmsStepSquared = 4e-12f;
constexpr float kKalmanGuard = 1e-6f;

// The blocks of one microphone. They have one error, and so share its averages.
using Blocks = std::initializer_list<SreCarAecFilterBlock*>;
using Weights = const float (*)[2 * kBins];

const float* partition(const SreCarAecState& state, const SreCarAecFilterBlock& block, int frames_ago)
{
    return block.reference_history[(state.newest_slot + frames_ago) % kPartitions];
}

// sum += a b
void add_products(const float* __restrict a, const float* __restrict b, float* __restrict sum)
{
    for (int k = 0; k < kBins; ++k) {
        set_bin(sum, k, add_product(bin(sum, k), bin(a, k), bin(b, k)));
    }
}

void subtract_echo(const SreCarAecState& state, const SreCarAecFilterBlock& block, Weights weights, const float* mic,
                   float* error, float* echo)
{
    std::fill_n(echo, 2 * kBins, 0.0f);
    for (int j = 0; j < block.partitions; ++j) {
        add_products(partition(state, block, j), weights[j], echo);
    }
    for (int i = 0; i < 2 * kBins; ++i) {
        error[i] = mic[i] - echo[i];
    }
}

// ---- NLMS ----

void take_nlms_error(const SreCarAecState& state, Blocks blocks, const float* mic, float* error, float* echo)
{
    for (const SreCarAecFilterBlock* block : blocks) {
        subtract_echo(state, *block, block->nlms_weights, mic, error, echo);
        mic = error;
    }
}

// From the error to mu times its normalised, limited step, in place.
void normalise_step(const SreCarAecFilterBlock& block, float* __restrict step)
{
    const float partitions = block.partitions;
    for (int k = 0; k < kBins; ++k) {
        const float norm = block.fast_error_power[k] + partitions * block.reference_power[k] + kEpsilon;
        const Bin free_step = (1.0f / norm) * bin(step, k);
        const float allowed = kMaxNlmsStep / std::sqrt(std::max(power_of(free_step), kMaxNlmsStepSquared));
        set_bin(step, k, block.nlms_step * std::min(1.0f, allowed) * free_step);
    }
}

void step_weights(const float* __restrict step, const float* __restrict reference, float* __restrict weights)
{
    for (int k = 0; k < kBins; ++k) {
        set_bin(weights, k, add_product(bin(weights, k), bin(step, k), conjugate(bin(reference, k))));
    }
}

void run_nlms(const SreCarAecState& state, Blocks blocks, bool adapt, const float* mic, float* error_power,
              float* error, float* echo)
{
    take_nlms_error(state, blocks, mic, error, echo);
    SreCarAecFilterBlock& first = **blocks.begin();
    ZelvoSreCarAecAutoCorrelationB(kFastErrorKeep, kSlowErrorKeep, error, error_power, first.fast_error_power,
                                   first.slow_error_power, kBins);
    for (SreCarAecFilterBlock* block : blocks) {
        if (block != &first) {
            std::ranges::copy(first.fast_error_power, block->fast_error_power);
            std::ranges::copy(first.slow_error_power, block->slow_error_power);
        }
        if (adapt) {
            ZelvoSreCarAecFilterUpdateNlms(&state, block, error, error_power);
        }
    }
    if (adapt && state.recompute_error == 1) {
        take_nlms_error(state, blocks, mic, error, echo);
    }
}

// ---- Kalman ----

float* partition_power(CarAecKalmanScratch& scratch, int j)
{
    return scratch.reference_power + 2 * kBins * j;
}

void take_kalman_error(const SreCarAecState& state, Blocks blocks, const float* mic, float* error,
                       CarAecKalmanScratch& scratch)
{
    float* const echo = scratch.reference_power;  // free between updates
    for (const SreCarAecFilterBlock* block : blocks) {
        subtract_echo(state, *block, block->kalman_weights, mic, error, echo);
        mic = error;
    }
    set_bin(error, kBins, {});
}

// Adds the error power that one partition's uncertainty lets us expect.
void add_expected_error(const float* __restrict reference, const float* __restrict covariance,
                        float* __restrict reference_power, float* __restrict expected)
{
    for (int k = 0; k < kBins; ++k) {
        reference_power[k] = power_of(bin(reference, k));
        expected[k] = std::fma(covariance[k], reference_power[k], expected[k]);
    }
}

void correct_partition(SreCarAecFilterBlock& __restrict block, int j, const float* __restrict reference,
                       const float* __restrict reference_power, const float* __restrict error,
                       const float* __restrict inverse_expected)
{
    float* const weights = block.kalman_weights[j];
    float* const covariance = block.kalman_covariance[j];
    float* const process_noise = block.kalman_process_noise[j];
    const float lowest = block.covariance_min;
    const float highest = block.covariance_max;
    for (int k = 0; k < kBins; ++k) {
        const float gain = covariance[k] * inverse_expected[k];
        const Bin change = gain * cross(bin(error, k), bin(reference, k));
        set_bin(weights, k, bin(weights, k) + change);
        const float unsure = std::fma(covariance[k], std::fma(-gain, reference_power[k], 1.0f), process_noise[k]);
        covariance[k] = std::min(std::max(unsure, lowest), highest);
        process_noise[k] = settled(std::fma(kProcessNoiseKeep, process_noise[k], kProcessNoiseTake * power_of(change)));
    }
}

void run_kalman(const SreCarAecState& state, Blocks blocks, const float* mic, float* error_power, float* error,
                CarAecKalmanScratch& scratch)
{
    take_kalman_error(state, blocks, mic, error, scratch);
    SreCarAecFilterBlock& first = **blocks.begin();
    ZelvoSreCarAecAutoCorrelation(kKalmanErrorKeep, error, error_power, first.kalman_error_power, kBins);
    for (SreCarAecFilterBlock* block : blocks) {
        if (block != &first) {
            std::ranges::copy(first.kalman_error_power, block->kalman_error_power);
        }
        ZelvoSreCarAecUpdateKalman(&state, block, error, &scratch);
    }
    if (state.recompute_error == 1) {
        take_kalman_error(state, blocks, mic, error, scratch);
    }
}

// ---- Both ----

void keep_smaller_error(CarAecFilterWork& __restrict work, float* __restrict error)
{
    for (int k = 0; k < kBins; ++k) {
        const Bin nlms = bin(error, k);
        const Bin kalman = bin(work.kalman_error, k);
        const bool kalman_wins = work.kalman_power[k] < work.error_power[k];
        set_bin(error, k, {kalman_wins ? kalman.re : nlms.re, kalman_wins ? kalman.im : nlms.im});
        work.error_power[k] = std::min(work.error_power[k], work.kalman_power[k]);
    }
}

void limit_to_microphone(CarAecFilterWork& work, const float* mic, float* error)
{
    CarAudioVqeAecPowerFloat(mic, work.kalman_power, kBins);
    ZelvoSreCarAecAdjustSignal(kBins, error, error, work.error_power, work.kalman_power);
    set_bin(error, kBins, {});
}

void fill_second_output(const SreCarAecState& state, const CarAecFilterWork& work, const float* error, float* out)
{
    std::copy_n(error, kSpectrumFloats, out);
    if (state.output_gain_on != 0) {
        for (int k = 0; k < kBins; ++k) {
            set_bin(out, k, work.bin_gain[k] * bin(error, k));
        }
    }
}

void run_filters(SreCarAecState& state, Blocks blocks, bool adapt_nlms, CarAecFilterWork& work, const float* mic,
                 float* error, float* second_out, float* echo)
{
    std::ranges::fill(work.kalman_error, 0.0f);
    std::ranges::fill(work.error_power, 0.0f);
    std::ranges::fill(work.kalman_power, 0.0f);
    std::fill_n(work.bin_gain, kBins, 1.0f);
    run_nlms(state, blocks, adapt_nlms, mic, work.error_power, error, echo);
    if (state.kalman_on == 1) {
        run_kalman(state, blocks, mic, work.kalman_power, work.kalman_error, work.kalman);
        std::copy_n(work.bin_gain, kBins, state.nonlinear.gain_limit);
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

void ZelvoSreCarAecFilter(const SreCarAecState* state, const SreCarAecFilterBlock* block, const float* mic,
                          float* error, float* echo)
{
    subtract_echo(*state, *block, block->nlms_weights, mic, error, echo);
}

void ZelvoSreCarAecFilter0(const SreCarAecState* state, const SreCarAecFilterBlock* block, Weights weights,
                           const float* mic, float* error, float* echo)
{
    subtract_echo(*state, *block, weights, mic, error, echo);
    set_bin(echo, kBins, {});
    set_bin(error, kBins, {});
}

void ZelvoSreCarAecFilterUpdateNlms(const SreCarAecState* state, SreCarAecFilterBlock* block, const float* error,
                                    const float* error_power)
{
    // An error above its long-term level is more likely a talker than a new path.
    float step[2 * kBins];
    ZelvoSreCarAecAdjustSignal(kBins, error, step, error_power, block->slow_error_power);
    normalise_step(*block, step);
    for (int j = 0; j < block->partitions; ++j) {
        step_weights(step, partition(*state, *block, j), block->nlms_weights[j]);
    }
}

void ZelvoSreCarAecKalmanHybird(const SreCarAecState* state, SreCarAecFilterBlock* block0, SreCarAecFilterBlock* block1,
                                const float* mic, float* error_power, float* error, CarAecKalmanScratch* scratch)
{
    run_kalman(*state, {block0, block1}, mic, error_power, error, *scratch);
}

void ZelvoSreCarAecKalman(const SreCarAecState* state, SreCarAecFilterBlock* block, const float* mic,
                          float* error_power, float* error, CarAecKalmanScratch* scratch)
{
    run_kalman(*state, {block}, mic, error_power, error, *scratch);
}

void ZelvoSreCarAecUpdateKalman(const SreCarAecState* state, SreCarAecFilterBlock* block, const float* error,
                                CarAecKalmanScratch* scratch)
{
    for (int k = 0; k < kBins; ++k) {
        scratch->denominator[k] = block->kalman_error_power[k] + kKalmanGuard;
    }
    for (int j = 0; j < block->partitions; ++j) {
        add_expected_error(partition(*state, *block, j), block->kalman_covariance[j], partition_power(*scratch, j),
                           scratch->denominator);
    }
    float* const inverse = partition_power(*scratch, 0) + kBins;  // between two partitions' powers
    for (int k = 0; k < kBins; ++k) {
        inverse[k] = 1.0f / scratch->denominator[k];
    }
    for (int j = 0; j < block->partitions; ++j) {
        correct_partition(*block, j, partition(*state, *block, j), partition_power(*scratch, j), error, inverse);
    }
}

}  // extern "C"
