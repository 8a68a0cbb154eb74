// The voice detector and the noise estimate of float_frame/detectors.h, on this canceller's frames.
#include <cmath>

#include "algo/aec_float/state.h"

using namespace aec_float;

int16_t AecVad(const AudioVqeAecState* state, AecVadState* vad, float level_db)
{
    return detect_voice(*vad, level_db, state->frameCount);
}

void AudioAecMcra2Estimator(const AudioVqeAecState* state, AecMcra2State* mcra, int16_t type)
{
    start_noise_tracker(*mcra, noise_profile(type), noise_grid(state->fftLen, state->binCount, state->frameMs),
                        [state](double time_constant_ms) { return std::exp(-state->frameMs / time_constant_ms); });
}

void AudioAecMcra2GetNoiseEstimate(const AudioVqeAecState* state, AecMcra2State* mcra, const float* power)
{
    track_noise<smoothed>(*mcra, power, state->binCount);
}

// ---- For hosts: nothing in the library calls these ----

int16_t AudioVqeAecVad(AecVadState* vad, float level_db)
{
    constexpr int16_t kLastOwnFrameCount = 32760;
    count_up(vad->frameCount, kLastOwnFrameCount);
    return detect_voice(*vad, level_db, vad->frameCount);
}
