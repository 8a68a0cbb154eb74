// Recordings for field debugging: the sound at ten points of the two paths, and
// a one-line file that says which parameter set is in force. A system property
// switches them, read when a handle is created. Failures here are logged and
// never reach the call.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

#include "algo/vqe/vqe.h"
#include "framework/pcm/buffers.h"
#include "talkwell/export.h"

struct algo_handle_t;

// Points 0 to 4 are the host's streams (`nca` in names), 5 to 9 the same on the
// algorithm side (`cta`).
enum DumpPoint : uint32_t {
    kDumpHostUplinkIn = 0,
    kDumpHostUplinkOut = 1,
    kDumpHostRef = 2,
    kDumpHostDownlinkIn = 3,
    kDumpHostDownlinkOut = 4,
    kDumpAlgoUplinkIn = 5,
    kDumpAlgoUplinkOut = 6,
    kDumpAlgoRef = 7,
    kDumpAlgoDownlinkIn = 8,
    kDumpAlgoDownlinkOut = 9,
    kDumpPoints = 10,
};

// Bits of the debug mask beside those of the ten points.
constexpr uint64_t kDebugUplinkBypass = 1u << 16;
constexpr uint64_t kDebugDownlinkBypass = 1u << 17;
constexpr uint64_t kDebugTunerFile = 1u << 18;
constexpr uint64_t kDebugTimingFile = 1u << 19;

struct dump_hist_t {
    char path[120];
    uint32_t bytes;
};

struct dump_state_t {
    FILE* fps[kDumpPoints];
    uint32_t dump_mask;
    uint8_t dump_single;           // earlier recordings are deleted at the start
    uint32_t dump_threshold;       // bytes that all recordings together may take
    uint32_t dump_bytes_total;     // counted against the threshold
    uint32_t dump_bytes_reserved;  // of these, what can't be won back
    uint32_t hist_index;           // the next earlier recording to remove
    uint32_t hist_num;
    dump_hist_t* hist_name_bytes;  // oldest first
};

struct tuner_state_t {
    FILE* file;
    int32_t ul_err;  // last failures of the algorithms
    int32_t dl_err;
};

extern "C" {

extern const char* const g_dump_name[kDumpPoints];

TALKWELL_API uint64_t get_voip_algo_debug_prop(void);
TALKWELL_API void dump_init(algo_handle_t* handle);
TALKWELL_API void open_nca_dump_files_direct(algo_handle_t* handle, bool is_uplink);
// Call it before the handle takes over the new channel counts.
TALKWELL_API void open_cta_dump_files(algo_handle_t* handle, const VqeSysConfig* config);
TALKWELL_API void dump_data(algo_handle_t* handle, const byte_buffer_t* buffer, size_t bytes, uint32_t point);
TALKWELL_API void close_dump_files(algo_handle_t* handle);
TALKWELL_API void dump_deinit(algo_handle_t* handle);

TALKWELL_API void tuner_info_init(algo_handle_t* handle);
// An error of 0 keeps the stored one.
TALKWELL_API void tuner_info_store(algo_handle_t* handle, int32_t ul_err, int32_t dl_err);
TALKWELL_API void tuner_info_deinit(algo_handle_t* handle);

}  // extern "C"
