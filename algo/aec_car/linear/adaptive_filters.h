// The filters that learn the echo paths, bin by bin, over the last twelve spectra of
// each reference.
//
// Two kinds run side by side. The NLMS filter takes tiny steps and clips its error, so
// that a near talker hardly moves it. The Kalman filter steps as far as it is unsure,
// and finds a new path within half a second. In each bin the smaller error is passed
// on, and never more than the microphone had.
//
// Spectra have 257 interleaved bins and must not overlap.
#pragma once

#include "algo/aec_car/car_aec_state.h"
#include "talkwell/export.h"

struct CarAecKalmanScratch {
    float denominator[car_aec::kBins];
    // Of each partition, two spectra's widths apart.
    float referencePower[(2 * car_aec::kPartitions - 1) * car_aec::kBins];
};

struct CarAecFilterWork {
    float kalmanError[car_aec::kSpectrumFloats];
    float binGain[car_aec::kSpectrumFloats];  // of the second output: all 1
    float errorPower[2 * car_aec::kBins];
    float kalmanPower[2 * car_aec::kBins];  // in the end the microphone's
    CarAecKalmanScratch kalman;
};
static_assert(sizeof(CarAecFilterWork) == 32784);

extern "C" {

// One frame of one microphone against both references. `second_out` is the error once
// more; `echo` is left with the NLMS estimate of the LAST reference alone.
TALKWELL_API void ZelvoSreCarAecTwoAdaptivefilterHybird(SreCarAecState* state, SreCarAecFilterBlock* block0,
                                                        SreCarAecFilterBlock* block1, CarAecFilterWork* work,
                                                        const float* mic, float* error, float* second_out, float* echo);

// echo = the reference through the NLMS weights, error = mic - echo. `error` may be `mic`.
TALKWELL_API void ZelvoSreCarAecFilter(const SreCarAecState* state, const SreCarAecFilterBlock* block, const float* mic,
                                       float* error, float* echo);

// Both correct the weights by the error that they left.
TALKWELL_API void ZelvoSreCarAecFilterUpdateNlms(const SreCarAecState* state, SreCarAecFilterBlock* block,
                                                 const float* error, const float* error_power);
TALKWELL_API void ZelvoSreCarAecUpdateKalman(const SreCarAecState* state, SreCarAecFilterBlock* block,
                                             const float* error, CarAecKalmanScratch* scratch);

// ---- For hosts: nothing in the library calls these ----

// ZelvoSreCarAecTwoAdaptivefilterHybird with the NLMS weights frozen.
TALKWELL_API decltype(ZelvoSreCarAecTwoAdaptivefilterHybird) ZelvoSreCarAecTwoAdaptivefilterHybird2;
// And against one reference.
TALKWELL_API void ZelvoSreCarAecTwoAdaptivefilter(SreCarAecState* state, SreCarAecFilterBlock* block,
                                                  CarAecFilterWork* work, const float* mic, float* error,
                                                  float* second_out, float* echo);
// ZelvoSreCarAecFilter through any 12 x 256 weights; clears the Nyquist bins as well.
TALKWELL_API void ZelvoSreCarAecFilter0(const SreCarAecState* state, const SreCarAecFilterBlock* block,
                                        const float (*weights)[2 * car_aec::kBins], const float* mic, float* error,
                                        float* echo);
// Filtering and update of the Kalman filters of two references, or of one.
TALKWELL_API void ZelvoSreCarAecKalmanHybird(const SreCarAecState* state, SreCarAecFilterBlock* block0,
                                             SreCarAecFilterBlock* block1, const float* mic, float* error_power,
                                             float* error, CarAecKalmanScratch* scratch);
TALKWELL_API void ZelvoSreCarAecKalman(const SreCarAecState* state, SreCarAecFilterBlock* block, const float* mic,
                                       float* error_power, float* error, CarAecKalmanScratch* scratch);

}  // extern "C"
