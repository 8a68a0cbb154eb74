// The music detector of the float chains. It hears one spectrum in every frame, as
// 80 logarithmic Mel energies, and after every 31st says how likely those 31 frames
// were music. In between it repeats its last answer, at first 0. It changes no sound.
//
//   Create ─► Init ─► SetParams ─► Process in every frame ─► Delete
#pragma once

#include <cstddef>
#include <cstdint>

#include "talkwell/export.h"

struct MusicDetectionState;

// Which spectrum of the uplink the detector hears.
enum MusicDetectionMode : int32_t { kMusicBeforeNr = 0, kMusicAfterNr = 1, kMusicOff = 9 };

struct MusicDetectionParams {
    int32_t window;  // frames, not 0 and at most 31; only stored, the network always takes 31
    int32_t mode;    // a MusicDetectionMode; only stored, for the chain
};

struct MusicDetectionVersion {
    char version[96];
    char tag[28];
    char buildTool[96];
};

constexpr size_t kMusicWeightCount = 168353;
constexpr size_t kMusicSpectrumFloats = 1026;

enum MusicDetectionCode : int16_t {
    // Create
    kMusicNoHandle = -1,
    kMusicNoMemory = -2,
    kMusicMemoryTooSmall = -3,
    kMusicMemoryMisaligned = -4,
    // SetParams
    kMusicSetNotInitialised = -10,
    kMusicSetGuardBroken = -11,
    kMusicSetNoState = -12,
    kMusicSetNoParams = -13,
    kMusicNoWeights = -14,
    kMusicSetStateMisaligned = -15,
    kMusicSetParamsMisaligned = -16,
    kMusicWeightsMisaligned = -17,
    // GetParams
    kMusicGetNotInitialised = -20,
    kMusicGetGuardBroken = -21,
    kMusicGetNoState = -22,
    kMusicGetNoParams = -23,
    kMusicGetStateMisaligned = -24,
    kMusicGetParamsMisaligned = -25,
    // Check; the window's code comes from SetParams and GetParams too
    kMusicCheckNoParams = -30,
    kMusicWindowOutOfRange = -31,
    kMusicCheckParamsMisaligned = -32,
    // Init
    kMusicInitNoState = -52,
    kMusicInitStateMisaligned = -53,
    kMusicInitNotCreated = -56,
    // Delete
    kMusicDeleteNoState = -65,
    kMusicDeleteNoHandle = -71,
    kMusicDeleteNotCreated = -72,
    // Process
    kMusicNoSpectrum = -73,
    kMusicNoProbability = -74,
    kMusicNotInitialised = -75,
    kMusicGuardBroken = -77,
    kMusicNoState = -78,
    kMusicStateMisaligned = -79,
};

extern "C" {

extern TALKWELL_API const MusicDetectionParams AUDIOVQE_MUSICDETECTION_PARAMS_TAB;  // the defaults
extern TALKWELL_API const MusicDetectionVersion AUDIOVQE_MUSICDETECTION_VERSION_TAB;

// State, parameters and weights are 8-byte aligned.
TALKWELL_API uint32_t AudioVqeMusicDetectionSize();
TALKWELL_API int32_t AudioVqeMusicDetectionCreate(MusicDetectionState** handle, void* memory, uint32_t size);
TALKWELL_API int16_t AudioVqeMusicDetectionCheck(const MusicDetectionParams* params);
TALKWELL_API int16_t AudioVqeMusicDetectionInit(MusicDetectionState* state);
// Begins a new window. The kMusicWeightCount weights are used where they lie.
TALKWELL_API int16_t AudioVqeMusicDetectionSetParams(MusicDetectionState* state, const MusicDetectionParams* params,
                                                     const float* weights);
TALKWELL_API int16_t AudioVqeMusicDetectionGetParams(const MusicDetectionState* state, MusicDetectionParams* params);
// Reads kMusicSpectrumFloats: a 1024-point frame at 16 kHz. Before SetParams the
// probability (0 .. 1) is not written.
TALKWELL_API int16_t AudioVqeMusicDetectionProcess(MusicDetectionState* state, const float* spectrum,
                                                   float* probability);
TALKWELL_API int16_t AudioVqeMusicDetectionDelete(MusicDetectionState** handle);
TALKWELL_API MusicDetectionVersion AudioVqeMusicDetectionVersion();

}  // extern "C"

int32_t music_detection_mode(const MusicDetectionState* state);
