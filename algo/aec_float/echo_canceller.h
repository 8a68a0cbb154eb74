// The echo canceller of the float uplink chain.
#pragma once

#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "talkwell/export.h"

struct AudioVqeAecState;

struct AudioVqeAecParams {
    uint8_t bytes[64];
};

extern "C" {

TALKWELL_API uint32_t AudioVqeAecGetSize();
TALKWELL_API int32_t AudioVqeAecInit(AudioVqeAecState* state, uint16_t ref_count, uint16_t mic_count, uint8_t out_count,
                                     int16_t fft_length, int16_t frame_length);
TALKWELL_API int32_t AudioVqeAecSetParams(AudioVqeAecState* state, const AudioVqeAecParams* params);
// Cancels echo in the spectra of `mics`: the result goes to set A of `out`, the
// linear output to set B. Every spectrum holds 1026 floats, whatever the chain's
// FFT length.
TALKWELL_API int32_t AudioVqeAecApply(AudioVqeAecState* state, VqeFreqData* mics, VqeFreqData* refs, VqeFreqData* out,
                                      float* scratch);
// Windows and transforms the references only.
TALKWELL_API int32_t AudioVqeAecRefAddWinApply(AudioVqeAecState* state, VqeFreqData* mics, VqeFreqData* refs,
                                               VqeFreqData* out, float* scratch);

}  // extern "C"

// After each SetParams the chain says how many channels it uses. No count may
// exceed the one given to Init.
void aec_set_counts(AudioVqeAecState* state, int outputs, int microphones, int references);
// Sign changes between neighbouring samples of the coming frame, 0 .. 1.
void aec_set_zero_crossing_rate(AudioVqeAecState* state, float rate);
