/*
 * Checks the answers of the bounded copies and fills together with the bytes they leave behind.
 * Forms that must behave alike are called through function pointers, so that one table of cases
 * serves them all. Source and destination of a table case lie in one small buffer, which is built
 * anew each time and compared as a whole, so that a write outside the capacity shows up too.
 * Capacities above the limit, lengths around the inline sizes and the wide variants have tests of
 * their own.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <string>
#include <vector>

#include "boundscheck/bounded.h"

namespace {

using Copy = int (*)(void*, size_t, const void*, size_t);
using Fill = int (*)(void*, size_t, int, size_t);

// Stands for a null pointer in the tables; no offset into the 12-byte buffer can have this value.
constexpr size_t kNowhere = ~size_t{0};

const std::string kZeros(10, '\0');

// Runs in a buffer of "0123456789##", so that the source can lie in it too.
struct CopyCase {
    // `destination` and `source` are offsets into the buffer, `left` is the whole buffer expected
    // after the call.
    size_t destination, capacity, source, count;
    int code;
    std::string left;
};

void check_copies(Copy copy, const std::vector<CopyCase>& cases)
{
    for (const CopyCase& c : cases) {
        // Each case needs a fresh buffer, since copies and clears change it.
        std::string buffer = "0123456789##";
        char* const destination = c.destination == kNowhere ? nullptr : buffer.data() + c.destination;
        const char* const source = c.source == kNowhere ? nullptr : buffer.data() + c.source;
        EXPECT_EQ(copy(destination, c.capacity, source, c.count), c.code) << c.capacity << " " << c.count;
        EXPECT_EQ(buffer, c.left) << c.capacity << " " << c.count;
    }
}

TEST(BoundedMemory, CopyAnswersAndClears)
{
    for (const Copy copy : {memcpy_s, memcpy_sOptAsm, memcpy_sOptTc}) {
        // In the first case the blocks meet at offset 5 without sharing a byte. The last two
        // overlap from either side: the destination lies 2 above the source, then 4 below it, with
        // a count of 5. Only the capacity is cleared, so the bytes around it must survive.
        check_copies(copy, {{5, 5, 0, 5, SEC_OK, "0123401234##"},
                            {2, 8, 0, 0, SEC_OK, "0123456789##"},
                            {0, 10, 0, 10, SEC_OK, "0123456789##"},
                            {0, 0, kNowhere, 3, SEC_ERANGE, "0123456789##"},
                            {kNowhere, 10, 0, 3, SEC_EINVAL, "0123456789##"},
                            {0, 10, kNowhere, 11, SEC_EINVAL_RESET, kZeros + "##"},
                            {0, 4, kNowhere, 0, SEC_EINVAL_RESET, kZeros.substr(0, 4) + "456789##"},
                            {0, 10, 2, 11, SEC_ERANGE_RESET, kZeros + "##"},
                            {2, 8, 0, 5, SEC_EOVERLAP_RESET, "01" + kZeros.substr(0, 8) + "##"},
                            {0, 5, 4, 5, SEC_EOVERLAP_RESET, kZeros.substr(0, 5) + "56789##"}});
    }
    // The overlap that memcpy_s refuses is moved intact here: "01234" lands at offset 2, between
    // "01" and "789##".
    check_copies(memmove_s, {{2, 8, 0, 5, SEC_OK, "0101234789##"},
                             {2, 8, 0, 9, SEC_ERANGE_RESET, "01" + kZeros.substr(0, 8) + "##"},
                             {0, 3, kNowhere, 0, SEC_EINVAL_RESET, kZeros.substr(0, 3) + "3456789##"},
                             {kNowhere, 10, 0, 3, SEC_EINVAL, "0123456789##"},
                             {0, 0, 2, 3, SEC_ERANGE, "0123456789##"}});
}

// Callers know the codes and limits by their values.
TEST(BoundedMemory, CapacityAboveTheLimitIsRefusedExceptByTheFastestForms)
{
    EXPECT_EQ((std::vector{SEC_OK, SEC_EINVAL, SEC_ERANGE, SEC_EINVAL_RESET, SEC_ERANGE_RESET, SEC_EOVERLAP_RESET}),
              (std::vector{0, 22, 34, 150, 162, 182}));
    // One more than SEC_MAX_LEN.
    constexpr size_t kAbove = 0x80000000;
    // The claimed capacity is far larger than the buffer. That works only because a valid copy
    // touches no more than `count` bytes; a case that ends in a clear must not be added here.
    check_copies(memmove_s, {{0, kAbove - 1, 5, 3, SEC_OK, "5673456789##"}});
    for (const Copy copy : {memcpy_s, memcpy_sOptAsm, memmove_s}) {
        check_copies(copy, {{0, kAbove, 5, 3, SEC_ERANGE, "0123456789##"}});
    }
    // The second case overlaps, so it leaves the fast path and meets the limit after all.
    check_copies(memcpy_sOptTc,
                 {{0, kAbove, 5, 3, SEC_OK, "5673456789##"}, {0, kAbove, 2, 3, SEC_ERANGE, "0123456789##"}});
    char byte = '#';
    EXPECT_EQ(memset_s(&byte, kAbove, 'x', 1), SEC_ERANGE);
    EXPECT_EQ(memset_sOptAsm(&byte, kAbove, 'x', 1), SEC_ERANGE);
    EXPECT_EQ(byte, '#');
    EXPECT_EQ(memset_sOptTc(&byte, kAbove, 'x', 1), SEC_OK);
    EXPECT_EQ(byte, 'x');
}

TEST(BoundedMemory, FillAnswersAndFillsAllWhenTooLong)
{
    for (const Fill fill : {memset_s, memset_sOptAsm, memset_sOptTc}) {
        std::string buffer(6, '#');
        // Nothing to fill in no room is fine with a destination, but the next line is refused
        // without one.
        EXPECT_EQ(fill(buffer.data(), 0, 'x', 0), SEC_OK);
        EXPECT_EQ(fill(nullptr, 0, 'x', 0), SEC_ERANGE);
        EXPECT_EQ(fill(nullptr, 4, 'x', 1), SEC_EINVAL);
        EXPECT_EQ(fill(buffer.data(), 0, 'x', 1), SEC_ERANGE);
        EXPECT_EQ(buffer, "######");
        // 0x178 is cut to the byte 0x78, 'x'. The count of 10 does not fit, so the 4 bytes of
        // capacity are filled and the last two stay.
        EXPECT_EQ(fill(buffer.data(), 4, 0x178, 10), SEC_ERANGE_RESET);
        EXPECT_EQ(buffer, "xxxx##");
    }
}

// Every length around the inline sizes, aligned and not: exactly `count` bytes change.
TEST(BoundedMemory, ShortFormsWriteExactlyTheCount)
{
    std::vector<uint8_t> source(100);
    // The values run from 1 to 100 and never equal the background 0xEE, so a byte that was not
    // copied is noticed.
    std::iota(source.begin(), source.end(), uint8_t{1});
    for (size_t offset : {0, 3}) {
        for (size_t count = 0; count <= 70; ++count) {
            // The alignment makes offset 0 surely aligned and offset 3 surely not.
            alignas(8) uint8_t buffer[100];
            std::fill_n(buffer, 100, uint8_t{0xEE});
            std::vector<uint8_t> wanted(buffer, buffer + 100);
            std::copy_n(source.begin() + offset, count, wanted.begin() + offset);
            EXPECT_EQ(memcpy_sOptAsm(buffer + offset, 90, source.data() + offset, count), SEC_OK);
            EXPECT_EQ(std::vector<uint8_t>(buffer, buffer + 100), wanted) << count;
            // Values outside a byte must be cut to their low 8 bits: -1 gives 0xFF, 0x1A5 gives
            // 0xA5.
            for (int fill : {0, 0xFF, -1, 0x1A5}) {
                std::fill_n(wanted.begin() + offset, count, static_cast<uint8_t>(fill));
                EXPECT_EQ(memset_sOptAsm(buffer + offset, 90, fill, count), SEC_OK);
                EXPECT_EQ(std::vector<uint8_t>(buffer, buffer + 100), wanted) << count;
            }
        }
    }
}

TEST(BoundedMemory, WideFormsCountInCharacters)
{
    std::wstring buffer = L"abcdef";
    EXPECT_EQ(wmemcpy_s(buffer.data(), 3, buffer.data() + 3, 3), SEC_OK);
    EXPECT_EQ(buffer, L"defdef");
    // The five characters "defde" move up by one over themselves, behind the first 'd'.
    EXPECT_EQ(wmemmove_s(buffer.data() + 1, 5, buffer.data(), 5), SEC_OK);
    EXPECT_EQ(buffer, L"ddefde");
    // The count is judged before the pointers, hence SEC_ERANGE and not SEC_EINVAL.
    EXPECT_EQ(wmemcpy_s(nullptr, 3, nullptr, 4), SEC_ERANGE);
    EXPECT_EQ(wmemmove_s(nullptr, 3, buffer.data(), 3), SEC_EINVAL);
    EXPECT_EQ(wmemcpy_s(buffer.data(), 0x20000000, buffer.data() + 3, 1), SEC_ERANGE);
    // The highest capacity allowed. The copy onto itself writes nothing, so the short buffer is
    // enough.
    EXPECT_EQ(wmemcpy_s(buffer.data(), 0x1FFFFFFF, buffer.data(), 1), SEC_OK);
    // Source and count are both wrong; the count wins, and two whole characters are cleared.
    EXPECT_EQ(wmemcpy_s(buffer.data(), 2, nullptr, 3), SEC_ERANGE_RESET);
    EXPECT_EQ(buffer, std::wstring(2, L'\0') + L"efde");
}

TEST(BoundedMemory, Version)
{
    uint16_t number = 0;
    EXPECT_STREQ(GetBastionVersion(&number), "1.1.16");
    EXPECT_EQ(number, 0x0510);
    EXPECT_STREQ(GetBastionVersion(nullptr), "1.1.16");
}

}  // namespace
