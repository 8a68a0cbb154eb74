// Stand-ins for the echo cancellers, noise reducers and the fixed-point chain
// around which the entry layer and the float chains are built. Each writes down
// what it was given and lowers what it works on, so that a test reads the whole
// way of a frame from `calls`.
//
// The inputs play one tone each, and the stand-ins name what they hear by it:
// "mic1-6" is the second microphone, 6 dB below its input.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "algo/float_frame/freq_data.h"
#include "algo/vqe/vqe.h"

constexpr double kToneLevel = 8000;
constexpr int kFirstReference = 6;  // tones 0 .. 5 are microphones

constexpr double tone_hz(int tone)
{
    return 500.0 * (tone + 1);
}

struct FakeModules {
    std::vector<std::string> calls;
    std::map<std::string, int> results;  // by the name of a call; 0 where none is given
    int fft = 1024;
    float music_probability = 0.0f;
    float high_band_ratios[2] = {1.0f, 1.0f};
    uint8_t mic_status = 0;
    std::function<void(const VqeFreqData&)> on_wiener_nr;
};

extern FakeModules fake;
