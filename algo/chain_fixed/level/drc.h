// Compresses or expands the AGC's block along a curve of four knees, and adds a makeup gain.
//
//   output dB |            ,--o k3      The level is the peak envelope of this frame and the next,
//             |       o--o' k2          makeup gain included. Below the bottom point and from the top
//             |     ,' k1               knee up the gain is 0 dB: put the top knee at full scale
//             |    o k0                 unless the loudest peaks are meant to pass as they are.
//             |  o' bottom
//             +---------------- input dB
//
// The gain moves along a ramp within each frame. On the downlink the makeup gain comes in slowly
// after a reset, so that a call doesn't open at full volume; g_audioDnDrcGain says how far it is.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;
struct AudioDrcState;

enum AudioDrcCode : int32_t {
    kAudioDrcOk = 0,
    kAudioDrcNoState = -1,
    kAudioDrcBadRate = -2,
    kAudioDrcNoParams = -3,
    kAudioDrcBottomAboveZero = -5,
    kAudioDrcKneesOutOfOrder = -7,
    kAudioDrcOutputsOutOfOrder = -8,
    kAudioDrcNoInput = -12,
    kAudioDrcNoOutput = -13,
    kAudioDrcGuardBroken = -14,
};

constexpr uint32_t kAudioDrcStateBytes = 2720;
constexpr int kAudioDrcKnees = 4;

struct AudioDrcParams {
    int8_t inputHalfDb[kAudioDrcKnees];   // peaks re full scale; rising, from above the bottom point to 0 at most
    int8_t outputHalfDb[kAudioDrcKnees];  // what they become; never falling; above 40 counts as 40
    int8_t bottomDb;                      // where the curve starts, at a gain of 0 dB
    int8_t makeupQuarterDb;               // any value; 24 doubles the amplitude
    uint8_t cutSmoothingQ8;               // weight of the previous gain while the curve is below 0 dB
    uint8_t liftSmoothingQ8;              // and while it isn't
    // Only for a curve that lifts somewhere; both 0: the level isn't smoothed.
    uint8_t levelAttackQ12;   // weight of the held level while the level rises
    uint8_t levelReleaseQ12;  // of the new one while it falls: less pumps less, and lifts later; 0: never again
    int8_t makeupRampTens;    // downlink: the makeup gain takes 50 frames and ten for each unit; -5 and less: none
    int8_t unused;
};
static_assert(sizeof(AudioDrcParams) == 16 && alignof(AudioDrcParams) == 1);

// What SetParams would refuse of a record.
int32_t drc_check_params(const AudioDrcParams& params);

extern "C" {

// direction: 0 uplink, 1 downlink.
TALKWELL_API int32_t AudioDrcInit(AudioDrcState* state, uint16_t rate_index, int16_t direction);
TALKWELL_API int32_t AudioDrcSetParams(AudioDrcState* state, const AudioDrcParams* params);
TALKWELL_API int32_t AudioDrcGetParams(const AudioDrcState* state, AudioDrcParams* params);
// in, out: one FFT length, may be the same. scratch: a frame of 32-bit words and 8 bytes.
TALKWELL_API int32_t AudioDrcApply(AudioDrcState* state, AudioCommonState* common, const int32_t* in, int32_t* out,
                                   void* scratch);
TALKWELL_API int32_t AudioDrcCheckMem(const AudioDrcState* state);

// The steps of a frame: the envelope of one frame of `detected` (`unused` isn't touched), which goes on to
// the curve; the curve's gain for a peak; the ramp to that gain over a block.
TALKWELL_API void AudioPureDrcGainBoostApply(AudioDrcState* state, const int32_t* detected, int32_t* unused,
                                             int32_t next_peak);
TALKWELL_API void AudioPureDrcGainBoostCalc(AudioDrcState* state, int32_t peak);
TALKWELL_API void AudioDrcWtimeGainCtrl(AudioDrcState* state, const int32_t* in, int32_t* out);

}  // extern "C"
