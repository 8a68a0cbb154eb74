/*
 * Replaces the float echo canceller and the neural residual echo. Each apply call records the
 * tones it was handed, and the two that produce output lower the spectra, so that later modules
 * show in their own records whose output they received.
 */
#include <algorithm>

#include "algo/aec_float/echo_canceller.h"
#include "algo/aec_float/neural/neural_residual_echo.h"
#include "algo/vqe/fake_modules/fake_modules.h"

extern "C" {

uint32_t AudioVqeAecGetSize()
{
    return kFakeStateBytes;
}
int32_t AudioVqeAecInit(AudioVqeAecState*, uint16_t, uint16_t, uint8_t, int16_t, int16_t)
{
    return 0;
}
int32_t AudioVqeAecSetParams(AudioVqeAecState*, const AudioVqeAecParams*)
{
    return answer("set echo canceller");
}
int32_t AudioVqeAecApply(AudioVqeAecState*, VqeFreqData* mics, VqeFreqData* refs, VqeFreqData* out, float*)
{
    // Ends early when the second channel has no spectrum. A tone of 8000 leaves 4000 in set A and
    // 1000 in set B, so the two sets can be told apart as -6 and -18.
    for (int mic = 0; mic < 2 && out->entries[mic][0] != nullptr; ++mic) {
        std::copy_n(mics->entries[mic][0], 1026, out->entries[kSetA + mic][0]);
        halve(out->entries[kSetA + mic][0]);
        std::copy_n(out->entries[kSetA + mic][0], 1026, out->entries[kSetB + mic][0]);
        halve(out->entries[kSetB + mic][0]);
        halve(out->entries[kSetB + mic][0]);
    }
    return answer("echo canceller", hear(mics->entries, 2), " against ", hear(refs->entries[0][0], 256, 16000));
}
int32_t AudioVqeAecRefAddWinApply(AudioVqeAecState*, VqeFreqData*, VqeFreqData* refs, VqeFreqData*, float*)
{
    return answer("reference windows", hear(refs->entries[0][0], 256, 16000));
}

// Without `extern` a constant has internal linkage in C++, and other files could not link to it.
extern const AudioVqeAiResParams AUDIO_VQE_AIRES_CFG_TAB = {};

int32_t AudioVqeVoiceAiResGetSize(uint32_t* size)
{
    return take_size(size);
}
int32_t AudioVqeVoiceAiResInit(AudioVqeAiResState*, int32_t, int32_t, int32_t)
{
    return 0;
}
int32_t AudioVqeVoiceAiResSetParams(AudioVqeAiResState*, const AudioVqeAiResParams*, const float*, int32_t, int32_t)
{
    return answer("set residual echo");
}
int32_t AudioVqeVoiceAiResApply(AudioVqeAiResState*, SreCarAecState*, const VqeFreqData*, VqeFreqData* out, float*)
{
    // Heard before the halving, so that the record shows the input and not the output.
    const std::string heard = hear(out->entries, 2);
    halve_set_a(out, 2);
    return answer("residual echo", heard);
}

}  // extern "C"

void aec_set_counts(AudioVqeAecState*, int outputs, int microphones, int references)
{
    answer("echo canceller's channels", outputs, " ", microphones, " ", references);
}
void aec_set_zero_crossing_rate(AudioVqeAecState*, float rate)
{
    // Turned from a rate into a count over 256 samples: 0.0625 reads as 16.
    answer("zero crossings", rate * 256);
}
