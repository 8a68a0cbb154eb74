// Fields of bit-packed parameter records. Bits are counted upwards from the lowest.
#pragma once

#include <cstdint>
#include <type_traits>

namespace bit_field {

// ---- In one word, up to 8 bits wide ----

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

// ---- In a row of bytes, up to 16 bits wide ----

// From bit 0 of `byte` on, and into the following bytes.
struct Place {
    int byte;
    int bit;
    int width;
};

// A signed type takes the field's top bit for its sign.
template <typename Field>
constexpr Field read(const uint8_t* bytes, Place place)
{
    uint32_t word = 0;
    for (int i = 0; 8 * i < place.bit + place.width; ++i) {
        word |= uint32_t{bytes[place.byte + i]} << (8 * i);
    }
    const auto value = static_cast<int>((word >> place.bit) & ((1u << place.width) - 1));
    const int sign = std::is_signed_v<Field> ? 1 << (place.width - 1) : 0;
    return static_cast<Field>((value ^ sign) - sign);
}

// Into bits that are still 0. What doesn't fit is cut off.
constexpr void write(uint8_t* bytes, Place place, int value)
{
    const uint64_t word = put(value, place.bit, place.width);
    for (int i = 0; 8 * i < place.bit + place.width; ++i) {
        bytes[place.byte + i] |= static_cast<uint8_t>(word >> (8 * i));
    }
}

// ---- The same for a field that counts in steps: its value is first + step * its bits ----

struct SteppedPlace {
    Place bits;
    int step = 1;
    int first = 0;
};

template <typename Field>
constexpr Field read_steps(const uint8_t* bytes, SteppedPlace place)
{
    return static_cast<Field>(place.first + place.step * read<uint16_t>(bytes, place.bits));
}

constexpr void write_steps(uint8_t* bytes, SteppedPlace place, int value)
{
    write(bytes, place.bits, (value - place.first) / place.step);
}

}  // namespace bit_field
