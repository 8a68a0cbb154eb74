// The layers of the neural reference. Data runs step by step in time, the channels of a
// step side by side; every input begins with the past that its kernel needs. Kernels have
// their oldest tap first. Inputs and outputs must not overlap.
//
// Mind the names: where they say tanh or ReLU, the activation is the logistic function,
// and Aec_Conv1D_tanh_nobias has none.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

namespace car_aec {

constexpr int kNetSteps = 512;  // of one frame, at 32 kHz
constexpr int kNetChannels = 5;
constexpr int kUpsamplerTaps = 200;
constexpr int kDilatedTaps = 5;
constexpr int kDilation = 3;
constexpr int kDilatedPastSteps = (kDilatedTaps - 1) * kDilation;

}  // namespace car_aec

extern "C" {

// The value half-way between two samples: a sinc under a Hann window.
extern TALKWELL_API const std::array<float, car_aec::kUpsamplerTaps> Aec_Interp_gainTab_plur;
// Where each output channel's kernel begins in a table of 5 x 25.
extern TALKWELL_API const std::array<int32_t, car_aec::kNetChannels> FILTER_TAB;

// 199 + n samples to 2n at twice the rate.
TALKWELL_API void interp2(const float* line, float* out, int32_t n);
// One channel to several.
TALKWELL_API void Aec_Conv1D_tanh_nobias(int32_t out_channels, int32_t taps, const float* in, const float* weights,
                                         float* out, int32_t steps);
// 524 steps to 512, five channels each, with five taps that lie three steps apart.
// Scratch: 2,634 floats.
TALKWELL_API void Aec_Conv1D_tanh_bias_vecin_DR3(int32_t out_channels, const float* in, int32_t in_channels,
                                                 const float* weights, float* out, const float* biases, float* scratch);
TALKWELL_API void Aec_Conv1D_linear_nobias_vecin_DR3(int32_t out_channels, const float* in, int32_t in_channels,
                                                     const float* weights, float* out, float* scratch);
// Several channels to one, step by step.
TALKWELL_API void Aec_Conv1D_noact_bias_SISOvec(const float* in, const float* weights, float* out, const float* biases,
                                                int32_t steps, int32_t in_channels);
// steps / stride outputs; in[0] is not read.
TALKWELL_API void Aec_Conv1D_noact_nobias_stride_SISO_flip(const float* in, const float* weights, float* out,
                                                           int32_t steps, int32_t stride, int32_t taps);
TALKWELL_API void Aec_Conv1D_noact_nobias_SISO_nostride_noflip(const float* in, const float* weights, float* out,
                                                               int32_t steps, int32_t taps);

// ---- For hosts: nothing in the library calls these ----

// The dot product, summed in four lanes. Every layer gives the bits that this gives.
TALKWELL_API float AudioAecVecvecMultFLOAT(const float* a, const float* b, int32_t n);
// Without dilation, up to five channels to as many; the input's first step is not read.
TALKWELL_API void Aec_Conv1D_tanh_bias_vecin(int32_t out_channels, int32_t taps, const float* in, int32_t in_channels,
                                             const float* weights, float* out, const float* biases, int32_t steps);
TALKWELL_API void Aec_Conv1D_linear_nobias_vecin(int32_t out_channels, int32_t taps, const float* in,
                                                 int32_t in_channels, const float* weights, float* out, int32_t steps);
// n >= 2 points to n * factor on straight lines; behind the last point the line turns back.
TALKWELL_API void interp(const float* points, float* out, int32_t factor, int32_t n);
// Divides by the root of the mean square, and returns it.
TALKWELL_API float featureVecNormalized(const float* in, float* out, int32_t n);
TALKWELL_API float AudioSrecarAecRelu(float x);
TALKWELL_API void AudioSrecarAecvecTanh(const float* in, int32_t n, float* out);

}  // extern "C"
