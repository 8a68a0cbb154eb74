// The echo canceller of the float uplink chain.
//
// It takes the loudspeaker's sound out of the spectra of one or two microphones:
//
//   references ──► window, FFT ──► ring of past spectra
//                                      │          │
//   microphone ───────────────────► stage 0 ──► stage 1 ──┬─► post filter ──► main output
//                                  (NLMS and Kalman side   │   (microphone 0)
//                                   by side, the smaller   └────────────────► second output
//                                   error wins in each bin)
//
// A stage has two results: its error before the filters learn from the frame
// (a priori: the second output) and after (a posteriori: the main output). The
// latter holds less echo, and also less of the near talker.
//
// Nothing watches for a moved loudspeaker. The Kalman filters follow it as fast as their
// covariance floors let them; they start afresh only when their error is 20 dB above the
// microphone, and grow unsure only while the far end is digitally silent (about -90 dBFS).
//
// Only the band up to 8 kHz is cancelled. The two upper bands of a 48 kHz frame
// are turned down by as much as the top of that band was.
//
// The state points into itself: it must not be moved after Init. Spectra and
// references must be finite: one NaN harms the sound for good.
#pragma once

#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "talkwell/export.h"

struct AudioVqeAecState;

// Pairs are for stage 0 and stage 1. With one stage, the partitions of both
// halves form one filter and the other pairs count with their first value.
struct alignas(8) AudioVqeAecParams {
    uint8_t nlpOn;           // 0, 1: the post filter
    uint8_t stageCount;      // 1, 2
    uint8_t multiRefMode;    // 0, 1: one stage with partsPerRef partitions for every reference
    uint8_t refMixMode;      // 0 none; 1 adds reference 1 to reference 0; 2 adds 0 to 1
    uint16_t refMixGainPct;  // 0 .. 10000: how much is added
    uint16_t refDelayMs;     // 0 .. 300: the echo comes at least so long after its reference

    // Kalman filter; Lo below klmSplitHz, Hi from there up.
    // 1 .. 100: how far the filters may claim to have lowered the error. Lower shuts the post filter
    // further while the echo is alone, and hears a soft near talker later.
    uint16_t klmFactorFloorLoPct[2];
    uint16_t klmFactorFloorHiPct[2];
    // 1 .. 10000, in 1/10000: higher follows a moving path sooner, and the near talker too.
    uint16_t klmCovFloorLo[2];
    uint16_t klmCovFloorHi[2];
    uint16_t klmSplitHz;  // 0 .. 8000

    // 1 .. 10000: gain before the filters, undone behind them. Twice the gain acts like a quarter
    // of the covariance floors. In stage 0 it also scales the echo estimate that the post filter gets.
    uint16_t stageGainPct[2];
    uint8_t dualOutput[2];  // 0, 1: the stage hands on its a-posteriori error; less echo, less near talker
    uint8_t nlmsParts[2];   // 0 .. 30 frames of echo tail
    uint8_t klmParts[2];    // 0 .. 30, the same
    uint8_t nlmsRef[2];     // which reference, below their number
    uint8_t klmRef[2];

    uint16_t echoThrDb;      // any; 90 is full scale. A far end above it makes the residual die away more slowly
    uint16_t reverbMinLen;   // any: frames that an echo must decay to count as reverberation
    uint16_t noiseBandLoHz;  // 0 .. noiseBandHiHz: the band in which output and noise are compared
    uint16_t noiseBandHiHz;  // noiseBandLoHz .. 8000
    uint8_t gateDb;          // any: output so far above the noise is the near talker
    uint8_t pfSwitch;        // 0, 1: the post filter starts from a decision-directed ratio

    // Weights of the residual echo's power, all 1 .. 10000: higher leaves less echo, and less of a
    // near talker in double talk.
    uint16_t erlCoefA;  // thousandths: while the near talker is heard, below klmSplitHz
    uint16_t erlCoefB;  // thousandths: the same from there to 3600 Hz
    uint16_t erlCoefC;  // hundredths: while the output resembles the echo

    uint8_t partsPerRef;     // frames of echo tail; times the number of references at most 60
    uint8_t cepScaleTenths;  // 10 .. 50: emphasis of the near talker's harmonics
    uint16_t resCoef;        // 1 .. 10000, thousandths: weight of the residual where neither is heard
    uint16_t resSwitch;      // 0, 1: much harder suppression from klmSplitHz up
    // The stage whose outputs the post filter judges. Not checked: a stage that there isn't, as 1
    // with stageCount 1 or in multiRefMode, mutes the near talker.
    uint8_t nlpSourceStage;
    uint8_t reserved;
};
static_assert(sizeof(AudioVqeAecParams) == 64);

struct AudioVqeAecVersion {
    char name[48];
    char built[28];
    int32_t number;
};
static_assert(sizeof(AudioVqeAecVersion) == 80);

// Where a field is a pair, stage 1 has the code of stage 0 minus 1.
enum AudioVqeAecCode : int32_t {
    kVqeAecInitNoState = -2,
    kVqeAecInitStateMisaligned = -3,
    kVqeAecBadFftLength = -5,
    kVqeAecBadFrameLength = -6,
    kVqeAecTooManyReferences = -7,
    kVqeAecBadMicrophoneCount = -8,
    kVqeAecTooManyOutputs = -9,

    kVqeAecApplyNoState = -10,
    kVqeAecApplyStateMisaligned = -11,
    kVqeAecNoMicrophoneSpectrum = -12,
    kVqeAecNoReferenceBuffer = -14,
    kVqeAecNoOutputSpectrum = -16,
    kVqeAecGuardOverwritten = -18,
    kVqeAecNoMicrophoneRecord = -19,
    kVqeAecNoReferenceRecord = -20,
    kVqeAecNoOutputRecord = -21,
    kVqeAecNoScratch = -23,
    kVqeAecScratchMisaligned = -24,

    kVqeAecCheckNoParams = -30,
    kVqeAecBadNlpOn = -31,
    kVqeAecBadStageCount = -32,
    kVqeAecBadMultiRefMode = -33,
    kVqeAecBadRefMixMode = -34,
    kVqeAecBadRefMixGain = -35,
    kVqeAecBadRefDelay = -36,
    kVqeAecBadFactorFloorLo = -37,
    kVqeAecBadFactorFloorHi = -39,
    kVqeAecBadCovFloorLo = -41,
    kVqeAecBadCovFloorHi = -43,
    kVqeAecBadSplit = -45,
    kVqeAecBadDualOutput = -46,
    kVqeAecBadStageGain = -48,
    kVqeAecBadNlmsParts = -50,
    kVqeAecBadKlmParts = -52,
    kVqeAecBadNlmsRef = -54,
    kVqeAecBadKlmRef = -56,
    kVqeAecNoiseBandReversed = -58,
    kVqeAecNoiseBandTooHigh = -59,
    kVqeAecBadPfSwitch = -60,
    kVqeAecBadErlCoefA = -61,
    kVqeAecBadErlCoefB = -62,
    kVqeAecBadErlCoefC = -63,
    kVqeAecTooManyPartsPerRef = -64,
    kVqeAecBadCepScale = -65,
    kVqeAecBadResCoef = -66,
    kVqeAecBadResSwitch = -67,

    kVqeAecSetNoState = -70,
    kVqeAecSetNoParams = -71,
    kVqeAecSetStateMisaligned = -72,
    kVqeAecSetParamsMisaligned = -73,
    kVqeAecGetNoState = -74,
    kVqeAecGetNoParams = -75,
    kVqeAecGetStateMisaligned = -76,
    kVqeAecGetParamsMisaligned = -77,
    kVqeAecVersionNoPointer = -80,
    kVqeAecNotInitialised = -81,
};

extern "C" {

// Needs two references. It leaves no echo, and chops the near talker in double talk.
extern TALKWELL_API const AudioVqeAecParams AUDIO_VQE_AEC_CFG_TAB;
extern TALKWELL_API const AudioVqeAecVersion AUDIO_VQE_ST_AEC_VERSION_TAB;

TALKWELL_API uint32_t AudioVqeAecGetSize();
TALKWELL_API int32_t AudioVqeAecGetVersion(const AudioVqeAecVersion** version);

//   fft_length     512 or 1024; frames of other than 160 samples need 1024
//   frame_length   samples at 16 kHz
TALKWELL_API int32_t AudioVqeAecInit(AudioVqeAecState* state, uint16_t ref_count, uint16_t mic_count, uint8_t out_count,
                                     int16_t fft_length, int16_t frame_length);

// Of several faults the LAST one tested is reported.
TALKWELL_API int32_t AudioVqeAecCheck(const AudioVqeAecParams* params, int16_t ref_count);
// The filters keep what they have learnt, but become ready to learn anew.
TALKWELL_API int32_t AudioVqeAecSetParams(AudioVqeAecState* state, const AudioVqeAecParams* params);
TALKWELL_API int32_t AudioVqeAecGetParams(const AudioVqeAecState* state, AudioVqeAecParams* params);

// One frame. The main outputs go to set A of `out`, the second ones to set B, the
// spectra of the references to `refs`; `out` also gets the echo flag.
//   scratch   (microphones + 5) spectra of fft_length + 2 floats
TALKWELL_API int32_t AudioVqeAecApply(AudioVqeAecState* state, VqeFreqData* mics, VqeFreqData* refs, VqeFreqData* out,
                                      float* scratch);
// Only the spectra of the references, for frames in which the canceller rests.
TALKWELL_API int32_t AudioVqeAecRefAddWinApply(AudioVqeAecState* state, VqeFreqData* mics, VqeFreqData* refs,
                                               VqeFreqData* out, float* scratch);

}  // extern "C"

// After each SetParams the chain says how many channels it uses. The counts are
// held to what the canceller has room for: two microphones, two references, and
// no more outputs than microphones.
void aec_set_counts(AudioVqeAecState* state, int outputs, int microphones, int references);
// Sign changes between neighbouring samples of the coming frame, 0 .. 1.
void aec_set_zero_crossing_rate(AudioVqeAecState* state, float rate);
