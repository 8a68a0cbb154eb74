// The equaliser's parameters: by name, and packed as a parameter set holds them.
#pragma once

#include <array>
#include <cstdint>

constexpr int kAudioEqBands = 28;     // up to 8 kHz
constexpr int kAudioEqHighBands = 6;  // above, at 32 kHz only
constexpr int kAudioEqTargets = 7;    // of which six are used
constexpr int kAudioEqRegions = 4;

// Steers the long-term balance of voiced speech, in octaves that end at 353, 707, 1414, 2828, 5656 and
// 8000 Hz. Not at 32 kHz.
struct AudioDynamicEqTuning {
    uint8_t smoothingQ9;  // weight of a new frame's levels; 0 switches the dynamic EQ off
    uint8_t unused;       // only stored
    std::array<int8_t, kAudioEqTargets> targetsEighthDb;  // re the mean of the octaves
    uint8_t tapShift;                                     // 0 ... 2: a smoother response, of the whisper EQ too
    uint8_t maxDeviationDb;                               // 0 ... 24: a level further from its target isn't believed
    uint8_t deadZoneDb;  // 0 ... 15, not above the limit: so much of a correction is left out
    uint8_t limitDb;     // 0 ... 15: the largest correction, either way
};

// Acts while the AGC hears a whisper or a soft voice. A tilt or flattening takes the dynamic EQ's place.
// Uplink, not at 32 kHz.
struct AudioWhisperEqTuning {
    uint8_t tiltDb;      // 0 ... 7; it acts twice, so 3 tilts by about 6 dB
    uint8_t unusedBits;  // 0 ... 7, only stored
    bool cutLows;        // the tilt lowers what is below 500 Hz instead of lifting the rest
    bool flatten;        // lowers the bins that stand out, and lifts all by what that took; not for a soft voice
};

enum AudioEqRegionMode : uint8_t {
    kAudioEqRegionFlat = 0,       // 3 acts the same
    kAudioEqRegionLimitBins = 1,  // each bin above the upper knee is compressed by itself
    kAudioEqRegionCurve = 2,      // one gain, from the region's level
};

// The curve runs from (floor, floor) through both knees; 0 dB is a sine at full scale.
struct AudioEqRegionTuning {
    uint8_t mode;               // AudioEqRegionMode
    uint8_t floorFiveDbDown;    // 0 ... 15: 8 is -40 dB; no gain below it
    uint8_t lowerKneeDbDown;    // 0 ... 63 below full scale, not below the floor
    uint8_t upperKneeDbDown;    // 0 ... 63, not below the lower knee
    int8_t lowerKneeGainTwoDb;  // -8 ... 7, in steps of 2 dB
    int8_t upperKneeGainTwoDb;  // likewise
    uint8_t slopeQ4;            // 0 ... 15: dB of output for each dB above the upper knee; 0 limits
};

// Gains that follow the level in four regions of the spectrum.
struct AudioLevelEqTuning {
    std::array<AudioEqRegionTuning, kAudioEqRegions> regions;
    std::array<uint16_t, kAudioEqRegions - 1> upperHz;  // the last region takes the rest
    uint8_t onlyWhileActive;                            // 1: flat while the noise reducer is in its normal noise mode
    uint32_t unused;                                    // only stored
};

struct AudioEqFirTuning {
    // -50 ... 20. The bands end at 60, 100, 150, 200, 250, 350, 500, 800, 1200, 1600, 2000, 2400, 2500,
    // 2800, 3100, 3400, 3600, 3800, 3900, 4000 Hz, and then every 500 Hz.
    std::array<int8_t, kAudioEqBands> gainsDb;
    // -8 ... 7 for -18, -15, -12, -10, -8, -6, -4, -2, 0, 2, 4, 6, 8, 10, 12, 15 dB. The bands end at
    // 9, 10, 11, 12.5, 14 and 16 kHz.
    std::array<int8_t, kAudioEqHighBands> highGainSteps;
    uint8_t equaliseTones;  // 0: a tone on the downlink passes unequalised, in both directions
    // Downlink only:
    uint8_t extraDelayMs;         // 0 ... 2 on top of 2 ms: room for the response's ringing before a block
    uint16_t rangeLowHz;          // one more gain between two frequencies
    uint16_t rangeHighHz;         // half the rate at most
    int8_t rangeGainDb;           // 20 at most
    uint8_t compensationFir;      // 0 ... 15; not 0: apply the loudspeaker's compensation response
    uint8_t compensationBiquads;  // 0 ... 15; 1: the chain runs the loudspeaker's biquads

    AudioWhisperEqTuning whisper;
    AudioDynamicEqTuning dynamic;
    AudioLevelEqTuning level;
};

// Packed records are little-endian; bit fields run from the lowest bit up, region 0 first.
struct [[gnu::packed]] AudioDynamicEqParams {
    uint8_t whisperBits;  // tiltDb (3), unusedBits (3), cutLows, flatten
    uint8_t smoothingQ9;
    uint8_t unused;
    int8_t targetsEighthDb[kAudioEqTargets];
    uint8_t tapShift;
    uint8_t maxDeviationDb;
    uint8_t limitBits;  // deadZoneDb, limitDb
};

struct [[gnu::packed]] AudioLevelEqParams {
    uint8_t modeBits;  // 0 switches the level-dependent EQ off
    uint8_t onlyWhileActive;
    uint16_t upperHz[kAudioEqRegions - 1];
    uint16_t floorBits;
    uint64_t kneeBits;  // four lower knees, four upper knees, four gains at the lower knee
    uint16_t upperKneeGainBits;
    uint16_t slopeBits;
    uint32_t unused;
};

struct [[gnu::packed]] AudioEqFirParams {
    int8_t gainsDb[kAudioEqBands];
    uint8_t highGainBits[kAudioEqHighBands / 2];
    uint8_t equaliseTones;
    uint8_t extraDelayMs;
    uint16_t rangeLowHz;
    uint16_t rangeHighHz;
    int8_t rangeGainDb;
    uint8_t compensationBits;  // compensationFir, compensationBiquads
    uint8_t unused[2];
    AudioDynamicEqParams dynamic;
    AudioLevelEqParams level;
};
static_assert(sizeof(AudioDynamicEqParams) == 13 && sizeof(AudioLevelEqParams) == 26);
static_assert(sizeof(AudioEqFirParams) == 80 && alignof(AudioEqFirParams) == 1);

AudioEqFirParams pack_eq_params(const AudioEqFirTuning& tuning);
AudioEqFirTuning unpack_eq_params(const AudioEqFirParams& params);
