// The neural reference's delay lines and the weights it runs with.
#pragma once

#include <cstdint>

#include "algo/aec_car/neural_reference/convolution.h"
#include "algo/aec_car/neural_reference/neural_reference.h"

namespace car_aec {

constexpr int kInputTaps = 10;
constexpr int kDecimatorTaps = 151;
constexpr int kOutputTaps = 256;

// The newest values of the last frame, then this frame's.
template <int kKept, int kFresh>
struct DelayLine {
    static constexpr int kKeptValues = kKept;
    float values[kKept + kFresh];
};

using DilatedLine = DelayLine<kDilatedPastSteps * kNetChannels, kNetSteps * kNetChannels>;

}  // namespace car_aec

struct AudioAecNNRefState {
    int32_t frame_count;
    float layer[car_aec::kNetSteps * car_aec::kNetChannels];  // the output of the layer that ran last
    car_aec::DelayLine<car_aec::kUpsamplerTaps - 1, kNeuralReferenceFrame> upsampler;
    car_aec::DelayLine<car_aec::kInputTaps - 1, car_aec::kNetSteps> layer1;
    car_aec::DilatedLine layer2;
    car_aec::DilatedLine layer3;
    car_aec::DilatedLine layer4;
    car_aec::DelayLine<0, car_aec::kNetSteps * car_aec::kNetChannels> layer5;
    car_aec::DelayLine<car_aec::kDecimatorTaps, car_aec::kNetSteps> decimator;
    car_aec::DelayLine<car_aec::kOutputTaps - 1, kNeuralReferenceFrame> output_filter;

    int32_t decimation;
    const float* layer1_kernel;
    const float* layer2_kernel;
    const float* layer2_bias;
    const float* layer5_kernel;
    const float* decimator_kernel;
    const float* layer5_bias;
    const float* output_kernel;
    int32_t layer1_taps;
    int32_t decimator_taps;
    int32_t output_taps;
    int32_t channels;
    const float* layer3_kernel;
    const float* layer4_kernel;
    const float* layer4_bias;
    uint16_t output_offset;  // added to every sample
    uint8_t spare[22];
};
static_assert(sizeof(AudioAecNNRefState) == 60648);
