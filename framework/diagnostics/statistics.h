// Numbers about a running call: a timing line for each frame (a debug switch),
// the share of lost buffers, and average levels at an interval.
#pragma once

#include <cstdint>
#include <cstdio>

#include "framework/stream.h"
#include "talkwell/export.h"

struct algo_handle_t;

struct statis_info_t {
    FILE* file;  // timing lines; null while switched off
    // In samples per channel of the host's buffers.
    uint32_t lost_frames[kDirections];
    uint32_t total_frames[kDirections];
};

// Sums of the levels that the algorithms report for each frame, in dB.
struct rms_state_t {
    uint32_t frame_count[kDirections];
    uint32_t frames_per_report[kDirections];  // 0: no report
    int32_t mic_sum[4];
    int32_t out_sum;
    int32_t ref_sum[2];
    int32_t dl_in_sum;
    int32_t dl_out_sum;
    int16_t average[9];  // microphones 0 to 3, uplink output, references 0 and 1, downlink in, downlink out
};

extern "C" {

TALKWELL_API void statis_info_init(algo_handle_t* handle);
// `tag`: "UL NORMAL", "DL NORMAL", "UL ADP" or "DL ADP".
TALKWELL_API int statis_info_store(algo_handle_t* handle, int64_t proc_ns, int64_t algo_ns, const char* tag,
                                   uint32_t direction);
TALKWELL_API void statis_info_print(const statis_info_t* info, uint32_t direction);
TALKWELL_API void statis_info_deinit(algo_handle_t* handle);

TALKWELL_API void rms_init(algo_handle_t* handle);
TALKWELL_API void rms_count(algo_handle_t* handle, bool is_uplink);

}  // extern "C"
