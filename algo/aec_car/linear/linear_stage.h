// One frame of the canceller, from the microphones' spectra in the common block to
// its output spectra:
//
//   1. the references' new samples become the newest of twelve spectra;
//   2. the adaptive filters subtract each microphone's echo;
//   3. microphone 0's weights tell how late the strongest echo comes;
//   4. what is still coherent with the reference of that time is turned down, by 26 dB
//      at most, once 200 frames have passed;
//   5. what is left of 5 to 7 kHz tells the chain what to leave of the bands above.
#pragma once

#include "algo/aec_car/car_aec_state.h"
#include "algo/aec_car/car_echo_canceller.h"
#include "algo/aec_car/framing.h"
#include "algo/aec_car/linear/adaptive_filters.h"
#include "talkwell/export.h"

// Holds nothing between frames.
struct CarAecWork {
    float frame[car_aec::kSpectrumFloats];  // a windowed reference, later an echo estimate
    float mic[car_aec::kSpectrumFloats];
    float error[car_aec::kSpectrumFloats];
    float secondOut[car_aec::kSpectrumFloats];
    CarAecFilterWork filters;
};
static_assert(sizeof(CarAecWork) == kCarAecWorkBytes);

extern "C" {

// Up to four microphones. The references have state->hop samples; `ref1` is read only
// when the state has two.
TALKWELL_API void ZelvoSreCarAecProcess(SreCarAecState* state, SreCarAecCommon* common, CarAecWork* work,
                                        const int16_t* ref0, const int16_t* ref1, int32_t microphones);

TALKWELL_API void ZelvoSreCarAecRefbufferRefresh(SreCarAecState* state, const int16_t* ref0, const int16_t* ref1);
TALKWELL_API void ZelvoSreCarAecAddWin(SreCarAecState* state, SreCarAecCommon* common, CarAecWork* work);
TALKWELL_API void ZelvoSreCarAecFilterDelayEstimate(SreCarAecState* state);
TALKWELL_API void ZelvoSreCarAecNlpCoherence(const SreCarAecState* state, SreCarAecCoherenceStats* stats,
                                             const float* mic, const float* reference, const float* error);

}  // extern "C"
