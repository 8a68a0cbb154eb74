// The codes by which each stage names the argument that it can't take.
#include <gtest/gtest.h>

#include <vector>

#include "algo/vqe/level/agc.h"
#include "algo/vqe/level/comfort_noise.h"
#include "algo/vqe/level/dpga.h"
#include "algo/vqe/level/drc.h"
#include "algo/vqe/level/eq.h"
#include "algo/vqe/level/limiter.h"

namespace {

// Holds what a call gave back beside the code it has to give. The calls run while the braced list
// is built, from left to right, so one entry can rely on what an earlier one wrote.
struct Answer {
    int32_t given;
    int32_t expected;
};

// Compares the answers only once every call in the list has run. A mismatch doesn't stop the loop,
// so a single run shows all wrong codes of a list.
void expect(const std::vector<Answer>& answers)
{
    for (const Answer& answer : answers) {
        // The loop variable refers into the vector, so the pointer difference is the zero-based
        // place of the entry in its list. A copy instead of a reference would make that number
        // meaningless.
        EXPECT_EQ(answer.given, answer.expected) << "answer " << &answer - answers.data();
    }
}

// Room for any state or frame.
struct Memory {
    // The compiler deduces T from the pointer being initialised, so one Memory can stand in as a
    // state, parameters, a frame or scratch without a cast at the place of use.
    template <typename T>
    operator T*()
    {
        return reinterpret_cast<T*>(words.data());
    }
    // 4096 words of 8 bytes give 32768 zeroed bytes, which covers the largest size expected below,
    // 29344. The 64-bit elements also keep the start aligned to 8, so none of these pointers is
    // refused for its alignment.
    std::vector<uint64_t> words = std::vector<uint64_t>(4096);
};

// A place where nothing may begin that is read in steps of `step` bytes.
template <typename T>
T* odd(int step = 8)
{
    // The offset is half a step: step 8 gives byte 4 and step 4 gives byte 2 of a buffer aligned
    // to 8. The address is therefore never a multiple of the step, whatever T is. Only 16 bytes
    // stand behind it, so a callee has to refuse the pointer before it uses it as a whole state.
    alignas(8) static uint8_t bytes[16];
    return reinterpret_cast<T*>(bytes + step / 2);
}

// Sizes are 32-bit, so their pointer has to miss a multiple of 4, not of 8. The default step would
// give byte 4, which is a fine place for a uint32_t.
uint32_t* odd_size()
{
    return odd<uint32_t>(4);
}

// Spoils one argument per call and keeps the others usable, so that the code can only mean that
// argument. The Init that succeeds has to stay ahead of the calls that use the state, because they
// expect their refusals from a state that is otherwise in order.
TEST(Arguments, OfTheAgc)
{
    Memory memory, other;
    VqeAgcState* const state = memory;
    VqeAgcParams* const params = other;
    VqeFreqData* const data = other;
    float* const scratch = other;
    uint32_t size = 0;
    // The size is read in the entry after the call that writes it, which works only because a
    // braced list is evaluated in order. For two channels it is 2 * 14256 + 80 = 28592 bytes.
    expect({{AudioVqeAgcGetSize(0, &size), kVqeAgcSizeBadChannels},
            {AudioVqeAgcGetSize(9, &size), kVqeAgcSizeBadChannels},
            {AudioVqeAgcGetSize(2, nullptr), kVqeAgcNullSize},
            {AudioVqeAgcGetSize(2, odd_size()), kVqeAgcMisalignedSize},
            {AudioVqeAgcGetSize(2, &size), 0},
            {static_cast<int32_t>(size), 2 * 14256 + 80},
            {AudioVqeAgcInit(nullptr, 16000, 160, 1), kVqeAgcInitNullState},
            {AudioVqeAgcInit(odd<VqeAgcState>(), 16000, 160, 1), kVqeAgcInitMisalignedState},
            {AudioVqeAgcInit(state, 8000, 160, 1), kVqeAgcBadRate},
            {AudioVqeAgcInit(state, 16000, 160, 0), kVqeAgcInitBadChannels},
            {AudioVqeAgcInit(state, 16000, 160, 1), 0},
            {AudioVqeAgcSetParams(nullptr, params, 0), kVqeAgcSetNullState},
            {AudioVqeAgcSetParams(odd<VqeAgcState>(), params, 0), kVqeAgcSetMisalignedState},
            {AudioVqeAgcSetParams(state, nullptr, 0), kVqeAgcNullParams},
            {AudioVqeAgcSetParams(state, odd<VqeAgcParams>(), 0), kVqeAgcMisalignedParams},
            {AudioVqeVoiceAgcApply(nullptr, data, 512, scratch), kVqeAgcApplyNullState},
            {AudioVqeVoiceAgcApply(odd<VqeAgcState>(), data, 512, scratch), kVqeAgcApplyMisalignedState},
            {AudioVqeVoiceAgcApply(state, nullptr, 512, scratch), kVqeAgcNullData},
            {AudioVqeVoiceAgcApply(state, odd<VqeFreqData>(), 512, scratch), kVqeAgcMisalignedData},
            {AudioVqeVoiceAgcApply(state, data, 256, scratch), kVqeAgcBadFftLength},
            {AudioVqeVoiceAgcApply(state, data, 512, nullptr), kVqeAgcNullScratch},
            {AudioVqeVoiceAgcApply(state, data, 512, odd<float>()), kVqeAgcMisalignedScratch}});
    // From here on the state itself is damaged, from the inside outwards, and nothing is repaired.
    // The guard comes first because it is reached through the channel pointer that the next steps
    // overwrite.
    state->channels[0]->guard4 = 0;
    expect({{AudioVqeVoiceAgcApply(state, data, 512, scratch), kVqeAgcGuardBroken}});
    state->channels[0] = odd<VqeAgcChannel>();
    expect({{AudioVqeVoiceAgcApply(state, data, 512, scratch), kVqeAgcApplyMisalignedChannel}});
    state->channels[0] = nullptr;
    expect({{AudioVqeVoiceAgcApply(state, data, 512, scratch), kVqeAgcApplyNullChannel}});
    // The channel pointer is still null here, yet the code for the count is expected. This pins
    // down that the count is judged before any channel is looked at.
    state->channelCount = 0;
    expect({{AudioVqeVoiceAgcApply(state, data, 512, scratch), kVqeAgcApplyBadChannels}});
}

// Follows the same plan as the test of the AGC, but SetParams is also expected to look at the
// channels, so each later damage is tried on both calls.
TEST(Arguments, OfTheDrc)
{
    Memory memory, other;
    VqeDrcState* const state = memory;
    VqeDrcParams* const params = other;
    int32_t* const scratch = other;
    // The frame is misaligned from the start. The Apply calls that expect a code for the state,
    // the frame list or the scratch thus also show that those are judged before the frame, which
    // is named only when all else is in order.
    int32_t* frames[] = {odd<int32_t>()};
    uint32_t size = 0;
    expect({{AudioVqeDrcGetSize(0, &size), kVqeDrcSizeBadChannels},
            {AudioVqeDrcGetSize(2, nullptr), kVqeDrcNullSize},
            {AudioVqeDrcGetSize(2, odd_size()), kVqeDrcMisalignedSize},
            {AudioVqeDrcGetSize(2, &size), 0},
            {static_cast<int32_t>(size), 2 * 96 + 80},
            {AudioVqeDrcInit(nullptr, 16000, 1, 160), kVqeDrcInitNullState},
            {AudioVqeDrcInit(odd<VqeDrcState>(), 16000, 1, 160), kVqeDrcInitMisalignedState},
            {AudioVqeDrcInit(state, 8000, 1, 160), kVqeDrcBadRate},
            {AudioVqeDrcInit(state, 16000, 9, 160), kVqeDrcInitBadChannels},
            {AudioVqeDrcInit(state, 16000, 1, 160), 0},
            {AudioVqeDrcSetParams(nullptr, params), kVqeDrcSetNullState},
            {AudioVqeDrcSetParams(odd<VqeDrcState>(), params), kVqeDrcSetMisalignedState},
            {AudioVqeDrcSetParams(state, nullptr), kVqeDrcNullParams},
            {AudioVqeDrcSetParams(state, odd<VqeDrcParams>()), kVqeDrcMisalignedParams},
            {AudioVqeVoiceDrcApply(nullptr, frames, scratch), kVqeDrcApplyNullState},
            {AudioVqeVoiceDrcApply(odd<VqeDrcState>(), frames, scratch), kVqeDrcApplyMisalignedState},
            {AudioVqeVoiceDrcApply(state, nullptr, scratch), kVqeDrcNullFrames},
            {AudioVqeVoiceDrcApply(state, frames, nullptr), kVqeDrcNullScratch},
            {AudioVqeVoiceDrcApply(state, frames, odd<int32_t>()), kVqeDrcMisalignedScratch},
            {AudioVqeVoiceDrcApply(state, frames, scratch), kVqeDrcMisalignedFrame}});
    // The bad frame stays in place, so the expected channel code shows that Apply judges the
    // channels ahead of the frames.
    state->channels[0] = odd<VqeDrcChannel>();
    expect({{AudioVqeDrcSetParams(state, params), kVqeDrcSetMisalignedChannel},
            {AudioVqeVoiceDrcApply(state, frames, scratch), kVqeDrcApplyMisalignedChannel}});
    state->channels[0] = nullptr;
    expect({{AudioVqeDrcSetParams(state, params), kVqeDrcSetNullChannel},
            {AudioVqeVoiceDrcApply(state, frames, scratch), kVqeDrcApplyNullChannel}});
    // Nine is also a count that Init refuses. Channel 0 is still null, so both calls have to judge
    // the count before they follow the pointers.
    state->channelCount = 9;
    expect({{AudioVqeDrcSetParams(state, params), kVqeDrcSetBadChannels},
            {AudioVqeVoiceDrcApply(state, frames, scratch), kVqeDrcApplyBadChannels}});
}

// Input and output start out misaligned together and are then mended one by one. This fixes the
// order in which Apply names them: first the input, then the output.
TEST(Arguments, OfTheLimiter)
{
    Memory memory, other;
    VqeLimiterState* const state = memory;
    VqeLimiterParams* const params = other;
    int32_t* const scratch = other;
    int32_t* in[] = {odd<int32_t>()};
    int16_t* out[] = {odd<int16_t>()};
    uint32_t size = 0;
    expect({{AudioVqeLimiterGetSize(0, &size), kVqeLimiterSizeBadChannels},
            {AudioVqeLimiterGetSize(2, nullptr), kVqeLimiterNullSize},
            {AudioVqeLimiterGetSize(2, odd_size()), kVqeLimiterMisalignedSize},
            {AudioVqeLimiterGetSize(2, &size), 0},
            {static_cast<int32_t>(size), 2 * 72 + 80},
            {AudioVqeLimiterInit(nullptr, 16000, 1, 160), kVqeLimiterInitNullState},
            {AudioVqeLimiterInit(odd<VqeLimiterState>(), 16000, 1, 160), kVqeLimiterInitMisalignedState},
            {AudioVqeLimiterInit(state, 8000, 1, 160), kVqeLimiterBadRate},
            {AudioVqeLimiterInit(state, 16000, 0, 160), kVqeLimiterInitBadChannels},
            {AudioVqeLimiterInit(state, 16000, 1, 160), 0},
            {AudioVqeLimiterSetParams(nullptr, params), kVqeLimiterSetNullState},
            {AudioVqeLimiterSetParams(odd<VqeLimiterState>(), params), kVqeLimiterSetMisalignedState},
            {AudioVqeLimiterSetParams(state, nullptr), kVqeLimiterNullParams},
            {AudioVqeLimiterSetParams(state, odd<VqeLimiterParams>()), kVqeLimiterMisalignedParams},
            {AudioVqeVoiceLimiterApply(nullptr, in, out, scratch), kVqeLimiterApplyNullState},
            {AudioVqeVoiceLimiterApply(odd<VqeLimiterState>(), in, out, scratch), kVqeLimiterApplyMisalignedState},
            {AudioVqeVoiceLimiterApply(state, nullptr, out, scratch), kVqeLimiterNullInputs},
            {AudioVqeVoiceLimiterApply(state, in, nullptr, scratch), kVqeLimiterNullOutputs},
            {AudioVqeVoiceLimiterApply(state, in, out, nullptr), kVqeLimiterNullScratch},
            {AudioVqeVoiceLimiterApply(state, in, out, odd<int32_t>()), kVqeLimiterMisalignedScratch},
            {AudioVqeVoiceLimiterApply(state, in, out, scratch), kVqeLimiterMisalignedInput}});
    // With the input mended, the same call has to get as far as the output. Setting both right at
    // once would leave the output's code untested.
    in[0] = other;
    expect({{AudioVqeVoiceLimiterApply(state, in, out, scratch), kVqeLimiterMisalignedOutput}});
    // Both frames are in order before the channels are damaged, so the codes expected below can
    // come only from the state.
    out[0] = other;
    state->channels[0] = odd<VqeLimiterChannel>();
    expect({{AudioVqeLimiterSetParams(state, params), kVqeLimiterSetMisalignedChannel},
            {AudioVqeVoiceLimiterApply(state, in, out, scratch), kVqeLimiterApplyMisalignedChannel}});
    state->channels[0] = nullptr;
    expect({{AudioVqeLimiterSetParams(state, params), kVqeLimiterSetNullChannel},
            {AudioVqeVoiceLimiterApply(state, in, out, scratch), kVqeLimiterApplyNullChannel}});
    // The null channel from the step before remains, so the count has to win over it in SetParams
    // and in Apply.
    state->channelCount = 9;
    expect({{AudioVqeLimiterSetParams(state, params), kVqeLimiterSetBadChannels},
            {AudioVqeVoiceLimiterApply(state, in, out, scratch), kVqeLimiterApplyBadChannels}});
}

// The size here doesn't depend on a channel count: GetSize takes only the pointer and has to give
// 29344 bytes, which still fits into Memory.
TEST(Arguments, OfTheEq)
{
    Memory memory, other;
    VqeEqState* const state = memory;
    VqeEqParams* const params = other;
    VqeFreqData* const data = other;
    float* const scratch = other;
    uint32_t size = 0;
    expect({{AudioVqeEqGetSize(nullptr), kVqeEqNullSize},
            {AudioVqeEqGetSize(odd_size()), kVqeEqMisalignedSize},
            {AudioVqeEqGetSize(&size), 0},
            {static_cast<int32_t>(size), 29344},
            {AudioVqeEqFirInit(nullptr, 512, 160, 16000, 1), kVqeEqInitNullState},
            {AudioVqeEqFirInit(odd<VqeEqState>(), 512, 160, 16000, 1), kVqeEqInitMisalignedState},
            {AudioVqeEqFirInit(state, 512, 160, 8000, 1), kVqeEqInitBadRate},
            {AudioVqeEqFirInit(state, 256, 160, 16000, 1), kVqeEqBadFftLength},
            {AudioVqeEqFirInit(state, 512, 160, 16000, 9), kVqeEqInitBadChannels},
            {AudioVqeEqFirInit(state, 512, 160, 16000, 1), 0},
            {AudioVqeEqFirSetParams(nullptr, params), kVqeEqSetNullState},
            {AudioVqeEqFirSetParams(odd<VqeEqState>(), params), kVqeEqSetMisalignedState},
            {AudioVqeEqFirSetParams(state, nullptr), kVqeEqNullParams},
            {AudioVqeEqFirSetParams(state, odd<VqeEqParams>()), kVqeEqMisalignedParams},
            {AudioVqeVoiceEqApply(nullptr, data, scratch), kVqeEqApplyNullState},
            {AudioVqeVoiceEqApply(odd<VqeEqState>(), data, scratch), kVqeEqApplyMisalignedState},
            {AudioVqeVoiceEqApply(state, nullptr, scratch), kVqeEqNullData},
            {AudioVqeVoiceEqApply(state, odd<VqeFreqData>(), scratch), kVqeEqMisalignedData},
            {AudioVqeVoiceEqApply(state, data, nullptr), kVqeEqNullScratch},
            {AudioVqeVoiceEqApply(state, data, odd<float>()), kVqeEqMisalignedScratch}});
    // Init refuses this rate, so the only way to have Apply meet it is to write it into a state
    // that was set up properly.
    state->rate = 8000;
    expect({{AudioVqeVoiceEqApply(state, data, scratch), kVqeEqApplyBadRate}});
    // The rate is still wrong at this point. Expecting the code for the count means that Apply
    // judges the channel count before the rate.
    state->channelCount = 0;
    expect({{AudioVqeVoiceEqApply(state, data, scratch), kVqeEqApplyBadChannels}});
}

// Covers two modules with short lists of checks. No misaligned pointers are tried here, only null
// pointers and values out of range.
TEST(Arguments, OfComfortNoiseAndPreGain)
{
    Memory memory, other;
    VqeDpgaState* const state = memory;
    VqeDpgaParams* const params = other;
    // The list itself is there but its only entry is null. Both a missing list and a missing entry
    // have to give kVqeDpgaNullChannel, while a count of 0 has to give kVqeDpgaBadChannels with
    // this same list.
    int16_t* channels[] = {nullptr};
    uint32_t size = 0;
    expect({{AudioVqeFmpGetSize(nullptr, 1), kVqeFmpNullSize},
            {AudioVqeFmpGetSize(&size, 2), kVqeFmpBadInstances},
            {AudioVqeFmpGetSize(&size, 1), 0},
            {static_cast<int32_t>(size), 528},
            {AudioGpgaGetSize(nullptr), kVqeDpgaNullSize},
            {AudioGpgaGetSize(&size), 0},
            {static_cast<int32_t>(size), 164},
            {AudioDpgaInit(state, 8000, 160), kVqeDpgaBadRate},
            {AudioDpgaInit(state, 48000, 480), 0},
            {AudioDpgaSetParams(nullptr, params), kVqeDpgaNullState},
            {AudioDpgaSetParams(state, nullptr), kVqeDpgaNullParams},
            {AudioDpgaGetParams(nullptr, params), kVqeDpgaNullState},
            {AudioDpgaGetParams(state, nullptr), kVqeDpgaNullParams},
            {AudioDpgaApply(nullptr, channels, 1, 0, 0), kVqeDpgaNullState},
            {AudioDpgaApply(state, nullptr, 1, 0, 0), kVqeDpgaNullChannel},
            {AudioDpgaApply(state, channels, 0, 0, 0), kVqeDpgaBadChannels},
            {AudioDpgaApply(state, channels, 1, 0, 0), kVqeDpgaNullChannel}});
}

}  // namespace
