// The grammar of the print formats: which character may follow which, and what a
// directive says before its conversion letter.
#pragma once

#include <algorithm>
#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace print_format {

// ---- The format's grammar ---------------------------------------------------

enum State : uint8_t { kNormal, kPercent, kFlag, kWidth, kDot, kPrecision, kSize, kType, kInvalid };

inline constexpr size_t kClasses = 9;
inline constexpr size_t kStates = 9;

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
        for (const char character : members[i]) {
            grammar.class_of[static_cast<uint8_t>(character)] = static_cast<uint8_t>(i);
        }
    }
    return grammar;
}

inline constexpr Grammar kGrammar = make_grammar();
static_assert(sizeof(Grammar) == 256 + kClasses * kStates);

inline State next_state(State state, char character)
{
    return kGrammar.next[kGrammar.class_of[static_cast<uint8_t>(character)]][state];
}

inline State next_state(State state, wchar_t character)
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

inline constexpr int kNoPrecision = -1;

inline constexpr int kMaxNumber = 214'748'360;      // width or precision as an argument
inline constexpr int kMaxBeforeDigit = 21'474'836;  // width or precision before one more digit

struct Directive {
    uint32_t flags = 0;
    int width = 0;
    int precision = kNoPrecision;
    bool width_is_argument = false;
    bool precision_is_argument = false;
};

// An argument list that several functions take from.
struct Arguments {
    va_list list;
};

inline bool append_digit(int& number, int digit)
{
    if (number > kMaxBeforeDigit) {
        return false;
    }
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
        if (given < 0) {
            directive.flags |= kLeft;
        }
        if (width > kMaxNumber) {
            return false;
        }
        directive.width = static_cast<int>(width);
        return true;
    }
    if (directive.width_is_argument) {
        return true;
    }
    if (!is_continued) {
        directive.width = 0;
    }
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

inline uint32_t flag_of(int character)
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

}  // namespace print_format
