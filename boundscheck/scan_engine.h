// The engines behind the bounded scan functions: they match an input against a
// format and store what they convert, never beyond the size that follows each
// text's pointer in the argument list.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "boundscheck/scan_source.h"
#include "talkwell/export.h"

inline constexpr int kScanParameterError = -2;

// One directive of the format. Only `consumed` belongs to the whole scan.
struct SecScanState {
    int character = 0;  // read last, or kScanEnd
    int consumed = 0;   // characters, as %n stores them

    int letter = 0;      // of the conversion, in lower case; a set's [ is {
    int size_class = 1;  // -1 char, 0 short, 1 int, 2 long, 3 long long
    bool is_64bit = false;
    bool is_suppressed = false;
    bool has_width = false;
    int width = 0;                // characters that may still be read, when has_width
    int destination_kind = 0;     // for characters and texts: -1 narrow, 0 not said, 1 wide
    void* destination = nullptr;  // where the next character goes
    size_t places = 0;            // characters that still fit there, without the terminator

    uint64_t value = 0;
    bool has_digit = false;
    bool is_negative = false;
    bool has_overflow = false;
};

// The text of a floating-point number. Only ASCII gets into it, so the wide
// engine uses the same.
struct SecFloatText {
    char own[350];
    std::unique_ptr<char[]> large;  // in place of `own` when that is too small
    char* characters = own;
    size_t capacity = sizeof(own);
    size_t length = 0;
};

extern "C" {

// Scan the source and close it. They return the number of fields assigned, -1
// when the input ended before the first directive was done, or kScanParameterError.
TALKWELL_API int SecInputS(SecScanSource* source, const char* format, va_list arguments);
TALKWELL_API int SecInputSW(SecScanSource* source, const wchar_t* format, va_list arguments);

// Read what stands between the % at `format` and the conversion letter, to which
// `format` moves. -1 when the width is too large.
TALKWELL_API int SecDecodeScanQualifier(const char** format, SecScanState* state);
TALKWELL_API int SecDecodeScanQualifierW(const wchar_t** format, SecScanState* state);

// Add the digit that was read last to the value, which always has 64 bits: both kinds do the same.
TALKWELL_API void SecAddHexDigit(SecScanState* state);
TALKWELL_API void SecAddOctalDigit(SecScanState* state);
TALKWELL_API void SecAddDecimalDigit(SecScanState* state);
TALKWELL_API void SecAddHexDigit64(SecScanState* state);
TALKWELL_API void SecAddOctalDigit64(SecScanState* state);
TALKWELL_API void SecAddDecimalDigit64(SecScanState* state);

// Give the value its sign, and its limit when it was too large: for an int and
// smaller, and for 64 bits.
TALKWELL_API void SecFinishScanNumber(SecScanState* state);
TALKWELL_API void SecFinishScanNumber64(SecScanState* state);

// Append the sign (a plus is left out) and the digits that come next to the text.
// -1 when there is no memory.
TALKWELL_API int SecReadFloatSign(SecScanSource* source, SecScanState* state, SecFloatText* text);
TALKWELL_API int SecReadFloatSignW(SecScanSource* source, SecScanState* state, SecFloatText* text);
TALKWELL_API int SecReadFloatDigits(SecScanSource* source, SecScanState* state, SecFloatText* text);
TALKWELL_API int SecReadFloatDigitsW(SecScanSource* source, SecScanState* state, SecFloatText* text);

// Double the room. -1 when there is no memory or the number is absurdly long;
// the wide engine stops at a quarter of the length.
TALKWELL_API int SecGrowFloatBuffer(SecFloatText* text);
TALKWELL_API int SecGrowFloatBufferW(SecFloatText* text);

}  // extern "C"

// Collects a floating-point number; state.has_digit tells whether there is one.
// -1 when there is no memory.
template <typename Char>
int read_float_text(SecScanSource& source, SecScanState& state, SecFloatText& text);

// Reads one more character when the width allows and it is `wanted`; any other
// one stays in the input.
template <typename Char, typename Predicate>
bool accept(SecScanSource& source, SecScanState& state, Predicate wanted)
{
    if (state.has_width && state.width == 0) {
        return false;
    }
    state.character = read_input<Char>(source, state.consumed);
    if (state.character == kScanEnd || !wanted(state.character)) {
        unread_input<Char>(source, state.character, state.consumed);
        return false;
    }
    state.width -= state.has_width;
    return true;
}

// The ] that closes the set whose [ stands at `at`, or null. A ] at the very
// start of a set is a member.
template <typename Char>
const Char* find_set_end(const Char* at)
{
    at += at[1] == '^' ? 2 : 1;
    at += *at == ']';
    while (*at != 0 && *at != ']') {
        ++at;
    }
    return *at != 0 ? at : nullptr;
}
