// The noise-adaptive volume's memory and stages.
#pragma once

#include "algo/chain_fixed/level/ave.h"
#include "algo/fixed_frame/levels.h"

struct AudioCommonBweWords;

constexpr int kAvePeakFrames = 100;

struct AudioAveState {
    uint32_t headGuard;
    uint32_t frames;
    int16_t rateIndex;
    int16_t frameLen;
    AudioAveTuning tuning;
    int32_t tiltSlopeDbQ15[2];  // for each class
    int32_t highFreqClass;
    int32_t aWeightClass;
    int32_t holdFrames;
    uint32_t middleGuard;
    int32_t peakDbQ15[kAvePeakFrames];  // of the far end, oldest first; no rule reads them
    int32_t bandGainDbQ15[kAudioAveBands + 1];
    int32_t bandNeedDbQ15[kAudioAveBands];  // what each band lacks of its wanted lead
    int32_t boostDbQ15;
    int32_t targetDbQ15;
    uint32_t tailGuard[2];
};
static_assert(sizeof(AudioAveState) <= kAudioAveStateBytes);

extern "C" {

TALKWELL_API void Zelvo_AVE_InitMemDetect(AudioAveState* state);
TALKWELL_API int32_t Zelvo_AVE_MemErrDetect(const AudioAveState* state);

// A frame, and its steps: the near end's classes, the far end's peak, the boost, the bands' gains.
TALKWELL_API void Zelvo_AVE_Process(AudioAveState* state, AudioCommonState* common, const int32_t* in, int16_t* out);
TALKWELL_API void Zelvo_AVE_neTrack(AudioAveState* state, const AudioCommonSubbandRmsState* levels,
                                    AudioCommonBweWords* for_extension);
TALKWELL_API void Zelvo_AVE_feTrack(AudioAveState* state, const int16_t* frame);
TALKWELL_API void Zelvo_AVE_feGainCalc(AudioAveState* state, const AudioCommonSubbandRmsState* levels, int32_t voice);
TALKWELL_API void Zelvo_AVE_BandGain(AudioAveState* state, AudioCommonSubbandRmsState* levels, int32_t voice);
// -32768 counts as 32767.
TALKWELL_API int16_t Zelvo_AVE_vecFindAbsMaxINT16(const int16_t* x, int32_t n);

// ---- For hosts: nothing in the library calls these ----

// All clamp.
TALKWELL_API int64_t zelvo_ave_Mul_f32x32(int32_t a, int32_t b);  // 2ab
TALKWELL_API int64_t zelvo_ave_Shl64s(int64_t x, int16_t count);
TALKWELL_API int64_t zelvo_ave_Shr64s(int64_t x, int16_t count);

}  // extern "C"
