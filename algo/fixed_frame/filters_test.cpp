// The sections, the band split, the biquad and the comfort noise that is made with them.
#include "algo/fixed_frame/filters.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>

#include "algo/common/test_signals.h"
#include "algo/fixed_frame/test_frames.h"

namespace {

using namespace fixed_frame;
using namespace signals;
using testing::Each;
using testing::ElementsAre;

// Filters eight samples in place as two calls of four. The input of the second call is all zeros,
// so the expected -81 and -80 at positions 4 and 5 can come only from the two state words.
TEST(Section16, ImpulseResponseGoesOnAcrossCalls)
{
    int16_t samples[8] = {10000};
    int64_t state[2] = {};
    for (const int first : {0, 4}) {
        AudioCommonFilt16Order2(samples + first, samples + first, G_AUDIO_COMMON_HPFILTERCOEFA_16K[0].data(),
                                G_AUDIO_COMMON_HPFILTERCOEFB_16K[0].data(), &state[0], &state[1], 4);
    }
    EXPECT_THAT(Samples(samples, samples + 6), ElementsAre(4959, -83, -82, -81, -81, -80));
}

TEST(Section16, EveryHighPassHasItsCornerAndHalvesTheRest)
{
    // One corner for each coefficient row. The pass band is halved, -6.02 dB, and the corner lies
    // another 3.01 dB lower, which makes -9.03 dB.
    const double corners_hz[] = {30, 80, 120, 150, 200, 250, 300};
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        const Geometry& at = geometry(rate_index);
        for (size_t row = 0; row < 7; ++row) {
            for (const auto& [hz, gain_db] : {std::pair{corners_hz[row], -9.03}, {3000.0, -6.02}}) {
                Samples x = to_int16(tone(at.rateHz, 0.3, hz, -10));
                int64_t state[2] = {};
                AudioCommonFilt16Order2(x.data(), x.data(), (*at.highPassFeedbackQ20)[row].data(),
                                        (*at.highPassNumeratorQ20)[row].data(), &state[0], &state[1],
                                        static_cast<int32_t>(x.size()));
                // Adding 10 takes out the tone's own level of -10 dB and leaves the filter's gain.
                EXPECT_NEAR(level_db(x, at.rateHz, 0.2, 0.3) + 10, gain_db, 0.2) << at.rateHz << " row " << row;
            }
        }
    }
}

// Unity input gain with a feedback of 2048 / 4096 = 0.5. In Q6 the first output is -64000 + 1 =
// -63999; the next are -31999, -15999 and -7999, each moved one step up after the floor. The last
// two remain in the state, latest first.
TEST(Section32, FeedbackIsRoundedTowardsZero)
{
    const int16_t feedback[] = {0, 2048, 0, 0};
    const int16_t numerator[] = {4096, 0, 0, 0};
    int32_t samples[4] = {-1000};
    int32_t x[2] = {};
    int32_t y[2] = {};
    AudioCommonFiltOrder2(samples, samples, feedback, numerator, x, y, 4);
    EXPECT_THAT(samples, ElementsAre(-1000, -500, -250, -125));
    EXPECT_THAT(y, ElementsAre(-7999, -15999));
}

struct Bands {
    Samples low, high;
};

// Splits a whole signal with one pair of states, so the bands run on across frames. Each call
// reads 320 samples, so the input's length must be a multiple of that.
Bands split(const Samples& in)
{
    Bands bands = {Samples(in.size() / 2), Samples(in.size() / 2)};
    AudioCommonApState state[2] = {};
    std::vector<int32_t> work(kQmfWorkWords);
    for (size_t at = 0; at < in.size(); at += 320) {
        AudioCommonAnalysisQmf(&in[at], 320, &bands.low[at / 2], &bands.high[at / 2], &state[0], &state[1],
                               work.data());
    }
    return bands;
}

TEST(BandSplit, ImpulseAndConstant)
{
    Samples impulse(320);
    impulse[0] = 10000;
    // The impulse sits at an even index and excites the even branch alone. The low band is the sum
    // and the high band is odd minus even, so the two are equal with opposite signs. The first
    // value is the product of the three even coefficients: 10000 * 0.3255 * 0.7486 * 0.9615 / 2 is
    // about 1171.
    const Bands bands = split(impulse);
    EXPECT_THAT(Samples(&bands.low[0], &bands.low[6]), ElementsAre(1171, 3997, 545, -1487, 1395, -1068));
    EXPECT_THAT(Samples(&bands.high[0], &bands.high[6]), ElementsAre(-1171, -3997, -545, 1487, -1395, 1068));

    // An all-pass has unity gain for a constant, so once both branches settle, their sum keeps the
    // value and their difference vanishes.
    const Bands constant = split(Samples(5 * 320, 10000));
    EXPECT_EQ(constant.low.back(), 10000);
    EXPECT_EQ(constant.high.back(), 0);
}

TEST(BandSplit, ToneGoesToItsOwnBand)
{
    // At 32 kHz the bands meet at 8 kHz, a quarter of the rate; the tones lie 1 kHz to either
    // side.
    const Bands below = split(to_int16(tone(32000, 0.2, 7000, -10)));
    const Bands above = split(to_int16(tone(32000, 0.2, 9000, -10)));
    EXPECT_NEAR(level_db(below.low, 1600), -10, 0.05);
    EXPECT_NEAR(level_db(above.high, 1600), -10, 0.05);
    EXPECT_LT(level_db(below.high, 1600), -70);
    EXPECT_LT(level_db(above.low, 1600), -70);
}

TEST(MultiBandGain, EachBandGetsItsGain)
{
    const double centres_hz[] = {150, 700, 1400, 2900, 7000};
    for (size_t band = 0; band < 5; ++band) {
        for (size_t played = 0; played < 5; ++played) {
            // New frames for every pair, so that no crossover history is left from the tone played
            // before.
            TestFrames frames;
            int16_t gains_q10[5] = {};
            // 512 in Q10 is one half, -6 dB, and the other four gains stay 0. With the loss of up
            // to 4 dB, the matching band lands between -11 and -6 dB.
            gains_q10[band] = 512;
            Samples x = to_int16(tone(16000, 0.1, centres_hz[played], -10));
            for (size_t at = 0; at < x.size(); at += 160) {
                AudioCommonMultiBandGain(&x[at], &x[at], frames.common()->cn.groups, gains_q10, 4, 160,
                                         static_cast<int16_t*>(frames.scratch()));
            }
            // Bands of one octave lose 4 dB even in their middle.
            const double gain_db = level_db(x, 800) + 10;
            EXPECT_TRUE(band == played ? gain_db > -11 && gain_db < -6 : gain_db < -19) << band << played << gain_db;
        }
    }
}

// ---- Biquad ----

AudioBiquadState bell(int32_t hz, int32_t gain_db, int32_t quality = 1)
{
    AudioBiquadState section;
    // The parameters are centre, gain in dB and quality, all with 15 fraction bits.
    const int32_t params[] = {hz * 32768, gain_db * 32768, quality * 32768};
    EXPECT_EQ(AudioBiquadInit(&section, 16000, 0), kCommonOk);
    EXPECT_EQ(AudioBiquadSetparam(&section, params), kCommonOk);
    return section;
}

// The section is taken by value, so the caller's copy keeps its state and can be used again.
// Samples are scaled by 1024 and filtered in place in blocks of 160; the signal's length must be a
// multiple of 160.
std::vector<int32_t> filtered(AudioBiquadState section, const Signal& signal)
{
    std::vector<int32_t> samples;
    std::ranges::transform(to_int16(signal), std::back_inserter(samples), [](int16_t x) { return x * 1024; });
    for (size_t at = 0; at < samples.size(); at += 160) {
        AudioBiquadProcess(&section, &samples[at], 160);
    }
    return samples;
}

TEST(Biquad, Coefficients)
{
    // The exact design; the products on the way keep 15 bits.
    constexpr int32_t kTolerance = 3000;
    const AudioBiquadState boost = bell(1000, 6);
    EXPECT_NEAR(boost.b0, 77794479, kTolerance);
    EXPECT_NEAR(boost.b1, -104085176, kTolerance);
    EXPECT_NEAR(boost.b2, 34866504, kTolerance);
    EXPECT_NEAR(boost.a2Neg, -45552118, kTolerance);
    EXPECT_NEAR(bell(1000, 0).b0, 67148336, kTolerance);
    EXPECT_EQ(AudioBiquadSetparam(nullptr, nullptr), kBiquadNullPointer);
    EXPECT_EQ(AudioBiquadInit(nullptr, 16000, 0), kBiquadNullPointer);
}

TEST(Biquad, ActsAtItsCentreOnly)
{
    const auto gain_db = [](const AudioBiquadState& section, double hz) {
        // 60.206 dB is the factor 1024 that filtered() applies, and 30 undoes the tone's level.
        return level_db(filtered(section, tone(16000, 0.2, hz, -30)), 1600) - 60.206 + 30;
    };
    for (const int32_t db : {-20, -6, 6, 12}) {
        for (const int32_t hz : {500, 1000, 4000}) {
            EXPECT_NEAR(gain_db(bell(hz, db, 2), hz), db, 0.2) << hz;
            EXPECT_NEAR(gain_db(bell(hz, db, 2), 7900), 0, 0.1) << hz;
        }
    }
    // A quality of 0 leaves the signal alone, even with a gain of 12 dB.
    EXPECT_NEAR(gain_db(bell(1000, 12, 0), 1000), 0, 0.01);
}

TEST(Biquad, CutUndoesBoost)
{
    const Signal in = noise(16000, 0.1, 1, -20);
    AudioBiquadState fresh;
    AudioBiquadInit(&fresh, 16000, 0);
    const std::vector<int32_t> expected = filtered(fresh, in);
    // A section that has been initialised but given no parameters passes its input through, so
    // `expected` is the plain signal.
    EXPECT_EQ(expected[7], to_int16(in)[7] * 1024);

    std::vector<int32_t> samples = filtered(bell(700, 9), in);
    AudioBiquadState cut = bell(700, -9);
    AudioBiquadProcess(&cut, samples.data(), 1600);
    for (size_t i = 0; i < samples.size(); ++i) {
        // The tolerance of 64 is 1/16 of a 16-bit step at the scale of 1024.
        ASSERT_NEAR(samples[i], expected[i], 64);
    }
}

TEST(Biquad, KnowsWhichBellsNeverFallSilent)
{
    struct Bell {
        int hz, gainTenthDb, qualityTenths;
    };
    // The flag tells whether the section falls silent after a burst. Neighbouring cases straddle
    // the limit: at 6 dB and quality 1.0, 19 Hz does not and 20 Hz does.
    const std::pair<Bell, bool> cases[] = {
        {{19, 60, 10}, false},    {{20, 60, 10}, true},  {{40, 100, 100}, true},  {{1300, -400, 1}, false},
        {{1300, -400, 10}, true}, {{7600, 60, 5}, true}, {{7700, 60, 10}, false}, {{7950, -60, 40}, false},
    };
    // Noise for 0.1 s, then zeros for 3.9 s; what still sounds in the last 0.1 s comes from the
    // recursion itself.
    Signal burst = noise(16000, 4, 1, -15);
    std::fill(burst.begin() + 1600, burst.end(), 0.0f);
    for (const auto& [b, silent] : cases) {
        AudioBiquadState section;
        AudioBiquadInit(&section, 16000, 0);
        // 3277 is about 32768 / 10, so tenths become the 15 fraction bits that the parameters use.
        const int32_t params[] = {b.hz << 15, b.gainTenthDb * 3277, b.qualityTenths * 3277};
        AudioBiquadSetparam(&section, params);
        const std::vector<int32_t> played = filtered(section, burst);
        const int32_t left = *std::max_element(played.end() - 1600, played.end()) / 1024;
        EXPECT_EQ(left < 10, silent) << b.hz;
        // The library's own prediction has to agree with what was measured.
        EXPECT_EQ(biquad_is_stable(section), silent) << b.hz;
    }
}

// ---- Comfort noise ----

TEST(ComfortNoise, RandomValuesGoOnFromTheSeed)
{
    int16_t values[8];
    // The call returns the last value it made, and that value seeds the next call.
    EXPECT_EQ(AudioCommonRand(0, 4, values), 5857);
    AudioCommonRand(5857, 4, values + 4);
    EXPECT_THAT(Samples(values, values + 5), ElementsAre(16807, 15089, -23497, 5857, 3527));
}

class ComfortNoiseCall : public testing::Test {
protected:
    // Plays frames of the constant 100 and returns the last one less 100, which is the added noise
    // alone. Level and filter states stay in `frames`, so later calls in a test go on from earlier
    // ones.
    Samples play(int frame_count, double line_noise_db)
    {
        frames.set_param(param);
        // The line's noise is in dB with 11 fraction bits.
        cn.noisePow = static_cast<int32_t>(line_noise_db * 2048);
        const Samples in(160, 100);
        Samples out(160);
        for (int i = 0; i < frame_count; ++i) {
            AudioCommonCN(frames.common(), &cn, in.data(), out.data(), 160, frames.scratch());
        }
        std::ranges::for_each(out, [](int16_t& x) { x = static_cast<int16_t>(x - 100); });
        return out;
    }
    TestFrames frames;
    // Refers into `frames` and so must be declared after it.
    AudioCommonCnState& cn = frames.common()->cn;
    AudioCommonParam param = plain_param();
};

TEST_F(ComfortNoiseCall, RampsWithTheLinesNoise)
{
    param.cnLevelDb = -70;
    param.cnLevelMax = 40;
    param.cnStepIdx = 3;
    // A line exactly at cnLevelDb gets no noise; 1 dB more starts the ramp.
    EXPECT_THAT(play(10, -70), Each(0));
    play(10, -69);
    // The level has 8 fraction bits, so 460 is about 1.8 of the 40 allowed. At 40 the noise has an
    // RMS of 40 / sqrt(3) = 23.1, or -63 dB of 32768; the expected -64 allows for the cancelling.
    EXPECT_EQ(cn.level, 460);
    // Uniform noise of amplitude 40, a little of which the crossovers' phases cancel.
    EXPECT_NEAR(level_db(play(300, -69)), -64, 1.5);

    param.cnOffsetDb = -6;
    play(300, -60);
    EXPECT_EQ(cn.level >> 8, 16);
    EXPECT_THAT(play(300, -80), Each(0));

    play(300, -60);
    // A maximum of 0 acts within one frame, without a ramp, and the last crossover's output
    // history is found cleared.
    param.cnLevelMax = 0;
    EXPECT_THAT(play(1, -60), Each(0));
    EXPECT_EQ(cn.groups[3].highState[1][kHistoryOut], 0);
}

TEST_F(ComfortNoiseCall, VeryQuietLineGetsNone)
{
    param.cnLevelMax = 40;
    param.cnOffsetDb = -4;
    param.cnStepIdx = 3;
    EXPECT_THAT(play(100, -91), Each(0));
}

TEST_F(ComfortNoiseCall, IsDullerInNarrowband)
{
    param.cnLevelDb = -70;
    param.cnLevelMax = 40;
    param.cnStepIdx = 3;
    // Neighbouring samples of white noise have nothing in common.
    const auto likeness = [](const Samples& x) {
        // Correlation of neighbouring samples over the energy: near 0 for white noise, near 1 for
        // a slowly changing signal.
        return std::inner_product(x.begin() + 1, x.end(), x.begin(), 0.0) /
               std::inner_product(x.begin(), x.end(), x.begin(), 0.0);
    };
    EXPECT_LT(likeness(play(300, -69)), 0.3);
    // The level is already up from the wideband run, so ten frames are enough here.
    frames.common()->rateIndex = kRateIndex8k;
    EXPECT_GT(likeness(play(10, -69)), 0.6);
}

}  // namespace
