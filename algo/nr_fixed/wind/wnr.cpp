#include "algo/nr_fixed/wind/wnr.h"

#include <cstring>

#include "algo/common/rules.h"
#include "algo/fixed_frame/exchange.h"
#include "algo/fixed_frame/tables.h"

// The head of the block. Zeros follow, up to two guard words at the end of its band's size.
struct AudioWnrState {
    uint32_t guard;
    int16_t band;
    int16_t windowLength;  // 20 ms
    int16_t frameLength;
    int16_t fftLength;
    AudioWnrParams params;
    uint32_t frameCount;
};

namespace {

constexpr uint32_t kGuard = 0x6aaaaaaa;
constexpr uint32_t kFrameCountEnd = 0xFFFFFFA1;
constexpr uint32_t kFrameCountRestart = 1000;

size_t words_in(const AudioWnrState& state)
{
    return kAudioWnrStateBytes[state.band == kRateIndex8k ? 0 : 1] / sizeof(uint32_t);
}

int32_t check_params(const AudioWnrParams& params)
{
    return first_failure({{params.enable > 1, kWnrEnableOutOfRange},
                          {params.mode > 2, kWnrModeOutOfRange},
                          {params.strength > 4, kWnrStrengthOutOfRange},
                          {outside(params.holdLimit, 10, 30000), kWnrHoldLimitOutOfRange},
                          {outside(params.threshold, 10, 126), kWnrThresholdOutOfRange},
                          {params.smoothing > 10, kWnrSmoothingOutOfRange}});
}

}  // namespace

extern "C" {

int32_t AudioWnrInit(AudioWnrState* state, uint16_t band)
{
    if (state == nullptr) {
        return kWnrNoState;
    }
    if (band > kRateIndex16k) {
        return kWnrBadBandIndex;
    }
    std::memset(state, 0, kAudioWnrStateBytes[band]);
    const fixed_frame::Geometry& geometry = fixed_frame::geometry(band);
    state->band = static_cast<int16_t>(band);
    state->windowLength = geometry.win20Len;
    state->frameLength = geometry.frameLen;
    state->fftLength = geometry.fftLen;
    Zelvo_WNR_InitMemDetect(state);
    return kWnrOk;
}

int32_t AudioWnrSetParams(AudioWnrState* state, const AudioWnrParams* params)
{
    if (state == nullptr) {
        return kWnrNoState;
    }
    if (params == nullptr) {
        return kWnrNoParams;
    }
    const int32_t code = check_params(*params);
    if (code == kWnrOk) {
        state->params = *params;
    }
    return code;
}

int32_t AudioWnrGetParams(const AudioWnrState* state, AudioWnrParams* params)
{
    if (state == nullptr) {
        return kWnrNoState;
    }
    if (params == nullptr) {
        return kWnrNoParams;
    }
    *params = state->params;
    return kWnrOk;
}

int32_t AudioWnrApply(AudioWnrState* state, AudioCommonState* common, const int16_t* frame, const int16_t* second_frame,
                      int32_t count, AudioMaintainTrace* trace, void* scratch)
{
    if (state == nullptr || common == nullptr) {
        return kWnrNoState;
    }
    if (frame == nullptr) {
        return kWnrNoFrame;
    }
    if (second_frame == nullptr) {
        return kWnrNoSecondFrame;
    }
    state->frameCount = state->frameCount + 1 < kFrameCountEnd ? state->frameCount + 1 : kFrameCountRestart;
    if (trace != nullptr) {
        AudioMaintainTraceInit(trace);
    }
    const int32_t code = Zelvo_WNR_MemErrDetect(state);
    if (code == kWnrOk) {
        Zelvo_WNR_Process(state, common, frame, second_frame, count, trace, scratch);
    }
    return code;
}

void Zelvo_WNR_InitMemDetect(AudioWnrState* state)
{
    uint32_t* const end = reinterpret_cast<uint32_t*>(state) + words_in(*state);
    state->guard = end[-2] = end[-1] = kGuard;
}

int32_t Zelvo_WNR_MemErrDetect(const AudioWnrState* state)
{
    const uint32_t* const end = reinterpret_cast<const uint32_t*>(state) + words_in(*state);
    return state->guard == kGuard && end[-1] == kGuard ? kWnrOk : kWnrGuardDamaged;
}

void Zelvo_WNR_Process(AudioWnrState*, AudioCommonState*, const int16_t*, const int16_t*, int32_t, AudioMaintainTrace*,
                       void*)
{
}

}  // extern "C"
