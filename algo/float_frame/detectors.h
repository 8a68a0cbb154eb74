// Two trackers on which the post filters of both echo cancellers stand: a voice detector
// that looks at nothing but a level, and a noise estimate by minimum tracking.
#pragma once

#include <array>
#include <cstdint>

#include "algo/float_frame/idioms.h"

// ---- Voice ----

struct AecVadState {
    float floorDb;
    float speechDb;
    float speechGapDb;    // speechDb must be so far above the floor
    float levelGapDb;     // and the level so far
    int16_t silenceRun;   // frames
    int16_t speechRun;    // frames
    int16_t longSilence;  // frames of a long silence, kept until speech has lasted
    int16_t frameCount;   // only where no canceller counts for it
};

namespace float_frame {

// Gives two cleared detectors their gaps. The far end must stand out further than the near talker.
void start_detectors(AecVadState& far_end, AecVadState& near_end);

// True while the level stands out from its floor. A sound that lasts for seconds becomes the floor.
//   frame_count   of the call: in its first frames the floor settles quickly
bool detect_voice(AecVadState& vad, float level_db, int32_t frame_count);

// ---- Noise ----

// A bin's estimate stands still while its power is well above its recent minimum.
template <int kBins>
struct NoiseTracker {
    float alphaS;                        // memory of smoothPower
    float gamma;                         // memory of a rising minimum
    float beta;                          // how far that rise looks ahead
    float alphaP;                        // memory of presence
    float alphaD;                        // memory of the noise where nobody talks
    std::array<float, kBins + 1> delta;  // smoothPower over minPower that counts as speech
    int16_t initFrames;                  // of the start-up; 0 until a profile is set
    int16_t initCountdown;               // frames of it still to come
    std::array<float, kBins> smoothPower;
    std::array<float, kBins> minPower;
    std::array<float, kBins> presence;  // of speech, 0 .. 1
    std::array<float, kBins> noisePsd;
};

// The first two follow the noise within a second, the last within several.
enum NoisePace : int16_t { kUsualNoisePace = 0, kQuickNoisePace = 1, kSlowNoisePace = 2 };

struct NoiseProfile {
    float powerMs, minimumMs, lookAheadMs, presenceMs, noiseMs;  // time constants
    float lowRatio, middleRatio, highRatio;                      // delta up to 1 kHz, up to 3 kHz, and above
};

struct NoiseGrid {
    int bins;
    int lastLowBin;
    int lastMiddleBin;
    int16_t startUpFrames;
};

// A number that is no NoisePace gives the usual one.
const NoiseProfile& noise_profile(int32_t pace);
// At 16 kHz.
NoiseGrid noise_grid(int fft_length, int bins, int frame_ms);

//   memory_of   from a time constant in ms to the memory of one frame, as exactly as the caller wants it
template <int kBins, typename MemoryOf>
void start_noise_tracker(NoiseTracker<kBins>& noise, const NoiseProfile& profile, const NoiseGrid& grid,
                         MemoryOf memory_of)
{
    noise.alphaS = static_cast<float>(memory_of(profile.powerMs));
    noise.gamma = static_cast<float>(memory_of(profile.minimumMs));
    noise.beta = static_cast<float>(1 + (memory_of(profile.minimumMs) - 1) / (1 - memory_of(profile.lookAheadMs)));
    noise.alphaP = static_cast<float>(memory_of(profile.presenceMs));
    noise.alphaD = static_cast<float>(memory_of(profile.noiseMs));
    for (int k = 0; k < grid.bins; ++k) {
        noise.delta[k] = k <= grid.lastLowBin      ? profile.lowRatio
                         : k <= grid.lastMiddleBin ? profile.middleRatio
                                                   : profile.highRatio;
    }
    noise.initFrames = noise.initCountdown = grid.startUpFrames;
}

// One frame.
//   kAverage   (old, input, memory): the cancellers round their averages differently
template <auto kAverage, int kBins>
void track_noise(NoiseTracker<kBins>& noise, const float* __restrict power, int bins)
{
    if (noise.initCountdown > 0) {
        --noise.initCountdown;
        const float memory = 1.0f / noise.initFrames;
        for (int k = 0; k < bins; ++k) {
            noise.smoothPower[k] = kAverage(noise.smoothPower[k], power[k], noise.alphaS);
            // Half the power: the call may begin with a word.
            noise.minPower[k] = noise.noisePsd[k] = kAverage(noise.noisePsd[k], 0.5f * power[k], memory);
        }
        return;
    }
    const float rise = (1.0f - noise.gamma) / (1.0f - noise.beta);
    for (int k = 0; k < bins; ++k) {
        const float before = noise.smoothPower[k];
        const float now = kAverage(before, power[k], noise.alphaS);
        const float risen = noise.gamma * noise.minPower[k] + rise * (now - noise.beta * before);
        const float minimum = noise.minPower[k] < now ? risen : now;
        const float presence = kAverage(noise.presence[k], now > noise.delta[k] * minimum ? 1.0f : 0.0f, noise.alphaP);
        const float memory = at_most(noise.alphaD + (1.0f - noise.alphaD) * presence, 1.0f);
        noise.smoothPower[k] = now;
        noise.minPower[k] = minimum;
        noise.presence[k] = presence;
        noise.noisePsd[k] = blended(noise.noisePsd[k], power[k], memory);
    }
}

}  // namespace float_frame
