// The float downlink chain: from the far end towards the loudspeaker.
//
//   window, FFT -> music detection -> noise reduction -> EQ -> inverse FFT -> AGC
//   -> DRC -> limiter -> output gain
//
// A second loudspeaker channel starts from the first one's noise-reduced spectra,
// which lie at the start of the scratch until then.
#pragma once

#include <cstdint>

#include "algo/common/fft/fft.h"
#include "algo/float_frame/freq_data.h"
#include "algo/float_frame/shared_area.h"
#include "algo/float_frame/three_band.h"
#include "algo/vqe/chain/param_blob.h"
#include "algo/vqe/vqe.h"
#include "talkwell/export.h"

// 1: the stage runs.
struct DownlinkStages {
    uint32_t wienerNr;
    uint32_t agc;
    uint32_t drc;
    uint32_t eq;
    uint32_t limiter;
};

struct VqeDownInstance {
    uint32_t guard1;
    uint32_t magic;
    DownlinkStages stages;
    uint32_t guard2;
    uint32_t frameLength;  // samples
    uint32_t fftSize;
    uint32_t windowLength;
    uint32_t spectrumLength;  // floats
    uint32_t rate;
    uint32_t musicDetection;
    int8_t musicFlags[9];  // oldest first
    uint8_t lastMusic;
    int32_t musicFrames;
    uint8_t statsOn;
    VqeThreeBandState bands;
    uint32_t guard3;
    PmwfState* wienerNr;
    VqeAgcState* agc;
    VqeDrcState* drc;
    VqeEqState* eq;
    MusicDetectionState* music;
    VqeLimiterState* limiter;
    VqeSharedFloatArea* shared;  // set by the entry layer, not used here
    alignas(8) uint8_t fftTables[16384];
    uint32_t guard4;
    float history[kMaxBands][1024];  // the window's samples, oldest first
    float overlap[kMaxBands][1024];
    AudioVqeVoiceFloatFftCfg fft;
    uint16_t gainSwitch;
    uint16_t gainPercent;
    uint32_t guard5;
    // The module states follow.
};

constexpr uint32_t kDownlinkRecordBytes = 198816;
static_assert(sizeof(VqeDownInstance) + 8 * 8 <= kDownlinkRecordBytes);

inline int band_count(const VqeDownInstance& down)
{
    return down.rate == 48000 ? 3 : 1;
}
// New samples of each band in a frame.
inline uint32_t hop(const VqeDownInstance& down)
{
    return down.frameLength / band_count(down);
}

extern "C" {

TALKWELL_API int32_t AudioVqeVoiceDownGetSize(uint32_t* size);
TALKWELL_API int32_t AudioVqeVoiceDownInit(void* handle, const VqeVoiceParams* params, void* scratch,
                                           uint32_t scratch_bytes, int32_t channel);
TALKWELL_API int32_t AudioVqeVoiceDownSetParam(VqeDownInstance* down, const VqeVoiceParams* params, int32_t channel,
                                               const VqeBinParams* bin);
TALKWELL_API int32_t AudioVqeVoiceDownSetParamCore(VqeDownInstance* down, const VqeVoiceParams* params, int32_t channel,
                                                   const VqeBinParams* bin);
TALKWELL_API int32_t AudioVqeVoiceDownApplyCheck(const VqeDownInstance* down, const VqeIoChannels* io,
                                                 const void* scratch, uint32_t scratch_bytes);

// Input slot 0, output slot 10. What the music detector heard last is process-wide
// (g_music_probability): one instance at a time.
TALKWELL_API int32_t AudioVqeVoiceApplyOnlyDown(VqeDownInstance* down, VqeIoChannels* io, void* scratch,
                                                uint32_t scratch_bytes, VqeFrameStats* stats);
// After the same frame of the first channel, with the same scratch; output slot 10.
TALKWELL_API int32_t AudioVqeVoiceApplyOnlyDownStereo(VqeDownInstance* down, VqeIoChannels* io, void* scratch,
                                                      uint32_t scratch_bytes, VqeFrameStats* stats);

TALKWELL_API void AudioVqeVoiceDownRefreshStore(VqeDownInstance* down);
// Scratch: two frames of floats at 48 kHz.
TALKWELL_API void AudioVqeVoiceDownPreProcess(VqeDownInstance* down, const VqeIoChannels* io, VqeFreqData* in,
                                              VqeFreqData* out, float* scratch);
TALKWELL_API void AudioVqeVoiceDownAddWin(VqeDownInstance* down, float* spectrum, int32_t band);
TALKWELL_API void AudioVqeVoiceDownPostProcess(VqeDownInstance* down, VqeFreqData* out, float* scratch);

}  // extern "C"
