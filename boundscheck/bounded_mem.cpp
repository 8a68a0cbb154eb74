// Bounded copies, moves and fills. The valid case costs one combined test; what
// was wrong is only sorted out on the failing path.
#include <cstring>

#include "boundscheck/bounded.h"
#include "boundscheck/short_copy.h"

namespace {

// Two blocks of `count` bytes may touch, but share no byte. Unsigned distances
// in both directions need no question which block is the lower one.
bool are_apart(const void* a, const void* b, size_t count)
{
    // With `a` 5 bytes above `b` and a count of 5, the distances are 5 and 2^64 - 5, so the blocks
    // just touch and pass. With `a` 4 bytes below `b` the second distance is 4, and they overlap.
    // Equal addresses give 0 both ways and fail for every count but 0.
    const uintptr_t distance = reinterpret_cast<uintptr_t>(a) - reinterpret_cast<uintptr_t>(b);
    return distance >= count && 0 - distance >= count;
}

// A count of 0 and a copy onto itself are false here although they are no errors; they take the
// slow path and get SEC_OK from classify_copy. The upper limit of the capacity is left to the
// callers.
bool can_copy(const void* destination, size_t capacity, const void* source, size_t count)
{
    return count != 0 && count <= capacity && destination != nullptr && source != nullptr &&
           are_apart(destination, source, count);
}

bool is_valid_capacity(size_t capacity)
{
    // A capacity of 0 wraps to the largest size_t and fails, so one comparison holds the range 1
    // to SEC_MAX_LEN.
    return capacity - 1 < SEC_MAX_LEN;
}

// Writes all of the capacity, so callers must have checked the capacity and the destination first.
[[gnu::cold, gnu::noinline]] int clear(void* destination, size_t capacity, int code)
{
    std::memset(destination, 0, capacity);
    return code;
}

// What copies and moves refuse alike: 0, or the answer.
int check_copy(void* destination, size_t capacity, const void* source, size_t count)
{
    // The capacity comes first because the two clears below write that many bytes.
    if (!is_valid_capacity(capacity)) {
        return SEC_ERANGE;
    }
    if (destination == nullptr) {
        return SEC_EINVAL;
    }
    // A missing source is an error even for a count of 0, and it outranks a count that is too
    // large.
    if (source == nullptr) {
        return clear(destination, capacity, SEC_EINVAL_RESET);
    }
    if (count > capacity) {
        return clear(destination, capacity, SEC_ERANGE_RESET);
    }
    return SEC_OK;
}

// Why a copy is not plainly valid; 0 when there was simply nothing to do.
[[gnu::cold, gnu::noinline]] int classify_copy(void* destination, size_t capacity, const void* source, size_t count)
{
    const int code = check_copy(destination, capacity, source, count);
    if (code != SEC_OK) {
        return code;
    }
    // Equal pointers are let through before the overlap test, which they would fail for any count
    // above 0.
    if (destination != source && !are_apart(destination, source, count)) {
        return clear(destination, capacity, SEC_EOVERLAP_RESET);
    }
    return SEC_OK;
}

[[gnu::cold, gnu::noinline]] int classify_fill(void* destination, size_t capacity, int fill)
{
    if (!is_valid_capacity(capacity)) {
        return SEC_ERANGE;
    }
    if (destination == nullptr) {
        return SEC_EINVAL;
    }
    // With capacity and destination in order, only a count above the capacity can have led here.
    std::memset(destination, fill, capacity);
    return SEC_ERANGE_RESET;
}

void copy_any(void* destination, const void* source, size_t count)
{
    if (count > kShortCopyMax) {
        std::memcpy(destination, source, count);
    } else {
        copy_short(destination, source, count);
    }
}

void fill_any(void* destination, int fill, size_t count)
{
    if (count > kShortFillMax) {
        std::memset(destination, fill, count);
    } else {
        // The cast keeps the low byte, as memset does: 0x1A5 fills with 0xA5.
        fill_short(destination, static_cast<uint8_t>(fill), count);
    }
}

}  // namespace

int memcpy_s(void* destination, size_t capacity, const void* source, size_t count)
{
    // No test for a capacity of 0 is needed: can_copy wants a count that is at least 1 and at most
    // the capacity.
    if (capacity <= SEC_MAX_LEN && can_copy(destination, capacity, source, count)) [[likely]] {
        std::memcpy(destination, source, count);
        return SEC_OK;
    }
    return classify_copy(destination, capacity, source, count);
}

int memcpy_sOptAsm(void* destination, size_t capacity, const void* source, size_t count)
{
    if (capacity <= SEC_MAX_LEN && can_copy(destination, capacity, source, count)) [[likely]] {
        copy_any(destination, source, count);
        return SEC_OK;
    }
    return classify_copy(destination, capacity, source, count);
}

int memcpy_sOptTc(void* destination, size_t capacity, const void* source, size_t count)
{
    // The limit is skipped only for a plainly valid copy. Anything else goes to classify_copy,
    // which applies it: an overlap with a capacity above SEC_MAX_LEN answers SEC_ERANGE and clears
    // nothing.
    if (can_copy(destination, capacity, source, count)) [[likely]] {
        copy_any(destination, source, count);
        return SEC_OK;
    }
    return classify_copy(destination, capacity, source, count);
}

int memmove_s(void* destination, size_t capacity, const void* source, size_t count)
{
    // Overlap is no failure here, so check_copy is asked directly instead of classify_copy.
    const int code = check_copy(destination, capacity, source, count);
    if (code != SEC_OK) {
        return code;
    }
    if (destination != source && count != 0) {
        std::memmove(destination, source, count);
    }
    return SEC_OK;
}

int memset_s(void* destination, size_t capacity, int fill, size_t count)
{
    // A capacity of 0 passes when the count is 0 too and there is a destination; the answer is
    // then SEC_OK and nothing is written.
    if (capacity <= SEC_MAX_LEN && destination != nullptr && count <= capacity) [[likely]] {
        std::memset(destination, fill, count);
        return SEC_OK;
    }
    return classify_fill(destination, capacity, fill);
}

int memset_sOptAsm(void* destination, size_t capacity, int fill, size_t count)
{
    if (capacity <= SEC_MAX_LEN && destination != nullptr && count <= capacity) [[likely]] {
        fill_any(destination, fill, count);
        return SEC_OK;
    }
    return classify_fill(destination, capacity, fill);
}

int memset_sOptTc(void* destination, size_t capacity, int fill, size_t count)
{
    if (destination != nullptr && count <= capacity) [[likely]] {
        fill_any(destination, fill, count);
        return SEC_OK;
    }
    return classify_fill(destination, capacity, fill);
}

namespace {

// What the wide variants settle before they go on in bytes: 0, or the answer.
int check_wide(wchar_t* destination, size_t capacity, size_t count)
{
    // Capacity 0 wraps and is refused as well. The largest capacity allowed, 0x1FFFFFFF, makes
    // 0x7FFFFFFC bytes at 4 bytes each, which is still within SEC_MAX_LEN.
    if (capacity - 1 >= SEC_WCHAR_MAX_LEN) {
        return SEC_ERANGE;
    }
    // This must come before any multiplication: a count of 2^62 times 4 would wrap to 0 and look
    // like an empty copy. It also means that a count too large outranks a null destination or
    // source, unlike in the byte forms.
    if (count > capacity) {
        return destination == nullptr ? SEC_ERANGE : clear(destination, capacity * sizeof(wchar_t), SEC_ERANGE_RESET);
    }
    return SEC_OK;
}

}  // namespace

int wmemcpy_s(wchar_t* destination, size_t capacity, const wchar_t* source, size_t count)
{
    // Null pointers and overlap are left to memcpy_s, which gets sizes that can no longer
    // overflow.
    const int code = check_wide(destination, capacity, count);
    return code != SEC_OK ? code : memcpy_s(destination, capacity * sizeof(wchar_t), source, count * sizeof(wchar_t));
}

int wmemmove_s(wchar_t* destination, size_t capacity, const wchar_t* source, size_t count)
{
    const int code = check_wide(destination, capacity, count);
    return code != SEC_OK ? code : memmove_s(destination, capacity * sizeof(wchar_t), source, count * sizeof(wchar_t));
}

const char* GetBastionVersion(uint16_t* number)
{
    constexpr uint16_t kVersion = 0x0510;
    if (number != nullptr) {
        *number = kVersion;
    }
    return "1.1.16";
}
