// Stands in for the two-microphone noise reducer: keeps the parameters and passes the sound on.
#include <algorithm>

#include "algo/fixed_frame/common_state.h"
#include "algo/nr_fixed/two_mic/tmnr.h"

// Holds only what the setters store; the frame function reads none of it.
struct AudioTmnrState {
    AudioTmnrParams params;
    AudioTmnrSceneTuning tuning;
};

AudioTmnrSceneTuning tmnr_scene_tuning(const AudioTmnrState* state)
{
    return state->tuning;
}

void tmnr_set_scene_tuning(AudioTmnrState* state, const AudioTmnrSceneTuning& tuning)
{
    state->tuning = tuning;
}

extern "C" {

// Clears the parameters and the scene tuning together, so a tuning has to be set after this call.
int32_t AudioTmnrInit(AudioTmnrState* state, int16_t)
{
    *state = {};
    return 0;
}

// Copies the block without checking its steps; both pointers must be valid.
int32_t AudioTmnrSetParams(AudioTmnrState* state, const AudioTmnrParams* params)
{
    state->params = *params;
    return 0;
}

int32_t AudioTmnrGetParams(const AudioTmnrState* state, AudioTmnrParams* params)
{
    *params = state->params;
    return 0;
}

int32_t AudioTmnrApply(AudioTmnrState*, AudioCommonState* common, const int16_t*, const int16_t*, const int16_t*,
                       const int16_t*, int16_t*, AudioMaintainTrace*, void*)
{
    // A pair of words for each bin up to and including half the rate: an fftLen of 512 makes 257
    // bins and 514 words.
    std::copy_n(common->aecOut, common->fftLen + 2, common->nrOut);
    // The exponent has to go along with the words, which mean nothing without their scale.
    common->nrOutExp = common->aecOutExp;
    return 0;
}

}  // extern "C"
