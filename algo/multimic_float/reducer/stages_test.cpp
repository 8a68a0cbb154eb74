// What single stages of the reducer find and decide.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <span>

#include "algo/multimic_float/test_rigs.h"

namespace {

using namespace multimic_rigs;
using namespace mmhf_float;
using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;

// These tests drive single stages of the reducer with small made-up inputs and compare the results
// with known numbers or decisions. Many take a band from a Reducer rig, set just the state fields
// that the stage reads, call the stage and look at what it left in the band. Others call a
// function on plain arrays, and one runs whole signals through the reducer. Where a stage has
// memory, the calls within a test build on each other, so their order matters.
const MmhfFloatParams kWithFilter = with(kPlainParams, &MmhfFloatParams::adaptiveFilterMode, 1);

// Ripples of `depth` (in ln) with `teeth` periods over 256 bins.
std::vector<float> rippled_power(double teeth, double depth)
{
    std::vector<float> power(kBins);
    for (int k = 0; k < kBins; ++k) {
        // The quarter turn puts a crest at bin 0, and further crests follow every 256 / teeth
        // bins.
        power[k] = static_cast<float>(std::exp(depth * signals::sine(k * teeth / 256 + 0.25)));
    }
    return power;
}

TEST(MultimicStages, FindsThePitchPeriodWithinItsRange)
{
    std::vector<float> cepstrum(512);
    std::vector<float> work(514);
    for (const int period : {30, 31, 80, 100, 227, 228}) {
        // A voice with a period of p samples at 16 kHz has harmonics 512 / p bins apart, hence p /
        // 2 teeth: period 80 gives 40 teeth, 6.4 bins or 200 Hz apart. Periods 30 and 228 lie just
        // outside the range.
        EXPECT_EQ(AudioMmhfSearchPicth(cepstrum.data(), rippled_power(period / 2.0, 2).data(), work.data()),
                  period >= 31 && period <= 227 ? period : kNoPitch);
    }
}

TEST(MultimicStages, FlagsTheHarmonicsOfAVoiceFromItsSecondFrameOn)
{
    MmhfHarmTracker tracker{};
    AudioVoiceMmhfHarmInit(&tracker, 512);
    std::vector<uint8_t> flags(kBins);
    // The work area starts out filled with kNoNumber because a stage may not rely on what it finds
    // there.
    std::vector<float> work(1100, kNoNumber);
    int16_t lag = 0;
    const auto track = [&](const std::vector<float>& power) {
        AudioMmhfHarmonicsTrack(&tracker, power.data(), &lag, flags.data(), work.data());
        return flags;
    };
    EXPECT_THAT(track(rippled_power(32, 0)), Each(0));
    // The first frame with ripples still yields no flags; the tracker needs a second one to
    // believe in the pitch.
    EXPECT_THAT(track(rippled_power(32, 3)), Each(0));  // 250 Hz: every eighth bin
    track(rippled_power(32, 3));
    EXPECT_EQ(lag, 32);
    for (int k = 0; k < kBins; k += 4) {
        // Steps of 4 visit both the crests, at multiples of 8, and the troughs midway. Below
        // kLowBins only crests are flagged, without bin 0; from there up each visited bin is.
        EXPECT_EQ(flags[k], k >= kLowBins || (k > 0 && k % 8 == 0)) << k;
    }
    EXPECT_THAT(track(rippled_power(112, 3)), Each(0)) << "too low for a voice";
    // After the frame that was too low, a single good frame is enough to bring the flags back.
    EXPECT_EQ(track(rippled_power(32, 3))[40], 1);

    // Bins 0 to 19 reach up to about 600 Hz. A background of 1000 there hides crests of e^3, about
    // 20, and the flags of the higher harmonics must go as well.
    std::fill_n(tracker.background, 20, 1000.0f);
    EXPECT_THAT(track(rippled_power(32, 3)), Each(0)) << "no harmonic below 600 Hz";
}

TEST(MultimicStages, KeepsFlagsOnlyOnNeighbouringTeeth)
{
    const auto bins = [](const std::string& picture) {
        std::vector<uint8_t> row(kLowBins);
        // Aligns the picture with the end of the row, so its last character is bin kLowBins - 1;
        // the bins before it stay 0.
        std::ranges::transform(picture, row.end() - std::ssize(picture), [](char c) { return c == '1'; });
        return row;
    };
    const std::vector<uint8_t> teeth = bins("11.11.11.11.11.11.11.11.11");
    std::vector<uint8_t> flags = bins("1.....11..1....11.......11");
    AudioMmhfHarmonicsSelPostProc(flags.data(), teeth.data());
    // Counting teeth from 0, flags lie on teeth 2, 3, 5, 8 and on tooth 0. Only 2 and 3 are
    // neighbours, so the others are dropped.
    EXPECT_EQ(flags, bins("......11..1..............."));
}

TEST(MultimicStages, KnowsTheDiffuseShareOfACoherence)
{
    Reducer reducer;
    MmhfFloatBandState& band = reducer.band();
    band.levels.echoFreeWeight = 0.5f;
    const std::vector<float> ones(kBins, 1.0f);
    std::vector<float> share(kBins + 1);
    const auto shares_of = [&](const Spectrum& coherence) {
        AudioMmhfNsEst(&band, coherence.data(), ones.data(), ones.data(), share.data());
        return share;
    };
    EXPECT_THAT(shares_of(flat_spectrum(512, 1)), Each(FloatNear(0, 1e-4f)));
    // The same coherence of 0.5 means a different diffuse share at bin 33 than at bin 65, so the
    // expected values hold for their bin only.
    EXPECT_NEAR(shares_of(flat_spectrum(512, 0.5f))[33], 0.285467, 1e-5);
    EXPECT_NEAR(shares_of(flat_spectrum(512, 0.5f))[65], 0.221237, 1e-5);
    EXPECT_NEAR(shares_of(flat_spectrum(512, 0.9f))[101], 0.010451, 1e-5);
    // 0.6 + 0.8i has magnitude 1: fully coherent but turned in phase, so nothing of it may count
    // as diffuse.
    EXPECT_THAT(shares_of(flat_spectrum(512, 0.6f, 0.8f)), Each(FloatNear(0, 1e-4f))) << "a talker at the side";
}

TEST(MultimicStages, ApproximatesMagnitudes)
{
    const float bins[] = {3, 4, 10, -1, -10, 3};
    float magnitude[3];
    AudioMmhfQuickAmp(bins, 3, magnitude);
    // The exact magnitudes are 5, 10.0499 and 10.4403; the expected ones are off by about 0.46,
    // 0.24 and 0.03 percent. Signs and the order of the two parts must not matter.
    EXPECT_THAT(magnitude,
                ElementsAre(FloatNear(5.022770f, 1e-5f), FloatNear(10.073670f, 1e-5f), FloatNear(10.437117f, 1e-5f)));
}

TEST(MultimicStages, BlocksTheTalkerAlsoBesideEmptyBins)
{
    Reducer reducer(512, kWithFilter);
    MmhfFloatBandState& band = reducer.band();
    band.levels.echoFreeWeight = 0.5f;
    band.coherence.talker = 1;
    std::ranges::fill(band.harmonics.flags, 1);
    // The second pair runs on the same band, so the filter has to leave its first solution and
    // find a new one.
    for (const auto& [re, im] : {std::pair{1.0f, 0.0f}, {0.3f, -0.5f}}) {
        for (Spectrum second : frames_of(signals::noise(kRate, 4, 1, -20), 512)) {
            // Floats from 400 on are bins from 200 on. They are 0 in both microphones, which must
            // not drive the weights to infinity or NaN.
            std::fill(second.begin() + 400, second.end(), 0.0f);
            Spectrum main = second;
            for (size_t i = 0; i < main.size(); i += 2) {
                // The main microphone is the second one times re + i im, the same in each bin, so
                // one complex weight per bin can cancel it completely.
                main[i] = re * second[i] - im * second[i + 1];
                main[i + 1] = re * second[i + 1] + im * second[i];
            }
            AudioMmhfFilter(&band, main.data(), second.data());
        }
        EXPECT_GT(band.blocking.meanBlockingDb, 60);
        EXPECT_TRUE(all_finite({{std::begin(band.blocking.weights), std::end(band.blocking.weights)},
                                {band.blocking.meanBlockingDb, band.blocking.peakBlockingDb}}));
    }
}

TEST(MultimicStages, TakesTheResidualForTheNoiseOnlyInLoudNoiseWithTheTalkerWellBlocked)
{
    // No power can be negative, so a bin that still holds -1 was left alone by the stage.
    constexpr float kKept = -1;
    const struct {
        float floor_dbfs, talker_share, mean_db, peak_db;
        int babble_frames;
        float below_500_hz, below_1_khz, above;
    } cases[] = {
        {-45, 0, 15, 15, 0, kKept, kKept, kKept},
        {-35, 0, 15, 15, 0, kKept, 2, 4},
        {-35, 0, 5, 15, 0, kKept, kKept, 3},
        {-35, 0, 5, 5, 0, kKept, kKept, kKept},
        {-35, 1, 15, 15, 0, kKept, kKept, kKept},
        {-35, 1, 5, 5, 10, kKept, 2, 4},
        {-35, 0, 5, 5, 10, 2, 2, 4},
    };
    for (const auto& c : cases) {
        Reducer reducer(512, kWithFilter);
        MmhfFloatBandState& band = reducer.band();
        band.levels.echoFreeWeight = 0.5f;
        band.floors.lowerDbfs = band.floors.upperDbfs = c.floor_dbfs;
        band.coherence.talkerShare = c.talker_share;
        band.blocking.lastBlockingDb = band.blocking.meanBlockingDb = c.mean_db;
        band.blocking.peakBlockingDb = c.peak_db;
        band.blocking.babbleCountdown = c.babble_frames;
        // A residual of 2 in each bin has a power of 4, so 4 in the table means that the
        // residual's power was taken over in full.
        std::ranges::copy(flat_spectrum(512, 2), band.blocking.residual);
        float(&power)[kBins] = band.coherence.diffusePower;
        std::ranges::fill(power, kKept);
        AudioMmhfSr(&band);
        // At 31.25 Hz per bin, bins 15 and 31 are the last below 500 Hz and 1 kHz, and bin 32 is
        // the first from 1 kHz up.
        EXPECT_THAT((std::array{power[15], power[31], power[32]}), ElementsAre(c.below_500_hz, c.below_1_khz, c.above));
    }
}

TEST(MultimicStages, TheNeuralMaskChangesTheNoiseEstimateUnlessItsThresholdIs0)
{
    const struct {
        int threshold_pct, harmonics;
        float noise;
    } cases[] = {{0, 0, 7}, {0, 3, 7}, {50, 0, 9}, {50, 3, 0.024f}};
    for (const auto& c : cases) {
        Reducer reducer(512, with(kPlainParams, &MmhfFloatParams::nnMaskThreshPct, c.threshold_pct));
        MmhfFloatBandState& band = reducer.band();
        band.harmonics.countBelow2kHz = c.harmonics;
        std::vector<float> noise(kBins, 7);
        AudioMmhfNnNoiseMdf(&band, std::vector<float>(kBins, 0.25f).data(), noise.data(), nullptr,
                            std::vector<float>(kBins, 100).data());
        EXPECT_NEAR(noise[100], c.noise, 1e-4);
        // The masked power must be renewed in each case, also where the threshold of 0 keeps the
        // noise as it was.
        EXPECT_GT(band.noise.maskedPower[100], 0);
    }
}

TEST(MultimicStages, TellsSteadyNoiseFromVoices)
{
    const auto type_of = [](const signals::Signal& signal) {
        Reducer reducer(512, kWithFilter);
        const Frames frames = frames_of(signal, 512);
        // The second microphone gets only zeros, so the verdict has to come from the main signal.
        reducer.run(frames, Frames(frames.size(), flat_spectrum(512, 0)));
        return reducer.band().features.type;
    };
    EXPECT_EQ(type_of(signals::noise(kRate, 5, 1, -30)), kStationary);
    EXPECT_EQ(type_of(signals::speech(kRate, 5, 1, -20)), kChanging);
    EXPECT_EQ(type_of(signals::noise(kRate, 5, 1, -85)), kUndecided) << "too weak to be judged";
}

TEST(MultimicStages, JudgesThePlaceOfTheCall)
{
    Reducer reducer;
    MmhfFloatBandState& band = reducer.band();
    // Half a second of speech, half a second of noise.
    const auto scene_after = [&](int seconds, float speech_dbfs, float noise_dbfs) {
        for (int frame = 0; frame < 100 * seconds; ++frame) {
            const bool talking = frame % 100 < 50;
            // Has to come before frameDbfs is overwritten, since the noise average takes the level
            // of the frame before.
            band.levels.previousFrameDbfs = band.levels.frameDbfs;
            band.levels.frameDbfs = talking ? speech_dbfs : noise_dbfs;
            // Set anew for each frame, because AudioMmhfModeAdapt raises this flag but does not
            // clear it.
            band.levels.active = talking;
            AudioMmhfModeAdapt(&band, talking ? 100 : kNoPitch);
        }
        return band.scene.scene;
    };
    // 2100 frames are not yet enough: over 2000 must look quiet, and the first ones pass before
    // the noise average has settled. Each later call goes on from the state that this one leaves.
    EXPECT_EQ(scene_after(21, -25, -65), kNormal);
    EXPECT_EQ(band.scene.lowNoise, 1);
    EXPECT_EQ(scene_after(3, -25, -65), kQuiet);
    EXPECT_EQ(band.scene.lowNoise, 0);
    // The noise average moves only in the pauses and needs about two of them to climb from -65 to
    // above -30 dBFS. Only then do the more than 400 loud frames start to count.
    EXPECT_NE(scene_after(5, -15, -22), kLoud);
    EXPECT_EQ(scene_after(3, -15, -22), kLoud);
    // An SNR of 29 dB at -44 dBFS is normal, but after a loud scene it takes more than 600 such
    // frames, so 6 seconds do not suffice and 8 do.
    EXPECT_EQ(scene_after(6, -15, -44), kLoud);
    EXPECT_EQ(scene_after(2, -15, -44), kNormal);
}

TEST(MultimicStages, GivesTheKnownGainsInAnUpperBand)
{
    const auto first_gains = [](uint32_t no_harmonics) {
        Reducer reducer(1024, kPlainParams, 48000);
        reducer.band(1).frame = 1;
        reducer.shared.noHarmonics = no_harmonics;
        std::vector<float> gain(kHighBins, kNoNumber);
        AudioMmhfNoiseReduceHighBand(&reducer.band(1), flat_spectrum(1024, 100).data(), &reducer.shared, gain.data(),
                                     reducer.scratch.data());
        return gain;
    };
    const std::vector<float> in_noise = first_gains(1);
    // Between bins 0 and 64 the gain runs in a line, with 0.175 halfway. At the top it falls from
    // 0.2 at bin 448 towards 0.15: 0.2 - 0.05 * 63 / 64 = 0.150781. The last bin is 0.
    const std::pair<int, float> expected[] = {{0, 0.15f},  {32, 0.175f},     {64, 0.2f},
                                              {448, 0.2f}, {511, 0.150781f}, {512, 0.0f}};
    for (const auto& [bin, value] : expected) {
        EXPECT_NEAR(in_noise[bin], value, 1e-5) << bin;
    }
    // With harmonics reported, the same spectrum passes almost unchanged.
    EXPECT_NEAR(first_gains(0)[0], 0.98947, 1e-5);
    EXPECT_NEAR(first_gains(0)[64], 0.99638, 1e-5);
}

TEST(MultimicStages, HasItsTables)
{
    EXPECT_NEAR(g_AUDIO_MMHF_CNN_WB[1], 0.998583, 1e-6);
    EXPECT_NEAR(g_AUDIO_MMHF_CNN_WB[255], -0.0424794, 1e-6);
    // Entry i is the natural logarithm of the share i / 334, which is the scale by which
    // log_of_share finds its index.
    EXPECT_NEAR(g_AUDIO_MMHF_SLOGSPECH[100], std::log(100 / 334.0), 1e-6);
    EXPECT_NEAR(g_AUDIO_MMHF_GLREXPLOCAL_512[2], 3.920294, 1e-5);
    EXPECT_NEAR(g_AUDIO_MMHF_LOGGLRFACTLOCAL_512[242], -1.012504, 1e-6);
    EXPECT_NEAR(g_MMHF_HARM_CEP_VAR_SQRT_DIS_FLOAT[2], 30.3569, 1e-4);
}

TEST(MultimicHelpers, GiveSquaredCoherenceSmoothByBinAndCapLoudHighBins)
{
    const float cross[] = {3, -4, 0, 0}, x_power[] = {10, 0}, y_power[] = {5, 0};
    float values[2] = {};
    AudioMmhfCalcCohc(cross, x_power, y_power, 2, values);
    // |3 - 4i|^2 / (10 * 5) = 25 / 50 = 0.5. The empty second bin must give 0 and not a division
    // of 0 by 0.
    EXPECT_THAT(values, ElementsAre(0.5f, 0));

    const float fresh[] = {4.5f, 8}, memory[] = {0.75f, 0.5f};
    AudioMmhfVecSmoothByFrm(values, fresh, memory, 2);
    // Goes on from the 0.5 and 0 left above: 0.75 * 0.5 + 0.25 * 4.5 = 1.5 and 0.5 * 0 + 0.5 * 8 =
    // 4.
    EXPECT_THAT(values, ElementsAre(1.5f, 4));

    std::vector<float> gains(513, 0.0f), spectrum(513, 0.0f);
    gains[129] = gains[130] = 0.8f;
    spectrum[130] = -400;
    AudioMmhfHighGainAjust(gains.data(), spectrum.data(), 100);
    // Bin 130 is cut to 100 / 400 = 0.25, whatever the sign of the float. Bin 129 has nothing to
    // limit and keeps 0.8, while a gain of 0 within 128 to 511 rises to 0.15. Bins 127 and 512 lie
    // outside and stay 0.
    EXPECT_THAT(std::span(gains).subspan(127, 4), ElementsAre(0, 0.15f, 0.8f, 0.25f));
    EXPECT_THAT(std::span(gains).last(2), ElementsAre(0.15f, 0));
}

}  // namespace
