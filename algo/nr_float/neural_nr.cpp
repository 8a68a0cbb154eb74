// Leaves the spectra as they are until the noise reducer stands.
#include "algo/nr_float/neural_nr.h"

#include <algorithm>

namespace {

constexpr uint32_t kStateBytes = 89952;  // of the finished module, so that chains lay out their memory for it

}  // namespace

extern "C" {

int32_t AudioVqeVoiceAiNrV2GetSize(uint32_t* size)
{
    if (size == nullptr) {
        return -13;
    }
    *size = kStateBytes;
    return 0;
}

int32_t AudioVqeVoiceAiNrV2Init(AiNrV2State* state)
{
    return state == nullptr ? -14 : 0;
}

int32_t AudioVqeVoiceAiNrV2SetParam(AiNrV2State* state, const float* weights)
{
    if (state == nullptr) {
        return -1;
    }
    return weights == nullptr ? -5 : 0;
}

int32_t AudioVqeVoiceAiNrV2Apply(AiNrV2State*, const float*, const float*, float* mask_re, float* mask_im,
                                 float* mask_magnitude, float*)
{
    std::fill_n(mask_re, 513, 1.0f);
    std::fill_n(mask_im, 513, 0.0f);
    std::fill_n(mask_magnitude, 257, 1.0f);
    return 0;
}

int32_t AudioVqeVoiceAiNrV2GainApply(int32_t, VqeFreqData*, const float*, const float*)
{
    return 0;
}

}  // extern "C"
