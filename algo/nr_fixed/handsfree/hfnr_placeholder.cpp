// Stands in for the hands-free beam: keeps the parameters and passes the sound on.
#include "algo/nr_fixed/handsfree/hfnr.h"

struct AudioHfnrState {
    AudioHfnrParams params;
};

extern "C" {

int32_t AudioHfnrInit(AudioHfnrState* state, uint16_t)
{
    *state = {};
    return 0;
}

int32_t AudioHfnrSetParams(AudioHfnrState* state, const AudioHfnrParams* params)
{
    state->params = *params;
    return 0;
}

int32_t AudioHfnrGetParams(const AudioHfnrState* state, AudioHfnrParams* params)
{
    *params = state->params;
    return 0;
}

int32_t AudioHfnrApply(AudioHfnrState*, const int16_t*, const int16_t*, const int16_t*, int16_t*, int16_t*, void*,
                       AudioMaintainTrace*)
{
    return 0;
}

}  // extern "C"
