// How voiced a frame is and at what pitch, and whether it is a signalling tone.
//
// The pitch tracker looks at the last 40 ms at 8 kHz. Harmonics make a ripple in the
// logarithm of the spectrum, and the ripple a peak in the cepstrum at the pitch period.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

constexpr int kDecimatorHistory = 30;     // samples
constexpr int kPitchWorkBytes = 6176;     // of AudioCommonPitch40ms
constexpr int32_t kVoicedPeakQ15 = 5898;  // 0.18: a `smoothPeak` above this is a voiced frame

struct AudioCommonPitchState {
    int16_t history[240];  // the last 30 ms at 8 kHz
    int32_t rawPeak;       // the pitch's strength: height of the cepstrum's peak, Q15
    int32_t smoothPeak;    // the same after five-point smoothing
    int16_t rawLag;        // where they lie: the period in samples at 8 kHz, 16 ... 129
    int16_t smoothLag;
    uint32_t guard;
    const int16_t* input;  // the frame to analyse
    int16_t* decimState;   // kDecimatorHistory samples
};

struct AudioCommonToneState {
    int32_t energyThr;  // a tone has more than this of AudioCommonSpeechEner
    uint8_t ratioQ7;    // and more than this share of the power in five bins
    uint8_t enable;
    int16_t count;      // 0 ... 100: up in tonal frames, down in broadband ones
    int16_t holdCount;  // 0 ... 100: above 8 after speech, when no tone may start
    int16_t toneFlag;
    int16_t prevBin;
    int16_t bin;  // -1 without a tone
};

extern "C" {

// One frame at `state->input`: 160 samples at 16 kHz when `wide_band` is 1, else 80 at
// 8 kHz. Returns `smoothLag`.
TALKWELL_API int16_t AudioCommonPitch40ms(AudioCommonPitchState* state, int32_t wide_band, int32_t direction,
                                          void* scratch);
// The search alone, on n / 2 + 1 amplitudes; over lags 33 ... 261 when `long_lags` is 1.
// `work` holds 2n + 4 words.
TALKWELL_API int16_t AudioCommonPitch(AudioCommonPitchState* state, int32_t long_lags, const int32_t* amplitudes,
                                      int32_t n, int32_t* work);
// n / 2 + 1 amplitudes give as many cepstral values in Q15. `cepstrum` and `work` hold n + 2 words each.
TALKWELL_API void AudioCommonCalcCeps(const int32_t* amplitudes, int32_t* cepstrum, int32_t n, int32_t* work);
// Weights 1, 3, 4, 3, 1 twelfths; two values at each end are copied. Not in place.
TALKWELL_API void AudioCommonVecSmooth5Point(const int32_t* in, int32_t n, int32_t* out);

// n samples (at most 160) give n / 2, 15 input samples late. `state` holds kDecimatorHistory samples.
TALKWELL_API void AudioCommonDownSample16To8(const int16_t* in, int16_t* out, int16_t* state, int32_t n);
// `count` outputs, centred at centre[0], centre[2], ...; reads 15 samples to either side.
TALKWELL_API void AudioCommonHalfSample(const int16_t* centre, int16_t* out, int32_t count);

// Returns the sum of the powers.
TALKWELL_API int32_t AudioCommonToneDet(AudioCommonToneState* state, const int32_t* power, int32_t energy, int32_t bins,
                                        int32_t voicing_q15);

// |bin|^2 of n / 2 + 1 bins, scaled by an even shift so that the largest is below 2^30.
// Returns p with out = |true bin|^2 * 2^(p - 12). `work` holds n / 2 + 1 values.
TALKWELL_API int32_t AudioCommonFreqPow32(const int32_t* spectrum, int32_t exponent, int32_t* out, int32_t n,
                                          int64_t* work);
// The same unscaled. Returns the largest.
TALKWELL_API int64_t AudioCommonFreqPow64(const int32_t* spectrum, int64_t* out, int32_t n);

// Periodicity of 20 ms in the time domain, Q15: the squared correlation between 10 ms and
// their best match 2.5 to 10 ms away.
//   history       two frames of `frame_len` samples
//   lag           receives the distance in samples at 8 kHz; 1 when the result is 0 for want of energy
//   follow_onset  1: match the newer frame where it has more than twice the older's energy
//   work          160 samples
TALKWELL_API int32_t Mc_CalcCxx(const int16_t* history, int32_t frame_len, int32_t history_len, int32_t* lag,
                                int16_t energy_floor, int32_t follow_onset, int16_t* work);

}  // extern "C"
