// The headset's two-microphone reducer as a share of real time on one core, on a talker in
// noise. The aim at 16 kHz is 0.7 %. Only the module is timed, not the analysis that fills its record.
#include <benchmark/benchmark.h>

#include "algo/multimic_fixed/headset/test_mmhes.h"
#include "bench/real_time.h"

namespace {

using namespace mmhes_test;

constexpr double kSeconds = 4;

void headset_reducer(benchmark::State& state, int16_t rate_index, bool wind)
{
    const int rate = fixed_frame::geometry(rate_index).rateHz;
    const Microphones mics =
        with_talker(signals::speech(rate, kSeconds * 0.6, 1, -26), diffuse_noise(rate, kSeconds, -42), rate);
    Reducer reducer(rate_index);
    reducer.set({.windOn = wind});
    double total = 0;
    for (auto _ : state) {
        double seconds = 0;
        reducer.run(mics, [&] {
            seconds -= cpu_seconds();
            if (reducer.apply() != kMmhesOk) {
                state.SkipWithError("refused");
            }
            seconds += cpu_seconds();
        });
        state.SetIterationTime(seconds);
        total += seconds;
    }
    report_share_of_real_time(state, total, kSeconds);
}
BENCHMARK_CAPTURE(headset_reducer, 8k, kRateIndex8k, false)->UseManualTime()->Iterations(10);
BENCHMARK_CAPTURE(headset_reducer, 16k, kRateIndex16k, false)->UseManualTime()->Iterations(10);
BENCHMARK_CAPTURE(headset_reducer, 16k_wind, kRateIndex16k, true)->UseManualTime()->Iterations(10);
BENCHMARK_CAPTURE(headset_reducer, 32k, kRateIndex32k, false)->UseManualTime()->Iterations(10);

}  // namespace
