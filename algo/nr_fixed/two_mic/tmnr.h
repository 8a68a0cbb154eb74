// TMNR, the handset's noise reducer. The mouth is much nearer to the main microphone than
// to the second, noise reaches both alike; so, unlike one microphone, two can follow a
// noise that changes as fast as speech.
//
//   main ----+--------------------(-)---> gains ---> out
//            |                     ^        ^
//         filter 1              filter 2    | noise estimate
//            v                     |        |
//   second -(-)--> noise reference +--------+
//
// Filter 1 learns on the voice's harmonics and takes the talker out of the second
// microphone. Filter 2 takes what is left, the noise, out of the main one as far as it is
// coherent. The rest goes by a gain for each bin, smoothed in the cepstrum. Where wind
// hits the main microphone alone, the second stands in for it.
//
// The caller owns the state and the scratch. A frame goes from the shared record's `mic[0]`
// and `mic[1]` to `nrOut`; all three are left at exponent 6, and `mic[0]` may be changed.
//
// The echo canceller must have run before, but its output is not the input: its gains would
// spoil the comparison of the microphones. So `nrOut` still has echo, and the background
// under it. FMP then holds each bin down to the canceller's and fills in that background.
// Without the microphone management it leaves out frames whose far end is below about
// -45 dBFS: their echo is sent.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;
struct AudioMaintainTrace;
struct AudioTmnrState;

// Bytes to reserve for a state, by rate flag, at a multiple of 8. A state can't be moved.
constexpr uint32_t kAudioTmnrStateBytes[2] = {47592, 78968};
constexpr uint32_t kTmnrScratchBytes = 8224;  // at a multiple of 8

enum TmnrCode : int32_t {
    kTmnrOk = 0,
    kTmnrNoArgument = -1,
    kTmnrGuardDamaged = -2,
    kTmnrBadRateFlag = -4,
    kTmnrHarmonicFactorOutOfRange = -5,
    kTmnrEnhancementWeightOutOfRange = -6,
    kTmnrNoiseKeepOutOfRange = -7,
    kTmnrBiasKeepOutOfRange = -8,
    kTmnrPauseAlphaOutOfRange = -9,
    kTmnrSpeechAlphaOutOfRange = -10,
    kTmnrPitchKeepingOutOfRange = -11,
    kTmnrBeamClosed = -12,
    kTmnrBeamNarrowingOutOfRange = -13,
    kTmnrBiasCapOutOfRange = -14,
    kTmnrUncertaintyOrSpareOutOfRange = -15,
    kTmnrHighBandFloorOutOfRange = -18,
    kTmnrWindOutOfRange = -19,
};

enum AudioTmnrFeatureFlags : uint16_t {
    kTmnrThirdMic = 1 << 0,              // a third microphone, also near the mouth, supports the main one
    kTmnrBeam = 1 << 1,                  // only harmonics from the mouth's direction count as the talker's
    kTmnrWind = 1 << 2,                  // the second microphone stands in for a windy main one
    kTmnrFrameGain = 1 << 3,             // a frame that keeps little of its energy is turned down as a whole
    kTmnrEnhanceHarmonics = 1 << 4,      // harmonics that the first gains lose are estimated from the others
    kTmnrFullReference = 1 << 5,         // in little noise the reference is not lowered in bins without speech
    kTmnrFriction = 1 << 6,              // tells the AGC when something rubs over a microphone
    kTmnrSnrJudge = 1 << 7,              // classifies the SNR, and spares the voice more in loud noise
    kTmnrBurst = 1 << 8,                 // with kTmnrWind: pops get the least gain
    kTmnrBurstShape = 1 << 9,            // a pop may also be known by its shape in time
    kTmnrTunedBiasKeep = 1 << 10,        // biasKeepStep counts; else the weight is 0.98
    kTmnrLowHarmonics = 1 << 11,         // in a steady rumble the harmonics below 1 kHz get full gain
    kTmnrLimitInEcho = 1 << 12,          // while the far end talks, filter 2 never makes a bin larger
    kTmnrSceneRules = 1 << 13,           // in scene class 1 the level difference decides, not the pitch
    kTmnrReferenceEchoFilter = 1 << 14,  // takes the far end's echo out of the noise reference
    kTmnrComplement = 1 << 15,           // for tuning: puts out what is removed
};

// The noise reducers' shared block as it is stored: bit fields, which tmnr_unpack_params names.
struct AudioTmnrParams {
    uint8_t packed[28];
};

// The parameters by name. A `Step` counts from a default, so 0 is a sound value.
struct TmnrTuning {
    uint16_t features;  // AudioTmnrFeatureFlags

    // ---- Gains ----
    uint8_t gainFloorDb;           // the least gain, below unity, 0...90; more is none
    int8_t speechAlphaStep;        // most weight of last frame's SNR, 0.94 + 0.0073 n, -127...8
    int8_t pauseAlphaStep;         // the same in pauses, 0.995 + 0.0039 n, -128...1
    int8_t gainRuleWeightStep;     // from a Wiener gain (-128) to a milder one (127)
    int8_t pitchKeepingStep;       // cepstral peaks above 0.18 + 0.005 n aren't smoothed, -35...62
    int8_t enhancementWeightStep;  // of the restored harmonics, 1.0 + 0.1 n, -10...15
    uint8_t enhancementKeep;       // weight of the SNR without them, 0.06 n, 0...15
    int8_t frameGainTargetStep;    // 0.305 + 0.05 n, -4...3; followed, but no gain depends on it

    // ---- Harmonics ----
    int8_t harmonicFactorStep;      // they stand (362 + 4 n) / 256 times above their valleys, -53...127
    uint8_t harmonicThresholdStep;  // least evidence for a pitch, 0.45 + 0.005 n, 0...15

    // ---- Noise estimate ----
    int8_t presenceSnrStep;       // the SNR that speech is taken to have, 15 + n dB, -8...7
    int8_t noiseKeepStep;         // weight of the old estimate without speech, 0.65 + 0.01 n, -64...34
    int8_t biasKeepStep;          // weight of the old ratio of output to reference, 0.9 + n / 128, -90...10
    int8_t biasCapStep;           // the most that this ratio counts, 2.24 + 0.039 n, -57...127
    int8_t uncertaintyResetStep;  // how fast filter 1 learns, 0.05 + 0.01 n, -5...95
    uint16_t secondFloorQ8;       // the estimate doubles where it is so far above the second microphone;
                                  // counts as 768...2560, 0 as 1280

    // ---- Direction: sines of the angle of arrival, 1.0 along the handset from the mouth ----
    uint8_t halfMicDistanceMm;  // 0...255
    uint8_t beamUpperStep;      // the beam ends at 1.0 - 0.1 n, 0...15
    uint8_t beamLowerStep;      // and begins at -1.0 + 0.1 n, 0...15, below its end
    uint8_t beamNarrowing;      // moves it down by n / 15 while the level difference is weak, 0...15
    uint8_t sceneBeamMode;  // scene classes 1 and 2: 0 no rule, 1 the beam as it is, 2 and 3 moved down by 1/15, 2/15

    // ---- A talker in a quiet room passes unchanged ----
    uint8_t quietLevelStep;    // quiet is below about -95 + 2 n dBFS, 0...15
    uint8_t bypassHoldFrames;  // and for so long after a word, 0...255

    // ---- Wind ----
    int8_t windRegionStep;  // how loud wind must be, -4 (least)...2; more counts as 0
    int8_t windRiseStep;    // its least rise during a voice, 5 + n dB, -4...7
    uint8_t burstRiseDb;    // the rise of a pop, 0...15

    // ---- Scene class 1 ----
    uint8_t sceneNoiseInputStep;  // the estimate learns 1.0 - 0.05 n of the bins below 2.2 kHz, 0...3
    uint8_t sceneReferenceStep;   // the reference counts 1.0 - 0.05 n, 0...15

    // ---- For the AGC: 0 and 8 weight by 1.0, 1...15 by 0.3...1.7 ----
    uint8_t gainSumWeight;  // of the gains of the bins from the mouth; more finds a quiet talker, and lifts more noise
    uint8_t levelRatioWeight;  // of the main microphone's level over the second's

    // ---- 32 kHz ----
    uint8_t highBandWeightAddend;  // to the weight of the posterior SNR, Q15, 0...15
    uint8_t highBandRiseStep;      // more rise that the background follows, 2 n dB, 0...15
    uint8_t highBandFloorStep;     // the least gain, 0.112 - 0.002 n, 0...31

    int8_t spare;  // only checked, -19...79
};

TmnrTuning tmnr_unpack_params(const AudioTmnrParams& params);
// Each field is cut to its width.
AudioTmnrParams tmnr_pack_params(const TmnrTuning& tuning);

// What SetParams derives and the noise-scene classifier overrides between frames.
struct AudioTmnrSceneTuning {
    int16_t gainFloorQ15;          // from gainFloorDb
    int16_t harmonicWeightQ13;     // from enhancementWeightStep
    int16_t harmonicSmoothingQ15;  // from enhancementKeep
};
AudioTmnrSceneTuning tmnr_scene_tuning(const AudioTmnrState* state);
void tmnr_set_scene_tuning(AudioTmnrState* state, const AudioTmnrSceneTuning& tuning);

extern "C" {

// rate_flag: 0 for 8 kHz, 1 for 16 kHz and the low band of 32 kHz. With any other, SetParams refuses.
TALKWELL_API int32_t AudioTmnrInit(AudioTmnrState* state, int16_t rate_flag);
TALKWELL_API int32_t AudioTmnrCheckMem(const AudioTmnrState* state);
TALKWELL_API int32_t AudioTmnrCheckParams(const AudioTmnrParams* params, int16_t rate_flag);
TALKWELL_API int32_t AudioTmnrSetParams(AudioTmnrState* state, const AudioTmnrParams* params);
// The block that was last accepted, whatever the scene classifier has overridden since.
TALKWELL_API int32_t AudioTmnrGetParams(const AudioTmnrState* state, AudioTmnrParams* params);
// None of the five frames is read or written. `trace` may be null.
TALKWELL_API int32_t AudioTmnrApply(AudioTmnrState* state, AudioCommonState* common, const int16_t* main_mic,
                                    const int16_t* third_mic, const int16_t* second_mic, const int16_t* reference,
                                    int16_t* out, AudioMaintainTrace* trace, void* scratch);

}  // extern "C"
