// Passes the frames through until the chain stands.
#include "algo/voice/voice.h"

#include <cstring>

struct AudioVoiceState {
    uint32_t ready;
};

namespace {

constexpr size_t kFrameBytes = 160 * sizeof(int16_t);

}  // namespace

extern "C" {

uint32_t AudioVoiceCreate(AudioVoiceState** state, const AudioVoiceExtMem*, uint32_t memory_bytes, uint32_t,
                          void* memory)
{
    if (state == nullptr) {
        return 1;
    }
    if (memory == nullptr) {
        return 2;
    }
    std::memset(memory, 0, memory_bytes);
    *state = static_cast<AudioVoiceState*>(memory);
    return 0;
}

uint32_t AudioVoiceReset(const AudioVoiceSysConfig* config, AudioVoiceState* state)
{
    if (config == nullptr) {
        return 24;
    }
    return state == nullptr ? 1 : 0;
}

uint32_t AudioVoiceSetParams(AudioVoiceState* state, const void*, const AudioVoiceMemBlock*, uint32_t)
{
    if (state == nullptr) {
        return 1;
    }
    state->ready = 1;
    return 0;
}

uint32_t AudioVoiceApplyUp(AudioVoiceIo* io, int16_t* out, AudioMaintainTrace*, AudioVoiceDynParams*,
                           AudioVoiceUpExport*)
{
    std::memcpy(out, io->mic0, kFrameBytes);
    return 0;
}

uint32_t AudioVoiceApplyDown(AudioVoiceIo*, const int16_t* in, int16_t* out, AudioMaintainTrace*, AudioVoiceDynParams*)
{
    std::memcpy(out, in, kFrameBytes);
    return 0;
}

uint32_t AudioVoiceGetStatLog(const AudioVoiceState* state, uint8_t* out, uint32_t length)
{
    if (state == nullptr) {
        return 1;
    }
    std::memset(out, 0, length);
    return 0;
}

uint32_t AudioVoiceGetBsdEchoDet(const AudioVoiceState* state, void* out, uint32_t size)
{
    if (state == nullptr) {
        return 1;
    }
    std::memset(out, 0, size);
    return 0;
}

}  // extern "C"
