#include "framework/base/clock.h"

#include <gtest/gtest.h>

#include <chrono>
#include <ctime>
#include <string>

#include "platform/host/test_phone.h"

using phone::TestPhone;

TEST(Clock, UnknownClockIsTheMonotonicOne)
{
    TestPhone phone;
    const std::chrono::nanoseconds start = std::chrono::steady_clock::now().time_since_epoch();
    const int64_t before = systemTime(1);
    const int64_t between = systemTime(5);
    EXPECT_GE(before, start.count());
    EXPECT_LT(before, start.count() + 3'600'000'000'000);
    EXPECT_GE(between, before);
    EXPECT_GE(systemTime(1), between);
    EXPECT_TRUE(phone.logged("use type CLOCK_MONOTONIC"));
}

TEST(Clock, DateForFileNames)
{
    const auto now = [] {
        char text[16];
        const time_t seconds = std::time(nullptr);
        std::strftime(text, sizeof text, "%Y%m%d-%H%M%S", std::localtime(&seconds));
        return std::string(text);
    };
    const std::string before = now();
    char text[16];
    str_localtime(text, sizeof(text));
    EXPECT_LE(before, text);
    EXPECT_GE(now(), text);
}
