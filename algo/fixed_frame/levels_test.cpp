/*
 * Feeds synthetic tones, noise and speech to the level measures and checks what they leave in
 * their state records. The noise-type tests and the tests of real signals in bands call the
 * measure inside the uplink or downlink callback of TestFrames, so it sees one spectrum per frame
 * and the state at the end of the run is judged. The next-level tests need no stream: they build a
 * faded block themselves and hand it over directly.
 */
#include "algo/fixed_frame/levels.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/common/test_signals.h"
#include "algo/fixed_frame/test_frames.h"

namespace {

using namespace fixed_frame;
using namespace signals;
using testing::Each;

// ---- Noise type ----

AudioCommonNoiseTypeState classified(
    const Signal& signal, bool (*is_noise)(int frame) = [](int) { return true; })
{
    // The counter advances once per callback, so `is_noise` can mark a stretch of speech by frame
    // number.
    TestFrames frames;
    int frame = 0;
    frames.run_uplink({to_int16(signal)}, {}, [&] {
        EXPECT_EQ(AudioCommonCalcNoiseType(frames.common(), is_noise(frame++), frames.common()->micAmplitude, 257),
                  kCommonOk);
        return frames.main_mic();
    });
    return frames.common()->noiseTypeState;
}

TEST(NoiseType, SteadyNoiseIsToldFromVoices)
{
    EXPECT_EQ(classified(noise(16000, 3, 1, -40, 0.9)).noiseTypeOut, kNoiseStationary);
    EXPECT_EQ(classified(mix(speech(16000, 3, 1, -40), speech(16000, 3, 2, -40))).noiseTypeOut, kNoiseChanging);
    // 0.49 s gives 49 frames and so 49 votes, one short of the 50 that a verdict needs, however
    // steady the noise is.
    EXPECT_EQ(classified(noise(16000, 0.49, 1, -40)).noiseTypeOut, kNoiseUndecided);
    // The null record is noticed before the amplitudes are read, so they may be null too.
    EXPECT_EQ(AudioCommonCalcNoiseType(nullptr, 1, nullptr, 0), kCommonNullState);
}

TEST(NoiseType, OnlySettledAndAudibleNoiseVotes)
{
    const Signal steady = noise(16000, 1, 1, -40);
    // `cnt200` rises with each vote and starts again only at 200, so here it counts the judged
    // frames. The first one votes already, as no wait is pending at the start.
    EXPECT_EQ(classified(steady).cnt200, 100);
    // 50 dB lower, the amplitudes add up to less than the floor, and such frames leave before the
    // vote.
    EXPECT_EQ(classified(scaled(steady, -50)).cnt200, 0);
    // Five frames of speech are forgiven; after six, 19 more are left out.
    EXPECT_EQ(classified(steady, [](int frame) { return frame < 20 || frame >= 25; }).cnt200, 95);
    // Frames 20 to 25 are speech. The sixth uses up the hold and starts a wait of 20, whose last
    // frame votes again: 100 - 6 - 19 = 75. With five the wait never starts, which leaves 100 - 5
    // = 95.
    EXPECT_EQ(classified(steady, [](int frame) { return frame < 20 || frame >= 26; }).cnt200, 75);
}

// ---- Band levels ----

AudioCommonSubbandRmsState near_end(int16_t rate_index, const Signal& signal, int32_t type = kSubbandNoiseBins)
{
    TestFrames frames(rate_index);
    AudioCommonState& common = *frames.common();
    frames.run_uplink({to_int16(signal)}, {}, [&] {
        // The exponent is 6 because `micAmplitude` holds |bin| * 2^6. The scratch may be null, as
        // only the far-end type uses it.
        AudioCommonSubbandRms(common.micAmplitude, rate_index, type, 6, &common.subbandRms[0], nullptr);
        return frames.main_mic();
    });
    return common.subbandRms[0];
}

TEST(BandLevels, ToneShowsInItsBandAndLeaksIntoTheOthers)
{
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k}) {
        const int rate = geometry(rate_index).rateHz;
        // The window takes 3 dB, and 6 are added for the high-pass.
        const AudioCommonSubbandRmsState levels = near_end(rate_index, tone(rate, 1, 3000, -30));
        // -30 - 3 + 6 = -27 at both rates. The tone is alone in band 3, so that band and the total
        // agree.
        EXPECT_EQ(levels.totalDb, -27);
        EXPECT_EQ(levels.band3Db, -27);
        EXPECT_EQ(levels.aDb, -26);
        EXPECT_NEAR(levels.bandDb[3], -28.5, 0.5);
        EXPECT_NEAR(levels.bandDb[0], -37.6, 0.6);
        // The last band must keep its start value at 8 kHz and must leave it at 16 kHz.
        EXPECT_EQ(levels.bandDb[5] == kSubbandStartDb, rate == 8000);
    }
    EXPECT_EQ(near_end(kRateIndex16k, tone(16000, 1, 3000, -30), kSubbandNoiseBinsRaised).totalDb, -22);
    // 100 Hz: the root of the A-weighting, one bin higher.
    EXPECT_NEAR(near_end(kRateIndex16k, tone(16000, 1, 100, -30)).aDb, -27 - 8, 1);
    // Bins 72 ... 79 are the fourth of ANR's groups.
    EXPECT_EQ(near_end(kRateIndex16k, tone(16000, 1, 76 * 31.25, -30), kSubbandNoiseBands).band3Db, -27);
}

TEST(BandLevels, TiltNeedsSomeLevel)
{
    // The tones lie in bands 0 and 3 and differ by 6 dB, a power ratio of about 0.25. Lowered by
    // 15 dB, they come to about -42 and -48 dB, under the -39 dB below which the tilt is 0.
    const Signal two_tones = mix(tone(16000, 1, 250, -30), tone(16000, 1, 3000, -36));
    EXPECT_NEAR(near_end(kRateIndex16k, two_tones).tiltQ20 / 0x1p20, 0.25, 0.01);
    EXPECT_EQ(near_end(kRateIndex16k, scaled(two_tones, -15)).tiltQ20, 0);
}

TEST(BandLevels, FarEndHasItsOwnHalfOfTheRecord)
{
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        TestFrames frames(rate_index);
        AudioCommonState& common = *frames.common();
        AudioCommonSubbandRmsState& levels = common.subbandRms[1];
        const int rate = geometry(rate_index).rateHz;
        frames.run_downlink(to_int16(tone(rate, 1, 750, -20)), [&] {
            // The rate goes in as Hz here and as an index in `near_end`; both forms have to work.
            // The far-end type needs the scratch.
            AudioCommonSubbandRms(common.dn.spectrum, rate, kSubbandFarEndSpectrum, common.dn.exponent, &levels,
                                  frames.scratch());
            return frames.downlink();
        });
        EXPECT_EQ(levels.totalDbA, -17);
        EXPECT_EQ(levels.bandDbA[1], -22);
        // 0.005 is -23 dB: the tone's -20 less the window's 3. The power lacks the 6 dB that the
        // total of -17 includes.
        EXPECT_NEAR(levels.bandPowCopy[1] / 0x1p30, 0.005, 0.0002);
        // The near-end half is set to its start values but not measured, so the two directions can
        // share a record.
        EXPECT_THAT(levels.bandDb, Each(kSubbandStartDb));
    }
}

TEST(BandLevels, UnknownRateChangesNothingAndUnknownTypeStartsAgain)
{
    // Starting from zeros tells the cases apart: after the unknown rate the total is still 0,
    // after the unknown type it is the start value. Neither reads the values, hence the null.
    AudioCommonSubbandRmsState levels = {};
    AudioCommonSubbandRms(nullptr, 48000, 4, 0, &levels, nullptr);
    EXPECT_EQ(levels.totalDb, 0);
    AudioCommonSubbandRms(nullptr, 32000, 4, 0, &levels, nullptr);
    EXPECT_EQ(levels.totalDb, kSubbandStartDb);
    EXPECT_THAT(levels.bandDb, Each(kSubbandStartDb));
}

// ---- The next frame's level ----

// The second frame of a twice windowed tone of amplitude 10000, in Q5.
std::vector<int32_t> faded_tone(const Geometry& at, bool downlink, int extension)
{
    std::vector<int32_t> tail;
    for (int i = at.frameLen - extension; i < 2 * at.frameLen - extension; ++i) {
        // Two Q15 windows multiply to Q30, which the division removes; the factor 32 gives the
        // block its 5 fraction bits.
        const double windows =
            downlink ? at.sqrtHann20Q15[i] * at.sqrtHann20Q15[i] : at.analysis30Q15[i] * at.synthesis30Q15[i];
        tail.push_back(static_cast<int32_t>(32 * 10000 * sine(1000.0 * i / at.rateHz) * windows / 0x1p30));
    }
    return tail;
}

TEST(NextFrameLevel, WindowsAreUndone)
{
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        const Geometry& at = geometry(rate_index);
        // The 30 ms windows, the 20 ms windows, and the latter with a block that starts 32 samples
        // before the next frame.
        for (const auto& [downlink, extension] : {std::pair{0, 0}, {1, 0}, {1, 32}}) {
            TestFrames frames(rate_index);
            const std::vector<int32_t> tail = faded_tone(at, downlink == 1, extension);
            std::vector<int32_t> work(tail.size());
            int32_t level = 0;
            AudioCommonNextFrmLvl(frames.common(), tail.data(), 5, extension, downlink, at.rateHz, nullptr, &level,
                                  work.data(), 1);
            EXPECT_NEAR(level, 10000, 50);

            int32_t envelope = 0;
            AudioCommonNextFrmLvl(frames.common(), tail.data(), 5, extension, downlink, at.rateHz, &envelope, &level,
                                  work.data(), 1);
            // The envelope keeps a fifth of its old value even when rising, so its peak falls a
            // little short of the tone's 10000.
            EXPECT_NEAR(level, 9700, 330);
            EXPECT_GT(envelope, 3000);
        }
    }
}

TEST(NextFrameLevel, ForeseesTheRightSpeakersBiquads)
{
    const struct {
        int16_t mode;
        uint8_t set, enable;
        int16_t skip;
        int32_t level;
    } cases[] = {{kVoiceHandset, 1, 1, 0, 20000}, {kVoiceHandsFree, 1, 1, 0, 40000}, {kVoiceHandsFree, 2, 1, 0, 20000},
                 {kVoiceHeadset, 1, 1, 0, 10000}, {kVoiceHandset, 1, 0, 0, 10000},   {kVoiceHandset, 1, 1, 1, 10000}};
    for (const auto& [mode, set, enable, skip, expected] : cases) {
        TestFrames frames(kRateIndex16k, mode);
        AudioCommonState& common = *frames.common();
        // Both speakers get one section, with gains of 2 and 4, so the level tells which set ran:
        // 20000 for the receiver's, 40000 for the loudspeaker's, 10000 for none.
        common.recvBqCount = common.spkBqCount = common.bqFlag = 1;
        common.recvBqNext[0].b0 *= 2;
        common.spkBqNext[0].b0 *= 4;
        common.bqSet = set;
        common.bqEnable = enable;
        common.recvBqSkip[0] = skip;
        int32_t work[160];
        int32_t level = 0;
        AudioCommonNextFrmLvl(&common, faded_tone(geometry(kRateIndex16k), true, 0).data(), 5, 0, 1, 16000, nullptr,
                              &level, work, 1);
        EXPECT_NEAR(level, expected, 200);
    }
}

}  // namespace
