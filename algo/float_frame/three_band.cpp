// Deals the samples out to the bands until the filter bank stands.
#include "algo/float_frame/three_band.h"

extern "C" {

void AudioVqeVoiceThreeBandInit(VqeThreeBandState* state)
{
    if (state != nullptr) {
        *state = {};
    }
}

void AudioVqeVoiceThreeBandAnalysis(VqeThreeBandState*, const float* in, float* out, int32_t length)
{
    for (int32_t i = 0; i < length; ++i) {
        out[i % 3 * (length / 3) + i / 3] = in[i];
    }
}

void AudioVqeVoiceThreeBandSynthesis(VqeThreeBandState*, const float* in, float* out, int32_t length)
{
    for (int32_t i = 0; i < length; ++i) {
        out[i] = in[i % 3 * (length / 3) + i / 3];
    }
}

}  // extern "C"
