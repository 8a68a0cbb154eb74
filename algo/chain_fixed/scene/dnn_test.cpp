// The engine on small hand-made models, against the same in floating point.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "algo/chain_fixed/scene/model.h"
#include "algo/common/test_signals.h"

namespace {

using testing::ElementsAre;
using Values = std::vector<int32_t>;

// Keeps one state and one scratch area over all its runs, so an LSTM remembers from run to run.
// `code` is that of the latest run, and q is always 15.
struct Engine {
    Engine() { AudioDnnInit(&state); }

    Values run(const AudioDnnModel& model, const Values& in, int32_t outputs)
    {
        Values out(static_cast<size_t>(outputs));
        code = zelvo_dnn_forward(&state, &model, in.data(), 15, static_cast<int32_t>(in.size()), out.data(), outputs,
                                 scratch.data());
        return out;
    }

    AudioDnnState state;
    Values scratch = Values(kDnnScratchWords);
    int32_t code = kAudioDnnOk;
};

TEST(DnnEngine, Activations)
{
    const auto activated = [](int32_t code, int32_t q, Values x) {
        zelvo_dnn_activation(x.data(), code, q, static_cast<int32_t>(x.size()), x.data());
        return x;
    };
    for (int32_t x = -12 * 32768; x <= 12 * 32768; x += 4321) {
        EXPECT_NEAR(zelvo_dnn_sigmoid(x, 15), 32768 / (1 + std::exp(-x / 32768.0)), 2);
        // The same x in Q12: 32768 >> 3 = 4096. Dividing by 65536 includes the halving in tanh(x /
        // 2).
        EXPECT_NEAR(zelvo_dnn_tanh(x >> 3, 12), 4096 * std::tanh(x / 65536.0), 2);
    }
    EXPECT_THAT(activated(kDnnSigmoid, 15, {INT32_MIN, INT32_MAX}), ElementsAre(0, 32767));
    EXPECT_THAT(activated(kDnnHalfTanh, 15, {INT32_MIN, INT32_MAX}), ElementsAre(-32768, 32766));
    // 81920 is 2.5 in Q15, where 0.2 x + 0.5 reaches 1. The fixed-point result is still 32766
    // there and gets to 32768 only a little later.
    EXPECT_THAT(activated(kDnnHardSigmoid, 15, {-90000, 0, 81920, 81928}), ElementsAre(0, 16384, 32766, 32768));
    EXPECT_THAT(activated(kDnnRelu, 15, {-5, 7}), ElementsAre(0, 7));
    EXPECT_THAT(activated(7, 15, {-5, 7}), ElementsAre(-5, 7));
}

TEST(DnnEngine, BiasesAreAlignedInto32Bits)
{
    AudioDnnDenseLayer layer = dense_3;
    // Without inputs the sums are zero and the null input isn't read, so only the biases and the
    // activation shape the result. Going from Q12 to Q15 shifts a bias by 3, which may take it
    // beyond 16 bits.
    layer.inputs = 0;
    Values out(kDnnClasses);
    zelvo_dnn_dense_forward(&layer, nullptr, 15, 12, out.data());
    EXPECT_THAT(out, ElementsAre(5417, 8622, 7795, 8458, 5119, 7961, 11176, 11158, 9334, 6695, 9015));
}

TEST(DnnEngine, ConvolutionFeedsDense)
{
    // Two channels of 3 x 4; two filters of 2 x 2, at every row and every second column.
    Values in(24);
    for (size_t i = 0; i < in.size(); ++i) {
        in[i] = 100 * static_cast<int32_t>(i);
    }
    constexpr int16_t kKernels[] = {16384, 0, 0, 0, 0, 0, 0, 8192, 0, -16384, 0, 0, 0, 0, 0, 0};
    constexpr int16_t kBias[] = {1, 200};
    const AudioDnnConvLayer conv = {kDnnConvolution, kDnnRelu, 3, 4, 2, 1, 2, 2, 2, 2, 2, 2, kKernels, kBias};
    Engine engine;
    // The first value is 0.5 * in[0] + 0.25 * in[17] + 1 = 0 + 425 + 1. In the second filter, -0.5
    // * in[5] + 200 = -50 becomes 0 through the ReLU.
    EXPECT_THAT(engine.run({1, {&conv}}, in, 8), ElementsAre(426, 576, 726, 876, 150, 50, 0, 0));

    constexpr int16_t kWeights[] = {4096, 0, 0, 0, -8192, 0, 0, 0, 0, 0, 0, 2048, 0, 0, 0, 0};
    const AudioDnnDenseLayer dense = {kDnnDense, kDnnLinear, 8, 2, kWeights, kBias};
    // Here 4096 is one, so the first output is 426 - 2 * 150. The same biases are now in Q12 and
    // count eightfold in Q15: 1 gives 8 and 200 gives 1600.
    EXPECT_THAT(engine.run({2, {&conv, &dense}}, in, 2), ElementsAre(426 - 300 + 8, 438 + 1600));
    // With no layers the first two inputs come straight back.
    EXPECT_THAT(engine.run({0, {}}, in, 2), ElementsAre(0, 100));
    EXPECT_EQ(engine.code, kAudioDnnOk);
}

TEST(DnnEngine, LstmRemembers)
{
    constexpr int kInputs = 3;
    constexpr int kUnits = 2;
    signals::Random random(1);
    const auto table = [&](size_t size) {
        std::vector<int16_t> weights(size);
        std::ranges::generate(weights, [&] { return static_cast<int16_t>(random.between(-12000, 12000)); });
        return weights;
    };
    const auto w = table(4 * kUnits * kInputs), u = table(4 * kUnits * kUnits), b = table(4 * kUnits);
    // `kDnnHalfTanh` and `kDnnHardSigmoid` are what the reference below computes, with its tanh(x
    // / 2) and its clamped 0.2 x + 0.5.
    const AudioDnnLstmLayer lstm = {kDnnLstm, kDnnHalfTanh, kDnnHardSigmoid, kInputs, kUnits, &w[0], &u[0], &b[0]};

    Engine engine;
    std::array<double, kUnits> cell{}, output{};
    for (int step = 0; step < 10; ++step) {
        Values in(kInputs);
        std::ranges::generate(in, [&] { return static_cast<int32_t>(random.between(-50000, 50000)); });
        const Values out = engine.run({1, {&lstm}}, in, kUnits);
        // A copy, because `output` changes unit by unit while every unit must see the last step's
        // values.
        const std::array last = output;
        for (int unit = 0; unit < kUnits; ++unit) {
            const auto z = [&](int gate) {
                const int row = gate * kUnits + unit;
                double sum = b[row];
                for (int k = 0; k < kInputs; ++k) {
                    sum += w[row * kInputs + k] * (in[k] / 32768.0);
                }
                // The sum is in the weights' Q13, so one division by 8192 brings bias and both
                // products to real numbers.
                return (sum + u[row * kUnits] * last[0] + u[row * kUnits + 1] * last[1]) / 8192;
            };
            const auto gate = [&](int which) { return std::clamp(0.2 * z(which) + 0.5, 0.0, 1.0); };
            // Gates 0 to 3 are input, forget, candidate and output, as in the weight tables. The
            // cell carries over between steps, so an error in the engine's memory would show in
            // later ones.
            cell[unit] = gate(1) * cell[unit] + gate(0) * std::tanh(z(2) / 2);
            output[unit] = gate(3) * std::tanh(cell[unit] / 2);
            EXPECT_NEAR(out[unit], 32768 * output[unit], 10) << step;
        }
    }
}

TEST(DnnEngine, NoticesALayerThatIsTooLarge)
{
    // 512 outputs are one more than a buffer holds, so the last zero lands on the guard. Without
    // inputs the null weights are never read.
    const AudioDnnDenseLayer wide = {kDnnDense, kDnnLinear, 0, 512, nullptr, nullptr};
    Engine engine;
    // The layer itself reports no error, so the result is still copied out; the final look at the
    // guards gives the code.
    EXPECT_THAT(engine.run({1, {&wide}}, {5}, 1), ElementsAre(0));
    EXPECT_EQ(engine.code, kAudioDnnScratchOverrun);
}

}  // namespace
