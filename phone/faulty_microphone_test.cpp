// A hand over the main microphone in the middle of a call, through the module operations.
#include <gtest/gtest.h>

#include "framework/settings/nv_store.h"
#include "phone/test_phone_call.h"

namespace {

using namespace signals;

struct Route {
    uint32_t device;
    int rate;
    double second_db;  // the talker at the second microphone
    int32_t normal_set, fault_set;
};

constexpr int32_t kTo48k = kNvGroups[0].first_48k - kNvGroups[0].first;
constexpr Route kRoutes[] = {{kDeviceHandset, 16000, -12, kNvidHandset, kNvidHandsetMicError},
                             {kDeviceHandset, 48000, -12, kNvidHandset + kTo48k, kNvidHandsetMicError + kTo48k},
                             {kDeviceHandsfree, 16000, -1, kNvidHandsfree, kNvidHandsfreeMicError}};

struct Talk : example_phone::Call {
    static constexpr double kSeconds = 4;

    explicit Talk(const Route& its_route) : route(its_route), voice(speech(route.rate, kSeconds, 1, -26))
    {
        EXPECT_TRUE(dial(route.device, static_cast<uint32_t>(route.rate)));
    }

    // What is sent, with the talker so loud at the main microphone.
    Signal with_main_at(double main_db)
    {
        return send({mix(scaled(voice, main_db), noise(route.rate, kSeconds, 2, -84)),
                     mix(scaled(voice, route.second_db), noise(route.rate, kSeconds, 3, -84))});
    }
    double last_second_db(const Signal& sent) const { return level_db(sent, route.rate, kSeconds - 1, kSeconds); }

    Route route;
    Signal voice;
};

TEST(FaultyMicrophone, ACoveredOneIsReplacedUntilItIsFree)
{
    for (const Route& route : kRoutes) {
        SCOPED_TRACE(route.fault_set);
        Talk call(route);
        const double healthy_db = call.last_second_db(call.with_main_at(0));
        EXPECT_EQ(call.up().mic_check.stat.blocked_frames + call.up().mic_check.stat.disabled_frames, 0u);

        EXPECT_NEAR(call.last_second_db(call.with_main_at(-35)), healthy_db, 5);
        EXPECT_EQ(call.up().nvid, route.fault_set);

        const Signal freed = call.with_main_at(0);
        EXPECT_NEAR(call.last_second_db(freed), healthy_db, 5);
        EXPECT_EQ(call.up().nvid, route.normal_set);
        EXPECT_EQ(call.up().mic_check.stat.blocked_switches[route.device == kDeviceHandset ? kMcHandset : kMcHandsfree],
                  2u);
        EXPECT_LT(std::ranges::max(freed), 0.9 * kFullScale);
    }
}

// The loudspeaker's verdict stands for the rest of the call, the handset's until the microphone is heard again.
TEST(FaultyMicrophone, ADeadOneIsLeft)
{
    for (const Route& route : {kRoutes[0], kRoutes[2]}) {
        SCOPED_TRACE(route.fault_set);
        Talk call(route);
        EXPECT_NEAR(call.last_second_db(call.with_main_at(-200)), call.last_second_db(call.voice), 6);
        EXPECT_EQ(call.up().nvid, route.fault_set);
        call.with_main_at(0);
        EXPECT_EQ(call.up().nvid, route.device == kDeviceHandset ? route.normal_set : route.fault_set);
    }
}

}  // namespace
