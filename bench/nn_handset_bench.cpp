// Time for one block of the handset's networks: the DSP's numbers to the inputs'
// floats, and the results' floats back into a block.
#include <benchmark/benchmark.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "nn_offload/handset.h"

namespace {

// Times the conversions on either side of a network: a read function turns the DSP's integers into
// a frame of floats, and a write function turns result tensors into an output block. Blocks holds
// the input, one pool of floats and the descriptors that point into it. No network runs in
// between, so what is written doesn't depend on what was read.
struct Blocks {
    handset::NnDspInputBlock in = {};
    handset::NnDspOutputBlock out = {};
    std::vector<float> results;
    std::vector<TensorInfo> infos;

    explicit Blocks(const std::vector<size_t>& result_sizes) : results(4096)
    {
        in.exponent_a01 = 3;
        for (auto& array : in.a) {
            for (int32_t& value : array) {
                // Spreads the values over the 16-bit range by running index: 0 gives -32768, and 9
                // gives 71271 % 65536 - 32768 = -27033.
                value = static_cast<int32_t>(&value - in.a[0]) * 7919 % 65536 - 32768;
            }
        }
        for (size_t i = 0; i < results.size(); ++i) {
            results[i] = static_cast<float>(i * 31 % 2001) / 1000 - 1;
        }
        for (const size_t size : result_sizes) {
            // The tensors all start at the pool's first float and overlap, so a size may be at
            // most 4096 floats.
            infos.push_back({results.data(), size * sizeof(float)});
        }
    }
};

void anr_block(benchmark::State& state)
{
    const auto blocks = std::make_unique<Blocks>(std::vector<size_t>{1, 3084});
    const auto frame = std::make_unique<handset::AnrFrame>();
    for (auto _ : state) {
        handset::read_spectra(blocks->in, frame->a);
        benchmark::DoNotOptimize(frame.get());
        handset::write_anr_result(blocks->infos.data(), blocks->out);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(anr_block)->Name("nn_handset_anr_block")->Unit(benchmark::kMicrosecond);

void pnr_block(benchmark::State& state)
{
    const auto blocks = std::make_unique<Blocks>(std::vector<size_t>{1, 520, 1028, 520});
    const auto frame = std::make_unique<handset::PnrFrame>();
    for (auto _ : state) {
        handset::read_pnr_frame(blocks->in, *frame);
        benchmark::DoNotOptimize(frame.get());
        handset::write_pnr_result(blocks->infos.data(), blocks->out.pnr);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(pnr_block)->Name("nn_handset_pnr_block")->Unit(benchmark::kMicrosecond);

}  // namespace
