#include "framework/diagnostics/diagnostics.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "framework/handle.h"
#include "platform/host/test_phone.h"

using testing::ElementsAre;
using testing::MatchesRegex;
using testing::UnorderedElementsAre;

namespace {

constexpr const char* kFolder = "/data/vendor/log/audio_logs/audio_hook/voip";
constexpr const char* kTunerFile = "/data/vendor/log/audio_logs/log_tuner_info";

struct Diagnostics : testing::Test {
    Diagnostics() { std::filesystem::create_directories(phone.path("/data/vendor/log/audio_logs/audio_hook")); }
    ~Diagnostics() override { dump_deinit(&handle); }

    void init(uint64_t mask, const std::string& threshold = "0x40000000")
    {
        phone.set_property("voip.dump.threshold", threshold);
        handle.debug_mask = mask;
        dump_init(&handle);
    }

    // The recordings by name, without their time stamp.
    std::map<std::string, std::string> files() const
    {
        std::map<std::string, std::string> found;
        for (const auto& entry : std::filesystem::directory_iterator(phone.path(kFolder))) {
            const std::string name = entry.path().filename();
            found[name.substr(name.find('_') + 1)] = phone.read(std::string(kFolder) + "/" + name);
        }
        return found;
    }

    void dump(uint32_t point, std::string text)
    {
        const byte_buffer_t buffer = {text.size(), text.data()};
        dump_data(&handle, &buffer, text.size(), point);
    }

    phone::TestPhone phone;
    algo_handle_t handle = {};
};

}  // namespace

TEST_F(Diagnostics, ReadsTheDebugMask)
{
    EXPECT_EQ(get_voip_algo_debug_prop(), 0u);
    for (const auto& [text, mask] : std::map<std::string, uint64_t>{{"12", 12}, {"0x60001", 0x60001}, {"on", 0}}) {
        phone.set_property("voip.algo.debug", text);
        EXPECT_EQ(get_voip_algo_debug_prop(), mask);
    }
}

TEST_F(Diagnostics, RecordsThePointsOfTheMask)
{
    init(1 << kDumpHostUplinkIn | 1 << kDumpHostDownlinkIn | 1 << kDumpAlgoRef);
    handle.pcm_config[kUplinkIn] = {4, 48000, kPcm16};
    handle.pcm_config[kDownlinkIn] = {1, 16000, kPcm24In32};
    handle.device = 0x10;
    open_nca_dump_files_direct(&handle, true);
    open_nca_dump_files_direct(&handle, false);
    VqeSysConfig config = {{2, 1, 2, 1, 1}, 10, 16000, 0, 0};
    open_cta_dump_files(&handle, &config);
    std::copy_n(config.channels, 5, handle.algo_config.channels);
    dump(kDumpHostUplinkIn, "abc");
    dump(kDumpHostUplinkIn, "def");
    dump(kDumpHostUplinkOut, "not on");
    dump(kDumpAlgoRef, "xy");

    FILE* const open = handle.dump.fps[kDumpAlgoRef];
    open_cta_dump_files(&handle, &config);  // nothing changed
    EXPECT_EQ(handle.dump.fps[kDumpAlgoRef], open);
    EXPECT_EQ(handle.dump.dump_bytes_reserved, 20u);
    close_dump_files(&handle);

    const uint32_t header[] = {0xBEAF, 16000, 2, 0, 10};
    const std::string headed = std::string(reinterpret_cast<const char*>(header), sizeof(header)) + "xy";
    EXPECT_THAT(files(), UnorderedElementsAre(testing::Pair("0_voip_nca_ui_48000.4ch.16bit.pcm", "abcdef"),
                                              testing::Pair("3_voip_nca_di_16000.1ch.32bit.pcm", ""),
                                              testing::Pair("7_voip_cta_ur_0x10.bin", headed)));

    const byte_buffer_t small = {2, open};
    phone.clear_log();
    dump_data(&handle, &small, 3, 0);
    dump_data(&handle, &small, 1, kDumpPoints);
    dump_data(&handle, nullptr, 0, 0);
    EXPECT_EQ(phone.log().size(), 3u);
}

TEST_F(Diagnostics, EarlierRecordingsMakeRoomOldestFirst)
{
    const std::string folder = kFolder;
    phone.write(folder + "/20200101-000000_0_voip_nca_ui", std::string(600, 'a'));
    phone.write(folder + "/20200102-000000_0_voip_nca_ui", std::string(500, 'b'));
    phone.write(folder + "/notes", std::string(5000, 'c'));
    init(1, "1000");
    EXPECT_EQ(handle.dump.dump_bytes_total, 1100u);
    dump(0, std::string(100, 'd'));
    EXPECT_EQ(handle.dump.dump_bytes_total, 600u);
    EXPECT_FALSE(phone.exists(folder + "/20200101-000000_0_voip_nca_ui"));
    EXPECT_TRUE(phone.exists(folder + "/20200102-000000_0_voip_nca_ui"));

    // A single write beyond the whole budget.
    open_nca_dump_files_direct(&handle, true);
    dump(0, std::string(1920, 'd'));
    EXPECT_EQ(handle.dump.dump_bytes_total, 1920u);
    close_dump_files(&handle);
    EXPECT_EQ(files().at("0_voip_nca_ui_0.0ch.16bit.pcm").size(), 1920u);
    EXPECT_FALSE(phone.exists(folder + "/20200102-000000_0_voip_nca_ui"));
    EXPECT_TRUE(phone.exists(folder + "/notes"));
}

TEST_F(Diagnostics, RecordingsThatTheOtherDirectionRemovedTakeNoRoom)
{
    const std::string gone = std::string(kFolder) + "/20200101-000000_0_voip_nca_ui";
    const std::string stuck = std::string(kFolder) + "/20200102-000000_0_voip_nca_ui";
    phone.write(gone, std::string(900, 'a'));
    phone.write(stuck, std::string(30, 'b'));
    init(1, "1000");
    std::filesystem::remove(phone.path(gone));
    dump(0, std::string(100, 'c'));
    EXPECT_EQ(handle.dump.dump_bytes_total, 130u);
    EXPECT_EQ(handle.dump.dump_bytes_reserved, 0u);

    // One that can't be removed takes its room for good.
    std::filesystem::remove(phone.path(stuck));
    phone.write(stuck + "/file", "");
    dump(0, std::string(900, 'c'));
    EXPECT_EQ(handle.dump.dump_bytes_reserved, 30u);
    EXPECT_EQ(handle.dump.dump_bytes_total, 930u);
}

TEST_F(Diagnostics, FullBudgetWritesOverFromTheStart)
{
    phone.write(std::string(kFolder) + "/20200101-000000_0_voip_nca_ui", "old");
    init(1 << kDumpHostUplinkIn | 1 << kDumpAlgoUplinkIn, "0x100000028");  // 40 bytes, earlier files go
    EXPECT_TRUE(files().empty());
    const VqeSysConfig config = {{1, 1, 1, 1, 1}, 10, 16000, 0, 0};
    handle.pcm_config[kUplinkIn] = {1, 16000, kPcm16};
    open_nca_dump_files_direct(&handle, true);
    open_cta_dump_files(&handle, &config);
    dump(kDumpHostUplinkIn, std::string(16, 'a'));
    dump(kDumpAlgoUplinkIn, std::string(16, 'b'));
    dump(kDumpAlgoUplinkIn, "0123456789");
    EXPECT_EQ(handle.dump.dump_bytes_total, 30u);  // the header counts
    dump(kDumpHostUplinkIn, "xyz");
    close_dump_files(&handle);
    const auto recorded = files();
    EXPECT_EQ(recorded.at("0_voip_nca_ui_16000.1ch.16bit.pcm"), "xyz" + std::string(13, 'a'));
    EXPECT_EQ(recorded.at("5_voip_cta_ui_0x0.bin").substr(20), "0123456789bbbbbb");
}

// The second direction is created while the first one is being recorded.
TEST_F(Diagnostics, RunningRecordingsAreNoEarlierOnes)
{
    init(1 << kDumpHostUplinkIn);
    open_nca_dump_files_direct(&handle, true);
    dump(kDumpHostUplinkIn, "abc");
    g_uplink_handle = &handle;
    for (const char* threshold : {"0x100000001", "1"}) {
        phone.set_property("voip.dump.threshold", threshold);
        algo_handle_t downlink = {};
        downlink.debug_mask = 1 << kDumpHostDownlinkIn;
        dump_init(&downlink);
        char sound[] = "too much";
        const byte_buffer_t buffer = {sizeof(sound), sound};
        dump_data(&downlink, &buffer, sizeof(sound), kDumpHostDownlinkIn);
        dump_deinit(&downlink);
    }
    g_uplink_handle = nullptr;
    close_dump_files(&handle);
    EXPECT_EQ(files().size(), 1u);
    EXPECT_EQ(files().begin()->second, "abc");
}

TEST_F(Diagnostics, TunerFileIsOneLine)
{
    VqeVersion version = {};
    std::memset(version.version, 'v', sizeof(version.version));  // no terminator
    std::strcpy(version.releaseTime, "today");
    handle.debug_mask = ~kDebugTunerFile;
    tuner_info_init(&handle);
    EXPECT_EQ(handle.tuner.file, nullptr);
    handle.debug_mask = kDebugTunerFile;
    handle.nvid = 141;
    tuner_info_init(&handle);
    tuner_info_store(&handle, 0, -500);
    EXPECT_EQ(phone.read(kTunerFile), "version: , release time: , nvid: 141, ul/dl err: 0/-500.\n");
    handle.version = &version;
    tuner_info_store(&handle, 0, 0);
    handle.nvid = 4;
    tuner_info_store(&handle, 0, 7);
    EXPECT_EQ(phone.read(kTunerFile),
              "version: " + std::string(64, 'v') + ", release time: today, nvid: 4, ul/dl err: 0/7.\n");
    tuner_info_deinit(&handle);
    EXPECT_FALSE(phone.exists(kTunerFile));
}
