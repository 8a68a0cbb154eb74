// The window of the short blocks in which the reducers look for a sound's direction.
#pragma once

#include "algo/fixed_frame/table_tools.h"

// sin^2(pi (n + 1) / (length + 1)), Q15: neither end is 0.
template <size_t kLength>
constexpr std::array<int16_t, kLength> hann_window()
{
    return fixed_frame::rounded_table<int16_t, kLength>([](int n) {
        const double sine = constmath::sin_turn(n + 1, 2 * (kLength + 1));
        return 32768 * sine * sine;
    });
}
