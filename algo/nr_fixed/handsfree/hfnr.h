// The hands-free spatial noise reducer: steers a beam of three microphones at the talker
// and turns what it lets through into one gain for each bin, which the AGC applies.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioHfnrState;
struct AudioMaintainTrace;

constexpr uint32_t kAudioHfnrStateBytes = 57840;

// The noise reducers' shared block as this one reads it.
struct [[gnu::packed]] AudioHfnrParams {
    uint16_t switches;  // bit 0 high-pass, bits 1 and 2 together: no steering angle, bit 3 beamformer
    uint16_t unread;
    uint16_t spacing13MetresQ15;  // between microphones 1 and 3, 0.3 m at most
    uint16_t spacing23MetresQ15;  // 0.2 m at most
    uint16_t angleDegrees;        // of the talker, 0 ... 359
    uint16_t unusedAngle;         // only stored, 5760 at most
    uint16_t directionRatioQ14;   // 1.0 at most
    uint16_t unusedRatio;         // only stored, 16384 at most
    uint8_t floorDepthQ8;
    uint8_t gainFloorQ8;
    int16_t angleOffsetDegreesQ5;  // of the second pair, 45 degrees either way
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
