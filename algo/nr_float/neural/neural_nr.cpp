/*
 * Guards the network's entry points and multiplies its mask into the spectrum. A zeroed state goes
 * through Init, then SetParam, which points it at the caller's weights; after that, Apply fills
 * the mask for a frame and GainApply uses it. Without weights, Apply answers with a mask that
 * changes nothing.
 */
#include "algo/nr_float/neural/neural_nr.h"

#include <algorithm>
#include <cmath>

#include "algo/nr_float/neural/network.h"

namespace {

void average_pairs(float* mask)
{
    for (int k = 0; k < kAiNrMagnitudes - 1; ++k) {
        // Can work in place because it never reads behind the entry it writes: k = 3 reads 6 and
        // 7, both still untouched.
        mask[k] = 0.5f * (mask[2 * k] + mask[2 * k + 1]);
    }
    // Position 512 has no partner, so it moves to 256 as it is.
    mask[kAiNrMagnitudes - 1] = mask[kAiNrPositions - 1];
}

}  // namespace

extern "C" {

int32_t AudioVqeVoiceAiNrV2GetSize(uint32_t* size)
{
    if (size == nullptr) {
        return kAiNrNoSize;
    }
    *size = sizeof(AiNrV2State);
    return 0;
}

int32_t AudioVqeVoiceAiNrV2Init(AiNrV2State* state)
{
    if (state == nullptr) {
        return kAiNrInitNoState;
    }
    AudioVqeVoiceAiNrV2InitHandleNetList(state);
    return 0;
}

int32_t AudioVqeVoiceAiNrV2SetParam(AiNrV2State* state, const float* weights)
{
    if (state == nullptr) {
        return kAiNrNoState;
    }
    if (weights == nullptr) {
        return kAiNrNoWeights;
    }
    ainr::map_weights(*state, weights);
    return 0;
}

int32_t AudioVqeVoiceAiNrV2GetParam(const AiNrV2State* state)
{
    return state == nullptr ? kAiNrNoState : 0;
}

int32_t AudioVqeVoiceAiNrV2Apply(AiNrV2State* state, const float* re, const float* im, float* mask_re, float* mask_im,
                                 float* mask_magnitude, float* scratch)
{
    if (state == nullptr) {
        return kAiNrNoState;
    }
    // Still null from the zeroed state as long as no weights have been mapped.
    if (state->intraFcWeights == nullptr) {
        // The chain multiplies by the mask whatever the answer is.
        std::fill_n(mask_re, kAiNrPositions, 1.0f);
        std::fill_n(mask_im, kAiNrPositions, 0.0f);
        std::fill_n(mask_magnitude, kAiNrMagnitudes, 1.0f);
        return kAiNrNoWeights;
    }
    AudioVqeVoiceAiNrV2Forward(state, re, im, mask_re, mask_im, mask_magnitude, scratch);
    return 0;
}

int32_t AudioVqeVoiceAiNrV2GainApply(int32_t fft_length, VqeFreqData* data, float* mask_re, float* mask_im)
{
    // This overwrites the mask, so a second call with the same mask would average it again.
    if (fft_length == 512) {
        average_pairs(mask_re);
        average_pairs(mask_im);
    }
    float* const spectrum = data->entries[kSetA][0];
    const int bins = std::min(fft_length / 2 + 1, kAiNrPositions);
    for (int k = 0; k < bins; ++k) {
        const float re = spectrum[2 * k];
        const float im = spectrum[2 * k + 1];
        // A complex product: both results need both old parts, hence the copies above.
        spectrum[2 * k] = std::fma(re, mask_re[k], -(im * mask_im[k]));
        spectrum[2 * k + 1] = std::fma(re, mask_im[k], im * mask_re[k]);
    }
    return 0;
}

}  // extern "C"
