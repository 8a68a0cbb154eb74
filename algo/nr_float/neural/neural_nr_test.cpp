/*
 * Checks the reducer against a second, slower implementation of the same network and against cases
 * whose result is known beforehand. Reducer owns the memory, weights and outputs of one instance
 * and calls the C interface; Model computes the raw network output in double precision from the
 * same weights. Both carry history from frame to frame, so they must be given the same frames in
 * the same order. The remaining tests cover extreme levels, error codes, the mapping of the
 * weights, the activations and the use of the mask.
 */
#include "algo/nr_float/neural/neural_nr.h"

#include <gtest/gtest.h>

#include <complex>
#include <deque>
#include <numeric>

#include "algo/common/test_tools.h"
#include "algo/float_frame/test_frames.h"
#include "algo/nr_float/neural/network.h"
#include "algo/nr_float/neural/test_weights.h"
#include "phone/weights.h"

namespace {

using namespace float_test;
using Floats = std::vector<float>;

// The state keeps pointers into `weights`, so the vector must be neither resized nor replaced
// after construction. Changing a value in it takes effect at the next apply.
struct Reducer {
    explicit Reducer(Floats all_weights) : weights(std::move(all_weights))
    {
        EXPECT_EQ(AudioVqeVoiceAiNrV2Init(state), 0);
        // An empty vector leaves the state without weights, which is how the tests reach that path
        // of Apply.
        if (!weights.empty()) {
            EXPECT_EQ(AudioVqeVoiceAiNrV2SetParam(state, weights.data()), 0);
        }
    }

    // The real parts, then the imaginary ones.
    int32_t apply(const Floats& input)
    {
        return AudioVqeVoiceAiNrV2Apply(state, input.data(), input.data() + kAiNrPositions, re.data(), im.data(),
                                        magnitude.data(), scratch.as<float>());
    }

    Floats weights;
    Block memory = Block::state(sizeof(AiNrV2State));
    Block scratch = Block::scratch(kAiNrScratchFloats * sizeof(float));
    // Initialized from `memory`, which therefore has to be declared before it.
    AiNrV2State* state = memory.as<AiNrV2State>();
    // Starting from NaN, a value that apply fails to write can't pass a comparison.
    Floats re = Floats(kAiNrPositions, NAN), im = re, magnitude = Floats(kAiNrMagnitudes, NAN);
};

// The network once more, in plain loops and double precision, from the file's byte offsets.
class Model {
public:
    using Map = std::vector<double>;  // [channel][height]

    explicit Model(const Floats& weights) : weights_(weights) {}

    // Byte offsets of each layer's first weight. Encoder 0 has 2 * 4 * 9 taps and 5 * 4 values for
    // bias and normalization: 92 floats or 368 bytes, where encoder 1 begins.
    static constexpr int kEncoders[] = {0, 368, 1024, 2336, 4800};
    static constexpr int kDecoders[] = {8496, 12112, 14576, 15808, 16464};
    static constexpr int kAttention[] = {685880, 691304};

    // Five encoders shrink the height from 513 over 257, 129, 65 and 33 to 17 while the channels
    // grow from 2 to 12. The recurrent layers see the 12 * 17 = 204 values as one vector, and the
    // decoders go back the same way to 2 * 513.
    Map step(Map x)
    {
        constexpr int kChannels[] = {2, 4, 4, 8, 8, 12};
        Map skips[5];
        for (int i = 0; i < 5; ++i) {
            skips[i] = x = convolve(i, kEncoders[i], kChannels[i], kChannels[i + 1], kHalve, x);
        }
        x = gru(351320, 1365752, gru(16760, 698264, along_frequency(x), hidden_[0]), hidden_[1]);
        const Map gate = convolve(6, kAttention[1], 12, 12, kKeep, convolve(5, kAttention[0], 12, 12, kKeep, x));
        for (int i = 0; i < 5; ++i) {
            for (size_t k = 0; k < x.size(); ++k) {
                // The first decoder's input is scaled by the gate. Each later one adds the encoder
                // output of equal shape: at i = 1 that is skips[3], with 8 channels of 33.
                x[k] = i == 0 ? x[k] * gate[k] : x[k] + skips[4 - i][k];
            }
            x = convolve(7 + i, kDecoders[i], kChannels[5 - i], kChannels[4 - i], kDouble, x);
        }
        return x;
    }

private:
    enum Heights { kHalve, kKeep, kDouble };

    const float* at(int offset_bytes) const { return weights_.data() + offset_bytes / 4; }

    // Convolves 3 heights by 3 frames, the current one and the two before it, then normalizes and
    // applies a leaky rectifier. Each layer needs its own history, so a layer number must not be
    // used twice in a step.
    Map convolve(int layer, int offset, int ins, int outs, Heights heights, const Map& input)
    {
        std::deque<Map>& frames = history_[layer];
        // Adds three silent frames on the first call and does nothing later, since the deque is
        // back at three after each call.
        frames.resize(3, Map(input.size()));
        frames.pop_front();
        frames.push_back(input);
        const int height = static_cast<int>(input.size()) / ins;
        const int out_height = heights == kHalve ? height / 2 + 1 : heights == kKeep ? height : 2 * height - 1;
        const float* const w = at(offset);
        Map out;
        for (int o = 0; o < outs; ++o) {
            const float* const own = w + ins * outs * 9 + o;  // bias, scale, shift, mean, variance
            for (int y = 0; y < out_height; ++y) {
                double sum = own[0];
                for (int tap = 0; tap < 9 * ins; ++tap) {
                    const int i = tap / 9, row = tap / 3 % 3, column = tap % 3;
                    // When doubling, `from` counts in output heights, and only even ones have an
                    // input. For y = 1, rows 0 and 2 give 2 and 0, so input heights 1 and 0; row 1
                    // gives 1 and is skipped. So is -1, whose remainder is -1.
                    const int from = (heights == kHalve ? 2 * y : y) + (heights == kDouble ? 1 - row : row - 1);
                    if (heights != kDouble && from >= 0 && from < height) {
                        sum += w[o * ins * 9 + tap] * frames[column][i * height + from];
                    } else if (heights == kDouble && from % 2 == 0 && from / 2 < height) {
                        // A transposed layer stores its taps with the input channel innermost, and
                        // its column 0 belongs to the newest frame instead of the oldest.
                        sum += w[(o * 9 + tap % 9) * ins + i] * frames[2 - column][i * height + from / 2];
                    }
                }
                // Layer 11, the last decoder, has only biases. What follows them in the file is
                // already the first recurrent layer, at 16752 + 2 * 4 = 16760.
                if (layer != 11) {
                    sum = own[outs] * (sum - own[3 * outs]) / std::sqrt(own[4 * outs] + 1e-5) + own[2 * outs];
                }
                out.push_back(std::max(sum, 0.01 * sum));
            }
        }
        return out;
    }

    static double dot(const float* row, const Map& x) { return std::inner_product(x.begin(), x.end(), row, 0.0); }

    // The candidate's weights come as one matrix for the input, one for the hidden state, then a
    // bias for each. The gates' rows join input and hidden weights: first `units` reset rows, then
    // as many update rows, then the biases.
    Map gru(int candidate_offset, int gate_offset, const Map& x, Map& h) const
    {
        const size_t ins = x.size(), units = h.size(), both = ins + units;
        const float* const candidate = at(candidate_offset);
        const float* const gates = at(gate_offset);
        const auto gate = [&](size_t row) {
            const double sum = dot(gates + row * both, x) + dot(gates + row * both + ins, h);
            return 1 / (1 + std::exp(-sum - gates[2 * units * both + row]));
        };
        Map next;
        for (size_t u = 0; u < units; ++u) {
            const float* const bias = candidate + units * both + u;
            const double from_hidden = dot(candidate + units * ins + u * units, h) + bias[units];
            // The reset gate scales the product with the hidden state, its bias included, and not
            // the hidden state itself.
            const double n = std::tanh(dot(candidate + u * ins, x) + bias[0] + gate(u) * from_hidden);
            // An update gate of 1 keeps the old value. Results gather in `next` because every unit
            // must still read the old h.
            next.push_back(std::lerp(n, h[u], gate(units + u)));
        }
        return h = next;
    }

    // Runs two small recurrent layers over the 17 heights, one upwards and one downwards. Their
    // states start at zero in each frame, so nothing is carried over in time here.
    Map along_frequency(const Map& x) const
    {
        Map out(204), up(6), down(6);
        const auto add = [&](int y, int candidate, int gates, Map& h, int first_input) {
            Map column;
            for (int c = 0; c < 12; ++c) {
                column.push_back(x[c * 17 + y]);
            }
            gru(candidate, gates, column, h);
            for (int c = 0; c < 12; ++c) {
                // The output matrix has 12 inputs, 0 to 5 for the upward state and 6 to 11 for the
                // downward one. Adding their shares separately gives the full product.
                out[c * 17 + y] += dot(at(697688) + c * 12 + first_input, h);
            }
        };
        for (int y = 0; y < 17; ++y) {
            add(y, 696728, 2033240, up, 0);
            add(16 - y, 697208, 2034152, down, 6);
        }
        return out;
    }

    // A reference, so the vector has to outlive the model.
    const Floats& weights_;
    std::deque<Map> history_[12];
    Map hidden_[2] = {Map(204), Map(204)};
};

TEST(NeuralNr, ComputesItsNetworkWithTheSameBitsEverywhere)
{
    Reducer reducer(random_noise_reduction_weights());
    Model model(reducer.weights);
    Crc32 checksum;
    for (uint32_t frame = 0; frame < 6; ++frame) {
        const Floats input = random_floats(2 * kAiNrPositions, frame, 2);
        ASSERT_EQ(reducer.apply(input), 0);
        const Model::Map raw = model.step({input.begin(), input.end()});
        std::vector<double> magnitudes;
        for (int y = 0; y < kAiNrPositions; ++y) {
            const std::complex<double> value(raw[y], raw[kAiNrPositions + y]);
            // The network's output keeps its angle while tanh squeezes its length below 1.
            magnitudes.push_back(std::tanh(std::abs(value)));
            const std::complex<double> mask = std::polar(magnitudes[y], std::arg(value));
            ASSERT_LT(std::abs(mask - std::complex<double>(reducer.re[y], reducer.im[y])), 1e-5) << frame << " " << y;
            // The tolerance above would let the last bits differ; the checksum of the real parts
            // doesn't.
            checksum.add(reducer.re[y]);
        }
        for (int k = 0; k < kAiNrMagnitudes; ++k) {
            // Entry 256 has only position 512, which the min pairs with itself.
            ASSERT_NEAR(reducer.magnitude[k], (magnitudes[2 * k] + magnitudes[std::min(2 * k + 1, 512)]) / 2, 1e-5);
        }
    }
    EXPECT_EQ(checksum.value(), 1216462986u);
}

TEST(NeuralNr, RecoversFromFullScale)
{
    Reducer reducer(random_noise_reduction_weights());
    // One instance takes all the frames, so a NaN caused by the loud ones would stay in its state
    // and fail the comparisons of the later frames.
    for (const double limit : {1e7, 1e7, 0.0, 1.0, 1.0, 1.0}) {
        reducer.apply(random_floats(2 * kAiNrPositions, 1, limit));
        EXPECT_TRUE(std::ranges::all_of(reducer.magnitude, [](float m) { return m > 0 && m <= 1; })) << limit;
    }
}

TEST(NeuralNr, GivesTheMaskOfItsLastBiasAndAMaskOfOneWithoutWeights)
{
    const Floats input = random_floats(2 * kAiNrPositions, 1, 30000);
    const auto expect_mask = [](const Reducer& reducer, float value) {
        for (int y = 0; y < kAiNrPositions; ++y) {
            ASSERT_NEAR(reducer.re[y], value, 2e-7);
            ASSERT_EQ(reducer.im[y], 0);
            ASSERT_NEAR(reducer.magnitude[y / 2], std::abs(value), 2e-7);
        }
    };
    Reducer reducer(example_phone::neutral_noise_reduction_weights());
    for (const auto& [bias, mask] : {std::pair{10.0f, 1.0f}, {-10.0f, -0.099668f}, {0.0f, 0.0f}}) {
        // The bias of the last decoder's real channel, after its 72 taps: 16464 + 72 * 4 = 16752.
        // The rectifier turns -10 into -0.1, and tanh(0.1) is 0.099668; the sign survives as the
        // angle.
        reducer.weights[16752 / 4] = bias;
        // A refused call must leave the earlier mapping in place, or the apply below would report
        // missing weights.
        EXPECT_EQ(AudioVqeVoiceAiNrV2SetParam(reducer.state, nullptr), kAiNrNoWeights);
        EXPECT_EQ(reducer.apply(input), 0);
        expect_mask(reducer, mask);
    }
    Reducer without({});
    EXPECT_EQ(without.apply(input), kAiNrNoWeights);
    expect_mask(without, 1);
    EXPECT_EQ(AudioVqeVoiceAiNrV2GetParam(without.state), 0);
    without.state = nullptr;
    EXPECT_EQ(AudioVqeVoiceAiNrV2GetParam(nullptr), kAiNrNoState);
    EXPECT_EQ(without.apply(input), kAiNrNoState);
}

TEST(NeuralNr, ItsMappersInTurnAreSetParam)
{
    Reducer whole{Floats(kAiNrWeightCount)};
    Reducer in_turn({});
    // Both states must point into the same vector, because the comparison at the end covers the
    // pointers themselves.
    const float* cursor = whole.weights.data();
    for (AiNrV2Mapper* const mapper :
         {AudioVqeVoiceAiNrV2InitEncoders_0, AudioVqeVoiceAiNrV2InitEncoder_1, AudioVqeVoiceAiNrV2InitEncoder_2,
          AudioVqeVoiceAiNrV2InitEncoder_3, AudioVqeVoiceAiNrV2InitEncoder_4, AudioVqeVoiceAiNrV2InitDecoder_0,
          AudioVqeVoiceAiNrV2InitDecoder_1, AudioVqeVoiceAiNrV2InitDecoder_2, AudioVqeVoiceAiNrV2InitDecoder_3,
          AudioVqeVoiceAiNrV2InitDecoder_4, AudioVqeVoiceAiNrV2InitGru_0, AudioVqeVoiceAiNrV2InitAttention_conv1,
          AudioVqeVoiceAiNrV2InitAttention_conv2, AudioVqeVoiceAiNrV2InitIntraGru_0, AudioVqeVoiceAiNrV2InitFC,
          AudioVqeVoiceAiNrV2InitGru_1, AudioVqeVoiceAiNrV2InitIntraGru_1}) {
        mapper(in_turn.state, &cursor);
    }
    EXPECT_EQ(cursor, whole.weights.data() + kAiNrWeightCount);
    EXPECT_EQ(std::memcmp(whole.state, in_turn.state, sizeof(AiNrV2State)), 0);
}

TEST(NeuralNr, ItsActivationsAgreeWithTheirFormulas)
{
    // Only the last lane differs from zero, so a result taken from another lane would show.
    EXPECT_NEAR(AudioVqeVoiceAiNrV2TanhNeon(FloatX4{0, 0, 0, -1})[3], std::tanh(-1.0), 1e-6);
    EXPECT_NEAR(AudioVqeVoiceAiNrV2SigmoidNeon(FloatX4{0, 0, 0, -1})[3], 1 / (1 + std::exp(1.0)), 1e-6);
}

TEST(NeuralNr, MultipliesEachBinByItsPositionsOfTheMask)
{
    for (const int fft : {512, 1024}) {
        // Built anew for each length, since GainApply averages the mask in place at 512.
        Floats re(kAiNrPositions), im(kAiNrPositions, 2);
        std::iota(re.begin(), re.end(), 0.0f);
        Spectrum spectrum(fft + 2, 1);
        VqeFreqData data = {};
        data.entries[kSetA][0] = spectrum.data();
        EXPECT_EQ(AudioVqeVoiceAiNrV2GainApply(fft, &data, re.data(), im.data()), 0);
        for (int k = 0; k <= fft / 2; ++k) {
            // With a spectrum of 1 + i and a mask of m + 2i, the product is (m - 2) + (m + 2)i. At
            // 512, bin 3 averages positions 6 and 7 to m = 6.5.
            const float mask = fft == 1024 ? k : k < 256 ? 2 * k + 0.5f : 512;
            ASSERT_EQ(spectrum[2 * k], mask - 2);
            ASSERT_EQ(spectrum[2 * k + 1], mask + 2);
        }
    }
}

}  // namespace
