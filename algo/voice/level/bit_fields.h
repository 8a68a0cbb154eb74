// Fields of a bit-packed parameter word, counted from its lowest bit.
#pragma once

#include <cstdint>

namespace bit_field {

constexpr uint8_t get(uint64_t word, int first, int width)
{
    return static_cast<uint8_t>((word >> first) & ((1u << width) - 1));
}

constexpr bool flag(uint64_t word, int place)
{
    return get(word, place, 1) != 0;
}

constexpr int8_t get_signed(uint64_t word, int first, int width)
{
    const int sign = 1 << (width - 1);
    return static_cast<int8_t>((get(word, first, width) ^ sign) - sign);
}

// The word that holds nothing but this field.
constexpr uint64_t put(int value, int first, int width)
{
    return (static_cast<uint64_t>(value) & ((1u << width) - 1)) << first;
}

constexpr uint8_t nibbles(int low, int high)
{
    return static_cast<uint8_t>(put(low, 0, 4) | put(high, 4, 4));
}

}  // namespace bit_field
