#include "boundscheck/scan_engine.h"

#include <locale.h>
#include <stdlib.h>

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <cwctype>
#include <new>

#include "boundscheck/bounded.h"

namespace {

constexpr int kMaxBeforeDigit = 21'474'836;  // a width before one more digit

enum class Step {
    kGoOn,
    kEnd,    // the scan ends with what it has
    kError,  // a mistake of the caller, not of the input
};

// Bit tables of a set's members; wide characters beyond the table are in no set.
template <typename Char>
constexpr size_t kSetSize = sizeof(Char) == 1 ? 0x100 : 0x10000;

template <typename Char>
struct Scan {
    explicit Scan(SecScanSource& input) : source(input) {}

    SecScanSource& source;
    va_list arguments;
    SecScanState state;
    SecFloatText text;
    uint8_t narrow_set[kSetSize<char> / 8];
    std::unique_ptr<uint8_t[]> wide_set;
    bool is_complement = false;
    int assigned = 0;
    int completed = 0;  // assigned, suppressed, or %n
};

// Texts end at these, whatever the locale says.
bool is_plain_space(int character)
{
    return character == ' ' || (character >= 9 && character <= 13);
}

template <typename Char>
bool is_space(int character)
{
    return sizeof(Char) == 1 ? is_plain_space(character) : std::iswspace(static_cast<wint_t>(character)) != 0;
}

// A format's character as the input would deliver it.
template <typename Char>
int code_of(Char character)
{
    return sizeof(Char) == 1 ? static_cast<uint8_t>(character) : static_cast<int>(character);
}

template <typename Char>
int read(Scan<Char>& scan)
{
    return scan.state.character = read_input<Char>(scan.source, scan.state.consumed);
}

template <typename Char>
void unread(Scan<Char>& scan)
{
    unread_input<Char>(scan.source, scan.state.character, scan.state.consumed);
}

template <typename Char>
void skip_space(Scan<Char>& scan)
{
    while (is_space<Char>(read(scan))) {
    }
    unread(scan);
}

// The next pointer of the argument list; null is the caller's mistake.
template <typename Char>
void* take_pointer(Scan<Char>& scan)
{
    return va_arg(scan.arguments, void*);
}

// ---- Qualifiers -------------------------------------------------------------

template <typename Char>
int decode_qualifier(const Char*& at, SecScanState& state)
{
    for (++at;; ++at) {
        if (*at >= '0' && *at <= '9') {
            if (state.width > kMaxBeforeDigit) {
                return -1;
            }
            state.width = state.width * 10 + static_cast<int>(*at - '0');
            state.has_width = true;
            continue;
        }
        switch (*at) {
            case '*':
                state.is_suppressed = true;
                break;
            case 'F':
            case 'N':
                break;
            case 'L':
            case 'j':
            case 'q':
            case 't':
            case 'z':
                state.size_class = 3;
                state.is_64bit = true;
                break;
            case 'h':
                --state.size_class;
                state.destination_kind = -1;
                break;
            case 'l':
                state.is_64bit = true;
                if (at[1] == 'l') {
                    ++at;
                    state.size_class = 3;
                } else {
                    state.size_class = 2;
                    state.destination_kind = 1;
                }
                break;
            case 'w':
                state.destination_kind = 1;
                break;
            case 'I':
                if (at[1] == '3' && at[2] == '2') {
                    at += 2;
                    break;
                }
                state.is_64bit = true;
                if (at[1] == '6' && at[2] == '4') {
                    at += 2;
                } else if (at[1] != 'd' && at[1] != 'i' && at[1] != 'o' && at[1] != 'x' && at[1] != 'X') {
                    return 0;  // the I is itself the letter
                }
                break;
            default:
                return 0;
        }
    }
}

// ---- Integers ---------------------------------------------------------------

void store_integer(void* destination, uint64_t value, int size_class)
{
    const size_t size = size_class >= 2 ? 8 : size_class == 1 ? 4 : size_class == 0 ? 2 : 1;
    std::memcpy(destination, &value, size);  // the low bytes come first
}

template <typename Char>
Step scan_integer(Scan<Char>& scan)
{
    SecScanState& state = scan.state;
    if (accept<Char>(scan.source, state, [](int c) { return c == '+' || c == '-'; })) {
        state.is_negative = state.character == '-';
    }

    int radix = state.letter == 'o' ? 8 : state.letter == 'x' || state.letter == 'p' ? 16 : 10;
    if ((state.letter == 'x' || state.letter == 'i') &&
        accept<Char>(scan.source, state, [](int c) { return c == '0'; })) {
        if (accept<Char>(scan.source, state, [](int c) { return c == 'x' || c == 'X'; })) {
            radix = 16;  // needs digits of its own
        } else {
            radix = state.letter == 'i' ? 8 : 16;
            state.has_digit = true;
        }
    }
    const auto is_digit = [radix](int c) {
        const int letter = c | 0x20;
        return (c >= '0' && c <= (radix == 8 ? '7' : '9')) || (radix == 16 && letter >= 'a' && letter <= 'f');
    };
    while (accept<Char>(scan.source, state, is_digit)) {
        state.has_digit = true;
        if (radix == 16) {
            SecAddHexDigit(&state);
        } else if (radix == 8) {
            SecAddOctalDigit(&state);
        } else {
            SecAddDecimalDigit(&state);
        }
    }
    if (!state.has_digit) {
        return Step::kEnd;
    }

    if (state.is_64bit) {
        SecFinishScanNumber64(&state);
    } else {
        SecFinishScanNumber(&state);
    }
    if (!state.is_suppressed) {
        void* const destination = take_pointer(scan);
        if (destination == nullptr) {
            return Step::kError;
        }
        store_integer(destination, state.value, state.is_64bit ? 3 : state.size_class);
        ++scan.assigned;
    }
    return Step::kGoOn;
}

// ---- Floating point ---------------------------------------------------------

template <typename Char>
Step scan_float(Scan<Char>& scan)
{
    SecScanState& state = scan.state;
    if (read_float_text<Char>(scan.source, state, scan.text) != 0 || !state.has_digit) {
        return Step::kEnd;
    }
    if (state.is_suppressed) {
        return Step::kGoOn;
    }
    void* const destination = take_pointer(scan);
    if (destination == nullptr) {
        return Step::kError;
    }

    // The point is always a point here, so the caller's locale must not have a say.
    const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    if (plain == nullptr) {
        return Step::kEnd;
    }
    const double value = strtod_l(scan.text.characters, nullptr, plain);
    freelocale(plain);
    if (state.size_class <= 1) {
        const float single = static_cast<float>(value);
        std::memcpy(destination, &single, sizeof(single));
    } else {
        std::memcpy(destination, &value, sizeof(value));
    }
    ++scan.assigned;
    return Step::kGoOn;
}

// ---- Characters, texts and sets ---------------------------------------------

template <typename Char>
uint8_t* set_table(Scan<Char>& scan)
{
    if (sizeof(Char) == 1) {
        return scan.narrow_set;
    }
    if (scan.wide_set == nullptr) {
        scan.wide_set.reset(new (std::nothrow) uint8_t[kSetSize<Char> / 8]);
    }
    return scan.wide_set.get();
}

void add_to_set(uint8_t* table, size_t first, size_t last, size_t size)
{
    for (size_t i = first; i <= last && i < size; ++i) {
        table[i / 8] |= static_cast<uint8_t>(1 << i % 8);
    }
}

// Reads the members between [ and ]. False when there is no memory.
template <typename Char>
bool read_set(Scan<Char>& scan, const Char* at, const Char* end)
{
    using Code = std::make_unsigned_t<std::conditional_t<sizeof(Char) == 1, char, int32_t>>;
    uint8_t* const table = set_table(scan);
    if (table == nullptr) {
        return false;
    }
    std::memset(table, 0, kSetSize<Char> / 8);
    scan.is_complement = at[1] == '^';
    for (at += scan.is_complement ? 2 : 1; at < end; ++at) {
        const size_t first = static_cast<Code>(*at);
        add_to_set(table, first, first, kSetSize<Char>);
        if (at[1] != '-' || end - at <= 2) {
            continue;
        }
        const size_t last = static_cast<Code>(at[2]);
        if (first <= last) {
            add_to_set(table, first, last, kSetSize<Char>);
        } else {  // no range, three members
            add_to_set(table, '-', '-', kSetSize<Char>);
            add_to_set(table, last, last, kSetSize<Char>);
        }
        at += 2;
    }
    return true;
}

template <typename Char>
bool is_in_set(Scan<Char>& scan, int character)
{
    const size_t code = static_cast<uint32_t>(character);
    return code < kSetSize<Char> && ((set_table(scan)[code / 8] >> code % 8 & 1) != 0) != scan.is_complement;
}

void store_terminator(void* text, bool is_wide)
{
    std::memset(text, 0, is_wide ? sizeof(wchar_t) : 1);
}

// Reads on after the first byte of a multibyte character until it is whole. What
// never becomes one is a question mark.
wchar_t complete_character(Scan<char>& scan)
{
    char bytes[6] = {static_cast<char>(scan.state.character)};
    const size_t most = scan.state.character < 0x80 ? 1 : std::min(sizeof(bytes), MB_CUR_MAX);
    for (size_t length = 1;; ++length) {
        wchar_t whole;
        std::mbstate_t fresh{};
        if (std::mbrtowc(&whole, bytes, length, &fresh) <= length) {
            return whole;
        }
        if (length >= most) {
            return L'?';
        }
        if (read(scan) == kScanEnd) {
            unread(scan);
            return L'?';
        }
        bytes[length] = static_cast<char>(scan.state.character);
    }
}

// Stores the character that was read last. False when it does not fit.
template <typename Char>
bool store_character(Scan<Char>& scan)
{
    SecScanState& state = scan.state;
    if (state.places == 0) {
        return false;
    }
    char bytes[MB_LEN_MAX];
    const void* from = bytes;
    size_t places = 1;
    size_t size = 1;
    wchar_t wide = static_cast<wchar_t>(state.character);
    if (state.destination_kind == 1) {
        if constexpr (sizeof(Char) == 1) {
            wide = complete_character(scan);
        }
        from = &wide;
        size = sizeof(wide);
    } else if (sizeof(Char) == 1) {
        bytes[0] = static_cast<char>(state.character);
    } else {
        std::mbstate_t fresh{};
        places = size = std::wcrtomb(bytes, wide, &fresh);
        if (size > sizeof(bytes)) {
            return true;  // has no narrow form: left out
        }
    }
    if (places > state.places) {
        return false;
    }
    std::memcpy(state.destination, from, size);
    state.destination = static_cast<char*>(state.destination) + size;
    state.places -= places;
    return true;
}

template <typename Char>
Step scan_text(Scan<Char>& scan, const Char*& format)
{
    SecScanState& state = scan.state;
    const bool is_wide = state.destination_kind == 1;
    void* start = nullptr;
    if (!state.is_suppressed) {
        start = state.destination = take_pointer(scan);
        if (start == nullptr) {
            return Step::kError;
        }
        state.places = va_arg(scan.arguments, uint32_t);
        if (state.places == 0 || state.places > (is_wide ? SEC_WCHAR_MAX_LEN : SEC_MAX_LEN)) {
            return Step::kEnd;
        }
        state.places -= state.letter != 'c';
    }
    if (state.letter == '{') {
        const Char* const end = *format == '[' ? find_set_end(format) : nullptr;
        if (end == nullptr && *format == '[' && start != nullptr) {
            store_terminator(start, is_wide);
        }
        if (end == nullptr || !read_set(scan, format, end)) {
            return Step::kEnd;
        }
        format = end;
    }
    if (state.letter == 'c' && !state.has_width) {
        state.has_width = true;
        state.width = 1;
    }

    const auto belongs = [&](int c) {
        return state.letter == 'c' || (state.letter == 's' ? !is_plain_space(c) : is_in_set(scan, c));
    };
    bool has_read = false;
    while (accept<Char>(scan.source, state, belongs)) {
        has_read = true;
        if (start != nullptr && !store_character(scan)) {
            store_terminator(start, is_wide);
            return Step::kEnd;
        }
    }
    if (start == nullptr) {
        return has_read ? Step::kGoOn : Step::kEnd;
    }
    if (state.destination == start) {
        return Step::kEnd;
    }
    if (state.letter != 'c') {
        store_terminator(state.destination, is_wide);
    }
    ++scan.assigned;
    return Step::kGoOn;
}

// ---- The engine -------------------------------------------------------------

template <typename Char>
Step store_consumed(Scan<Char>& scan)
{
    if (!scan.state.is_suppressed) {
        void* const destination = take_pointer(scan);
        if (destination == nullptr) {
            return Step::kError;
        }
        store_integer(destination, static_cast<uint64_t>(scan.state.consumed), scan.state.size_class);
    }
    return Step::kGoOn;
}

// Runs the directive whose % stands at `format`, which moves behind it.
template <typename Char>
Step scan_directive(Scan<Char>& scan, const Char*& format)
{
    SecScanState& state = scan.state;
    const int consumed = state.consumed;
    state = SecScanState{};
    state.consumed = consumed;
    if (decode_qualifier(format, state) != 0) {
        return Step::kError;
    }
    if (state.has_width && state.width == 0) {
        return Step::kEnd;
    }
    if (state.destination_kind == 0) {
        state.destination_kind = *format == 'C' || *format == 'S' ? 1 : -1;
    }
    state.letter = code_of(*format) | 0x20;

    Step step = Step::kGoOn;
    if (state.letter == 'n') {
        step = store_consumed(scan);
    } else {
        if (state.letter != 'c' && state.letter != '{') {
            skip_space(scan);
        }
        if (read(scan) == kScanEnd) {
            return Step::kEnd;
        }
        const int first = state.character;
        unread(scan);
        switch (state.letter) {
            case 'c':
            case 's':
            case '{':
                step = scan_text(scan, format);
                break;
            case 'p':
                state.is_64bit = true;
                [[fallthrough]];
            case 'd':
            case 'i':
            case 'o':
            case 'u':
            case 'x':
                step = scan_integer(scan);
                break;
            case 'e':
            case 'f':
            case 'g':
                step = scan_float(scan);
                break;
            default:  // a character that must come next, such as %
                if (*format == 0 || first != state.letter) {
                    return Step::kError;
                }
                read(scan);
                ++format;
                return Step::kGoOn;
        }
    }
    ++format;
    scan.completed += step == Step::kGoOn;
    return step;
}

template <typename Char>
int scan_input(SecScanSource& source, const Char* format, va_list arguments)
{
    Scan<Char> scan(source);
    va_copy(scan.arguments, arguments);
    Step step = Step::kGoOn;
    while (*format != 0 && step == Step::kGoOn) {
        if (*format == '%') {
            step = scan_directive(scan, format);
        } else if (is_space<Char>(code_of(*format))) {
            skip_space(scan);
            while (is_space<Char>(code_of(*format))) {
                ++format;
            }
        } else if (read(scan) == code_of(*format)) {
            ++format;
        } else {
            unread(scan);
            step = Step::kEnd;
        }
    }
    va_end(scan.arguments);
    memset_s(scan.text.characters, scan.text.capacity, 0, scan.text.capacity);  // the caller's data
    close_input(source);
    if (scan.state.character == kScanEnd) {
        return scan.assigned != 0 || scan.completed != 0 ? scan.assigned : -1;
    }
    return step == Step::kError ? kScanParameterError : scan.assigned;
}

}  // namespace

int SecInputS(SecScanSource* source, const char* format, va_list arguments)
{
    return scan_input(*source, format, arguments);
}

int SecInputSW(SecScanSource* source, const wchar_t* format, va_list arguments)
{
    return scan_input(*source, format, arguments);
}

int SecDecodeScanQualifier(const char** format, SecScanState* state)
{
    return decode_qualifier(*format, *state);
}

int SecDecodeScanQualifierW(const wchar_t** format, SecScanState* state)
{
    return decode_qualifier(*format, *state);
}
