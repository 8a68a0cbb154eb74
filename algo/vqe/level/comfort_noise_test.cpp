/*
 * Drives the comfort noise stage through AudioVqeVoiceFmpApply and compares the spectrum that it
 * changed in place with magnitudes worked out by hand or with a fixed checksum. The fixture owns
 * one state and both spectra, and a state is initialised and given its parameters before its first
 * frame. The state carries the noise floor from frame to frame, so the calls made on one fixture
 * depend on their order. The trace ring is checked by itself, without a spectrum.
 */
#include "algo/vqe/level/comfort_noise.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "algo/vqe/level/level_call.h"

namespace {

constexpr int kFft = 1024;

struct ComfortNoise {
    explicit ComfortNoise(const VqeFmpParams& params, int fft = kFft)
    {
        AudioVqeFmpInit(&state, 16000, 1, fft);
        EXPECT_EQ(AudioVqeFmpSetParams(&state, &params), 0);
    }

    // One frame whose spectra hold the same real value in every bin.
    const std::vector<float>& apply(float processed, float before, int aec_on = 1, int nr_on = 1)
    {
        // The last bin counts too: 513 bins of a real and an imaginary part make the 1026 floats
        // of a and b.
        for (int bin = 0; bin <= kFft / 2; ++bin) {
            a[2 * bin] = processed;
            b[2 * bin] = before;
            a[2 * bin + 1] = b[2 * bin + 1] = 0.0f;
        }
        return apply(aec_on, nr_on);
    }

    // Takes the spectra as they lie in a and b. Two ints choose this overload and two floats the
    // one above, so apply(1, 1) keeps what a test has filled in, while apply(1.0f, 1.0f) would
    // overwrite it.
    const std::vector<float>& apply(int aec_on, int nr_on)
    {
        VqeFreqData data{};
        data.entries[kSetA][0] = a.data();
        data.entries[kSetB][0] = b.data();
        VqeFmpState* states[] = {&state};
        EXPECT_EQ(AudioVqeVoiceFmpApply(states, &data, 1, aec_on, nr_on, nullptr, nullptr, 0, 1), 0);
        return a;
    }

    VqeFmpState state;
    std::vector<float> a = std::vector<float>(kFft + 2);
    std::vector<float> b = std::vector<float>(kFft + 2);
};

TEST(ComfortNoise, FillsUpToTheTrackedFloor)
{
    ComfortNoise noise({1, 1, 0, {}});
    // Set A is refilled with silence before each frame, so what comes out is noise alone. The
    // floor goes half of the way to 4 in a frame: 0, 2, 3, 3.5. The phase is random, hence the
    // check of the magnitude and not of the two parts.
    for (const float expected : {2.0f, 3.0f, 3.5f}) {
        const std::vector<float>& out = noise.apply(0.0f, 4.0f);
        for (int bin = 0; bin < kFft / 2; ++bin) {
            ASSERT_NEAR(std::hypot(out[2 * bin], out[2 * bin + 1]), expected, 0.001) << bin;
        }
    }
}

TEST(ComfortNoise, NeverLeavesMoreThanThereWas)
{
    ComfortNoise noise({0, 1, 0, {}});
    // Index 100 is the real part of bin 50. Set A is twice as loud as set B here and comes back at
    // half its size.
    EXPECT_NEAR(noise.apply(6.0f, 3.0f)[100], 3.0f, 1e-3);
    EXPECT_EQ(noise.apply(1.0f, 3.0f)[100], 1.0f) << "switched off it adds nothing";
    EXPECT_EQ(noise.apply(0.0f, 0.0f)[100], 0.0f);
    // With aec_on at 0 the output is set B's 3 and not set A's 1; with nr_on at 0, below, set A's
    // 1 remains.
    EXPECT_EQ(noise.apply(1.0f, 3.0f, 0, 1)[100], 3.0f) << "without echo canceller the sound stays as it was";
    EXPECT_EQ(noise.apply(1.0f, 3.0f, 1, 0)[100], 1.0f);
}

TEST(ComfortNoise, EachChannelAndBandIsHeldAtItsOwnLevel)
{
    std::vector<std::vector<float>> processed, before;
    std::vector<VqeFmpState> states(6);
    std::vector<VqeFmpState*> list;
    VqeFreqData data{};
    data.bandMode = 1;
    for (int i = 0; i < 6; ++i) {
        const VqeFmpParams params = {0, 1, 0, {}};
        AudioVqeFmpInit(&states[i], 48000, 1, kFft);
        AudioVqeFmpSetParams(&states[i], &params);
        // The vector of states has its full size from the start, so these pointers stay valid.
        list.push_back(&states[i]);
        processed.emplace_back(kFft + 2, 100.0f);
        before.emplace_back(kFft + 2, static_cast<float>(i + 1));
    }
    // States run through the bands of one channel before the next: i = 4 is channel 1, band 1, and
    // has to end at its own level of 5.
    for (int i = 0; i < 6; ++i) {
        data.entries[kSetA + i / 3][i % 3] = processed[i].data();
        data.entries[kSetB + i / 3][i % 3] = before[i].data();
    }
    ASSERT_EQ(AudioVqeVoiceFmpApply(list.data(), &data, 2, 1, 1, nullptr, nullptr, 0, 1), 0);
    for (int i = 0; i < 6; ++i) {
        EXPECT_NEAR(processed[i][200], i + 1, 1e-3);
        EXPECT_EQ(states[i].frameCounter, 1);
    }
}

// Speech and noise in turns, of which a noise reducer took some bins.
TEST(ComfortNoise, KeepsItsBits)
{
    const struct {
        VqeFmpParams params;
        int fft;
        uint32_t checksum;
    } cases[] = {{{1, 2, 0, {}}, 1024, 3509605788}, {{1, 1, 1, {}}, 512, 4235734426}, {{0, 1, 2, {}}, 512, 3868912328}};
    for (const auto& test : cases) {
        ComfortNoise noise(test.params, test.fft);
        LevelCall call(1);
        Crc32 checksum;
        for (int frame = 0; frame < 640; ++frame) {
            const std::vector<int32_t> values = call.next(static_cast<size_t>(test.fft + 2));
            // Goes from 0 to 4 in steps of ten frames, so stretches in which each bin is cut to an
            // eighth alternate with stretches in which none is.
            const int kept = frame / 10 % 5;  // of four bins
            for (int i = 0; i < test.fft + 2; ++i) {
                noise.b[i] = static_cast<float>(values[i]) / 16;
                // i / 2 is the bin, so both parts of a bin are treated alike. Kept bins are made
                // louder than set B, which brings the scaling back into the checksum as well.
                noise.a[i] = i / 2 % 4 < kept ? noise.b[i] * 1.25f : noise.b[i] / 8;
            }
            for (const float value : noise.apply(1, 1)) {
                checksum.add(value);
            }
        }
        EXPECT_EQ(checksum.value(), test.checksum) << int{test.params.mode};
    }
}

TEST(ComfortNoise, ChecksParametersAndGuards)
{
    ComfortNoise noise({1, 1, 0, {}});
    const struct {
        VqeFmpParams params;
        int result;
    } cases[] = {{{2, 1, 0, {}}, kVqeFmpBadAddNoise},
                 {{1, 0, 0, {}}, kVqeFmpBadLevelFactor},
                 {{1, 11, 0, {}}, kVqeFmpBadLevelFactor},
                 {{1, 1, 3, {}}, kVqeFmpBadMode}};
    for (const auto& test : cases) {
        EXPECT_EQ(AudioVqeFmpSetParams(&noise.state, &test.params), test.result);
    }
    noise.state.guard7 = 0;
    // Holds no spectra, so the broken guard has to be reported before one is read.
    VqeFreqData data{};
    VqeFmpState* states[] = {&noise.state};
    EXPECT_EQ(AudioVqeVoiceFmpApply(states, &data, 1, 1, 1, nullptr, nullptr, 0, 1), kVqeFmpGuardBroken);
}

TEST(ComfortNoiseTrace, KeepsTheLast64Marks)
{
    VqeMaintainTrace trace{};
    trace.base = 1000;
    for (uint32_t step = 0; step < 66; ++step) {
        AudioVqeMaintainTrace(&trace, step);
    }
    // Marks hold base + step. Steps 64 and 65 went round to slots 0 and 1, while slot 2 still has
    // step 2; the count goes on to 66 as the position wraps to 2.
    EXPECT_EQ(std::vector(trace.marks, trace.marks + 3), (std::vector<uint32_t>{1064, 1065, 1002}));
    EXPECT_EQ(std::pair(trace.markCount, trace.position), std::pair(66u, 2u));

    AudioVqeMaintainTraceInit(&trace);
    AudioVqeMaintainTrace(&trace, 7);
    // Init empties the ring and its count but keeps the base of 1000.
    EXPECT_EQ(std::vector(trace.marks, trace.marks + 3), (std::vector<uint32_t>{1007, 0, 0}));
    EXPECT_EQ(trace.markCount, 1u);
}

TEST(ComfortNoise, ParametersComeBackAsTheyWereSet)
{
    const ComfortNoise noise({1, 7, 2, {}});
    // The 9 shows that the reserved bytes are written too, and not just the three fields.
    VqeFmpParams back = {0, 0, 0, {9}};
    ASSERT_EQ(AudioVqeFmpGetParams(&noise.state, &back), 0);
    EXPECT_EQ((std::vector<int>{back.addNoise, back.levelFactor, back.mode, back.reserved[0]}),
              (std::vector{1, 7, 2, 0}));
}

}  // namespace
