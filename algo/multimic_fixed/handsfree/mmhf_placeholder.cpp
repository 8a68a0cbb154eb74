// Stands in for the hands-free noise reducer: keeps the parameters and passes the sound on.
#include <algorithm>

#include "algo/fixed_frame/common_state.h"
#include "algo/multimic_fixed/handsfree/mmhf.h"

// Gives callers the reducer's entry points without its processing: the record holds nothing but
// the parameters, and calls that return a code answer 0.
struct AudioMmhfState {
    AudioMmhfParams params;
};

void mmhf_set_reverb_level(AudioMmhfState*, uint8_t) {}

extern "C" {

int32_t AudioMmhfInit(AudioMmhfState* state, uint32_t)
{
    *state = {};
    return 0;
}

int32_t AudioMmhfSetParams(AudioMmhfState* state, const AudioMmhfParams* params)
{
    state->params = *params;
    return 0;
}

int32_t AudioMmhfGetParams(const AudioMmhfState* state, AudioMmhfParams* params)
{
    *params = state->params;
    return 0;
}

int32_t AudioMmhfApply(AudioMmhfState*, AudioCommonState* common, const int16_t*, const int16_t*, const int16_t*,
                       int16_t*, void*, AudioMaintainTrace*)
{
    // These are the real and imaginary parts of fftLen / 2 + 1 bins. The exponent goes with them,
    // or nrOut would be read at the wrong scale.
    std::copy_n(common->aecOut, common->fftLen + 2, common->nrOut);
    common->nrOutExp = common->aecOutExp;
    return 0;
}

}  // extern "C"
