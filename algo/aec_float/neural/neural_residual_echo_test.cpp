/*
 * Tests the suppressor at three depths: single steps called directly, whole frames through Apply,
 * and a complete phone call. The fixture builds a state over zero weights, for which each network
 * gain is 1 - sigmoid(0) = 0.5, and most expected numbers start from that. A second implementation
 * in double arithmetic serves as the reference for random weights. Tests read gains as the ratio
 * of set A to set B, so what set A held before a frame matters.
 */
#include <gtest/gtest.h>

#include <memory>
#include <numeric>

#include "algo/aec_car/car_aec_state.h"
#include "algo/aec_float/neural/suppressor_state.h"
#include "algo/common/test_modules.h"
#include "phone/test_phone_call.h"

namespace {

using Vector = std::vector<double>;

// The network once more, in plain double arithmetic and straight from the file.
class PlainNetwork {
public:
    // Only the pointer is kept: the vector must outlive this object and must not be resized.
    explicit PlainNetwork(const std::vector<float>& weights) : file_(weights.data()) {}

    // The arguments to gru and dense are offsets into the file. With 257 inputs a GRU takes 128 ·
    // 322 + 64 · 257 + 4096 + 128 = 61888 floats, which is where the microphone's begins. The last
    // dense layer starts at 194048 and takes 257 · 65, ending at 210753, the whole file.
    Vector gains(const Vector& mic, const Vector& ref)
    {
        const Vector r = add(gru(0, ref, hidden_[0]), dense(148608, ref, 64));
        const Vector m = add(gru(61888, mic, hidden_[1]), dense(165120, mic, 64));
        Vector attention = dense(181632, m, 64);
        for (size_t i = 0; i < 64; ++i) {
            // This is the exponential half of a softmax; the division by the total follows below.
            // The scale is the root of the 257 inputs, not of the 64 units.
            attention[i] = std::exp(attention[i] * r[i] / std::sqrt(257.0));
        }
        const double total = std::accumulate(attention.begin(), attention.end(), 0.0);
        Vector both = r;
        for (size_t i = 0; i < 64; ++i) {
            // The attention only adds to the microphone's vector: even a weight near 0 leaves m[i]
            // itself.
            both.push_back(attention[i] / total * m[i] + m[i]);
        }
        Vector f = dense(185792, both, 64);
        // A leaky rectifier: 2 stays 2, while -2 becomes -0.02.
        std::ranges::transform(f, f.begin(), [](double v) { return std::max(v, 0.01 * v); });
        Vector y = dense(194048, add(f, gru(123776, f, hidden_[2])), 257);
        // A large output means much echo, so the gain falls towards 0 as the output rises.
        std::ranges::transform(y, y.begin(), [](double v) { return 1 - sigmoid(v); });
        return y;
    }

private:
    static double sigmoid(double x) { return 1 / (1 + std::exp(-x)); }

    static Vector add(Vector a, const Vector& b)
    {
        std::ranges::transform(a, b, a.begin(), std::plus());
        return a;
    }

    Vector affine(size_t matrix, size_t bias, const Vector& x, size_t rows) const
    {
        Vector y(rows);
        for (size_t row = 0; row < rows; ++row) {
            // Rows lie one after another, one for each output. The bias is the starting value, and
            // its type double makes the whole sum run in double.
            y[row] = std::inner_product(x.begin(), x.end(), file_ + matrix + row * x.size(), double{file_[bias + row]});
        }
        return y;
    }

    Vector dense(size_t at, const Vector& x, size_t rows) const { return affine(at, at + rows * x.size(), x, rows); }

    // Advances `h` by one frame and returns a copy. The file holds the gate matrix and its bias,
    // then the input and recurrent matrices, and only then the two biases of the candidate.
    Vector gru(size_t at, const Vector& x, Vector& h) const
    {
        Vector joined = x;
        joined.insert(joined.end(), h.begin(), h.end());
        const Vector gates = dense(at, joined, 128);
        // Skips the gates' rows and their 128 biases: for 257 inputs, 128 · 322 = 41216.
        const size_t input_weights = at + 128 * (joined.size() + 1);
        const size_t recurrent_weights = input_weights + 64 * x.size();
        const Vector fresh = affine(input_weights, recurrent_weights + 4096, x, 64);
        const Vector recalled = affine(recurrent_weights, recurrent_weights + 4096 + 64, h, 64);
        for (size_t i = 0; i < 64; ++i) {
            const double update = sigmoid(gates[64 + i]);
            // The reset gate scales the recurrent product, not the hidden state before the
            // multiplication. An update gate near 1 keeps the old value. Writing `h` in place is
            // harmless, since the gates and products were computed from the old state above.
            h[i] = (1 - update) * std::tanh(fresh[i] + sigmoid(gates[i]) * recalled[i]) + update * h[i];
        }
        return h;
    }

    const float* file_;
    // Zeros, to match the empty memory that Init gives the network.
    Vector hidden_[3] = {Vector(64), Vector(64), Vector(64)};
};

struct NeuralResidualEcho : testing::Test {
    std::vector<float> weights = std::vector<float>(kAiResWeightCount);
    // 64-bit elements give the state the 8-byte alignment that its checks demand.
    std::vector<uint64_t> memory = std::vector<uint64_t>(4616 / 8);
    std::vector<float> scratch = std::vector<float>(kAiResScratchFloats);
    AudioVqeAiResState* state = reinterpret_cast<AudioVqeAiResState*>(memory.data());
    AudioVqeAiResParams params = AUDIO_VQE_AIRES_CFG_TAB;
    // Owns the buffers that `refs` and `out` point at.
    std::vector<signals::Signal> spectra;
    VqeFreqData refs = {}, out = {};

    // Loud noise in all inputs of one channel, 0 in its outputs. Init is told of two.
    void start(int fft)
    {
        const auto spectrum = [&](double db) {
            // The number of buffers so far is the seed, so no two inputs carry the same noise.
            const auto seed = static_cast<uint32_t>(spectra.size());
            return spectra.emplace_back(signals::noise(fft + 2, 1, seed, db)).data();
        };
        refs.entries[kReferenceSpectra][0] = spectrum(0);
        for (int band = 0; band < kMaxBands; ++band) {
            out.entries[kSetB][band] = spectrum(0);
            // The entry is pointed at its new buffer and then zeroed. A spectrum has fft / 2 + 1
            // complex bins, hence fft + 2 floats.
            std::fill_n(out.entries[kSetA][band] = spectrum(0), fft + 2, 0.0f);
        }
        // The second channel has no buffers, so each applied frame also shows that such a channel
        // is passed over.
        ASSERT_EQ(AudioVqeVoiceAiResInit(state, 2, fft, 48000), 0);
        ASSERT_EQ(AudioVqeVoiceAiResSetParams(state, &params, weights.data(), fft, 48000), 0);
    }

    int32_t apply() { return AudioVqeVoiceAiResApply(state, nullptr, &refs, &out, scratch.data()); }

    // Compares the second float of the bin's pair. Where set A was not written the result is 0, as
    // start() zeroed it.
    float gain_of(int band, int bin) const
    {
        return out.entries[kSetA][band][2 * bin + 1] / out.entries[kSetB][band][2 * bin + 1];
    }
};

TEST_F(NeuralResidualEcho, FindsSingleWeightsInTheirPlaces)
{
    // The gate matrix takes 128 · 321 = 41088 floats, and the update half of the bias starts 64
    // later. At -30 the sigmoid is almost 0, so the result must be the same in all three frames.
    std::fill_n(&weights[41152], 64, -30.0f);  // the reference GRU's update gate: no memory
    // A bias of 1 gives the first unit tanh(1) = 0.7616. The next weight carries it into the first
    // joined unit, and the last, at 194048 + 5 · 64, into output 5 alone: 1 - sigmoid(0.7616) =
    // 0.3183. The others stay at 0.5.
    weights[61760] = weights[185792] = weights[194368] = 1;
    start(512);
    for (int frame = 0; frame < 3; ++frame) {
        ASSERT_EQ(apply(), 0);
        for (int k = 0; k < kAiResGains; ++k) {
            ASSERT_NEAR(gain_of(0, k), k == 5 ? 0.3183 : 0.5, 1e-5) << k;
        }
    }
}

TEST_F(NeuralResidualEcho, AgreesWithPlainArithmeticOverSeveralFrames)
{
    signals::Random random(1);
    std::ranges::generate(weights, [&] { return static_cast<float>(0.15 * random.normal()); });
    // Keeps the post gain out, which would change net->gains before they are compared.
    params.nlpOn = 0;
    start(1024);
    const auto features = [](const float* spectrum) {
        Vector logs;
        for (int k = 0; k < kAiResGains; ++k) {
            // Gain k belongs to bin 2k of the 1024-point spectrum, whose pair starts at float 4k.
            // The small addend keeps the logarithm finite: an empty bin gives -8.
            logs.push_back(std::log10(std::hypot(spectrum[4 * k], spectrum[4 * k + 1]) / 32767.0 + 1e-8));
        }
        return logs;
    };
    PlainNetwork plain(weights);
    for (int frame = 0; frame < 4; ++frame) {
        ASSERT_EQ(apply(), 0);
        const Vector gains = plain.gains(features(out.entries[kSetB][0]), features(refs.entries[kReferenceSpectra][0]));
        for (int k = 0; k < kAiResGains; ++k) {
            ASSERT_NEAR(state->net->gains[k], gains[k], 2e-5) << frame << ", " << k;
        }
        // Setting the parameters between frames must not clear the recurrent memory: the plain
        // network keeps its own, so a reset would show from the second frame on.
        ASSERT_EQ(AudioVqeVoiceAiResSetParams(state, &params, weights.data(), 1024, 48000), 0);
    }
}

TEST_F(NeuralResidualEcho, SpreadsTheGainsOverBinsAndBands)
{
    float gains[kAiResGains];
    // Gain k has the value k + 1, so each ratio tells which gain a bin received.
    std::iota(std::begin(gains), std::end(gains), 1.0f);
    start(1024);
    AudioVqeVoiceAiResGainApply(&out, gains, 1024, 256, 2);
    EXPECT_FLOAT_EQ(gain_of(0, 510), 256);
    // In the low band an odd bin shares the gain of the even bin below it: 511 takes gain 255,
    // whose value is 256. Bin 512 is not written.
    EXPECT_FLOAT_EQ(gain_of(0, 511), 256);
    EXPECT_EQ(gain_of(0, 512), 0);
    EXPECT_EQ(gain_of(1, 10), 0);
    out.bandMode = 1;
    AudioVqeVoiceAiResGainApply(&out, gains, 1024, 256, 2);
    EXPECT_FLOAT_EQ(gain_of(1, 10), 6);
    // The upper bands take the mean for an odd bin: (256 + 257) / 2 = 256.5. They are written only
    // once bandMode is set.
    EXPECT_FLOAT_EQ(gain_of(2, 511), 256.5);
    AudioVqeVoiceAiResGainApply(&out, gains, 512, 256, 2);
    EXPECT_FLOAT_EQ(gain_of(2, 256), 257);
}

TEST_F(NeuralResidualEcho, WorksOnlyWhileTheFarEndIsOrWasJustAudible)
{
    start(1024);
    AudioVqeAiResNlpState& nlp = state->nlp;
    // A low level is smoothed: 0.4 · 14.9 = 5.96, then 0.4 · 14.9 + 0.6 · 5.96 = 9.536. The 40 is
    // taken over at once, where smoothing would give about 21.7, so the suppressor opens without
    // delay.
    for (const auto& [level, smooth, on] : {std::tuple{14.9f, 5.96f, 0}, {14.9f, 9.536f, 0}, {40.0f, 40.0f, 1}}) {
        nlp.refLevelDb = level;
        AudioVqeAiResSwitch(&nlp);
        EXPECT_NEAR(nlp.refLevelSmoothDb, smooth, 1e-4);
        EXPECT_EQ(nlp.gainOn, on);
    }
    std::fill_n(refs.entries[kReferenceSpectra][0], 1026, 0.0f);
    const auto next_gain = [&] {
        // With set A equal to set B beforehand, a frame that leaves the output alone reads as a
        // gain of 1.
        std::copy_n(out.entries[kSetB][0], 1026, out.entries[kSetA][0]);
        EXPECT_EQ(apply(), 0);
        return gain_of(0, 100);
    };
    // The smoothed level of 40 left by the loop above holds the gains on for five silent frames;
    // the sixth is let through.
    for (int frame = 1; frame <= 6; ++frame) {
        EXPECT_EQ(next_gain(), frame < 6 ? 0.5f : 1.0f) << frame;
    }
    nlp.forceGain = 1;
    EXPECT_EQ(next_gain(), 0.5f);
}

TEST_F(NeuralResidualEcho, DeepensTheGainsWhereTheVoiceBandIsShut)
{
    // From 29 to 44 there are 16 low gains, which is not enough; starting at 28 makes 17, and 0.5
    // is squared to 0.25. The count is 256, so gain 256 stays as it is.
    for (const int first_low : {29, 28}) {
        std::vector<float> gains(kAiResGains, 0.5f);
        std::fill(&gains[first_low], &gains[45], 0.19f);
        AudioVqeAiResPostGain(gains.data(), 256);
        EXPECT_EQ(gains[255], first_low == 28 ? 0.25f : 0.5f);
        EXPECT_EQ(gains[256], 0.5f);
    }

    start(512);
    const auto car = std::make_unique<SreCarAecState>();  // never set up: no bin count
    SreCarAecSuppressionGains& arrays = car->suppression;
    std::ranges::fill(arrays.errorCoherence, 0.5f);
    std::ranges::fill(arrays.micCoherence, 0.5f);
    std::ranges::fill(arrays.factors, 1.0f);
    arrays.factors[1] = 3.0f;
    arrays.factors[15] = 0.5f;
    float* const gains = state->net->gains;
    // No frame has run, so the other gains are still Init's 1. With these 57 nearly shut, gains 76
    // to 255 become 0, and gain 256 keeps its value.
    std::fill(gains + 19, gains + 76, 0.01f);
    AudioVqeAiresGainFMP(state->net, car.get());
    EXPECT_EQ(std::count(gains, gains + kAiResGains, 0.0f), 256 - 76);
    // While the car's nlpOn is 0 its coherences are left alone, though the network's gains were
    // changed.
    EXPECT_EQ(arrays.errorCoherence[32], 0.5f);
    arrays.nlpOn = 1;
    AudioVqeAiresGainFMP(state->net, car.get());
    // The values fit 1 - factor · (1 - 0.5), held at 0 or above, times 0.5. Factor 1 gives 0.25 at
    // bin 31, factor 3 gives 0 from bin 32, and factor 0.5 gives 0.75 · 0.5 = 0.375 at bin 255.
    EXPECT_EQ(std::tuple(arrays.combinedGain[31], arrays.combinedGain[32], arrays.combinedGain[255]),
              std::tuple(0.25f, 0.0f, 0.375f));
}

TEST_F(NeuralResidualEcho, Refusals)
{
    start(512);
    EXPECT_EQ(AudioVqeVoiceAiResGetSize(nullptr), kAiResNoSize);
    EXPECT_EQ(AudioVqeVoiceAiResInit(nullptr, 1, 512, 16000), kAiResInitNoState);
    EXPECT_EQ(AudioVqeVoiceAiResInit(shifted(state, 4), 1, 512, 16000), kAiResInitStateMisaligned);
    EXPECT_EQ(AudioVqeVoiceAiResSetParams(nullptr, &params, weights.data(), 512, 16000), kAiResSetNoState);
    EXPECT_EQ(AudioVqeVoiceAiResSetParams(state, nullptr, weights.data(), 512, 16000), kAiResNoParams);
    EXPECT_EQ(AudioVqeVoiceAiResSetParams(state, &params, nullptr, 512, 16000), kAiResNoWeights);
    EXPECT_EQ(AudioVqeVoiceAiResSetParams(state, &params, &weights[1], 512, 16000), kAiResWeightsMisaligned);

    // Of several faults the first is reported: each here comes before all above it.
    const auto spoil = [&](auto& field, int value) {
        field = static_cast<std::remove_reference_t<decltype(field)>>(value);
        return AudioVqeVoiceAiResSetParams(state, &params, weights.data(), 512, 16000);
    };
    // The limit itself is accepted. From the next line on each fault stays in `params`, which is
    // what proves the order of the checks.
    EXPECT_EQ(spoil(params.factorD, 30000), 0);
    EXPECT_EQ(spoil(params.factorD, 30001), kAiResBadFactorD);
    EXPECT_EQ(spoil(params.factorC, 10001), kAiResBadFactorC);
    EXPECT_EQ(spoil(params.depthFactor, 0), kAiResBadDepthFactor);
    EXPECT_EQ(spoil(params.factorB, 10001), kAiResBadFactorB);
    EXPECT_EQ(spoil(params.factorA, 0), kAiResBadFactorA);
    EXPECT_EQ(spoil(params.spareSwitch, 2), kAiResBadSpareSwitch);
    EXPECT_EQ(spoil(params.nlpHighHz, 8001), kAiResBandTooHigh);
    EXPECT_EQ(spoil(params.nlpLowHz, 8002), kAiResBandReversed);
    EXPECT_EQ(spoil(params.depthOn, 1), kAiResBadDepthOn);
    EXPECT_EQ(spoil(params.postGainOn, 2), kAiResBadPostGainOn);
    EXPECT_EQ(spoil(params.forceGain, 2), kAiResBadForceGain);
    EXPECT_EQ(spoil(params.nlpOn, 2), kAiResBadNlpOn);
    // The refused calls changed nothing in the state, so frames still run with the last accepted
    // set.
    EXPECT_EQ(apply(), 0);

    // Clears the field for good, so these faults pile up as well, from the last check to the
    // first.
    const auto without = [&](auto& field) {
        field = {};
        return apply();
    };
    EXPECT_EQ(without(out.entries[kSetB][0]), kAiResNoRecord);
    EXPECT_EQ(without(state->net), kAiResNoNetwork);
    EXPECT_EQ(without(refs.entries[kReferenceSpectra][0]), kAiResNoReferenceSpectrum);
    // Init restores the net pointer, guard and rate, but leaves the tag short of what Apply wants.
    // The missing reference is not reported, since the tag is checked before it.
    ASSERT_EQ(AudioVqeVoiceAiResInit(state, 1, 512, 16000), 0);
    EXPECT_EQ(apply(), kAiResParamsNotSet);
    EXPECT_EQ(without(state->guard), kAiResGuardOverwritten);
    EXPECT_EQ(without(state->rate), kAiResBadRate);
    EXPECT_EQ(AudioVqeVoiceAiResApply(state, nullptr, &refs, &out, nullptr), kAiResNoScratch);
    EXPECT_EQ(AudioVqeVoiceAiResApply(state, nullptr, shifted(&refs, 4), &out, nullptr), kAiResRecordMisaligned);
    EXPECT_EQ(AudioVqeVoiceAiResApply(state, nullptr, &refs, nullptr, nullptr), kAiResNoRecord);
    // This clears the fixture's own pointer, so it has to be the last step.
    EXPECT_EQ(without(state), kAiResApplyNoState);
}

TEST_F(NeuralResidualEcho, InTheCarItDoesWhatItsFileSays)
{
    for (const int rate : {16000, 48000}) {
        const signals::Signal near_talker = signals::speech(rate, 0.8, 1, -26);
        const signals::Signal far_end = signals::noise(rate, 0.8, 2, -40);
        const auto sent_with = [&](uint16_t suppressor, const std::vector<float>& file) {
            ParamBlob set = example_phone::car_kit(rate);
            set.uplinkEnable = kUpEchoCanceller | suppressor;
            example_phone::Call call;
            call.replace(rate == 16000 ? 7 : 25, set);
            call.write_weights("voip_aires.prm", file);
            EXPECT_TRUE(call.dial(kDeviceBluetoothScoCar, rate, set.refInputs));
            return call.send({near_talker, near_talker}, std::vector(set.refInputs, far_end));
        };
        const signals::Signal without = sent_with(0, {});
        // Makes sure that the comparisons below are not made between silent signals.
        ASSERT_GT(signals::level_db(without), -40);
        EXPECT_EQ(sent_with(kUpNeuralResidualEcho, example_phone::neutral_residual_echo_weights()), without);
        // Zero weights halve the signal, and 20 · log10(0.5) is about -6 dB. The neutral weights
        // above must instead return exactly the same samples.
        EXPECT_NEAR(signals::level_db(sent_with(kUpNeuralResidualEcho, weights)), signals::level_db(without) - 6, 0.3);
        // A file of the wrong size must not stop the call: the uplink sounds as if the suppressor
        // were off.
        EXPECT_EQ(sent_with(kUpNeuralResidualEcho, std::vector<float>(1000)), without);
    }
}

TEST(NeuralResidualEchoGains, DepthMultipliesWhatIsTakenAway)
{
    const auto nlp = std::make_unique<AudioVqeAiResNlpState>();
    nlp->depthFactor = 2;
    std::vector<float> gains = {1, 0.75f, 0.25f, 0.25f};
    // Each gain becomes 1 - 2 · (1 - gain), held at 0 or above: 0.75 gives 0.5, and 0.25 would
    // give -0.5. The fourth value lies past the count of 3 and stays.
    AudioVqeAiResAdjGain(nlp.get(), gains.data(), 3);
    EXPECT_EQ(gains, (std::vector<float>{1, 0.5f, 0, 0.25f}));
}

}  // namespace
