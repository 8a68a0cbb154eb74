// For debugging: any stage may name a buffer during a frame, and a tool then copies all that
// were named into one packet. The table is process-wide; nothing in the library uses it.
//
//   packet   8 bytes of marker, uint16 count, and for each buffer:
//            uint16 samples, uint16 bytes per sample, its data in whole 16-bit words
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioVoiceDataHook {
    int16_t length;  // samples
    int16_t bytesPerSample;
    const void* data;
};

constexpr int kVoiceDataHooks = 20;

extern "C" {

extern TALKWELL_API AudioVoiceDataHook g_dataHook[kVoiceDataHooks];
extern TALKWELL_API AudioVoiceDataHook* g_pDataHook;  // the next free entry

// Ignored when the table is full.
TALKWELL_API void AudioVoiceAddDataHook(int16_t length, int16_t bytes_per_sample, const void* data);
// Both empty the table and return the bytes written, none for an empty table.
TALKWELL_API int32_t AudioVoiceCopyDataHook10ms(void* out);
// For two frames that named the same buffers in the same order: each pair becomes one buffer of 20 ms.
TALKWELL_API int32_t AudioVoiceCopyDataHook(void* out);

}  // extern "C"
