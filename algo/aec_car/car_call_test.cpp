// The example phone's car kit, through the module operations.
#include <gtest/gtest.h>

#include "phone/test_phone_call.h"

namespace {

using namespace signals;

constexpr int32_t kCarSet = 7;
constexpr int32_t kCarSet48k = 25;

class CarCall : public testing::TestWithParam<int> {};

// The clock of the test: the far end talks from 0 to 6 s and the driver from 6.2 to 7.5 s. So 4 to
// 6 s holds only echo and road noise, after the filters have had 4 s to learn, and 6.3 to 7.5 s
// holds only the driver and the noise.
TEST_P(CarCall, TakesTheEchoOutAndLetsTheDriverThrough)
{
    const int rate = GetParam();
    const Signal near = followed_by(silence(rate, 6.2), speech(rate, 1.3, 3, -26));
    for (const int16_t loudspeakers : {1, 2}) {
        std::vector<Signal> far;
        std::vector<Signal> mics = {mix(near, noise(rate, 7.5, 4, -40, 0.98)),  // the road
                                    mix(delayed(near, 2), noise(rate, 7.5, 5, -40, 0.98))};
        for (uint32_t speaker = 0; speaker < static_cast<uint32_t>(loudspeakers); ++speaker) {
            far.push_back(speech(rate, 6, 1 + speaker, -22));
            for (uint32_t mic = 0; mic < 2; ++mic) {
                mics[mic] = mix(mics[mic], heard_in({2 * speaker + mic, 8.0 + speaker, 0.06, -3}, far.back(), rate));
            }
        }
        ParamBlob set = example_phone::car_kit(rate);
        if (loudspeakers == 2) {
            set.referenceMode = 0;  // a car with two changes this in its set
        }
        example_phone::Call call;
        call.replace(rate == 16000 ? kCarSet : kCarSet48k, set);
        ASSERT_TRUE(call.dial(kDeviceBluetoothScoCar, static_cast<uint32_t>(rate), loudspeakers));
        const Signal sent = call.send(mics, far);
        // What the AGC gives the driver, it gives the echo too.
        const double driver_db = level_db(sent, rate, 6.3, 7.5);
        // The gain is measured on the driver and added to the microphone's level before the
        // comparison. If the chain raises the driver by 5 dB, the echo in the sent signal is 5 dB
        // louder as well, and without the correction the reduction would look 5 dB too small.
        const double gain_db = driver_db - level_db(near, rate, 6.3, 7.5);
        EXPECT_GT(level_db(mics[0], rate, 4, 6) + gain_db - level_db(sent, rate, 4, 6), loudspeakers == 1 ? 26 : 24);
        EXPECT_NEAR(driver_db, -23, 4) << loudspeakers;
    }
}

INSTANTIATE_TEST_SUITE_P(Rates, CarCall, testing::Values(16000, 48000));

}  // namespace
