/*
 * Converts between sound files and interleaved 16-bit samples by way of libsndfile. Both
 * directions own the open file through a smart pointer, so an exception on the way still closes
 * it, and both report failures as std::runtime_error with the path in front.
 */
#include "host/audio_file.h"

#include <sndfile.h>

#include <cmath>
#include <memory>
#include <stdexcept>

namespace {

struct CloseFile {
    void operator()(SNDFILE* file) const { sf_close(file); }
};
using File = std::unique_ptr<SNDFILE, CloseFile>;

}  // namespace

Sound read_sound(const std::string& path, size_t most_channels)
{
    // libsndfile wants the format field to be zero before it opens a file for reading.
    SF_INFO info = {};
    const File file(sf_open(path.c_str(), SFM_READ, &info));
    if (!file) {
        throw std::runtime_error(path + ": " + sf_strerror(nullptr));
    }
    Sound sound{info.samplerate, static_cast<size_t>(info.channels), {}};
    if (sound.channels > most_channels) {
        throw std::runtime_error(path + " has " + std::to_string(sound.channels) + " channels, where " +
                                 std::to_string(most_channels) + " can be played: mix them or choose among them first");
    }
    // As floats, since only those are scaled alike whatever the file holds.
    std::vector<float> values(static_cast<size_t>(info.frames) * sound.channels);
    // Fewer frames may arrive than the header announced, and the zeros left behind them must not
    // pass for sound.
    values.resize(static_cast<size_t>(sf_readf_float(file.get(), values.data(), info.frames)) * sound.channels);
    if (values.empty()) {
        throw std::runtime_error(path + " holds no sound");
    }
    for (const float value : values) {
        // 0.5 becomes 16384, while 1.0 would become 32768, one more than fits, and is held at
        // 32767.
        sound.samples.push_back(
            static_cast<int16_t>(std::lrint(std::fmin(std::fmax(value * 32768.0f, -32768.0f), 32767.0f))));
    }
    return sound;
}

void write_wav(const std::string& path, const Sound& sound)
{
    SF_INFO info = {};
    info.samplerate = sound.rate;
    info.channels = static_cast<int>(sound.channels);
    info.format = SF_FORMAT_WAV | SF_FORMAT_PCM_16;
    const File file(sf_open(path.c_str(), SFM_WRITE, &info));
    if (!file) {
        throw std::runtime_error(path + ": " + sf_strerror(nullptr));
    }
    const auto count = static_cast<sf_count_t>(sound.samples.size());
    // This call counts the samples of all channels, while the one that reads counts frames.
    if (sf_write_short(file.get(), sound.samples.data(), count) != count) {
        throw std::runtime_error(path + ": can't write all samples");
    }
}
