// The Wiener-filter noise reducer of the float chains, for one or two microphones.
// It takes steady noise out of each 16 kHz band by one real gain for each bin,
// which it finds on the first two channels and applies to all:
//
//   microphone 0 ─┬─► harmonics ─► noise power ────────────┐
//                 ▼                                        ▼
//   microphone 1 ─► two-microphone filter ─► prior SNR ─► cepstrum smoothing ─► gain
//                   (sets magnitudes only)                (16 kHz, below 4 kHz)
//
// The first 31 frames are taken for noise. The two lowest bins are always removed,
// and bin FFT/2 is left alone. The state points into itself and can't be moved. Spectra
// must be finite: one NaN harms the sound for good.
//
// At 48 kHz the noise is taken to be each bin's least power in 20 frames, and at most
// a faint hiss: noise that can be heard passes almost as it is.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "talkwell/export.h"

struct PmwfState;

struct PmwfParams {
    int16_t gainFloorQ15;      // the least gain, 1 .. 32767: lower makes the pauses deeper
    int16_t priorSnrFloorQ15;  // the least prior SNR, 1 .. 32767: higher leaves more noise, and steadier
    int16_t unusedRatio;       // 0 .. 80; checked and stored only
    // A harmonic's level in dB over that of its valleys, 100 .. 1100: lower finds more
    // frames voiced, and raises their harmonics.
    int16_t harmonicRatioPercent;
    int16_t unusedMode;  // 0 .. 2; checked and stored only
    // Two microphones: speech is taken as present where the power, counted in noise
    // powers and summed over both, passes one of these. Higher takes more noise and more of the voice.
    int16_t presenceFrameThreshold;  // in this frame, 1 .. 60
    int16_t presenceTraceThreshold;  // in the mean of eight frames, 2 .. 100
    int16_t speechSnrDb;             // what the noise estimate expects of speech, 0 .. 20: weaker counts as noise
    // The share of the old value in each frame, in 1/10000: 5000 .. 10000.
    int16_t snrSmoothing;       // of the SNR by which the noise estimate tells speech
    int16_t presenceSmoothing;  // of that verdict: lower lets a bin that always seems speech learn sooner
    int16_t noiseSmoothing;     // of the noise: lower follows its changes faster, and eats the voice
    int16_t holdSmoothing;      // of the noise, while the frame has echo
    int16_t micsUsed;           // 1 or 2, and no more than the call has: the downlink has 1
    // A frame with more power in 5-7 kHz than in 0-2 kHz can have its highs limited. None of these is checked.
    int16_t attenuationOn;            // 1: yes
    int16_t attenuationGainPerMille;  // the most gain then, 0 .. 1000; below 0 counts as 0
    int16_t attenuationCutoffHz;      // above it, 0 .. 8000, and in the upper bands
};
static_assert(sizeof(PmwfParams) == 32);

enum PmwfCode : int32_t {
    // Init
    kPmwfInitNoState = -1,
    kPmwfInitStateMisaligned = -2,
    kPmwfUnknownRate = -3,
    kPmwfInitChannelsOutOfRange = -4,
    kPmwfUnknownFftLength = -5,
    // GetSize
    kPmwfNoSize = -8,
    kPmwfSizeMisaligned = -9,
    // Apply
    kPmwfGuardBroken = -18,
    kPmwfApplyWithoutParams = -19,
    kPmwfNoState = -20,
    kPmwfStateMisaligned = -21,
    kPmwfNoFrame = -22,
    kPmwfFrameMisaligned = -23,
    kPmwfEchoFlagOutOfRange = -24,
    kPmwfBandModeOutOfRange = -25,
    kPmwfNoIndicator = -26,
    kPmwfIndicatorMisaligned = -27,
    kPmwfNoMic0 = -28,
    kPmwfMic0Misaligned = -29,
    kPmwfNoMic1 = -30,
    kPmwfMic1Misaligned = -31,
    kPmwfUnknownSpectrumSet = -32,
    kPmwfChannelsOutOfRange = -34,
    kPmwfNoScratch = -35,
    kPmwfBandMissing = -36,  // three bands for a state of 16 kHz
    kPmwfNoChannel = -39,
    kPmwfChannelMisaligned = -40,
    // SetParams
    kPmwfGainFloorOutOfRange = -41,
    kPmwfPriorSnrFloorOutOfRange = -42,
    kPmwfUnusedRatioOutOfRange = -43,
    kPmwfHarmonicRatioOutOfRange = -44,
    kPmwfUnusedModeOutOfRange = -45,
    kPmwfFrameThresholdOutOfRange = -46,
    kPmwfTraceThresholdOutOfRange = -47,
    kPmwfSpeechSnrOutOfRange = -48,
    kPmwfSnrSmoothingOutOfRange = -49,
    kPmwfPresenceSmoothingOutOfRange = -50,
    kPmwfNoiseSmoothingOutOfRange = -51,
    kPmwfHoldSmoothingOutOfRange = -52,
    kPmwfMicsOutOfRange = -53,
    kPmwfSetNoState = -60,
    kPmwfSetNoParams = -61,
    kPmwfNotInitialised = -62,
    kPmwfSetStateMisaligned = -63,
    kPmwfSetParamsMisaligned = -64,
    kPmwfStoredRateUnknown = -65,
};

constexpr size_t kPmwfScratchBytes = 64 * 1024;

extern "C" {

TALKWELL_API int32_t AudioVoicePmwfGetSize(uint32_t* size);
TALKWELL_API int32_t AudioVoicePmwfInit(PmwfState* state, uint8_t channels, uint32_t rate, int16_t fft_length);
// At any time; what the reducer has learnt stays.
TALKWELL_API int32_t AudioVoicePmwfSetParams(PmwfState* state, const PmwfParams* params);
TALKWELL_API int32_t ZelvoPmwfCheckParams(const PmwfParams* params);
// Cleans `channels` spectra of set A (spectrum_set 0) or B (1) in place. The gains of
// `data` become 1 in the bins that stand 6 dB above the noise, else 0. While its
// echoFlag is set the noise estimate all but stands still.
TALKWELL_API int32_t AudioVoicePmwfApply(PmwfState* state, const void* reserved, VqeFreqData* data, uint16_t channels,
                                         uint16_t spectrum_set, void* scratch);

// Both sets of the channels from `first_channel` on must have a spectrum in this band.
TALKWELL_API int32_t AudioVoicePmwfDataOutCheck(const VqeFreqData* data, int32_t band, int32_t first_channel,
                                                int32_t channels);
TALKWELL_API void AudioVoicePMWFGainMultiplyFreqData(VqeFreqData* data, uint16_t spectrum_set, int32_t band,
                                                     int32_t half_length, int32_t channels, const float* gains);

}  // extern "C"
