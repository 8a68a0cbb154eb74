// What the tests of the maths share: a fixed test signal and a checksum.
#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <vector>

// Spread over about +-10000, the same on every machine.
inline std::vector<int32_t> test_signal(int32_t n, int32_t scale = 1)
{
    std::vector<int32_t> signal(static_cast<size_t>(n));
    for (int32_t i = 0; i < n; ++i) {
        signal[static_cast<size_t>(i)] = (7919 * i % 20011 - 10005) * scale;
    }
    return signal;
}

// A dense walk through all 32-bit values, small and large ones alike.
inline int32_t spread32(uint32_t i)
{
    const uint32_t mixed = i * 2654435761u;
    return static_cast<int32_t>(mixed) >> (i % 31);
}

// CRC-32 as in zip files, over little-endian 32-bit words.
class Crc32 {
public:
    void add(int32_t word)
    {
        for (int byte = 0; byte < 4; ++byte) {
            state_ ^= (static_cast<uint32_t>(word) >> (8 * byte)) & 0xFF;
            for (int bit = 0; bit < 8; ++bit) {
                state_ = (state_ >> 1) ^ ((state_ & 1) != 0 ? 0xEDB88320u : 0);
            }
        }
    }
    void add(std::span<const int32_t> words)
    {
        for (const int32_t word : words) {
            add(word);
        }
    }
    // Numbers that are none count alike: processors differ in which one they write.
    void add(float x) { add(x == x ? std::bit_cast<int32_t>(x) : 0x7FC00000); }
    uint32_t value() const { return ~state_; }

private:
    uint32_t state_ = 0xFFFFFFFFu;
};

// Bursts of a rough 200 Hz tone with pauses, and noise below them; whole numbers
// only, so that nothing depends on a maths library.
class Talker {
public:
    explicit Talker(uint32_t seed) : seed_(seed) {}

    void speak(std::vector<int16_t>& frame, int32_t rate)
    {
        for (int16_t& sample : frame) {
            seed_ = seed_ * 1664525 + 1013904223;
            const auto noise = static_cast<int32_t>(seed_ >> 16) - 32768;
            smooth_ += (noise - smooth_) / 4;
            const int32_t period = rate / 200;
            const int32_t place = time_ % period;
            const int32_t wave = (place < period / 2 ? place : period - place) * 24000 / period - 6000;
            const bool talking = time_ / (rate / 4) % 3 != 0;
            sample = static_cast<int16_t>((talking ? wave : 0) + smooth_ / 64);
            ++time_;
        }
    }

private:
    uint32_t seed_;
    int32_t smooth_ = 0;
    int32_t time_ = 0;
};
