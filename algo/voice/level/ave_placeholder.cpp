// Stands in for the noise-adaptive volume: keeps the parameters and passes the sound on.
#include "algo/voice/level/ave.h"

struct AudioAveState {
    AudioAveParams params;
};

extern "C" {

int32_t AudioAveInit(AudioAveState* state, uint16_t, uint16_t)
{
    *state = {};
    return 0;
}

int32_t AudioAveSetParams(AudioAveState* state, const AudioAveParams* params)
{
    state->params = *params;
    return 0;
}

int32_t AudioAveGetParams(const AudioAveState* state, AudioAveParams* params)
{
    *params = state->params;
    return 0;
}

int32_t AudioAveApply(AudioAveState*, AudioCommonState*, const int32_t*, int16_t*, AudioMaintainTrace*, void*)
{
    return 0;
}

}  // extern "C"
