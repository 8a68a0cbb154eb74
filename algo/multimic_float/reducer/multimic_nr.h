// The multi-microphone noise reducer of the float uplink chain: one real gain for
// each bin, multiplied into the spectra of one or two microphones.
//
// Below 8 kHz it takes out steady noise, which it learns between the words, and with
// two microphones also changing noise: a talker near the device reaches both
// microphones alike, the noise of a room does not. Harmonics of the voice are spared,
// and the gain is smoothed in the cepstrum so that what remains does not twitter.
// frame.cpp draws the stages. At 48 kHz each of the two upper bands has a small
// reducer of nine sub-bands. The module adds no delay.
//
// The hold after music only counts down while the music detector runs. Switched off during
// a hold, it leaves the cepstrum unsmoothed until it runs again or the shared area is cleared.
//
// Spectra are unscaled transforms of 16-bit samples, and must be finite: one NaN harms
// the sound for good. The caller keeps the state, which points into itself, at one address,
// and the shared area from frame to frame.
#pragma once

#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "algo/float_frame/shared_area.h"
#include "talkwell/export.h"

struct MmhfFloatState;

struct MmhfFloatParams {
    uint16_t adaptiveFilterMode;  // 0, 1: block the talker with a filter to hear loud noise alone
    uint16_t levelRefDb;          // 0 .. 150: bin power of a talker at the nominal level
    int16_t noiseRefDb;           // 0 .. levelRefDb - 1: noise may stay at this bin power at 0 Hz,
                                  // and 30 dB less at 8 kHz; it moves with the talker's level
    uint16_t gainMapEnable;       // 0, 1: stretch the gains so that their floor becomes gainMapDepthDb
    uint16_t gainMapDepthDb;      // 0 .. 50, of attenuation
    uint16_t nnMaskThreshPct;     // 0 .. 100: below it the neural reducer's mask replaces the gain;
                                  // at 0 it changes neither the gain nor the noise estimate
    int16_t snrFloorDb;           // 1 .. 32767: the a-priori SNR stays above 10^(-this / 20)
    uint16_t spectralSmoothQ4;    // 5000 .. 10000: memory of the speech presence's SNR, in 1/10000
    uint16_t micNum;              // 1, 2, and no more than the call uses
    int16_t mmGainFloorDb;        // the most attenuation; any value, and below 0 counts as 0
    int16_t preNrGainFloorDb;     // the same for the first pass, which only serves to find harmonics
    uint16_t musicHoldFrames;     // 0 .. 150: for so long after music the reducer stays gentle
    uint16_t musicNoiseLevel;     // 0, 100 .. 8000: music also counts below this noise (bin power / 10000)...
    uint16_t musicProbPct;        // 0 .. 100: ...when it is more likely than this
};
static_assert(sizeof(MmhfFloatParams) == 28);

constexpr uint32_t kMmhfFloatStateBytes = 222112;
constexpr uint32_t kMmhfFloatScratchBytes = 48 * 1024;

enum MmhfFloatCode : int32_t {
    kMmhfFloatInitNoState = -1,
    kMmhfFloatInitStateMisaligned = -2,
    kMmhfFloatUnknownRate = -3,
    kMmhfFloatInitBadMicCount = -4,
    kMmhfFloatUnknownFftLength = -5,
    kMmhfFloatNoSize = -8,
    kMmhfFloatSizeMisaligned = -9,

    kMmhfFloatGuardBroken = -18,
    kMmhfFloatApplyWithoutParams = -19,
    kMmhfFloatApplyNoState = -20,  // or a misaligned one, or a band that the rate does not have
    kMmhfFloatBandMisaligned = -21,
    kMmhfFloatNoFreqData = -22,
    kMmhfFloatFreqDataMisaligned = -23,
    kMmhfFloatBadEchoFlag = -24,
    kMmhfFloatBadBandMode = -25,
    kMmhfFloatNoSpeechMask = -26,
    kMmhfFloatSpeechMaskMisaligned = -27,
    kMmhfFloatNoMainSpectrum = -28,
    kMmhfFloatMainSpectrumMisaligned = -29,
    kMmhfFloatNoSecondSpectrum = -30,
    kMmhfFloatSecondSpectrumMisaligned = -31,
    kMmhfFloatBadSharedArea = -32,  // none, or one that names neither set of spectra
    kMmhfFloatBadChannelCount = -34,
    kMmhfFloatNoScratch = -35,
    kMmhfFloatScratchMisaligned = -36,
    kMmhfFloatNoFurtherSpectrum = -39,
    kMmhfFloatFurtherSpectrumMisaligned = -40,

    kMmhfFloatSnrFloorOutOfRange = -42,
    kMmhfFloatSmoothingOutOfRange = -49,
    kMmhfFloatMicCountOutOfRange = -53,
    kMmhfFloatSetNoState = -60,
    kMmhfFloatSetNoParams = -61,
    kMmhfFloatBandNotInitialised = -62,
    kMmhfFloatSetStateMisaligned = -63,
    kMmhfFloatSetParamsMisaligned = -64,
    kMmhfFloatNotInitialised = -65,
    kMmhfFloatGetNoState = -66,
    kMmhfFloatGetNoParams = -67,
    kMmhfFloatGetWithoutParams = -68,
    kMmhfFloatGetStateMisaligned = -69,
    kMmhfFloatGetParamsMisaligned = -70,
    kMmhfFloatSwitchOutOfRange = -72,
    kMmhfFloatLevelRefOutOfRange = -73,
    kMmhfFloatNoiseRefOutOfRange = -74,
    kMmhfFloatMapDepthOutOfRange = -75,
    kMmhfFloatMaskThresholdOutOfRange = -76,
    kMmhfFloatMusicHoldOutOfRange = -78,
    kMmhfFloatMusicNoiseOutOfRange = -79,
    kMmhfFloatMusicProbabilityOutOfRange = -80,
};

extern "C" {

// State, parameter records, spectra and scratch lie at multiples of 8 bytes.
TALKWELL_API int32_t AudioVoiceMmhfGetSize(uint32_t* size);
TALKWELL_API int32_t AudioVoiceMmhfInit(MmhfFloatState* state, uint8_t mic_count, int32_t rate, int32_t fft_length,
                                        uint16_t window_length);
// Keeps what the reducer has learnt. neural_nr: 1 when the shared mask comes from the neural reducer.
TALKWELL_API int32_t AudioVoiceMmhfSetParams(MmhfFloatState* state, const MmhfFloatParams* params, uint32_t neural_nr);
TALKWELL_API int32_t AudioVoiceMmhfGetParams(const MmhfFloatState* state, MmhfFloatParams* params);
TALKWELL_API int32_t ZelvoMmhfCheckParams(const MmhfFloatParams* params);

// One frame, in place but for the Nyquist bin. Leaves 1 for speech and 0 for noise in
// data->gains[0][0 .. 255]. When shared->useDereverb is 1, the lowest band of both
// microphones becomes the dereverberated spectrum times the gain. An error in one band
// leaves the bands below it processed.
TALKWELL_API int32_t AudioVoiceMmhfApply(MmhfFloatState* state, VqeSharedFloatArea* shared, VqeFreqData* data,
                                         uint16_t channels, float* scratch);

}  // extern "C"
