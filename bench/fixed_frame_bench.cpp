// What the fixed-point modules share, for one 10 ms frame at 16 kHz.
#include <benchmark/benchmark.h>

#include "algo/chain_fixed/level/limiter.h"
#include "algo/common/test_signals.h"
#include "algo/common/test_tools.h"
#include "algo/fixed_frame/kalman.h"
#include "algo/fixed_frame/test_frames.h"

namespace {

using namespace fixed_frame;

// Four of the benchmarks hand a step to play, which builds the frame state and a synthetic speech
// signal before the clock runs, then passes the step one 160-sample frame per iteration. The
// Kalman benchmark needs no audio and works on spectra of its own. State made outside the timed
// loop carries over from one iteration to the next, so the times are those of a running stream,
// not of a first frame.
constexpr int kBins = 257;
constexpr size_t kFrame = 160;

// Calls step(frames, one frame of speech) again and again.
template <typename Step>
void play(benchmark::State& state, Step step)
{
    AudioCommonParam param = plain_param();
    param.hpfUpSel = param.hpfDnSel = 2;
    param.toneCfg = 0xE4;
    param.cnLevelMax = 10;
    TestFrames frames(kRateIndex16k, kVoiceHandset, param);
    Samples speech =
        signals::to_int16(signals::mix(signals::speech(16000, 2, 1, -25), signals::noise(16000, 2, 2, -55)));
    size_t at = 0;
    for (auto _ : state) {
        step(frames, &speech[at]);
        benchmark::ClobberMemory();
        // The step reads a whole frame from here, so the signal's length has to be a multiple of
        // kFrame; the offset then comes back to exactly 0.
        at = (at + kFrame) % speech.size();
    }
}

void uplink_analysis(benchmark::State& state)
{
    play(state, [](TestFrames& frames, int16_t* frame) {
        // One frame serves as both microphones and, in the next call, as the reference too; the
        // other two microphone slots stay null.
        analyse_microphones(*frames.common(), {frame, frame, nullptr, nullptr}, frames.scratch());
        prepare_references(*frames.common(), frame, frames.scratch());
        track_reference_level(*frames.common());
        measure_main_microphone(*frames.common(), frames.scratch());
    });
}

void downlink_analysis(benchmark::State& state)
{
    play(state, [](TestFrames& frames, int16_t* frame) { frames.analyse_down(frame); });
}

void downlink_comfort_noise(benchmark::State& state)
{
    int16_t out[kFrame];
    play(state, [&](TestFrames& frames, int16_t* frame) {
        AudioCommonCN(frames.common(), &frames.common()->cn, frame, out, kFrame, frames.scratch());
    });
}

void limiter(benchmark::State& state)
{
    AudioLimiterParams params = {};
    params.thresholdDb = -30;
    params.limitLevel = -40;
    params.peakDetect = static_cast<uint8_t>(state.range(0));
    AudioLimiterState limiter;
    AudioLimiterInit(&limiter, kRateIndex16k, 0);
    AudioLimiterSetParams(&limiter, &params);
    int32_t samples[kFrame];
    play(state, [&](TestFrames& frames, int16_t* frame) {
        // Copied afresh in each iteration: the limiter takes 32-bit samples, and the same array is
        // passed for both of its sample arguments.
        std::copy_n(frame, kFrame, samples);
        AudioLimiterApply(&limiter, frames.common(), samples, samples, nullptr);
    });
}

void kalman_filter(benchmark::State& state)
{
    const auto tap_count = static_cast<int32_t>(state.range(0));
    const std::vector<int32_t> spectra = test_signal(6 * 2 * kBins, 100);
    // Each spectrum takes 2 * 257 = 514 values, so the five references fill 0 to 2569 and this one
    // starts at 2570.
    const int32_t* const heard = &spectra[5 * 2 * kBins];
    const int32_t* references[5];
    for (size_t t = 0; t < 5; ++t) {
        references[t] = &spectra[t * 2 * kBins];
    }
    // Sized for five taps whatever tap_count is, and not reset between iterations.
    std::vector<int32_t> taps(5 * 2 * kBins), error(2 * kBins), factors(kBins);
    std::vector<uint32_t> uncertainty(kBins);
    std::vector<int64_t> error_power(kBins);
    for (auto _ : state) {
        AudioCommonFiltering(heard, references, taps.data(), error.data(), tap_count, kBins);
        AudioCommonFilterKalman(taps.data(), uncertainty.data(), error_power.data(), tap_count, references, heard,
                                factors.data(), nullptr, 1, kBins);
    }
}

BENCHMARK(uplink_analysis)->Name("fixed_frame/uplink_analysis");
BENCHMARK(downlink_analysis)->Name("fixed_frame/downlink_analysis");
BENCHMARK(downlink_comfort_noise)->Name("fixed_frame/downlink_comfort_noise");
BENCHMARK(limiter)->Name("fixed_frame/limiter")->ArgName("envelope")->Arg(0)->Arg(1);
BENCHMARK(kalman_filter)->Name("fixed_frame/kalman")->ArgName("taps")->Arg(1)->Arg(3)->Arg(5);

}  // namespace
