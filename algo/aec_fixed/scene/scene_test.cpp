// The measures and judgements of the scene: worked values, and their verdicts over a call.
#include <gtest/gtest.h>

#include "algo/aec_fixed/test_decisions.h"

namespace {

using namespace aec_fixed;
using namespace signals;

constexpr int kRate = 16000;

TEST(FixedAecScene, Levels)
{
    // Levels are decibels in Q8, 256 steps to the dB. A constant 1000 is 20 * log10(1000) = 60 dB,
    // or 15360, and -100 is 40 dB, or 10240, since squaring drops the sign. The expected values
    // lie 7 and 5 steps above these exact figures.
    EXPECT_NEAR(AecGetFrameDb(std::vector<int16_t>(160, 1000).data(), 160), 15367, 2);
    EXPECT_NEAR(AecGetFrameDb(std::vector<int16_t>(160, -100).data(), 160), 10245, 2);
    // Gains in Q21: 1 << 21 is 1, and 1 << 19 is a quarter, two halvings of 1542 steps (6.02 dB)
    // each. The last gain is zero, which has no logarithm; it has to come out as 21 halvings, the
    // level of the smallest nonzero gain.
    const int32_t gains_q21[] = {1 << 21, 1 << 19, 3 << 19, 0};
    EXPECT_NEAR(AecNumMean2Db(gains_q21, 21, 0, 2), (0 - 2 * 1542 - 1542 + 451) / 3, 1);
    EXPECT_EQ(AecNumMean2Db(gains_q21, 21, 3, 3), -21 * 1542);
}

TEST(FixedAecScene, ASteadyLevelIsActiveOnlyUntilTheFloorHasFoundIt)
{
    TestAec aec;
    // At a constant 40 dB (10240) the floor halves its gap to the level in each frame: 5120, 2560,
    // 1280, 640 are left. The peak leaves 30 % of its own: 3072, 922, 277, 83. The first frame, 20
    // dB over the floor, is active; the second, 10 dB over it, no longer is.
    const int16_t expected[][3] = {{1, 5120, 7168}, {0, 7680, 9318}, {0, 8960, 9963}, {0, 9600, 10157}};
    for (const auto [active, floor_db, peak_db] : expected) {
        ++aec->frameCount;
        // Both records get the same level and must show the same numbers. State shared between
        // them would advance twice per frame and miss the table.
        for (AecVadRecord* const record : {&aec->stats.farDetector, &aec->stats.nearDetector}) {
            EXPECT_EQ(AecVad2(aec.state(), record, 10240), active);
            EXPECT_EQ(record->floorDb, floor_db);
            EXPECT_EQ(record->peakDb, peak_db);
        }
    }
}

// Rounded down, a negative cross spectrum would stay behind and read as full coherence.
TEST(FixedAecScene, CoherenceEndsAtZeroInSilence)
{
    TestAec aec;
    // The 4 s of silence are 400 frames of 160 samples. An average that keeps 0.9 per frame has
    // then shrunk to about 5e-19 of itself, so whatever is still left in it comes from rounding.
    const Signal far_end = followed_by(noise(kRate, 0.3, 1, -40), silence(kRate, 4));
    // The microphone hears the far end 37 samples late and nothing else, so the coherences have
    // something to lose before the silence.
    aec.run(delayed(far_end, 37), far_end);
    EXPECT_EQ(aec->stats.cohFarMicMax, 0);
    EXPECT_EQ(aec->stats.cohErrMicMax, 0);
}

TEST(FixedAecScene, TheAdaptivePowersForgetFasterWhileTheFarEndChanges)
{
    constexpr int kTopBin = aec_fixed::kMaxBins - 1;
    constexpr int64_t kFarPower = 6000 * 6000;
    // The far end's power over its average, and what is then left of 2^15 in a silent bin.
    for (const auto& [ratio, kept_q15] :
         {std::pair(0.00001, 8192), {0.5, 16383}, {1.0, 24575}, {1.5, 16383}, {2.0, 8192}, {100.0, 8192}}) {
        TestAec aec;
        const int32_t silent[aec_fixed::kSpectrumWords] = {};
        int32_t far[aec_fixed::kSpectrumWords] = {};
        // Declared as int64_t and not as bytes, because the buffer is cast to a struct with 64-bit
        // members and must be aligned for them.
        int64_t work[aec_fixed::kWorkBytes / sizeof(int64_t)];
        int32_t error[aec_fixed::kSpectrumWords] = {};
        // A bin takes two words. With 6000 in the first and 0 in the second its power is 6000 *
        // 6000, which is kFarPower.
        far[2 * kTopBin] = 6000;
        aec->frame.far = far;
        aec->frame.mic = silent;
        aec->frame.error = error;
        // With a count of 1 the noise tracking takes its first-frame branch.
        aec->frameCount = 1;
        // The averages are reached through pointers, so a reference to const still lets the test
        // set them.
        const AecStatistics& s = aec->stats;
        // Both averages get the same value, so their mean is kFarPower / ratio, and the far end's
        // power over that mean is ratio again. For 0.5 the change is 16384 in Q15; half of it
        // comes off 24575 and leaves 16383. Near 0 and from 2.0 upwards the change is capped at
        // 32767, which leaves 8192.
        s.farPowAdapt[kTopBin] = s.echoPowAdapt[kTopBin] = std::llround(kFarPower / ratio);
        // This is 2^15, and the error is silent, so what one frame leaves of it is the keep factor
        // itself in Q15.
        s.errPowAdapt[kTopBin] = 32768;
        AecCoefficient2(aec.state(), work, silent);
        EXPECT_NEAR(static_cast<double>(s.errPowAdapt[kTopBin]), kept_q15, 1) << ratio;
    }
}

TEST(FixedAecScene, FindsThePitchOfAVoiceAndNoneInNoise)
{
    // The lag is counted in samples at the call's own rate: 200 pulses per second are 40 samples
    // apart at 8 kHz and 80 at 16 kHz.
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k}) {
        TestAec aec(TestAec::plain_tuning(), kVoiceHeadset, rate_index);
        const Signal hiss = noise(aec.rate(), 0.2, 1, -60);
        Signal pulses = hiss;
        for (size_t i = 0; i < pulses.size(); i += static_cast<size_t>(aec.rate() / 200)) {
            pulses[i] = 10000;
        }
        aec.run(pulses, {});
        EXPECT_EQ(aec->pitchLag, aec.rate() / 200);
        // The same instance goes on with the hiss alone, so the lag found in the pulses has to be
        // given up again.
        aec.run(hiss, {});
        EXPECT_EQ(aec->pitchLag, 0);
    }
}

TEST(FixedAecScene, TheZeroCrossingsAreThoseOfTheNewestFrame)
{
    TestAec aec;
    // Five silent frames, then one frame of tone. 2010 Hz crosses zero 4020 times a second, which
    // is about 0.25 per sample at 16 kHz. A rate taken over the silent frames as well would come
    // out far lower.
    aec.run(followed_by(silence(kRate, 0.05), tone(kRate, 0.01, 2010, -20)), {});
    EXPECT_NEAR(std::ldexp(aec->micZcr, -31), 0.25, 0.01);
}

TEST(FixedAecScene, TellsEchoAloneFromDoubleTalk)
{
    TestCall call(kRate);
    // Double talk all through its last 2 s.
    const Signal second_talker = followed_by(silence(kRate, TestCall::kBothFrom), speech(kRate, 2, 6, -23));
    // The talker goes into both signals: mic is what the canceller hears, near_end is the truth by
    // which its verdicts are sorted. Added to mic alone, the double talk would be booked as echo
    // alone.
    call.near_end = mix(call.near_end, second_talker);
    call.mic = mix(call.mic, second_talker);
    // The handset is judged by AecStds and the hands-free device by AecStd2, so both sets of rules
    // have to meet the same limits.
    for (const int16_t device : {kVoiceHandset, kVoiceHandsFree}) {
        TestAec aec(TestAec::plain_tuning(), device);
        // These are doubles, so a kind that got no frames divides 0 by 0. That gives NaN, which
        // fails the comparisons at the end; an empty kind can't pass for a good one.
        struct {
            double frames, single, near_talk;
        } alone{}, both{};
        aec.after_frame = [&] {
            const size_t at = static_cast<size_t>(aec->frameCount) * 160;
            // The first second is left out as time to settle, which also keeps at - 480 from
            // wrapping below zero. Frames without a loud far end are skipped, as they have little
            // echo to tell from a talker.
            if (at > kRate && far_end_is_loud(*aec.state())) {
                const double near_db = level_db(call.near_end, at - 480, at);
                auto& kind = near_db < -100 ? alone : both;
                // Before kNearFrom the near end's level doesn't matter. From then on a frame needs
                // a near end above -35 dB over its last 480 samples, 30 ms, so pauses and soft
                // word ends count for neither kind.
                if (at < TestCall::kNearFrom * kRate || near_db > -35) {
                    kind.frames += 1;
                    kind.single += aec->talk.singleTalk;
                    // Lingering near talk counts here just as double talk does.
                    kind.near_talk += aec->talk.echoScene != kAecNoNearTalk ? 1 : 0;
                }
            }
        };
        aec.run(call.mic, call.far_end);
        EXPECT_GT(alone.single / alone.frames, 0.9) << device;
        EXPECT_LT(alone.near_talk / alone.frames, 0.05) << device;
        EXPECT_LT(both.single / both.frames, 0.2) << device;
        EXPECT_GT(both.near_talk / both.frames, 0.5) << device;
    }
}

// Both ends may talk: the far end is loud, and nothing tells whose the loud error is.
void unclear_frame(AudioAecState& state)
{
    AecStatistics& s = state.stats;
    s.farDb = s.farSmoothDb = db_q8(70);
    // The error lies 30 dB over its floor and over the noise, well past the handset's margins of
    // 15 and 20 dB, so its level alone settles nothing.
    s.errDb = s.errLowDb = s.errLowAvgDb = s.errLowSmoothDb = db_q8(60);
    s.errLowFloorDb = s.noiseLowDb = db_q8(30);
    // This leaves the error 20 dB below the near talker's usual speech; at less than 10 dB it
    // would count as loud.
    s.nearSpeechDb = db_q8(80);
    s.nearLevelCount = 21;
    // Between the 5 dB that count as little removed and the 15 dB that count as much.
    s.micErrDiffDb = db_q8(8);
    // The maximum lies between the limits 0.3 and 0.5. The low band's 0.45 is too high for a
    // foreign signal (0.35) and too low for one that follows the far end (0.5 or 0.8).
    s.cohFarMicMax = q15(0.4);
    s.cohFarMicMin = q15(0.2);
    s.cohFarMicLow = q15(0.45);
    // The distances are left at 0, 20 dB under these envelopes, where less than 3 dB would mean
    // echo alone. 11 is the lowest count at which the envelopes are used, so a row with 10 shuts
    // them out.
    state.talk.farErrEnvDb = state.talk.echoErrEnvDb = db_q8(20);
    state.talk.envCount = 11;
    // The same values in both frames: nothing rises or falls unless a row changes it.
    state.previous.prevCohFarMicMax = s.cohFarMicMax;
    state.previous.prevCohFarMicMin = s.cohFarMicMin;
    state.previous.prevErrLowDb = s.errLowDb;
}

// The distances and the coherences were higher a frame ago.
void let_all_fall(AudioAecState& state)
{
    // A fall of 2 dB in both distances exceeds the 1 dB that is put up with. The maximum coherence
    // falls by 0.5 - 0.4 = 0.1, between the 1.2 * 0.08 = 0.096 and the 1.2 * 0.09 = 0.108
    // tolerated in two of the hands-free rows.
    state.previous.prevFarErrDiffDb = state.previous.prevEchoErrDiffDb = db_q8(2);
    state.previous.prevCohFarMicMax = state.previous.prevCohFarMicMin = q15(0.5);
}

// Runs the judging step by itself. Going through AecSrAutoBefor2 would measure first and overwrite
// the statistics that a row has set by hand.
const AecTalk& judge(AudioAecState& state)
{
    if (hands_free(state)) {
        AecStd2(&state);
    } else {
        AecStds(&state);
    }
    return state.talk;
}

TEST(FixedAecScene, Decisions)
{
    using State = AudioAecState;
    constexpr auto surely_echo = [](State& s) -> int64_t { return judge(s).singleTalkStrong; };
    constexpr auto echo_alone = [](State& s) -> int64_t { return judge(s).singleTalkHold; };
    constexpr auto scene = [](State& s) -> int64_t { return judge(s).echoScene; };
    constexpr auto over_noise = [](State& s) -> int64_t { return AecUpdateFix(&s), s.stats.errOverNoise; };
    constexpr auto somewhat_over_noise = [](State& s) -> int64_t { return AecUpdateFix(&s), s.stats.errNoiseHyst; };
    constexpr auto onset_frames = [](State& s) -> int64_t { return AecCoefMute(&s), s.stats.farMuteHold; };
    constexpr auto quiet_output = [](State& s) -> int64_t { return AecUpdateCldd(&s, -1), s.output.quietOutState; };
    // A row gives its name, the device, what it changes in the unclear frame, the judgement to
    // read and the value expected. Many rows come in pairs that sit on either side of one
    // threshold.
    const AecDecision decisions[] = {
        // ---- Handset ----
        {"the far end is as far from the error as with echo alone", kVoiceHandset,
         [](State& s) { s.talk.farErrEnvDb = db_q8(2); }, surely_echo, 1},
        {"so is the echo", kVoiceHandset, [](State& s) { s.talk.echoErrEnvDb = db_q8(2); }, surely_echo, 1},
        {"that isn't known yet", kVoiceHandset, [](State& s) { s.talk.farErrEnvDb = db_q8(2), s.talk.envCount = 10; },
         surely_echo, 0},
        {"a low error, and a microphone that follows the far end", kVoiceHandset,
         [](State& s) { s.stats.errLowDb = db_q8(44), s.stats.cohFarMicMax = q15(0.95); }, surely_echo, 1},
        {"its low band follows", kVoiceHandset, [](State& s) { s.stats.cohFarMicLow = q15(0.85); }, surely_echo, 1},
        {"but too much is left of it", kVoiceHandset,
         [](State& s) { s.stats.cohFarMicLow = q15(0.85), s.stats.errOverNoise = 1; }, surely_echo, 0},
        {"echo alone lasts", kVoiceHandset, [](State& s) { s.talk.singleTalkHold = 1; }, echo_alone, 1},
        {"until all falls", kVoiceHandset, [](State& s) { s.talk.singleTalkHold = 1, let_all_fall(s); }, echo_alone, 0},
        {"double talk lasts while all falls", kVoiceHandset,
         [](State& s) { s.talk.doubleTalkPrev = 1, let_all_fall(s); }, scene, kAecDoubleTalk},
        {"the last output was speech, and little is removed", kVoiceHandset,
         [](State& s) {
             s.output.quietOutState = kAecOutputIsSpeech;
             s.stats.cohFarMicLow = q15(0.3);
             // With 4 dB removed, less than 5, a loud far end makes the error count as loud; 0.3
             // in the low band is under the 0.35 of a foreign signal.
             s.stats.micErrDiffDb = db_q8(4);
         },
         scene, kAecDoubleTalk},
        {"the same, with an error as loud as the talker", kVoiceHandset,
         [](State& s) {
             s.output.quietOutState = kAecOutputIsSpeech;
             s.stats.cohFarMicLow = q15(0.3);
             // 80 - 71 = 9 dB below the near talker's speech is less than 10. The 8 dB removed
             // stay as they were, so it is this second sign of a loud error that decides.
             s.stats.errDb = db_q8(71);
         },
         scene, kAecDoubleTalk},
        {"near talk lingers", kVoiceHandset, [](State& s) { s.talk.echoScene = kAecDoubleTalk; }, scene,
         kAecNearTalkLingers},
        {"until the error nears its floor", kVoiceHandset,
         [](State& s) { s.talk.echoScene = kAecDoubleTalk, s.stats.errLowAvgDb = db_q8(39); }, scene, kAecNoNearTalk},
        {"exactly on the line it stays what it was", kVoiceHandset,
         [](State& s) { s.talk.echoScene = kAecDoubleTalk, s.stats.errLowSmoothDb = db_q8(50); }, scene,
         kAecDoubleTalk},

        // ---- Hands-free ----
        {"the coherence has been high for six frames", kVoiceHandsFree,
         [](State& s) {
             // The frame under test is the sixth: 0.95 and 0.85 pass the absolute limits of 0.9
             // and 0.8, the count goes from 5 to 6, and more than 5 is stable.
             s.talk.cohStableCount = 5;
             s.stats.cohFarMicMax = q15(0.95);
             s.stats.cohFarMicMin = q15(0.85);
         },
         echo_alone, 1},
        {"it drops no more than usual", kVoiceHandsFree,
         [](State& s) { s.talk.cohStableCount = 6, s.talk.cohStep = q15(0.09), let_all_fall(s); }, echo_alone, 1},
        {"it drops more", kVoiceHandsFree,
         [](State& s) { s.talk.cohStableCount = 6, s.talk.cohStep = q15(0.08), let_all_fall(s); }, echo_alone, 0},
        {"the distances are nearer to those of echo alone than of double talk", kVoiceHandsFree,
         [](State& s) {
             // Both counts are just over the 100 frames needed. The far end's averages are 3 -
             // (-13) = 16 dB apart, a fifth of which is 3.2 dB, and the present distance of 0 is 3
             // dB below the echo's average, so it fits. The echo's two averages are equal and tell
             // nothing.
             s.talk.stTrack = {.on = 0, .count = 101, .farErrDb = db_q8(3), .echoErrDb = db_q8(3)};
             s.talk.dtTrack = {.on = 0, .count = 101, .farErrDb = db_q8(-13), .echoErrDb = db_q8(3)};
         },
         echo_alone, 1},
        {"the output was shut", kVoiceHandsFree, [](State& s) { s.output.quietOutState = kAecOutputQuiet; }, echo_alone,
         1},
        {"it was speech, and all falls", kVoiceHandsFree,
         [](State& s) { s.output.quietOutState = kAecOutputIsSpeech, let_all_fall(s); }, scene, kAecDoubleTalk},
        {"near talk lingers in a loud error", kVoiceHandsFree, [](State& s) { s.talk.echoScene = kAecDoubleTalk; },
         scene, kAecNearTalkLingers},
        {"an error as low as with echo alone ends it", kVoiceHandsFree,
         [](State& s) { s.talk.echoScene = kAecDoubleTalk, s.talk.errSingleDb = db_q8(61); }, scene, kAecNoNearTalk},

        // ---- What these rest on ----
        {"24 dB over the noise", kVoiceHandset, [](State& s) { s.stats.noiseLowDb = db_q8(36); }, over_noise, 0},
        {"more", kVoiceHandset, [](State& s) { s.stats.noiseLowDb = db_q8(35); }, over_noise, 1},
        {"between 0 and 5 dB the flag stays", kVoiceHandset,
         [](State& s) { s.stats.noiseLowDb = db_q8(57), s.stats.errNoiseHyst = 1; }, somewhat_over_noise, 1},
        {"below 0 it goes", kVoiceHandset, [](State& s) { s.stats.noiseLowDb = db_q8(61), s.stats.errNoiseHyst = 1; },
         somewhat_over_noise, 0},
        {"a word after a pause", kVoiceHandset, [](State& s) { s.stats.farQuietRun = 21; }, onset_frames, 10},
        {"after a short one", kVoiceHandset, [](State& s) { s.stats.farQuietRun = 20; }, onset_frames, 0},
        {"the sixth quiet output", kVoiceHandset, [](State& s) { s.output.quietOutCount = 5; }, quiet_output,
         kAecOutputQuiet},
    };
    expect_decisions(unclear_frame, decisions);
}

TEST(FixedAecScene, FourLongTailsMakeARingingRoomForThreeMinutes)
{
    TestAec aec(TestAec::plain_tuning(), kVoiceHandsFree);
    const auto word_with_tail = [&](int tail_frames) {
        aec->micZcr = q31(0.2);
        aec->stats.nearFloorDb = db_q8(30);
        for (int frame = -10; frame < 40; ++frame) {
            aec->stats.farDb = frame < 0 ? db_q8(70) : db_q8(20);
            // From frame 0 the level falls evenly from 70 dB to the near floor of 30 dB: with 25
            // tail frames by 1.6 dB each, until frame 24; with 6 by about 6.7 dB each, until frame
            // 5. The clamp holds it level before and after.
            aec->nearDb = sat16(db_q8(70) - db_q8(40) * std::clamp(frame + 1, 0, tail_frames) / tail_frames);
            AecReverbSr2(aec.state(), 1);
            AecInitSrb(aec.state());
        }
    };
    for (int word = 0; word < 4; ++word) {
        // Checked before each word, so the first three must leave the factor alone and the fourth
        // must be the one that changes it.
        EXPECT_EQ(aec->reverb.residualFactor, kAecUsualRoomQ31);
        word_with_tail(25);
        EXPECT_EQ(aec->reverb.tailState, word < 3 ? kAecSomeLongTails : kAecLongTails);
    }
    // One short tail takes the state back a step, but the ringing room's factor has to outlast it.
    word_with_tail(6);
    EXPECT_EQ(aec->reverb.tailState, kAecSomeLongTails);
    int frames = 0;
    // The bound of 20000 ends the loop even if the factor stays as it is.
    for (; aec->reverb.residualFactor == kAecRingingRoomQ31 && frames < 20000; ++frames) {
        AecInitSrb(aec.state());
    }
    // 18000 frames of 10 ms are three minutes. The tolerance leaves room for frames of the last
    // two words, 50 each, that passed after the factor had changed.
    EXPECT_NEAR(frames, 18000, 100);
}

TEST(FixedAecScene, SteadyCoherenceMeansADryRoomAndWanderingCoherenceARingingOne)
{
    TestAec aec(TestAec::plain_tuning(), kVoiceHandsFree);
    aec->stats.farDb = aec->stats.farSpeechDb = db_q8(70);
    aec->talk.cohFarMicEnv = q15(0.9);
    const auto run = [&](int frames, int wander_q15) {
        // Runs one frame more than asked for: that last call passes false, and the verdict is read
        // after it.
        for (int frame = 0; frame <= frames; ++frame) {
            aec->previous.prevCohFarMicMax = aec->stats.cohFarMicMax;
            // Odd frames lie wander_q15 lower. A wander of 100 is 0.003, nearly steady; 6000 is
            // 0.18, down and up again in alternate frames.
            aec->stats.cohFarMicMax = sat16(q15(0.95) - frame % 2 * wander_q15);
            AecSrAutoS(aec.state(), frame < frames);
        }
        return aec->reverb.sceneWord;
    };
    EXPECT_EQ(run(30, 100), kAecRoomUnknown);
    // One steady stretch is not enough for a verdict; the second one brings it.
    EXPECT_EQ(run(30, 100), kAecRoomIsDry);
    // The loop in run doesn't call this, so the factor is brought up to date here before it is
    // checked.
    AecInitSrb(aec.state());
    EXPECT_EQ(aec->reverb.residualFactor, kAecDryRoomQ31);
    // The first wandering stretch already withdraws the dry verdict, but it takes three of them to
    // call the room a ringing one.
    EXPECT_EQ(run(30, 6000), kAecRoomUnknown);
    EXPECT_EQ(run(30, 6000), kAecRoomUnknown);
    EXPECT_EQ(run(30, 6000), kAecRoomRings);
}

}  // namespace
