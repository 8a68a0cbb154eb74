// What the car's echo canceller remembers: the far end's past, the filters of
// every microphone, and at its end the coherences that it shares with the neural
// residual-echo suppressor.
//
// Spectra are interleaved (re, im) and keep the 16-bit scale of the samples; powers
// are their squares. The state points into itself: it can't be copied or moved.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algo/aec_car/geometry.h"
#include "algo/aec_car/nonlinear/nonlinear_state.h"

// The echo path from one reference to one microphone, learnt twice: by a careful
// NLMS filter and by a quick Kalman filter. Partition j belongs to the reference
// spectrum of j frames ago.
struct SreCarAecFilterBlock {
    uint16_t stepValue;   // 0 .. 1024; only reported back
    float covarianceMin;  // bounds of kalmanCovariance
    float covarianceMax;
    float nlmsStep;      // mu
    int16_t partitions;  // 0 .. 12
    const int16_t* referenceRing;
    const float (*referenceHistory)[car_aec::kSpectrumFloats];
    const float* referencePower;

    float nlmsWeights[car_aec::kPartitions][2 * car_aec::kBins];
    float slowErrorPower[car_aec::kBins];  // of the NLMS error, over 400 ms
    float fastErrorPower[car_aec::kBins];  // and over 50 ms

    float kalmanErrorPower[car_aec::kBins];
    float kalmanWeights[car_aec::kPartitions][2 * car_aec::kBins];
    float kalmanCovariance[car_aec::kPartitions][car_aec::kBins];    // how unsure each weight is
    float kalmanProcessNoise[car_aec::kPartitions][car_aec::kBins];  // how much it moved of late
};

// One microphone's averages over 8 frames. The reference is reference 0, delayed
// as its echo is.
struct SreCarAecCoherenceStats {
    float errorPower[car_aec::kBins + 2];
    float micPower[car_aec::kBins + 2];
    float referencePower[car_aec::kBins + 2];
    float referenceByMic[car_aec::kSpectrumFloats];  // X conj(M)
    float referenceByError[car_aec::kSpectrumFloats];
};

// The neural residual-echo suppressor rewrites the three arrays in place, later in
// the same frame.
struct SreCarAecSuppressionGains {
    // With the delayed reference, 0 .. 1, of the last microphone.
    float errorCoherence[car_aec::kBins];
    float micCoherence[car_aec::kBins];
    float combinedGain[car_aec::kBins];  // (1 - mic) (1 - error); the suppressor's own
    uint8_t nlpOn;                       // 1: the suppressor works on the arrays
    uint8_t selector;                    // outputs 2 and 3: 0 the linear errors, else the microphones
    // One for each 32 bins: 0 .. 7 for errorCoherence, 8 .. 15 for micCoherence.
    float factors[16];
};

struct SreCarAecState {
    // Switches: 1 is on.
    int16_t twoReferences;
    int16_t kalmanOn;
    int16_t coherenceOn;
    int16_t delayPartitions;  // how many the delay estimate searches
    int16_t reservedLevel;    // always 0
    int32_t frameCount;       // 1 during the first frame; stops short of the largest value

    int16_t rateHz;
    int16_t micCount;  // how many have prepared filter blocks
    int16_t fftLen;
    int16_t hop;        // samples of a frame; follows the common block
    int16_t windowLen;  // of the references, samples
    int16_t hopLog2;    // rounded down; these two are not read
    int16_t fftLog2;
    int16_t binCount;        // 256: all but the Nyquist bin
    float pitchThreshold;    // of the nonlinear stage: a cepstral value above it is a pitch
    int16_t reservedConfig;  // 4; not read

    int16_t referenceRing[car_aec::kReferences][car_aec::kRingSamples];
    // Slot (newestSlot + j) mod 12 holds the spectrum of j frames ago.
    float referenceHistory[car_aec::kReferences][car_aec::kPartitions][car_aec::kSpectrumFloats];
    float referencePower[car_aec::kReferences][car_aec::kBins];  // smoothed over 10 frames
    int16_t newestSlot;
    int16_t ringWriteOffset;  // always 0
    int16_t ringPosition;     // where the newest frame begins
    int16_t delaySlot;        // the history slot that lines up with the strongest echo
    int16_t delayFirstBin;    // the bins that the delay estimate weighs, both included
    int16_t delayLastBin;

    // Microphone m has block 2m for reference 0 and 2m + 1 for reference 1.
    SreCarAecFilterBlock filters[car_aec::kFilterBlocks];
    SreCarAecCoherenceStats coherence[car_aec::kMaxMicrophones];

    int16_t reservedGainsQ15[1792];  // 32767; not read

    int16_t keepLowBands;    // 0: the references exchange their bins below 400 Hz
    int16_t recomputeError;  // 1: the error is taken again after the weights have changed
    int16_t outputGainOn;    // not 0: the filters' second output passes the bin gains

    CarAecNonlinearState nonlinear;
    uint8_t spare[58596 - sizeof(CarAecNonlinearState)];  // hosts size their memory for the whole

    SreCarAecSuppressionGains suppression;
};
static_assert(sizeof(SreCarAecState) == 1995720);
static_assert(sizeof(SreCarAecState) - offsetof(SreCarAecState, suppression) - sizeof(SreCarAecSuppressionGains) < 8);
