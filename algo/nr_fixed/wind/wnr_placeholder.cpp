// Stands in for the wind-noise module: keeps the parameters and passes the sound on.
#include "algo/nr_fixed/wind/wnr.h"

struct AudioWnrState {
    AudioWnrParams params;
};

extern "C" {

int32_t AudioWnrInit(AudioWnrState* state, uint16_t)
{
    *state = {};
    return 0;
}

int32_t AudioWnrSetParams(AudioWnrState* state, const AudioWnrParams* params)
{
    state->params = *params;
    return 0;
}

int32_t AudioWnrGetParams(const AudioWnrState* state, AudioWnrParams* params)
{
    *params = state->params;
    return 0;
}

int32_t AudioWnrApply(AudioWnrState*, AudioCommonState*, const int16_t*, const int16_t*, int32_t, AudioMaintainTrace*,
                      void*)
{
    return 0;
}

}  // extern "C"
