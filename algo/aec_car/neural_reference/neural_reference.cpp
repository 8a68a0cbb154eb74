/*
 * Turns each frame of 16-bit far-end samples into the network's prediction of it, at the same
 * length. A frame is scaled, doubled in rate, sent through the convolution layers, mixed to one
 * channel, halved in rate and filtered once more. The state holds a delay line in front of each
 * filter and pointers to the weights, so an init function must run before the first frame. Frames
 * must then arrive in order, since each one leaves its newest values for the next.
 */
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
// Not the inverse of kInputUnit: the two ends of the network have their own scales.
constexpr float kOutputUnit = 1000.0f;
// The filters together look back about 552 input samples: 199 in the upsampler, 98 in the layers
// and the decimator, 255 in the output filter. Five frames are 1,280 samples, so no zeros from the
// reset are left in the sums by then.
constexpr int32_t kFramesToFill = 5;

template <typename Line>
float* fresh(Line& line)
{
    return line.values + Line::kKeptValues;
}

// Makes the end of this frame the past of the next one. Run it only after the line has been read,
// as it overwrites the old past.
template <typename Line>
void keep_newest(Line& line)
{
    std::copy(std::end(line.values) - Line::kKeptValues, std::end(line.values), line.values);
}

// Each layer writes behind the kept values of the next one's line; the last leaves its
// frame in state.layer.
void run_network(AudioAecNNRefState& state, float* scratch)
{
    // The order of the calls is fixed, as each reads what the one before wrote. The dilated layers
    // can share scratch because each refills it before reading.
    const int32_t channels = state.channels;
    interp2(state.upsampler.values, fresh(state.layer1), kNeuralReferenceFrame);
    Aec_Conv1D_tanh_nobias(channels, state.layer1Taps, state.layer1.values, state.layer1Kernel, fresh(state.layer2),
                           kNetSteps);
    Aec_Conv1D_tanh_bias_vecin_DR3(channels, state.layer2.values, channels, state.layer2Kernel, fresh(state.layer3),
                                   state.layer2Bias, scratch);
    Aec_Conv1D_linear_nobias_vecin_DR3(channels, state.layer3.values, channels, state.layer3Kernel, fresh(state.layer4),
                                       scratch);
    Aec_Conv1D_tanh_bias_vecin_DR3(channels, state.layer4.values, channels, state.layer4Kernel, fresh(state.layer5),
                                   state.layer4Bias, scratch);
    Aec_Conv1D_noact_bias_SISOvec(state.layer5.values, state.layer5Kernel, fresh(state.decimator), state.layer5Bias,
                                  kNetSteps, channels);
    Aec_Conv1D_noact_nobias_stride_SISO_flip(state.decimator.values, state.decimatorKernel, fresh(state.outputFilter),
                                             kNetSteps, state.decimation, state.decimatorTaps);
    // Fills only the first 256 values of state.layer, which has room for a whole five-channel
    // layer.
    Aec_Conv1D_noact_nobias_SISO_nostride_noflip(state.outputFilter.values, state.outputKernel, state.layer,
                                                 kNeuralReferenceFrame, state.outputTaps);
}

// layer5 is left out because its layer looks at one step at a time and keeps no past.
void advance_lines(AudioAecNNRefState& state)
{
    keep_newest(state.upsampler);
    keep_newest(state.layer1);
    keep_newest(state.layer2);
    keep_newest(state.layer3);
    keep_newest(state.layer4);
    keep_newest(state.decimator);
    keep_newest(state.outputFilter);
}

// Clears the weight pointers too, so the caller has to set them afterwards.
void reset(AudioAecNNRefState& state)
{
    std::memset(&state, 0, sizeof(state));
    // 512 / 256 = 2, which undoes the doubling in interp2().
    state.decimation = kNetSteps / kNeuralReferenceFrame;
    state.layer1Taps = kInputTaps;
    state.decimatorTaps = kDecimatorTaps;
    state.outputTaps = kOutputTaps;
    state.channels = kNetChannels;
    state.outputOffset = 1;
}

}  // namespace

extern "C" {

// Callers provide this much memory and pass it to an init function before use.
uint32_t AudioAecNNRefGetSize()
{
    return sizeof(AudioAecNNRefState);
}

void AudioAecNNRefInit(AudioAecNNRefState* state)
{
    reset(*state);
    state->layer1Kernel = kernel.data();
    state->layer2Kernel = kernel2.data();
    state->layer2Bias = bias.data();
    state->layer3Kernel = kernel2_2.data();
    state->layer4Kernel = kernel2_3.data();
    state->layer4Bias = bias_2.data();
    state->layer5Kernel = kernel3.data();
    state->layer5Bias = bias2.data();
    state->decimatorKernel = lowpassDecimate3fir.data();
    state->outputKernel = kernel5.data();
}

void AudioAecNNRefApply(const int16_t* in, int16_t* out, AudioAecNNRefState* state, void* scratch)
{
    // All input is taken over before anything is written to out, which is what lets both be one
    // buffer.
    std::transform(in, in + kNeuralReferenceFrame, fresh(state->upsampler),
                   [](int16_t sample) { return static_cast<float>(sample / kInputUnit); });
    // Runs during the first frames as well, although their result is dropped, because that is what
    // fills the delay lines.
    run_network(*state, static_cast<float*>(scratch));
    advance_lines(*state);
    // Frames 0 to 4 pass through unchanged; the sixth is the first to carry the network's output.
    if (state->frameCount >= kFramesToFill) {
        for (int i = 0; i < kNeuralReferenceFrame; ++i) {
            const int32_t sample = fix::to_int32(kOutputUnit * state->layer[i]);
            // A network value of 1.5 becomes 1500, and with the offset of 1 from reset(), 1501.
            out[i] = static_cast<int16_t>(fix::wrap_add32(sample, state->outputOffset));
        }
    } else {
        std::memmove(out, in, kNeuralReferenceFrame * sizeof(int16_t));
    }
    state->frameCount = fix::add32(state->frameCount, 1);
}

// ---- For hosts: nothing in the library calls these ----

void AudioAecNNRefInit2(AudioAecNNRefState* state)
{
    // Also drops the signal history and the frame count, so changing weights on a running state
    // brings five passed-through frames again.
    reset(*state);
    state->layer1Kernel = kernel_top.data();
    state->layer2Kernel = kernel2_top.data();
    state->layer2Bias = bias_top.data();
    state->layer3Kernel = kernel2_2_top.data();
    state->layer4Kernel = kernel2_3_top.data();
    state->layer4Bias = bias_2_top.data();
    state->layer5Kernel = kernel3_top.data();
    state->layer5Bias = bias2_top.data();
    state->decimatorKernel = lowpassDecimate3fir_top.data();
    state->outputKernel = kernel5_top.data();
}

}  // extern "C"
