// What the neural noise reducer, the dereverberation and the multi-microphone
// noise reducer tell each other within one uplink frame. The chain keeps it in
// its handle; it is aligned to 4 bytes only.
#pragma once

#include <cstddef>
#include <cstdint>

struct VqeSharedFloatArea {
    float mask[514];    // magnitude mask of the neural noise reducer; 1 when it is off
    float maskRe[514];  // and its complex form
    float maskIm[514];
    float dereverbSpectrum[1028];  // bins 0 to FFT/2, interleaved
    float multimicWork[514];       // the reducer clears it; nobody reads it
    uint32_t useDereverb;          // 1: gains are applied to dereverbSpectrum
    uint32_t useSetB;              // 1: the second spectra are the ones to clean
    uint32_t noHarmonics;          // 1: none below 2 kHz, so the upper bands may learn their noise
    float highGainMean;            // from 7 to 8 kHz; for diagnosis, like the next two
    float highBinMinimum;          // the least part of a bin from 3 to 4 kHz so far
    float noiseLevel;              // mean bin power / 10000, while the music detector runs
    uint32_t musicHold;            // frames for which the reducer stays gentle
    float musicProbability;        // 0 .. 1
    uint32_t bandIndex;            // that the reducer works on, 0 .. 2
    uint32_t musicDetected;        // 1: the music detector runs
    uint32_t reserved;
};
static_assert(sizeof(VqeSharedFloatArea) == 12380);
static_assert(offsetof(VqeSharedFloatArea, dereverbSpectrum) == 6168);
static_assert(offsetof(VqeSharedFloatArea, useDereverb) == 12336);
static_assert(offsetof(VqeSharedFloatArea, musicHold) == 12360);
static_assert(offsetof(VqeSharedFloatArea, musicDetected) == 12372);
