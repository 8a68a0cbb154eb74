// Two trackers that the features stand on: a voice detector by level, and the noise
// estimate by minimum tracking.
#include <algorithm>
#include <cmath>

#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

// ---- Voice ----

constexpr int kSettlingFrames = 50;
constexpr float kSettlingRise = 0.5f;  // share of the distance that the floor rises in a frame
constexpr float kSlowRise = 0.0005f;
constexpr int kLongestWordFrames = 128;  // what lasts longer is probably new noise
constexpr float kFloorRisesAboveDb = 1.0f;
constexpr float kFloorFallMemory = 0.1f;
constexpr float kSpeechRiseMemory = 0.3f;
constexpr float kSpeechFallsBelowDb = 4.0f;
constexpr float kSpeechFallMemory = 0.5f;
constexpr int kLastingSpeechFrames = 7;
constexpr int kLongSilenceFrames = 151;
constexpr int16_t kLastOwnFrameCount = 32760;

// Beyond the longest word it doubles every 64 frames, from 1/512 to 1/64.
float floor_rise(int32_t frame_count, int speech_run)
{
    if (frame_count <= kSettlingFrames) {
        return kSettlingRise;
    }
    if (speech_run <= kLongestWordFrames) {
        return kSlowRise;
    }
    return 1.0f / static_cast<float>(1 << std::max(6, 11 - speech_run / 64));
}

int16_t detect_voice(AecVadState& vad, float level, int32_t frame_count)
{
    if (level - vad.floorDb > kFloorRisesAboveDb) {
        const float rise = floor_rise(frame_count, vad.speechRun);
        vad.floorDb = rise * level + (1.0f - rise) * vad.floorDb;
    } else if (level < vad.floorDb) {
        vad.floorDb = blended(vad.floorDb, level, kFloorFallMemory);
    }
    if (level > vad.speechDb) {
        vad.speechDb = blended(vad.speechDb, level, kSpeechRiseMemory);
    } else if (level < vad.speechDb - kSpeechFallsBelowDb) {
        vad.speechDb = blended(vad.speechDb, level, kSpeechFallMemory);
    }

    if (vad.speechDb - vad.floorDb > vad.speechGapDb && level - vad.floorDb > vad.levelGapDb) {
        count_up(vad.speechRun);
        vad.silenceRun = 0;
        if (vad.speechRun >= kLastingSpeechFrames) {
            vad.longSilence = 0;
        }
        return 1;
    }
    vad.speechRun = 0;
    count_up(vad.silenceRun);
    if (vad.silenceRun >= kLongSilenceFrames) {
        vad.longSilence = vad.silenceRun;
    }
    return 0;
}

// ---- Noise ----

struct NoiseProfile {
    double powerMs, minimumMs, lookAheadMs, presenceMs, noiseMs;  // time constants
    float lowRatio, middleRatio, highRatio;                       // delta up to 1 kHz, up to 3 kHz, and above
};

constexpr NoiseProfile kNoiseProfiles[] = {
    {50, 1000, 300, 25, 250, 1.0f, 1.5f, 2.0f},
    {20, 500, 200, 5, 200, 1.1f, 1.2f, 1.5f},
    {28, 5000, 1000, 6, 200, 2.0f, 2.0f, 5.0f},
};
constexpr int kLowBandHz = 1000;
constexpr int kMiddleBandHz = 3000;
constexpr int kStartUpMs = 250;

int rounded_quotient(int dividend, int divisor)
{
    return (2 * dividend + divisor) / (2 * divisor);
}

// Half the power: the call may begin with a word.
void start_noise(AecMcra2State& mcra, const float* power, int bins)
{
    const float memory = 1.0f / mcra.initFrames;
    for (int k = 0; k < bins; ++k) {
        mcra.smoothPower[k] = smoothed(mcra.smoothPower[k], power[k], mcra.alphaS);
        mcra.noisePsd[k] = smoothed(mcra.noisePsd[k], 0.5f * power[k], memory);
        mcra.minPower[k] = mcra.noisePsd[k];
    }
}

void follow_noise(AecMcra2State& mcra, const float* __restrict power, int bins)
{
    const float rise = (1.0f - mcra.gamma) / (1.0f - mcra.beta);
    for (int k = 0; k < bins; ++k) {
        const float before = mcra.smoothPower[k];
        const float now = smoothed(before, power[k], mcra.alphaS);
        const float risen = mcra.gamma * mcra.minPower[k] + rise * (now - mcra.beta * before);
        const float minimum = mcra.minPower[k] < now ? risen : now;
        const float presence = smoothed(mcra.presence[k], now > mcra.delta[k] * minimum ? 1.0f : 0.0f, mcra.alphaP);
        const float memory = at_most(mcra.alphaD + (1.0f - mcra.alphaD) * presence, 1.0f);
        mcra.smoothPower[k] = now;
        mcra.minPower[k] = minimum;
        mcra.presence[k] = presence;
        mcra.noisePsd[k] = blended(mcra.noisePsd[k], power[k], memory);
    }
}

}  // namespace

int16_t AecVad(const AudioVqeAecState* state, AecVadState* vad, float level_db)
{
    return detect_voice(*vad, level_db, state->frameCount);
}

int16_t AudioVqeAecVad(AecVadState* vad, float level_db)
{
    if (vad->frameCount < kLastOwnFrameCount) {
        ++vad->frameCount;
    }
    return detect_voice(*vad, level_db, vad->frameCount);
}

void AudioAecMcra2Estimator(const AudioVqeAecState* state, AecMcra2State* mcra, int16_t type)
{
    const NoiseProfile& profile = kNoiseProfiles[type == 1 || type == 2 ? type : 0];
    const auto memory = [state](double time_constant_ms) { return std::exp(-state->frameMs / time_constant_ms); };
    mcra->alphaS = static_cast<float>(memory(profile.powerMs));
    mcra->gamma = static_cast<float>(memory(profile.minimumMs));
    mcra->beta = static_cast<float>(1.0 + (memory(profile.minimumMs) - 1.0) / (1.0 - memory(profile.lookAheadMs)));
    mcra->alphaP = static_cast<float>(memory(profile.presenceMs));
    mcra->alphaD = static_cast<float>(memory(profile.noiseMs));

    const int last_low = rounded_quotient(kLowBandHz * state->fftLen, kRateHz);
    const int last_middle = rounded_quotient(kMiddleBandHz * state->fftLen, kRateHz);
    for (int k = 0; k < state->binCount; ++k) {
        mcra->delta[k] = k <= last_low ? profile.lowRatio : k <= last_middle ? profile.middleRatio : profile.highRatio;
    }
    mcra->initFrames = mcra->initCountdown = static_cast<int16_t>(rounded_quotient(kStartUpMs, state->frameMs));
}

void AudioAecMcra2GetNoiseEstimate(const AudioVqeAecState* state, AecMcra2State* mcra, const float* power)
{
    if (mcra->initCountdown > 0) {
        --mcra->initCountdown;
        start_noise(*mcra, power, state->binCount);
    } else {
        follow_noise(*mcra, power, state->binCount);
    }
}
