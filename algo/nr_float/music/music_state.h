// The music detector's state and its features.
#pragma once

#include <array>
#include <cstdint>

#include "algo/nr_float/music/music_detection.h"
#include "algo/nr_float/music/music_network.h"

// The bins in which a Mel band has a weight.
struct MusicMelBand {
    int32_t firstBin;
    int32_t lastBin;
};

enum MusicDetectionTag : uint32_t {
    kMusicCreated = 0x41474343,
    kMusicInitialised = 0x41474349,
    kMusicReady = 0x41474351,
    kMusicDeleted = 0x41474350,
};

struct MusicDetectionState {
    uint32_t tag;
    int32_t frameCount;
    int32_t warmUp;  // the same, up to 31
    int32_t fftSize;
    int32_t rate;  // Hz
    int32_t melBands;
    int32_t window;  // the parameter, frames
    int32_t reservedAfterWindow;
    const MusicMelBand* melIdx;
    const double* melBasis;
    int32_t mode;  // a MusicDetectionMode
    int32_t reservedAfterMode;
    MusicDetectionNet net;
    uint8_t reserved[16388];
    uint32_t guards[5];
};
static_assert(sizeof(MusicDetectionState) == 98680 && offsetof(MusicDetectionState, guards) == 98680 - 20);

extern "C" {

// Triangles of equal area from 0 to 8 kHz, evenly spaced on the Mel scale that is
// linear up to 1 kHz and logarithmic above. The weights stand band after band.
extern TALKWELL_API const std::array<MusicMelBand, kMusicMelBands> AUDIOVQE_MUSICDETECTION_MEL_IDX;
extern TALKWELL_API const std::array<double, 1001> AUDIOVQE_MUSICDETECTION_MEL_BASIS;

// The natural logarithm of the power in each of the first `bands` Mel bands.
TALKWELL_API void AudioVqeMusicDetectionLogMel(const MusicDetectionState* state, const float* power, float* out,
                                               int32_t bands);
// Process without its checks.
TALKWELL_API void AudioVqeMusicDetectionMainProcess(MusicDetectionState* state, const float* spectrum,
                                                    float* probability);

}  // extern "C"
