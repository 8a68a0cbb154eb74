// The layers of the network. Both kinds of convolution lay their input out as one row
// for each weight, and become a product that runs along frequency, where the lanes
// need no summing.
#include <algorithm>
#include <cmath>

#include "algo/nr_float/matrix_product.h"
#include "algo/nr_float/neural/network.h"
#include "algo/nr_float/tanh4.h"

namespace {

constexpr float kLeak = 0.01f;
// Keeps the gain finite where a channel's variance is 0: the factor is then 1 / √1e-5, about 316.
// As a double it also lifts the sum and the root to double precision.
constexpr double kVarianceOffset = 1e-5;
constexpr int32_t kSigmoid = 0;  // of AudioVqeActivation

struct Extent {
    int height;
    int width;

    int size() const { return height * width; }
};

Extent convolved(const AiNrV2ConvLayer& l)
{
    // Encoder 0 has 513 rows, stride 2 and padding 1: (513 + 2 - 2 - 1) / 2 + 1 = 257. Its three
    // frames have no padding: (3 - 2 - 1) / 1 + 1 = 1, so one frame comes out.
    return {(l.height + 2 * l.padH - l.dilationH * (l.kernelH - 1) - 1) / l.strideH + 1,
            (l.width + 2 * l.padW - l.dilationW * (l.kernelW - 1) - 1) / l.strideW + 1};
}

Extent transposed(const AiNrV2ConvLayer& l)
{
    // Decoder 0 has 17 rows: 2·16 + 2 - 2 + 1 = 33, which undoes what encoder 4 did to the height.
    return {l.strideH * (l.height - 1) + l.dilationH * (l.kernelH - 1) - 2 * l.padH + 1,
            l.strideW * (l.width - 1) + l.dilationW * (l.kernelW - 1) - 2 * l.padW + 1};
}

// The steps i below `steps` for which offset + i·stride lies in 0 .. limit - 1.
struct Inside {
    // The branches keep both dividends from being negative, because integer division rounds
    // towards zero. With offset -1, stride 2, limit 513 and 257 steps, begin is (2 - 1 + 1) / 2 =
    // 1 and end is 257. With offset 1, end is 511 / 2 + 1 = 256, as step 256 would land on 513.
    Inside(int offset, int stride, int limit, int steps)
        : begin(offset < 0 ? (stride - 1 - offset) / stride : 0),
          end(offset < limit ? std::min(steps, (limit - 1 - offset) / stride + 1) : 0)
    {
    }

    // The range is half open, and empty when end is not above begin; an offset at or past the
    // limit gives end 0.
    int begin;
    int end;
};

// out[m][p] += Σ weights[m][k]·rows[k][p], for kOutputs values of m.
template <int kOutputs>
void add_weighted_rows(const float* weights, int count, const float* rows, int positions, float* out)
{
    constexpr int kGroups = 4;
    int p = 0;
    // Sixteen positions at a time go through all weights while their sums stay in locals, so `out`
    // is read and written once for each block and not once for each weight. Of 257 positions, 256
    // go this way and one is left for the loop below.
    for (; p + 4 * kGroups <= positions; p += 4 * kGroups) {
        FloatX4 sums[kOutputs][kGroups];
        for (int m = 0; m < kOutputs; ++m) {
            for (int g = 0; g < kGroups; ++g) {
                // Starts from what `out` holds, so the caller must have put the bias or zeros
                // there.
                sums[m][g] = load4(out + m * positions + p + 4 * g);
            }
        }
        for (int k = 0; k < count; ++k) {
            for (int m = 0; m < kOutputs; ++m) {
                const FloatX4 weight = splat4(weights[m * count + k]);
                for (int g = 0; g < kGroups; ++g) {
                    sums[m][g] = fma4(weight, load4(rows + k * positions + p + 4 * g), sums[m][g]);
                }
            }
        }
        for (int m = 0; m < kOutputs; ++m) {
            for (int g = 0; g < kGroups; ++g) {
                store4(out + m * positions + p + 4 * g, sums[m][g]);
            }
        }
    }
    // The positions that fill no block of sixteen, with the weights added in the same order as
    // above.
    for (; p < positions; ++p) {
        float sums[kOutputs];
        for (int m = 0; m < kOutputs; ++m) {
            sums[m] = out[m * positions + p];
        }
        for (int k = 0; k < count; ++k) {
            for (int m = 0; m < kOutputs; ++m) {
                sums[m] = std::fma(weights[m * count + k], rows[k * positions + p], sums[m]);
            }
        }
        for (int m = 0; m < kOutputs; ++m) {
            out[m * positions + p] = sums[m];
        }
    }
}

// Takes the outputs in pairs, so that each row that is loaded serves two sums; an odd output at
// the end goes alone.
void add_weighted_rows(const float* weights, int outputs, int count, const float* rows, int positions, float* out)
{
    int m = 0;
    for (; m + 2 <= outputs; m += 2) {
        add_weighted_rows<2>(weights + m * count, count, rows, positions, out + m * positions);
    }
    if (m < outputs) {
        add_weighted_rows<1>(weights + m * count, count, rows, positions, out + m * positions);
    }
}

// What one weight of a convolution meets at each output position; `row` comes zeroed.
void gather_tap(const AiNrV2ConvLayer& layer, Extent out, const float* channel, int kernel_row, int kernel_column,
                float* row)
{
    // The input row and frame that this weight meets at output position 0. They are negative
    // inside the padding: kernel row 0 with padding 1 gives top = -1, so ys begins at 1 and
    // position 0 keeps its zero. That is how the padding counts as silence without being stored.
    const int top = kernel_row * layer.dilationH - layer.padH;
    const int left = kernel_column * layer.dilationW - layer.padW;
    const Inside ys(top, layer.strideH, layer.height, out.height);
    const Inside xs(left, layer.strideW, layer.width, out.width);
    for (int x = xs.begin; x < xs.end; ++x) {
        for (int y = ys.begin; y < ys.end; ++y) {
            row[y * out.width + x] = channel[(top + y * layer.strideH) * layer.width + left + x * layer.strideW];
        }
    }
}

// What one kernel column of a transposed convolution brings to each output frame,
// for each input height; `row` comes zeroed.
void gather_column(const AiNrV2ConvLayer& layer, int out_width, const float* channel, int kernel_column, float* row)
{
    // Here the offsets point from input to output. With three frames, padding 2 and one output
    // frame, kernel column 0 has left = -2 and takes only x = 2, the newest frame; column 2 has
    // left = 0 and takes only x = 0, the oldest.
    const int left = kernel_column * layer.dilationW - layer.padW;
    const Inside xs(left, layer.strideW, out_width, layer.width);
    for (int x = xs.begin; x < xs.end; ++x) {
        for (int y = 0; y < layer.height; ++y) {
            row[y * out_width + left + x * layer.strideW] = channel[y * layer.width + x];
        }
    }
}

void normalise_and_rectify(const AiNrV2NormLayer& norm, int channels, int positions, float* values)
{
    for (int c = 0; c < channels; ++c) {
        // The statistics are stored with the weights and not measured on the frame, so the factor
        // is the same for all positions of a channel. It is worked out in double and rounded to
        // float once.
        const auto gain = static_cast<float>(norm.scale[c] / std::sqrt(norm.variance[c] + kVarianceOffset));
        const float mean = norm.mean[c];
        const float shift = norm.shift[c];
        float* const channel = values + c * positions;
        for (int p = 0; p < positions; ++p) {
            channel[p] = gain * (channel[p] - mean) + shift;
        }
    }
    // The channels lie one behind the other, so a single pass covers them all.
    ainr::leaky_relu(values, channels * positions);
}

void convolution_layer(const AiNrV2ConvLayer& layer, const AiNrV2NormLayer& norm, const AiNrV2Buffers& buffers)
{
    AudioVqeVoiceAiNrV2Conv2d(&layer, buffers.input, buffers.output, buffers.scratch);
    normalise_and_rectify(norm, layer.outChannels, convolved(layer).size(), buffers.output);
}

inline FloatX4 sigmoid4(FloatX4 x)
{
    // This is 1 / (1 + e^-x), with e^-x taken as the reciprocal of e^x; x = 0 gives 1 / (1 + 1) =
    // 0.5.
    return reciprocal4(reciprocal4(exp4(x)) + 1.0f);
}

void apply_sigmoid(float* values, int count)
{
    // Rounded down to a multiple of 8 although the loop steps by 4. The 408 gate values of a GRU
    // along time all fit; of the 12 along frequency, 8 go through the lanes and 4 through
    // AudioVqeActivation.
    const int in_lanes = count / 8 * 8;
    for (int i = 0; i < in_lanes; i += 4) {
        store4(values + i, sigmoid4(load4(values + i)));
    }
    AudioVqeActivation(values + in_lanes, kSigmoid, count - in_lanes, values + in_lanes, 0.0f);
}

void apply_tanh(float* values, int count)
{
    int i = 0;
    for (; i + 4 <= count; i += 4) {
        store4(values + i, tanh4(load4(values + i)));
    }
    for (; i < count; ++i) {  // in double, where the maths libraries of all processors round alike
        values[i] = static_cast<float>(std::tanh(static_cast<double>(values[i])));
    }
}

// out = bias + weights·x
void affine(const float* weights, const float* bias, const float* x, int inputs, float* out, int outputs)
{
    // The bias must come first, because the product adds to what is already in `out`.
    std::copy_n(bias, outputs, out);
    // x acts as a matrix of one row, and each row of the weights yields one output. The cast holds
    // as long as outputs fit 16 bits; the largest here is 408.
    AudioVqeVoiceAiNrV2MatMul(x, inputs, weights, {out, 1, static_cast<int16_t>(outputs)});
}

// Computes both gates from the input and the old hidden state, then a candidate, then blends the
// candidate with the old state. `x` is read only while it is copied into `joined`, and `out` is
// written last, which is why the two may be the same memory.
void gru_step(const AiNrV2GruLayer& gru, float* hidden, const float* x, float* out, float* scratch)
{
    const int inputs = gru.inputSize;
    const int units = gru.hiddenSize;
    float* const joined = scratch;
    // `update` must follow `reset` directly: one product and one sigmoid pass fill both as a
    // single block of 2·units values.
    float* const reset = joined + inputs + units;
    float* const update = reset + units;
    float* const candidate = update + units;
    float* const from_hidden = candidate + units;

    // The inner copy returns the end of what it wrote, so the hidden state lands right behind the
    // input, in the column order of the gate weights.
    std::copy_n(hidden, units, std::copy_n(x, inputs, joined));
    affine(gru.gateWeights, gru.gateBias, joined, inputs + units, reset, 2 * units);
    apply_sigmoid(reset, 2 * units);
    // Only the input part of `joined` is used, since the candidate has separate weights for the
    // hidden state.
    affine(gru.candInWeights, gru.candInBias, joined, inputs, candidate, units);
    affine(gru.candHidWeights, gru.candHidBias, hidden, units, from_hidden, units);
    for (int i = 0; i < units; ++i) {
        // The reset gate scales the hidden state's product, bias included, and not the hidden
        // state before the product. Weights trained for the other form of GRU would give wrong
        // results.
        candidate[i] += reset[i] * from_hidden[i];
    }
    apply_tanh(candidate, units);
    for (int i = 0; i < units; ++i) {
        // An update gate near 1 keeps the old state. With update 0.25, candidate 0.8 and hidden
        // 0.4 the new state is 0.75·0.8 + 0.25·0.4 = 0.7.
        hidden[i] = (1.0f - update[i]) * candidate[i] + update[i] * hidden[i];
    }
    std::copy_n(hidden, units, out);
}

}  // namespace

void ainr::leaky_relu(float* values, int count)
{
    for (int i = 0; i < count; ++i) {
        // For -2 the larger value is 0.01·-2 = -0.02; for 3 it is 3 itself.
        values[i] = std::max(values[i], kLeak * values[i]);
    }
}

// The product sums along time already, and only for the frames that are kept; what is
// left to scatter is a transposed convolution along frequency alone.
void ainr::transposed_convolution(const AiNrV2ConvLayer& layer, const float* input, float* output, float* scratch)
{
    const Extent out = transposed(layer);
    // Input height by output width, as time is already reduced here while frequency is not yet
    // spread. Decoder 0 has 17·1 positions, 3·12 = 36 taps and 8·3 = 24 sums, which takes (36 +
    // 24)·17 = 1020 floats of scratch.
    const int positions = layer.height * out.width;
    const int taps = layer.kernelW * layer.inChannels;
    const int sums = layer.outChannels * layer.kernelH;
    float* const rows = scratch;
    float* const columns = rows + taps * positions;
    // Both parts need zeros: gather_column skips frames that fall outside the output, and the
    // weighted sums are added to `columns`.
    std::fill_n(scratch, (taps + sums) * positions, 0.0f);
    for (int column = 0; column < layer.kernelW; ++column) {
        for (int c = 0; c < layer.inChannels; ++c) {
            gather_column(layer, out.width, input + c * layer.height * layer.width, column,
                          rows + (column * layer.inChannels + c) * positions);
        }
    }
    add_weighted_rows(layer.weights, sums, taps, rows, positions, columns);

    // The copy describes what remains: a kernel one frame wide over out.width frames. transposed()
    // then yields the same extent as for the full layer, so `output` keeps its size.
    AiNrV2ConvLayer along_frequency = layer;
    along_frequency.width = static_cast<int16_t>(out.width);
    along_frequency.kernelW = along_frequency.strideW = 1;
    along_frequency.padW = 0;
    AudioVqeVoiceAiNrV2Col2Im(columns, &along_frequency, output);
    // The bias has to wait until now, because Col2Im clears the output, and it counts once for
    // each position however many taps overlap there.
    for (int c = 0; c < layer.outChannels; ++c) {
        const float bias = layer.bias[c];
        for (int p = 0; p < out.size(); ++p) {
            output[c * out.size() + p] += bias;
        }
    }
}

extern "C" {

void AudioVqeVoiceAiNrV2MatMul(const float* x, int32_t length, const float* y, AiNrV2Product z)
{
    add_matrix_product(x, z.rows, y, z.columns, length, z.data);
}

void AudioVqeVoiceAiNrV2Conv2d(const AiNrV2ConvLayer* layer, const float* input, float* output, float* scratch)
{
    const Extent out = convolved(*layer);
    const int taps = layer->inChannels * layer->kernelH * layer->kernelW;
    std::fill_n(scratch, taps * out.size(), 0.0f);
    float* row = scratch;
    for (int c = 0; c < layer->inChannels; ++c) {
        for (int kernel_row = 0; kernel_row < layer->kernelH; ++kernel_row) {
            // Rows are laid out by input channel, kernel row and kernel column, the order of the
            // weights within one output channel; a different nesting would pair weights with the
            // wrong samples.
            for (int kernel_column = 0; kernel_column < layer->kernelW; ++kernel_column, row += out.size()) {
                gather_tap(*layer, out, input + c * layer->height * layer->width, kernel_row, kernel_column, row);
            }
        }
    }
    for (int c = 0; c < layer->outChannels; ++c) {
        // The bias is the starting value of the sums. The input is no longer needed by now, as the
        // scratch rows hold all that was read from it.
        std::fill_n(output + c * out.size(), out.size(), layer->bias[c]);
    }
    add_weighted_rows(layer->weights, layer->outChannels, taps, scratch, out.size(), output);
}

void AudioVqeVoiceAiNrV2Col2Im(const float* columns, const AiNrV2ConvLayer* layer, float* output)
{
    const Extent out = transposed(*layer);
    std::fill_n(output, layer->outChannels * out.size(), 0.0f);
    for (int c = 0; c < layer->outChannels; ++c) {
        float* const channel = output + c * out.size();
        // `columns` moves on with each tap and is not reset between channels, so it passes once
        // through the whole block.
        for (int tap = 0; tap < layer->kernelH * layer->kernelW; ++tap, columns += layer->height * layer->width) {
            const int top = tap / layer->kernelW * layer->dilationH - layer->padH;
            const int left = tap % layer->kernelW * layer->dilationW - layer->padW;
            const Inside ys(top, layer->strideH, out.height, layer->height);
            const Inside xs(left, layer->strideW, out.width, layer->width);
            for (int x = xs.begin; x < xs.end; ++x) {
                for (int y = ys.begin; y < ys.end; ++y) {
                    // Contributions overlap and must add up. With kernel 3, stride 2 and padding
                    // 1, output row 1 receives input row 0 through kernel row 2 and input row 1
                    // through kernel row 0.
                    channel[(top + y * layer->strideH) * out.width + left + x * layer->strideW] +=
                        columns[y * layer->width + x];
                }
            }
        }
    }
}

void AudioVqeVoiceAiNrV2EncoderForward(AiNrV2State* state, const AiNrV2Buffers* buffers, uint32_t layer, uint32_t norm)
{
    convolution_layer(state->conv[ainr::kEncoderConv + layer], state->norm[ainr::kEncoderNorm + norm], *buffers);
}

void AudioVqeVoiceAiNrV2AttentionConvForward(AiNrV2State* state, const AiNrV2Buffers* buffers, uint32_t layer,
                                             uint32_t norm)
{
    // Layer 0 with norm 0 means conv[5] and norm[10].
    convolution_layer(state->conv[ainr::kAttentionConv + layer], state->norm[ainr::kAttentionNorm + norm], *buffers);
}

void AudioVqeVoiceAiNrV2DecoderForward(const AiNrV2ConvLayer* layer, const float* input, float* output, float* scratch,
                                       AiNrV2State* state, uint32_t norm)
{
    ainr::transposed_convolution(*layer, input, output, scratch);
    // Unlike the two functions above, `norm` is a place in the whole list here: the caller adds
    // kDecoderNorm itself.
    normalise_and_rectify(state->norm[norm], layer->outChannels, transposed(*layer).size(), output);
}

void AudioVqeVoiceAiNrV2GruForwardA(AiNrV2GruLayer* gru, const float* x, float* out, float* scratch)
{
    // The entry points differ only in the hidden state they advance. A sequence has to stay with
    // one of them to keep its memory.
    gru_step(*gru, gru->hiddenA, x, out, scratch);
}

void AudioVqeVoiceAiNrV2GruForwardB(AiNrV2GruLayer* gru, const float* x, float* out, float* scratch)
{
    gru_step(*gru, gru->hiddenB, x, out, scratch);
}

// ---- For hosts: nothing in the library calls these ----

FloatX4 AudioVqeVoiceAiNrV2TanhNeon(FloatX4 x)
{
    return tanh4(x);
}

FloatX4 AudioVqeVoiceAiNrV2SigmoidNeon(FloatX4 x)
{
    return sigmoid4(x);
}

}  // extern "C"
