/*
 * Checks the network, fed frame by frame, against a plain model of it, then tries the convolution
 * routines on small inputs. Network owns one state and sends whole frames through it in place, so
 * the delay lines carry over from frame to frame; convolve works out a layer over a complete
 * signal with silence before it. Comparisons with the model start at kFirstNetworkSample, because
 * the frames before it pass unchanged. One test uses the output as the canceller's reference
 * instead and measures the echo that is left.
 */
#include "algo/aec_car/neural_reference/neural_reference.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>

#include "algo/aec_car/neural_reference/convolution.h"
#include "algo/aec_car/neural_reference/network_state.h"
#include "algo/aec_car/test_car.h"
#include "algo/common/test_modules.h"

namespace {

using namespace signals;
using testing::ElementsAre;
using testing::FloatNear;

constexpr int kRate = 16000;
constexpr size_t kFirstNetworkSample = 5 * kNeuralReferenceFrame;

// A second run() would go on from the delay lines the first one left, although run() is const, so
// each comparison makes a new Network.
struct Network {
    Network() { AudioAecNNRefInit(state.get()); }

    Signal run(const Signal& far) const
    {
        std::vector<int16_t> samples = to_int16(far);
        std::vector<float> scratch(kNeuralReferenceScratchBytes / sizeof(float));
        // Whole frames only: a tail of fewer than 256 samples comes back as converted, without
        // passing the network.
        for (size_t at = 0; at + kNeuralReferenceFrame <= samples.size(); at += kNeuralReferenceFrame) {
            AudioAecNNRefApply(&samples[at], &samples[at], state.get(), scratch.data());
        }
        return {samples.begin(), samples.end()};
    }

    std::unique_ptr<AudioAecNNRefState> state{new AudioAecNNRefState};
};

// A whole signal of `ins` channels to `outs`, the plain way; before it lies silence.
Signal convolve(const Signal& in, int ins, const Signal& weights, int outs, int dilation, const Signal& biases = {},
                bool logistic = false)
{
    // Weights lie as [output][tap][input], so 125 of them between 5 and 5 channels make 5 taps.
    const int taps = static_cast<int>(weights.size()) / ins / outs;
    Signal out;
    for (int t = 0; t < static_cast<int>(in.size()) / ins; ++t) {
        for (int c = 0; c < outs; ++c) {
            double sum = biases.empty() ? 0 : biases[c];
            for (int i = 0; i < taps * ins; ++i) {
                // The oldest tap comes first and the last one falls on step t itself. With 5 taps
                // and a dilation of 3, tap 0 reads step t - 12.
                const int step = t - (taps - 1 - i / ins) * dilation;
                sum += step < 0 ? 0 : double{in[step * ins + i % ins]} * weights[c * taps * ins + i];
            }
            out.push_back(static_cast<float>(logistic ? 1 / (1 + std::exp(-sum)) : sum));
        }
    }
    return out;
}

TEST(NeuralReference, StandInsMakeAWireAndTheSecondSetALongerOne)
{
    const Signal far = random_floats(8 * 256, 1, 20000);
    const std::vector<int16_t> in = to_int16(far);
    for (const auto& [init, delay] : {std::pair(&AudioAecNNRefInit, 100), {&AudioAecNNRefInit2, 102}}) {
        Network network;
        // Runs over the init of the constructor, so the second set has to replace the first
        // completely.
        init(network.state.get());
        const Signal out = network.run(far);
        for (size_t i = 0; i < out.size(); ++i) {
            if (i < kFirstNetworkSample) {
                ASSERT_EQ(out[i], in[i]) << i;
            } else {
                // Both delays are shorter than the 1280 samples skipped, so the index can't go
                // negative. The expected output lies one unit above the delayed input.
                ASSERT_NEAR(out[i], in[i - delay] + 1, 3) << i;
            }
        }
    }
}

// The stand-ins are nearly all zeros; here every weight counts.
TEST(NeuralReference, FrameByFrameIsTheNetworkOverTheWholeSignal)
{
    const Signal layer1 = random_floats(50, 1, 0.5), layer2 = random_floats(125, 2, 0.4),
                 layer3 = random_floats(125, 3, 0.4), layer4 = random_floats(125, 4, 0.4),
                 layer5 = random_floats(5, 5, 2), biases2 = random_floats(5, 6, 1), biases4 = random_floats(5, 7, 1),
                 biases5 = {0.3f}, decimator = random_floats(151, 8, 0.2), output = random_floats(256, 9, 0.3);
    Network network;
    AudioAecNNRefState& state = *network.state;
    // The state holds bare pointers, so these vectors must outlive run(), and they must be set
    // after the constructor's init has chosen its own tables.
    state.layer1Kernel = layer1.data();
    state.layer2Kernel = layer2.data();
    state.layer3Kernel = layer3.data();
    state.layer4Kernel = layer4.data();
    state.layer5Kernel = layer5.data();
    state.layer2Bias = biases2.data();
    state.layer4Bias = biases4.data();
    state.layer5Bias = biases5.data();
    state.decimatorKernel = decimator.data();
    state.outputKernel = output.data();
    const Signal far = random_floats(7 * 256, 10, 10000);
    const Signal out = network.run(far);

    Signal in;
    for (const int16_t sample : to_int16(far)) {
        in.push_back(sample / 4375.8003f);
    }
    const Signal between = convolve(in, 1, {Aec_Interp_gainTab_plur.begin(), Aec_Interp_gainTab_plur.end()}, 1, 1);
    // Each input sample becomes two steps at 32 kHz: an interpolated value, then the sample itself
    // from 99 samples ago. The wire picks the step before 2i, which is late[i - 1], and so gets
    // in[i - 100].
    const Signal late = delayed(in, 99);
    Signal x;
    for (size_t i = 0; i < in.size(); ++i) {
        x.insert(x.end(), {between[i], late[i]});
    }
    x = convolve(x, 1, layer1, 5, 1);
    x = convolve(x, 5, layer2, 5, 3, biases2, true);
    x = convolve(x, 5, layer3, 5, 3);
    x = convolve(x, 5, layer4, 5, 3, biases4, true);
    x = convolve(convolve(x, 5, layer5, 1, 1, biases5), 1, decimator, 1, 1);
    for (size_t i = 0; i < in.size(); ++i) {
        // The model filters at the full 32 kHz and then keeps the even steps, which is what a
        // stride of 2 gives. The input is no longer needed, so its buffer is reused.
        in[i] = x[2 * i];
    }
    const Signal wanted = convolve(in, 1, output, 1, 1);
    // An almost silent output would pass the comparison below whatever the weights did.
    ASSERT_GT(level_db(out, kFirstNetworkSample), -40);
    for (size_t i = kFirstNetworkSample; i < out.size(); ++i) {
        // The input was divided by 4375.8003 and the output is scaled by 1000; the tolerance
        // leaves room for turning the result into whole numbers.
        ASSERT_NEAR(out[i], 1000 * wanted[i] + 1, 1.1) << i;
    }
}

TEST(NeuralReference, ServesTheCancellerAsItsReference)
{
    const Signal far = speech(kRate, 4, 1, -20);
    // The far end stops at 4 s and the near talker starts at 4.2 s, so echo and speech can be
    // measured apart. All 5.12 s are 81,920 samples, exactly 320 frames.
    const Signal near = followed_by(silence(kRate, 4.2), speech(kRate, 0.92, 2, -24));
    Signal played = far;
    // Clipping at 9000 puts distortion into the echo that the network's input doesn't have.
    std::ranges::transform(far, played.begin(), [](float x) { return std::clamp(x, -9000.0f, 9000.0f); });
    const Signal mic = mix(near, heard_in({1, 12, 0.06, -3}, played, kRate));
    const Signal quiet = silence(kRate, 5.12);
    const TestCar::Samples out = TestCar().run(mic, mic, Network().run(mix(quiet, far)), quiet)[0];
    EXPECT_GT(level_db(mic, kRate, 2, 4) - level_db(out, kRate, 2, 4), 20);
    // The talker must come through within 1 dB, 384 samples or 24 ms late.
    EXPECT_NEAR(level_db(out, kRate, 4.2, 5.12), level_db(delayed(near, 384), kRate, 4.2, 5.12), 1);
}

TEST(CarConvolution, UpsamplerFindsTheValuesBetweenSamples)
{
    const Signal line = tone(kRate, 0.02, 3000, -10);
    const Signal twice = tone(2 * kRate, 0.02, 3000, -10);
    float out[42];
    interp2(line.data(), out, 21);
    for (int i = 0; i < 42; ++i) {
        // Odd outputs fall on input samples, even ones half way between: out[1] is the moment of
        // line[100], out[0] lies between line[99] and line[100].
        EXPECT_NEAR(out[i], twice[199 + i], 1);
    }
}

TEST(CarConvolution, SlidingGivesTheBitsOfTheDotProduct)
{
    const Signal in = random_floats(100, 1, 1);
    const Signal weights = random_floats(23, 2, 1);
    float out[19];
    Aec_Conv1D_noact_nobias_SISO_nostride_noflip(in.data(), weights.data(), out, 19, 23);
    for (int i = 0; i < 19; ++i) {
        // Exact equality, so even adding the products in another order could fail here.
        EXPECT_EQ(out[i], AudioAecVecvecMultFLOAT(&in[i], weights.data(), 23));
    }

    float ramp[10];
    std::iota(ramp, ramp + 10, 0.0f);
    const float digits[] = {1, 10, 100};
    Aec_Conv1D_noact_nobias_stride_SISO_flip(ramp, digits, out, 8, 2, 3);
    // Each window moves on by 2 and its newest sample has the weight 100. The first covers 1, 2, 3
    // and gives 1 + 20 + 300 = 321; ramp[0] is never read into a result.
    EXPECT_THAT(std::span(out).first(4), ElementsAre(321, 543, 765, 987));
}

TEST(CarConvolution, LayersWithoutDilationSkipTheFirstStep)
{
    const Signal in = random_floats(5 * 16, 1, 3);
    const Signal weights = random_floats(125, 2, 1);
    const Signal biases = random_floats(5, 3, 1);
    for (const bool logistic : {false, true}) {
        Signal out(5 * 11);
        if (logistic) {
            Aec_Conv1D_tanh_bias_vecin(5, 5, in.data(), 5, weights.data(), out.data(), biases.data(), 11);
        } else {
            Aec_Conv1D_linear_nobias_vecin(5, 5, in.data(), 5, weights.data(), out.data(), 11);
        }
        const Signal wanted = convolve(in, 5, weights, 5, 1, logistic ? biases : Signal(), logistic);
        // Sixteen steps hold 12 full windows of 5 taps, ending at steps 4 to 15. The routines
        // leave out the first, so the 11 left begin at step 5, value 25.
        EXPECT_THAT(out, testing::Pointwise(FloatNear(1e-5f), Signal(wanted.begin() + 25, wanted.end())));
    }
}

TEST(CarConvolution, SmallRoutines)
{
    const float points[] = {0, 4};
    float out[8];
    interp(points, out, 4, 2);
    // After the last point the line runs back to the first, as if the points formed a ring.
    EXPECT_THAT(out, ElementsAre(0, 1, 2, 3, 4, 3, 2, 1));
    const float features[] = {1, -7};
    // The features are divided by their root mean square: sqrt((1 + 49) / 2) = 5, and -7 / 5 =
    // -1.4.
    EXPECT_NEAR(featureVecNormalized(features, out, 2), 5, 1e-3);
    EXPECT_NEAR(out[1], -1.4, 1e-3);
    AudioSrecarAecvecTanh(points, 2, out);
    EXPECT_THAT(std::span(out).first(2), ElementsAre(0.5f, FloatNear(0.982014f, 1e-6f)));
}

}  // namespace
