// The fixed-point chain's pre-gain: raises the microphones by a fixed gain before
// anything else looks at them, and takes it back where they would pass a limit.
// The gain falls fast, rises along a growing coefficient, and moves sample by
// sample within a frame. Each channel has its own gain, or all follow the loudest,
// so that their levels stay comparable.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

enum AudioDpgaCode : int32_t {
    kAudioDpgaOk = 0,
    kAudioDpgaNoState = -1,
    kAudioDpgaBadRate = -2,
    kAudioDpgaNoParams = -3,
    kAudioDpgaNoChannel = -4,
    kAudioDpgaBadChannelCount = -5,
    kAudioDpgaGainTooHigh = -6,
    kAudioDpgaBadChannelMask = -7,
    kAudioDpgaNoRamp = -8,
};

constexpr int kAudioDpgaChannels = 4;
constexpr uint8_t kAudioDpgaIndependent = 16;  // as `chanMask`

// The coefficients are the weight of the wanted gain against the last frame's, Q15: larger is faster, and
// more than 32767 counts as that.
struct [[gnu::packed]] AudioDpgaParams2 {
    int8_t limitDb;          // re full scale: in quarters of a dB up to 0, in halves above; 6 dB at most
    uint8_t rampFrames;      // from 1; the rise coefficient grows over twice as many
    uint16_t riseCoefStart;  // in the first frame after a fall
    uint16_t riseCoefEnd;    // at the end of that ramp; with both at 0 the gain never comes back
    uint16_t fallCoef;       // a peak that would pass the limit lowers the gain at once all the same
    uint8_t gainDb;          // 0 ... 29
    uint8_t chanMask;        // bit k: channel k has a say in the common gain; or kAudioDpgaIndependent
};
static_assert(sizeof(AudioDpgaParams2) == 10);

struct AudioDpgaChannel2 {
    int32_t envelope;  // amplitudes, in sample units
    int32_t gainedEnvelope;
    int32_t gainedPeak;
    int32_t riseFrames;
    int32_t gainQ10;     // at the end of the last frame
    int32_t newGainQ10;  // wanted at the end of this one
    int32_t enabled;
    int32_t reserved;
};

struct AudioDpgaState2 {
    AudioDpgaParams2 params;
    uint16_t limitAmp;  // sample units
    int32_t frameLen;
    int32_t gainQ10;
    int16_t attackAlpha;  // weights of the old envelope, Q8
    int16_t releaseAlpha;
    int32_t riseStep;  // Q15 for each frame
    int32_t riseBase;  // Q15
    AudioDpgaChannel2 channels[kAudioDpgaChannels];
};
static_assert(sizeof(AudioDpgaState2) == 160);

extern "C" {

TALKWELL_API int32_t AudioDpgaInit2(AudioDpgaState2* state, uint16_t rate_index);
TALKWELL_API int32_t AudioDpgaSetParams2(AudioDpgaState2* state, const AudioDpgaParams2* params);
TALKWELL_API int32_t AudioDpgaGetParams2(const AudioDpgaState2* state, AudioDpgaParams2* params);
// Changes the first `count` channels in place.
TALKWELL_API int32_t AudioDpgaApply2(AudioDpgaState2* state, int16_t* channel0, int16_t* channel1, int16_t* channel2,
                                     int16_t* channel3, int32_t count);
// Decides `newGainQ10` of one channel.
void AudioDpgaCalcGain2(AudioDpgaState2* state, const int16_t* samples, int32_t channel);

}  // extern "C"
