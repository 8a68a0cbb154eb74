// Bounded string copies, concatenations and tokenising, for narrow and wide
// text from the same templates. Capacities and counts are in characters. A text
// is never read beyond the capacity or count that its caller gave.
#include <cstring>

#include "boundscheck/bounded.h"
#include "boundscheck/short_copy.h"

namespace {

template <typename Char>
constexpr size_t kMaxLength = sizeof(Char) == 1 ? SEC_MAX_LEN : SEC_WCHAR_MAX_LEN;

// A text copied within one call: up to this many bytes, terminator included, without calling the C library.
constexpr size_t kInlineCopyMax = 32;

// Both overloads return `most` when no terminator lies within the first `most` characters; callers
// compare the result with the capacity to learn that a text does not fit.
size_t length(const char* text, size_t most)
{
    return strnlen(text, most);
}

size_t length(const wchar_t* text, size_t most)
{
    return wcsnlen(text, most);
}

template <typename Char>
void copy_characters(Char* destination, const Char* source, size_t count)
{
    std::memcpy(destination, source, count * sizeof(Char));
}

template <typename Char>
int clear(Char* destination, int code)
{
    *destination = 0;
    return code;
}

// Whether `upper` lies above `lower` by at most `distance` characters.
template <typename Char>
bool lies_within(const Char* lower, const Char* upper, size_t distance)
{
    // Addresses are compared as integers because < on pointers into different arrays has no
    // specified result. Equal addresses give false, so callers handle a text copied onto itself
    // separately. The distance is inclusive: with 3 characters, a text starting 3 above lies on
    // the other's terminator.
    const uintptr_t low = reinterpret_cast<uintptr_t>(lower);
    const uintptr_t high = reinterpret_cast<uintptr_t>(upper);
    return low < high && high - low <= distance * sizeof(Char);
}

// Whether two texts of `count` characters share a place, terminators included.
template <typename Char>
bool overlap(const Char* a, const Char* b, size_t count)
{
    return lies_within(a, b, count) || lies_within(b, a, count);
}

// The order decides what may be written: a bad capacity or a null destination leaves memory alone,
// and only a missing source empties the destination, by then known to be non-null with a capacity
// of at least 1.
template <typename Char>
int check_pointers(Char* destination, size_t capacity, const Char* source)
{
    // A capacity of 0 wraps round to the largest size_t and fails together with those above the
    // limit.
    if (capacity - 1 >= kMaxLength<Char>) {
        return SEC_ERANGE;
    }
    if (destination == nullptr) {
        return SEC_EINVAL;
    }
    if (source == nullptr) {
        return clear(destination, SEC_EINVAL_RESET);
    }
    return SEC_OK;
}

template <typename Char>
int copy_text(Char* destination, size_t capacity, const Char* source)
{
    const int code = check_pointers(destination, capacity, source);
    if (code != SEC_OK) {
        return code;
    }
    const size_t count = length(source, capacity);
    // No terminator within the capacity means no room for one: "hello" counts 5 and needs a
    // capacity of 6.
    if (count == capacity) {
        return clear(destination, SEC_ERANGE_RESET);
    }
    if (destination == source) {
        return SEC_OK;
    }
    if (overlap(destination, source, count)) {
        return clear(destination, SEC_EOVERLAP_RESET);
    }
    const size_t bytes = (count + 1) * sizeof(Char);
    // The terminator is included, so up to 31 narrow characters take the short way. The overlap
    // check has to come first, as memcpy requires separate ranges.
    if (sizeof(Char) == 1 && bytes <= kInlineCopyMax) {
        copy_short(destination, source, bytes);
    } else {
        std::memcpy(destination, source, bytes);
    }
    return SEC_OK;
}

// The checks of a counted copy up to its count. `done` says that the answer is final.
template <typename Char>
int check_counted_copy(Char* destination, size_t capacity, const Char* source, size_t count, bool& done)
{
    // Set first, so that each early return counts as final; only passing all the checks takes it
    // back. A count of 0 is final too, a success that empties the destination.
    done = true;
    const int code = check_pointers(destination, capacity, source);
    if (code != SEC_OK) {
        return code;
    }
    if (count > kMaxLength<Char>) {
        return clear(destination, SEC_ERANGE_RESET);
    }
    if (count == 0) {
        return clear(destination, SEC_OK);
    }
    done = false;
    return SEC_OK;
}

// A copy onto itself cuts the narrow text at `count` and leaves the wide one as it is.
template <typename Char>
int copy_counted_text(Char* destination, size_t capacity, const Char* source, size_t count)
{
    bool done;
    const int code = check_counted_copy(destination, capacity, source, count, done);
    if (done) {
        return code;
    }
    // Reads no further than the smaller limit, so a source without a terminator is accepted if
    // count is below the capacity. With capacity 5, "hello" passes at count 4 and is refused at
    // count 5.
    const size_t copied = length(source, count < capacity ? count : capacity);
    if (copied == capacity) {
        return clear(destination, SEC_ERANGE_RESET);
    }
    if (destination != source) {
        if (overlap(destination, source, copied)) {
            return clear(destination, SEC_EOVERLAP_RESET);
        }
        copy_characters(destination, source, copied);
    } else if (sizeof(Char) != 1) {
        return SEC_OK;
    }
    // The source may go on past count, so the terminator is written here; for a narrow text copied
    // onto itself this is the cut.
    destination[copied] = 0;
    return SEC_OK;
}

// Appends the `added` characters of source to the `held` ones of destination.
template <typename Char>
int append(Char* destination, size_t capacity, const Char* source, size_t held, size_t added)
{
    // The held length reaches the capacity only when the destination has no terminator within it.
    // An overlap with the held characters still wins: for "abc" with capacity 3, a source at
    // offset 1 gives SEC_EOVERLAP_RESET, one at offset 3 SEC_EINVAL_RESET.
    const bool is_unterminated = held == capacity;
    if (lies_within(destination, source, held + added) || lies_within(source, destination, added)) {
        const bool is_behind = reinterpret_cast<uintptr_t>(destination + held) <= reinterpret_cast<uintptr_t>(source);
        return clear(destination, is_unterminated && is_behind ? SEC_EINVAL_RESET : SEC_EOVERLAP_RESET);
    }
    // A text appended to itself has equal addresses, escapes the overlap test and is refused here.
    // The >= keeps a place for the terminator: 3 held and 2 added need a capacity of 6.
    if (destination == source || held + added >= capacity) {
        return clear(destination, is_unterminated ? SEC_EINVAL_RESET : SEC_ERANGE_RESET);
    }
    copy_characters(destination + held, source, added);
    destination[held + added] = 0;
    return SEC_OK;
}

template <typename Char>
int append_text(Char* destination, size_t capacity, const Char* source)
{
    const int code = check_pointers(destination, capacity, source);
    if (code != SEC_OK) {
        return code;
    }
    const size_t held = length(destination, capacity);
    // Measures the source only up to the room left. If it fills that room, held + added equals the
    // capacity and append refuses it.
    return append(destination, capacity, source, held, length(source, capacity - held));
}

template <typename Char>
int append_counted_text(Char* destination, size_t capacity, const Char* source, size_t count)
{
    const int code = check_pointers(destination, capacity, source);
    if (code != SEC_OK) {
        return code;
    }
    if (count > kMaxLength<Char>) {
        return clear(destination, SEC_ERANGE_RESET);
    }
    return append(destination, capacity, source, length(destination, capacity), length(source, count));
}

template <typename Char>
bool is_one_of(Char character, const Char* set)
{
    while (*set != 0 && *set != character) {
        ++set;
    }
    return *set != 0;
}

// Leading delimiters are skipped, so ",a,;b" gives a and b and no empty tokens. The text is cut in
// place and must therefore be writable.
template <typename Char>
Char* next_token(Char* string, const Char* delimiters, Char** context)
{
    if (delimiters == nullptr || context == nullptr) {
        return nullptr;
    }
    Char* token = string != nullptr ? string : *context;
    if (token == nullptr) {
        return nullptr;
    }
    while (*token != 0 && is_one_of(*token, delimiters)) {
        ++token;
    }
    Char* end = token;
    while (*end != 0 && !is_one_of(*end, delimiters)) {
        ++end;
    }
    *context = end;
    // The delimiter becomes the token's terminator and the next call starts behind it. At the end
    // of the text the context stays on the terminator, so later calls return null.
    if (*end != 0) {
        *end = 0;
        *context = end + 1;
    }
    return end != token ? token : nullptr;
}

}  // namespace

int strcpy_s(char* destination, size_t capacity, const char* source)
{
    return copy_text(destination, capacity, source);
}

int strncpy_s(char* destination, size_t capacity, const char* source, size_t count)
{
    return copy_counted_text(destination, capacity, source, count);
}

int strcat_s(char* destination, size_t capacity, const char* source)
{
    return append_text(destination, capacity, source);
}

int strncat_s(char* destination, size_t capacity, const char* source, size_t count)
{
    return append_counted_text(destination, capacity, source, count);
}

char* strtok_s(char* string, const char* delimiters, char** context)
{
    return next_token(string, delimiters, context);
}

char* gets_s(char* buffer, size_t capacity)
{
    if (buffer == nullptr || capacity - 1 >= SEC_MAX_LEN) {
        return nullptr;
    }
    // At most capacity - 1 characters are stored, so successive calls return a longer line in
    // pieces.
    if (std::fgets(buffer, static_cast<int>(capacity), stdin) == nullptr) {
        return nullptr;
    }
    size_t end = std::strlen(buffer);
    // Removes all trailing \r and \n, so a blank line gives an empty text, not null.
    while (end != 0 && (buffer[end - 1] == '\r' || buffer[end - 1] == '\n')) {
        --end;
    }
    buffer[end] = 0;
    return buffer;
}

// Runs the checks of copy_text up to the length, without copying. Overlap is not tested, so SEC_OK
// does not promise that strcpy_s would accept the same arguments.
int strcpy_error(char* destination, size_t capacity, const char* source)
{
    const int code = check_pointers(destination, capacity, source);
    if (code != SEC_OK) {
        return code;
    }
    return length(source, capacity) == capacity ? clear(destination, SEC_ERANGE_RESET) : SEC_OK;
}

// As with the counted copy, a count of 0 empties the destination and answers SEC_OK.
int strncpy_error(char* destination, size_t capacity, const char* source, size_t count)
{
    bool done;
    const int code = check_counted_copy(destination, capacity, source, count, done);
    if (done) {
        return code;
    }
    return length(source, count < capacity ? count : capacity) == capacity ? clear(destination, SEC_ERANGE_RESET)
                                                                           : SEC_OK;
}

int wcscpy_s(wchar_t* destination, size_t capacity, const wchar_t* source)
{
    return copy_text(destination, capacity, source);
}

int wcsncpy_s(wchar_t* destination, size_t capacity, const wchar_t* source, size_t count)
{
    return copy_counted_text(destination, capacity, source, count);
}

int wcscat_s(wchar_t* destination, size_t capacity, const wchar_t* source)
{
    return append_text(destination, capacity, source);
}

int wcsncat_s(wchar_t* destination, size_t capacity, const wchar_t* source, size_t count)
{
    return append_counted_text(destination, capacity, source, count);
}

wchar_t* wcstok_s(wchar_t* string, const wchar_t* delimiters, wchar_t** context)
{
    return next_token(string, delimiters, context);
}
