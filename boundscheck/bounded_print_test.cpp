/*
 * Pins down the exact text and answer of the bounded print functions. Most tests go through
 * print(), which formats twice, into a large buffer and into one of just the right size, and
 * returns the text or a mark for a refusal. Where the remains of a failed or cut text matter, the
 * tests use fixed buffers and look at the bytes. Tests with wide characters first set a UTF-8
 * locale through a guard object. The last test calls the engines directly, with no room at all.
 */
#include <gtest/gtest.h>

#include <cfloat>
#include <climits>
#include <clocale>
#include <string>
#include <vector>

#include "boundscheck/bounded.h"
#include "boundscheck/print_engine.h"

namespace {

using std::string;

// The odd formats here are wrong or unknown to the C library, so the compiler must not see through to the checked
// names.
int (*volatile print_to)(char*, size_t, const char*, ...) = sprintf_s;
int (*volatile print_counted)(char*, size_t, size_t, const char*, ...) = snprintf_s;
int (*volatile print_truncated)(char*, size_t, const char*, ...) = snprintf_truncated_s;

// A mark of its own, because an empty text is a valid result, as for the format "".
const string kRefused = "refused";

// The printed text; the buffer has exactly the room it needs, and the answer is its length.
template <typename... Arguments>
string print(const char* format, Arguments... arguments)
{
    // Must hold the longest text printed here, the thousands of digits of LDBL_MAX.
    string large(10'000, '#');
    const int length = print_to(large.data(), large.size(), format, arguments...);
    if (length < 0) {
        EXPECT_EQ(length, -1);
        EXPECT_EQ(large[0], 0);
        return kRefused;
    }
    // With no byte to spare, a capacity counted wrongly by one makes the second call fail.
    std::vector<char> exact(static_cast<size_t>(length) + 1);
    EXPECT_EQ(print_to(exact.data(), exact.size(), format, arguments...), length);
    EXPECT_EQ(exact.back(), 0);
    EXPECT_EQ(large.substr(0, exact.size()), string(exact.data(), exact.size()));
    // Built with its length, so that zero bytes printed by %c stay in the text.
    return {exact.data(), static_cast<size_t>(length)};
}

// Conversion between wide and multibyte text depends on LC_CTYPE. The destructor goes back to "C",
// so that no other test depends on the order in which they run.
struct Utf8 {
    Utf8() { EXPECT_NE(std::setlocale(LC_CTYPE, "C.UTF-8"), nullptr); }
    ~Utf8() { std::setlocale(LC_CTYPE, "C"); }
};

TEST(BoundedPrint, FlagsWidthAndPrecisionOfIntegers)
{
    // A second width after a flag replaces the first: "%5-3d" is left-aligned in 3. A precision
    // switches zero padding off, so "%05.3d" gives "  005", and a 0 with precision 0 prints
    // nothing.
    EXPECT_EQ(print("%5-3d,%*5d,%-05d,%05.3d,%.0d", 5, 3, 7, 5, 5, 0), "5  ,  7,5    ,  005,");
    EXPECT_EQ(print("%5-d|%05d|%+05d|%+d|% d|%+ d|%+u", 5, 5, 5, 5, 5, 5, 5u), "5    |00005|+0005|+5| 5|+5|5");
    // A negative width from an argument means left-aligned, a negative precision counts as none
    // given.
    EXPECT_EQ(print("%*d|%.*d|%.*d|%.d", -4, 7, 3, 7, -1, 0, 0), "7   |007|0|");
    // The digits stop at 512, whatever precision is asked for.
    EXPECT_EQ(print("%.600d", 1), string(511, '0') + "1");
    // Zero gets no 0x prefix, but "%#.0o" still prints its one 0.
    EXPECT_EQ(print("%#x %#X %#x %o %#o %#o %#.0o", 255, 255, 0, 8, 8, 0, 0), "0xff 0XFF 0 10 010 0 0");
    // The prefix counts towards the width, and zeros go between it and the digits.
    EXPECT_EQ(print("%#08x|%-#8x|%#8X", 255, 255, 255), "0x0000ff|0xff    |    0XFF");
}

TEST(BoundedPrint, SizesOfIntegers)
{
    // The values are cut to the named size: 300 - 256 = 44 and 70000 - 65536 = 4464.
    EXPECT_EQ(print("%hhd %hd %hhu %x %lx", 300, 70000, -1, -1, -1L), "44 4464 255 ffffffff ffffffffffffffff");
    EXPECT_EQ(print("%lld %d %hhd %llu", LLONG_MIN, INT_MIN, -128, ULLONG_MAX),
              "-9223372036854775808 -2147483648 -128 18446744073709551615");
    // Needs more than 32 bits, so a size wrongly read as int would change the output.
    const long long big = 1'002'003'004'005;
    EXPECT_EQ(print("%Id %I64d %zd %td %jd %qd %I32d %Nd", big, big, big, big, big, big, 7, 8),
              "1002003004005 1002003004005 1002003004005 1002003004005 1002003004005 1002003004005 7 8");
    EXPECT_EQ(print("%+hd%+hhd%+ld%+lld%+jd%+zd%+td%+I64d%+I32d", 1, 2, 3L, 4LL, 5L, 6L, 7L, 8L, 9),
              "+1+2+3+4+5+6+7+8+9");
    // 2^36 is 8^12, hence a 1 with twelve zeros in octal; ten times that is an 'a' with nine zeros
    // in hexadecimal.
    EXPECT_EQ(print("%Ii %Io %Iu %Ix %IX", 1LL << 36, 1LL << 36, 1LL << 36, 10LL << 36, 10LL << 36),
              "68719476736 1000000000000 68719476736 a000000000 A000000000");
    EXPECT_EQ(print("%Iq %I3 %I6 %I", 1), "Iq I3 I6 I");
}

TEST(BoundedPrint, Pointers)
{
    void* const address = reinterpret_cast<void*>(0xAB12);
    // Null prints as (nil) and is padded with spaces even when zeros are asked for.
    EXPECT_EQ(print("%p|%010p|%-8p|%08p", address, address, address, nullptr), "0xab12|0x0000ab12|0xab12  |   (nil)");
}

TEST(BoundedPrint, Texts)
{
    const char* const none = nullptr;
    EXPECT_EQ(print("%s,%.3s,%05s,%-4sx%c%5c%%", none, "abcdef", "ab", "ab", 'y', 'z'),
              "(null),abc,   ab,ab  xy    z%");
    // No terminator follows, so the precision must stop the reading after two characters. The zero
    // from %c counts as a printed character, which makes three.
    const char unterminated[] = {'a', 'b'};
    EXPECT_EQ(print("%.2s%.0s%c", unterminated, "x", 0), string("ab\0", 3));
    const string longer(300, 'x');
    EXPECT_EQ(print("%s", longer.c_str()), longer);
}

TEST(BoundedPrint, BadFormatsLeaveNothing)
{
    // "a%" fails after a character was already printed, and print() checks that this one is gone
    // too. Of the numbers, 2147483690 lies above INT_MAX.
    for (const char* format : {"%5%", "%é", "a%", "%y", "%n", "%a", "%5", "%.", "%h", "%..3d", "%l5d", "%5*d",
                               "%214748369d", "%2147483690d", "%.2147483690d"}) {
        EXPECT_EQ(print(format, 1, 2), kRefused) << format;
    }
    // INT_MIN has no positive counterpart in an int, so it cannot be turned into a left-aligned
    // width.
    EXPECT_EQ(print("%*d", INT_MIN, 1), kRefused);
    EXPECT_EQ(print("%.*d", INT_MAX, 1), kRefused);
    EXPECT_EQ(print(""), "");
}

TEST(BoundedPrint, FloatingPoint)
{
    // 2.25 lies exactly between two results and rounds to the even digit, 2.2. With zero padding
    // the sign comes before the zeros.
    EXPECT_EQ(print("%f|%8.2f|%-8.1f|%+.0e|%G|%08.2f|%#.0f", 1.5, -1.25, 2.25, 3.0, 1e-10, -1.5, 1.0),
              "1.500000|   -1.25|2.2     |+3e+00|1E-10|-0001.50|1.");
    EXPECT_EQ(print("%*.*f|%.*f|%.1Lf", -7, 1, 2.5, -1, 1.0, 2.5L), "2.5    |1.000000|2.5");
    // A sign, 309 digits, the point and 6 decimals.
    EXPECT_EQ(print("%f", -DBL_MAX).size(), 317u);
    EXPECT_EQ(print("%.0Lf", LDBL_MAX).size(), static_cast<size_t>(LDBL_MAX_10_EXP + 1));
    // Directives that the C library reads in another way than this engine.
    EXPECT_EQ(print("%l.1f", 1.5), kRefused);
    // Digits after a star do not replace the width taken from the argument: "%*5.1f" with 6 stays
    // 6 wide.
    EXPECT_EQ(print("%llf|%5-3.1f|%*5.1f|%wf|%Nf|%qf", 1.5, 2.5, 6, 3.5, 4.5, 5.5, 2.0L),
              "1.500000|2.5|   3.5|4.500000|5.500000|2.000000");
    // A width that just fills the buffer that the precision alone would get.
    EXPECT_EQ(print("%357f", 1.5), string(349, ' ') + "1.500000");
    // 349 spaces, "1." and 161 decimals make 512 characters; the next line makes 551 in the same
    // way.
    EXPECT_EQ(print("%512.161f", 1.5), string(349, ' ') + "1.5" + string(160, '0'));
    EXPECT_EQ(print("%551.200f", 1.5), string(349, ' ') + "1.5" + string(199, '0'));
    // An impossible precision prints nothing, but takes its value.
    EXPECT_EQ(print("%.214748012f%d", 1.5, 7), "7");
}

TEST(BoundedPrint, WhatIsKeptOfATextThatIsTooLong)
{
    string b(12, '#');
    EXPECT_EQ(sprintf_s(b.data(), 4, "%s", "abc"), 3);
    EXPECT_EQ(sprintf_s(b.data(), 4, "%s", "abcd"), -1);
    // The failed call had printed "abc" with its terminator; afterwards only the first character
    // was zeroed.
    EXPECT_EQ(b, string("\0bc\0########", 12));
    EXPECT_EQ(snprintf_truncated_s(b.data(), 8, "%s", "123456789012"), 7);
    EXPECT_EQ(b, string("1234567\0####", 12));
    // Padding is cut like text: 9 characters were due, 7 are kept.
    EXPECT_EQ(print_truncated(b.data(), 8, "%-9d", 5), 7);
    EXPECT_STREQ(b.c_str(), "5      ");
    // A bad format is no cut text, so even the truncating form answers -1 and clears.
    EXPECT_EQ(print_truncated(b.data(), 8, "abc%y"), -1);
    EXPECT_STREQ(b.c_str(), "");
    EXPECT_EQ(snprintf_s(b.data(), 10, 3, "%s", "abcdef"), -1);
    EXPECT_STREQ(b.c_str(), "abc");
    EXPECT_EQ(snprintf_s(b.data(), 10, 6, "%s", "abcdef"), 6);
    // The same count as before, but the terminator no longer fits, so the text is cleared and not
    // cut.
    EXPECT_EQ(snprintf_s(b.data(), 6, 6, "%s", "abcdef"), -1);
    EXPECT_STREQ(b.c_str(), "");
}

TEST(BoundedPrint, UnusableArguments)
{
    char b[] = "x";
    EXPECT_EQ(print_counted(b, 2, 0x7FFFFFFF, ""), -1);
    EXPECT_STREQ(b, "");
    // Set again so that the next call has something to clear.
    b[0] = 'x';
    EXPECT_EQ(print_to(b, 2, nullptr), -1);
    EXPECT_STREQ(b, "");
    b[0] = 'x';
    // These three calls have no usable destination or capacity, so the "x" must still stand after
    // them.
    EXPECT_EQ(print_to(b, 0, "y"), -1);
    EXPECT_EQ(print_truncated(b, SEC_MAX_LEN + 1, "y"), -1);
    EXPECT_EQ(print_counted(nullptr, 2, 1, "y"), -1);
    EXPECT_STREQ(b, "x");
    wchar_t wide[] = L"x";
    EXPECT_EQ(swprintf_s(wide, SEC_WCHAR_MAX_LEN + 1, L"y"), -1);
    EXPECT_STREQ(wide, L"x");
    EXPECT_EQ(swprintf_s(wide, 2, nullptr), -1);
    EXPECT_STREQ(wide, L"");
}

TEST(BoundedPrint, WideCharactersInNarrowText)
{
    const Utf8 locale;
    // Width and precision count characters here, not bytes: "é" takes two bytes in UTF-8, yet gets
    // three spaces in a width of 4 and passes a precision of 1.
    EXPECT_EQ(print("%ls|%S|%lc|%C|%4ws|%.1ls|%hS", L"é", L"€", L'é', L'x', L"é", L"éa", "n"), "é|€|é|x|   é|é|n");
    // A lone surrogate has no UTF-8 form, so the conversion fails and the 'a' before it is
    // dropped.
    EXPECT_EQ(print("a%ls", L"\xD800"), kRefused);
    const wchar_t* const none = nullptr;
    EXPECT_EQ(print("%ls", none), "(null)");
    char b[4];
    EXPECT_EQ(snprintf_truncated_s(b, 4, "a%ls", L"€"), 3);
    // The cut goes by bytes and may split a character: of the three bytes of "€" two fit behind
    // the 'a'.
    EXPECT_EQ(string(b), "a\xE2\x82");
}

TEST(BoundedPrint, WideEngine)
{
    const Utf8 locale;
    wchar_t b[700];
    // The answer counts wide characters, so each "é" and "€" is one of the 22.
    EXPECT_EQ(swprintf_s(b, 700, L"%s %ws %S %ls %c %hc %C %d %.1f é", "é", "b", "c", L"€", L'é', 'f', 'g', -5, 1.5),
              22);
    EXPECT_STREQ(b, L"é b c € é f g -5 1.5 é");
    // A character that the precision cuts is refused, not read to its end; a zero byte is a character.
    EXPECT_EQ(swprintf_s(b, 700, L"%.1s", "é"), -1);
    EXPECT_EQ(swprintf_s(b, 700, L"%hcx", 0), 2);
    EXPECT_EQ(std::wstring(b, 3), std::wstring(L"\0x\0", 3));
}

// The engines take a va_list, which only a variadic function can start.
template <typename Char, typename Engine>
int run_engine(Engine engine, Char* destination, int capacity, const Char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const int result = engine(destination, capacity, format, arguments);
    va_end(arguments);
    return result;
}

TEST(BoundedPrint, EnginesWriteNothingWithoutRoom)
{
    for (const int capacity : {0, -1}) {
        string narrow(8, '#');
        std::wstring wide(8, L'#');
        // The destination lies in the middle of the buffer, so a write before or behind it would
        // show. Without room not even a terminator may be written.
        EXPECT_EQ(run_engine(SecVsnprintfImpl, &narrow[4], capacity, "a%d", 1), kPrintTruncated);
        EXPECT_EQ(run_engine(SecVswprintfImpl, &wide[4], capacity, L"a%d", 1), kPrintTruncated);
        EXPECT_EQ(narrow, "########");
        EXPECT_EQ(wide, L"########");
    }
}

}  // namespace
