#include "framework/monitor/monitor_bridge.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <vector>

#include "platform/host/test_phone.h"

using testing::ElementsAre;

namespace {

enum Module : int { kEchodet, kMicstem, kQuality, kBigdata, kDmd, kCommon, kEvents, kTxMicin, kTxCodecin, kRxCodecout };
enum Command : int { kInstall = 0, kReset = 1 };

std::vector<int64_t> g_seen;
const resident_info_t kResidentInfoAtLoad = g_resident_info;

template <typename... Values>
int see(Values... values)
{
    g_seen = {static_cast<int64_t>(values)...};
    return 77;
}

template <typename Record>
int install(int module, Record& record, uint32_t length = sizeof(Record))
{
    return voice_dfx_cmd_proc(&record, length, module, kInstall);
}

struct MonitorBridge : testing::Test {
    MonitorBridge() { g_vqm_callbacks = {}; }
    ~MonitorBridge() override { g_vqm_callbacks = {}; }
    phone::TestPhone phone;
};

}  // namespace

TEST_F(MonitorBridge, WithoutCallbacksForwardersAnswerTheirDefault)
{
    int info = 0;
    EXPECT_EQ(init_micblk_param(), 0);
    EXPECT_EQ(micblk_frame_count(-3, 1, 2), -3);
    EXPECT_EQ(micblk_change_nvid_report(4, nullptr, 0), 4);
    EXPECT_EQ(voice_quality_device_used_count(5), 0);
    EXPECT_EQ(voice_quality_set_device_count(&info, 1), &info);
    EXPECT_EQ(voice_quality_set_volume(&info, 1), &info);
    EXPECT_EQ(voice_quality_set_3a_info(&info), &info);
    EXPECT_EQ(voice_quality_3a_feature_count(1, 6), 1);
    EXPECT_EQ(voice_quality_complexity_set(3, 100), 3);
    EXPECT_EQ(voice_3a_report_dmd(1, 80, 0, 12, 99), 1);
    EXPECT_EQ(diagnose_event_fx(1, nullptr, 0), 0);
    EXPECT_EQ(vqm_tx_mic_process(nullptr, nullptr, 160), -1);
    EXPECT_EQ(vqm_rx_spkout_init(nullptr), -1);
    voice_quality_tx_frame_cnt();
    zelvo_voice_timecount_bigdata();
    dmd_report_reset_var();
}

TEST_F(MonitorBridge, InstalledCallbacksGetTheCallsUntilReset)
{
    decltype(vqm_callbacks_t::quality) quality = {};
    quality.complexity_set = [](uint32_t code, uint32_t us) { return see(code, us); };
    install(kQuality, quality, 63);
    EXPECT_TRUE(phone.logged("voice_quality_set_callback_func set args is wrong!"));
    EXPECT_EQ(voice_quality_complexity_set(3, 250), 3);
    install(kQuality, quality);
    EXPECT_EQ(voice_quality_complexity_set(3, 250), 77);
    EXPECT_THAT(g_seen, ElementsAre(3, 250));
    voice_dfx_cmd_proc(nullptr, 0, kQuality, kReset);
    EXPECT_EQ(voice_quality_complexity_set(3, 250), 3);

    vqm_tap_ops_t tap = {};
    tap.process = [](void*, const void*, uint32_t samples) { return see(samples); };
    install(kTxMicin, tap, 16);  // shorter than the record
    voice_dfx_cmd_proc(nullptr, 40, kTxMicin, kInstall);
    EXPECT_EQ(vqm_tx_mic_process(nullptr, nullptr, 160), -1);
    install(kTxMicin, tap);
    EXPECT_EQ(vqm_tx_mic_process(nullptr, nullptr, 160), 77);
    EXPECT_EQ(vqm_tx_codecin_process(nullptr, nullptr, 160), -1);
    voice_dfx_cmd_proc(nullptr, 0, kTxMicin, kReset);
    EXPECT_EQ(vqm_tx_mic_process(nullptr, nullptr, 160), -1);
}

// Callbacks that a reset forgets would be called after the monitor's code is gone.
TEST_F(MonitorBridge, EveryModuleTakesItsWholeRecordAndGivesItBack)
{
    const auto installed = [] {
        const auto* bytes = reinterpret_cast<const uint8_t*>(&g_vqm_callbacks);
        return std::count(bytes, bytes + sizeof g_vqm_callbacks, 0x11);
    };
    std::vector<uint8_t> record(64, 0x11);
    const struct {
        int module;
        uint32_t bytes;
    } cases[] = {{0, 16}, {1, 24}, {2, 64}, {3, 24}, {4, 16}, {7, 40}, {8, 40}, {9, 40}, {10, 40}};
    for (const auto& [module, bytes] : cases) {
        voice_dfx_cmd_proc(record.data(), bytes - 1, module, kInstall);
        EXPECT_EQ(installed(), 0) << module;
        voice_dfx_cmd_proc(record.data(), bytes, module, kInstall);
        EXPECT_EQ(installed(), module == kEchodet ? 12 : bytes) << module;
        voice_dfx_cmd_proc(nullptr, 0, module, kReset);
        EXPECT_EQ(installed(), 0) << module;
    }
}

TEST_F(MonitorBridge, CommonSettingsAreOnlyChecked)
{
    uint64_t settings = 1;
    install(kCommon, settings);
    EXPECT_TRUE(phone.log().empty());
    install(kCommon, settings, 7);
    EXPECT_TRUE(phone.logged("voice_common_set_callback_func set args is wrong!"));
}

TEST_F(MonitorBridge, ResidentInfoAtLoad)
{
    const auto& info = kResidentInfoAtLoad;
    EXPECT_THAT((std::vector<int>{info.scene, info.ul_bypass, info.dl_bypass, info.bt_nrec, info.hac, info.md_mode}),
                ElementsAre(0, 0, 0, 0, 0, -1));
    EXPECT_EQ(info.dl_nvid, 4);
}

TEST_F(MonitorBridge, UnknownCommandsDoNothing)
{
    for (const int module : {-1, 11}) {
        phone.clear_log();
        EXPECT_EQ(voice_dfx_cmd_proc(nullptr, 0, module, kInstall), 0);
        EXPECT_TRUE(phone.logged("voice_dfx_cmd_proc module " + std::to_string(module) + " is not right"));
    }
    phone.clear_log();
    for (int module = 0; module <= 10; ++module) {
        for (const int command : {-1, 2, 4}) {
            EXPECT_EQ(voice_dfx_cmd_proc(nullptr, 0, module, module == kEvents ? 0 : command), 0);
        }
    }
    EXPECT_TRUE(phone.log().empty());
}

TEST_F(MonitorBridge, ReportsLevelsInWholeDb)
{
    static vqm_echodet_report_t report;
    static std::vector<int32_t> values;
    struct {
        int32_t id, unused;
        int (*report)(int32_t, const vqm_echodet_report_t*, uint32_t);
    } slots = {9, 0, [](int32_t id, const vqm_echodet_report_t* got, uint32_t length) {
                   report = *got;
                   values.assign(got->values, got->values + 8);
                   return see(id, length);
               }};
    install(kEchodet, slots);
    VqeAlgoContext context = {};
    VqeFrameStats stats = {};
    echodet_dfx(&context, &stats, 4);  // nobody asks the algorithms yet
    EXPECT_THAT(g_seen, ElementsAre(9, 32));
    EXPECT_EQ(report.device_type, 4);
    EXPECT_THAT(values, testing::Each(0));

    echodet_set_algo_echodet_func(
        [](VqeAlgoContext*, int32_t* out, VqeFrameStats*, int32_t length) {
            for (int i = 0; i < length / 4; ++i) {
                out[i] = (-10 - i) * 32768;
            }
            return 0;
        },
        8);
    echodet_dfx(&context, &stats, 4);
    EXPECT_THAT(report.mic_rms, ElementsAre(-12, -13, -14));
    EXPECT_THAT((std::vector<int>{report.out_rms, report.dl_in_rms, report.dl_out_rms, report.ref_rms}),
                ElementsAre(-17, -10, -11, -15));
    EXPECT_THAT(values, ElementsAre(-10, -11, -12, -13, -14, -15, -16 * 32768, -17));
}

TEST_F(MonitorBridge, CallRecordsCarryTheSmartFlags)
{
    static std::vector<uint8_t> record;
    struct {
        void (*time_count)();
        void (*device_change)(uint32_t, const uint8_t*);
        void (*hangup)(const uint8_t*);
    } slots = {nullptr, [](uint32_t device, const uint8_t* got) { see(device), record.assign(got, got + 16); },
               [](const uint8_t* got) { record.assign(got, got + 16); }};
    install(kBigdata, slots);
    g_bigdata_smartsvm_flag = 0x102;
    g_bigdata_smartlvm_flag = 3;
    voice_bigdata_set_voip_getstatlog_func(AudioVqeVoiceGetStatLog, 8);
    VqeAlgoContext context = {};
    VqeFrameStats stats = {};
    stats.agcLevel[0] = -20;
    stats.micBlocked = 1;
    zelvo_voice_devicechange_updatebigdata(6, &context, &stats);
    EXPECT_THAT(g_seen, ElementsAre(6));
    const std::vector<uint8_t> expected = {70, 90, 1, 0, 0, 0, 0, 2, 0, 3, 0, 0, 0, 0, 0, 0};
    EXPECT_EQ(record, expected);
    record.clear();
    zelvo_voice_hangup_updatebigdata(&context, &stats);
    EXPECT_EQ(record, expected);
    record.clear();
    zelvo_voice_hangup_updatebigdata(nullptr, &stats);
    EXPECT_TRUE(record.empty());
    uint8_t own[16] = {};
    EXPECT_EQ(dfx_voice_get_bigdata(&context, &stats, own), 0);
    EXPECT_TRUE(std::equal(expected.begin(), expected.end(), own));
    EXPECT_EQ(dfx_voice_get_bigdata(&context, nullptr, own), -1);
    g_bigdata_smartsvm_flag = g_bigdata_smartlvm_flag = 0;
}

TEST_F(MonitorBridge, WorksWithoutTheLibrary)
{
    vqm_init_t record = g_vqm_init;
    record.uplink_frames = 5;
    EXPECT_EQ(voice_vqm_first_init(&record, 31), -1);
    EXPECT_EQ(voice_vqm_first_init(&record, 32), 0);
    EXPECT_EQ(record.uplink_frames, 0u);
    EXPECT_EQ(record.command_entry, voice_dfx_cmd_proc);
    EXPECT_EQ(get_voip_handle(), nullptr);
    EXPECT_EQ(set_timer_for_bigdata(1, 2, 3, 4, 5, 6), 0);
    EXPECT_EQ(get_timer_for_bigdata(1, 2, 3, 4, 5, 6), 0);
    EXPECT_EQ(voice_vqm_deinit(&record, 8), -1);
    EXPECT_EQ(voice_vqm_deinit(&record, 32), 0);
    EXPECT_EQ(kyr_openlibrary("/no/such/library.so"), -1);
}
