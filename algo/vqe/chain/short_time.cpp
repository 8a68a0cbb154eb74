/*
 * Cuts a signal into overlapping windowed spectra and joins spectra back into samples. On the way
 * in, the caller shifts the history, fills its last `hop` samples and then analyses it. On the way
 * back it inverts the spectrum, adds it to the overlap, reads the first `hop` samples and only
 * then shifts. The buffers belong to the caller.
 */
#include "algo/vqe/chain/short_time.h"

#include <algorithm>

#include "algo/float_frame/windows.h"

void analyse_frame(const FrameShape& shape, const float* history, AudioVqeVoiceFloatFftCfg* fft, float* spectrum)
{
    const float* window = shape.fft == 512 ? AUDIO_VQE_VOICE_WA_512.data() : AUDIO_VQE_VOICE_WA_1024.data();
    for (uint32_t i = 0; i < shape.window; ++i) {
        spectrum[i] = window[i] * history[i];
    }
    // With a window of 480 and an FFT of 512 this clears 34 floats: 32 of padding and 2 for the
    // last bin.
    std::fill(spectrum + shape.window, spectrum + shape.fft + 2, 0.0f);
    AudioVqeVoiceFloatFftR2cFloat32Neon(spectrum, spectrum, fft, nullptr);
}

void overlap_add(const FrameShape& shape, const float* samples, float* overlap)
{
    const float* window = shape.fft == 512 ? AUDIO_VQE_VOICE_WS_512.data() : AUDIO_VQE_VOICE_WS_1024.data();
    for (uint32_t i = 0; i < shape.window; ++i) {
        overlap[i] += window[i] * samples[i];
    }
}

void shift_history(const FrameShape& shape, float* history)
{
    // The ranges overlap, which std::copy allows because the target starts before the source.
    std::copy(history + shape.hop, history + shape.window, history);
}

void shift_overlap(const FrameShape& shape, float* overlap)
{
    std::copy(overlap + shape.hop, overlap + shape.window, overlap);
    std::fill(overlap + shape.window - shape.hop, overlap + shape.window, 0.0f);
}

void inverse_transform(const FrameShape& shape, AudioVqeVoiceFloatFftCfg* fft, float* spectrum, float* work)
{
    spectrum[shape.fft] = 0.0f;
    spectrum[shape.fft + 1] = 0.0f;
    CarAudioVqeVoiceFloatFftC2rFloat32Neon(spectrum, spectrum, fft, work);
    const float scale = 1.0f / static_cast<float>(shape.fft);  // a power of two, so the products are exact
    for (uint32_t i = 0; i < shape.fft; ++i) {
        spectrum[i] *= scale;
    }
}
