// Evens out what the earpiece or the loudspeaker does to the sound: a response for each bin,
// which the downlink's equaliser applies, and up to twelve bells, which run behind it.
// Device mode 1 takes the loudspeaker's tables; every other mode, and the second
// loudspeaker, take the earpiece's.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;
struct AudioVoiceIo;

constexpr uint32_t kVoiceTableBytes = 512;
constexpr int kVoiceMaxBells = 12;

struct AudioVoiceFirTable {
    int8_t gainHalfDb[kVoiceTableBytes];  // for each bin of 31.25 Hz, -100 ... 60
};

// The start of a stored table; the rest of its 512 bytes is never read. A bell that would ring for ever is passed over;
// biquad_is_stable tells which do. So is one whose centre, gain or quality is 0.
struct [[gnu::packed]] AudioVoiceBiquadTable {
    struct [[gnu::packed]] Bell {
        uint16_t centreHz;  // from half the rate on the bell is skipped, until the next reset
        int8_t gainDb;      // -40 ... 40
        uint8_t quality;
    };
    struct [[gnu::packed]] FineBell {
        int16_t gainTenthDb;  // -400 ... 400 of a bell that runs
        uint16_t qualityTenths;
    };
    int16_t count;  // 0 ... 12
    uint8_t unread[2];
    Bell bells[kVoiceMaxBells];
    uint8_t useFine;  // 1: gain and quality come from `fine`
    uint8_t unreadGap[3];
    FineBell fine[kVoiceMaxBells];
};
static_assert(sizeof(AudioVoiceBiquadTable) == 104);

struct AudioVoiceCompensation {
    AudioVoiceFirTable firReceiver, firSpeaker;
    AudioVoiceBiquadTable iirReceiver, iirSpeaker;
};

extern "C" {

// Of `io` only the state and the scratch are read. Right after a parked reset the tables are parked with it.
TALKWELL_API uint32_t AudioVoiceSetCompensateEqParams(AudioVoiceIo* io, const AudioVoiceFirTable* fir_receiver,
                                                      const AudioVoiceFirTable* fir_speaker,
                                                      const AudioVoiceBiquadTable* iir_receiver,
                                                      const AudioVoiceBiquadTable* iir_speaker);
// One bad bell, and none is set.
TALKWELL_API uint32_t AudioVoiceCalcBqParams(AudioCommonState* common, const AudioVoiceBiquadTable* iir_receiver,
                                             const AudioVoiceBiquadTable* iir_speaker);

}  // extern "C"
