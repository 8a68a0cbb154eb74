// The loudness leveller inside the AGC: measures K-weighted loudness (ITU-R BS.1770) over a short and a
// long window, and has a rule that pulls a gain towards a loudness target.
//
//   first half of each frame -- shelf -- high-pass -- energy -+- trapezoid of  8 frames: momentary
//                                                             +- trapezoid of 28 frames: short-term
//
// Nothing switches the rule on, so the gain stays at 0 dB, and the AGC spares itself the meter. Loudness is in
// dB re -23 LUFS.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

enum AudioAgcVolCode : int32_t {
    kAudioAgcVolOk = 0,
    kAudioAgcVolGuardBroken = -1,
};

constexpr int kAudioAgcVolMomentaryFrames = 8;
constexpr int kAudioAgcVolShortTermFrames = 28;
constexpr int kAudioAgcVolShortTermPeriod = 3;  // frames between two short-term values

struct AudioAgcVolSection {
    int32_t bQ28[4];  // the last coefficient stands twice
    int32_t aQ28[4];
    int64_t state[2];
};

struct AudioAgcVolState {
    uint32_t guard[2];
    AudioAgcVolSection shelf;
    AudioAgcVolSection highPass;
    int32_t momentaryScaleQ31;
    int32_t shortTermScaleQ31;
    int32_t momentaryDbQ25;
    int32_t shortTermDbQ25;

    int32_t gainDbQ10;  // the result
    int32_t gainQ25;    // the same as a natural logarithm, as are the next three
    int32_t targetQ25;
    int32_t maxGainQ25;
    int32_t maxAttenuationQ25;
    int32_t pullQ31;     // weight of the distance to the target
    int32_t keepQ31;     // weight of the gain so far
    int32_t releaseQ31;  // share of the gain that a quiet frame takes back

    // Histories, oldest first.
    int32_t momentaryEnergies[kAudioAgcVolMomentaryFrames];
    int32_t shortTermEnergies[kAudioAgcVolShortTermFrames + kAudioAgcVolShortTermPeriod - 1];
    int32_t samplesQ26[320];  // two half frames
    int32_t shortTermHistoryDbQ25[kAudioAgcVolShortTermPeriod + 1];

    int32_t momentaryFrames;  // both stop one above their warm-up
    int32_t shortTermFrames;
    int32_t shortTermPhase;
    int32_t momentarySum;
    int32_t shortTermSum;
    int32_t rateIndex;  // set it before ZelvoAgcVolEbuInit
    int32_t frameLen;
    int32_t ruleEnabled;  // 1 runs the gain rule
};

struct AudioAgcVolParams {
    int32_t unread[9];
    int32_t targetDbQ24;
    int32_t maxGainDbQ24;
    int32_t maxAttenuationDbQ24;
};
static_assert(sizeof(AudioAgcVolParams) == 48);

extern "C" {

// The meter, then the rule.
TALKWELL_API void ZelvoAgcVolEbuInit(AudioAgcVolState* state);
TALKWELL_API void ZelvoAgcVolInit(AudioAgcVolState* state);
// Moves the record's target to the meter's scale, in place.
TALKWELL_API int32_t ZelvoAgcVolSetParams(AudioAgcVolState* state, AudioAgcVolParams* params);
// scratch: one frame.
TALKWELL_API int32_t ZelvoAgcVolApply(AudioAgcVolState* state, const int32_t* frame, int32_t* scratch);

// Its steps.
TALKWELL_API void ZelvoAgcVolShelf2ndeqProc(AudioAgcVolSection* section, int32_t count, int32_t* samples);
TALKWELL_API void ZelvoAgcVolLoudCalc(AudioAgcVolState* state, const int32_t* weighted_q26);
TALKWELL_API void ZelvoAgcVolProcessing(AudioAgcVolState* state);

TALKWELL_API int32_t Zelvo_Common_log10W32(int32_t x_q15);  // Q22
TALKWELL_API int32_t ZelvoCommonLogeW32(int32_t x_q15);     // Q20
TALKWELL_API int32_t ZelvoCommonExpeW32(int32_t x_q25);     // Q15

// ---- For hosts: nothing in the library calls these ----

TALKWELL_API int32_t ZelvoAgcLookupMaxValue(const int32_t* values, int32_t count);  // the largest magnitude

}  // extern "C"
