// Configuration files of the DSP's multi-band compressor: eight blocks of 256
// 16-bit values, one for each part of the compressor. A file is either the plain
// blocks (.cfg) or XML with a value list for each block (.xml).
#pragma once

#include <cstddef>
#include <cstdint>

constexpr size_t kMbdrcBlocks = 8;
constexpr size_t kMbdrcBlockValues = 256;

struct mbdrc_config_t {
    uint16_t values[kMbdrcBlocks * kMbdrcBlockValues];
    size_t bytes;  // from the start, what the DSP needs; 0 when the file holds no block
};

// Reads a file of the compressor's folder; the name may lead into a subfolder.
// 0, or -38 when the file can't be used as a whole.
int read_mbdrc_config(const char* name, mbdrc_config_t* config);
