// What an NPU client with callbacks would tell the services. The phone's own calls
// none of them, but whoever waits for a load or an unload counts on them.
#include <gtest/gtest.h>

#include <chrono>
#include <future>

#include "nn_offload/handset.h"
#include "nn_offload/handsfree.h"
#include "platform/host/test_phone.h"

namespace {

// Whether the report wakes a thread that waits for `done`. It needs the same lock,
// so it can't come before the wait.
template <typename Report>
bool wakes(NnModel& model, std::condition_variable& done, Report report)
{
    std::future<void> reported;
    std::unique_lock guard(model.load_lock);
    reported = std::async(std::launch::async, report);
    return done.wait_for(guard, std::chrono::seconds(10)) == std::cv_status::no_timeout;
}

TEST(NnListeners, WakeThoseWhoWaitForALoadOrAnUnload)
{
    phone::TestPhone phone;
    phone.add_npu();
    SetPNRSupportFlag(false);
    DSPInitTaskInstance();
    DSPHandsetInitTaskInstance();
    const struct {
        std::string on;
        int32_t (*load)();
        int32_t (*unload)();
        void (*load_done)(void*, int);
        NnModel& model;
    } kServices[] = {
        {"DSPOn", DSPLoadModel, DSPUnLoadModelAsync, DSPOnLoadDone, handsfree::g_dspNexaImpl},
        {"DSPHandsetOn", DSPHandsetLoadModel, DSPHandsetUnLoadModelAsync, DSPHandsetOnLoadDone, handset::g_dspNexaImpl},
    };
    for (const auto& service : kServices) {
        const std::string& on = service.on;
        NnModel& model = service.model;
        SCOPED_TRACE(on);
        ASSERT_EQ(service.load(), 0);
        const NnListener listener = model.listener;
        EXPECT_TRUE(wakes(model, model.load_done, [&] { service.load_done(nullptr, 11); }));
        EXPECT_TRUE(phone.logged(on + "LoadDone enter, task id = 11"));
        EXPECT_TRUE(wakes(model, model.load_done, [&] { listener.error(nullptr, 12, -5); }));
        EXPECT_TRUE(wakes(model, model.unload_done, [&] { listener.error(nullptr, 12, -5); }));
        EXPECT_TRUE(phone.logged(on + "Error enter taskStamp = 12 errCode = -5"));
        phone.clear_log();
        listener.time_out(nullptr, 13);
        EXPECT_TRUE(phone.logged(on + "TimeOut enter"));
        EXPECT_TRUE(phone.logged("taskStamp = 13"));
        EXPECT_NE(model.listener.unload_done, nullptr);
        EXPECT_TRUE(wakes(model, model.unload_done, [&] { listener.unload_done(nullptr, 14); }));
        EXPECT_TRUE(phone.logged(on + "UnloadDone enter taskStamp = 14"));
        EXPECT_EQ(model.listener.unload_done, nullptr);
        EXPECT_EQ(service.unload(), 0);
    }
    DSPDeinitTaskInstance();
    DSPHandsetDeinitTaskInstance();
}

}  // namespace
