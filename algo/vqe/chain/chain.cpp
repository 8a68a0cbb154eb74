/*
 * Scales 16-bit samples in place, clamping before the cast back; at 100 percent it returns without
 * touching them.
 */
#include "algo/vqe/chain/chain.h"

#include <algorithm>

void apply_output_gain(int16_t* samples, uint32_t count, uint32_t percent)
{
    if (percent == 100) {
        return;
    }
    const double gain = percent / 100.0;
    for (uint32_t i = 0; i < count; ++i) {
        samples[i] = static_cast<int16_t>(std::clamp(gain * samples[i], -32768.0, 32767.0));
    }
}
