/*
 * Tests the scan functions from two sides: the digit adders and the finishing step are driven
 * directly on a SecScanState, the rest goes through the public calls. The tables run the same
 * ASCII input through the narrow and the wide function and expect one answer from both, in
 * destinations filled beforehand with known bytes. The stream tests mix scans with plain reads,
 * because a scan must leave the stream right behind what it used. Locale and standard input belong
 * to the process, so tests that change them put them back.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <clocale>
#include <cmath>
#include <cstring>
#include <string>
#include <vector>

#include "boundscheck/bounded.h"
#include "boundscheck/scan_engine.h"

namespace {

using std::string;
using namespace std::string_literals;

// Digits, one by one, and what stands in `value` once the sign and the limits have had their say.
TEST(ScanNumber, KeepsMoreThanIsStored)
{
    using AddDigit = void (*)(SecScanState*);
    // The value is what stands in the 64-bit field, not what an int receives: 4294967297 stays
    // 0x1'00000001 here, while its negative is cut to 32 bits, so that -(2^32 + 1) becomes
    // 0xFFFFFFFF.
    const struct {
        const char* digits;  // with a minus in front of a negative number
        char letter;
        int size_class;
        uint64_t value;
        AddDigit add = SecAddDecimalDigit, add64 = SecAddDecimalDigit64;
    } cases[] = {
        {"42", 'd', 1, 42},
        {"-42", 'd', 1, 0xFFFFFFD6},
        {"-4294967297", 'd', 1, 0xFFFFFFFF},
        {"4294967297", 'd', 1, 0x1'00000001},
        {"9223372036854775808", 'd', 1, UINT64_MAX},
        {"-9223372036854775809", 'd', 1, 0},
        {"-9223372036854775808", 'i', 1, 0},
        {"18446744073709551616", 'u', 1, UINT32_MAX},
        {"-18446744073709551616", 'u', 1, UINT64_MAX},
        {"-4294967296", 'u', 1, 0},
        {"-4294967297", 'u', 1, UINT32_MAX},
        {"-42", 'd', 0, uint64_t{0} - 42},
        {"9223372036854775808", 'd', 0, INT64_MAX},
        {"18446744073709551616", 'd', 0, UINT64_MAX},
        {"-18446744073709551616", 'd', -1, 0},
        {"18446744073709551616", 'd', 2, INT64_MAX},
        {"-18446744073709551616", 'd', 2, uint64_t{1} << 63},
        {"ffffffffffffffff", 'x', 1, UINT64_MAX, SecAddHexDigit, SecAddHexDigit64},
        {"10000000000000000", 'x', 1, UINT32_MAX, SecAddHexDigit, SecAddHexDigit64},
        {"1777777777777777777777", 'o', 1, UINT64_MAX, SecAddOctalDigit, SecAddOctalDigit64},
        {"2000000000000000000000", 'o', 1, UINT32_MAX, SecAddOctalDigit, SecAddOctalDigit64},
    };
    for (const auto& c : cases) {
        for (const AddDigit add : {c.add, c.add64}) {
            SecScanState state;
            state.letter = c.letter;
            state.size_class = c.size_class;
            state.is_negative = c.digits[0] == '-';
            for (const char* digit = c.digits + state.is_negative; *digit != '\0'; ++digit) {
                state.character = *digit;
                add(&state);
            }
            SecFinishScanNumber(&state);
            EXPECT_EQ(state.value, c.value) << c.digits << " for " << c.letter << " of size class " << c.size_class;
        }
    }
}

// What one integer directive stores over the bytes of -2, and what it answers.
struct IntegerCase {
    const char* input;
    const char* format;
    int answer;
    uint64_t value;
};

// The bytes of -2 in 64 bits, 0xFFFFFFFFFFFFFFFE, against which a stored 0 or -1 shows.
constexpr uint64_t kUntouched = ~uint64_t{1};

// Widens byte by byte without decoding, which is right only for ASCII; the callers here pass
// nothing else.
std::wstring widen(const string& text)
{
    return {text.begin(), text.end()};
}

TEST(BoundedScan, Integers)
{
    constexpr uint64_t kHigh = 0xFFFFFFFF'00000000;  // an int leaves the upper half as it was
    // The expected values include the bytes that a short store leaves alone: 300 is 0x12C, so %hhd
    // replaces only the lowest byte, by 0x2C. A sign counts towards the width: %2d takes "+5" from
    // "+57", and %1d gets only the minus of "-5" and fails. %p takes no 0x prefix, so "0x1f"
    // yields 0.
    const IntegerCase cases[] = {
        {"42", "%d", 1, kHigh | 42},
        {"\t\r\n42", "%d", 1, kHigh | 42},
        {" ", "%d", -1, kUntouched},
        {"abc", "%d", 0, kUntouched},
        {"-5", "%1d", 0, kUntouched},
        {"+57", "%2d", 1, kHigh | 5},
        {"42", "%0d", 0, kUntouched},
        {"0x1f", "%x", 1, kHigh | 0x1F},
        {"9Fa", "%X", 1, kHigh | 0x9FA},
        {"0xg", "%x", 0, kUntouched},
        {"0x1f", "%1x", 1, kHigh | 0},
        {"010", "%i", 1, kHigh | 8},
        {"-0x10", "%i", 1, 0xFFFFFFFF'FFFFFFF0},
        {"0", "%i", 1, kHigh | 0},
        {"19", "%o", 1, kHigh | 1},
        {"0x1f", "%p", 1, 0},
        {"ab12", "%p", 1, 0xAB12},
        {"300", "%hhd", 1, 0xFFFFFFFF'FFFFFF2C},
        {"-2", "%hd", 1, kUntouched},
        {"4294967297", "%d", 1, kHigh | 1},
        {"-4294967297", "%u", 1, 0xFFFFFFFF'FFFFFFFF},
        {"99999999999999999999", "%d", 1, 0xFFFFFFFF'FFFFFFFF},
        {"-99999999999999999999", "%d", 1, kHigh | 0},
        {"99999999999999999999", "%lld", 1, INT64_MAX},
        {"-99999999999999999999", "%ld", 1, uint64_t{1} << 63},
        {"18446744073709551614", "%I64u", 1, UINT64_MAX - 1},
        {"100000000000000000", "%I64x", 1, UINT64_MAX},
        {"2000000000000000000000", "%llo", 1, UINT64_MAX},
        {"18446744073709551616", "%zu", 1, UINT64_MAX},
        {"-9223372036854775808", "%jd", 1, uint64_t{1} << 63},
        {"7u", "%Iu", 1, 7},
        {"ab", "%Ix", 1, 0xAB},
        {"7", "%I32d", 1, kHigh | 7},
        {"7", "%214748370d", -1, kUntouched},
    };
    for (const IntegerCase& c : cases) {
        uint64_t value = kUntouched;
        EXPECT_EQ(sscanf_s(c.input, c.format, &value), c.answer) << c.format << " of " << c.input;
        EXPECT_EQ(value, c.value) << c.format << " of " << c.input;
        value = kUntouched;
        EXPECT_EQ(swscanf_s(widen(c.input).c_str(), widen(c.format).c_str(), &value), c.answer) << c.format;
        EXPECT_EQ(value, c.value) << c.format << " of " << c.input;
    }
}

// What one text directive leaves in a buffer of '#', of which it may use `size` characters.
struct TextCase {
    const char* input;
    const char* format;
    uint32_t size;
    int answer;
    string left;
};

TEST(BoundedScan, TextsCharactersAndSets)
{
    // A text needs room for its terminator: "hello" with size 5 answers 0, and its first character
    // is zeroed over the part already stored. %c adds no terminator, so %3c fits size 3. In a set,
    // a ] in first place is a member, and a downward range such as z-a stands for its three
    // characters, which is why the y in "-zay" ends the match.
    const TextCase cases[] = {
        {" hello x", "%s", 6, 1, "hello\0#"s},
        {"hello", "%s", 5, 0, "\0ell##"s},
        {"hello", "%3s", 4, 1, "hel\0#"s},
        {"hello", "%s", 0, 0, "#"},
        {"", "%s", 4, -1, "\0#"s},
        {"", "%[a]", 4, -1, "\0#"s},
        {"", "%c", 4, -1, "\0#"s},
        {"", "%[a", 4, -1, "#"},
        {"abcd", "%3c", 3, 1, "abc#"},
        {"ab", "%3c", 3, 1, "ab#"},
        {"abc", "%3c", 2, 0, "\0b#"s},
        {"abc]", "%[a-c]", 8, 1, "abc\0#"s},
        {"adgb", "%[adg]", 8, 1, "adg\0#"s},
        {"x,y", "%[^,]", 8, 1, "x\0#"s},
        {"a]b", "%[]a]", 8, 1, "a]\0#"s},
        {"a]b", "%[^]]", 8, 1, "a\0#"s},
        {"-zay", "%[z-a]", 8, 1, "-za\0#"s},
        {"a-e", "%[a-c-e]", 8, 1, "a-e\0#"s},
        {"a-b", "%[a-]", 8, 1, "a-\0#"s},
        {"xyz", "%[a-c]", 8, 0, "#"},
        {"abc", "%[a-c", 8, 0, "\0#"s},
        {"abc", "%{a-c}", 8, 0, "#"},
    };
    for (const TextCase& c : cases) {
        string buffer(10, '#');
        EXPECT_EQ(sscanf_s(c.input, c.format, buffer.data(), c.size), c.answer) << c.format << " of " << c.input;
        EXPECT_EQ(buffer.substr(0, c.left.size()), c.left) << c.format << " of " << c.input;
        buffer.assign(10, '#');
        // With a wide format, a plain %s, %c or set still fills narrow characters, so the same
        // kind of buffer and the same expectations serve again.
        EXPECT_EQ(swscanf_s(widen(c.input).c_str(), widen(c.format).c_str(), buffer.data(), c.size), c.answer)
            << c.format;
        EXPECT_EQ(buffer.substr(0, c.left.size()), c.left) << c.format << " of " << c.input;
    }
    char buffer[300];
    string all;
    // These are the byte values from 1 to 255, so the range \x01-\xFF must compare bytes as
    // unsigned to take those from 0x80 on.
    for (int i = 1; i < 256; ++i) {
        all += static_cast<char>(i);
    }
    EXPECT_EQ(sscanf_s(all.c_str(), "%[\x01-\xFF]", buffer, 300), 1);
    EXPECT_EQ(buffer, all);
}

TEST(BoundedScan, FloatingPoint)
{
    float single = 0;
    double value = 0;
    EXPECT_EQ(sscanf_s("3.14159 .5", "%5f%*d%lf", &single, &value), 2);
    EXPECT_EQ(single, 3.141f);
    EXPECT_EQ(value, 0.5);
    EXPECT_EQ(sscanf_s("-1.25e+2x+.5", "%fx%lf", &single, &value), 2);
    EXPECT_EQ(single, -125.0f);
    EXPECT_EQ(value, 0.5);
    EXPECT_EQ(sscanf_s("e5", "%f", &single), 0);
    // %Lg gets a double here, so the L must not lead to a wider store. The overflow of 1e400 gives
    // infinity and still counts as stored.
    EXPECT_EQ(swscanf_s(L"1e400 2.5", L"%f %Lg", &single, &value), 2);
    EXPECT_EQ(single, HUGE_VALF);
    EXPECT_EQ(value, 2.5);
    // Around the room for short texts, and after it has grown twice.
    for (size_t digits : {349, 350, 351, 2000}) {
        const string input = "1." + string(digits - 2, '0') + " 7";
        EXPECT_EQ(sscanf_s(input.c_str(), "%lf%f", &value, &single), 2);
        EXPECT_EQ(value, 1);
        EXPECT_EQ(single, 7);
        EXPECT_EQ(swscanf_s(widen(input).c_str(), L"%lf%f", &value, &single), 2);
    }
}

TEST(BoundedScan, HowAScanEnds)
{
    int x = 0;
    int y = 0;
    char text[] = "######";
    EXPECT_EQ(sscanf_s("5;", "%d,%d", &x, &y), 1);
    EXPECT_EQ(sscanf_s("5 , 6", "%d ,%d", &x, &y), 2);
    EXPECT_EQ(y, 6);
    // A mismatch at %% answers -1 although x is already stored, whereas one at a plain character,
    // as in "5;" above, answers the count so far.
    EXPECT_EQ(sscanf_s("7x", "%d%%", &x), -1);
    EXPECT_EQ(x, 7);
    EXPECT_EQ(sscanf_s("7 %8", "%d%%%d", &x, &y), 2);
    EXPECT_EQ(sscanf_s("z", "%y"), -1);
    EXPECT_EQ(sscanf_s("yz", "%y%"), -1);
    EXPECT_EQ(sscanf_s("1", "%*d"), 0);
    EXPECT_EQ(sscanf_s("ab 9", "%*s%d", &x), 1);
    EXPECT_EQ(x, 9);
    EXPECT_EQ(sscanf_s("1 2", "%d", nullptr), -1);
    // %s stops at the blank and %c, which skips none, takes it. %n takes no size, stores the 3
    // characters used and is not counted, so the answer is 2.
    EXPECT_EQ(sscanf_s("ab cd", "%s%c%n", text, 4, text + 4, 1, &x), 2);
    EXPECT_EQ(string(text, 6), "ab\0# #"s);
    EXPECT_EQ(x, 3);
    // Starting from -1 shows that %ln writes all 64 bits: a 32-bit store would leave the upper
    // half set.
    int64_t position = -1;
    EXPECT_EQ(sscanf_s("hello", "%s%ln", text, 6, &position), 1);
    EXPECT_EQ(position, 5);
    EXPECT_EQ(sscanf_s(nullptr, "%d", &x), -1);
    EXPECT_EQ(swscanf_s(L"1", nullptr, &x), -1);
    EXPECT_EQ(scanf_s(nullptr), -1);
    EXPECT_EQ(fscanf_s(nullptr, "%d", &x), -1);
}

TEST(BoundedScan, MultibyteCharacters)
{
    // Conversion between multibyte and wide characters follows LC_CTYPE, so the UTF-8 sequences
    // below need a UTF-8 locale.
    ASSERT_NE(std::setlocale(LC_CTYPE, "C.UTF-8"), nullptr);
    wchar_t wide[8];
    for (const char* format : {"%ls", "%ws", "%S"}) {
        EXPECT_EQ(sscanf_s("é€a b", format, wide, 8), 1);
        EXPECT_STREQ(wide, L"é€a");
    }
    EXPECT_EQ(sscanf_s("é€a", "%2lc", wide, 2), 1);
    EXPECT_EQ(std::wstring(wide, 2), L"é€");
    EXPECT_EQ(sscanf_s("a\xE2\x82", "%S", wide, 8), 1);  // ends within a character
    EXPECT_STREQ(wide, L"a?");
    char narrow[8];
    // In UTF-8 é takes 2 bytes and € takes 3, so with the terminator 6 bytes are just enough and 5
    // are refused.
    EXPECT_EQ(swscanf_s(L"é€ x", L"%s", narrow, 6), 1);
    EXPECT_STREQ(narrow, "é€");
    EXPECT_EQ(swscanf_s(L"é€ x", L"%s", narrow, 5), 0);
    EXPECT_STREQ(narrow, "");
    EXPECT_EQ(swscanf_s(L"é€\x1F600", L"%l[^x]", wide, 8), 1);
    EXPECT_STREQ(wide, L"é€");
    std::setlocale(LC_CTYPE, "C");
}

// A temporary file with this content, at its start.
FILE* file_with(const string& content)
{
    // A stream open for update needs a positioning call between writing and reading, and rewind is
    // that call. The file vanishes when the caller closes it.
    FILE* const file = std::tmpfile();
    std::fwrite(content.data(), 1, content.size(), file);
    std::rewind(file);
    return file;
}

string wide_bytes(const std::wstring& text)
{
    return {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(wchar_t)};
}

TEST(BoundedScan, FilesStandBehindWhatWasRead)
{
    int x = 0;
    int y = 0;
    FILE* file = file_with("12 34\nx");
    EXPECT_EQ(fscanf_s(file, "%d", &x), 1);
    EXPECT_EQ(x, 12);
    // The blank must still be there: whatever the scan read beyond the number has to be given
    // back, or plain reads would miss it.
    EXPECT_EQ(std::fgetc(file), ' ');
    EXPECT_EQ(fscanf_s(file, "%d %n", &x, &y), 1);
    // %n counts from the start of this call: "34" and the newline, which the blank in the format
    // skips, make 3.
    EXPECT_EQ(y, 3);
    EXPECT_EQ(std::fgetc(file), 'x');
    EXPECT_EQ(fscanf_s(file, "%d", &x), -1);
    std::fclose(file);

    // The byte-order mark is dropped, and never read again.
    file = file_with(
        "\xEF\xBB\xBF"
        "12\n34");
    EXPECT_EQ(fscanf_s(file, "%d", &x), 1);
    EXPECT_EQ(fscanf_s(file, "%d", &y), 1);
    EXPECT_EQ(x, 12);
    EXPECT_EQ(y, 34);
    std::fclose(file);

    // A text over several blocks.
    char text[3000];
    const string longer(2500, 'x');
    file = file_with("a " + longer + " 5");
    EXPECT_EQ(fscanf_s(file, "a%s", text, 3000), 1);
    EXPECT_EQ(text, longer);
    EXPECT_EQ(fscanf_s(file, "%d", &x), 1);
    EXPECT_EQ(x, 5);
    std::fclose(file);
}

TEST(BoundedScan, WideFiles)
{
    const std::wstring longer(700, L'x');
    for (const string& mark : {""s, "\xFF\xFE"s, "\xFE\xFF"s, "\xFF\xFE\0\0"s}) {
        int x = 0;
        char text[800];
        FILE* const file = file_with(mark + wide_bytes(L"12 " + longer + L" 34"));
        EXPECT_EQ(fwscanf_s(file, L"%d", &x), 1);
        EXPECT_EQ(x, 12);
        // The two digits are wchar_t of 4 bytes each, hence 8 bytes behind the mark.
        EXPECT_EQ(std::ftell(file), static_cast<long>(mark.size() + 8));
        EXPECT_EQ(fwscanf_s(file, L"%s%d", text, 800, &x), 2);
        EXPECT_EQ(std::strlen(text), longer.size());
        EXPECT_EQ(x, 34);
        std::fclose(file);
    }
}

TEST(BoundedScan, PipesAndStandardInput)
{
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    ASSERT_EQ(write(ends[1], "1 2 3 4", 7), 7);
    close(ends[1]);
    // A copy of descriptor 0 allows standard input to be restored after the pipe has taken its
    // place.
    const int kept = dup(0);
    dup2(ends[0], 0);
    int x = 0;
    EXPECT_EQ(scanf_s("%d", &x), 1);
    EXPECT_EQ(x, 1);
    EXPECT_EQ(fscanf_s(stdin, "%d", &x), 1);
    EXPECT_EQ(x, 2);
    // A pipe cannot be repositioned, yet the blank behind the 2 must still reach a plain read.
    EXPECT_EQ(std::getchar(), ' ');
    EXPECT_EQ(scanf_s("%d%d", &x, &x), 2);
    EXPECT_EQ(scanf_s("%d", &x), -1);
    std::clearerr(stdin);
    dup2(kept, 0);
    close(kept);
    close(ends[0]);

    ASSERT_EQ(pipe(ends), 0);
    ASSERT_EQ(write(ends[1], "5,6", 3), 3);
    close(ends[1]);
    FILE* const stream = fdopen(ends[0], "r");
    EXPECT_EQ(fscanf_s(stream, "%d", &x), 1);
    EXPECT_EQ(std::fgetc(stream), ',');
    EXPECT_EQ(fwscanf_s(nullptr, L"%d", &x), -1);
    std::fclose(stream);

    ASSERT_EQ(pipe(ends), 0);
    ASSERT_EQ(write(ends[1], "7 8 9", 5), 5);
    close(ends[1]);
    FILE* wide = fdopen(ends[0], "r");
    // The pipe holds single bytes, unlike the files of WideFiles, and the wide function still
    // reads the number.
    EXPECT_EQ(fwscanf_s(wide, L"%d", &x), 1);
    EXPECT_EQ(x, 7);
    // This needs a stdin that can be assigned, as in glibc. It is swapped back before the pipe's
    // stream is closed, so that the real standard input stays open.
    std::swap(stdin, wide);
    EXPECT_EQ(wscanf_s(L"%d", &x), 1);
    EXPECT_EQ(x, 8);
    EXPECT_EQ(fwscanf_s(stdin, L"%d", &x), 1);
    EXPECT_EQ(x, 9);
    std::swap(stdin, wide);
    std::fclose(wide);
}

}  // namespace
