// The pitch tracker and the tone detector as a whole are played in analysis_test.cpp.
#include "algo/fixed_frame/pitch.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/common/test_signals.h"
#include "algo/fixed_frame/idioms.h"

namespace {

using namespace signals;
using testing::Each;
using testing::ElementsAre;

TEST(Decimator, KeepsTheLowBandFifteenSamplesLate)
{
    // The state lives outside the loop, so each block of 160 continues from the history of the one
    // before; clearing it per block would break the tone at every seam.
    const auto halved = [](const std::vector<int16_t>& in) {
        std::vector<int16_t> out(in.size() / 2);
        int16_t state[kDecimatorHistory] = {};
        for (size_t at = 0; at < in.size(); at += 160) {
            AudioCommonDownSample16To8(&in[at], &out[at / 2], state, 160);
        }
        return out;
    };
    // Output j is compared with input 2j - 15. Its 31-sample span is 2j - 30 to 2j, so from j = 20
    // on it is clear of the zeros in the initial state.
    const std::vector<int16_t> in = to_int16(tone(16000, 0.1, 1100, -20));
    const std::vector<int16_t> out = halved(in);
    for (size_t j = 20; j < out.size(); ++j) {
        ASSERT_NEAR(out[j], in[2 * j - 15], 80);
    }
    // A constant input comes out 1.28 % high, and the exact value pins the coefficients' sum. 5000
    // Hz cannot exist at 8 kHz and would fold to 3000 Hz if let through.
    EXPECT_EQ(halved(std::vector<int16_t>(160, 10000)).back(), 10128);
    EXPECT_LT(level_db(halved(to_int16(tone(16000, 0.1, 5000, -20))), 80), -55);
}

TEST(Cepstrum, RippleBecomesAPeakOfItsDepth)
{
    // ln(amplitude) = 1 + 0.5 cos(2 pi 200 k / n)
    constexpr int kLength = 1024;
    std::vector<int32_t> amplitudes;
    for (int k = 0; k <= kLength / 2; ++k) {
        amplitudes.push_back(static_cast<int32_t>(32768 * std::exp(1 + 0.5 * sine(0.25 + 200.0 * k / kLength))));
    }
    // The ripple makes 200 whole cycles over n, so the peak falls exactly on lag 200 with nothing
    // beside it. Its height is the depth 0.5, 16384 in Q15; smoothing leaves the centre weight, 4
    // / 12 of that.
    std::vector<int32_t> work(2 * kLength + 4);
    AudioCommonPitchState state = {};
    EXPECT_EQ(AudioCommonPitch(&state, 1, amplitudes.data(), kLength, work.data()), 200);
    EXPECT_NEAR(state.rawPeak, 16384, 10);
    EXPECT_NEAR(state.smoothPeak, 16384 / 3, 10);
}

TEST(Cepstrum, SmoothingLeavesTheEnds)
{
    // Element 2 is (7 + 3 * 9 + 32768) / 12 = 2733.5, element 4 is 4 * 32768 / 12 = 10922.67. The
    // expected 2734 and 10922 pin the fixed-point rounding too.
    const int32_t in[] = {7, 9, 0, 0, 32768, 0, 0, -1, 5};
    int32_t out[9];
    AudioCommonVecSmooth5Point(in, 9, out);
    EXPECT_THAT(out, ElementsAre(7, 9, 2734, 8193, 10922, 8192, 2730, -1, 5));
}

TEST(PowerSpectrum, ShiftIsEvenAndMayGoEitherWay)
{
    std::vector<int32_t> spectrum(514);
    // Filled with -1 so that the zeros expected below must have been written.
    std::vector<int32_t> power(257, -1);
    std::vector<int64_t> work(257);
    const auto exponent = [&] { return AudioCommonFreqPow32(spectrum.data(), 14, power.data(), 512, work.data()); };
    EXPECT_EQ(exponent(), 70);
    EXPECT_THAT(power, Each(0));
    // 9 * 2^26 is below 2^30 while 9 * 2^27 is not, so the shift is 26, and four less than the 30
    // of silence: 70 becomes 66.
    spectrum[513] = 3;
    EXPECT_EQ(exponent(), 66);
    EXPECT_EQ(power[256], 9 << 26);
    // The power 2^40 would fit after a shift by -11, but the shift must be even, so it is -12 and
    // leaves 2^28.
    spectrum[0] = 1 << 20;
    EXPECT_EQ(exponent(), 28);
    EXPECT_EQ(power[0], 1 << 28);
    // Two squares of 2^62 add up to 2^63, one more than a signed 64-bit integer can hold.
    spectrum[0] = spectrum[1] = fix::kMin32;
    EXPECT_EQ(exponent(), 6);
    EXPECT_EQ(power[0], 1 << 29);
}

TEST(ToneDetector, PeakInTheLastBinCountsNothingBehindIt)
{
    AudioCommonToneState state = {.energyThr = 1000,
                                  .ratioQ7 = 100,
                                  .enable = 1,
                                  .count = 0,
                                  .holdCount = 0,
                                  .toneFlag = 0,
                                  .prevBin = -1,
                                  .bin = -1};
    // Only 129 bins are passed; the two large values behind them are bait. The sum 128 * 10 + 1000
    // = 2280 excludes them, and the peak's share 1020 / 2280 stays under 100 / 128.
    std::vector<int32_t> power(131, 10);
    power[128] = 1000;
    power[129] = power[130] = 1000000;
    EXPECT_EQ(AudioCommonToneDet(&state, power.data(), 2000, 129, 0), 2280);
    EXPECT_EQ(state.toneFlag, 0);
    power[128] = 100000;
    AudioCommonToneDet(&state, power.data(), 2000, 129, 0);
    EXPECT_EQ(state.bin, 128);
}

TEST(ToneDetector, NoToneStartsSoonAfterAVoice)
{
    AudioCommonToneState state = {};
    state.ratioQ7 = 100;
    std::vector<int32_t> power(129);
    power[20] = 100000;
    int frames = 0;
    // Only the first frame is voiced. The count includes the call that raises the flag, and the
    // limit of 100 ends the loop if none does.
    for (; state.toneFlag == 0 && frames < 100; ++frames) {
        AudioCommonToneDet(&state, power.data(), 2000, 129, frames == 0 ? kVoicedPeakQ15 + 1 : 0);
    }
    EXPECT_EQ(frames, 43);
}

TEST(Periodicity, FindsThePeriodAtEveryRate)
{
    int16_t work[160];
    int32_t lag = 0;
    for (const int rate : {8000, 16000, 32000}) {
        const int n = rate / 100;
        const auto measure = [&](const Signal& signal, int32_t follow_onset) {
            // The temporary samples live until the call has returned, so the pointer into them
            // holds.
            return Mc_CalcCxx(to_int16(signal).data(), n, 2 * n, &lag, 80, follow_onset, work);
        };
        EXPECT_GT(measure(tone(rate, 0.02, 160, -20), 1), 32000);
        EXPECT_EQ(lag, 50);
        EXPECT_LT(measure(noise(rate, 0.02, 1, -20), 1), 5000);
        EXPECT_EQ(measure(silence(rate, 0.02), 1), 0);
        EXPECT_EQ(lag, 1);

        // A voice that begins in the newer frame.
        const Signal onset = followed_by(silence(rate, 0.01), tone(rate, 0.01, 8000.0 / 23, -20));
        // Matching the older, silent frame finds no energy. Matching the newer one 23 samples back
        // leaves 57 of its 80 samples over the tone, hence a squared correlation near 57 / 80.
        EXPECT_EQ(measure(onset, 0), 0);
        EXPECT_NEAR(measure(onset, 1), 32768 * 57 / 80, 1500);
        EXPECT_EQ(lag, 23);
    }
}

}  // namespace
