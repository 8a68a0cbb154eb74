// What the fixed-point chain notes about a call for the voice-quality monitor and the logs:
// the last frame's levels, ten summaries of one second each, and lasting events.
// Levels are dB re full scale.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;
struct AudioVoiceState;

constexpr int kVoiceSeconds = 10;
constexpr int32_t kVoiceSilenceDb = -90;  // also a second without speech

// The last frame's levels.
struct AudioVoiceEchoDet {
    int32_t downlinkInDbQ15;
    int32_t downlinkOutDbQ15;
    int32_t micDbQ15[3];  // with the pre-gain and their own
    int32_t referenceDbQ15;
    int32_t farEndTalks;  // 0, 1: as the echo canceller hears it
    int32_t uplinkOutDbQ15;
};
static_assert(sizeof(AudioVoiceEchoDet) == 32);

struct AudioVoiceStatLog {
    // Means of the seconds with speech, 90 standing for 0 dB; 0 during the first ten seconds.
    uint8_t subbandLevel;
    uint8_t micLevel;
    uint8_t zero;
    uint8_t whispers;  // how often each went on for ten seconds
    uint8_t volumeBoosts;
    uint8_t bandwidthExtensions;
    uint8_t burstHeard;  // 1 once a gust was reported; no module does
    uint8_t unwritten[9];
};
static_assert(sizeof(AudioVoiceStatLog) == 16);

// One direction's seconds.
struct AudioVoiceSeconds {
    int8_t inDb[kVoiceSeconds];  // rings; the oldest entry is at `next`
    int8_t outDb[kVoiceSeconds];
    int8_t gainDb[kVoiceSeconds];
    uint16_t next;
    // The running second.
    uint16_t frames;
    uint16_t speechFrames;
    int32_t inSumDbQ15;
    int32_t outSumDbQ15;
    int32_t gainDbQ15;  // smoothed
};

// Counts how often something has gone on for long, short gaps aside.
struct AudioVoiceEvent {
    int16_t lasting;
    int16_t frames;
    int16_t holdFrames;
    int16_t events;
};

struct AudioVoiceStatistics {
    // A reset clears these ...
    struct Recent {
        AudioVoiceSeconds up, down;
        int8_t farEndRing[kVoiceSeconds];  // beside the uplink's rings
        int8_t subbandRingDb[kVoiceSeconds];
        int32_t farEndFrames;
        int32_t subbandSumDb;
        AudioVoiceEchoDet levels;
    } recent;
    // ... and leaves these.
    int32_t speechSeconds;
    int32_t subbandTotalDb;
    int32_t micTotalDb;
    AudioVoiceEvent whisper, volumeBoost, bandwidthExtension;
    uint8_t burstHeard;
};

extern "C" {

// Each fills the record of its name, and leaves the caller's bytes where that says `unwritten`.
TALKWELL_API uint32_t AudioVoiceGetStatLog(const AudioVoiceState* state, void* out, uint32_t length);
TALKWELL_API uint32_t AudioVoiceGetBsdEchoDet(const AudioVoiceState* state, void* out, uint32_t size);

// The chains' steps, for frames of n samples. Microphones that aren't in use aren't read.
TALKWELL_API void AudioVoiceGetBsdMicRms(AudioVoiceState* state, const int16_t* mic0, const int16_t* mic1,
                                         const int16_t* mic2, int32_t n);
TALKWELL_API void AudioVoiceGetBsdParamsUp(AudioVoiceState* state, const int16_t* reference, const int16_t* out,
                                           int32_t n);
TALKWELL_API void AudioVoiceGetBsdParamsDn(AudioVoiceState* state, const int16_t* in, const int16_t* out,
                                           int16_t speech, int32_t n);
TALKWELL_API void AudioVoiceUpBsd(AudioVoiceState* state, const AudioCommonState* common, const int16_t* out, int32_t n,
                                  const int16_t* reference);
TALKWELL_API void AudioVoiceDnBsd(AudioVoiceState* state, const int16_t* in, const int16_t* out, int32_t n,
                                  const AudioCommonState* common);

}  // extern "C"

// ---- For hosts: nothing in the library calls these ----

// One entry for each second, the oldest first. Levels are means of the frames with speech.
struct AudioVoiceBsdLog {
    int8_t micDb[kVoiceSeconds];
    int8_t uplinkOutDb[kVoiceSeconds];
    int8_t uplinkGainDb[kVoiceSeconds];
    int8_t farEndFrames[kVoiceSeconds];  // in which the far end talked
    int8_t subbandDb[kVoiceSeconds];
    int8_t downlinkInDb[kVoiceSeconds];
    int8_t downlinkOutDb[kVoiceSeconds];
    int8_t downlinkGainDb[kVoiceSeconds];
    int8_t unwritten[20];
};
static_assert(sizeof(AudioVoiceBsdLog) == 100);

struct [[gnu::packed]] AudioVoiceDmdLog {
    uint8_t unwrittenHead[4];
    uint8_t rateIndex;
    uint8_t deviceMode;
    uint16_t upEnables;
    uint16_t downEnables;
    uint16_t version;
    uint16_t dmdWord;  // of the parameter set in force
    uint8_t unwrittenTail[10];
};
static_assert(sizeof(AudioVoiceDmdLog) == 24);

extern "C" {

// Each fills the record of its name, as AudioVoiceGetStatLog does.
TALKWELL_API uint32_t AudioVoiceGetBsdLog(const AudioVoiceState* state, void* out, uint32_t length);
TALKWELL_API uint32_t AudioVoiceGetDmdLog(const AudioVoiceState* state, void* out, uint32_t length);
// 32 words, the time that each stage of the last frames took. The chain has no clock: every stage
// of the device mode gets 0, and the words of the other modes' stages stay as they were.
TALKWELL_API uint32_t AudioVoiceGetMcps(const AudioVoiceState* state, void* out, uint32_t size);

}  // extern "C"
