// Stand-ins for the echo cancellers, noise reducers and the fixed-point chain
// around which the entry layer and the float chains are built. Each writes down
// what it was given and lowers what it works on, so that a test reads the whole
// way of a frame from `calls`.
//
// Each family has its own file. Its stand-ins come first on the linker's line and so
// hide the real functions of their names.
//
// The inputs play one tone each, and the stand-ins name what they hear by it:
// "mic1-6" is the second microphone, 6 dB below its input.
#pragma once

#include <cmath>
#include <complex>
#include <functional>
#include <map>
#include <numbers>
#include <numeric>
#include <sstream>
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

// ---- For the stand-ins ----

constexpr int kTones = 10;
constexpr uint32_t kFakeStateBytes = 64;

template <typename... Parts>
std::string text(const Parts&... parts)
{
    std::ostringstream out;
    (out << ... << parts);
    return out.str();
}

template <typename... Details>
int answer(const std::string& name, const Details&... details)
{
    fake.calls.push_back(sizeof...(details) == 0 ? name : text(name, ": ", details...));
    return fake.results[name];
}

std::string describe(int tone, double level);
std::string hear(const std::vector<std::complex<double>>& bins);
std::string hear(const float* spectrum);
std::string hear(float* const (*entries)[kMaxBands], int count);

// Samples; "noise" when they are more than one tone.
template <typename T>
std::string hear(const T* samples, int count, int rate)
{
    if (samples == nullptr) {
        return "nothing";
    }
    int loudest = 0;
    double level = 0;
    for (int tone = 0; tone < kTones; ++tone) {
        std::complex<double> sum = 0;
        for (int i = 0; i < count; ++i) {
            sum += std::polar(1.0, 2 * std::numbers::pi * tone_hz(tone) * i / rate) * static_cast<double>(samples[i]);
        }
        if (2 * std::abs(sum) / count > level) {
            level = 2 * std::abs(sum) / count;
            loudest = tone;
        }
    }
    const double power = std::inner_product(samples, samples + count, samples, 0.0) / count;
    return power > 0.51 * level * level + 1 ? "noise" : describe(loudest, level);
}

void halve(float* spectrum);
void halve_set_a(VqeFreqData* data, int count);
int32_t take_size(uint32_t* size);
