// Reading and writing 16-bit sound files.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

struct Sound {
    int rate = 0;  // Hz
    std::vector<int16_t> samples;
};

// The first channel of a file. Throws std::runtime_error with one clear line.
Sound read_sound(const std::string& path);

void write_wav(const std::string& path, int rate, int channels, std::span<const int16_t> samples);
