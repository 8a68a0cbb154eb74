// The multi-microphone noise reducer of the float uplink chain.
#pragma once

#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "algo/float_frame/shared_area.h"
#include "talkwell/export.h"

// Callers see the state only as an incomplete type, so they reserve its memory by the size
// reported here and pass it by pointer.
struct MmhfFloatState;

struct MmhfFloatParams {
    int16_t words[14];
};
static_assert(sizeof(MmhfFloatParams) == 28);

extern "C" {

// Writes 222112, or returns -8 for a null pointer.
TALKWELL_API int32_t AudioVoiceMmhfGetSize(uint32_t* size);
TALKWELL_API int32_t AudioVoiceMmhfInit(MmhfFloatState* state, uint8_t mic_count, int32_t rate, int32_t fft_length,
                                        uint16_t window_length);
// A null state gives -60, tested before null params, which give -61.
TALKWELL_API int32_t AudioVoiceMmhfSetParams(MmhfFloatState* state, const MmhfFloatParams* params, uint32_t neural_nr);
// Returns 0 without reading any argument.
TALKWELL_API int32_t AudioVoiceMmhfApply(MmhfFloatState* state, VqeSharedFloatArea* shared, VqeFreqData* data,
                                         uint16_t channels, float* scratch);

}  // extern "C"
