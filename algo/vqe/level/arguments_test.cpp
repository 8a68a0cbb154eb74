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

struct Answer {
    int32_t given;
    int32_t expected;
};

void expect(const std::vector<Answer>& answers)
{
    for (const Answer& answer : answers) {
        EXPECT_EQ(answer.given, answer.expected) << "answer " << &answer - answers.data();
    }
}

// Room for any state or frame.
struct Memory {
    template <typename T>
    operator T*()
    {
        return reinterpret_cast<T*>(words.data());
    }
    std::vector<uint64_t> words = std::vector<uint64_t>(4096);
};

// A place where nothing may begin that is read in steps of `step` bytes.
template <typename T>
T* odd(int step = 8)
{
    alignas(8) static uint8_t bytes[16];
    return reinterpret_cast<T*>(bytes + step / 2);
}

uint32_t* odd_size()
{
    return odd<uint32_t>(4);
}

TEST(Arguments, OfTheAgc)
{
    Memory memory, other;
    VqeAgcState* const state = memory;
    VqeAgcParams* const params = other;
    VqeFreqData* const data = other;
    float* const scratch = other;
    uint32_t size = 0;
    expect({{AudioVqeAgcGetSize(0, &size), -1},
            {AudioVqeAgcGetSize(9, &size), -1},
            {AudioVqeAgcGetSize(2, nullptr), -2},
            {AudioVqeAgcGetSize(2, odd_size()), -3},
            {AudioVqeAgcGetSize(2, &size), 0},
            {static_cast<int32_t>(size), 2 * 14256 + 80},
            {AudioVqeAgcInit(nullptr, 16000, 160, 1), -4},
            {AudioVqeAgcInit(odd<VqeAgcState>(), 16000, 160, 1), -5},
            {AudioVqeAgcInit(state, 8000, 160, 1), -7},
            {AudioVqeAgcInit(state, 16000, 160, 0), -8},
            {AudioVqeAgcInit(state, 16000, 160, 1), 0},
            {AudioVqeAgcSetParams(nullptr, params, 0), -29},
            {AudioVqeAgcSetParams(odd<VqeAgcState>(), params, 0), -30},
            {AudioVqeAgcSetParams(state, nullptr, 0), -31},
            {AudioVqeAgcSetParams(state, odd<VqeAgcParams>(), 0), -32},
            {AudioVqeVoiceAgcApply(nullptr, data, 512, scratch), -11},
            {AudioVqeVoiceAgcApply(odd<VqeAgcState>(), data, 512, scratch), -12},
            {AudioVqeVoiceAgcApply(state, nullptr, 512, scratch), -13},
            {AudioVqeVoiceAgcApply(state, odd<VqeFreqData>(), 512, scratch), -14},
            {AudioVqeVoiceAgcApply(state, data, 256, scratch), -16},
            {AudioVqeVoiceAgcApply(state, data, 512, nullptr), -17},
            {AudioVqeVoiceAgcApply(state, data, 512, odd<float>()), -18}});
    state->channels[0]->guard4 = 0;
    expect({{AudioVqeVoiceAgcApply(state, data, 512, scratch), -22}});
    state->channels[0] = odd<VqeAgcChannel>();
    expect({{AudioVqeVoiceAgcApply(state, data, 512, scratch), -20}});
    state->channels[0] = nullptr;
    expect({{AudioVqeVoiceAgcApply(state, data, 512, scratch), -21}});
    state->channelCount = 0;
    expect({{AudioVqeVoiceAgcApply(state, data, 512, scratch), -15}});
}

TEST(Arguments, OfTheDrc)
{
    Memory memory, other;
    VqeDrcState* const state = memory;
    VqeDrcParams* const params = other;
    int32_t* const scratch = other;
    int32_t* frames[] = {odd<int32_t>()};
    uint32_t size = 0;
    expect({{AudioVqeDrcGetSize(0, &size), -1},
            {AudioVqeDrcGetSize(2, nullptr), -7},
            {AudioVqeDrcGetSize(2, odd_size()), -8},
            {AudioVqeDrcGetSize(2, &size), 0},
            {static_cast<int32_t>(size), 2 * 96 + 80},
            {AudioVqeDrcInit(nullptr, 16000, 1, 160), -2},
            {AudioVqeDrcInit(odd<VqeDrcState>(), 16000, 1, 160), -3},
            {AudioVqeDrcInit(state, 8000, 1, 160), -4},
            {AudioVqeDrcInit(state, 16000, 9, 160), -5},
            {AudioVqeDrcInit(state, 16000, 1, 160), 0},
            {AudioVqeDrcSetParams(nullptr, params), -9},
            {AudioVqeDrcSetParams(odd<VqeDrcState>(), params), -10},
            {AudioVqeDrcSetParams(state, nullptr), -11},
            {AudioVqeDrcSetParams(state, odd<VqeDrcParams>()), -12},
            {AudioVqeVoiceDrcApply(nullptr, frames, scratch), -31},
            {AudioVqeVoiceDrcApply(odd<VqeDrcState>(), frames, scratch), -32},
            {AudioVqeVoiceDrcApply(state, nullptr, scratch), -33},
            {AudioVqeVoiceDrcApply(state, frames, nullptr), -36},
            {AudioVqeVoiceDrcApply(state, frames, odd<int32_t>()), -37},
            {AudioVqeVoiceDrcApply(state, frames, scratch), -34}});
    state->channels[0] = odd<VqeDrcChannel>();
    expect({{AudioVqeDrcSetParams(state, params), -15}, {AudioVqeVoiceDrcApply(state, frames, scratch), -39}});
    state->channels[0] = nullptr;
    expect({{AudioVqeDrcSetParams(state, params), -14}, {AudioVqeVoiceDrcApply(state, frames, scratch), -38}});
    state->channelCount = 9;
    expect({{AudioVqeDrcSetParams(state, params), -13}, {AudioVqeVoiceDrcApply(state, frames, scratch), -35}});
}

TEST(Arguments, OfTheLimiter)
{
    Memory memory, other;
    VqeLimiterState* const state = memory;
    VqeLimiterParams* const params = other;
    int32_t* const scratch = other;
    int32_t* in[] = {odd<int32_t>()};
    int16_t* out[] = {odd<int16_t>()};
    uint32_t size = 0;
    expect({{AudioVqeLimiterGetSize(0, &size), -1},
            {AudioVqeLimiterGetSize(2, nullptr), -2},
            {AudioVqeLimiterGetSize(2, odd_size()), -3},
            {AudioVqeLimiterGetSize(2, &size), 0},
            {static_cast<int32_t>(size), 2 * 72 + 80},
            {AudioVqeLimiterInit(nullptr, 16000, 1, 160), -4},
            {AudioVqeLimiterInit(odd<VqeLimiterState>(), 16000, 1, 160), -5},
            {AudioVqeLimiterInit(state, 8000, 1, 160), -6},
            {AudioVqeLimiterInit(state, 16000, 0, 160), -7},
            {AudioVqeLimiterInit(state, 16000, 1, 160), 0},
            {AudioVqeLimiterSetParams(nullptr, params), -9},
            {AudioVqeLimiterSetParams(odd<VqeLimiterState>(), params), -10},
            {AudioVqeLimiterSetParams(state, nullptr), -11},
            {AudioVqeLimiterSetParams(state, odd<VqeLimiterParams>()), -12},
            {AudioVqeVoiceLimiterApply(nullptr, in, out, scratch), -27},
            {AudioVqeVoiceLimiterApply(odd<VqeLimiterState>(), in, out, scratch), -28},
            {AudioVqeVoiceLimiterApply(state, nullptr, out, scratch), -29},
            {AudioVqeVoiceLimiterApply(state, in, nullptr, scratch), -26},
            {AudioVqeVoiceLimiterApply(state, in, out, nullptr), -31},
            {AudioVqeVoiceLimiterApply(state, in, out, odd<int32_t>()), -32},
            {AudioVqeVoiceLimiterApply(state, in, out, scratch), -30}});
    in[0] = other;
    expect({{AudioVqeVoiceLimiterApply(state, in, out, scratch), -25}});
    out[0] = other;
    state->channels[0] = odd<VqeLimiterChannel>();
    expect({{AudioVqeLimiterSetParams(state, params), -15}, {AudioVqeVoiceLimiterApply(state, in, out, scratch), -35}});
    state->channels[0] = nullptr;
    expect({{AudioVqeLimiterSetParams(state, params), -14}, {AudioVqeVoiceLimiterApply(state, in, out, scratch), -34}});
    state->channelCount = 9;
    expect({{AudioVqeLimiterSetParams(state, params), -13}, {AudioVqeVoiceLimiterApply(state, in, out, scratch), -33}});
}

TEST(Arguments, OfTheEq)
{
    Memory memory, other;
    VqeEqState* const state = memory;
    VqeEqParams* const params = other;
    VqeFreqData* const data = other;
    float* const scratch = other;
    uint32_t size = 0;
    expect({{AudioVqeEqGetSize(nullptr), -14},
            {AudioVqeEqGetSize(odd_size()), -15},
            {AudioVqeEqGetSize(&size), 0},
            {static_cast<int32_t>(size), 29344},
            {AudioVqeEqFirInit(nullptr, 512, 160, 16000, 1), -1},
            {AudioVqeEqFirInit(odd<VqeEqState>(), 512, 160, 16000, 1), -2},
            {AudioVqeEqFirInit(state, 512, 160, 8000, 1), -3},
            {AudioVqeEqFirInit(state, 256, 160, 16000, 1), -4},
            {AudioVqeEqFirInit(state, 512, 160, 16000, 9), -5},
            {AudioVqeEqFirInit(state, 512, 160, 16000, 1), 0},
            {AudioVqeEqFirSetParams(nullptr, params), -17},
            {AudioVqeEqFirSetParams(odd<VqeEqState>(), params), -18},
            {AudioVqeEqFirSetParams(state, nullptr), -19},
            {AudioVqeEqFirSetParams(state, odd<VqeEqParams>()), -20},
            {AudioVqeVoiceEqApply(nullptr, data, scratch), -6},
            {AudioVqeVoiceEqApply(odd<VqeEqState>(), data, scratch), -7},
            {AudioVqeVoiceEqApply(state, nullptr, scratch), -8},
            {AudioVqeVoiceEqApply(state, odd<VqeFreqData>(), scratch), -9},
            {AudioVqeVoiceEqApply(state, data, nullptr), -10},
            {AudioVqeVoiceEqApply(state, data, odd<float>()), -11}});
    state->rate = 8000;
    expect({{AudioVqeVoiceEqApply(state, data, scratch), -13}});
    state->channelCount = 0;
    expect({{AudioVqeVoiceEqApply(state, data, scratch), -12}});
}

TEST(Arguments, OfComfortNoiseAndPreGain)
{
    Memory memory, other;
    VqeDpgaState* const state = memory;
    VqeDpgaParams* const params = other;
    int16_t* channels[] = {nullptr};
    uint32_t size = 0;
    expect({{AudioVqeFmpGetSize(nullptr, 1), -17},
            {AudioVqeFmpGetSize(&size, 2), -8},
            {AudioVqeFmpGetSize(&size, 1), 0},
            {static_cast<int32_t>(size), 528},
            {AudioGpgaGetSize(nullptr), -9},
            {AudioGpgaGetSize(&size), 0},
            {static_cast<int32_t>(size), 164},
            {AudioDpgaInit(state, 8000, 160), -2},
            {AudioDpgaInit(state, 48000, 480), 0},
            {AudioDpgaSetParams(nullptr, params), -1},
            {AudioDpgaSetParams(state, nullptr), -3},
            {AudioDpgaGetParams(nullptr, params), -1},
            {AudioDpgaGetParams(state, nullptr), -3},
            {AudioDpgaApply(nullptr, channels, 1, 0, 0), -1},
            {AudioDpgaApply(state, nullptr, 1, 0, 0), -4},
            {AudioDpgaApply(state, channels, 0, 0, 0), -5},
            {AudioDpgaApply(state, channels, 1, 0, 0), -4}});
}

}  // namespace
