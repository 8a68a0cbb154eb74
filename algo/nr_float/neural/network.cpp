// One frame's way through the network.
#include "algo/nr_float/neural/network.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "algo/nr_float/tanh4.h"

using namespace ainr;

namespace {

constexpr int kPositionRoom = kAiNrPositions + 3;  // in whole groups of four
// The largest user is encoder 1, whose 4·9 = 36 taps at 129 positions take 4644 floats.
constexpr int kLayerScratchFloats = 16962;         // more than any layer takes

// The working memory of one frame, laid over the caller's scratch. Nothing in it has to last until
// the next frame; what must last is in the state.
struct Work {
    // The network's input and output, 2·513 = 1026 floats, fit as well, since 4·257 = 1028.
    float values[kChannels[1] * kHeights[1]];  // the latest layer's output; none is larger
    float byPosition[kCoreHeight][kCoreChannels];
    float bothDirections[kCoreHeight][kCoreChannels];
    float magnitude[kPositionRoom];
    float layers[kLayerScratchFloats];
};
static_assert(sizeof(Work) <= kAiNrScratchFloats * sizeof(float));

// Time is the fastest axis, so moving all down by one float ages every position.
void remember(std::span<float> history, const float* values)
{
    std::shift_left(history.begin(), history.end(), 1);
    for (size_t i = 0; i < history.size() / kFrames; ++i) {
        // This must follow the shift, which leaves the next position's oldest value in each newest
        // slot: a0 a1 a2 b0 b1 b2 becomes a1 a2 b0 b1 b2 and a leftover.
        history[kFrames * i + kFrames - 1] = values[i];
    }
}

float newest(std::span<const float> history, size_t i)
{
    return history[kFrames * i + kFrames - 1];
}

std::array<std::span<float>, kDepth> encoder_histories(AiNrV2State& state)
{
    return {state.encoder0History, state.encoder1History, state.encoder2History, state.encoder3History,
            state.encoder4History};
}

std::array<std::span<float>, kDepth> decoder_histories(AiNrV2State& state)
{
    return {state.decoder0History, state.decoder1History, state.decoder2History, state.decoder3History,
            state.decoder4History};
}

void encode(AiNrV2State& state, Work& work)
{
    uint32_t layer = 0;
    for (const std::span<float> history : encoder_histories(state)) {
        // Saves the previous output as this layer's input before the layer overwrites work.values.
        // The decoders later read the same histories for their skip connections.
        remember(history, work.values);
        const AiNrV2Buffers buffers = {history.data(), work.values, work.layers};
        AudioVqeVoiceAiNrV2EncoderForward(&state, &buffers, layer, layer);
        ++layer;
    }
}

void recur_along_frequency(AiNrV2State& state, Work& work)
{
    AiNrV2GruLayer& upwards = state.gru[kIntraForward];
    AiNrV2GruLayer& downwards = state.gru[kIntraBackward];
    // The sequence here is the 17 positions of one frame, so both directions start from zero in
    // every frame.
    std::fill_n(upwards.hiddenA, kIntraHidden, 0.0f);
    std::fill_n(downwards.hiddenB, kIntraHidden, 0.0f);
    for (int c = 0; c < kCoreChannels; ++c) {
        for (int y = 0; y < kCoreHeight; ++y) {
            // Turns the map from channel first to position first, because a GRU step needs the 12
            // channels of one position side by side.
            work.byPosition[y][c] = work.values[c * kCoreHeight + y];
        }
    }
    for (int up = 0, down = kCoreHeight - 1; up < kCoreHeight; ++up, --down) {
        AudioVqeVoiceAiNrV2GruForwardA(&upwards, work.byPosition[up], work.bothDirections[up], work.layers);
        // The downward result goes to the second half of its own position's row: the first step
        // fills values 6 to 11 of row 16.
        AudioVqeVoiceAiNrV2GruForwardB(&downwards, work.byPosition[down], work.bothDirections[down] + kIntraHidden,
                                       work.layers);
    }
    // With the weights as the first factor, the result is by channel again.
    std::fill_n(work.values, kCoreSize, 0.0f);
    AudioVqeVoiceAiNrV2MatMul(state.intraFcWeights, kCoreChannels, work.bothDirections[0],
                              {work.values, kCoreChannels, kCoreHeight});
}

void recur_along_time(AiNrV2State& state, Work& work)
{
    // The hidden states are not cleared here, which carries memory from frame to frame. The second
    // GRU works on the output of the first, in place.
    AudioVqeVoiceAiNrV2GruForwardA(&state.gru[kInterGru0], work.values, work.values, work.layers);
    AudioVqeVoiceAiNrV2GruForwardB(&state.gru[kInterGru1], work.values, work.values, work.layers);
}

void weigh_by_attention(AiNrV2State& state, Work& work)
{
    uint32_t layer = 0;
    for (const std::span<float> history : {std::span(state.attention1History), std::span(state.attention2History)}) {
        remember(history, work.values);
        const AiNrV2Buffers buffers = {history.data(), work.values, work.layers};
        AudioVqeVoiceAiNrV2AttentionConvForward(&state, &buffers, layer, layer);
        ++layer;
    }
    for (size_t i = 0; i < kCoreSize; ++i) {
        // The convolutions have overwritten work.values, but their input, the output of the GRUs,
        // is still the newest frame of the first history. The attention result scales it value by
        // value.
        work.values[i] *= newest(state.attention1History, i);
    }
}

void decode(AiNrV2State& state, Work& work)
{
    const auto histories = decoder_histories(state);
    const auto encoded = encoder_histories(state);
    for (uint32_t layer = 0; layer < kDepth - 1; ++layer) {
        remember(histories[layer], work.values);
        AudioVqeVoiceAiNrV2DecoderForward(&state.conv[kDecoderConv + layer], histories[layer].data(), work.values,
                                          work.layers, &state, kDecoderNorm + layer);
        // The input of encoder 4 - layer is the output of the encoder before it, and its shape
        // matches this decoder's output: 8x33 for layer 0.
        const std::span<const float> skipped = encoded[kDepth - 1 - layer];
        for (size_t i = 0; i < skipped.size() / kFrames; ++i) {
            work.values[i] += newest(skipped, i);
        }
    }
    remember(histories.back(), work.values);
    // Called directly and not through DecoderForward, because the last decoder has neither
    // normalisation nor a skip connection.
    transposed_convolution(state.conv[kDecoderConv + kDepth - 1], histories.back().data(), work.values, work.layers);
    leaky_relu(work.values, 2 * kAiNrPositions);
}

// Each value keeps its phase, and its magnitude m becomes tanh m.
void bound_mask(Work& work, float* mask_re, float* mask_im)
{
    const float* const re = work.values;
    const float* const im = re + kAiNrPositions;
    // The factors replace the magnitudes in place, which works because each group is loaded before
    // it is stored.
    float* const factor = work.magnitude;
    for (int y = 0; y < kAiNrPositions; ++y) {
        work.magnitude[y] = std::sqrt(re[y] * re[y] + im[y] * im[y]);
    }
    // Fills the last group of four, which holds a single real position.
    std::fill(work.magnitude + kAiNrPositions, work.magnitude + kPositionRoom, 0.0f);
    for (int y = 0; y < kPositionRoom; y += 4) {
        const FloatX4 magnitude = load4(work.magnitude + y);
        // The factor is tanh m / m: m = 2 gives 0.964 / 2 = 0.482. A lane with m = 0 takes 0 in
        // place of 0 / 0, and the minimum keeps an approximated tanh from passing 1.
        store4(factor + y, select4(magnitude == 0.0f, splat4(0.0f), min4(splat4(1.0f), tanh4(magnitude)) / magnitude));
    }
    for (int y = 0; y < kAiNrPositions; ++y) {
        mask_re[y] = re[y] * factor[y];
        mask_im[y] = im[y] * factor[y];
    }
}

void average_magnitudes(const float* re, const float* im, float* magnitude)
{
    const auto power = [=](int y) { return re[y] * re[y] + im[y] * im[y]; };
    // Positions 2k and 2k + 1 share one magnitude; the last position has no partner and stands
    // alone below.
    for (int k = 0; k < kAiNrMagnitudes - 1; ++k) {
        const double sum = std::sqrt(double{power(2 * k)}) + std::sqrt(double{power(2 * k + 1)});
        magnitude[k] = std::min(static_cast<float>(0.5 * sum), 1.0f);  // rounding may pass 1
    }
    magnitude[kAiNrMagnitudes - 1] = std::min(std::sqrt(power(kAiNrPositions - 1)), 1.0f);
}

}  // namespace

extern "C" void AudioVqeVoiceAiNrV2Forward(AiNrV2State* state, const float* re, const float* im, float* mask_re,
                                           float* mask_im, float* mask_magnitude, float* scratch)
{
    // The caller's scratch must hold kAiNrScratchFloats floats, which the static_assert on Work
    // relies on.
    Work& work = *reinterpret_cast<Work*>(scratch);
    // Real and imaginary parts become the two input channels. `re` and `im` are not read after
    // this, so the masks may be written over them.
    std::copy_n(im, kAiNrPositions, std::copy_n(re, kAiNrPositions, work.values));
    // Each stage takes its input from work.values and leaves its result there, so the order of
    // these calls is the order of the network.
    encode(*state, work);
    recur_along_frequency(*state, work);
    recur_along_time(*state, work);
    weigh_by_attention(*state, work);
    decode(*state, work);
    bound_mask(work, mask_re, mask_im);
    average_magnitudes(mask_re, mask_im, mask_magnitude);
}
