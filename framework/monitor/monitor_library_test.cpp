#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "framework/monitor/monitor_bridge.h"
#include "platform/host/monitor_hooks.h"
#include "platform/host/test_phone.h"

namespace {

constexpr const char* kMonitor = "/vendor/lib64/soundfx/libaudio_vqm_arm.so";

struct MonitorLibrary : testing::Test {
    MonitorLibrary() { phone::reset_monitor(); }
    ~MonitorLibrary() override
    {
        kyr_closelibrary();
        g_vqm_callbacks = {};
    }

    bool is_loaded(const std::string& on_phone) const
    {
        void* library = dlopen(phone.path(on_phone).c_str(), RTLD_LAZY | RTLD_NOLOAD);
        if (library != nullptr) {
            dlclose(library);
        }
        return library != nullptr;
    }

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
    EXPECT_EQ(voice_quality_complexity_set(3, 250), 3);
    EXPECT_EQ(vqm_rx_spkout_process(nullptr, &handle, 160), -1);
    EXPECT_EQ(get_voip_handle(), nullptr);
    EXPECT_EQ(phone::monitor_count("quality complexity"), 1);
    EXPECT_EQ(phone::monitor_count("rx spkout process"), 1);
}

TEST_F(MonitorLibrary, UnusableLibraryIsClosedAgain)
{
    phone.add_monitor();
    phone::set_monitor_answer("adsp_vqm_common_set_param", 1);
    EXPECT_EQ(voice_vqm_first_init(&g_vqm_init, sizeof(g_vqm_init)), 0);
    EXPECT_FALSE(is_loaded(kMonitor));

    // A library without the monitor's entry points.
    constexpr const char* kOther = "/vendor/lib64/soundfx/libaudio_xml_parser.so";
    phone.link_library(kOther);
    EXPECT_EQ(kyr_openlibrary(kOther), -1);
    EXPECT_TRUE(phone.logged("kyr_sym_for_other, qcom_mvm_cmd_proc is failed"));
    EXPECT_FALSE(is_loaded(kOther));
}
