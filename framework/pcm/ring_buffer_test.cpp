/*
 * Checks the byte ring on storage of a few bytes, so that the positions often pass the end. `Ring`
 * owns a created ring and turns pushes and pops into strings. The tests fill it to the last byte,
 * compare it with a std::deque over many random steps, resize it while wrapped, and try missing
 * storage and bad sizes. Error results are plain numbers: -12 is -ENOMEM and -22 is -EINVAL.
 */
#include "framework/pcm/ring_buffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <random>
#include <string>

#include "platform/host/test_phone.h"

namespace {

// Deriving lets `&ring` go straight to the C functions. Copies are deleted because both would free
// the same storage.
struct Ring : ring_buffer_t {
    // Zeroing first leaves `base` null if create fails, so the destructor has nothing to free.
    explicit Ring(size_t bytes, size_t offset = 0) : ring_buffer_t{}
    {
        EXPECT_EQ(ring_buffer_create(this, bytes, offset), 0);
    }
    ~Ring() { ring_buffer_destroy(this); }
    Ring(const Ring&) = delete;
    Ring& operator=(const Ring&) = delete;

    int push(const std::string& text) { return ring_buffer_push(this, text.data(), text.size()); }
    std::string pop(size_t bytes)
    {
        std::string text(bytes, '?');
        EXPECT_EQ(ring_buffer_pop(this, text.data(), bytes), 0);
        return text;
    }
    std::string rest() { return pop(ring_buffer_readable(this)); }
};

}  // namespace

TEST(RingBuffer, FillsToTheLastByte)
{
    Ring ring(10);
    EXPECT_EQ(ring.push("abcdefg"), 0);
    EXPECT_EQ(ring.pop(5), "abcde");
    // 2 bytes are left and 8 are free; the new ones go 3 to the end and 5 to the front.
    EXPECT_EQ(ring.push("hijklmno"), 0);
    EXPECT_EQ(ring_buffer_writable(&ring), 0u);
    EXPECT_EQ(ring_buffer_readable(&ring), 10u);
    EXPECT_EQ(ring.push("x"), -12);
    EXPECT_EQ(ring.pop(10), "fghijklmno");
    char none;
    EXPECT_EQ(ring_buffer_pop(&ring, &none, 1), -22);

    // `write` starts at `end` here without the full flag, and the ring must still count as full.
    Ring fresh(4, 4);
    EXPECT_EQ(ring_buffer_writable(&fresh), 0u);
    EXPECT_EQ(fresh.rest(), std::string(4, '\0'));
}

// Against a plain queue, in a small ring, so that both positions meet every edge.
TEST(RingBuffer, BehavesLikeAQueue)
{
    std::mt19937 random(1);
    Ring ring(7);
    std::deque<char> queue;
    char next = 0;
    for (int i = 0; i < 20000; ++i) {
        // 0 to 7 bytes, so empty transfers and ones of the whole ring can both occur; neither may
        // upset the full flag.
        std::string bytes(random() % 8, '?');
        if (random() % 2 != 0) {
            for (char& byte : bytes) {
                byte = next++;
            }
            const bool fits = queue.size() + bytes.size() <= 7;
            ASSERT_EQ(ring_buffer_push(&ring, bytes.data(), bytes.size()), fits ? 0 : -12);
            if (fits) {
                queue.insert(queue.end(), bytes.begin(), bytes.end());
            }
        } else if (bytes.size() <= queue.size()) {
            ASSERT_EQ(ring_buffer_pop(&ring, bytes.data(), bytes.size()), 0);
            ASSERT_TRUE(std::equal(bytes.begin(), bytes.end(), queue.begin()));
            queue.erase(queue.begin(), queue.begin() + static_cast<long>(bytes.size()));
        }
        ASSERT_EQ(ring_buffer_readable(&ring), queue.size());
        ASSERT_EQ(ring_buffer_writable(&ring), 7 - queue.size());
    }
}

TEST(RingBuffer, ResizeKeepsTheOldestBytes)
{
    // `cdefg` is buffered each time: 3 cuts it, 8 adds three zeros, SIZE_MAX keeps it and 0 drops
    // it.
    const struct {
        size_t offset;
        std::string expected;
    } kCases[] = {{3, "cde"}, {8, std::string("cdefg\0\0\0", 8)}, {SIZE_MAX, "cdefg"}, {0, ""}};
    for (const auto& c : kCases) {
        Ring ring(6);
        ring.push("abcde");
        ring.pop(2);
        ring.push("fg");  // wraps
        EXPECT_EQ(ring_buffer_resize(&ring, 20, c.offset), 0);
        EXPECT_EQ(ring.size, 20u);
        EXPECT_EQ(ring.rest(), c.expected);
    }
    Ring ring(6);
    ring.push("abcde");
    EXPECT_EQ(ring_buffer_resize(&ring, 4, 2), -22);   // less than is buffered
    EXPECT_EQ(ring_buffer_resize(&ring, 9, 10), -22);  // offset beyond the new size
    EXPECT_EQ(ring_buffer_resize(&ring, 0, 0), 0);
    EXPECT_EQ(ring.rest(), "abcde");
}

TEST(RingBuffer, RefusesWhatIsMissing)
{
    phone::TestPhone phone;
    ring_buffer_t ring = {};
    char byte = 0;
    EXPECT_EQ(ring_buffer_push(&ring, &byte, 0), 0);
    EXPECT_EQ(ring_buffer_push(&ring, &byte, 1), -22);
    EXPECT_EQ(ring_buffer_pop(&ring, &byte, 1), -22);
    EXPECT_EQ(ring_buffer_readable(nullptr) + ring_buffer_writable(&ring), 0u);
    EXPECT_EQ(ring_buffer_init(&ring, nullptr, 1, 0), -22);
    EXPECT_EQ(ring_buffer_create(&ring, 4, 5), -22);
    EXPECT_EQ(ring.base, nullptr);
    Ring full(4, 4);
    // Refused over a ring that already has storage: it must keep that block, which the destructor
    // then frees.
    EXPECT_EQ(ring_buffer_create(&full, 4, 5), -22);
    EXPECT_EQ(ring_buffer_readable(&full), 4u);  // as it was
    ring_buffer_deinit(nullptr);
    ring_buffer_destroy(nullptr);
}
