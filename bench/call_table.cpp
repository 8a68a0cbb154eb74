// What a call costs on each device of the example phone, module by module, as a share
// of real time on one core.
//
// The modules of a set are switched on one after the other, and each is charged what it
// adds to every frame of the same call. A frame's time is its least in several runs: what
// else the machine does is not the frame's fault. Still, the slowest frame of a small module
// is mostly the scatter of the large ones before it; that of ALL is measured directly.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <span>
#include <stdexcept>

#include "algo/vqe/call_fixture.h"
#include "phone/sets.h"
#include "phone/test_scene.h"
#include "phone/weights.h"

namespace {

using example_phone::Device, example_phone::Scene;

constexpr int kRuns = 3;

struct Module {
    const char* name;
    uint16_t bits;
};

// In the order in which they need each other.
constexpr Module kFloatUplink[] = {{"pre-gain", kUpDpga},
                                   {"microphone management", kUpMicManagement},
                                   {"echo canceller", kUpEchoCanceller},
                                   {"neural echo suppressor", kUpNeuralResidualEcho},
                                   {"dereverberation", kUpDereverb},
                                   {"neural noise reducer", kUpNeuralNr},
                                   {"Wiener noise reducer", kUpWienerNr},
                                   {"multi-microphone reducer", kUpMultimicNr},
                                   {"comfort noise", kUpComfortNoise},
                                   {"music detector", kUpMusicDetection},
                                   {"equaliser", kUpEq},
                                   {"AGC", kUpAgc},
                                   {"DRC and limiter", kUpDrc | kUpLimiter}};
constexpr Module kFloatDownlink[] = {{"music detector", kDownMusicDetection},
                                     {"Wiener noise reducer", kDownWienerNr},
                                     {"equaliser", kDownEq},
                                     {"AGC", kDownAgc},
                                     {"DRC and limiter", kDownDrc | kDownLimiter}};
// With everything off the fixed-point chain only copies: its first module pays for the spectra.
constexpr Module kFixedUplink[] = {{"spectra and equaliser", kVoiceUpEq},
                                   {"pre-gain", kVoiceUpDpga},
                                   {"microphone management", kVoiceUpMc},
                                   {"echo canceller", kVoiceUpAec},
                                   {"reducer and comfort noise", kVoiceUpTmnr | kVoiceUpAnr | kVoiceUpFmp},
                                   {"AGC", kVoiceUpAgc},
                                   {"DRC and limiter", kVoiceUpDrc | kVoiceUpLimiter}};
constexpr Module kFixedDownlink[] = {{"spectra and equaliser", kVoiceDnEq | kVoiceDnDeesser | kVoiceDnDdrc},
                                     {"noise reducer", kVoiceDnAnr},
                                     {"AGC", kVoiceDnAgc},
                                     {"DRC and limiter", kVoiceDnDrc | kVoiceDnLimiter}};

// One direction of one device.
struct Path {
    const Device& device;
    const Scene& scene;
    bool up;

    bool fixed() const { return device.code == kDeviceHandset; }

    std::span<const Module> modules() const
    {
        using List = std::span<const Module>;
        return fixed() ? (up ? List(kFixedUplink) : List(kFixedDownlink))
                       : (up ? List(kFloatUplink) : List(kFloatDownlink));
    }

    // The device's set with those of its modules that are in `wanted`; `bits` gets them.
    Blob set_with(uint16_t wanted, uint16_t& bits) const
    {
        Blob blob;
        if (fixed()) {
            AudioVoiceParams set = example_phone::handset(scene.rate);
            bits = (up ? set.enables.up : set.enables.down) &= wanted;
            blob.params = example_phone::as_params(set);
        } else {
            blob.fields = (device.code == kDeviceHeadset     ? example_phone::headset
                           : device.code == kDeviceHandsfree ? example_phone::loudspeaker
                                                             : example_phone::car_kit)(scene.rate);
            bits = (up ? blob.fields.uplinkEnable : blob.fields.downlinkEnable[0]) &= wanted;
        }
        return blob;
    }
};

void require(int32_t result)
{
    if (result != 0) {
        throw std::runtime_error("the library answered " + std::to_string(result));
    }
}

// Each frame's time, in percent of its duration.
std::vector<double> frame_shares(const Path& path, const Blob& blob)
{
    static std::vector<float> music = example_phone::music_detection_weights(),
                              noise = example_phone::neutral_noise_reduction_weights(),
                              echo = example_phone::neutral_residual_echo_weights();
    Direction direction = path.up ? Direction::uplink() : Direction::downlink();
    direction.bin = {music.data(), nullptr, noise.data(), echo.data()};
    direction.context.fixedPath = path.fixed() ? 1 : 0;
    direction.context.algoRate = static_cast<uint32_t>(path.scene.rate);
    VqeSysConfig config{};
    require(AudioVqeVoiceGetSysConfig(&blob.params, &config, &direction.context));
    const size_t length = config.msPerFrame * config.rate / 1000;

    // The far end, or the references and then the microphones.
    std::vector<std::vector<int16_t>> inputs(path.up ? config.channels[2] : 1, signals::to_int16(path.scene.far_end));
    for (int mic = 0; path.up && mic < config.channels[0]; ++mic) {
        inputs.push_back(signals::to_int16(path.scene.microphones[mic % 2]));
    }
    for (int slot = 0; slot <= kVqeOutputSlot + 1; ++slot) {
        direction.frame(slot, length);
    }

    std::vector<double> shares(inputs[0].size() / length, 1e9);
    for (int run = 0; run < kRuns; ++run) {
        require(path.up ? direction.init_up(blob) : direction.init_down(blob));
        for (size_t frame = 0; frame < shares.size(); ++frame) {
            for (size_t slot = 0; slot < inputs.size(); ++slot) {
                std::copy_n(&inputs[slot][frame * length], length, direction.io.slots[slot]);
            }
            const auto start = std::chrono::steady_clock::now();
            require(path.up ? direction.apply_up() : direction.apply_down());
            const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
            shares[frame] = std::min(shares[frame], 100 * time.count() / config.msPerFrame);
        }
    }
    return shares;
}

// The median and the slowest frame of `shares`, less those of `before`.
void print_cell(std::vector<double> shares, const std::vector<double>& before)
{
    for (size_t frame = 0; frame < before.size(); ++frame) {
        shares[frame] = std::max(shares[frame] - before[frame], 0.0);
    }
    std::sort(shares.begin(), shares.end());
    std::printf("  %7.3f %7.3f", shares[shares.size() / 2], shares.back());
}

void print_direction(const Device& device, const Scene (&scenes)[2], bool up)
{
    const Path paths[] = {{device, scenes[0], up}, {device, scenes[1], up}};
    std::vector<double> so_far[2];
    uint16_t wanted = 0;
    const auto print_row = [&](const Module& module) {
        wanted |= module.bits;
        uint16_t bits[2] = {};
        const Blob blobs[] = {paths[0].set_with(wanted, bits[0]), paths[1].set_with(wanted, bits[1])};
        if (module.bits != 0 && ((bits[0] | bits[1]) & module.bits) == 0) {
            return;
        }
        std::printf("%-12s %-9s %-26s", device.name, up ? "uplink" : "downlink", module.name);
        for (int rate = 0; rate < 2; ++rate) {
            if (module.bits != 0 && (bits[rate] & module.bits) == 0) {
                std::printf("  %7s %7s", "-", "-");
                continue;
            }
            const std::vector<double> shares = frame_shares(paths[rate], blobs[rate]);
            print_cell(shares, so_far[rate]);
            so_far[rate] = shares;
        }
        std::puts("");
    };
    print_row({"frames, every module off", 0});
    for (const Module& module : paths[0].modules()) {
        print_row(module);
    }
    std::printf("%-12s %-9s %-26s", device.name, up ? "uplink" : "downlink", "ALL");
    print_cell(so_far[0], {});
    print_cell(so_far[1], {});
    std::puts("");
}

}  // namespace

int main()
{
    std::printf("%-49s  %15s  %15s\n", "% of real time on one core", "16 kHz", "48 kHz");
    std::printf("%-49s  %7s %7s  %7s %7s\n", "", "median", "slowest", "median", "slowest");
    for (const Device& device : example_phone::kDevices) {
        const Scene scenes[] = {{device, 16000}, {device, 48000}};
        print_direction(device, scenes, true);
        print_direction(device, scenes, false);
    }
}
