// Spans of memory that the frame path hands from step to step. They own nothing.
#pragma once

#include <cstddef>

// One host stream of one process call.
struct audio_buffer_t {
    size_t frameCount;  // samples per channel
    void* data;
};

struct byte_buffer_t {
    size_t bytes;
    void* data;
};
