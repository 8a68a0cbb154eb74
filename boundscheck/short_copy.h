// Copies and fills of short blocks without a call: most blocks that a voice
// library moves are shorter than the C library's own decisions take.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

inline constexpr size_t kShortCopyMax = 64;
inline constexpr size_t kShortFillMax = 32;

// Moves the first and the last sizeof(Block) bytes. The two blocks meet or
// overlap, so that together they are exactly `count` bytes.
template <typename Block>
inline void copy_both_ends(uint8_t* destination, const uint8_t* source, size_t count)
{
    Block first;
    Block last;
    std::memcpy(&first, source, sizeof(Block));
    std::memcpy(&last, source + count - sizeof(Block), sizeof(Block));
    std::memcpy(destination, &first, sizeof(Block));
    std::memcpy(destination + count - sizeof(Block), &last, sizeof(Block));
}

// Copies 0 to kShortCopyMax bytes.
inline void copy_short(void* destination, const void* source, size_t count)
{
    uint8_t* const to = static_cast<uint8_t*>(destination);
    const uint8_t* const from = static_cast<const uint8_t*>(source);
    if (count >= 32) {
        copy_both_ends<std::array<uint64_t, 4>>(to, from, count);
    } else if (count >= 16) {
        copy_both_ends<std::array<uint64_t, 2>>(to, from, count);
    } else if (count >= 8) {
        copy_both_ends<uint64_t>(to, from, count);
    } else if (count >= 4) {
        copy_both_ends<uint32_t>(to, from, count);
    } else if (count >= 2) {
        copy_both_ends<uint16_t>(to, from, count);
    } else if (count == 1) {
        *to = *from;
    }
}

// Fills 0 to kShortFillMax bytes.
inline void fill_short(void* destination, uint8_t fill, size_t count)
{
    uint8_t* const to = static_cast<uint8_t*>(destination);
    const uint64_t eight = 0x0101010101010101u * fill;
    const std::array<uint64_t, 2> sixteen = {eight, eight};
    if (count >= 16) {
        std::memcpy(to, &sixteen, 16);
        std::memcpy(to + count - 16, &sixteen, 16);
    } else if (count >= 8) {
        std::memcpy(to, &eight, 8);
        std::memcpy(to + count - 8, &eight, 8);
    } else if (count >= 4) {
        std::memcpy(to, &eight, 4);
        std::memcpy(to + count - 4, &eight, 4);
    } else {
        for (size_t i = 0; i < count; ++i) {
            to[i] = fill;
        }
    }
}
