// Stands in for the headset's noise reducer: keeps the parameters and passes the sound on.
#include <algorithm>

#include "algo/fixed_frame/common_state.h"
#include "algo/multimic_fixed/headset/mmhes.h"

struct AudioMmhesState {
    AudioMmhesParams params;
};

extern "C" {

int32_t AudioMmhesInit(AudioMmhesState* state, uint16_t, int16_t)
{
    *state = {};
    return 0;
}

int32_t AudioMmhesSetParams(AudioMmhesState* state, const AudioMmhesParams* params)
{
    state->params = *params;
    return 0;
}

int32_t AudioMmhesGetParams(const AudioMmhesState* state, AudioMmhesParams* params)
{
    *params = state->params;
    return 0;
}

int32_t AudioMmhesApply(AudioMmhesState*, AudioCommonState* common, int16_t*, AudioMaintainTrace*, void*)
{
    std::copy_n(common->aecOut, common->fftLen + 2, common->nrOut);
    common->nrOutExp = common->aecOutExp;
    return 0;
}

}  // extern "C"
