// The neural suppressor of the echo that the car echo canceller leaves.
#pragma once

#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "talkwell/export.h"

// Declares the C interface of the suppressor: the caller asks for the size, supplies that memory
// itself, initialises it, hands over parameters and weights, then applies it to spectra. Both
// state types stay opaque here, so callers can hold only pointers to them.
struct AudioVqeAiResState;
struct SreCarAecState;  // of the car's echo canceller

struct AudioVqeAiResParams {
    uint8_t nlpOn;
    uint8_t forceGain;
    uint8_t postGainOn;
    uint8_t depthOn;
    uint8_t reserved4[4];
    uint16_t nlpLowHz;
    uint16_t nlpHighHz;
    uint8_t reserved12;
    uint8_t reserved13;
    uint16_t factorA;  // thousandths
    uint16_t factorB;
    uint16_t depthFactor;  // hundredths
    uint16_t factorC;
    uint16_t factorD;
    uint8_t reserved24[16];
};
// There is no padding, because each uint16_t falls on an even offset: factorD ends at byte 24, and
// reserved24 fills the last 16. The number in a reserved field's name is its offset.
static_assert(sizeof(AudioVqeAiResParams) == 40);

extern "C" {

extern TALKWELL_API const AudioVqeAiResParams AUDIO_VQE_AIRES_CFG_TAB;  // the only set in use

TALKWELL_API int32_t AudioVqeVoiceAiResGetSize(uint32_t* size);
TALKWELL_API int32_t AudioVqeVoiceAiResInit(AudioVqeAiResState* state, int32_t channels, int32_t fft_size,
                                            int32_t rate);
// Pointers are tested in the order state, params, weights, and the first null one decides the
// negative code.
TALKWELL_API int32_t AudioVqeVoiceAiResSetParams(AudioVqeAiResState* state, const AudioVqeAiResParams* params,
                                                 const float* weights, int32_t fft_size, int32_t rate);
TALKWELL_API int32_t AudioVqeVoiceAiResApply(AudioVqeAiResState* state, SreCarAecState* car, const VqeFreqData* refs,
                                             VqeFreqData* out, float* scratch);

}  // extern "C"
