// Stands in for the bandwidth extension: keeps the parameters and passes the sound on.
#include "algo/voice/level/bwe.h"

struct AudioBweState {
    AudioBweParams params;
};

extern "C" {

int16_t AudioBweInit(AudioBweState* state)
{
    *state = {};
    return 0;
}

int16_t AudioBweSetParams(AudioBweState* state, const AudioBweParams* params)
{
    state->params = *params;
    return 0;
}

int16_t AudioBweGetParams(const AudioBweState* state, AudioBweParams* params)
{
    *params = state->params;
    return 0;
}

int16_t AudioBweApply(AudioBweState*, AudioCommonState*, const int32_t* frame, const int32_t*, int32_t* out, int32_t,
                      void*)
{
    for (int i = 159; i >= 0; --i) {
        out[i] = frame[i / 2];
    }
    return 0;
}

}  // extern "C"
