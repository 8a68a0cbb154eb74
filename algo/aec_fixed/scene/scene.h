// Who talks, and in what room. In the order in which a frame meets them:
//
//   cadence.cpp     a pulsed test tone at the microphone
//   pitch.cpp       the pitch of what the filters have left; not on the handset
//   statistics.cpp  levels and coherences, with trackers.cpp for their floors and the noise
//   talk.cpp        echo alone or double talk, by one rule hands-free and another elsewhere
//   reverb.cpp      hands-free: how long the room rings
//   output.cpp      behind the post filter: is the near talker in the output?
//
// Fields that end in Db are levels, those that begin with coh are coherences; flags are 0 or 1.
#pragma once

#include <cstdint>

#include "algo/aec_fixed/arithmetic.h"
#include "talkwell/export.h"

struct AudioAecState;

constexpr int kAecToneBins = 128;

// How much of the residual echo is left a frame later, Q31.
constexpr int32_t kAecDryRoomQ31 = fix::q31(0.6);
constexpr int32_t kAecFormerlyDryRoomQ31 = fix::q31(0.7);
constexpr int32_t kAecUsualRoomQ31 = fix::q31(0.8);
constexpr int32_t kAecRingingRoomQ31 = fix::q31(0.9);

enum AecEchoScene : int16_t { kAecNoNearTalk = 0, kAecNearTalkLingers = 1, kAecDoubleTalk = 2 };
enum AecTrend : int16_t { kAecNoTrend = 0, kAecTowardsEcho = 1, kAecTowardsNearTalk = 2 };
enum AecOutputState : int16_t { kAecOutputUnclear = 0, kAecOutputQuiet = 1, kAecOutputIsSpeech = 2 };
enum AecReverbState : int16_t { kAecTailEnded = -2, kAecInTail = -1, kAecReverbIdle = 0, kAecEchoSounds = 1 };
enum AecTailState : int16_t { kAecShortTails = 0, kAecSomeLongTails = 1, kAecLongTails = 2 };
enum AecSceneWord : int16_t { kAecRoomUnknown = 0, kAecRoomRings = 1, kAecRoomIsDry = 2 };
enum AecPeakWindow : int16_t { kAecPeaksIdle = 0, kAecPeaksCollecting = 1, kAecPeaksComplete = 2 };

// Lengths are frames.
struct AecCadence {
    int16_t farActiveRun;
    int16_t micActiveRun;
    int16_t micQuietRun;
    int16_t lastQuietLen;
    int16_t lastActiveLen;
    int16_t cycleLen;      // one pulse and one pause; 0 when either is too long
    int16_t cadenceCount;  // for which the cycle has been the tone's
    AecPeakWindow peakWindowFlag;
    int32_t peakWindowStart;           // frameCount; 0 without a window
    int16_t peakCounts[kAecToneBins];  // in how many of the window's frames each bin was a peak
};

struct AecVadRecord {
    int16_t floorDb;
    int16_t peakDb;
    int16_t spare;
    int16_t runCount;         // active frames in a row
    int16_t spreadMinDb;      // whole dB that the peak must stand above the floor
    int16_t aboveFloorMinDb;  // and the frame
};

// The steady noise in a power spectrum: averaged where the power stays near its running minimum.
struct AecMcraRecord {
    int16_t mcraWin;         // frames of the start
    int16_t mcraStartCount;  // of them still to come
    int32_t alphaS;          // Q31, as the next five: keep of smoothPow
    int32_t gamma;           // keep of a rising minimum
    int32_t beta;            // how far it looks ahead
    int32_t alphaP;          // keep of presence
    int32_t alphaD;          // keep of noisePow without speech
    int32_t alphaSpare;
    int16_t edgeLow;  // last bins of the lower two of three bands
    int16_t edgeHigh;
    int16_t deltaLow;  // Q12: speech is so many times the minimum, in each band
    int16_t deltaMid;
    int16_t deltaHigh;
    int16_t* presence;  // of speech, Q15
    int64_t* smoothPow;
    int64_t* minPow;
    int64_t* noisePow;
};

struct AecStatistics {
    // ---- For each bin, smoothed with 0.9 ----
    int64_t* micPowSmooth;
    int64_t* farPowSmooth;
    int64_t* errPowSmooth;
    int64_t* echoPowSmooth;
    int64_t* farMicCross;  // these two up to 2.4 kHz
    int64_t* far2MicCross;
    int64_t* errEchoCross;
    int64_t* errMicCross;
    // The error follows the echo estimate and not the microphone. Outside hands-free mode it is
    // renewed only while near_end_is_surely_present.
    int16_t* residualCoherence;

    // ---- For each bin, smoothed with 0.75, and with down to 0.25 while the far end changes ----
    int64_t* farPowAdapt;
    int64_t* errPowAdapt;
    int64_t* echoPowAdapt;
    int64_t* micPowAdapt;

    // ---- This frame: the speech band, unless the name says otherwise ----
    int16_t farDb;
    int16_t farMidDb;
    int16_t errDb;
    int16_t errLowDb;
    int16_t micErrDiffDb;  // what the filters removed

    // ---- From the smoothed powers ----
    int16_t farSmoothDb;
    int16_t farErrDiffDb;    // far end over error
    int16_t echoErrDiffDb;   // removed echo over error
    int16_t errLowSmoothDb;  // 100 ... 600 Hz
    int16_t noiseLowDb;      // the error's noise there
    int16_t errOverNoise;    // flag: the error is far above it
    int16_t errNoiseHyst;    // flag: it is somewhat above it
    AecMcraRecord noise;

    // ---- Activity ----
    int16_t farQuietDb;   // the far end is silent below this
    int16_t farActiveDb;  // and talks above this
    AecVadRecord farDetector;
    AecVadRecord nearDetector;
    int16_t farVad;  // their flags
    int16_t nearVad;
    int16_t farActive;    // flag: the far end has talked for 100 ms
    int16_t farQuietRun;  // frames
    int16_t farMuteHold;  // frames for which its word still counts as the first after a pause

    // ---- Slow levels ----
    int16_t farFloorDb;
    int16_t farSpeechDb;
    int16_t nearFloorDb;
    int16_t nearSpeechDb;
    int32_t nearLevelCount;  // frames from which that was learnt
    int16_t errLowAvgDb;
    int16_t errLowFloorDb;

    // ---- Of far end and microphone: near 1 with echo alone. Max and Min are over windows of bins. ----
    int16_t cohFarMicMax;
    int16_t cohFarMicMin;
    int16_t cohFarMicNarrowMin;
    int16_t cohFarMicLow;
    int16_t cohFarMicMean;
    int16_t lowCohErr;  // flag: a loud error, and somewhere the far end doesn't explain the microphone

    // ---- Of error and microphone: near 1 without echo ----
    int16_t cohErrMicMax;
    int16_t cohErrMicMean;
    int32_t cohErrMicFloor;  // of cohErrMicMax
    int16_t cohErrMicHold;   // frames for which that floor still rises
};

// Where the two distances from the error usually lie in one kind of frame.
struct AecRatioTrack {
    int16_t on;  // flag: this frame has been counted
    int32_t count;
    int16_t farErrDb;
    int16_t echoErrDb;
};

struct AecTalk {
    AecEchoScene echoScene;
    int16_t doubleTalkPrev;  // flag: the last judgement found double talk anew
    int16_t singleTalkHold;  // flags, from the most willing to the least: the far end talks alone
    int16_t singleTalk;
    int16_t singleTalkStrong;
    int16_t singleTalkTrend;
    int16_t farErrEnvDb;  // the upper envelopes of farErrDiffDb and echoErrDiffDb
    int16_t echoErrEnvDb;
    int32_t envCount;

    // ---- Hands-free ----
    int16_t cohFarMicEnv;  // the upper envelope of cohFarMicMax
    int32_t cohEnvCount;
    int32_t cohStableCount;  // frames of high coherence
    int16_t cohStep;         // its last change while it was high
    int16_t cohStable;       // flag
    AecTrend ratioTrend;
    int16_t trackMatch;     // flag: the distances are those of echo alone
    AecRatioTrack stTrack;  // echo alone
    AecRatioTrack dtTrack;  // double talk
    int16_t errSingleDb;    // errLowDb with echo alone
    int16_t errSingleCount;
};

// A tail is the microphone's decay after the far end has stopped. Lengths are frames.
struct AecReverb {
    AecReverbState reverbState;
    int16_t reverbNearRef;  // the microphone's smoothed level a frame ago
    int16_t tailFrames;
    int16_t tailRun;         // of falling level
    int16_t tailBreak;       // frames in it that didn't fall
    int16_t tailLen;         // the longest run
    int16_t tailPitchCount;  // frames in it that kept their pitch
    int16_t tailStartSmoothDb;
    int16_t tailRefNearDb;
    int16_t tailLastSmoothDb;
    int16_t tailLastNearDb;
    int16_t tailLongCount;  // evidence for long and for short tails
    int16_t tailShortCount;
    AecTailState tailState;
    AecSceneWord sceneWord;  // AecSrAutoS's opinion; kAecRoomUnknown without that
    int16_t sceneHold;       // for which the room still counts as dry
    int16_t reverbHold;      // or as ringing
    int32_t residualFactor;  // one of kAec...RoomQ31
};

struct AecOutputJudge {
    AecOutputState quietOutState;
    int16_t quietOutCount;
    int64_t outPowSmooth;
};

struct AecPreviousFrame {
    int16_t prevCohFarMicMax;
    int16_t prevCohFarMicMin;
    int16_t prevFarErrDiffDb;
    int16_t prevEchoErrDiffDb;
    int16_t prevErrLowDb;
    int16_t prevPitchLag;
    int16_t prevNearDb;
};

extern "C" {

// ---- Before and behind the post filter ----

TALKWELL_API void AecSrAutoBefor2(AudioAecState* state, void* work, const int32_t* echo);
TALKWELL_API void AecSrAutoAfter2(AudioAecState* state, const int32_t* output);
TALKWELL_API void AecUpdateCldd(AudioAecState* state, int16_t smoothed_output_db);

// ---- Test tone: arms the post filter's dtWindowOn ----

TALKWELL_API void AecDtdtc(AudioAecState* state, const int32_t* mic);
TALKWELL_API void AecDtdtcForMode(AudioAecState* state);  // the runs
TALKWELL_API void AecDtdtcForNum(AudioAecState* state);   // the cadence, and the window for the peaks

// ---- Pitch: the shortest lag from `shortest` - 1 to `longest` - 1 with a cepstral peak, or -1 ----

TALKWELL_API int16_t AecSearchPicth(const AudioAecState* state, void* work, const int32_t* spectrum, int32_t shortest,
                                    int32_t longest);

// ---- Statistics ----

TALKWELL_API void AecCoefFarVad(AudioAecState* state);       // farActive
TALKWELL_API void AecCoefUpDataDbsm(AudioAecState* state);   // nearSpeechDb
TALKWELL_API void AecCoefUpdataXbMin(AudioAecState* state);  // farFloorDb
TALKWELL_API void AecCoefDbMin(AudioAecState* state);        // the near end's floors, farSpeechDb
TALKWELL_API void AecUpdateFix(AudioAecState* state);        // errOverNoise, errNoiseHyst
TALKWELL_API void AecCoefMute(AudioAecState* state);         // farMuteHold
TALKWELL_API void AecCoefUpCnt(AudioAecState* state);        // cohErrMicFloor

// 1 when the level stands out from its floor.
TALKWELL_API int16_t AecVad2(const AudioAecState* state, AecVadRecord* record, int16_t level_db);
// The share of the way by which the floor rises in this frame, Q15.
TALKWELL_API int16_t AecVadGetAlfa(const AudioAecState* state, const AecVadRecord* record);
TALKWELL_API void AecVadGetFrmDb(AecVadRecord* record, int16_t level_db, int16_t floor_rise_q15, int16_t peak_fall_q15);

// Sets the constants of mode 0, 1 or 2, and starts anew.
TALKWELL_API void AecMcra2Estimator(const AudioAecState* state, AecMcraRecord* record, int16_t mode);
// During the start it halves `power`.
TALKWELL_API void AecGetNoiseEstimate(const AudioAecState* state, AecMcraRecord* record, int64_t* power);

// ---- Talk ----

// Not hands-free. 1 when it finds double talk.
TALKWELL_API int16_t AecStds(AudioAecState* state);
TALKWELL_API void AecSrlEnvelope2(AudioAecState* state, bool permitted, bool echo_alone);

TALKWELL_API void AecStd2(AudioAecState* state);
TALKWELL_API void AecCohxdEnvelope2(AudioAecState* state);  // cohFarMicEnv
TALKWELL_API void AecJudgeDtOne(AudioAecState* state);      // cohStable
TALKWELL_API void AecJudgeDtTwo(AudioAecState* state);      // ratioTrend
TALKWELL_API void AecUpdateEdb(AudioAecState* state);       // errSingleDb
// Adds the frame to either track, while the far end is loud.
TALKWELL_API void AecSrlTrack2(AudioAecState* state, bool echo_alone, bool double_talk);

// ---- Reverberation ----

TALKWELL_API void AecReverbSr2(AudioAecState* state, int16_t echo_alone);
TALKWELL_API void AecReverbStJuge(AudioAecState* state, int16_t echo_alone);  // reverbState
TALKWELL_API void AecReverbStTailPro(AudioAecState* state, int16_t near_db, int16_t smoothed_db);
TALKWELL_API void AecReverbUp(AudioAecState* state);  // tailState, from a tail that has ended
TALKWELL_API void AecInitSrb(AudioAecState* state);   // the holds and residualFactor

}  // extern "C"

namespace aec_fixed {

// All of AecStatistics, but coherences only where a stage of this frame reads them.
void measure_for_this_frame(AudioAecState& state, void* work, const int32_t* echo);

}  // namespace aec_fixed

// ---- For hosts: nothing in the library calls these ----

constexpr int kAecRoomRing = 100;

// A run is a stretch of echo alone at the far end's usual level.
struct AecRoomClassifier {
    int16_t sceneCohRing[kAecRoomRing];  // cohFarMicMax in runs, the newest at sceneRingPos
    int16_t sceneRingPos;
    int16_t sceneRunLen;
    int16_t scenePrevRunLen;
    int16_t sceneCohMaxRun;
    int16_t sceneCohMinRun;
    int16_t sceneCohRange;
    int16_t scenePrevRange;
    int16_t sceneVaryCount;  // runs in which the coherence varied
    int16_t sceneVaryLatch;  // flag: one other run has been forgiven
    int16_t sceneCohOk;      // flag: the coherence has reached its envelope
    int16_t sceneCohHold;    // frames after a jump in which less is asked for that
};

// Of a run's coherences, Q15.
struct AecRunStatistics {
    int16_t mean;
    int16_t deviation;
    int16_t range;
};

extern "C" {

// measure_for_this_frame with all coherences. Leaves three arrays of them at the start of `work`: error and echo,
// error and microphone, far end and microphone.
TALKWELL_API void AecCoefficient2(AudioAecState* state, void* work, const int32_t* echo);

// The room by the steadiness of the coherence: sceneWord. The others are its steps.
TALKWELL_API void AecSrAutoS(AudioAecState* state, int16_t echo_alone);
TALKWELL_API void AecUpdateReach(AudioAecState* state);  // sceneCohOk
TALKWELL_API AecRunStatistics AecUpdateFar(const AudioAecState* state, int32_t frames);
// Counts the run as varying or not, and says whether it was steady.
TALKWELL_API bool AecAutoDd(AudioAecState* state, AecRunStatistics run);
// Was the coherence steady for long, over this run and the one before?
TALKWELL_API bool AecAutoDdd(const AudioAecState* state);
TALKWELL_API void AecUpdateSdd(AudioAecState* state, bool steady, bool for_long);

}  // extern "C"
