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

class Room {
public:
    explicit Room(int rate);

    // One buffer: `microphones` gets kMicrophones interleaved channels.
    void hear(std::span<const int16_t> near_end, std::span<const int16_t> loudspeaker, std::span<int16_t> microphones);

private:
    struct Reflection {
        size_t delay;  // samples
        float gain;
    };
    std::array<std::vector<Reflection>, kMicrophones> paths_;
    std::vector<float> played_;  // ring of what the loudspeaker played
    size_t position_ = 0;
    std::mt19937 random_{1};
    std::array<float, kMicrophones> hum_ = {};
};
