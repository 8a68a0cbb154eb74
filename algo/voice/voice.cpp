// Passes the frames through until the chain stands.
#include "algo/voice/voice.h"

#include <cstring>

// Create puts this at the very start of the memory its caller hands over, so the state's address
// is the address of that memory, and nothing here allocates or frees it.
struct AudioVoiceState {
    uint32_t minScratchBytes;
    uint32_t ready;
};

namespace {

// 160 samples of two bytes make 320 bytes, which is 10 ms at 16 kHz.
constexpr size_t kFrameBytes = 160 * sizeof(int16_t);

// The code tells which argument was refused, tested in the order state, buffer, size. After a
// refusal the buffer is as it was.
uint32_t clear_record(const AudioVoiceState* state, void* out, uint32_t size, uint32_t record_bytes)
{
    if (state == nullptr) {
        return 1;
    }
    if (out == nullptr) {
        return 41;
    }
    // A larger buffer is accepted, but its bytes behind the record keep their contents.
    if (size < record_bytes) {
        return 42;
    }
    std::memset(out, 0, record_bytes);
    return 0;
}

}  // namespace

extern "C" {

uint32_t AudioVoiceCreate(AudioVoiceState** state, const AudioVoiceExtMem*, uint32_t memory_bytes,
                          uint32_t min_scratch_bytes, void* memory)
{
    if (state == nullptr) {
        return 1;
    }
    if (memory == nullptr) {
        return 2;
    }
    // Stands before the memset, so that a refused call leaves both the memory and the caller's
    // pointer alone.
    if (min_scratch_bytes < 14336) {
        return 15;
    }
    std::memset(memory, 0, memory_bytes);
    *state = static_cast<AudioVoiceState*>(memory);
    (*state)->minScratchBytes = min_scratch_bytes;
    return 0;
}

uint32_t AudioVoiceReset(const AudioVoiceSysConfig* config, AudioVoiceState* state)
{
    // Tested before the state, so two null pointers answer 24, not 1. An earlier SetParams stays
    // in force.
    if (config == nullptr) {
        return 24;
    }
    return state == nullptr ? 1 : 0;
}

uint32_t AudioVoiceSetParams(AudioVoiceState* state, const void* params, const AudioVoiceMemBlock* scratch,
                             uint32_t length)
{
    if (state == nullptr) {
        return 1;
    }
    if (params == nullptr) {
        return 5;
    }
    // Both ends are included: 512 and 1024 pass, 511 and 1025 don't.
    if (length < 512 || length > 1024) {
        return 22;
    }
    if (scratch == nullptr || scratch->memory == nullptr) {
        return 25;
    }
    // Measured against the minimum given to Create: after 14336 there, 14335 answers 15 here.
    if (scratch->size < state->minScratchBytes) {
        return 15;
    }
    state->ready = 1;
    return 0;
}

uint32_t AudioVoiceApplyUp(AudioVoiceIo* io, int16_t* out, AudioMaintainTrace*, AudioVoiceDynParams*,
                           AudioVoiceUpExport*)
{
    // The two frames must hold 160 samples each and must not overlap, as memcpy requires.
    std::memcpy(out, io->mic0, kFrameBytes);
    return 0;
}

uint32_t AudioVoiceApplyDown(AudioVoiceIo*, const int16_t* in, int16_t* out, AudioMaintainTrace*, AudioVoiceDynParams*)
{
    std::memcpy(out, in, kFrameBytes);
    return 0;
}

uint32_t AudioVoiceGetStatLog(const AudioVoiceState* state, void* out, uint32_t length)
{
    return clear_record(state, out, length, 16);
}

uint32_t AudioVoiceGetBsdEchoDet(const AudioVoiceState* state, void* out, uint32_t size)
{
    return clear_record(state, out, size, 32);
}

}  // extern "C"
