// What ANR does to the sound.
#include <gtest/gtest.h>

#include "algo/common/test_modules.h"
#include "algo/common/test_tools.h"
#include "algo/nr_fixed/single_mic/test_anr.h"

using namespace signals;
using fixed_frame::Samples;

namespace {

constexpr int kRate = 16000;
constexpr TestAnr::Direction kDirections[] = {TestAnr::kUp, TestAnr::kDown};

// How much of `clean` is in `out`, dB.
double kept_db(const Signal& clean, const Samples& out)
{
    // Projects the output on the clean signal, so noise unrelated to the talker hardly counts. The
    // two must be aligned in time, and `out` at least as long as `clean`.
    double shared = 0;
    double own = 0;
    for (size_t i = 0; i < clean.size(); ++i) {
        shared += static_cast<double>(clean[i]) * out[i];
        own += static_cast<double>(clean[i]) * clean[i];
    }
    // The quotient is an amplitude ratio: an output of half the clean signal gives -6 dB.
    return 20 * std::log10(shared / own);
}

// The whole input is run, so ANR can settle before the window that is measured. This also moves
// `anr` on, so a second call continues from there.
double reduction_db(TestAnr& anr, const Signal& in, double from_s, double to_s)
{
    return drop_db(in, anr.run(in), anr.rate(), from_s, to_s);
}

// A talker from 2 s to 4 s, in 5 s of noise.
struct Scene {
    explicit Scene(int rate)
        : talker(followed_by(silence(rate, 2), speech(rate, 2, 3, -26))),
          heard(mix(talker, noise(rate, 5, 1, -44, 0.5)))
    {
    }
    // Has to stay ahead of `heard`: members are initialised in the order of declaration, and
    // `heard` is mixed from this one. It ends at 4 s, so kept_db leaves out the last second of
    // noise.
    Signal talker;
    Signal heard;
};

TEST(AnrSound, TakesSteadyNoiseAndKeepsTheTalkerAtEveryRate)
{
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        for (const auto direction : kDirections) {
            SCOPED_TRACE(testing::Message() << "rate index " << rate_index << ", direction " << int{direction});
            // A new instance for each direction and rate, so that no noise estimate carries over.
            TestAnr anr(direction, TestAnr::plain_tuning(), rate_index);
            const int rate = anr.rate();
            const Scene scene(rate);
            const Samples out = anr.run(scene.heard);
            // Measured after a second of noise alone, just before the talker begins at 2 s.
            EXPECT_NEAR(level_db(scene.heard, rate, 1, 1.9) - level_db(out, rate, 1, 1.9), 15, 2);
            // Less is asked here, as only 0.4 s have passed since the talker stopped.
            EXPECT_GT(level_db(scene.heard, rate, 4.4, 4.9) - level_db(out, rate, 4.4, 4.9), 12);
            EXPECT_GT(kept_db(scene.talker, out), direction == TestAnr::kUp ? -3.5 : -1.5)
                << "the uplink also takes from the voice below 400 Hz";
        }
    }
}

TEST(AnrSound, GoesAsDeepAsItsIndexSays)
{
    // Index 8 is run with two speech thresholds: the same noise loses 9 dB with 25 but 6 dB with
    // 81. Index 0 gives 18 or 26 dB, depending on the noise.
    const struct {
        uint8_t index, speechLevelThr;
        double noiseDbfs, depthDb;
    } cases[] = {
        {8, 25, -40, 9},  {19, 25, -40, 20}, {8, 81, -40, 6},  // noise below the threshold
        {0, 25, -70, 18}, {0, 25, -35, 26},                    // by each band's noise
    };
    for (const auto& c : cases) {
        AnrTuning tuning = TestAnr::plain_tuning();
        // All three get the same index, so the expected depth does not hang on which of them is in
        // use.
        tuning.minGainIdxNormal = tuning.minGainIdxQuiet = tuning.minGainIdxLoud = c.index;
        tuning.speechLevelThr = c.speechLevelThr;
        TestAnr anr(TestAnr::kUp, tuning);
        EXPECT_NEAR(reduction_db(anr, noise(kRate, 3, 1, c.noiseDbfs), 2, 2.9), c.depthDb, 1.5) << int{c.index};
    }
}

TEST(AnrSound, FollowsNoiseThatRisesAndSurvivesADropout)
{
    for (const auto direction : kDirections) {
        TestAnr anr(direction);
        // The noise rises by 15 dB at 1 s and the window opens 2.2 s later, by which time the
        // estimate must have caught up.
        EXPECT_GT(reduction_db(anr, followed_by(noise(kRate, 1, 1, -55), noise(kRate, 3, 2, -40)), 3.2, 3.9), 13);
        // The same instance goes on through three stretches of silence, so their order matters.
        // The reference is taken 40 ms in; after another 150 ms the estimate must be exactly the
        // same.
        anr.run(silence(kRate, 0.04));
        const int32_t before = anr.state().noise[20];
        anr.run(silence(kRate, 0.15));
        EXPECT_EQ(anr.state().noise[20], before);
        anr.run(silence(kRate, 0.3));
        // After 0.49 s of silence in all, it must have fallen below half.
        EXPECT_LT(anr.state().noise[20], before / 2) << "lasting silence is believed";
    }
}

TEST(AnrSound, TheDownlinkLetsTonesThroughInTheFirstMinute)
{
    const Signal chord = mix(tone(kRate, 4, 440, -25), tone(kRate, 4, 1100, -25));
    const Signal in = mix(chord, noise(kRate, 4, 1, -70));
    AnrTuning tuning = TestAnr::plain_tuning();
    tuning.noiseCeil = 8;
    TestAnr anr(TestAnr::kDown, tuning);
    // Run from the start of the downlink's count, where the chord has to pass almost untouched.
    EXPECT_LT(reduction_db(anr, in, 3, 3.9), 0.5);

    TestAnr later(TestAnr::kDown, tuning);
    // Moves the count on without feeding a minute of sound. It is global, not part of `later`, so
    // what is set here outlives the instance.
    g_stAudioNrGain.downlinkFrames = 6000;
    EXPECT_GT(reduction_db(later, in, 3, 3.9), 10);
}

// Each extra is switched on alone over the plain tuning, so a failure points to one of them by
// name.
TEST(AnrSound, EveryExtraStillReducesAndKeeps)
{
    const struct {
        const char* name;
        void (*choose)(AnrTuning&);
        double leastReductionDb;
    } extras[] = {
        {"levelling", [](AnrTuning& t) { t.gainModifyOn = 1; }, 14},
        {"second voicing test", [](AnrTuning& t) { t.periodDetectLevel = 4; }, 13},
        {"cepstral smoothing", [](AnrTuning& t) { t.tcsGainModes = 7, t.cepsParam = 40; }, 10},
        {"low bins", [](AnrTuning& t) { t.bandPostGainOn = 1; }, 14},
    };
    const Scene scene(kRate);
    const Samples plain = TestAnr().run(scene.heard);
    for (const auto& extra : extras) {
        AnrTuning tuning = TestAnr::plain_tuning();
        extra.choose(tuning);
        TestAnr anr(TestAnr::kUp, tuning);
        // Only class 3 holds the extra depth at a fixed weight. In other classes the weight climbs
        // to full scale and the low bins are then left alone.
        anr.common().dnnClass = tuning.bandPostGainOn != 0 ? kAnrClass3 : kAnrNoClass;
        const Samples out = anr.run(scene.heard);
        // Shows that the switch reaches the sound at all; without it, an extra that did nothing
        // could pass the limits below.
        EXPECT_NE(out, plain) << extra.name;
        EXPECT_GT(level_db(scene.heard, kRate, 4.5, 4.9) - level_db(out, kRate, 4.5, 4.9), extra.leastReductionDb)
            << extra.name;
        EXPECT_GT(kept_db(scene.talker, out), -4) << extra.name;
    }
}

TEST(AnrSound, TheUpperBandPassesAHissAndObeysItsCap)
{
    constexpr int kWideRate = 32000;
    const Signal in =
        mix(noise(kWideRate, 2, 1, -60), followed_by(silence(kWideRate, 1.5), noise(kWideRate, 0.1, 2, -25)));
    // The window from 1.53 to 1.59 s lies inside the burst, which lasts from 1.5 to 1.6 s, and
    // keeps clear of both its edges.
    const auto loss_db = [&](int16_t cap_bin, uint16_t cap_q15) {
        AnrTuning tuning = TestAnr::plain_tuning();
        tuning.gainCapBin = cap_bin;
        tuning.gainCap = cap_q15;
        TestAnr anr(TestAnr::kDown, tuning, kRateIndex32k);
        return reduction_db(anr, in, 1.53, 1.59);
    };
    EXPECT_LT(loss_db(128, 3277), 1.5);
    // The cap of 3277 is 0.1, which leaves a hundredth of the power above 4.5 kHz: (4.5 + 0.115) /
    // 16 = 0.288, or 5.4 dB lost.
    EXPECT_NEAR(loss_db(144, 3277), 5.4, 1) << "4.5 of 16 kHz are left";
    EXPECT_LT(loss_db(144, 0x9000), 1.5) << "a cap above 1.0 is none";
}

TEST(AnrSound, QuietModeReducesTheUpperBandToo)
{
    AnrTuning tuning = TestAnr::plain_tuning();
    tuning.quietNoiseLevel = 60;
    TestAnr anr(TestAnr::kUp, tuning, kRateIndex32k);
    anr.run(noise(32000, 0.5, 1, -80));
    // Both fields are set, after half a second to settle, so that the current and the confirmed
    // mode agree.
    anr.state().mode.mode = anr.state().mode.confirmed = kAnrModeQuiet;
    anr.run(noise(32000, 1.5, 2, -65));
    // Stops the test if the mode was left during the run, as the comparison below is meant for
    // quiet mode.
    ASSERT_EQ(anr.state().mode.mode, kAnrModeQuiet);
    const AnrHighBandState& band = anr.state().highBand;
    // The noise estimate has to keep up with the smoothed level of steady noise, to within a ratio
    // of 0.6 to 1.4.
    EXPECT_NEAR(static_cast<double>(band.noise[4]) / band.smoothed[4], 1, 0.4);
}

TEST(AnrSound, SpeechStillPassesAfterSilenceFullScaleAndCountersAtTheirLimits)
{
    const Signal square = tone(kRate, 0.5, 250, 40);  // clips
    const Scene scene(kRate);
    AnrTuning tuning = TestAnr::plain_tuning();
    tuning.gainModifyOn = tuning.specVarCheckOn = tuning.periodDetectLevel = 1;
    tuning.tcsGainModes = 7;
    for (const auto direction : kDirections) {
        TestAnr anr(direction, tuning);
        EXPECT_LT(level_db(anr.run(silence(kRate, 0.5))), -150);
        // Full-scale clipping and then overloaded noise; the 2 s of ordinary noise after them give
        // the estimates time to recover.
        anr.run(followed_by(square, noise(kRate, 0.5, 1, 10)));
        anr.run(noise(kRate, 2, 1, -44, 0.5));

        AudioAnrState& s = anr.state();
        // Five short of the limit, so each count that moves every frame gets there early in the
        // next run. One that wrapped instead of stopping would change sign while the talker is
        // being judged.
        s.frames = INT32_MAX - 5;
        for (int16_t* count : {&s.vad.steady.frames, &s.vad.framesSinceBackground, &s.mode.normalFrames,
                               &s.mode.pauseFrames, &s.mode.speechFrames, &s.mode.soundingFrames}) {
            *count = INT16_MAX - 5;
        }
        // This one counts downwards, so its limit is at the other end.
        s.mode.toneCountdown = INT16_MIN + 5;
        const Samples out = anr.run(scene.heard);
        EXPECT_GT(level_db(scene.heard, kRate, 1, 1.9) - level_db(out, kRate, 1, 1.9), 10);
        EXPECT_GT(kept_db(scene.talker, out), -4);
    }
}

// One checksum covers both directions in the order of kDirections, so changing that order, the
// scene or this tuning changes the value too.
TEST(AnrSound, IsTheSameOnEveryProcessor)
{
    AnrTuning tuning = TestAnr::plain_tuning();
    tuning.gainModifyOn = tuning.specVarCheckOn = tuning.periodDetectLevel = tuning.tcsGainModes = tuning.hbFlagB = 1;
    Crc32 crc;
    for (const auto direction : kDirections) {
        for (const int16_t sample : TestAnr(direction, tuning, kRateIndex32k).run(Scene(32000).heard)) {
            crc.add(int32_t{sample});
        }
    }
    // Any change of a single output sample shows here. Replace the number only when the sound was
    // meant to change and the other tests still hold.
    EXPECT_EQ(crc.value(), 4139340119u);
}

}  // namespace
