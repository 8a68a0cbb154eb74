// The room around the phone: what its four microphones hear.
//
//   near end --------------------------------(+)--> microphones
//   loudspeaker --> direct path, reflections --^
//   noise -------------------------------------^
#pragma once

#include <array>
#include <cstdint>
#include <random>
#include <span>
#include <vector>

constexpr int kMicrophones = 4;

// How the phone is held.
struct Placement {
    float echo_gain;  // loudspeaker to microphone, on the direct way
    std::array<float, kMicrophones> talker_gains;
};
constexpr Placement kAtTheEar = {0.1f, {0.8f, 0.2f, 0.2f, 0.2f}};
constexpr Placement kHandsFree = {0.3f, {0.5f, 0.45f, 0.4f, 0.35f}};

class Room {
public:
    Room(int rate, const Placement& placement);

    // One buffer: `microphones` gets kMicrophones interleaved channels.
    void hear(std::span<const int16_t> near_end, std::span<const int16_t> loudspeaker, std::span<int16_t> microphones);

private:
    struct Reflection {
        size_t delay;  // samples
        float gain;
    };
    Placement placement_;
    std::array<std::vector<Reflection>, kMicrophones> paths_;
    std::vector<float> played_;  // ring of what the loudspeaker played
    size_t position_ = 0;
    std::mt19937 random_{1};
    std::array<float, kMicrophones> hum_ = {};
};
