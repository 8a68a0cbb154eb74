#include <dlfcn.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <thread>

#include "platform/host/test_phone.h"

namespace {

using phone::TestPhone;
using testing::ElementsAre;

TEST(Root, HoldsTheAbsolutePathsOnly)
{
    TestPhone phone;
    phone.write("/vendor/etc/a.txt", "first");
    phone.write("/vendor/etc/b.txt", "second");
    const std::string on_machine = phone.path("/vendor/etc/a.txt");

    FILE* file = phone_fopen("/vendor/etc/a.txt", "r");
    ASSERT_NE(file, nullptr);
    char text[16] = {};
    std::fgets(text, sizeof text, file);
    std::fclose(file);
    EXPECT_STREQ(text, "first");

    struct stat status;
    EXPECT_EQ(phone_stat("/vendor/etc/b.txt", &status), 0);
    EXPECT_EQ(status.st_size, 6);
    dirent** entries = nullptr;
    // The filter drops "." and "..", which a folder listing also holds, so two entries are left;
    // alphasort puts a.txt first.
    const int count = phone_scandir(
        "/vendor/etc", &entries, [](const dirent* entry) { return entry->d_name[0] == '.' ? 0 : 1; }, alphasort);
    ASSERT_EQ(count, 2);
    EXPECT_STREQ(entries[0]->d_name, "a.txt");
    for (int i = 0; i < count; ++i) {
        std::free(entries[i]);
    }
    std::free(entries);

    EXPECT_EQ(phone_mkdir("/vendor/log", 0775), 0);
    const int made = phone_open("/vendor/log/new", O_CREAT | O_WRONLY, 0644);
    EXPECT_GE(made, 0);
    close(made);
    EXPECT_TRUE(phone.exists("/vendor/log/new"));
    EXPECT_EQ(phone_remove("/vendor/log/new"), 0);
    EXPECT_NE(phone_access("/vendor/log/new", F_OK), 0);

    // A relative path is the machine's own, and so is everything without a root.
    EXPECT_EQ(phone::host_path("vendor/etc"), "vendor/etc");
    // With an empty root, host_path puts nothing before an absolute path. The TestPhone keeps its
    // folder's name itself, so it still removes the folder afterwards.
    phone::set_root("");
    EXPECT_EQ(phone_access(on_machine.c_str(), F_OK), 0);
}

TEST(Root, IsGoneWithItsTest)
{
    const std::string before = phone::root();
    std::string folder;
    {
        TestPhone phone;
        phone.write("/data/x", "x");
        folder = phone.path("");
    }
    EXPECT_NE(access(folder.c_str(), F_OK), 0);
    EXPECT_EQ(phone::root(), before);
}

TEST(Log, PrintsThePhonesFormats)
{
    TestPhone phone;
    // Logging mustn't disturb errno, or a caller that logs a failure before reading errno would
    // see another one.
    errno = ENOENT;
    // The {public} mark goes only where it follows a percent sign: %{public}5d acts as %5d and
    // pads -3 to five places, while the last {public} stands before its %u and stays as text.
    phone_log(kPhoneLogInfo, kPhoneLogDomain, "tag", "[%s:%d]: '%{public}s' is %{public}5d%% ({public}%u)", "f", 7,
              "gain", -3, 9u);
    EXPECT_EQ(errno, ENOENT);
    const char* none = nullptr;
    phone_log(kPhoneLogError, kPhoneLogDomain, nullptr, "%{public}s and %{public}zu", none, size_t{5});
    const std::string longer(2000, 'x');
    phone_log(kPhoneLogDebug, kPhoneLogDomain, "tag", "%{public}s", longer.c_str());

    const auto log = phone.log();
    ASSERT_EQ(log.size(), 3u);
    EXPECT_EQ(log[0].text, "[f:7]: 'gain' is    -3% ({public}9)");
    EXPECT_EQ(log[0].tag, "tag");
    EXPECT_EQ(log[0].level, kPhoneLogInfo);
    EXPECT_EQ(log[0].domain, kPhoneLogDomain);
    EXPECT_EQ(log[1].text, "(null) and 5");
    EXPECT_EQ(log[1].tag, "");
    EXPECT_EQ(log[2].text, longer);
}

TEST(Log, GoesToStandardErrorFromALevelUp)
{
    testing::internal::CaptureStderr();
    phone::set_log_level(kPhoneLogWarn);
    phone_log(kPhoneLogInfo, kPhoneLogDomain, "tag", "quiet");
    phone_log(kPhoneLogWarn, kPhoneLogDomain, "tag", "heard\n");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "W tag: heard\n");
}

TEST(Events, TheLastOneIsKept)
{
    TestPhone phone;
    EXPECT_EQ(phone::last_event().name, "");
    // 4000000000 doesn't fit a signed 32-bit number; it must come back without turning negative.
    const PhoneEventParam params[] = {{"SCENE", kPhoneUint32, 4000000000}, {"LEVEL", kPhoneInt16, -90}};
    EXPECT_EQ(phone_write_event("AUDIO", "FAULT", kPhoneEventFault, params, 2), 0);
    const phone::Event event = phone::last_event();
    EXPECT_EQ(event.domain + "/" + event.name, "AUDIO/FAULT");
    ASSERT_EQ(event.params.size(), 2u);
    EXPECT_EQ(event.params[0].value, 4000000000);
    EXPECT_EQ(event.params[1].name, "LEVEL");
    EXPECT_EQ(event.params[1].type, kPhoneInt16);
}

TEST(Properties, AreReadAtEveryCall)
{
    TestPhone phone;
    char value[kPhonePropertySize] = "old";
    EXPECT_EQ(property_get("voip.debug", value, "0"), 1);
    EXPECT_STREQ(value, "0");
    EXPECT_EQ(property_get("voip.debug", value, nullptr), 0);
    EXPECT_STREQ(value, "");

    // The first key reads "# voip.debug" and the second is longer, so neither matches. The third
    // loses its blanks and the carriage return and is split at its first '=', which leaves "a=b",
    // length 3. An empty value counts as unset.
    phone.write(phone::kPropertyFile, "# voip.debug=9\nvoip.debug.more=8\n voip.debug = a=b \r\nvoip.empty=\n");
    EXPECT_EQ(property_get("voip.debug", value, "0"), 3);
    EXPECT_STREQ(value, "a=b");
    EXPECT_EQ(property_get("voip.empty", value, "unset"), 5);

    // The appended line wins over the earlier one. Its 300 digits are cut to 255, which leaves a
    // place for the final zero.
    phone.set_property("voip.debug", std::string(300, '7'));
    EXPECT_EQ(property_get("voip.debug", value, "0"), 255);
    EXPECT_EQ(std::strlen(value), 255u);
}

// Packs a message as the device call takes it: low half of the address, high half, size. The
// address 0x7f12345678 becomes 0x12345678 and 0x7f.
int send_to_dsp(int device, const void* message, uint32_t size)
{
    const auto address = static_cast<uint64_t>(reinterpret_cast<uintptr_t>(message));
    uint32_t record[3] = {static_cast<uint32_t>(address), static_cast<uint32_t>(address >> 32), size};
    return phone_ioctl(device, 0xC00C4170, record);
}

TEST(Dsp, KeepsItsMessages)
{
    TestPhone phone;
    EXPECT_LT(phone_open("/dev/hifi_misc", O_RDWR), 0);
    phone.add_dsp();
    const int device = phone_open("/dev/hifi_misc", O_RDWR);
    ASSERT_GE(device, 0);

    std::vector<uint8_t> first(216, 1), second(216, 2);
    EXPECT_EQ(send_to_dsp(device, first.data(), 216), 0);
    EXPECT_EQ(send_to_dsp(device, second.data(), 216), 0);
    EXPECT_THAT(phone::dsp_messages(), ElementsAre(first, second));
    EXPECT_EQ(phone.read(phone::kDspMessageFile), std::string(216, '\1') + std::string(216, '\2'));

    EXPECT_LT(send_to_dsp(device, first.data(), 200), 0);
    EXPECT_LT(send_to_dsp(device, nullptr, 216), 0);
    int waiting = 0;
    EXPECT_LT(phone_ioctl(device, FIONBIO + 1000, &waiting), 0);  // not the DSP's: the machine decides
    close(device);
    // The descriptor is closed, so this message fails too, and the count stays at the two that
    // were accepted.
    EXPECT_LT(send_to_dsp(device, first.data(), 216), 0);
    EXPECT_EQ(phone::dsp_messages().size(), 2u);
    phone::clear_records();
    EXPECT_TRUE(phone::dsp_messages().empty());
}

TEST(Phone, ServesManyThreads)
{
    TestPhone phone;
    phone.add_dsp();
    constexpr int kThreads = 4, kTimes = 50;
    std::vector<std::thread> threads;
    for (int t = 0; t < kThreads; ++t) {
        // Descriptors are shared by the process: a number that one thread closes may go to
        // another's open at once.
        threads.emplace_back([t] {
            const std::vector<uint8_t> message(216, static_cast<uint8_t>(t));
            for (int i = 0; i < kTimes; ++i) {
                const int device = phone_open("/dev/hifi_misc", O_RDWR);
                send_to_dsp(device, message.data(), 216);
                close(device);
                phone_log(kPhoneLogInfo, kPhoneLogDomain, "thread", "%{public}d", t);
                phone::monitor_called("dmd reset");
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    // Each of the 4 * 50 rounds leaves one message, one log line and one monitor call, so the
    // counts are 200 and the file holds 200 * 216 = 43200 bytes. A lost update would show as a
    // smaller number.
    EXPECT_EQ(phone::dsp_messages().size(), size_t{kThreads * kTimes});
    EXPECT_EQ(phone.read(phone::kDspMessageFile).size(), size_t{kThreads * kTimes * 216});
    EXPECT_EQ(phone.log().size(), size_t{kThreads * kTimes});
    EXPECT_EQ(phone::monitor_count("dmd reset"), kThreads * kTimes);
}

}  // namespace
