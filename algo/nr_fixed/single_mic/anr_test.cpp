// ANR's operations, and what it exchanges with its neighbours.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <span>

#include "algo/nr_fixed/single_mic/test_anr.h"

using namespace signals;
using testing::Each;
using testing::ElementsAreArray;

namespace {

// Puts synthetic noise, speech and tones through a TestAnr and compares what is left behind with
// expected figures. The harness holds ANR's state and the common block; tests set words there as a
// neighbouring stage would, run some signal to settle the estimates, and then read gains, levels
// or spectra. The downlink and hand-over tests also write the globals g_audioHifiState and
// g_stAudioNrGain, which outlive an instance. At this rate a frame is 10 ms and bins lie 31.25 Hz
// apart.
constexpr int kRate = 16000;

// A view, not a copy: it shows the latest frame's gains and must not outlive `anr`. 257 bins are
// those of a 512-point transform, with 0 Hz and 8 kHz included.
std::span<const int16_t> gains_of(TestAnr& anr)
{
    return {anr.common().fmpWork.nrGainQ15, 257};
}

TEST(Anr, GivesItsRecordBackWithoutTheUnusedBits)
{
    TestAnr anr;
    AudioAnrParams in = {{0xBD, 0xED, 0xF7, 0xFF, 0xA5, 0x5A, 0xFC, 0xC7, 0x80, 0xE7, 0xFC,
                          0xE8, 0x34, 0x92, 0x78, 0xD6, 0xFF, 0x03, 0x80, 0xF5, 0xFF, 0x7F}};
    AudioAnrParams out = {};
    ASSERT_EQ(AudioAnrSetParams(&anr.state(), &in, 0), kAnrOk);
    ASSERT_EQ(AudioAnrGetParams(&anr.state(), &out), kAnrOk);
    // The state keeps unpacked fields, so spare bits are lost on the way: bit 7 of byte 1 (0xED
    // becomes 0x6D) and bits 2 to 5 of byte 3 (0xFF becomes 0xC3).
    in.packed[1] = 0x6D;
    in.packed[3] = 0xC3;
    EXPECT_THAT(out.packed, ElementsAreArray(in.packed));

    const AnrTuning& t = anr.state().tuning;
    EXPECT_THAT((std::vector<int>{t.minGainIdxNormal, t.minGainIdxQuiet, t.minGainIdxLoud, t.loudNoiseLevel,
                                  t.noiseSmoothCoef, t.vad3ThrA, t.vad3ThrB, t.normalSmoothCoef, t.hbParamB,
                                  t.mpcWeight, t.noiseCeil2, t.gainCapBin}),
                ElementsAreArray({29, 13, 27, 100, 27034, 832, 711, 10454, 358, 32767, -128, 368}));

    // Read as a signed byte, 140 would come out as -116.
    in.packed[4] = 0xF0;
    EXPECT_EQ(anr_unpack_params(in).loudNoiseLevel, 140) << "beyond a signed byte";
}

TEST(Anr, RefusesBadParametersInOrderAndKeepsTheOldOnes)
{
    // The rows run from the check made last to the one made first. `bad` keeps its earlier faults,
    // so a row passes only if its own check comes before those of the rows above it; a new check
    // needs its row at the matching place.
    const struct {
        uint8_t AnrTuning::*field;
        uint8_t highest, tooHigh;
        AnrCode code;
    } cases[] = {
        {&AnrTuning::periodDetectLevel, 4, 5, kAnrPeriodDetectLevelOutOfRange},
        {&AnrTuning::cepsParam, 80, 82, kAnrCepsParamOutOfRange},
        {&AnrTuning::tcsGainModes, 7, 8, kAnrTcsGainModesOutOfRange},
        {&AnrTuning::noiseFloor, 96, 104, kAnrNoiseFloorOutOfRange},
        {&AnrTuning::speechLevelThr, 81, 83, kAnrSpeechLevelThrOutOfRange},
        {&AnrTuning::minGainIdxLoud, 29, 30, kAnrMinGainLoudOutOfRange},
        {&AnrTuning::minGainIdxQuiet, 29, 30, kAnrMinGainQuietOutOfRange},
        {&AnrTuning::minGainIdxNormal, 29, 30, kAnrMinGainNormalOutOfRange},
    };
    TestAnr anr;
    AnrTuning good = TestAnr::plain_tuning();
    AnrTuning bad = good;  // gathers all faults, each of which goes before those it has
    for (const auto& c : cases) {
        good.*c.field = c.highest;
        bad.*c.field = c.tooHigh;
        const AudioAnrParams accepted = anr_pack_params(good);
        const AudioAnrParams refused = anr_pack_params(bad);
        EXPECT_EQ(AudioAnrSetParams(&anr.state(), &accepted, 0), kAnrOk);
        EXPECT_EQ(AudioAnrSetParams(&anr.state(), &refused, 0), c.code);
        // The accepted record has just set this field to its highest value. A refusal that had
        // stored anything first would show here, as 5 in place of 4 in the first row.
        EXPECT_EQ(anr.state().tuning.*c.field, c.highest);
    }
    AudioAnrParams params = {};
    EXPECT_EQ(AudioAnrInit(&anr.state(), 2, 0, kVoiceHandset), kAnrBadBandIndex);
    EXPECT_EQ(AudioAnrSetParams(nullptr, &params, 0), kAnrNoState);
    EXPECT_EQ(AudioAnrSetParams(&anr.state(), nullptr, 0), kAnrNoArgument);
    EXPECT_EQ(AudioAnrGetParams(nullptr, &params), kAnrNoState);
    EXPECT_EQ(AudioAnrGetParams(&anr.state(), nullptr), kAnrNoArgument);
}

TEST(Anr, ADamagedGuardLeavesTheOutputAlone)
{
    TestAnr anr;
    AudioAnrState& s = anr.state();
    for (uint32_t* guard : {&s.headGuards[0], &s.vad.minimaGuard, &s.priorGuard, &s.tailGuards[1]}) {
        anr.restart();
        *guard ^= 1;
        // A marker: if processing went on past the damaged guard, the output spectrum would
        // overwrite it.
        anr.common().nrOut[7] = 123;
        EXPECT_EQ(anr.apply(), kAnrGuardDamaged);
        EXPECT_EQ(anr.common().nrOut[7], 123);
    }
}

TEST(Anr, TheDownlinksBypassPassesTheSpectrum)
{
    TestAnr anr(TestAnr::kDown);
    // Half a second of noise brings the gains well below one, so that a bypass without effect
    // would be noticed.
    anr.run(noise(kRate, 0.5, 1, -40));
    anr_set_frame_switches(&anr.state(), 0, 1);
    // Spectra are interleaved, so words 20 and 21 are the real and imaginary parts of bin 10.
    anr.common().dn.spectrum[20] = 1 << 20;
    anr.common().dn.spectrum[21] = -5;
    ASSERT_EQ(anr.apply(), kAnrOk);
    // The bypass is a gain of 32767 in Q15, not a copy: 1048576 * 32767 / 32768 = 1048544. The
    // small -5 survives the rounding.
    EXPECT_EQ(anr.common().nrOut[20], 1048544);
    EXPECT_EQ(anr.common().nrOut[21], -5);
    EXPECT_EQ(anr.common().nrOutExp, anr.common().dn.exponent);
}

TEST(Anr, TheDownlinkGoesOnWhereItWasOnlyIfThereIsSomethingToGoOnFrom)
{
    const Signal hum = noise(kRate, 2, 1, -40, 0.9);
    TestAnr anr(TestAnr::kDown);
    g_audioHifiState = 1;  // the uplink has run, but no downlink yet
    anr.restart();
    EXPECT_EQ(anr.state().mode.speechLevelQ16, anr_level_q16(60.0));

    anr.run(hum);
    // Kept to show that the restart preserves both the noise and its minima, which live in
    // different parts of the state.
    const int32_t noise_before = anr.state().noise[20];
    const int32_t minimum_before = anr.state().vad.slowMinimum[20];
    anr.restart();
    EXPECT_EQ(anr.state().noise[20], noise_before);
    // This noise is 20 dB louder. Minima that started anew would take its level, while kept ones
    // stay at the old, lower value.
    anr.run(noise(kRate, 0.3, 2, -20, 0.9));
    EXPECT_EQ(anr.state().vad.slowMinimum[20], minimum_before) << "neither started anew nor pulled to 0";

    g_audioHifiState = 0;
    anr.restart();
    EXPECT_EQ(anr.state().noise[20], 0);
    // The global count of downlink frames is large by now, but must not count for a state that
    // carried nothing over; otherwise the minima would stay at their initial value.
    anr.run(noise(kRate, 0.1, 3, -40, 0.9));
    EXPECT_GT(anr.state().vad.slowMinimum[20], minimum_before / 4) << "started, though the call is old";
}

TEST(Anr, FadesOverFromTheTwoMicrophoneGains)
{
    TestAnr anr;
    anr.run(noise(kRate, 1, 1, -40));
    std::ranges::fill(g_stAudioNrGain.gainsQ15, 20000);
    // 128 steps of 256 make 32768, which is 1.0 in Q15: the fade lasts 128 frames, or 1.28 s.
    g_stAudioNrGain.countdown = 128;
    g_stAudioNrGain.stepQ15 = 256;
    anr.run(noise(kRate, 0.01, 2, -40));
    EXPECT_EQ(g_stAudioNrGain.countdown, 128) << "not without the switch";

    AudioAnrSetEnTmnrNoiseGain(&anr.state(), 1);
    anr.run(noise(kRate, 0.01, 3, -40));
    EXPECT_THAT(gains_of(anr), Each(testing::AllOf(testing::Ge(19999), testing::Le(20001))));
    anr.run(noise(kRate, 0.64, 4, -40));
    // After 64 more frames the fade is half over, so the gain is midway between the old 20000 and
    // ANR's own 5827, which is 15 dB down.
    EXPECT_NEAR(gains_of(anr)[100], (20000 + 5827) / 2, 100);
    anr.run(noise(kRate, 1, 5, -40));
    EXPECT_EQ(g_stAudioNrGain.countdown, 0);
}

TEST(Anr, HandsFreeItPublishesItsGainsAndTheNoiseLevel)
{
    AnrTuning tuning = TestAnr::plain_tuning();
    tuning.lowBinsMuted = 2;
    // Builds a fresh instance on each call but sees `tuning` by reference, so the pre-shift set
    // further down applies to the last call.
    const auto published_db = [&](double noise_dbfs) {
        TestAnr anr(TestAnr::kUp, tuning, kRateIndex16k, kVoiceHandsFree);
        anr.hfnr_on = 1;
        anr.run(noise(kRate, 4, 1, noise_dbfs));
        EXPECT_THAT(std::span(anr.common().hfGain, 257), ElementsAreArray(gains_of(anr)));
        // Two muted bins are four words of the interleaved spectrum; bin 2 is the first that may
        // pass.
        EXPECT_THAT(std::span(anr.common().nrOut, 4), Each(0));
        EXPECT_GT(gains_of(anr)[2], 0);
        // 6 dB for the chain's high-pass, -3 for the window, -1 as the estimate is a mean magnitude.
        EXPECT_NEAR(anr.common().subbandRms[0].totalDb, noise_dbfs + 2 + 6 * tuning.preShift, 1);
        EXPECT_LT(anr.common().nrPower2, anr.common().nrPower);
        return anr.common().nrPower / 32768.0;
    };
    const double quiet_db = published_db(-60);
    EXPECT_NEAR(published_db(-40) - quiet_db, 20, 1);
    tuning.preShiftOn = 1;
    // Three bits raise the working level by 18 dB. The subband level above keeps that rise, while
    // nrPower must have it taken off again.
    tuning.preShift = 3;
    EXPECT_NEAR(published_db(-60), quiet_db, 1) << "the level is that of the room";
}

TEST(Anr, APreShiftFromAnAgcThatHasNotRunIsNone)
{
    AnrTuning tuning = TestAnr::plain_tuning();
    const Signal in = mix(speech(kRate, 1, 1, -26), noise(kRate, 1, 2, -45));
    const auto plain = TestAnr(TestAnr::kUp, tuning).run(in);
    tuning.preShiftOn = 1;
    // 7 is not a shift of seven bits but stands for the shift in the AGC's word.
    tuning.preShift = 7;
    EXPECT_EQ(TestAnr(TestAnr::kUp, tuning).run(in), plain);

    TestAnr shifted(TestAnr::kUp, tuning);
    shifted.common().dnnWord = 2;
    const auto out = shifted.run(in);
    EXPECT_NE(out, plain);
    // The shift is taken back through the output's exponent, so the level stays while rounding
    // changes the samples.
    EXPECT_NEAR(level_db(out), level_db(plain), 1);
}

TEST(Anr, TheNoiseEstimateFollowsAChangeOfMicrophone)
{
    AnrTuning tuning = TestAnr::plain_tuning();
    tuning.mcCouplingOn = 1;
    TestAnr anr(TestAnr::kUp, tuning, kRateIndex16k, kVoiceHandsFree);
    anr.common().mcRefQuiet = 1;
    const Signal room = noise(kRate, 1, 1, -50);
    // The second microphone is 12 dB louder, a ratio of 3.98. One event should multiply the noise
    // estimate by about that much.
    anr.run(room, scaled(room, 12));
    const double before = anr.state().noise[90];
    anr.common().mcEvent = 1;
    anr.run(noise(kRate, 0.01, 2, -50));
    EXPECT_NEAR(anr.state().noise[90] / before, 3.6, 0.5);

    // Quiet mode reads no events, and must not go on with the last one.
    anr.state().mode.mode = anr.state().mode.confirmed = kAnrModeQuiet;
    // An event used once more would multiply the estimate again, to about 13 times its first
    // value, far beyond this limit.
    anr.run(noise(kRate, 0.05, 3, -50));
    EXPECT_LT(anr.state().noise[90] / before, 4.1);
}

TEST(Anr, GivesBackPeaksThatTheCancellerHasLowered)
{
    const auto peak_db = [](int16_t ref_quiet, int bits_lost) {
        TestAnr anr;
        anr.run(noise(kRate, 1, 1, -70));
        anr.before_frame = [&] {
            anr.common().refQuiet = ref_quiet;
            // A higher exponent means smaller values, so each bit lost lowers the canceller's
            // output by 6.02 dB.
            anr.common().aecOutExp = static_cast<int16_t>(anr.common().aecOutExp + bits_lost);
        };
        anr.run(tone(kRate, 0.05, 1000, -20));
        // 1000 Hz is bin 32. ANR gives the peak back in the canceller's own buffer, hence the look
        // at aecOut and not at the output.
        const int32_t* const bin = anr.common().aecOut + 2 * 32;
        return 20 * std::log10(std::hypot(bin[0], bin[1])) - 6.02 * anr.common().aecOutExp;
    };
    const double whole_db = peak_db(0, 0);
    EXPECT_NEAR(peak_db(0, 2), whole_db, 0.3);
    EXPECT_NEAR(peak_db(0, 3), whole_db - 18, 0.3) << "that much is echo";
    EXPECT_NEAR(peak_db(1, 2), whole_db - 12, 0.3) << "without a far end";
}

TEST(Anr, AHeadsetsWindDeepensItsBands)
{
    TestAnr anr(TestAnr::kUp, TestAnr::plain_tuning(), kRateIndex16k, kVoiceHeadset);
    anr.run(noise(kRate, 1, 1, -60));
    const auto gain_at_500_hz = [&] {
        anr.run(tone(kRate, 0.04, 500, -40));
        return gains_of(anr)[16];
    };
    EXPECT_GT(gain_at_500_hz(), 25000);
    anr.common().windActive = 1;
    // The first 32 bins include bin 16, where the 500 Hz tone lies.
    std::fill_n(anr.common().windMag, 32, 100'000'000);
    // 8231 / 32768 is 0.251, or 12 dB down.
    EXPECT_EQ(gain_at_500_hz(), 8231) << "the least gain in weak noise";
    EXPECT_NEAR(anr.common().windBandMag[16], 1e8, 1e5);
}

}  // namespace
