/*
 * Feeds frames of constant level, or of a generated call, to AudioDpgaApply and checks the samples
 * that it leaves in the buffer. Most tests start from ready(), whose parameters reach the wanted
 * gain within one frame, so the expected samples can be worked out by hand. Others set slower
 * ramps to see how the gain behaves over hundreds of frames. Since a frame is changed in place,
 * each one is filled anew before the next call.
 */
#include "algo/vqe/level/dpga.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "algo/vqe/level/level_call.h"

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
    // Base 1 with a map of 0 selects the second entry, so the null in front of it is not looked
    // at.
    VqeDpgaState state = ready();
    std::vector<int16_t> frame(kFrame, 1000);
    int16_t* channels[] = {nullptr, frame.data()};
    ASSERT_EQ(AudioDpgaApply(&state, channels, 1, 1, 0), 0);
    // The gain rises from 0 to 1.9953 in 160 equal steps. The first sample gets one step, 1000 *
    // 1.9953 / 160 = 12.47, and sample 79 gets half of the gain, 997.6; fractions are dropped.
    EXPECT_EQ(frame[0], 12);
    EXPECT_EQ(frame[79], 997);
    EXPECT_EQ(frame[159], 1995);
    frame.assign(kFrame, 1000);
    ASSERT_EQ(AudioDpgaApply(&state, channels, 1, 1, 0), 0);
    EXPECT_EQ(frame, std::vector<int16_t>(kFrame, 1995));
}

TEST(Dpga, AShorterRampInTheMiddleOfAReleaseGivesNoBurst)
{
    VqeDpgaState state = ready();
    VqeDpgaParams params = {0, 100, 0, 16384, 32768, 6};
    ASSERT_EQ(AudioDpgaSetParams(&state, &params), 0);
    for (int i = 0; i < 220; ++i) {
        if (i == 200) {
            // By now the release may have counted up to 199. The new ramp has a step of 0.25, so
            // without the limit in SetParams the share would be 200 * 0.25 = 50, and the gain
            // would shoot far past its target.
            params.rampFrames = 1;
            params.gainDb = 7;
            ASSERT_EQ(AudioDpgaSetParams(&state, &params), 0);
        }
        std::vector<int16_t> frame(kFrame, 1000);
        int16_t* channels[] = {frame.data()};
        ASSERT_EQ(AudioDpgaApply(&state, channels, 1, 0, 0), 0);
        // 7 dB is a factor of 2.2387, which takes 1000 to just under 2239.
        ASSERT_LE(frame.back(), 2239) << "more than 7 dB in frame " << i;
    }
}

TEST(Dpga, AShareAboveOneCountsAsOne)
{
    VqeDpgaState one = ready(), above = ready();
    const VqeDpgaParams params = {0, 1, 65535, 65535, 65535, 6};
    ASSERT_EQ(AudioDpgaSetParams(&above, &params), 0);
    for (int i = 0; i < 20; ++i) {
        // Every fourth frame is loud enough to press the gain down, so both the falling and the
        // rising share are compared.
        std::vector<int16_t> expected(kFrame, i % 4 == 3 ? 30000 : 1000), frame = expected;
        int16_t* channels[] = {expected.data(), frame.data()};
        ASSERT_EQ(AudioDpgaApply(&one, channels, 1, 0, 0), 0);
        ASSERT_EQ(AudioDpgaApply(&above, channels, 1, 1, 0), 0);
        ASSERT_EQ(frame, expected) << "frame " << i;
    }
    VqeDpgaParams kept{};
    AudioDpgaGetParams(&above, &kept);
    // The parameters come back as they were given; the limit applies to the shares derived from
    // them.
    EXPECT_EQ(kept.rampStartQ15, 65535);
}

TEST(Dpga, NoRampLeavesTheTalkerMuted)
{
    const struct {
        uint8_t frames;
        uint16_t start, end;
    } ramps[] = {{1, 0, 0}, {255, 1, 1}, {1, 32768, 0}, {8, 3277, 0}, {255, 0, 32768}, {1, 150, 150}};
    // Several of these ramps end at a share of 0 or close to it, where the gain would practically
    // stand still without the least share.
    for (const auto& ramp : ramps) {
        VqeDpgaState state;
        ASSERT_EQ(AudioDpgaInit(&state, 16000, kFrame), 0);
        const VqeDpgaParams params = {0, ramp.frames, ramp.start, ramp.end, 32768, 6};
        ASSERT_EQ(AudioDpgaSetParams(&state, &params), 0);
        // At the start of a call, and after a shout.
        for (const int16_t before : {0, 32767}) {
            std::vector<int16_t> frame;
            for (int i = 0; i <= 400; ++i) {
                frame.assign(kFrame, i == 0 ? before : int16_t{1000});
                int16_t* channels[] = {frame.data()};
                ASSERT_EQ(AudioDpgaApply(&state, channels, 1, 0, 0), 0);
            }
            // At the least share of 100 / 32768 a gain that starts from 0 has covered about 70.6%
            // of its way after these 401 frames, just above the bound. The second round goes on
            // with the same state.
            EXPECT_GT(frame.back(), 1995 * 0.7) << ramp.start << " to " << ramp.end << " after " << before;
        }
    }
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
    // 20000 times 1.9953 would pass full scale, so the gain stops at 32768 / 20000 = 1.6384 for
    // both channels. The first frame still ramps up; the second holds that gain from its first
    // sample.
    EXPECT_EQ(quiet, std::vector<int16_t>(kFrame, 1638));
    EXPECT_EQ(loud, std::vector<int16_t>(kFrame, 32767));
}

// Two microphones in turns the louder one; the gain falls at once and returns slowly.
TEST(Dpga, KeepsItsBits)
{
    VqeDpgaState state = ready();
    const VqeDpgaParams params = {-3, 8, 3277, 16384, 29491, 9};
    ASSERT_EQ(AudioDpgaSetParams(&state, &params), 0);
    LevelCall calls[] = {LevelCall(1), LevelCall(2)};
    // Puts the second call 60 frames ahead, so that the two do not run in step.
    for (int frame = 0; frame < 60; ++frame) {
        calls[1].next(kFrame);
    }
    Crc32 checksum;
    for (int frame = 0; frame < 640; ++frame) {
        std::vector<int16_t> mics[2];
        for (int mic = 0; mic < 2; ++mic) {
            for (const int32_t sample : calls[mic].next(kFrame)) {
                mics[mic].push_back(static_cast<int16_t>(std::clamp(sample, -32768, 32767)));
            }
        }
        // The list is reversed and the map of 0x01 reverses it again, so channel 0 is mics[0].
        int16_t* channels[] = {mics[1].data(), mics[0].data()};
        ASSERT_EQ(AudioDpgaApply(&state, channels, 2, 0, 0x01), 0);
        for (const std::vector<int16_t>& mic : mics) {
            for (const int16_t sample : mic) {
                checksum.add(int32_t{sample});
            }
        }
    }
    EXPECT_EQ(checksum.value(), 1093109273u);
}

TEST(Dpga, RefusesWhatItCannotHold)
{
    VqeDpgaState state = ready();
    const struct {
        VqeDpgaParams params;
        int result;
    } cases[] = {{{0, 1, 0, 0, 0, 30}, kVqeDpgaBadGain},
                 {{0, 0, 0, 0, 0, 29}, kVqeDpgaBadRamp},
                 {{1, 1, 0, 0, 0, 29}, kVqeDpgaBadCeiling}};
    for (const auto& test : cases) {
        EXPECT_EQ(AudioDpgaSetParams(&state, &test.params), test.result);
    }
    VqeDpgaParams kept{};
    AudioDpgaGetParams(&state, &kept);
    // A refused set must not have touched the parameters from ready().
    EXPECT_EQ(kept.gainDb, kParams.gainDb);
    std::vector<int16_t> frame(kFrame);
    // Five valid pointers, so that the count alone can be the reason for the refusal.
    int16_t* channels[] = {frame.data(), frame.data(), frame.data(), frame.data(), frame.data()};
    EXPECT_EQ(AudioDpgaApply(&state, channels, 5, 0, 0x43210), kVqeDpgaBadChannels);
}

}  // namespace
