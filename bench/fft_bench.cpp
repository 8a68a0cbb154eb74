// The real FFTs of one frame beside FFTW's (single precision, one thread, measured
// plan), forward and back. The fixed-point ones count their samples per second.
#include <benchmark/benchmark.h>
#include <fftw3.h>

#include <memory>
#include <vector>

#include "algo/common/fft/fft.h"
#include "algo/common/test_tools.h"

namespace {

struct Free {
    void operator()(float* p) const { fftwf_free(p); }
};
using Buffer = std::unique_ptr<float, Free>;

// For both float transforms: silence, as no result may grow from run to run; the
// time doesn't depend on the values.
Buffer silence(int count)
{
    Buffer buffer(static_cast<float*>(fftwf_malloc(sizeof(float) * count)));
    std::fill_n(buffer.get(), count, 0.0F);
    return buffer;
}

template <bool kInverse>
void float_fft(benchmark::State& state)
{
    const int n = static_cast<int>(state.range(0));
    const Buffer tables = silence(3 * n / 2 + 32), samples = silence(n), bins = silence(n + 2), work = silence(n + 16);
    AudioVqeVoiceFloatFftCfg cfg;
    AudioVqeVoiceFloatFftInitFloat32(n, &cfg, tables.get());
    for (auto _ : state) {
        if (kInverse) {
            CarAudioVqeVoiceFloatFftC2rFloat32Neon(samples.get(), bins.get(), &cfg, work.get());
        } else {
            AudioVqeVoiceFloatFftR2cFloat32Neon(bins.get(), samples.get(), &cfg, work.get());
        }
        benchmark::ClobberMemory();
    }
}

template <bool kInverse>
void fftw(benchmark::State& state)
{
    const int n = static_cast<int>(state.range(0));
    const Buffer samples = silence(n), bins = silence(n + 2);
    auto* complex_bins = reinterpret_cast<fftwf_complex*>(bins.get());
    const fftwf_plan plan = kInverse ? fftwf_plan_dft_c2r_1d(n, complex_bins, samples.get(), FFTW_MEASURE)
                                     : fftwf_plan_dft_r2c_1d(n, samples.get(), complex_bins, FFTW_MEASURE);
    std::fill_n(samples.get(), n, 0.0F);  // measuring the plan has written to both
    std::fill_n(bins.get(), n + 2, 0.0F);
    for (auto _ : state) {
        fftwf_execute(plan);
        benchmark::ClobberMemory();
    }
    fftwf_destroy_plan(plan);
}

template <auto kTransform>
void fixed_fft(benchmark::State& state)
{
    const auto n = static_cast<int32_t>(state.range(0));
    std::vector<int32_t> in = test_signal(n + 2, 1000), out(n + 2);
    for (auto _ : state) {
        kTransform(out.data(), in.data(), n);
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * n);
}

BENCHMARK(float_fft<false>)->Name("fft/float")->RangeMultiplier(2)->Range(256, 2048);
BENCHMARK(fftw<false>)->Name("fft/fftw")->RangeMultiplier(2)->Range(256, 2048);
BENCHMARK(fixed_fft<AudioFftReal32x16>)->Name("fft/fixed")->RangeMultiplier(2)->Range(128, 1024);
BENCHMARK(float_fft<true>)->Name("ifft/float")->RangeMultiplier(2)->Range(256, 2048);
BENCHMARK(fftw<true>)->Name("ifft/fftw")->RangeMultiplier(2)->Range(256, 2048);
BENCHMARK(fixed_fft<AudioIfftReal32x16>)->Name("ifft/fixed")->RangeMultiplier(2)->Range(128, 1024);

}  // namespace
