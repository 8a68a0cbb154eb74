// The canceller's state: its start and its parameters.
#include "algo/aec_car/car_echo_canceller.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "algo/aec_car/car_aec_state.h"
#include "algo/aec_car/framing.h"
#include "algo/aec_car/linear/linear_stage.h"
#include "algo/aec_car/nonlinear/nonlinear_stage.h"

using namespace car_aec;

namespace {

constexpr int kMaxReservedLevel = 200;
constexpr int kMaxStepValue = 1024;

constexpr float kNlmsStep = 0.1f;
constexpr float kCovarianceMin = 1e-5f;
constexpr float kCovarianceMax = 0.99f;
constexpr float kFirstCovariance = 1.0f;
constexpr float kFirstProcessNoise = 1e-4f;

constexpr int16_t kDelayFirstBin = 4;   // 125 Hz
constexpr int16_t kDelayLastBin = 113;  // 3.5 kHz
constexpr float kPitchThreshold = 0.36f;

void set_block_params(SreCarAecFilterBlock& block, uint16_t step_value)
{
    block.step_value = step_value;
    block.covariance_min = kCovarianceMin;
    block.covariance_max = kCovarianceMax;
}

void prepare_block(SreCarAecFilterBlock& block, const SreCarAecState& state, int reference)
{
    set_block_params(block, 0);
    block.nlms_step = kNlmsStep;
    block.partitions = kPartitions;
    block.reference_ring = state.reference_ring[reference];
    block.reference_history = state.reference_history[reference];
    block.reference_power = state.reference_power[reference];
    for (int j = 0; j < kPartitions; ++j) {
        std::ranges::fill(block.kalman_covariance[j], kFirstCovariance);
        std::ranges::fill(block.kalman_process_noise[j], kFirstProcessNoise);
    }
}

}  // namespace

extern "C" {

uint32_t ZelvoSreCarAECGetSize()
{
    return sizeof(SreCarAecState);
}

uint32_t ZelvoSreCarAECCommonGetSize()
{
    return sizeof(SreCarAecCommon);
}

int32_t ZelvoSreCarAECInit(SreCarAecState* state)
{
    if (state == nullptr) {
        return kCarAecNullBlock;
    }
    std::memset(state, 0, sizeof(*state));
    state->two_references = 1;
    state->kalman_on = 1;
    state->coherence_on = 1;
    state->delay_partitions = kPartitions;
    state->rate_hz = kRateHz;
    state->mic_count = kMaxMicrophones;
    state->fft_length = kFftLength;
    state->hop = kHop10ms;
    state->window_length = kWindow10ms;
    state->hop_log2 = std::bit_width(unsigned{kHop10ms}) - 1;
    state->fft_log2 = std::bit_width(unsigned{kFftLength}) - 1;
    state->bin_count = kBins;
    state->pitch_threshold = kPitchThreshold;
    state->reserved_config = 4;
    state->delay_first_bin = kDelayFirstBin;
    state->delay_last_bin = kDelayLastBin;
    for (int block = 0; block < kMaxMicrophones * kReferences; ++block) {
        prepare_block(state->filters[block], *state, block % kReferences);
    }
    std::ranges::fill(state->reserved_gains_q15, INT16_MAX);
    start_nonlinear_stage(state->nonlinear);
    return kCarAecOk;
}

int32_t ZelvoSreCarAECSetParams(SreCarAecState* state, const SreCarAecParams* params)
{
    if (state == nullptr) {
        return kCarAecNullBlock;
    }
    if (params == nullptr) {
        return kCarAecNullParams;
    }
    if (params->reserved_level > kMaxReservedLevel) {
        return kCarAecLevelOutOfRange;
    }
    if (params->step_value > kMaxStepValue) {
        return kCarAecStepOutOfRange;
    }
    state->two_references = (params->switches & kCarAecTwoReferences) != 0;
    state->coherence_on = (params->switches & kCarAecCoherenceGain) != 0;
    state->kalman_on = (params->switches & kCarAecKalman) != 0;
    state->keep_low_bands = params->keep_low_bands;
    state->output_gain_on = params->output_gain_on;
    state->recompute_error = params->a_priori_error == 0;
    state->reserved_level = 0;
    state->ring_write_offset = 0;
    for (int block = 0; block < state->mic_count * kReferences; ++block) {
        set_block_params(state->filters[block], params->step_value);
    }
    return kCarAecOk;
}

int32_t ZelvoSreCarAECGetParams(const SreCarAecState* state, SreCarAecParams* params)
{
    if (state == nullptr) {
        return kCarAecNullBlock;
    }
    if (params == nullptr) {
        return kCarAecNullParams;
    }
    params->switches =
        static_cast<uint8_t>(state->two_references * kCarAecTwoReferences | state->coherence_on * kCarAecCoherenceGain |
                             state->kalman_on * kCarAecKalman);
    params->reserved_level = static_cast<uint8_t>(state->reserved_level);
    params->step_value = state->filters[0].step_value;
    params->keep_low_bands = static_cast<uint8_t>(state->keep_low_bands);
    params->output_gain_on = static_cast<uint8_t>(state->output_gain_on);
    params->a_priori_error = static_cast<uint8_t>(state->recompute_error);
    return kCarAecOk;
}

int32_t CarAecNLPSetParams(SreCarAecState* state, const CarAecNlpParams* params, int32_t selector)
{
    if (state == nullptr) {
        return kCarAecNullBlock;
    }
    if (params == nullptr) {
        return kCarAecNullParams;
    }
    SreCarAecSuppressionGains& suppression = state->suppression;
    suppression.nlp_on = params->on;
    suppression.selector = static_cast<uint8_t>(selector);
    std::ranges::transform(params->factors, suppression.factors,
                           [](int16_t hundredths) { return static_cast<float>(hundredths) / 100.0f; });
    return kCarAecOk;
}

int32_t ZelvoSreCarAECApply(SreCarAecState* state, SreCarAecCommon* common, void* work, const int16_t* ref0,
                            const int16_t* ref1, int32_t microphones, float frame_value)
{
    if (state == nullptr || common == nullptr) {
        return kCarAecNullBlock;
    }
    common->frame_value = frame_value;
    state->hop = common->hop;
    if (work == nullptr) {
        return kCarAecNullWorkArea;
    }
    if (ref0 == nullptr) {
        return kCarAecNullReference0;
    }
    if (ref1 == nullptr && state->two_references == 1) {
        return kCarAecNullReference1;
    }
    ZelvoSreCarAecProcess(state, common, static_cast<CarAecWork*>(work), ref0, ref1, microphones);
    return kCarAecOk;
}

}  // extern "C"

float car_high_band_ratio(const SreCarAecCommon* common, int microphone)
{
    return common->high_band_ratio[microphone];
}
