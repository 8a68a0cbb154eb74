// The example phone's sets are those that the library takes, each for its device.
#include <gtest/gtest.h>

#include "phone/test_phone_call.h"

namespace {

// Dials each route on an unchanged phone and checks that both directions took the expected id,
// then that speech gets through. The 10 dB margin allows for what the modules do to the level.
TEST(ExamplePhone, HasASetThatIsAcceptedForEachDeviceAndRate)
{
    const struct {
        uint32_t device;
        uint32_t rate;
        int32_t set;
    } routes[] = {{kDeviceHandset, 16000, 1},         {kDeviceHandset, 48000, 19},        {kDeviceHeadset, 16000, 2},
                  {kDeviceHeadset, 48000, 20},        {kDeviceHandsfree, 16000, 4},       {kDeviceHandsfree, 48000, 22},
                  {kDeviceBluetoothScoCar, 16000, 7}, {kDeviceBluetoothScoCar, 48000, 25}};
    for (const auto& route : routes) {
        SCOPED_TRACE(route.set);
        example_phone::Call call;
        ASSERT_TRUE(call.dial(route.device, route.rate));
        EXPECT_EQ(call.up().nvid, route.set);
        EXPECT_EQ(call.down().nvid, route.set);
        const signals::Signal talker = signals::speech(static_cast<int>(route.rate), 1.5, 1, -26);
        EXPECT_NEAR(signals::level_db(call.send({talker, signals::scaled(talker, -6)})), -26, 10);
        EXPECT_NEAR(signals::level_db(call.receive(talker)), -26, 10);
    }
}

// The loudspeaker's set at 16 kHz, id 4, gets a rate inside its record that the library doesn't
// take, while the stream itself stays at 16000 Hz.
TEST(ExamplePhone, ASetWithAnUnknownRateLeavesNothingToTheNextDevice)
{
    for (const int32_t rate : {8000, 32000}) {
        example_phone::Call call;
        call.replace(4, example_phone::loudspeaker(rate));
        EXPECT_FALSE(call.dial(kDeviceHandsfree, 16000));
        // The same open handles move on to the handset, whose set is untouched. The rate is
        // checked before playing, to show that the refused set's 8000 or 32000 did not stay
        // behind.
        ASSERT_TRUE(call.route_to(kDeviceHandset));
        ASSERT_EQ(call.down().algo_config.rate, 16000u);
        EXPECT_NEAR(signals::level_db(call.receive(signals::speech(16000, 1, 1, -26))), -26, 10);
    }
}

}  // namespace
