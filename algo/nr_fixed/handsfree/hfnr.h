// The hands-free spatial noise reducer: steers a beam of three microphones at the talker
// and turns what it lets through into one gain for each bin, which the AGC applies.
//
//          90 degrees
//     2                    Microphone 3 is the corner of both pairs. A sound from the angle
//     |                    a counts as the talker's where ratio * sin a >= cos a, else as
//     3 ------- 1   0      noise: choose the ratio so that the talker is on the right side.
//
//     high-pass, window, FFT -> direction of the frame and of each bin -> covariance of the
//     noise -> MVDR beam -> gain = |beam| / |microphone|, lowered further in noise
//
// The gains stay at 1 until five frames of noise have been heard. The steering is computed
// in the first frame: a new angle or spacing needs a new Init.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioHfnrState;
struct AudioMaintainTrace;

// Both at a multiple of 8.
constexpr uint32_t kAudioHfnrStateBytes = 57840;
constexpr uint32_t kAudioHfnrScratchBytes = 11840;

enum HfnrCode : int32_t {
    kHfnrOk = 0,
    kHfnrNoState = -1,
    kHfnrNoParams = -2,
    kHfnrNoScratch = -3,
    kHfnrNoFrame = -4,
    kHfnrNoGains = -5,
    kHfnrBadBandIndex = -6,
    kHfnrMisalignedState = -7,
    kHfnrSpacingOutOfRange = -8,
    kHfnrSwitchesOutOfRange = -9,
    kHfnrAngleOutOfRange = -13,
    kHfnrUnusedAngleOutOfRange = -14,
    kHfnrDirectionRatioOutOfRange = -15,
    kHfnrUnusedRatioOutOfRange = -16,
    kHfnrGuardDamaged = -17,
    kHfnrAngleOffsetOutOfRange = -18,
};

enum AudioHfnrSwitch : uint16_t {
    kHfnrHighPass = 1 << 0,
    kHfnrNoAngle = 3 << 1,  // with both bits the angle is not taken, and the gains are 1
    kHfnrBeam = 1 << 3,
};

// The noise reducers' shared block as this one reads it.
struct [[gnu::packed]] AudioHfnrParams {
    uint16_t switches;  // AudioHfnrSwitch
    uint16_t unread;
    uint16_t spacing13MetresQ15;   // between microphones 1 and 3, 0...0.3 m
    uint16_t spacing23MetresQ15;   // between 2 and 3, 0...0.2 m
    uint16_t angleDegrees;         // of the talker, 0...359
    uint16_t unusedAngle;          // only checked, 0...5760
    uint16_t directionRatioQ14;    // 0...1.0; see the drawing above
    uint16_t unusedRatio;          // only checked, 0...16384
    uint8_t floorDepthQ8;          // how much more than the beam is taken in noise, 0 (nothing)...1.0
    uint8_t gainFloorQ8;           // the least of that further gain, 0...1.0
    int16_t angleOffsetDegreesQ5;  // by which the pair 1 and 3 is turned, -45...45
    uint8_t unreadTail[8];
};
static_assert(sizeof(AudioHfnrParams) == 28);

extern "C" {

// band: 0 for 8 kHz, 1 for 16 kHz and the low band of 32 kHz.
TALKWELL_API int32_t AudioHfnrInit(AudioHfnrState* state, uint16_t band);
TALKWELL_API int32_t AudioHfnrSetParams(AudioHfnrState* state, const AudioHfnrParams* params);
TALKWELL_API int32_t AudioHfnrGetParams(const AudioHfnrState* state, AudioHfnrParams* params);
//   gains      the shared record's hfGain with the two words behind it
//   mean_gain  may be null
TALKWELL_API int32_t AudioHfnrApply(AudioHfnrState* state, const int16_t* mic1, const int16_t* mic2,
                                    const int16_t* mic3, int16_t* gains, int16_t* mean_gain, void* scratch,
                                    AudioMaintainTrace* trace);

}  // extern "C"
