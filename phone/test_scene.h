// Twelve seconds of a call in a room with a humming vent, as each device hears them:
//
//     seconds   0         5   6.5      9      11  12
//     far end   ==========             ========
//     near end                 ===============
#pragma once

#include <vector>

#include "algo/common/test_signals.h"
#include "talkwell/module.h"

namespace example_phone {

struct Device {
    const char* name;
    uint32_t code;
    double echo_db;           // from the loudspeaker to the microphones
    double second_talker_db;  // the talker at the second microphone, against the first
};

constexpr Device kDevices[] = {{"handset", kDeviceHandset, -14, -12},
                               {"headset", kDeviceHeadset, -20, -12},
                               {"loudspeaker", kDeviceHandsfree, -4, -1},
                               {"car", kDeviceBluetoothScoCar, -4, -1}};

struct Scene {
    static constexpr double kSeconds = 12;
    struct Span {
        double from_s, to_s;
    };
    // Where each is alone, once the library has settled.
    static constexpr Span kEcho = {3, 5}, kNoise = {5.6, 6.5}, kTalker = {6.7, 9};

    Scene(const Device& device, int its_rate) : rate(its_rate)
    {
        using namespace signals;
        far_end = followed_by(followed_by(speech(rate, 5, 1, -22), silence(rate, 4)), speech(rate, 2, 1, -22));
        far_end.resize(samples_in(kSeconds, rate));
        const Signal near_end = followed_by(silence(rate, 6.5), speech(rate, 4.5, 2, -28));
        for (uint32_t mic = 0; mic < 2; ++mic) {
            const Signal echo = heard_in({.seed = 1 + mic, .gain_db = device.echo_db}, far_end, rate);
            const Signal talker = scaled(near_end, mic == 0 ? 0 : device.second_talker_db);
            microphones.push_back(mix(mix(echo, talker), noise(rate, kSeconds, 3 + mic, -50, 0.9)));
        }
    }

    double level_db(const signals::Signal& sound, Span span) const
    {
        return signals::level_db(sound, rate, span.from_s, span.to_s);
    }
    // How much less of it is sent than the microphone heard, counted from the talker's gain.
    double reduction_db(const signals::Signal& sent, Span span) const
    {
        const auto gain_db = [&](Span of) { return level_db(sent, of) - level_db(microphones[0], of); };
        return gain_db(kTalker) - gain_db(span);
    }

    int rate;
    signals::Signal far_end;
    std::vector<signals::Signal> microphones;
};

}  // namespace example_phone
