#include "host/audio_file.h"

#include <sndfile.h>

#include <memory>
#include <stdexcept>

namespace {

struct CloseFile {
    void operator()(SNDFILE* file) const { sf_close(file); }
};
using File = std::unique_ptr<SNDFILE, CloseFile>;

}  // namespace

Sound read_sound(const std::string& path)
{
    SF_INFO info = {};
    const File file(sf_open(path.c_str(), SFM_READ, &info));
    if (!file) {
        throw std::runtime_error(path + ": " + sf_strerror(nullptr));
    }
    std::vector<int16_t> all(static_cast<size_t>(info.frames) * info.channels);
    const sf_count_t frames = sf_readf_short(file.get(), all.data(), info.frames);
    Sound sound{info.samplerate, {}};
    sound.samples.resize(frames);
    for (sf_count_t i = 0; i < frames; ++i) {
        sound.samples[i] = all[i * info.channels];
    }
    return sound;
}

void write_wav(const std::string& path, int rate, int channels, std::span<const int16_t> samples)
{
    SF_INFO info = {};
    info.samplerate = rate;
    info.channels = channels;
    info.format = SF_FORMAT_WAV | SF_FORMAT_PCM_16;
    const File file(sf_open(path.c_str(), SFM_WRITE, &info));
    if (!file) {
        throw std::runtime_error(path + ": " + sf_strerror(nullptr));
    }
    const auto count = static_cast<sf_count_t>(samples.size());
    if (sf_write_short(file.get(), samples.data(), count) != count) {
        throw std::runtime_error(path + ": can't write all samples");
    }
}
