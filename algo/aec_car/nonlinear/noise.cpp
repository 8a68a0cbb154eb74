// The background noise by minima-controlled recursive averaging: a bin whose power
// stands well above its tracked minimum holds speech, and its estimate waits.
#include "algo/aec_car/nonlinear/stage_tools.h"
#include "algo/common/float/floatmath.h"

using namespace car_aec;

namespace {

constexpr float kFrameMs = 16.0f;
constexpr int16_t kWarmUpFrames = 16;
constexpr int kLowLastBin = 32;     // 1 kHz
constexpr int kMiddleLastBin = 96;  // 3 kHz

struct Tuning {
    float power_ms;  // time constants
    float minimum_ms;
    float lookback_ms;
    float presence_ms;
    float noise_ms;
    float low_ratio;
    float middle_ratio;
    float high_ratio;
};
constexpr Tuning kSlow = {28, 5000, 1000, 6, 200, 2.0f, 2.0f, 5.0f};
constexpr Tuning kQuick = {20, 500, 200, 5, 200, 1.1f, 1.2f, 1.5f};
constexpr Tuning kInBetween = {50, 1000, 300, 25, 250, 1.0f, 1.5f, 2.0f};

float keep_for(float time_constant_ms)
{
    return approx::exp(-kFrameMs / time_constant_ms);
}

// Half the power, lest a talker in the first frames be taken for noise.
void warm_up(CarAecNoiseEstimator& noise, const float* power, int bins)
{
    const float keep = 1.0f / noise.window_frames;
    for (int k = 0; k < bins; ++k) {
        noise.power[k] = blended(noise.power[k], power[k], noise.power_keep);
        noise.estimate[k] = blended(noise.estimate[k], 0.5f * power[k], keep);
        noise.minimum[k] = noise.estimate[k];
    }
    --noise.warm_up_frames;
}

void track(CarAecNoiseEstimator& noise, const float* power, int bins)
{
    const float rise = (1.0f - noise.minimum_keep) / (1.0f - noise.minimum_lookback);
    for (int k = 0; k < bins; ++k) {
        const float before = noise.power[k];
        const float now = blended(before, power[k], noise.power_keep);
        const float risen = noise.minimum_keep * noise.minimum[k] + rise * (now - noise.minimum_lookback * before);
        noise.power[k] = now;
        noise.minimum[k] = noise.minimum[k] < now ? risen : now;
        const float speech = now > noise.speech_ratio[k] * noise.minimum[k] ? 1.0f : 0.0f;
        noise.presence[k] = blended(noise.presence[k], speech, noise.presence_keep);
        const float keep = std::min(noise.noise_keep + (1.0f - noise.noise_keep) * noise.presence[k], 1.0f);
        noise.estimate[k] = blended(noise.estimate[k], power[k], keep);
    }
}

}  // namespace

extern "C" {

void CarAudioAecMcra2Estimator(const SreCarAecState* state, CarAecNoiseEstimator* noise, int32_t mode)
{
    const Tuning& tuning = mode == kCarAecNoiseSlow ? kSlow : mode == kCarAecNoiseQuick ? kQuick : kInBetween;
    noise->power_keep = keep_for(tuning.power_ms);
    noise->minimum_keep = keep_for(tuning.minimum_ms);
    noise->minimum_lookback = (noise->minimum_keep - 1.0f) / (1.0f - keep_for(tuning.lookback_ms)) + 1.0f;
    noise->presence_keep = keep_for(tuning.presence_ms);
    noise->noise_keep = keep_for(tuning.noise_ms);
    for (int k = 0; k < usable_bins(state->bin_count); ++k) {
        noise->speech_ratio[k] = k <= kLowLastBin      ? tuning.low_ratio
                                 : k <= kMiddleLastBin ? tuning.middle_ratio
                                                       : tuning.high_ratio;
    }
    noise->window_frames = kWarmUpFrames;
    noise->warm_up_frames = kWarmUpFrames;
}

void CarAudioAecMcra2GetNoiseEstimate(const SreCarAecState* state, CarAecNoiseEstimator* noise, const float* power)
{
    if (noise->warm_up_frames != 0) {
        warm_up(*noise, power, usable_bins(state->bin_count));
    } else {
        track(*noise, power, usable_bins(state->bin_count));
    }
}

}  // extern "C"
