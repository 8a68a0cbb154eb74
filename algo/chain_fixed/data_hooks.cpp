/*
 * Collects pointers to named buffers in a fixed table and later copies what they point to into one
 * packet, emptying the table as it does so.
 */
#include "algo/chain_fixed/data_hooks.h"

#include <cstring>

namespace {

constexpr uint64_t kMarker = 0xDEF09ABC56781234;

struct Packet {
    uint8_t* start;
    int32_t bytes = 0;

    void add(const void* data, int32_t count)
    {
        if (count > 0) {
            std::memcpy(start + bytes, data, static_cast<size_t>(count));
            bytes += count;
        }
    }
    void add_word(int value)
    {
        const auto word = static_cast<uint16_t>(value);
        add(&word, sizeof(word));
    }
    // Dividing by 2 first drops an odd last byte: 5 samples of one byte give 4 bytes.
    void add_data(const AudioVoiceDataHook& hook) { add(hook.data, hook.length * hook.bytesPerSample / 2 * 2); }
};

int32_t copy_hooks(void* out, int frames)
{
    const auto named = static_cast<int>(g_pDataHook - g_dataHook);
    // Rewinding leaves the entries in place, so the loop below can still read them.
    g_pDataHook = g_dataHook;
    if (named == 0) {
        return 0;
    }
    const int per_frame = named / frames;
    Packet packet{static_cast<uint8_t*>(out)};
    packet.add(&kMarker, sizeof(kMarker));
    packet.add_word(per_frame);
    // With six buffers from two frames, per_frame is 3 and entry 0 is joined with entry 3.
    for (int i = 0; i < named - (frames - 1) * per_frame; ++i) {
        packet.add_word(frames * g_dataHook[i].length);
        packet.add_word(g_dataHook[i].bytesPerSample);
        for (int frame = 0; frame < frames; ++frame) {
            packet.add_data(g_dataHook[i + frame * per_frame]);
        }
    }
    return packet.bytes;
}

}  // namespace

extern "C" {

AudioVoiceDataHook g_dataHook[kVoiceDataHooks];
AudioVoiceDataHook* g_pDataHook = g_dataHook;

// The data isn't copied here, so it must stay valid until the packet is made.
void AudioVoiceAddDataHook(int16_t length, int16_t bytes_per_sample, const void* data)
{
    if (g_pDataHook < g_dataHook + kVoiceDataHooks) {
        *g_pDataHook++ = {length, bytes_per_sample, data};
    }
}

int32_t AudioVoiceCopyDataHook10ms(void* out)
{
    return copy_hooks(out, 1);
}

int32_t AudioVoiceCopyDataHook(void* out)
{
    return copy_hooks(out, 2);
}

}  // extern "C"
