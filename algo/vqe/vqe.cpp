// Answers for the entry layer until its chains stand: every frame leaves as it came.
#include "algo/vqe/vqe.h"

#include <cstring>

extern "C" {

constinit const VqeVersion g_vqeVersion = {"talkwell 1.0", __DATE__ "  " __TIME__, 19};

int32_t AudioVqeVoiceUpGetUpSize(VqeMemSize* size)
{
    *size = {kVqeMinHandleBytes, 0, 0, static_cast<int32_t>(kVqeScratchBytes)};
    return 0;
}

int32_t AudioVqeVoiceDownGetDownSize(VqeMemSize* size) { return AudioVqeVoiceUpGetUpSize(size); }
int32_t AudioVqeVoiceGetSize(VqeMemSize* size) { return AudioVqeVoiceUpGetUpSize(size); }

int32_t AudioVqeVoiceGetVersion(const void** version)
{
    if (version == nullptr) {
        return -105;
    }
    *version = &g_vqeVersion;
    return 0;
}

int32_t AudioVqeVoiceGetSysConfig(const VqeVoiceParams*, VqeSysConfig* config, VqeAlgoContext* context)
{
    *config = {{2, 1, 1, 1, 1}, 10, context->algoRate, 0, 0x3210};
    return 0;
}

int32_t AudioVqeVoiceSetSysConfig(VqeVoiceParams*, uint32_t) { return 0; }

int32_t AudioVqeVoiceUpInitUp(void*, uint32_t, const VqeVoiceParams*, int16_t*, uint32_t, const VqeBinParams*,
                              VqeAlgoContext*)
{
    return 0;
}

int32_t AudioVqeVoiceDownInitDown(void*, uint32_t, const VqeVoiceParams*, int16_t*, uint32_t, const VqeBinParams*,
                                  VqeAlgoContext*)
{
    return 0;
}

int32_t AudioVqeVoiceInit(void*, uint32_t, const VqeVoiceParams*, int16_t*, uint32_t, const VqeBinParams*,
                          VqeAlgoContext*)
{
    return 0;
}

int32_t AudioVqeVoiceUpSetUpParam(void*, const VqeVoiceParams*, const VqeBinParams*, VqeAlgoContext*) { return 0; }
int32_t AudioVqeVoiceDownSetDownParam(void*, const VqeVoiceParams*, const VqeBinParams*, VqeAlgoContext*) { return 0; }
int32_t AudioVqeVoiceSetParam(void*, const VqeVoiceParams*, const VqeBinParams*, VqeAlgoContext*) { return 0; }

int32_t AudioVqeVoiceUpApply(void*, VqeIoChannels* io, int16_t*, uint32_t, VqeFrameStats*, VqeAlgoContext* context)
{
    std::memcpy(io->slots[kVqeOutputSlot], io->slots[1], context->algoRate / 100 * sizeof(int16_t));
    return 0;
}

int32_t AudioVqeVoiceDownApply(void*, VqeIoChannels* io, int16_t*, uint32_t, VqeFrameStats*, VqeAlgoContext* context)
{
    std::memcpy(io->slots[kVqeOutputSlot], io->slots[0], context->algoRate / 100 * sizeof(int16_t));
    return 0;
}

int32_t AudioVqeVoiceGetStatLog(VqeAlgoContext*, uint8_t* out, VqeFrameStats*, int32_t)
{
    std::memset(out, 0, 16);
    return 0;
}

int32_t AudioVqeVoiceGetBsdEchoDet(VqeAlgoContext*, int32_t* out, VqeFrameStats*, int32_t)
{
    std::memset(out, 0, 32);
    return 0;
}

int32_t AudioVqeVoiceUpGetParam(void*, VqeVoiceParams*) { return 0; }
int32_t AudioVqeVoiceDownGetParam(void*, VqeVoiceParams*) { return 0; }
int32_t AudioVqeVoiceGetParam(void*, VqeVoiceParams*) { return 0; }

}  // extern "C"
