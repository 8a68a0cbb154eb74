// Parameter sets with broken headers, and a host that goes on changing devices and
// handing over buffers. Whatever a set says, no buffer is overrun, and a call that falls silent
// is silent.
//
// Byte 0 chooses the host's rate. Every four bytes after it change a word of one
// set's header, route to a device and play a buffer each way.
//
// Slow: a run takes one input in 100.
#include <dlfcn.h>

#include "framework/settings/nv_store.h"
#include "fuzz/call_fuzz.h"
#include "phone/test_phone_call.h"

namespace {

constexpr size_t kMostSteps = 4;
constexpr size_t kHeaderWords = offsetof(ParamBlob, carNlp) / sizeof(uint16_t);
constexpr uint32_t kHostRates[] = {16000, 48000, 8000, 32000};
constexpr uint32_t kDevices[] = {kDeviceHandset, kDeviceHeadset, kDeviceHandsfree, kDeviceBluetoothScoCar};
constexpr uint32_t kSets[] = {2, 4, 7, 20, 22, 25};
// Values that mean something as a rate, a length or a pair of counts.
constexpr uint16_t kTelling[] = {0,     1,     2,   8,    10,   16,    20,    40,    0x101, 0x202,
                                 0x404, 0x606, 512, 1024, 8000, 16000, 32000, 44100, 48000, 0xFFFF};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size < 5) {
        return 0;
    }
    // The fuzzer keeps its counters in every library that it has seen: none may leave.
    [[maybe_unused]] static void* const parser = phone_dlopen("libaudio_xml_parser.so", RTLD_NOW);
    example_phone::Call call;
    phone::set_log_hook(nullptr);
    const uint32_t rate = kHostRates[data[0] % std::size(kHostRates)];
    if (!call.dial(kDeviceHandsfree, rate)) {
        std::abort();
    }
    const signals::Signal sound = signals::noise(static_cast<int>(rate), 0.02, 1, -6);
    const auto play = [&](const signals::Signal& heard, auto judge) {
        try {
            judge(call.receive(heard), "downlink");
            judge(call.send({heard, heard}, {heard}), "uplink");
        } catch (const std::runtime_error&) {  // a refused buffer is fine
        }
    };
    for (size_t step = 0; step < std::min((size - 1) / 4, kMostSteps); ++step) {
        const uint8_t* const choice = data + 1 + 4 * step;
        auto* const set = const_cast<uint16_t*>(get_voip_nv_parameters(kSets[choice[0] % std::size(kSets)], nullptr));
        set[choice[1] % kHeaderWords] = kTelling[choice[2] % std::size(kTelling)];
        // To the device of the set and on to another, which inherits what it left.
        for (const int device : {choice[3] % 4, choice[3] / 4 % 4}) {
            static_cast<void>(call.route_to(kDevices[device]));
            play(sound, [](auto...) {});
        }
    }
    if (falls_silent(data, size)) {
        play(signals::silence(static_cast<int>(rate), kSilenceSeconds), expect_near_silence);
    }
    return 0;
}
