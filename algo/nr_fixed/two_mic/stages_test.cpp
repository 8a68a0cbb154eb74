// TMNR's stages against their formulas in double, and its detectors on what they are to find.
#include <gtest/gtest.h>

#include <complex>

#include "algo/common/fixed/fixed.h"
#include "algo/nr_fixed/two_mic/test_tmnr.h"

namespace {

using namespace signals;
using fix::q15;
using Words = std::vector<int32_t>;
using Shorts = std::vector<int16_t>;

constexpr int kRate = 16000;
constexpr int kBins = kTmnrWideBins;

TwoMics room_noise(double seconds, double level_dbfs)
{
    return {noise(kRate, seconds, 1, level_dbfs, 0.5), noise(kRate, seconds, 2, level_dbfs, 0.5)};
}

// For stages that are called alone: as in some frame after the first.
struct Stage : TestTmnr {
    explicit Stage(const TmnrTuning& tuning = plain_tuning(), int16_t rate_index = kRateIndex16k)
        : TestTmnr(tuning, rate_index), s(state())
    {
        // A count of 200 keeps the rules for the first frames, such as the start of the noise
        // estimate, out of the way.
        s.features = tuning.features;
        s.frames = 200;
    }
    AudioTmnrState& s;
};

// Evenly spread in dB.
Words magnitudes_between(double low, double high, uint32_t seed)
{
    Random random(seed);
    Words words(kTmnrBinWords);
    for (int32_t& word : words) {
        // low * (high / low)^u with u from 0 to 1: for 1e4 and 1e6 the middle draw is 1e5, so
        // small values come as often as large ones.
        word = static_cast<int32_t>(low * std::pow(high / low, random.between(0, 1)));
    }
    return words;
}

// Prior and posterior are power ratios, the result an amplitude gain held between -15 dB and 1.
// For 1 and 1 it is (1 + sqrt(1 + 2)) / 2 / 2 = 0.68.
double gain_rule(double prior, double posterior)
{
    const double root = std::sqrt(prior * prior + (1 + prior) * prior / posterior);
    return std::clamp((prior + root) / 2 / (1 + prior), amplitude_of(-15), 1.0);
}

// ---- Direction ----

TEST(TmnrDirection, FindsTheDelayAtEveryLevel)
{
    for (const double level_dbfs : {-60, -12}) {
        for (const int delay : {-5, 0, 1, 4, 9}) {
            SCOPED_TRACE(testing::Message() << level_dbfs << " " << delay);
            const Signal sound = noise(kRate, 0.1, 1, level_dbfs);
            TestTmnr tmnr(TestTmnr::plain_tuning(0));
            int16_t sine_q15 = 0;
            int16_t bins_q15[kTmnrDelayBins];
            tmnr.before_frame = [&] { sine_q15 = TMNR_CalITD(&tmnr.state(), &tmnr.common(), bins_q15, tmnr.work()); };
            // Both are delayed by 10 samples, so that -5 becomes a delay of 5 and the second
            // microphone can lead.
            tmnr.run({delayed(sound, 10), delayed(scaled(sound, -6), static_cast<size_t>(10 + delay))});
            // 344 m/s over 0.14 m between the microphones: 4 samples give 0.61, and 9 give 1.38,
            // more than a sine can be, so the estimate has to end at 1.
            const double sine = delay * 344.0 / kRate / 0.14;
            EXPECT_NEAR(sine_q15 / 32768.0, std::min(sine, 1.0), 0.04);
            // A single bin's estimate counts double; beyond half a turn its phase is unwrapped.
            EXPECT_NEAR(bins_q15[50] / 32768.0, std::clamp(2 * sine * 50 / 51, -1.0, 1.0), 0.03);
        }
    }
}

TEST(TmnrDirection, TheBeamDependsOnReliabilitySnrAndScene)
{
    TmnrTuning tuning = TestTmnr::plain_tuning();
    tuning.beamLowerStep = 12;  // 0.2 ... 0.9
    tuning.beamUpperStep = 1;
    tuning.beamNarrowing = 6;  // 0.4 lower
    tuning.sceneBeamMode = 3;  // 0.13 lower
    // At a reliability of 0.9 the first case tests the beam's lower end at 0.2 and the second its
    // upper end at 0.9. With 0.7 and 16 dB both ends move down by 0.4, to -0.2 and 0.5. At 15 dB
    // in class 2 the scene's 0.13 alone applies, which gives 0.07 to 0.77.
    const struct {
        int16_t reliabilityQ15, snrDb, scene;
        int16_t insideQ15, outsideQ15;
    } cases[] = {{q15(0.9), 15, kTmnrClass0, q15(0.21), q15(0.19)},
                 {q15(0.9), 16, kTmnrClass0, q15(0.89), q15(0.91)},
                 {q15(0.7), 16, kTmnrClass0, q15(-0.19), q15(0.51)},
                 {q15(0.7), 15, kTmnrClass2, q15(0.08), q15(0.78)}};
    Stage stage(tuning);
    int16_t in_beam[kTmnrNarrowBins + 1];
    for (const auto& c : cases) {
        stage.s.level.reliabilityQ15 = c.reliabilityQ15;
        stage.s.judge.smoothedDbQ11 = c.snrDb << 11;
        stage.s.sceneClass = c.scene;
        EXPECT_EQ(TMNR_BFVad(&stage.s, nullptr, nullptr, c.outsideQ15, in_beam), 0);
        EXPECT_EQ(tmnr_sum(in_beam, {0, 128}), 0);
        EXPECT_EQ(TMNR_BFVad(&stage.s, nullptr, nullptr, c.insideQ15, in_beam), 1);
        // The bins' own sines are all 0.
        EXPECT_EQ(tmnr_sum(in_beam, {0, 128}), c.reliabilityQ15 > q15(0.8) ? 129 - 55 : 129);
    }

    // The lower end of a full beam stays where it is.
    stage.s.settings.beamLowerQ15 = fix::kMin16;
    EXPECT_EQ(TMNR_BFVad(&stage.s, nullptr, nullptr, 0, in_beam), 1);
}

// ---- Level difference ----

TEST(TmnrLevelDifference, IsReliableFrom6DbOnAndFindsTheTalkersBins)
{
    const Signal talker = speech(kRate, 6, 1, -26);
    for (const double difference_db : {3, 12}) {
        TestTmnr tmnr;
        tmnr.run(TwoMics{talker, scaled(talker, -difference_db)} + room_noise(6, -70));
        EXPECT_EQ(tmnr.state().level.reliabilityQ15, difference_db == 12 ? fix::kMax16 : 0);
        // An amplitude ratio r becomes (r - 1) / (r + 1): 12 dB is r = 3.98 and gives 0.60, 3 dB
        // gives 0.17.
        const double ratio = amplitude_of(difference_db);
        EXPECT_NEAR(tmnr.state().level.speechDifferenceQ15 / 32768.0, (ratio - 1) / (ratio + 1), 0.05);
    }

    Stage stage;
    const int16_t now_q15[kBins] = {q15(-0.1), q15(0.25), q15(0.4), q15(0.9)};
    int16_t near[kBins];
    AudioTmnrCalcIldVad(&stage.s, now_q15, near, nullptr);  // between 0 and 0.8
    EXPECT_EQ(Shorts(near, near + 4), (Shorts{0, 0, 32767, 32767}));
    // The noise's difference starts at 0 and goes 1 - 0.856 = 0.144 of the way to -0.1 in one
    // frame, which gives -0.0144.
    EXPECT_NEAR(stage.s.perBin.noiseDifferenceQ15[0] / 32768.0, -0.1 * (1 - 0.9487 * 0.95 * 0.95), 1e-4);
}

TEST(TmnrLevelDifference, ScatteredFlagsNeedCoherenceLongAfterAVoice)
{
    Stage stage;
    const Words weights_q31(kBins, fix::kMax32);
    Shorts first(kBins), second(kBins), out(kBins);
    // Eight flags in a row from bin 160 and one at bin 5, but coherence in bins 6 and 160 alone.
    std::fill_n(&first[160], 8, fix::kMax16);
    second[5] = 1;
    stage.s.perBin.coherenceQ15[6] = stage.s.perBin.coherenceQ15[160] = q15(0.5);
    for (int frame = 0; frame <= 80; ++frame) {
        stage.s.pitch.voicingQ15 = frame == 0 ? q15(0.2) : 0;
        EXPECT_NEAR(AudioTmnrCombineCohIldVAD(&stage.s, weights_q31.data(), first.data(), second.data(), out.data(),
                                              stage.work()),
                    1.5 * 32768, 4);
        // The voiced frame 0 lets all 10 flagged bins stand for 80 frames. In frame 80 there are 2
        // left, as many as have coherence.
        EXPECT_EQ(std::ranges::count_if(out, [](int16_t flag) { return flag != 0; }), frame < 80 ? 10 : 2);
    }
}

// ---- Filters ----

TEST(TmnrFilters, TheEchoFilterAndTheLowBinsFilterTakeWhatTheirReferenceExplains)
{
    Stage stage;
    Random random(1);
    Words source(kTmnrSpectrumWords), echo(kTmnrSpectrumWords), low(kTmnrSpectrumWords);
    Shorts difference_q15(kTmnrLowBins);
    // Marks bin 3 as the talker's: the low filter has to leave it alone, which low[6], its real
    // part, shows.
    difference_q15[3] = q15(0.5);
    int64_t before = 0;
    for (int frame = 0; frame < 60; ++frame) {
        for (int k = 0; k < kBins; ++k) {
            const std::complex<double> x(1e6 * random.normal(), 1e6 * random.normal());
            // A fixed gain and phase per bin, so one complex tap per bin can explain all of it.
            const std::complex<double> y = x * std::polar(0.3, 0.1 * k);
            source[2 * k] = static_cast<int32_t>(x.real());
            source[2 * k + 1] = static_cast<int32_t>(x.imag());
            echo[2 * k] = static_cast<int32_t>(y.real());
            echo[2 * k + 1] = static_cast<int32_t>(y.imag());
        }
        low = echo;
        // Words 8 to 63 are bins 4 to 31 and so leave out the talker's bin. Both filters write in
        // place, which is why each gets its own copy and the energy is taken first.
        before = fix::energy2_64(&echo[8], 56);
        const int32_t talkers_bin = low[6];
        TMNR_PriMicPreCCF(&stage.s, low.data(), source.data(), difference_q15.data(), fix::qn(2, 15), 0, kTmnrLowBins,
                          stage.work());
        EXPECT_EQ(low[6], talkers_bin);
        TMNR_SecMicEcKlmProc(&stage.s, echo.data(), source.data(), stage.work());
    }
    EXPECT_LT(fix::energy2_64(&low[8], 56), before / 1000);
    EXPECT_LT(fix::energy2_64(&echo[8], 56), before / 1000);
}

TEST(TmnrFilters, TheReferenceBeginsAsTheSecondMicrophone)
{
    Stage stage;
    Random random(1);
    Words main(kTmnrSpectrumWords), second(kTmnrSpectrumWords), output(kTmnrSpectrumWords),
        reference(kTmnrSpectrumWords), magnitudes(kTmnrBinWords), work_magnitudes(kTmnrBinWords);
    const Shorts flags(kTmnrBinWords);
    for (int32_t frame = 0; frame < 3; ++frame) {
        std::ranges::generate(main, [&] { return static_cast<int32_t>(1e6 * random.normal()); });
        std::ranges::generate(second, [&] { return static_cast<int32_t>(1e6 * random.normal()); });
        stage.s.frames = frame;
        TMNR_FBSS(&stage.s, main.data(), second.data(), main.data(), nullptr, magnitudes.data(), output.data(),
                  reference.data(), work_magnitudes.data(), work_magnitudes.data(), flags.data(), flags.data(), 0, 0, 0,
                  stage.work());
        // Frames 0 and 1 pass the second microphone through as the reference; in frame 2 the
        // reference has to differ from it.
        EXPECT_EQ(std::equal(second.begin(), second.begin() + 2 * kBins, reference.begin()), frame < 2) << frame;
    }
}

TEST(TmnrFilters, WhatTheFirstLearnsWhileTheTalkerIsAwayIsDropped)
{
    TestTmnr tmnr(TestTmnr::plain_tuning(0));
    const auto taps = [&] {
        return Words(tmnr.state().perBin.blocker.tapsQ28, tmnr.state().perBin.blocker.tapsQ28 + 2 * kBins);
    };
    const Signal other = speech(kRate, 2, 7, -26);
    tmnr.run(from_the_mouth(speech(kRate, 1, 1, -26), kRate));
    tmnr.run({noise(kRate, 0.5, 1, -50), noise(kRate, 0.5, 2, -44)});
    const Words talkers = taps();
    tmnr.run({other, scaled(other, 3)});
    EXPECT_NE(taps(), talkers);
    // Noise 12 dB louder at the main microphone looks like the talker's return, and the taps have
    // to be the earlier ones again, bit for bit.
    tmnr.run({noise(kRate, 0.2, 1, -26), noise(kRate, 0.2, 2, -38)});
    EXPECT_EQ(taps(), talkers);
}

// ---- Noise ----

TEST(TmnrNoise, BothEstimatesFollowTheirFormulas)
{
    Stage stage;
    const TmnrVectors& v = stage.s.perBin;
    const Words magnitudes = magnitudes_between(1e4, 1e6, 1);
    const Words old = magnitudes_between(3e4, 3e5, 2);
    const Words reference = magnitudes_between(1e4, 1e6, 3);
    Shorts harmonics(kBins), windy(kWindBins);
    harmonics[200] = windy[7] = 1;
    std::copy_n(old.data(), kBins, v.slowNoise);
    std::copy_n(magnitudes.data(), kBins, v.outputMagnitude);
    std::copy_n(reference.data(), kBins, v.referenceMagnitude);
    // The weights that this call leaves in the state are what TMNR_Bias reads next. A level of 0
    // keeps the cap on the probability out of play.
    TMNR_HendrixNoiseEst(&stage.s, magnitudes.data(), harmonics.data(), windy.data(), 0, 200, stage.work());
    const int32_t level_half_db = TMNR_Bias(&stage.s, nullptr, reference.data(), nullptr, nullptr, stage.work());

    // 15 dB, whose share snr / (1 + snr) is 31.6 / 32.6 = 0.969.
    const double snr = std::pow(10, 1.5);
    double low_sum = 0;
    for (int k = 0; k < kBins; ++k) {
        const double ratio = static_cast<double>(magnitudes[k]) / old[k];
        const double odds = 0.0715 * std::exp(std::min(ratio * ratio * snr / (1 + snr), 20.0));
        const double keep = k == 200 || k == 7 ? 1 : 0.65 + 0.35 * odds / (1 + odds);
        const double slow = keep * old[k] + (1 - keep) * magnitudes[k];
        // The bias starts at 1 and takes a tenth of the new ratio, which is capped at 2.236, or 7
        // dB.
        const double fast = 0.9 * reference[k] + 0.1 * std::min<double>(magnitudes[k], 2.236 * reference[k]);
        EXPECT_NEAR(v.slowNoise[k] / slow, 1, 0.003) << k;
        EXPECT_NEAR(v.noise[k] / std::max(slow, fast), 1, 0.003) << k;
        low_sum += k < 24 ? fast : 0;
    }
    EXPECT_NEAR(level_half_db, 20 * std::log10(low_sum / 64), 1);
}

TEST(TmnrNoise, ALastingRiseIsLearntOnlyOnceTheProbabilityIsCapped)
{
    Stage stage;
    const Words loud(kTmnrBinWords, 1000000);
    const Shorts none(kBins);
    const auto run = [&](int frames, int32_t level_half_db) {
        for (int frame = 0; frame < frames; ++frame) {
            TMNR_HendrixNoiseEst(&stage.s, loud.data(), none.data(), none.data(), level_half_db, 200, stage.work());
        }
        return stage.s.perBin.slowNoise[10];
    };
    // 55 is not above the limit, so the count of 200 is set anew in each frame. After 199 louder
    // frames it stands at 1 and the noise is still taken for speech. The next frame brings 0, and
    // the capped weight then lets the estimate climb until the input no longer looks like speech,
    // after which it follows fast.
    EXPECT_LT(run(100, 55), 40000);
    EXPECT_LT(run(199, 56), 60000);
    EXPECT_GT(run(200, 56), 900000);
}

TEST(TmnrNoise, OnlyAFrameOfNoiseVotesOnItsType)
{
    Stage stage;
    const Words loud(kTmnrBinWords, 100000);
    for (const int32_t noise_frame : {1, 0}) {
        EXPECT_EQ(TMNR_CalcNoiseType(&stage.common(), loud.data(), noise_frame, kBins), kCommonOk);
        EXPECT_EQ(stage.common().noiseTypeState.cnt200, 1);
    }
}

TEST(TmnrNoise, ASteadyRumbleOpensTheLowHarmonics)
{
    for (const double memory : {0.0, 0.99}) {
        TestTmnr tmnr(TestTmnr::plain_tuning(kTmnrLowHarmonics));
        tmnr.run({noise(kRate, 2, 1, -40, memory), noise(kRate, 2, 2, -40, memory)});
        EXPECT_EQ(tmnr.state().noise.steadyRumble, memory > 0 ? 1 : 0);
    }
    Stage stage;
    Words magnitudes(kTmnrBinWords, 10000);
    // Harmonics stand at every 8th bin. Bin 16 has to be opened; bin 20, between two of them, and
    // the peak at bin 40 keep their gains.
    for (int k = 8; k < 48; k += 8) {
        magnitudes[k] = 200000;
    }
    Shorts gains_q15(kTmnrBinWords, 5000);
    TMNR_SLE(&stage.s, magnitudes.data(), gains_q15.data(), 33, stage.work());
    EXPECT_EQ((Shorts{gains_q15[16], gains_q15[20], gains_q15[40]}), (Shorts{32767, 5000, 5000}));
}

// ---- SNR and gains ----

TEST(TmnrSnrJudge, TakesASecondForMoreNoiseAndNoneForLess)
{
    Stage stage;
    stage.s.pitch.voicingQ15 = q15(0.2);
    const Words residual(kTmnrBinWords, 100000);
    const Shorts harmonics(kBins, 1), difference_q15(kBins, q15(0.5));
    // Past the first speech frame, so that track_snr doesn't set the noise level anew. The voicing
    // keeps it from following the residual, so the SNR stays as set.
    stage.s.judge.speechFrames = 2;
    stage.s.judge.noiseLevel = 64 * residual[0];
    // At 7 dB the smoothed SNR falls from 16 below 10 in the 9th frame, so the 101st frame of
    // evidence is the 109th: still high after 100, middle after 110. At 3 dB it passes 5 in the
    // 6th frame and the low class comes in the 106th. 10.5 dB lies between 10 and 11 and brings no
    // new class. At 12 dB the smoothed value passes 11 in the 4th frame, and the high class is
    // taken at once.
    const struct {
        double snrDb;
        int frames;
        TmnrSnrClass snrClass;
    } steps[] = {{20, 300, kTmnrSnrHigh}, {7, 100, kTmnrSnrHigh},   {7, 10, kTmnrSnrMiddle}, {3, 100, kTmnrSnrMiddle},
                 {3, 10, kTmnrSnrLow},    {10.5, 100, kTmnrSnrLow}, {12, 5, kTmnrSnrHigh}};
    for (const auto& step : steps) {
        const Words magnitudes(kTmnrBinWords, static_cast<int32_t>(residual[0] * amplitude_of(step.snrDb)));
        stage.s.judge.speechLevel = 64 * magnitudes[0];
        for (int frame = 0; frame < step.frames; ++frame) {
            TMNR_SNRJudge(&stage.s, &stage.common(), magnitudes.data(), residual.data(), harmonics.data(),
                          difference_q15.data());
        }
        EXPECT_EQ(stage.s.judge.snrClass, step.snrClass) << &step - steps;
        EXPECT_NEAR(stage.s.judge.snrDbQ11 / 2048.0, std::min(step.snrDb, 16.0), 0.05);
    }
}

TEST(TmnrGains, TheFirstFollowTheDecisionDirectedRule)
{
    Stage stage;
    const Words magnitudes = magnitudes_between(1e4, 3e6, 1);
    const Words noise = magnitudes_between(3e4, 3e5, 2);
    const Words speech = magnitudes_between(1e3, 1e6, 3);
    const Words weighted_q15 = magnitudes_between(100, 1e5, 4);
    std::copy_n(speech.data(), kBins, stage.s.perBin.speech);
    std::copy_n(weighted_q15.data(), kBins, stage.s.perBin.weightedSnrQ15);
    Words prior_q15(kTmnrBinWords), ratio_q15(kTmnrBinWords), posterior_q15(kTmnrBinWords);
    Shorts gains_q15(kTmnrBinWords);
    // Both passes are checked against the same speech and weighted SNR, so the stage has to leave
    // those in the state as they are.
    for (const int16_t pause : {0, 1}) {
        TMNR_DDA(&stage.s, magnitudes.data(), noise.data(), prior_q15.data(), ratio_q15.data(), posterior_q15.data(),
                 gains_q15.data(), pause, stage.work());
        for (int k = 0; k < kBins; ++k) {
            const double ratio = static_cast<double>(magnitudes[k]) / noise[k];
            // The weight on the stored speech: at most 0.94, or 0.995 in a pause, and below bin
            // 128 less where the weighted SNR is high. A weighted SNR of 1 gives 0.5.
            const double alpha = std::min(pause ? 0.995 : 0.94, k < 128 ? 1 / (1 + weighted_q15[k] / 32768.0) : 1);
            // Worked out in amplitudes and squared for the rule. The limit of 0.1732 is a prior of
            // 0.03 in power and also catches ratios below 1.
            const double prior = std::max(alpha * speech[k] / noise[k] + (1 - alpha) * (ratio - 1), 0.1732);
            EXPECT_NEAR(gains_q15[k] / 32768.0, gain_rule(prior * prior, ratio * ratio), 0.005) << k;
        }
    }
}

// A rectified cosine of amplitude A has A / 2 at its frequency and 2 A / (3 pi) at twice that.
TEST(TmnrGains, TheRectifierBringsBackALostHarmonic)
{
    Stage stage;
    Words spectrum(kTmnrSpectrumWords), prior_q15(kTmnrBinWords);
    spectrum[2 * 16] = 2000000;
    const Words noise(kTmnrBinWords, 100000), posterior_q15(kTmnrBinWords, 4 << 15);
    Shorts gains_q15(kTmnrBinWords, fix::kMax16);
    TMNR_HEM(&stage.s, spectrum.data(), noise.data(), prior_q15.data(), posterior_q15.data(), gains_q15.data(),
             stage.work());
    // The cosine is 20 times the noise, and 480 / 512 of it is 18.75. At bin 16 the prior is the
    // mean of 9.4^2, for the rectified half, and 10.6^2, for the rest of the 20: about 100. At bin
    // 32, where the input is empty, it is 3.98^2 = 15.8.
    const double windowed = 20 * 480 / 512.0;
    EXPECT_NEAR(prior_q15[16] / 32768.0, (std::pow(windowed / 2, 2) + std::pow(20 - windowed / 2, 2)) / 2, 1);
    EXPECT_NEAR(prior_q15[32] / 32768.0, std::pow(windowed * 2 / (3 * constmath::kPi), 2), 0.5);
    EXPECT_GT(gains_q15[32], q15(0.9));
    EXPECT_LT(gains_q15[100], q15(0.2));
}

TEST(TmnrGains, HalfASecondNearTheFloorClosesAllButTheLowestBins)
{
    for (const auto& [rate_index, first_closed] : {std::pair(kRateIndex8k, 10), {kRateIndex16k, 20}}) {
        Stage stage(TestTmnr::plain_tuning(), rate_index);
        const int16_t floor_q15 = stage.s.settings.scene.gainFloorQ15;
        for (int frame = 1; frame <= 52; ++frame) {
            // The 50th frame in a row at 0.35 closes the bins. 0.36 in frame 51 breaks the row and
            // frame 52 starts a new one, so the bins are open again. The bin just below
            // first_closed keeps its gain throughout.
            const int16_t gain_q15 = frame == 51 ? q15(0.36) : q15(0.35);
            Shorts gains_q15(kTmnrBinWords, gain_q15);
            TMNR_CalcGainRatio(&stage.s, gains_q15.data());
            EXPECT_EQ(gains_q15[first_closed - 1], gain_q15);
            EXPECT_EQ(gains_q15[first_closed], frame == 50 ? floor_q15 : gain_q15) << frame;
        }
    }
}

TEST(TmnrGains, AFrameGainBelowATenthCapsThemAll)
{
    TmnrTuning tuning = TestTmnr::plain_tuning();
    tuning.gainFloorDb = 40;
    Stage stage(tuning);
    const Words spectrum(kTmnrSpectrumWords, 10000000);
    // The frame gain goes by energy: 0.5^2 = 0.25 is above a tenth and caps nothing, 0.2^2 = 0.04
    // is below and becomes the cap. The floor of -40 dB is 0.01 and stays out of the way.
    for (const double gain : {0.5, 0.2}) {
        Shorts gains_q15;
        for (int frame = 0; frame < 200; ++frame) {
            gains_q15.assign(kTmnrBinWords, static_cast<int16_t>(gain * 32768));
            TMNR_CalcFrmGainSm(&stage.s, spectrum.data(), gains_q15.data(), stage.work());
        }
        EXPECT_NEAR(gains_q15[50] / 32768.0, gain == 0.5 ? 0.5 : 0.04, 0.001);
    }
}

TEST(TmnrGains, TheFrameGainFallsByATwentyFifthOfTheWay)
{
    TmnrTuning tuning = TestTmnr::plain_tuning();
    tuning.gainFloorDb = 100;  // none
    Stage stage(tuning);
    stage.s.gain.frameGainQ15 = fix::kMax16;
    const Words spectrum(kTmnrSpectrumWords, 10000000);
    Shorts closed_q15(kTmnrBinWords);
    TMNR_CalcFrmGainSm(&stage.s, spectrum.data(), closed_q15.data(), stage.work());
    // 32767 * 24 / 25 is 31456; the exact value pins the rounding too.
    EXPECT_EQ(stage.s.gain.frameGainQ15, 31458);
}

// ---- Friction, wind, bursts ----

TEST(TmnrFriction, IsOneSidedUnpitchedAndHeldForTwoSecondsUnlessAVoiceComes)
{
    const Words quiet(kTmnrBinWords, 2000);
    Words rubbed = quiet;
    std::fill_n(rubbed.begin(), 4, 32767 * 8);
    std::transform(Zelvo_TMNR_asRubTab.begin(), Zelvo_TMNR_asRubTab.begin() + 16, &rubbed[4],
                   [](int x) { return 8 * x; });
    Shorts harmonics(kBins);
    Stage stage;
    const auto frames = [&](int count, const Words& main, const Words& second, int16_t far_end = 0) {
        for (int frame = 0; frame < count; ++frame) {
            TMNR_DetMicFriction(&stage.s, main.data(), second.data(), harmonics.data(), far_end);
        }
        return std::pair(stage.s.friction.mainHoldFrames, stage.s.friction.secondHoldFrames);
    };
    // Rubbing at both microphones at once is no friction. On one side it sets 200 frames, while
    // the other side's hold counts down.
    EXPECT_EQ(frames(1, rubbed, rubbed), std::pair(0, 0));
    EXPECT_EQ(frames(1, rubbed, quiet), std::pair(200, 0));
    EXPECT_EQ(frames(10, quiet, rubbed), std::pair(190, 200));
    // A harmonic keeps the rubbed spectrum from setting the hold again, so both go down by one.
    harmonics[20] = 1;
    EXPECT_EQ(frames(1, rubbed, quiet), std::pair(189, 199));
    stage.s.pitch.voicingQ15 = q15(0.2);
    // While far_end is high, a voicing leaves the holds to run down; with far_end at 0 it clears
    // both.
    EXPECT_EQ(frames(9, quiet, quiet, fix::kMax16), std::pair(180, 190));
    EXPECT_EQ(frames(1, quiet, quiet), std::pair(0, 0));
}

TEST(TmnrWind, TheSecondMicrophoneStandsInOnlyWhereItIsAliveAndSheltered)
{
    const auto gust = [](uint32_t seed) {
        return followed_by(followed_by(silence(kRate, 1.5), noise(kRate, 0.5, seed, -14, 0.9)), silence(kRate, 0.5));
    };
    const TwoMics room = room_noise(2.5, -60);
    // Wind at the main microphone alone; wind at both, 3 dB louder at the second; and a second
    // microphone that gives nothing.
    const struct {
        TwoMics in;
        bool standsIn;
    } cases[] = {{room + TwoMics{gust(3), {}}, true},
                 {room + TwoMics{gust(3), scaled(gust(4), 3)}, false},
                 {{mix(room.main, gust(3)), {}}, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        TmnrTuning tuning = TestTmnr::plain_tuning(kTmnrWind);
        tuning.windRegionStep = -4;
        TestTmnr tmnr(tuning);
        int active = 0;
        tmnr.after_frame = [&] { active += tmnr.state().wind.active; };
        const double with_db = level_db(tmnr.run(c.in), kRate, 1.55, 1.95);
        const double without_db = level_db(TestTmnr(TestTmnr::plain_tuning(0)).run(c.in), kRate, 1.55, 1.95);
        EXPECT_EQ(active > 30, c.standsIn) << active;
        EXPECT_EQ(with_db < without_db - 15, c.standsIn) << with_db << " " << without_db;
        EXPECT_EQ(tmnr.state().wind.active, 0);
        EXPECT_EQ(tmnr.state().wind.leastBins, kTmnrFirstWindBins);
    }
}

TEST(TmnrBurst, APopIsKnownByItsSpectrumOrItsShapeAndASyllableIsNone)
{
    const auto frames_flagged = [](uint16_t features, const Signal& sound) {
        TmnrTuning tuning = TestTmnr::plain_tuning(kTmnrWind | kTmnrBurst | features);
        tuning.burstRiseDb = 6;
        TestTmnr tmnr(tuning);
        int count = 0;
        tmnr.after_frame = [&] {
            const int16_t* const first = std::find(tmnr.state().perBin.burst, tmnr.state().perBin.burst + kBins, 1);
            const ptrdiff_t bin = first - tmnr.state().perBin.burst;
            // A frame counts if the lowest bin flagged as burst also has a gain of 1 in Q15, next
            // to nothing, so the flag has to have reached the gains.
            count += bin < kBins && g_stAudioNrGain.gainsQ15[bin] == 1 ? 1 : 0;
        };
        tmnr.run(from_the_mouth(followed_by(silence(kRate, 1.203), sound), kRate) + room_noise(1.5, -60));
        return count;
    };
    Signal thump = silence(kRate, 0.05);
    for (size_t i = 0; i < thump.size(); ++i) {
        thump[i] = static_cast<float>(-20000 * sine(i / 160.0) * amplitude_of(-0.1 * i));
    }
    // The noise is known by its spectrum alone. The thump, which dies away by 80 dB in 50 ms,
    // needs the shape feature, and speech mustn't trip it.
    EXPECT_GT(frames_flagged(0, noise(kRate, 0.01, 3, -12)), 0);
    EXPECT_EQ(frames_flagged(0, thump), 0);
    EXPECT_GT(frames_flagged(kTmnrBurstShape, thump), 0);
    EXPECT_EQ(frames_flagged(kTmnrBurstShape, speech(kRate, 2, 1, -26)), 0);
}

TEST(TmnrUpperBand, AveragingHoldsTheTopBandsToTheMeanGain)
{
    Stage stage;
    stage.s.upper.allowedLevel = 100000;
    const Words silent(1026);
    Words work(1026);
    for (const int16_t averaging : {0, 1}) {
        stage.s.upper.band.averagingOn = averaging;
        // The first eight results without averaging add up to 64000, a mean of 8000. With it bands
        // 6 and 8 come down to that, band 7 is below it already, and band 9 is left alone.
        Shorts gains_q15 = {0, 2696, 4000, 4000, 4000, 30000, 16000, 2000, 20000, 20000};
        TMNR_GainAdjust_HighBin(&stage.s, silent.data(), gains_q15.data(), 0, work.data());
        EXPECT_EQ(gains_q15, averaging == 1 ? (Shorts{1304, 2696, 4000, 4000, 4000, 30000, 8000, 2000, 8000, 20000})
                                            : (Shorts{1304, 2696, 4000, 4000, 4000, 30000, 16000, 2000, 20000, 20000}));
    }
}

}  // namespace
