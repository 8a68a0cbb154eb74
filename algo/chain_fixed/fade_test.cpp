// A change of settings in the middle of a call.
#include <gtest/gtest.h>

#include "algo/chain_fixed/test_chain.h"

namespace {

const signals::Signal kSteady(160, 10000);

AudioVoiceParams with_gain(int8_t gain_db, bool processed = true)
{
    AudioVoiceParams params = processed ? ready_voice_params(kVoiceUpEq, kVoiceDnEq) : ready_voice_params();
    // Both directions get the same gain, so one set of expected values serves for either. -6 dB
    // takes 10000 to about 5010.
    change_common(params, [&](AudioCommonParam& common) { common.upOutGainIdx = common.dnOutGainIdx = gain_db; });
    return params;
}

// The last sample of each frame of a steady input, for the directions that run.
struct Ends {
    std::vector<int> up, down;
};

Ends run(TestChain& chain, int frames, bool up, bool down)
{
    Ends ends;
    for (int i = 0; i < frames; ++i) {
        if (down) {
            EXPECT_EQ(chain.frame_down(kSteady), kVoiceOk);
            // Both directions write to the same output, so its last sample is taken before the
            // other one runs.
            ends.down.push_back(chain.out.back());
        }
        if (up) {
            EXPECT_EQ(chain.frame_up({kSteady}, {}), kVoiceOk);
            ends.up.push_back(chain.out.back());
        }
    }
    return ends;
}

void expect_fade_from_10000_to_5000(const std::vector<int>& ends)
{
    if (ends.empty()) {
        return;
    }
    // Each frame of 160 samples lowers the gain by 160 * 11 = 1760. One frame leaves 31007 / 32768
    // of 10000, about 9463, and ten leave about 4630. Index 19 is the last falling frame and index
    // 20 the silent one; the rise starts at index 21, already with the new gain.
    EXPECT_NEAR(ends[0], 9463, 100);
    EXPECT_NEAR(ends[9], 4630, 100);
    EXPECT_EQ(ends[19], 0);
    EXPECT_NEAR(ends[29], 2550, 200);
    EXPECT_NEAR(ends[41], 5010, 50);
}

TEST(VoiceFade, RisesBy11InEachSample)
{
    std::vector<int16_t> first(160, 10000), second(160, -10000);
    g_audioFadeFrmCntDn = 19;
    g_audioFadeGainDn = 0;
    AudioVoiceFadeInOutProcess(first.data(), second.data(), kRateIndex16k, 160, kVoiceDownlink);
    // Sample 100 has a gain of 1100, and 10000 * 1100 / 32768 is 335.7, cut to 335. At sample 159
    // the shift rounds down, which gives 533 but -534 for the negative input.
    EXPECT_EQ((std::array{first[0], first[100], first[159], second[159]}), (std::array<int16_t, 4>{0, 335, 533, -534}));
    EXPECT_EQ(g_audioFadeGainDn, 1760);
}

TEST(VoiceFade, HidesANewSetWhicheverDirectionsRun)
{
    // In the last two cases one direction stops just as the change comes, and the other has to get
    // through it alone.
    const struct {
        bool up_before, down_before, up, down;
    } calls[] = {{true, true, true, true},
                 {true, false, true, false},
                 {false, true, false, true},
                 {true, true, false, true},
                 {true, true, true, false}};
    for (const auto& call : calls) {
        SCOPED_TRACE(&call - calls);
        TestChain chain(with_gain(0));
        run(chain, 25, call.up_before, call.down_before);
        for (int change = 0; change < 2; ++change) {
            ASSERT_EQ(chain.reset_and_set(with_gain(-6)), kVoiceOk);
            const Ends ends = run(chain, 42, call.up, call.down);
            expect_fade_from_10000_to_5000(ends.up);
            expect_fade_from_10000_to_5000(ends.down);
            // Back to 0 dB without a reset, so that the second round starts from 10000 again and
            // shows that a fade can follow a fade.
            ASSERT_EQ(chain.set(with_gain(0)), kVoiceOk);
        }
    }
}

TEST(VoiceFade, ADirectionThatPassesThroughTakesTheNewSetToo)
{
    for (const bool up : {true, false}) {
        TestChain chain(with_gain(0));
        run(chain, 25, up, !up);
        // This set leaves out the EQs but keeps 0 dB, so the level before the fade is still 10000.
        ASSERT_EQ(chain.set(with_gain(0, false)), kVoiceOk);
        ASSERT_EQ(chain.reset_and_set(with_gain(-6)), kVoiceOk);
        const Ends ends = run(chain, 42, up, !up);
        expect_fade_from_10000_to_5000(up ? ends.up : ends.down);
    }
}

TEST(VoiceFade, BelongsToOneObject)
{
    TestChain uplink(with_gain(0)), downlink(with_gain(0));
    run(uplink, 25, true, false);
    run(downlink, 25, false, true);
    ASSERT_EQ(uplink.reset_and_set(with_gain(-6)), kVoiceOk);
    // The other object has a reset parked at this point; a fade kept in shared variables would
    // show here as a dip.
    for (const int end : run(downlink, 42, false, true).down) {
        EXPECT_NEAR(end, 10000, 100);
    }
    expect_fade_from_10000_to_5000(run(uplink, 42, true, false).up);
}

TEST(VoiceFade, CarriesTheCallToAnotherRate)
{
    TestChain chain(with_gain(0), voice_config(), kVoiceMinScratchBytes, 20000);
    run(chain, 25, true, true);
    chain.config = voice_config(kVoiceHandsFree, kRateIndex32k);
    ASSERT_EQ(chain.reset_and_set(with_gain(-6)), kVoiceOk);
    // The count goes from 40 to 21 in 19 frames, and the old rate still holds. The 20th frame
    // carries out the reset.
    run(chain, 19, true, true);
    EXPECT_EQ(chain.rate(), 16000);
    run(chain, 1, true, true);
    ASSERT_EQ(chain.rate(), 32000);
    EXPECT_NEAR(signals::level_db(chain.send({signals::tone(32000, 0.1, 12000, -20)}), 32000, 0.05, 0.1), -26, 0.1);
}

TEST(VoiceFade, AResetWithoutASetEndsInRefusedFrames)
{
    TestChain chain(with_gain(0));
    run(chain, 25, true, false);
    ASSERT_EQ(AudioVoiceReset(&chain.config, chain.state), kVoiceOk);
    run(chain, 19, true, false);
    // The reset is accepted at once but carried out in the 20th frame, where there are no
    // parameters to go with it. That frame reports the bad length and the next ones aren't ready,
    // until a set arrives and the call fades in.
    EXPECT_EQ(chain.frame_up({}, {}), kVoiceBadParamLength);
    EXPECT_EQ(chain.frame_up({}, {}), kVoiceNotReady);
    ASSERT_EQ(chain.set(with_gain(-6)), kVoiceOk);
    EXPECT_NEAR(run(chain, 25, true, false).up.back(), 5010, 50);
}

}  // namespace
