// The fixed-point voice chain: one object for both directions of a call, in
// memory that its caller owns, 10 ms frames.
//
// Create, Reset with a configuration, SetParams with a parameter blob, then
// frames. Module states lie in the external blocks, which must stay untouched
// between frames. Functions answer 0 or a positive code.
#pragma once

#include <cstdint>

#include "algo/fixed_frame/exchange.h"
#include "algo/voice/statistics.h"
#include "talkwell/export.h"

struct AudioVoiceState;

struct AudioVoiceSysConfig {
    uint16_t deviceMode;  // 0 handset
    uint16_t rateIndex;   // 0, 1, 2: 8, 16, 32 kHz
    uint16_t reserved[2];
    uint16_t bitWidth;
    uint16_t inRateIndex;
    int16_t secondMic;
    int16_t stereo;
    uint8_t unread[8];
};
static_assert(sizeof(AudioVoiceSysConfig) == 24);

struct AudioVoiceMemBlock {
    void* memory;
    uint32_t size;
};

struct AudioVoiceExtMem {
    AudioVoiceMemBlock blocks[2];
};

// What goes with every frame.
struct AudioVoiceIo {
    AudioVoiceSysConfig* sysConfig;
    AudioVoiceState* state;
    int16_t* mic0;
    int16_t* mics;  // the further microphones, one frame after the other
    int16_t* spare[2];
    int16_t* ref;
    AudioVoiceMemBlock* scratch;
};

// Requests that may change with any frame.
struct AudioVoiceDynParams {
    int16_t word0;
    uint8_t byte2;
    uint8_t byte3;
    uint8_t byte4;
    uint8_t byte5;
    uint8_t byte6;
    uint8_t byte7;
    uint16_t word8;
    uint8_t unread[22];
};
static_assert(sizeof(AudioVoiceDynParams) == 32);

struct AudioVoiceUpExport {
    int16_t samples[258];
    uint16_t rateIndex;
    uint16_t exchange;
    uint8_t words[8];
};
static_assert(sizeof(AudioVoiceUpExport) == 528);

extern "C" {

TALKWELL_API uint32_t AudioVoiceCreate(AudioVoiceState** state, const AudioVoiceExtMem* external, uint32_t memory_bytes,
                                       uint32_t min_scratch_bytes, void* memory);
TALKWELL_API uint32_t AudioVoiceReset(const AudioVoiceSysConfig* config, AudioVoiceState* state);
TALKWELL_API uint32_t AudioVoiceSetParams(AudioVoiceState* state, const void* params, const AudioVoiceMemBlock* scratch,
                                          uint32_t length);
TALKWELL_API uint32_t AudioVoiceApplyUp(AudioVoiceIo* io, int16_t* out, AudioMaintainTrace* trace,
                                        AudioVoiceDynParams* dynamic, AudioVoiceUpExport* exported);
TALKWELL_API uint32_t AudioVoiceApplyDown(AudioVoiceIo* io, const int16_t* in, int16_t* out, AudioMaintainTrace* trace,
                                          AudioVoiceDynParams* dynamic);

}  // extern "C"
