// Splits a 48 kHz frame into three bands of 16 kHz sampling rate and merges them
// again: a 48-tap low pass, cut into 12 sparse sub-filters of 4 taps and moved
// to the bands by a cosine modulation.
//
//   |  band 0  |  band 1  |  band 2  |
//   0          8          16         24 kHz
//
// A band-split frame holds band 0, band 1 and band 2 one after the other.
// Frames have 48 to 768 samples, a multiple of 3. Each channel has a state of
// its own that must see every frame once; its analysis and its synthesis half
// do not know each other. The merged signal comes back 46 samples later.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

// The last 16 inputs of each sub-filter, oldest first.
struct VqeThreeBandState {
    float analysis[12][16];
    float synthesis[12][16];
};
static_assert(sizeof(VqeThreeBandState) == 1536);

extern "C" {

extern TALKWELL_API const std::array<std::array<float, 4>, 12> AUDIO_VQE_BAND_FILTER;
extern TALKWELL_API const std::array<std::array<float, 3>, 12> AUDIO_VQE_BAND_DCT_MODULATION;

TALKWELL_API void AudioVqeVoiceThreeBandInit(VqeThreeBandState* state);
// in and out must not overlap.
TALKWELL_API void AudioVqeVoiceThreeBandAnalysis(VqeThreeBandState* state, const float* in, float* out, int32_t length);
TALKWELL_API void AudioVqeVoiceThreeBandSynthesis(VqeThreeBandState* state, const float* in, float* out,
                                                  int32_t length);

// ---- For hosts: nothing in the library calls these ----

// out[k] = sum of coefficients[m] * in[k - offset - 4m]; the 16 samples before
// the frame come from `history`, which then takes the frame's last 16.
TALKWELL_API void AudioVqeVoiceSparseFIRFilter(const float* in, float* out, const float* coefficients, int32_t taps,
                                               int32_t sparsity, int32_t offset, float* history, int32_t unused,
                                               int16_t length);
// Second-order high pass, -3 dB at 150 Hz for 16 kHz sampling; state: 2 floats.
TALKWELL_API void AudioVqeVoiceHighPassFilter(const float* in, float* out, float* state, int32_t count);

}  // extern "C"
