// The bounded functions beside the C library's own.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstring>
#include <vector>

#include "boundscheck/bounded.h"

namespace {

// The function is a template argument, so it is called directly and not through a pointer read at
// run time. Its result is dropped, which lets functions with and without a status share this loop.
template <auto kCopy>
void copy_block(benchmark::State& state)
{
    const size_t size = static_cast<size_t>(state.range(0));
    std::vector<char> source(size, 'x');
    std::vector<char> destination(size);
    for (auto _ : state) {
        // Neither call may know the size beforehand.
        size_t count = size;
        benchmark::DoNotOptimize(count);
        kCopy(destination.data(), size, source.data(), count);
        // Makes the compiler treat the copy as read, or it could drop a copy that nobody uses.
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * state.range(0));
}

// Gives `memcpy` the four parameters of the bounded functions; the destination's size is ignored.
void plain_copy(void* destination, size_t, const void* source, size_t count)
{
    std::memcpy(destination, source, count);
}

BENCHMARK(copy_block<plain_copy>)->Name("copy/memcpy")->Arg(16)->Arg(1024);
BENCHMARK(copy_block<memcpy_s>)->Name("copy/memcpy_s")->Arg(16)->Arg(1024);
BENCHMARK(copy_block<memcpy_sOptAsm>)->Name("copy/memcpy_sOptAsm")->Arg(16)->Arg(1024);

constexpr char kLogLine[] = "stream %d: %d frames at %d Hz, device %s";

void print_with_c_library(benchmark::State& state)
{
    char line[128];
    const char* device = "handset";
    int frames = 1920;
    for (auto _ : state) {
        // Hides the values from the compiler in each round, so that no part of the line can be
        // formatted ahead of time.
        benchmark::DoNotOptimize(device);
        benchmark::DoNotOptimize(frames);
        benchmark::DoNotOptimize(std::snprintf(line, sizeof(line), kLogLine, 3, frames, 48000, device));
        benchmark::ClobberMemory();
    }
}
BENCHMARK(print_with_c_library)->Name("print/snprintf");

void print_bounded(benchmark::State& state)
{
    char line[128];
    const char* device = "handset";
    int frames = 1920;
    for (auto _ : state) {
        benchmark::DoNotOptimize(device);
        benchmark::DoNotOptimize(frames);
        // The third argument limits the characters written, here to 127, which leaves room for the
        // terminator. The line has 49, so nothing is cut off.
        benchmark::DoNotOptimize(snprintf_s(line, sizeof(line), sizeof(line) - 1, kLogLine, 3, frames, 48000, device));
        benchmark::ClobberMemory();
    }
}
BENCHMARK(print_bounded)->Name("print/snprintf_s");

}  // namespace
