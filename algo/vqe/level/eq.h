// The float chains' graphic equaliser: 30 bands to 8 kHz, 50 to 24 kHz.
//
// The band gains become one linear-phase FIR response for each 16 kHz band of
// the signal. Every frame each bin is multiplied by the magnitude of that
// response, so the phase stays as it was. Before SetParams it silences.
#pragma once

#include <array>
#include <cstdint>

#include "algo/common/fft/fft.h"
#include "algo/float_frame/freq_data.h"
#include "talkwell/export.h"

// Where each band ends, Hz.
constexpr std::array<int32_t, 50> kVqeEqBandEnds = {
    60,    100,   150,   200,   250,   350,   500,   800,   1200,  1600,   // 0 .. 9
    2000,  2400,  2500,  2800,  3100,  3400,  3600,  3800,  3900,  4000,   // 10 .. 19
    4500,  5000,  5500,  6000,  6500,  7000,  7300,  7600,  7800,  8000,   // 20 .. 29
    8800,  9600,  10400, 11200, 12000, 12800, 13600, 14400, 15200, 16000,  // 30 .. 39
    16800, 17600, 18400, 19200, 20000, 20800, 21600, 22400, 23200, 24000,  // 40 .. 49
};

struct VqeEqParams {
    int8_t gainsDb[50];  // -50 .. 20, one for each of kVqeEqBandEnds
    int8_t offsetDb;     // added to every gain
    uint8_t reserved[5];
};
static_assert(sizeof(VqeEqParams) == 56);

enum VqeEqCode : int32_t {
    // GetSize and Init
    kVqeEqInitNullState = -1,
    kVqeEqInitMisalignedState = -2,
    kVqeEqInitBadRate = -3,
    kVqeEqBadFftLength = -4,
    kVqeEqInitBadChannels = -5,
    kVqeEqNullSize = -14,
    kVqeEqMisalignedSize = -15,
    // SetParams
    kVqeEqSetNullState = -17,
    kVqeEqSetMisalignedState = -18,
    kVqeEqNullParams = -19,
    kVqeEqMisalignedParams = -20,
    kVqeEqBadGain = -21,
    // Apply
    kVqeEqApplyNullState = -6,
    kVqeEqApplyMisalignedState = -7,
    kVqeEqNullData = -8,
    kVqeEqMisalignedData = -9,
    kVqeEqNullScratch = -10,
    kVqeEqMisalignedScratch = -11,
    kVqeEqApplyBadChannels = -12,
    kVqeEqApplyBadRate = -13,
    kVqeEqGuardBroken = -16,
};

struct VqeEqState {
    uint32_t guard1;
    int32_t rate;
    int32_t frameLength;
    int32_t halfFft;
    int32_t fftLength;
    int32_t spectrumLength;
    int32_t bandCount;
    int8_t gainsDb[50];
    float responses[3][1024];
    uint32_t guard2;
    uint32_t guard3;
    int8_t offsetDb;
    int8_t channelCount;
    alignas(8) uint8_t fftTables[10240];
    float gains[3][512];  // the responses' magnitudes, in the order of the band's bins
    AudioVqeVoiceFloatFftCfg fft;
};
static_assert(sizeof(VqeEqState) <= 29344);
constexpr uint32_t kEqStateBytes = 29344;

extern "C" {

extern TALKWELL_API const std::array<int32_t, 50> AUDIO_EQ_FIR_BAND;  // kVqeEqBandEnds
extern TALKWELL_API const std::array<float, 512> AUDIO_EQ_FIR_SWIN_512;
extern TALKWELL_API const std::array<float, 1024> AUDIO_EQ_FIR_SWIN_1024;

TALKWELL_API int32_t AudioVqeEqGetSize(uint32_t* size);
TALKWELL_API int32_t AudioVqeEqFirInit(VqeEqState* state, int32_t fft_length, int32_t frame_length, int32_t rate,
                                       int32_t channels);
TALKWELL_API int32_t AudioVqeEqFirSetParams(VqeEqState* state, const VqeEqParams* params);
// The scratch is only checked: the responses are transformed when they are designed.
TALKWELL_API int32_t AudioVqeVoiceEqApply(VqeEqState* state, VqeFreqData* data, float* scratch);

// The design: all responses, the one for bands first .. end - 1, and its ideal form, the
// sum of a band pass for each range with one gain.
TALKWELL_API void AudioVqeEqFirInitCoe(VqeEqState* state);
TALKWELL_API void AudioVqeEqFirCalculateImpulseResponse(const VqeEqState* state, int32_t first, int32_t end,
                                                        float* response);
TALKWELL_API void AudioVqeEqCalculateBandNumHn(const VqeEqState* state, const int32_t* ends_hz, const float* amplitudes,
                                               int32_t count, float* response);

// Pieces of the functions above.
TALKWELL_API int32_t AudioVqeEqApplyCheckInput(const VqeEqState* state, const VqeFreqData* data, const float* scratch);
TALKWELL_API int32_t AudioVqeEqApplyCheckOutnumSamplate(const VqeEqState* state);
TALKWELL_API int32_t AudioVqeEqFirCheckMem(const VqeEqState* state);
TALKWELL_API void AudioVqeEqCalculateFreq(int32_t* ends_hz, int32_t count);

// ---- For hosts: nothing in the library calls these ----
// Multiply a spectrum by a response's magnitude, upwards or downwards in frequency.
TALKWELL_API void AudioVqeEqFirFreqProcess(VqeEqState* state, const float* response, float* spectrum, float* work);
TALKWELL_API void AudioVqeEqFirMidFreqProcess(VqeEqState* state, const float* response, float* spectrum, float* work);
// The last band of the 16 kHz band that begins with `band`, both counted from 1.
TALKWELL_API int32_t AudioVqeEqCalculateTruBandNum(int32_t band);

}  // extern "C"
