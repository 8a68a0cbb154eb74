// The noise reducers and the comfort noise of the fixed-point chain, as a share
// of real time on one core, on a talker in noise. The aims at 16 kHz are 0.25 % with one
// microphone, and 0.7 % with two, wind and delay on.
// Only the module is timed, not the analysis that fills its record.
#include <benchmark/benchmark.h>

#include "algo/nr_fixed/comfort_noise/fmp.h"
#include "algo/nr_fixed/single_mic/test_anr.h"
#include "algo/nr_fixed/two_mic/test_tmnr.h"
#include "bench/real_time.h"

namespace {

// Plays a talker in noise through test harnesses and times just the module, by hooks that run
// around its work in each frame. The hooks subtract the processor clock before the work and add it
// after, so `seconds` grows by the time in between. An iteration is one playing of the whole
// signal, and its manual time is that growth. play() holds this loop for the one-microphone
// reducer and the comfort noise, while two_mic_reducer() has its own.
constexpr double kSeconds = 4;

// Plays the talker through `anr`, whose hooks add to `seconds`.
void play(benchmark::State& state, TestAnr& anr, const double& seconds)
{
    // The talker has 2.4 s of the 4 and the noise lasts throughout, so the module is timed with
    // and without speech.
    const signals::Signal in = signals::mix(signals::speech(anr.rate(), kSeconds * 0.6, 1, -26),
                                            signals::noise(anr.rate(), kSeconds, 2, -42, 0.5));
    for (auto _ : state) {
        g_stAudioNrGain.downlinkFrames = 0;  // the downlink's tone search keeps running
        // `seconds` refers to the caller's variable, which the hooks change during run(). Passed
        // by value it would stand still, and each iteration would take 0.
        const double before = seconds;
        anr.run(in);
        state.SetIterationTime(seconds - before);
    }
    // `seconds` has grown over all iterations: 0.2 s for 20 playings of 4 s is 100 * 0.2 / 80 =
    // 0.25 %.
    report_share_of_real_time(state, seconds, kSeconds);
}

void one_mic_reducer(benchmark::State& state, TestAnr::Direction direction, int16_t rate_index, bool extras)
{
    AnrTuning tuning = TestAnr::plain_tuning();
    tuning.periodDetectLevel = 4;
    if (extras) {
        tuning.gainModifyOn = tuning.specVarCheckOn = tuning.bandPostGainOn = 1;
        tuning.tcsGainModes = 7;
    }
    TestAnr anr(direction, tuning, rate_index);
    double seconds = 0;
    // The sum is negative between the hooks and right again after the second: a clock of 5.000 and
    // then 5.001 adds 0.001.
    anr.before_frame = [&] { seconds -= cpu_seconds(); };
    anr.after_frame = [&] { seconds += cpu_seconds(); };
    play(state, anr, seconds);
}
BENCHMARK_CAPTURE(one_mic_reducer, uplink, TestAnr::kUp, kRateIndex16k, false)->UseManualTime()->Iterations(20);
BENCHMARK_CAPTURE(one_mic_reducer, downlink, TestAnr::kDown, kRateIndex16k, false)->UseManualTime()->Iterations(20);
BENCHMARK_CAPTURE(one_mic_reducer, uplink_all_extras, TestAnr::kUp, kRateIndex16k, true)
    ->UseManualTime()
    ->Iterations(20);
BENCHMARK_CAPTURE(one_mic_reducer, uplink_32k, TestAnr::kUp, kRateIndex32k, false)->UseManualTime()->Iterations(20);

void two_mic_reducer(benchmark::State& state, uint16_t features, int16_t rate_index)
{
    TestTmnr tmnr(TestTmnr::plain_tuning(features), rate_index);
    const int rate = tmnr.rate();
    // The talker reaches both microphones by way of from_the_mouth(), while each gets noise from
    // its own seed.
    const TwoMics in =
        from_the_mouth(signals::speech(rate, kSeconds * 0.6, 1, -26), rate) +
        TwoMics{signals::noise(rate, kSeconds, 2, -42, 0.5), signals::noise(rate, kSeconds, 3, -42, 0.5)};
    double seconds = 0;
    tmnr.before_frame = [&] { seconds -= cpu_seconds(); };
    tmnr.after_frame = [&] { seconds += cpu_seconds(); };
    for (auto _ : state) {
        const double before = seconds;
        tmnr.run(in);
        state.SetIterationTime(seconds - before);
    }
    report_share_of_real_time(state, seconds, kSeconds);
}
BENCHMARK_CAPTURE(two_mic_reducer, wind_and_delay, TestTmnr::kUsualFeatures, kRateIndex16k)
    ->UseManualTime()
    ->Iterations(10);
BENCHMARK_CAPTURE(two_mic_reducer, no_extras, 0, kRateIndex16k)->UseManualTime()->Iterations(10);
BENCHMARK_CAPTURE(two_mic_reducer, all_extras, kTmnrComplement - 1, kRateIndex16k)->UseManualTime()->Iterations(10);
BENCHMARK_CAPTURE(two_mic_reducer, at_32k, TestTmnr::kUsualFeatures, kRateIndex32k)->UseManualTime()->Iterations(10);

void fixed_comfort_noise(benchmark::State& state)
{
    // Words of eight bytes align the state's memory to eight, and the vector starts it as zeros.
    std::vector<int64_t> memory(fmp_state_bytes(1) / sizeof(int64_t));
    auto* const fmp = reinterpret_cast<AudioFmpState*>(memory.data());
    const AudioFmpParams params = {.comfortNoiseOn = 1, .comfortLevel = 3, .skipOn = 0, .pullDown = 0};
    AudioFmpInit(fmp, 1, kVoiceHandset);
    AudioFmpSetParams(fmp, &params);

    TestAnr anr;
    double seconds = 0;
    // There is no before_frame hook here. Both clock readings are in this one, so the reducer's
    // own work, done before it, isn't counted.
    anr.after_frame = [&] {
        anr.common().aecOutExp = fix::add16(anr.common().aecOutExp, 4);  // every bin counts as emptied
        AudioFmpStruPara para;
        seconds -= cpu_seconds();
        AudioFmpStruParaInit(&para, 1, 1, anr.frames.scratch(), nullptr);
        AudioFmpApply(fmp, &anr.common(), 1, anr.common().mic[0].spectrum, &para);
        seconds += cpu_seconds();
    };
    play(state, anr, seconds);
}
BENCHMARK(fixed_comfort_noise)->UseManualTime()->Iterations(20);

}  // namespace
