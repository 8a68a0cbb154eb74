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
#include <string_view>

#include "boundscheck/bounded.h"
#include "boundscheck/short_copy.h"

namespace {

// ---- The format's grammar ---------------------------------------------------

enum State : uint8_t { kNormal, kPercent, kFlag, kWidth, kDot, kPrecision, kSize, kType, kInvalid };

constexpr size_t kClasses = 9;
constexpr size_t kStates = 9;

struct Grammar {
    uint8_t class_of[256];
    State next[kClasses][kStates];  // by class, then by the state before the character
};

constexpr Grammar make_grammar()
{
    Grammar grammar{{},
                    {
                        // Normal, Percent,  Flag,     Width,      Dot,        Precision,  Size,     Type,     Invalid
                        {kNormal, kInvalid, kInvalid, kInvalid, kInvalid, kInvalid, kInvalid, kNormal, kNormal},
                        {kPercent, kNormal, kInvalid, kInvalid, kInvalid, kInvalid, kInvalid, kPercent, kNormal},
                        {kNormal, kDot, kDot, kDot, kInvalid, kInvalid, kInvalid, kNormal, kNormal},
                        {kNormal, kWidth, kWidth, kInvalid, kPrecision, kInvalid, kInvalid, kNormal, kNormal},
                        {kNormal, kFlag, kFlag, kWidth, kPrecision, kPrecision, kInvalid, kNormal, kNormal},
                        {kNormal, kWidth, kWidth, kWidth, kPrecision, kPrecision, kInvalid, kNormal, kNormal},
                        {kNormal, kFlag, kFlag, kFlag, kInvalid, kInvalid, kInvalid, kNormal, kNormal},
                        {kNormal, kSize, kSize, kSize, kSize, kSize, kSize, kNormal, kNormal},
                        {kNormal, kType, kType, kType, kType, kType, kType, kNormal, kNormal},
                    }};
    const std::string_view members[kClasses] = {
        "", "%", ".", "*", "0", "123456789", " #+-", "ILNZhjlqtwz", "CEFGSXcdefgiopsux"};
    for (size_t i = 0; i < kClasses; ++i) {
        for (const char character : members[i])
            grammar.class_of[static_cast<uint8_t>(character)] = static_cast<uint8_t>(i);
    }
    return grammar;
}

constexpr Grammar kGrammar = make_grammar();
static_assert(sizeof(Grammar) == 256 + kClasses * kStates);

State next_state(State state, char character)
{
    return kGrammar.next[kGrammar.class_of[static_cast<uint8_t>(character)]][state];
}

State next_state(State state, wchar_t character)
{
    const uint32_t code = static_cast<uint32_t>(character);
    return kGrammar.next[code <= 0x7E ? kGrammar.class_of[code] : 0][state];
}

// ---- One directive ----------------------------------------------------------

enum Flag : uint32_t {
    kPlus = 1 << 0,
    kSpace = 1 << 1,
    kLeft = 1 << 2,
    kZero = 1 << 3,
    kAlternate = 1 << 4,
    kShort = 1 << 5,
    kChar = 1 << 6,
    kLong = 1 << 7,
    kLongLong = 1 << 8,
    kLongDouble = 1 << 9,
    kWide = 1 << 10,
    k64Bit = 1 << 11,
    kDifference = 1 << 12,
    kSizeT = 1 << 13,
    kIntMax = 1 << 14,
};

constexpr int kNoPrecision = -1;

constexpr int kMaxNumber = 214'748'360;      // width or precision as an argument
constexpr int kMaxBeforeDigit = 21'474'836;  // width or precision before one more digit
constexpr int kMaxPrecisionDouble = 214'748'011;
constexpr int kMaxPrecisionLongDouble = 214'743'388;

constexpr int kWorkSize = 512;  // a converted number; so also the most digits that a precision gives

struct Directive {
    uint32_t flags = 0;
    int width = 0;
    int precision = kNoPrecision;
    bool width_is_argument = false;
    bool precision_is_argument = false;
};

// What a directive prints: a prefix ("-", "0x") and a text, one of narrow and wide.
struct Item {
    const char* narrow = nullptr;
    const wchar_t* wide = nullptr;
    size_t length = 0;
    char prefix[2] = {};
    int prefix_length = 0;
};

// An argument list that several functions take from.
struct Arguments {
    va_list list;
};

bool append_digit(int& number, int digit)
{
    if (number > kMaxBeforeDigit)
        return false;
    number = number * 10 + digit;
    return true;
}

template <typename Char>
bool read_width(Directive& directive, Char character, bool is_continued, Arguments& arguments)
{
    if (character == '*') {
        const int given = va_arg(arguments.list, int);
        directive.width_is_argument = true;
        // The smallest int has no positive twin: it stays above the limit.
        const uint32_t width = given < 0 ? 0u - static_cast<uint32_t>(given) : static_cast<uint32_t>(given);
        if (given < 0)
            directive.flags |= kLeft;
        if (width > kMaxNumber)
            return false;
        directive.width = static_cast<int>(width);
        return true;
    }
    if (directive.width_is_argument)
        return true;
    if (!is_continued)
        directive.width = 0;
    return append_digit(directive.width, character - '0');
}

template <typename Char>
bool read_precision(Directive& directive, Char character, Arguments& arguments)
{
    if (character == '*') {
        directive.precision = std::max(va_arg(arguments.list, int), kNoPrecision);
        directive.precision_is_argument = true;
        return directive.precision <= kMaxNumber;
    }
    return directive.precision_is_argument || append_digit(directive.precision, character - '0');
}

uint32_t flag_of(int character)
{
    switch (character) {
        case '+':
            return kPlus;
        case ' ':
            return kSpace;
        case '-':
            return kLeft;
        case '0':
            return kZero;
        default:
            return kAlternate;
    }
}

// Reads the size letters at `at`, which moves to the last of them. False: this
// is an I that belongs to no number, and so plain text.
template <typename Char>
bool read_size(Directive& directive, const Char*& at)
{
    switch (*at) {
        case 'h':
            directive.flags |= at[1] == 'h' ? kChar : kShort;
            at += at[1] == 'h';
            break;
        case 'l':
            directive.flags |= at[1] == 'l' ? kLongLong : kLong;
            at += at[1] == 'l';
            break;
        case 'L':
        case 'q':
            directive.flags |= kLongDouble | kLongLong;
            break;
        case 'z':
        case 'Z':
            directive.flags |= kSizeT;
            break;
        case 't':
            directive.flags |= kDifference;
            break;
        case 'j':
            directive.flags |= kIntMax;
            break;
        case 'w':
            directive.flags |= kWide;
            break;
        case 'I':
            directive.flags |= k64Bit;
            if (at[1] == '3' && at[2] == '2') {
                directive.flags &= ~k64Bit;
                at += 2;
            } else if (at[1] == '6' && at[2] == '4') {
                at += 2;
            } else {
                return at[1] == 'd' || at[1] == 'i' || at[1] == 'o' || at[1] == 'u' || at[1] == 'x' || at[1] == 'X';
            }
            break;
        default:  // N says nothing
            break;
    }
    return true;
}

// ---- Integers ---------------------------------------------------------------

uint64_t read_integer(uint32_t flags, bool is_signed, Arguments& arguments)
{
    if (flags & (kLongLong | k64Bit | kLong))
        return va_arg(arguments.list, uint64_t);
    if (flags & (kChar | kShort)) {
        const int value = va_arg(arguments.list, int);
        if (flags & kChar)
            return is_signed ? static_cast<uint64_t>(static_cast<int8_t>(value)) : static_cast<uint8_t>(value);
        return is_signed ? static_cast<uint64_t>(static_cast<int16_t>(value)) : static_cast<uint16_t>(value);
    }
    if (flags & (kDifference | kSizeT | kIntMax))
        return va_arg(arguments.list, uint64_t);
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
    if (value != 0)
        *--end = static_cast<char>('0' + value);
    return end;
}

char* write_binary(uint64_t value, int bits_per_digit, const char* digits, char* end)
{
    for (; value != 0; value >>= bits_per_digit)
        *--end = digits[value & ((1u << bits_per_digit) - 1)];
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
    if (is_negative)
        value = 0 - value;
    if (!(directive.flags & (kLong | kLongLong | k64Bit | kDifference | kSizeT | kIntMax)))
        value = static_cast<uint32_t>(value);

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
        if (!is_pointer)
            directive.flags &= ~kZero;
    }
    while (end - start < least_digits)
        *--start = '0';
    if (letter == 'o' && (directive.flags & kAlternate) && (start == end || *start != '0'))
        *--start = '0';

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
    if (sizeof(Char) == 1)
        return (flags & (kLong | kWide)) || (letter == 'C' && !has_size);
    return !(flags & kShort) && (letter == 'c' || has_size);
}

template <typename Char>
bool is_wide_text(uint32_t flags, char letter)
{
    return sizeof(Char) == 1 ? is_wide_character<char>(flags, letter == 'S' ? 'C' : 'c') : (flags & kLong) != 0;
}

size_t bounded_length(const char* text, int precision)
{
    if (precision != kNoPrecision)
        return strnlen(text, static_cast<size_t>(precision));
    const size_t length = std::strlen(text);
    return length <= SEC_MAX_LEN ? length : 0;
}

size_t bounded_length(const wchar_t* text, int precision)
{
    if (precision != kNoPrecision)
        return wcsnlen(text, static_cast<size_t>(precision));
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
    if (out.at != out.end)
        *out.at++ = character;
    else
        out.status = kPrintTruncated;
}

// How many of `count` characters still fit.
template <typename Char>
size_t reserve(Output<Char>& out, size_t count)
{
    const size_t free = static_cast<size_t>(out.end - out.at);
    if (count <= free)
        return count;
    out.status = kPrintTruncated;
    return free;
}

template <typename Char>
void put_padding(Output<Char>& out, char character, int64_t count)
{
    if (count > 0)
        out.at = std::fill_n(out.at, reserve(out, static_cast<size_t>(count)), static_cast<Char>(character));
}

template <typename Char>
void put_text(Output<Char>& out, const Char* text, size_t length)
{
    const size_t bytes = reserve(out, length) * sizeof(Char);
    if (bytes <= kShortCopyMax)
        copy_short(out.at, text, bytes);
    else
        std::memcpy(out.at, text, bytes);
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
        for (size_t k = 0; k < count; ++k)
            put(out, bytes[k]);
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
    if (!(directive.flags & (kLeft | kZero)))
        put_padding(out, ' ', padding);
    for (int i = 0; i < item.prefix_length; ++i)
        put(out, static_cast<Char>(item.prefix[i]));
    if ((directive.flags & (kLeft | kZero)) == kZero)
        put_padding(out, '0', padding);
    if (out.status != 0)
        return;
    if (item.wide != nullptr)
        put_text(out, item.wide, item.length);
    else
        put_text(out, item.narrow, item.length);
    if ((directive.flags & kLeft) && out.status == 0)
        put_padding(out, ' ', padding);
}

// ---- Floating point ---------------------------------------------------------

// The directive is written anew from what was parsed: the C library reads some
// of the letters that are accepted here in another way.
void write_float_directive(uint32_t flags, char letter, char* text)
{
    *text++ = '%';
    for (const char flag : {'+', ' ', '-', '0', '#'}) {
        if (flags & flag_of(flag))
            *text++ = flag;
    }
    for (const char part : {'*', '.', '*'})
        *text++ = part;
    if (flags & kLongDouble)
        *text++ = 'L';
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
    if (precision > (is_long ? kMaxPrecisionLongDouble : kMaxPrecisionDouble))
        return;

    // The largest numbers have 309 and 4933 digits before the point.
    const int size = std::max(precision + (is_long ? 4974 : 351), directive.width + 2);
    std::unique_ptr<char[]> large;
    if (size > kWorkSize) {
        large.reset(new (std::nothrow) char[static_cast<size_t>(size)]);
        if (large == nullptr)
            return;
    }
    char* const buffer = large != nullptr ? large.get() : work;
    char text[16];
    write_float_directive(directive.flags, letter, text);
    const int length =
        is_long ? SecFormatFloat(buffer, static_cast<size_t>(size), text, directive.width, precision, long_value)
                : SecFormatFloat(buffer, static_cast<size_t>(size), text, directive.width, precision, value);
    if (length > 0 && length < size)
        put_text(out, buffer, static_cast<size_t>(length));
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
            if (is_wide_character<Char>(directive.flags, letter))
                item.wide = &wide;
            else
                item.narrow = work;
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
    Output<Char> out{destination, destination + capacity};
    Directive directive;
    State state = kNormal;
    for (const Char* at = format; out.status == 0; ++at) {
        if (state == kNormal || state == kType) {
            at = put_plain(out, at);
        }
        if (*at == 0 || out.status != 0)
            break;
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
        if (!is_sound)
            out.status = kPrintFormatError;
    }
    if (out.status == 0 && state != kNormal && state != kType)
        out.status = kPrintFormatError;
    if (out.status == 0)
        put(out, Char{0});
    if (out.status == 0)
        return static_cast<int>(out.at - destination) - 1;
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
