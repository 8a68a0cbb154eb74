// Brings the speech of each output channel towards a target level.
//
// It stands behind the synthesis and looks at both forms of a frame: the samples tell how
// loud it is, the spectrum whether that is speech or no more than the floor to which each
// of its 108 sub-bands keeps falling back. The gain moves only for speech, and glides from
// one frame's value to the next. Levels are dB re full scale (32768).
#pragma once

#include <array>
#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "talkwell/export.h"

constexpr int kAgcSubBands = 108;

struct VqeAgcParams {
    int8_t targetQuarterDb;     // of the speech's peaks, -120 .. 120
    int8_t speechThresholdDb;   // quieter frames are no speech; up to -20
    uint8_t maxGainQuarterDb;   // up to 240; the gain starts here, at 20 dB at most
    int8_t minGainQuarterDb;    // -120 .. 0
    uint8_t gainStepCentiDb;    // for each frame, 1 .. 10
    int8_t raiseConfidenceQ7;   // no effect
    int8_t lowLevelDb;          // below it the extra gain comes in; -80 .. 0
    int8_t extraGainQuarterDb;  // the most of it; below 0 soft sound is turned down instead
    // From here to clipFrames: checked as stored sets expect, without effect on the sound.
    uint8_t spareSwitch;  // 0 .. 1
    int8_t spareCount;    // from 0
    uint8_t reserved[2];
    int8_t spareLevelA;  // up to 0
    int8_t spareLevelB;  // up to 0
    uint8_t snrMode;     // 0 .. 2
    uint8_t snrAmountA;  // sixteenths, up to 16
    uint8_t snrAmountB;  // sixteenths, up to 48
    int8_t spareAmount;  // from 0
    int8_t clipThresholdDb;
    int8_t clipFrames;
    int8_t slowLevelQ10;  // share of the new value in the slow level, from 0
    int8_t extraGainQ10;  // and in the extra gain
    uint8_t ignorePeak;   // 1: speech is decided without the frame's peak
    uint8_t levelMode;    // not 0, in car mode: the speech level leaves the stored gain out
};
static_assert(sizeof(VqeAgcParams) == 24);

enum VqeAgcCode : int32_t {
    // GetSize and Init
    kVqeAgcSizeBadChannels = -1,
    kVqeAgcNullSize = -2,
    kVqeAgcMisalignedSize = -3,
    kVqeAgcInitNullState = -4,
    kVqeAgcInitMisalignedState = -5,
    kVqeAgcBadRate = -7,
    kVqeAgcInitBadChannels = -8,
    // SetParams
    kVqeAgcSetNullChannel = -9,
    kVqeAgcSetMisalignedChannel = -10,
    kVqeAgcSetNullState = -29,
    kVqeAgcSetMisalignedState = -30,
    kVqeAgcNullParams = -31,
    kVqeAgcMisalignedParams = -32,
    kVqeAgcSetBadChannels = -52,
    // A field out of its range
    kVqeAgcBadTarget = -33,
    kVqeAgcBadSpeechThreshold = -34,
    kVqeAgcBadMaxGain = -35,
    kVqeAgcBadMinGain = -36,
    kVqeAgcBadGainStep = -37,
    kVqeAgcBadLowLevel = -38,
    kVqeAgcBadSpareSwitch = -40,
    kVqeAgcBadSpareCount = -41,
    kVqeAgcBadSpareLevelA = -42,
    kVqeAgcBadSpareLevelB = -43,
    kVqeAgcBadSnrMode = -44,
    kVqeAgcBadSnrAmountA = -45,
    kVqeAgcBadSnrAmountB = -46,
    kVqeAgcBadSpareAmount = -47,
    kVqeAgcBadSlowLevelCoef = -49,
    kVqeAgcBadExtraGainCoef = -50,
    kVqeAgcBadIgnorePeak = -51,
    // Apply
    kVqeAgcApplyNullState = -11,
    kVqeAgcApplyMisalignedState = -12,
    kVqeAgcNullData = -13,
    kVqeAgcMisalignedData = -14,
    kVqeAgcApplyBadChannels = -15,
    kVqeAgcBadFftLength = -16,
    kVqeAgcNullScratch = -17,
    kVqeAgcMisalignedScratch = -18,
    kVqeAgcApplyMisalignedChannel = -20,
    kVqeAgcApplyNullChannel = -21,
    kVqeAgcGuardBroken = -22,
};

struct VqeAgcChannel {
    uint32_t guard1;
    uint32_t zero;
    float targetDb;
    float lowLevelDb;
    float speechThresholdDb;
    int16_t maxGainQuarterDb;
    int16_t minGainQuarterDb;
    float slowLevelCoef;
    float extraGainCoef;
    int16_t extraGainQuarterDb;
    int16_t ignorePeak;
    uint8_t modeFlag;
    uint8_t levelMode;
    uint8_t unreadParams[14];
    uint16_t rate;
    int16_t bins;
    int16_t frameLength;
    int16_t subBands;
    int16_t fftLength;
    float meanHalfDb;  // of the previous frame
    float peakDb;      // of this frame, its rise limited
    float speechLevelDb;
    float peakHistoryDb[20];
    uint32_t guard2;
    float backgroundDb;
    int32_t speechFrame;
    uint8_t speechActive;
    uint8_t speechHistory[3];  // oldest first
    float maxGainDb;
    float gainStepDb;
    float gainDb;
    float previousGain;  // linear
    float extraGainDb;
    float slowLevelDb;
    float snrDb;
    uint16_t windowFrame;
    uint16_t windowColumn;
    float noiseBias;
    float smoothCorrection;
    float snrImprovementDb;
    float correlation;  // for hosts: AudioVqeAgcGetXcorrCoe
    uint32_t guard3;
    float average[kAgcSubBands];
    uint32_t guard4;
    float previousMagnitude[kAgcSubBands];
    float windowMinimum[kAgcSubBands];
    float minimumHistory[kAgcSubBands][12];
    uint32_t guard5;
    float noiseFloor[kAgcSubBands];
    float noise[kAgcSubBands];
    float noiseToSignal[2][kAgcSubBands];
    uint32_t guard6;
    uint8_t reserved[5812];
};
static_assert(sizeof(VqeAgcChannel) == 14256);

struct VqeAgcState {
    int16_t channelCount;
    VqeAgcChannel* channels[8];
    uint64_t reserved;  // the channels follow
};
static_assert(sizeof(VqeAgcState) == 80);

extern "C" {

TALKWELL_API int32_t AudioVqeAgcGetSize(int32_t channels, uint32_t* size);
TALKWELL_API int32_t AudioVqeAgcInit(VqeAgcState* state, int32_t rate, int32_t frame_length, int32_t channels);
// mode_flag: the car-mode byte of the parameter blob.
TALKWELL_API int32_t AudioVqeAgcSetParams(VqeAgcState* state, const VqeAgcParams* params, int32_t mode_flag);
// Works on the time frames of `data`, whose first FFT spectrum is read too.
// Scratch: channels * (530 + frame length) floats and 1720 bytes.
TALKWELL_API int32_t AudioVqeVoiceAgcApply(VqeAgcState* state, VqeFreqData* data, int32_t fft_length, float* scratch);

// One frame of a channel in the order of its stages; spectrum: 256 complex values.
TALKWELL_API void AudioVqeAgcPreProc(VqeAgcChannel* channel, const float* samples);
TALKWELL_API void AudioVqeAgcVoiceParaCalc(VqeAgcChannel* channel, const float* spectrum);
TALKWELL_API void AudioVqeAgcGainCalc(VqeAgcChannel* channel);
TALKWELL_API void AudioVqeAgcTimeGainControl(VqeAgcChannel* channel, float* samples);

// Pieces of the functions above.
TALKWELL_API float AudioVqeAgcGetSumFloat(const float* values, int32_t count);
TALKWELL_API float AudioVqeAgcGetMeanFloat(const float* values, int32_t count);
TALKWELL_API void AudioVqeAgcSlideSmooth(const float* src, float* dst, int32_t count, const float* kernel);
TALKWELL_API int32_t AudioVqeAgcCheckParamsParts(const VqeAgcParams* params);
TALKWELL_API int32_t AudioVqeAgcCheckParams(const VqeAgcParams* params);
TALKWELL_API int32_t AudioVqeAgcInitCheck(const VqeAgcState* state, int32_t rate, int32_t channels);
TALKWELL_API void AudioVqeAgcInitSetParams(VqeAgcChannel* channel);
TALKWELL_API int32_t AudioVqeVoiceAgcApplyCheckNull(const VqeAgcChannel* channel);
TALKWELL_API int32_t AudioVqeVoiceAgcApplyCheck(const VqeAgcState* state, const VqeFreqData* data, int32_t fft_length,
                                                const float* scratch);
TALKWELL_API void AudioVqeAgcApplySetParams(VqeAgcChannel* channel, int32_t fft_length, const VqeFreqData* data);
TALKWELL_API int32_t AudioVqeAgcCheckMem(const VqeAgcChannel* channel);
TALKWELL_API int32_t AudioVqeAgcSetParamsCheckNull(const VqeAgcState* state, const VqeAgcParams* params);
TALKWELL_API void AudioVqeAgcSetParamsValue(VqeAgcChannel* channel, const VqeAgcParams* params);
TALKWELL_API void AudioVqeAgcSetParamsImproveSnr(VqeAgcChannel* channel, const VqeAgcParams* params);
TALKWELL_API float AudioVqeVoiceAgcMaxLevelDb(float amplitude);
TALKWELL_API float AudioVqeVoiceAgcAvgLevelDb(float amplitude);
TALKWELL_API void AudioVqeVoiceAgcChange(VqeAgcChannel* channel, float mean_change_db, float peak_change_db,
                                         float peak_db);
TALKWELL_API float AudioVqeAgcNoisePowerTranslate(float power);

// ---- For hosts: nothing in the library calls these ----
extern TALKWELL_API const std::array<int16_t, 4> AGC_SUBBAND_FREQ_POINT;
extern TALKWELL_API const std::array<int16_t, 4> AGC_SUBBAND_NUM_IN_ZONE;
TALKWELL_API int32_t AudioVqeAgcGetSumInt16(const int16_t* values, int32_t count);
TALKWELL_API void AudioVqeAgcGetXcorrCoe(VqeAgcChannel* channel);

}  // extern "C"
