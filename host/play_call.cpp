// Plays a call through libtalkwell.so as a phone's audio layer would, writes
// what went in and came out as WAV files and prints the levels.
//
//   far end ----> module_voip_rx ----> loudspeaker --+
//                                        |           | room
//   sent <------- module_voip_tx <--- reference, microphones <---- near end
#include <getopt.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <stdexcept>

#include "host/audio_file.h"
#include "host/room.h"
#include "host/voice_module.h"

namespace {

constexpr char kUsage[] =
    "usage: ./demo [options], or play_call with at least --far and --near\n"
    "  --far FILE      what the other side says (16000 or 48000 Hz)\n"
    "  --near FILE     what the phone's owner says, at the same rate\n"
    "  --device CODE   output device: 0x1 handset, 0x2 loudspeaker (default); the sound passes\n"
    "                  unchanged on a device for which the phone's files have no parameter set\n"
    "  --root FOLDER   the phone's files (settings, parameter sets)\n"
    "  --library FILE  libtalkwell.so\n"
    "  --out FOLDER    where the WAV files go (./demo: build/release/call)\n"
    "  --brief         write nothing, print only the level that is sent, in dB\n"
    "TALKWELL_LOG_LEVEL=info in the environment shows what the library does.\n";

struct Options {
    std::string far_end, near_end, library = "libtalkwell.so", out = ".", root;
    uint32_t device = 0x2;
    bool brief = false;
};

uint32_t parse_device(const char* text)
{
    char* end = nullptr;
    const unsigned long code = std::strtoul(text, &end, 0);
    if (*text == '\0' || *text == '-' || *end != '\0' || code > UINT32_MAX) {
        throw std::runtime_error(std::string("--device: '") + text + "' is not a device code");
    }
    return static_cast<uint32_t>(code);
}

Options parse_options(int argc, char** argv)
{
    static const option kOptions[] = {{"far", required_argument, nullptr, 'f'},
                                      {"near", required_argument, nullptr, 'n'},
                                      {"device", required_argument, nullptr, 'd'},
                                      {"root", required_argument, nullptr, 'r'},
                                      {"library", required_argument, nullptr, 'l'},
                                      {"out", required_argument, nullptr, 'o'},
                                      {"brief", no_argument, nullptr, 'b'},
                                      {"help", no_argument, nullptr, 'h'},
                                      {}};
    Options options;
    for (int choice; (choice = getopt_long(argc, argv, "", kOptions, nullptr)) != -1;) {
        switch (choice) {
            case 'f':
                options.far_end = optarg;
                break;
            case 'n':
                options.near_end = optarg;
                break;
            case 'd':
                options.device = parse_device(optarg);
                break;
            case 'r':
                options.root = optarg;
                break;
            case 'l':
                options.library = optarg;
                break;
            case 'o':
                options.out = optarg;
                break;
            case 'b':
                options.brief = true;
                break;
            case 'h':
                std::fputs(kUsage, stdout);
                std::exit(0);
            default:
                std::exit(2);  // getopt has said why
        }
    }
    if (optind < argc) {
        throw std::runtime_error(std::string("'") + argv[optind] + "' is not an option; see --help");
    }
    if (options.far_end.empty() || options.near_end.empty()) {
        throw std::runtime_error("--far and --near are needed; see --help");
    }
    if (!options.root.empty() && !std::filesystem::is_directory(options.root)) {
        throw std::runtime_error("--root: no folder " + options.root);
    }
    return options;
}

// Level re full scale of one channel, dB.
double level_db(std::span<const int16_t> samples, size_t channels)
{
    double sum = 0;
    for (size_t i = 0; i < samples.size(); i += channels) {
        sum += static_cast<double>(samples[i]) * samples[i];
    }
    const double mean = sum * static_cast<double>(channels) / static_cast<double>(std::max<size_t>(1, samples.size()));
    return 10 * std::log10(std::max(mean, 1e-2) / (32768.0 * 32768.0));
}

void show_progress(size_t done, size_t all, int rate)
{
    if (isatty(STDOUT_FILENO)) {
        std::printf("\r  %2zu of %zu seconds", done / rate, all / rate);
        std::fflush(stdout);
    } else if (done % (5 * rate) == 0) {
        std::printf("  %2zu of %zu seconds\n", done / rate, all / rate);
    }
}

void play(const Options& options)
{
    Sound far_end = read_sound(options.far_end);
    Sound near_end = read_sound(options.near_end);
    const int rate = far_end.rate;
    if (rate != near_end.rate || (rate != 16000 && rate != 48000)) {
        throw std::runtime_error("both sides must have the same rate, 16000 or 48000 Hz: the far end has " +
                                 std::to_string(rate) + ", the near end " + std::to_string(near_end.rate));
    }
    const size_t frames = rate * kBufferMs / 1000;
    const size_t length = (std::max(far_end.samples.size(), near_end.samples.size()) + frames - 1) / frames * frames;
    far_end.samples.resize(length);
    near_end.samples.resize(length);

    const std::filesystem::path out = options.out;
    if (!options.brief) {  // before the call, so that nobody waits for files that can't be written
        std::filesystem::create_directories(out);
        write_wav(out / "1_far_end.wav", rate, 1, far_end.samples);
    }

    if (!options.root.empty()) {
        setenv("TALKWELL_PHONE_ROOT", std::filesystem::absolute(options.root).c_str(), 1);
    }
    const VoiceLibrary library(options.library);
    Direction uplink(library, "module_voip_tx", rate, options.device);
    Direction downlink(library, "module_voip_rx", rate, options.device);

    Room room(rate);
    std::vector<int16_t> loudspeaker(length), microphones(length * kMicrophones), sent(length);
    std::vector<int16_t> uplink_out(frames * kMicrophones);  // the processed channel in all four
    for (size_t at = 0; at < length; at += frames) {
        downlink.process(&far_end.samples[at], nullptr, &loudspeaker[at]);
        room.hear({&near_end.samples[at], frames}, {&loudspeaker[at], frames},
                  {&microphones[at * kMicrophones], frames * kMicrophones});
        uplink.process(&microphones[at * kMicrophones], &loudspeaker[at], uplink_out.data());
        for (size_t i = 0; i < frames; ++i) {
            sent[at + i] = uplink_out[i * kMicrophones];
        }
        if (!options.brief && (at + frames) % rate == 0) {
            show_progress(at + frames, length, rate);
        }
    }
    if (options.brief) {
        std::printf("%.1f\n", level_db(sent, 1));
        return;
    }
    if (isatty(STDOUT_FILENO)) {
        std::puts("");
    }

    write_wav(out / "2_loudspeaker.wav", rate, 1, loudspeaker);
    write_wav(out / "3_microphones.wav", rate, kMicrophones, microphones);
    write_wav(out / "4_sent.wav", rate, 1, sent);

    std::printf("\n%-10s %-28s %-28s\n", "", "in", "out");
    std::printf("%-10s %6.1f dB  1_far_end.wav     %6.1f dB  2_loudspeaker.wav\n", "downlink",
                level_db(far_end.samples, 1), level_db(loudspeaker, 1));
    std::printf("%-10s %6.1f dB  3_microphones.wav %6.1f dB  4_sent.wav\n", "uplink",
                level_db(microphones, kMicrophones), level_db(sent, 1));
    std::printf("The files are in %s\n", std::filesystem::absolute(out).lexically_normal().c_str());
}

}  // namespace

int main(int argc, char** argv)
{
    try {
        play(parse_options(argc, argv));
    } catch (const std::exception& problem) {
        std::fprintf(stderr, "play_call: %s\n", problem.what());
        return 1;
    }
}
