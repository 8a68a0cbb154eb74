// Calls on the handset, through the module operations and the fixed-point chain.
#include <gtest/gtest.h>

#include "algo/chain_fixed/test_chain.h"
#include "algo/common/test_tools.h"
#include "phone/test_phone_call.h"
#include "phone/test_scene.h"

namespace {

using signals::Signal;

// A call that is already dialled when the constructor returns, so a test goes straight to `send`
// and `receive`. `params` takes the place of the set under id 1 at 16000 Hz and under id 19 at any
// other rate, so only 16000 and 48000 fit.
struct HandsetCall : example_phone::Call {
    HandsetCall(const AudioVoiceParams& params, uint32_t rate)
    {
        // This has to come before `dial`, which writes the sets to the phone's file.
        replace(rate == 16000 ? 1 : 19, params);
        EXPECT_TRUE(dial(kDeviceHandset, rate));
    }
};

// How far `played` is from `input` after the fade-in, dB re full scale.
double error_db(Signal played, const Signal& input, int rate, double delay_ms)
{
    // The known delay is taken out first, or it would count as error: 21 ms at 16000 Hz is 336
    // samples. `played` is a copy, so the difference can overwrite it.
    const Signal late = signals::delayed(input, signals::samples_in(delay_ms / 1000, rate));
    std::ranges::transform(played, late, played.begin(), std::minus());
    // The first 0.3 s is left out, because the fade-in would count as error there.
    return signals::level_db(played, rate, 0.3, 10);
}

// 0.2 s at 16000 Hz is exactly ten buffers of 320 samples, so `send` and `receive` cut nothing off
// and the vectors can be equal. The second microphone gets noise from another seed: a trace of it
// in what is sent would break the equality.
TEST(Handset, WithEveryModuleOffChangesNoBit)
{
    HandsetCall call(ready_voice_params(), 16000);
    const Signal sound = signals::noise(16000, 0.2, 1, -15);
    EXPECT_EQ(signals::to_int16(call.send({sound, signals::noise(16000, 0.2, 2, -15)})), signals::to_int16(sound));
    EXPECT_EQ(signals::to_int16(call.receive(sound)), signals::to_int16(sound));
}

TEST(Handset, WithNeutralModulesOnlyFadesInAndDelays)
{
    // The delay that 48 kHz adds in each direction: alone in the last case, on top of the modules'
    // own in the second, where the uplink comes to 26.75 ms.
    constexpr double kConvertersMs = 5.75;
    const struct {
        int rate;
        bool processed;
        double up_ms, down_ms;
    } cases[] = {{16000, true, 21, 12},
                 {48000, true, 21 + kConvertersMs, 12 + kConvertersMs},
                 {48000, false, kConvertersMs, kConvertersMs}};
    for (const auto& c : cases) {
        HandsetCall call(c.processed ? ready_voice_params(kVoiceUpEq, kVoiceDnEq) : ready_voice_params(), c.rate);
        // Together the tones have -19 dB: powers of 0.01 and 0.0025 add up to 0.0125.
        const Signal sound = signals::mix(signals::tone(c.rate, 0.6, 333, -20), signals::tone(c.rate, 0.6, 6100, -26));
        const Signal sent = call.send({sound});
        EXPECT_LT(error_db(sent, sound, c.rate, c.up_ms), -80) << c.rate;
        EXPECT_LT(error_db(call.receive(sound), sound, c.rate, c.down_ms), -64) << c.rate;
        // About 0.1 s into the call the fade-in is half way: half the amplitude is 6 dB less,
        // hence -25 instead of -19. Without modules there is no fade.
        EXPECT_NEAR(signals::level_db(sent, c.rate, 0.1, 0.12), c.processed ? -25 : -19, 1);
    }
}

// The mode goes to the direction that was created last.
TEST(Handset, ANewMusicModeFadesOneDirectionOnly)
{
    HandsetCall call(ready_voice_params(kVoiceUpEq, kVoiceDnEq), 48000);
    const Signal tone = signals::tone(48000, 0.6, 1000, -20);
    // These two rounds get the fade-in at the start of the call over with, so the dip measured
    // below comes from the mode alone.
    call.send({tone});
    call.receive(tone);
    // The mode is handed in through the uplink, yet the downlink is what fades, since `dial`
    // creates that one last.
    call.tx.setParameter(call.uplink, "VOIP_MD_MODE=LOW");
    EXPECT_NEAR(signals::level_db(call.send({tone})), -20, 0.1);
    const Signal played = call.receive(tone);
    // The fade goes down through half the amplitude at 0.1 s to silence at 0.2 s, and back through
    // half at 0.3 s to the full level by 0.42 s.
    EXPECT_NEAR(signals::level_db(played, 48000, 0.09, 0.11), -26, 1);
    EXPECT_LT(signals::level_db(played, 48000, 0.195, 0.205), -80);
    EXPECT_NEAR(signals::level_db(played, 48000, 0.29, 0.31), -26, 1.5);
    EXPECT_NEAR(signals::level_db(played, 48000, 0.42, 0.6), -20, 0.1);
}

TEST(Handset, WithAFaultyMainMicrophoneSendsTheOther)
{
    // The set for the faulty microphone stands under the ordinary handset id here, so it is in
    // force from the start. With the first microphone silent, a level near -26 dB can only come
    // from the second.
    HandsetCall call(example_phone::handset_with_faulty_microphone(16000), 16000);
    EXPECT_NEAR(signals::level_db(call.send({signals::silence(16000, 2), signals::speech(16000, 2, 1, -26)})), -26, 10);
}

TEST(Handset, TakesTheFarEndsNoiseButNotItsRingingTone)
{
    constexpr int kRate = 16000;
    forget_earlier_calls();
    AudioVoiceParams set = example_phone::handset(kRate);
    // The mask clears the other downlink modules and switches nothing on, so the levels below show
    // this module's work.
    set.enables.down &= kVoiceDnAnr;
    HandsetCall call(set, kRate);
    const Signal ringing = signals::followed_by(signals::silence(kRate, 2), signals::tone(kRate, 3, 425, -20));
    const Signal played = call.receive(signals::mix(ringing, signals::noise(kRate, 5, 1, -45, 0.5)));
    // Until 2 s there is only noise at -45 dB, which has to drop by more than 10 dB. The ringing
    // tone is just as steady, but must still have its level after two seconds.
    EXPECT_LT(signals::level_db(played, kRate, 1, 2), -45 - 10);
    EXPECT_NEAR(signals::level_db(played, kRate, 4, 5), -20, 1);
}

TEST(Handset, KeepsTheBackgroundWhileTheFarEndTalks)
{
    constexpr int kRate = 16000;
    const Signal far_end = signals::followed_by(signals::silence(kRate, 4), signals::speech(kRate, 3, 2, -20));
    // The seed shapes both the room and the noise, so the two microphones differ. The echo arrives
    // at about -35 dB, well above the noise at -52.
    const auto microphone = [&](uint32_t seed) {
        return signals::mix(
            signals::heard_in({.seed = seed, .delay_ms = 2, .rt60_s = 0.03, .gain_db = -15}, far_end, kRate),
            signals::noise(kRate, 7, seed, -52, 0.5));
    };
    forget_earlier_calls();
    HandsetCall call(example_phone::handset(kRate), kRate);
    const Signal sent = call.send({microphone(1), microphone(2)}, {far_end});
    const double background_db = signals::level_db(sent, kRate, 3, 4);
    // Eight windows of 0.25 s, starting one second after the far end does. Echo that gets through
    // would lift a window above the background, and too much suppression would leave a hole; both
    // break the 3 dB limit.
    for (double from_s = 5; from_s < 7; from_s += 0.25) {
        EXPECT_NEAR(signals::level_db(sent, kRate, from_s, from_s + 0.25), background_db, 3) << from_s;
    }
}

// The same words twice: first alone, then while the far end talks.
TEST(Handset, KeepsASoftTalkerWhoInterrupts)
{
    constexpr int kRate = 16000;
    constexpr double kSeconds = 4;
    constexpr double kFrame = 0.02;
    const Signal words = signals::speech(kRate, kSeconds, 2, -45);
    const Signal near_end = signals::followed_by(words, words);
    const Signal far_end =
        signals::followed_by(signals::silence(kRate, kSeconds), signals::speech(kRate, kSeconds, 1, -22));
    // The echo comes in at about -55 dB, 10 dB below the words. The second microphone hears the
    // talker 12 dB softer than the first.
    const auto microphone = [&](uint32_t seed, double talker_db) {
        return signals::mix(signals::scaled(near_end, talker_db),
                            signals::heard_in({.seed = seed, .gain_db = -33}, far_end, kRate));
    };
    forget_earlier_calls();
    HandsetCall call(example_phone::handset(kRate), kRate);
    const Signal sent = call.send({microphone(1, 0), microphone(2, -12)}, {far_end});
    int loud = 0;
    int lost = 0;
    for (double from_s = 1; from_s + kFrame < kSeconds; from_s += kFrame) {
        const double alone_db = signals::level_db(sent, kRate, from_s, from_s + kFrame);
        // The same piece of the words, four seconds later: 1.50 to 1.52 s is compared with 5.50 to
        // 5.52 s.
        const double both_db = signals::level_db(sent, kRate, from_s + kSeconds, from_s + kSeconds + kFrame);
        loud += alone_db > -35;
        // A loud frame is lost when the far end costs it more than 12 dB: from -30 dB, -43 is lost
        // and -41 is not.
        lost += alone_db > -35 && both_db < alone_db - 12;
    }
    // Too few loud frames would make the share of lost ones meaningless. The division is a
    // whole-number one: of 51 loud frames, at most 9 may be lost.
    EXPECT_GT(loud, 50);
    EXPECT_LT(lost, loud / 5);
}

// It drops out while the near end talks; a round later the second microphone has handed back.
TEST(Handset, ForgetsADropoutOfTheMainMicrophone)
{
    using example_phone::Scene;
    constexpr int kRate = 16000;
    const Scene scene(example_phone::kDevices[0], kRate);
    std::vector<Signal> dropout = scene.microphones;
    // Silences the first microphone from 6.5 to 9 s, in a copy, as later rounds need the scene's
    // own signals. The recording must last at least 9 s, or the fill would run past its end.
    std::fill_n(dropout[0].begin() + static_cast<int>(6.5 * kRate), static_cast<int>(2.5 * kRate), 0.0f);
    forget_earlier_calls();
    HandsetCall call(example_phone::handset(kRate), kRate);
    EXPECT_NEAR(signals::level_db(call.send(dropout, {scene.far_end}), kRate, 8.5, 9), -26, 6);
    // This round only gives the call time to recover, so its result is dropped. The next round of
    // the same call is the one measured.
    call.send(scene.microphones, {scene.far_end});
    EXPECT_GT(scene.reduction_db(call.send(scene.microphones, {scene.far_end}), Scene::kEcho), 25);
}

// A checksum changes only with the sound: when that is meant, take the new one.
TEST(Handset, AWholeCallGivesTheSameBitsEverywhere)
{
    constexpr int kRate = 16000;
    // The far end talks, then both, then the near end.
    const Signal far_end = signals::followed_by(signals::speech(kRate, 3, 2, -20), signals::silence(kRate, 2));
    const Signal near_end = signals::followed_by(signals::silence(kRate, 2), signals::speech(kRate, 3, 1, -26));
    const auto microphone = [&](uint32_t seed, double talker_db) {
        const Signal echo =
            signals::heard_in({.seed = seed, .delay_ms = 2, .rt60_s = 0.03, .gain_db = -15}, far_end, kRate);
        return signals::mix(signals::mix(signals::scaled(near_end, talker_db), echo),
                            signals::noise(kRate, 5, seed, -52, 0.9));
    };
    // Works on the 16-bit samples, so a difference of one step in a single sample shows.
    const auto checksum = [](const Signal& signal) {
        Crc32 crc;
        for (const int16_t sample : signals::to_int16(signal)) {
            crc.add(int32_t{sample});
        }
        return crc.value();
    };
    forget_earlier_calls();
    HandsetCall call(example_phone::handset(kRate), kRate);
    const Signal played = call.receive(signals::mix(far_end, signals::noise(kRate, 5, 3, -60)));
    const Signal sent = call.send({microphone(1, 0), microphone(2, -12)}, {far_end});
    // The levels are rough bounds beside the exact sums: they still tell whether the call sounds
    // right when a sum has changed. The uplink is measured from 3.2 s, when the far end is silent.
    EXPECT_NEAR(signals::level_db(played, kRate, 1, 3), -20, 8);
    EXPECT_NEAR(signals::level_db(sent, kRate, 3.2, 5), -26, 8);
    EXPECT_EQ(checksum(played), 1929315013u);
    EXPECT_EQ(checksum(sent), 1007942003u);
}

}  // namespace
