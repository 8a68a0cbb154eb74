#include "phone/weights.h"

#include "algo/nr_float/music/music_detection.h"
#include "algo/nr_float/neural/neural_nr.h"

#include <algorithm>

#include "algo/aec_float/neural/neural_residual_echo.h"

namespace example_phone {

std::vector<float> neutral_noise_reduction_weights()
{
    std::vector<float> weights(kAiNrWeightCount);
    weights[16'752 / sizeof(float)] = 10.0f;  // the bias of the mask's real part
    return weights;
}

std::vector<float> music_detection_weights(bool always_music)
{
    std::vector<float> weights(kMusicWeightCount);
    weights.back() = always_music ? 5.0f : -5.0f;  // the bias of the last layer
    return weights;
}

std::vector<float> neutral_residual_echo_weights()
{
    std::vector<float> weights(kAiResWeightCount);
    std::fill(weights.end() - kAiResGains, weights.end(), -30.0f);  // the last layer's bias: no echo in any bin
    return weights;
}

}  // namespace example_phone
