// The float echo canceller and the neural residual-echo suppressor alone, as a share of
// real time on one core. The spectra of the microphones are the chain's work and made beforehand.
#include <benchmark/benchmark.h>

#include "algo/aec_float/neural/neural_residual_echo.h"
#include "algo/aec_float/test_canceller.h"
#include "bench/real_time.h"
#include "phone/sets.h"

namespace {

using namespace aec_float;
using namespace signals;

constexpr double kCallSeconds = 4;
constexpr double kFadeSeconds = 120;  // after which every average has run down as far as it can

// Times `frame`, which gets a count that never wraps and returns 0 on success. Any other result
// marks the benchmark as failed and returns before a share is reported. One iteration stands for
// `frame_samples` / `kRateHz` seconds of sound.
template <typename Frame>
void measure(benchmark::State& state, int frame_samples, Frame frame)
{
    const double start = cpu_seconds();
    size_t count = 0;
    for (auto _ : state) {
        if (frame(count++) != 0) {
            state.SkipWithError("failed");
            return;
        }
    }
    report_share_of_real_time(state, cpu_seconds() - start, static_cast<double>(frame_samples) / kRateHz);
}

// Plays the whole call once so that the canceller has adapted before the timing starts, then lets
// it fall silent if asked, and at last times `apply` alone on spectra made beforehand.
void aec_float_canceller(benchmark::State& state, TestCanceller::Shape shape, AudioVqeAecParams params, bool silent)
{
    TestCanceller aec(shape, params);
    Signal far_end = speech(kRateHz, kCallSeconds, 1, -26);
    // The near talker joins after 3 s, so the call has 3 s of echo alone and then 1 s of double
    // talk.
    const Signal near_talker = followed_by(silence(kRateHz, 3), speech(kRateHz, kCallSeconds - 3, 2, -26));
    Signal mic = mix(mix(heard_in({}, far_end, kRateHz), near_talker), noise(kRateHz, kCallSeconds, 3, -70));
    aec.play(std::vector(shape.mics, mic), {far_end});
    if (silent) {
        // Both signals are replaced, not just played: the spectra and the references timed below
        // are then silent as well.
        mic = far_end = silence(kRateHz, kFadeSeconds);
        aec.play(std::vector(shape.mics, mic), {far_end});
    }
    std::vector<Spectrum> spectra(aec.frames_in(kCallSeconds));
    for (size_t i = 0; i < spectra.size(); ++i) {
        aec.analyse(mic, i, spectra[i].data());
    }
    measure(state, shape.frame, [&](size_t count) {
        // The count wraps here, so the 4 s are played in a loop.
        const size_t i = count % spectra.size();
        // Only pointers change for each frame, so no copying is timed. Both microphone entries
        // share one spectrum, whatever the number of microphones.
        aec.mics.entries[0][0] = aec.mics.entries[1][0] = spectra[i].data();
        aec.refs.entries[0][0] = &far_end[i * shape.frame];
        return aec.apply();
    });
}

// Differs from the defaults in `nlpOn` alone, so the gap between the two benchmarks is what that
// switch costs.
AudioVqeAecParams without_post_filter()
{
    AudioVqeAecParams params = defaults_for_one_reference();
    params.nlpOn = 0;
    return params;
}

BENCHMARK_CAPTURE(aec_float_canceller, defaults, {}, defaults_for_one_reference(), false);
BENCHMARK_CAPTURE(aec_float_canceller, defaults_silence_after_speech, {}, defaults_for_one_reference(), true);
BENCHMARK_CAPTURE(aec_float_canceller, defaults_without_post_filter, {}, without_post_filter(), false);
BENCHMARK_CAPTURE(aec_float_canceller, loudspeaker_one_microphone, {}, example_phone::loudspeaker(kRateHz).aec, false);
BENCHMARK_CAPTURE(aec_float_canceller, loudspeaker, {.mics = 2}, example_phone::loudspeaker(kRateHz).aec, false);
BENCHMARK_CAPTURE(aec_float_canceller, headset, {.frame = 160}, example_phone::headset(kRateHz).aec, false);

void aec_float_suppressor(benchmark::State& state)
{
    const Signal weights = noise(kAiResWeightCount, 1, 1, -110);  // about 0.1
    uint32_t bytes = 0;
    AudioVqeVoiceAiResGetSize(&bytes);
    // Elements of 64 bits give the state an alignment of eight bytes. The vector owns the memory
    // and has to outlive `suppressor`, which merely points into it.
    std::vector<uint64_t> memory(bytes / 8);
    std::vector<float> scratch(kAiResScratchFloats);
    auto* const suppressor = reinterpret_cast<AudioVqeAiResState*>(memory.data());
    AudioVqeVoiceAiResInit(suppressor, 1, 1024, kRateHz);
    AudioVqeVoiceAiResSetParams(suppressor, &AUDIO_VQE_AIRES_CFG_TAB, weights.data(), 1024, kRateHz);

    TestCanceller aec({}, defaults_for_one_reference());
    // The canceller runs only here, before the timing. The loop then hands its `refs` and `out` to
    // the suppressor again and again.
    aec.play({noise(kRateHz, 0.1, 2, -26)}, {noise(kRateHz, 0.1, 3, -26)});
    measure(state, aec.shape.frame,
            [&](size_t) { return AudioVqeVoiceAiResApply(suppressor, nullptr, &aec.refs, &aec.out, scratch.data()); });
}
BENCHMARK(aec_float_suppressor);

}  // namespace
