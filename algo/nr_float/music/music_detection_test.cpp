/*
 * Tests the music detector at three levels: the public calls with their codes, the network fed
 * with features directly, and single layers on vectors small enough to work by hand. The detector
 * tests share a fixture that passes through Create and Init but stops before SetParams, so a test
 * can watch a state without weights or change the weights first. Its spectrum and weights repeat
 * from run to run, which the bit-exact answer below relies on. Frames accumulate in the state, so
 * the order and number of calls within a test decide where a window ends.
 */
#include "algo/nr_float/music/music_detection.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>
#include <functional>

#include "algo/float_frame/test_frames.h"
#include "algo/nr_float/music/dnn_math.h"
#include "algo/nr_float/music/music_state.h"

namespace {

using namespace float_test;
using Floats = std::vector<float>;
using testing::FloatNear;
using testing::Pointwise;

// The wrappers hand back the raw code, so that a test can expect a refusal as well as a success.
// The constructor body runs after the member initialisers, so the memory is there when Create
// needs it.
struct Detector {
    Detector()
    {
        EXPECT_EQ(AudioVqeMusicDetectionCreate(&state, memory.as<void>(), AudioVqeMusicDetectionSize()), 0);
        EXPECT_EQ(AudioVqeMusicDetectionInit(state), 0);
    }
    int16_t set_params() { return AudioVqeMusicDetectionSetParams(state, &params, weights.data()); }
    int16_t get_params() { return AudioVqeMusicDetectionGetParams(state, &params); }
    int16_t process() { return AudioVqeMusicDetectionProcess(state, spectrum.data(), &probability); }
    // Frames add up over several calls: after(30) followed by after(1) completes one window of 31.
    float after(int frames)
    {
        for (int frame = 0; frame < frames; ++frame) {
            EXPECT_EQ(process(), 0);
        }
        return probability;
    }

    Block memory = Block::scratch(sizeof(MusicDetectionState));
    MusicDetectionState* state = nullptr;
    // Two int32_t members give the struct a natural alignment of only 4, while SetParams and
    // GetParams refuse parameters that are not 8-byte aligned.
    alignas(8) MusicDetectionParams params = AUDIOVQE_MUSICDETECTION_PARAMS_TAB;
    Floats weights = random_floats(kMusicWeightCount, 1, 0.2);
    Spectrum spectrum = random_floats(kMusicSpectrumFloats, 2, 1000);
    // Lies outside 0 .. 1, so a probability that was not written can be told from an answer.
    float probability = -1;
};

TEST(MusicDetection, HasItsMelBank)
{
    EXPECT_EQ(AUDIOVQE_MUSICDETECTION_MEL_BASIS.front(), 0.011267280206084251);
    EXPECT_EQ(AUDIOVQE_MUSICDETECTION_MEL_BASIS.back(), 0.00017529650358483195);
    // Neighbouring bands overlap: band 0 ends at bin 4 and band 1 already begins at bin 3. The
    // last band stops at bin 511, one below the half sampling rate at bin 512.
    for (const auto& [band, first, last] : {std::array{0, 1, 4}, {1, 3, 7}, {40, 107, 114}, {79, 475, 511}}) {
        EXPECT_EQ(AUDIOVQE_MUSICDETECTION_MEL_IDX[band].firstBin, first);
        EXPECT_EQ(AUDIOVQE_MUSICDETECTION_MEL_IDX[band].lastBin, last);
    }
    // Each band has an area of 1 over bins of 15.625 Hz.
    const Detector detector;
    Floats features(kMusicMelBands);
    // The weights of a band add up to 1 / 15.625 = 0.064, so a power of 15.625 in all 513 bins
    // gives 1, whose logarithm is 0. Silence must give a finite floor near -87.16 and not minus
    // infinity.
    for (const auto& [power, feature] : {std::pair{15.625f, 0.0f}, {0.0f, -87.16f}}) {
        AudioVqeMusicDetectionLogMel(detector.state, Floats(513, power).data(), features.data(), kMusicMelBands);
        EXPECT_THAT(features, testing::Each(FloatNear(feature, 0.05f)));
    }
}

TEST(MusicDetection, ItsNetworkGivesItsWorkedValues)
{
    Detector detector;
    // The first 64 weights are the convolution's 48 and its 16 biases. The next 64 are the
    // normalisation's four arrays of 16, set to 1, 0, 0 and 1 so that it passes values through
    // unchanged. The wave fills the LSTMs and the dense layer.
    for (size_t i = 0; i < kMusicWeightCount; ++i) {
        const auto wave = static_cast<float>(0.5 * std::sin(0.37 * static_cast<double>(i)));
        detector.weights[i] = i < 64 || i >= 128 ? wave : i >= 80 && i < 112 ? 0.0f : 1.0f;
    }
    ASSERT_EQ(detector.set_params(), 0);
    // The one element put in beforehand makes the index equal to the frame number, so answers[31]
    // is the end of the first window and answers[62] that of the second.
    Floats answers(1), features(kMusicMelBands);
    for (int frame = 1; frame <= 62; ++frame) {
        for (int band = 0; band < kMusicMelBands; ++band) {
            // The phase moves on with the frame, so the two windows hear different features and
            // end in different answers.
            features[band] = static_cast<float>(std::sin(0.2 * band + 0.1 * frame));
        }
        AudioVqeDnnForward(&detector.state->net, features.data(), &answers.emplace_back(), 1);
    }
    EXPECT_NEAR(answers[31], 0.401959, 0.00005);
    EXPECT_NEAR(answers[62], 0.402324, 0.00005);
}

TEST(MusicDetection, JudgesEachWindowOnItsOwnAndHoldsTheAnswer)
{
    Detector detector;
    // Process still returns 0 here, but it leaves the fixture's -1 in place, even after more than
    // 31 frames.
    EXPECT_EQ(detector.after(40), -1);  // without weights
    ASSERT_EQ(detector.set_params(), 0);
    EXPECT_EQ(detector.after(30), 0);
    const float first = detector.after(1);
    EXPECT_EQ(std::bit_cast<uint32_t>(first), 1056562837u);  // on every processor
    // The same spectrum gives the same answer only because the LSTMs start the second window from
    // zero again.
    EXPECT_EQ(detector.after(31), first);

    // Leaves a window ten frames old, which SetParams must drop. If those frames still counted,
    // the answer would change at the 21st silent frame and not at the 31st. Until then the answer
    // from before SetParams is held.
    detector.after(10);
    std::ranges::fill(detector.spectrum, 0.0f);
    ASSERT_EQ(detector.set_params(), 0);
    EXPECT_EQ(detector.after(30), first);
    const float of_silence = detector.after(1);
    EXPECT_NE(of_silence, first);
    EXPECT_THAT(of_silence, FloatNear(0.5f, 0.5f));
}

TEST(MusicDetection, RefusesWhatComesOutOfTurnOrOutOfRange)
{
    // Creates again over the fixture's memory. That takes an initialised state back to created, so
    // SetParams and Process must refuse it until the next Init.
    const auto create = [](Detector& d, size_t offset, uint32_t size) {
        return AudioVqeMusicDetectionCreate(&d.state, d.memory.as<void>(offset), size);
    };
    // Each case breaks one thing and names the code it must cause. 98679 is one byte less than the
    // state needs. The misaligned case also passes a size of 0, which fixes that alignment is
    // tested before size; the last passes two null pointers, which fixes that the spectrum is
    // tested before the probability.
    const std::pair<int, std::function<int(Detector&)>> cases[] = {
        {kMusicMemoryTooSmall, [&](Detector& d) { return create(d, 0, 98679); }},
        {kMusicMemoryMisaligned, [&](Detector& d) { return create(d, 4, 0); }},
        {kMusicInitNotCreated, [](Detector& d) { return d.state->tag = 0, AudioVqeMusicDetectionInit(d.state); }},
        {kMusicSetNotInitialised, [&](Detector& d) { return create(d, 0, 98680), d.set_params(); }},
        {kMusicNotInitialised, [&](Detector& d) { return create(d, 0, 98680), d.process(); }},
        {kMusicNoWeights, [](Detector& d) { return AudioVqeMusicDetectionSetParams(d.state, &d.params, nullptr); }},
        {kMusicWindowOutOfRange, [](Detector& d) { return d.params.window = 0, d.set_params(); }},
        {kMusicWindowOutOfRange,
         [](Detector& d) { return d.params.window = 32, AudioVqeMusicDetectionCheck(&d.params); }},
        {kMusicWindowOutOfRange, [](Detector& d) { return d.state->window = 40, d.get_params(); }},
        {kMusicSetGuardBroken, [](Detector& d) { return d.state->guards[0] = 0, d.set_params(); }},
        {kMusicGetGuardBroken, [](Detector& d) { return d.state->guards[2] = 0, d.get_params(); }},
        {kMusicGuardBroken, [](Detector& d) { return d.state->guards[4] = 0, d.process(); }},
        {kMusicNoSpectrum, [](Detector& d) { return AudioVqeMusicDetectionProcess(d.state, nullptr, nullptr); }}};
    for (const auto& [code, call] : cases) {
        // A fresh detector for each case, since the calls damage tags, guards and parameters.
        Detector detector;
        EXPECT_EQ(call(detector), code);
    }

    Detector detector;
    EXPECT_STREQ(AudioVqeMusicDetectionVersion().tag, "MD 1.0");
    // Negative windows are accepted: only 0 and values above 31 are out of range.
    detector.params = {-5, kMusicOff};
    EXPECT_EQ(detector.set_params(), 0);
    // Cleared first, so that the values checked below can only have come out of the state.
    detector.params = {};
    EXPECT_EQ(detector.get_params(), 0);
    EXPECT_EQ(detector.params.window, -5);
    EXPECT_EQ(detector.params.mode, kMusicOff);
    EXPECT_EQ(AudioVqeMusicDetectionDelete(&detector.state), 0);
    // The first Delete has set the handle to null, so the second finds no state. The memory itself
    // remains the test's, and Init on it fails because it no longer counts as created.
    EXPECT_EQ(AudioVqeMusicDetectionDelete(&detector.state), kMusicDeleteNoState);
    EXPECT_EQ(AudioVqeMusicDetectionInit(detector.memory.as<MusicDetectionState>()), kMusicInitNotCreated);
}

TEST(MusicMaths, ActivationsHoldAtTheirExtremes)
{
    const Floats in = {-200, -1, 0, 1, 200};
    // e to the power of 200 is beyond the range of a float, so a softmax that divided plain
    // exponentials would give no number here. The hard sigmoid is 0.2 x + 0.5 cut to 0 .. 1. An
    // activation without a case of its own, here 6, copies its input.
    const std::pair<int32_t, Floats> cases[] = {{kDnnSigmoid, {0, 0.268941f, 0.5f, 0.731059f, 1}},
                                                {kDnnSoftmax, {0, 0, 0, 0, 1}},
                                                {kDnnTanh, {-1, -0.761594f, 0, 0.761594f, 1}},
                                                {kDnnRelu, {0, 0, 0, 1, 200}},
                                                {kDnnHardSigmoid, {0, 0.3f, 0.5f, 0.7f, 1}},
                                                {kDnnElu, {-1, -0.632121f, 0, 1, 200}},
                                                {6, in}};
    for (const auto& [activation, wanted] : cases) {
        Floats out(in.size());
        AudioVqeDnnActivation(in.data(), activation, 5, out.data());
        EXPECT_THAT(out, Pointwise(FloatNear(2e-6f), wanted)) << activation;
    }
    EXPECT_EQ(std::pair(AudioVqeDnnRelu(-1), AudioVqeDnnRelu(200)), std::pair(0.0f, 200.0f));
    EXPECT_NEAR(AudioVqeDnnElu(-1), -0.632121f, 2e-6);
    // With the stride argument at 1 only the values 0 and 2 are replaced; 1 and 3 keep their
    // zeros.
    Floats strided(4, 0.0f);
    AudioVqeDnnVecSigmoidStride(strided.data(), 4, 1, strided.data());
    EXPECT_EQ(strided, (Floats{0.5f, 0, 0.5f, 0}));
}

TEST(MusicMaths, SaysWhenAVectorIsTooLong)
{
    // 1024 values are the limit. One more leaves the vector as it was and prints a line; the
    // pattern must match the whole output, so the call with 1024 may print nothing.
    for (const auto function : {AudioVqeDnnVecHardSigmoid, AudioVqeDnnVecSoftmax}) {
        Floats values(1025, 0.0f);
        testing::internal::CaptureStdout();
        function(values.data(), 1025, values.data());
        EXPECT_EQ(values[0], 0);
        function(values.data(), 1024, values.data());
        EXPECT_EQ(values[0], function == AudioVqeDnnVecSoftmax ? 1 / 1024.0f : 0.5f);
        EXPECT_THAT(testing::internal::GetCapturedStdout(),
                    testing::MatchesRegex("File audio_vqe_voice_musicdetection_dnn_math Line [0-9]+: buf overflow\n"));
    }
}

TEST(MusicMaths, ConvolvesNormalisesAndPoolsByChannel)
{
    // One row of four weights for each filter, over two positions of two channels. Filter 0 turns
    // 1, 2, 3, 4 into 4321.5 and 5, 6, 7, 8 into 8765.5; filter 1 gives -4 and -8.
    const Floats weights = {1, 10, 100, 1000, 0, 0, 0, -1}, bias = {0.5f, 0};
    const AudioVqeCnnConv1Layer layer = {.kind = 0,
                                         .activation = 6,
                                         .filters = 2,
                                         .stride = 2,
                                         .inputLength = 4,
                                         .inputChannels = 2,
                                         .kernel = 2,
                                         .outputLength = 2,
                                         .pooling = 1,
                                         .poolSize = 2,
                                         .poolStride = 2,
                                         .pooledLength = 1,
                                         .weights = weights.data(),
                                         .bias = bias.data(),
                                         .weightCount = 8,
                                         .biasCount = 2};
    // Four arrays with one value per channel: a factor, an offset, the mean to subtract and a
    // second factor. Channel 1 becomes 100 + 2 * 3 * (x - 1), which is 70 and then 46; channel 0
    // loses its bias of 0.5 again. The pooling keeps 8765 and 70.
    const Floats parameters = {1, 2, 0, 100, 0.5f, 1, 1, 3};
    const AudioVqeCnnBatchNormLayer norm = {0, 2, 2, 8, parameters.data()};
    Floats out(4);
    AudioVqeCnnConv1Forward(&layer, &norm, Floats{1, 2, 3, 4, 5, 6, 7, 8}.data(), out.data());
    EXPECT_EQ(out[0], 8765);
    EXPECT_EQ(out[1], 100 + 2 * 3 * (-4 - 1));
}

TEST(MusicLayers, WorkOnEverySecondValueOrOnSeveralFrames)
{
    const Floats in = {-1, -2, -60, 3};
    Floats out = in;
    // Stride argument 1 works on every second value, so -2 and 3 stay as they are; the 0 further
    // down works on all four.
    AudioVqeDnnVecEluStride(out.data(), 4, 1, out.data());
    EXPECT_THAT(out, Pointwise(FloatNear(1e-3), Floats{-0.6321f, -2, -1, 3}));
    AudioVqeDnnVecEluStride(in.data(), 4, 0, out.data());
    EXPECT_THAT(out, Pointwise(FloatNear(1e-3), Floats{-0.6321f, -0.8647f, -1, 3}));

    AudioVqeDnnVecTanhAllFrm(in.data(), 2, 2, out.data());
    EXPECT_THAT(out, Pointwise(FloatNear(1e-3), Floats{-0.7616f, -0.9640f, -1, 0.9951f}));

    const float mean[] = {1, -2}, deviation[] = {2, 10}, shift[] = {0.5f, 7};
    // Two frames of two values share the same parameters, as (x - mean) / deviation + shift. In
    // the second frame -60 becomes -61 / 2 + 0.5 = -30.
    AudioVqeDnnVecBatchNormAllFrm(in.data(), mean, deviation, shift, 2, 2, out.data());
    EXPECT_EQ(out, (Floats{-0.5f, 7, -30, 7.5f}));
}

}  // namespace
