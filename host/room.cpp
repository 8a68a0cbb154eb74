/*
 * Simulates the microphones sample by sample, as a sum of near end, delayed loudspeaker and noise.
 * The constructor draws each microphone's echo paths once; hear carries the ring of played sound
 * and the noise on from one buffer to the next, so buffers must come in order.
 */
#include "host/room.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kDecaySeconds = 0.035f;  // of the reflections, to 1/e
constexpr float kLongestSeconds = 0.2f;
constexpr int kReflections = 80;
// The steady level is 45 / sqrt(1 - 0.9 * 0.9), about 103, and 103 / 32768 is about -50 dB.
constexpr float kNoiseStep = 45.0f;  // drives the low-passed noise to about -50 dB re full scale
constexpr float kNoiseMemory = 0.9f;

}  // namespace

// The ring has one place more than the longest delay, 3201 for 3200 samples at 16000 Hz, so the
// oldest sample needed isn't overwritten yet. The direct path takes 1 ms to the first microphone
// and 1 ms more to each next one.
Room::Room(int rate, const Placement& placement)
    : placement_(placement), played_(static_cast<size_t>(rate * kLongestSeconds) + 1)
{
    std::uniform_real_distribution<float> unit(0.0f, 1.0f);
    for (int m = 0; m < kMicrophones; ++m) {
        paths_[m].push_back({static_cast<size_t>(rate * 0.001f * static_cast<float>(m + 1)), placement.echo_gain});
        for (int i = 0; i < kReflections; ++i) {
            const float seconds = 0.003f + unit(random_) * (kLongestSeconds - 0.003f);
            const float gain =
                placement.echo_gain * 0.5f * std::exp(-seconds / kDecaySeconds) * (2.0f * unit(random_) - 1.0f);
            paths_[m].push_back({static_cast<size_t>(static_cast<float>(rate) * seconds), gain});
        }
    }
}

void Room::hear(std::span<const int16_t> near_end, std::span<const int16_t> loudspeaker, std::span<int16_t> microphones)
{
    std::normal_distribution<float> normal(0.0f, kNoiseStep);
    for (size_t i = 0; i < near_end.size(); ++i) {
        position_ = (position_ + 1) % played_.size();
        played_[position_] = loudspeaker[i];
        for (int m = 0; m < kMicrophones; ++m) {
            float sum = near_end[i] * placement_.talker_gains[m];
            for (const Reflection& reflection : paths_[m]) {
                // Adding the size first keeps the unsigned difference from wrapping: position 5,
                // delay 16 and size 3201 give 3190.
                sum += reflection.gain * played_[(position_ + played_.size() - reflection.delay) % played_.size()];
            }
            hum_[m] = kNoiseMemory * hum_[m] + normal(random_);
            microphones[i * kMicrophones + m] = static_cast<int16_t>(std::clamp(sum + hum_[m], -32768.0f, 32767.0f));
        }
    }
}
