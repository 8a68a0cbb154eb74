// The bounded scan functions: each prepares its source for one of the engines.
#include <cstring>
#include <cwchar>

#include "boundscheck/bounded.h"
#include "boundscheck/scan_engine.h"

namespace {

// A scan of an empty text assigns nothing, but its caller may go on to read the
// first text destination: that one becomes an empty text.
template <typename Char>
void clear_first_destination(const Char* input, const Char* format, int (*decode)(const Char**, SecScanState*),
                             va_list arguments)
{
    // Only the first directive is looked at, so for "%d%s" the text behind the number stays as it
    // was.
    while (*format != 0 && *format != '%') {
        ++format;
    }
    SecScanState state;
    // Decoding moves format on to the conversion letter, which the tests below rely on. A
    // suppressed directive has no destination among the arguments, so reading one for it would
    // take what belongs to the next directive.
    if (*format == 0 || decode(&format, &state) != 0 || state.is_suppressed) {
        return;
    }
    const bool is_text = *format == 's' || *format == 'S';
    const bool is_character = *format == 'c' || *format == 'C';
    const bool is_set = *format == '[' && find_set_end(format) != nullptr;
    // %s is emptied whatever the input holds, but %c and a closed set only when the input is
    // empty; an input refused for its length leaves those two alone.
    if (!is_text && !((is_character || is_set) && *input == 0)) {
        return;
    }
    // Kind 1 means wide, and kind 0 leaves it to the letter, where a capital C or S means wide.
    // Otherwise one byte is cleared.
    const bool is_wide =
        state.destination_kind == 1 || (state.destination_kind == 0 && (*format == 'C' || *format == 'S'));
    // The arguments hold the pointer first and then its size as a 32-bit value, so the two reads
    // must keep this order and these types.
    void* const destination = va_arg(arguments, void*);
    const uint32_t size = va_arg(arguments, uint32_t);
    if (destination != nullptr && size != 0) {
        std::memset(destination, 0, is_wide ? sizeof(wchar_t) : 1);
    }
}

// The source points into the caller's text, which must outlive the scan. The size is in bytes and
// leaves out the terminator, so wide callers multiply by sizeof(wchar_t).
SecScanSource text_source(const void* text, size_t bytes)
{
    SecScanSource source;
    source.kind = kScanString;
    source.at = static_cast<const char*>(text);
    source.remaining = bytes;
    return source;
}

SecScanSource stream_source(ScanSourceKind kind, FILE* stream)
{
    SecScanSource source;
    source.kind = kind;
    source.stream = stream;
    return source;
}

// Folds the engine's negative codes into -1; a 0 stays distinct from them.
int count_or_failure(int result)
{
    return result < 0 ? -1 : result;
}

}  // namespace

extern "C" {

// For a scan that cannot run: empties the first destination of the format when it is a text.
TALKWELL_API void SecClearDestBuf(const char* input, const char* format, va_list arguments)
{
    clear_first_destination(input, format, SecDecodeScanQualifier, arguments);
}

TALKWELL_API void SecClearDestBufW(const wchar_t* input, const wchar_t* format, va_list arguments)
{
    clear_first_destination(input, format, SecDecodeScanQualifierW, arguments);
}

}  // extern "C"

int vsscanf_s(const char* input, const char* format, va_list arguments)
{
    if (input == nullptr || format == nullptr) {
        return -1;
    }
    const size_t length = std::strlen(input);
    // An empty input wraps length - 1 round to the largest size_t, so this one comparison refuses
    // both an empty text and one longer than SEC_MAX_LEN.
    if (length - 1 >= SEC_MAX_LEN) {
        // The clearing may read from arguments, so the list must not go to an engine afterwards.
        SecClearDestBuf(input, format, arguments);
        return -1;
    }
    SecScanSource source = text_source(input, length);
    return count_or_failure(SecInputS(&source, format, arguments));
}

int vswscanf_s(const wchar_t* input, const wchar_t* format, va_list arguments)
{
    if (input == nullptr || format == nullptr) {
        return -1;
    }
    const size_t length = std::wcslen(input);
    if (length - 1 >= SEC_WCHAR_MAX_LEN) {
        SecClearDestBufW(input, format, arguments);
        return -1;
    }
    SecScanSource source = text_source(input, length * sizeof(wchar_t));
    return count_or_failure(SecInputSW(&source, format, arguments));
}

int vscanf_s(const char* format, va_list arguments)
{
    if (format == nullptr || stdin == nullptr) {
        return -1;
    }
    SecScanSource source = stream_source(kScanStream, stdin);
    return count_or_failure(SecInputS(&source, format, arguments));
}

int vwscanf_s(const wchar_t* format, va_list arguments)
{
    if (format == nullptr || stdin == nullptr) {
        return -1;
    }
    SecScanSource source = stream_source(kScanStream, stdin);
    return count_or_failure(SecInputSW(&source, format, arguments));
}

int vfscanf_s(FILE* stream, const char* format, va_list arguments)
{
    if (stream == nullptr || format == nullptr) {
        return -1;
    }
    // Standard input takes the path of vscanf_s whichever function is called, so it is read as
    // kScanStream both ways. Other streams are read as kScanFile.
    if (stream == stdin) {
        return vscanf_s(format, arguments);
    }
    SecScanSource source = stream_source(kScanFile, stream);
    return count_or_failure(SecInputS(&source, format, arguments));
}

int vfwscanf_s(FILE* stream, const wchar_t* format, va_list arguments)
{
    if (stream == nullptr || format == nullptr) {
        return -1;
    }
    if (stream == stdin) {
        return vwscanf_s(format, arguments);
    }
    SecScanSource source = stream_source(kScanFile, stream);
    return count_or_failure(SecInputSW(&source, format, arguments));
}

// The count is kept in a variable so that va_end can run before the return.
int sscanf_s(const char* input, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int count = vsscanf_s(input, format, arguments);
    va_end(arguments);
    return count;
}

int swscanf_s(const wchar_t* input, const wchar_t* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int count = vswscanf_s(input, format, arguments);
    va_end(arguments);
    return count;
}

int scanf_s(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int count = vscanf_s(format, arguments);
    va_end(arguments);
    return count;
}

int wscanf_s(const wchar_t* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int count = vwscanf_s(format, arguments);
    va_end(arguments);
    return count;
}

int fscanf_s(FILE* stream, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int count = vfscanf_s(stream, format, arguments);
    va_end(arguments);
    return count;
}

int fwscanf_s(FILE* stream, const wchar_t* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int count = vfwscanf_s(stream, format, arguments);
    va_end(arguments);
    return count;
}
