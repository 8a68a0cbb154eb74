// Takes the loudspeaker's echo out of the main microphone, at 8 or 16 kHz: from that
// microphone's spectrum and the far end's samples to `aecOut` of the shared record.
//
//   linear/       two adaptive filters predict the echo; in each bin the better one counts
//   scene/        who talks: the far end, the near end or both
//   residual/     how much echo the filters have left, for each bin
//   post_filter/  turns each bin down by its share of that echo, or mutes the frame
//
// The filters span 30 to 50 ms from `refDelayMs` on. At 32 kHz all this happens below
// 8 kHz, and the band above passes or is muted as a whole. The caller owns state and scratch.
#pragma once

#include <cstdint>
#include <span>

#include "talkwell/export.h"

struct AudioAecState;
struct AudioCommonState;

// Bytes to reserve for a state, by band: with one reference, and with two. At a multiple of 8.
constexpr uint32_t kAudioAecStateBytes[2] = {52920, 99840};
constexpr uint32_t kAudioAecDualStateBytes[2] = {74504, 142832};
constexpr uint32_t kAudioAecScratchBytes = 13888;

enum AudioAecCode : int32_t {
    kAecOk = 0,
    kAecBadPointer = -1,  // null, or a state that is not at a multiple of 8
    kAecNotInitialised = -2,
    kAecGuardDamaged = -3,
    kAecNotConfigured = -4,
    kAecRefDelayOutOfRange = -11,
    kAecHnlmUpExpOutOfRange = -13,
    kAecResEstLevelOutOfRange = -19,
    kAecDtdPeakMinOutOfRange = -24,
    kAecDtdFarLevelOutOfRange = -25,
    kAecPostStepAOutOfRange = -28,
    kAecRefSwapOutOfRange = -30,
    kAecPostStepBOutOfRange = -31,
    kAecPostByteCOutOfRange = -32,
    kAecPostByteDOutOfRange = -33,
    kAecResModeOutOfRange = -34,
    kAecPostStepCOutOfRange = -35,
    kAecPostStepDOutOfRange = -36,
    kAecPartitionsOutOfRange = -37,
};

// As a parameter set holds them; bit fields from the lowest bit up.
struct [[gnu::packed]] AudioAecParams {
    int8_t refDelayMs;
    int8_t postGainA;
    uint16_t lowHnlmBits;   // hnlmFlagA (1), hnlmUpExp1 ... 3 (5 each)
    uint16_t highHnlmBits;  // hnlmFlagB (1), hnlmUpExp4 ... 6
    int16_t resEstLevel;
    uint16_t lowErlBits;   // erlThA, erlThB (6 each)
    uint16_t highErlBits;  // erlThC, erlThD
    uint8_t dtdPeakMin;
    uint8_t dtdMicLevel;
    uint16_t dtdFarLevel;
    uint16_t quietBits;  // postA, postB (6 each), postStepA (4)
    uint16_t muteBits;   // postC, refSwap (6 each), postStepB (4)
    uint8_t postByteC;
    uint8_t postByteD;
    uint16_t residualBits;  // resMode (3), resLevel (8), postByteE (5)
    // postStepC, postStepD (4 each), partitionsExtra (2), postFlagF, kalmanAlways, nlmsRefilter,
    // nlmsStepMode (2), resFlag
    uint16_t filterBits;
};
static_assert(sizeof(AudioAecParams) == 26);

// The parameters by name. Levels are dB above one step of a 16-bit sample: full scale is 90.
// Bins are 31.25 Hz apart. A step is a coherence, by its index in G_AUDIO_AEC_Q15_STEP0P1:
// 0 is 0.1, 1...11 are 0.2...0.7 by 0.05, 12...14 are 0.8, 0.9 and 1.
struct AudioAecTuning {
    // ---- Filters ----
    int16_t refDelayMs;       // by which the reference is held back, 60 at most; below 0 counts as 0
    int16_t partitionsExtra;  // 0...2: the filters have 3...5 taps, 10 ms apart
    int16_t kalmanAlways;     // 0, 1: the handset runs the Kalman filter too, as all other devices do
    int16_t nlmsRefilter;     // 0, 1: the error is taken anew after the filters have learnt from the frame
    int16_t nlmsStepMode;     // 0...3: each allows the NLMS filter ten times the step of the one before
    int16_t refSwap;          // 0, 1: two references change places

    // ---- Residual echo ----
    // 0...255, in 1/256: the near end counts as present when the coherence of error and microphone is
    // so far above its floor. Only then is the estimate cut to what the error has of the echo.
    // Lower keeps soft talkers in double talk, and lets the echo of a word's end pass for one.
    int16_t resLevel;
    int16_t resFlag;      // 0, 1: an unclear frame counts as echo alone; less echo, less talker. Not hands-free.
    int16_t resMode;      // 0...6: hands-free, that cut ends at half the rate / 2^resMode; higher suppresses more
    int16_t resEstLevel;  // Q15, not negative: hands-free, the loudspeaker's distortion up to 3 kHz
    // 0...63 dB: hands-free, echo above this level weighs more in 1.2-2.4, 2.4-3, 3-3.6 and 3.6-6.8 kHz.
    // Lower suppresses more of that band in double talk.
    int16_t erlThA, erlThB, erlThC, erlThD;

    // ---- The nonlinear gain: 1 - (far end's power * 2^(exponent - 13) - echo found) / error ----
    int16_t hnlmFlagA;  // 0, 1: it is used while the near end is present
    int16_t hnlmFlagB;  // 0, 1: no effect
    int16_t postFlagF;  // 0: the higher of it and the Wiener gain counts, for the talker; 1: the lower, against echo
    // hnlmUpExp1...6, 0...23: from bins 0, 19, 45, 128, 160 and 184; each step expects 3 dB more echo. Outside
    // hands-free mode the first serves up to 4 kHz, except on a handset with a blocked microphone, and none above.
    int16_t hnlmUpExp[6];

    // ---- Sparing the near talker's lowest bins. What is spared keeps its echo too. ----
    int16_t postByteC;  // 0...128: while the near end is present, gains below this bin are not squared
    int16_t postByteD;  // 0...14 groups of four bins pass as they are, when both of the next two hold
    // Steps, 0...14: the error follows the microphone by more than postStepA above its average somewhere, and
    // the microphone follows the far end less than postStepB somewhere. A higher A, or a lower B, spares less often.
    int16_t postStepA, postStepB;
    // Steps, 0...14: the talker is clearly there when the microphone follows the far end less than postStepC
    // somewhere, and the error the microphone more than postStepD. Then 20 groups are spared, no band is turned
    // down, and hands-free nothing is muted. A lower C, or a higher D, makes that rarer.
    int16_t postStepC, postStepD;

    // ---- Muting ----
    // 0...63 dB: a frame may be muted when the output's low band is below postA on average and below postB
    // now. Higher mutes louder rests of echo, and with them soft talkers.
    int16_t postA, postB;
    int16_t postC;  // 0...63 dB: hands-free, what the filters must have removed for that; higher mutes less
    // 0...255, a bit for each kHz: bands to turn down while the far end talks; hands-free, or on a handset
    // with a blocked microphone.
    int16_t postGainA;
    int16_t postByteE;  // 1...31: by so many times 6 dB; 0 removes them

    // ---- The pulsed test tone at the microphone, after which everything passes for 4 s ----
    int16_t dtdPeakMin;    // 0 (13), 1...21: it has more spectral lines than this
    int16_t dtdMicLevel;   // 0...255, quarters of a dB: a pulse is louder
    uint16_t dtdFarLevel;  // low byte 0 (as before; 58.6 at first), 1...127 dB: the far end sounds
};

AudioAecTuning aec_unpack_params(const AudioAecParams& params);
// Each field is cut to its bits.
AudioAecParams aec_pack_params(const AudioAecTuning& tuning);

// The state's hnlmUpExp1 ... 3, which the hands-free chain raises between frames.
constexpr int16_t kAudioAecMaxBandLimit = 23;
std::span<int16_t, 3> aec_band_limits(AudioAecState* state);

extern "C" {

// band: 1 for 16 kHz, else 8 kHz. dual: 1 for two references, which only device mode 1 uses.
TALKWELL_API int32_t AecGetSize(int16_t band, int16_t device_mode, int16_t dual);

// These four answer an AudioAecCode. New parameters leave what the filters have learnt.
TALKWELL_API int32_t AudioAecInit(AudioAecState* state, int16_t band, int16_t device_mode, int16_t dual);
TALKWELL_API int32_t AudioAecSetParams(AudioAecState* state, const AudioAecParams* params);
TALKWELL_API int32_t AudioAecGetParams(const AudioAecState* state, AudioAecParams* params);
// `mic` isn't read. `reference` is the shared record's first refFrame.
TALKWELL_API int32_t AudioAecApply(AudioAecState* state, AudioCommonState* common, void* scratch, const int16_t* mic,
                                   const int16_t* reference);

// ---- The checks on their own ----

TALKWELL_API bool AecCheck8Align(const void* address);
// True while the guard words stand: the header's, those of one band's arrays, and both together.
TALKWELL_API bool AecCheckInt(const AudioAecState* state);
TALKWELL_API bool AecCheckNb(const AudioAecState* state);
TALKWELL_API bool AecCheckWb(const AudioAecState* state);
TALKWELL_API bool AudioAecCheckMem(const AudioAecState* state);
TALKWELL_API int32_t AecApplyCheck(const AudioAecState* state);

// The code of the first field that is out of range: of the whole record, and of bytes 0-5, 6-7, 12-15, 16-25.
TALKWELL_API int32_t AudioAecCheckParams(const AudioAecParams* params);
TALKWELL_API decltype(AudioAecCheckParams) AudioAecCheckReservePartOne, AudioAecCheckReservePartTwo,
    AudioAecCheckReservePartThree, AudioAecCheckReservePartFour;
// Of one hnlmUpExp, in the low byte.
TALKWELL_API int32_t AecChekErl(int16_t value);

extern TALKWELL_API const int16_t G_AUDIO_AEC_Q15_STEP0P1[15];

}  // extern "C"
