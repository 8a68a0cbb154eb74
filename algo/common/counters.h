// Counters of frames. They stop at their ends: a call may last for days.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

template <typename Count>
constexpr void count_up(Count& count, int32_t most = std::numeric_limits<Count>::max())
{
    static_assert(std::numeric_limits<Count>::digits <= 31);
    count = static_cast<Count>(count < most ? count + 1 : most);
}

template <typename Count>
constexpr void count_down(Count& count, int32_t least = 0)
{
    static_assert(std::numeric_limits<Count>::digits <= 31);
    count = static_cast<Count>(count > least ? count - 1 : least);
}

// Up or down, between 0 and `most`.
constexpr void count_by(int16_t& count, int step, int most = std::numeric_limits<int16_t>::max())
{
    count = static_cast<int16_t>(std::clamp(count + step, 0, most));
}
