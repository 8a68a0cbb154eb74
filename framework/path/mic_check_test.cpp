/*
 * Plays single frames with blocked and disabled microphone bits into the check and compares its
 * answers, the counters and the event sent at the end of a call. check() puts both bit masks into
 * the frame statistics of the handle and runs one frame. The state stays in the handle between
 * frames, so the order of the calls within a test decides what is expected.
 */
#include "framework/path/mic_check.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "framework/handle.h"
#include "framework/settings/shared_config.h"
#include "platform/host/test_phone.h"

using testing::ElementsAre;

namespace {

struct MicCheck : testing::Test {
    MicCheck()
    {
        g_voip_misc_nv.mic_check_enable = 1;
        mc_init(&handle.mic_check);
        // Read from the lowest hex digit up, the map gives the microphone index at positions 0 to
        // 3; here index and position agree.
        handle.sys_config.micIndexMap = 0x3210;
    }
    ~MicCheck() override { g_voip_misc_nv = {}; }

    int check(uint16_t blocked, uint16_t disabled)
    {
        handle.frame_stats.micBlocked = blocked;
        handle.frame_stats.micDisabled = disabled;
        return mc_check_mic_state(&handle);
    }

    phone::TestPhone phone;
    algo_handle_t handle = {};
};

}  // namespace

TEST_F(MicCheck, FaultyMainMicrophoneChangesTheSetAndIsReported)
{
    handle.device = kDeviceHandsfree;
    handle.frame_stats.micRms[0] = -90;
    handle.frame_stats.micRms[1] = -40;  // left
    handle.frame_stats.micRms[2] = -30;
    handle.frame_stats.micRms[3] = -20;
    EXPECT_EQ(mc_try_get_mic_err_nvid(&handle, 4), 4);
    // Frame 1 selects the set for a faulty microphone, frame 2 keeps it and frame 3 goes back.
    // Frame 4 finds the microphone disabled, which sticks, so frames 5 and 6 change nothing.
    EXPECT_THAT((std::vector<int>{check(1, 0), check(1, 0), check(0, 0), check(0, 1), check(0, 0), check(1, 0)}),
                ElementsAre(1, 0, 1, 1, 0, 0));
    for (const uint16_t other : {2, 4, 4, 8, 8, 8}) {
        EXPECT_EQ(check(other, 0), 0);
    }
    EXPECT_EQ(mc_try_get_mic_err_nvid(&handle, 4), 12);
    EXPECT_EQ(mc_try_get_mic_err_nvid(&handle, 9), 10);
    EXPECT_EQ(mc_try_get_mic_err_nvid(&handle, 6), 6);
    handle.device = kDeviceHandset;  // the handset's microphone is another matter
    EXPECT_EQ(mc_try_get_mic_err_nvid(&handle, 1), 1);
    EXPECT_EQ(check(2, 0), 0);

    EXPECT_EQ(mc_show_mic_err_info(&handle), 0);
    const phone::Event event = phone::last_event();
    EXPECT_EQ(event.domain, "AUDIO");
    EXPECT_EQ(event.name, "AUDIO_MIC_ERROR_FAULT");
    std::vector<int64_t> values;
    for (const auto& param : event.params) {
        values.push_back(param.value);
    }
    // 13 frames were checked, so 10 blocked ones make 76 percent and 1 disabled one makes 7, both
    // rounded down.
    EXPECT_THAT(values, ElementsAre(10, 1,                   // blocked, disabled frames
                                    0, 4, 0, 2, 1, 1, 0, 3,  // top, right, left, head: handset, hands-free
                                    0, 2, 0, 1,              // changes of the set
                                    -90, -30, -40, -20,      // top, right, left, head in dB
                                    76, 7, 1, 0));
    EXPECT_EQ(event.params[5].name, "hf_right_mic_blk_times");
    EXPECT_EQ(event.params[16].name, "left_mic_rms");
}

// After an Init the algorithms have to find the hand anew.
TEST_F(MicCheck, AFreeMicrophoneIsBelievedOnceItCouldBeJudged)
{
    handle.device = kDeviceHandsfree;
    EXPECT_EQ(check(1, 0), 1);
    handle.mic_check.unjudged_frames = 2;
    // Only frames with a silent far end use up the wait: the second and the fifth take it from 2
    // to 0, and the sixth may go back.
    for (const auto& [far_end_talks, changes] : {std::pair{1, 0}, {0, 0}, {1, 0}, {1, 0}, {0, 0}, {0, 1}}) {
        handle.frame_stats.mcStatus[1] = static_cast<uint8_t>(far_end_talks);
        EXPECT_EQ(check(0, 0), changes);
    }
}

TEST_F(MicCheck, FindsTheMainMicrophoneInTheMap)
{
    // 0x3120 has its 2 in the second digit from the right, hence position 1; 0x1111 has none,
    // hence 4.
    const struct {
        uint8_t index;
        uint16_t map;
        uint8_t position;
    } kCases[] = {{2, 0x3210, 2}, {2, 0x3120, 1}, {2, 0x1111, 4}};
    for (const auto& c : kCases) {
        phone.clear_log();
        // Without a fresh state the faulty set from the first case would still be selected, and
        // the second case would see no change.
        mc_init(&handle.mic_check);
        handle.device = kDeviceHandset;
        handle.sys_config.mainMicIndex = c.index;
        handle.sys_config.micIndexMap = c.map;
        EXPECT_EQ(check(0xF, 0), c.position < 4 ? 1 : 0);
        EXPECT_EQ(handle.mic_check.main_mic_pos[kMcHandset], c.position);
        EXPECT_EQ(phone.logged("invalid main mic index: 0x2 or invalid index map: 0x1111"), c.position == 4);
    }
}

TEST_F(MicCheck, OtherDevicesAndHealthyMicrophonesChangeNothing)
{
    handle.device = kDeviceHeadset;
    EXPECT_EQ(check(1, 1), 0);
    // The frame counts as blocked, but for a headset no single microphone is charged with it.
    EXPECT_EQ(handle.mic_check.stat.blocked_frames, 1u);
    EXPECT_THAT(handle.mic_check.stat.top_err, ElementsAre(0, 0));

    algo_handle_t healthy = {};
    mc_init(&healthy.mic_check);
    EXPECT_EQ(mc_show_mic_err_info(&healthy), 0);
    EXPECT_TRUE(phone.logged("total times is zero"));
    healthy.device = kDeviceHandset;
    healthy.frame_stats.micBlocked = 0x10;  // there is no fifth microphone
    EXPECT_EQ(mc_check_mic_state(&healthy), 0);
    g_voip_misc_nv.mic_check_enable = 0;
    healthy.frame_stats.micBlocked = 1;
    EXPECT_EQ(mc_check_mic_state(&healthy), 0);
    EXPECT_EQ(mc_show_mic_err_info(&healthy), 0);
    EXPECT_TRUE(phone.logged("no mic err"));
    EXPECT_EQ(phone::last_event().name, "");
}
