// ANR's measures against their formulas, and its verdicts on signals: a wrong
// scale leaves a detector that never fires, or always.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>

#include "algo/nr_fixed/single_mic/test_anr.h"

using namespace signals;

namespace {

// Drives the single-microphone ANR in two ways: whole signals go through a TestAnr and its state
// is read after the frames, or one function is called directly on hand-made state. Signal tests
// judge a detector by the share of frames on which it fires, so their bounds are loose. Direct
// calls check exact formulas, thresholds and frame counts. State carries over between runs of one
// TestAnr, so tests either build a fresh one for each signal or rely on the order of their steps.
constexpr int kRate = 16000;

// The result is five times the natural logarithm of word / 2^exponent, in Q16. 65536 at exponent
// 15 stands for 2, and 5 ln 2 = 3.4657, times 65536, is 227130. A negative exponent scales up:
// INT32_MAX at -40 is about 2^71 and gives 246.07.
TEST(AnrStages, LevelUnits)
{
    EXPECT_EQ(zelvo_anr_10log_sq(65536, 15), 227130);
    EXPECT_EQ(zelvo_anr_10log_sq(32768, 15), 0);
    EXPECT_EQ(zelvo_anr_10log_sq(3, 0), 359985);
    EXPECT_EQ(zelvo_anr_10log_sq(INT32_MAX, -40), 16126216);
}

TEST(AnrStages, BandsAndLevelDoNotDependOnTheFramesHeadroom)
{
    const struct {
        // The bands are chosen where the width changes: one bin up to band 47, then two, four and
        // eight, and the last bin alone. Two bins each from band 48 on put the start of band 72 at
        // 48 + 24 * 2 = 96.
        int band, firstBin, bins;
    } bands[] = {{5, 5, 1}, {47, 47, 1}, {48, 48, 2}, {72, 96, 4}, {95, 188, 4}, {96, 192, 8}, {104, 256, 1}};
    for (const auto direction : {TestAnr::kUp, TestAnr::kDown}) {
        for (const double level_dbfs : {-75, -45, -15}) {
            TestAnr anr(direction);
            anr.run(noise(kRate, 0.1, 1, level_dbfs));
            const auto in = direction == TestAnr::kUp ? anr.frames.main_mic() : anr.frames.downlink();
            const auto power = [&](int first, int count) {
                const int32_t* const words = in.bins + 2 * first;
                // The sum runs in double because squares of 32-bit words would overflow an
                // integer. The words carry the frame's exponent once, so their squares carry it
                // twice.
                return std::ldexp(
                    std::inner_product(words, words + 2 * count, words, 0.0, std::plus{}, std::multiplies<double>{}),
                    -2 * in.exponent);
            };
            for (const auto& b : bands) {
                EXPECT_NEAR(anr.state().magnitude[b.band] / (512 * std::sqrt(power(b.firstBin, b.bins))), 1, 0.01);
            }
            // The level spans all 257 bins, on the same scale of five natural logarithms as above,
            // taken relative to 4096.
            EXPECT_NEAR(anr.state().level.currentQ16 / 65536.0, 5 * std::log(power(0, 257) / 4096), 0.01);
        }
    }
}

TEST(AnrStages, TheDetectorsTellPausesFromSpeech)
{
    for (const auto direction : {TestAnr::kUp, TestAnr::kDown}) {
        TestAnr anr(direction);
        const AnrVadState& vad = anr.state().vad;
        // Each entry is true when its detector takes the frame for noise. The lambdas read live
        // state, so they must be asked after a frame, as share_of_frames does.
        const std::function<bool()> detectors[] = {
            [&] { return (direction == TestAnr::kUp ? anr.common().anrWord : anr.common().dnVad) == 1; },
            [&] { return vad.heldDeviationQ15 < 5 * 32768; },
            [&] { return vad.presenceSumQ15 < 45 * 32768; },
            [&] { return anr.state().pitch.voicedCount == 0; },
        };
        uint32_t seed = 1;
        for (const auto& finds_noise : detectors) {
            SCOPED_TRACE(testing::Message() << "direction " << int{direction} << ", seed " << seed);
            // This run isn't measured. It lets the state settle on noise again after the speech
            // that the previous detector was tried on. Each detector uses three seeds, so no noise
            // is repeated within a direction.
            anr.run(noise(kRate, 1.6, seed++, -55));
            EXPECT_GT(anr.share_of_frames(noise(kRate, 1, seed++, -55), finds_noise), 0.6);
            EXPECT_LT(anr.share_of_frames(mix(speech(kRate, 2, 3, -26), noise(kRate, 2, seed++, -55)), finds_noise),
                      0.35);
        }
    }
}

TEST(AnrStages, TheShapeDetectorNeedsAHistoryNoiseAndNoVoice)
{
    TestAnr anr;
    // Frame and noise are flat, at 300000 and 100000, except for summary 10 of the frame. With a
    // peak of 300000 the two differ in level but not in shape.
    const auto verdict = [&](int32_t frames, int32_t peak, int16_t noisy, int16_t voiced_count) {
        std::vector<int32_t> frame(kAnrSummaries, 300000);
        std::vector<int32_t> noise_estimate(kAnrSummaries, 100000);
        frame[10] = peak;
        return Zelvo_ANR_VAD2_Frame(&anr.state().vad, frames, frame.data(), noise_estimate.data(), noisy, 0,
                                    voiced_count);
    };
    // These frames have the noise's exact shape and no voice, so only the short history can be
    // what holds the verdict at 0.
    for (int32_t frames = 1; frames < 150; ++frames) {
        ASSERT_EQ(verdict(frames, 300000, 1, 0), 0);
    }
    EXPECT_EQ(verdict(150, 300000, 1, 1), 1) << "the level doesn't matter";
    // The peak is 5.5 times the noise where the other summaries are 3 times it, which still
    // passes. At 7.5 times, on the next line, the shape no longer matches.
    EXPECT_EQ(verdict(151, 550000, 1, 0), 1);
    EXPECT_EQ(verdict(152, 750000, 1, 0), 0);
    EXPECT_EQ(verdict(153, 300000, 0, 0), 0);
    // A voiced count of 1 was let through at frame 150; 2 is enough to veto.
    EXPECT_EQ(verdict(154, 300000, 1, 2), 0);
}

TEST(AnrStages, FindsTheFundamentalsBand)
{
    for (const int hz : {125, 188, 250}) {
        Signal vowel = noise(kRate, 0.3, 1, -60);
        for (int harmonic = hz; harmonic < 3500; harmonic += hz) {
            // The delays differ from harmonic to harmonic, which keeps the partials from all
            // starting in phase.
            vowel = mix(vowel, delayed(tone(kRate, 0.3, harmonic, -35), static_cast<size_t>(harmonic % 37)));
        }
        TestAnr anr;
        anr.run(vowel);
        // A band here is one bin of 31.25 Hz, so 125, 188 and 250 Hz belong in bands 4, 6 and 8.
        EXPECT_EQ(anr.state().pitch.band, std::lround(hz / 31.25));
        EXPECT_EQ(anr.common().exchangeWords.voicedCount, 8);
    }
}

TEST(AnrStages, OnlyLastingPeaksAreTonal)
{
    const Signal floor = noise(kRate, 2, 1, -60);
    const Signal chord = mix(mix(tone(kRate, 2, 440, -20), tone(kRate, 2, 900, -20)), floor);
    // A new ANR for each signal keeps the tonal history of one from leaking into the next.
    const auto tonal_share = [](const Signal& in) {
        TestAnr anr(TestAnr::kDown);
        return anr.share_of_frames(in, [&] { return anr.state().tonal.tonal != 0; });
    };
    EXPECT_GT(tonal_share(chord), 0.7);
    EXPECT_EQ(tonal_share(floor), 0);
    EXPECT_LT(tonal_share(mix(speech(kRate, 2, 3, -26), floor)), 0.55) << "long vowels count, too";

    const auto has_lines = [](const Signal& in) {
        TestAnr anr(TestAnr::kDown);
        // Zelvo_ANR_MusicCheck moves steadyMagnitude on as it runs, so asking it is a step of the
        // smoothing and not a mere query.
        return anr.share_of_frames(in, [&] { return Zelvo_ANR_MusicCheck(&anr.state()) != 0; });
    };
    EXPECT_GT(has_lines(chord), 0.9);
    EXPECT_EQ(has_lines(floor), 0);
}

TEST(AnrStages, PulsingNoiseWithoutPitchIsMusicAndAVoiceIsNot)
{
    Signal beats;
    for (uint32_t beat = 0; beat < 10; ++beat) {
        // Ten beats of 0.6 s alternate between -50 and -25, which makes a slow pulse without any
        // pitch. The bound of 0.02 asks for more than 12 of the 600 frames.
        beats = followed_by(beats, noise(kRate, 0.6, beat, beat % 2 == 0 ? -50 : -25));
    }
    const auto music_share = [](const Signal& in) {
        TestAnr anr;
        return anr.share_of_frames(in, [&] { return anr.state().music.music != 0; });
    };
    EXPECT_GT(music_share(beats), 0.02);
    EXPECT_EQ(music_share(mix(speech(kRate, 4, 3, -26), noise(kRate, 4, 1, -55))), 0);
}

TEST(AnrStages, ModesChangeAfterTheirFrames)
{
    TestAnr anr;
    AudioAnrState& state = anr.state();
    // Holds the noise level fixed and counts the calls until the mode is reached. The mode is
    // checked before each call, so 2001 means that 2000 calls left it alone and the next one
    // changed it. A result of 3000 means that the mode never came.
    const auto frames_until = [&](AnrNoiseMode mode, double noise_level) {
        state.mode.noiseLevelQ16 = static_cast<int32_t>(noise_level * 65536);
        int frames = 0;
        for (; state.mode.mode != mode && frames < 3000; ++frames) {
            Zelvo_ANR_ModeAdapt(&state, 0);
        }
        return frames;
    };
    // Each line starts from the mode that the line before left behind, so they can't be reordered.
    // Together they also pin the limits: 85 is still normal and 86 is loud.
    EXPECT_EQ(frames_until(kAnrModeQuiet, 9), 2001);
    EXPECT_EQ(frames_until(kAnrModeNormal, 85), 401);
    EXPECT_EQ(frames_until(kAnrModeLoud, 86), 401);
    EXPECT_EQ(frames_until(kAnrModeNormal, 11), 601);
    // Shortens the wait for the quiet mode from 2001 frames to 501.
    state.tuning.silCntIdx = 200;
    EXPECT_EQ(frames_until(kAnrModeQuiet, 9), 501);

    // Once the speech's level is known, loud means that the noise comes near it.
    state.mode.speechFrames = 21;
    // With speech at 74, noise at 63 never becomes loud while 65 does, though without a speech
    // level even 85 was normal.
    state.mode.speechLevelQ16 = anr_level_q16(74.0);
    EXPECT_EQ(frames_until(kAnrModeLoud, 63), 3000);
    EXPECT_EQ(frames_until(kAnrModeLoud, 65), 401);
}

TEST(AnrStages, RealLevelsReachTheModes)
{
    AnrTuning tuning = TestAnr::plain_tuning();
    tuning.quietNoiseLevel = 60;
    // A new ANR isn't in the quiet mode, and the plain tuning needs 2001 frames to get there. The
    // 7 s below are only 700 frames, so the wait has to be shorter.
    tuning.silCntIdx = 3;
    for (const auto& [level_dbfs, mode] : {std::pair{-82, kAnrModeQuiet}, {-50, kAnrModeNormal}, {-22, kAnrModeLoud}}) {
        TestAnr anr(TestAnr::kUp, tuning);
        anr.run(noise(kRate, 7, 1, level_dbfs));
        EXPECT_EQ(anr.common().eqWords.uplink, mode) << level_dbfs;
    }
}

TEST(AnrStages, RumbleHalvesTheSnrUnderALoudVoice)
{
    TestAnr anr;
    AudioAnrState& state = anr.state();
    state.mode.mode = kAnrModeLoud;
    state.pitch.band = 10;
    std::ranges::fill(state.deliveredNoise, (18 + 16) << 15);
    // The product is formed before the shift. Magnitudes are four times the noise, so the plain
    // SNR, as a power ratio, is 16.
    std::ranges::fill(state.magnitude, 4 * (18 + 16) << 15);
    int16_t gains_q15[kAnrMaxBands], wiener_q15[kAnrMaxBands], bin_gains_q15[kAnrBinWords];
    int32_t snr_q15[kAnrMaxBands];
    AnrCepstrumWork work;
    Zelvo_ANR_CalcGain(&state, &anr.common(), gains_q15, 0, wiener_q15, snr_q15, TestAnr::kUp, 0, nullptr, &work,
                       bin_gains_q15, nullptr, 0, nullptr);
    // Band 0 lies below the pitch at band 10 and keeps half of the 16; band 100 lies far above it
    // and keeps 0.9.
    EXPECT_NEAR(snr_q15[0] / 32768.0, 0.5 * 16, 0.01);
    EXPECT_NEAR(snr_q15[100] / 32768.0, 0.9 * 16, 0.01);
}

TEST(AnrStages, CepstralSmoothingKeepsTheScaleOfASmoothSpectrum)
{
    TestAnr anr;
    std::ranges::fill(anr.state().cepstrumQ15, 0);
    std::vector<int32_t> speech_estimate(257);
    for (size_t k = 0; k < speech_estimate.size(); ++k) {
        // The logarithm of this spectrum is a single slow cosine, so its cepstrum has few terms
        // and smoothing has nothing fine to remove. Over the noise of 250000, the ratio runs from
        // about 1.5 to 10.9.
        speech_estimate[k] =
            static_cast<int32_t>(1e6 * std::exp(std::cos(constmath::kPi * static_cast<double>(k) / 128)));
    }
    const std::vector<int32_t> noise_estimate(257, 250000);
    AnrCepstrumWork work;
    Zelvo_ANR_Cepstral_PriSnr(&anr.state(), speech_estimate.data(), noise_estimate.data(), 0, work.speech,
                              work.transform, work.cepstrum);
    for (size_t k = 0; k < speech_estimate.size(); ++k) {
        ASSERT_NEAR(work.speech[k] / 32768.0 / (speech_estimate[k] / 250000.0), 1, 0.02) << k;
    }
}

TEST(AnrStages, TheCeilingHoldsTheDeliveredNoise)
{
    const auto loudest_band = [](uint8_t ceiling) {
        TestAnr anr;
        // Written into the running state, past the packing of parameters. A ceiling of 0 sets no
        // limit; 3 stops the delivered noise at exactly 3 * 32768.
        anr.state().tuning.noiseCeil2 = ceiling;
        anr.run(noise(kRate, 0.5, 1, -30));
        return *std::max_element(anr.state().deliveredNoise, anr.state().deliveredNoise + anr.state().bandCount);
    };
    EXPECT_GT(loudest_band(0), 3 * 32768);
    EXPECT_EQ(loudest_band(3), 3 * 32768);
}

}  // namespace
