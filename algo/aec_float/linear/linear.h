// The linear stages: adaptive filters that predict the echo bin by bin and take it
// away from the microphone's spectrum.
//
// A filter is a sum of partitions. Partition p has a row of coefficients W_p and reads
// the spectrum X_p that one of the references had some frames ago:
//
//   echo[k] = W_0[k]·X_0[k] + W_1[k]·X_1[k] + ...
//
// A stage runs two such filters on the same input. The NLMS filter takes small, even
// steps; the Kalman filter takes large ones where it is unsure of its coefficients
// and small ones where the error is louder than it can explain (the near talker).
//
// Spectra here have binCount + 1 bins. The top one is filtered, but never adapted.
#pragma once

#include <cstdint>

#include "algo/aec_float/bins.h"
#include "talkwell/export.h"

struct AudioVqeAecState;

namespace aec_float {

constexpr int kMaxStages = 2;
constexpr int kMaxStagePartitions = 30;
constexpr int kMaxPartitions = kMaxStages * kMaxStagePartitions;  // of one kind of filter and one microphone

// A Kalman filter's mode. In any other, each bin adapts as far as its flag says.
constexpr int16_t kAllBinsAdapt = 1;

struct Partitions {
    int16_t partCount;
    int16_t fixedDelay;                     // frames, added to every partDelay
    int16_t partChan[kMaxPartitions];       // which reference
    int16_t partDelay[kMaxPartitions];      // frames
    const float* partSpec[kMaxPartitions];  // this frame's X_p, in the ring
};

// The rows of one microphone's filters, fftLen + 2 floats apart.
struct CoefficientPools {
    static constexpr int kFloats = kMaxPartitions * (kMaxFftLength + 2);

    float nlmsCoef[kFloats];
    float klmCoef[kFloats];
    float klmCov[kFloats];
    float klmProcNoise[kFloats];
};

}  // namespace aec_float

struct AecNlmsRecord : aec_float::Partitions {
    float* coef;
    const float* normPower;        // smoothed power of the reference with the stage's number
    aec_float::PerBin errPowFast;  // averages of the error's power
    aec_float::PerBin errPowSlow;
    int16_t binCount;
    float mu;     // step size
    float clamp;  // largest magnitude of the normalised error
};

struct AecKalmanRecord : aec_float::Partitions {
    int16_t binCount;
    int16_t mode;  // kAllBinsAdapt
    int32_t frameCount;
    float smoothA;     // weight of the new error power in errPsd
    float alpha;       // the filter aims at alpha times its input
    int32_t splitBin;  // the Lo floors hold below it, the Hi floors from it up
    float factorFloorLo;
    float factorFloorHi;
    float covFloorLo;
    float covFloorHi;
    float* coef;
    float* cov;          // how unsure the filter is of each coefficient
    float* procNoise;    // how fast each has lately moved
    int32_t coefStride;  // floats from row to row
    int32_t covStride;
    aec_float::PerBinWithTop errPsd;
    aec_float::PerBinWithTop posteriorFactor;  // what the latest update left of the error, floor .. 1
};

struct AecStageBlock {
    int16_t aPosteriori;  // 1: the main output is the error after the update
    float inputGain;
    AecNlmsRecord* nlms;
    AecKalmanRecord* kalman;
};

struct AecArrayFilterShape {
    int32_t firstBin;
    int32_t lastBin;
    int32_t firstCoefBin;  // goes with the first bin that is computed
    int32_t lastCoefBin;
    int32_t rowStride;  // floats
    int32_t partitions;
    int32_t conjugate;  // 1: filter with conj(W_p)
};

namespace aec_float {

// Points partSpec at this frame's slots of the ring.
void find_partition_spectra(const AudioVqeAecState& state, Partitions& partitions);

// error = input_factor · input − echo, in bins 0 to top_bin.
void subtract_echo(float input_factor, const float* input, const float* echo, float* error, int top_bin);

// The echo that the rows predict, and what it leaves.
void predict_echo(const Partitions& partitions, const float* rows, int row_stride, int top_bin, float input_factor,
                  const float* input, float* echo, float* error);

}  // namespace aec_float

extern "C" {

// ---- Setting up (setup.cpp) ----

// Lays out stages and partitions by the stored parameters, then FilterInit.
TALKWELL_API int32_t AudioVqeAecFilterSet(AudioVqeAecState* state);
// Hands out the rows. Coefficients stay; the Kalman filters become unsure of them.
TALKWELL_API int32_t AudioVqeAecFilterInit(AudioVqeAecState* state);
TALKWELL_API void AudioVqeAecNlmsInit(const AudioVqeAecState* state, AecNlmsRecord* nlms, int16_t partitions);
TALKWELL_API void AudioVqeAecKalmanInit(const AudioVqeAecState* state, AecKalmanRecord* kalman, int16_t partitions);

// ---- The sum over partitions (partitions.cpp) ----

// Bins first to last; those for which the rows have no coefficient become 0.
TALKWELL_API void AudioVqeAecLinearArrayFilter(const float* const* spectra, const float* rows, float* out,
                                               const AecArrayFilterShape* shape, int32_t first, int32_t last);
TALKWELL_API void AudioVqeAecLinearArrayFilterOrg(const float* const* spectra, const float* rows, float* out,
                                                  const AecArrayFilterShape* shape);

// ---- NLMS (nlms.cpp) ----

TALKWELL_API void AudioVqeAecFilter(const AecNlmsRecord* nlms, const float* input, float* echo, float* error,
                                    int16_t count);
TALKWELL_API void AudioVqeAecFilterUpdateNlms(AecNlmsRecord* nlms, const float* error, const float* error_power,
                                              int16_t count);

// ---- Kalman (kalman.cpp) ----

// One step: the a-priori error, the update, and a fresh start if the filter has run away.
//   flags   binCount + 1 weights, 0 or 1; with kAllBinsAdapt only that of the top bin counts
TALKWELL_API void AudioVqeAecKalmanFilter(AecKalmanRecord* kalman, const float* input, float* error,
                                          const int8_t* flags, int16_t count, int32_t ring_length);
TALKWELL_API void AudioVqeAecFilter2(const AecKalmanRecord* kalman, const float* input, float* echo, float* error,
                                     const float* rows, int16_t count);
// Makes the filter unsure of all its coefficients.
TALKWELL_API void AudioVqeAecKalmanReset(const AudioVqeAecState* state, AecKalmanRecord* kalman);

// ---- Stages (stage.cpp) ----

//   input       scaled during the call, and scaled back
//   a_priori    the smaller of the two filters' errors in each bin
//   main        the same after their updates, if the block asks for it
//   nlms_echo   still multiplied by the block's inputGain
TALKWELL_API void AudioVqeAecTwoAdaptiveFilter(const AudioVqeAecState* state, AecStageBlock* block, float* input,
                                               float* a_priori, float* main, float* nlms_echo);

// ---- For hosts: nothing in the library calls these ----

// The update alone of AudioVqeAecKalmanFilter.
TALKWELL_API void AudioVqeAecFilterUpdateKlm(AecKalmanRecord* kalman, const float* error, float* error_power,
                                             const int8_t* flags);
// Stages of one filter only, without the input gain.
TALKWELL_API void AudioVqeAecNlmsAdaptiveFilter(const AudioVqeAecState* state, AecStageBlock* block, const float* input,
                                                float* error);
TALKWELL_API void AudioVqeAecKalmanAdaptiveFilter(const AudioVqeAecState* state, AecStageBlock* block,
                                                  const float* input, float* error);

}  // extern "C"
