/*
 * Lays the detector's network over one flat array of weights and runs it a frame at a time.
 * AudioVqeDnnForwardInit must come first: it fills the layer records with sizes and with pointers
 * into the caller's array, which therefore has to outlive the network. Each frame then passes
 * through one buffer, from the convolution through both LSTMs, whose cells and hidden values carry
 * the memory from frame to frame. The dense layer runs only when a window is full, and its result
 * is held and copied out in every frame.
 */
#include "algo/nr_float/music/music_network.h"

#include <algorithm>

#include "algo/common/float/float.h"
#include "algo/nr_float/music/music_detection.h"

namespace {

// Stored in the records; AudioVqeDnnForward calls its layers in a fixed order and does not consult
// them.
enum LayerKind : int32_t { kDense = 0, kLstm = 4, kConvolution = 9, kBatchNorm = 10 };

constexpr int32_t kFilters = 16;
constexpr int32_t kKernel = 3;
constexpr int32_t kPool = 3;
constexpr int32_t kConvolved = kMusicMelBands - kKernel + 1;
constexpr int32_t kPooled = kConvolved - kPool + 1;
constexpr int32_t kUnits = 32;
constexpr int32_t kGates = 4;
constexpr int32_t kNormArrays = 4;

// Ties the sizes to the weight count in the public header. The convolution and its normalisation
// take 128, the first LSTM 128 * 1249 = 159872, the second 128 * 65 = 8320 and the dense layer 33,
// together 168353.
static_assert(kFilters * (kKernel + 1 + kNormArrays) + kGates * kUnits * (kPooled * kFilters + kUnits + 1) +
                  kGates * kUnits * (2 * kUnits + 1) + kUnits + 1 ==
              kMusicWeightCount);

// Returns the start of the next tensor and moves the cursor behind it, so the order of the calls
// is the layout of the weights. Nothing is copied and no length is checked.
const float* take(const float*& cursor, int32_t floats)
{
    cursor += floats;
    return cursor - floats;
}

// Clears only the units in use, 32 of the 4096 that the arrays hold, so hiddenSize must be set
// before.
void forget(AudioVqeDnnLstmLayer& layer)
{
    std::fill_n(layer.cell, layer.hiddenSize, 0.0f);
    std::fill_n(layer.hidden, layer.hiddenSize, 0.0f);
}

void init_lstm(AudioVqeDnnLstmLayer& layer, int32_t inputs, const float*& cursor)
{
    layer.kind = kLstm;
    layer.activation = kDnnTanh;
    layer.gateActivation = kDnnSigmoid;
    layer.inputSize = inputs;
    layer.hiddenSize = kUnits;
    layer.reserved = 0;
    layer.gateRows = kGates * kUnits;
    layer.inputWeightCount = layer.gateRows * inputs;
    layer.recurrentWeightCount = layer.gateRows * kUnits;
    layer.inputWeights = take(cursor, layer.inputWeightCount);
    layer.recurrentWeights = take(cursor, layer.recurrentWeightCount);
    layer.bias = take(cursor, layer.gateRows);
    forget(layer);
}

}  // namespace

extern "C" {

void AudioVqeDnnForwardInit(MusicDetectionNet* net, const float* weights)
{
    net->reservedFirst = net->reservedAfterSizes = 0;
    net->windowCount = 0;
    net->windowLength = kMusicWindowFrames;
    net->inputSize = kMusicMelBands;
    net->outputSize = 1;
    // Braced initialisers are evaluated from left to right, so the weights are taken before the
    // bias. Moving a member that calls take would shift every tensor after it.
    net->convolution = {.kind = kConvolution,
                        .activation = kDnnRelu,
                        .filters = kFilters,
                        .stride = 1,
                        .inputLength = kMusicMelBands,
                        .inputChannels = 1,
                        .kernel = kKernel,
                        .outputLength = kConvolved,
                        .pooling = 1,
                        .poolSize = kPool,
                        .poolStride = 1,
                        .pooledLength = kPooled,
                        .weights = take(weights, kFilters * kKernel),
                        .bias = take(weights, kFilters),
                        .weightCount = kFilters * kKernel,
                        .biasCount = kFilters};
    net->normalisation = {.kind = kBatchNorm,
                          .channels = kFilters,
                          .length = kConvolved,
                          .parameterCount = kNormArrays * kFilters,
                          .parameters = take(weights, kNormArrays * kFilters)};
    // 76 positions of 16 filters make 1216 inputs, which is what the pooling leaves in the buffer.
    init_lstm(net->lstm1, kPooled * kFilters, weights);
    init_lstm(net->lstm2, kUnits, weights);
    net->dense = {.kind = kDense,
                  .activation = kDnnSigmoid,
                  .reserved = 0,
                  .inputSize = kUnits,
                  .outputSize = 1,
                  .weightCount = kUnits,
                  .biasCount = 1,
                  .weights = take(weights, kUnits),
                  .bias = take(weights, 1)};
}

void AudioVqeDnnForward(MusicDetectionNet* net, const float* features, float* out, int32_t)
{
    // Sized for the 78 * 16 = 1248 values before the pooling, the widest point of the network.
    // Each later layer writes its shorter result over the front.
    float values[kConvolved * kFilters];
    AudioVqeCnnConv1Forward(&net->convolution, &net->normalisation, features, values);
    AudioVqeDnnLstmForward(&net->lstm1, values, values, net->lstm1.inputSize, net->lstm1.hiddenSize);
    AudioVqeDnnLstmForward(&net->lstm2, values, values, net->lstm2.inputSize, net->lstm2.hiddenSize);
    // Both LSTMs have already heard this frame, so the 31st still counts towards the answer.
    // Clearing them afterwards keeps one window from influencing the next.
    if (++net->windowCount >= kMusicWindowFrames) {
        net->windowCount = 0;
        AudioVqeDnnDenseForward(&net->dense, values, net->heldOutput, 1);
        forget(net->lstm1);
        forget(net->lstm2);
    }
    std::copy_n(net->heldOutput, net->outputSize, out);
}

void AudioVqeCnnConv1Forward(const AudioVqeCnnConv1Layer* layer, const AudioVqeCnnBatchNormLayer* norm, const float* in,
                             float* out)
{
    AudioVqeCnnConv1(layer, in, out);
    if (norm != nullptr) {
        AudioVqeCnnBatchNormalization(norm, out, out);
    }
    // The normalisation works on the raw sums, so it must precede the activation, and both cover
    // the full length before the pooling shortens it. All three steps work in place.
    AudioVqeDnnActivation(out, layer->activation, layer->outputLength * layer->filters, out);
    if (layer->pooling != 0) {
        AudioVqeCnnMaxPooling(layer, out, out);
    }
}

void AudioVqeDnnLstmForward(AudioVqeDnnLstmLayer* layer, const float* x, float* out, int32_t input_size, int32_t hidden)
{
    // The gates lie in a stack buffer for 32 units. A larger layer is reported and left, with its
    // memory and the output untouched.
    if (hidden > kUnits) {
        report_dnn_overflow(__LINE__);
        return;
    }
    float gates[kGates * kUnits];
    const int32_t rows = kGates * hidden;
    // The bias goes in first because both products are added to it. The second one needs the
    // hidden values of the previous frame, so it must run before they are overwritten below.
    std::copy_n(layer->bias, rows, gates);
    AudioVqDnrFloatMatrixVecMult(x, layer->inputWeights, input_size, rows, gates);
    AudioVqDnrFloatMatrixVecMult(layer->hidden, layer->recurrentWeights, hidden, rows, gates);

    float* const input_gate = gates;
    float* const forget_gate = input_gate + hidden;
    float* const candidate = forget_gate + hidden;
    float* const output_gate = candidate + hidden;
    for (float* const gate : {input_gate, forget_gate, output_gate}) {
        AudioVqeDnnActivation(gate, layer->gateActivation, hidden, gate);
    }
    AudioVqeDnnActivation(candidate, layer->activation, hidden, candidate);
    // The new cell is input gate * candidate + forget gate * old cell. The hidden values are then
    // formed from the new cell, so this order matters.
    AudioVqeDnnMulMulAdd(input_gate, candidate, forget_gate, layer->cell, hidden, layer->cell);
    AudioVqeDnnActivation(layer->cell, layer->activation, hidden, layer->hidden);
    AudioVqeDnnMul(output_gate, layer->hidden, hidden, layer->hidden);
    // The input was last read for the gates, which is why the output may share its memory.
    std::copy_n(layer->hidden, hidden, out);
}

void AudioVqeDnnDenseForward(const AudioVqeDnnDenseLayer* layer, const float* x, float* out, int32_t rows)
{
    // Each row begins as a copy of the bias, onto which the matrix product is added.
    AudioVqeDnnCopy(out, layer->bias, layer->outputSize, rows);
    CblasXgemm(x, layer->weights, layer->inputSize, layer->outputSize, out, rows);
    // Activated row by row, because a softmax has to sum to 1 within each row and not over all of
    // them.
    for (int32_t row = 0; row < rows; ++row) {
        float* const values = out + row * layer->outputSize;
        AudioVqeDnnActivation(values, layer->activation, layer->outputSize, values);
    }
}

}  // extern "C"
