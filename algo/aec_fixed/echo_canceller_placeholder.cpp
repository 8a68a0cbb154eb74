// Stands in for the echo canceller: keeps the parameters and passes the sound on.
#include <algorithm>

#include "algo/aec_fixed/echo_canceller.h"
#include "algo/fixed_frame/common_state.h"

// Init clears the caller's state, the two parameter calls copy the record in and out unread, and
// Apply works on the common record alone, so no setting changes its output.
struct AudioAecState {
    AudioAecParams params;
    int16_t bandLimits[3];
};

std::span<int16_t, 3> aec_band_limits(AudioAecState* state)
{
    return state->bandLimits;
}

extern "C" {

int32_t AudioAecInit(AudioAecState* state, int16_t, int16_t, int16_t)
{
    *state = {};
    return 0;
}

int32_t AudioAecSetParams(AudioAecState* state, const AudioAecParams* params)
{
    state->params = *params;
    return 0;
}

int32_t AudioAecGetParams(const AudioAecState* state, AudioAecParams* params)
{
    *params = state->params;
    return 0;
}

int32_t AudioAecApply(AudioAecState*, AudioCommonState* common, void*, const int16_t*, const int16_t*)
{
    // A spectrum is a pair of words for each of fftLen / 2 + 1 bins, hence the 2 extra.
    std::copy_n(common->mic[0].spectrum, common->fftLen + 2, common->aecOut);
    common->aecOutExp = common->mic[0].exponent;
    return 0;
}

}  // extern "C"
