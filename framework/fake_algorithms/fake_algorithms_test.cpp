#include "framework/fake_algorithms/fake_algorithms.h"

#include <algorithm>
#include <cstring>

FakeAlgorithms fake;

namespace {

constexpr VqeVersion kVersion = {"fake", "now", 1};

VqeSysConfig layout_of(const VqeVoiceParams& params, const VqeAlgoContext& context)
{
    uint16_t values[7];
    std::memcpy(values, params.bytes, sizeof values);
    if (values[0] == 0) {
        return {{2, 1, 1, 1, 1}, 10, context.algoRate, 0, 0x3210};
    }
    return {{values[0], values[1], values[2], values[3], values[4]}, values[5], values[6] * 1000u, 0, 0x3210};
}

int32_t init(const VqeVoiceParams* params, const VqeAlgoContext* context)
{
    ++fake.inits;
    fake.layout = layout_of(*params, *context);
    return fake.init_result;
}

int32_t apply(VqeIoChannels* io, int first_input, int outputs, VqeFrameStats* stats)
{
    ++fake.applies;
    if (fake.apply_result != 0) {
        return fake.apply_result;
    }
    const size_t samples = fake.layout.rate / 1000 * fake.layout.msPerFrame;
    for (int i = 0; i < outputs; ++i) {
        std::copy_n(io->slots[first_input], samples, io->slots[kVqeOutputSlot + i]);
    }
    if (fake.on_apply) {
        fake.on_apply(*stats);
    }
    return 0;
}

}  // namespace

extern "C" {

int32_t AudioVqeVoiceUpGetUpSize(VqeMemSize* size)
{
    *size = fake.size;
    return fake.size_result;
}

int32_t AudioVqeVoiceDownGetDownSize(VqeMemSize* size)
{
    return AudioVqeVoiceUpGetUpSize(size);
}

int32_t AudioVqeVoiceGetVersion(const void** version)
{
    *version = &kVersion;
    return 0;
}

int32_t AudioVqeVoiceGetSysConfig(const VqeVoiceParams* params, VqeSysConfig* config, VqeAlgoContext* context)
{
    *config = layout_of(*params, *context);
    return 0;
}

int32_t AudioVqeVoiceSetSysConfig(VqeVoiceParams*, uint32_t)
{
    ++fake.music_modes;
    return 0;
}

int32_t AudioVqeVoiceUpInitUp(void*, uint32_t, const VqeVoiceParams* params, int16_t*, uint32_t, const VqeBinParams*,
                              VqeAlgoContext* context)
{
    return init(params, context);
}

int32_t AudioVqeVoiceDownInitDown(void*, uint32_t, const VqeVoiceParams* params, int16_t*, uint32_t,
                                  const VqeBinParams*, VqeAlgoContext* context)
{
    return init(params, context);
}

int32_t AudioVqeVoiceUpSetUpParam(void*, const VqeVoiceParams*, const VqeBinParams*, VqeAlgoContext*)
{
    ++fake.params;
    return fake.param_result;
}

int32_t AudioVqeVoiceDownSetDownParam(void*, const VqeVoiceParams*, const VqeBinParams*, VqeAlgoContext*)
{
    ++fake.params;
    return fake.param_result;
}

int32_t AudioVqeVoiceUpApply(void*, VqeIoChannels* io, int16_t*, uint32_t, VqeFrameStats* stats, VqeAlgoContext*)
{
    return apply(io, fake.layout.channels[2], fake.layout.channels[1], stats);
}

int32_t AudioVqeVoiceDownApply(void*, VqeIoChannels* io, int16_t*, uint32_t, VqeFrameStats* stats, VqeAlgoContext*)
{
    return apply(io, 0, fake.layout.channels[4], stats);
}

int32_t AudioVqeVoiceGetStatLog(VqeAlgoContext*, uint8_t* out, VqeFrameStats*, int32_t length)
{
    std::memset(out, 0, static_cast<size_t>(length));
    return 0;
}

int32_t AudioVqeVoiceGetBsdEchoDet(VqeAlgoContext*, int32_t* out, VqeFrameStats*, int32_t length)
{
    std::memset(out, 0, static_cast<size_t>(length));
    return 0;
}

}  // extern "C"
