// Four octave energies of a time frame, for the frame detectors. A tree of three
// all-pass half-band splits; of a 16 kHz frame:
//
//   | 0 | 1 |   2   |       3       |
//   0   1   2       4               8 kHz
//
// The bands leak into each other (4 to 13 dB apart): the detectors only watch them change.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

enum AnrSplitMode : int16_t {
    kAnrSplitLowBand = 0,
    kAnrSplitHighBand = 1,  // the upper half of a 32 kHz frame, whose spectrum is upside down
};

// All 0 at the start.
struct AnrSplitterState {
    int32_t allPassQ10[2][3][2];  // [mode][stage][even, odd samples]
};

constexpr int kAnrSplitWorkSamples = 320;

extern "C" {

extern TALKWELL_API const std::array<int16_t, 2> zelvo_anr_RadixFilterBank;

//   frame      80 or 160 samples; ITS NEGATIVE SAMPLES ARE SET TO 0
//   energies   four sums of squared samples, lowest band first, at most 2^30
//   work       kAnrSplitWorkSamples
TALKWELL_API void zelvo_ANR_HmPreProcess(AnrSplitterState* state, int16_t* frame, int32_t* energies, int16_t* work,
                                         int16_t mode, int16_t length);

}  // extern "C"
