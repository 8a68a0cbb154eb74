// A small inference engine in integers: dense, convolution and LSTM layers. Activations are
// 32-bit words in the caller's Q format, weights 16-bit ones in their kind's. Each product is
// shifted back on its own, and their sums wrap: a model must keep them in range.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioDnnState;

enum AudioDnnCode : int32_t {
    kAudioDnnOk = 0,
    kAudioDnnNoState = -1,
    kAudioDnnGuardBroken = -5,
    kAudioDnnThresholdAboveZero = -6,
    kAudioDnnSmallGainAboveZero = -7,
    kAudioDnnBadHarmonicWeight = -8,
    kAudioDnnBadGainFloor = -9,
    kAudioDnnScratchOverrun = -10,
};

enum AudioDnnLayerKind : int32_t { kDnnDense = 0, kDnnConvolution = 1, kDnnLstm = 4 };

// Any other code changes nothing either.
enum AudioDnnActivation : int32_t {
    kDnnSigmoid = 0,  // its result is in Q15 whatever the input's format
    kDnnLinear = 1,
    kDnnHalfTanh = 2,  // tanh(x / 2)
    kDnnRelu = 3,
    kDnnHardSigmoid = 4,  // 0.2 x + 0.5, from 0 to 1
};

// Weights and biases in Q12.
struct AudioDnnDenseLayer {
    int32_t kind;
    int32_t activation;
    int32_t inputs;
    int32_t outputs;
    const int16_t* weights;  // [outputs][inputs]
    const int16_t* bias;     // or null
};

// Q15. No padding; the input is [channels][height][width], the output [filters][outHeight][outWidth].
struct AudioDnnConvLayer {
    int32_t kind;
    int32_t activation;
    int32_t height;
    int32_t width;
    int32_t channels;
    int32_t rowStride;
    int32_t columnStride;
    int32_t kernelHeight;
    int32_t kernelWidth;
    int32_t filters;
    int32_t outHeight;
    int32_t outWidth;
    const int16_t* weights;  // [filters][channels][kernelHeight][kernelWidth]
    const int16_t* bias;     // or null
};

// Q13. The gates are in the order input, forget, candidate, output.
struct AudioDnnLstmLayer {
    int32_t kind;
    int32_t cellActivation;
    int32_t gateActivation;
    int32_t inputs;
    int32_t units;                    // 100 at most
    const int16_t* weights;           // [4][units][inputs]
    const int16_t* recurrentWeights;  // [4][units][units]
    const int16_t* bias;              // [4][units], or null
};

constexpr int kDnnMostLayers = 8;

// No layer has more than 511 outputs, and only one is an LSTM. A layer of an unknown kind isn't
// run: the next one gets the input of the layer before it.
struct AudioDnnModel {
    int32_t layerCount;
    const void* layers[kDnnMostLayers];
};

constexpr int kDnnLstmWorkWords = 768;
constexpr int kDnnScratchWords = 1024 + kDnnLstmWorkWords;

extern "C" {

// One step in time; `state` keeps the LSTM's memory.
TALKWELL_API int32_t zelvo_dnn_forward(AudioDnnState* state, const AudioDnnModel* model, const int32_t* in, int32_t q,
                                       int32_t in_count, int32_t* out, int32_t out_count, int32_t* scratch);

// ---- Layers; q and weight_q are the fraction bits of the activations and the weights ----

TALKWELL_API int32_t zelvo_dnn_dense_forward(const AudioDnnDenseLayer* layer, const int32_t* in, int32_t q,
                                             int32_t weight_q, int32_t* out);
TALKWELL_API int32_t zelvo_dnn_conv2_forward(const AudioDnnConvLayer* layer, const int32_t* in, int32_t q,
                                             int32_t weight_q, int32_t* out);
TALKWELL_API int32_t zelvo_dnn_lstm_forward(const AudioDnnLstmLayer* layer, const int32_t* in, int32_t q,
                                            int32_t weight_q, const int32_t* last_out, int32_t* cell, int32_t* out,
                                            int32_t* work);
// One filter's plane.
TALKWELL_API void zelvo_dnn_conv2(const int32_t* in, int32_t ignored, int32_t weight_q, int32_t channels,
                                  int32_t height, int32_t width, int32_t row_stride, int32_t column_stride,
                                  const int16_t* kernel, int32_t kernel_height, int32_t kernel_width, int32_t* out);

// ---- Activations; `in` may be `out` ----

TALKWELL_API int32_t zelvo_dnn_sigmoid(int32_t x, int32_t q);
TALKWELL_API int32_t zelvo_dnn_tanh(int32_t x, int32_t q);
TALKWELL_API void zelvo_dnn_vec_sigmoid(const int32_t* in, int32_t q, int32_t n, int32_t* out);
TALKWELL_API void zelvo_dnn_vec_tanh(const int32_t* in, int32_t q, int32_t n, int32_t* out);
TALKWELL_API void zelvo_dnn_vec_relu(const int32_t* in, int32_t n, int32_t* out);
// Writes nothing for more than 1024 values.
TALKWELL_API void zelvo_dnn_vec_hard_sigmoid(const int32_t* in, int32_t q, int32_t n, int32_t* out);
// kDnnLinear writes nothing; unknown codes copy.
TALKWELL_API void zelvo_dnn_activation(const int32_t* in, int32_t code, int32_t q, int32_t n, int32_t* out);

// ---- Vectors ----

// x = (x - mean) / deviation
TALKWELL_API void zelvo_dnn_cmv_Hifi(int32_t* x, int32_t q, const int32_t* mean_q15,
                                     const int16_t* inverse_deviation_q15, int32_t n);
// A matrix [outputs][inputs] times x.
TALKWELL_API void zelvo_dnn_dot(const int32_t* x, const int16_t* weights, int32_t ignored, int32_t weight_q,
                                int32_t inputs, int32_t outputs, int32_t* out);
TALKWELL_API void zelvo_dnn_mul(const int32_t* a, const int32_t* b, int32_t q, int32_t n, int32_t* out);
// a + b in a's format. Both do nothing when a vector is null.
TALKWELL_API void zelvo_dnn_apl_int16_add_int16_int16(const int32_t* a, const int16_t* b, int32_t a_q, int32_t b_q,
                                                      int32_t n, int32_t* out);
TALKWELL_API void zelvo_dnn_add32(const int32_t* a, const int32_t* b, int32_t a_q, int32_t b_q, int32_t n,
                                  int32_t* out);

}  // extern "C"
