// The harmonic tracker: finds the pitch of voiced speech in the cepstrum of 0 to
// 4 kHz, follows it from frame to frame, and marks the bins that lie on its
// harmonics.
//
//   power    .  /\  .  /\  .  /\  .        A comb is laid on the spectrum. A tooth is
//   comb     __|  |___|  |___|  |__        harmonic when it stands out from both its
//              tooth valley                valleys and a neighbouring tooth does too.
//
// Lags count samples at 8 kHz, and a lag is its quefrency plus one. Arguments are
// trusted; nothing fails.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "algo/common/fft/fft.h"
#include "talkwell/export.h"

constexpr int kHarmMinLag = 20;   // 400 Hz
constexpr int kHarmMaxLag = 120;  // 67 Hz
constexpr int kHarmLags = kHarmMaxLag - kHarmMinLag + 1;
constexpr int kHarmLagRoom = 134;  // floats of an array with one value for each lag

// Zeroed by its owner before Init. It points into itself, so it can't be moved.
struct AudioVoiceHarmState {
    uint16_t fftLength;  // of the caller's frames: 512 or 1024
    int16_t minLag;
    int16_t maxLag;
    int16_t lag;                   // 0 until the first frame
    int16_t upperFillBin;          // from here on the mask is one value
    int16_t analysedBins;          // those below 4 kHz: FFT / 4
    float peak;                    // the presence of `lag`, 0 .. 1
    float lagState[kHarmLagRoom];  // the smoothed presence of each lag from minLag on
    int8_t harmonicMask[512];      // 1 on a harmonic, for bins 0 to FFT/2 - 1
    uint8_t fftTables[16384];
    AudioVqeVoiceFloatFftCfg fft;  // FFT / 2 points
};

// What the stages of the harmonic test hand on, at the start of their work area.
struct AudioVoiceHarmWork {
    int8_t comb[520];   // 1 within a tooth
    int8_t edges[520];  // +1 in the bin before a tooth, -1 in its last bin
    int16_t risePosition[520];
    int16_t fallPosition[520];
    float toothMean[514];
    float valleyMean[514];  // valley t lies below tooth t
    float runningSum[514];
    float riseSum[514];
    float fallSum[514];
    int16_t valleyCount;
    int16_t toothCount;
    uint8_t reserved[12];
};

// Enough for the `work` of every function here; aligned as floats.
constexpr size_t kHarmWorkBytes = 13416;
static_assert(sizeof(AudioVoiceHarmWork) == kHarmWorkBytes);

extern "C" {

extern TALKWELL_API const std::array<float, 101> g_AUDIO_VOICE_HARM_CEP_STD;
extern TALKWELL_API const std::array<float, 71> g_AUDIO_VOICE_HARM_PROB;

TALKWELL_API void AudioVoiceHarmInit(AudioVoiceHarmState* state, uint16_t fft_length);

// One frame: renews lag, peak and harmonicMask. The comb is that of the frame before.
//   power       FFT / 4 bins, all above 0
//   threshold   how many times the power of its valleys a tooth must have
TALKWELL_API void AudioVoiceHarmonicsTrack(AudioVoiceHarmState* state, const float* power, void* work, float threshold);

// ---- The pitch alone. An index is a lag less minLag. ----

TALKWELL_API void AudioVoiceHarmonicPitchEstiUpdate(AudioVoiceHarmState* state, const float* power, int16_t* index,
                                                    void* work);
// From one cepstrum, without memory: the probability of each lag and the likeliest lag.
TALKWELL_API void AudioVoiceHarmPitchEstimation(const AudioVoiceHarmState* state, const float* cepstrum, int16_t* lag,
                                                float* probability);
// Takes one frame's probabilities into lagState. `spread` comes zeroed; `index`
// stays as it is when no lag has any presence.
TALKWELL_API void AudioVoiceHarmPitchFirstOrderupdate(AudioVoiceHarmState* state, float* spread,
                                                      const float* probability, int16_t* index);

// ---- The harmonic test alone, on `count` bins, and its three stages ----

TALKWELL_API void AudioVoiceHarmonicsSelection(const AudioVoiceHarmState* state, int16_t lag, int16_t count,
                                               float threshold, const float* power, int8_t* mask, void* work);
TALKWELL_API void AudioVoiceHarmonicsCalDiff(const AudioVoiceHarmState* state, int16_t lag, int16_t count, void* work);
// Counts on a work area that was cleared before the comb was laid.
TALKWELL_API void AudioVoiceHarmonicSumpuvCal(const float* power, void* work, int16_t count);
TALKWELL_API void AudioVoiceHarmonicsBinCheck(const void* work, int16_t count, int8_t* mask, float threshold);

}  // extern "C"

// The real cepstrum of ln(power + offset). `power` has half as many bins as `fft`
// has points; `cepstrum` has room for two floats more than that length.
void real_cepstrum(const float* power, float offset, float* cepstrum, AudioVqeVoiceFloatFftCfg& fft, float* fft_work);
