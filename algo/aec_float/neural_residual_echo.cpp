// Leaves the spectra as they are until the suppressor stands.
#include "algo/aec_float/neural_residual_echo.h"

namespace {

constexpr uint32_t kStateBytes = 4616;  // of the finished module, so that chains lay out their memory for it

}  // namespace

extern "C" {

const AudioVqeAiResParams AUDIO_VQE_AIRES_CFG_TAB = {1, 0, 1, 0, {}, 300, 800, 15, 1, 1000, 1000, 200, 1000, 1000, {}};

int32_t AudioVqeVoiceAiResGetSize(uint32_t* size)
{
    if (size == nullptr) {
        return -4;
    }
    *size = kStateBytes;
    return 0;
}

int32_t AudioVqeVoiceAiResInit(AudioVqeAiResState* state, int32_t, int32_t, int32_t)
{
    return state == nullptr ? -13 : 0;
}

int32_t AudioVqeVoiceAiResSetParams(AudioVqeAiResState* state, const AudioVqeAiResParams* params, const float* weights,
                                    int32_t, int32_t)
{
    if (state == nullptr) {
        return -41;
    }
    if (params == nullptr) {
        return -45;
    }
    return weights == nullptr ? -47 : 0;
}

int32_t AudioVqeVoiceAiResApply(AudioVqeAiResState*, SreCarAecState*, const VqeFreqData*, VqeFreqData*, float*)
{
    return 0;
}

}  // extern "C"
