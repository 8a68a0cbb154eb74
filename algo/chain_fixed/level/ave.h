// The noise-adaptive volume: raises the downlink, band by band, when it is noisy at the near
// end. It only decides the gains; the equaliser, which must be on, applies them to the next frame.
//
//   class of the noise    boost                                       a band's gain
//   below the lower one   falls to 0                                  the boost, the band's own need, the tilt
//   up to the upper one   what the far end lacks of its wanted lead   the boost, 3 dB at most
//   above it              the same                                    the boost, the band's own need, the tilt
//
// The uplink's noise reducer measures the noise, so one object must serve both directions;
// without that, only the fixed mode does anything. MMHES measures none: to this module a
// headset that uses it is in a silent room. For 30 s after the echo canceller has reported
// double talk, all gains are 0 dB.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

struct AudioAveState;
struct AudioCommonState;
struct AudioMaintainTrace;
struct AudioVoiceState;

enum AudioAveCode : int32_t {
    kAudioAveOk = 0,
    kAudioAveNoState = -1,
    kAudioAveNoParams = -3,
    kAudioAveBadRate = -4,
    kAudioAveSpareBitsSet = -7,
    kAudioAveNoInput = -10,
    kAudioAveNoOutput = -11,
    kAudioAveGuardBroken = -12,
    kAudioAveBadDeviationLimit = -15,
    kAudioAveBadFixedLead = -16,
    kAudioAveBadTiltClass = -17,
};

constexpr uint32_t kAudioAveStateBytes = 2104;
constexpr int kAudioAveBands = 6;     // up to 0.5, 1, 2, 4, 6 and 8 kHz
constexpr int kAudioAveClasses = 24;  // about 2 dB apart; class 1 begins at -45 dBFS, A-weighted

// Takes from one of the two lowest bands, where noise masks most, and gives the loudness to all.
struct AudioAveTilt {
    uint8_t fullClass;  // 0 ... 23: the cut grows with the class up to this one
    uint8_t cutDb;      // even; 4 ... 18 for band 0, 0 ... 14 for band 1
};

// Steps are sixteenths of a dB in a second.
struct AudioAveTuning {
    uint8_t wantedLeadDb;                      // of the far end's speech over the noise; 0 ... 30, even
    uint8_t maxBoostDb;                        // 0 ... 15
    uint8_t wantedBandLeadDb[kAudioAveBands];  // the same within each band; 0 ... 30, even
    uint8_t lowerClass;                        // 0 ... 15: less noise than this gets no boost
    uint8_t upperClass;                        // 0 ... 15: up to this one the gains stay within 3 dB
    uint8_t bandStep;                          // of each band's gain; 0 ... 30, even
    uint8_t pauseStep;                         // of the boost in the far end's pauses, either way; 0 ... 15
    uint8_t voiceStep;                         // and while it talks; 0 ... 31
    bool tiltOn;
    AudioAveTilt tilt[2];
    uint8_t deviationLimitDb;  // of a band from the boost; 0 ... 15
    int8_t fixedLeadDb;        // -30 ... 40; not 0: the fixed mode, which takes this for the measured lead
};

// The same as a parameter set holds it; ave.cpp has the layout.
struct AudioAveParams {
    uint8_t packed[11];
};

AudioAveParams pack_ave_params(const AudioAveTuning& tuning);
AudioAveTuning unpack_ave_params(const AudioAveParams& params);

// What SetParams would refuse of a record.
int32_t ave_check_params(const AudioAveParams& params);

// For a speaker whose adaptive volume is off: the equaliser would go on with its last gains.
void withdraw_ave_gains(AudioCommonState& common);

extern "C" {

// Where each class from 1 on begins, dB.
extern TALKWELL_API const std::array<int32_t, kAudioAveClasses> zelvo_ave_neHighFreqClass, zelvo_ave_neAWeightClass;

// band: 0 at 8 kHz, else 1.
TALKWELL_API int32_t AudioAveInit(AudioAveState* state, uint16_t rate_index, uint16_t band);
TALKWELL_API int32_t AudioAveSetParams(AudioAveState* state, const AudioAveParams* params);
TALKWELL_API int32_t AudioAveGetParams(const AudioAveState* state, AudioAveParams* params);
// `out` gets the frame, clamped to 16 bits. Neither trace nor scratch is used.
TALKWELL_API int32_t AudioAveApply(AudioAveState* state, AudioCommonState* common, const int32_t* in, int16_t* out,
                                   AudioMaintainTrace* trace, void* scratch);

// ---- For hosts: nothing in the library calls these ----

// The chain's rate index, 32 kHz counting as 16.
TALKWELL_API int32_t AudioAveGetRate(const AudioVoiceState* voice);

}  // extern "C"
