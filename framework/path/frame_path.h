// The way of one host buffer through the library: checks, the split into
// algorithm frames (directly or through the frame-size adaptor), conversions,
// the algorithms or a pass-through, and back.
//
// Everything here runs under g_voip_lock on the host's audio thread and
// allocates nothing once a direction is set up.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algo/vqe/vqe.h"
#include "framework/pcm/buffers.h"
#include "framework/pcm/frame_adaptor.h"
#include "talkwell/export.h"
#include "talkwell/module.h"

struct algo_handle_t;

constexpr uint32_t kLogInterval = 512;  // frames between two log lines of the same kind

// Why frames of a direction pass by the algorithms; any bit does it.
enum BypassBit : uint32_t {
    kBypassError = 1u << 0,      // not ready, or the last NV update failed
    kBypassRequested = 1u << 1,  // by the host or an application
    kBypassDebug = 1u << 2,
};

struct bypass_t {
    uint32_t bits;
    int16_t gain_db;  // of what passes by
};

// Frames may find that another parameter set is needed. The update waits for
// the end of the process call, because it moves the buffers that frames use.
struct nv_reselect_t {
    bool wanted;
    bool reinit;
    int32_t refusal;  // why the algorithms refuse frames under a special set, or 0
    bool mic_changed;
    uint32_t mic_device_type;
    int16_t mic_levels[2];
    bool music_changed[2];  // per direction
};

extern "C" {

TALKWELL_API int32_t voip_algo_uplink_process(void* handle, const voip_stream_format_t* format, void** in, void** out);
TALKWELL_API int32_t voip_algo_downlink_process(void* handle, const voip_stream_format_t* format, void** in,
                                                void** out);

TALKWELL_API int32_t process_check(algo_handle_t* handle, const audio_buffer_t* in, const audio_buffer_t* out,
                                   const audio_buffer_t* ref, uint32_t direction);
TALKWELL_API int32_t framecount_check(const algo_handle_t* handle, const audio_buffer_t* in, const audio_buffer_t* ref,
                                      uint32_t direction);
// The buffer's samples per channel, at the algorithms' rate.
TALKWELL_API size_t get_frame_in(algo_handle_t* handle, const audio_buffer_t* in, uint32_t direction);
TALKWELL_API int32_t try_create_adaptor(algo_handle_t* handle, const audio_buffer_t* in, uint32_t direction);

// Frame sizes and byte rates of a direction's host streams, for its adaptor.
algo_adaptor_config_t adaptor_config(algo_handle_t* handle, uint32_t direction);

// One algorithm frame. The buffers hold one algorithm frame time of the host's streams.
TALKWELL_API void uplink_process_once(algo_handle_t* handle, const byte_buffer_t* in, const byte_buffer_t* out,
                                      const byte_buffer_t* ref, const char* tag);
TALKWELL_API void downlink_process_once(algo_handle_t* handle, const byte_buffer_t* in, const byte_buffer_t* out,
                                        const char* tag);

// What the frame-size adaptor calls for each frame; the context is the handle.
TALKWELL_API int32_t uplink_adaptor_callback(void* handle, byte_buffer_t* in, byte_buffer_t* out, byte_buffer_t* ref);
TALKWELL_API int32_t downlink_adaptor_callback(void* handle, byte_buffer_t* in, byte_buffer_t* out, byte_buffer_t* ref);
TALKWELL_API int32_t adp_callback_check(algo_handle_t* handle, const byte_buffer_t* in, const byte_buffer_t* out,
                                        const byte_buffer_t* ref, uint32_t direction);

// Passes a frame by the algorithms: between the algorithm's channel blocks, or from the host's input to its output.
TALKWELL_API void algo_process_bypass(algo_handle_t* handle, VqeIoChannels* io, uint32_t direction);
TALKWELL_API void bypass_data(algo_handle_t* handle, const byte_buffer_t* in, const byte_buffer_t* out,
                              uint32_t dump_point);

}  // extern "C"
