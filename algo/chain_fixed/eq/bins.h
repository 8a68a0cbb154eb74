// What the equaliser's stages share about bins and gains.
#pragma once

#include <algorithm>
#include <cstdint>

namespace fixed_eq {

constexpr int kMaxBins = 513;
constexpr int32_t kUnityQ12 = 1 << 12;
constexpr int32_t kUnityQ24 = 1 << 24;
constexpr int kGainWords = 258;  // of a work area that begins with the gains, before the design's

// The format of the responses that adapt: up to 12 dB.
constexpr int kAdaptiveQ = 13;
constexpr int16_t kFlatQ13 = 1 << kAdaptiveQ;

// 31.25 Hz apart, rounded down.
constexpr int32_t bin_of(int32_t hz)
{
    return static_cast<int32_t>((int64_t{hz} * 16778) >> 19);
}

// Lays one step of a gain curve, and returns where the next one begins. A step that ends below its
// beginning is empty, and the next one goes on from that end.
inline int lay_step(int32_t* gains, int first_bin, int last_bin, int32_t gain)
{
    const int end = std::max(last_bin + 1, 0);
    std::fill(gains + std::min(first_bin, end), gains + end, gain);
    return end;
}

}  // namespace fixed_eq
