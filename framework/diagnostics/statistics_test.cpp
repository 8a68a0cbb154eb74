#include "framework/diagnostics/statistics.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "framework/diagnostics/diagnostics.h"
#include "framework/handle.h"
#include "framework/settings/shared_config.h"
#include "platform/host/test_phone.h"

using testing::ElementsAreArray;

TEST(Statistics, TimingLines)
{
    constexpr const char* kFile = "/chip_prod/etc/audio/voip/log/process_time.txt";
    phone::TestPhone phone;
    algo_handle_t handle = {};
    EXPECT_EQ(statis_info_store(&handle, 1, 1, "UL NORMAL", kUplink), 0);
    handle.debug_mask = kDebugTimingFile;
    statis_info_init(&handle);  // the folder isn't there
    EXPECT_EQ(handle.statis.file, nullptr);
    phone.write(kFile, "before\n");
    statis_info_init(&handle);
    handle.process_count[kDownlink] = 7;
    handle.statis.lost_frames[kDownlink] = 320;
    handle.statis.total_frames[kDownlink] = 1280;
    EXPECT_GT(statis_info_store(&handle, 5000000000, 3, "DL ADP", kDownlink), 0);
    statis_info_deinit(&handle);
    EXPECT_EQ(phone.read(kFile),
              "before\n[DL ADP-7] time consumption(ns) proc/algo: 5000000000/3, frames lost/total: 320/1280\n");
    statis_info_print(&handle.statis, kDownlink);
    EXPECT_TRUE(phone.logged("[DOWNLINK]: lost frame statistics: 320/1280 = 0.25"));
    statis_info_print(&handle.statis, kUplink);
    EXPECT_TRUE(phone.logged("[UPLINK]: lost frame statistics: 0/0 = 0.0"));
}

TEST(Statistics, AverageLevelsAtTheInterval)
{
    phone::TestPhone phone;
    algo_handle_t handle = {};
    const struct {
        uint16_t interval_ms;
        size_t frame_ms;
        uint32_t frames;
    } kCases[] = {{500, 20, 150}, {0, 20, 0}, {1000, 16, 62}, {65535, 40, 1638}, {1000, 10, 100}};
    for (const auto& c : kCases) {
        g_voip_misc_nv.rms_print_interval = c.interval_ms;
        handle.algo_config.time_lap = c.frame_ms;
        rms_init(&handle);
        EXPECT_EQ(handle.rms.frames_per_report[kUplink], c.frames);
    }
    handle.frame_stats.micRms[0] = -30;
    handle.frame_stats.micRms[3] = -33;
    handle.frame_stats.outRms[0] = -20;
    handle.frame_stats.refRms[0] = -45;
    handle.frame_stats.refRms[1] = -41;
    handle.frame_stats.dlInRms = -50;
    handle.frame_stats.dlOutRms = -60;
    for (int frame = 0; frame < 80; ++frame) {
        rms_count(&handle, true);
    }
    EXPECT_FALSE(phone.logged("avg rms"));
    // The next set has longer frames: 80 are more than a report needs.
    handle.algo_config.time_lap = 16;
    rms_init(&handle);
    rms_count(&handle, true);
    EXPECT_TRUE(phone.logged("[rms_clr_and_print:"));
    EXPECT_TRUE(phone.logged("-30/0/0/-33/-20/-45/-41"));
    EXPECT_EQ(handle.rms.frame_count[kUplink], 0u);
    for (int frame = 0; frame < 62; ++frame) {
        rms_count(&handle, false);
    }
    EXPECT_THAT(handle.rms.average, ElementsAreArray({-30, 0, 0, -33, -20, -45, -41, -50, -60}));

    g_voip_misc_nv.rms_print_interval = 0;
    rms_init(&handle);
    phone.clear_log();
    rms_count(&handle, true);
    EXPECT_TRUE(phone.log().empty());
    g_voip_misc_nv = {};
}
