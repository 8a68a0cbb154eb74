/*
 * Checks the frame operations against values worked out by hand, above all where they round, clamp
 * or carry something over. The overlap-add is compared with a plain sum over a whole timeline, and
 * the gain ramp with bounds that hold for rising and falling targets. The last test feeds extreme
 * values to the arithmetic helpers on which such functions are built.
 */
#include "algo/fixed_frame/frame_ops.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "algo/common/test_tools.h"
#include "algo/fixed_frame/idioms.h"

namespace {

using namespace fix;
using testing::Each;
using testing::ElementsAre;

TEST(FrameOps, WindowsClampAndRound)
{
    const int16_t in[] = {kMin16, 3, -3, 1000};
    const int16_t window[] = {kMin16, 16384, 16384, kMax16};
    int32_t wide[6] = {1, 1, 1, 1, 1, 1};
    AudioCommonWindowPre(in, window, 4, 6, wide);
    // The first product would be 2^31 and clamps; 98304 is 2 * 3 * 16384. The ones set beforehand
    // show that the tail is really cleared.
    EXPECT_THAT(wide, ElementsAre(kMax32, 98304, -98304, 65534000, 0, 0));
    int16_t narrow[4];
    AudioCommonWindowPost(in, window, 4, narrow);
    // Halves round upwards: 1.5 becomes 2 and -1.5 becomes -1.
    EXPECT_THAT(narrow, ElementsAre(kMax16, 2, -1, 1000));

    const int32_t faded[] = {1001, -1001, 1 << 24, 1 << 22};
    const int16_t reciprocal_q7[] = {192, 192, 128, kMax16};
    AudioCommonRecoveryFromAddWin32(faded, wide, reciprocal_q7, 4);
    // 2^24 counts as 2^23. The last value is 2^22 * 32767 / 128, and the two zeros are left from
    // the windowing above.
    EXPECT_THAT(wide, ElementsAre(1502, -1501, 1 << 23, kMax16 << 15, 0, 0));
}

TEST(FrameOps, OverlapAddPutsEveryPartOfEveryBlockInItsPlace)
{
    for (const auto& [frame, block_len, extension] :
         {std::array{160, 512, 0}, {160, 512, 32}, {80, 256, 32}, {320, 1024, 128}}) {
        const int reach = extension + block_len / 2 - frame;
        std::vector<int32_t> history1(static_cast<size_t>(reach + frame));
        std::vector<int32_t> history2(static_cast<size_t>(reach));
        const AudioCommonOverlapContext context = {5, extension, frame, block_len, history1.data(), history2.data()};

        std::vector<int32_t> sum(static_cast<size_t>(8 * frame));
        std::vector<int32_t> out(static_cast<size_t>(frame));
        for (int number = 0; number < 5; ++number) {
            const std::vector<int32_t> block = test_signal(block_len, number + 1);
            for (int i = 0; i < 2 * frame + reach; ++i) {
                // The reference puts each block one frame after the last and takes its first
                // `extension` samples from the block's end, through the modulo.
                sum[static_cast<size_t>(number * frame + i)] +=
                    block[static_cast<size_t>((i - extension + block_len) % block_len)];
            }
            AudioCommonOverlap2frame(block.data(), out.data(), &context);
            for (int i = 0; i < frame; ++i) {
                // Later blocks start after this frame, so its sum is already complete. Adding 16
                // rounds the shift by 5.
                ASSERT_EQ(out[static_cast<size_t>(i)], (sum[static_cast<size_t>(number * frame + i)] + 16) >> 5);
            }
        }
    }
}

TEST(FrameOps, GainsRoundInTheirOwnWays)
{
    const int16_t in[] = {3, -3, kMax16, kMin16};
    int16_t out[4];
    AudioCommonGain(in, out, 1536, 10, 4);
    EXPECT_THAT(out, ElementsAre(5, -4, kMax16, kMin16));
    // A negative q shifts left: 3 * 3 * 2 = 18.
    AudioCommonGain(in, out, 3, -1, 4);
    EXPECT_THAT(out, ElementsAre(18, -18, kMax16, kMin16));
    std::ranges::copy(in, out);
    AudioCommonGainFrm(out, 1536, 10, 4);
    // Rounded down, 4.5 gives 4 and -4.5 gives -5, where the rounding version gave 5 and -4.
    EXPECT_THAT(out, ElementsAre(4, -5, kMax16, kMin16));
    AudioCommonGainFrm(out, 1536, 40, 4);
    // A shift beyond the word's width leaves just the sign, 0 or -1.
    EXPECT_THAT(out, ElementsAre(0, -1, 0, -1));
}

TEST(FrameOps, VolumeRampAndCrossFade)
{
    std::vector<int16_t> samples(160, 10000);
    // The step is 32 * (102 - 1024) / 160 = -184.4, taken down to -185. It is added before the
    // first sample, so the gain runs from 32582 to 32767 - 160 * 185 = 3167, which turns 10000
    // into 9943 and 966.
    AudioSimpleFadin(samples.data(), 1024, 102, 10, 160);
    EXPECT_EQ(samples.front(), 9943);
    EXPECT_EQ(samples.back(), 966);
    samples.assign(160, 10000);
    AudioSimpleFadin(samples.data(), 1024, 1024, 10, 160);
    EXPECT_THAT(samples, Each(9999));

    samples.assign(80, 10000);
    AudioCommonFadeFrm(samples.data(), std::vector<int16_t>(64, -2000).data());
    // Sample 32 is an even mix, 5000 - 1000 = 4000, and sample 64 is the first one left untouched.
    EXPECT_THAT((std::vector{samples[0], samples[32], samples[63], samples[64]}),
                ElementsAre(-2000, 4000, 9812, 10000));
}

TEST(FrameOps, GainRampNeverPassesItsTarget)
{
    const std::vector<int32_t> in(160, 32768);
    std::vector<int32_t> out(160);
    for (const int32_t target : {32768, 32769, 32767, 32900, 32600, 100, 60000}) {
        int32_t gain = 32768;
        AudioCommonTimeGainCtrl(in.data(), out.data(), &gain, target, 15, 160);
        EXPECT_EQ(out.back(), gain);
        EXPECT_GE(gain, std::min(target, 32768));
        EXPECT_LE(gain, std::max(target, 32768));
        // Whole steps can end short of the target: up to 60000 they are 170 each, and 160 of them
        // stop 32 below it. The largest step, down to 100, is 205.
        EXPECT_NEAR(gain, target, 205);
        EXPECT_NEAR(out[79], (32768 + target) / 2, 130) << target;
    }
}

TEST(FrameOps, EnergyAndSmoothersClamp)
{
    EXPECT_EQ(AudioCommonSpeechEner(std::vector<int16_t>(160, 1000).data(), 160), 160 * 3906);
    // 640 squares of 2^22 make about 2.7 * 10^9, more than 32 bits hold.
    EXPECT_EQ(AudioCommonSpeechEner(std::vector<int16_t>(640, kMin16).data(), 640), kMax32);
    EXPECT_EQ(AudioCommonSmooth32X32AlphaQ31(1000, -200, q31(0.25)), 100);

    int32_t state[] = {1000, kMax32, -5};
    const int32_t fresh[] = {2000, kMin32, 0};
    const int16_t keep[] = {q15(0.75), q15(0.5), q15(0.5)};
    AudioCommonVecSmoothByFrm(state, fresh, keep, 3);
    // The second difference clamps to kMax32; half of it added to kMin32 gives -2^30. The third,
    // -2.5, rounds up to -2.
    EXPECT_THAT(state, ElementsAre(1250, -(1 << 30), -2));

    int16_t old[] = {1000, kMax16, -5};
    const int16_t fresh16[] = {2000, kMin16, 0};
    AudioCommonSmoothByFrmInt16(old, old, fresh16, q15(0.5), 3);
    EXPECT_THAT(old, ElementsAre(1500, -16384, -2));
}

TEST(Idioms, ExtremesDoNotWrap)
{
    EXPECT_EQ(shr_round32(kMax32, 1), 1 << 30);
    EXPECT_EQ(shr_round32(-5, 40), 0);
    // Adding half a unit before the shift would already overflow here.
    EXPECT_EQ(shr_round64(kMax64, 63), 1);
    // kMin32 squared is 2^62, and two of those make 2^63, one more than kMax64.
    EXPECT_EQ(power64(kMin32, kMin32), kMax64);
    EXPECT_EQ(power2_64(kMin32, 0), kMax64);
    const int32_t values[] = {kMax32, 65535, 65535};
    EXPECT_EQ(energy2_64(values, 1), 2 * int64_t{kMax32} * kMax32);
    EXPECT_EQ(energy2_64(values + 1, 2), 4 * int64_t{65535} * 65535);
    // The first value alone gives 2^63 - 2^33 + 2, which still fits; the other two add almost 2^34
    // and push the sum over the limit.
    EXPECT_EQ(energy2_64(values, 3), kMax64);
}

}  // namespace
