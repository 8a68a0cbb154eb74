/*
 * Turns the command line into the Options that the host program runs with. parse_options collects
 * the texts through getopt_long, passes each --device through parse_device, and lets
 * check_and_complete judge the combination once everything is read, so --mics may stand before or
 * after --ref. Help and options that getopt refuses end the process here; other mistakes are
 * thrown as std::runtime_error.
 */
#include "host/options.h"

#include <getopt.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <stdexcept>

#include "talkwell/module.h"

namespace {

constexpr char kUsage[] =
    "usage: ./demo [options], or play_call with at least --far and --near, or --mics and --ref\n"
    "  --far FILE      what the other side says: one channel, 16000 or 48000 Hz\n"
    "  --near FILE     what the phone's owner says, at the same rate; a room is simulated\n"
    "  --mics FILE     in place of that room, what a phone's microphones recorded: 1 to 4 channels\n"
    "  --ref FILE      and what its loudspeakers played meanwhile: 1 or 2 channels\n"
    "  --device NAME   handset, headset, loudspeaker or car; on a phone that has others, their code in\n"
    "                  talkwell/module.h. May be repeated. Default: handset and loudspeaker; with\n"
    "                  --mics, loudspeaker\n"
    "  --root FOLDER   the phone's files (settings, parameter sets)\n"
    "  --library FILE  libtalkwell.so\n"
    "  --out FOLDER    where the WAV files go, a folder for each device (./demo: build/release/call);\n"
    "                  with --mics, in its folder recorded\n"
    "TALKWELL_LOG_LEVEL=info in the environment shows what the library does.\n";

// Takes a name or a number, and base 0 lets the number be decimal, hexadecimal or octal:
// loudspeaker, 2 and 0x2 give the same Device. A number outside the four keeps its text as the
// name, which also becomes its output folder, and gets the hands-free placement.
Device parse_device(const std::string& text)
{
    char* end = nullptr;
    const unsigned long code = std::strtoul(text.c_str(), &end, 0);
    // strtoul stops quietly at the first character it can't use and accepts a minus sign, so the
    // text must be used up to its end and may not start with one. 0x4000000 passes; 12ab is taken
    // for a name and refused below.
    const bool is_code = !text.empty() && text[0] != '-' && *end == '\0' && code <= UINT32_MAX;
    for (const Device& device :
         {Device{"handset", kDeviceHandset, kAtTheEar}, Device{"loudspeaker", kDeviceHandsfree, kHandsFree},
          Device{"headset", kDeviceHeadset, kAtTheEar}, Device{"car", kDeviceBluetoothScoCar, kHandsFree}}) {
        if (is_code ? code == device.code : text == device.name) {
            return device;
        }
    }
    if (!is_code) {
        throw std::runtime_error("--device: '" + text + "' is not handset, headset, loudspeaker, car or a device code");
    }
    return {text, static_cast<uint32_t>(code), kHandsFree};
}

void check_and_complete(Options& options)
{
    if (options.microphones.empty() != options.reference.empty()) {
        throw std::runtime_error("--mics and --ref go together; see --help");
    }
    if (options.microphones.empty() && (options.far_end.empty() || options.near_end.empty())) {
        throw std::runtime_error("--far and --near are needed, or --mics and --ref; see --help");
    }
    if (!options.root.empty() && !std::filesystem::is_directory(options.root)) {
        throw std::runtime_error("--root: no folder " + options.root);
    }
    if (options.devices.empty()) {
        if (options.microphones.empty()) {
            options.devices.push_back(parse_device("handset"));
        }
        options.devices.push_back(parse_device("loudspeaker"));
    }
}

}  // namespace

Options parse_options(int argc, char** argv)
{
    Options options;
    std::string device;
    const struct {
        const char* name;
        std::string* value;
    } texts[] = {{"far", &options.far_end},     {"near", &options.near_end}, {"mics", &options.microphones},
                 {"ref", &options.reference},   {"device", &device},         {"root", &options.root},
                 {"library", &options.library}, {"out", &options.out}};
    std::vector<option> known;
    for (const auto& text : texts) {
        // getopt_long returns the option's place in texts, from 0 for far to 7 for out, which
        // keeps clear of 'h' and '?'. So texts and known must stay in the same order.
        known.push_back({text.name, required_argument, nullptr, static_cast<int>(known.size())});
    }
    known.push_back({"help", no_argument, nullptr, 'h'});
    // getopt_long finds the end of the table by this entry of zeros.
    known.push_back({});

    for (int choice; (choice = getopt_long(argc, argv, "", known.data(), nullptr)) != -1;) {
        if (choice == 'h') {
            std::fputs(kUsage, stdout);
            std::exit(0);
        }
        if (choice == '?') {
            std::exit(2);  // getopt has said why
        }
        *texts[choice].value = optarg;
        // A device is added as soon as it is read, so repeats add up; for the other options the
        // last value wins.
        if (texts[choice].value == &device) {
            options.devices.push_back(parse_device(device));
        }
    }
    if (optind < argc) {
        throw std::runtime_error(std::string("'") + argv[optind] + "' is not an option; see --help");
    }
    check_and_complete(options);
    return options;
}
