// The neural noise reducer of the float uplink chain: a network that turns one
// spectrum into a complex mask.
#pragma once

#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "talkwell/export.h"

struct AiNrV2State;

extern "C" {

TALKWELL_API int32_t AudioVqeVoiceAiNrV2GetSize(uint32_t* size);
TALKWELL_API int32_t AudioVqeVoiceAiNrV2Init(AiNrV2State* state);
TALKWELL_API int32_t AudioVqeVoiceAiNrV2SetParam(AiNrV2State* state, const float* weights);
// re, im: 513 values each, bins 0 to 512 of a 1024-point frame; a bin k below 256
// of a 512-point frame stands at 2k and 2k + 1, bin 256 at 512. Writes 513 values
// of the complex mask and 257 of its magnitude. Scratch: 26,962 floats.
TALKWELL_API int32_t AudioVqeVoiceAiNrV2Apply(AiNrV2State* state, const float* re, const float* im, float* mask_re,
                                              float* mask_im, float* mask_magnitude, float* scratch);
// Multiplies the first spectrum of `data` by the mask.
TALKWELL_API int32_t AudioVqeVoiceAiNrV2GainApply(int32_t fft_length, VqeFreqData* data, const float* mask_re,
                                                  const float* mask_im);

}  // extern "C"
