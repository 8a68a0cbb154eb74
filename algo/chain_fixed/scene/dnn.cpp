// The engine's layers, and the walk through a model.
#include "algo/chain_fixed/scene/dnn.h"

#include <algorithm>
#include <utility>

#include "algo/chain_fixed/scene/scene_classifier.h"
#include "algo/common/checks.h"
#include "algo/common/fixed/fixmath.h"

using namespace fix;

namespace {

constexpr int32_t kDenseWeightQ = 12;
constexpr int32_t kConvWeightQ = 15;
constexpr int32_t kLstmWeightQ = 13;

// Buffers in a row, each with a guard as its last word.
struct GuardedBuffers {
    // Writes only the guards and clears nothing else, so a buffer holds `words_each` - 1 usable
    // words. The memory stays the caller's.
    GuardedBuffers(int32_t* memory, int buffers, int words_each) : first(memory), count(buffers), words(words_each)
    {
        for (int i = 0; i < count; ++i) {
            (*this)[i][words - 1] = kGuardWord;
        }
    }

    int32_t* operator[](int i) const { return first + i * words; }

    // Finds an overrun only after it has happened, and only if it changed a guard.
    int32_t code() const
    {
        for (int i = 0; i < count; ++i) {
            if ((*this)[i][words - 1] != int32_t{kGuardWord}) {
                return kAudioDnnScratchOverrun;
            }
        }
        return kAudioDnnOk;
    }

    int32_t* first;
    int count;
    int words;
};

// The first four follow the order of the gates in the weight tables, so one index serves both a
// gate's buffer and its rows.
enum LstmBuffer { kInputGate, kForgetGate, kCandidate, kOutputGate, kRecurrentPart, kSquashedCell, kLstmBuffers };
constexpr int kGates = 4;

int32_t weighted_sum(const int32_t* x, const int16_t* weights, int32_t weight_q, int32_t n)
{
    int32_t sum = 0;
    for (int32_t i = 0; i < n; ++i) {
        // Shifting each product first keeps the sum in the format of x: 300 times 16384 in Q15
        // adds 150.
        sum = wrap_add32(sum, mul_shift(x[i], weights[i], weight_q));
    }
    return sum;
}

int32_t run_layer(AudioDnnState* state, const void* layer, const int32_t* in, int32_t q, int32_t* out, int32_t* work)
{
    // Every layer struct must begin with its kind, as this reads the first word before the type is
    // known.
    switch (*static_cast<const int32_t*>(layer)) {
        case kDnnDense:
            return zelvo_dnn_dense_forward(static_cast<const AudioDnnDenseLayer*>(layer), in, q, kDenseWeightQ, out);
        case kDnnConvolution:
            return zelvo_dnn_conv2_forward(static_cast<const AudioDnnConvLayer*>(layer), in, q, kConvWeightQ, out);
        case kDnnLstm: {
            const auto* const lstm = static_cast<const AudioDnnLstmLayer*>(layer);
            const int32_t code =
                zelvo_dnn_lstm_forward(lstm, in, q, kLstmWeightQ, state->output, state->cell, out, work);
            if (code == kAudioDnnOk) {
                // The output is kept as the next step's `last_out`. It needs a copy because `out`
                // is a scratch buffer that the next layers overwrite.
                std::copy_n(out, lstm->units, state->output);
            }
            return code;
        }
        default:
            // `out` stays unwritten, but the caller swaps the buffers all the same. The next layer
            // thus reads what was there before: the input of the layer before this one.
            return kAudioDnnOk;
    }
}

}  // namespace

extern "C" {

void zelvo_dnn_dot(const int32_t* x, const int16_t* weights, int32_t, int32_t weight_q, int32_t inputs, int32_t outputs,
                   int32_t* out)
{
    for (int32_t i = 0; i < outputs; ++i) {
        // Without inputs the result is zero and neither x nor the weights are read, so both may be
        // null.
        out[i] = inputs > 0 ? weighted_sum(x, weights + i * inputs, weight_q, inputs) : 0;
    }
}

int32_t zelvo_dnn_dense_forward(const AudioDnnDenseLayer* layer, const int32_t* in, int32_t q, int32_t weight_q,
                                int32_t* out)
{
    zelvo_dnn_dot(in, layer->weights, q, weight_q, layer->inputs, layer->outputs, out);
    zelvo_dnn_apl_int16_add_int16_int16(out, layer->bias, q, weight_q, layer->outputs, out);
    // Works in place, which is why `kDnnLinear` can leave the values unwritten.
    zelvo_dnn_activation(out, layer->activation, q, layer->outputs, out);
    return kAudioDnnOk;
}

void zelvo_dnn_conv2(const int32_t* in, int32_t, int32_t weight_q, int32_t channels, int32_t height, int32_t width,
                     int32_t row_stride, int32_t column_stride, const int16_t* kernel, int32_t kernel_height,
                     int32_t kernel_width, int32_t* out)
{
    const auto sum_at = [&](int32_t top, int32_t left) {
        int32_t sum = 0;
        for (int32_t channel = 0; channel < channels && kernel_width > 0; ++channel) {
            for (int32_t row = 0; row < kernel_height; ++row) {
                // Channels lie one after the other, each row by row. With a height of 3 and a
                // width of 4, row 1 of channel 1 starts at (3 + 1) * 4 = 16.
                sum = wrap_add32(
                    sum, weighted_sum(in + (channel * height + top + row) * width + left,
                                      kernel + (channel * kernel_height + row) * kernel_width, weight_q, kernel_width));
            }
        }
        return sum;
    };
    // A stride of 0 would never end the loops below; nothing is written then.
    if (row_stride < 1 || column_stride < 1) {
        return;
    }
    // Only places where the whole kernel fits count: height 3, kernel 2 and stride 1 give 2 rows.
    // The layer's `outHeight` and `outWidth` must agree with this, as they aren't consulted here.
    for (int32_t top = 0; top + kernel_height <= height; top += row_stride) {
        for (int32_t left = 0; left + kernel_width <= width; left += column_stride) {
            *out++ = sum_at(top, left);
        }
    }
}

int32_t zelvo_dnn_conv2_forward(const AudioDnnConvLayer* layer, const int32_t* in, int32_t q, int32_t weight_q,
                                int32_t* out)
{
    const AudioDnnConvLayer& l = *layer;
    const int32_t plane_size = l.outHeight * l.outWidth;
    const int32_t kernel_size = std::max(l.channels * l.kernelHeight * l.kernelWidth, 0);
    for (int32_t filter = 0; filter < l.filters; ++filter) {
        int32_t* const plane = out + filter * plane_size;
        zelvo_dnn_conv2(in, q, weight_q, l.channels, l.height, l.width, l.rowStride, l.columnStride,
                        l.weights + filter * kernel_size, l.kernelHeight, l.kernelWidth, plane);
        // One bias serves a filter's whole plane, shifted from the weights' format to that of the
        // activations.
        const int32_t bias = l.bias != nullptr ? shl32(l.bias[filter], q - weight_q) : 0;
        for (int32_t i = 0; i < plane_size; ++i) {
            plane[i] = add32(plane[i], bias);
        }
        zelvo_dnn_activation(plane, l.activation, q, plane_size, plane);
    }
    return kAudioDnnOk;
}

int32_t zelvo_dnn_lstm_forward(const AudioDnnLstmLayer* layer, const int32_t* in, int32_t q, int32_t weight_q,
                               const int32_t* last_out, int32_t* cell, int32_t* out, int32_t* work)
{
    const AudioDnnLstmLayer& l = *layer;
    // 768 / 6 = 128 words each, of which 127 are usable for units.
    const GuardedBuffers buffers(work, kLstmBuffers, kDnnLstmWorkWords / kLstmBuffers);
    // Each gate is the weighted input plus bias plus the weighted last output, then its
    // activation. `kRecurrentPart` is reused by every gate.
    for (int gate = 0; gate < kGates; ++gate) {
        int32_t* const z = buffers[gate];
        const int32_t first_row = gate * l.units;
        zelvo_dnn_dot(in, l.weights + first_row * l.inputs, q, weight_q, l.inputs, l.units, z);
        if (l.bias != nullptr) {
            zelvo_dnn_apl_int16_add_int16_int16(z, l.bias + first_row, q, weight_q, l.units, z);
        }
        zelvo_dnn_dot(last_out, l.recurrentWeights + first_row * l.units, q, weight_q, l.units, l.units,
                      buffers[kRecurrentPart]);
        zelvo_dnn_add32(z, buffers[kRecurrentPart], q, q, l.units, z);
        zelvo_dnn_activation(z, gate == kCandidate ? l.cellActivation : l.gateActivation, q, l.units, z);
    }
    int32_t* const squashed = buffers[kSquashedCell];
    for (int32_t unit = 0; unit < l.units; ++unit) {
        // New cell = forget * old cell + input * candidate. In Q15, 16384 * 20000 gives 10000 and
        // 8192 * 8000 gives 2000, so the cell becomes 12000. The shift by q expects gates in that
        // format; as `kDnnSigmoid` gives Q15, it needs q to be 15.
        squashed[unit] = cell[unit] = wrap_add32(mul_shift(buffers[kForgetGate][unit], cell[unit], q),
                                                 mul_shift(buffers[kInputGate][unit], buffers[kCandidate][unit], q));
    }
    // The activation goes over a copy, because the cell must carry its unsquashed value to the
    // next step.
    zelvo_dnn_activation(squashed, l.cellActivation, q, l.units, squashed);
    zelvo_dnn_mul(buffers[kOutputGate], squashed, q, l.units, out);
    return buffers.code();
}

int32_t zelvo_dnn_forward(AudioDnnState* state, const AudioDnnModel* model, const int32_t* in, int32_t q,
                          int32_t in_count, int32_t* out, int32_t out_count, int32_t* scratch)
{
    const GuardedBuffers buffers(scratch, 2, (kDnnScratchWords - kDnnLstmWorkWords) / 2);
    // Just past the two layer buffers of 512 words, where the LSTM's own 768 begin.
    int32_t* const lstm_work = buffers[2];
    int32_t* current = buffers[0];
    int32_t* next = buffers[1];
    // Copied after the guards are set, so an input of 512 words is noticed too.
    std::copy_n(in, in_count, current);
    // A model without layers returns its input.
    for (int32_t i = 0; i < std::min(model->layerCount, kDnnMostLayers); ++i) {
        if (const int32_t code = run_layer(state, model->layers[i], current, q, next, lstm_work); code != kAudioDnnOk) {
            return code;
        }
        // One layer's output is the next one's input, so after the loop `current` holds the
        // result.
        std::swap(current, next);
    }
    // The result is copied before the guards are checked: after an overrun here `out` has been
    // written, whereas a layer's own error returns without touching it.
    std::copy_n(current, out_count, out);
    return buffers.code();
}

}  // extern "C"
