// TMNR's operations: parameters, guards, and what it leaves in the shared record.
#include <gtest/gtest.h>

#include <cstring>

#include "algo/nr_fixed/two_mic/test_tmnr.h"

namespace {

constexpr int kRate = 16000;

// Compares all packed bytes, including bits that no field uses.
bool same(const AudioTmnrParams& a, const AudioTmnrParams& b)
{
    return std::ranges::equal(a.packed, b.packed);
}

TEST(TmnrParams, EveryBitFieldIsDecodedAndTheBlockComesBackAsItWent)
{
    // Many steps sit exactly on a limit of AudioTmnrCheckParams, such as 0xCB = -53, 0xC0 = -64,
    // 0x81 = -127 and 95, so the block also shows that the limits themselves are allowed. The
    // upper nibbles of bytes 20 and 26 are set although no field covers them.
    const AudioTmnrParams block = {{0x9E, 0x04, 70,   200, 0xCB, 0xB6, 0x38, 62,   0xC0, 10,   0x81, 0x80, 127,  0x23,
                                    127,  95,   0x35, 31,  0x4F, 0xED, 0xA7, 0xCC, 0x34, 0x12, 25,   0xF1, 0x54, 0x9A}};
    TestTmnr tmnr;
    ASSERT_EQ(AudioTmnrSetParams(&tmnr.state(), &block), kTmnrOk);
    const TmnrSettings& s = tmnr.state().settings;
    // Worked out by hand from the bytes. Byte 5, 0xB6, holds -2 in its low three bits and -10 in
    // the upper five: 10000 - 2 * 1638 = 6724 and 8192 - 10 * 820 = -8.
    const std::pair<int32_t, int32_t> decoded[] = {
        {s.features, 0x049E},
        {s.micDistanceMm, 140},
        {s.scene.gainFloorQ15, 0},
        {s.harmonicFactorQ8, 150},
        {s.frameGainTargetQ15, 6724},
        {s.scene.harmonicWeightQ13, -8},
        {s.harmonicThresholdQ15, 15238},
        {s.pitchPeakQ16, 32132},
        {s.noiseKeepQ15, 307},
        {s.biasKeepQ15, 32051},
        {s.speechAlphaQ31, 15770588},
        {s.pauseAlphaQ31, 1068373110},
        {s.ruleWeightQ15, 32640},
        {s.beamUpperQ15, 26215},
        {s.beamLowerQ15, -22940},
        {s.biasCapQ13, 58958},
        {s.uncertaintyResetQ31, 2147483602},
        {s.highBandWeightAddendQ15, 5},
        {s.highBandRiseDb, 6},
        {s.highBandFloorOffsetQ15, 38},
        {s.scene.harmonicSmoothingQ15, 7864},
        {s.burstRiseDbQ15, 7 << 15},
        {s.windRegionType, 0},
        {s.windRiseDbQ15, 1 << 15},
        {s.secondFloorQ8, 0x1234},
        {s.bypassHoldFrames, 25},
        {s.gainSumWeight, 1},
        {s.levelRatioWeight, 15},
        {s.beamNarrowingQ15, 8736},
        {s.sceneBeamMode, 2},
        {s.sceneNoiseInputQ15, 31129},
        {s.sceneReferenceQ15, 16387},
    };
    for (const auto& pair : decoded) {
        // The loop takes references, so the pointer difference is the row's index and names the
        // setting that failed.
        EXPECT_EQ(pair.first, pair.second) << &pair - decoded;
    }
    // The low nibble of 0x38 reads as -8, and 15 - 8 makes 7 dB, a power ratio of about 5.01. The
    // share is then 5.01 / 6.01 = 0.834, and the logarithm of the rest -1.79.
    const double snr = std::pow(10, 0.7);
    EXPECT_NEAR(s.presence.shareQ31 / 0x1p31, snr / (1 + snr), 0.002);
    EXPECT_NEAR(s.presence.logRestQ15 / 32768.0, -std::log(1 + snr), 0.01);
    // The low nibble of 0x4F is 15, which makes 42 + 2 * 15 = 72 dB. The tolerance is about one
    // percent.
    EXPECT_NEAR(s.quietLevel, std::pow(10, 72 / 20.0) * 256, 10000);

    // Changes the scene tuning after the block was set: the block read back must be the one given,
    // not one rebuilt from the current settings.
    tmnr_set_scene_tuning(&tmnr.state(), {1, 2, 3});
    AudioTmnrParams back;
    // No byte of the block is 0xFF, so a byte that AudioTmnrGetParams left out would show.
    std::memset(&back, 0xFF, sizeof(back));
    ASSERT_EQ(AudioTmnrGetParams(&tmnr.state(), &back), kTmnrOk);
    EXPECT_TRUE(same(back, block));

    AudioTmnrParams used_bits = block;
    // Packing starts from zeros and writes only the fields, so 0xA7 comes back as 0x07 and 0x54 as
    // 0x04. AudioTmnrGetParams, by contrast, returns these bits too.
    used_bits.packed[20] &= 0x0F;
    used_bits.packed[26] &= 0x0F;
    EXPECT_TRUE(same(tmnr_pack_params(tmnr_unpack_params(block)), used_bits));
}

TEST(TmnrParams, TheFirstFaultIsNamedAndNothingIsStored)
{
    // Each entry puts a step just past its limit or spoils the beam. The entries must stand in the
    // order of the checks in AudioTmnrCheckParams, because the loop below relies on it.
    const struct {
        void (*spoil)(TmnrTuning&);
        TmnrCode code;
    } faults[] = {
        {[](TmnrTuning& t) { t.harmonicFactorStep = -54; }, kTmnrHarmonicFactorOutOfRange},
        {[](TmnrTuning& t) { t.enhancementWeightStep = -11; }, kTmnrEnhancementWeightOutOfRange},
        {[](TmnrTuning& t) { t.noiseKeepStep = 35; }, kTmnrNoiseKeepOutOfRange},
        {[](TmnrTuning& t) { t.biasKeepStep = -91; }, kTmnrBiasKeepOutOfRange},
        {[](TmnrTuning& t) { t.pauseAlphaStep = 2; }, kTmnrPauseAlphaOutOfRange},
        {[](TmnrTuning& t) { t.speechAlphaStep = -128; }, kTmnrSpeechAlphaOutOfRange},
        {[](TmnrTuning& t) { t.pitchKeepingStep = 63; }, kTmnrPitchKeepingOutOfRange},
        {[](TmnrTuning& t) { t.beamLowerStep = t.beamUpperStep = 15; }, kTmnrBeamClosed},
        {[](TmnrTuning& t) { t.beamNarrowing = 1; }, kTmnrBeamNarrowingOutOfRange},
        {[](TmnrTuning& t) { t.biasCapStep = -58; }, kTmnrBiasCapOutOfRange},
        {[](TmnrTuning& t) { t.uncertaintyResetStep = 96; }, kTmnrUncertaintyOrSpareOutOfRange},
        {[](TmnrTuning& t) { t.spare = -20; }, kTmnrUncertaintyOrSpareOutOfRange},
        {[](TmnrTuning& t) { t.highBandFloorStep = 32; }, kTmnrHighBandFloorOutOfRange},
        {[](TmnrTuning& t) { t.windRiseStep = -5; }, kTmnrWindOutOfRange},
        {[](TmnrTuning& t) { t.windRegionStep = -5; }, kTmnrWindOutOfRange},
    };
    TestTmnr tmnr;
    const std::vector<uint32_t> before = tmnr.memory;
    TmnrTuning with_all_later_faults = TestTmnr::plain_tuning();
    // Goes backwards and lets the faults pile up in one tuning. Each new fault is checked earlier
    // than those already there, so its code must win: once biasCapStep is -58, the bad high-band
    // and wind steps no longer show. The other tuning has the one fault alone.
    for (auto fault = std::rbegin(faults); fault != std::rend(faults); ++fault) {
        TmnrTuning with_one = TestTmnr::plain_tuning();
        for (TmnrTuning* const tuning : {&with_one, &with_all_later_faults}) {
            fault->spoil(*tuning);
            const AudioTmnrParams params = tmnr_pack_params(*tuning);
            EXPECT_EQ(AudioTmnrSetParams(&tmnr.state(), &params), fault->code);
        }
    }
    // Covers the whole memory, so a refused block may not leave even a part of itself behind.
    EXPECT_EQ(tmnr.memory, before);

    // Step 0 is within every limit, and the beam is then fully open. The rate flag is tried here
    // because AudioTmnrSetParams does not take one.
    const AudioTmnrParams good{};
    EXPECT_EQ(AudioTmnrCheckParams(&good, 0), kTmnrOk);
    EXPECT_EQ(AudioTmnrCheckParams(&good, 2), kTmnrBadRateFlag);
    EXPECT_EQ(AudioTmnrSetParams(&tmnr.state(), nullptr), kTmnrNoArgument);
}

TEST(Tmnr, AnyDamagedGuardStopsTheFrameBeforeItChangesAnything)
{
    // The vectors behind the state grow with the rate, so their guards lie elsewhere at each rate.
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k}) {
        TestTmnr tmnr(TestTmnr::plain_tuning(), rate_index);
        EXPECT_EQ(tmnr.memory.front(), kGuardWord);
        EXPECT_EQ(tmnr.memory.back(), kGuardWord);
        for (uint32_t& word : tmnr.memory) {
            // Guards are found by their value, so a new one is covered without a change here. An
            // ordinary word that happened to hold the same value would count as one and fail the
            // test.
            if (word == kGuardWord) {
                word = 0;
                EXPECT_EQ(tmnr.apply(), kTmnrGuardDamaged);
                // Mended before the next one is tried, so that each guard has to be noticed by
                // itself.
                word = kGuardWord;
            }
        }
        // A frame that was stopped is not counted and leaves the output's exponent alone.
        EXPECT_EQ(tmnr.state().frames, 0);
        EXPECT_EQ(tmnr.common().nrOutExp, 0);
        // With all guards mended the next frame runs, so an earlier refusal does not stick.
        EXPECT_EQ(tmnr.apply(), kTmnrOk);
    }
}

TEST(Tmnr, TellsTheAgcTheNoiseAndWhetherTheMouthIsNear)
{
    TmnrTuning tuning = TestTmnr::plain_tuning();
    tuning.levelRatioWeight = 3;  // 0.5
    TestTmnr tmnr(tuning);
    const AudioCommonState& common = tmnr.common();
    const TwoMics room = {signals::noise(kRate, 2, 1, -50), signals::noise(kRate, 2, 2, -50)};
    // Lets the estimates settle on the room's noise before anything is read.
    tmnr.run(room);
    EXPECT_NEAR(common.nrPower / 32768.0, -50 + 30, 3);
    EXPECT_NEAR(common.subbandRms[0].totalDb, -50, 7);
    EXPECT_EQ(common.exchangeWords.noiseFlag, 1);
    EXPECT_NEAR(common.fmpWork.energyRatioQ15 / 32768.0, 0.025, 0.015);
    EXPECT_NEAR(g_stAudioNrGain.gainsQ15[100], 5000, 1200);

    // The AGC asks for a gain sum of 15.
    const auto near = [&] { return common.tmnrOut.gainSumQ15 > fix::qn(15, 15); };
    // The same instance goes on from the settled state. Noise alone may pass the threshold in
    // under 2% of the frames, speech from the mouth on top of it must do so in over 60%.
    EXPECT_LT(tmnr.share_of_frames(room, near), 0.02);
    EXPECT_NEAR(common.tmnrOut.levelRatioQ15 / 32768.0, 0.5, 0.05);
    EXPECT_GT(tmnr.share_of_frames(room + from_the_mouth(signals::speech(kRate, 2, 1, -20), kRate), near), 0.6);
}

// What the chain has not filled may hold anything.
TEST(Tmnr, ReadsNoSpectrumOfAMicrophoneThatIsNotThere)
{
    const TwoMics in = from_the_mouth(signals::speech(kRate, 0.5, 1, -26), kRate);
    for (const int mics : {1, 2}) {
        // A fresh instance for each call, so that two runs can differ only through the left-over
        // words.
        const auto run = [&](int32_t left_over) {
            // Asks for the third microphone even though at most two are there, so the feature flag
            // alone must not lead to a read.
            TestTmnr tmnr(TestTmnr::plain_tuning(kTmnrThirdMic), kRateIndex16k, mics);
            // Indexes count from 0, so mic[mics] is the first one missing: the second microphone
            // when there is one, the third when there are two.
            tmnr.before_frame = [&] { std::fill_n(tmnr.common().mic[mics].spectrum, kTmnrSpectrumWords, left_over); };
            return tmnr.run(in);
        };
        // The outputs must be identical, not just close: a single word read from the filled
        // spectrum could change them.
        EXPECT_EQ(run(0), run(1234567)) << mics;
    }
}

}  // namespace
