#include "algo/vqe/level/dpga.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

constexpr int kFrame = 160;
// 6 dB up to full scale, at once.
constexpr VqeDpgaParams kParams = {0, 1, 32768, 32768, 32768, 6};

VqeDpgaState ready()
{
    VqeDpgaState state;
    EXPECT_EQ(AudioDpgaInit(&state, 16000, kFrame), 0);
    EXPECT_EQ(AudioDpgaSetParams(&state, &kParams), 0);
    return state;
}

TEST(Dpga, FadesInAndThenHoldsItsGain)
{
    VqeDpgaState state = ready();
    std::vector<int16_t> frame(kFrame, 1000);
    int16_t* channels[] = {nullptr, frame.data()};
    ASSERT_EQ(AudioDpgaApply(&state, channels, 1, 1, 0), 0);
    EXPECT_EQ(frame[0], 12);
    EXPECT_EQ(frame[79], 997);
    EXPECT_EQ(frame[159], 1995);
    frame.assign(kFrame, 1000);
    ASSERT_EQ(AudioDpgaApply(&state, channels, 1, 1, 0), 0);
    EXPECT_EQ(frame, std::vector<int16_t>(kFrame, 1995));
}

TEST(Dpga, LoudestChannelDecidesForAll)
{
    VqeDpgaState state = ready();
    std::vector<int16_t> quiet, loud;
    for (int i = 0; i < 2; ++i) {
        quiet.assign(kFrame, 1000);
        loud.assign(kFrame, 20000);
        int16_t* channels[] = {quiet.data(), loud.data()};
        ASSERT_EQ(AudioDpgaApply(&state, channels, 2, 0, 0x10), 0);
    }
    EXPECT_EQ(quiet, std::vector<int16_t>(kFrame, 1638));
    EXPECT_EQ(loud, std::vector<int16_t>(kFrame, 32767));
}

TEST(Dpga, RefusesWhatItCannotHold)
{
    VqeDpgaState state = ready();
    const struct {
        VqeDpgaParams params;
        int result;
    } cases[] = {{{0, 1, 0, 0, 0, 30}, -6}, {{0, 0, 0, 0, 0, 29}, -7}, {{1, 1, 0, 0, 0, 29}, -8}};
    for (const auto& test : cases) {
        EXPECT_EQ(AudioDpgaSetParams(&state, &test.params), test.result);
    }
    VqeDpgaParams kept{};
    AudioDpgaGetParams(&state, &kept);
    EXPECT_EQ(kept.gainDb, kParams.gainDb);
    std::vector<int16_t> frame(kFrame);
    int16_t* channels[] = {frame.data(), frame.data(), frame.data(), frame.data(), frame.data()};
    EXPECT_EQ(AudioDpgaApply(&state, channels, 5, 0, 0x43210), -5);
}

}  // namespace
