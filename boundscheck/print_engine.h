// The engines behind the bounded print functions: one walks narrow formats, its
// twin wide ones. Both convert integers, characters and text themselves and leave
// floating point to the C library.
#pragma once

#include <cstdarg>
#include <cstddef>

#include "talkwell/export.h"

inline constexpr int kPrintFormatError = -1;  // the format or a character's conversion; the text is empty
inline constexpr int kPrintTruncated = -2;    // the first capacity - 1 characters stand

extern "C" {

// Prints into `capacity` characters, terminator included and always written.
// Returns the characters without the terminator, or one of the codes above.
// Without room for a terminator nothing is written: kPrintTruncated.
TALKWELL_API int SecVsnprintfImpl(char* destination, int capacity, const char* format, va_list arguments);
TALKWELL_API int SecVswprintfImpl(wchar_t* destination, int capacity, const wchar_t* format, va_list arguments);

// One floating-point directive by the C library; answers as vsnprintf does. Hidden:
// outside, this name is known without the size.
int SecFormatFloat(char* buffer, size_t size, const char* directive, ...);

}  // extern "C"
