// When a direction turns from voice to music, another parameter set takes over.
// Its first frames are faded in, starting near the loudness of the last ones.
// Works at 48000 Hz only.
#pragma once

#include <cstdint>

#include "algo/vqe/vqe.h"
#include "talkwell/export.h"

struct algo_handle_t;

struct md_fade_state_t {
    uint16_t power_num;
    uint64_t* power_history;  // powers of the last power_num frames; null: no fading
    uint32_t write_index;
    uint8_t start;         // set by the frame path to start a fade
    uint32_t fade_type;    // 0 at first, 1 fade-in, 2 none
    uint32_t coef_index;   // 0 to 8 while fading, 9 when idle
    uint32_t frame_count;  // since the fade started
    uint16_t frames_per_coef;
};

extern "C" {

TALKWELL_API void md_fade_init(md_fade_state_t* fade);
TALKWELL_API void md_fade_deinit(md_fade_state_t* fade);
TALKWELL_API void md_fade_data(algo_handle_t* handle, const VqeFrameStats* stats, VqeIoChannels* io,
                               uint32_t direction);

}  // extern "C"
