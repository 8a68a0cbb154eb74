// What the hands-free and the headset reducer have in common below 8 kHz. A bin is 31.25 Hz at every rate.
#pragma once

#include <cstdint>

#include "algo/common/fixed/fixmath.h"

namespace multimic_fixed {

constexpr int kBinAt500Hz = 16;
constexpr int kBinAt1kHz = 32;
constexpr int kBinAt2kHz = 64;
constexpr int kBinAt4kHz = 128;
constexpr int kBinAt6kHz = 192;
constexpr int kBinAt7kHz = 224;

// What is taken off the bins' mean power to give a frame's level. wide: the spectrum reaches 8 kHz.
constexpr int16_t full_scale_db_q8(bool wide)
{
    return wide ? 27638 : 26868;  // 107.96 and 104.95 dB
}

// Of the flags, each 0 or 1, from `first` to before `end`.
template <typename Flag>
constexpr int16_t count_flags(const Flag* flags, int first, int end)
{
    int16_t count = 0;
    for (int k = first; k < end; ++k) {
        count = static_cast<int16_t>(count + flags[k]);
    }
    return count;
}

// Smooths a product of two spectra over a few frames.
constexpr void take_quarter(int64_t& smoothed, int64_t fresh)
{
    smoothed = fix::add64(smoothed - (smoothed >> 2), fresh >> 2);
}

}  // namespace multimic_fixed
