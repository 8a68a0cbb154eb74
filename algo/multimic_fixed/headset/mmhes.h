// MMHES, the headset's noise reducer for two microphones: one near the mouth, one further off.
//
//   main ---+-----------------------> ( - ) --> noise estimate --> gains --> nrOut
//           |                           ^             ^
//           v                           |             |
//   second -> calibration -> take the talker out = noise reference
//
// Whatever the reference can predict is subtracted from the main microphone, and what is left
// is turned down by a gain for each bin. The reference follows noise that changes too fast for
// one microphone. It is left out while the talker is louder at the second microphone, and in
// a quiet room. Bins that wind has hit can be repaired first. At 32 kHz the upper half of the
// spectrum has a small reducer of its own.
//
// The talker should be clearly louder at the main microphone. One who is as loud at the second
// gets into the reference wherever no harmonics are found, and loses 3 to 5 dB in loud noise.
//
// It reads the microphones' own spectra, not the echo canceller's: FMP limits its result to that,
// but not in frames in which the far end counts as silent (below about -45 dBFS): their echo is sent.
// The soft syllables of a louder far end are among them: in a very quiet room some 45 dB of the echo of
// speech at -26 dBFS are taken out, where the canceller alone reaches 60.
// Both spectra are brought to exponent 6 in place, and are changed by calibration and wind repair.
// The caller owns the state, which may not be moved, and the scratch.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;
struct AudioMaintainTrace;
struct AudioMmhesState;

// Both at a multiple of 8. The state's by rate flag.
constexpr uint32_t kAudioMmhesStateBytes[2] = {46600, 78120};
constexpr uint32_t kAudioMmhesScratchBytes = 13408;

enum MmhesCode : int32_t {
    kMmhesOk = 0,
    kMmhesNullPointer = -1,
    kMmhesNoParams = -2,
    kMmhesNotInitialised = -4,
    kMmhesGuardDamaged = -5,
    kMmhesStateMisaligned = -6,
    kMmhesBadScratch = -7,  // null or misaligned
    kMmhesBadRateFlag = -8,
    kMmhesHarmonicContrastOutOfRange = -9,
    kMmhesPitchPeakOutOfRange = -10,
    kMmhesPauseKeepOutOfRange = -11,
    kMmhesSpeechKeepOutOfRange = -12,
    kMmhesReferenceKeepOutOfRange = -13,
    kMmhesUncertaintyOutOfRange = -14,
    kMmhesUpperFloorOutOfRange = -15,
    kMmhesWindStepOutOfRange = -16,
    kMmhesLevelsNot16DbApart = -17,
    kMmhesCalibrationScaleOutOfRange = -18,
    kMmhesQuietSnrOutOfRange = -19,
};

// The noise reducers' shared block as this one reads it: bit fields, which mmhes_unpack_params names.
struct AudioMmhesParams {
    uint8_t packed[28];
};

// The parameters by name. The values here are a set that works: AudioMmhesInit's, as far as
// the steps allow, but with a gain floor. A field without a range takes all of its type's.
struct MmhesTuning {
    // ---- Gains ----
    uint8_t gainFloorDb = 18;  // below unity; from 19 on the rest of the noise is also levelled in pauses
    // Weight of the last frame in the a priori SNR: 0.995 + 0.003887 step; at most 1.
    int8_t speechKeepStep = -37;
    int8_t pauseKeepStep = -14;
    int8_t priorFloorStep = 6;   // least a priori SNR: 0.0617 - step / 512
    int8_t ruleWeightStep = 0;   // from Wiener's rule (-128) to one that spares weak speech
    int8_t pitchPeakStep = 0;    // cepstral peaks above 0.18 + step / 200 escape the smoothing; -35...62
    int8_t presenceSnrStep = 0;  // the noise estimate expects speech 15 + step dB above the noise; -8...7
    // Between these levels of the input the noise estimate goes from counting half to counting whole.
    // White noise at -70 dBFS has about 85.
    uint8_t halfNoiseLevelDb = 72;
    uint8_t fullNoiseLevelDb = 88;  // 16 more

    // ---- Harmonics, which count as speech ----
    int8_t harmonicContrastStep = 0;  // they stand 1.41 + step / 64 times above the valleys; from -53
    uint8_t voicingStep = 0;          // least evidence for a pitch: 0.45 + step / 200; 0...15

    // ---- Noise reference ----
    // How readily leaked speech is taken out of it: 0.05 + step / 100; -5...95. The top step gives a talker
    // who is equally loud at both microphones 1 to 2 dB back, and leaves 3 to 4 dB more babble.
    int8_t uncertaintyStep = 0;
    int8_t referenceKeepStep = -4;  // smoothing of its scale: 0.995 + 0.003887 step; at most 1

    // ---- One microphone or two. Levels are 10 log10 of magnitudes: one unit is 2 dB. ----
    int8_t singleMargin = -2;   // one, while main < second + margin; calibrationOn makes it -3
    uint8_t singleFrames = 30;  // after so many frames of that; from 150 on never
    uint8_t thirdSlotOn = 0;    // 0, 1: a third microphone is rescaled too; it isn't heard

    // ---- Calibration: the second microphone is brought to the main one's level in steady noise ----
    uint8_t calibrationOn = 1;        // 0, 1
    uint8_t calibrationScaleQ6 = 70;  // the level aimed at, over the main one's; 0...128
    uint8_t leastBandRatioQ8 = 80;    // a band is odd when main / second is so much below the gain in use,
    uint8_t mostBandRatioQ4 = 40;     // or above it
    uint8_t oddBands = 5;             // so many of 30 stop the calibration; 0...15
    uint8_t oddFramesBy32 = 25;       // unless they last this long
    uint8_t disagreeingBands = 6;     // more, rising at one microphone only, stop it too; 0...15
    uint8_t mostUpperRatio = 10;      // and second / main above this from 2 to 7 kHz
    uint8_t leastMagnitudeSum = 98;   // and a sum of |X| below 2048 times this: 98 is about -55 dBFS

    // ---- Quiet mode: the main microphone alone. Levels are about dBFS + 106. ----
    uint8_t quietNoiseBy4Db = 8;  // the noise is below this; 0...15
    uint8_t quietSnrDb = 15;      // and the talker so much above it; 5...25
    uint8_t quietWait = 3;        // for 5, 10, 15 or 20 s; 0...3
    uint8_t loudNoiseStep = 10;   // noise above 10 + 4 step dB may count as loud, which changes no sound; 0...15

    // ---- Wind ----
    uint8_t windOn = 0;            // 0, 1
    int8_t windRiseStep = -3;      // in a voiced frame a gust rises by 5 + step dB; -4...7
    int8_t windLoudnessStep = -2;  // AudioCommonWnRegionAdjust's type less 4; -4...7

    // ---- Above 8 kHz ----
    uint8_t upperFloorStep = 6;      // least gain: 0.11 - step / 512; 0...31
    uint8_t upperWeightAddend = 11;  // to the posterior SNR's weight of 0.685, Q15; 0...15
    uint8_t upperRiseBy2Db = 5;      // the background follows rises below 25 dB plus this; 0...15

    uint8_t spare = 0;  // only stored

    bool operator==(const MmhesTuning&) const = default;
};

// A value that is too wide for its field loses its upper bits.
AudioMmhesParams mmhes_pack_params(const MmhesTuning& tuning);
MmhesTuning mmhes_unpack_params(const AudioMmhesParams& params);

extern "C" {

// The 16 kHz size for 16000 Hz alone. Ask for that one at 32 kHz too.
TALKWELL_API uint32_t AudioMmhesGetSize(int32_t rate_hz);

// The others answer an MmhesCode, and change nothing when they refuse.
// rate_flag: 0 for 8 kHz, 1 for 16 kHz and the low band of 32 kHz. The device mode isn't read.
TALKWELL_API int32_t AudioMmhesInit(AudioMmhesState* state, uint16_t rate_flag, int16_t device_mode);
TALKWELL_API int32_t AudioMmhesSetParams(AudioMmhesState* state, const AudioMmhesParams* params);
TALKWELL_API int32_t AudioMmhesGetParams(const AudioMmhesState* state, AudioMmhesParams* params);
// One frame, from `mic[0]` and `mic[1]` to `nrOut`. `out` isn't written, but may not be null; `trace` may.
TALKWELL_API int32_t AudioMmhesApply(AudioMmhesState* state, AudioCommonState* common, int16_t* out,
                                     AudioMaintainTrace* trace, void* scratch);

}  // extern "C"
