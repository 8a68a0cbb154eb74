// The float uplink chain: from the microphones towards the far end.
//
//   pre-gain -> bands, window, FFT -> microphone management -> echo canceller
//   -> dereverberation -> noise reduction (Wiener or multi-microphone)
//   -> beamformer -> comfort noise -> the neural noise reducer's mask -> EQ
//   -> inverse FFT, bands -> AGC -> DRC -> limiter -> output gain
//
// Only 48 kHz frames are split into bands. The music detector hears a spectrum
// from before or after the noise reduction. In car mode another echo canceller
// rewrites the microphones before the FFT.
#pragma once

#include <cstdint>

#include "algo/aec_car/neural_reference/neural_reference.h"
#include "algo/aec_float/neural/neural_residual_echo.h"
#include "algo/common/fft/fft.h"
#include "algo/float_frame/shared_area.h"
#include "algo/float_frame/three_band.h"
#include "algo/nr_float/neural/neural_nr.h"
#include "algo/vqe/chain/music_vote.h"
#include "algo/vqe/chain/param_blob.h"
#include "algo/vqe/vqe.h"
#include "talkwell/export.h"

constexpr int kMaxFrame = 768;  // 16 ms at 48 kHz

// 1: the stage runs.
struct UplinkStages {
    uint32_t musicDetection;
    uint32_t beamformer;
    uint32_t echoCanceller;
    uint32_t wienerNr;
    uint32_t dereverb;
    uint32_t comfortNoise;
    uint32_t agc;
    uint32_t drc;
    uint32_t eq;
    uint32_t limiter;
    uint32_t dpga;
    uint32_t neuralNr;
    uint32_t multimicNr;
    uint32_t micManagement;
    uint32_t neuralResidualEcho;
};

// The samples of one frame, as 16-bit planes: the microphones (in car mode with
// two more behind the inputs), then the references.
struct UplinkFrameStore {
    int16_t slots[12][kMaxFrame];
    uint8_t reserved[8];
};
static_assert(sizeof(UplinkFrameStore) == 18440);
constexpr int kFirstRefSlot = 6;

struct VqeUpInstance {
    uint32_t guard1;
    uint32_t magic;
    UplinkStages stages;
    uint32_t carMode;
    uint32_t referenceMode;
    uint32_t guard2;
    uint32_t frameLength;  // samples
    uint32_t frameCounter;
    uint8_t micInputs;
    uint8_t refInputs;
    uint8_t outputs;
    uint8_t aecChannels;
    uint8_t micsUsed;
    uint8_t refsUsed;
    uint8_t micMapOn;
    uint8_t refMapOn;
    uint32_t outputGainPercent;
    uint32_t micMap;
    uint32_t refMap;
    uint32_t fftSize;
    uint32_t windowLength;
    uint32_t rate;
    uint32_t scene;
    uint8_t statsOn;
    uint8_t micsPrepared;  // modules are set up for so many
    uint8_t refsPrepared;
    MusicVotes votes;
    VqeThreeBandState bands[10];  // 0 .. 5 microphones and outputs, 6 .. 9 references
    uint32_t guard3;
    VqeAgcState* agc;
    PmwfState* wienerNr;
    BeamformState* beamformer;
    WpeDrbState* dereverb;
    AudioAecNNRefState* neuralReference;
    SreCarAecState* carAec;
    SreCarAecCommon* carCommon;
    AudioVqeAecState* aec;
    VqeDrcState* drc;
    VqeEqState* eq;
    VqeLimiterState* limiter;
    VqeFmpState* comfortNoise[18];
    MusicDetectionState* music;
    UplinkFrameStore* store;
    VqeDpgaState* dpga;
    AiNrV2State* neuralNr;
    MmhfFloatState* multimicNr;
    AudioVqeMcState* micManagement;
    AudioVqeAiResState* neuralResidualEcho;
    VqeSharedFloatArea* shared;
    alignas(8) uint8_t fftTables[16384];
    int16_t* carExtra[2];  // two more channels of the car echo canceller
    uint32_t guard4;
    float history[kMaxMics][kMaxBands][1024];  // the window's samples, oldest first
    float overlap[2][kMaxBands][1024];         // what the next frames add to
    AudioVqeVoiceFloatFftCfg fft;
    uint32_t guard5;
    // The module states follow.
};

constexpr uint32_t kUplinkRecordBytes = 223984;  // this record, the frame store, the comfort noise
static_assert(sizeof(VqeUpInstance) + sizeof(UplinkFrameStore) + 6 * sizeof(VqeFmpState) + 32 * 8 <=
              kUplinkRecordBytes);

inline int band_count(const VqeUpInstance& up)
{
    return up.rate == 48000 ? 3 : 1;
}
// New samples of each band in a frame.
inline uint32_t hop(const VqeUpInstance& up)
{
    return up.frameLength / band_count(up);
}

extern "C" {

// ---- Set-up ----

TALKWELL_API int32_t AudioVqeVoiceUpGetSize(int32_t* size);
// handle: begins with the pointer to the instance.
TALKWELL_API int32_t AudioVqeVoiceUpInit(void* handle, const VqeVoiceParams* params, void* scratch,
                                         uint32_t scratch_bytes);
TALKWELL_API int32_t AudioVqeVoiceUpSetParam(VqeUpInstance* up, const VqeVoiceParams* params, const VqeBinParams* bin);
TALKWELL_API int32_t AudioVqeVoiceApplyCheck(const VqeUpInstance* up, const VqeIoChannels* io, const void* scratch,
                                             uint32_t scratch_bytes);

// ---- One frame ----

// Each variant keeps what its music detector heard last in a process-wide float,
// g_music_probability...: no two instances may run the same variant at a time.
TALKWELL_API int32_t AudioVqeVoiceApplyOnlyUp(VqeUpInstance* up, VqeIoChannels* io, void* scratch,
                                              uint32_t scratch_bytes, VqeFrameStats* stats, VqeAlgoContext* context);
TALKWELL_API int32_t AudioVqeVoiceApplyOnlyUp16k(VqeUpInstance* up, VqeIoChannels* io, void* scratch,
                                                 uint32_t scratch_bytes, VqeFrameStats* stats, VqeAlgoContext* context);
TALKWELL_API int32_t AudioVqeVoiceApplyOnlyUp48kSHF(VqeUpInstance* up, VqeIoChannels* io, void* scratch,
                                                    uint32_t scratch_bytes, VqeFrameStats* stats,
                                                    VqeAlgoContext* context);

// ---- The way into spectra and back ----

TALKWELL_API void AudioVqeVoiceRefreshStore(VqeUpInstance* up, const VqeIoChannels* io);
// Scratch: 6 hops of floats.
TALKWELL_API void AudioVqeVoicePreProcess(VqeUpInstance* up, const VqeIoChannels* io, VqeFreqData* mics,
                                          VqeFreqData* out, VqeFreqData* refs, float* scratch);
// spectra: one buffer for each channel slot, null for none.
TALKWELL_API void AudioVqeVoiceAddWin(VqeUpInstance* up, float* const* spectra, int32_t band);
// The first output; scratch: a spectrum for each band, then the FFT's work area.
TALKWELL_API void AudioVqeVoiceFreqToTime(VqeUpInstance* up, VqeFreqData* out, float* scratch);
TALKWELL_API void AudioVqeVoiceMultipleOut(VqeUpInstance* up, VqeFreqData* out, float* scratch);
TALKWELL_API void AudioVqeVoicePostProcess(VqeUpInstance* up, uint8_t outputs, VqeFreqData* out, float* scratch);

// ---- Not for the outside ----

int32_t AudioVqeVoiceUpCheckParams(const VqeVoiceParams* params);
int32_t AudioVqeVoiceUpSetParamCore(VqeUpInstance* up, const VqeVoiceParams* params, const VqeBinParams* bin);
void AudioVqeVoiceCopySpectrumByMap(const VqeUpInstance* up, VqeFreqData* mics, void* work);

}  // extern "C"
