// What TMNR does to a talker and to noise.
#include <gtest/gtest.h>

#include "algo/common/test_modules.h"
#include "algo/common/test_tools.h"
#include "algo/nr_fixed/two_mic/test_tmnr.h"

namespace {

using namespace signals;
using fixed_frame::Samples;

constexpr int kRate = 16000;
constexpr uint16_t kAllButComplement = 0x7FFF;

// Unrelated at the two microphones.
TwoMics room_noise(int rate, double seconds, double level_dbfs, double memory = 0.5)
{
    return {noise(rate, seconds, 1, level_dbfs, memory), noise(rate, seconds, 2, level_dbfs, memory)};
}

// Talks from 1.5 to 4.5 s of 6.
Signal talk(int rate, double level_dbfs = -26)
{
    return followed_by(followed_by(silence(rate, 1.5), speech(rate, 3, 1, level_dbfs)), silence(rate, 1.5));
}

// All that is in `out` beside the talker, dB below the talker, once the filters have learnt.
template <typename Out>
double snr_db(const Out& out, const Signal& talker, int rate)
{
    return talker_over_rest_db(talker, out, rate, 2.5, 4.5);
}

double pause_gain_db(const Samples& out, const Signal& in, int rate)
{
    // The talker stops at 4.5 s, so the gains have had 0.7 s to settle. The drop is turned into a
    // gain: -15 means 15 dB quieter.
    return -drop_db(in, out, rate, 5.2, 5.9);
}

TEST(TmnrSound, TakesNoiseDownToTheFloorAndKeepsTheTalkerAtEveryRateAndLevel)
{
    const struct {
        int16_t rateIndex;
        double talkerDbfs;
    } cases[] = {{kRateIndex8k, -26}, {kRateIndex16k, -45}, {kRateIndex16k, -18}, {kRateIndex32k, -26}};
    // The noise lies 12 dB below the talker in each case, so the result should not depend on the
    // level. In the pause the gain ends at the plain tuning's floor of -15 dB.
    for (const auto& c : cases) {
        TestTmnr tmnr(TestTmnr::plain_tuning(), c.rateIndex);
        const int rate = tmnr.rate();
        SCOPED_TRACE(testing::Message() << rate << " " << c.talkerDbfs);
        const Signal talker = talk(rate, c.talkerDbfs);
        const TwoMics in = from_the_mouth(talker, rate) + room_noise(rate, 6, c.talkerDbfs - 12);
        const Samples out = tmnr.run(in);
        EXPECT_NEAR(pause_gain_db(out, in.main, rate), -15, 1.5);
        EXPECT_NEAR(level_db(out, rate, 2.5, 4.5), level_db(talker, rate, 2.5, 4.5), 1.5);
        EXPECT_GT(snr_db(out, talker, rate), snr_db(in.main, talker, rate) + 1);
    }
}

TEST(TmnrSound, TakesAnotherVoiceThatBothMicrophonesHearAlike)
{
    TmnrTuning tuning = TestTmnr::plain_tuning();
    tuning.beamLowerStep = 12;
    TestTmnr tmnr(tuning);
    const Signal talker = talk(kRate);
    const Signal other = speech(kRate, 6, 7, -32);
    // The other voice reaches the main microphone 3 samples late, at a sine of -3 * 344 / 16000 /
    // 0.14 = -0.46, below the beam's lower end of 0.2. It is equally loud at both, so the level
    // difference gives no hint.
    const TwoMics in = from_the_mouth(talker, kRate) + TwoMics{delayed(other, 3), other} + room_noise(kRate, 6, -65);
    const Samples out = tmnr.run(in);
    EXPECT_LT(pause_gain_db(out, in.main, kRate), -15);
    EXPECT_GT(snr_db(out, talker, kRate), snr_db(in.main, talker, kRate) + 3);
}

TEST(TmnrSound, TheSceneRulesAndAThirdMicrophoneKeepTheTalkerToo)
{
    const Signal talker = talk(kRate);
    TwoMics in = from_the_mouth(talker, kRate) + room_noise(kRate, 6, -40);
    in.second = scaled(in.second, -1);
    // Each class gets a fresh instance, so nothing learnt in one carries over. Class 1 alone has
    // to report that it goes by the level.
    for (const uint8_t scene : {kTmnrClass0, kTmnrClass1, kTmnrClass2}) {
        TestTmnr tmnr(TestTmnr::plain_tuning(kAllButComplement), kRateIndex16k, 3);
        tmnr.common().dnnClass = scene;
        const Samples out = tmnr.run(in, mix(scaled(talker, -2), noise(kRate, 6, 3, -43, 0.5)));
        EXPECT_EQ(tmnr_goes_by_level(tmnr.state()), scene == kTmnrClass1);
        EXPECT_LT(pause_gain_db(out, in.main, kRate), -10) << int{scene};
        EXPECT_GT(snr_db(out, talker, kRate), 12) << int{scene};
    }
}

TEST(TmnrSound, WithAFaultyOrDeadSecondMicrophoneItWorksOnOne)
{
    const Signal talker = talk(kRate);
    const Signal in = mix(talker, noise(kRate, 6, 1, -42, 0.5));
    // Once the second microphone is flagged as blocked and 6 dB too loud; once it is silent with
    // no flag, so that TMNR has to find out by itself.
    for (const bool known_faulty : {true, false}) {
        TestTmnr tmnr;
        tmnr.before_frame = [&] { tmnr.common().micBlockedA[1] = known_faulty; };
        const Samples out = tmnr.run({in, known_faulty ? scaled(in, 6) : Signal{}});
        EXPECT_LT(pause_gain_db(out, in, kRate), -10) << known_faulty;
        EXPECT_GT(snr_db(out, talker, kRate), 15) << known_faulty;
        // The slow estimate doubled, as TMNR_Bias gives it with a covered second microphone: the
        // reference had no part in this bin.
        EXPECT_EQ(tmnr.state().perBin.noise[40], 2 * tmnr.state().perBin.slowNoise[40]);
    }
}

TEST(TmnrSound, ATalkerInAQuietRoomAndDoubleTalkPassUnchanged)
{
    TmnrTuning tuning = TestTmnr::plain_tuning();
    tuning.quietLevelStep = 15;
    tuning.bypassHoldFrames = 40;
    const TwoMics talker = from_the_mouth(talk(kRate), kRate);
    for (const double noise_dbfs : {-75, -55}) {
        TestTmnr tmnr(tuning);
        const double bypassed = tmnr.share_of_frames(talker + room_noise(kRate, 6, noise_dbfs, 0),
                                                     [&] { return tmnr.common().nrClass == 2; });
        // 3 s of talk and 40 held frames make 3.4 of 6 s, or 0.57. At -55 dBFS the room is too
        // loud for the bypass.
        EXPECT_NEAR(bypassed, noise_dbfs == -75 ? 0.55 : 0, 0.07);
    }

    // Four frames of it start the hold.
    for (const int frames_of_echo_state : {3, 4}) {
        TestTmnr tmnr(tuning, kRateIndex32k);
        const TwoMics in = room_noise(32000, 2, -40, 0);
        // Divided by 3 the count is 24 in frames 72 to 74, divided by 4 in frames 96 to 99. The
        // hold of 40 frames then lasts to about 1.4 s and covers the stretch measured below, where
        // the noise passes at -40 instead of -55 dBFS.
        tmnr.before_frame = [&] { tmnr.common().aecState = tmnr.state().frames / frames_of_echo_state == 24; };
        const Samples out = tmnr.run(in);
        EXPECT_NEAR(level_db(out, 32000, 1.05, 1.35), frames_of_echo_state == 4 ? -40 : -55,
                    frames_of_echo_state == 4 ? 0.4 : 4);
    }
}

TEST(TmnrSound, TheComplementIsWhatTheGainsRemove)
{
    const TwoMics in = {mix(talk(kRate), noise(kRate, 6, 1, -42)), {}};
    const Samples kept = TestTmnr(TestTmnr::plain_tuning(0)).run(in);
    const Samples removed = TestTmnr(TestTmnr::plain_tuning(kTmnrComplement)).run(in);
    // With the input as the talker, this measures how far the sum of both outputs is from it.
    EXPECT_GT(snr_db(mix({kept.begin(), kept.end()}, {removed.begin(), removed.end()}), in.main, kRate), 35);
}

TEST(TmnrSound, At32KhzTheUpperBandLosesItsNoiseAndKeepsAHiss)
{
    constexpr int kHighRate = 32000;
    Signal hiss = noise(kHighRate, 0.15, 5, -30);
    const Signal talker = followed_by(followed_by(silence(kHighRate, 2), hiss), silence(kHighRate, 0.2));
    TestTmnr tmnr(TestTmnr::plain_tuning(), kRateIndex32k);
    std::vector<double> gains_db;
    tmnr.after_frame = [&] {
        const auto energy = [](const int32_t* spectrum) {
            return static_cast<double>(fix::energy2_64(spectrum + kHighBandFirstWord + 64, 400));
        };
        gains_db.push_back(10 * std::log10(energy(tmnr.common().nrOut) / energy(tmnr.common().mic[0].spectrum)));
    };
    tmnr.run(from_the_mouth(talker, kHighRate) + room_noise(kHighRate, 2.35, -55, 0));
    // Frame 190 lies in the noise alone, frame 210 in the hiss, which lasts from 2.0 to 2.15 s.
    EXPECT_NEAR(gains_db[190], -18, 4);
    EXPECT_GT(gains_db[210], -4);
}

TEST(TmnrSound, NothingThatCameBeforeStopsIt)
{
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex32k}) {
        const int rate = fixed_frame::geometry(rate_index).rateHz;
        const Signal loud = noise(rate, 1, 1, 10);
        const Signal words = speech(rate, 1, 2, -20);
        // A dead second microphone, noise far above full scale, a constant at the lower limit
        // beside a tone that is too loud, one voice alike at both, and a second microphone that is
        // loud while the first is silent.
        const TwoMics hardships[] = {{silence(rate, 1), {}},
                                     {loud, noise(rate, 1, 2, 10)},
                                     {Signal(rate, -32768), tone(rate, 1, 1000, 20)},
                                     {words, words},
                                     {silence(rate, 1), loud}};
        const Signal talker = talk(rate);
        const TwoMics in = from_the_mouth(talker, rate) + room_noise(rate, 6, -42);
        for (const TwoMics& hardship : hardships) {
            SCOPED_TRACE(testing::Message() << rate << " " << &hardship - hardships);
            TestTmnr tmnr(TestTmnr::plain_tuning(kAllButComplement), rate_index);
            tmnr.run(hardship);
            // Lets the frame counter reach the int32 limit ten frames into the next run, which
            // goes on with the state the hardship left.
            tmnr.state().frames = fix::kMax32 - 10;
            const Samples out = tmnr.run(in);
            EXPECT_LT(pause_gain_db(out, in.main, rate), -10);
            EXPECT_NEAR(level_db(out, rate, 2.5, 4.5), level_db(talker, rate, 2.5, 4.5), 3);
        }
    }
}

// A checksum changes only with the sound: when that is meant, take the new one.
TEST(TmnrSound, GivesTheSameBitsEverywhere)
{
    Crc32 crc;
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
        TestTmnr tmnr(TestTmnr::plain_tuning(kAllButComplement), rate_index);
        const int rate = tmnr.rate();
        // 2 s are 200 frames, so the class goes through 0, 1 and 2, changing at frames 70 and 140.
        tmnr.before_frame = [&] { tmnr.common().dnnClass = static_cast<uint8_t>(tmnr.state().frames / 70); };
        for (const int16_t sample :
             tmnr.run(from_the_mouth(speech(rate, 2, 1, -24), rate) + room_noise(rate, 2, -40))) {
            crc.add(int32_t{sample});
        }
    }
    // One sum runs over all three rates, so a mismatch doesn't tell which rate changed.
    EXPECT_EQ(crc.value(), 3260141145u);
}

}  // namespace
