/*
 * These tests drive the fixed-point limiter through its public calls and measure what it does to
 * sines. The fixture initialises the state, hands over the parameters, plays a tone in 10 ms
 * frames in place and compares the level of the last frames with the input. Gain history stays in
 * the state between measurements until the next start, and several tests depend on that to see how
 * fast the gain moves. What other modules would report, such as noise, predicted peaks or noise
 * class, is written straight into the common record before a tone is played.
 */
#include "algo/chain_fixed/level/limiter.h"

#include <gtest/gtest.h>

#include <cstring>

#include "algo/common/test_signals.h"
#include "algo/fixed_frame/test_frames.h"

namespace {

using namespace signals;

class FixedLimiter : public testing::Test {
protected:
    // Parameters go in after the initialisation, and a changed `params` has no effect until the
    // next call. The record behind `common` isn't passed here, so words set in it outlast a
    // restart.
    void start(int16_t direction = 0, uint16_t rate_index = kRateIndex16k)
    {
        ASSERT_EQ(AudioLimiterInit(&state, rate_index, direction), kAudioLimiterOk);
        ASSERT_EQ(AudioLimiterSetParams(&state, &params), kAudioLimiterOk);
    }

    // The gain at the end, dB, on a tone with this peak level.
    double gain_db(double peak_db, int frame_count = 100, double hz = 1000)
    {
        // A downlink takes frames of at least 16 kHz, even when it was initialised for 8 kHz.
        const int rate = state.dir == 1 ? std::max(state.rate, 16000) : state.rate;
        // The tone is specified by its RMS level, which for a sine lies 3.01 dB below the peak.
        const Signal in = tone(rate, frame_count / 100.0, hz, peak_db - 3.0103);
        out.assign(in.begin(), in.end());
        const auto n = static_cast<size_t>(rate / 100);
        for (size_t at = 0; at < out.size(); at += n) {
            EXPECT_EQ(AudioLimiterApply(&state, &common, &out[at], &out[at], nullptr), kAudioLimiterOk);
        }
        // At most the last ten frames are measured, which leaves out the settling; a shorter tone
        // is measured whole.
        const size_t first = out.size() - std::min(out.size(), 10 * n);
        return level_db(out, first) - level_db(in, first);
    }
    // The gain word has 32768 for one, so 8192 reads as about -12 dB.
    double target_db() const { return 20 * std::log10(state.targetGain / 32768.0); }

    // Has to be declared before `common`, which is bound to its record during construction.
    fixed_frame::TestFrames frames;
    AudioCommonState& common = *frames.common();
    AudioLimiterParams params = {};
    AudioLimiterState state;
    std::vector<int32_t> out;
};

// The output is held at half of limitLevel, -18 dB: a peak of 6 gets -24. Below the threshold the
// gain falls in a line over rampDb, so -35, halfway, gets -6. It may not push the output under
// floorDb: -58 gets only -6, which lands on -64, and -66 is left alone.
TEST_F(FixedLimiter, FollowsItsCurve)
{
    params.thresholdDb = -30;
    params.rampDb = -10;
    params.smallGainDb = -12;
    params.floorDb = -64;
    params.limitLevel = -36;
    const struct {
        double peakDb, gainDb;
    } curve[] = {{6, -24}, {-10, -8}, {-20, 0}, {-29, 0}, {-35, -6}, {-40, -12}, {-50, -12}, {-58, -6}, {-66, 0}};
    for (const uint16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        for (const auto& point : curve) {
            start(0, rate_index);
            EXPECT_NEAR(gain_db(point.peakDb, 30), point.gainDb, 0.4) << point.peakDb;
        }
    }
}

TEST_F(FixedLimiter, CeilingIsHalfTheThresholdOrTheWhispersOwn)
{
    start();
    EXPECT_EQ(state.ceiling, 1069809664);
    // With limitLevel at zero the ceiling comes from the threshold: half of -6 is -3, so a peak of
    // -1 gets -2.
    params.thresholdDb = -6;
    params.altCeilingDb = -9;
    start();
    EXPECT_NEAR(gain_db(-1), -2, 0.1);
    // The uplink now aims at altCeilingDb, -9 + 1 = -8, but gets there slowly: after ten frames it
    // is still above -6. The downlink started below ignores the word.
    common.agcGainWord = 1;
    EXPECT_GT(gain_db(-1, 10), -6);
    EXPECT_NEAR(gain_db(-1, 200), -8, 0.1);
    start(1);
    EXPECT_NEAR(gain_db(-1), -2, 0.1);
}

TEST_F(FixedLimiter, EachChannelIsDownBeforeItsPredictedPeak)
{
    params.thresholdDb = -20;
    params.limitLevel = -24;
    params.peakDetect = 1;
    const struct {
        int16_t direction;
        int32_t speaker;
        AudioCommonFrameLevel* prediction;
        int32_t* peakDetect;
    } channels[] = {{0, 1, &common.upFrameLvl, &common.limWords.upPeakDetect},
                    {1, 0, &common.dnFrameLvl, &common.limWords.dnPeakDetect},
                    {1, 1, &common.limWords.secondFrameLvl, &common.limWords.secondPeakDetect}};
    // The first check would show a flag that an earlier channel had set by mistake. The tone at
    // -18 needs no reduction itself, so the -12 can only come from the prediction: full scale,
    // 32768, against a ceiling of -12. One frame has to be enough for the gain to arrive.
    for (const auto& [direction, speaker, prediction, peak_detect] : channels) {
        start(direction);
        common.dnGainWord = speaker;
        EXPECT_EQ(*peak_detect, 0);
        EXPECT_NEAR(gain_db(-18), 0, 0.1);
        EXPECT_EQ(*peak_detect, 1);
        prediction->level = 32768;
        gain_db(-18, 1);
        EXPECT_NEAR(target_db(), -12, 0.1);
        EXPECT_NEAR(state.gainState, state.targetGain, 160);
        prediction->level = 0;
    }
}

TEST_F(FixedLimiter, SmallSignalGainSinksSlowlyAndHeedsTheReducer)
{
    params.thresholdDb = -40;
    params.smallGainDb = -10;
    params.floorDb = -100;
    params.smoothWeight = 102;
    params.modeBits = 1 << 2 | kAudioLimiterForceLimit;
    params.classGainDb = 4;
    start();
    // A peak above the threshold brings the target to 0 dB first. From there each frame covers a
    // tenth of the remaining way, which makes about -6.9 dB after 11 frames.
    gain_db(-30);
    gain_db(-55, 11);
    EXPECT_NEAR(target_db(), -10 * (1 - std::pow(0.9, 11)), 0.1);
    EXPECT_NEAR(gain_db(-55), -10, 0.2);
    // Class 2 is picked out by bit 2 of modeBits and adds classGainDb: -10 + 4 = -6.
    common.nrClass = 2;
    EXPECT_NEAR(gain_db(-55), -6, 0.2);
    common.tmnrOut.bypass = 1;
    EXPECT_NEAR(gain_db(-55), 0, 0.1);
}

TEST_F(FixedLimiter, LongPauseChangesTheSpeedButNotTheAim)
{
    params.thresholdDb = -30;
    params.rampDb = -20;
    params.smallGainDb = -20;
    params.floorDb = -100;
    params.smoothWeight = 1;
    for (const int weight : {100, 200}) {
        // The field is a signed byte, so 200 is stored as -56 and has to work as a weight all the
        // same.
        params.longWeight = static_cast<int8_t>(weight);
        start();
        gain_db(-40, 20);
        // After 20 frames the small smoothWeight has hardly moved the target; within the next 100
        // it must reach -10, half of smallGainDb for a peak halfway down the ramp.
        EXPECT_GT(target_db(), -0.5);
        EXPECT_NEAR(gain_db(-40), -10, 0.2);
    }
}

TEST_F(FixedLimiter, LoudNoiseRaisesThresholdAndSmallSignalGain)
{
    params.thresholdDb = -40;
    params.smallGainDb = -20;
    params.floorDb = -100;
    params.noiseThrDb = -50;
    params.modeBits = kAudioLimiterNoiseAdapt | kAudioLimiterThresholdFollows;
    start();
    EXPECT_NEAR(gain_db(-34.5), 0, 0.1);
    common.exchangeWords.noiseFlag = 1;
    EXPECT_NEAR(gain_db(-34.5), -20 + 12, 0.2);
    // The order matters: the raised threshold must survive the flag's fall, so that -27.5 still
    // counts as small while -24 doesn't.
    common.exchangeWords.noiseFlag = 0;
    EXPECT_NEAR(gain_db(-27.5), -20 + 12, 0.2) << "a swell of the noise";
    EXPECT_NEAR(gain_db(-24), 0, 0.1) << "speech";
}

TEST_F(FixedLimiter, FiltersHaveTheirCorners)
{
    const double high_pass_hz[] = {80, 120, 150, 200, 300, 500};
    for (const uint16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        for (int row = 1; row <= 6; ++row) {
            // Both halves of the byte name the same row, counted from 1, so row 3 is 0x33. The
            // 2000 Hz tone lies within the pass band of both filters at all three rates.
            params.filterSel = static_cast<uint8_t>(0x11 * row);
            start(0, rate_index);
            EXPECT_NEAR(gain_db(-20, 20, 2000), 0, 0.15);
            // At 32 kHz the two lowest corners are beyond twelve bits.
            if (rate_index != kRateIndex32k || row > 2) {
                EXPECT_NEAR(gain_db(-20, 20, high_pass_hz[row - 1]), -3, rate_index == kRateIndex32k ? 2.5 : 0.7)
                    << row;
            }
            EXPECT_NEAR(gain_db(-20, 20, state.rate * (0.5 - row / 80.0)), -3, 0.5) << row;
        }
    }
    // This value is accepted and switches no high-pass on.
    params.filterSel = 0x0F;
    start();
    EXPECT_NEAR(gain_db(-20, 20, 50), 0, 0.1);
}

TEST_F(FixedLimiter, NarrowBandDownlinkRunsAtSixteenKilohertz)
{
    params.thresholdDb = -20;
    params.limitLevel = -24;
    start(1, kRateIndex8k);
    EXPECT_NEAR(gain_db(-6), -6, 0.1);
}

TEST_F(FixedLimiter, NoSamplesOrParametersMakeItAmplify)
{
    Random random(1);
    for (int trial = 0; trial < 300; ++trial) {
        uint8_t bytes[sizeof params];
        // Drawing is repeated until the record is acceptable, as start() would otherwise fail.
        do {
            std::ranges::generate(bytes, [&] { return static_cast<uint8_t>(random.between(0, 256)); });
            std::memcpy(&params, bytes, sizeof params);
        } while (AudioLimiterSetCheckRange(&params) != kAudioLimiterOk ||
                 (params.modeBits & kAudioLimiterForbiddenBit) != 0);
        start();
        common.exchangeWords.noiseFlag = static_cast<int16_t>(trial % 2);
        // The state runs on from one value to the next, so the jumps between silence and both
        // extremes are tested too. INT32_MIN has no positive counterpart in 32 bits. The upper
        // bound allows 120 above one, about 0.03 dB.
        for (const int32_t sample : {0, 3, INT32_MIN, 20000, INT32_MAX, 100}) {
            for (int frame = 0; frame < 8; ++frame) {
                out.assign(160, sample);
                ASSERT_EQ(AudioLimiterApply(&state, &common, out.data(), out.data(), nullptr), kAudioLimiterOk);
                ASSERT_GE(state.gainState, 0);
                ASSERT_LE(state.gainState, 32888);
            }
        }
    }
}

TEST_F(FixedLimiter, ParametersComeBackOrAreRefused)
{
    params = {-20, -5, -7, 200, -80, 0x21, 0x73, 3, -9, -44, 17, 2, -11, 0};
    start();
    const AudioLimiterParams accepted = params;
    using P = AudioLimiterParams;
    const struct {
        void (*change)(P&);
        // The first case breaks two rules at once and so fixes that the limit level is checked
        // before the threshold.
        int32_t code;
    } cases[] = {{[](P& p) { p.limitLevel = p.thresholdDb = 1; }, kAudioLimiterLimitAboveZero},
                 {[](P& p) { p.thresholdDb = 1; }, kAudioLimiterThresholdAboveZero},
                 {[](P& p) { p.smallGainDb = 1; }, kAudioLimiterSmallGainAboveZero},
                 {[](P& p) { p.filterSel = 0x67; }, kAudioLimiterBadFilter},
                 {[](P& p) { p.noiseThrDb = -19; }, kAudioLimiterNoiseAboveThreshold},
                 {[](P& p) { p.modeBits |= kAudioLimiterForbiddenBit; }, kAudioLimiterBadClassMask}};
    for (const auto& [change, code] : cases) {
        params = accepted;
        change(params);
        EXPECT_EQ(AudioLimiterSetParams(&state, &params), code);
    }
    params = {};
    // Reading back after six refusals shows that a refused record leaves the accepted one in
    // force.
    EXPECT_EQ(AudioLimiterGetParams(&state, &params), kAudioLimiterOk);
    EXPECT_EQ(std::memcmp(&params, &accepted, sizeof params), 0);

    int32_t frame[160] = {};
    EXPECT_EQ(AudioLimiterSetParams(&state, nullptr), kAudioLimiterNoParams);
    EXPECT_EQ(AudioLimiterApply(nullptr, &common, frame, frame, nullptr), kAudioLimiterNoState);
    // The later pointers are null as well, which fixes the order of the checks: input, output,
    // then common record.
    EXPECT_EQ(AudioLimiterApply(&state, nullptr, nullptr, frame, nullptr), kAudioLimiterNoInput);
    EXPECT_EQ(AudioLimiterApply(&state, nullptr, frame, nullptr, nullptr), kAudioLimiterNoOutput);
    EXPECT_EQ(AudioLimiterApply(&state, nullptr, frame, frame, nullptr), kAudioLimiterNoCommon);
    state.guardTail = 0;
    EXPECT_EQ(AudioLimiterApply(&state, &common, frame, frame, nullptr), kAudioLimiterGuardBroken);
    EXPECT_EQ(AudioLimiterInit(&state, 3, 0), kAudioLimiterBadRate);
}

}  // namespace
