// What the processor does for a network on the NPU: one block of the DSP becomes
// tensors, and the results become a block again.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "nn_offload/handsfree.h"

namespace {

void nn_handsfree_block(benchmark::State& state)
{
    using namespace handsfree;
    auto in = std::make_unique<NnDspInputBlock>();
    in->exponent_a01 = in->exponent_a23 = in->exponent_b = in->exponent_c0 = in->exponent_c1 = 3;
    for (int i = 0; i < 514; ++i) {
        in->a[0][i] = in->a[3][i] = in->b[0][i] = in->b[1][i] = in->c[1][i] = (i - 250) * 12345;
    }
    std::vector<float> scalar = {1.0f}, values(1028);
    for (size_t i = 0; i < values.size(); ++i) {
        values[i] = 1.2f * std::sin(static_cast<float>(i));
    }
    TensorInfo results[kResults] = {{scalar.data(), 4}};
    for (int i = 1; i < kResults; ++i) {
        results[i] = {values.data(), values.size() * sizeof(float)};
    }

    auto frame = std::make_unique<Frame>();
    auto out = std::make_unique<NnDspOutputBlock>();
    for (auto _ : state) {
        read_block(*in, *frame);
        benchmark::DoNotOptimize(frame.get());
        benchmark::ClobberMemory();
        write_block(results, *out);
        benchmark::DoNotOptimize(out.get());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(nn_handsfree_block)->Unit(benchmark::kMicrosecond);

}  // namespace
