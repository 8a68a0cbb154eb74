// The measures and judgements of the scene: worked values, and their verdicts over a call.
#include <gtest/gtest.h>

#include "algo/aec_fixed/test_canceller.h"

namespace {

using namespace aec_fixed;
using namespace signals;

constexpr int kRate = 16000;

TEST(FixedAecScene, Levels)
{
    EXPECT_NEAR(AecGetFrameDb(std::vector<int16_t>(160, 1000).data(), 160), 15367, 2);
    EXPECT_NEAR(AecGetFrameDb(std::vector<int16_t>(160, -100).data(), 160), 10245, 2);
    const int32_t gains_q21[] = {1 << 21, 1 << 19, 3 << 19, 0};
    EXPECT_NEAR(AecNumMean2Db(gains_q21, 21, 0, 2), (0 - 2 * 1542 - 1542 + 451) / 3, 1);
    EXPECT_EQ(AecNumMean2Db(gains_q21, 21, 3, 3), -21 * 1542);
}

TEST(FixedAecScene, ASteadyLevelIsActiveOnlyUntilTheFloorHasFoundIt)
{
    TestAec aec;
    const int16_t expected[][3] = {{1, 5120, 7168}, {0, 7680, 9318}, {0, 8960, 9963}, {0, 9600, 10157}};
    for (const auto [active, floor_db, peak_db] : expected) {
        ++aec->frameCount;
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
    const Signal far_end = followed_by(noise(kRate, 0.3, 1, -40), silence(kRate, 4));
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
        int64_t work[aec_fixed::kWorkBytes / sizeof(int64_t)];
        int32_t error[aec_fixed::kSpectrumWords] = {};
        far[2 * kTopBin] = 6000;
        aec->frame.far = far;
        aec->frame.mic = silent;
        aec->frame.error = error;
        aec->frameCount = 1;
        const AecStatistics& s = aec->stats;
        s.farPowAdapt[kTopBin] = s.echoPowAdapt[kTopBin] = std::llround(kFarPower / ratio);
        s.errPowAdapt[kTopBin] = 32768;
        AecCoefficient2(aec.state(), work, silent);
        EXPECT_NEAR(static_cast<double>(s.errPowAdapt[kTopBin]), kept_q15, 1) << ratio;
    }
}

TEST(FixedAecScene, FindsThePitchOfAVoiceAndNoneInNoise)
{
    for (const int16_t rate_index : {kRateIndex8k, kRateIndex16k}) {
        TestAec aec(TestAec::plain_tuning(), kVoiceHeadset, rate_index);
        const Signal hiss = noise(aec.rate(), 0.2, 1, -60);
        Signal pulses = hiss;
        for (size_t i = 0; i < pulses.size(); i += static_cast<size_t>(aec.rate() / 200)) {
            pulses[i] = 10000;
        }
        aec.run(pulses, {});
        EXPECT_EQ(aec->pitchLag, aec.rate() / 200);
        aec.run(hiss, {});
        EXPECT_EQ(aec->pitchLag, 0);
    }
}

TEST(FixedAecScene, TheZeroCrossingsAreThoseOfTheNewestFrame)
{
    TestAec aec;
    aec.run(followed_by(silence(kRate, 0.05), tone(kRate, 0.01, 2010, -20)), {});
    EXPECT_NEAR(std::ldexp(aec->micZcr, -31), 0.25, 0.01);
}

TEST(FixedAecScene, TellsEchoAloneFromDoubleTalk)
{
    TestCall call(kRate);
    // Double talk all through its last 2 s.
    const Signal second_talker = followed_by(silence(kRate, TestCall::kBothFrom), speech(kRate, 2, 6, -23));
    call.near_end = mix(call.near_end, second_talker);
    call.mic = mix(call.mic, second_talker);
    for (const int16_t device : {kVoiceHandset, kVoiceHandsFree}) {
        TestAec aec(TestAec::plain_tuning(), device);
        struct {
            double frames, single, near_talk;
        } alone{}, both{};
        aec.after_frame = [&] {
            const size_t at = static_cast<size_t>(aec->frameCount) * 160;
            if (at > kRate && far_end_is_loud(*aec.state())) {
                const double near_db = level_db(call.near_end, at - 480, at);
                auto& kind = near_db < -100 ? alone : both;
                if (at < TestCall::kNearFrom * kRate || near_db > -35) {
                    kind.frames += 1;
                    kind.single += aec->talk.singleTalk;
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

TEST(FixedAecScene, FourLongTailsMakeARingingRoomForThreeMinutes)
{
    TestAec aec(TestAec::plain_tuning(), kVoiceHandsFree);
    const auto word_with_tail = [&](int tail_frames) {
        aec->micZcr = q31(0.2);
        aec->stats.nearFloorDb = db_q8(30);
        for (int frame = -10; frame < 40; ++frame) {
            aec->stats.farDb = frame < 0 ? db_q8(70) : db_q8(20);
            aec->nearDb = sat16(db_q8(70) - db_q8(40) * std::clamp(frame + 1, 0, tail_frames) / tail_frames);
            AecReverbSr2(aec.state(), 1);
            AecInitSrb(aec.state());
        }
    };
    for (int word = 0; word < 4; ++word) {
        EXPECT_EQ(aec->reverb.residualFactor, kAecUsualRoomQ31);
        word_with_tail(25);
        EXPECT_EQ(aec->reverb.tailState, word < 3 ? kAecSomeLongTails : kAecLongTails);
    }
    word_with_tail(6);
    EXPECT_EQ(aec->reverb.tailState, kAecSomeLongTails);
    int frames = 0;
    for (; aec->reverb.residualFactor == kAecRingingRoomQ31 && frames < 20000; ++frames) {
        AecInitSrb(aec.state());
    }
    EXPECT_NEAR(frames, 18000, 100);
}

TEST(FixedAecScene, SteadyCoherenceMeansADryRoomAndWanderingCoherenceARingingOne)
{
    TestAec aec(TestAec::plain_tuning(), kVoiceHandsFree);
    aec->stats.farDb = aec->stats.farSpeechDb = db_q8(70);
    aec->talk.cohFarMicEnv = q15(0.9);
    const auto run = [&](int frames, int wander_q15) {
        for (int frame = 0; frame <= frames; ++frame) {
            aec->previous.prevCohFarMicMax = aec->stats.cohFarMicMax;
            aec->stats.cohFarMicMax = sat16(q15(0.95) - frame % 2 * wander_q15);
            AecSrAutoS(aec.state(), frame < frames);
        }
        return aec->reverb.sceneWord;
    };
    EXPECT_EQ(run(30, 100), kAecRoomUnknown);
    EXPECT_EQ(run(30, 100), kAecRoomIsDry);
    AecInitSrb(aec.state());
    EXPECT_EQ(aec->reverb.residualFactor, kAecDryRoomQ31);
    EXPECT_EQ(run(30, 6000), kAecRoomUnknown);
    EXPECT_EQ(run(30, 6000), kAecRoomUnknown);
    EXPECT_EQ(run(30, 6000), kAecRoomRings);
}

}  // namespace
