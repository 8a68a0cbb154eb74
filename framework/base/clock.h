// Time: durations on the frame path, and the date in the names of recordings.
#pragma once

#include <cstddef>
#include <cstdint>

#include "talkwell/export.h"

extern "C" {

// Nanoseconds of clock 0 real time, 1 monotonic, 2 process time, 3 thread time,
// 4 time since boot; 0 when it can't be read.
TALKWELL_API int64_t systemTime(int clock);

// "20260131-235959", for file names.
TALKWELL_API void str_localtime(char* text, size_t size);

}  // extern "C"
