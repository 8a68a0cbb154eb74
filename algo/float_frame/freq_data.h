// The record through which the modules of the float chains meet.
//
// For every frame a chain builds these records in its scratch memory and hands
// their addresses to one spectral module after the other.
#pragma once

#include <cstddef>
#include <cstdint>

constexpr int kMaxBands = 3;  // 0-8, 8-16 and 16-24 kHz, each sampled at 16 kHz

// What the entries of each record are. A group has one entry for each channel; what no
// channel fills is null.
//
//   mics   0 ..  7 spectra                 (in the downlink: `in`)
//   refs   0 .. 11 time frames             12 .. 23 spectra
//   out    0 ..  7 set A: processed         8 .. 15 set B: less processed      16 .. 23 time frames
//
// Set A is what the chain sends on. Set B has less of the echo taken out, or none. While the
// comfort noise runs, which compares the two, the reducers before it clean set B instead.
constexpr int kReferenceSpectra = 12;
constexpr int kSetA = 0;
constexpr int kSetB = 8;
constexpr int kTimeFrames = 16;

// A spectrum holds bins 0 to FFT/2, real and imaginary parts interleaved.
struct VqeFreqData {
    float* entries[24][kMaxBands];
    uint16_t bandMode;        // 1: three bands of a 48 kHz frame
    uint16_t echoFlag;        // canceller -> Wiener reducer: 1 while the far end sounds
    float* gains[kMaxBands];  // reducers -> beamformer: no gains, but 1 for each bin with speech, else 0
    float* referenceFrame;    // -> multi-microphone reducer: the first reference, lowest band
    void* reserved[2];

    int bands() const { return bandMode == 1 ? kMaxBands : 1; }
    // set: 0 for set A, 1 for set B.
    float* spectrum(uint32_t set, int channel, int band) const
    {
        return entries[(set == 0 ? kSetA : kSetB) + channel][band];
    }
};
static_assert(sizeof(VqeFreqData) == 632);
static_assert(offsetof(VqeFreqData, bandMode) == 576);
