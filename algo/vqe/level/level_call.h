// The call that the tests of the level stages share: stretches from silence to
// beyond full scale, the same on every machine.
#pragma once

#include "algo/common/test_tools.h"

class LevelCall {
public:
    explicit LevelCall(uint32_t seed) : talker_(seed) {}

    std::vector<int32_t> next(size_t length)
    {
        constexpr int kSixteenths[] = {60, 16, 130, 1, 16, 0, 40, 8};
        constexpr int kStretch = 40;  // frames
        std::vector<int16_t> speech(length);
        talker_.speak(speech, 16000);
        const int gain = kSixteenths[frame_++ / kStretch % 8];
        std::vector<int32_t> samples;
        for (const int16_t sample : speech) {
            samples.push_back(sample * gain / 16);
        }
        return samples;
    }

private:
    Talker talker_;
    int frame_ = 0;
};
