// The dereverberation of the float uplink chain, by weighted prediction error. What
// can be predicted of a bin from frames that lie some way back is late reverberation,
// and is subtracted; the direct sound and the first reflections are too recent for it.
//
//   frames ago    0   1 .. delay - 1   delay .. delay + order - 1
//                now      spared       predict now, from one or both microphones
//
// A Kalman filter with one variance for each bin adapts the prediction, most where the
// result is quiet. Only microphone 0 comes out, and no bin louder than it went in.
// In a call that spectrum is heard only through the multi-microphone reducer, which
// puts its gains on it; the Wiener reducer works on the microphones as they were.
// The state comes zeroed, points into itself and can't be moved.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "algo/nr_float/dereverb/dereverb_codes.h"
#include "talkwell/export.h"

struct WpeDrbState;
struct WpeDrbCore;

struct WpeDrbParams {
    // Frames, 0 .. 6. One that is shorter than the window takes speech out too, and 0 mutes the
    // talker below 8 kHz, as it predicts each frame from itself.
    uint16_t predDelay;
    uint16_t predOrder;  // frames of each microphone, 0 .. 20: more reach a longer tail, and cost time
};

constexpr size_t kWpeScratchBytes = 1026 * sizeof(float);

extern "C" {

// All answer 0 or a DereverbCode. Every pointer but `size` and `out` is 8-byte aligned.
TALKWELL_API int32_t AudioVqeWpeDrbGetSize(uint32_t* size, int32_t mic_count);
TALKWELL_API int32_t AudioVqeWpeDrbInit(WpeDrbState* state, int32_t mic_count, int32_t fft_length, int32_t rate);
TALKWELL_API int32_t AudioVqeWpeDrbInitCheck(const WpeDrbState* state, int32_t mic_count, int32_t fft_length);
// Starts the variances again; the prediction stays.
TALKWELL_API int32_t AudioVqeWpeDrbSetParams(WpeDrbState* state, const WpeDrbParams* params, int32_t mic_count);
TALKWELL_API int32_t AudioVqeWpeDrbGetParams(const WpeDrbState* state, WpeDrbParams* params);
// Reads the lowest band of set A (spectrum_set 0) or B (1), and leaves `data` alone.
// Writes `bins` complex bins to `out`, FFT/2 + 1 at most; bin FFT/2 is 0.
TALKWELL_API int32_t AudioVqeVoiceWpeDrbApply(WpeDrbState* state, const VqeFreqData* data, int32_t mic_count,
                                              uint32_t spectrum_set, float* out, int32_t bins, float* scratch);
// Those of Apply's checks that don't look into the state.
TALKWELL_API int32_t AudioVqeWpeDrbApplyCheck(const WpeDrbState* state, const VqeFreqData* data, int32_t unused,
                                              uint32_t spectrum_set, const float* scratch);
// Apply without its checks.
TALKWELL_API void AudioVqeWpeDrbProcess(WpeDrbCore* core, const float* const* spectra, int32_t mic_count,
                                        uint16_t unused_band_mode, float* out, int32_t bins, float* scratch);

}  // extern "C"
