// One frame of the multi-microphone reducer and of the beamformer, as a share of real
// time on one core: on speech in noise, and in the silence after it.
#include <benchmark/benchmark.h>

#include "algo/multimic_float/test_rigs.h"
#include "bench/real_time.h"

namespace {

using namespace multimic_rigs;

// Times apply() of the reducer and of the beamformer, one frame per iteration. Both benchmarks
// make their whole input as spectra beforehand and append one silent frame, whose index they pass
// to measure() as the number of frames. measure() takes the module as a callback on an index,
// warms it up and then either loops over the sound or stays on the silent frame.
constexpr double kSeconds = 4;

// apply(i) takes frame i, and frame `frames` is silent. The silence is measured after half a minute of it.
void measure(benchmark::State& state, int fft, size_t frames, bool silent, auto apply)
{
    // The warm-up plays the sound once. For silence it goes on for 3000 frames, whose indices
    // std::min holds at the silent one; with a hop of 10 ms they last 30 s.
    for (size_t frame = 0; frame < frames + (silent ? 3000 : 0); ++frame) {
        apply(std::min(frame, frames));
    }
    size_t frame = 0;
    const double start = cpu_seconds();
    for (auto _ : state) {
        // With 400 frames, index 399 is followed by 0, so the silent frame at 400 stays out of the
        // speech figure.
        if (apply(silent ? frames : frame++ % frames) != 0) {
            state.SkipWithError("refused");
            return;
        }
    }
    // A frame brings one hop of new sound, not a whole transform length, so the hop is its
    // duration.
    report_share_of_real_time(state, cpu_seconds() - start, static_cast<double>(hop_of(fft)) / kRate);
}

void reducer(benchmark::State& state, int rate, bool blocking_filter, bool silent)
{
    const auto fft = static_cast<int>(state.range(0));
    const signals::Signal talker = signals::speech(kRate, kSeconds, 1, -26);
    Frames main = frames_of(signals::mix(talker, signals::noise(kRate, kSeconds, 2, -44, 0.7)), fft);
    // Same talker as in the main microphone, but noise from another seed, so only the talker is
    // common to both.
    Frames second = frames_of(signals::mix(talker, signals::noise(kRate, kSeconds, 3, -44, 0.7)), fft);
    main.push_back(flat_spectrum(fft, 0));
    second.push_back(flat_spectrum(fft, 0));
    const MmhfFloatParams mapped = with(kPlainParams, &MmhfFloatParams::gainMapEnable, 1);
    Reducer module(fft, with(mapped, &MmhfFloatParams::adaptiveFilterMode, blocking_filter), rate);
    measure(state, fft, main.size() - 1, silent, [&](size_t i) { return module.apply(main[i], second[i]); });
}

void beamformer(benchmark::State& state, uint16_t mics, bool canceller, bool silent)
{
    const auto fft = static_cast<int>(state.range(0));
    const Frames talker = frames_of(signals::speech(kRate, kSeconds, 1, -26), fft);
    const Frames fan = frames_of(signals::noise(kRate, kSeconds, 2, -44), fft);
    std::vector<Frames> heard = heard_by_array({{talker, 90}, {fan, 30}}, mics, 0.035);
    // The outer index is the frame and the inner one the microphone, so silence is one entry with
    // a zero spectrum per microphone.
    heard.emplace_back(mics, flat_spectrum(fft, 0));
    Beamformer module(fft, {mics, 35, 30, 30, canceller});
    measure(state, fft, heard.size() - 1, silent, [&](size_t i) { return module.apply(heard[i]); });
}

bool register_all()
{
    using benchmark::RegisterBenchmark;
    for (auto* each : {RegisterBenchmark("multimic reducer/16 kHz/plain", reducer, 16000, false, false),
                       RegisterBenchmark("multimic reducer/16 kHz/blocking filter", reducer, 16000, true, false),
                       RegisterBenchmark("multimic reducer/16 kHz/silence", reducer, 16000, true, true),
                       RegisterBenchmark("multimic reducer/48 kHz/blocking filter", reducer, 48000, true, false),
                       RegisterBenchmark("multimic beamformer/4/fixed beams", beamformer, 4, false, false),
                       RegisterBenchmark("multimic beamformer/6/canceller", beamformer, 6, true, false),
                       RegisterBenchmark("multimic beamformer/6/silence", beamformer, 6, true, true)}) {
        // The transform length arrives as state.range(0). Seven entries with two lengths make 14
        // benchmarks.
        each->Arg(512)->Arg(1024);
    }
    return true;
}

const bool g_registered = register_all();

}  // namespace
