/*
 * Keeps running averages of bin powers and cross products, turns averages into coherence, and
 * scales down bins whose power exceeds a limit. The averages live in the caller's arrays and are
 * updated in place, so those arrays carry the state from one call to the next. The limiters do not
 * measure the spectrum themselves: they rely on the power the caller hands in.
 */
#include "algo/aec_car/linear/spectrum_math.h"

#include <algorithm>

#include "algo/aec_car/bins.h"

using namespace car_aec;

namespace {

// With both powers and the cross product at zero, the coherence comes out as 0 instead of NaN.
constexpr float kCoherenceGuard = 1e-6f;

// Not fused, unlike aec_float's.
float smoothed(float average, float value, float memory)
{
    // Memory 0.9, average 1 and value 2 give 2 + 0.9 * (1 - 2) = 1.1, before faded().
    return faded(value + memory * (average - value));
}

}  // namespace

extern "C" {

void ZelvoSreCarAecAutoCorrelation(float memory, const float* spectrum, float* power, float* average, int32_t n)
{
    for (int k = 0; k < n; ++k) {
        const float old = average[k];
        const float now = power_of(bin_at(spectrum, k));
        power[k] = now;
        average[k] = smoothed(old, now, memory);
    }
}

void ZelvoSreCarAecAutoCorrelationB(float memory1, float memory2, const float* spectrum, float* power, float* average1,
                                    float* average2, int32_t n)
{
    ZelvoSreCarAecAutoCorrelation(memory1, spectrum, power, average1, n);
    // Must follow the call above, which fills power for this frame.
    for (int k = 0; k < n; ++k) {
        average2[k] = smoothed(average2[k], power[k], memory2);
    }
}

void ZelvoSreCarAecAutoCorrelationA(float weight, const float* a, float* average, int32_t n)
{
    for (int k = 0; k < n; ++k) {
        // Weight is the share of the new value, so 0.1 here moves the average like a memory of 0.9
        // does in smoothed().
        average[k] = faded(average[k] + weight * (power_of(bin_at(a, k)) - average[k]));
    }
}

void ZelvoSreCarAecCrossCorrelationA(float weight, const float* a, const float* b, float* average, int32_t n)
{
    for (int k = 0; k < n; ++k) {
        const Bin old = bin_at(average, k);
        set_bin(average, k, faded(old + weight * (times_conjugate(bin_at(a, k), bin_at(b, k)) - old)));
    }
}

void ZelvoSreCarAecCrossCoh(const float* cross, const float* power_a, const float* power_b, float* coherence, int32_t n)
{
    for (int k = 0; k < n; ++k) {
        // A cross product of (3, 4) with powers 5 and 10 gives 25 / 50 = 0.5. The upper bound of 1
        // needs all three averages to come from the same frames with the same weights.
        coherence[k] = power_of(bin_at(cross, k)) / (power_a[k] * power_b[k] + kCoherenceGuard);
    }
}

void ZelvoSreCarAecAdjustSignal(int32_t n, const float* in, float* out, const float* power, const float* limit)
{
    if (out != in) {
        std::copy_n(in, 2 * n, out);
    }
    for (int k = 0; k < n; ++k) {
        // The share is a ratio of powers, so its root is the gain: power 4 under limit 1 gives
        // 0.5.
        const float share = std::max(limit[k], kTiny) / std::max(power[k], kTiny);
        set_bin(out, k, std::min(1.0f, std::sqrt(share)) * bin_at(out, k));
    }
}

// ---- For hosts: nothing in the library calls these ----

void CarAudioVqeAecDivergeRistrict(float* spectrum, const float* power, const float* limit, int16_t n, float scale)
{
    constexpr float kPowerFloor = 1e-7f;
    for (int k = 0; k < n; ++k) {
        // Only the power has a floor here, so a limit of 0 silences the bin.
        const float share = limit[k] / std::max(power[k], kPowerFloor);
        set_bin(spectrum, k, scale * std::min(1.0f, std::sqrt(share)) * bin_at(spectrum, k));
    }
}

}  // extern "C"
