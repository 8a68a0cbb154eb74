// Only saturates until the limiter stands.
#include "algo/vqe/level/limiter.h"

#include "algo/common/fixmath.h"

extern "C" {

int32_t AudioVqeLimiterGetSize(int32_t channels, uint32_t* size)
{
    *size = static_cast<uint32_t>(channels * sizeof(VqeLimiterChannel) + sizeof(VqeLimiterState));
    return 0;
}

int32_t AudioVqeLimiterInit(VqeLimiterState* state, int32_t, int32_t channels, int32_t frame_length)
{
    *state = {};
    state->channelCount = static_cast<int16_t>(channels);
    auto* channel = reinterpret_cast<VqeLimiterChannel*>(state + 1);
    for (int i = 0; i < channels; ++i) {
        state->channels[i] = channel + i;
        channel[i].frameLength = frame_length;
    }
    return 0;
}

int32_t AudioVqeLimiterSetParams(VqeLimiterState*, const VqeLimiterParams*)
{
    return 0;
}

int32_t AudioVqeVoiceLimiterApply(VqeLimiterState* state, int32_t* const* in, int16_t* const* out, int32_t*)
{
    for (int i = 0; i < state->channelCount; ++i) {
        for (int n = 0; n < state->channels[i]->frameLength; ++n) {
            out[i][n] = fix::sat16(in[i][n]);
        }
    }
    return 0;
}

}  // extern "C"
