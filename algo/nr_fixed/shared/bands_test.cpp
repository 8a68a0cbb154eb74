// The vector routines, the band rules, the splitter and the upper band's reducer.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <span>

#include "algo/common/test_signals.h"
#include "algo/fixed_frame/test_frames.h"
#include "algo/nr_fixed/shared/band_rules.h"
#include "algo/nr_fixed/shared/high_band.h"
#include "algo/nr_fixed/shared/vectors.h"

using namespace signals;
using testing::Each;
using testing::ElementsAre;

namespace {

// Checks the routines in three ways: short inputs against results worked out by hand, fixed-point
// rules against their floating-point formulas within a tolerance, and the upper band's whole chain
// on a synthetic signal. Each test starts from its own zeroed or preset state, so the tests do not
// depend on each other. Within a test the order of calls can matter: the gain rule passes its
// memory from step to step, and the splitter and upper-band reducer carry state from frame to
// frame.
TEST(NrVectors, TheSmoothersDifferAtTheEnds)
{
    // Inner values are weighted 1-2-1: (400 + 2 * 800 + 0) / 4 = 500. The routines differ only at
    // the ends, where a value is either kept or averaged with its one neighbour, as in (0 + 1600)
    // / 2 = 800. A last argument of 1 also averages the first value: (400 + 800) / 2 = 600.
    const int16_t in[] = {400, 800, 0, 1600};
    int16_t out[4];
    ANR_SmoothGain(in, 4, out);
    EXPECT_THAT(out, ElementsAre(400, 500, 600, 1600));
    ANR_ThreePointSmooth(in, 4, out, 0);
    EXPECT_THAT(out, ElementsAre(400, 500, 600, 800));
    ANR_ThreePointSmooth(in, 4, out, 1);
    EXPECT_THAT(out, ElementsAre(600, 500, 600, 800));
    const int32_t words[] = {400, 800, 0, 1600};
    int32_t smoothed[4];
    Zelvo_ANR_SmoothMagSpec(words, 4, smoothed);
    EXPECT_THAT(smoothed, ElementsAre(400, 500, 600, 800));
}

TEST(NrVectors, SumsClampAndMeansAreMeans)
{
    // Two full-scale values overflow a 32-bit sum at once, which must clamp, while the 64-bit sum
    // stays exact. The mean covers entries 2 to 5, the end being exclusive: 1000 * 8192 / 32768 =
    // 250. An empty segment gives 0.
    const int32_t x[] = {INT32_MAX, INT32_MAX, 100, 200, 300, 400};
    EXPECT_EQ(Zelvo_ANR_vecSum32Int32(x, 4), INT32_MAX);
    EXPECT_EQ(Zelvo_ANR_vecSum64Int32(x, 3), 2 * int64_t{INT32_MAX} + 100);
    EXPECT_EQ(Zelvo_ANR_vecMeanSegment(x, 2, 6, 8192), 250);
    EXPECT_EQ(Zelvo_ANR_vecMeanSegment(x, 2, 2, 8192), 0);
}

TEST(NrVectors, ClearWholeValuesAndNoMore)
{
    // The third word lies just behind the cleared range and must survive, also when a count of 0
    // is given at its own address.
    int32_t words[] = {-1, -2, -3};
    Zelvo_ANR_InitIntArray(words, 2);
    Zelvo_ANR_InitIntArray(words + 2, 0);
    EXPECT_THAT(words, ElementsAre(0, 0, -3));
}

TEST(BandRules, Exponential)
{
    // The range ends below 11.0 because the Q15 result reaches 32 bits' full scale near 11.09. The
    // uneven step of 997 visits many different fractions. The error is relative, as the results
    // span more than four decades.
    for (int32_t x_q15 = 1; x_q15 < 11 * 32768; x_q15 += 997) {
        ASSERT_NEAR(zelvo_anr_powe(x_q15) / (32768 * std::exp(x_q15 / 32768.0)), 1, 3e-4) << x_q15;
    }
    // Arguments below zero give exactly 1.0, and those too large clamp instead of wrapping.
    EXPECT_EQ(zelvo_anr_powe(-5), 32768);
    EXPECT_EQ(zelvo_anr_powe(INT32_MAX), INT32_MAX);
}

TEST(BandRules, PowersOfSilentQuietAndFullSpectra)
{
    // Every power is scaled to fit, and the returned exponent rises or falls by the same shift
    // from the 40 passed in. So 3 and 4 give 25, shifted up by 24, with exponent 64; two INT32_MIN
    // parts give 2^63, shifted down by 34 to 2^29, with exponent 6. Silence reports 70.
    const struct {
        int32_t re, im, exponent, power;
    } cases[] = {{0, 0, 70, 0}, {3, 4, 64, 25 << 24}, {1 << 20, 0, 28, 1 << 28}, {INT32_MIN, INT32_MIN, 6, 1 << 29}};
    for (const auto& c : cases) {
        std::vector<int32_t> spectrum(514);
        // The fill of -1 shows that the silent bins are really written as 0. The one loud bin is
        // the last, so a loop that stops at 256 bins would fail.
        std::vector<int32_t> power(257, -1);
        spectrum[512] = c.re;
        spectrum[513] = c.im;
        EXPECT_EQ(zelvo_anr_CalcNoisyPow(spectrum.data(), power.data(), 257, 40, nullptr), c.exponent);
        EXPECT_EQ(power[256], c.power);
        EXPECT_EQ(power[0], 0);
    }
}

TEST(BandRules, TheGainRuleFollowsItsFormulas)
{
    // The ratios cover both sides of the point where the excess over the noise is cut to zero. For
    // 3.0 the first prior is 0.95 * 0.5 + 0.05 * 8 = 0.875, of which 0.3 reaches the smoothed
    // value that began at 0.
    for (const double ratio : {0.5, 1.0, 1.5, 3.0, 30.0}) {
        const int32_t noise_magnitude = 1'000'000;
        const auto magnitude = static_cast<int32_t>(ratio * noise_magnitude);
        const int16_t weight_q15 = 24576;
        int32_t memory_q15 = 16384;
        int32_t smoothed_q15 = 0;
        int32_t posterior_q15 = 0;
        int16_t wiener_q15 = 0;
        ANR_Calc_Xi_postSnr(&magnitude, &noise_magnitude, &memory_q15, 1, &posterior_q15, &smoothed_q15);
        const double first_prior = 0.95 * 0.5 + 0.05 * std::max(ratio * ratio - 1, 0.0);
        EXPECT_NEAR(smoothed_q15 / 32768.0 / (0.3 * first_prior), 1, 0.002);

        // The weight of 0.75 applies to the posterior ratio, and the next call sees the weighted
        // value. With a ratio of 3.0 the prior is 0.25 + 0.5 * 5.75 = 3.125 and the gain 3.125 /
        // 4.125, about 0.758.
        ANR_Calc_GH1(&posterior_q15, &weight_q15, 16384, 1, &memory_q15, &wiener_q15);
        const double prior = 0.5 * 0.5 + 0.5 * std::max(0.75 * ratio * ratio - 1, 0.0);
        const double wiener = prior / (1 + prior);
        EXPECT_NEAR(wiener_q15 / 32768.0, wiener, 0.001);

        const int16_t floor_q15 = 3000;
        // A presence equal to the threshold still takes the floor; only one above it gets the
        // computed gain. The memory for the next frame is the same in both cases, because it comes
        // from the computed gain and not from the one applied.
        for (const int32_t presence_q15 : {5000, 5001}) {
            int16_t gain_q15 = 0;
            ANR_CalcEterm(&wiener_q15, &posterior_q15, &presence_q15, 5000, &floor_q15, 1, &memory_q15, &gain_q15);
            EXPECT_EQ(gain_q15, presence_q15 > 5000 ? wiener_q15 : floor_q15);
            EXPECT_NEAR(memory_q15 / 32768.0 / (wiener * wiener * 0.75 * ratio * ratio), 1, 0.005);
        }
    }
}

TEST(BandRules, BothPresenceRulesFollowTheirFormulas)
{
    // Ratios to the level of 0.5, 1, 1.3, 2 and 2000. The ramp is still 0 at the level itself,
    // about one half at 1.3 and full from 2. The last magnitude checks that large products do not
    // wrap.
    int32_t magnitude[] = {500000, 1000000, 1300000, 2000000, 2000000000};
    int32_t level[] = {1000000, 1000000, 1000000, 1000000, 1000000};
    const anr::Minima minima = {5, level, level, nullptr, nullptr, 0, nullptr, nullptr};
    int16_t presence_q15[5];
    anr::ramp_presence(minima, magnitude, 128, presence_q15);
    EXPECT_THAT(presence_q15, ElementsAre(0, 0, testing::AllOf(testing::Gt(16370), testing::Lt(16400)), 32767, 32767));

    anr::gaussian_presence(minima, magnitude, level, 3, presence_q15);
    // At a ratio of 1 the formula gives 1 / (1 + e^0.171), about 0.457, so this rule is already
    // half open where the ramp is still closed.
    for (size_t b = 0; b < 5; ++b) {
        const double ratio = magnitude[b] / 1e6;
        EXPECT_NEAR(presence_q15[b] / 32768.0, 1 / (1 + std::exp(1.02 - 0.849 * ratio * ratio)), 0.001);
    }
}

TEST(BandRules, ASteadyCountRestartsWhenItStallsButNotAtItsLimit)
{
    // The count is read before each call, so five calls without progress leave it alone and the
    // sixth clears it. A count at the 16-bit limit can no longer grow, and must not be taken for a
    // stalled one.
    for (const int16_t frames : {int16_t{100}, fix::kMax16}) {
        anr::SteadyCount count = {frames, frames, 0};
        for (int i = 0; i < 6; ++i) {
            EXPECT_EQ(count.frames, frames);
            anr::restart_if_stalled(count);
        }
        EXPECT_EQ(count.frames, frames == fix::kMax16 ? frames : 0);
    }
}

TEST(Splitter, AConstantEndsInOneBandAndNegativeSamplesGo)
{
    AnrSplitterState state = {};
    int16_t work[kAnrSplitWorkSamples];
    int32_t energies[4];
    // The frame is changed in place: its negative samples come back as 0, and so nothing is left
    // for the energies.
    std::vector<int16_t> frame(160, -1000);
    zelvo_ANR_HmPreProcess(&state, frame.data(), energies, work, kAnrSplitLowBand, 160);
    EXPECT_THAT(energies, Each(0));
    EXPECT_THAT(frame, Each(0));

    frame.assign(160, 1000);
    // The second call lets the filters settle after the step from 0, and only its energies are
    // checked. They equal 20 times 1000 squared. With the high-band setting the same constant
    // appears in the last band instead of the first, as 80 times 1000 squared.
    for (int call = 0; call < 2; ++call) {
        zelvo_ANR_HmPreProcess(&state, frame.data(), energies, work, kAnrSplitLowBand, 160);
    }
    EXPECT_THAT(energies, ElementsAre(20000000, 0, 0, 0));
    for (int call = 0; call < 2; ++call) {
        zelvo_ANR_HmPreProcess(&state, frame.data(), energies, work, kAnrSplitHighBand, 160);
    }
    EXPECT_THAT(energies, ElementsAre(0, 0, 0, 80000000));
}

TEST(HighBand, GainsRunInStraightLinesAboveTheirFloor)
{
    // Neighbouring gains are 32 bins apart, and those below the floor of 104 are raised to it
    // first. From 104 to 3304 each bin adds 100, so bin 31 has 3204; on the way down bin 255 has
    // 204. The last gain goes to bin 256 as it is, even below the floor.
    int16_t gains_q15[kHighBandGains] = {50, 3304, 3304, 3304, 3304, 3304, 3304, 3304, 0, 7};
    int16_t bins_q15[kHighBandBins];
    Zelvo_ANR_BandToHighBin(gains_q15, 104, bins_q15);
    EXPECT_THAT((std::vector{bins_q15[0], bins_q15[31], bins_q15[32], bins_q15[224], bins_q15[255], bins_q15[256]}),
                ElementsAre(104, 3204, 3304, 3304, 204, 7));
}

// As the two-microphone reducers call it.
TEST(HighBand, ClosesOnNoiseAndOpensForAHiss)
{
    constexpr int kRate = 32000;
    // Steady noise runs for two seconds, and a hiss 25 dB louder joins it after 1.5 s, which is
    // after 150 frames of 10 ms.
    const Signal in = mix(noise(kRate, 2, 1, -50), followed_by(silence(kRate, 1.5), noise(kRate, 0.1, 2, -25)));
    fixed_frame::TestFrames frames(kRateIndex32k);
    AudioCommonMicSlot& mic = frames.common()->mic[0];
    AnrHighBandState state = {};
    AnrSplitterState splitter = {};
    // The initial entry makes an index equal to its frame number, as frames count from 1.
    std::vector<int16_t> gain_of_frame = {0};
    int noise_frames = 0;
    frames.run_uplink({to_int16(in)}, {}, [&] {
        const auto frame = static_cast<int32_t>(gain_of_frame.size());
        int32_t power[kHighBandBins];
        // Squaring doubles the exponent of the spectrum. The result goes both to the band powers
        // and to the noise estimate, which must agree on the scale.
        const int16_t exponent = zelvo_anr_CalcNoisyPow(mic.spectrum + kHighBandFirstWord, power, kHighBandBins,
                                                        static_cast<int16_t>(2 * mic.exponent + 12), nullptr);
        Zelvo_ANR_HighBinToBand(power, &state, exponent, 0, nullptr);
        int32_t energies[4];
        int16_t work[kAnrSplitWorkSamples];
        zelvo_ANR_HmPreProcess(&splitter, mic.highBand, energies, work, kAnrSplitHighBand, 160);
        // The order matters: band powers and splitter energies come first, then the frame's
        // verdict, which steers the noise estimate, and last the gains, which use the state that
        // all of these have updated.
        const int32_t noise_frame = Zelvo_ANR_VAD1_Frame_HighBand(&state, energies, 0, frame, 1);
        noise_frames += noise_frame;
        Zelvo_ANR_VAD3_HighSubband(&state, frame, 0, nullptr, 0, 819, 0, 0, 0, 0, kAnrModeNormal, 307, 0, 1);
        const AnrHighBandNoiseParams params = high_band_default_params(state);
        Zelvo_ANR_EstimateNoiseLevel_HighBand(&state, &params, noise_frame, 256, exponent, 0, 0, frame, nullptr);
        int16_t gains_q15[kHighBandGains] = {};
        Zelvo_ANR_CalcGain_HighBand(&state, &params, gains_q15, 1, nullptr, nullptr, 0, frame, 1, nullptr);
        gain_of_frame.push_back(gains_q15[5]);
        return frames.main_mic();
    });
    // The first 50 frames are left for the noise estimate to settle. Frames 154 to 159 lie inside
    // the hiss, a few frames after its start, so the gain must open within that time.
    EXPECT_THAT(std::span(gain_of_frame).subspan(50, 100), Each(testing::Lt(2000)));
    EXPECT_THAT(std::span(gain_of_frame).subspan(154, 6), Each(testing::Gt(29000)));
    EXPECT_THAT(noise_frames, testing::AllOf(testing::Gt(150), testing::Lt(185)));
}

TEST(AnrExponential, OfAVectorIsOneUpToZero)
{
    // Arguments of -1.0, 0, 1.0 and 3.0. The first two must give exactly 1.0, the others e and
    // e^3.
    const int32_t x_q15[] = {-32768, 0, 32768, 3 * 32768};
    int32_t y_q15[4] = {};
    zelvo_anr_vec_powe(x_q15, 4, y_q15);
    EXPECT_THAT(std::span(y_q15).first(2), Each(32768));
    EXPECT_NEAR(y_q15[2] / 32768.0, 2.718, 0.01);
    EXPECT_NEAR(y_q15[3] / 32768.0, 20.09, 0.05);
}

}  // namespace
