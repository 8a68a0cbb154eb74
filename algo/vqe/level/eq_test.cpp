/*
 * Runs the equaliser on spectra whose floats are all 1, so that afterwards each scaled float is
 * the gain of its bin. The fixture owns an initialised state for one channel, its spectra and the
 * scratch. The tests set the gains, apply them and compare levels; they also cover refused gains,
 * a broken guard and the functions that take a response directly.
 */
#include "algo/vqe/level/eq.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <numbers>
#include <vector>

namespace {

struct Eq {
    Eq(int fft, int rate)
    {
        EXPECT_EQ(AudioVqeEqFirInit(state.get(), fft, rate == 48000 ? 768 : 256, rate, 1), 0);
        // All three bands get a spectrum at either rate, but at 16 kHz Apply touches only the
        // first.
        for (int band = 0; band < 3; ++band) {
            spectra[band].assign(fft + 2, 1.0f);
            data.entries[kSetA][band] = spectra[band].data();
        }
    }

    int32_t apply() { return AudioVqeVoiceEqApply(state.get(), &data, scratch.data()); }

    std::unique_ptr<VqeEqState> state = std::make_unique<VqeEqState>();
    alignas(8) VqeEqParams params{};
    VqeFreqData data{};
    std::vector<float> spectra[3];
    std::vector<float> scratch = std::vector<float>(8 * 1024);
};

double level_db(const std::vector<float>& spectrum, int bin)
{
    // The real part alone tells the gain, since it began as 1 and the factors are real.
    return 20 * std::log10(std::abs(spectrum[2 * bin]));
}

TEST(Eq, FlatGainsLeaveTheSpectrumAlone)
{
    for (const int fft : {512, 1024}) {
        Eq eq(fft, 16000);
        ASSERT_EQ(AudioVqeEqFirSetParams(eq.state.get(), &eq.params), 0);
        ASSERT_EQ(eq.apply(), 0);
        for (int i = 0; i < fft; ++i) {
            ASSERT_NEAR(eq.spectra[0][i], 1.0f, 2e-3) << i;
        }
    }
}

TEST(Eq, EachBandGetsItsGain)
{
    Eq eq(1024, 48000);
    eq.params.gainsDb[14] = eq.params.gainsDb[15] = -12;  // 2800 .. 3400 Hz
    eq.params.gainsDb[32] = eq.params.gainsDb[33] = 6;    // 9600 .. 11200 Hz
    eq.params.gainsDb[49] = -20;                          // 23200 .. 24000 Hz
    eq.params.offsetDb = -3;
    ASSERT_EQ(AudioVqeEqFirSetParams(eq.state.get(), &eq.params), 0);
    ASSERT_EQ(eq.apply(), 0);
    constexpr double kBinHz = 15.625;
    // Each expected level is the gain plus the offset of -3: -12 gives -15, 6 gives 3 and -20
    // gives -23.
    EXPECT_NEAR(level_db(eq.spectra[0], static_cast<int>(1000 / kBinHz)), -3, 0.1);
    EXPECT_NEAR(level_db(eq.spectra[0], static_cast<int>(3100 / kBinHz)), -15, 0.1);
    // The middle band's lowest bin is its highest frequency.
    EXPECT_NEAR(level_db(eq.spectra[1], 511 - static_cast<int>((10400 - 8000) / kBinHz)), 3, 0.1);
    // Bin 153 of the mirrored band lies near 13.6 kHz, where the gain is 0, so only the offset is
    // left.
    EXPECT_NEAR(level_db(eq.spectra[1], static_cast<int>((10400 - 8000) / kBinHz)), -3, 0.1);
    EXPECT_NEAR(level_db(eq.spectra[2], static_cast<int>((23600 - 16000) / kBinHz)), -23, 0.3);
}

TEST(Eq, ChecksGainsAndGuards)
{
    Eq eq(512, 16000);
    eq.params.gainsDb[3] = 21;
    EXPECT_EQ(AudioVqeEqFirSetParams(eq.state.get(), &eq.params), kVqeEqBadGain);
    eq.params.gainsDb[3] = -51;
    EXPECT_EQ(AudioVqeEqFirSetParams(eq.state.get(), &eq.params), kVqeEqBadGain);
    // Gain 3 is still -51, so this valid gain must not reach the state either.
    eq.params.gainsDb[0] = 6;
    EXPECT_EQ(AudioVqeEqFirSetParams(eq.state.get(), &eq.params), kVqeEqBadGain);
    EXPECT_EQ(eq.state->gainsDb[0], 0);  // nothing of a refused record is kept
    eq.params.gainsDb[3] = -50;
    // The first gain that a 16 kHz state does not use, so it is not checked.
    eq.params.gainsDb[30] = 21;  // above 8 kHz
    EXPECT_EQ(AudioVqeEqFirSetParams(eq.state.get(), &eq.params), 0);
    eq.state->guard2 = 0;
    EXPECT_EQ(eq.apply(), kVqeEqGuardBroken);
}

TEST(Eq, OneStepAppliesAResponseStraightOrMirrored)
{
    constexpr int kFft = 512, kBins = kFft / 2;
    std::vector<float> response(kFft);
    response[0] = response[1] = 0.5f;  // its magnitude is cos(π k / FFT)
    for (const bool mirrored : {false, true}) {
        Eq eq(kFft, 16000);
        std::vector<float>& spectrum = eq.spectra[0];
        (mirrored ? AudioVqeEqFirMidFreqProcess : AudioVqeEqFirFreqProcess)(eq.state.get(), response.data(),
                                                                            spectrum.data(), eq.scratch.data());
        for (int k = 0; k < kBins; ++k) {
            // Mirrored, bin 0 takes the gain of bin 255: cos(255 π / 512), about 0.006.
            const double gain = std::cos(std::numbers::pi * (mirrored ? kBins - 1 - k : k) / kFft);
            ASSERT_NEAR(spectrum[2 * k], gain, 1e-3) << k;
            ASSERT_NEAR(spectrum[2 * k + 1], gain, 1e-3) << k;
        }
        // The real part of the Nyquist bin, which the multiplication leaves alone.
        EXPECT_EQ(spectrum[kFft], 1);
    }
}

TEST(Eq, FindsTheLastGainOfEach16kHzBand)
{
    for (const auto& [first, last] : {std::pair(1, 30), {31, 40}, {41, 50}}) {
        EXPECT_EQ(AudioVqeEqCalculateTruBandNum(first), last);
    }
}

}  // namespace
