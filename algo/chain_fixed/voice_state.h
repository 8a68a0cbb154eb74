// The AudioVoice object, for the files of the fixed-point chain.
//
// Process-wide, beside g_stAudioNrGain, g_audioHifiState and g_audioDnDrcGain of the shared
// record's folder: the variables at the end of this file, and the hooks of data_hooks.h.
#pragma once

#include <cstdint>

#include "algo/chain_fixed/compensation.h"
#include "algo/chain_fixed/enables.h"
#include "algo/chain_fixed/mic/mic_state.h"
#include "algo/chain_fixed/rate_converter.h"
#include "algo/chain_fixed/statistics.h"
#include "algo/chain_fixed/voice.h"

struct AudioAecState;
struct AudioAgcState;
struct AudioAnrState;
struct AudioAveState;
struct AudioBweState;
struct AudioCommonState;
struct AudioDdrcState;
struct AudioDeesserState;
struct AudioDnnState;
struct AudioDpgaState2;
struct AudioDrcState;
struct AudioEqFirState;
struct AudioFmpState;
struct AudioHfnrState;
struct AudioLimiterState;
struct AudioMmhesState;
struct AudioMmhfState;
struct AudioTmnrState;
struct AudioWnrState;

constexpr int kVoiceMics = 4;

enum AudioVoiceMagic : uint32_t {
    kVoiceCreated = 0x41474343,  // "CCGA"
    kVoiceReset = 0x41474349,    // "ICGA": takes parameters
    kVoiceRunning = 0x41474353,  // "SCGA": takes frames too
};

// Both tables are checked against their CRC before every frame.
struct AudioVoiceUpHandle {
    AudioAecState* aec;
    AudioTmnrState* tmnr;
    AudioAnrState* anr;
    AudioFmpState* fmp;
    AudioAgcState* agc;
    AudioEqFirState* eq;
    AudioDrcState* drc;
    AudioWnrState* wnr;
};

struct AudioVoiceDnHandle {
    AudioAnrState* anr;
    AudioAgcState* agc;
    AudioEqFirState* eq;
    void* unused;
    AudioAveState* ave;
    AudioDrcState* drc;
};

// The modules that each loudspeaker has for itself.
struct AudioVoiceSpeaker {
    AudioEqFirState* eq;
    AudioAveState* ave;
    AudioBweState* bwe;  // null but at 8 kHz
    AudioLimiterState* limiter;
    AudioDeesserState* deesser;
    AudioDdrcState* ddrc;
};

// One direction's way through a change of settings; `count` falls by one with each frame.
//
//   count   40 ............ 21     20     19 ........... 1    0
//   sound   fades out        |   silent   fades in            as it is
//                            the parked reset happens
struct AudioVoiceFade {
    uint16_t count;
    int16_t gainQ15;
};

// What waits for the bottom of the fade.
struct AudioVoiceParked {
    AudioVoiceSysConfig config;
    uint8_t params[650];  // all that is read of a set
    uint32_t paramBytes;
    AudioVoiceCompensation compensation;
};

// What the sound-field scenes switch between.
struct AudioVoiceBackup {
    // Each like the start of a parameter set: for scene 1, for scenes 0 and 2, for scene 2 in the second mode.
    uint8_t volume[3][kVoiceTableBytes];
    AudioVoiceCompensation compensation[2];  // for scene 1, for scenes 0 and 2
    bool stored;
};

struct AudioVoiceState {
    uint32_t headGuard;
    AudioVoiceSrcState micSrc[kVoiceMics];
    AudioVoiceSrcState dnSrc;  // 8 to 16 kHz, while the downlink passes through
    uint16_t dmdWord;          // of the parameter set, for the log
    uint8_t upRouteSel;        // 1 ... 4: that microphone slot goes out unprocessed
    uint8_t tmnrGainSel;       // not 0: ANR fades over from the gains that TMNR left

    // The configuration.
    int32_t secondMic;
    int32_t stereo;
    uint32_t magic;
    uint16_t rateIndex;
    uint16_t deviceMode;  // with 8 as 3 and 9 as 6
    uint16_t bitWidth;
    uint16_t inRateIndex;
    uint16_t reserved[2];
    uint32_t memLen;  // bytes, from this record's start
    uint32_t minScratch;
    int32_t procRateIndex;  // of the echo canceller and the noise reducers: 1 at 32 kHz

    uint8_t soundField;  // the AudioVoiceSoundField in force
    uint8_t dnMsg;       // 1: the last downlink frame held speech
    uint32_t upFrames;   // since the last reset
    uint32_t dnFrames;

    AudioVoiceModuleEnChar en;  // the modules that are on
    AudioVoiceUpHandle up;
    AudioHfnrState* hfnr;
    AudioVoiceDnHandle dn;
    AudioLimiterState* limUp;
    AudioLimiterState* limDn;
    AudioDpgaState2* dpga;
    AudioBweState* bwe;
    AudioCommonState* common;
    AudioMmhfState* mmhf;
    AudioDeesserState* deesser;
    int32_t* workBuf;  // null when every scratch is large enough to hold the frame's spectra
    AudioDdrcState* ddrc;
    AudioMmhesState* mmhes;
    AudioDnnState* dnn;
    bool tmnrIntact;  // no other noise reducer has used its memory since its Init

    // The second loudspeaker.
    AudioVoiceSpeakerEnables en2;
    uint8_t mutes;  // AudioVoiceMuteBit
    AudioVoiceSpeaker second;
    int16_t stereoWord;  // of the parameter set; only stored

    AudioVoiceExtMem ext;  // aligned; null where a block was too small
    AudioVoiceDynParams dyn;
    AudioVoiceBackup backup;
    AudioVoiceStatistics bsd;
    AudioMcState mc;           // outlives resets
    int32_t micStatusCode;     // the management's verdicts as the trace last showed them
    int32_t micStatusChanges;  // and how often they have changed

    AudioVoiceFade upFade, dnFade;
    AudioVoiceParked parked;

    uint16_t guardA;
    uint16_t upCrc;
    uint16_t guardB;
    uint16_t dnCrc;
    // Within an uplink frame: the routed microphones; behind the pre-processing three
    // microphones and the reference, as the echo canceller and the noise reducers get them.
    int16_t* frameSlot[kVoiceMics];
    uint32_t tailGuard[2];
};

// Callers size the object's memory by this number; the modules' states begin behind it.
constexpr uint32_t kVoiceRecordBytes = 24128;
static_assert(sizeof(AudioVoiceState) <= kVoiceRecordBytes);

constexpr int kVoiceAgcGainFrames = 40;

extern "C" {

extern TALKWELL_API uint16_t g_audioKeepDataSection;  // 1 once a reset has given the others their start values
// The uplink AGC's last gains, dB in Q10: after a reset it goes on with one from before the fade.
extern TALKWELL_API int32_t g_audioUpAgcGainBuf[kVoiceAgcGainFrames];
extern TALKWELL_API int32_t g_audioUpAgcGainBufPos;
extern TALKWELL_API int32_t g_cnNoisePow;                       // of the far end's pauses, dB in Q11
extern TALKWELL_API uint8_t g_audioVoiceMcDeviceMode;           // the last device mode other than 6
extern TALKWELL_API AudioMaintainTrace g_audioVoiceStMaintain;  // for callers that bring no trace
// 1: the downlink's volume is g_volume_spkout_gain, -40 ... 0 dB, whatever the parameters say.
extern TALKWELL_API int8_t g_volume_gainset_en;
extern TALKWELL_API int8_t g_volume_spkout_gain;

}  // extern "C"
