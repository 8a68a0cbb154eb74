/*
 * Runs generated signals frame by frame through the analysis at 8, 16 and 32 kHz and compares the
 * results with values worked out from the signals. `TestFrames` holds the record and calls back
 * after each frame, where a test collects output samples or reads the state. Some tests judge the
 * signal put together again, others the levels, pitch, tone and activity values in the record. The
 * state builds up over the frames, so tests that need a fresh start make a new `TestFrames`.
 */
#include "algo/fixed_frame/analysis.h"

#include <gtest/gtest.h>

#include <cmath>

#include "algo/common/test_signals.h"
#include "algo/fixed_frame/test_frames.h"

namespace {

using namespace fixed_frame;
using namespace signals;

// The level of a - b below that of b, without the first and last 50 ms.
double error_db(const Samples& a, const Samples& b, int rate)
{
    // In 32 bits, since the difference of two 16-bit samples can need 17.
    std::vector<int32_t> difference(a.size());
    std::transform(a.begin(), a.end(), b.begin(), difference.begin(), std::minus<int32_t>());
    const size_t margin = samples_in(0.05, rate);
    return level_db(difference, margin, a.size() - margin) - level_db(b, margin, a.size() - margin);
}

// A test changes `param` first; each pass then starts a new record with these settings, so no
// filter or delay history gets from one pass to the next.
class AnalysisAtRate : public testing::TestWithParam<int16_t> {
protected:
    const int rate = geometry(GetParam()).rateHz;
    AudioCommonParam param = plain_param();

    Samples through_uplink(const Samples& in)
    {
        TestFrames frames(GetParam(), kVoiceHandset, param);
        return frames.run_uplink({in}, {}, [&] { return frames.main_mic(); });
    }
    Samples through_downlink(const Samples& in)
    {
        TestFrames frames(GetParam(), kVoiceHandset, param);
        return frames.run_downlink(in, [&] { return frames.downlink(); });
    }
};
INSTANTIATE_TEST_SUITE_P(, AnalysisAtRate, testing::Values(kRateIndex8k, kRateIndex16k, kRateIndex32k));

TEST_P(AnalysisAtRate, SpectraGiveTheSignalBack)
{
    const Samples in = to_int16(speech(rate, 1, 1, -20));
    // These windows limit the match to about -33 dB, where the microphones' path reaches -70 dB.
    EXPECT_LT(error_db(through_uplink(in), in, rate), -70);
    // The 20 ms windows are a little too wide to add up to 1.
    EXPECT_LT(error_db(through_downlink(in), in, rate), -33);
}

// Both directions get different gains and filters, so that a mix-up would show. The tones at 300
// Hz and 80 Hz lie where the selected filters are 3 dB down, and those at 2000 Hz show the gain
// alone.
TEST_P(AnalysisAtRate, EachDirectionHasItsOwnGainAndHighPass)
{
    param.micGainIdx[0] = 6;
    param.hpfUpSel = 7;
    param.dnInGainIdx = -9;
    param.hpfDnSel = 2;
    const auto tone_at = [&](double hz) { return to_int16(tone(rate, 0.5, hz, -20)); };
    // Adding 20 takes off the tone's -20 dB. The stretch from 0.2 to 0.4 s leaves out the filters'
    // settling.
    const auto gain_db = [&](const Samples& out) { return level_db(out, rate, 0.2, 0.4) + 20; };
    EXPECT_NEAR(gain_db(through_uplink(tone_at(2000))), 6, 0.1);
    EXPECT_NEAR(gain_db(through_uplink(tone_at(300))), 6 - 3, 0.1);
    EXPECT_NEAR(gain_db(through_downlink(tone_at(2000))), -9, 0.2);
    EXPECT_NEAR(gain_db(through_downlink(tone_at(80))), -9 - 3, 0.2);
}

// The microphones have delays of consecutive steps, from 0 to 7 + 3 = 10, or 0 to 20 ms. This
// covers no delay, delays below a frame and, from step 5 on, the queue, up to a full line.
TEST_P(AnalysisAtRate, EachMicrophoneIsDelayedExactly)
{
    const Signal in = noise(rate, 0.1, 1, -20);
    const Samples samples = to_int16(in);
    for (uint8_t steps = 0; steps <= 7; ++steps) {
        param = plain_param(4);
        for (int k = 0; k < 4; ++k) {
            param.micDelay[k] = static_cast<uint8_t>(steps + k);
        }
        TestFrames frames(GetParam(), kVoiceHandset, param);
        Samples out[4];
        frames.run_uplink({samples, samples, samples, samples}, {}, [&] {
            for (int k = 0; k < 4; ++k) {
                // Read from the slot itself, before any transform, so that the comparison can be
                // exact to the sample.
                std::copy_n(frames.common()->mic[k].frame, frames.frame_len(), std::back_inserter(out[k]));
            }
            return frames.main_mic();
        });
        for (int k = 0; k < 4; ++k) {
            EXPECT_EQ(out[k], to_int16(delayed(in, samples_in(0.002 * (steps + k), rate)))) << steps + k;
        }
    }
}

TEST_P(AnalysisAtRate, AmplitudesAndPowersHaveTheirScales)
{
    TestFrames frames(GetParam());
    const AudioCommonState& common = *frames.common();
    const Samples in = to_int16(tone(rate, 0.1, 1000, -20));
    frames.run_uplink({in}, {}, [&] { return frames.main_mic(); });
    frames.run_downlink(in, [&] { return frames.downlink(); });

    // Half the tone's peak times the sum of a sine window.
    const double per_sample = 3276.8 * std::sqrt(2.0) / constmath::kPi;
    // A bin is 31.25 Hz wide at all three rates, so 1000 Hz is bin 32. The amplitude has 6
    // fractional bits, hence the 64.
    EXPECT_NEAR(common.micAmplitude[32] / 64.0 / (per_sample * common.win30Len), 1, 0.02);
    EXPECT_NEAR(std::sqrt(std::ldexp(common.dnPower[32], 12 - common.dnPowerExp)) / (per_sample * common.win20Len), 1,
                0.02);
    // With an even exponent a root of the power has a whole exponent, half as large.
    EXPECT_EQ(common.dnPowerExp % 2, 0);
}

TEST_P(AnalysisAtRate, ReferencesGetTheMicrophonesTreatment)
{
    param.secondRefEnable = 1;
    param.refGainIdx = 6;
    param.hpfUpSel = 7;
    // The first tone passes the high-pass band, the second lies at its 3 dB point, so that the two
    // references can't be confused.
    const Samples first = to_int16(tone(rate, 0.5, 2000, -30));
    const Samples second = to_int16(tone(rate, 0.5, 300, -20));
    for (const int16_t mode : {kVoiceHandsFree, kVoiceHandset}) {
        TestFrames frames(GetParam(), mode, param);
        const AudioCommonState& common = *frames.common();
        frames.run_uplink(
            {first}, first, [&] { return frames.main_mic(); }, second);
        const auto level_of = [&](int r) {
            return level_db(Samples(common.refFrame[r], common.refFrame[r] + low_band_len(common)));
        };
        EXPECT_NEAR(level_of(0), -30 + 6 - 6, 0.2);
        // Hands-free the second reference ends at -20 + 6 - 6 - 3 = -23 dB. In the handset mode it
        // is skipped, and its frame stays silent, which counts as -200 dB.
        EXPECT_NEAR(level_of(1), mode == kVoiceHandsFree ? -20 + 6 - 6 - 3 : -200, 0.2);
        // The measured level has the filter's 6 dB added back: -24 dB here, well above the -40 dB
        // of an active reference.
        EXPECT_NEAR(common.refLvlSmooth / 32768.0, -30 + 6, 0.2);
        EXPECT_EQ(common.refActive, 32767);
        EXPECT_EQ(common.refQuiet, 0);
    }
}

TEST(Analysis, SilentReferenceBecomesQuietInTheFourthFrame)
{
    TestFrames frames;
    // Silence measures -90 dB and the smoothed level starts at 0, so it goes 0.2 * -90 = -18, then
    // 0.8 * -18 - 18 = -32.4, then -43.9 and -53.1 dB. The third is below the active limit of -40
    // but not yet at the quiet limit of -50.
    const struct {
        int32_t level_q15;
        int16_t active, quiet;
    } expected[] = {{-589860, 32767, 0}, {-1061741, 32767, 0}, {-1439240, 0, 0}, {-1741234, 0, 1}};
    for (const auto& frame : expected) {
        frames.analyse_up({});
        EXPECT_EQ(frames.common()->refLvlSmooth, frame.level_q15);
        EXPECT_EQ(frames.common()->refActive, frame.active);
        EXPECT_EQ(frames.common()->refQuiet, frame.quiet);
    }
}

TEST_P(AnalysisAtRate, PitchOfAVoiceIsFoundAndNoiseHasNone)
{
    for (const double hz : {100.0, 160.0, 250.0}) {
        Signal voice = noise(rate, 0.2, 1, -60);
        // The harmonics get weaker by 1 dB per 200 Hz, over faint noise.
        for (int harmonic = 1; harmonic * hz < 3800; ++harmonic) {
            voice = mix(voice, tone(rate, 0.2, harmonic * hz, -30 - harmonic * hz / 200));
        }
        TestFrames frames(GetParam());
        frames.run_uplink({to_int16(voice)}, {}, [&] { return frames.main_mic(); });
        frames.run_downlink(to_int16(voice), [&] { return frames.downlink(); });
        for (const AudioCommonPitchState* pitch : {&frames.common()->upPitch, &frames.common()->dnPitch}) {
            // Lags are counted in samples at 8 kHz whatever the rate: 80, 50 and 32 for the three
            // voices.
            EXPECT_NEAR(pitch->smoothLag, 8000 / hz, 1);
            EXPECT_NEAR(pitch->rawLag, 8000 / hz, 1);
            EXPECT_GT(pitch->smoothPeak, kVoicedPeakQ15);
            EXPECT_GT(pitch->rawPeak, pitch->smoothPeak);
        }
    }

    TestFrames frames(GetParam());
    int voiced = 0;
    frames.run_downlink(to_int16(noise(rate, 1, 2, -30)), [&] {
        voiced += frames.common()->dnPitch.smoothPeak > kVoicedPeakQ15 ? 1 : 0;
        return frames.downlink();
    });
    // Of 100 frames of noise, a few may look voiced by chance.
    EXPECT_LE(voiced, 3);
}

TEST_P(AnalysisAtRate, TonesAreToldFromSpeech)
{
    param.toneCfg = 0xE4;
    // Counts the frames with a tone in the given bin; a negative bin accepts any.
    const auto tonal_frames = [&](const Signal& signal, int bin) {
        TestFrames frames(GetParam(), kVoiceHandset, param);
        int count = 0;
        frames.run_downlink(to_int16(signal), [&] {
            const AudioCommonToneState& tone = frames.common()->tone;
            count += tone.toneFlag == 1 && (bin < 0 || tone.bin == bin) ? 1 : 0;
            return frames.downlink();
        });
        return count;
    };
    const auto on_a_line = [&](const Signal& signal) { return mix(signal, noise(rate, 1, 3, -75)); };
    // 437.5 Hz is exactly 14 bins of 31.25 Hz. At -55 dB this tone is no longer reported, while
    // one at 1000 Hz still is: the level needed depends on the frequency.
    EXPECT_GE(tonal_frames(on_a_line(tone(rate, 1, 437.5, -20)), 14), 95);
    EXPECT_EQ(tonal_frames(on_a_line(tone(rate, 1, 437.5, -55)), 14), 0);
    EXPECT_GE(tonal_frames(on_a_line(tone(rate, 1, 1000, -55)), 32), 95);
    // Speech has no fixed bin to expect, so any reported tone counts against it.
    EXPECT_LE(tonal_frames(on_a_line(speech(rate, 1, 1, -20)), -1), 2);
}

}  // namespace
