// The record through which the modules of the float chains meet.
//
// For every frame a chain builds these records in its scratch memory and hands
// their addresses to one spectral module after the other.
#pragma once

#include <cstddef>
#include <cstdint>

constexpr int kMaxBands = 3;  // 0-8, 8-16 and 16-24 kHz, each sampled at 16 kHz

// First entries of the groups in a record.
//                     microphones      references       output
//   0 ..  7           spectra          time frames      processed spectra (set A)
//   8 .. 15           -                (0 .. 11)        less processed ones (set B)
//  16 .. 23           -                spectra from 12  time frames
constexpr int kSetA = 0;
constexpr int kSetB = 8;
constexpr int kTimeFrames = 16;
constexpr int kReferenceSpectra = 12;

// A spectrum holds bins 0 to FFT/2, real and imaginary parts interleaved. What
// no channel fills is null.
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
