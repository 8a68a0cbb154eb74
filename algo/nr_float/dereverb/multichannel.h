// A second dereverberation, for one to eight microphones, each on its own; no chain
// calls it. It predicts each bin from frames that lie some way back, with a variance
// for each tap, and subtracts the prediction in place wherever that makes the bin quieter.
//
// The caller steers it by a weight for each bin, 0 to 1, which scales both the
// adaptation and the subtraction. The state comes zeroed and can't be moved.
#pragma once

#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "algo/nr_float/dereverb/dereverb_codes.h"
#include "talkwell/export.h"

struct DereverbState;
struct DereverbChannel;

struct DereverbParams {
    uint16_t predDelay;  // frames, 0 .. 30, that are spared; 0 acts as 1
    uint16_t predOrder;  // frames, 0 .. 10, that predict: more reach a longer tail
};

extern "C" {

// All answer 0 or a DereverbCode. Every pointer but `size` is 8-byte aligned.
TALKWELL_API int32_t AudioVqeDereverbGetSize(uint32_t* size, int32_t channels);
TALKWELL_API int32_t AudioVqeDereverbInit(DereverbState* state, int32_t channels, int32_t fft_length);
TALKWELL_API int32_t AudioVqeDereverbSetParams(DereverbState* state, const DereverbParams* params);
TALKWELL_API int32_t AudioVqeDereverbGetParams(const DereverbState* state, DereverbParams* params);
// Works on the lowest band of set A (spectrum_set 0) or B (1). Of `data`, gains[0] holds
// the weights, and a bandMode of 1 is a restart: it clears the weights of this frame and
// of the next delay + order frames. `scratch` is only checked.
TALKWELL_API int32_t AudioVqeVoiceDereverbApply(DereverbState* state, VqeFreqData* data, int32_t channels,
                                                uint32_t spectrum_set, float* scratch);
// One microphone, without checks.
TALKWELL_API void AudioVqeDeReverbProcess(DereverbChannel* channel, float* spectrum, float* weights, uint16_t restart,
                                          float* scratch);

}  // extern "C"
