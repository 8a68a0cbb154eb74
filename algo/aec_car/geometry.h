// The sizes that the car's echo canceller is built for.
#pragma once

namespace car_aec {

constexpr int kRateHz = 16000;
constexpr int kFftLength = 512;
constexpr int kBins = kFftLength / 2;            // of 31.25 Hz; the Nyquist bin is not processed
constexpr int kSpectrumFloats = kFftLength + 2;  // with it

// A frame and its window, in samples.
constexpr int kHop8ms = 128;
constexpr int kWindow8ms = 512;
constexpr int kHop10ms = 160;
constexpr int kWindow10ms = 480;

constexpr int kReferences = 2;
constexpr int kMaxMicrophones = 4;
constexpr int kFilterBlocks = 24;   // the first 8 are prepared
constexpr int kPartitions = 12;     // of one frame each: 96 ms of echo path
constexpr int kRingSamples = 1440;  // 90 ms

}  // namespace car_aec
