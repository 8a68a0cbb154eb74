// What the targets share that play calls.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <cstdlib>

#include "algo/common/test_signals.h"

// Few requests for each call, as every one of them takes time.
constexpr size_t kLongestInput = 96;

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t max_size);

// With a mutator of its own the fuzzer doesn't begin with inputs of a few bytes, which a short run would never leave.
extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t max_size, unsigned)
{
    max_size = std::min(max_size, kLongestInput);
    return LLVMFuzzerMutate(data, std::min(size, max_size), max_size);
}

// One call in 16 ends with digital silence, as that takes about as long as the other 15.
constexpr double kSilenceSeconds = 2;
inline bool falls_silent(const uint8_t* data, size_t size)
{
    return size > 0 && data[size - 1] % 16 == 7;
}

// Comfort noise may stay: the example phone's is below -60 dB, and it stayed below -45 in 70,000
// calls with every gain that a record may ask for. A ringing filter is mostly far louder.
constexpr double kLoudestRestDb = -40;

// A filter that rings for ever, or a gain that runs away, is heard when a call falls silent.
//   out   what a direction made of kSilenceSeconds
inline void expect_near_silence(const signals::Signal& out, const char* direction)
{
    const double level_db = signals::level_db(out, out.size() - out.size() / 8);
    if (level_db > kLoudestRestDb) {
        std::fprintf(stderr, "%s: %.1f dB re full scale after %g s of silence\n", direction, level_db, kSilenceSeconds);
        std::abort();
    }
}
