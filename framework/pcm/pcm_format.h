// Conversions between the host's interleaved samples (16 bits, 32 bits, or 24
// bits in the low part of a 32-bit container) and planes of one channel each.
// Narrowing drops low bits, it never rounds.
//
// Interleaved: frame f, channel c at f * channels + c. Planar: channel c begins
// at c * frames. `bytes` of a buffer is the room it offers; a call that needs
// more is refused before it writes anything.
#pragma once

#include <cstddef>
#include <cstdint>

#include "framework/pcm/buffers.h"
#include "talkwell/export.h"

extern "C" {

// Flat runs of `count` samples. The last two do the work of the others: `shift` is 16 for 32-bit samples, 8 for 24-bit.
TALKWELL_API void transform_32bit_to_16bit(const byte_buffer_t* dst, const byte_buffer_t* src, size_t count);
TALKWELL_API void transform_24bit_to_16bit(const byte_buffer_t* dst, const byte_buffer_t* src, size_t count);
TALKWELL_API void transform_16bit_to_32bit(const byte_buffer_t* dst, const byte_buffer_t* src, size_t count);
TALKWELL_API void transform_16bit_to_24bit(const byte_buffer_t* dst, const byte_buffer_t* src, size_t count);
TALKWELL_API void transform_xbit_to_16bit(const byte_buffer_t* dst, const byte_buffer_t* src, size_t count, int shift);
TALKWELL_API void transform_16bit_to_xbit(const byte_buffer_t* dst, const byte_buffer_t* src, size_t count, int shift);

// Interleaved to planar: extra destination channels become silence, extra source channels are dropped. 0 or -22.
TALKWELL_API int deinterleave_16bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                    size_t src_channels, size_t frames);
TALKWELL_API int deinterleave_32bit_to_16bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                             size_t src_channels, size_t frames);
TALKWELL_API int deinterleave_24bit_to_16bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                             size_t src_channels, size_t frames);

// Planar to interleaved: extra destination channels repeat the last source channel. 0 or -22.
TALKWELL_API int interleave_16bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                  size_t src_channels, size_t frames);
TALKWELL_API int interleave_16bit_to_32bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                           size_t src_channels, size_t frames);
TALKWELL_API int interleave_16bit_to_24bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                           size_t src_channels, size_t frames);

// `dst` may be `src`. Results are truncated toward zero, then limited.
TALKWELL_API void pcm_16bit_add_db(int16_t* dst, const int16_t* src, size_t count, int16_t gain_db);

// ---- For hosts: nothing in the library calls these ----

TALKWELL_API int deinterleave_32bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                    size_t src_channels, size_t frames);
TALKWELL_API int deinterleave_24bit_to_32bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                             size_t src_channels, size_t frames);
TALKWELL_API int deinterleave_16bit_to_32bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                             size_t src_channels, size_t frames);
TALKWELL_API int interleave_32bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                  size_t src_channels, size_t frames);
TALKWELL_API int interleave_32bit_to_24bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                           size_t src_channels, size_t frames);
TALKWELL_API int interleave_32bit_to_16bit(const byte_buffer_t* dst, size_t dst_channels, const byte_buffer_t* src,
                                           size_t src_channels, size_t frames);

// What interleave_16bit does, for plain arrays.
TALKWELL_API void interlace_16bit(int16_t* dst, const int16_t* src, uint32_t frames, uint32_t channels);

}  // extern "C"
