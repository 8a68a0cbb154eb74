// The beamformer of the float uplink chain, for 4 or 6 microphones in a line at 16 kHz.
//
//   spectra ─┬─► matched in level ──► three fixed beams ──► sidelobe canceller ──► output
//            └─► direction of the loudest source ─────────────────┘ (optional)
//
// The fixed beams are whatever the caller's steering table makes them: side, centre,
// side. The canceller takes out of the centre beam what the side beams hear of sources
// outside a sector around broadside. Angles are degrees from the array's axis: 0 lies
// beyond the last microphone, 90 is broadside. The module adds no delay.
//
// The caller keeps the state, which points into itself, at one address. Spectra must be
// finite: one NaN harms the sound for good.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct BeamformState;

struct __attribute__((packed)) BeamformParams {
    uint16_t micCount;          // 4, 6
    uint16_t spacingMm;         // 0 .. 200; directions are only found well in arrays up to 0.21 m long
    uint16_t sectorBelowDeg;    // 0 .. 90: degrees by which the talker's sector reaches towards 0
    uint16_t sectorAboveDeg;    // 0 .. 90: and towards 180
    uint8_t sidelobeCanceller;  // 0, 1
};
static_assert(sizeof(BeamformParams) == 9);

constexpr uint32_t kBeamformStateBytes = 295088;
constexpr uint32_t kBeamformScratchBytes = 64 * 1024;

// A steering table is float[2][3][micCount][512]: real then imaginary parts, by beam,
// microphone and bin of a 1024-point transform. A beam is the sum of conj(weight) * bin.
constexpr int kSteeringBins = 512;

enum BeamformOutput : int32_t {
    kBeamformCentre = 1,  // into spectrum 0
    kBeamformStereo = 2,  // into 0 and 1: each side beam averaged with the centre
    kBeamformAllBeams = 3,
};

enum BeamformCode : int32_t {
    kBeamformInitNoState = -1,
    kBeamformInitStateMisaligned = -2,
    kBeamformUnknownFftLength = -3,
    kBeamformNoSize = -5,
    kBeamformSizeMisaligned = -6,

    kBeamformSetNoState = -10,
    kBeamformSetStateMisaligned = -11,
    kBeamformSetNoParams = -12,
    kBeamformSetParamsMisaligned = -13,
    kBeamformNoSteering = -14,
    kBeamformSteeringMisaligned = -15,
    kBeamformNotInitialised = -16,
    kBeamformBadMicCount = -17,
    kBeamformSpacingOutOfRange = -18,
    kBeamformSectorBelowOutOfRange = -19,
    kBeamformSectorAboveOutOfRange = -20,
    kBeamformSwitchOutOfRange = -21,

    kBeamformGetNoState = -30,
    kBeamformGetStateMisaligned = -31,
    kBeamformGetNoParams = -32,
    kBeamformGetParamsMisaligned = -33,
    kBeamformGetWithoutParams = -34,

    kBeamformApplyNoState = -40,
    kBeamformApplyStateMisaligned = -41,
    kBeamformGuardBroken = -42,
    kBeamformNoSpectra = -43,
    kBeamformSpectraMisaligned = -44,
    kBeamformNoSpectrum = -45,
    kBeamformSpectrumMisaligned = -46,
    kBeamformNoWeights = -47,
    kBeamformWeightsMisaligned = -48,
    kBeamformUnknownOutput = -49,
    kBeamformNoScratch = -50,
    kBeamformScratchMisaligned = -51,
    kBeamformApplyWithoutParams = -52,
};

extern "C" {

// State, parameters, table, spectra, weights and scratch lie at multiples of 8 bytes.
TALKWELL_API int32_t AudioBeamformGetSize(uint32_t* size);
TALKWELL_API int32_t AudioBeamformInit(BeamformState* state, int32_t fft_length);
TALKWELL_API int32_t AudioBeamformCheckParams(const BeamformParams* params);
// Copies the table and restarts the direction finder; the canceller keeps what it has learnt.
TALKWELL_API int32_t AudioBeamformSetParams(BeamformState* state, const BeamformParams* params, const float* steering);
// Leaves `sidelobeCanceller` as it is.
TALKWELL_API int32_t AudioBeamformGetParams(const BeamformState* state, BeamformParams* params);

// One frame.
//   spectra       one for each microphone, FFT / 2 bins; the first `output_mode` are replaced
//   weights       0 .. 1 for each bin: the canceller learns from 0.6 up, and fades out below 0.2
//   output_mode   a BeamformOutput
TALKWELL_API int32_t AudioBeamformApply(BeamformState* state, float* const* spectra, float* weights,
                                        int32_t output_mode, float* scratch);

}  // extern "C"
