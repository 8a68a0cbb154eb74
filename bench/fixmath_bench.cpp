// The fixed-point functions that every frame calls for each bin, over the 257
// bins of a 16 kHz frame.
#include <benchmark/benchmark.h>

#include <vector>

#include "algo/common/fixed/fixed.h"
#include "algo/common/test_tools.h"

namespace {

// Each benchmark gives per_bin a body that handles 257 values once. per_bin fills two input
// vectors, calls the body in each iteration and reports bins per second, so functions called once
// per bin and functions called once per vector can be compared directly. Benchmarks that need
// other inputs, a different result type or working memory create these outside the body and
// capture them by reference, which keeps the allocation out of the timed loop.
constexpr int32_t kBins = 257;

// Runs `body` on two vectors of positive values and a place for the results.
template <typename Body>
void per_bin(benchmark::State& state, Body body)
{
    std::vector<int32_t> a(kBins);
    std::vector<int32_t> b(kBins);
    std::vector<int32_t> out(2 * kBins);
    for (size_t i = 0; i < kBins; ++i) {
        // Clearing the sign bit and setting the lowest one gives a range of 1 to INT32_MAX, so no
        // divisor and no argument of a logarithm is zero: 0x80000000 becomes 1.
        a[i] = (spread32(static_cast<uint32_t>(i)) & INT32_MAX) | 1;
        // A different index for the same generator, 3, 10, 17 and so on, so that b isn't a copy of
        // a.
        b[i] = (spread32(static_cast<uint32_t>(i) * 7 + 3) & INT32_MAX) | 1;
    }
    for (auto _ : state) {
        body(a.data(), b.data(), out.data());
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kBins);
}

void divide_scalar(benchmark::State& state)
{
    per_bin(state, [](const int32_t* a, const int32_t* b, int32_t* out) {
        for (int32_t i = 0; i < kBins; ++i) {
            out[i] = AudioCommonLdivideQ(a[i], b[i], 15);
        }
    });
}
BENCHMARK(divide_scalar);

// Same inputs and same 15 as divide_scalar, so the difference between the two is that of the
// implementations.
void divide_vector(benchmark::State& state)
{
    per_bin(state, [](const int32_t* a, const int32_t* b, int32_t* out) {
        AudioCommonVecvec2iLdivideQ(a, b, 15, kBins, out);
    });
}
BENCHMARK(divide_vector);

void magnitude(benchmark::State& state)
{
    // Two values per bin, so this can't use the inputs of per_bin, which hold one.
    std::vector<int32_t> bins(2 * kBins, 123456);
    per_bin(state, [&](const int32_t*, const int32_t*, int32_t* out) {
        AudioCommonQuickAmplitude(bins.data(), kBins, 0, out);
    });
}
BENCHMARK(magnitude);

void square_root_64(benchmark::State& state)
{
    per_bin(state, [](const int32_t* a, const int32_t* b, int32_t* out) {
        for (int32_t i = 0; i < kBins; ++i) {
            // Widened before the multiplication: the product may come close to 2^62, which fits 64
            // bits but not 32.
            out[i] = AudioCommonSqrti64(int64_t{a[i]} * b[i]);
        }
    });
}
BENCHMARK(square_root_64);

void logarithm(benchmark::State& state)
{
    per_bin(state, [](const int32_t* a, const int32_t*, int32_t* out) { AudioCommonVecLog(a, kBins, out); });
}
BENCHMARK(logarithm);

void decibels_fine(benchmark::State& state)
{
    per_bin(state,
            [](const int32_t* a, const int32_t*, int32_t* out) { AudioCommonVec10log1032x32(out, a, 22, kBins); });
}
BENCHMARK(decibels_fine);

void power_of_ten(benchmark::State& state)
{
    per_bin(state, [](const int32_t* a, const int32_t*, int32_t* out) {
        for (int32_t i = 0; i < kBins; ++i) {
            // The shift brings the argument down to at most 134217727, just under 2^27.
            out[i] = AudioCommonExp10W32(a[i] >> 4);
        }
    });
}
BENCHMARK(power_of_ten);

void exponential(benchmark::State& state)
{
    // The function takes 64-bit exponents, so the 32-bit inputs of per_bin don't fit.
    const std::vector<int64_t> x(kBins, 54321);
    per_bin(state,
            [&](const int32_t*, const int32_t*, int32_t* out) { AudioCommonVecExpoQs(out, x.data(), kBins, 15); });
}
BENCHMARK(exponential);

void smoothing(benchmark::State& state)
{
    per_bin(state, [](const int32_t* a, const int32_t* b, int32_t* out) {
        AudioCommonSmoothAmplitude(out, a, b, 29491, kBins);
    });
}
BENCHMARK(smoothing);

void shift_vector(benchmark::State& state)
{
    per_bin(state, [](const int32_t* a, const int32_t*, int32_t* out) { AudioCommonShr32Vec(a, kBins, 3, out); });
}
BENCHMARK(shift_vector);

void gain_rule(benchmark::State& state)
{
    // The gains are 16-bit, so they go here and the 32-bit output of per_bin stays unused.
    std::vector<int16_t> gain(kBins);
    std::vector<int32_t> work(4 * kBins);
    per_bin(state, [&](const int32_t* a, const int32_t* b, int32_t*) {
        AudioCommonMapGain(gain.data(), a, b, kBins, 16384, 1000, work.data());
    });
}
BENCHMARK(gain_rule);

void biquad(benchmark::State& state)
{
    const AudioCommonFilterFormat format{28, 28, 26, 26, 0};
    const int32_t b[] = {1 << 26, 1 << 25, 1 << 26};
    // Read with 28 fractional bits, these are 1, -0.5 and 0.125, which puts the poles at a radius
    // of about 0.35; the filter is stable.
    const int32_t a[] = {1 << 28, -(1 << 27), 1 << 25};
    // Lives outside the body, so the filter carries on from one iteration to the next as if the
    // input were one long signal.
    int64_t memory[2] = {};
    per_bin(state, [&](const int32_t* in, const int32_t*, int32_t* out) {
        AudioCommonFilter(b, a, in, out, memory, 2, &format, 5, kBins);
    });
}
BENCHMARK(biquad);

}  // namespace
