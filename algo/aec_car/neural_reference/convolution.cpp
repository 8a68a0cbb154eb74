/*
 * Computes the network's layers and the resampling filters around it, nearly all through one
 * sliding dot product, slide(). The layers differ in the strides, tap counts and offsets they hand
 * to it; the dilated ones first regroup their input in scratch, so that their spread-out taps
 * become contiguous. The logistic function runs afterwards, in place, over a layer's finished
 * output. No state is kept here: callers supply the past values in front of each input.
 */
#include "algo/aec_car/neural_reference/convolution.h"

#include <algorithm>
#include <cmath>

#include "algo/common/constmath.h"
#include "algo/common/float/floatmath.h"

using namespace car_aec;

namespace {

// A phase holds at most 175 steps of 5 channels, 875 floats, so blocks do not overlap. The last
// one has 174 steps, hence 2 * 882 + 870 = 2,634 floats of scratch.
constexpr int kPhaseFloats = 882;  // from one phase block of the dilated layers to the next
// From here on 1 + exp(-x) rounds to 1 in a float, so cutting off at the upper end changes
// nothing.
constexpr float kLogisticReach = 20.0f;

constexpr std::array<float, kUpsamplerTaps> half_sample_kernel()
{
    constexpr int kHalf = kUpsamplerTaps / 2;
    std::array<double, kHalf> side{};
    double sum = 0;
    for (int i = 0; i < kHalf; ++i) {
        const double hann = 0.5 + 0.5 * constmath::cos_turn(2 * i + 1, 2 * (kUpsamplerTaps + 1));
        side[i] = hann * (i % 2 == 0 ? 1 : -1) / (constmath::kPi * (i + 0.5));
        sum += 2 * side[i];
    }
    std::array<float, kUpsamplerTaps> taps{};
    for (int i = 0; i < kHalf; ++i) {
        // Dividing by the sum brings the gain for a constant signal to about 1. The middle pair is
        // a literal, so a change to the window or the tap count does not reach it.
        taps[kHalf + i] = taps[kHalf - 1 - i] = i == 0 ? 0.636597157f : static_cast<float>(side[i] / sum);
    }
    return taps;
}

// Sums four lanes, adds the lanes up, then fuses in the last n % 4 products. slide() repeats
// exactly this order; a change to one needs the same change in the other, or results will depend
// on which of them handled a step.
inline float dot(const float* a, const float* b, int n)
{
    FloatX4 lanes = {};
    int i = 0;
    for (; i + 4 <= n; i += 4) {
        lanes = fma4(load4(a + i), load4(b + i), lanes);
    }
    float sum = sum_lanes(lanes);
    for (; i < n; ++i) {
        sum = std::fma(a[i], b[i], sum);
    }
    return sum;
}

// sum_lanes() of four vectors.
inline FloatX4 sum_lanes_of(const FloatX4* v)
{
    const FloatX4 low01 = __builtin_shufflevector(v[0], v[1], 0, 4, 1, 5);
    const FloatX4 low23 = __builtin_shufflevector(v[2], v[3], 0, 4, 1, 5);
    const FloatX4 high01 = __builtin_shufflevector(v[0], v[1], 2, 6, 3, 7);
    const FloatX4 high23 = __builtin_shufflevector(v[2], v[3], 2, 6, 3, 7);
    // The shuffles transpose, so that each operand holds one lane number of all four vectors. The
    // lanes are added in the order 0, 1, 2, 3, because another order could round differently.
    return ((__builtin_shufflevector(low01, low23, 0, 1, 4, 5) + __builtin_shufflevector(low01, low23, 2, 3, 6, 7)) +
            __builtin_shufflevector(high01, high23, 0, 1, 4, 5)) +
           __builtin_shufflevector(high01, high23, 2, 3, 6, 7);
}

// out[t * out_stride] = offset + dot(in + t * in_stride, weights, taps). Eight outputs go
// at once, so that no sum waits for its last product. Inlined, so that a layer's fixed
// sizes unroll it.
[[gnu::always_inline]] inline void slide(const float* in, int in_stride, const float* weights, int taps, float offset,
                                         float* out, int out_stride, int count)
{
    constexpr int kAtOnce = 8;
    // With 25 taps, 24 go through the vector loop and one is left for the loop over the rest.
    const int whole_taps = taps & ~3;
    int t = 0;
    for (; t + kAtOnce <= count; t += kAtOnce) {
        const float* const rows = in + t * in_stride;
        FloatX4 lanes[kAtOnce] = {};
        for (int i = 0; i < whole_taps; i += 4) {
            const FloatX4 weight = load4(weights + i);
            for (int row = 0; row < kAtOnce; ++row) {
                lanes[row] = fma4(load4(rows + row * in_stride + i), weight, lanes[row]);
            }
        }
        for (int row = 0; row < kAtOnce; row += 4) {
            FloatX4 sums = sum_lanes_of(lanes + row);
            for (int i = whole_taps; i < taps; ++i) {
                const float* const rest = rows + row * in_stride + i;
                // One tap's values from four neighbouring rows, so that the leftover products are
                // fused per row, after the lane sum, as in dot().
                const FloatX4 values = {rest[0], rest[in_stride], rest[2 * in_stride], rest[3 * in_stride]};
                sums = fma4(values, splat4(weights[i]), sums);
            }
            sums += offset;
            for (int lane = 0; lane < 4; ++lane) {
                out[(t + row + lane) * out_stride] = sums[lane];
            }
        }
    }
    // Up to seven last outputs: a count of 171 leaves three after 21 blocks of eight.
    for (; t < count; ++t) {
        out[t * out_stride] = offset + dot(in + t * in_stride, weights, taps);
    }
}

// Works in place: the blocks go from x to exp(x), to exp(-x), to 1 / (1 + exp(-x)), one pass each.
// The cutoff at kLogisticReach applies only to the up to seven values behind the blocks.
void apply_logistic(float* values, int count)
{
    const int in_blocks = count & ~7;
    for (int i = 0; i < in_blocks; i += 4) {
        store4(values + i, exp4(load4(values + i)));
    }
    for (int i = 0; i < in_blocks; i += 4) {
        store4(values + i, reciprocal4<3>(load4(values + i)));
    }
    for (int i = 0; i < in_blocks; i += 4) {
        store4(values + i, reciprocal4<3>(1.0f + load4(values + i)));
    }
    for (int i = in_blocks; i < count; ++i) {
        const float x = values[i];
        values[i] = x < -kLogisticReach ? 0.0f : x > kLogisticReach ? 1.0f : 1.0f / (1.0f + approx::exp(-x));
    }
}

// Sorted by their number modulo 3, the steps under a kernel lie side by side.
void dilated_layer(int out_channels, const float* in, const float* weights, const float* biases, float* out,
                   float* scratch)
{
    // Output step t needs input steps t, t + 3, t + 6, t + 9 and t + 12, which all share one
    // phase. In the phase's block they are five adjacent rows, so a kernel becomes a plain dot
    // product of 25 values.
    for (int phase = 0; phase < kDilation; ++phase) {
        float* const block = scratch + phase * kPhaseFloats;
        float* row = block;
        for (int step = phase; step < kDilatedPastSteps + kNetSteps; step += kDilation, row += kNetChannels) {
            std::memcpy(row, in + step * kNetChannels, kNetChannels * sizeof(float));
        }
        // Rounds up: the phases give 171, 171 and 170 outputs, together 512. Each has four rows
        // more than outputs, for the kernel's past.
        const int outputs = (kNetSteps - phase + kDilation - 1) / kDilation;
        for (int c = 0; c < std::min(out_channels, kNetChannels); ++c) {
            // Writes every third step of one channel, starting at the phase, which puts the
            // outputs back in time order.
            slide(block, kNetChannels, weights + FILTER_TAB[c], kDilatedTaps * kNetChannels,
                  biases == nullptr ? 0.0f : biases[c], out + phase * kNetChannels + c, kDilation * kNetChannels,
                  outputs);
        }
    }
}

}  // namespace

extern "C" {

constinit const std::array<float, kUpsamplerTaps> Aec_Interp_gainTab_plur = half_sample_kernel();
constinit const std::array<int32_t, kNetChannels> FILTER_TAB = {0, 25, 50, 75, 100};

// Even outputs lie half-way between line[i + 99] and line[i + 100], odd ones are line[i + 100]
// itself. The newest output thus trails the end of the line by 99 input samples, which the
// symmetric kernel needs as its future side.
void interp2(const float* line, float* out, int32_t n)
{
    slide(line, 1, Aec_Interp_gainTab_plur.data(), kUpsamplerTaps, 0.0f, out, 2, n);
    for (int i = 0; i < n; ++i) {
        out[2 * i + 1] = line[i + kUpsamplerTaps / 2];
    }
}

void Aec_Conv1D_tanh_nobias(int32_t out_channels, int32_t taps, const float* in, const float* weights, float* out,
                            int32_t steps)
{
    for (int c = 0; c < out_channels; ++c) {
        slide(in, 1, weights + c * taps, taps, 0.0f, out + c, out_channels, steps);
    }
}

void Aec_Conv1D_tanh_bias_vecin_DR3(int32_t out_channels, const float* in, int32_t, const float* weights, float* out,
                                    const float* biases, float* scratch)
{
    dilated_layer(out_channels, in, weights, biases, out, scratch);
    // Covers all 2,560 values whatever out_channels says, so it counts on all five channels having
    // been written.
    apply_logistic(out, kNetSteps * kNetChannels);
}

void Aec_Conv1D_linear_nobias_vecin_DR3(int32_t out_channels, const float* in, int32_t, const float* weights,
                                        float* out, float* scratch)
{
    dilated_layer(out_channels, in, weights, nullptr, out, scratch);
}

void Aec_Conv1D_noact_bias_SISOvec(const float* in, const float* weights, float* out, const float* biases,
                                   int32_t steps, int32_t in_channels)
{
    // Stride and tap count are both in_channels, so each output mixes the channels of a single
    // step. Only biases[0] is used.
    slide(in, in_channels, weights, in_channels, biases[0], out, 1, steps);
}

void Aec_Conv1D_noact_nobias_stride_SISO_flip(const float* in, const float* weights, float* out, int32_t steps,
                                              int32_t stride, int32_t taps)
{
    // Starting at in[1] lets the windows continue across frames: with stride 2 and 151 taps, the
    // last window ends one value before the end of the line, and the next frame's first ends on
    // its first new value. A stride of zero or less yields no output.
    slide(in + 1, stride, weights, taps, 0.0f, out, 1, stride > 0 ? steps / stride : 0);
}

void Aec_Conv1D_noact_nobias_SISO_nostride_noflip(const float* in, const float* weights, float* out, int32_t steps,
                                                  int32_t taps)
{
    slide(in, 1, weights, taps, 0.0f, out, 1, steps);
}

}  // extern "C"

// ---- For hosts: nothing in the library calls these ----

namespace {

void plain_layer(int out_channels, int taps, const float* in, int in_channels, const float* weights,
                 const float* biases, float* out, int steps)
{
    for (int c = 0; c < std::min(out_channels, kNetChannels); ++c) {
        // Skipping one step by out_channels, and spacing outputs by in_channels, both need the two
        // counts to be equal. Kernels begin 25 floats apart whatever taps is.
        slide(in + out_channels, in_channels, weights + FILTER_TAB[c], taps * in_channels,
              biases == nullptr ? 0.0f : biases[c], out + c, in_channels, steps);
    }
}

}  // namespace

extern "C" {

float AudioAecVecvecMultFLOAT(const float* a, const float* b, int32_t n)
{
    return dot(a, b, n);
}

void Aec_Conv1D_tanh_bias_vecin(int32_t out_channels, int32_t taps, const float* in, int32_t in_channels,
                                const float* weights, float* out, const float* biases, int32_t steps)
{
    plain_layer(out_channels, taps, in, in_channels, weights, biases, out, steps);
    apply_logistic(out, out_channels * steps);
}

void Aec_Conv1D_linear_nobias_vecin(int32_t out_channels, int32_t taps, const float* in, int32_t in_channels,
                                    const float* weights, float* out, int32_t steps)
{
    plain_layer(out_channels, taps, in, in_channels, weights, nullptr, out, steps);
}

void interp(const float* points, float* out, int32_t factor, int32_t n)
{
    if (n < 2) {
        return;
    }
    const auto steps = static_cast<float>(factor);
    for (int i = 0; i < n; ++i) {
        // The last point has no successor and heads back to the one before: points 0 and 4 with
        // factor 4 give 0, 1, 2, 3, 4, 3, 2, 1. That takes at least two points, so fewer leave out
        // untouched.
        const float next = points[i + 1 < n ? i + 1 : i - 1];
        for (int j = 0; j < factor; ++j) {
            const auto step = static_cast<float>(j);
            out[i * factor + j] = (steps - step) / steps * points[i] + step / steps * next;
        }
    }
}

float featureVecNormalized(const float* in, float* out, int32_t n)
{
    if (n <= 0) {
        return 0.0f;
    }
    float mean_square = 0.0f;
    for (int i = 0; i < n; ++i) {
        mean_square += in[i] * in[i] / static_cast<float>(n);
    }
    const float rms = approx::root(mean_square);
    // The rms is complete before the first write, so out may be in.
    for (int i = 0; i < n; ++i) {
        out[i] = in[i] / rms;
    }
    return rms;
}

// The logistic function, so 0 gives 0.5 and negative inputs stay above 0 until the float runs out
// of range.
float AudioSrecarAecRelu(float x)
{
    return 1.0f / (1.0f + std::exp(-x));
}

void AudioSrecarAecvecTanh(const float* in, int32_t n, float* out)
{
    for (int i = 0; i < n; ++i) {
        out[i] = AudioSrecarAecRelu(in[i]);
    }
}

}  // extern "C"
