// The benchmarks' one clock, and the figure that they all report.
#pragma once

#include <benchmark/benchmark.h>

#include <ctime>

// What all threads have used of the processor so far; other programs don't count.
inline double cpu_seconds()
{
    timespec now;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) + 1e-9 * static_cast<double>(now.tv_nsec);
}

//   busy_seconds    what all iterations took
//   sound_seconds   the sound that one iteration plays
inline void report_share_of_real_time(benchmark::State& state, double busy_seconds, double sound_seconds)
{
    state.counters["% of real time"] = 100 * busy_seconds / (sound_seconds * static_cast<double>(state.iterations()));
}
