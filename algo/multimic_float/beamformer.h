// The beamformer of the float uplink chain, with its direction finding.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct BeamformState;

struct __attribute__((packed)) BeamformParams {
    uint16_t micCount;
    uint16_t spacingMm;
    int16_t sectorA;  // degrees
    int16_t sectorB;
    uint8_t sidelobeCanceller;
};
static_assert(sizeof(BeamformParams) == 9);

extern "C" {

TALKWELL_API int32_t AudioBeamformGetSize(uint32_t* size);
TALKWELL_API int32_t AudioBeamformInit(BeamformState* state, int32_t fft_length);
TALKWELL_API int32_t AudioBeamformSetParams(BeamformState* state, const BeamformParams* params, const float* steering);
// spectra: one for each microphone of the steering table, changed in place.
TALKWELL_API int32_t AudioBeamformApply(BeamformState* state, float* const* spectra, float* weights,
                                        int32_t output_mode, float* scratch);

}  // extern "C"
