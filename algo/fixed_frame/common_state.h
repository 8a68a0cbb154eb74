// The frame record of the fixed-point chain. Every module of both directions gets a
// pointer to it, and whatever two modules have to tell each other passes through here.
//
//   uplink    pre-processing -> mic[] -> AEC -> aecOut -> a reducer -> nrOut -> FMP -> AGC ...
//   downlink  pre-processing -> dn, dnPower -> ANR -> AGC -> DRC -> EQ -> AVE -> BWE -> limiter
//
// A spectrum is fftLen / 2 + 1 bins of two words (re, im), and has a block exponent:
//   true DFT of the windowed samples = stored value * 2^-exponent.
// At 32 kHz the canceller and the reducers work on bins 0 ... 256 as if at 16 kHz; the
// upper band begins at word 512. While a high-pass is on, frames and spectra are at half
// their level until the chain corrects the exponent in front of the AGC.
//
// "A -> B" beside a field means: A writes it, B reads it. The reducers are ANR (one
// microphone), TMNR (handset), MMHF and HFNR (hands-free), MMHES and WNR (headset). MC is
// the microphone management, AVE the noise-adaptive volume, "pre" the pre-processing.
#pragma once

#include <cstdint>

#include "algo/common/checks.h"
#include "algo/fixed_frame/biquad.h"
#include "algo/fixed_frame/comfort_noise.h"
#include "algo/fixed_frame/common_param.h"
#include "algo/fixed_frame/exchange.h"
#include "algo/fixed_frame/filters.h"
#include "algo/fixed_frame/levels.h"
#include "algo/fixed_frame/pitch.h"
#include "algo/fixed_frame/tables.h"
#include "talkwell/export.h"

constexpr int kCommonMaxFrame = 320;        // samples
constexpr int kCommonBandFrame = 160;       // samples of one band at 32 kHz
constexpr int kCommonSpectrumWords = 1028;  // room behind every spectrum pointer
constexpr int kCommonMaxBiquads = 12;
constexpr uint16_t kGuardHalfWord = 0x5a5a;

// Every other device mode is a headset of some kind.
enum AudioDeviceMode : int16_t {
    kVoiceHandset = 0,
    kVoiceHandsFree = 1,
    kVoiceHeadset = 3,             // the chain takes 8 for the same
    kVoiceHandsFreeOrHeadset = 6,  // and 9 for this: hands-free while MMHF is on
};

// `hfGain` has 257 gains, one spare, and these two words.
enum AudioHfGainIndex {
    kHfGainBins = 257,
    kHfnrWord = 258,  // HFNR -> AGC: apply the gains before (1) or after (0) the level analysis, or not at all
    kHfnrSwap = 259,  // pre -> HFNR: 1 when the first two microphones are to change places
    kHfGainWords = 260,
};

// One microphone, or the downlink's input, as the pre-processing leaves it.
struct AudioCommonMicSlot {
    int64_t hpfState[2];                // [AudioCommonHistoryIndex]
    int16_t frame[kCommonMaxFrame];     // after gain, high-pass and delay
    int16_t rawFrame[kCommonMaxFrame];  // as it came; kept only while the high-pass is on
    int16_t winHistory[640];            // the part of the analysis window before `frame`
    int16_t exponent;                   // of `spectrum`
    uint32_t guard;
    int32_t* spectrum;  // the chain points it at its work area every frame
    AudioCommonApState qmfState[2];
    int16_t lowBand[kCommonBandFrame];  // at 32 kHz: `frame` below and above 8 kHz
    int16_t highBand[kCommonBandFrame];
};

// Nine band gains for each of the second and third microphone; algo/chain_fixed/pre/calibration.h has the bits.
struct AudioCalibrationParams {
    uint8_t bytes[12];
};

struct AudioCalibrationState {
    int32_t rate;            // Hz
    int16_t response1[516];  // gain of each bin of slot 1, Q9
    int16_t response2[516];  // and of slot 2
    AudioCalibrationParams params;
    int16_t enable1;
    int16_t enable2;
};

// TMNR's view of the frame. All 0 when it doesn't run.
struct AudioCommonTmnrOut {
    int16_t bypass;         // -> AGC, limiter: 1 while the noise is so low that the frame passes unchanged
    int32_t gainSumQ15;     // -> AGC: weighted sum of the gains of the bins that come from the mouth
    int32_t levelRatioQ15;  // -> AGC: weighted level of the main microphone over the second
    int32_t spare;
    int32_t friction;  // -> AGC: 1 while something rubs over a microphone
    int32_t unused[2];
};

struct AudioCommonFmpWords {
    int16_t outExp;            // FMP -> AGC: exponent of the spectrum that FMP hands on
    int32_t comfortDbQ15;      // FMP: level of its comfort noise
    int32_t speechToFloorQ11;  // FMP -> AGC: dB; 2^30 when it wasn't measured
};

// What the uplink's reducer leaves beside its spectrum. Only the gains have a reader.
struct AudioCommonFmpWork {
    int16_t nrGainQ15[258];  // reducers -> FMP: the gain of each bin up to 8 kHz
    int8_t beamVad;          // TMNR: the frame comes from the mouth's direction
    int32_t energyRatioQ15;  // TMNR: output over input
    int16_t pitchLag;        // MMHF: -1 without a pitch
    int16_t lowLevel;        // MMHF: 1 in a frame near the noise floor
    int16_t singleMicMode;   // MMHES: 1 while it works with one microphone
};

struct AudioCommonExchangeWords {
    int16_t noiseFlag;    // reducers -> FMP, limiter, export: 1 in a frame of noise alone
    int16_t voicedCount;  // ANR -> FMP: voiced frames among the last 16
};

struct AudioCommonFrameLevel {
    int32_t level;     // EQ or BWE -> limiter: the peak predicted for the next frame; -1 after SetParam
    int32_t envelope;  // state of that prediction
};

struct AudioCommonAgcWord {
    int32_t correlationQ15;  // how alike the spectral slopes of two frames are: high in speech
    int32_t longTermCorrelationQ15;
};

struct AudioCommonDnWords {
    int16_t speech;   // 1 in speech
    int16_t toneBin;  // -1 without a tonal peak
};

struct AudioCommonEqBweWords {
    int32_t agcGainDbQ10;  // downlink AGC -> EQ: its whole gain
    int32_t fractionBits;  // EQ -> BWE: of the EQ's time block, 5 or 0
    int32_t extension;     // EQ -> BWE: samples by which that block begins early
};

struct AudioCommonLimWords {
    AudioCommonFrameLevel secondFrameLvl;  // as dnFrameLvl, for the second speaker
    // limiters -> EQ, BWE: not 0 asks for a prediction with an envelope
    int32_t upPeakDetect;
    int32_t dnPeakDetect;
    int32_t secondPeakDetect;
};

struct AudioCommonBweWords {
    int32_t unused;
    int32_t highFreqClass;   // AVE -> BWE: near-end noise, 0 ... 23
    int32_t aWeightClass;    // AVE -> BWE: the same on the A-weighted scale
    int32_t tiltQ20;         // AVE -> BWE: copy from subbandRms
    int32_t periodicityQ15;  // downlink ANR at 8 kHz, for both speakers; no module reads it
    int16_t extended;        // BWE -> statistics: 1 when it made an upper band
};

// The downlink's output: at 8 kHz it is a 16 kHz frame.
struct AudioCommonDnChainWords {
    int16_t rateIndex;
    int16_t frameLen;
    int32_t volume;
};

// The ramp of the downlink DRC's make-up gain.
struct AudioCommonDrcWords {
    int16_t frames;
    int16_t stepQ12;
    int16_t gainQ12;
};

// ANR -> level-dependent EQ: the reducer's noise mode, 0 normal, 1 quiet, 2 loud.
struct AudioCommonEqWords {
    int16_t uplink;
    int16_t downlink;
};

// 1 while a speaker is attenuated, so that its way back is a ramp.
struct AudioCommonAttenWords {
    int16_t main;
    int16_t second;
};

// The delay lines and the amplitudes lie behind this record, and grow with the rate: give it
// audio_common_bytes() of memory, or declare an AudioCommonMemory.
struct AudioCommonState {
    uint32_t headGuard;

    // ==== Init and SetParam -> everybody ====
    int16_t rateIndex;   // AudioRateIndex
    int16_t deviceMode;  // AudioDeviceMode, as configured
    int16_t frameLen;    // 80, 160, 320
    int16_t fftLen;      // 256, 512, 1024
    int16_t win30Len;
    int16_t win20Len;
    AudioCommonParam param;
    AudioCommonNoiseTypeState noiseTypeState;  // classifier -> TMNR
    AudioCommonCnState cn;
    int16_t aecBandBase[3];  // the chain's copy of the hands-free canceller's band limits
    const int16_t* analysisWin;
    const int16_t* synthesisWin;
    const int16_t* sqrtHann20;
    uint16_t guard16;
    uint8_t hpfUpSel;  // as in `param`, but 1 before the first SetParam
    uint8_t hpfDnSel;
    const int32_t* hpfUpCoefA;
    const int32_t* hpfUpCoefB;
    const int32_t* hpfDnCoefA;
    const int32_t* hpfDnCoefB;

    // ==== Uplink input ====
    int16_t refFrame[2][kCommonBandFrame];  // pre -> AEC, MC, statistics: echo references; the low band at 32 kHz
    int64_t refHpfState[2][2];
    AudioCommonApState refQmfState[2][2];
    int32_t windMag[130];      // chain -> ANR: magnitudes of the wind; always 0, as WNR measures none
    int32_t windBandMag[130];  // ANR: the same in its bands
    int16_t windBandExp;
    int8_t windMode;                    // chain -> ANR: the caller's wind byte
    int8_t windActive;                  // chain -> ANR, which may clear it
    int8_t tmnrBurstFlag;               // -> ANR, statistics: 1 in a gust; no module sets it
    int16_t* delayLines;                // two frames for each microphone
    int8_t micOfOrder[kCommonMaxMics];  // chain -> pre, MC: the slot at each position, or -1
    uint32_t guardPair[2];
    int32_t* micAmplitude;  // pre -> AEC, reducers, noise type: |bin| * 2^6 of slot 0
    int16_t upDecimState[32];
    AudioCommonPitchState upPitch;           // pre -> ANR, AGC, EQ, MC: of slot 0
    AudioCommonMicSlot mic[kCommonMaxMics];  // pre -> all uplink modules; slot 0 is the main microphone
    AudioCalibrationState calib;

    // ==== Uplink results that the chain resets before every frame's echo canceller ====
    AudioCommonTmnrOut tmnrOut;
    int16_t aveRatio;    // Q15; neither written nor read
    int16_t aecBsdWord;  // chain (1), AGC -> statistics: 1 in speech
    int32_t nrPower;     // reducers -> AGC: level of the noise, dB in Q15
    int32_t nrPower2;    // the same, or without the lowest bands; no module reads it
    int16_t aecState;    // AEC -> TMNR, FMP, AVE: 1 in the 4 s that must pass unchanged behind a pulsed test tone
    int16_t refQuiet;    // pre -> ANR, FMP: 1 while the far end is silent; with MC a copy of mcRefQuiet. Not reset.
    int16_t aecDt;       // AEC -> AGC, statistics: 1 while the far end talks, whoever else does
    AudioCommonFmpWords fmpWords;
    int16_t tmnrRan;  // chain -> AGC

    // ==== Uplink spectra. The chain lays aecOut over slot 3's spectrum and nrOut over slot 2's. ====
    int32_t* aecOut;  // AEC -> reducers, FMP
    int32_t* nrOut;   // reducers -> FMP
    uint32_t guard2;
    int16_t aecOutExp;
    int16_t nrOutExp;
    int32_t farSpec[514];  // AEC -> TMNR, which changes it: the reference at the echo's delay
    AudioCommonFmpWork fmpWork;
    uint32_t guard3;
    AudioCommonAgcWord agcWord;  // the AGC that ran last, of either direction -> downlink chain, TMNR

    // ==== Microphone management ====
    int16_t mcRefQuiet;                   // MC -> pre, chain, ANR: 1 while the far end is silent; always 0 at the ear
    int16_t mcState;                      // MC -> pre, chain, ANR: 1 while the second microphone is the better one
    int16_t mcDeltaFlag;                  // MC -> chain: the second microphone is steadily the louder one
    int16_t mcEvent;                      // MC -> pre, ANR: 1 in a frame in which a reason for mcState comes or goes
    int16_t mic2GainQ10;                  // MC -> pre: takes off what the second hears the voice louder by, beyond 6 dB
    uint8_t micBlockedA[kCommonMaxMics];  // pre -> AEC, reducers: 1 for a slot that is of no use
    uint8_t micBlockedB[kCommonMaxMics];  // the same without the level tests
    int16_t mcFlagX;                      // MC -> chain: the change was made for the first microphone's noise
    int16_t mcSwitchEnable;               // MC -> chain: 1 when noise counts as evidence
    int16_t mcRefQ10;                     // MC: always 1.0
    uint8_t hsDiffFlag;                   // pre: the handset's main microphone is the quieter one

    // ==== Uplink words ====
    AudioCommonFrameLevel upFrameLvl;
    AudioCommonExchangeWords exchangeWords;
    int16_t mcPulse;        // pre -> AEC: 1 when MC has just replaced a microphone for its echo
    int16_t aecWord;        // AEC -> FMP: 1 when it muted the band above 8 kHz
    int32_t mic2GainCount;  // pre: frames for which mic2GainQ10 has been applied
    int32_t mic2GainActive;
    int16_t refActive;  // pre or MC -> TMNR: 32767 while the reference is above -40 dB, else 0
    int16_t anrWord;    // ANR -> FMP, noise type: 1 when its first detector finds noise
    int32_t noiseType;  // noise type: frames to wait after speech
    int16_t dnnWord;    // AGC -> ANR: bits by which its gain lifts the frame; 1024 before the first
    int16_t nrClass;    // TMNR, MMHF -> limiter: 0 normal, 1 quiet, 2 loud or bypassed
    uint8_t dnnClass;   // scene classifier -> TMNR, ANR; 10: no scene
    uint8_t dnnClassPrev;
    int32_t eqWord;  // AGC -> EQ: its whole gain, dB in Q10
    uint32_t guard4;
    int16_t hfGain[kHfGainWords];       // pre (1.0), ANR, HFNR -> AGC: Q15; see AudioHfGainIndex
    int16_t hfnrMic1[kCommonMaxFrame];  // pre -> HFNR: slots 0 and 1 before they may change places
    int16_t hfnrMic2[kCommonMaxFrame];

    // ==== Downlink ====
    AudioCommonMicSlot dn;  // pre -> ANR, chain
    int16_t dnDecimState[32];
    AudioCommonPitchState dnPitch;  // pre -> ANR, AGC, EQ, AVE
    AudioCommonToneState tone;      // pre -> EQ, ANR (`count` is its activity counter)
    uint32_t guard5;
    int16_t dnVad;          // ANR -> comfort noise, limiters: 1 in a frame of noise alone
    int16_t dnFlag;         // -> limiters: the noise class, always 1
    int16_t dnLowBandFlag;  // ANR at 32 kHz: the sound lies in the top of the low band
    int32_t dnPeakLvl;      // chain -> MC: the output's peak, dB in Q10
    uint32_t guard6;
    AudioCommonDnWords dnWords;  // AGC -> chain, statistics
    int32_t agcGainWord;         // uplink AGC -> limiter, EQ, statistics: 0 normal speech, 1 whisper, 2 soft but voiced
    AudioCommonEqBweWords eqBweWords;
    AudioCommonFrameLevel dnFrameLvl;
    AudioCommonLimWords limWords;
    AudioCommonSubbandRmsState subbandRms[2];  // for each speaker
    AudioCommonBweWords bweWords[2];
    int32_t dnPower[513];  // pre -> ANR: |true bin|^2 * 2^(dnPowerExp - 12)
    uint16_t guard7;
    int16_t dnPowerExp;
    AudioCommonDnChainWords dnChainWords;
    AudioCommonDrcWords drcWords;
    AudioCommonEqWords eqWords;

    // ==== Level tests for a blocked microphone: chain -> pre, dB in Q15 ====
    int32_t micLvl1;
    int32_t micLvl2;
    int32_t micThrLow;
    int32_t micThrHigh;
    int32_t micDiffThr;
    uint16_t micBlockCounter;  // pre: frames of evidence, up to 32768
    uint16_t hsBlockCounter;
    int32_t refLvlSmooth;  // pre: the reference's level

    // ==== Speakers: the downlink chain's own, unless said otherwise ====
    int16_t dnWord2;                            // the last frame's volume, Q10
    int32_t xoverB1[2];                         // SetParam: numerator of the main speaker's crossover, Q20
    int32_t xoverB2[2];                         // and of the second's
    int32_t xoverA[2];                          // and their feedback
    int64_t xoverState[2][2][2];                // [speaker][section][AudioCommonHistoryIndex]
    int32_t dnGainWord;                         // -> EQ, AVE, BWE, limiter: the speaker whose turn it is, 0 or 1
    int32_t secondGainQ10;                      // SetParam
    int32_t secondBlock[kCommonSpectrumWords];  // the second speaker's copy of the block behind the DRC
    int16_t chDelayBuf[32];
    AudioCommonAttenWords attenWords;
    int16_t dnPeakSmooth;  // -> AGC: the peak of speech, dB in Q8

    // ==== For the caller's export record ====
    int16_t upExport[258];  // AEC: error over microphone amplitude in each bin, Q15
    int32_t exportWord;     // never written
    int16_t mainAttenQ15;   // SetParam -> downlink chain
    int16_t secondAttenQ15;

    // ==== Compensation biquads of receiver and loudspeaker: chain -> chain, level prediction ====
    int32_t recvBqCount;
    int32_t spkBqCount;
    AudioBiquadState recvBq[kCommonMaxBiquads];
    AudioBiquadState recvBqNext[kCommonMaxBiquads];  // copies that run ahead, for the level prediction
    AudioBiquadState spkBqNext[kCommonMaxBiquads];
    int32_t recvBqParam[kCommonMaxBiquads][kBiquadParamCount];
    int16_t recvBqSkip[kCommonMaxBiquads];  // 1: its centre is not below half the rate
    AudioBiquadState spkBq[kCommonMaxBiquads];
    int32_t spkBqParam[kCommonMaxBiquads][kBiquadParamCount];
    int16_t spkBqSkip[kCommonMaxBiquads];
    uint8_t bqEnable;  // the caller's switch for this frame; also read by the EQ
    uint8_t bqFlag;    // 1 when the speaker's EQ asks for the biquads
    uint8_t bqSet;     // 1 while the main speaker runs, 2 for the second
    uint8_t agcByte;   // AGC -> chain: 1 when it wants dnPeakSmooth
    int16_t* delayBase;
    uint32_t guard8;
};

constexpr uint32_t kCommonFixedBytes = 39288;
static_assert(sizeof(AudioCommonState) <= kCommonFixedBytes);

// 41,088, 42,880 or 46,464 bytes: the record, its delay lines and its amplitudes.
constexpr uint32_t audio_common_bytes(int32_t rate_index)
{
    const uint32_t times_8k = rate_index == kRateIndex8k ? 1 : rate_index == kRateIndex16k ? 2 : 4;
    return kCommonFixedBytes + kCommonMaxMics * 2 * 80 * times_8k * uint32_t{sizeof(int16_t)} +
           (128 * times_8k + 2) * uint32_t{sizeof(int32_t)};
}

// The record with room for any rate.
struct AudioCommonMemory {
    AudioCommonState state;
    uint8_t behind[audio_common_bytes(kRateIndex32k) - sizeof(AudioCommonState)];
};

extern "C" {

// All answer an AudioCommonCode.
TALKWELL_API int32_t AudioCommonInit(AudioCommonState* state, int16_t rate_index, int16_t device_mode);
// A refused block changes nothing, except that with kCommonBadCrossover all but the
// second speaker's gain and filters has been taken.
TALKWELL_API int32_t AudioCommonSetParam(AudioCommonState* state, const AudioCommonPackedParam* packed);
TALKWELL_API int32_t AudioCommonGetParam(const AudioCommonState* state, AudioCommonPackedParam* packed);

// Are geometry and guards as Init left them?
int32_t AudioCommonCheckMem(const AudioCommonState* state);

}  // extern "C"
