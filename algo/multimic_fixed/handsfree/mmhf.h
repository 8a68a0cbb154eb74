// The hands-free noise reducer for two microphones (MMHF): one gain for each bin.
//
// It takes out steady noise, which it learns between the words, and changing noise that the
// two microphones reveal: a talker near the device reaches both alike, the noise of a room
// does not. Harmonics of the voice are spared, and the gain is smoothed in the cepstrum so
// that what remains does not twitter. It can also shorten the room's reverberation.
// frame.cpp draws the stages. At 32 kHz the band above 8 kHz goes through the reducers'
// shared nine-band rule. The module adds no delay.
//
// It listens to the spectra of slots 0 and 1 of the shared record, WHICH IT RESCALES IN PLACE
// to exponent 7, and multiplies `aecOut` by its gains into `nrOut`.
//
// Levels in "dB" are those of a bin's power. "dBFS" has 108 dB taken off (105 dB at 8 kHz): that
// is the signal's level while the chain's high-pass halves it, and 6 dB more without.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;
struct AudioMaintainTrace;
struct AudioMmhfState;

constexpr uint32_t kAudioMmhfStateBytes = 79752;
constexpr uint32_t kAudioMmhfScratchBytes = 14264;

// The noise reducers' shared block as this one reads it. Floors are attenuations that count in
// whole dB; Qdb is a quarter of one. A field without a range takes all of its type's.
struct [[gnu::packed]] AudioMmhfParams {
    uint8_t abfEnable;          // 0, 1: block the talker with a filter to hear loud noise alone
    int8_t noiseSmoothIdx;      // 0 ... 3: after a jump of the noise, speech is at most 0.995, 0.99, 0.98, 0.95 likely
    uint8_t snrSmoothStep;      // 0 ... 204: the a-priori SNR keeps 0.9 + this / 2048 of the last frame
    uint8_t snrFloorHalfDb;     // 0 ... 100: and stays above 10^(-this / 40)
    uint8_t mmGainFloorQdb;     // 0 ... 200: the most attenuation
    uint8_t preNrGainFloorQdb;  // 0 ... 200: the same for the first pass, which only serves to find harmonics
    uint8_t levelRefDb;         // 0 ... 150: harmonics of a talker at the nominal level; above 128 counts as 128
    uint8_t noiseRefDb;         // 0 ... 100, below levelRefDb: noise may stay at this level at 0 Hz, and 30 dB
                                // lower at the top; it moves with the talker's level
    uint8_t nrFloorSel;         // 0 ... 200: with 200, at least 2^-15 of the diffuse power counts as noise
    uint8_t mmGainScale;        // 0 ... 50: diffuse power counts fully where the floor is above 1 / this; 0: nowhere
    int8_t noiseTypeLevelDb;    // dBFS: the noise from which on the blocking filter is listened to
    uint8_t cepThreshPct;       // 0 ... 200: weight of the pitch's peak in the cepstrum
    uint8_t gainMapFloorQdb;    // 0 ... 200: the most attenuation behind the gain map
    uint8_t gainMapEnable;      // 0, 1: stretch the gains so that their floor becomes gainMapFloorQdb
    int16_t highBandFloorOffset;  // Q15, added to the least gain of 0.05 above 8 kHz
    int16_t highBandWeightAdd;    // Q15, added to the weight of 0.685 of the SNR there
    uint8_t highBandVadDb;        // its background follows rises below 25 dB plus this
    int8_t modeQuietNoiseDb;      // dBFS: the scene is quiet below this noise,
    int8_t modeLoudNoiseDb;       // and loud above this
    int8_t modeQuietSnrDb;        // a quiet scene has at least this SNR
    int8_t adjustNoiseCapDb;      // dBFS: in less noise, no bin's noise exceeds that of incoherent frames
    int8_t adjustCepNoiseDb;      // dBFS: from this noise on the cepstrum is always smoothed
    int8_t lowNoiseDb;            // dBFS: in less noise the low bins are treated with care
    uint8_t reverbEnable : 1;     // shorten the room's tail, at about 1 dB of the talker
    uint8_t reverbLevelMin : 2;   // the least level of mmhf_set_reverb_level at which it works
    uint8_t unused : 5;
    int8_t lowCutLevelDb;       // dBFS: from 6 dB below this noise on, the bins below 375 Hz are turned down
    int8_t lowCutGainDb : 4;    // -6 ... 6: added to that cut
    uint8_t lowNoiseBoost : 4;  // 0 ... 8: above lowCutLevelDb, noise below 470 Hz counts so many times more
};
static_assert(sizeof(AudioMmhfParams) == 28);

// The chain adds 1500.
enum AudioMmhfCode : int32_t {
    kMmhfOk = 0,
    kMmhfNullPointer = -1,
    kMmhfNoParams = -2,
    kMmhfUnknownBand = -3,
    kMmhfStateMisaligned = -4,
    kMmhfBadScratch = -5,  // null or misaligned
    kMmhfParamsNotSet = -6,
    kMmhfNotInitialised = -7,
    kMmhfGuardDamaged = -8,
    kMmhfAbfEnableOutOfRange = -9,
    kMmhfNoiseSmoothOutOfRange = -10,
    kMmhfSnrSmoothOutOfRange = -11,
    kMmhfSnrFloorOutOfRange = -12,
    kMmhfGainFloorOutOfRange = -13,
    kMmhfPreNrFloorOutOfRange = -14,
    kMmhfLevelRefOutOfRange = -15,
    kMmhfNoiseRefOutOfRange = -16,
    kMmhfNoiseRefNotBelowLevelRef = -17,
    kMmhfFloorSelOutOfRange = -18,
    kMmhfGainScaleOutOfRange = -19,
    kMmhfCepThreshOutOfRange = -21,
    kMmhfGainMapFloorOutOfRange = -22,
    kMmhfGainMapEnableOutOfRange = -23,
    kMmhfLowCutGainOutOfRange = -24,  // with these two the block has been stored all the same
    kMmhfLowNoiseBoostOutOfRange = -25,
};

// How much the room rings, as the chain's caller says before each frame.
void mmhf_set_reverb_level(AudioMmhfState* state, uint8_t level);

extern "C" {

// All answer an AudioMmhfCode. State and scratch lie at multiples of 8 bytes.

// band: 0 for 8 kHz, 1 for 16 kHz and the low band of 32 kHz.
TALKWELL_API int32_t AudioMmhfInit(AudioMmhfState* state, uint32_t band);
// Keeps what the reducer has learnt.
TALKWELL_API int32_t AudioMmhfSetParams(AudioMmhfState* state, const AudioMmhfParams* params);
// Leaves the last two bytes, those of the low cut, as they are.
TALKWELL_API int32_t AudioMmhfGetParams(const AudioMmhfState* state, AudioMmhfParams* params);
// Of the four frames only the reference is read; none may be null.
TALKWELL_API int32_t AudioMmhfApply(AudioMmhfState* state, AudioCommonState* common, const int16_t* main_mic,
                                    const int16_t* second_mic, const int16_t* reference, int16_t* out, void* scratch,
                                    AudioMaintainTrace* trace);

// All but the low cut's fields.
TALKWELL_API int32_t Zelvo_MMHF_CheckPara(const AudioMmhfParams* params);
TALKWELL_API int32_t Zelvo_MMHF_CheckMem(const AudioMmhfState* state);

}  // extern "C"
