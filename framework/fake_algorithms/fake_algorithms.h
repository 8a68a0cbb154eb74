// The entry layer that the framework's tests work with. It copies frames (the
// first microphone to every uplink output, the far end to every downlink
// output) and does what a test tells it to.
//
// A parameter set says what it needs in its first values: microphones, uplink
// outputs, references, downlink inputs, downlink outputs, frame in ms, rate in
// kHz. A set that begins with 0 gets one output each, two microphones and 10 ms
// at the rate that the framework chose. Further values are what the algorithms
// answer to this set: its Init, its SetParam, and every frame under it.
#pragma once

#include <functional>

#include "algo/vqe/vqe.h"

enum SetAnswer { kInitAnswer = 7, kParamAnswer = 8, kFrameAnswer = 9 };

struct FakeAlgorithms {
    VqeMemSize size = {409600, 0, 0, 1024000};
    int32_t size_result = 0;
    int32_t init_result = 0;
    int32_t param_result = 0;
    int32_t apply_result = 0;
    std::function<void(VqeFrameStats&)> on_apply;  // sees each frame, writes what the algorithms found

    int inits = 0;
    int params = 0;
    int applies = 0;
    int music_modes = 0;       // calls that store a music-detection mode
    VqeSysConfig layout = {};  // of the last Init: that's what frames look like until the next one
};

extern FakeAlgorithms fake;
