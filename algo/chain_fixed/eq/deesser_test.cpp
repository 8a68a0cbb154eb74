/*
 * Checks the de-esser from two sides. Some tests call its C functions and the loudness model
 * directly, with records and levels made by hand. The others play tones through a downlink chain
 * with a flat equaliser, then read the state that the last frame left behind. That state lives as
 * long as the fixture, so within a test the order of the sounds matters.
 */
#include <gtest/gtest.h>

#include "algo/chain_fixed/eq/deesser_state.h"
#include "algo/chain_fixed/level/test_stages.h"

namespace {

using namespace level_test;
using namespace signals;

constexpr int kRate = 16000;
// The threshold is 1 + 96 / 128 = 1.75 acum, and the band reaches 32 bins, or 1 kHz, to each side
// of its centre.
constexpr AudioDeesserParams kParams = {.sharpnessAboveOneQ7 = 96,
                                        .lowestDeciBark = 128,
                                        .highestDeciBark = 255,
                                        .strengthDb = 15,
                                        .halfWidthBins = 32,
                                        .inputGainQ8 = 128};

// The de-esser only names a band and a gain, so an equaliser has to be there to act on them. It is
// flat, which leaves the de-esser's gain as the one to be measured.
struct Deesser : Stages {
    explicit Deesser(AudioDeesserParams params = kParams, int16_t rate_index = kRateIndex16k)
        : Stages(kDown, rate_index)
    {
        use(flat_eq());
        use(params);
    }
    AudioDeesserState& state() { return *deesser.get(); }
};

TEST(FixedDeesser, RefusesAndKeepsTheOldParameters)
{
    // The limits are missed by one. The first record is both too strong and too wide, which pins
    // down the order of the checks: strength, then width, then the Barks.
    const std::pair<AudioDeesserParams, int32_t> cases[] = {
        {{0, 0, 0, 31, 33, 0}, kAudioDeesserTooStrong},
        {{0, 0, 0, 30, 33, 0}, kAudioDeesserTooWide},
        {{0, 127, 200, 30, 32, 0}, kAudioDeesserLowestBarkTooLow},
        {{0, 128, 127, 0, 0, 0}, kAudioDeesserBarksOutOfOrder},
    };
    Deesser d;
    for (const auto& [params, code] : cases) {
        EXPECT_EQ(AudioDeesserSetParams(&d.state(), &params), code);
    }
    AudioDeesserParams stored{};
    EXPECT_EQ(AudioDeesserGetParams(&d.state(), &stored), kAudioDeesserOk);
    EXPECT_EQ(bytes_of(stored), bytes_of(kParams));

    int32_t word = 0;
    EXPECT_EQ(AudioDeesserSetParams(nullptr, &kParams), kAudioDeesserNoState);
    EXPECT_EQ(AudioDeesserSetParams(&d.state(), nullptr), kAudioDeesserNoParams);
    // State and work are null too, so this also shows that the spectrum is checked first.
    EXPECT_EQ(Zelvo_DEESSER_Apply(nullptr, &word, nullptr, nullptr), kAudioDeesserNoSpectrum);
    EXPECT_EQ(Zelvo_DEESSER_Apply(&word, &word, &d.state(), nullptr), kAudioDeesserNoWork);
    EXPECT_EQ(AudioDeesserInit(&d.state(), 3), kAudioDeesserBadRate);
}

TEST(FixedDeesser, HearsLoudnessAsTheStandardDefinesIt)
{
    // A tone of 1 kHz has one sone at 40 dB, and twice as many for every 10 dB more. Third-octave filters
    // pass it at -20 dB in their neighbours.
    for (const auto& [db, sone] : {std::pair(40, 1.0), {60, 4.0}, {80, 16.0}}) {
        std::array<int32_t, fixed_deesser::kThirdOctaves> levels{};
        levels.fill(-16);
        // Third octave 16 is the one around 1 kHz, counted from 25 Hz at 0.
        levels[16] = db;
        levels[15] = levels[17] = db - 20;
        std::vector<int32_t> pattern(fixed_deesser::kBarkSteps);
        EXPECT_NEAR(fixed_deesser::loudness_pattern(levels, pattern.data()) / 32768.0, sone, 0.1 * sone);
        // Its critical band begins after step 79, and the pen writes over the end of the line
        // before, so the peak may start an entry early.
        EXPECT_NEAR(std::ranges::max_element(pattern) - pattern.begin(), 79, 1);
    }

    // Low bands far below the threshold are silent.
    std::array<int32_t, fixed_deesser::kThirdOctaves> levels{};
    levels.fill(-11);
    // Filled with 7 so that an entry left unwritten would show up as the maximum.
    std::vector<int32_t> pattern(fixed_deesser::kBarkSteps, 7);
    EXPECT_EQ(fixed_deesser::loudness_pattern(levels, pattern.data()), 0);
    EXPECT_EQ(std::ranges::max(pattern), 0);
}

TEST(FixedDeesser, LowersOnlyTheSharpBandAndLetsGoAgain)
{
    Deesser d;
    EXPECT_NEAR(d.tone_gain_db(1000, -20), 0, 0.1);
    EXPECT_NEAR(d.state().sharpnessQ15 / 32768.0, 1, 0.15);  // the definition of one acum

    EXPECT_LT(d.tone_gain_db(5200, -25, 0.5), -4);
    EXPECT_LT(d.state().lowerBin, 5200 / 31.25);
    EXPECT_GT(d.state().upperBin, 5200 / 31.25);

    // The attenuation is still there, but not at 1 kHz.
    EXPECT_NEAR(d.tone_gain_db(1000, -20, 0.06), 0, 0.1);
    // More than 1 dB of attenuation is still held in the state, though the tone at 1 kHz passes
    // unchanged.
    EXPECT_LT(d.state().gainDbQ15, -32768);
    d.play(silence(kRate, 1.2));
    EXPECT_EQ(d.state().sharpnessQ15, 0);
    EXPECT_EQ(d.state().gainDbQ15, 0);
}

TEST(FixedDeesser, HoldsOnBelowItsThresholdOnlyWhileTheSoundLasts)
{
    Deesser d;
    const Signal nearly_sharp = tone(kRate, 0.2, 1850, -25);
    d.play(nearly_sharp);
    // Even at the edge of the tolerance, 1.74, the sound stays below the threshold of 1.75. The
    // checks after it mean nothing otherwise, so a miss ends the test.
    ASSERT_NEAR(d.state().sharpnessQ15 / 32768.0, 1.6, 0.14);
    EXPECT_FALSE(d.state().sibilant);
    // The same sound as before, but now a sharp one comes first and its decision is held.
    d.play(followed_by(tone(kRate, 0.1, 5200, -25), nearly_sharp));
    EXPECT_TRUE(d.state().sibilant);
    d.play(followed_by(silence(kRate, 0.1), nearly_sharp));
    EXPECT_FALSE(d.state().sibilant);
}

TEST(FixedDeesser, KeepsItsBandWithinTheParametersAndTheSpectrum)
{
    const struct {
        int16_t rateIndex;
        uint8_t deciBark;
        int32_t lower, upper;
    } cases[] = {{kRateIndex16k, 150, 78, 98},
                 {kRateIndex16k, 128, 64, 73},
                 {kRateIndex8k, 200, 116, 128},
                 {kRateIndex16k, 255, 245, 256},
                 {kRateIndex32k, 255, 490, 510}};
    for (const auto& [rate_index, deci_bark, lower, upper] : cases) {
        Deesser d({0, deci_bark, deci_bark, 10, 10, 128}, rate_index);
        d.tone_gain_db(3300, -25);
        // The plus turns the uint8_t into an int, so that a failure prints a number and not a
        // character.
        EXPECT_EQ(std::pair(d.state().lowerBin, d.state().upperBin), std::pair(lower, upper)) << +deci_bark;
    }
}

}  // namespace
