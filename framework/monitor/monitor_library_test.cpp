/*
 * Tests loading and unloading of the monitor's library against a simulated phone, with the
 * monitor's side recording the calls that reach it. The fixture starts each test from a reset
 * monitor and leaves neither a library nor callbacks behind. The tests follow the life of the
 * library: calls in both directions while it is open, what the same calls answer after it has
 * closed, and loads that must be undone. They share the global tables of the bridge, so each
 * depends on the fixture's cleanup.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "framework/monitor/monitor_bridge.h"
#include "platform/host/monitor_hooks.h"
#include "platform/host/test_phone.h"

namespace {

// Must be the path that voice_vqm_first_init opens by itself, or is_loaded would ask about another
// file.
constexpr const char* kMonitor = "/vendor/lib64/soundfx/libaudio_vqm_arm.so";

struct MonitorLibrary : testing::Test {
    MonitorLibrary() { phone::reset_monitor(); }
    ~MonitorLibrary() override
    {
        kyr_closelibrary();
        // kyr_closelibrary returns early when nothing is open, but voice_vqm_first_init registers
        // its getters even then, so they are cleared here too.
        g_vqm_callbacks = {};
    }

    bool is_loaded(const std::string& on_phone) const
    {
        // RTLD_NOLOAD loads nothing and yields a handle only if the library is already resident.
        // That handle adds a reference, which must be given back or the library could never
        // unload.
        void* library = dlopen(phone.path(on_phone).c_str(), RTLD_LAZY | RTLD_NOLOAD);
        if (library != nullptr) {
            dlclose(library);
        }
        return library != nullptr;
    }

    // Destroyed after the fixture's destructor body, so the library is closed while the phone
    // still exists.
    phone::TestPhone phone;
};

}  // namespace

TEST_F(MonitorLibrary, ItsCallbacksGoBeforeItsCode)
{
    phone.add_monitor();
    ASSERT_EQ(voice_vqm_first_init(&g_vqm_init, sizeof(g_vqm_init)), 0);
    EXPECT_EQ(kyr_openlibrary(kMonitor), 0);
    EXPECT_TRUE(phone.logged("kyr_openlibrary: g_vqmLibInfo.libHandle is already opened"));
    int handle = 0;
    set_voip_handle(&handle);
    EXPECT_EQ(get_voip_handle(), &handle);
    voice_quality_complexity_set(3, 250);
    vqm_rx_spkout_process(nullptr, &handle, 160);

    kyr_closelibrary();  // while the other direction plays on
    EXPECT_FALSE(is_loaded(kMonitor));
    // With the callbacks gone these calls give their fallback answers, and the counts below stay
    // at 1 from the calls made before closing.
    EXPECT_EQ(voice_quality_complexity_set(3, 250), 3);
    EXPECT_EQ(vqm_rx_spkout_process(nullptr, &handle, 160), -1);
    EXPECT_EQ(get_voip_handle(), nullptr);
    EXPECT_EQ(phone::monitor_count("quality complexity"), 1);
    EXPECT_EQ(phone::monitor_count("rx spkout process"), 1);
}

// Calls that the framework itself never makes.
TEST_F(MonitorLibrary, GetsWhatTheHostPassesOn)
{
    phone.add_monitor();
    ASSERT_EQ(voice_vqm_first_init(&g_vqm_init, sizeof(g_vqm_init)), 0);
    // Drops the calls made during the init, so that the list compared below begins with this
    // test's own.
    phone::clear_monitor_calls();
    phone::set_monitor_answer("set_timer_for_bigdata", 7);
    phone::set_monitor_answer("get_timer_for_bigdata", 8);
    EXPECT_EQ(set_timer_for_bigdata(1, 2, 3, 4, 5, 6), 7);
    EXPECT_EQ(get_timer_for_bigdata(6, 5, 4, 3, 2, 1), 8);
    int info = 0;
    voice_quality_set_volume(&info, 9);
    voice_quality_set_3a_info(&info);
    vqm_tx_mic_get_param(&info, 10);
    vqm_tx_codecin_get_param(&info, 11);
    vqm_rx_codecout_get_param(&info, 12);
    vqm_rx_spkout_get_param(&info, 13);

    const auto address = static_cast<int64_t>(reinterpret_cast<intptr_t>(&info));
    // Listed in the order of the calls above. The six different timer arguments would reveal any
    // swapped pair.
    const std::pair<std::string, std::vector<int64_t>> kExpected[] = {
        {"set_timer_for_bigdata", {1, 2, 3, 4, 5, 6}},
        {"get_timer_for_bigdata", {6, 5, 4, 3, 2, 1}},
        {"quality volume", {address, 9}},
        {"quality 3a info", {address}},
        {"tx micin get_param", {10}},
        {"tx codecin get_param", {11}},
        {"rx codecout get_param", {12}},
        {"rx spkout get_param", {13}},
    };
    const std::vector<phone::MonitorCall> calls = phone::monitor_calls();
    // Stops the test on a wrong count, so the loop cannot index past kExpected.
    ASSERT_EQ(calls.size(), std::size(kExpected));
    for (size_t i = 0; i < calls.size(); ++i) {
        EXPECT_EQ(std::pair(calls[i].name, calls[i].arguments), kExpected[i]);
    }
}

TEST_F(MonitorLibrary, UnusableLibraryIsClosedAgain)
{
    phone.add_monitor();
    phone::set_monitor_answer("adsp_vqm_common_set_param", 1);
    // The answer 1 makes the init close the library, yet the init itself still succeeds.
    EXPECT_EQ(voice_vqm_first_init(&g_vqm_init, sizeof(g_vqm_init)), 0);
    EXPECT_FALSE(is_loaded(kMonitor));

    // A library without the monitor's entry points.
    constexpr const char* kOther = "/vendor/lib64/soundfx/libaudio_xml_parser.so";
    phone.link_library(kOther);
    // Reaches the loading code only because the monitor was closed above; an open library would
    // make this return 0.
    EXPECT_EQ(kyr_openlibrary(kOther), -1);
    EXPECT_TRUE(phone.logged("kyr_sym_for_other, qcom_mvm_cmd_proc is failed"));
    EXPECT_FALSE(is_loaded(kOther));
}
