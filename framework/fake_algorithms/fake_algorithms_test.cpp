/*
 * Fakes the C interface of the voice algorithms, so that tests can drive the framework around
 * them. The entry points share the global fake, which counts calls and can dictate results; a
 * parameter set may carry answers of its own, which count where the global holds 0. Init writes an
 * Instance into the caller's memory, SetParam adds the frame answer to it and Apply reads both, so
 * Init has to come first. A frame that succeeds copies one input to the outputs, which makes the
 * sound easy to compare.
 */
#include "framework/fake_algorithms/fake_algorithms.h"

#include <algorithm>
#include <cstring>

FakeAlgorithms fake;

namespace {

constexpr VqeVersion kVersion = {"fake", "now", 1};
constexpr uint8_t kMainMic = 2;

// A first value of 0 means that the set states no layout: it gets two microphones, 10 ms and the
// context's rate. Otherwise the values 6, 1, 2, 1, 1, 16, 48 become frames of 16 ms at 48 * 1000 =
// 48000 Hz.
VqeSysConfig layout_of(const VqeVoiceParams& params, const VqeAlgoContext& context)
{
    uint16_t values[7];
    std::memcpy(values, params.bytes, sizeof values);
    if (values[0] == 0) {
        return {{2, 1, 1, 1, 1}, 10, context.algoRate, kMainMic, 0x3210};
    }
    return {{values[0], values[1], values[2], values[3], values[4]}, values[5], values[6] * 1000u, kMainMic, 0x3210};
}

int32_t answer_of(const VqeVoiceParams& params, SetAnswer which)
{
    int16_t answer = 0;
    // Signed, so that a set can answer -46. Answer number n begins at byte 2 * n.
    std::memcpy(&answer, params.bytes + sizeof answer * which, sizeof answer);
    return answer;
}

// What each handle's memory keeps.
struct Instance {
    VqeSysConfig layout;   // that it was initialised for
    int32_t frame_answer;  // of the set in force
};

int32_t init(void* memory, const VqeVoiceParams* params, const VqeAlgoContext* context)
{
    ++fake.inits;
    // Stored before the result is chosen: even a refused Init replaces the layout and clears the
    // last set's frame answer.
    fake.layout = layout_of(*params, *context);
    *static_cast<Instance*>(memory) = {fake.layout, 0};
    return fake.init_result != 0 ? fake.init_result : answer_of(*params, kInitAnswer);
}

int32_t set_params(void* memory, const VqeVoiceParams* params)
{
    ++fake.params;
    static_cast<Instance*>(memory)->frame_answer = answer_of(*params, kFrameAnswer);
    return fake.param_result != 0 ? fake.param_result : answer_of(*params, kParamAnswer);
}

int32_t apply(const void* memory, VqeIoChannels* io, bool is_uplink, VqeFrameStats* stats)
{
    ++fake.applies;
    const auto& [layout, frame_answer] = *static_cast<const Instance*>(memory);
    // A refused frame returns before on_apply and leaves the output slots untouched.
    if (fake.apply_result != 0 || frame_answer != 0) {
        return fake.apply_result != 0 ? fake.apply_result : frame_answer;
    }
    // 16000 / 1000 * 16 gives 256 samples in each slot.
    const size_t samples = layout.rate / 1000 * layout.msPerFrame;
    // The uplink's references fill the first slots, so with two of them the first microphone is in
    // slot 2.
    const int first_input = is_uplink ? layout.channels[2] : 0;
    for (int i = 0; i < layout.channels[is_uplink ? 1 : 4]; ++i) {
        std::copy_n(io->slots[first_input], samples, io->slots[kVqeOutputSlot + i]);
    }
    // Called after the copy with stats that can be changed, so that a test can plant verdicts for
    // the framework to read.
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

int32_t AudioVqeVoiceUpInitUp(void* memory, uint32_t, const VqeVoiceParams* params, int16_t*, uint32_t,
                              const VqeBinParams*, VqeAlgoContext* context)
{
    return init(memory, params, context);
}

int32_t AudioVqeVoiceDownInitDown(void* memory, uint32_t, const VqeVoiceParams* params, int16_t*, uint32_t,
                                  const VqeBinParams*, VqeAlgoContext* context)
{
    return init(memory, params, context);
}

int32_t AudioVqeVoiceUpSetUpParam(void* memory, const VqeVoiceParams* params, const VqeBinParams*, VqeAlgoContext*)
{
    return set_params(memory, params);
}

int32_t AudioVqeVoiceDownSetDownParam(void* memory, const VqeVoiceParams* params, const VqeBinParams*, VqeAlgoContext*)
{
    return set_params(memory, params);
}

int32_t AudioVqeVoiceUpApply(void* memory, VqeIoChannels* io, int16_t*, uint32_t, VqeFrameStats* stats, VqeAlgoContext*)
{
    return apply(memory, io, true, stats);
}

int32_t AudioVqeVoiceDownApply(void* memory, VqeIoChannels* io, int16_t*, uint32_t, VqeFrameStats* stats,
                               VqeAlgoContext*)
{
    return apply(memory, io, false, stats);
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
