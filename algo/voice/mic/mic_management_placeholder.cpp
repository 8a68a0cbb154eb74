// Stands in for the microphone management: keeps the parameters and passes the sound on.
#include "algo/voice/mic/mic_management.h"

extern "C" {

int32_t AudioMcInit(AudioMcState* state, uint16_t)
{
    *state = {};
    return 0;
}

int32_t AudioMcSetParams(AudioMcState* state, const AudioMcParams* params)
{
    state->params = *params;
    return 0;
}

int32_t AudioMcGetParams(const AudioMcState* state, AudioMcParams* params)
{
    *params = state->params;
    return 0;
}

int32_t AudioMcApply(AudioMcState*, AudioCommonState*, uint8_t, const int16_t*, int8_t, AudioMaintainTrace*, void*)
{
    return 0;
}

}  // extern "C"
