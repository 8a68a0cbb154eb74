// The downlink's multi-band compressor: two compressors with fixed curves on the equaliser's spectrum.
//
//   gate     bands end at 400, 800, 1650, 2516, 5516 Hz; lowers a band that holds nothing but its noise
//   ceiling  bands end at 300, 1800 Hz; all but transparent
//
// Each of the two takes from a band what it exceeds full scale by, so together they take twice that.
// Only the gate has parameters.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioDdrcState;

enum AudioDdrcCode : int32_t {
    kAudioDdrcOk = 0,
    kAudioDdrcNoiseCeilingOutOfRange = -2,
};

constexpr uint32_t kAudioDdrcStateBytes = 3744;
constexpr int kAudioDdrcOffsets = 7;

struct AudioDdrcParams {
    uint8_t gateDepthDb;    // 0 ... 255: by which a band of noise alone is lowered; deeper pumps more
    uint8_t noiseRiseQ10;   // 0 ... 255: share of its distance that a noise level rises in a frame without voice
    int8_t noiseCeilingDb;  // -55 ... 0: nothing louder is taken for noise
};
static_assert(sizeof(AudioDdrcParams) == 3);

// What SetParams would refuse of a record.
int32_t ddrc_check_params(const AudioDdrcParams& params);

// Process-wide: see Zelvo_D_DRC_Apply.
extern bool g_ddrcHasRun;

extern "C" {

TALKWELL_API int32_t AudioDdrcInit(AudioDdrcState* state, uint16_t rate_index);
TALKWELL_API int32_t AudioDdrcSetParams(AudioDdrcState* state, const AudioDdrcParams* params);
TALKWELL_API int32_t AudioDdrcGetParams(const AudioDdrcState* state, AudioDdrcParams* params);
// The noise levels move with every change of the offsets (one for each band) and of `level` (all
// bands), both read as dB in Q19. work: 2N + 262 words. The exponent stays as it is.
//
// Process-wide (g_ddrcHasRun): the very first call takes its `level` as the one before it.
TALKWELL_API int32_t Zelvo_D_DRC_Apply(AudioDdrcState* state, int32_t* spectrum, int32_t exponent, int32_t voiced,
                                       const int32_t* offsets, int32_t level, int32_t* work);

}  // extern "C"
