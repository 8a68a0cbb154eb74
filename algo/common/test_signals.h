// Sounds for tests and benchmarks, and how loud they are. Samples are floats on
// the 16-bit scale, levels dB re full scale. No signal depends on a maths library,
// so each has the same bits on every processor and may go into a checksum.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "algo/common/constmath.h"

namespace signals {

using Signal = std::vector<float>;

constexpr double kFullScale = 32768;

class Random {
public:
    explicit Random(uint32_t seed) : state_(seed * 0x9E3779B97F4A7C15 + 1) {}

    double between(double low, double high)
    {
        state_ = state_ * 6364136223846793005 + 1442695040888963407;
        return low + (high - low) * static_cast<double>(state_ >> 32) / 4294967296.0;
    }
    // Nearly normal, with a variance of 1.
    double normal() { return between(-1, 1) + between(-1, 1) + between(-1, 1); }

private:
    uint64_t state_;
};

inline size_t samples_in(double seconds, int rate)
{
    return static_cast<size_t>(seconds * rate + 0.5);
}

inline double amplitude_of(double db)
{
    const double octaves = db / 6.020599913279624;
    const double whole = std::floor(octaves);
    return std::ldexp(constmath::exp2(octaves - whole), static_cast<int>(whole));
}

// sin(2 pi turns)
inline double sine(double turns)
{
    const double x = 2 * constmath::kPi * (turns - std::floor(turns + 0.5));
    double sum = 0;
    double term = x;
    for (int i = 2; i < 26; i += 2) {
        sum += term;
        term *= -x * x / (i * (i + 1));
    }
    return sum;
}

// ---- Measuring ----

// Of the samples from `first` to before `end`; -200 for silence.
template <typename Samples>
double level_db(const Samples& samples, size_t first = 0, size_t end = SIZE_MAX)
{
    end = std::min(end, samples.size());
    double sum = 0;
    for (size_t i = first; i < end; ++i) {
        sum += static_cast<double>(samples[i]) * samples[i];
    }
    return sum > 0 ? 10 * std::log10(sum / static_cast<double>(end - first) / (kFullScale * kFullScale)) : -200;
}

template <typename Samples>
double level_db(const Samples& samples, int rate, double from_s, double to_s)
{
    return level_db(samples, samples_in(from_s, rate), samples_in(to_s, rate));
}

// ---- Shaping ----

inline Signal scaled(Signal signal, double gain_db)
{
    const double gain = amplitude_of(gain_db);
    for (float& sample : signal) {
        sample = static_cast<float>(sample * gain);
    }
    return signal;
}

inline Signal at_level(Signal signal, double level_dbfs)
{
    double sum = 1e-30;
    for (const float sample : signal) {
        sum += static_cast<double>(sample) * sample;
    }
    const double gain = amplitude_of(level_dbfs) * kFullScale / std::sqrt(sum / static_cast<double>(signal.size()));
    for (float& sample : signal) {
        sample = static_cast<float>(sample * gain);
    }
    return signal;
}

// As long as the longer one.
inline Signal mix(Signal a, const Signal& b)
{
    a.resize(std::max(a.size(), b.size()));
    for (size_t i = 0; i < b.size(); ++i) {
        a[i] += b[i];
    }
    return a;
}

inline Signal followed_by(Signal first, const Signal& second)
{
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

// Keeps its length.
inline Signal delayed(Signal signal, size_t samples)
{
    const size_t length = signal.size();
    signal.insert(signal.begin(), samples, 0.0f);
    signal.resize(length);
    return signal;
}

inline std::vector<int16_t> to_int16(const Signal& signal)
{
    std::vector<int16_t> samples(signal.size());
    for (size_t i = 0; i < signal.size(); ++i) {
        samples[i] = static_cast<int16_t>(constmath::round(std::clamp(signal[i], -32768.0f, 32767.0f)));
    }
    return samples;
}

// ---- Sources ----

inline Signal silence(int rate, double seconds)
{
    return Signal(samples_in(seconds, rate));
}

inline Signal tone(int rate, double seconds, double hz, double level_dbfs)
{
    Signal signal = silence(rate, seconds);
    const double peak = amplitude_of(level_dbfs) * kFullScale * std::sqrt(2.0);
    for (size_t i = 0; i < signal.size(); ++i) {
        signal[i] = static_cast<float>(peak * sine(hz * static_cast<double>(i) / rate));
    }
    return signal;
}

// Steady noise. memory: 0 is white, 0.9 hums like a vent, 0.99 rumbles.
inline Signal noise(int rate, double seconds, uint32_t seed, double level_dbfs, double memory = 0)
{
    Signal signal = silence(rate, seconds);
    Random random(seed);
    double value = 0;
    for (float& sample : signal) {
        value = memory * value + random.normal();
        sample = static_cast<float>(value);
    }
    return at_level(signal, level_dbfs);
}

// One resonance of the mouth, with a gain of 1 far below it.
struct Formant {
    Formant(int rate, double hz, double width_hz)
    {
        const double radius = 1 - constmath::kPi * width_hz / rate;
        a1 = 2 * radius * sine(hz / rate + 0.25);
        a2 = -radius * radius;
    }
    double filter(double x)
    {
        const double y = (1 - a1 - a2) * x + a1 * y1 + a2 * y2;
        y2 = y1;
        y1 = y;
        return y;
    }
    double a1, a2, y1 = 0, y2 = 0;
};

// A vowel whose pitch glides, or one time in five a hiss; about 0 dB.
inline Signal syllable(int rate, double voice_hz, Random& random)
{
    Signal signal = silence(rate, random.between(0.12, 0.28));
    const bool hiss = random.between(0, 1) < 0.2;
    const double first_hz = voice_hz * random.between(0.85, 1.2);
    const double last_hz = voice_hz * random.between(0.85, 1.2);
    Formant formants[] = {{rate, random.between(320, 780), 110},
                          {rate, random.between(1000, 2100), 140},
                          {rate, random.between(2400, 2900), 200},
                          {rate, random.between(3200, 3700), 300}};
    double phase = 0;
    double breath = 0;
    for (size_t i = 0; i < signal.size(); ++i) {
        const double progress = static_cast<double>(i) / static_cast<double>(signal.size());
        phase += (first_hz + (last_hz - first_hz) * progress) / rate;
        phase -= std::floor(phase);
        double sample = 0;
        for (Formant& formant : formants) {
            sample += formant.filter(phase - 0.5);
        }
        const double before = breath;
        breath = random.normal();
        sample = hiss ? breath - before : sample + 0.01 * breath;
        signal[i] = static_cast<float>(sample * std::min({1.0, 6 * progress, 4 * (1 - progress)}));
    }
    return at_level(signal, hiss ? -12 : random.between(-5, 2));
}

// Somebody who talks all the time: words of one to four syllables with short pauses.
// The seed chooses the words and a voice between 110 and 230 Hz.
inline Signal speech(int rate, double seconds, uint32_t seed, double level_dbfs)
{
    Random random(seed);
    const double voice_hz = random.between(110, 230);
    Signal signal;
    while (signal.size() < samples_in(seconds, rate)) {
        for (double left = random.between(0, 4); left > 0; --left) {
            signal = followed_by(std::move(signal), syllable(rate, voice_hz, random));
        }
        signal.resize(signal.size() + samples_in(random.between(0.05, 0.3), rate));
    }
    signal.resize(samples_in(seconds, rate));
    return at_level(signal, level_dbfs);
}

// ---- Rooms ----

struct Room {
    uint32_t seed = 1;     // chooses the reflections
    double delay_ms = 5;   // of the direct sound
    double rt60_s = 0.15;  // in which the reflections fall by 60 dB
    double gain_db = 0;    // of the direct sound
};

// What a microphone hears of `source`; as long as it is.
inline Signal heard_in(const Room& room, const Signal& source, int rate)
{
    constexpr int kReflections = 60;
    constexpr double kFirstReflectionsGain = 0.35;
    Random random(room.seed);
    Signal heard(source.size());
    for (int path = 0; path <= kReflections; ++path) {
        const double later = path == 0 ? 0 : random.between(0.01, 0.8);  // a share of rt60
        const double sign = path == 0 ? 1 : kFirstReflectionsGain * random.between(-1, 1);
        const auto gain = static_cast<float>(sign * amplitude_of(room.gain_db - 60 * later));
        const size_t delay = samples_in(room.delay_ms / 1000 + later * room.rt60_s, rate);
        for (size_t i = delay; i < heard.size(); ++i) {
            heard[i] += gain * source[i - delay];
        }
    }
    return heard;
}

}  // namespace signals
