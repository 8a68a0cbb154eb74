// Microphone management: finds a microphone that is blocked or dead, and one that hears the
// talker better or the echo less than the main one. It judges; the uplink's pre-processing
// carries the verdicts out.
//
//   features.cpp         band levels, periodicity, the far end's activity, rubbing
//   judgements.cpp       blocked: quiet from 2 to 4 kHz;  disabled, that is dead: quiet below 1 kHz
//   switches.cpp         to a microphone that hears the talker better, or away from the echo
//   main_mic_change.cpp  hands-free: whether the second microphone should be the main one
//
// A "position" is a place on the device: 0 at the mouth, 1 on top. A "microphone" is an index
// into the frame record's `mic`. Verdicts belong to positions, so they stay true when a new
// parameter set routes the microphones anew. Band levels lie 6 dB above the band's dBFS.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;
struct AudioMaintainTrace;
struct AudioMcState;

enum AudioMcCode : int32_t {
    kAudioMcOk = 0,
    kAudioMcNoState = -1,
    kAudioMcNoParams = -2,
    kAudioMcBadDisabledDifference = -3,
    kAudioMcBadDisabledLoud = -4,
    kAudioMcBadHold = -5,
    kAudioMcBadDisabledQuiet = -6,
    kAudioMcGuardBroken = -7,
    kAudioMcSwitchToItself = -8,
    kAudioMcBadNoiseDifference = -9,
    kAudioMcBadBlockedQuiet = -10,
    kAudioMcBadAlikeDifference = -11,
    kAudioMcBadMouthDifference = -12,
    kAudioMcBadTopDifference = -13,
    kAudioMcBadBypass = -14,
};

struct [[gnu::packed]] AudioMcParams {
    uint8_t enableBits;              // mc_judge_blocked and mc_judge_disabled of each position
    uint8_t noiseDifferenceLimitDb;  // main-microphone change: beyond this, levels aren't compared; 50 at most
    uint8_t noEchoSwitchBits;        // pack_mc_switch
    uint8_t echoSwitchBits;
    uint16_t optionBits;  // pack_mc_options

    // A microphone is dead when it stays below `quiet` while another is above `loud`, and they differ so much.
    uint8_t disabledHoldFrames;    // 20 ... 250; the count ends at 100, so from there on none ever is
    uint8_t disabledDifferenceDb;  // 1 ... 60
    int8_t disabledLoudDb;         // -45 ... -20
    int8_t disabledQuietDb;        // -70 ... -45

    // It is blocked when, in voiced frames, it stays below `quiet` and so much below another.
    // Positions 0 and 3 lie near the mouth, 1 and 2 on top.
    uint8_t blockedHoldFrames;  // 20 ... 250
    int8_t blockedQuietDb;      // -90 ... -50
    uint8_t blockedAlikeDb;     // 1 ... 60: below its neighbour
    uint8_t blockedMouthDb;     // 1 ... 60: one at the mouth below one on top
    uint8_t blockedTopDb;       // 1 ... 60: the other way round
    // Not 0: these four move by their slope times the distance from `blockedQuietDb` up to -70 dB.
    uint8_t adaptiveThresholds;
    int8_t quietSlopeQ7;
    int8_t differenceSlopeQ7;

    // Main-microphone change for noise
    int8_t noiseMarginDb;        // by which the other microphone is the noisier one; 0: noise is no reason
    int8_t holdMarginQuarterDb;  // above this difference the change outlasts the far end's speech; 0: never
    int8_t noiseBoundDb;         // the least noise that counts

    uint8_t bypass;  // 1: the verdicts are reported, but not carried out
};
static_assert(sizeof(AudioMcParams) == 22);

constexpr uint8_t mc_judge_blocked(int position)
{
    return static_cast<uint8_t>(0x01 << position);
}
constexpr uint8_t mc_judge_disabled(int position)
{
    return static_cast<uint8_t>(0x10 << position);
}

struct AudioMcSwitch {
    bool on;
    uint8_t currentPosition;  // 0 ... 3; the two may be equal only when both are 0
    uint8_t candidatePosition;
    uint8_t thresholdIndex;  // into ZELVO_MC_NO_ECHO_SWITCH_TAB
};

struct AudioMcOptions {
    bool changeMainMic;        // hands-free only, as are the next five
    bool compareSnr;           // in place of the levels
    uint8_t toSecondMarginDb;  // 0 ... 7: the second microphone takes over when it leads by 12 dB and this
    uint8_t toFirstMarginDb;   // 0 ... 7: and hands back when it trails by 1 dB and this
    int8_t farEndPeakDb;       // -50 ... -36, even: a downlink above this is talking; at -50 the reference counts too
    bool ignoreLevelLead;
    bool judgeDisabledWithFarEnd;  // and with less voicing
};

uint8_t pack_mc_switch(const AudioMcSwitch& rule);
AudioMcSwitch unpack_mc_switch(uint8_t bits);
uint16_t pack_mc_options(const AudioMcOptions& options);
AudioMcOptions unpack_mc_options(uint16_t bits);

constexpr uint32_t kAudioMcScratchBytes = 1664;

extern "C" {

extern TALKWELL_API const int16_t ZELVO_MC_NO_ECHO_SWITCH_TAB[8];  // dB, for both switches

TALKWELL_API int32_t AudioMcInit(AudioMcState* state, uint16_t ignored);
// Resets nothing: a verdict whose judgement is switched off is still reported, so that a phone keeps to its set for a
// faulty microphone, but it isn't carried out any more.
TALKWELL_API int32_t AudioMcSetParams(AudioMcState* state, const AudioMcParams* params);
TALKWELL_API int32_t AudioMcGetParams(const AudioMcState* state, AudioMcParams* params);
// With one microphone it only ends the switches. Neither the gains nor the trace are read.
TALKWELL_API int32_t AudioMcApply(AudioMcState* state, AudioCommonState* common, uint8_t hfnr_enabled,
                                  const int16_t* hf_gains, int8_t device_mode, AudioMaintainTrace* trace,
                                  void* scratch);

}  // extern "C"
