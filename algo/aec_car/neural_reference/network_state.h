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
    int32_t frameCount;
    float layer[car_aec::kNetSteps * car_aec::kNetChannels];  // the output of the layer that ran last
    car_aec::DelayLine<car_aec::kUpsamplerTaps - 1, kNeuralReferenceFrame> upsampler;
    car_aec::DelayLine<car_aec::kInputTaps - 1, car_aec::kNetSteps> layer1;
    car_aec::DilatedLine layer2;
    car_aec::DilatedLine layer3;
    car_aec::DilatedLine layer4;
    car_aec::DelayLine<0, car_aec::kNetSteps * car_aec::kNetChannels> layer5;
    car_aec::DelayLine<car_aec::kDecimatorTaps, car_aec::kNetSteps> decimator;
    car_aec::DelayLine<car_aec::kOutputTaps - 1, kNeuralReferenceFrame> outputFilter;

    int32_t decimation;
    const float* layer1Kernel;
    const float* layer2Kernel;
    const float* layer2Bias;
    const float* layer5Kernel;
    const float* decimatorKernel;
    const float* layer5Bias;
    const float* outputKernel;
    int32_t layer1Taps;
    int32_t decimatorTaps;
    int32_t outputTaps;
    int32_t channels;
    const float* layer3Kernel;
    const float* layer4Kernel;
    const float* layer4Bias;
    uint16_t outputOffset;  // added to every sample
    uint8_t spare[22];
};
static_assert(sizeof(AudioAecNNRefState) == 60648);
