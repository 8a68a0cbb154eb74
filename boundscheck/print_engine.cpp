#include "boundscheck/print_engine.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <memory>
#include <new>

#include "boundscheck/bounded.h"
#include "boundscheck/print_format.h"
#include "boundscheck/short_copy.h"

using namespace print_format;

namespace {

// What the largest numbers print beside the digits of the precision.
constexpr int kDoubleExtra = 349;
constexpr int kLongDoubleExtra = 4972;
constexpr int kWorkSize = 512;  // a converted number; so also the most digits that a precision gives

// What a directive prints: a prefix ("-", "0x") and a text, one of narrow and wide.
struct Item {
    const char* narrow = nullptr;
    const wchar_t* wide = nullptr;
    size_t length = 0;
    char prefix[2] = {};
    int prefix_length = 0;
};

// ---- Integers ---------------------------------------------------------------

uint64_t read_integer(uint32_t flags, bool is_signed, Arguments& arguments)
{
    if (flags & (kLongLong | k64Bit | kLong)) {
        return va_arg(arguments.list, uint64_t);
    }
    if (flags & (kChar | kShort)) {
        const int value = va_arg(arguments.list, int);
        if (flags & kChar) {
            return is_signed ? static_cast<uint64_t>(static_cast<int8_t>(value)) : static_cast<uint8_t>(value);
        }
        return is_signed ? static_cast<uint64_t>(static_cast<int16_t>(value)) : static_cast<uint16_t>(value);
    }
    if (flags & (kDifference | kSizeT | kIntMax)) {
        return va_arg(arguments.list, uint64_t);
    }
    const int value = va_arg(arguments.list, int);
    return is_signed ? static_cast<uint64_t>(value) : static_cast<uint32_t>(value);
}

constexpr char kLowerDigits[] = "0123456789abcdefx";
constexpr char kUpperDigits[] = "0123456789ABCDEFX";

constexpr std::array<char, 200> kDecimalPairs = [] {
    std::array<char, 200> pairs{};
    for (size_t i = 0; i < 100; ++i) {
        pairs[2 * i] = static_cast<char>('0' + i / 10);
        pairs[2 * i + 1] = static_cast<char>('0' + i % 10);
    }
    return pairs;
}();

// Writes digits up to `end` and returns where they start. Zero has none.
char* write_decimal(uint64_t value, char* end)
{
    while (value >= 10) {
        end -= 2;
        std::memcpy(end, &kDecimalPairs[value % 100 * 2], 2);
        value /= 100;
    }
    if (value != 0) {
        *--end = static_cast<char>('0' + value);
    }
    return end;
}

char* write_binary(uint64_t value, int bits_per_digit, const char* digits, char* end)
{
    for (; value != 0; value >>= bits_per_digit) {
        *--end = digits[value & ((1u << bits_per_digit) - 1)];
    }
    return end;
}

Item convert_integer(Directive& directive, char letter, Arguments& arguments, char* work)
{
    const bool is_pointer = letter == 'p';
    const bool is_signed = letter == 'd' || letter == 'i';
    if (is_pointer) {
        directive.flags |= kAlternate | k64Bit;
        directive.precision = 0;
    }
    uint64_t value = read_integer(directive.flags, is_signed, arguments);
    const bool is_negative = is_signed && static_cast<int64_t>(value) < 0;
    if (is_negative) {
        value = 0 - value;
    }
    if (!(directive.flags & (kLong | kLongLong | k64Bit | kDifference | kSizeT | kIntMax))) {
        value = static_cast<uint32_t>(value);
    }

    Item item;
    char* const end = work + kWorkSize;
    char* start;
    if (letter == 'x' || letter == 'X' || is_pointer) {
        const char* const digits = letter == 'X' ? kUpperDigits : kLowerDigits;
        start = write_binary(value, 4, digits, end);
        if ((directive.flags & kAlternate) && value != 0) {
            item.prefix[0] = '0';
            item.prefix[1] = digits[16];
            item.prefix_length = 2;
        }
    } else if (letter == 'o') {
        start = write_binary(value, 3, kLowerDigits, end);
    } else {
        start = write_decimal(value, end);
    }

    int least_digits = 1;
    if (directive.precision != kNoPrecision) {
        least_digits = std::min(directive.precision, kWorkSize);
        if (!is_pointer) {
            directive.flags &= ~kZero;
        }
    }
    while (end - start < least_digits) {
        *--start = '0';
    }
    if (letter == 'o' && (directive.flags & kAlternate) && (start == end || *start != '0')) {
        *--start = '0';
    }

    if (is_signed && (is_negative || (directive.flags & (kPlus | kSpace)))) {
        item.prefix[0] = is_negative ? '-' : directive.flags & kPlus ? '+' : ' ';
        item.prefix_length = 1;
    }
    item.narrow = start;
    item.length = static_cast<size_t>(end - start);
    if (is_pointer && value == 0) {
        item.narrow = "(nil)";
        item.length = 5;
        directive.flags &= ~kZero;
    }
    return item;
}

// ---- Characters and text ----------------------------------------------------

// Each engine has its own idea of what c, C, s and S are without a size letter:
// the small letter is narrow text in both, but a wide character in the wide one.
template <typename Char>
bool is_wide_character(uint32_t flags, char letter)
{
    const bool has_size = flags & (kShort | kLong | kWide);
    if (sizeof(Char) == 1) {
        return (flags & (kLong | kWide)) || (letter == 'C' && !has_size);
    }
    return !(flags & kShort) && (letter == 'c' || has_size);
}

template <typename Char>
bool is_wide_text(uint32_t flags, char letter)
{
    return sizeof(Char) == 1 ? is_wide_character<char>(flags, letter == 'S' ? 'C' : 'c') : (flags & kLong) != 0;
}

size_t bounded_length(const char* text, int precision)
{
    if (precision != kNoPrecision) {
        return strnlen(text, static_cast<size_t>(precision));
    }
    const size_t length = std::strlen(text);
    return length <= SEC_MAX_LEN ? length : 0;
}

size_t bounded_length(const wchar_t* text, int precision)
{
    if (precision != kNoPrecision) {
        return wcsnlen(text, static_cast<size_t>(precision));
    }
    const size_t length = std::wcslen(text);
    return length <= SEC_WCHAR_MAX_LEN ? length : 0;
}

template <typename Char>
Item convert_text(Directive& directive, char letter, Arguments& arguments)
{
    directive.flags &= ~kZero;
    Item item;
    const void* const text = va_arg(arguments.list, const void*);
    if (is_wide_text<Char>(directive.flags, letter)) {
        item.wide = text != nullptr ? static_cast<const wchar_t*>(text) : L"(null)";
        item.length = bounded_length(item.wide, directive.precision);
    } else {
        item.narrow = text != nullptr ? static_cast<const char*>(text) : "(null)";
        item.length = bounded_length(item.narrow, directive.precision);
    }
    return item;
}

// ---- Output -----------------------------------------------------------------

template <typename Char>
struct Output {
    Char* at;
    Char* end;
    int status = 0;  // or kPrintFormatError, kPrintTruncated
};

template <typename Char>
void put(Output<Char>& out, Char character)
{
    if (out.at != out.end) {
        *out.at++ = character;
    } else {
        out.status = kPrintTruncated;
    }
}

// How many of `count` characters still fit.
template <typename Char>
size_t reserve(Output<Char>& out, size_t count)
{
    const size_t free = static_cast<size_t>(out.end - out.at);
    if (count <= free) {
        return count;
    }
    out.status = kPrintTruncated;
    return free;
}

template <typename Char>
void put_padding(Output<Char>& out, char character, int64_t count)
{
    if (count > 0) {
        out.at = std::fill_n(out.at, reserve(out, static_cast<size_t>(count)), static_cast<Char>(character));
    }
}

template <typename Char>
void put_text(Output<Char>& out, const Char* text, size_t length)
{
    const size_t bytes = reserve(out, length) * sizeof(Char);
    if (bytes <= kShortCopyMax) {
        copy_short(out.at, text, bytes);
    } else {
        std::memcpy(out.at, text, bytes);
    }
    out.at += bytes / sizeof(Char);
}

// The conversions between the two kinds start afresh at each character, so that
// no state is shared between threads or left over from a refused one.
void put_text(Output<char>& out, const wchar_t* text, size_t length)
{
    for (size_t i = 0; i < length && out.status == 0; ++i) {
        char bytes[MB_LEN_MAX];
        std::mbstate_t state{};
        const size_t count = std::wcrtomb(bytes, text[i], &state);
        if (count > sizeof(bytes)) {
            out.status = kPrintFormatError;
            return;
        }
        for (size_t k = 0; k < count; ++k) {
            put(out, bytes[k]);
        }
    }
}

void put_text(Output<wchar_t>& out, const char* text, size_t length)
{
    while (length != 0 && out.status == 0) {
        wchar_t character = 0;
        std::mbstate_t state{};
        const size_t used = std::mbrtowc(&character, text, std::min(length, MB_CUR_MAX), &state);
        if (used > length) {  // refused or cut off
            out.status = kPrintFormatError;
            return;
        }
        put(out, character);
        const size_t step = std::max<size_t>(used, 1);  // a zero byte has the length 0
        text += step;
        length -= step;
    }
}

template <typename Char>
void put_item(Output<Char>& out, const Directive& directive, const Item& item)
{
    const int64_t padding = directive.width - static_cast<int64_t>(item.length) - item.prefix_length;
    if (!(directive.flags & (kLeft | kZero))) {
        put_padding(out, ' ', padding);
    }
    for (int i = 0; i < item.prefix_length; ++i) {
        put(out, static_cast<Char>(item.prefix[i]));
    }
    if ((directive.flags & (kLeft | kZero)) == kZero) {
        put_padding(out, '0', padding);
    }
    if (out.status != 0) {
        return;
    }
    if (item.wide != nullptr) {
        put_text(out, item.wide, item.length);
    } else {
        put_text(out, item.narrow, item.length);
    }
    if ((directive.flags & kLeft) && out.status == 0) {
        put_padding(out, ' ', padding);
    }
}

// ---- Floating point ---------------------------------------------------------

// The directive is written anew from what was parsed: the C library reads some
// of the letters that are accepted here in another way.
void write_float_directive(uint32_t flags, char letter, char* text)
{
    *text++ = '%';
    for (const char flag : {'+', ' ', '-', '0', '#'}) {
        if (flags & flag_of(flag)) {
            *text++ = flag;
        }
    }
    for (const char part : {'*', '.', '*'}) {
        *text++ = part;
    }
    if (flags & kLongDouble) {
        *text++ = 'L';
    }
    *text++ = letter;
    *text = 0;
}

template <typename Char>
void print_float(Output<Char>& out, const Directive& directive, char letter, Arguments& arguments, char* work)
{
    const bool is_long = directive.flags & kLongDouble;
    // The value is taken even when it can't be printed, or the next directive would read it.
    const long double long_value = is_long ? va_arg(arguments.list, long double) : 0;
    const double value = is_long ? 0 : va_arg(arguments.list, double);
    const int precision = directive.precision != kNoPrecision ? directive.precision : 6;
    const int extra = is_long ? kLongDoubleExtra : kDoubleExtra;
    if (precision > kMaxNumber - extra) {
        return;
    }

    const int size = std::max(precision + extra, directive.width) + 2;
    std::unique_ptr<char[]> large;
    if (size > kWorkSize) {
        large.reset(new (std::nothrow) char[static_cast<size_t>(size)]);
        if (large == nullptr) {
            return;
        }
    }
    char* const buffer = large != nullptr ? large.get() : work;
    char text[16];
    write_float_directive(directive.flags, letter, text);
    const int length =
        is_long ? SecFormatFloat(buffer, static_cast<size_t>(size), text, directive.width, precision, long_value)
                : SecFormatFloat(buffer, static_cast<size_t>(size), text, directive.width, precision, value);
    if (length > 0 && length < size) {
        put_text(out, buffer, static_cast<size_t>(length));
    }
}

// ---- The engine -------------------------------------------------------------

template <typename Char>
void print_directive(Output<Char>& out, Directive& directive, char letter, Arguments& arguments)
{
    char work[kWorkSize];
    switch (letter) {
        case 'c':
        case 'C': {
            directive.flags &= ~kZero;
            const int character = va_arg(arguments.list, int);
            const wchar_t wide = static_cast<wchar_t>(character);
            Item item;
            item.length = 1;
            work[0] = static_cast<char>(character);
            if (is_wide_character<Char>(directive.flags, letter)) {
                item.wide = &wide;
            } else {
                item.narrow = work;
            }
            put_item(out, directive, item);
            break;
        }
        case 's':
        case 'S':
            put_item(out, directive, convert_text<Char>(directive, letter, arguments));
            break;
        case 'd':
        case 'i':
        case 'u':
        case 'o':
        case 'x':
        case 'X':
        case 'p':
            put_item(out, directive, convert_integer(directive, letter, arguments, work));
            break;
        default:
            print_float(out, directive, letter, arguments, work);
            break;
    }
}

// Prints the format's own text up to the next % or the end, and returns where that is.
template <typename Char>
const Char* put_plain(Output<Char>& out, const Char* text)
{
    Char* at = out.at;
    while (*text != '%' && *text != 0) {
        if (at == out.end) {
            out.status = kPrintTruncated;
            break;
        }
        *at++ = *text++;
    }
    out.at = at;
    return text;
}

template <typename Char>
int print(Char* destination, int capacity, const Char* format, Arguments& arguments)
{
    if (capacity < 1) {
        return kPrintTruncated;
    }
    Output<Char> out{destination, destination + capacity};
    Directive directive;
    State state = kNormal;
    for (const Char* at = format; out.status == 0; ++at) {
        if (state == kNormal || state == kType) {
            at = put_plain(out, at);
        }
        if (*at == 0 || out.status != 0) {
            break;
        }
        const State before = state;
        state = next_state(before, *at);
        bool is_sound = true;
        switch (state) {
            case kNormal:
                put(out, *at);
                break;
            case kPercent:
                directive = Directive{};
                break;
            case kFlag:
                directive.flags |= flag_of(*at);
                break;
            case kWidth:
                is_sound = read_width(directive, *at, before == kWidth, arguments);
                break;
            case kDot:
                directive.precision = 0;
                break;
            case kPrecision:
                is_sound = read_precision(directive, *at, arguments);
                break;
            case kSize:
                if (!read_size(directive, at)) {
                    put(out, *at);
                    state = kNormal;
                }
                break;
            case kType:
                print_directive(out, directive, static_cast<char>(*at), arguments);
                break;
            case kInvalid:
                is_sound = false;
                break;
        }
        if (!is_sound) {
            out.status = kPrintFormatError;
        }
    }
    if (out.status == 0 && state != kNormal && state != kType) {
        out.status = kPrintFormatError;
    }
    if (out.status == 0) {
        put(out, Char{0});
    }
    if (out.status == 0) {
        return static_cast<int>(out.at - destination) - 1;
    }
    destination[out.status == kPrintTruncated ? capacity - 1 : 0] = 0;
    return out.status;
}

}  // namespace

int SecVsnprintfImpl(char* destination, int capacity, const char* format, va_list arguments)
{
    Arguments shared;
    va_copy(shared.list, arguments);
    const int result = print(destination, capacity, format, shared);
    va_end(shared.list);
    return result;
}

int SecVswprintfImpl(wchar_t* destination, int capacity, const wchar_t* format, va_list arguments)
{
    Arguments shared;
    va_copy(shared.list, arguments);
    const int result = print(destination, capacity, format, shared);
    va_end(shared.list);
    return result;
}

int SecFormatFloat(char* buffer, size_t size, const char* directive, ...)
{
    va_list arguments;
    va_start(arguments, directive);
    const int length = std::vsnprintf(buffer, size, directive, arguments);
    va_end(arguments);
    return length;
}
