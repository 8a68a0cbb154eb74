// Elements per second: four-lane functions over a spectrum, scalar cores in a loop
// over bins, and a dense layer (its elements are the weights).
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdint>
#include <vector>

#include "algo/common/fft/fft.h"
#include "algo/common/float/float.h"
#include "algo/common/float/floatmath.h"
#include "algo/common/float/lanes.h"

namespace {

// The templates lanes and scalars time one function each, given as a template argument, over the
// same 512 values: four at a time or one by one. The FFT uses that input too, while the dense
// layer builds constant weights and inputs for a square matrix. All of them allocate before the
// timed loop and report elements per second.
constexpr int kBins = 512;

std::vector<float> spectrum(float scale)
{
    std::vector<float> x;
    for (int i = 0; i < kBins; i++) {
        // The remainder runs from 0 to 996, so the values lie between scale and 997 * scale and
        // never reach zero, which the logarithm and the reciprocal couldn't take. With scale 0.01,
        // i = 1 gives 940 + 1, thus about 9.41.
        x.push_back(scale * static_cast<float>(1 + i * 7919 % 997));
    }
    return x;
}

template <FloatX4 (*kFunction)(FloatX4)>
void lanes(benchmark::State& state)
{
    const std::vector<float> x = spectrum(0.01f);
    std::vector<float> y(x.size());
    for (auto _ : state) {
        // Steps by whole vectors without a remainder loop, so kBins must stay a multiple of 4.
        for (int i = 0; i < kBins; i += 4) {
            store4(&y[i], kFunction(load4(&x[i])));
        }
        // Together with the next line this makes the results count as used, so the compiler can't
        // drop the loop.
        benchmark::DoNotOptimize(y.data());
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kBins);
}
BENCHMARK(lanes<exp4>)->Name("exp4");
BENCHMARK(lanes<log4>)->Name("log4");
BENCHMARK(lanes<reciprocal4<2>>)->Name("reciprocal4");
BENCHMARK(lanes<root4<2>>)->Name("root4");

template <float (*kFunction)(float)>
void scalars(benchmark::State& state)
{
    const std::vector<float> x = spectrum(0.01f);
    std::vector<float> y(x.size());
    for (auto _ : state) {
        for (int i = 0; i < kBins; i++) {
            y[i] = kFunction(x[i]);
        }
        benchmark::DoNotOptimize(y.data());
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kBins);
}
BENCHMARK(scalars<approx::log10>)->Name("log10 in a loop");
BENCHMARK(scalars<approx::sin>)->Name("sin in a loop");

// Builds its tables anew in each call.
void packed_fft(benchmark::State& state)
{
    const std::vector<float> x = spectrum(0.01f);
    // The spectrum of 512 real samples has 257 complex bins, which takes two floats more than the
    // input.
    std::vector<float> y(kBins + 2);
    for (auto _ : state) {
        // The transform overwrites its input, so each iteration needs a new copy; the copy is part
        // of the measured time.
        std::copy(x.begin(), x.end(), y.begin());
        AudioVqeVoiceCommonFFTFloatQ0(kBins, y.data(), y.data(), nullptr);
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kBins);
}
BENCHMARK(packed_fft)->Name("packed FFT of 512 samples");

void dense_layer(benchmark::State& state)
{
    const auto size = static_cast<int32_t>(state.range(0));
    const std::vector<float> weights(static_cast<size_t>(size) * size, 0.01f);
    const std::vector<float> bias(size, 0.1f);
    std::vector<float> first(size, 0.5f);
    std::vector<float> second(size);
    // Holds bare pointers to the weights and the bias, so both vectors must outlive it.
    const AudioVqeVoiceFcLayer layer = {weights.data(), bias.data(), size, size, 1};
    AudioVqeVoiceFcBuffers buffers = {first.data(), second.data()};
    AudioVqeVoiceGemmParams work = {};
    for (auto _ : state) {
        AudioVqeVoiceFcForward(&work, &layer, &buffers, 1, 0.01f);
        benchmark::ClobberMemory();
    }
    // One item per weight: 4096 per iteration for size 64, 65536 for 256.
    state.SetItemsProcessed(state.iterations() * size * size);
}
BENCHMARK(dense_layer)->Arg(64)->Arg(256);

}  // namespace
