/*
 * Runs the dynamic range control as a host would, with Init, then SetParams, then Apply for each
 * frame, and compares what comes out with levels worked out from the curve. The Drc fixture holds
 * one channel's state and buffers, so gains and envelope carry over between calls on the same
 * object, and tests that need a clean start build a new one. Checksums over a longer signal pin
 * the exact output. The last tests call single pieces of the gain stage directly, without a
 * prepared state.
 */
#include "algo/vqe/level/drc.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "algo/vqe/level/level_call.h"

namespace {

constexpr int kFrame = 160;
constexpr int16_t kKnees[6] = {0, -160, -320, -480, -640, -800};

VqeDrcParams one_to_one()
{
    VqeDrcParams params = {0, 100, 10, 20, 100, {}, {}, {}, -960, -960, {}};
    std::copy_n(kKnees, 6, params.inputKnees);
    std::copy_n(kKnees, 6, params.outputLevels);
    return params;
}

// Must not be copied: the state points to channels inside its own memory, and a copied state would
// still point into the first object's.
struct Drc {
    explicit Drc(const VqeDrcParams& wanted) : params(wanted)
    {
        EXPECT_EQ(AudioVqeDrcInit(state(), 16000, 1, kFrame), 0);
        EXPECT_EQ(AudioVqeDrcSetParams(state(), &params), 0);
    }

    VqeDrcState* state() { return reinterpret_cast<VqeDrcState*>(memory.data()); }

    std::vector<int32_t> apply(const std::vector<int32_t>& in)
    {
        std::copy(in.begin(), in.end(), frame);
        int32_t* frames[] = {frame};
        EXPECT_EQ(AudioVqeVoiceDrcApply(state(), frames, scratch), 0);
        return std::vector<int32_t>(frame, frame + kFrame);
    }

    // The amplitude of a square wave after it has settled.
    int settle(int32_t level, int frames = 300)
    {
        std::vector<int32_t> in(kFrame), out;
        for (int i = 0; i < kFrame; ++i) {
            in[i] = i % 2 == 0 ? level : -level;
        }
        // 300 frames of 160 samples at 16 kHz are 3 s, time for the smoothed gain to arrive; the
        // state is kept, so a second call starts from the gain the first one left.
        for (int i = 0; i < frames; ++i) {
            out = apply(in);
        }
        // An even index falls on the positive half of the wave, and one this late lies behind the
        // fade at the frame's start.
        return out[kFrame - 2];
    }

    // The record's own type asks for only 2-byte alignment, and the calls have error codes for
    // misaligned pointers, so the buffers are all put on 8 bytes.
    alignas(8) VqeDrcParams params;
    alignas(8) int32_t frame[kFrame];
    // For one channel the scratch rule gives (2 * 160 + 8) + 160 + 10 = 498 words, which is 3 *
    // 160 + 18.
    alignas(8) int32_t scratch[3 * kFrame + 18];
    std::vector<uint64_t> memory = std::vector<uint64_t>(32);
};

TEST(Drc, PullsASingleOvershootBelowFullScale)
{
    std::vector<int32_t> in(kFrame);
    in[80] = 40000;
    std::vector<int32_t> out = Drc(one_to_one()).apply(in);
    EXPECT_NEAR(out[80], 32760, 1);
    // With the one loud sample cleared, the rest must be exactly 0, as any gain leaves silence
    // silent.
    out[80] = 0;
    EXPECT_EQ(out, std::vector<int32_t>(kFrame));
}

TEST(Drc, FollowsItsCurve)
{
    // Half the range above -20 dB, a quarter of a dB more for each dB below -50.
    VqeDrcParams params = one_to_one();
    params.outputLevels[0] = -160;
    params.outputLevels[1] = -240;
    params.lowestOutput = -1000;
    // Builds a new Drc for each level, so no point inherits the gain of the one before.
    const auto out_db = [&params](double in_db) {
        return 20 * std::log10(Drc(params).settle(std::lrint(32768 * std::pow(10, in_db / 20))) / 32768.0);
    };
    // 4 dB below the first knee at half slope is -10 - 2 = -12 dB. At -55 dB the last line falls
    // 12.5 dB over 10, so the output is -50 - 6.25 = -56.25 dB.
    EXPECT_NEAR(out_db(-4), -12, 0.3);
    EXPECT_NEAR(out_db(-30), -30, 0.3);
    EXPECT_NEAR(out_db(-55), -56.25, 0.5);
}

TEST(Drc, FirstFrameTakesItsGainAtOnce)
{
    VqeDrcParams params = one_to_one();
    std::fill_n(params.outputLevels, 6, int16_t{-800});  // all at -50 dB
    Drc drc(params);
    // -50 dB of full scale is 32768 * 10^-2.5, about 104, reached within a single frame.
    EXPECT_NEAR(drc.settle(10000, 1), 104, 5);
    // The gain of about 0.0104 left by the first call makes 10 of 1000; a gain that jumped to its
    // new target would give 104 again.
    EXPECT_NEAR(drc.settle(1000, 1), 10, 5) << "later ones come nearer by a tenth";
}

TEST(Drc, KeepsItsBits)
{
    VqeDrcParams raised = one_to_one();
    raised.preGainQuarterDb = 30;
    VqeDrcParams pressed = one_to_one();
    pressed.preGainQuarterDb = -12;
    pressed.release = 90;
    pressed.gainFall = 15;
    // The segments' slopes run from 70 / 160 to 400 / 160, so this curve narrows the range in some
    // places and widens it in others.
    const int16_t outputs[6] = {-100, -180, -250, -500, -700, -1100};
    std::copy_n(outputs, 6, pressed.outputLevels);
    pressed.lowestOutput = -1300;
    const std::pair<VqeDrcParams, uint32_t> cases[] = {
        {one_to_one(), 607403371}, {raised, 2068065624}, {pressed, 3693454065}};
    for (const auto& [params, expected] : cases) {
        Drc drc(params);
        LevelCall call(1);
        Crc32 checksum;
        for (int frame = 0; frame < 640; ++frame) {
            checksum.add(drc.apply(call.next(kFrame)));
        }
        // The pre-gain differs in each case and so names the one that failed; printed as int8_t it
        // would come out as a character.
        EXPECT_EQ(checksum.value(), expected) << int{params.preGainQuarterDb};
    }
}

TEST(Drc, EqualKneesKeepTheGain)
{
    VqeDrcParams params = one_to_one();
    params.lowestInput = params.inputKnees[5];
    // The lowest point shares the last knee's input, which leaves the line no width. Its output is
    // 160 / 16 = 10 dB lower, and 33 * 10^(-10 / 20) is about 10.4.
    EXPECT_NEAR(Drc(params).settle(33), 10, 1) << "10 dB below, as the lowest point says, but not muted";
}

TEST(Drc, ChecksItsParametersInOrder)
{
    Drc drc(one_to_one());
    const auto result = [&drc](auto change) {
        // Starting over from the valid record leaves each case with only its own change.
        drc.params = one_to_one();
        change(drc.params);
        return AudioVqeDrcSetParams(drc.state(), &drc.params);
    };
    EXPECT_EQ(result([](VqeDrcParams& p) { p.preGainQuarterDb = -41; }), kVqeDrcBadPreGain);
    EXPECT_EQ(result([](VqeDrcParams& p) { p.gainRise = 9; }), kVqeDrcBadGainRise);
    // Both first points are out of range here, so the code shows that the output level is looked
    // at before the input knee.
    EXPECT_EQ(result([](VqeDrcParams& p) { p.outputLevels[0] = p.inputKnees[0] = 1; }), kVqeDrcBadOutputLevel);
    EXPECT_EQ(result([](VqeDrcParams& p) { p.inputKnees[0] = 1; }), kVqeDrcBadInputKnee);
    EXPECT_EQ(result([](VqeDrcParams& p) { p.outputLevels[1] = 1; }), kVqeDrcBadOutputLevel);
    EXPECT_EQ(result([](VqeDrcParams& p) { p.outputLevels[5] = -1441; }), kVqeDrcBadOutputLevel);
    EXPECT_EQ(result([](VqeDrcParams& p) { p.inputKnees[5] = -1441; }), kVqeDrcBadInputKnee);
    // -600 is within range but lies above the knee before it, -640, and so breaks the falling
    // order.
    EXPECT_EQ(result([](VqeDrcParams& p) { p.inputKnees[5] = -600; }), kVqeDrcBadInputKnee);
    EXPECT_EQ(result([](VqeDrcParams& p) { p.lowestInput = 1; }), kVqeDrcBadLowestPoint);
    EXPECT_EQ(drc.state()->channels[0]->params.lowestInput, -960);  // a refused record is not kept
}

TEST(Drc, LetsNothingBelowTheLastKneeLeaveAboveIt)
{
    constexpr int kKnee = 104;  // -50 dB, in and out
    const struct {
        const char* lowest_point;
        int16_t input, output;
        bool falls;  // the line from there to the knee
    } cases[] = {{"below the knee", -960, -1200, false},
                 {"level with it", -960, -800, false},
                 {"left at 0, on the same line", 0, 0, false},
                 {"a step down", -800, -960, false},
                 {"above in its input", -799, -960, true},
                 {"above in its output", -960, -799, true},
                 {"a step up", -800, -799, true}};
    for (const auto& test : cases) {
        VqeDrcParams params = one_to_one();
        params.lowestInput = test.input;
        params.lowestOutput = test.output;
        // 33 is about -60 dB, 10 dB below the last knee.
        const int noise = Drc(params).settle(33);
        EXPECT_LE(noise, kKnee) << test.lowest_point;
        if (test.falls) {
            // The knee maps -50 dB to itself, a gain of 1, so 33 has to leave as 33.
            EXPECT_NEAR(noise, 33, 1) << test.lowest_point << ": the knee's gain goes on";
        }
    }
}

TEST(Drc, EachHalfOfADipRisesAwayFromItsCentre)
{
    const struct {
        void (*dip)(int32_t*, int32_t, int32_t);
        int first, last;  // from the centre
    } cases[] = {{AudioVqeDrcSevGain, 1, 8},
                 {AudioVqeDrcSevenStepGain, -8, -1},
                 {AudioVqeDrcMultGainNineStepGain, 1, 4},
                 {AudioVqeDrcMultGainNineGain, -4, -1},
                 {AudioVqeDrcMultGainPreventClippingProcessFivePointGain, 0, 2}};
    // 19 samples reach 9 to either side, one more than the longest half, so a write just past its
    // end shows up.
    constexpr int kCentre = 9;
    for (const auto& [dip, first, last] : cases) {
        std::vector<int32_t> samples(2 * kCentre + 1, 32768), expected = samples;
        dip(&samples[kCentre], 16000, 1000);
        for (int k = first; k <= last; ++k) {
            // A sample of 32768 is 1.0 in Q15 and turns into the gain itself: 16000 + 8 * 1000 =
            // 24000 at the far end of the longest half.
            expected[kCentre + k] = 16000 + 1000 * std::abs(k);
        }
        EXPECT_EQ(samples, expected) << first << " to " << last;
    }
}

TEST(Drc, EachSegmentOfTheCurveHasItsSlope)
{
    const int32_t slopes_q15[] = {8192, 16384, 24576, 32768, 40960, 49152};
    std::vector<int32_t> rises;
    for (const auto segment :
         {AudioVqeVoiceDrcGainApplyDbGainTransformGainOne, AudioVqeVoiceDrcGainApplyDbGainTransformGainSecond,
          AudioVqeVoiceDrcGainApplyDbGainTransformGainThird, AudioVqeVoiceDrcGainApplyDbGainTransformGainFour,
          AudioVqeVoiceDrcGainApplyDbGainTransformGainFive, AudioVqeVoiceDrcGainApplyDbGainTransformGainSix}) {
        rises.push_back(segment(103, slopes_q15));
    }
    // Each function takes the next slope, and the products are rounded: 103 * 0.25 = 25.75 gives
    // 26, and 103 * 1.5 = 154.5 gives 155.
    EXPECT_EQ(rises, (std::vector<int32_t>{26, 52, 77, 103, 129, 155}));
}

TEST(Drc, EachFrameFadesInFromTheLastOnesGain)
{
    VqeDrcChannel channel{};
    channel.endGainQ15 = 16384;
    const std::vector<int32_t> in(64, 6400);
    std::vector<int32_t> out(64, 640);
    AudioVqeDrcMultGainLastPartVs(&channel, in.data(), out.data());
    // The old gain of 0.5 would make 3200 of 6400, and out already holds 640 from the new gain.
    // The new share grows by 1/64 with each sample: first (63 * 3200 + 640) / 64 = 3160, halfway
    // 1920, and at the 64th only the new value.
    EXPECT_EQ(out[0], 3160);
    EXPECT_EQ(out[31], 1920);
    EXPECT_EQ(out[63], 640);
}

}  // namespace
