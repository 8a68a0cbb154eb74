// One channel and band between overlapping time frames and their spectra.
#pragma once

#include <cstdint>

#include "algo/common/fft/fft.h"

// How a signal is cut: `window` samples for each spectrum, `hop` of them new.
struct FrameShape {
    uint32_t window;
    uint32_t hop;
    uint32_t fft;
};

// Windows the newest samples into `spectrum` (fft + 2 floats) and transforms them.
void analyse_frame(const FrameShape& shape, const float* history, AudioVqeVoiceFloatFftCfg* fft, float* spectrum);

// Windows fft samples and adds them to `overlap`, whose first `hop` samples are
// then complete.
void overlap_add(const FrameShape& shape, const float* samples, float* overlap);

// Drops the oldest `hop` samples; the newest keep their old values in `history`
// and become 0 in `overlap`.
void shift_history(const FrameShape& shape, float* history);
void shift_overlap(const FrameShape& shape, float* overlap);

// Leaves the Nyquist bin out, and returns the samples in place. Work: 4 * fft + 64 bytes.
void inverse_transform(const FrameShape& shape, AudioVqeVoiceFloatFftCfg* fft, float* spectrum, float* work);
