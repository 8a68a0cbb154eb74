/*
 * Follows one monitor library from before it exists until after it is closed. take_command plays
 * the receiver of the commands and copies each table into g_installed; installed then picks
 * functions out of those bytes by offset and calls them as the real receiver would. The counts and
 * answers are kept outside the library, so they can be checked at any point, even after dlclose.
 */
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <map>

#include "platform/host/test_phone.h"

namespace {

using testing::ElementsAre;
using testing::Pair;

constexpr char kMonitor[] = "/vendor/lib64/soundfx/libaudio_vqm_arm.so";

// The framework's side: keeps what the monitor installs.
std::map<int, std::vector<uint8_t>> g_installed;

// The table is copied, so its size can be checked later. Other commands are ignored and also
// answer 0.
int take_command(void* data, uint32_t length, int module, int command, ...)
{
    if (command == 0) {
        g_installed[module].assign(static_cast<uint8_t*>(data), static_cast<uint8_t*>(data) + length);
    } else if (command == 1) {
        g_installed.erase(module);
    }
    return 0;
}

template <class Function>
Function installed(int module, size_t offset)
{
    Function function = nullptr;
    // Copied, because the bytes needn't be aligned for a pointer. A module that isn't installed
    // makes at() throw.
    std::memcpy(&function, g_installed.at(module).data() + offset, sizeof function);
    return function;
}

template <class Function>
Function entry_point(void* library, const char* name)
{
    return reinterpret_cast<Function>(dlsym(library, name));
}

TEST(Monitor, CountsTheCallsOfAWholeLife)
{
    phone::TestPhone phone;
    EXPECT_EQ(phone_dlopen(kMonitor, RTLD_LAZY), nullptr);
    phone.add_monitor();
    // Set before the library is opened, and still valid once it is.
    phone::set_monitor_answer("adsp_vqm_common_set_param", -5);
    phone::set_monitor_answer("tx codecin process", 7);

    void* library = phone_dlopen(kMonitor, RTLD_LAZY);
    ASSERT_NE(library, nullptr) << dlerror();
    EXPECT_EQ(entry_point<int (*)()>(library, "adsp_vqm_common_set_param")(), -5);
    int handle = 0;
    entry_point<void (*)(void*)>(library, "set_voip_handle")(&handle);
    EXPECT_EQ(entry_point<void* (*)()>(library, "get_voip_handle")(), &handle);

    const auto set_entry = entry_point<void (*)(decltype(&take_command))>(library, "adsp_voice_dfx_set_callback");
    set_entry(take_command);
    std::map<int, size_t> sizes;
    for (const auto& [module, data] : g_installed) {
        sizes[module] = data.size();
    }
    EXPECT_THAT(sizes, ElementsAre(Pair(0, 16), Pair(1, 24), Pair(2, 64), Pair(3, 24), Pair(4, 16), Pair(7, 40),
                                   Pair(8, 40), Pair(9, 40), Pair(10, 40)));

    // Forgets the calls so far but not the answers: the 7 set above is still expected below.
    phone::clear_records();
    const uint8_t record[16] = {90, 80, 1};
    // Offset 8 is the second pointer of the big data table, 56 the eighth of the quality table and
    // 16 the third of the tap table.
    installed<void (*)(uint32_t, const uint8_t*)>(3, 8)(0x10, record);
    installed<int (*)(uint32_t, uint32_t)>(2, 56)(3, 250);
    EXPECT_EQ(installed<int (*)(void*, const void*, uint32_t)>(8, 16)(nullptr, record, 160), 7);
    const auto calls = phone::monitor_calls();
    ASSERT_EQ(calls.size(), 3u);
    EXPECT_EQ(calls[0].name, "bigdata device change");
    EXPECT_THAT(calls[0].arguments, ElementsAre(0x10));
    EXPECT_EQ(calls[0].data, std::vector<uint8_t>(record, record + 16));
    EXPECT_THAT(calls[1].arguments, ElementsAre(3, 250));
    EXPECT_EQ(phone::monitor_count("tx codecin process"), 1);
    EXPECT_EQ(phone::monitor_count("tx micin process"), 0);
    EXPECT_THROW(phone::monitor_count("tx codec process"), std::invalid_argument);

    // Goes through the entry to take_command, which erases module 8. The removal of all modules
    // that follows meets it a second time, which does no harm.
    EXPECT_EQ(phone::send_monitor_command(nullptr, 0, 8, 1), 0);
    EXPECT_FALSE(g_installed.contains(8));
    set_entry(nullptr);
    EXPECT_TRUE(g_installed.empty());
    EXPECT_EQ(phone::send_monitor_command(nullptr, 0, 8, 1), -1);

    phone::set_monitor_installs(false);
    // The entry is kept although nothing is installed, so the -1 after dlclose comes from the
    // closing.
    set_entry(take_command);
    EXPECT_TRUE(g_installed.empty());

    dlclose(library);
    EXPECT_EQ(phone::send_monitor_command(nullptr, 0, 8, 1), -1);
    // The null and the second take_command; the first call was before clear_records.
    EXPECT_EQ(phone::monitor_count("adsp_voice_dfx_set_callback"), 2);
}

}  // namespace
