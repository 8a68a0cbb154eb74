/*
 * Stands in for the fixed-point voice chain behind its C interface. Create, reset, set, up and
 * down report what they were given to answer(), whose result becomes their return code. The two
 * apply calls also copy an input frame to the output, so samples can be followed through the layer
 * above. The memory calls overwrite as many bytes as the caller states.
 */
#include <algorithm>
#include <cstring>

#include "algo/chain_fixed/voice.h"
#include "algo/vqe/fake_modules/fake_modules.h"

extern "C" {

uint32_t AudioVoiceCreate(AudioVoiceState** state, const AudioVoiceExtMem* external, uint32_t memory_bytes,
                          uint32_t min_scratch_bytes, void* memory)
{
    // The fill isn't zero, so a caller that expects cleared memory after this call will notice.
    std::memset(memory, 0x77, memory_bytes);
    std::memset(external->blocks[0].memory, 0x77, external->blocks[0].size);
    *state = static_cast<AudioVoiceState*>(memory);
    return static_cast<uint32_t>(answer("create", min_scratch_bytes));
}
uint32_t AudioVoiceReset(const AudioVoiceSysConfig* config, AudioVoiceState*)
{
    return static_cast<uint32_t>(answer("reset", "device ", config->deviceMode, ", rates ", config->rateIndex, " ",
                                        config->inRateIndex, ", ", config->bitWidth, " bits"));
}
uint32_t AudioVoiceSetParams(AudioVoiceState*, const void*, const AudioVoiceMemBlock* scratch, uint32_t length)
{
    // Whatever a caller keeps inside the stated scratch size is gone after the call.
    std::memset(scratch->memory, 0, scratch->size);
    return static_cast<uint32_t>(answer("set", length));
}
uint32_t AudioVoiceApplyUp(AudioVoiceIo* io, int16_t* out, AudioMaintainTrace* trace, AudioVoiceDynParams* dynamic,
                           AudioVoiceUpExport* exported)
{
    std::memset(io->scratch->memory, 0, io->scratch->size);
    std::memset(exported, 0, sizeof(*exported));
    // fixed_path_apply_up() splits this value: 0x21 gives a blocked mask of 1 and a disabled mask
    // of 2.
    trace->mcBlockedBits = fake.mic_status;
    trace->mcInfoBits = 1;  // the microphones are watched
    // The first microphone comes out unchanged as 160 samples, one 10 ms frame at 16 kHz.
    std::copy_n(io->mic0, 160, out);
    return static_cast<uint32_t>(answer("up", hear(io->mic0, 160, 16000), " ", hear(io->mics, 160, 16000), " against ",
                                        hear(io->ref, 160, 16000), ", ", int{dynamic->reverbLevel}));
}
uint32_t AudioVoiceApplyDown(AudioVoiceIo* io, const int16_t* in, int16_t* out, AudioMaintainTrace*,
                             AudioVoiceDynParams* dynamic)
{
    std::memset(io->scratch->memory, 0, io->scratch->size);
    std::copy_n(in, 160, out);
    return static_cast<uint32_t>(answer("down", hear(in, 160, 16000), ", ", int{dynamic->compensationOn}, " in scene ",
                                        int{dynamic->soundField}));
}
uint32_t AudioVoiceGetStatLog(const AudioVoiceState*, void*, uint32_t)
{
    return 0;
}
uint32_t AudioVoiceGetBsdEchoDet(const AudioVoiceState*, void*, uint32_t)
{
    return 0;
}

}  // extern "C"
