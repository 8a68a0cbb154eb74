/*
 * Tests the bounded string functions mostly through tables that one helper runs for char and for
 * wchar_t, so that both twins must give the same code and the same characters. Source and
 * destination can lie in one buffer, which lets the tables walk along the borders of the overlap
 * rules. The '#' filling shows writes that go too far. Separate tests cover missing pointers, the
 * functions that only report errors, tokenising and line input, the last with a pipe in place of
 * standard input.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <numeric>
#include <string>
#include <vector>

#include "boundscheck/bounded.h"

namespace {

using std::string;
using namespace std::string_literals;

// Runs a narrow function and its wide twin in a buffer that starts with `held`
// and is filled up with '#'. The source is either text of its own or, when
// `source` is null, the place `inside` of the same buffer.
struct TextCase {
    string held;
    size_t destination, capacity;
    const char* source;
    size_t inside, count;
    int code;
    string left;
};

template <typename Char>
std::basic_string<Char> as(const string& text)
{
    return {text.begin(), text.end()};
}

template <typename Char, typename Function>
void check_texts(Function function, const std::vector<TextCase>& cases)
{
    for (const TextCase& c : cases) {
        std::basic_string<Char> buffer = as<Char>(c.held);
        buffer.resize(12, '#');
        const std::basic_string<Char> own = as<Char>(c.source != nullptr ? c.source : "");
        const Char* const source = c.source != nullptr ? own.c_str() : buffer.data() + c.inside;
        EXPECT_EQ(function(buffer.data() + c.destination, c.capacity, source, c.count), c.code) << c.left;
        // Compared from the start of the buffer, so characters ahead of the destination are
        // checked as well.
        EXPECT_EQ(buffer.substr(0, c.left.size()), as<Char>(c.left));
    }
}

// The last parameter only gives this the same shape as the counted functions. The if constexpr is
// needed because the call for the other character type would not compile.
const auto kCopy = [](auto* to, size_t capacity, auto* from, size_t) {
    if constexpr (sizeof(*to) == 1) {
        return strcpy_s(to, capacity, from);
    } else {
        return wcscpy_s(to, capacity, from);
    }
};

const auto kAppend = [](auto* to, size_t capacity, auto* from, size_t) {
    if constexpr (sizeof(*to) == 1) {
        return strcat_s(to, capacity, from);
    } else {
        return wcscat_s(to, capacity, from);
    }
};

TEST(BoundedString, Copy)
{
    // The source "abc" ends at offset 3, so a destination there would write over its terminator
    // and is refused; offset 4 is the first that passes.
    const std::vector<TextCase> cases = {
        {"", 0, 6, "hello", 0, 0, SEC_OK, "hello\0#"s},
        {"", 0, 5, "hello", 0, 0, SEC_ERANGE_RESET, "\0####"s},
        {"", 0, 12, "", 0, 0, SEC_OK, "\0##"s},
        {"abc\0"s, 0, 4, nullptr, 0, 0, SEC_OK, "abc\0#"s},
        {"abcd", 0, 4, nullptr, 0, 0, SEC_ERANGE_RESET, "\0bcd#"s},
        {"abc\0"s, 1, 8, nullptr, 0, 0, SEC_EOVERLAP_RESET, "a\0c\0#"s},
        {"abc\0"s, 3, 8, nullptr, 0, 0, SEC_EOVERLAP_RESET, "abc\0#"s},
        {"abc\0"s, 4, 8, nullptr, 0, 0, SEC_OK, "abc\0abc\0#"s},
        {"abc", 0, 0, "x", 0, 0, SEC_ERANGE, "abc#"s},
        {"abc", 0, SEC_MAX_LEN + 1, "x", 0, 0, SEC_ERANGE, "abc#"s},
    };
    check_texts<char>(kCopy, cases);
    check_texts<wchar_t>(kCopy, cases);
    // This capacity is above the wide limit but within the narrow one. It exceeds the real buffer,
    // which does not matter here because "x" writes only two characters.
    check_texts<char>(kCopy, {{"abc", 0, SEC_WCHAR_MAX_LEN + 1, "x", 0, 0, SEC_OK, "x\0c#"s}});
    check_texts<wchar_t>(kCopy, {{"abc", 0, SEC_WCHAR_MAX_LEN + 1, "x", 0, 0, SEC_ERANGE, "abc#"}});
    // The lengths run across the change from the inline copy to memcpy, at 32 bytes with the
    // terminator. The characters from ' ' upwards all differ, so a misplaced block would show.
    for (size_t length = 0; length < 90; ++length) {
        string text(length, 'x');
        std::iota(text.begin(), text.end(), ' ');
        string buffer(100, '#');
        EXPECT_EQ(strcpy_s(buffer.data(), 100, text.c_str()), SEC_OK);
        EXPECT_EQ(buffer, text + '\0' + string(99 - length, '#'));
    }
}

TEST(BoundedString, CountedCopy)
{
    // With 2 characters to copy, a destination 2 above the source counts as overlap because of the
    // terminator, and one 3 above passes.
    const std::vector<TextCase> cases = {
        {"", 0, 5, "hello", 0, 4, SEC_OK, "hell\0#"s},
        {"", 0, 5, "hello", 0, 5, SEC_ERANGE_RESET, "\0####"s},
        {"", 0, 5, "hello", 0, 1, SEC_OK, "h\0###"s},
        {"", 0, 5, "hello", 0, 0, SEC_OK, "\0####"s},
        {"", 0, 5, "hi", 0, 100, SEC_OK, "hi\0##"s},
        {"", 0, 5, "hi", 0, SEC_MAX_LEN + 1, SEC_ERANGE_RESET, "\0####"s},
        {"abcdef\0"s, 2, 9, nullptr, 0, 2, SEC_EOVERLAP_RESET, "ab\0def"s},
        {"abcdef\0"s, 3, 9, nullptr, 0, 2, SEC_OK, "abcab\0\0"s},
    };
    check_texts<char>(strncpy_s, cases);
    check_texts<wchar_t>(wcsncpy_s, cases);
    // Copied onto itself, the narrow text is cut at 3 while the wide one keeps its six characters.
    check_texts<char>(strncpy_s, {{"abcdef\0"s, 0, 9, nullptr, 0, 3, SEC_OK, "abc\0ef\0"s}});
    check_texts<wchar_t>(wcsncpy_s, {{"abcdef\0"s, 0, 9, nullptr, 0, 3, SEC_OK, "abcdef\0"s}});
}

TEST(BoundedString, Append)
{
    // With capacity 3, "abc" has no terminator in reach. That gives SEC_EINVAL_RESET, except for a
    // source at offset 1, which lies within the held text and stays an overlap.
    const std::vector<TextCase> cases = {
        {"abc\0"s, 0, 6, "de", 0, 0, SEC_OK, "abcde\0#"s},
        {"abc\0"s, 0, 6, "def", 0, 0, SEC_ERANGE_RESET, "\0bc\0#"s},
        {"abc\0"s, 0, 6, nullptr, 7, 0, SEC_ERANGE_RESET, "\0bc\0#"s},  // only what could fit counts as overlap
        {"abcd\0"s, 0, 9, nullptr, 1, 0, SEC_EOVERLAP_RESET, "\0bcd\0#"s},
        {"abcd\0"s, 2, 9, nullptr, 0, 0, SEC_EOVERLAP_RESET, "ab\0d\0#"s},
        {"abc\0"s, 0, 12, nullptr, 0, 0, SEC_ERANGE_RESET, "\0bc\0#"s},
        {"abc", 0, 3, nullptr, 0, 0, SEC_EINVAL_RESET, "\0bc#"s},
        {"abc", 0, 3, nullptr, 3, 0, SEC_EINVAL_RESET, "\0bc#"s},
        {"abc", 0, 3, nullptr, 1, 0, SEC_EOVERLAP_RESET, "\0bc#"s},
        {"abc", 0, 3, "x", 0, 0, SEC_EINVAL_RESET, "\0bc#"s},
    };
    check_texts<char>(kAppend, cases);
    check_texts<wchar_t>(kAppend, cases);
    const std::vector<TextCase> counted = {
        {"abc\0"s, 0, 10, "defgh", 0, 2, SEC_OK, "abcde\0#"s},
        {"abc\0"s, 0, 5, "defgh", 0, 2, SEC_ERANGE_RESET, "\0bc\0#"s},
        {"abc\0"s, 0, 10, "defgh", 0, SEC_MAX_LEN + 1, SEC_ERANGE_RESET, "\0bc\0#"s},
    };
    check_texts<char>(strncat_s, counted);
    check_texts<wchar_t>(wcsncat_s, counted);
}

TEST(BoundedString, MissingPointers)
{
    char narrow[] = "ab";
    wchar_t wide[] = L"ab";
    EXPECT_EQ(strcpy_s(nullptr, 3, nullptr), SEC_EINVAL);
    EXPECT_EQ(wcsncat_s(nullptr, 3, nullptr, 1), SEC_EINVAL);
    // The pointers are checked before the count, so a count of 0 does not excuse a missing source.
    EXPECT_EQ(strncpy_s(narrow, 3, nullptr, 0), SEC_EINVAL_RESET);
    EXPECT_EQ(wcscat_s(wide, 3, nullptr), SEC_EINVAL_RESET);
    EXPECT_STREQ(narrow, "");
    EXPECT_STREQ(wide, L"");
}

TEST(BoundedString, ErrorClassifiersNeverCopy)
{
    char buffer[] = "ab";
    EXPECT_EQ(strcpy_error(buffer, 3, "xy"), SEC_OK);
    EXPECT_EQ(strncpy_error(buffer, 3, "xyz", 2), SEC_OK);
    EXPECT_STREQ(buffer, "ab");
    EXPECT_EQ(strncpy_error(buffer, 3, "xyz", 3), SEC_ERANGE_RESET);
    EXPECT_STREQ(buffer, "");
    // Filled again, as otherwise the emptying below could not be seen.
    buffer[0] = 'a';
    EXPECT_EQ(strcpy_error(buffer, 3, "xyz"), SEC_ERANGE_RESET);
    EXPECT_STREQ(buffer, "");
}

TEST(BoundedString, Tokens)
{
    char list[] = ",a,;b";
    char* context = nullptr;
    EXPECT_EQ(strtok_s(nullptr, ",;", &context), nullptr);
    EXPECT_STREQ(strtok_s(list, ",;", &context), "a");
    EXPECT_STREQ(strtok_s(nullptr, ",;", &context), "b");
    EXPECT_EQ(strtok_s(nullptr, ",;", &context), nullptr);
    // Offset 5 is the terminator of the list, where the context stays once the text is used up.
    EXPECT_EQ(context, list + 5);
    char commas[] = ",,,";
    EXPECT_EQ(strtok_s(commas, ",", &context), nullptr);
    EXPECT_EQ(context, commas + 3);
    EXPECT_EQ(strtok_s(commas, nullptr, &context), nullptr);

    wchar_t wide[] = L"x y";
    wchar_t* wide_context = nullptr;
    EXPECT_STREQ(wcstok_s(wide, L" ", &wide_context), L"x");
    EXPECT_STREQ(wcstok_s(nullptr, L" ", &wide_context), L"y");
}

TEST(BoundedString, LineInput)
{
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const string input = "line\r\nlonger\n";
    ASSERT_EQ(write(ends[1], input.data(), input.size()), static_cast<ssize_t>(input.size()));
    close(ends[1]);
    const int kept = dup(0);
    dup2(ends[0], 0);
    char buffer[7];
    // A refused capacity uses up no input: the next call still gets the first line.
    EXPECT_EQ(gets_s(buffer, 0), nullptr);
    EXPECT_STREQ(gets_s(buffer, 7), "line");
    // Capacity 4 leaves room for three characters; the rest of the line waits for the next call.
    EXPECT_STREQ(gets_s(buffer, 4), "lon");
    EXPECT_STREQ(gets_s(buffer, 7), "ger");
    EXPECT_EQ(gets_s(buffer, 7), nullptr);
    // The end-of-file state belongs to stdin and would outlast the pipe.
    std::clearerr(stdin);
    dup2(kept, 0);
    close(kept);
    close(ends[0]);
}

}  // namespace
