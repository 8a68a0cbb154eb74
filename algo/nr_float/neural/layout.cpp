// The sizes of the layers, and where their tensors lie in the weight file.
#include <algorithm>
#include <numeric>

#include "algo/nr_float/neural/network.h"

using namespace ainr;

namespace {

constexpr int16_t kLeakyRelu = 2;

struct ConvShape {
    int in;
    int out;
    int height;

    // Nine weights for each pair of input and output channel; encoder 0 has 2·4·9 = 72.
    constexpr int weights() const { return in * out * kKernel * kKernel; }
};

constexpr ConvShape encoder_shape(int index)
{
    // Index 0 gives 2 to 4 channels at height 513, index 4 gives 8 to 12 at height 33.
    return {kChannels[index], kChannels[index + 1], kHeights[index]};
}

constexpr ConvShape decoder_shape(int index)
{
    // Walks the same tables backwards: index 0 gives 12 to 8 channels at height 17, index 4 gives
    // 4 to 2 at height 257. Changing the tables therefore changes both halves of the network
    // together.
    return {kChannels[kDepth - index], kChannels[kDepth - index - 1], kHeights[kDepth - index]};
}

constexpr ConvShape kAttentionShape = {kCoreChannels, kCoreChannels, kCoreHeight};

struct GruShape {
    int input;
    int hidden;
};

constexpr GruShape gru_shape(int index)
{
    // Relies on the order of GruIndex, where the GRUs along time come first. Those see the whole
    // core as one vector of 12·17 = 204 values; those along frequency see the 12 channels of one
    // position and keep 6 units for each direction.
    return index <= kInterGru1 ? GruShape{kCoreSize, kCoreSize} : GruShape{kCoreChannels, kIntraHidden};
}

// Fills in the sizes only and leaves the weight and bias pointers alone, so geometry and weights
// can be set in either order.
void set_geometry(AiNrV2ConvLayer& layer, ConvShape shape, int16_t stride_h, int16_t pad_w)
{
    layer.inChannels = static_cast<int16_t>(shape.in);
    layer.outChannels = static_cast<int16_t>(shape.out);
    layer.dilationH = layer.dilationW = 1;
    layer.kernelH = layer.kernelW = kKernel;
    layer.strideH = stride_h;
    layer.strideW = 1;
    // One row of padding suits the kernel of 3: stride 1 keeps the height, and stride 2 takes 2n +
    // 1 rows to n + 1.
    layer.padH = 1;
    layer.padW = pad_w;
    layer.height = static_cast<int16_t>(shape.height);
    layer.width = kFrames;
    layer.activation = kLeakyRelu;
}

// ---- The weight file ----
//
// `take(field, floats)` is called for each tensor in turn. It points the field into
// the file, or, for the table of lengths, only counts.

constexpr void conv_tensors(AiNrV2ConvLayer& layer, AiNrV2NormLayer* norm, ConvShape shape, auto take)
{
    // The order of these calls is the order of the tensors in the file.
    take(layer.weights, shape.weights());
    take(layer.bias, shape.out);
    if (norm != nullptr) {
        for (const float** field : {&norm->scale, &norm->shift, &norm->mean, &norm->variance}) {
            take(*field, shape.out);
        }
    }
}

constexpr void encoder_tensors(AiNrV2State& state, int index, auto take)
{
    conv_tensors(state.conv[kEncoderConv + index], &state.norm[kEncoderNorm + index], encoder_shape(index), take);
}

constexpr void decoder_tensors(AiNrV2State& state, int index, auto take)
{
    // The last decoder has no normalisation, so its null pointer makes conv_tensors stop after the
    // bias. Without this the cursor would run 4·2 floats too far and shift all that follows.
    AiNrV2NormLayer* const norm = index < kDepth - 1 ? &state.norm[kDecoderNorm + index] : nullptr;
    conv_tensors(state.conv[kDecoderConv + index], norm, decoder_shape(index), take);
}

constexpr void attention_tensors(AiNrV2State& state, int index, auto take)
{
    conv_tensors(state.conv[kAttentionConv + index], &state.norm[kAttentionNorm + index], kAttentionShape, take);
}

constexpr void candidate_tensors(AiNrV2State& state, int first_of_pair, auto take)
{
    // Both GRUs of a pair are handled in turn, which needs their indexes to be neighbours in
    // GruIndex.
    for (const int index : {first_of_pair, first_of_pair + 1}) {
        const auto [input, hidden] = gru_shape(index);
        take(state.gru[index].candInWeights, hidden * input);
        take(state.gru[index].candHidWeights, hidden * hidden);
        take(state.gru[index].candInBias, hidden);
        take(state.gru[index].candHidBias, hidden);
    }
}

constexpr void gate_tensors(AiNrV2State& state, int first_of_pair, auto take)
{
    for (const int index : {first_of_pair, first_of_pair + 1}) {
        const auto [input, hidden] = gru_shape(index);
        // One matrix serves both gates, hence the 2, and its rows span the input and the hidden
        // state. Along time that is 2·204·(204 + 204) = 166464 floats, along frequency 2·6·(12 +
        // 6) = 216.
        take(state.gru[index].gateWeights, 2 * hidden * (input + hidden));
        take(state.gru[index].gateBias, 2 * hidden);
    }
}

constexpr void fc_tensor(AiNrV2State& state, auto take)
{
    // The inputs are the 6 units of both directions together, 12 in all, and the outputs are the
    // 12 channels. There is no bias.
    take(state.intraFcWeights, kCoreChannels * kCoreChannels);
}

// Defines the layout of the file for the mapping and for the table of lengths alike. The gates
// come at the very end, apart from the candidates of the same GRUs. Swapping two calls would keep
// the total, so the static_assert on the sum would not notice, yet the layers would read each
// other's weights.
constexpr void all_tensors(AiNrV2State& state, auto take)
{
    for (int index = 0; index < kDepth; ++index) {
        encoder_tensors(state, index, take);
    }
    for (int index = 0; index < kDepth; ++index) {
        decoder_tensors(state, index, take);
    }
    candidate_tensors(state, kInterGru0, take);
    attention_tensors(state, 0, take);
    attention_tensors(state, 1, take);
    candidate_tensors(state, kIntraForward, take);
    fc_tensor(state, take);
    gate_tensors(state, kInterGru0, take);
    gate_tensors(state, kIntraForward, take);
}

auto from(const float** cursor)
{
    // `take` is passed on by value many times. The closure holds the address of the caller's
    // cursor and not the cursor itself, so all copies advance the same one.
    return [cursor](const float*& field, int floats) {
        field = *cursor;
        *cursor += floats;
    };
}

consteval std::array<uint32_t, 93> tensor_lengths()
{
    std::array<uint32_t, 93> lengths = {};
    size_t count = 0;
    // Exists only because the tensor functions need fields to refer to; the closure below ignores
    // them and records the lengths.
    AiNrV2State state = {};
    // Runs at compile time, so a tensor beyond the 93rd would stop the build by writing outside
    // the array. The count is 30 for the encoders, 26 for the decoders, 16 for the candidates, 12
    // for attention, 1 for the FC and 8 for the gates.
    all_tensors(state, [&](const float*&, int floats) { lengths[count++] = static_cast<uint32_t>(floats); });
    return lengths;
}

}  // namespace

void ainr::map_weights(AiNrV2State& state, const float* weights)
{
    // The parameter itself serves as the cursor, so the caller's pointer does not move. Nothing is
    // copied: the layers point into `weights`, which must outlive their use.
    all_tensors(state, from(&weights));
}

extern "C" {

constexpr std::array<uint32_t, 93> AI_NR_V2_PARAMBIN = tensor_lengths();
// Ties the shapes to the expected size of the file: a change to a channel count or height that
// alters the total fails here and not at run time.
static_assert(std::accumulate(AI_NR_V2_PARAMBIN.begin(), AI_NR_V2_PARAMBIN.end(), size_t{0}) == kAiNrWeightCount);

void AudioVqeVoiceAiNrV2InitHandleNetList(AiNrV2State* state)
{
    // The four calls touch separate layers, so their order does not matter.
    AudioVqeVoiceAiNrV2InitHandleConvList(state);
    AudioVqeVoiceAiNrV2InitHandleConvattentionList(state);
    AudioVqeVoiceAiNrV2InitHandleGruList(state);
    AudioVqeVoiceAiNrV2InitHandleConvTransposeList(state);
}

void AudioVqeVoiceAiNrV2InitHandleConvList(AiNrV2State* state)
{
    for (int index = 0; index < kDepth; ++index) {
        // Stride 2 takes the heights through 513, 257, 129, 65, 33 and 17, and without padding in
        // time three frames become one.
        set_geometry(state->conv[kEncoderConv + index], encoder_shape(index), 2, 0);
    }
}

void AudioVqeVoiceAiNrV2InitHandleConvattentionList(AiNrV2State* state)
{
    // Stride 1 keeps all 17 rows, so the result can be multiplied with the core value by value.
    set_geometry(state->conv[kAttentionConv], kAttentionShape, 1, 0);
    set_geometry(state->conv[kAttentionConv + 1], kAttentionShape, 1, 0);
}

void AudioVqeVoiceAiNrV2InitHandleGruList(AiNrV2State* state)
{
    for (const int index : {kInterGru0, kInterGru1, kIntraForward, kIntraBackward}) {
        AiNrV2GruLayer& gru = state->gru[index];
        gru.inputSize = gru_shape(index).input;
        gru.hiddenSize = gru_shape(index).hidden;
        // Clears as many values as the layer uses. Calling this on a running state makes the GRUs
        // along time forget the past, while the histories of the convolutions stay.
        std::fill_n(gru.hiddenA, gru.hiddenSize, 0.0f);
        std::fill_n(gru.hiddenB, gru.hiddenSize, 0.0f);
    }
}

void AudioVqeVoiceAiNrV2InitHandleConvTransposeList(AiNrV2State* state)
{
    // Three frames in would be five out; the padding leaves the one that all three reach.
    for (int index = 0; index < kDepth; ++index) {
        // Each decoder takes h rows to 2h - 1, so 17 becomes 33 and the last one returns to 513.
        set_geometry(state->conv[kDecoderConv + index], decoder_shape(index), 2, kFrames - 1);
    }
}

// ---- For hosts: nothing in the library calls these ----

const std::array<uint16_t, 12> AI_NR_V2_NETWOPK_PARAMS_INCHANNEL = {2, 4, 4, 8, 8, 204, 204, 12, 8, 8, 4, 4};
// Between the encoders and the GRUs the 12 channels of 17 rows count as 204 flat values; behind
// the GRUs they are 12 channels again.
const std::array<uint16_t, 12> AI_NR_V2_NETWOPK_PARAMS_OUTCHANNEL = {4, 4, 8, 8, 12, 204, 204, 8, 8, 4, 4, 2};
const std::array<uint16_t, 12> AI_NR_V2_NETWOPK_PARAMS_ACTIVATION = {2, 2, 2, 2, 2, 0, 0, 2, 2, 2, 2, 2};
const std::array<uint16_t, 5> AI_NR_V2_NETWOPK_PARAMS_KSIZE_H = {3, 3, 3, 3, 3};
const std::array<uint16_t, 5> AI_NR_V2_NETWOPK_PARAMS_KSIZE_W = {3, 3, 3, 3, 3};
const std::array<uint16_t, 5> AI_NR_V2_NETWOPK_PARAMS_STRIDE_H = {2, 2, 2, 2, 2};
const std::array<uint16_t, 5> AI_NR_V2_NETWOPK_PARAMS_STRIDE_W = {1, 1, 1, 1, 1};
const std::array<uint16_t, 5> AI_NR_V2_NETWOPK_PARAMS_PAD_H = {1, 1, 1, 1, 1};
const std::array<uint16_t, 5> AI_NR_V2_NETWOPK_PARAMS_DILATION_H = {1, 1, 1, 1, 1};
const std::array<uint16_t, 5> AI_NR_V2_NETWOPK_PARAMS_HEIGHT = {513, 257, 129, 65, 33};
const std::array<uint16_t, 5> AI_NR_V2_NETWOPK_PARAMS_WIDTH = {3, 3, 3, 3, 3};
const std::array<uint16_t, 5> TRAN_NETWOPK_PARAMS_HEIGHT = {17, 33, 65, 129, 257};
const std::array<uint16_t, 2> AI_NR_V2_NETWOPK_PARAMS_NORM_NCHANNEL = {8, 8};
const std::array<uint16_t, 2> AI_NR_V2_NETWOPK_PARAMS_NORM_NFRAME = {50, 25};

void AudioVqeVoiceAiNrV2InitEncoders_0(AiNrV2State* state, const float** cursor)
{
    // Leaves the cursor 72 + 4 + 4·4 = 92 floats further on. The functions of this family start
    // wherever the cursor stands, so they must be called in file order.
    encoder_tensors(*state, 0, from(cursor));
}

void AudioVqeVoiceAiNrV2InitEncoder_1(AiNrV2State* state, const float** cursor)
{
    encoder_tensors(*state, 1, from(cursor));
}

void AudioVqeVoiceAiNrV2InitEncoder_2(AiNrV2State* state, const float** cursor)
{
    encoder_tensors(*state, 2, from(cursor));
}

void AudioVqeVoiceAiNrV2InitEncoder_3(AiNrV2State* state, const float** cursor)
{
    encoder_tensors(*state, 3, from(cursor));
}

void AudioVqeVoiceAiNrV2InitEncoder_4(AiNrV2State* state, const float** cursor)
{
    encoder_tensors(*state, 4, from(cursor));
}

void AudioVqeVoiceAiNrV2InitDecoder_0(AiNrV2State* state, const float** cursor)
{
    decoder_tensors(*state, 0, from(cursor));
}

void AudioVqeVoiceAiNrV2InitDecoder_1(AiNrV2State* state, const float** cursor)
{
    decoder_tensors(*state, 1, from(cursor));
}

void AudioVqeVoiceAiNrV2InitDecoder_2(AiNrV2State* state, const float** cursor)
{
    decoder_tensors(*state, 2, from(cursor));
}

void AudioVqeVoiceAiNrV2InitDecoder_3(AiNrV2State* state, const float** cursor)
{
    decoder_tensors(*state, 3, from(cursor));
}

void AudioVqeVoiceAiNrV2InitDecoder_4(AiNrV2State* state, const float** cursor)
{
    // Moves the cursor by 72 weights and 2 biases only, as this layer has no normalisation.
    decoder_tensors(*state, 4, from(cursor));
}

void AudioVqeVoiceAiNrV2InitGru_0(AiNrV2State* state, const float** cursor)
{
    // Maps two GRUs, 2·(2·204·204 + 2·204) = 167280 floats. Their gates are not set until
    // AudioVqeVoiceAiNrV2InitGru_1.
    candidate_tensors(*state, kInterGru0, from(cursor));
}

void AudioVqeVoiceAiNrV2InitAttention_conv1(AiNrV2State* state, const float** cursor)
{
    attention_tensors(*state, 0, from(cursor));
}

void AudioVqeVoiceAiNrV2InitAttention_conv2(AiNrV2State* state, const float** cursor)
{
    attention_tensors(*state, 1, from(cursor));
}

void AudioVqeVoiceAiNrV2InitIntraGru_0(AiNrV2State* state, const float** cursor)
{
    // Covers the upward and the downward GRU, 2·(72 + 36 + 12) = 240 floats.
    candidate_tensors(*state, kIntraForward, from(cursor));
}

void AudioVqeVoiceAiNrV2InitFC(AiNrV2State* state, const float** cursor)
{
    fc_tensor(*state, from(cursor));
}

void AudioVqeVoiceAiNrV2InitGru_1(AiNrV2State* state, const float** cursor)
{
    gate_tensors(*state, kInterGru0, from(cursor));
}

void AudioVqeVoiceAiNrV2InitIntraGru_1(AiNrV2State* state, const float** cursor)
{
    gate_tensors(*state, kIntraForward, from(cursor));
}

}  // extern "C"
