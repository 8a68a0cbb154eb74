// The network of the neural noise reducer; sizes are channels x frequency positions.
//
//   re, im  2x513                                                   2x513  mask
//     encoder 0  4x257 ───────────────────────────────────► + decoder 4
//       encoder 1  4x129 ───────────────────────────────► + decoder 3
//         encoder 2  8x65 ────────────────────────────► + decoder 2
//           encoder 3  8x33 ────────────────────────► + decoder 1
//             encoder 4  12x17                      decoder 0
//               │                                     ▲
//               GRUs along frequency, FC ► 2 GRUs along time ─► x ◄─┐
//                                                    └► 2 attention convolutions
//
// Every convolution sees this frame and the two before. A feature map is
// [channel][height][width]: height is frequency, width is time, the oldest frame first.
#pragma once

#include <array>
#include <cstdint>

#include "algo/common/float/float.h"
#include "algo/nr_float/neural/neural_nr.h"

namespace ainr {

constexpr int kDepth = 5;   // encoders, and decoders
constexpr int kFrames = 3;  // that a convolution sees
constexpr int kKernel = 3;  // in both directions

// At the input of each encoder, and behind the last.
constexpr int kChannels[kDepth + 1] = {2, 4, 4, 8, 8, 12};
constexpr int kHeights[kDepth + 1] = {513, 257, 129, 65, 33, 17};
constexpr int kCoreChannels = kChannels[kDepth];
constexpr int kCoreHeight = kHeights[kDepth];
constexpr int kCoreSize = kCoreChannels * kCoreHeight;
constexpr int kIntraHidden = kCoreChannels / 2;  // for each direction

constexpr int history_floats(int level)
{
    return kChannels[level] * kHeights[level] * kFrames;
}

// The first of each kind in the state's lists.
enum ConvIndex { kEncoderConv = 0, kAttentionConv = 5, kDecoderConv = 7 };
enum NormIndex { kEncoderNorm = 0, kDecoderNorm = 5, kAttentionNorm = 10 };  // the last decoder has none
enum GruIndex { kInterGru0, kInterGru1, kIntraForward, kIntraBackward };

}  // namespace ainr

// A convolution, or in a decoder a transposed one.
struct AiNrV2ConvLayer {
    const float* weights;  // [out][in][row][column]; transposed: [out][row][column][in]
    const float* bias;
    int16_t inChannels;
    int16_t outChannels;
    int16_t dilationH;
    int16_t dilationW;
    int16_t kernelW;
    int16_t kernelH;
    int16_t strideH;
    int16_t strideW;
    int16_t padH;  // to each side
    int16_t padW;
    int16_t height;  // of the input
    int16_t width;
    int16_t activation;  // always 2, the leaky ReLU
};

// Matrices have one row for each unit.
struct AiNrV2GruLayer {
    int32_t inputSize;
    int32_t hiddenSize;        // at most inputSize
    const float* gateWeights;  // reset gate, then update gate; in a row the input, then the hidden state
    const float* gateBias;
    const float* candInWeights;
    const float* candInBias;
    const float* candHidWeights;
    const float* candHidBias;
    float hiddenA[408];  // of GruForwardA
    float hiddenB[408];  // of GruForwardB
};

// Batch normalisation; one value of each for each channel.
struct AiNrV2NormLayer {
    const float* scale;
    const float* shift;
    const float* mean;
    const float* variance;
};

struct AiNrV2State {
    AiNrV2ConvLayer conv[12];
    AiNrV2GruLayer gru[4];
    AiNrV2NormLayer norm[12];
    const float* intraFcWeights;  // [out][in]; null until there are weights

    // The last three inputs of each convolution.
    float encoder0History[ainr::history_floats(0)];
    float encoder1History[ainr::history_floats(1)];
    float encoder2History[ainr::history_floats(2)];
    float encoder3History[ainr::history_floats(3)];
    float encoder4History[ainr::history_floats(4)];
    float attention2History[ainr::history_floats(5)];
    float decoder0History[ainr::history_floats(5)];
    float decoder1History[ainr::history_floats(4)];
    float decoder2History[ainr::history_floats(3)];
    float decoder3History[ainr::history_floats(2)];
    float decoder4History[ainr::history_floats(1)];
    float attention1History[ainr::history_floats(5)];
    uint8_t reserved[176];
};
static_assert(sizeof(AiNrV2State) == 89952);

struct AiNrV2Buffers {
    const float* input;
    float* output;
    float* scratch;
};

// Where a matrix product goes: `rows` rows of `columns` values.
struct AiNrV2Product {
    float* data;
    int16_t rows;
    int16_t columns;
};

namespace ainr {

void map_weights(AiNrV2State& state, const float* weights);
// A transposed convolution with its bias.
void transposed_convolution(const AiNrV2ConvLayer& layer, const float* input, float* output, float* scratch);
void leaky_relu(float* values, int count);

}  // namespace ainr

extern "C" {

// ---- One frame (network.cpp); arguments as those of Apply ----

TALKWELL_API void AudioVqeVoiceAiNrV2Forward(AiNrV2State* state, const float* re, const float* im, float* mask_re,
                                             float* mask_im, float* mask_magnitude, float* scratch);

// ---- The layers (layers.cpp) ----

// Z += X Yᵀ; the rows of X and of Y have `length` values.
TALKWELL_API void AudioVqeVoiceAiNrV2MatMul(const float* x, int32_t length, const float* y, AiNrV2Product z);
// With the bias. Scratch: one float for each weight of an output channel and each output position.
TALKWELL_API void AudioVqeVoiceAiNrV2Conv2d(const AiNrV2ConvLayer* layer, const float* input, float* output,
                                            float* scratch);
// Adds up the output of a transposed convolution from [out][row][column][height][width].
TALKWELL_API void AudioVqeVoiceAiNrV2Col2Im(const float* columns, const AiNrV2ConvLayer* layer, float* output);
// These three go on to normalise and rectify. The indexes of the first two count within their kind.
TALKWELL_API void AudioVqeVoiceAiNrV2EncoderForward(AiNrV2State* state, const AiNrV2Buffers* buffers, uint32_t layer,
                                                    uint32_t norm);
TALKWELL_API void AudioVqeVoiceAiNrV2AttentionConvForward(AiNrV2State* state, const AiNrV2Buffers* buffers,
                                                          uint32_t layer, uint32_t norm);
TALKWELL_API void AudioVqeVoiceAiNrV2DecoderForward(const AiNrV2ConvLayer* layer, const float* input, float* output,
                                                    float* scratch, AiNrV2State* state, uint32_t norm);
// One step; `out` may be `x`. Scratch: inputSize + 5 hiddenSize floats.
TALKWELL_API void AudioVqeVoiceAiNrV2GruForwardA(AiNrV2GruLayer* gru, const float* x, float* out, float* scratch);
TALKWELL_API void AudioVqeVoiceAiNrV2GruForwardB(AiNrV2GruLayer* gru, const float* x, float* out, float* scratch);

// ---- Geometry (layout.cpp) ----

TALKWELL_API void AudioVqeVoiceAiNrV2InitHandleNetList(AiNrV2State* state);  // the four below
TALKWELL_API void AudioVqeVoiceAiNrV2InitHandleConvList(AiNrV2State* state);
TALKWELL_API void AudioVqeVoiceAiNrV2InitHandleConvattentionList(AiNrV2State* state);
TALKWELL_API void AudioVqeVoiceAiNrV2InitHandleGruList(AiNrV2State* state);  // clears the hidden states too
TALKWELL_API void AudioVqeVoiceAiNrV2InitHandleConvTransposeList(AiNrV2State* state);

// ---- For hosts: nothing in the library calls these ----

TALKWELL_API FloatX4 AudioVqeVoiceAiNrV2TanhNeon(FloatX4 x);
TALKWELL_API FloatX4 AudioVqeVoiceAiNrV2SigmoidNeon(FloatX4 x);

// The weight file holds little-endian floats without a header, in the order of these
// functions. Each points its layers at the cursor and moves the cursor past them;
// ainr::map_weights does the same for all layers at once.
using AiNrV2Mapper = void(AiNrV2State* state, const float** cursor);
// Weights, bias, scale, shift, mean, variance
TALKWELL_API AiNrV2Mapper AudioVqeVoiceAiNrV2InitEncoders_0, AudioVqeVoiceAiNrV2InitEncoder_1,
    AudioVqeVoiceAiNrV2InitEncoder_2, AudioVqeVoiceAiNrV2InitEncoder_3, AudioVqeVoiceAiNrV2InitEncoder_4,
    AudioVqeVoiceAiNrV2InitDecoder_0, AudioVqeVoiceAiNrV2InitDecoder_1, AudioVqeVoiceAiNrV2InitDecoder_2,
    AudioVqeVoiceAiNrV2InitDecoder_3;
// Weights, bias
TALKWELL_API AiNrV2Mapper AudioVqeVoiceAiNrV2InitDecoder_4;
// The candidates of both GRUs along time: input weights, hidden weights, input bias, hidden bias
TALKWELL_API AiNrV2Mapper AudioVqeVoiceAiNrV2InitGru_0;
// As an encoder
TALKWELL_API AiNrV2Mapper AudioVqeVoiceAiNrV2InitAttention_conv1, AudioVqeVoiceAiNrV2InitAttention_conv2;
// The candidates of both GRUs along frequency, then the FC's weights
TALKWELL_API AiNrV2Mapper AudioVqeVoiceAiNrV2InitIntraGru_0, AudioVqeVoiceAiNrV2InitFC;
// The gates along time, then those along frequency: weights, bias
TALKWELL_API AiNrV2Mapper AudioVqeVoiceAiNrV2InitGru_1, AudioVqeVoiceAiNrV2InitIntraGru_1;

// The geometry for tools; the network itself reads its state.
extern TALKWELL_API const std::array<uint32_t, 93> AI_NR_V2_PARAMBIN;  // floats of each tensor of the file
// Encoders, GRUs along time, decoders
extern TALKWELL_API const std::array<uint16_t, 12> AI_NR_V2_NETWOPK_PARAMS_INCHANNEL,
    AI_NR_V2_NETWOPK_PARAMS_OUTCHANNEL, AI_NR_V2_NETWOPK_PARAMS_ACTIVATION;
// Encoders; the last is the decoders' input height
extern TALKWELL_API const std::array<uint16_t, 5> AI_NR_V2_NETWOPK_PARAMS_KSIZE_H, AI_NR_V2_NETWOPK_PARAMS_KSIZE_W,
    AI_NR_V2_NETWOPK_PARAMS_STRIDE_H, AI_NR_V2_NETWOPK_PARAMS_STRIDE_W, AI_NR_V2_NETWOPK_PARAMS_PAD_H,
    AI_NR_V2_NETWOPK_PARAMS_DILATION_H, AI_NR_V2_NETWOPK_PARAMS_HEIGHT, AI_NR_V2_NETWOPK_PARAMS_WIDTH,
    TRAN_NETWOPK_PARAMS_HEIGHT;
extern TALKWELL_API const std::array<uint16_t, 2> AI_NR_V2_NETWOPK_PARAMS_NORM_NCHANNEL,
    AI_NR_V2_NETWOPK_PARAMS_NORM_NFRAME;

}  // extern "C"
