/*
 * Measures the first channel of a sound buffer by buffer, as mean powers, and averages these over
 * chosen buffers. The choices are made from a voice's own loudness, then combined or narrowed, and
 * at last select from the sounds to be measured. An index stands for the same buffer everywhere,
 * so sounds and choices that are used together must start at the same moment.
 */
#include "host/levels.h"

#include <algorithm>
#include <cmath>

#include "host/voice_module.h"

namespace {

constexpr double kHeardBelowLoudestDb = 35;
constexpr int kPauseBetweenWordsMs = 100;
constexpr int kRingsOnMs = 400;
constexpr size_t kHalfSecond = 500 / kBufferMs;  // buffers
constexpr double kLeastPower = 0.01;             // of 16-bit samples: digital silence counts as -110 dB

// The mean square of each whole buffer; a shorter rest at the end is dropped.
std::vector<double> buffer_powers(const Sound& sound)
{
    const auto frames = static_cast<size_t>(sound.rate) * kBufferMs / 1000;
    std::vector<double> powers(sound.frames() / frames);
    for (size_t i = 0; i < powers.size() * frames; ++i) {
        const double sample = sound.samples[i * sound.channels];
        powers[i / frames] += sample * sample / static_cast<double>(frames);
    }
    return powers;
}

Moments heard_within(const Sound& voice, int last_ms)
{
    const std::vector<double> powers = buffer_powers(voice);
    // 35 dB below the loudest buffer is about 0.0003 of its power. The comparison below is strict,
    // so a voice of nothing but zeros is heard nowhere.
    const double threshold = *std::max_element(powers.begin(), powers.end()) * std::pow(10, -kHeardBelowLoudestDb / 10);
    Moments heard;
    // Starts as if the hold had just run out, so that the quiet before the first word isn't heard.
    int since_ms = last_ms;
    for (const double power : powers) {
        since_ms = power > threshold ? 0 : since_ms + kBufferMs;
        heard.push_back(since_ms <= last_ms);
    }
    return heard;
}

}  // namespace

Moments talking(const Sound& voice)
{
    return heard_within(voice, kPauseBetweenWordsMs);
}

// Not the opposite of talking(): a quiet buffer more than 100 and up to 400 ms after a loud one is
// in neither.
Moments silent(const Sound& voice)
{
    Moments moments = heard_within(voice, kRingsOnMs);
    moments.flip();
    return moments;
}

Moments both(Moments a, const Moments& b)
{
    for (size_t i = 0; i < a.size(); ++i) {
        a[i] = a[i] && b[i];
    }
    return a;
}

Moments after(double seconds, Moments moments)
{
    std::fill_n(moments.begin(), std::min(moments.size(), static_cast<size_t>(seconds * 1000 / kBufferMs)), false);
    return moments;
}

Moments median_half_second(const Sound& before, const Sound& after, const Moments& moments)
{
    const std::vector<double> powers_before = buffer_powers(before);
    const std::vector<double> powers_after = buffer_powers(after);
    struct HalfSecond {
        std::vector<size_t> buffers;
        double before = kLeastPower, after = kLeastPower;
    };
    std::vector<HalfSecond> parts;
    // Only chosen buffers are counted, so a part may span gaps, and the last one may be shorter.
    for (size_t i = 0, count = 0; i < moments.size(); ++i) {
        if (moments[i]) {
            HalfSecond& part = count++ % kHalfSecond == 0 ? parts.emplace_back() : parts.back();
            part.buffers.push_back(i);
            part.before += powers_before[i];
            part.after += powers_after[i];
        }
    }
    Moments found(moments.size());
    if (!parts.empty()) {
        // Of four parts this is the third in order of change. nth_element moves the parts, but the
        // iterator keeps its place and points to the median afterwards.
        const auto median = parts.begin() + static_cast<std::ptrdiff_t>(parts.size() / 2);
        std::ranges::nth_element(parts, median, {}, [](const HalfSecond& part) { return part.after / part.before; });
        for (const size_t i : median->buffers) {
            found[i] = true;
        }
    }
    return found;
}

std::optional<double> level_db(const Sound& sound, const Moments& moments)
{
    const std::vector<double> powers = buffer_powers(sound);
    double sum = 0;
    int count = 0;
    for (size_t i = 0; i < powers.size(); ++i) {
        sum += moments[i] ? powers[i] : 0;
        count += moments[i] ? 1 : 0;
    }
    if (count == 0) {
        return std::nullopt;
    }
    // The mean is taken of powers, not of decibels. 2^30 gives 0 dB, a thousandth of it -30 dB.
    return 10 * std::log10(std::max(sum / count, kLeastPower) / (32768.0 * 32768.0));
}
