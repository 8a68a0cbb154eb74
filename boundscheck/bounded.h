// Memory, string, print and scan functions that know the room of their
// destination.
//
// Every function is told the capacity of what it writes to, checks its
// arguments in a fixed order (capacity, destination, source, then fit and
// overlap) and only then touches memory. A call does its whole job, or leaves
// the destination as it was (SEC_EINVAL, SEC_ERANGE), or clears it (the codes
// that end in _RESET), so that a caller who ignores the answer never works on
// half a copy.
//
// "Cleared" means: all bytes of the capacity are zero for the memory functions,
// all bytes hold the fill byte for memset_s, the first character is zero for
// the string functions.
//
// No function keeps state between calls; all may run on any thread.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <cwchar>

#include "talkwell/export.h"

inline constexpr int SEC_OK = 0;
inline constexpr int SEC_EINVAL = 22;           // no destination
inline constexpr int SEC_ERANGE = 34;           // capacity is 0 or above the limit
inline constexpr int SEC_EINVAL_RESET = 150;    // no source, or a destination text without end; cleared
inline constexpr int SEC_ERANGE_RESET = 162;    // does not fit, or a count above the limit; cleared
inline constexpr int SEC_EOVERLAP_RESET = 182;  // source and destination overlap; cleared

inline constexpr size_t SEC_MAX_LEN = 0x7FFFFFFF;        // bytes and narrow characters
inline constexpr size_t SEC_WCHAR_MAX_LEN = 0x1FFFFFFF;  // wide characters (4 bytes each)

extern "C" {

// --- Memory. Capacities and counts in bytes, those of the wide variants in
// wide characters.

// The ranges may touch but not overlap. A count of 0 and a copy onto itself do nothing.
TALKWELL_API int memcpy_s(void* destination, size_t capacity, const void* source, size_t count);
// The ranges may overlap.
TALKWELL_API int memmove_s(void* destination, size_t capacity, const void* source, size_t count);
// When the count does not fit, the whole capacity gets the fill byte.
TALKWELL_API int memset_s(void* destination, size_t capacity, int fill, size_t count);

// The same for callers whose blocks are mostly short (up to 64 bytes for a copy,
// 32 for a fill). The ...OptTc forms take capacities above SEC_MAX_LEN too.
TALKWELL_API int memcpy_sOptAsm(void* destination, size_t capacity, const void* source, size_t count);
TALKWELL_API int memcpy_sOptTc(void* destination, size_t capacity, const void* source, size_t count);
TALKWELL_API int memset_sOptAsm(void* destination, size_t capacity, int fill, size_t count);
TALKWELL_API int memset_sOptTc(void* destination, size_t capacity, int fill, size_t count);

TALKWELL_API int wmemcpy_s(wchar_t* destination, size_t capacity, const wchar_t* source, size_t count);
TALKWELL_API int wmemmove_s(wchar_t* destination, size_t capacity, const wchar_t* source, size_t count);

// The version of this family as text, and as a number when `number` is given.
TALKWELL_API const char* GetBastionVersion(uint16_t* number);

// --- Strings. Capacities include the terminator; counts and capacities in characters.

TALKWELL_API int strcpy_s(char* destination, size_t capacity, const char* source);
// At most `count` characters, always terminated. With destination == source the text is cut in place.
TALKWELL_API int strncpy_s(char* destination, size_t capacity, const char* source, size_t count);
TALKWELL_API int strcat_s(char* destination, size_t capacity, const char* source);
TALKWELL_API int strncat_s(char* destination, size_t capacity, const char* source, size_t count);
// The next token, or null. `string` is null to go on where `context` stands.
TALKWELL_API char* strtok_s(char* string, const char* delimiters, char** context);
// One line of standard input without its line end, or null.
TALKWELL_API char* gets_s(char* buffer, size_t capacity);

// What strcpy_s and strncpy_s answer to these arguments; nothing is copied, but a failure clears.
TALKWELL_API int strcpy_error(char* destination, size_t capacity, const char* source);
TALKWELL_API int strncpy_error(char* destination, size_t capacity, const char* source, size_t count);

TALKWELL_API int wcscpy_s(wchar_t* destination, size_t capacity, const wchar_t* source);
// With destination == source nothing is written.
TALKWELL_API int wcsncpy_s(wchar_t* destination, size_t capacity, const wchar_t* source, size_t count);
TALKWELL_API int wcscat_s(wchar_t* destination, size_t capacity, const wchar_t* source);
TALKWELL_API int wcsncat_s(wchar_t* destination, size_t capacity, const wchar_t* source, size_t count);
TALKWELL_API wchar_t* wcstok_s(wchar_t* string, const wchar_t* delimiters, wchar_t** context);

// --- Printing. The answer is the number of characters without the terminator,
// or -1. %n and %a are refused.

// -1 and an empty text when the capacity is too small.
TALKWELL_API int sprintf_s(char* destination, size_t capacity, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
TALKWELL_API int vsprintf_s(char* destination, size_t capacity, const char* format, va_list arguments)
    __attribute__((format(printf, 3, 0)));
// At most `count` characters. A longer text answers -1: its first `count` characters
// stay when they fit into the capacity, else the text is empty.
TALKWELL_API int snprintf_s(char* destination, size_t capacity, size_t count, const char* format, ...)
    __attribute__((format(printf, 4, 5)));
TALKWELL_API int vsnprintf_s(char* destination, size_t capacity, size_t count, const char* format, va_list arguments)
    __attribute__((format(printf, 4, 0)));
// A longer text is cut, and the answer is then capacity - 1.
TALKWELL_API int snprintf_truncated_s(char* destination, size_t capacity, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
TALKWELL_API int vsnprintf_truncated_s(char* destination, size_t capacity, const char* format, va_list arguments)
    __attribute__((format(printf, 3, 0)));
// %s takes narrow text here, only %ls takes wide text.
TALKWELL_API int swprintf_s(wchar_t* destination, size_t capacity, const wchar_t* format, ...);
TALKWELL_API int vswprintf_s(wchar_t* destination, size_t capacity, const wchar_t* format, va_list arguments);

// --- Scanning, for hosts: nothing in the library calls these. The answer is the number
// of fields assigned, or -1. Every %c, %s and %[ takes two arguments: the pointer, and
// the room behind it as an unsigned 32-bit number of characters.

TALKWELL_API int sscanf_s(const char* input, const char* format, ...);
TALKWELL_API int vsscanf_s(const char* input, const char* format, va_list arguments);
TALKWELL_API int swscanf_s(const wchar_t* input, const wchar_t* format, ...);
TALKWELL_API int vswscanf_s(const wchar_t* input, const wchar_t* format, va_list arguments);
TALKWELL_API int scanf_s(const char* format, ...);
TALKWELL_API int vscanf_s(const char* format, va_list arguments);
TALKWELL_API int wscanf_s(const wchar_t* format, ...);
TALKWELL_API int vwscanf_s(const wchar_t* format, va_list arguments);
// The stream stands behind the last character used afterwards.
TALKWELL_API int fscanf_s(FILE* stream, const char* format, ...);
TALKWELL_API int vfscanf_s(FILE* stream, const char* format, va_list arguments);
TALKWELL_API int fwscanf_s(FILE* stream, const wchar_t* format, ...);
TALKWELL_API int vfwscanf_s(FILE* stream, const wchar_t* format, va_list arguments);

}  // extern "C"
