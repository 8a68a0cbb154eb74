// Takes the late reverberation out of one or two microphones.
#pragma once

#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "talkwell/export.h"

struct WpeDrbState;

struct WpeDrbParams {
    uint16_t predictionDelay;
    uint16_t predictionOrder;
};

extern "C" {

TALKWELL_API int32_t AudioVqeWpeDrbGetSize(uint32_t* size, int32_t mic_count);
TALKWELL_API int32_t AudioVqeWpeDrbInit(WpeDrbState* state, int32_t mic_count, int32_t fft_length, int32_t rate);
TALKWELL_API int32_t AudioVqeWpeDrbSetParams(WpeDrbState* state, const WpeDrbParams* params, int32_t mic_count);
// spectrum_set: 0 reads set A of `data`, 1 set B. Writes `bins` complex bins of the
// first channel to `out` and leaves `data` alone.
TALKWELL_API int32_t AudioVqeVoiceWpeDrbApply(WpeDrbState* state, const VqeFreqData* data, int32_t mic_count,
                                              uint32_t spectrum_set, float* out, int32_t bins, float* scratch);

}  // extern "C"
