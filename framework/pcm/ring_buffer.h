// A byte ring. A push or a pop moves all its bytes or none.
#pragma once

#include <cstddef>
#include <cstdint>

#include "talkwell/export.h"

// Either position may rest at `end`; it goes back to `base` with the next push or pop.
struct ring_buffer_t {
    char name[12];  // for log lines; the ring functions leave it alone
    uint8_t full;   // the last push made `write` meet `read`
    uint8_t* base;
    size_t size;
    uint8_t* write;
    uint8_t* read;
    uint8_t* end;
};

extern "C" {

// 0 or a negative errno value. After init or create the ring holds `offset` zero bytes.
TALKWELL_API int ring_buffer_init(ring_buffer_t* rb, void* storage, size_t bytes, size_t offset);
TALKWELL_API int ring_buffer_create(ring_buffer_t* rb, size_t bytes, size_t offset);
TALKWELL_API void ring_buffer_deinit(ring_buffer_t* rb);   // forgets the storage
TALKWELL_API void ring_buffer_destroy(ring_buffer_t* rb);  // frees it

TALKWELL_API size_t ring_buffer_readable(const ring_buffer_t* rb);
TALKWELL_API size_t ring_buffer_writable(const ring_buffer_t* rb);
TALKWELL_API int ring_buffer_push(ring_buffer_t* rb, const void* data, size_t bytes);
TALKWELL_API int ring_buffer_pop(ring_buffer_t* rb, void* out, size_t bytes);

// New storage that holds `offset` bytes afterwards: the oldest buffered ones, then zeros. SIZE_MAX keeps all.
TALKWELL_API int ring_buffer_resize(ring_buffer_t* rb, size_t new_bytes, size_t offset);

}  // extern "C"
