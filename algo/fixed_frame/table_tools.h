// What the compiler needs to build the tables of the fixed-point chain.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>

#include "algo/common/constmath.h"

namespace fixed_frame {

// Entry i is rule(i), rounded and capped at the type's largest value.
template <typename Entry, size_t kCount, typename Rule>
constexpr std::array<Entry, kCount> rounded_table(Rule rule)
{
    std::array<Entry, kCount> table{};
    for (size_t i = 0; i < kCount; ++i) {
        const int64_t value = constmath::round(rule(static_cast<int>(i)));
        table[i] = static_cast<Entry>(std::min<int64_t>(value, std::numeric_limits<Entry>::max()));
    }
    return table;
}

// 10^(db / 20)
constexpr double amplitude_of_db(double db)
{
    constexpr double kDbPerOctave = 6.020599913279624;
    double octaves = db / kDbPerOctave;
    double whole = 1;
    for (; octaves < 0; octaves += 1) {
        whole /= 2;
    }
    for (; octaves > 1; octaves -= 1) {
        whole *= 2;
    }
    return whole * constmath::exp2(octaves);
}

}  // namespace fixed_frame
