// The fixed-point hands-free noise reducer, as a share of real time on one core. The aim at
// 16 kHz is 0.7 %.
#include <benchmark/benchmark.h>

#include "algo/multimic_fixed/handsfree/test_mmhf.h"
#include "bench/real_time.h"

namespace {

using namespace mmhf_test;

// Times reducer.apply() one frame per iteration, on input that was recorded beforehand. analyse()
// plays a talker in steady noise through the same Reducer, and its hook copies each frame's
// spectra, exponents and magnitudes out of the common state. The timed loop writes these copies
// back where the module reads them, so the figure holds the copying and the module but no
// analysis.
enum Setup { kPlain, kForCalls, kWithDereverberation };

// The pre-processing is done beforehand.
struct Analysed {
    std::vector<int32_t> bins[2];
    int16_t exponents[2];
    std::vector<int32_t> magnitudes;
};

std::vector<Analysed> analyse(Reducer& reducer)
{
    const AudioCommonState& common = reducer.common();
    const int rate = fixed_frame::geometry(common.rateIndex).rateHz;
    const Microphones heard = near(signals::speech(rate, 4, 3, -26)) + steady_noise(rate, 5, -45);
    std::vector<Analysed> frames;
    reducer.run(heard, {}, [&] {
        Analysed& frame = frames.emplace_back();
        for (int mic = 0; mic < 2; ++mic) {
            // The end lies fftLen + 2 numbers on, a pair for each of fftLen / 2 + 1 bins: with 512
            // that is 514 numbers for 257 bins.
            frame.bins[mic].assign(common.mic[mic].spectrum, common.mic[mic].spectrum + common.fftLen + 2);
            frame.exponents[mic] = common.mic[mic].exponent;
        }
        frame.magnitudes.assign(common.micAmplitude, common.micAmplitude + common.fftLen / 2 + 1);
    });
    return frames;
}

void mmhf_fixed_frame(benchmark::State& state, int16_t rate_index, Setup setup)
{
    AudioMmhfParams params = setup == kPlain ? plain_params() : call_params();
    params.reverbEnable = setup == kWithDereverberation;
    Reducer reducer(params, rate_index);
    AudioCommonState& common = reducer.common();
    const std::vector<Analysed> frames = analyse(reducer);

    size_t next = 0;
    const double start = cpu_seconds();
    for (auto _ : state) {
        // Starts over after the last frame, so the recording must hold at least one.
        const Analysed& frame = frames[next++ % frames.size()];
        for (int mic = 0; mic < 2; ++mic) {
            std::ranges::copy(frame.bins[mic], common.mic[mic].spectrum);
            common.mic[mic].exponent = frame.exponents[mic];
        }
        std::ranges::copy(frame.magnitudes, common.micAmplitude);
        reducer.frames.skip_echo_canceller();
        benchmark::DoNotOptimize(reducer.apply());
    }
    // An iteration plays 10 ms: 1000 iterations that take 0.07 s come to 100 * 0.07 / (0.01 *
    // 1000) = 0.7 %.
    report_share_of_real_time(state, cpu_seconds() - start, 0.01);
}

BENCHMARK_CAPTURE(mmhf_fixed_frame, 16 kHz plain, kRateIndex16k, kPlain);
BENCHMARK_CAPTURE(mmhf_fixed_frame, 16 kHz for calls, kRateIndex16k, kForCalls);
BENCHMARK_CAPTURE(mmhf_fixed_frame, 16 kHz with dereverberation, kRateIndex16k, kWithDereverberation);
BENCHMARK_CAPTURE(mmhf_fixed_frame, 8 kHz for calls, kRateIndex8k, kForCalls);
BENCHMARK_CAPTURE(mmhf_fixed_frame, 32 kHz for calls, kRateIndex32k, kForCalls);

}  // namespace
