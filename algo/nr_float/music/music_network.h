// The music detector's network.
//
//   80 Mel bands ─► convolution along them, 16 filters of 3 ─► normalisation, ReLU,
//   maximum of 3 ─► 76 x 16 ─► LSTM of 32 ─► LSTM of 32 ─► every 31st frame: one sigmoid
//
// The LSTMs begin each window of 31 frames from zero. The weight file holds
// little-endian floats without a header: the tensors of the layers in the order in
// which the records below name them. A matrix has one row for each output.
#pragma once

#include <cstdint>

#include "algo/nr_float/music/dnn_math.h"
#include "talkwell/export.h"

constexpr int32_t kMusicMelBands = 80;
constexpr int32_t kMusicWindowFrames = 31;

// The gates stand in the order input, forget, candidate, output.
struct AudioVqeDnnLstmLayer {
    int32_t kind;
    int32_t activation;  // of candidate and output
    int32_t gateActivation;
    int32_t inputSize;
    int32_t hiddenSize;
    int32_t reserved;
    int32_t inputWeightCount;
    int32_t recurrentWeightCount;
    int32_t gateRows;
    const float* inputWeights;
    const float* recurrentWeights;
    const float* bias;
    float cell[4096];
    float hidden[4096];
};

struct AudioVqeDnnDenseLayer {
    int32_t kind;
    int32_t activation;
    int32_t reserved;
    int32_t inputSize;
    int32_t outputSize;
    int32_t weightCount;
    int32_t biasCount;
    const float* weights;
    const float* bias;
};

struct MusicDetectionNet {
    int32_t reservedFirst;
    int32_t windowCount;  // frames of this window so far, 0 .. 30
    int32_t windowLength;
    int32_t inputSize;
    int32_t outputSize;
    int32_t reservedAfterSizes;
    AudioVqeCnnConv1Layer convolution;
    AudioVqeCnnBatchNormLayer normalisation;
    AudioVqeDnnLstmLayer lstm1;
    AudioVqeDnnLstmLayer lstm2;
    AudioVqeDnnDenseLayer dense;
    float heldOutput[4096];  // of the last whole window
};

extern "C" {

// Begins a window, and keeps the held output.
TALKWELL_API void AudioVqeDnnForwardInit(MusicDetectionNet* net, const float* weights);
// One frame; `frames` is 1.
TALKWELL_API void AudioVqeDnnForward(MusicDetectionNet* net, const float* features, float* out, int32_t frames);

// `norm` may be null. `out` has room for the output before the pooling.
TALKWELL_API void AudioVqeCnnConv1Forward(const AudioVqeCnnConv1Layer* layer, const AudioVqeCnnBatchNormLayer* norm,
                                          const float* in, float* out);
// One step of at most 32 units; `out` may be `x`.
TALKWELL_API void AudioVqeDnnLstmForward(AudioVqeDnnLstmLayer* layer, const float* x, float* out, int32_t input_size,
                                         int32_t hidden);
TALKWELL_API void AudioVqeDnnDenseForward(const AudioVqeDnnDenseLayer* layer, const float* x, float* out, int32_t rows);

}  // extern "C"
