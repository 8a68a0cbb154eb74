// Dynamic range control of the float chains, on int32 samples at 16-bit scale.
//
// The level of a frame's envelope goes through a curve of seven points, and the
// gain that follows is smoothed, ramped down where it would pass full scale and
// crossfaded from the last frame's; then single overshoots get short gain dips.
// Levels are dB * 16, gains Q15 in 32 bits.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct VqeDrcParams {
    int8_t preGainQuarterDb;  // -40 .. 120
    uint8_t release;          // time constants: the coefficient is 10 / value; 10 .. 126
    uint8_t attack;
    uint8_t gainFall;
    uint8_t gainRise;
    uint8_t reserved5[3];
    int16_t inputKnees[6];  // all points: dB * 16, -1440 .. 0, falling
    int16_t outputLevels[6];
    // Gives the line below the last knee its slope. One that would fall as the level rises keeps the knee's gain.
    int16_t lowestInput;
    int16_t lowestOutput;
    uint8_t reserved36[20];
};
static_assert(sizeof(VqeDrcParams) == 56);

enum VqeDrcCode : int32_t {
    // GetSize and Init
    kVqeDrcSizeBadChannels = -1,
    kVqeDrcInitNullState = -2,
    kVqeDrcInitMisalignedState = -3,
    kVqeDrcBadRate = -4,
    kVqeDrcInitBadChannels = -5,
    kVqeDrcNullSize = -7,
    kVqeDrcMisalignedSize = -8,
    // SetParams
    kVqeDrcSetNullState = -9,
    kVqeDrcSetMisalignedState = -10,
    kVqeDrcNullParams = -11,
    kVqeDrcMisalignedParams = -12,
    kVqeDrcSetBadChannels = -13,
    kVqeDrcSetNullChannel = -14,
    kVqeDrcSetMisalignedChannel = -15,
    // A field out of its range or its order
    kVqeDrcBadPreGain = -16,
    kVqeDrcBadRelease = -17,
    kVqeDrcBadAttack = -18,
    kVqeDrcBadGainFall = -19,
    kVqeDrcBadGainRise = -20,
    kVqeDrcBadOutputLevel = -21,
    kVqeDrcBadInputKnee = -22,
    kVqeDrcBadLowestPoint = -23,
    // Apply
    kVqeDrcApplyNullState = -31,
    kVqeDrcApplyMisalignedState = -32,
    kVqeDrcNullFrames = -33,
    kVqeDrcMisalignedFrame = -34,
    kVqeDrcApplyBadChannels = -35,
    kVqeDrcNullScratch = -36,
    kVqeDrcMisalignedScratch = -37,
    kVqeDrcApplyNullChannel = -38,
    kVqeDrcApplyMisalignedChannel = -39,
    kVqeDrcGuardBroken = -41,
};

struct VqeDrcChannel {
    uint32_t guard1;
    int32_t frameCounter;
    VqeDrcParams params;
    int32_t frameLength;
    int32_t envelope;
    int32_t gainDbQ4;
    int32_t endGainQ15;  // of the previous frame
    int16_t channelCount;
    uint32_t guard2;
    uint32_t reserved[2];
};
static_assert(sizeof(VqeDrcChannel) == 96);

struct VqeDrcState {
    int16_t channelCount;
    VqeDrcChannel* channels[8];
    uint64_t reserved;  // the channels follow
};
static_assert(sizeof(VqeDrcState) == 80);

struct VqeDrcRamp {
    int32_t gain_q15;
    int32_t step_q15;  // taken off with every sample
};

extern "C" {

TALKWELL_API int32_t AudioVqeDrcGetSize(int32_t channels, uint32_t* size);
TALKWELL_API int32_t AudioVqeDrcInit(VqeDrcState* state, int32_t rate, int32_t channels, int32_t frame_length);
TALKWELL_API int32_t AudioVqeDrcSetParams(VqeDrcState* state, const VqeDrcParams* params);
// frames: one int32 frame for each channel, changed in place.
// Scratch: channels * (2 * frame length + 8) + frame length + 10 words.
TALKWELL_API int32_t AudioVqeVoiceDrcApply(VqeDrcState* state, int32_t* const* frames, int32_t* scratch);

// One frame of a channel in the order of its stages: finds the frame's gain, applies it.
// work: one frame.
TALKWELL_API VqeDrcRamp AudioVqeDrcGainApply(VqeDrcChannel* channel, const int32_t* frame, int32_t* work);
TALKWELL_API void AudioVqeDrcMultGain(const VqeDrcChannel* channel, VqeDrcRamp ramp, int32_t* frame, int32_t* work);

// Pieces of the functions above.
TALKWELL_API int32_t AudioVqeVoiceDrcGainApplyDbGainTransform(const VqeDrcChannel* channel, const int32_t* slopes,
                                                              int32_t level_db_q4);
TALKWELL_API int32_t AudioVqeVoiceDrcGainApplyAllpassGain(const VqeDrcChannel* channel);
TALKWELL_API int32_t AudioVqeVoiceDrcGainApplyGainControl(const VqeDrcChannel* channel, int32_t unused0,
                                                          int32_t unused1, int32_t target_db_q4);
TALKWELL_API int32_t AudioVqeDrcGainApplySmoothSampleAlpha(VqeDrcChannel* channel, const int32_t* in, int32_t* out,
                                                           int32_t attack_q20, int32_t release_q20);
TALKWELL_API int32_t AudioVqeDrcGainApplyGain(int32_t log2_q15);
TALKWELL_API int32_t AudioVqeDrcGainApplyDbToMulti(int32_t peak, VqeDrcChannel* channel, const int32_t* slopes,
                                                   int32_t* level_db_q4);
TALKWELL_API void AudioVqeDrcGainApplyPassGain(const VqeDrcChannel* channel, int32_t gain_q15, int32_t* frame);
TALKWELL_API void AudioVqeDrcMutiAllpassionGain(const VqeDrcChannel* channel, int32_t* frame);
TALKWELL_API void AudioVqeDrcMultGainPreventcClippingProcessSeventeenPoint(int32_t* frame, int32_t length);
TALKWELL_API void AudioVqeDrcMultGainPreventClippingProcessNinePoint(int32_t* frame, int32_t length);
TALKWELL_API void AudioVqeDrcMultGainPreventClippingProcessFivePoint(int32_t* frame, int32_t length);
TALKWELL_API void AudioVqeDrcMultGainPreventcClippingProcess(const VqeDrcChannel* channel, int32_t* frame, int32_t* out,
                                                             int32_t* work);
TALKWELL_API void AudioVqeDrcMultGainLastCal(const VqeDrcChannel* channel, const int32_t* in, int32_t* out,
                                             int32_t gain_q15, int32_t step_q15);
TALKWELL_API void AudioVqeDrcMultGainLast(const VqeDrcChannel* channel, const int32_t* in, int32_t* out);
TALKWELL_API int32_t AudioVqeDrcTimeCheck(const VqeDrcParams* params);
TALKWELL_API int32_t AudioVqeVoiceDrcSetParamsLevelOldCheck(const VqeDrcParams* params);
TALKWELL_API int32_t AudioVqeVoiceDrcSetParamsLevelDbCheck(const VqeDrcParams* params);
TALKWELL_API int32_t AudioVqeVoiceDrcSetParamsLevelReverseCheck(const VqeDrcParams* params);
TALKWELL_API int32_t AudioVqeVoiceDrcSetParamsCheck(const VqeDrcParams* params);
TALKWELL_API int32_t AudioVqeVoiceDrcApplyInputCheck(const VqeDrcState* state, int32_t* const* frames,
                                                     const int32_t* scratch);
TALKWELL_API int32_t AudioVqeVoiceDrcCheckMem(const VqeDrcChannel* channel);

// ---- For hosts: nothing in the library calls these ----
TALKWELL_API int32_t AudioVqeVoiceDrcGainApplyDbGainTransformGainOne(int32_t delta, const int32_t* slopes);
TALKWELL_API int32_t AudioVqeVoiceDrcGainApplyDbGainTransformGainSecond(int32_t delta, const int32_t* slopes);
TALKWELL_API int32_t AudioVqeVoiceDrcGainApplyDbGainTransformGainThird(int32_t delta, const int32_t* slopes);
TALKWELL_API int32_t AudioVqeVoiceDrcGainApplyDbGainTransformGainFour(int32_t delta, const int32_t* slopes);
TALKWELL_API int32_t AudioVqeVoiceDrcGainApplyDbGainTransformGainFive(int32_t delta, const int32_t* slopes);
TALKWELL_API int32_t AudioVqeVoiceDrcGainApplyDbGainTransformGainSix(int32_t delta, const int32_t* slopes);
TALKWELL_API void AudioVqeDrcSevGain(int32_t* centre, int32_t gain_q15, int32_t step_q15);
TALKWELL_API void AudioVqeDrcSevenStepGain(int32_t* centre, int32_t gain_q15, int32_t step_q15);
TALKWELL_API void AudioVqeDrcMultGainNineStepGain(int32_t* centre, int32_t gain_q15, int32_t step_q15);
TALKWELL_API void AudioVqeDrcMultGainNineGain(int32_t* centre, int32_t gain_q15, int32_t step_q15);
TALKWELL_API void AudioVqeDrcMultGainPreventClippingProcessFivePointGain(int32_t* centre, int32_t gain_q15,
                                                                         int32_t step_q15);
TALKWELL_API void AudioVqeDrcMultGainLastPartVs(const VqeDrcChannel* channel, const int32_t* in, int32_t* out);

}  // extern "C"
