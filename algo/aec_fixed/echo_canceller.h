// Takes the loudspeaker's echo out of the main microphone, at 8 or 16 kHz: from that
// microphone's spectrum and the far end's samples to `aecOut` of the shared record.
#pragma once

#include <cstdint>
#include <span>

#include "talkwell/export.h"

struct AudioAecState;
struct AudioCommonState;

// Bytes to reserve for a state, by band: with one reference, and with two.
constexpr uint32_t kAudioAecStateBytes[2] = {52920, 99840};
constexpr uint32_t kAudioAecDualStateBytes[2] = {74504, 142832};

// As a parameter set holds them; bit fields from the lowest bit up.
struct [[gnu::packed]] AudioAecParams {
    int8_t refDelayMs;  // 60 at most
    int8_t postGainA;
    uint16_t hnlmBitsA;  // hnlmFlagA (1), hnlmUpExp1 ... 3 (5 each, 23 at most)
    uint16_t hnlmBitsB;  // hnlmFlagB (1), hnlmUpExp4 ... 6
    int16_t resEstLevel;
    uint16_t erlBitsAB;  // erlThA, erlThB (6 each)
    uint16_t erlBitsCD;  // erlThC, erlThD
    uint8_t dtdPeakMin;  // 21 at most
    uint8_t dtdMicLevel;
    uint16_t dtdFarLevel;
    uint16_t postBitsAB;    // postA, postB (6 each), postStepA (4)
    uint16_t postBitsC;     // postC, refSwap (6 each), postStepB (4)
    uint8_t postByteC;      // 128 at most
    uint8_t postByteD;      // 14 at most
    uint16_t residualBits;  // resMode (3), resLevel (8), postByteE (5)
    // postStepC, postStepD (4 each), partitionsExtra (2), postFlagF, kalmanAlways, nlmsRefilter,
    // nlmsStepMode (2), resFlag
    uint16_t filterBits;
};
static_assert(sizeof(AudioAecParams) == 26);

// The state's hnlmUpExp1 ... 3, which the hands-free chain raises between frames.
constexpr int16_t kAudioAecMaxBandLimit = 23;
std::span<int16_t, 3> aec_band_limits(AudioAecState* state);

extern "C" {

// band: 0 for 8 kHz, 1 for 16 kHz. dual: 1 for two references, which only device mode 1 uses.
TALKWELL_API int32_t AudioAecInit(AudioAecState* state, int16_t band, int16_t device_mode, int16_t dual);
TALKWELL_API int32_t AudioAecSetParams(AudioAecState* state, const AudioAecParams* params);
TALKWELL_API int32_t AudioAecGetParams(const AudioAecState* state, AudioAecParams* params);
// `mic` isn't read. `reference` is the shared record's refFrame.
TALKWELL_API int32_t AudioAecApply(AudioAecState* state, AudioCommonState* common, void* scratch, const int16_t* mic,
                                   const int16_t* reference);

}  // extern "C"
