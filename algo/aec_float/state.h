// The float echo canceller from the inside: its state, and the steps of a frame that
// belong to neither the linear stages nor the post filter.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "algo/aec_float/bins.h"
#include "algo/aec_float/echo_canceller.h"
#include "algo/aec_float/linear/linear.h"
#include "algo/aec_float/post_filter/post_filter.h"
#include "algo/common/fft/fft.h"

namespace aec_float {

constexpr int kRateHz = 16000;
constexpr int kMaxMicrophones = 2;
constexpr int kMaxReferences = 2;
constexpr int kMaxDelayMs = 300;
constexpr int kFirstSplitHz = 3000;                    // of the Kalman floors, until SetParams
constexpr int kRingFloats = 48 * (kMaxFftLength + 2);  // of one reference

// A real FFT with the room it needs.
struct Transform {
    AudioVqeVoiceFloatFftCfg cfg;
    uint8_t tables[6 * kMaxFftLength + 128];
    float work[kMaxFftLength + 16];
};

// The bins of the frequencies (Hz) by which the post filter divides the spectrum.
struct FreqDict {
    int16_t bin100, bin250, bin300, bin400, bin450, bin600, bin800, bin1200, bin1500, bin2000, bin2400, bin3000,
        bin3600, bin3800, bin4000, bin5000, bin6800;
};

}  // namespace aec_float

struct AudioVqeAecState {
    int32_t frameCount;  // 1 during the first frame; stops at 2^30
    uint32_t tag;
    uint32_t guardBehindTag;

    // ---- What the caller has set, and what follows from it ----
    AudioVqeAecParams params;
    int16_t sampleRate;  // Hz
    int16_t fftLen;
    int16_t binCount;  // fftLen / 2
    int16_t winLen;    // samples
    int16_t frameLen;  // samples
    int16_t frameMs;
    int16_t refCount;
    int16_t micCount;
    int16_t outCount;
    int16_t refDelayFrames;
    int16_t splitBin;
    float refMixGain;
    float zeroCrossRate;  // of this frame's microphone samples, 0 .. 1
    aec_float::FreqDict freqDict;

    // ---- The references ----
    float refHistory[aec_float::kMaxReferences][aec_float::kMaxFftLength];  // the last winLen samples
    uint32_t guardBehindHistory;
    // Past spectra, written backwards: older ones lie behind refRingPos.
    float refRing[aec_float::kMaxReferences][aec_float::kRingFloats];
    uint32_t guardBehindRing;
    int16_t refRingPos;
    int32_t ringLen;                                        // frames that the longest delay and the longest filter span
    int32_t ringSlots;                                      // as many of them as the ring has room for
    aec_float::PerBin refPower[aec_float::kMaxReferences];  // smoothed
    float delayedRefDb;                                     // energy of the spectrum whose echo arrives now
    float covResetDb;                                       // below it the far end is silent to the Kalman filters

    // ---- The linear stages, by microphone and stage ----
    AecStageBlock stageBlocks[aec_float::kMaxMicrophones][aec_float::kMaxStages];
    AecKalmanRecord klmRecords[aec_float::kMaxMicrophones][aec_float::kMaxStages];
    AecNlmsRecord nlmsRecords[aec_float::kMaxMicrophones][aec_float::kMaxStages];
    aec_float::CoefficientPools pools[aec_float::kMaxMicrophones];
    uint32_t guardBehindPools;

    aec_float::Transform fft;      // of fftLen points
    aec_float::Transform halfFft;  // of half as many
    uint32_t guardBehindTransforms;

    // ---- The post filter ----
    int32_t firstNlpFrame;  // the frameCount at which it begins to work
    aec_float::Features features;
    uint32_t guardBehindFeatures;
    aec_float::Talk talk;
    aec_float::Reverb reverb;
    aec_float::Scene scene;
    aec_float::Verdicts verdicts;
    aec_float::PreviousFrame previous;
    aec_float::Residual residual;
    aec_float::Gains gains;
    uint32_t guardAtEnd;
};

namespace aec_float {

inline int spectrum_floats(const AudioVqeAecState& state)
{
    return state.fftLen + 2;
}

inline int16_t bin_of(const AudioVqeAecState& state, int hz)
{
    return static_cast<int16_t>(hz * state.fftLen / kRateHz);
}

inline int frames_of_longest_delay(const AudioVqeAecState& state)
{
    return (kMaxDelayMs + state.frameMs - 1) / state.frameMs;
}

// The spectrum that a reference had some frames ago, or the oldest one in the ring.
inline const float* past_spectrum(const AudioVqeAecState& state, int reference, int frames_ago)
{
    const int slot = (state.refRingPos + std::min(frames_ago, state.ringSlots - 1)) % state.ringSlots;
    return state.refRing[reference] + slot * spectrum_floats(state);
}

inline bool post_filter_begins(const AudioVqeAecState& state)
{
    return state.frameCount == state.firstNlpFrame;
}

// Of the bins first to last, dB.
inline float level_db(const AudioVqeAecState& state, const PerBin& power, int first, int last)
{
    return AecPow2dB(power.data(), first, last, state.winLen);
}

inline float level_db(const AudioVqeAecState& state, float power)
{
    return AecPow2dB(&power, 0, 0, state.winLen);
}

// In place: samples to bins.
inline void to_spectrum(Transform& transform, float* data)
{
    AudioVqeVoiceFloatFftR2cFloat32Neon(data, data, &transform.cfg, transform.work);
}

// In place: bins to samples, at their true scale.
inline void to_samples(Transform& transform, float* data)
{
    CarAudioVqeVoiceFloatFftC2rFloat32Neon(data, data, &transform.cfg, transform.work);
    const auto length = static_cast<int>(transform.cfg.n);
    scale_bins(data, 0, length / 2, 1.0f / static_cast<float>(length));
}

// Stores a checked record and all that follows from it, the filters' layout included (params.cpp).
void take_params(AudioVqeAecState& state, const AudioVqeAecParams& params);
// What holds between Init and the first SetParams.
void take_first_params(AudioVqeAecState& state);

// Gives the bands above 8 kHz to one output of a 48 kHz frame (upper_bands.cpp).
void follow_in_upper_bands(const AudioVqeAecState& state, float* const (&mic)[kMaxBands],
                           float* const (&out)[kMaxBands]);

}  // namespace aec_float

extern "C" {

TALKWELL_API void AudioVqeAecFreqDictInit(AudioVqeAecState* state);
TALKWELL_API decltype(AudioVqeAecFreqDictInit) AudioVqeAecFreqDictSet;

// ---- The references (reference.cpp) ----

// From a frame of samples of each reference to its spectrum.
TALKWELL_API void AudioVqeAecAddWin(AudioVqeAecState* state, const float* const* ref_frames,
                                    const float* const* unused_mics, float* const* ref_spectra);
// Mixes the spectra, puts them into the ring and measures delayedRefDb.
TALKWELL_API void AudioVqeAecChangeSignal(AudioVqeAecState* state, float* const* ref_spectra);
// Makes room in refHistory for the next frame.
TALKWELL_API void AudioVqeAecRefreshBuff(AudioVqeAecState* state);

// ---- One frame of the lowest band, unchecked (frame.cpp) ----

TALKWELL_API void AudioVqeAecProcess(AudioVqeAecState* state, const float* const* mics, const float* const* ref_frames,
                                     float* const* ref_spectra, float* const* main_outputs,
                                     float* const* second_outputs, float* scratch);

}  // extern "C"
