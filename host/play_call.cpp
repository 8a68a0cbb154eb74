// Plays a call through libtalkwell.so as a phone's audio layer would, writes
// what went in and came out as WAV files and prints the levels.
//
//   far end ----> module_voip_rx ----> loudspeaker --+
//                                        |           | room
//   sent <------- module_voip_tx <--- reference, microphones <---- near end
//
// A recorded call brings its reference and its microphones, and has no downlink.
#include <algorithm>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <optional>
#include <stdexcept>

#include "host/audio_file.h"
#include "host/levels.h"
#include "host/log_watch.h"
#include "host/options.h"
#include "host/room.h"
#include "host/voice_module.h"
#include "platform/host/phone_hooks.h"

namespace {

constexpr size_t kMostReferences = 2;
constexpr double kSettleSeconds = 3;  // echo and noise count from here on

// The sounds that a call uses share one rate and one number of frames, a whole number of buffers;
// microphones has kMicrophones channels and sent has one. In a recorded call loudspeaker and
// microphones are input; in a simulated one they start silent and play fills them in.
struct Call {
    bool recorded = false;
    Sound far_end, near_end;  // of a call in the simulated room
    Sound loudspeaker, microphones, sent;
    size_t live_microphones = kMicrophones;  // the others are silent
    double cpu_seconds = 0;                  // in the library
};

size_t buffer_frames(int rate)
{
    // Multiplied before it is divided, so nothing is lost: 16000 Hz gives 320 frames, 48000 Hz
    // gives 960.
    return static_cast<size_t>(rate) * kBufferMs / 1000;
}

void tell_which_ends_first(const Sound& a, const std::string& name_a, const Sound& b, const std::string& name_b)
{
    // Swaps the two so that a is the shorter one, which keeps the unsigned difference below from
    // wrapping. Equal lengths don't swap, so this calls itself once at most. A gap of less than a
    // buffer goes unmentioned.
    if (a.frames() > b.frames()) {
        tell_which_ends_first(b, name_b, a, name_a);
    } else if (b.frames() - a.frames() >= buffer_frames(a.rate)) {
        std::printf("%s is %.2f s shorter than %s: silence follows it\n\n", name_a.c_str(),
                    static_cast<double>(b.frames() - a.frames()) / a.rate, name_b.c_str());
    }
}

// Two sounds that play together: one rate, and the same whole number of buffers.
void align(Sound& a, const std::string& name_a, Sound& b, const std::string& name_b)
{
    if (a.rate != b.rate || (a.rate != 16000 && a.rate != 48000)) {
        throw std::runtime_error("both files must have the same rate, 16000 or 48000 Hz: " + name_a + " has " +
                                 std::to_string(a.rate) + ", " + name_b + " " + std::to_string(b.rate));
    }
    // Has to come before the padding, which makes both lengths equal.
    tell_which_ends_first(a, name_a, b, name_b);
    const size_t buffer = buffer_frames(a.rate);
    // Rounds the longer sound up to whole buffers: at 16000 Hz, 1000 frames become (1000 + 319) /
    // 320 * 320 = 1280. resize fills the rest with zeros, and play can then step through without a
    // partial buffer at the end.
    const size_t frames = (std::max(a.frames(), b.frames()) + buffer - 1) / buffer * buffer;
    a.samples.resize(frames * a.channels);
    b.samples.resize(frames * b.channels);
}

Sound silence(const Sound& as_long_as, size_t channels)
{
    return {as_long_as.rate, channels, std::vector<int16_t>(as_long_as.frames() * channels)};
}

Call read_call(const Options& options)
{
    Call call;
    call.recorded = !options.microphones.empty();
    if (call.recorded) {
        Sound heard = read_sound(options.microphones, kMicrophones);
        call.loudspeaker = read_sound(options.reference, kMostReferences);
        align(heard, options.microphones, call.loudspeaker, options.reference);
        call.live_microphones = heard.channels;
        call.microphones = silence(heard, kMicrophones);
        for (size_t i = 0; i < heard.samples.size(); ++i) {
            // The uplink takes four interleaved channels, so a recording with fewer is spread out
            // and the rest stays silent. With two channels, sample 5 is frame 2, channel 1, and
            // lands at 2 * 4 + 1 = 9.
            call.microphones.samples[i / heard.channels * kMicrophones + i % heard.channels] = heard.samples[i];
        }
    } else {
        call.far_end = read_sound(options.far_end, 1);
        call.near_end = read_sound(options.near_end, 1);
        align(call.far_end, options.far_end, call.near_end, options.near_end);
        call.loudspeaker = silence(call.far_end, 1);
        call.microphones = silence(call.far_end, kMicrophones);
    }
    call.sent = silence(call.microphones, 1);
    return call;
}

void play(Call& call, const Device& device, const VoiceLibrary& library, const LogWatch& log)
{
    const int rate = call.sent.rate;
    const size_t frames = buffer_frames(rate);
    // Optional, so that both can be built inside the try and live on after it. They are released
    // when play returns, while the library is still open.
    std::optional<Direction> uplink, downlink;
    try {
        uplink.emplace(library, "module_voip_tx", rate, device.code, call.loudspeaker.channels);
        downlink.emplace(library, "module_voip_rx", rate, device.code);
    } catch (const std::runtime_error&) {
        log.check();  // it knows the reason better
        throw;
    }
    // Counts processor time in process alone, without the simulated room or the set-up.
    const auto timed = [&call](Direction& direction, int16_t* first_in, int16_t* second_in, int16_t* out) {
        const std::clock_t start = std::clock();
        direction.process(first_in, second_in, out);
        call.cpu_seconds += static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    };

    Room room(rate, device.placement);
    std::vector<int16_t> out(frames * kMicrophones);  // the processed channel in all four
    // The order within a buffer follows the data: the downlink makes the loudspeaker's sound, the
    // room turns that into the microphones' sound, and the uplink needs both. A recording brings
    // both along, so only the uplink runs.
    for (size_t at = 0; at < call.sent.frames(); at += frames) {
        int16_t* const loudspeaker = &call.loudspeaker.samples[at * call.loudspeaker.channels];
        int16_t* const microphones = &call.microphones.samples[at * kMicrophones];
        if (!call.recorded) {
            timed(*downlink, &call.far_end.samples[at], nullptr, loudspeaker);
            room.hear({&call.near_end.samples[at], frames}, {loudspeaker, frames}, {microphones, out.size()});
        }
        timed(*uplink, microphones, loudspeaker, out.data());
        // process can succeed while the sound passes by untreated, so it takes this look at the
        // log to stop such a call.
        log.check();
        for (size_t i = 0; i < frames; ++i) {
            call.sent.samples[at + i] = out[i * kMicrophones];
        }
    }
}

void write_files(const Call& call, const std::filesystem::path& folder)
{
    if (!call.recorded) {
        write_wav(folder / "1_far_end.wav", call.far_end);
    }
    write_wav(folder / "2_loudspeaker.wav", call.loudspeaker);
    write_wav(folder / "3_microphones.wav", call.microphones);
    write_wav(folder / "4_sent.wav", call.sent);
}

// Prints no line if level_db finds no level for these moments. The change is after minus before:
// -30 dB that become -70 dB show as -40.0.
void print_levels(const char* name, const Sound& before, const Sound& after, const Moments& moments,
                  const char* remark = "")
{
    if (const std::optional<double> in = level_db(before, moments)) {
        const double out = *level_db(after, moments);
        std::printf("  %-18s %7.1f %7.1f %+7.1f%s\n", name, *in, out, out - *in, remark);
    }
}

void print_result(const Call& call, const Device& device, const LogWatch& log)
{
    const double seconds = static_cast<double>(call.sent.frames()) / call.sent.rate;
    std::printf("%s: parameter set %d at %d Hz, %.2f %% of real time\n", device.name.c_str(), log.parameter_set(),
                log.algorithm_rate(), 100 * call.cpu_seconds / seconds);
    if (log.microphones() > static_cast<int>(call.live_microphones)) {
        std::printf("  the set listens to %d microphones, and the recording has %zu\n", log.microphones(),
                    call.live_microphones);
    }
    for (const std::string& warning : log.warnings()) {
        std::printf("  %s\n", warning.c_str());
    }
    std::printf("  %-18s %7s %7s %7s\n", "dB re full scale", "before", "after", "change");
    const Moments far_talks = talking(call.loudspeaker);
    const Moments far_silent = silent(call.loudspeaker);
    if (call.recorded) {  // nobody knows when the near end talks
        print_levels("far end talks", call.microphones, call.sent,
                     median_half_second(call.microphones, call.sent, after(kSettleSeconds, far_talks)),
                     "  in the median half second; the echo is gone if this is far below 0");
        print_levels("far end is silent", call.microphones, call.sent, far_silent);
    } else {
        // The settling time is built into near_silent, so it applies to echo and noise but not to
        // the talker or the downlink.
        const Moments near_silent = after(kSettleSeconds, silent(call.near_end));
        print_levels("echo", call.microphones, call.sent, both(far_talks, near_silent));
        print_levels("noise", call.microphones, call.sent, both(far_silent, near_silent));
        print_levels("talker", call.microphones, call.sent, both(far_silent, talking(call.near_end)));
        print_levels("far end, downlink", call.far_end, call.loudspeaker, talking(call.far_end));
    }
    std::puts("");
    // Shows each device's result at once, even when stdout goes to a file or a pipe.
    std::fflush(stdout);
}

// Reads the sounds once, then plays the whole call for each device in turn. An error leaves the
// loop, so later devices aren't played, while files already written stay.
void play_all(const Options& options)
{
    const Call input = read_call(options);
    if (!options.root.empty()) {
        phone::set_root(std::filesystem::absolute(options.root));
    }
    const VoiceLibrary library(options.library);
    std::filesystem::path out = std::filesystem::absolute(options.out).lexically_normal();
    if (input.recorded) {
        out /= "recorded";  // beside the simulated calls
    }
    for (const Device& device : options.devices) {
        std::filesystem::create_directories(out / device.name);
        const LogWatch log;
        // play writes into the sounds and adds to cpu_seconds, so each device needs its own copy
        // of the input.
        Call call = input;
        play(call, device, library, log);
        write_files(call, out / device.name);
        print_result(call, device, log);
    }
    std::printf("Listen to 3_microphones.wav and 4_sent.wav in the folders of %s\n", out.c_str());
}

}  // namespace

// Exceptions from the steps below end here as one line and exit code 1. --help and options that
// getopt refuses leave from inside parse_options, with 0 and 2.
int main(int argc, char** argv)
{
    try {
        play_all(parse_options(argc, argv));
    } catch (const std::exception& problem) {
        std::fprintf(stderr, "play_call: %s\n", problem.what());
        return 1;
    }
}
