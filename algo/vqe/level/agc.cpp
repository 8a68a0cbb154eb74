// Passes the sound until the gain control stands.
#include "algo/vqe/level/agc.h"

extern "C" {

int32_t AudioVqeAgcGetSize(int32_t channels, uint32_t* size)
{
    *size = static_cast<uint32_t>(channels * sizeof(VqeAgcChannel) + sizeof(VqeAgcState));
    return 0;
}

int32_t AudioVqeAgcInit(VqeAgcState* state, int32_t, int32_t, int32_t channels)
{
    *state = {};
    auto* channel = reinterpret_cast<VqeAgcChannel*>(state + 1);
    for (int i = 0; i < channels; ++i) {
        state->channels[i] = channel + i;
        channel[i] = {};
    }
    return 0;
}

int32_t AudioVqeAgcSetParams(VqeAgcState*, const VqeAgcParams*, int32_t)
{
    return 0;
}
int32_t AudioVqeVoiceAgcApply(VqeAgcState*, VqeFreqData*, int32_t, float*)
{
    return 0;
}

}  // extern "C"
