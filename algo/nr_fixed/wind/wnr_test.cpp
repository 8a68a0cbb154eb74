#include "algo/nr_fixed/wind/wnr.h"

#include <gtest/gtest.h>

#include "algo/chain_fixed/test_chain.h"

namespace {

TEST(WindModule, ChangesNoSoundAndNoticesABrokenGuard)
{
    for (const uint16_t band : {kRateIndex8k, kRateIndex16k}) {
        const auto headset = voice_config(kVoiceHeadset, band);
        const signals::Signal talker = signals::speech(8000 << band, 0.5, 1, -26);
        const signals::Signal without = TestChain(ready_voice_params(kVoiceUpEq), headset).send({talker, talker});
        TestChain chain(ready_voice_params(kVoiceUpEq | kVoiceUpWnr), headset);
        EXPECT_EQ(chain.send({talker, talker}), without);

        reinterpret_cast<uint8_t*>(chain.state->up.wnr)[kAudioWnrStateBytes[band] - 1] = 0;
        EXPECT_EQ(chain.frame_up({talker, talker}, {}), voice_code(kVoiceWnrBase, kWnrGuardDamaged));
    }
}

TEST(WindModule, RefusesWhatIsOutOfRangeAndKeepsWhatItHad)
{
    std::vector<uint32_t> memory(kAudioWnrStateBytes[0] / 4);
    auto* const state = reinterpret_cast<AudioWnrState*>(memory.data());
    EXPECT_EQ(AudioWnrInit(state, 2), kWnrBadBandIndex);
    ASSERT_EQ(AudioWnrInit(state, 0), kWnrOk);
    const AudioWnrParams good = {1, 2, 126, 4, 30000, 10};
    ASSERT_EQ(AudioWnrSetParams(state, &good), kWnrOk);
    const std::pair<AudioWnrParams, WnrCode> cases[] = {
        {{2, 3, 10, 0, 10, 0}, kWnrEnableOutOfRange},      {{0, 3, 10, 5, 10, 0}, kWnrModeOutOfRange},
        {{0, 0, 10, 5, 9, 0}, kWnrStrengthOutOfRange},     {{}, kWnrHoldLimitOutOfRange},
        {{0, 0, 127, 0, 10, 11}, kWnrThresholdOutOfRange}, {{0, 0, 10, 0, 10, 11}, kWnrSmoothingOutOfRange}};
    for (const auto& [params, code] : cases) {
        EXPECT_EQ(AudioWnrSetParams(state, &params), code);
    }
    AudioWnrParams kept{};
    ASSERT_EQ(AudioWnrGetParams(state, &kept), kWnrOk);
    EXPECT_EQ(std::memcmp(&kept, &good, sizeof kept), 0);
}

}  // namespace
