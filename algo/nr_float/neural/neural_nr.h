// The neural noise reducer of the float uplink chain, in two steps. Apply turns one
// spectrum into a complex mask of magnitude 1 or less; GainApply, later in the same
// frame, multiplies the spectrum by it. The network is causal and adds no delay
// (see network.h). It doesn't depend on the rate. Spectra must be finite: the network
// never forgets a NaN.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "talkwell/export.h"

struct AiNrV2State;

constexpr int kAiNrPositions = 513;   // of the spectrum and of the complex mask
constexpr int kAiNrMagnitudes = 257;  // of the mask's magnitude: one for two positions
constexpr size_t kAiNrWeightCount = 508766;
constexpr size_t kAiNrScratchFloats = 26962;

enum AiNrCode : int32_t {
    kAiNrNoState = -1,
    kAiNrNoWeights = -5,
    kAiNrNoSize = -13,
    kAiNrInitNoState = -14,
};

extern "C" {

TALKWELL_API int32_t AudioVqeVoiceAiNrV2GetSize(uint32_t* size);
// The state comes zeroed the first time. Later calls keep the weights and the last two frames.
TALKWELL_API int32_t AudioVqeVoiceAiNrV2Init(AiNrV2State* state);
// kAiNrWeightCount floats, which are used where they lie and must outlive the state.
TALKWELL_API int32_t AudioVqeVoiceAiNrV2SetParam(AiNrV2State* state, const float* weights);
TALKWELL_API int32_t AudioVqeVoiceAiNrV2GetParam(const AiNrV2State* state);
// re, im: bins 0 to 512 of a 1024-point frame; a bin k below 256 of a 512-point frame
// stands at 2k and 2k + 1, bin 256 at 512. Without weights the mask is 1.
TALKWELL_API int32_t AudioVqeVoiceAiNrV2Apply(AiNrV2State* state, const float* re, const float* im, float* mask_re,
                                              float* mask_im, float* mask_magnitude, float* scratch);
// Multiplies the first spectrum of `data` by the mask. For a 512-point frame the mask
// is first averaged over pairs of positions, in place.
TALKWELL_API int32_t AudioVqeVoiceAiNrV2GainApply(int32_t fft_length, VqeFreqData* data, float* mask_re,
                                                  float* mask_im);

}  // extern "C"
