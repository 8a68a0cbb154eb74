// The neural music detector of the float chains.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct MusicDetectionState;

// Which spectrum the detector hears.
enum MusicDetectionMode : int32_t { kMusicBeforeNr = 0, kMusicAfterNr = 1, kMusicOff = 9 };

struct MusicDetectionParams {
    int32_t window;  // frames between two runs of the network, 1 .. 31
    int32_t mode;    // a MusicDetectionMode
};

extern "C" {

TALKWELL_API uint32_t AudioVqeMusicDetectionSize();
TALKWELL_API int32_t AudioVqeMusicDetectionCreate(MusicDetectionState** handle, void* memory, uint32_t size);
TALKWELL_API int16_t AudioVqeMusicDetectionCheck(const MusicDetectionParams* params);
TALKWELL_API int16_t AudioVqeMusicDetectionInit(MusicDetectionState* state);
TALKWELL_API int16_t AudioVqeMusicDetectionSetParams(MusicDetectionState* state, const MusicDetectionParams* params,
                                                     const float* weights);
// Reads 1026 floats. Writes the probability (0 .. 1) when the network ran.
TALKWELL_API int16_t AudioVqeMusicDetectionProcess(MusicDetectionState* state, const float* spectrum,
                                                   float* probability);

}  // extern "C"

int32_t music_detection_mode(const MusicDetectionState* state);
