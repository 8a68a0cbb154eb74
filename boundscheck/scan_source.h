// Where the scan engines read from: a text in memory, a file that is read ahead
// in blocks, or a plain stream that gives one character at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>

#include "talkwell/export.h"

enum ScanSourceKind : uint32_t {
    kScanString = 1,
    kScanFile = 2,
    kScanStream = 4,
    kScanFilled = 8,  // with kScanFile: the buffer has been filled at least once
};

// Lives for one scan. A front end fills in the kind and what belongs to it:
// `at` and `remaining` for a text, `stream` for the others.
struct SecScanSource {
    uint32_t kind = 0;
    std::unique_ptr<char[]> buffer;  // a file's read-ahead, allocated at the first read
    const char* at = nullptr;        // the next character
    size_t remaining = 0;            // bytes from there
    FILE* stream = nullptr;
    long consumed = 0;  // bytes delivered from the buffer and not pushed back
    long start = 0;     // the stream's position before them, behind a byte-order mark
};

constexpr int kScanEnd = -1;

extern "C" {

// The next character, or kScanEnd. Each call adds one to `count`, which is the
// number of characters that the scan has consumed.
TALKWELL_API int SecGetInputChar(SecScanSource* source, int* count);
TALKWELL_API int SecGetInputCharW(SecScanSource* source, int* count);

}  // extern "C"

template <typename Char>
int read_input(SecScanSource& source, int& count)
{
    return sizeof(Char) == 1 ? SecGetInputChar(&source, &count) : SecGetInputCharW(&source, &count);
}

// Takes back the character that was read last. The end of the input stays where
// it is, but leaves the count as well.
template <typename Char>
void unread_input(SecScanSource& source, int character, int& count);

// Puts a file that was read ahead back to where the scan ended, and drops the buffer.
void close_input(SecScanSource& source);
