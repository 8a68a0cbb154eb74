// The network that estimates the share of echo in each bin.
//
//   r    = GRU(reference) + dense(reference)
//   m    = GRU(microphone) + dense(microphone)
//   t    = softmax(r · dense(m)) · m + m        the microphone's units that agree with the reference count more
//   f    = dense(r, t)
//   echo = dense(f + GRU(f))                    0 .. 1; the gain is 1 − echo
//
// Only the hidden states of the three GRUs outlive a frame.
#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <utility>

#include "algo/aec_float/neural/suppressor_state.h"
#include "algo/common/checks.h"

using namespace ai_res;

namespace {

// As AudioVqeActivation takes them.
enum Activation : int32_t { kLinear = -1, kSigmoid = 0, kTanh = 2, kLeakyRectifier = 3 };

constexpr float kLeak = 0.01f;
constexpr float kAttentionScale = 0.062378287f;  // 1 / √257
constexpr double kFullScale = 32767.0;
constexpr float kLeastMagnitude = 1e-8f;
constexpr float kLog10OfE = 0.4342945f;

// Where the four buffers begin in the work area, in floats.
constexpr int kRefRecurrentAt = 0;
// A recurrent buffer takes 2514 floats, this direct one 771, or three times 257. The recurrent
// ones need more room because a GRU lays its joined input, gates and candidate behind the two
// halves.
constexpr int kRefDirectAt = 2514;
constexpr int kMicRecurrentAt = 3285;
constexpr int kMicDirectAt = 5799;

// The features go into the first half, and the second half takes the first result. Layers write to
// output and then swap the two pointers, so the latest result is always found at input. The copy
// keeps the caller's features from being overwritten.
AudioVqeAiResBuffer buffer_at(float* memory, const float* features)
{
    std::copy_n(features, kAiResGains, memory);
    return {{memory, memory + kAiResGains}, 0, memory + 2 * kAiResGains};
}

// out = weights · in + bias
void multiply_add(const float* weights, const float* bias, const float* in, int32_t inputs, float* out, int32_t outputs)
{
    // The matrix record has no form for data that are only read.
    const AudioVqeVoiceMatrix vector = {const_cast<float*>(in), 1, inputs};
    const AudioVqeVoiceMatrix matrix = {const_cast<float*>(weights), outputs, inputs};
    AudioVqeVoiceMatrix result = {out, 1, outputs};
    // The bias is laid down first, for the product to be added onto it.
    std::copy_n(bias, outputs, out);
    AudioVqeVoiceGemmB(0, &vector, 1, &matrix, &result);
}

void run_dense(const AudioVqeAiResNet& net, DenseLayer layer, AudioVqeAiResBuffer* buffer)
{
    AudioVqeVoiceGemmParams work = {};
    AudioVqeVoiceFcForward(&work, &net.dense[layer], buffer, 1, kLeak);
}

// Leaves the sum of both ways in both buffers.
void run_branch(AudioVqeAiResNet& net, GruLayer gru, DenseLayer dense, AudioVqeAiResBuffer* recurrent,
                AudioVqeAiResBuffer* direct)
{
    AudioVqeAiResGruLayer(&net.gru[gru], recurrent);
    run_dense(net, dense, direct);
    // direct is both operand and target here. That works because the sum goes to its output half,
    // and the halves are swapped only afterwards.
    AudioVqeAiResAddLayer(recurrent, direct, kUnits, direct);
    // The sum is needed twice later on, and one of the two buffers will be overwritten in between.
    std::copy_n(direct->input, kUnits, recurrent->input);
}

}  // namespace

// The first three columns are the GRUs, the other five the dense layers, in the order of the
// arrays in the net. The join layer takes 128 inputs because two results of 64 units stand side by
// side.
constinit const int32_t AIRES_NETWOPK_PARAMS_INDIM[kLayers] = {257, 257, 64, 257, 257, 64, 128, 64};
constinit const int32_t AIRES_NETWOPK_PARAMS_OUTDIM[kLayers] = {64, 64, 64, 64, 64, 64, 64, 257};
// For a GRU this is the activation of its gates; its candidate always uses tanh.
constinit const int32_t AIRES_NETWOPK_PARAMS_ACTIVATION[kLayers] = {kSigmoid, kSigmoid, kSigmoid,        kLinear,
                                                                    kLinear,  kLinear,  kLeakyRectifier, kSigmoid};

// clang-format off
constexpr int32_t AIRESPARA_BIN[kWeightArrays] = {
    // gate weights, bias; the candidate's input and recurrent weights, and their biases
    128 * 321, 128,  64 * 257, 64 * 64,  64, 64,
    128 * 321, 128,  64 * 257, 64 * 64,  64, 64,
    128 * 128, 128,  64 * 64,  64 * 64,  64, 64,
    // weights, bias
    64 * 257, 64,
    64 * 257, 64,
    64 * 64,  64,
    64 * 128, 64,
    257 * 64, 257};
// clang-format on
static_assert(std::accumulate(AIRESPARA_BIN, AIRESPARA_BIN + kWeightArrays, 0) == kAiResWeightCount);

// A single index runs on from the GRUs into the dense layers, so the order of the two loops must
// match the tables. Clearing the hidden states makes the network forget all earlier frames.
void AudioVqeVoiceAiResInitHandleNetList(AudioVqeAiResNet* net)
{
    std::ranges::fill(net->guards, kGuardWord);
    int layer = 0;
    for (AudioVqeAiResGruState& gru : net->gru) {
        gru.inputs = AIRES_NETWOPK_PARAMS_INDIM[layer];
        gru.units = AIRES_NETWOPK_PARAMS_OUTDIM[layer];
        gru.activation = AIRES_NETWOPK_PARAMS_ACTIVATION[layer++];
        std::ranges::fill(gru.hidden, 0.0f);
    }
    for (AudioVqeVoiceFcLayer& dense : net->dense) {
        dense.in = AIRES_NETWOPK_PARAMS_INDIM[layer];
        dense.out = AIRES_NETWOPK_PARAMS_OUTDIM[layer];
        dense.activation = AIRES_NETWOPK_PARAMS_ACTIVATION[layer++];
    }
}

// The net keeps pointers into the caller's weights and copies nothing, so that block must outlive
// it and hold kAiResWeightCount floats.
void AudioVqeVoiceAiResSetHandleParams(AudioVqeAiResNet* net, const float* weights)
{
    const int32_t* floats = AIRESPARA_BIN;
    // Returns where the current array begins and moves weights past it. The first gate weights
    // take 128 · 321 = 41088 floats, so the gate bias begins at 41088 and the input weights at
    // 41216. Each call must therefore keep its place in the order of AIRESPARA_BIN.
    const auto next_array = [&] { return std::exchange(weights, weights + *floats++); };
    for (AudioVqeAiResGruState& gru : net->gru) {
        gru.gateWeights = next_array();
        gru.gateBias = next_array();
        gru.inputWeights = next_array();
        gru.recurrentWeights = next_array();
        gru.inputBias = next_array();
        gru.recurrentBias = next_array();
    }
    for (AudioVqeVoiceFcLayer& dense : net->dense) {
        dense.weights = next_array();
        dense.bias = next_array();
    }
}

void AudioVqeVoiceAiResInputCal(uint32_t count, uint32_t stride, const float* spectrum, float* magnitudes)
{
    for (size_t k = 0; k < count; ++k) {
        // stride counts complex bins: with 2, every other bin is read.
        const float* const bin = spectrum + 2 * stride * k;
        const double power = bin[0] * bin[0] + bin[1] * bin[1];
        // Full scale maps to about 1. The small addend keeps a silent bin above zero, so that its
        // logarithm stays finite.
        magnitudes[k] = static_cast<float>(std::sqrt(power) / kFullScale + kLeastMagnitude);
    }
}

void AudioVqeAiResLog(uint32_t count, const float* in, float* out)
{
    LogVec(in, out, static_cast<int32_t>(count));
    for (size_t k = 0; k < count; ++k) {
        // Turns the natural logarithm into the decimal one: for 100, 4.605 · 0.4343 = 2.
        out[k] *= kLog10OfE;
    }
}

// The highest scaled value is subtracted before the exponential, so the largest exponent is 0. Two
// inputs of 1000 at scale 1 give 0.5 each, where exp(1000) would overflow. The sum also includes a
// term of 1 and so cannot vanish.
void AudioVqeVoiceAiResDnnVecSoftmax(const float* in, uint32_t count, float* out, float scale)
{
    float highest = -INFINITY;
    for (size_t i = 0; i < count; ++i) {
        out[i] = scale * in[i];
        highest = std::max(highest, out[i]);
    }
    float sum = 0.0f;
    for (size_t i = 0; i < count; ++i) {
        out[i] = static_cast<float>(std::exp(static_cast<double>(out[i] - highest)));
        sum += out[i];
    }
    for (size_t i = 0; i < count; ++i) {
        out[i] /= sum;
    }
}

// in and out may be the same buffer, since the result goes to the output half before the swap. The
// attention step relies on this here and in the add and gate layers.
void AudioVqeAiResSoftmaxLayer(const AudioVqeAiResBuffer* in, uint32_t count, AudioVqeAiResBuffer* out, float scale)
{
    AudioVqeVoiceAiResDnnVecSoftmax(in->input, count, out->output, scale);
    std::swap(out->input, out->output);
}

void AudioVqeAiResAddLayer(const AudioVqeAiResBuffer* a, const AudioVqeAiResBuffer* b, uint32_t count,
                           AudioVqeAiResBuffer* out)
{
    std::transform(a->input, a->input + count, b->input, out->output, std::plus());
    std::swap(out->input, out->output);
}

void AudioVqeAiResGateLayer(const AudioVqeAiResBuffer* a, const AudioVqeAiResBuffer* b, uint32_t count,
                            AudioVqeAiResBuffer* out)
{
    std::transform(a->input, a->input + count, b->input, out->output, std::multiplies());
    std::swap(out->input, out->output);
}

// joined holds the input followed by the previous hidden state. gates needs 4 · units floats: raw
// values for both gates, then the activated reset gate, then the activated update gate. candidate
// needs 2 · units.
void AudioVqeVoiceAiResDnnGruForward(AudioVqeAiResGruState* gru, float* out, const float* joined, float* gates,
                                     float* candidate)
{
    const int32_t units = gru->units;
    float* const reset = gates + 2 * units;
    const float* const update = reset + units;
    multiply_add(gru->gateWeights, gru->gateBias, joined, gru->inputs + units, gates, 2 * units);
    AudioVqeActivation(gates, gru->activation, 2 * units, reset, kLeak);

    float* const recalled = candidate + units;
    multiply_add(gru->inputWeights, gru->inputBias, joined, gru->inputs, candidate, units);
    multiply_add(gru->recurrentWeights, gru->recurrentBias, joined + gru->inputs, units, recalled, units);
    // The reset gate scales the finished recurrent product, bias included, rather than the hidden
    // state going in. That is why the two products are computed apart, each with its own bias.
    for (int i = 0; i < units; ++i) {
        candidate[i] += reset[i] * recalled[i];
    }
    AudioVqeActivation(candidate, kTanh, units, candidate, kLeak);

    for (int i = 0; i < units; ++i) {
        // An update gate near 1 keeps the old state: with update 0.75, candidate 0.4 and hidden
        // 0.8, the result is 0.1 + 0.6 = 0.7. The hidden state can be overwritten here because the
        // products were taken from its copy in joined.
        out[i] = gru->hidden[i] = (1.0f - update[i]) * candidate[i] + update[i] * gru->hidden[i];
    }
}

void AudioVqeAiResGruLayer(AudioVqeAiResGruState* gru, AudioVqeAiResBuffer* buffer)
{
    float* const joined = buffer->concatenation;
    // The inner copy returns the end of the input, where the hidden state follows; the outer one
    // returns the start of the gates. For 257 inputs and 64 units, the area needs 321 + 256 + 128
    // = 705 floats.
    float* const gates = std::copy_n(gru->hidden, gru->units, std::copy_n(buffer->input, gru->inputs, joined));
    AudioVqeVoiceAiResDnnGruForward(gru, buffer->output, joined, gates, gates + 4 * gru->units);
    std::swap(buffer->input, buffer->output);
}

// The four buffers are reused under new names as the frame proceeds, so the order of the steps
// decides what each one holds. After the two branches, both reference buffers hold r and both
// microphone buffers hold m.
void AudioVqeVoiceAiResGraphFlow(AudioVqeAiResNet* net, AudioVqeAiResBuffer* ref_recurrent,
                                 AudioVqeAiResBuffer* ref_direct, AudioVqeAiResBuffer* mic_recurrent,
                                 AudioVqeAiResBuffer* mic_direct)
{
    run_branch(*net, kReferenceGru, kReferenceDense, ref_recurrent, ref_direct);
    run_branch(*net, kMicrophoneGru, kMicrophoneDense, mic_recurrent, mic_direct);

    AudioVqeAiResBuffer* const attention = mic_direct;
    run_dense(*net, kQueryDense, attention);
    // A product unit by unit, not a matrix product, so the softmax spreads its weight over the 64
    // units of this one frame.
    AudioVqeAiResGateLayer(ref_direct, attention, kUnits, attention);
    AudioVqeAiResSoftmaxLayer(attention, kUnits, attention, kAttentionScale);
    AudioVqeAiResGateLayer(attention, mic_recurrent, kUnits, attention);
    // mic_recurrent still holds the unweighted m, so a unit with a weight near 0 passes almost
    // unchanged rather than vanishing.
    AudioVqeAiResAddLayer(attention, mic_recurrent, kUnits, attention);

    AudioVqeAiResBuffer* const both = ref_recurrent;
    // r already fills the first 64 places from its branch; t goes behind it to make the 128 inputs
    // of the join layer.
    std::copy_n(attention->input, kUnits, both->input + kUnits);
    run_dense(*net, kJoinDense, both);

    AudioVqeAiResBuffer* const history = mic_recurrent;
    // m is no longer needed once t is complete, so its buffer can serve the last GRU. f is copied
    // because the GRU replaces its input, and f itself is added again afterwards.
    std::copy_n(both->input, kUnits, history->input);
    AudioVqeAiResGruLayer(&net->gru[kOutputGru], history);
    AudioVqeAiResAddLayer(both, history, kUnits, both);
    run_dense(*net, kOutputDense, both);
    // The last layer is a sigmoid, so the echo share and with it each gain lie between 0 and 1.
    std::transform(both->input, both->input + kAiResGains, net->gains, [](float echo) { return 1.0f - echo; });
}

// Both feature arrays must hold kAiResGains values. The work area carries nothing over between
// frames: what the layers read there has been written in the same call.
void AudioVqeVoiceAiResForward(AudioVqeAiResNet* net, const float* mic_features, const float* ref_features, float* work)
{
    AudioVqeAiResBuffer ref_recurrent = buffer_at(work + kRefRecurrentAt, ref_features);
    AudioVqeAiResBuffer ref_direct = buffer_at(work + kRefDirectAt, ref_features);
    AudioVqeAiResBuffer mic_recurrent = buffer_at(work + kMicRecurrentAt, mic_features);
    AudioVqeAiResBuffer mic_direct = buffer_at(work + kMicDirectAt, mic_features);
    AudioVqeVoiceAiResGraphFlow(net, &ref_recurrent, &ref_direct, &mic_recurrent, &mic_direct);
}
