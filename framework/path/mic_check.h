// Watches the covered and dead microphones that the uplink reports for every
// frame. When the main microphone of the handset or the hands-free mode is one
// of them, another parameter set takes over; the faults of a call are sent as
// one system event at its end.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct algo_handle_t;

enum McDevice : int { kMcHandset = 0, kMcHandsfree = 1, kMcDevices = 2 };

struct mic_err_stat_t {
    uint32_t checked_frames;
    uint32_t blocked_frames;  // with any blocked microphone
    uint32_t disabled_frames;
    // Frames with a faulty microphone, for handset and hands-free.
    uint32_t top_err[kMcDevices];
    uint32_t right_err[kMcDevices];
    uint32_t left_err[kMcDevices];
    uint32_t head_err[kMcDevices];
    // Changes of the parameter set.
    uint32_t blocked_switches[kMcDevices];
    uint32_t disabled_switches[kMcDevices];
    // Levels when a main microphone was found dead.
    int16_t top_rms;
    int16_t right_rms;
    int16_t left_rms;
    int16_t head_rms;
    uint16_t blocked_rate;  // percent
    uint16_t disabled_rate;
};

struct mic_check_state_t {
    uint8_t main_mic_pos[kMcDevices];       // 0 to 3; 4 while unknown
    uint8_t mic_err_nv[kMcDevices];         // 1 while the set for a faulty microphone is selected
    uint8_t main_mic_disabled[kMcDevices];  // stays 1 until release
    uint32_t unjudged_frames;               // after an Init: so long may a covered microphone pass for a free one
    mic_err_stat_t stat;
};

extern "C" {

TALKWELL_API void mc_init(mic_check_state_t* state);
// 1 when another parameter set has to be selected.
TALKWELL_API int mc_check_mic_state(algo_handle_t* handle);
TALKWELL_API int mc_try_get_mic_err_nvid(const algo_handle_t* handle, int nvid);
TALKWELL_API int mc_show_mic_err_info(algo_handle_t* handle);
TALKWELL_API int hievent_report_mic_err(const mic_err_stat_t* stat, int scene);

}  // extern "C"
