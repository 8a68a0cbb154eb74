// Which modules of the fixed-point chain are on: as bits in a parameter set, as bytes in the object.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioVoiceState;

enum AudioVoiceUpBit : uint16_t {
    kVoiceUpAec = 1 << 0,   // echo canceller
    kVoiceUpTmnr = 1 << 1,  // two-microphone noise reducer; handset only
    kVoiceUpHfnr = 1 << 2,  // beam; hands-free with a second microphone only
    kVoiceUpWnr = 1 << 3,   // wind; headset only, not with MMHES
    kVoiceUpAnr = 1 << 4,   // one-microphone noise reducer; not with TMNR, MMHF or MMHES
    kVoiceUpFmp = 1 << 5,   // comfort noise; not read: it is on when the canceller and a reducer are
    kVoiceUpAgc = 1 << 6,
    kVoiceUpDrc = 1 << 7,
    kVoiceUpEq = 1 << 8,
    kVoiceUpLimiter = 1 << 9,
    kVoiceUpMc = 1 << 10,     // microphone management
    kVoiceUpDpga = 1 << 11,   // pre-gain
    kVoiceUpMmhf = 1 << 12,   // two-microphone noise reducer; the two hands-free modes only
    kVoiceUpMmhes = 1 << 13,  // two-microphone noise reducer; headset only
};

// From the equaliser on, the second loudspeaker has a word of its own with the same bits.
enum AudioVoiceDownBit : uint16_t {
    kVoiceDnAnr = 1 << 0,
    kVoiceDnAgc = 1 << 1,
    kVoiceDnDrc = 1 << 2,
    kVoiceDnEq = 1 << 3,
    kVoiceDnAve = 1 << 4,  // noise-adaptive volume
    kVoiceDnBwe = 1 << 5,  // bandwidth extension; 8 kHz only
    kVoiceDnLimiter = 1 << 6,
    kVoiceDnDeesser = 1 << 7,  // this and the multi-band compressor work inside the equaliser
    kVoiceDnDdrc = 1 << 8,
};

enum AudioVoiceMuteBit : uint8_t {
    kVoiceMuteMain = 1 << 0,
    kVoiceMuteSecond = 1 << 1,
};

struct AudioVoiceModuleEnBits {
    uint16_t up;
    uint16_t down;
};

// Each byte is 0 or 1, in the order of the bits.
struct AudioVoiceSpeakerEnables {
    uint8_t eq, ave, bwe, limiter, deesser, ddrc;
};

struct AudioVoiceModuleEnChar {
    uint8_t aec, tmnr, hfnr, wnr, anrUp, fmp, agcUp, drcUp, eqUp, limiterUp, mc, dpga, mmhf, mmhes;
    uint8_t unusedUp[2];
    uint8_t anrDn, agcDn, drcDn;
    AudioVoiceSpeakerEnables speaker;
    uint8_t unusedDn[7];
};
static_assert(sizeof(AudioVoiceModuleEnChar) == 32);

// Between a downlink word and the part of it that each loudspeaker has.
AudioVoiceSpeakerEnables speaker_enables(uint16_t down_bits);
uint16_t speaker_bits(const AudioVoiceSpeakerEnables& enables);

extern "C" {

TALKWELL_API void AudioVoiceModuleEnBits2Char(uint16_t up, uint16_t down, AudioVoiceModuleEnChar* enables);
TALKWELL_API void AudioVoiceModuleEnChar2Bits(const AudioVoiceModuleEnChar* enables, uint16_t* up, uint16_t* down);
// Refuses what the device mode excludes, drops from `enables` what it has no use for, and puts the rest in force.
TALKWELL_API uint32_t AudioVoiceEnableCheck(AudioVoiceState* state, AudioVoiceModuleEnChar* enables);

}  // extern "C"
