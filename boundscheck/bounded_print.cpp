// The bounded print functions: they check the caller's arguments and differ in
// what they make of a text that is too long.
#include "boundscheck/bounded.h"
#include "boundscheck/print_engine.h"

namespace {

// Drops whatever was printed so far by zeroing the first character. There must be room for one,
// which is_usable has made sure of.
template <typename Char>
int fail(Char* destination)
{
    *destination = 0;
    return -1;
}

// An unusable call answers -1 and leaves an empty text where there is room for one.
template <typename Char>
bool is_usable(Char* destination, size_t capacity, size_t limit, const Char* format)
{
    // Capacity 0 wraps and fails the same comparison as one above the limit. In both cases nothing
    // may be written, not even a terminator.
    if (destination == nullptr || capacity - 1 >= limit) {
        return false;
    }
    if (format == nullptr) {
        *destination = 0;
    }
    return format != nullptr;
}

}  // namespace

int vsprintf_s(char* destination, size_t capacity, const char* format, va_list arguments)
{
    if (!is_usable(destination, capacity, SEC_MAX_LEN, format)) {
        return -1;
    }
    // The cast cannot overflow, as is_usable has held the capacity to SEC_MAX_LEN, the largest
    // int. A text too long and a bad format both come back negative and are cleared alike.
    const int length = SecVsnprintfImpl(destination, static_cast<int>(capacity), format, arguments);
    return length < 0 ? fail(destination) : length;
}

int vsnprintf_s(char* destination, size_t capacity, size_t count, const char* format, va_list arguments)
{
    if (!is_usable(destination, capacity, SEC_MAX_LEN, format)) {
        return -1;
    }
    // Keeps `count + 1` below within an int.
    if (count >= SEC_MAX_LEN) {
        return fail(destination);
    }
    // Here the capacity is the tighter bound, so a text that is too long gets cleared: "abcdef"
    // with capacity 6 and count 6 leaves nothing. The argument list has not been read yet and can
    // be passed on.
    if (count >= capacity) {
        return vsprintf_s(destination, capacity, format, arguments);
    }
    // One more for the terminator: with count 3, "abcdef" leaves "abc" and answers -1.
    const int length = SecVsnprintfImpl(destination, static_cast<int>(count + 1), format, arguments);
    return length < 0 ? -1 : length;  // a cut text stays
}

int vsnprintf_truncated_s(char* destination, size_t capacity, const char* format, va_list arguments)
{
    if (!is_usable(destination, capacity, SEC_MAX_LEN, format)) {
        return -1;
    }
    const int length = SecVsnprintfImpl(destination, static_cast<int>(capacity), format, arguments);
    // This has to be asked before the general test for failure, which would clear the cut text.
    // Twelve characters in a capacity of 8 keep 7 and answer 7.
    if (length == kPrintTruncated) {
        return static_cast<int>(capacity) - 1;
    }
    return length < 0 ? fail(destination) : length;
}

int vswprintf_s(wchar_t* destination, size_t capacity, const wchar_t* format, va_list arguments)
{
    // The wide limit is lower than the narrow one, so the cast below fits as well.
    if (!is_usable(destination, capacity, SEC_WCHAR_MAX_LEN, format)) {
        return -1;
    }
    const int length = SecVswprintfImpl(destination, static_cast<int>(capacity), format, arguments);
    return length < 0 ? fail(destination) : length;
}

int sprintf_s(char* destination, size_t capacity, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int length = vsprintf_s(destination, capacity, format, arguments);
    va_end(arguments);
    return length;
}

int snprintf_s(char* destination, size_t capacity, size_t count, const char* format, ...)
{
    // The list is read once at most: vsnprintf_s runs the engine itself or hands over to
    // vsprintf_s, not both.
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf_s(destination, capacity, count, format, arguments);
    va_end(arguments);
    return length;
}

int snprintf_truncated_s(char* destination, size_t capacity, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf_truncated_s(destination, capacity, format, arguments);
    va_end(arguments);
    return length;
}

int swprintf_s(wchar_t* destination, size_t capacity, const wchar_t* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int length = vswprintf_s(destination, capacity, format, arguments);
    va_end(arguments);
    return length;
}
