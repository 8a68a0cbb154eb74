// The rules that raise and lower the estimate of the residual echo.
#include <gtest/gtest.h>

#include "algo/aec_fixed/test_canceller.h"

namespace {

using namespace aec_fixed;
using Powers = std::vector<int64_t>;

constexpr int32_t kOneQ28 = 1 << 28;

std::vector<int32_t> factors_of(TestAec& aec, int32_t base_q15)
{
    std::vector<int32_t> factors(kMaxBins, kOneQ28);
    AecResAdjustRatio2(aec.state(), factors.data(), 28, base_q15);
    return factors;
}

TEST(FixedAecResidual, TheHandsetRaisesToThePredictionWithEchoAloneAndCapsInDoubleTalk)
{
    TestAec aec;
    const Powers far_power(kMaxBins, 8000000), predicted(kAecErlBins, 1000);
    const auto adjusted = [&](int64_t estimate) {
        Powers res_echo(kMaxBins, estimate);
        AecResAdjusts(aec.state(), res_echo.data(), far_power.data(), predicted.data(), 0);
        return Powers{res_echo[2], res_echo[3], res_echo[127], res_echo[128]};
    };
    EXPECT_EQ(adjusted(10), (Powers{10, 1000000, 1000000, 1000000}));  // nothing has been learnt

    aec->erl.erlUpdateCount = 11;
    aec->erl.erlGainMax = qn(1.0 / 64, kAecErlBits);
    aec->talk.singleTalk = 1;
    EXPECT_EQ(adjusted(10), (Powers{10, 4000, 4000, 250000}));

    aec->talk.echoScene = kAecDoubleTalk;
    EXPECT_EQ(adjusted(80000), (Powers{4000, 4000, 4000, 80000}));
    aec->devMode = kVoiceHeadset;
    EXPECT_EQ(adjusted(80000), (Powers{4000, 4000, 4000, 10000}));
}

TEST(FixedAecResidual, HandsFreeFactors)
{
    TestAec aec(TestAec::plain_tuning(), kVoiceHandsFree);
    aec->stats.errOverNoise = 1;
    aec->stats.cohFarMicLow = 21000;
    aec->stats.farMuteHold = 5;
    std::vector<int32_t> expected(kMaxBins, 2 * kOneQ28);
    std::fill_n(expected.begin(), 20, kOneQ28);
    std::fill_n(expected.begin(), 14, 2684355);
    EXPECT_EQ(factors_of(aec, 32768), expected);

    // In double talk: what has been learnt, times the band's threshold, times the base.
    aec->stats.errOverNoise = 0;
    aec->talk.echoScene = kAecDoubleTalk;
    aec->erl.erlUpdateCount = 21;
    std::fill_n(aec->erl.hfErlGain, kMaxBins, qn(1.0 / 16, kAecErlBits));
    std::ranges::copy(std::array{qn(1, 15), qn(2, 15), qn(20, 15), qn(3, 15)}, aec->erl.erlBandThr);
    const std::vector<int32_t> factors = factors_of(aec, 65536);
    for (const auto& [bin, sixteenths] :
         {std::pair(9, 16), {10, 1}, {20, 2}, {77, 2}, {78, 4}, {97, 16}, {218, 6}, {219, 24}}) {
        EXPECT_EQ(factors[static_cast<size_t>(bin)], kOneQ28 / 16 * sixteenths) << bin;
    }
}

TEST(FixedAecResidual, ABandsThresholdIsItsEchoAboveTheParameterInUnitsOfFiveDb)
{
    AudioAecTuning tuning = TestAec::plain_tuning();
    tuning.erlThB = 60;
    TestAec aec(tuning, kVoiceHandsFree);
    aec->talk.singleTalkStrong = 1;
    aec->stats.farDb = db_q8(70);
    std::ranges::fill(aec->erl.erlBandLevel, db_q8(50));
    AecErlTh2(aec.state(), Powers(kMaxBins).data());
    EXPECT_EQ(aec->erl.erlBandThr[0], 98304);
    EXPECT_EQ(aec->erl.erlBandThr[1], 32768);
}

TEST(FixedAecResidual, NoticesAJumpOfTheResidualUntilItFallsBack)
{
    TestAec aec(TestAec::plain_tuning(), kVoiceHandsFree);
    aec->stats.farMidDb = db_q8(70);
    const auto after = [&](int frames, double level_db, int32_t correlation_q31 = q31(0.8)) {
        const Powers power(kMaxBins, static_cast<int64_t>(std::pow(10, level_db / 10) * 480 * 16384));
        for (int frame = 0; frame < frames; ++frame) {
            AecErlChange(aec.state(), power.data(), correlation_q31);
        }
        return aec->erlChange.erlChangeState;
    };
    EXPECT_EQ(after(500, 45), kAecErlSteady);
    EXPECT_EQ(after(100, 70, -1), kAecErlSteady);  // hiss doesn't count
    EXPECT_EQ(after(100, 70), kAecErlJumps);
    EXPECT_EQ(after(200, 70), kAecErlRaised);
    EXPECT_EQ(after(100, 55), kAecErlSteady);
}

TEST(FixedAecResidual, FiltersThatFindFarLessThanIsPredictedCountAsDiverged)
{
    TestAec aec;
    aec->erl.erlUpdateCount = 11;
    aec->stats.farDb = db_q8(70);
    const auto diverged = [&](int64_t predicted, int64_t found) {
        AecFilterDiverge(aec.state(), Powers(kAecErlBins, predicted << 20).data(),
                         Powers(kAecErlBins, found << 20).data());
        return aec->erl.filterDiverged;
    };
    EXPECT_EQ(diverged(7, 1), 0);
    EXPECT_EQ(diverged(9, 1), 1);
    EXPECT_EQ(diverged(1, 1), 1);
    EXPECT_EQ(diverged(1, 3), 0);
}

}  // namespace
