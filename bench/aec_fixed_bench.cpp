// The fixed-point echo canceller as a share of real time on one core, on a call with echo
// alone, a talker alone and double talk. The aim for the handset with both filters is 0.6 %.
// Only the module is timed, not the analysis that fills its record.
#include <benchmark/benchmark.h>

#include "algo/aec_fixed/test_canceller.h"
#include "bench/real_time.h"

namespace {

void fixed_echo_canceller(benchmark::State& state, int16_t device, int16_t rate_index, int16_t kalman, bool dual)
{
    AudioAecTuning tuning = TestAec::plain_tuning();
    tuning.kalmanAlways = kalman;
    TestAec aec(tuning, device, rate_index, dual);
    const TestCall call(aec.rate());
    double seconds = 0;
    aec.before_frame = [&] { seconds -= cpu_seconds(); };
    aec.after_frame = [&] { seconds += cpu_seconds(); };
    for (auto _ : state) {
        const double before = seconds;
        aec.run(call.mic, call.far_end, call.echo);
        state.SetIterationTime(seconds - before);
    }
    report_share_of_real_time(state, seconds, TestCall::kEnd);
}

void few_calls(benchmark::internal::Benchmark* bench)
{
    bench->UseManualTime()->Iterations(8);
}

BENCHMARK_CAPTURE(fixed_echo_canceller, handset, kVoiceHandset, kRateIndex16k, 1, false)->Apply(few_calls);
BENCHMARK_CAPTURE(fixed_echo_canceller, handset_nlms_alone, kVoiceHandset, kRateIndex16k, 0, false)->Apply(few_calls);
BENCHMARK_CAPTURE(fixed_echo_canceller, handset_8k, kVoiceHandset, kRateIndex8k, 1, false)->Apply(few_calls);
BENCHMARK_CAPTURE(fixed_echo_canceller, hands_free, kVoiceHandsFree, kRateIndex16k, 1, false)->Apply(few_calls);
BENCHMARK_CAPTURE(fixed_echo_canceller, two_references, kVoiceHandsFree, kRateIndex16k, 1, true)->Apply(few_calls);

}  // namespace
