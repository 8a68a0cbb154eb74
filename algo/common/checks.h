// What every algorithm module checks before it touches a state.
#pragma once

#include <cstdint>

constexpr uint32_t kGuardWord = 0x5a5a5a5a;  // stands between a state's fields

inline bool misaligned(const void* pointer, uintptr_t to)
{
    return reinterpret_cast<uintptr_t>(pointer) % to != 0;
}

// 0 for a pointer that can be used, else the module's code for its fault.
inline int32_t pointer_code(const void* pointer, int32_t if_null, int32_t if_misaligned, uintptr_t alignment = 8)
{
    return pointer == nullptr ? if_null : misaligned(pointer, alignment) ? if_misaligned : 0;
}

// The rates of the float chains, Hz.
constexpr bool known_rate(int64_t rate)
{
    return rate == 16000 || rate == 48000;
}

// And the lengths of their transforms.
constexpr bool known_fft_length(int64_t points)
{
    return points == 512 || points == 1024;
}

// A state has room for eight channels.
constexpr bool bad_channel_count(int32_t channels)
{
    return channels < 1 || channels > 8;
}
