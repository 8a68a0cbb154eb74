#include "framework/clock.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/host/test_phone.h"

using phone::TestPhone;

TEST(Clock, UnknownClockIsTheMonotonicOne)
{
    TestPhone phone;
    const int64_t before = systemTime(1);
    const int64_t between = systemTime(5);
    EXPECT_GT(before, 0);
    EXPECT_GE(between, before);
    EXPECT_GE(systemTime(1), between);
    EXPECT_TRUE(phone.logged("use type CLOCK_MONOTONIC"));
}

TEST(Clock, DateForFileNames)
{
    char text[16];
    str_localtime(text, sizeof(text));
    EXPECT_THAT(text, testing::MatchesRegex("20[0-9]{6}-[0-9]{6}"));
}
