// The small maths library of the music detector's network; it has more than that
// network needs. Inputs come first, then sizes, then the output, which may be an
// input wherever a function works element by element.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

// Any other code copies.
enum DnnActivation : int32_t { kDnnSigmoid, kDnnSoftmax, kDnnTanh, kDnnRelu, kDnnHardSigmoid, kDnnElu };

// A convolution along one axis, and its pooling. Values are [position][channel].
struct AudioVqeCnnConv1Layer {
    int32_t kind;
    int32_t activation;
    int32_t filters;
    int32_t stride;
    int32_t inputLength;
    int32_t inputChannels;
    int32_t kernel;
    int32_t outputLength;
    int32_t pooling;  // 1: on
    int32_t poolSize;
    int32_t poolStride;
    int32_t pooledLength;
    const float* weights;  // [filter][tap][channel]
    const float* bias;
    int32_t weightCount;
    int32_t biasCount;
};

struct AudioVqeCnnBatchNormLayer {
    int32_t kind;
    int32_t channels;
    int32_t length;
    int32_t parameterCount;
    const float* parameters;  // for each channel: all scales, then shifts, means, inverse deviations
};

// Says on standard output that a vector was too long.
void report_dnn_overflow(int line);

extern "C" {

// ---- Activations ----

TALKWELL_API void AudioVqeDnnActivation(const float* in, int32_t activation, int32_t count, float* out);
TALKWELL_API void AudioVqeDnnVecSigmoid(const float* in, int32_t count, float* out);
TALKWELL_API void AudioVqeDnnVecTanh(const float* in, int32_t count, float* out);
TALKWELL_API void AudioVqeDnnVecRelu(const float* in, int32_t count, float* out);
TALKWELL_API void AudioVqeDnnVecElu(const float* in, int32_t count, float* out);
// With more than 1024 values these two print a line and write nothing.
TALKWELL_API void AudioVqeDnnVecHardSigmoid(const float* in, int32_t count, float* out);
TALKWELL_API void AudioVqeDnnVecSoftmax(const float* in, int32_t count, float* out);

// ---- Products ----

// out[j] += x · row j of the weights
TALKWELL_API void AudioVqDnrFloatMatrixVecMult(const float* x, const float* weights, int32_t inputs, int32_t outputs,
                                               float* out);
// The same for `rows` rows of x and of out.
TALKWELL_API void CblasXgemm(const float* x, const float* weights, int32_t inputs, int32_t outputs, float* out,
                             int32_t rows);
TALKWELL_API void AudioVqeDnnMul(const float* a, const float* b, int32_t count, float* out);
// a·b + c·d
TALKWELL_API void AudioVqeDnnMulMulAdd(const float* a, const float* b, const float* c, const float* d, int32_t count,
                                       float* out);

// ---- The steps of a convolution layer; the last two work in place too ----

TALKWELL_API void AudioVqeCnnConv1(const AudioVqeCnnConv1Layer* layer, const float* in, float* out);
TALKWELL_API void AudioVqeCnnBatchNormalization(const AudioVqeCnnBatchNormLayer* layer, const float* in, float* out);
TALKWELL_API void AudioVqeCnnMaxPooling(const AudioVqeCnnConv1Layer* layer, const float* in, float* out);

// ---- For hosts: nothing in the library calls these ----

TALKWELL_API float AudioVqeDnnRelu(float x);
TALKWELL_API float AudioVqeDnnElu(float x);
// With every_second 1, the odd places of `out` are left alone.
TALKWELL_API void AudioVqeDnnVecEluStride(const float* in, int32_t count, int32_t every_second, float* out);
TALKWELL_API void AudioVqeDnnVecSigmoidStride(const float* in, int32_t count, int32_t every_second, float* out);
TALKWELL_API void AudioVqeDnnVecTanhAllFrm(const float* in, int32_t frames, int32_t count, float* out);
// (in - mean) / deviation + shift, with statistics for each of `count` elements.
TALKWELL_API void AudioVqeDnnVecBatchNorm(const float* in, const float* mean, const float* deviation,
                                          const float* shift, int32_t count, float* out);
TALKWELL_API void AudioVqeDnnVecBatchNormAllFrm(const float* in, const float* mean, const float* deviation,
                                                const float* shift, int32_t frames, int32_t count, float* out);

}  // extern "C"
