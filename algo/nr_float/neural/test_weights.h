// Weights for tests and benchmarks that make every layer of the network work.
#pragma once

#include <cmath>
#include <vector>

#include "algo/float_frame/test_frames.h"
#include "algo/nr_float/neural/network.h"

namespace float_test {

inline std::vector<float> random_noise_reduction_weights()
{
    std::vector<float> weights = random_floats(kAiNrWeightCount, 1, 0.3);
    Block memory = Block::state(sizeof(AiNrV2State));
    auto& state = *memory.as<AiNrV2State>();
    ainr::map_weights(state, weights.data());
    // Variances must be positive; these keep the level from layer to layer.
    for (const AiNrV2NormLayer& norm : state.norm) {
        const auto channels = norm.variance - norm.mean;
        for (int c = 0; c < channels; ++c) {
            float& variance = weights[static_cast<size_t>(norm.variance - weights.data() + c)];
            variance = 0.02f + 0.1f * std::abs(variance);
        }
    }
    return weights;
}

}  // namespace float_test
