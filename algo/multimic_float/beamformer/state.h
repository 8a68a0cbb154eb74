// What the beamformer remembers, and its stages. Spectra are interleaved and have the
// state's count of bins; arguments are trusted.
#pragma once

#include <cstdint>

#include "algo/float_frame/harmonics.h"
#include "algo/multimic_float/beamformer/beamformer.h"
#include "algo/multimic_float/beamformer/direction.h"

namespace mic_array {

constexpr uint32_t kGuard = 0x5a5a;
constexpr int kTaps = 3;
constexpr float kLeastPower = 1.0e-30f;
constexpr int16_t kBroadside = 90;

enum Beam { kFirstSide, kCentre, kSecondSide, kBeams };
enum Phase : int32_t { kInitialised = 1, kReady = 2 };

using Spectrum = float[2 * kMostBins];

}  // namespace mic_array

// Three frames long in each bin. Real and imaginary parts lie apart here.
struct BeamformFilter {
    struct Parts {
        float re[mic_array::kMostBins];
        float im[mic_array::kMostBins];
    };
    Parts input[mic_array::kTaps];  // newest first
    Parts weight[mic_array::kTaps];
    float errorPower[mic_array::kMostBins];   // smoothed
    float uncertainty[mic_array::kMostBins];  // of the weights: the less, the more an error slows them
};

struct alignas(8) BeamformState {
    uint32_t guard1, guard2;
    int16_t bins;
    int16_t fftLength;
    int16_t micCount;
    float spacingM;
    float sectorFromDeg, sectorToDeg;  // degrees, both outside
    int32_t cancellerOn;
    mic_array::Phase phase;
    float magnitude[mic_array::kMostMics][mic_array::kMostBins];  // smoothed
    AudioVoiceHarmState harmonics;
    DoaState direction;
    BeamformFilter blocking[2];    // take the talker out of the side beams
    BeamformFilter cancelling[2];  // take what is left of them out of the centre
    mic_array::Spectrum cancelled;
    uint32_t guard3, guard4, guard5;
    float steering[2 * mic_array::kBeams * mic_array::kMostMics * kSteeringBins];  // rows of `bins`
};
static_assert(sizeof(BeamformState) <= kBeamformStateBytes);

struct BeamformCancellerWork {
    float beamPower[mic_array::kBeams][mic_array::kMostBins];
    mic_array::Spectrum blocked[2];
    float blockedPower[2][mic_array::kMostBins];
    mic_array::Spectrum halfCancelled;
    float cancelledPower[2][mic_array::kMostBins];
    uint8_t blockingStep[mic_array::kMostBins];
    uint8_t sideDominates[mic_array::kMostBins];
    uint8_t cancellingStep[mic_array::kMostBins];
    AudioVoiceHarmWork harmonics;
};

// The scratch of a frame.
struct BeamformWork {
    mic_array::Spectrum beams[mic_array::kBeams];
    union {
        mic_array::Spectrum matched[mic_array::kMostMics];
        DoaWork direction;
        BeamformCancellerWork canceller;
    };
};
static_assert(sizeof(BeamformWork) <= kBeamformScratchBytes);

extern "C" {

// ==== fixed_beams.cpp ====

// Leaves the beams in `work`. Returns the direction, or 90 when the canceller is off.
TALKWELL_API int16_t Zelvo_BF_Process(BeamformState* state, const float* const* spectra, BeamformWork* work);
TALKWELL_API void Zelvo_BF_GetMicData(BeamformState* state, const float* const* spectra, mic_array::Spectrum* matched);
TALKWELL_API void Zelvo_BF_SDB(const BeamformState* state, const mic_array::Spectrum* matched,
                               mic_array::Spectrum* beams);

// ==== sidelobe_canceller.cpp ====

// Leaves the refined centre beam in state->cancelled.
TALKWELL_API void Zelvo_BF_GSC(BeamformState* state, const mic_array::Spectrum* beams, const float* weights,
                               int32_t in_sector, BeamformCancellerWork* work);
// error = desired less its prediction from `input`. step: 0, 1 or 2 for each bin.
TALKWELL_API void Zelvo_Adaptive_Filter(const BeamformState* state, BeamformFilter* filter, const float* desired,
                                        const float* input, const uint8_t* step, float* error, float* error_power);
TALKWELL_API void AudioCalPow(const float* spectrum, float* power, int32_t bins);  // never 0

}  // extern "C"
