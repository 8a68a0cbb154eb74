// Brings one algorithm frame time of a host stream into the 16-bit planes that
// the algorithms read, and back: sample format, resampling, channels.
//
// Each stream whose rate differs from the algorithm's has a resampler of its
// own; the two conversion buffers of a direction are sized by the NV update
// and only grow, so that the frame path allocates nothing.
#pragma once

#include <cstddef>
#include <cstdint>

#include "framework/pcm/buffers.h"
#include "framework/stream.h"
#include "platform/platform.h"
#include "talkwell/export.h"

struct algo_handle_t;

struct transform_info_t {
    resampler_itfe* resamplers[kStreamTypes];  // null where the rates are equal

    // What each resampler was made for.
    uint32_t in_rate[kStreamTypes];
    uint32_t out_rate[kStreamTypes];
    uint32_t channels[kStreamTypes];
    uint32_t time_lap[kStreamTypes];  // ms

    byte_buffer_t resampler_buf[kDirections];  // what the resamplers write
    byte_buffer_t transform_buf[kDirections];  // 16-bit samples before resampling
    size_t resampler_capacity[kDirections];    // 16-bit samples in resampler_buf
};

extern "C" {

// `dst`: algo_byte_lap of the type, at its first channel block. `src`: one algorithm frame time of the host's stream.
TALKWELL_API void in_data_transform(algo_handle_t* handle, const byte_buffer_t* dst, const byte_buffer_t* src,
                                    int type);
// The way back: `dst` is the host's side.
TALKWELL_API void out_data_transform(algo_handle_t* handle, const byte_buffer_t* dst, const byte_buffer_t* src,
                                     int type);

TALKWELL_API int32_t try_create_resampler(algo_handle_t* handle, uint32_t direction);
TALKWELL_API void voip_release_resampler(algo_handle_t* handle, bool is_uplink);
TALKWELL_API void reset_resamplers(algo_handle_t* handle, bool is_uplink);

// Makes the buffer zero-filled and at least `need` bytes large; it never shrinks. 0 or -12, then the old one stays.
// The buffer comes from malloc.
TALKWELL_API int32_t try_alloc_buffer(void** buffer, size_t* bytes, size_t need, const char* name);

TALKWELL_API void transform_info_free(algo_handle_t* handle);

}  // extern "C"
