/*
 * Runs the DRC through its stages and compares the gain measured on tones with the curve. curve
 * writes knees in whole dB, and fields it doesn't set are 0, which means no smoothing and no
 * makeup gain. Most tests set up a fresh set of stages for each case, because gain, levels and the
 * makeup ramp carry over; the test of the held level keeps one set on purpose. The global makeup
 * gain outlives a test and is put back by the one that changes it.
 */
#include <gtest/gtest.h>

#include "algo/chain_fixed/level/test_stages.h"

namespace {

using namespace level_test;
using namespace signals;

constexpr AudioDrcParams curve(std::array<int, 4> in_db, std::array<int, 4> out_db, int bottom_db)
{
    AudioDrcParams params{};
    for (int i = 0; i < kAudioDrcKnees; ++i) {
        params.inputHalfDb[i] = static_cast<int8_t>(2 * in_db[i]);
        params.outputHalfDb[i] = static_cast<int8_t>(2 * out_db[i]);
    }
    params.bottomDb = static_cast<int8_t>(bottom_db);
    return params;
}

// Output equals input at each knee, so the curve's gain is 0 dB and what remains is makeup gain
// and rounding.
constexpr AudioDrcParams kStraight = curve({-40, -30, -20, -5}, {-40, -30, -20, -5}, -50);
// Cuts quiet levels, lifts the middle and cuts again near the top. Its lift is what makes the
// level weights count.
constexpr AudioDrcParams kBent = curve({-45, -35, -20, -4}, {-49, -29, -18, -10}, -55);

TEST(FixedDrc, RefusesAndKeepsTheOldParameters)
{
    // The fifth case breaks both rules: its outputs fall at the second knee, its inputs repeat at
    // the third. The knees are checked pair by pair, so the outputs are reported.
    const std::pair<AudioDrcParams, int32_t> cases[] = {
        {{}, kAudioDrcKneesOutOfOrder},
        {curve({-40, -30, -20, 1}, {}, -50), kAudioDrcKneesOutOfOrder},
        {curve({-40, -30, -20, 0}, {}, -40), kAudioDrcKneesOutOfOrder},
        {curve({-40, -30, -30, 0}, {}, -50), kAudioDrcKneesOutOfOrder},
        {curve({-40, -30, -30, 0}, {-9, -10, 0, 0}, -50), kAudioDrcOutputsOutOfOrder},
        {curve({-40, -30, -20, 0}, {0, 0, 0, -1}, -50), kAudioDrcOutputsOutOfOrder},
    };
    Stages stages(kUp);
    AudioDrcState* const state = stages.drc.get();
    stages.use(kBent);
    for (const auto& [params, code] : cases) {
        EXPECT_EQ(AudioDrcSetParams(state, &params), code);
    }
    AudioDrcParams stored{};
    // Set to something else than the stored 0, to show that GetParams leaves the caller's byte
    // alone. It is then cleared for the comparison.
    stored.unused = 9;
    EXPECT_EQ(AudioDrcGetParams(state, &stored), kAudioDrcOk);
    EXPECT_EQ(std::exchange(stored.unused, 0), 9);
    EXPECT_EQ(bytes_of(stored), bytes_of(kBent));

    int32_t* const block = stages.block.data();
    const auto apply = [&](AudioDrcState* drc, const int32_t* in, int32_t* out) {
        return AudioDrcApply(drc, &stages.common(), in, out, stages.frames.scratch());
    };
    EXPECT_EQ(AudioDrcInit(nullptr, 1, 0), kAudioDrcNoState);
    EXPECT_EQ(AudioDrcInit(state, 3, 0), kAudioDrcBadRate);
    EXPECT_EQ(AudioDrcSetParams(state, nullptr), kAudioDrcNoParams);
    EXPECT_EQ(apply(nullptr, block, block), kAudioDrcNoState);
    EXPECT_EQ(apply(state, nullptr, block), kAudioDrcNoInput);
    EXPECT_EQ(apply(state, block, nullptr), kAudioDrcNoOutput);
    // Breaks the head guard, the state's first word. This comes last, since Apply refuses the
    // state from here on.
    stages.drc.words[0] = 0;
    EXPECT_EQ(apply(state, block, block), kAudioDrcGuardBroken);
}

TEST(FixedDrc, FollowsItsCurve)
{
    // Peaks in and out. Below the bottom and above the top knee nothing is changed.
    const std::pair<double, double> points[] = {{-58, -58}, {-50, -52}, {-40, -39}, {-35, -29},
                                                {-20, -18}, {-12, -14}, {-6, -11},  {-2, -2}};
    for (const Direction direction : {kUp, kDown}) {
        for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
            for (const auto& [in_db, out_db] : points) {
                Stages stages(direction, rate_index);
                stages.use(kBent);
                EXPECT_NEAR(in_db + stages.tone_gain_db(300, sine_with_peak(in_db)), out_db, 0.6)
                    << direction << " " << stages.rate << " " << in_db;
            }
        }
    }
}

TEST(FixedDrc, AimsNoHigherThan20DbAboveFullScale)
{
    Stages stages(kUp);
    // The last output counts as 20 dB, which makes the slope 30 / 12 = 2.5: -11 comes out at -7.5,
    // a gain of 3.5 dB. With 60 dB it would be about 6.8.
    stages.use(curve({-50, -30, -12, 0}, {-50, -18, -10, 60}, -60));
    EXPECT_NEAR(stages.tone_gain_db(300, sine_with_peak(-11)), 3.5, 0.6);
}

TEST(FixedDrc, RampsInWholeSteps)
{
    // 0 dB is 120 units above the gain at the start: less than a step for each of 160 samples, one for each of 80.
    for (const auto& [rate_index, last] : {std::pair(kRateIndex16k, 30000), std::pair(kRateIndex8k, 30109)}) {
        Stages stages(kUp, rate_index);
        stages.use(kStraight);
        std::vector<int32_t> block(stages.common().fftLen, 30000);
        AudioDrcApply(stages.drc.get(), &stages.common(), block.data(), block.data(), stages.frames.scratch());
        EXPECT_TRUE(std::ranges::is_sorted(block));
        // At 8 kHz the ramp takes 120 steps of one unit, past the frame's 80 samples, and adds
        // just over 109 to 30000.
        EXPECT_EQ(block.back(), last);
    }
}

TEST(FixedDrc, HoldsTheLevelOfACurveThatLifts)
{
    AudioDrcParams params = kBent;
    // One weight is enough to hold the level. With attack at 0 a rise is taken over whole; with 40
    // / 4096 a fall still has about 37% of its way to go after 100 frames.
    params.levelReleaseQ12 = 40;
    Stages stages(kUp);
    stages.use(params);
    EXPECT_NEAR(stages.tone_gain_db(300, sine_with_peak(-6)), -5, 0.5);
    EXPECT_LT(stages.tone_gain_db(300, sine_with_peak(-35)), 1);
    EXPECT_NEAR(stages.tone_gain_db(300, sine_with_peak(-35), 5), 6, 0.5);
}

TEST(FixedDrc, ReachesItsCurveWithTheLargestWeights)
{
    for (const uint8_t weight : {128, 255}) {
        AudioDrcParams params = kBent;
        // With 255 a frame covers 1 / 256 of the distance. From -5 to 6 dB is some 47000 units,
        // and below 40960 that share is under one unit for each of 160 samples, so the smallest
        // step has to finish the rise.
        params.cutSmoothingQ8 = params.liftSmoothingQ8 = weight;
        params.levelAttackQ12 = params.levelReleaseQ12 = weight;
        Stages stages(kUp);
        stages.use(params);
        EXPECT_NEAR(stages.tone_gain_db(300, sine_with_peak(-6), 15), -5, 0.5);
        EXPECT_NEAR(stages.tone_gain_db(300, sine_with_peak(-35), 15), 6, 0.5);
    }
}

TEST(FixedDrc, BringsTheDownlinksMakeupInSlowly)
{
    const struct {
        Direction direction;
        int8_t makeupQuarterDb, rampTens;
        double firstDb, lastDb;  // after 0.2 s and at the end
        int16_t wordQ12;
    } cases[] = {
        {kUp, 6, 5, 1.5, 1.5, 4096},
        {kDown, 6, -5, 1.5, 1.5, 4866},  // a ramp of no length
        {kDown, 48, 5, 3.5, 12, 16302},
        {kDown, 80, -5, 20, 20, 32767},  // more than the ramp's word holds
    };
    for (const auto& c : cases) {
        AudioDrcParams params = kStraight;
        params.makeupQuarterDb = c.makeupQuarterDb;
        params.makeupRampTens = c.rampTens;
        Stages stages(c.direction);
        stages.use(params);
        EXPECT_NEAR(stages.tone_gain_db(300, -40), c.firstDb, 0.3);
        EXPECT_NEAR(stages.tone_gain_db(300, -40, 1.2), c.lastDb, 0.2);
        EXPECT_NEAR(stages.common().drcWords.gainQ12, c.wordQ12, c.wordQ12 == 4866 ? 0 : 16);
        if (c.direction == kDown) {
            // Unlike the ramp's word, the global isn't cut to 16 bits and shows the full 20 dB,
            // 40960.
            EXPECT_NEAR(20 * std::log10(g_audioDnDrcGain / 4096.0), c.lastDb, 0.05);
        }
    }
    g_audioDnDrcGain = 4096;
}

}  // namespace
