// The classifier through the chain.
#include <gtest/gtest.h>

#include "algo/chain_fixed/level/test_stages.h"
#include "algo/chain_fixed/scene/model.h"
#include "algo/chain_fixed/test_chain.h"

namespace {

using namespace signals;

constexpr int kRate = 16000;

AudioVoiceParams classifying(uint8_t talker_threshold = 255)
{
    // The default is the highest threshold, a summed lead of about 8, so equal microphones never
    // make the classifier wait.
    AudioVoiceParams set = ready_voice_params(kVoiceUpLimiter);
    change_common(set, [&](AudioCommonParam& common) {
        common.dnnEnable = 1;
        common.dnnFeatCfg = talker_threshold;
    });
    // Cleared because these places also serve the loudspeaker's `ave` and `bwe` parameters while
    // the classifier is off.
    set.dnnSetA = {};
    set.dnnSetB = {};
    return set;
}

std::vector<Signal> room(double seconds, double level_dbfs, double second_db = 0)
{
    const Signal sound = noise(kRate, seconds, 1, level_dbfs);
    // Both microphones get the same noise, so the level difference is the same in every bin and
    // second_db alone sets the lead.
    return {sound, scaled(sound, second_db)};
}

TEST(SceneClassifier, FeaturesAreTheLogarithmsOfTheBandsEnergies)
{
    const auto features_of = [](double level_dbfs) {
        TestChain chain(classifying());
        // 765.6 Hz lies midway between bins 24 and 25, in the middle of band 5. The noise 30 dB
        // below keeps the other bands from being empty.
        const Signal sound = mix(tone(kRate, 0.05, 31.25 * 24.5, level_dbfs), noise(kRate, 0.05, 1, level_dbfs - 30));
        chain.send({sound, sound});
        const AudioDnnState& dnn = *chain.state->dnn;
        // A frame lasts 10 ms.
        EXPECT_EQ(dnn.newFrames, 5);
        EXPECT_TRUE(std::ranges::equal(dnn.features, std::span(dnn.window).last(kDnnFeatures)));
        return std::to_array(dnn.features);
    };
    const auto soft = features_of(-50);
    const auto loud = features_of(-40);
    EXPECT_EQ(std::ranges::max_element(loud) - loud.begin(), 5);
    // 10 dB more is ten times the energy, so the feature grows by ln(10), about 2.3.
    EXPECT_NEAR((loud[5] - soft[5]) / 32768.0, std::log(10), 0.01);
}

TEST(SceneClassifier, WaitsWhileTheTalkerIsHeardAndHalfASecondMore)
{
    TestChain chain(classifying());
    const AudioDnnState& dnn = *chain.state->dnn;
    // A lead of 1 dB sums to about 3.7, below the threshold of 8. Of the 25 frames the network
    // used up 20 in two runs, and 5 remain.
    chain.send(room(0.25, -40, -1));
    EXPECT_EQ(dnn.newFrames, 5);
    // 12 dB sums to about 38, so the wait begins and stays at its full 50 frames.
    chain.send(room(0.3, -40, -12));
    const int before = dnn.newFrames;
    // 49 frames without a lead bring the wait from 50 to 1, one short of its end.
    chain.send(room(0.49, -40));
    EXPECT_EQ(dnn.newFrames, before);
    chain.send(room(0.03, -40));
    EXPECT_GT(dnn.newFrames, before);
}

TEST(SceneClassifier, QuietEndsTheScene)
{
    // The two levels lie on either side of the quiet threshold, about -74 dBFS.
    for (const auto& [level_dbfs, scene] : {std::pair{-85, int{kDnnNoScene}}, {-55, 3}}) {
        TestChain chain(classifying());
        chain.common().dnnClass = 3;
        // 50 frames only bring the count to its limit. The five runs of the network in this time
        // are too few to replace class 3, which takes eight disagreements.
        chain.send(room(0.5, level_dbfs));
        ASSERT_EQ(chain.common().dnnClass, 3);
        chain.send(room(0.01, level_dbfs));
        EXPECT_EQ(chain.common().dnnClass, scene);
        EXPECT_EQ(chain.state->dnn->cell[0] == 0, scene == kDnnNoScene);
    }
}

TEST(SceneClassifier, TheStandInWeightsNameNoSceneAndLeaveTheSound)
{
    AudioVoiceParams set = classifying();
    std::ranges::fill(set.dnnSetA.tunings, pack_dnn_tuning({0, 0, 0, -40, -20, {}}));
    std::ranges::fill(set.dnnSetB.tunings, set.dnnSetA.tunings[0]);
    const std::vector<Signal> sound = room(2, -30);
    TestChain chain(set);
    // The tunings would be heard if a class from 0 to 7 were accepted. Equal output shows that
    // none was.
    EXPECT_EQ(chain.send(sound), TestChain(ready_voice_params(kVoiceUpLimiter)).send(sound));

    chain.common().dnnClass = 2;
    // Seven runs disagree with class 2, and its limiter threshold still holds; the eighth, in the
    // next 0.1 s, brings the default back.
    chain.send(room(0.7, -30));
    EXPECT_EQ(chain.state->limUp->thresholdDb, -40);
    chain.send(room(0.1, -30));
    EXPECT_EQ(chain.state->limUp->thresholdDb, 0);
}

TEST(SceneClassifier, NormalisesItsWindow)
{
    AudioDnnState dnn;
    AudioDnnInit(&dnn);
    for (int i = 0; i < std::ssize(dnn.window); ++i) {
        // One above the mean in Q15, so normalising must leave exactly the inverse deviation:
        // 32768 * 22071 / 32768 = 22071.
        dnn.window[i] = iMean[i % kDnnFeatures] + 32768;
    }
    // The two extra words are the 8 bytes that aligning the scratch may use up.
    std::vector<int32_t> scratch(kDnnScratchWords + 2);
    uint8_t scene = 0;
    ASSERT_EQ(zelvo_dnn_apply(&dnn, dnn.window, &scene, scratch.data()), kAudioDnnOk);
    EXPECT_TRUE(std::ranges::equal(std::span(dnn.window).last(kDnnFeatures), sInvvar));
    EXPECT_EQ(scene, kDnnNoScene);
    dnn.cellGuard = 0;
    EXPECT_EQ(zelvo_dnn_apply(&dnn, dnn.window, &scene, scratch.data()), kAudioDnnGuardBroken);
}

TEST(SceneClassifier, TuningsAreUnpackedAndChecked)
{
    AudioDnnState dnn;
    AudioDnnInit(&dnn);
    AudioDnnSetA a{};
    AudioDnnSetB b{};
    a.tunings[0] = {100 | 21 << 7 | 9 << 12, -3, -4};
    b.tunings[3].limiterSmallGainDb = 1;
    // The set is refused for its last tuning, yet the next line finds it stored.
    EXPECT_EQ(AudioDnnSetParams(&dnn, &a, &b), kAudioDnnSmallGainAboveZero);
    EXPECT_EQ(level_test::bytes_of(dnn.tunings[4]), level_test::bytes_of(AudioDnnTuning{100, 21, 9, -3, -4, {}}));
    a.tunings[2].limiterThresholdDb = 1;
    // Both rules are broken now, and the threshold is checked before the small gain.
    EXPECT_EQ(AudioDnnSetParams(&dnn, &a, &b), kAudioDnnThresholdAboveZero);

    AudioDnnSetA back_a{};
    AudioDnnSetB back_b{};
    AudioDnnGetParams(&dnn, &back_a, &back_b);
    EXPECT_EQ(level_test::bytes_of(back_a), level_test::bytes_of(a));
    EXPECT_EQ(level_test::bytes_of(back_b), level_test::bytes_of(b));
}

}  // namespace
