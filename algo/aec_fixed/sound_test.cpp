// What the canceller does to calls.
#include <gtest/gtest.h>

#include "algo/aec_fixed/test_canceller.h"
#include "algo/common/test_modules.h"
#include "algo/common/test_tools.h"

namespace {

using namespace signals;

// Has to agree with kRateIndex16k, the default of TestAec, as the tests below build their signals
// with it.
constexpr int kRate = 16000;

TEST(FixedAecSound, TakesTheEchoOutAndKeepsTheTalkerOnEveryDeviceAtEveryRate)
{
    for (const int16_t device : {kVoiceHandset, kVoiceHandsFree, kVoiceHeadset}) {
        for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k, kRateIndex32k}) {
            SCOPED_TRACE(testing::Message() << "device " << device << ", rate " << rate_index);
            TestAec aec(TestAec::plain_tuning(), device, rate_index);
            const int rate = aec.rate();
            const TestCall call(rate);
            const Signal out = aec.run(call.mic, call.far_end);
            // The far end talks alone until 3.7 s; the first 1.5 s are left out to give the
            // filters time to settle. The next two checks take the near end alone, then both at
            // once, where far less is asked.
            EXPECT_GT(drop_db(call.mic, out, rate, 1.5, 3.7), 45);
            // The bin at half the rate is lost, and at 8 kHz that holds some of each hiss.
            EXPECT_GT(talker_over_rest_db(call.near_end, out, rate, 4.3, TestCall::kBothFrom), rate == 8000 ? 25 : 40);
            EXPECT_GT(talker_over_rest_db(call.near_end, out, rate, TestCall::kBothFrom, 7.9), 12);
        }
    }
}

TEST(FixedAecSound, At32kHzTheUpperBandGoesWithTheTopOfTheLower)
{
    TestAec aec(TestAec::plain_tuning(), kVoiceHandset, kRateIndex32k);
    // The far end is silent for 0.5 s, so the same whistle is heard first without and then with
    // echo in the lower band. At 12 kHz it lies wholly in the upper band.
    const Signal far_end = followed_by(silence(32000, 0.5), noise(32000, 1, 1, -20));
    const Signal whistle = tone(32000, 1.5, 12000, -40);
    std::vector<int> muted;
    aec.after_frame = [&] { muted.push_back(aec.common().aecWord); };
    const Signal out = aec.run(mix(scaled(far_end, -10), whistle), far_end);
    EXPECT_GT(talker_over_rest_db(whistle, out, 32000, 0.2, 0.45), 40);
    // The whistle came in at -40, so it must have lost at least 30 dB along with the echo.
    EXPECT_LT(level_db(out, 32000, 1, 1.4), -70);
    // Frames last 10 ms: frame 40 lies in the far end's silence, frame 140 in its noise.
    EXPECT_EQ(muted[40], 0);
    EXPECT_EQ(muted[140], 1);
}

TEST(FixedAecSound, ASecondReferenceTakesOutASecondLoudspeaker)
{
    const Signal left = speech(kRate, 4, 2, -20);
    const Signal right = speech(kRate, 4, 7, -26);
    const Signal mic = mix(heard_in({1, 4, 0.03, -6}, left, kRate), heard_in({2, 7, 0.03, -6}, right, kRate));
    // Gives the removal from 2 s on. With swap at 1 the references are handed over in the wrong
    // order and refSwap has to put them right.
    const auto removed_db = [&](bool dual, int16_t swap) {
        AudioAecTuning tuning = TestAec::plain_tuning();
        tuning.refSwap = swap;
        TestAec aec(tuning, kVoiceHandsFree, kRateIndex16k, dual);
        return drop_db(mic, swap == 1 ? aec.run(mic, right, left) : aec.run(mic, left, right), kRate, 2, 3.9);
    };
    const double with_both_db = removed_db(true, 0);
    EXPECT_GT(with_both_db, 40);
    // The right echo is 6 dB weaker than the left, so removing the left one alone lowers the sum
    // by only about 7 dB.
    EXPECT_LT(removed_db(false, 0), 15);
    // Exact equality is meant: after the swap the canceller works on the same numbers, so not even
    // rounding may differ.
    EXPECT_EQ(removed_db(true, 1), with_both_db);
}

TEST(FixedAecSound, RecoversWithinTwoSecondsFromWhateverCameBefore)
{
    constexpr double kBefore = 4;
    const Signal talk = speech(kRate, kBefore, 4, -20);
    const Signal loud = noise(kRate, kBefore, 1, 20);
    const Signal constant(samples_in(kBefore, kRate), -32768);
    const Signal stopping = followed_by(speech(kRate, 1, 4, -20), silence(kRate, kBefore - 1));
    // Each past is played to the same canceller just before the call, so its filters, floors and
    // levels carry over. The last one teaches a path with 21 ms of delay, where the call has 4 ms.
    const struct {
        const char* name;
        Signal far_end, mic;
    } pasts[] = {{"digital silence", silence(kRate, kBefore), silence(kRate, kBefore)},
                 {"full scale", loud, delayed(loud, 50)},
                 {"a constant", constant, constant},
                 {"a far end that stopped", stopping, mix(scaled(stopping, -12), speech(kRate, kBefore, 9, -26))},
                 {"another echo path", talk, heard_in({7, 21, 0.04, -20}, talk, kRate)}};
    const TestCall call(kRate);
    for (const int16_t device : {kVoiceHandset, kVoiceHandsFree}) {
        for (const auto& past : pasts) {
            SCOPED_TRACE(testing::Message() << past.name << ", device " << device);
            TestAec aec(TestAec::plain_tuning(), device);
            aec.run(past.mic, past.far_end);
            // Only the first 6 s of the microphone are run, which ends the test before both talk
            // at once. The check of the echo starts at 2 s, the time allowed for recovery.
            const Signal out = aec.run({call.mic.begin(), call.mic.begin() + 6 * kRate}, call.far_end);
            EXPECT_GT(drop_db(call.mic, out, kRate, 2, 3.7), 40);
            EXPECT_GT(talker_over_rest_db(call.near_end, out, kRate, 4.3, 5.9), 40);
        }
    }
}

// A comb of tones, 200 ms on and 180 ms off; then the far end begins.
TEST(FixedAecSound, StandsBackForFourSecondsAfterTheTestTone)
{
    // Only the comb of 15 lines must be taken for the test tone; one with more lines and one with
    // fewer must leave no open frames. 405 frames are 4.05 s.
    for (const auto& [lines, open_frames] : {std::pair(15, 405), {22, 0}, {13, 0}}) {
        Signal comb = silence(kRate, 4.5);
        for (int line = 1; line <= lines; ++line) {
            comb = mix(comb, tone(kRate, 4.5, 156.25 * line, -36));
        }
        for (size_t i = 0; i < comb.size(); ++i) {
            // Blocks of 160 samples are 10 ms: 20 blocks at full level, then 18 at a tenth, which
            // is 20 dB down and not silence.
            comb[i] *= i / 160 % 38 < 20 ? 1.0f : 0.1f;
        }
        AudioAecTuning tuning = TestAec::plain_tuning();
        tuning.dtdMicLevel = 4 * 57;
        TestAec aec(tuning);
        aec.run(comb, {});

        int open = 0;
        // Set only after the comb has run, so its frames aren't counted. A frame is open when the
        // average gain is above 32700, close to 1 in Q15.
        aec.after_frame = [&] { open += aec.common().aecState == 1 && aec->post.postGainAvg > 32700 ? 1 : 0; };
        const Signal far_end = followed_by(silence(kRate, 0.1), noise(kRate, 1, 1, -20));
        aec.run(mix(noise(kRate, 4.5, 2, -20), scaled(far_end, -12)), far_end);
        EXPECT_EQ(open, open_frames) << lines;
        EXPECT_EQ(aec->post.dtWindowOn, 0);
    }
}

// A checksum changes only with the sound: when that is meant, take the new one.
TEST(FixedAecSound, GivesTheSameBitsEverywhere)
{
    AudioAecTuning tuning = TestAec::plain_tuning();
    // Switches on settings that plain_tuning leaves at zero, so that the checksum covers them too.
    tuning.hnlmFlagA = tuning.nlmsRefilter = 1;
    std::ranges::fill(tuning.hnlmUpExp, 12);
    const TestCall call(kRate);
    Crc32 crc;
    for (const int16_t device : {kVoiceHandset, kVoiceHandsFree}) {
        // Both devices feed one checksum, so their order matters. The loop keeps the returned
        // signal alive, though the TestAec that made it is gone.
        for (const float sample : TestAec(tuning, device, kRateIndex16k, true).run(call.mic, call.far_end, call.echo)) {
            crc.add(sample);
        }
    }
    EXPECT_EQ(crc.value(), 114201579u);
}

}  // namespace
