// Stands between a host that brings 20 ms at a time and algorithms whose frame
// doesn't divide that, for example 16 ms:
//
//   host's bytes ─► in ring ─► whole algorithm frames ─► callback ─► out ring ─► host's share
//
// The in ring starts with just enough silence (frame - gcd (frame, host's
// bytes)) that every call finds its share of output ready.
#pragma once

#include <cstddef>
#include <cstdint>

#include "framework/pcm/buffers.h"
#include "framework/pcm/ring_buffer.h"
#include "talkwell/export.h"

// Runs one algorithm frame; 0 on success. `ref` is {0, null} without a reference.
using algo_adaptor_callback_t = int32_t (*)(void* context, byte_buffer_t* in, byte_buffer_t* out, byte_buffer_t* ref);

// Bytes of one algorithm frame time of each host stream, and what runs it.
struct algo_adaptor_config_t {
    size_t in_once_rbytes;
    size_t out_once_wbytes;
    size_t ref_once_rbytes;     // 0 without a reference
    uint32_t bytes_per_sec[3];  // input, output, reference
    algo_adaptor_callback_t process_callback;
    void* context;
    const char* name;  // up to 5 characters, or null
};

struct algo_adaptor_stream_t {
    char name[16];
    ring_buffer_t ring;
    byte_buffer_t work;  // the frames of one call in a row
    size_t once_rbytes;  // taken out of the ring at once: algorithm frame (in, ref) or the caller's share (out)
    size_t once_wbytes;  // put into the ring at once: the caller's buffer (in, ref) or algorithm frame (out)
    size_t delay_bytes;  // silence held back
    size_t bytes_per_sec;
};

// All that the rings and work buffers depend on.
struct algo_adaptor_sizes_t {
    size_t caller_in_bytes;  // 0: there are no rings
    size_t frame_bytes[3];   // input, output, reference
    size_t bytes_per_sec[3];
    bool with_ref;

    bool operator==(const algo_adaptor_sizes_t&) const = default;
};

struct algo_adaptor_t {
    char name[6];
    algo_adaptor_stream_t in, out, ref;
    algo_adaptor_callback_t process_callback;
    void* context;
    algo_adaptor_sizes_t built_for;
};

extern "C" {

TALKWELL_API algo_adaptor_t* algo_adaptor_create(const algo_adaptor_config_t* config);
TALKWELL_API int algo_adaptor_set_config(algo_adaptor_t* adaptor, const algo_adaptor_config_t* config);

// Sizes rings and work buffers for the caller's byte count (`in`, or the stored count when it is null) and the frame
// sizes of the last set_config; does nothing when they fit already. `ref`, when not null, adds the reference stream.
// algo_adaptor_process calls it by itself.
TALKWELL_API int algo_adaptor_resize(algo_adaptor_t* adaptor, const byte_buffer_t* in, const byte_buffer_t* ref);

// `out->bytes` is the room on entry, and what was written on return: 0 after a failure. A failure costs this call's
// sound only: the next one starts anew, with silence held back.
TALKWELL_API int algo_adaptor_process(algo_adaptor_t* adaptor, const byte_buffer_t* in, byte_buffer_t* out,
                                      const byte_buffer_t* ref);

TALKWELL_API void algo_adaptor_destroy(algo_adaptor_t* adaptor, bool with_ref);

// The greatest common divisor; with 0, the other number.
TALKWELL_API size_t gcd(size_t a, size_t b);

}  // extern "C"
