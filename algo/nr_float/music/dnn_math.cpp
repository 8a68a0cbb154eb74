/*
 * Computes the steps of a small neural network on plain float arrays: activations, matrix
 * products, and a convolution with its normalisation and pooling. No function keeps anything
 * between calls; sizes come from the arguments or the layer. The matrix products add to their
 * output, so the caller has to put the biases or zeros there first, while the convolution starts
 * from its own biases.
 */
#include "algo/nr_float/music/dnn_math.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>

#include "algo/nr_float/matrix_product.h"
#include "algo/nr_float/tanh4.h"

namespace {

constexpr int32_t kLongestVector = 1024;
// Below this, exp(x) is under 2e-22 and is lost when 1 is taken away in float, so the result is -1
// anyway.
constexpr float kEluFlat = -50.0f;
constexpr int32_t kCommonSigmoid = 0;  // of AudioVqeActivation

// Each element is read before its place is written, so `out` may be `in`. A count of 5 with a step
// of 2 writes places 0, 2 and 4.
void map(const float* in, int32_t count, int32_t step, float* out, auto function)
{
    for (int32_t i = 0; i < count; i += step) {
        out[i] = function(in[i]);
    }
}

inline float relu(float x)
{
    // With x as the first argument, std::max hands a NaN through instead of turning it into 0.
    return std::max(x, 0.0f);
}

inline float elu(float x)
{
    return x >= 0.0f ? x : x <= kEluFlat ? -1.0f : approx::exp(x) - 1.0f;
}

}  // namespace

void report_dnn_overflow(int line)
{
    // The longest int, -2147483648, takes 11 characters. The twelfth byte stays 0 and ends the
    // string, as to_chars writes no terminator.
    char number[12] = {};
    std::to_chars(number, number + sizeof(number) - 1, line);
    std::printf("File %s Line %s: buf overflow\n", "audio_vqe_voice_musicdetection_dnn_math", number);
}

extern "C" {

void AudioVqeDnnActivation(const float* in, int32_t activation, int32_t count, float* out)
{
    switch (activation) {
        case kDnnSigmoid:
            return AudioVqeDnnVecSigmoid(in, count, out);
        case kDnnSoftmax:
            return AudioVqeDnnVecSoftmax(in, count, out);
        case kDnnTanh:
            return AudioVqeDnnVecTanh(in, count, out);
        case kDnnRelu:
            return AudioVqeDnnVecRelu(in, count, out);
        case kDnnHardSigmoid:
            return AudioVqeDnnVecHardSigmoid(in, count, out);
        case kDnnElu:
            return AudioVqeDnnVecElu(in, count, out);
        default:
            return AudioVqeVoiceCommonVecCopyFloattoFloat(in, count, out);
    }
}

void AudioVqeDnnVecSigmoid(const float* in, int32_t count, float* out)
{
    // This code belongs to the numbering of AudioVqeActivation, not to DnnActivation, though the
    // sigmoid is 0 in both.
    AudioVqeActivation(in, kCommonSigmoid, count, out, 0.0f);
}

void AudioVqeDnnVecTanh(const float* in, int32_t count, float* out)
{
    int32_t i = 0;
    for (; i + 4 <= count; i += 4) {
        store4(out + i, tanh4(load4(in + i)));
    }
    for (; i < count; ++i) {
        // The leftovers go through tanh4 as well, rather than std::tanh, so that the approximation
        // doesn't depend on a value's place. Of 10 values, the last two come here.
        out[i] = tanh4(splat4(in[i]))[0];
    }
}

void AudioVqeDnnVecRelu(const float* in, int32_t count, float* out)
{
    map(in, count, 1, out, [](float x) { return relu(x); });
}

void AudioVqeDnnVecElu(const float* in, int32_t count, float* out)
{
    map(in, count, 1, out, [](float x) { return elu(x); });
}

void AudioVqeDnnVecHardSigmoid(const float* in, int32_t count, float* out)
{
    if (count > kLongestVector) {
        return report_dnn_overflow(__LINE__);
    }
    // Reaches 0 at -2.5 and 1 at 2.5; an input of 1 gives 0.7.
    map(in, count, 1, out, [](float x) { return std::clamp(0.2f * x + 0.5f, 0.0f, 1.0f); });
}

void AudioVqeDnnVecSoftmax(const float* in, int32_t count, float* out)
{
    if (count > kLongestVector) {
        return report_dnn_overflow(__LINE__);
    }
    // Counted from the largest, so that the sum neither overflows nor vanishes.
    const double largest = count > 0 ? *std::max_element(in, in + count) : 0.0;
    // The largest input adds exactly 1. Inputs of 1000 and 998 become 1 and 0.135 here, and 0.881
    // and 0.119 after the division, whereas exp(1000) alone would overflow.
    float sum = 0.0f;
    for (int32_t i = 0; i < count; ++i) {
        out[i] = static_cast<float>(std::exp(in[i] - largest));
        sum += out[i];
    }
    map(out, count, 1, out, [sum](float x) { return x / sum; });
}

void AudioVqDnrFloatMatrixVecMult(const float* x, const float* weights, int32_t inputs, int32_t outputs, float* out)
{
    CblasXgemm(x, weights, inputs, outputs, out, 1);
}

void CblasXgemm(const float* x, const float* weights, int32_t inputs, int32_t outputs, float* out, int32_t rows)
{
    // The sizes change places: the kernel wants the outputs first, and its row length is the
    // number of inputs.
    add_matrix_product(x, rows, weights, outputs, inputs, out);
}

void AudioVqeDnnMul(const float* a, const float* b, int32_t count, float* out)
{
    for (int32_t i = 0; i < count; ++i) {
        out[i] = a[i] * b[i];
    }
}

void AudioVqeDnnMulMulAdd(const float* a, const float* b, const float* c, const float* d, int32_t count, float* out)
{
    for (int32_t i = 0; i < count; ++i) {
        out[i] = a[i] * b[i] + c[i] * d[i];
    }
}

void AudioVqeCnnConv1(const AudioVqeCnnConv1Layer* layer, const float* in, float* out)
{
    // Kernel positions and channels are flattened into one run: a kernel of 3 over 40 channels has
    // 120 taps, and a stride of 2 moves on by 80 floats. There is no padding, so `in` must hold
    // (outputLength - 1) * hop + taps values.
    const int32_t taps = layer->kernel * layer->inputChannels;
    const int32_t filters = layer->filters;
    const int32_t hop = layer->stride * layer->inputChannels;
    // The loops below only add, so the biases must be in place first. For the same reason `out`
    // can't share memory with `in`, which is read again for each tap.
    AudioVqeDnnCopy(out, layer->bias, filters, layer->outputLength);
    // Four filters at a time; their weights are gathered once for all positions.
    for (int32_t tap = 0; tap < taps; ++tap) {
        const float* const weights = layer->weights + tap;
        int32_t f = 0;
        for (; f + 4 <= filters; f += 4) {
            const FloatX4 weight = {weights[f * taps], weights[(f + 1) * taps], weights[(f + 2) * taps],
                                    weights[(f + 3) * taps]};
            for (int32_t t = 0; t < layer->outputLength; ++t) {
                store4(out + t * filters + f, load4(out + t * filters + f) + weight * in[t * hop + tap]);
            }
        }
        for (; f < filters; ++f) {
            for (int32_t t = 0; t < layer->outputLength; ++t) {
                out[t * filters + f] += weights[f * taps] * in[t * hop + tap];
            }
        }
    }
}

void AudioVqeCnnBatchNormalization(const AudioVqeCnnBatchNormLayer* layer, const float* in, float* out)
{
    const int32_t channels = layer->channels;
    const float* const scale = layer->parameters;
    const float* const shift = scale + channels;
    const float* const mean = shift + channels;
    const float* const inverse_deviation = mean + channels;
    for (int32_t t = 0; t < layer->length; ++t, in += channels, out += channels) {
        for (int32_t c = 0; c < channels; ++c) {
            // With scale 2, shift 1, mean 3 and inverse deviation 0.5, an input of 5 gives 3. The
            // brackets fix the order of rounding.
            out[c] = shift[c] + scale[c] * (inverse_deviation[c] * (in[c] - mean[c]));
        }
    }
}

void AudioVqeCnnMaxPooling(const AudioVqeCnnConv1Layer* layer, const float* in, float* out)
{
    const int32_t channels = layer->filters;
    // With a size of 3 and a stride of 2, output 0 is the largest of positions 0 to 2, and output
    // 1 that of 2 to 4. In place, a write never reaches a position that a later output still
    // needs, provided the stride is at least 1.
    for (int32_t t = 0; t < layer->pooledLength; ++t, in += layer->poolStride * channels, out += channels) {
        AudioVqeVoiceCommonVecCopyFloattoFloat(in, channels, out);
        // Starts at 1, because the copy has already taken position 0.
        for (int32_t later = 1; later < layer->poolSize; ++later) {
            for (int32_t c = 0; c < channels; ++c) {
                out[c] = std::max(out[c], in[later * channels + c]);
            }
        }
    }
}

// ---- For hosts: nothing in the library calls these ----

float AudioVqeDnnRelu(float x)
{
    return relu(x);
}

float AudioVqeDnnElu(float x)
{
    return elu(x);
}

void AudioVqeDnnVecEluStride(const float* in, int32_t count, int32_t every_second, float* out)
{
    map(in, count, every_second != 0 ? 2 : 1, out, elu);
}

void AudioVqeDnnVecSigmoidStride(const float* in, int32_t count, int32_t every_second, float* out)
{
    for (int32_t i = 0; i < count; i += every_second != 0 ? 2 : 1) {
        AudioVqeDnnVecSigmoid(in + i, 1, out + i);
    }
}

void AudioVqeDnnVecTanhAllFrm(const float* in, int32_t frames, int32_t count, float* out)
{
    // The frames lie end to end and tanh looks at one element only, so they can be done as one
    // long vector.
    AudioVqeDnnVecTanh(in, frames * count, out);
}

void AudioVqeDnnVecBatchNorm(const float* in, const float* mean, const float* deviation, const float* shift,
                             int32_t count, float* out)
{
    for (int32_t i = 0; i < count; ++i) {
        // Unlike the layer's normalisation, this divides by the deviation itself, which must not
        // be 0, and has no scale.
        out[i] = (in[i] - mean[i]) / deviation[i] + shift[i];
    }
}

void AudioVqeDnnVecBatchNormAllFrm(const float* in, const float* mean, const float* deviation, const float* shift,
                                   int32_t frames, int32_t count, float* out)
{
    for (int32_t frame = 0; frame < frames; ++frame) {
        // The same statistics serve all frames; only input and output move on.
        AudioVqeDnnVecBatchNorm(in + frame * count, mean, deviation, shift, count, out + frame * count);
    }
}

}  // extern "C"
