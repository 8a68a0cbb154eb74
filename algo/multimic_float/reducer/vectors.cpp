// Small operations on rows of bins.
#include "algo/common/alias.h"
#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;

namespace {

// Reads one bin on either side, so k must stay between 1 and count - 2. The weights add up to 1
// and leave a flat row as it is.
float with_neighbours(const float* x, int k)
{
    return 0.25f * x[k - 1] + 0.5f * x[k] + 0.25f * x[k + 1];
}

}  // namespace

extern "C" {

void AudioMmhfCalPow(const float* spectrum, float* power, int32_t bins)
{
    for (int k = 0; k < bins; ++k) {
        // The added kTiny keeps a bin of digital silence off zero, for the quotients and
        // logarithms that follow.
        power[k] = bin_power(spectrum, k) + kTiny;
    }
}
TALKWELL_ALIAS(AudioMmhfCalPowHighBand, AudioMmhfCalPow);

// Three lines along the eighth of a circle.
void AudioMmhfQuickAmp(const float* spectrum, int32_t bins, float* magnitude)
{
    for (int k = 0; k < bins; ++k) {
        const float re = approx::abs(spectrum[2 * k]);
        const float im = approx::abs(spectrum[2 * k + 1]);
        const float larger = at_least(re, im);
        const float smaller = at_most(re, im);
        const float flat = 0.9943998f * larger + 0.1296717f * smaller;
        const float middle = 0.9423483f * larger + 0.3378780f * smaller;
        const float steep = 0.8224770f * larger + 0.5776206f * smaller;
        // The ratio of the two parts picks the line, without a division. Parts of 3 and 4 take the
        // steep one: 0.8225 * 4 + 0.5776 * 3 = 5.023, where the true magnitude is 5.
        magnitude[k] = 4.0f * smaller < larger ? flat : 2.0f * smaller < larger ? middle : steep;
    }
}

float AudioMmhfPowerOpt(const float* power, int32_t count)
{
    // The floor of 1 keeps silence from reaching the logarithm as zero.
    return decibels(at_least(mean(power, count), 1.0f));
}

float AudioMmhfVecSumAll(const float* x, int32_t count)
{
    return count > 0 ? sum(x, count) : 0.0f;
}

float AudioMmhVecMean(const float* x, int32_t first, int32_t end)
{
    // `end` is exclusive. An empty or reversed range gives 0 instead of a division by zero.
    return end > first ? mean(x + first, end - first) : 0.0f;
}

void AudioMmhfMaxCommonValue(float* x, int32_t count, float least)
{
    for (int k = 0; k < count; ++k) {
        x[k] = at_least(x[k], least);
    }
}

void AudioMmhfVecSmooth(float* out, const float* x, const float* y, int32_t count, float a)
{
    for (int k = 0; k < count; ++k) {
        out[k] = smooth(x[k], y[k], a);
    }
}
TALKWELL_ALIAS(AudioMmhfSmoothAmplitude, AudioMmhfVecSmooth);

// Each window is summed anew, four at a time: a running sum would wait for itself, and
// carry the rounding of one loud bin through all that follow.
void AudioMmhfMeanFilter(float* smoothed, const float* x, int32_t count, int32_t width, float memory)
{
    // All weights together make 1, so a steady input is reproduced: with a width of 3 and a memory
    // of 0.7, each new value counts 0.1.
    const float weight = (1.0f - memory) / static_cast<float>(width);
    int k = 0;
    // A window starts at its own bin and runs upwards, so x must hold count + width - 1 values.
    // Each lane gathers the window of one output.
    for (; k + 4 <= count; k += 4) {
        FloatX4 windows = splat4(0.0f);
        for (int i = 0; i < width; ++i) {
            windows += load4(x + k + i);
        }
        store4(smoothed + k, memory * load4(smoothed + k) + weight * windows);
    }
    // The one to three bins that fill no vector, by the same formula; of 257 bins, one is left.
    for (; k < count; ++k) {
        smoothed[k] = memory * smoothed[k] + weight * sum(x + k, width);
    }
}

void AudioMmhfSmoothMagSpec(const float* x, float* out, int32_t count)
{
    // The missing neighbour counts as zero, so the ends of a flat row sink to three quarters.
    // `out` must be another row than x, since x[k - 1] is still read after out[k - 1] is written.
    out[0] = 0.5f * x[0] + 0.25f * x[1];
    for (int k = 1; k < count - 1; ++k) {
        out[k] = with_neighbours(x, k);
    }
    out[count - 1] = 0.25f * x[count - 2] + 0.5f * x[count - 1];
}

void AudioMmhfThreePointSmooth(const float* x, float* out, int32_t count, float floor)
{
    // Unlike above, the ends keep their full weight. They are also exempt from the floor.
    out[0] = x[0];
    for (int k = 1; k < count - 1; ++k) {
        out[k] = at_least(with_neighbours(x, k), floor);
    }
    out[count - 1] = 0.5f * x[count - 1] + 0.5f * x[count - 2];
}

float AudioMmhfCalcSnrDbProb(float x, float low, float high)
{
    constexpr float kTopOfRamp = 0.995f;
    // The ramp stops just short of 1, which only `high` itself reaches: from 2 to 6, an x of 4
    // gives 0.4975. With equal limits one of the first two cases applies, so nothing is divided by
    // zero.
    return x >= high ? 1.0f : x <= low ? 0.0f : kTopOfRamp * (x - low) / (high - low);
}

// ---- For hosts: nothing in the library calls these ----

void AudioMmhfVecSmoothByFrm(float* smoothed, const float* x, const float* memory, int32_t count)
{
    for (int k = 0; k < count; ++k) {
        smoothed[k] = smooth(smoothed[k], x[k], memory[k]);
    }
}

}  // extern "C"
