// The bandwidth extension through the chain, at 8 kHz.
#include <gtest/gtest.h>

#include "algo/chain_fixed/level/bwe_state.h"
#include "algo/chain_fixed/level/test_stages.h"
#include "algo/chain_fixed/test_chain.h"

namespace {

using namespace signals;
using level_test::level_of_tone_db;

constexpr int kNarrow = 8000;
constexpr int kWide = 16000;
constexpr AudioVoiceSysConfig kConfig = voice_config(kVoiceHandset, kRateIndex8k);

// Both curves start at a half with the fallback class.
AudioVoiceParams extending(uint16_t downlink_bits = kVoiceDnEq | kVoiceDnBwe)
{
    AudioVoiceParams set = ready_voice_params(0, downlink_bits);
    // The low curve gets 8 * 10 + 48 = 128 and the high one 4 * 10 + 88 = 128, each out of 256.
    // alwaysExtend is set, so the image doesn't depend on noise.
    set.bwe = {96, 8, 48, 4, 88, {}, 1, 10, 0, 0, 0};
    return set;
}

// Of a tone's mirror image, against the tone.
double image_db(TestChain& chain, double hz)
{
    const Signal played = chain.receive(tone(kNarrow, 0.4, hz, -20));
    EXPECT_NEAR(level_of_tone_db(played, kWide, hz), -20, 0.15) << hz;
    // The image of a tone at 3500 Hz lies at 8000 - 3500 = 4500. Adding 20 makes its level
    // relative to the tone's -20 dB.
    return level_of_tone_db(played, kWide, kNarrow - hz) + 20;
}

TEST(BandwidthExtension, PlainPathDoublesTheRateWithoutAnImage)
{
    // The second case has no equaliser either: the rate must still be doubled and the image
    // removed.
    for (const uint16_t bits : {uint16_t{kVoiceDnEq}, uint16_t{kVoiceDnLimiter}}) {
        TestChain chain(extending(bits), kConfig);
        for (const double hz : {300, 1000, 3400}) {
            EXPECT_LT(image_db(chain, hz), -60) << hz;
        }
        EXPECT_EQ(chain.common().bweWords[0].extended, 0);
    }
}

TEST(BandwidthExtension, ShapesTheImageByItsCurves)
{
    // The image of 3500 Hz falls on bin 144, entry 16 of the first curve; that of 2000 Hz on bin
    // 192, entry 14 of the second. 500 Hz mirrors to 7500, above the highest cut-off, and a
    // cut-off of 40 ends at 5250 Hz. Offset 255 gives (80 + 255) * 128 = 42880, clamped to 32767,
    // or about 2 in Q14.
    const struct {
        uint8_t cutoffBins, offset;
        double hz, imageGain;
    } cases[] = {{96, 48, 3500, 13290 / 32768.0},
                 {96, 48, 2000, 0.5 * 11939 / 32768},
                 {96, 48, 500, 0},
                 {40, 48, 2000, 0},
                 {96, 255, 3500, 2 * 13290 / 32768.0}};  // a gain word too large is clamped
    for (const auto& c : cases) {
        AudioVoiceParams set = extending();
        set.bwe.cutoffBins = c.cutoffBins;
        set.bwe.lowGainOffset = c.offset;
        TestChain chain(set, kConfig);
        EXPECT_NEAR(amplitude_of(image_db(chain, c.hz)), c.imageGain, 0.01) << c.hz;
        EXPECT_EQ(chain.common().bweWords[0].extended, 1);
    }
}

TEST(BandwidthExtension, WaitsForNoiseAndTheAdaptiveVolumesBoost)
{
    // The first case meets all the thresholds; each of the others misses a single one by one step,
    // of noise, tilt or boost.
    const struct {
        int noiseDb, tiltQ10, boostDb;
        bool extended;
    } cases[] = {{-32, 20, 3, true}, {-33, 20, 3, false}, {-32, 19, 3, false}, {-32, 20, 2, false}};
    for (const auto& c : cases) {
        AudioVoiceParams set = extending(kVoiceDnEq | kVoiceDnAve | kVoiceDnBwe);
        set.bwe.alwaysExtend = 0;
        set.bwe.minClassBits = bwe_min_classes(8, 6);
        set.bwe.minTiltQ10 = 20;
        // Comes on top of the fixed 2 dB, so the volume must lift the band by 3 dB.
        set.bwe.minPresenceBoostDb = 1;
        AudioAveTuning ave{};
        ave.wantedLeadDb = 30;
        ave.maxBoostDb = static_cast<uint8_t>(c.boostDb);
        ave.bandStep = ave.voiceStep = 30;
        set.ave = pack_ave_params(ave);
        TestChain chain(set, kConfig);
        // The noise is written straight into the near end's record instead of being played to the
        // chain.
        AudioCommonSubbandRmsState& near_end = chain.common().subbandRms[0];
        near_end.aDb = near_end.totalDb = c.noiseDb;
        near_end.tiltQ20 = c.tiltQ10 << 10;
        chain.receive(speech(kNarrow, 7, 1, -26));
        EXPECT_EQ(chain.common().bweWords[0].extended, c.extended) << &c - cases;
        if (c.extended) {
            const Signal played = chain.receive(tone(kNarrow, 0.3, 3500, -20));
            // Measured against the tone as played, because the volume lifts that too. The gain
            // follows the measured class 6 and not the fallback class 10: 8 * 6 + 48 = 96, or 0.75
            // of the curve.
            EXPECT_NEAR(amplitude_of(level_of_tone_db(played, kWide, 4500) - level_of_tone_db(played, kWide, 3500)),
                        (8 * 6 + 48) / 128.0 * 13290 / 32768, 0.01);
        }
    }
}

TEST(BandwidthExtension, SwitchesWithoutABurst)
{
    TestChain chain(extending(kVoiceDnEq), kConfig);
    const Signal sound = tone(kNarrow, 0.3, 2000, -20);
    const float steady_peak = std::ranges::max(chain.receive(sound));
    // The + 0 makes an int of a lone enumerator, as the | does for the others, since the list
    // needs a single type.
    for (const int bits : {kVoiceDnEq | kVoiceDnBwe, kVoiceDnEq + 0, kVoiceDnBwe + 0, kVoiceDnEq | kVoiceDnBwe}) {
        ASSERT_EQ(chain.set(extending(static_cast<uint16_t>(bits))), kVoiceOk);
        const Signal played = chain.receive(sound);
        // The image adds a fifth, and so does the frame in which the equaliser's delay goes.
        EXPECT_LT(std::ranges::max(played), 1.5 * steady_peak) << bits;
        // Covers just the first 0.03 s, where a gap left by the switch would show.
        EXPECT_NEAR(level_db(played, kWide, 0, 0.03), -20, 1) << bits;
    }
}

TEST(BandwidthExtension, ForgetsWhatRangBeforeTheEqualiserWasSwitchedOff)
{
    AudioVoiceParams set = extending();
    set.bwe.cutoffBins = 16;  // the image ends in a step, which rings
    set.eqDn.extraDelayMs = 2;
    TestChain chain(set, kConfig);
    chain.receive(noise(kNarrow, 0.4, 1, -12));
    // The extension drops to 0 here, and overlap_add has to clear the histories' ends. A remnant
    // would sound once `set` brings the longer extension back, so the last check wants an exact
    // zero.
    ASSERT_EQ(chain.set(extending(kVoiceDnBwe)), kVoiceOk);
    chain.receive(silence(kNarrow, 0.1));
    ASSERT_EQ(chain.set(set), kVoiceOk);
    EXPECT_EQ(std::ranges::max(chain.receive(silence(kNarrow, 0.1))), 0);
}

TEST(BandwidthExtension, PredictsTheNextFramesPeakForTheLimiter)
{
    TestChain chain(extending(kVoiceDnEq), kConfig);
    chain.receive(tone(kNarrow, 0.3, 1000, level_test::sine_with_peak(-12.04)));
    // -12.04 dB is a quarter of full scale, 32768 / 4 = 8192; the margin is about a tenth of it.
    EXPECT_NEAR(chain.common().dnFrameLvl.level, 8192, 800);
}

TEST(BandwidthExtension, Refusals)
{
    AudioBweState state{};
    AudioBweParams params = extending().bwe;
    EXPECT_EQ(AudioBweSetParams(&state, &params), kAudioBweNotInitialised);
    ASSERT_EQ(AudioBweInit(&state), kAudioBweOk);
    // Byte offsets in the record: 0 is cutoffBins, 1 and 3 the slopes, 8 unused[3], 11
    // alwaysExtend, 12 fallbackClass. Each is tried at its largest value and at one more, with
    // zeros elsewhere.
    for (const auto& [byte, largest] : {std::pair{0, 96}, {1, 11}, {3, 11}, {8, 238}, {11, 1}, {12, 23}}) {
        auto bytes = level_test::bytes_of(AudioBweParams{});
        for (const int over : {0, 1}) {
            bytes[byte] = static_cast<uint8_t>(largest + over);
            params = std::bit_cast<AudioBweParams>(bytes);
            const AudioBweCode code = over != 0 ? kAudioBweBadParams : kAudioBweOk;
            EXPECT_EQ(AudioBweSetParams(&state, &params), code) << byte;
            // Only the record is looked at, so a state that was never initialised will do.
            AudioBweState holding{};
            holding.params = params;
            EXPECT_EQ(Zelvo_BWE_CheckParams(&holding), code) << byte;
        }
        // Back to the value accepted in the first round, which the state must still hold.
        bytes[byte] = static_cast<uint8_t>(largest);
        ASSERT_EQ(AudioBweGetParams(&state, &params), kAudioBweOk);
        EXPECT_EQ(level_test::bytes_of(params), bytes) << "the refused record changed nothing";
    }
    fixed_frame::TestFrames frames(kRateIndex8k);
    int32_t block[256] = {};
    EXPECT_EQ(AudioBweApply(&state, nullptr, block, block, block, 1, frames.scratch()), kAudioBweNoState);
    EXPECT_EQ(AudioBweApply(&state, frames.common(), block, nullptr, block, 1, frames.scratch()), kAudioBweNoInput);
    EXPECT_EQ(AudioBweApply(&state, frames.common(), block, block, block, 1, nullptr), kAudioBweNoScratch);
    state.guards[1] = 0;
    EXPECT_EQ(AudioBweApply(&state, frames.common(), block, block, block, 1, frames.scratch()), kAudioBweGuardBroken);
}

TEST(BandwidthExtension, AnalysisStepsAnswer0AndTouchNothing)
{
    AudioBweState state{};
    const auto untouched_state = level_test::bytes_of(state);
    std::array<int16_t, 90> samples;
    samples.fill(1000);
    std::array<int32_t, 514> words;
    // The same words serve as input and output, so one comparison at the end catches a write by
    // any step.
    words.fill(7);
    const auto untouched_words = words;

    Zelvo_BWE_Autocorr(80, samples.data(), 10, words.data(), words.data());
    Zelvo_BWE_Levinson(words.data(), words.data());
    Zelvo_BWE_cal_ener_lb(words.data(), words.data());
    Zelvo_BWE_cal_avrg_vari(words.data(), words.data());
    Zelvo_BWE_modify_mdctWB(&state, words.data(), words.data(), words.data(), 7, 7, 7);
    EXPECT_EQ(Zelvo_BWE_cal_zeroCross(samples.data()), 0);
    EXPECT_EQ(Zelvo_BWE_cal_tilt(samples.data()), 0);
    EXPECT_EQ(Zelvo_BWE_mode_determin(7, 7, 7, 7), 0);
    EXPECT_EQ(Zelvo_BWE_mode_modify(&state, words.data(), 7, 7, 7, 7), 0);
    EXPECT_EQ(Zelvo_BWE_prevent_classify_fast(&state, words.data(), 7, 7, 7, 7), 0);
    EXPECT_EQ(words, untouched_words);
    EXPECT_EQ(level_test::bytes_of(state), untouched_state);
}

}  // namespace
