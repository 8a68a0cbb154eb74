// The rules between the Wiener gains and the output.
#include <gtest/gtest.h>

#include <numeric>

#include "algo/aec_fixed/linear/linear.h"
#include "algo/aec_fixed/measures.h"
#include "algo/aec_fixed/test_canceller.h"

namespace {

using namespace aec_fixed;
using Gains = std::vector<int16_t>;

struct Stretch {
    int first, last;
    int16_t gain;
};

// A stretch includes its last bin, and where two overlap the later one wins.
Gains open_except(std::initializer_list<Stretch> stretches)
{
    Gains gains(kMaxBins, kMax16);
    for (const auto [first, last, gain] : stretches) {
        std::fill(gains.begin() + first, gains.begin() + last + 1, gain);
    }
    return gains;
}

TEST(FixedAecPostFilter, TheNonlinearGainIsTheErrorsShareThatTheFarEndCantExplain)
{
    AudioAecTuning tuning = TestAec::plain_tuning();
    tuning.hnlmFlagA = 1;
    // 4 << 13 is 1 in Q15, so the far end's whole power counts as possible echo.
    std::ranges::fill(tuning.hnlmUpExp, 13);
    for (const int16_t device : {kVoiceHandsFree, kVoiceHandset}) {
        TestAec aec(tuning, device);
        std::fill_n(aec->stats.farPowAdapt, kMaxBins, 1000000);
        std::fill_n(aec->stats.echoPowAdapt, kMaxBins, 400000);
        std::fill_n(aec->stats.errPowAdapt, kMaxBins, 1200000);
        // 1000000 less the 400000 already found leaves 600000, half the error. From a gain of 0
        // the first call reaches 16366 and the second 16382. With the microphone below the echo
        // estimate, that estimate is dropped: 1000000 of 1200000 remains, and the gain falls to
        // 5461 at once.
        for (const auto& [mic_power, gain] : {std::pair(500000, 16366), {500000, 16382}, {300000, 5461}}) {
            std::fill_n(aec->stats.micPowAdapt, kMaxBins, mic_power);
            AecHnlmGain(aec.state());
            EXPECT_NEAR(aec->post.hnlmGain[128], gain, 1);
            // Outside hands-free mode bin 255 has the multiplier 32, which makes 32000000 of the
            // far end's power, far beyond twice the error.
            EXPECT_NEAR(aec->post.hnlmGain[255], device == kVoiceHandsFree ? gain : 0, 1);
        }
    }
}

TEST(FixedAecPostFilter, ClosedBinsCloseThoseAboveThem)
{
    // In the first case the band is open from bin 31 on, so the cut moves up to its last bin, 38.
    // In the second, the open bin 21 is the cut and closes as well. The same 11 closed bins do
    // nothing in the third case and close everything in the fourth, where the filters are
    // unsettled. The last has just the 23 bins that the high scan asks for, at the highest gain
    // that still counts as closed.
    const struct {
        Gains before;
        int16_t unsettled;
        Gains after;
    } cases[] = {
        {open_except({{10, 30, 1000}}), 0, open_except({{10, 30, 1000}, {38, 255, 0}})},
        {open_except({{10, 20, 0}, {22, 38, 0}}), 0, open_except({{10, 255, 0}})},
        {open_except({{10, 20, 0}}), 0, open_except({{10, 20, 0}})},
        {open_except({{10, 20, 0}}), 1, open_except({{0, 255, 0}})},
        {open_except({{128, 150, 22936}}), 0, open_except({{128, 150, 22936}, {179, 255, 0}})},
    };
    for (auto c : cases) {
        AecHighFreqProc2(c.before.data(), c.unsettled, kMaxBins);
        EXPECT_EQ(c.before, c.after);
    }
}

TEST(FixedAecPostFilter, TheFiltersCountAsUnsettledAtFirstAndAfterTroubleWithAMicrophone)
{
    TestAec aec;
    const auto unsettled_frames = [&] {
        int frames = 0;
        for (int frame = 0; frame < 300; ++frame) {
            ++aec->frameCount;
            frames += AecPostGetEcho(aec.state());
            // The change of microphone lasts one frame; if the flag stayed up, it would restart
            // the hold each time.
            aec->commonPostFlag = 0;
        }
        return frames;
    };
    EXPECT_EQ(unsettled_frames(), 199);
    aec->commonPostFlag = 1;
    EXPECT_EQ(unsettled_frames(), 30);
    // The flag stays up through both runs that follow, but starts its hold only in the first.
    aec->nrNoiseFlag = 1;
    EXPECT_EQ(unsettled_frames(), 80);
    EXPECT_EQ(unsettled_frames(), 0);
}

TEST(FixedAecPostFilter, SparesShapesAndMutes)
{
    AudioAecTuning tuning = TestAec::plain_tuning();
    tuning.postStepA = 0;
    tuning.postStepB = 7;
    tuning.postByteD = 2;
    tuning.postByteC = 16;
    tuning.postGainA = 0x82;
    tuning.postByteE = 1;
    tuning.postA = tuning.postB = tuning.postC = 20;
    TestAec aec(tuning, kVoiceHandsFree);
    aec->stats.farVad = 1;
    aec->stats.cohErrMicMax = q15(0.9);
    aec->stats.cohErrMicFloor = 0;
    aec->stats.micErrDiffDb = db_q8(10);
    const auto output = [&] {
        Gains gains(kMaxBins, q15(0.5));
        std::vector<int32_t> y(kSpectrumWords, 8000);  // 12 dB
        AecPostMultGain(aec.state(), gains.data(), y.data());
        return std::vector{y[2 * 7], y[2 * 8], y[2 * 16], y[2 * 32], y[2 * 64], y[2 * 255]};
    };
    // Bins 0 to 7 are spared; bin 8 lies below postByteC and keeps 0.5; from bin 16 the gain is
    // squared to 0.25. Bins 32 and 255 lie in the bands that 0x82 picks, and are halved once more.
    EXPECT_EQ(output(), (std::vector{8000, 4000, 2000, 1000, 2000, 1000}));
    EXPECT_NEAR(aec->post.meanPostGain, q15(0.125), 1);
    aec->stats.micErrDiffDb = db_q8(21);
    EXPECT_EQ(output(), std::vector(6, 0));
}

TEST(FixedAecPostFilter, EachBandHasItsOwnMultiplier)
{
    AudioAecTuning tuning = TestAec::plain_tuning();
    std::iota(std::begin(tuning.hnlmUpExp), std::end(tuning.hnlmUpExp), 10);
    TestAec aec(tuning, kVoiceHandsFree);
    std::vector<int32_t> multipliers_q15(kMaxBins), expected;
    aec->frame.input = multipliers_q15.data();
    AecHnlmGainUpValue(aec.state());
    int exponent = 10;
    // resize fills only the new places, so each step adds one band: 4096 below bin 19, then twice
    // as much in each band after it.
    for (const size_t band_end : {19, 45, 128, 160, 184, 256}) {
        expected.resize(band_end, 4 << exponent++);
    }
    expected.resize(kMaxBins);
    EXPECT_EQ(multipliers_q15, expected);
}

TEST(FixedAecHelpers, SmoothFourLevelsAndTellTheFiltersSizes)
{
    // 3 << 29 keeps 0.75 of the first levels: 750 + 500 is 1250, -750 + 250 is -500, and 1.75
    // rounds to 2.
    const AecFourLevels levels =
        AecSmooth16X4AlphaQ31(3 << 29, AecFourLevels{1000, -1000, 32767, 1}, AecFourLevels{2000, 1000, 32767, 4});
    EXPECT_EQ((Gains{levels[0], levels[1], levels[2], levels[3]}), (Gains{1250, -500, 32767, 2}));

    TestAec aec(TestAec::plain_tuning(), kVoiceHandset);
    int16_t slot_bytes = 0, partition_bytes = 0;
    AecGetSubLen(aec.state(), &slot_bytes, &partition_bytes);
    EXPECT_EQ(slot_bytes, 2056);
    EXPECT_EQ(partition_bytes, 2048);
}

TEST(FixedAecPostFilter, TheNearTalkerGetsTheHigherOrTheLowerOfBothGains)
{
    for (const auto& [lower, expected] : {std::pair(0, Gains{16000, 24000}), {1, Gains{8000, 16000}}}) {
        AudioAecTuning tuning = TestAec::plain_tuning();
        tuning.hnlmFlagA = 1;
        tuning.postFlagF = static_cast<uint8_t>(lower);
        TestAec aec(tuning, kVoiceHandsFree);
        aec->stats.farMuteHold = 0;
        aec->stats.cohErrMicFloor = 0;
        aec->stats.cohErrMicMax = kMax16;
        std::fill_n(aec->post.hnlmGain, aec->binCount, 16000);
        // Squaring would turn 24000 into 17578, so the expected values need a near talker and a
        // postByteC above bin 101.
        Gains gains = open_except({{100, 100, 8000}, {101, 101, 24000}});
        std::vector<int32_t> spectrum(2 * kMaxBins, 8000);
        AecPostMultGain(aec.state(), gains.data(), spectrum.data());
        EXPECT_EQ((Gains{gains[100], gains[101]}), expected);
    }
}

}  // namespace
