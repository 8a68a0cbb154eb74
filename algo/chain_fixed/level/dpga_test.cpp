/*
 * Feeds the pre-gain frames of constant level, so that a frame's last sample shows the gain it
 * ended with. pre_gain makes a state for frames of 160 samples, and run sends four channels
 * through it in place. The state carries over from one run to the next, which the tests of falling
 * and rising build on.
 */
#include "algo/chain_fixed/level/dpga.h"

#include <gtest/gtest.h>

#include <array>

namespace {

using Frame = std::array<int16_t, 160>;

AudioDpgaState2 pre_gain(const AudioDpgaParams2& params)
{
    AudioDpgaState2 state;
    EXPECT_EQ(AudioDpgaInit2(&state, 1), 0);
    EXPECT_EQ(AudioDpgaSetParams2(&state, &params), 0);
    return state;
}

// One frame of steady channels; what each ends with.
std::array<int, 4> run(AudioDpgaState2& state, const std::array<int16_t, 4>& levels)
{
    Frame frames[4];
    for (size_t k = 0; k < 4; ++k) {
        frames[k].fill(levels[k]);
    }
    EXPECT_EQ(AudioDpgaApply2(&state, frames[0].data(), frames[1].data(), frames[2].data(), frames[3].data(), 4), 0);
    return {frames[0].back(), frames[1].back(), frames[2].back(), frames[3].back()};
}

TEST(FixedPreGain, WorkedValues)
{
    // 0 dB comes out as 1028 in Q10, not 1024, so 1000 becomes 1000 * 1028 / 1024 = 1004 further
    // down.
    for (const auto& [gain_db, gain_q10] : {std::pair<uint8_t, int>{0, 1028}, {6, 2039}, {29, 28855}}) {
        EXPECT_EQ(pre_gain({-6, 1, 0, 0, 0, gain_db, 0}).gainQ10, gain_q10);
    }
    AudioDpgaState2 state = pre_gain({-6, 1, 0, 0, 0, 0, kAudioDpgaIndependent});
    EXPECT_EQ(state.limitAmp, 27612);
    EXPECT_EQ(run(state, {1000})[0], 1004);
    EXPECT_EQ(pre_gain({13, 1, 0, 0, 0, 0, 0}).limitAmp, 65535);
}

TEST(FixedPreGain, FallsAtOnceAndRisesEverFaster)
{
    // The limit is -6 dB, about 16420, and 12 dB would take 20000 far past it, so channel 0 ends
    // at a factor of 0.82. Channel 1 has its own gain and keeps 3.98.
    AudioDpgaState2 state = pre_gain({-24, 10, 328, 6554, 65535, 12, kAudioDpgaIndependent});
    const std::array<int, 4> burst = run(state, {20000, 1000});
    EXPECT_NEAR(burst[0], 16420, 100) << "-6 dB";
    EXPECT_NEAR(burst[1], 3981, 30);

    std::vector<int> after;
    for (int frame = 0; frame < 60; ++frame) {
        after.push_back(run(state, {1000})[0]);
    }
    EXPECT_LT(after[1], 1100);
    // The coefficient grows from 0.01 to 0.2 over 20 frames, so a later frame gains more although
    // less distance is left.
    EXPECT_GT(after[5] - after[4], after[2] - after[1]);
    EXPECT_NEAR(after.back(), 3981, 30);
}

TEST(FixedPreGain, ComesBackHoweverSmallItsCoefficient)
{
    const struct {
        uint16_t riseCoefStart, riseCoefEnd;
        int after6s;
    } cases[] = {{0, 1, 1004}, {5, 5, 1004}, {0, 50, 1004}, {0, 0, 550}};
    // The burst leaves a factor of 0.55, some 470 units of Q10 below the wanted one. A coefficient
    // of 1 / 32768 makes less than one unit of that, which plain rounding would drop.
    for (const auto& [start, end, after] : cases) {
        AudioDpgaState2 state = pre_gain({-24, 255, start, end, 32767, 0, kAudioDpgaIndependent});
        run(state, {30000});
        EXPECT_NEAR(run(state, {1000})[0], 550, 5);
        for (int frame = 0; frame < 599; ++frame) {
            run(state, {1000});
        }
        EXPECT_NEAR(run(state, {1000})[0], after, 20) << end;
    }
}

TEST(FixedPreGain, TheCoefficientStopsAtItsEnd)
{
    const auto rise = [](uint16_t start) {
        AudioDpgaState2 state = pre_gain({-24, 255, start, 300, 32767, 29, kAudioDpgaIndependent});
        // One frame short of the ramp's 510. Steps of 1 would have passed 300 by now, so both
        // starts agree only if the coefficient is held at its end.
        state.channels[0].riseFrames = 2 * 255 - 1;
        state.channels[0].gainQ10 = 1024;
        run(state, {10});
        return state.channels[0].gainQ10;
    };
    EXPECT_EQ(rise(0), rise(300));
}

TEST(FixedPreGain, LinkedChannelsFollowTheLoudestThatHasASay)
{
    AudioDpgaState2 state = pre_gain({-24, 1, 0, 0, 32767, 12, 0b0011});
    // The limit allows 8210 a factor of 2. Channel 2 has no say, so it is doubled too, past the
    // limit.
    const std::array<int, 4> ends = run(state, {1000, 8210, 15000, -2000});
    for (const auto& [end, doubled] :
         {std::pair{ends[0], 2000}, {ends[1], 16420}, {ends[2], 30000}, {ends[3], -4000}}) {
        EXPECT_NEAR(end, doubled, std::abs(doubled) / 100);
    }
}

TEST(FixedPreGain, Refusals)
{
    AudioDpgaState2 state = pre_gain({0, 1, 0, 0, 0, 0, 0});
    Frame frame{};
    int16_t* const samples = frame.data();
    // Apply refuses this state's mask of 0 as well, so these two also show that pointers and count
    // are checked first.
    EXPECT_EQ(AudioDpgaApply2(&state, samples, nullptr, nullptr, nullptr, 2), kAudioDpgaNoChannel);
    EXPECT_EQ(AudioDpgaApply2(&state, samples, samples, samples, samples, 5), kAudioDpgaBadChannelCount);
    const std::pair<AudioDpgaParams2, int32_t> cases[] = {{{0, 1, 0, 0, 0, 30, 0}, kAudioDpgaGainTooHigh},
                                                          {{0, 0, 0, 0, 0, 0, 0}, kAudioDpgaNoRamp},
                                                          {{0, 1, 0, 0, 0, 0, 17}, kAudioDpgaBadChannelMask}};
    for (const auto& [params, code] : cases) {
        EXPECT_EQ(AudioDpgaSetParams2(&state, &params), code);
    }
    EXPECT_EQ(AudioDpgaApply2(&state, samples, nullptr, nullptr, nullptr, 1), kAudioDpgaBadChannelMask);
    EXPECT_EQ(AudioDpgaSetParams2(&state, nullptr), kAudioDpgaNoParams);
    EXPECT_EQ(AudioDpgaGetParams2(nullptr, &state.params), kAudioDpgaNoState);
    EXPECT_EQ(AudioDpgaInit2(&state, 3), kAudioDpgaBadRate);
}

}  // namespace
