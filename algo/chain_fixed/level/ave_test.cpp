/*
 * Checks the noise-adaptive volume in two ways. Most tests drive the module alone: they write the
 * levels that it would otherwise get from the chain, run some frames and read the gains it leaves
 * in the shared words. The last ones send noise up and speech down through a whole chain and
 * measure what is played. The expected gains follow by hand from the tuning and the levels, so a
 * change to a rule shows up as a difference in dB.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/chain_fixed/level/ave_state.h"
#include "algo/chain_fixed/level/test_stages.h"
#include "algo/chain_fixed/test_chain.h"
#include "phone/sets.h"

namespace {

using namespace signals;
using testing::DoubleNear;
using testing::Each;
using testing::ElementsAre;
using testing::Pointwise;

// With no deviation limit and no tilt all bands get the plain boost. The steps are near their
// largest: 31 sixteenths are about 1.9 dB in a second, so 1200 frames, or 12 s, are enough to
// reach 9 dB and settle.
AudioAveTuning quick_volume()
{
    AudioAveTuning ave{};
    ave.wantedLeadDb = 20;
    ave.maxBoostDb = 9;
    ave.lowerClass = 1;
    ave.upperClass = 4;
    ave.bandStep = 30;
    ave.pauseStep = 15;
    ave.voiceStep = 31;
    return ave;
}

// The module alone; the test writes the levels.
struct Volume {
    explicit Volume(const AudioAveTuning& tuning, int16_t rate_index = kRateIndex16k) : frames(rate_index)
    {
        const AudioAveParams params = pack_ave_params(tuning);
        EXPECT_EQ(AudioAveInit(&state, rate_index, 1), kAudioAveOk);
        EXPECT_EQ(AudioAveSetParams(&state, &params), kAudioAveOk);
    }

    void hear(int noise_db, int far_end_db)
    {
        // The same noise level sets the class, through the first word, and the lead, through the
        // second.
        levels.aDb = levels.totalDb = noise_db;
        levels.totalDbA = far_end_db;
        // One above the threshold counts as voice; the threshold itself is still a pause.
        common.dnPitch.smoothPeak = kVoicedPeakQ15 + 1;
    }

    int32_t apply() { return AudioAveApply(&state, &common, in.data(), out.data(), nullptr, nullptr); }

    // The bands' gains in dB.
    std::vector<double> run(int count)
    {
        for (; count > 0; --count) {
            EXPECT_EQ(apply(), kAudioAveOk);
        }
        std::vector<double> gains_db;
        // These are the shared gains that the equaliser would see, so a hold shows up as zeros
        // although the state keeps its own.
        for (int band = 0; band < levels.bandCount; ++band) {
            gains_db.push_back(levels.bandGainDbQ15[band] / 32768.0);
        }
        return gains_db;
    }

    // The order of these members matters: the references below point into the frames, and the
    // buffers take their length from them. The state holds nothing of use until the constructor
    // has called Init.
    fixed_frame::TestFrames frames;
    AudioCommonState& common = *frames.common();
    AudioCommonSubbandRmsState& levels = common.subbandRms[0];
    AudioAveState state;
    std::vector<int32_t> in = std::vector<int32_t>(frames.frame_len());
    std::vector<int16_t> out = std::vector<int16_t>(frames.frame_len());
};

TEST(AdaptiveVolume, FixedModeRampsIn)
{
    // The record asks for a lead of 10 dB and fixes the measured one at -10 (0xF6), which lacks 20
    // dB; the largest boost, 12 dB, ends the rise at 12 * 32768 = 393216. The voice step is 0, so
    // the boost can only rise by the pause step of 15, which is 307 for a frame.
    const AudioAveParams params = {{0xC5, 0, 0, 0, 0x52, 0xFF, 0, 0, 0, 0, 0xF6}};
    Volume volume(unpack_ave_params(params));
    int frame = 0;
    for (const auto& [at, gain] :
         {std::pair{1, 1}, {10, 16}, {100, 301}, {200, 5332}, {250, 20682}, {1000, 250932}, {1500, 393216}}) {
        // Only the frames since the last checkpoint are run, as the exchange returns the old
        // position while it stores the new one.
        volume.run(at - std::exchange(frame, at));
        EXPECT_NEAR(volume.levels.bandGainDbQ15[0], gain, 2) << at;
    }
}

TEST(AdaptiveVolume, BoostsByTheNoiseClass)
{
    // The wanted lead is 20 dB. Speech at -27 over noise at -45 leads by 18, hence 2 dB of boost.
    // At -35 over -39 the lack of 16 is limited to 9, but class 4 is the upper one and allows only
    // 3. At -20 over -2 the full 9 dB come through, and at -5 over -30 nothing is lacking.
    const struct {
        int noiseDb, farEndDb, noiseClass, highFreqClass;
        double gainDb;
    } cases[] = {{-46, -40, 0, 0, 0}, {-45, -27, 1, 0, 2},  {-39, -35, 4, 2, 3},
                 {-38, -24, 5, 2, 6}, {-2, -20, 23, 23, 9}, {-30, -5, 9, 7, 0}};
    for (const auto& c : cases) {
        for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
            Volume volume(quick_volume(), rate_index);
            volume.hear(c.noiseDb, c.farEndDb);
            const std::vector<double> gains_db = volume.run(1200);
            EXPECT_EQ(gains_db.size(), (std::array{4u, 6u, 7u}[rate_index]));
            EXPECT_THAT(gains_db, Each(DoubleNear(c.gainDb, 0.01))) << c.noiseDb;
            EXPECT_EQ(volume.common.bweWords[0].aWeightClass, c.noiseClass);
            EXPECT_EQ(volume.common.bweWords[0].highFreqClass, c.highFreqClass);
            EXPECT_EQ(volume.levels.active, c.noiseClass > 0 ? 1 : 0);
        }
    }
}

TEST(AdaptiveVolume, KeepsItsBoostInPausesAndDropsItAfterDoubleTalk)
{
    Volume volume(quick_volume());
    volume.hear(-30, -16);
    volume.run(1200);
    // A far end at -70 would ask for the full 9 dB if this counted as speech. The boost has to
    // stay at the 6 dB that the lead of 14 had called for.
    volume.hear(-30, -70);
    volume.common.dnPitch.smoothPeak = kVoicedPeakQ15;
    EXPECT_THAT(volume.run(200), Each(DoubleNear(6, 0.01)));

    volume.common.aecState = 1;
    volume.run(1);
    volume.common.aecState = 0;
    // The frame with the report and these 2999 make 3000 frames without gain. The next one has the
    // 6 dB back at once, without a new rise.
    EXPECT_THAT(volume.run(2999), Each(0));
    EXPECT_EQ(volume.common.bweWords[0].aWeightClass, 0);
    EXPECT_THAT(volume.run(1), Each(DoubleNear(6, 0.01)));
}

// The far end leads by 25 dB, so the boost is 0 and only the bands' needs act. Their mean is 18 /
// 6 = 3 dB: the first band would get 9 above it and is held at 4, the second gets 3, and those
// without a need fall by 3.
TEST(AdaptiveVolume, FavoursTheMaskedBands)
{
    AudioAveTuning tuning = quick_volume();
    std::ranges::fill(tuning.wantedBandLeadDb, 10);
    tuning.deviationLimitDb = 4;
    Volume volume(tuning);
    volume.hear(-30, -5);
    std::ranges::fill(volume.levels.bandDbA, -30);
    std::ranges::copy(std::array{-28, -34, -60, -60, -60, -60}, volume.levels.bandDb);  // needs of 12 and 6 dB
    EXPECT_THAT(volume.run(1200), Pointwise(DoubleNear(0.01), {4, 3, -3, -3, -3, -3}));
}

TEST(AdaptiveVolume, TiltKeepsTheLoudness)
{
    AudioAveTuning tuning = quick_volume();
    tuning.tiltOn = true;
    // Noise at -30 is class 9. That is halfway to the first band's full class and just at the
    // second's, so both are cut by 6 dB; the makeup of 4 dB leaves -2 for them and 4 for the
    // others.
    tuning.tilt[0] = {18, 12};  // half of it at class 9
    tuning.tilt[1] = {9, 6};
    Volume volume(tuning);
    volume.hear(-30, -5);
    std::ranges::copy(std::array{3000, 5000, 1000, 1000}, volume.levels.bandPowCopy);  // 10 / 6 is 4.4 dB
    EXPECT_THAT(volume.run(1200), Pointwise(DoubleNear(0.01), {-2, -2, 4, 4, 4, 4}));
}

TEST(AdaptiveVolume, Refusals)
{
    Volume volume(quick_volume());
    // The second record holds values at the edges of their ranges and is the last one accepted.
    // The refused ones after it must not change what is stored, which the comparison with it below
    // proves.
    const std::pair<AudioAveParams, AudioAveCode> cases[] = {
        {{}, kAudioAveOk},
        {{{0x21, 0x43, 0x65, 0x87, 0xA9, 0xCB, 63, 0xF7, 0x31, 15, 256 - 30}}, kAudioAveOk},
        {{{0, 0, 0, 0, 0, 0, 64}}, kAudioAveSpareBitsSet},
        {{{0, 0, 0, 0, 0, 0, 0, 0, 24}}, kAudioAveBadTiltClass},
        {{{0, 0, 0, 0, 0, 0, 0, 0, 0, 16}}, kAudioAveBadDeviationLimit},
        {{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 41}}, kAudioAveBadFixedLead},
        {{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 256 - 31}}, kAudioAveBadFixedLead}};
    for (const auto& [params, code] : cases) {
        EXPECT_EQ(AudioAveSetParams(&volume.state, &params), code);
    }
    AudioAveParams kept{};
    ASSERT_EQ(AudioAveGetParams(&volume.state, &kept), kAudioAveOk);
    EXPECT_EQ(level_test::bytes_of(pack_ave_params(unpack_ave_params(kept))), level_test::bytes_of(cases[1].first));

    // The refused Init leaves the state and its guards intact.
    EXPECT_EQ(AudioAveInit(&volume.state, 3, 1), kAudioAveBadRate);
    EXPECT_EQ(AudioAveSetParams(&volume.state, nullptr), kAudioAveNoParams);
    EXPECT_EQ(AudioAveApply(&volume.state, &volume.common, nullptr, nullptr, nullptr, nullptr), kAudioAveNoInput);
    volume.state.tailGuard[1] = 0;
    EXPECT_EQ(volume.apply(), kAudioAveGuardBroken);
}

TEST(AdaptiveVolume, Its64BitOperationsClamp)
{
    // Twice 2^62 is 2^63, one more than the type holds.
    EXPECT_EQ(zelvo_ave_Mul_f32x32(INT32_MIN, INT32_MIN), INT64_MAX);
    EXPECT_EQ(zelvo_ave_Shl64s(-1, 64), INT64_MIN);
    EXPECT_EQ(zelvo_ave_Shr64s(-5, 1), -3);
}

// ---- Through the chain, one object for both directions ----

struct NoisyCall {
    static constexpr int kRate = 16000;

    NoisyCall()
    {
        // The uplink's noise reduction has to run, since it supplies the noise level; the
        // equaliser in the downlink applies the gains.
        set.anrUp = example_phone::handset(kRate).anrUp;
        set.ave = pack_ave_params(quick_volume());
        EXPECT_EQ(chain.set(set), kVoiceOk);
    }

    // The downlink's gain in each second.
    std::vector<double> gains_db(double noise_dbfs, int seconds)
    {
        const std::vector<Signal> room = {noise(kRate, 1, 1, noise_dbfs, 0.5)};
        std::vector<double> gains;
        for (; seconds > 0; --seconds) {
            Signal played;
            // The far end's signal lasts a second, so one pass gives one value. The uplink's frame
            // goes first and the downlink's follows it on the same chain.
            for (size_t at = 0; at < farEnd.size(); at += chain.frame_length()) {
                EXPECT_EQ(chain.frame_up(room, {}, at), kVoiceOk);
                EXPECT_EQ(chain.frame_down(farEnd, at), kVoiceOk);
                played.insert(played.end(), chain.out.begin(), chain.out.end());
            }
            gains.push_back(level_db(played) - level_db(farEnd));
        }
        return gains;
    }

    const Signal farEnd = followed_by(speech(kRate, 0.9, 1, -28), silence(kRate, 0.1));
    AudioVoiceParams set = ready_voice_params(kVoiceUpAnr, kVoiceDnEq | kVoiceDnAve);
    TestChain chain{voice_config()};
};

TEST(AdaptiveVolume, RaisesTheFarEndSlowlyWhileTheNearEndIsNoisy)
{
    NoisyCall call;
    EXPECT_NEAR(call.gains_db(-65, 3).back(), 0, 0.2);
    const std::vector<double> rising = call.gains_db(-25, 13);
    EXPECT_NEAR(rising.back(), 9, 0.3);
    for (size_t second = 1; second < rising.size(); ++second) {
        // The wide tolerance allows -0.1 to 2.1 dB in a second: hardly any fall, and no rise much
        // faster than the band step of 30 sixteenths, about 1.9 dB.
        EXPECT_NEAR(rising[second] - rising[second - 1], 1, 1.1);
    }
    EXPECT_NEAR(call.gains_db(-65, 12).back(), 0, 0.7);
}

TEST(AdaptiveVolume, TakesItsGainsAlongWhenSwitchedOff)
{
    NoisyCall call;
    ASSERT_GT(call.gains_db(-25, 7).back(), 3);
    // The first pass switches the volume off and its gains have to go within that second. The
    // second pass switches it on again, and it has to start from about 0 dB instead of resuming
    // the old gain.
    for (const uint16_t down : {uint16_t{kVoiceDnEq}, uint16_t{kVoiceDnEq | kVoiceDnAve}}) {
        call.set.enables.down = down;
        ASSERT_EQ(AudioVoiceSoftSetParams(&call.chain.io, &call.set, &call.chain.scratch, sizeof(call.set), 0),
                  kVoiceOk);
        EXPECT_THAT(call.gains_db(-25, 1), ElementsAre(DoubleNear(0, 0.3)));
    }
}

}  // namespace
