// Comfort noise after echo cancelling and noise reduction.
//
// Tracks a noise floor in 21 bands of the spectrum that the noise reduction
// started from (set B). Where the processed spectrum (set A) fell below that
// floor it gets noise of random phase, and where it is louder than set B it is
// scaled back. One state for each output, and for each of its bands at 48 kHz.
#pragma once

#include <array>
#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "talkwell/export.h"

constexpr int kFmpBands = 21;

struct VqeFmpParams {
    uint8_t addNoise;     // 0 or 1
    uint8_t levelFactor;  // 1 .. 10 times the noise floor
    uint8_t mode;         // 0: fills every frame; 1, 2: only those that lost bins
    uint8_t reserved[5];
};
static_assert(sizeof(VqeFmpParams) == 8);

enum VqeFmpCode : int32_t {
    // Arguments
    kVqeFmpBadInstances = -8,
    kVqeFmpGuardBroken = -13,
    kVqeFmpNullSize = -17,
    // A field out of its range
    kVqeFmpBadAddNoise = -14,
    kVqeFmpBadLevelFactor = -15,
    kVqeFmpBadMode = -16,
};

struct VqeFmpState {
    uint32_t guard1;
    uint32_t guard2;
    uint16_t rate;
    int16_t frameLengths[2];  // 320 and 160
    int16_t fftLength;
    int16_t mode;
    int32_t frameCounter;
    int32_t bandCount;
    int32_t framesSinceSpeech;
    uint32_t guard3;
    uint16_t seed;
    int16_t one;
    int16_t addNoise;
    int16_t levelFactor;
    uint32_t guard4;
    float floor[kFmpBands];
    uint32_t guard5;
    float slow[kFmpBands];
    uint32_t guard6;
    float fast[kFmpBands];
    uint32_t guard7;
    int32_t speechCounters[kFmpBands];
    uint32_t guard8;
    int32_t noiseCounters[kFmpBands];
    uint32_t guard9;
    uint32_t guard10;
    uint8_t reserved[36];
};
static_assert(sizeof(VqeFmpState) == 528);

// A ring of the steps that a frame went through.
struct VqeMaintainTrace {
    uint32_t markCount;
    uint32_t position;
    uint32_t base;
    uint32_t marks[64];
};
static_assert(sizeof(VqeMaintainTrace) == 268);

extern "C" {

extern TALKWELL_API const std::array<int16_t, 22> AUDIO_VQE_FMP_BARKBAND_TAB_16K_1024POINT;
extern TALKWELL_API const std::array<int16_t, 22> AUDIO_VQE_FMP_BARKBAND_TAB_16K;
extern TALKWELL_API const std::array<int16_t, 22> AUDIO_VQE_FMP_BARKBAND_TAB_16K_512POINT;
extern TALKWELL_API const std::array<int16_t, 650> AUDIO_VQE_COMMON_PHASE_POSITION_COS_TAB;
extern TALKWELL_API const std::array<int16_t, 650> AUDIO_VQE_COMMON_PHASE_POSITION_SIN_TAB;

TALKWELL_API int32_t AudioVqeFmpGetSize(uint32_t* size, int32_t instances);
TALKWELL_API int32_t AudioVqeFmpInit(VqeFmpState* state, int32_t rate, int32_t one, int32_t fft_length);
TALKWELL_API int32_t AudioVqeFmpSetParams(VqeFmpState* state, const VqeFmpParams* params);
TALKWELL_API int32_t AudioVqeFmpGetParams(const VqeFmpState* state, VqeFmpParams* params);
TALKWELL_API int32_t AudioVqeVoiceFmpApply(VqeFmpState* const* states, VqeFreqData* data, int32_t channels,
                                           int32_t aec_on, int32_t nr_on, VqeMaintainTrace* trace, float* scratch,
                                           int32_t single, int32_t enable);

// One spectrum in the order of its stages. Magnitudes have a value for each bin, levels
// one for each band; `before` is the spectrum that the noise reduction started from.
TALKWELL_API void AudioVqeFmpProcess(VqeFmpState* state, float* processed, const float* before, int32_t aec_on,
                                     int32_t nr_on, VqeMaintainTrace* trace, int32_t single);
TALKWELL_API void AudioVqeFmpCalcEngAndMag(const float* spectrum, int32_t bins, float* powers, float* magnitudes);
TALKWELL_API void AudioVqeFmpCalcBandMag(const VqeFmpState* state, const float* magnitudes, float* levels);
TALKWELL_API int32_t AudioVqeFmpFrameVadJudge(VqeFmpState* state, const float* levels);
TALKWELL_API int32_t AudioVqeFmpJudgeEchoAera(const float* powers, const float* powers_before, int32_t bins);
TALKWELL_API int32_t AudioVqeFmpReviseFrameVad(const float* magnitudes, const float* magnitudes_before, int32_t bins,
                                               int32_t speech, int32_t has_lost_bins);
TALKWELL_API void AudioVqeFmpFirstEstimateNoise(VqeFmpState* state, const float* levels);
TALKWELL_API void AudioVqeFmpCalcBandSpeechVad(VqeFmpState* state, const float* levels);
TALKWELL_API void AudioVqeFmpCalcBandNoiseVad(VqeFmpState* state, const float* levels);
TALKWELL_API void AudioVqeFmpSmoothFloorNoise(VqeFmpState* state, const float* levels);
TALKWELL_API void AudioVqeFmpSlowRiseFloorNoise(VqeFmpState* state, const float* levels);
TALKWELL_API void AudioVqeFmpFastDescendFloorNoise(VqeFmpState* state, const float* levels);
TALKWELL_API void AudioVqeFmpInterpolateSpeechMag(const VqeFmpState* state, const float* magnitudes_before,
                                                  float* floor);
TALKWELL_API void AudioVqeFmpComfortNoise(VqeFmpState* state, float* processed, const float* magnitudes,
                                          const float* magnitudes_before, const float* floor, int32_t single);

// For hosts that hand Apply a trace; the uplink hands it none.
TALKWELL_API void AudioVqeMaintainTraceInit(VqeMaintainTrace* trace);
TALKWELL_API void AudioVqeMaintainTrace(VqeMaintainTrace* trace, uint32_t step);

}  // extern "C"
