// Reading and writing sound files.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct Sound {
    int rate = 0;  // Hz
    size_t channels = 1;
    std::vector<int16_t> samples;  // interleaved

    size_t frames() const { return samples.size() / channels; }
};

// Any format that libsndfile knows, as 16-bit samples. Throws std::runtime_error
// with one clear line, also for a file of more than `most_channels`.
Sound read_sound(const std::string& path, size_t most_channels);

void write_wav(const std::string& path, const Sound& sound);
