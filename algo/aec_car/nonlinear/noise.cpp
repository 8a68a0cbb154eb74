// The noise estimate of float_frame/detectors.h, on this canceller's frames.
#include "algo/aec_car/nonlinear/stage_tools.h"
#include "algo/common/float/floatmath.h"

using namespace car_aec;

namespace {

constexpr int kFrameMs = 16;

}  // namespace

extern "C" {

void CarAudioAecMcra2Estimator(const SreCarAecState* state, CarAecNoiseEstimator* noise, int32_t mode)
{
    // Turns a time constant into the factor for one frame: 160 ms gives exp(-16 / 160), about
    // 0.905.
    start_noise_tracker(*noise, noise_profile(mode), noise_grid(kFftLength, usable_bins(state->binCount), kFrameMs),
                        [](float time_constant_ms) { return approx::exp(-kFrameMs / time_constant_ms); });
}

void CarAudioAecMcra2GetNoiseEstimate(const SreCarAecState* state, CarAecNoiseEstimator* noise, const float* power)
{
    // Takes its bin count from the state just as the set-up does, so the two agree while binCount
    // stays the same.
    track_noise<blended>(*noise, power, usable_bins(state->binCount));
}

}  // extern "C"
