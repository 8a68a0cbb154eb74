#include "algo/vqe/level/comfort_noise.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace {

constexpr int kFft = 1024;

struct ComfortNoise {
    explicit ComfortNoise(const VqeFmpParams& params)
    {
        AudioVqeFmpInit(&state, 16000, 1, kFft);
        EXPECT_EQ(AudioVqeFmpSetParams(&state, &params), 0);
    }

    // One frame whose spectra hold the same real value in every bin.
    const std::vector<float>& apply(float processed, float before, int aec_on = 1, int nr_on = 1)
    {
        for (int bin = 0; bin <= kFft / 2; ++bin) {
            a[2 * bin] = processed;
            b[2 * bin] = before;
            a[2 * bin + 1] = b[2 * bin + 1] = 0.0f;
        }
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
    EXPECT_NEAR(noise.apply(6.0f, 3.0f)[100], 3.0f, 1e-3);
    EXPECT_EQ(noise.apply(1.0f, 3.0f)[100], 1.0f) << "switched off it adds nothing";
    EXPECT_EQ(noise.apply(0.0f, 0.0f)[100], 0.0f);
    EXPECT_EQ(noise.apply(1.0f, 3.0f, 0, 1)[100], 3.0f) << "without echo canceller the sound stays as it was";
    EXPECT_EQ(noise.apply(1.0f, 3.0f, 1, 0)[100], 1.0f);
}

TEST(ComfortNoise, ChecksParametersAndGuards)
{
    ComfortNoise noise({1, 1, 0, {}});
    const struct {
        VqeFmpParams params;
        int result;
    } cases[] = {{{2, 1, 0, {}}, -14}, {{1, 0, 0, {}}, -15}, {{1, 11, 0, {}}, -15}, {{1, 1, 3, {}}, -16}};
    for (const auto& test : cases) {
        EXPECT_EQ(AudioVqeFmpSetParams(&noise.state, &test.params), test.result);
    }
    noise.state.guard7 = 0;
    VqeFreqData data{};
    VqeFmpState* states[] = {&noise.state};
    EXPECT_EQ(AudioVqeVoiceFmpApply(states, &data, 1, 1, 1, nullptr, nullptr, 0, 1), -13);
}

}  // namespace
