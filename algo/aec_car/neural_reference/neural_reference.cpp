#include "algo/aec_car/neural_reference/neural_reference.h"

#include <algorithm>
#include <cstring>

#include "algo/aec_car/neural_reference/convolution.h"
#include "algo/aec_car/neural_reference/network_state.h"
#include "algo/aec_car/neural_reference/weights.h"
#include "algo/common/fixed/fixmath.h"

using namespace car_aec;

namespace {

// Sample values for 1 at the network's input and output.
constexpr double kInputUnit = 4375.80029296875;
constexpr float kOutputUnit = 1000.0f;
constexpr int32_t kFramesToFill = 5;

template <typename Line>
float* fresh(Line& line)
{
    return line.values + Line::kKeptValues;
}

template <typename Line>
void keep_newest(Line& line)
{
    std::copy(std::end(line.values) - Line::kKeptValues, std::end(line.values), line.values);
}

// Each layer writes behind the kept values of the next one's line; the last leaves its
// frame in state.layer.
void run_network(AudioAecNNRefState& state, float* scratch)
{
    const int32_t channels = state.channels;
    interp2(state.upsampler.values, fresh(state.layer1), kNeuralReferenceFrame);
    Aec_Conv1D_tanh_nobias(channels, state.layer1_taps, state.layer1.values, state.layer1_kernel, fresh(state.layer2),
                           kNetSteps);
    Aec_Conv1D_tanh_bias_vecin_DR3(channels, state.layer2.values, channels, state.layer2_kernel, fresh(state.layer3),
                                   state.layer2_bias, scratch);
    Aec_Conv1D_linear_nobias_vecin_DR3(channels, state.layer3.values, channels, state.layer3_kernel,
                                       fresh(state.layer4), scratch);
    Aec_Conv1D_tanh_bias_vecin_DR3(channels, state.layer4.values, channels, state.layer4_kernel, fresh(state.layer5),
                                   state.layer4_bias, scratch);
    Aec_Conv1D_noact_bias_SISOvec(state.layer5.values, state.layer5_kernel, fresh(state.decimator), state.layer5_bias,
                                  kNetSteps, channels);
    Aec_Conv1D_noact_nobias_stride_SISO_flip(state.decimator.values, state.decimator_kernel, fresh(state.output_filter),
                                             kNetSteps, state.decimation, state.decimator_taps);
    Aec_Conv1D_noact_nobias_SISO_nostride_noflip(state.output_filter.values, state.output_kernel, state.layer,
                                                 kNeuralReferenceFrame, state.output_taps);
}

void advance_lines(AudioAecNNRefState& state)
{
    keep_newest(state.upsampler);
    keep_newest(state.layer1);
    keep_newest(state.layer2);
    keep_newest(state.layer3);
    keep_newest(state.layer4);
    keep_newest(state.decimator);
    keep_newest(state.output_filter);
}

void reset(AudioAecNNRefState& state)
{
    std::memset(&state, 0, sizeof(state));
    state.decimation = kNetSteps / kNeuralReferenceFrame;
    state.layer1_taps = kInputTaps;
    state.decimator_taps = kDecimatorTaps;
    state.output_taps = kOutputTaps;
    state.channels = kNetChannels;
    state.output_offset = 1;
}

}  // namespace

extern "C" {

uint32_t AudioAecNNRefGetSize()
{
    return sizeof(AudioAecNNRefState);
}

void AudioAecNNRefInit(AudioAecNNRefState* state)
{
    reset(*state);
    state->layer1_kernel = kernel.data();
    state->layer2_kernel = kernel2.data();
    state->layer2_bias = bias.data();
    state->layer3_kernel = kernel2_2.data();
    state->layer4_kernel = kernel2_3.data();
    state->layer4_bias = bias_2.data();
    state->layer5_kernel = kernel3.data();
    state->layer5_bias = bias2.data();
    state->decimator_kernel = lowpassDecimate3fir.data();
    state->output_kernel = kernel5.data();
}

void AudioAecNNRefInit2(AudioAecNNRefState* state)
{
    reset(*state);
    state->layer1_kernel = kernel_top.data();
    state->layer2_kernel = kernel2_top.data();
    state->layer2_bias = bias_top.data();
    state->layer3_kernel = kernel2_2_top.data();
    state->layer4_kernel = kernel2_3_top.data();
    state->layer4_bias = bias_2_top.data();
    state->layer5_kernel = kernel3_top.data();
    state->layer5_bias = bias2_top.data();
    state->decimator_kernel = lowpassDecimate3fir_top.data();
    state->output_kernel = kernel5_top.data();
}

void AudioAecNNRefApply(const int16_t* in, int16_t* out, AudioAecNNRefState* state, void* scratch)
{
    std::transform(in, in + kNeuralReferenceFrame, fresh(state->upsampler),
                   [](int16_t sample) { return static_cast<float>(sample / kInputUnit); });
    run_network(*state, static_cast<float*>(scratch));
    advance_lines(*state);
    if (state->frame_count >= kFramesToFill) {
        for (int i = 0; i < kNeuralReferenceFrame; ++i) {
            const int32_t sample = fix::to_int32(kOutputUnit * state->layer[i]);
            out[i] = static_cast<int16_t>(fix::wrap_add32(sample, state->output_offset));
        }
    } else {
        std::memmove(out, in, kNeuralReferenceFrame * sizeof(int16_t));
    }
    state->frame_count = fix::add32(state->frame_count, 1);
}

}  // extern "C"
