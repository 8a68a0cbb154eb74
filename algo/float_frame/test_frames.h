// Spectra and memory for the tests and benchmarks of the float noise reducers.
#pragma once

#include <algorithm>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <vector>

#include "algo/common/fft/fft.h"
#include "algo/common/test_modules.h"
#include "algo/common/test_signals.h"
#include "algo/float_frame/freq_data.h"
#include "algo/float_frame/idioms.h"
#include "algo/float_frame/windows.h"

namespace float_test {

using Spectrum = std::vector<float>;  // bins 0 to FFT/2, interleaved
using Frames = std::vector<Spectrum>;

constexpr int kRate = 16000;

inline int hop_of(int fft_length)
{
    return fft_length == 1024 ? 256 : 160;
}

// A 16 kHz signal as the chains see it.
inline Frames frames_of(const signals::Signal& signal, int fft_length)
{
    const float* const window = fft_length == 1024 ? AUDIO_VQE_VOICE_WA_1024.data() : AUDIO_VQE_VOICE_WA_512.data();
    const size_t length = fft_length == 1024 ? 1024 : 480;
    std::vector<uint8_t> tables(16384);
    AudioVqeVoiceFloatFftCfg fft;
    AudioVqeVoiceFloatFftInitFloat32(fft_length, &fft, tables.data());
    Frames frames;
    for (size_t at = 0; at + length <= signal.size(); at += hop_of(fft_length)) {
        Spectrum& spectrum = frames.emplace_back(fft_length + 2);
        for (size_t i = 0; i < length; ++i) {
            spectrum[i] = window[i] * signal[at + i];
        }
        AudioVqeVoiceFloatFftR2cFloat32Neon(spectrum.data(), spectrum.data(), &fft, nullptr);
    }
    return frames;
}

// Every bin has this value.
inline Spectrum flat_spectrum(int fft_length, float re, float im = 0)
{
    Spectrum spectrum(fft_length + 2);
    for (int k = 0; k <= fft_length / 2; ++k) {
        float_frame::set_bin(spectrum.data(), k, {re, im});
    }
    return spectrum;
}

inline double power_of(const Spectrum& spectrum, size_t bin)
{
    return std::pow(double{spectrum[2 * bin]}, 2) + std::pow(double{spectrum[2 * bin + 1]}, 2);
}

inline bool all_finite(const Frames& frames)
{
    return std::ranges::all_of(frames, [](const Spectrum& bins) {
        return std::ranges::all_of(bins, [](float x) { return std::isfinite(x); });
    });
}

// What a module did to the level of the frames for which `counts(index)` holds. `in` comes
// from frames_of; `out` may lack the last bin.
template <std::predicate<size_t> Choice>
double gain_db(const Frames& in, const Frames& out, Choice counts, size_t from_hz = 0, size_t to_hz = kRate / 2)
{
    const size_t fft_length = in[0].size() - 2;
    const size_t end_bin = std::min(to_hz * fft_length / kRate + 1, out.at(0).size() / 2);
    double before = 0;
    double after = 0;
    for (size_t frame = 0; frame < in.size(); ++frame) {
        for (size_t bin = from_hz * fft_length / kRate; counts(frame) && bin < end_bin; ++bin) {
            before += power_of(in[frame], bin);
            after += power_of(out.at(frame), bin);
        }
    }
    return 10 * std::log10(after / before);
}

inline double gain_db(const Frames& in, const Frames& out, double from_s, double to_s, size_t from_hz = 0,
                      size_t to_hz = kRate / 2)
{
    const double frame_s = hop_of(static_cast<int>(in[0].size()) - 2) / double{kRate};
    const auto in_time = [=](size_t frame) {
        const double time_s = static_cast<double>(frame) * frame_s;
        return time_s >= from_s && time_s < to_s;
    };
    return gain_db(in, out, in_time, from_hz, to_hz);
}

// A caller's block, 8-byte aligned and no longer than asked for.
class Block {
public:
    // States come zeroed; scratch comes full of what is no number.
    static Block state(size_t bytes) { return {bytes, 0}; }
    static Block scratch(size_t bytes) { return {bytes, 0xFF}; }

    template <typename T>
    T* as(size_t offset_bytes = 0)
    {
        return reinterpret_cast<T*>(bytes_.data() + offset_bytes);
    }

private:
    Block(size_t bytes, uint8_t fill) : bytes_(bytes, fill) {}

    std::vector<uint8_t> bytes_;
};

}  // namespace float_test
