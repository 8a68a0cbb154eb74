// Brings speech towards a target level, and takes the chain from the spectrum back to time.
//
//   spectrum --+-- back to time, overlap-add -- frame level --+
//              +-- magnitudes: tone, steadiness --------------+-- speech? -- gain law
//              |                                                                |
//              +-- back to time -- window ----------------------------------- ramp --> block
//
// The lower path runs on every frame, enabled or not. Its result is a block of one FFT length that
// overlaps its neighbours (three frames long on the uplink, two on the downlink); the equaliser's
// frame adds the blocks up.
//
// The gain is the sum of a main gain, which creeps towards the target while somebody speaks, a boost
// for talkers who stay quiet, and a cut for loud tones. Levels are peaks of a frame, dB re 32768.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioAgcState;
struct AudioCommonState;
struct AudioMaintainTrace;

enum AudioAgcCode : int32_t {
    kAudioAgcOk = 0,
    kAudioAgcNoParams = -5,
    kAudioAgcBadRate = -8,
    kAudioAgcTargetOutOfRange = -9,
    kAudioAgcSpeechThresholdTooHigh = -10,
    kAudioAgcMaxGainTooHigh = -11,
    kAudioAgcNoSpectrum = -15,
    kAudioAgcNoOutput = -16,
    kAudioAgcBadMode = -17,
    kAudioAgcGuardBroken = -25,
    kAudioAgcLowerKneeAboveZero = -26,
    kAudioAgcUpperKneeAboveZero = -27,
};

enum AudioAgcMode : uint16_t {
    kAudioAgcAdaptive = 1,  // what the chains use; 0 means the same
    kAudioAgcAlwaysSpeech = 2,
    kAudioAgcFixedGain = 3,
    kAudioAgcNeverSpeech = 4,
};

// As a start gain: begin where the parameters say.
constexpr int32_t kAudioAgcNoStartGain = INT32_MIN;

// Bytes to reserve for a state, by rate index.
constexpr uint32_t kAudioAgcStateBytes[3] = {5464, 6104, 7384};

// The parameters by name. Where no range is given, every value of the type is accepted.
struct AudioAgcTuning {
    // The main gain:
    int8_t targetQuarterDb;    // -120 ... 120, for the speech's peaks; its mean level comes out about 10 dB lower
    int8_t speechThresholdDb;  // -20 at most: quieter output is no speech
    uint8_t maxGainQuarterDb;  // 0 ... 240; a call starts at this gain, or at 20 dB if that is less
    int8_t unusedQuarterDb;    // only stored
    // The boost, which starts at 0 dB and waits for speech:
    int8_t quietTalkerDb;      // a talker whose peaks stay below it, main gain included, is boosted towards it
    int8_t maxBoostQuarterDb;  // 0 or less: no boost

    uint8_t gainStepCentiDb;  // 0 ... 15: of the main gain for each frame, up to five times that downwards; 0 holds it
    bool cutDistortingTones;  // tones near 312, 406, 500, 812 and 1031 Hz are held at toneCeilingDb
    bool cutLoudTones;        // any tone is held at loudToneCeilingDb
    // 0 ... 3: speech needs a pitch strength of 0.35, 0.30, 0.24, 0.18. At 3 steady noise may pass for speech.
    uint8_t pitchLeniency;
    int8_t toneShareQ7;        // of all magnitudes, that five bins must hold to be a tone; below 1: no tones
    int8_t toneCeilingDb;      // peak re full scale
    int8_t loudToneCeilingDb;  // likewise
    int8_t lowerNoiseKneeDb;   // the limits that follow the noise are whole below this level ...
    int8_t upperNoiseKneeDb;   // ... and 0 dB above this one; both 0 at most
    // Weights of a new frame: more finds a quiet talker sooner, and pumps more.
    uint8_t talkerLevelSmoothingQ10;
    uint8_t boostSmoothingQ10;

    // Uplink only:
    bool fullGainWhenTwoMicBypassed;  // no noise limit while the two-microphone reducer stands aside
    bool noiseFromPauses;             // the noise is our own output in pauses, not the reducer's estimate
    bool maxGainFollowsNoise;         // between the two knees
    bool boostFollowsNoise;           // likewise

    uint8_t whisperEase;  // 0 ... 3: while the near end whispers, the boost aims 3 dB lower for each unit
    bool unusedFlag;      // only stored
    bool levellerGain;    // the loudness leveller's gain, always 0 dB, takes the place of the main gain

    // Downlink: extra gain while the loudspeaker's peaks stay low. These three share a byte, which, if
    // it isn't 0, is ALSO read with its sign, in both directions, as the level in dB that the boost aims at.
    bool volumeCompensation;
    uint8_t compensationCeiling;  // 0 ... 7: at most 1, 3 ... 15 dB
    uint8_t compensationBelowDb;  // 0 ... 15: it sets in this far below -15 dB
};

// The same as a parameter set holds them; agc_params.cpp has the layout.
struct AudioAgcParams {
    uint8_t packed[16];
};

AudioAgcParams pack_agc_params(const AudioAgcTuning& tuning);
AudioAgcTuning unpack_agc_params(const AudioAgcParams& params);

// What the chain keeps, so that a reset can go on where the call was.
int32_t agc_main_gain_db_q10(const AudioAgcState* state);
// What the last frame got: boost and cuts included, linear.
int32_t agc_applied_gain_q10(const AudioAgcState* state);

extern "C" {

// direction: 0 uplink, else downlink. The next SetParams takes the start gain if it is the lower one.
TALKWELL_API int32_t AudioAgcInit(AudioAgcState* state, uint16_t rate_index, int32_t start_gain_db_q10,
                                  uint16_t direction);
// keep_gain: not 0 leaves the main gain where it is.
TALKWELL_API int32_t AudioAgcSetParams(AudioAgcState* state, int32_t keep_gain, const AudioAgcParams* params);
TALKWELL_API int32_t AudioAgcGetParams(const AudioAgcState* state, AudioAgcParams* params);
//   spectrum    its samples come out 2^-exponent times as large
//   out         one FFT length; may be the spectrum
//   hfnr_gains  the shared record's hfGain, or null
//   scratch     8216 bytes
TALKWELL_API int32_t AudioAgcApply(AudioAgcState* state, AudioCommonState* common, int32_t* spectrum, int16_t exponent,
                                   int32_t* out, uint16_t mode, int32_t gain_on, const int16_t* hfnr_gains,
                                   AudioMaintainTrace* trace, void* scratch);

TALKWELL_API int32_t Zelvo_AGC_CheckParams(const AudioAgcParams* params);
TALKWELL_API int32_t Zelvo_AGC_CheckMem(const AudioAgcState* state);

}  // extern "C"
