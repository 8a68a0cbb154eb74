// The Wiener-filter noise reducer of the float chains, for one or two
// microphones, band by band.
#pragma once

#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "talkwell/export.h"

struct PmwfState;

struct PmwfParams {
    int16_t words[16];
};
static_assert(sizeof(PmwfParams) == 32);

extern "C" {

TALKWELL_API int32_t AudioVoicePmwfGetSize(uint32_t* size);
TALKWELL_API int32_t AudioVoicePmwfInit(PmwfState* state, uint8_t channels, uint32_t rate, int16_t fft_length);
TALKWELL_API int32_t AudioVoicePmwfSetParams(PmwfState* state, const PmwfParams* params);
// spectrum_set: 0 cleans set A, 1 set B. Writes the gains of `data` too.
TALKWELL_API int32_t AudioVoicePmwfApply(PmwfState* state, const void* reserved, VqeFreqData* data, uint16_t channels,
                                         uint16_t spectrum_set, void* scratch);

}  // extern "C"
