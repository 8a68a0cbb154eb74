// The constant tables of the fixed-point chain, and its geometry at each rate.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

enum AudioRateIndex : int16_t { kRateIndex8k = 0, kRateIndex16k = 1, kRateIndex32k = 2 };

// One row for each of 30, 80, 120, 150, 200, 250 and 300 Hz.
using AudioCommonHighPassTable = std::array<std::array<int32_t, 2>, 7>;

constexpr int kGainTabZeroDb = 20;  // the index of 0 dB in G_AUDIO_COMMON_GAINTAB

extern "C" {

// ---- Windows, Q15 ----

// Uplink analysis: sin(pi n / length)
extern TALKWELL_API const std::array<int16_t, 240> G_AUDIO_COMMON_ADDWINTAB30MS_8K;
extern TALKWELL_API const std::array<int16_t, 480> G_AUDIO_COMMON_ADDWINTAB30MS_16K;
extern TALKWELL_API const std::array<int16_t, 960> G_AUDIO_COMMON_ADDWINTAB30MS_32K;
// Uplink synthesis: two thirds of it, so that three overlapping products add up to 1
extern TALKWELL_API const std::array<int16_t, 240> G_AUDIO_COMMON_DELWINTAB30MS_8K;
extern TALKWELL_API const std::array<int16_t, 480> G_AUDIO_COMMON_DELWINTAB30MS_16K;
extern TALKWELL_API const std::array<int16_t, 960> G_AUDIO_COMMON_DELWINTAB30MS_32K;
// Downlink, both ways: sin(pi (n + 1) / b) with b = 162, 320.7, 641, the second half mirrored
extern TALKWELL_API const std::array<int16_t, 160> G_AUDIO_COMMON_SQRTHANTAB20MS_8K;
extern TALKWELL_API const std::array<int16_t, 320> G_AUDIO_COMMON_SQRTHANTAB20MS_16K;
extern TALKWELL_API const std::array<int16_t, 640> G_AUDIO_COMMON_SQRTHANTAB20MS_32K;

// ---- 1 / (analysis * synthesis) over a block's second frame, Q7, at most 32767 ----

extern TALKWELL_API const std::array<int16_t, 80> G_AUDIO_COMMON_RECIP_ADDWINTAB30MS_8K,
    G_AUDIO_COMMON_RECIP_HANTAB20MS_8K;
extern TALKWELL_API const std::array<int16_t, 160> G_AUDIO_COMMON_RECIP_ADDWINTAB30MS_16K,
    G_AUDIO_COMMON_RECIP_HANTAB20MS_16K;
extern TALKWELL_API const std::array<int16_t, 320> G_AUDIO_COMMON_RECIP_ADDWINTAB30MS_32K,
    G_AUDIO_COMMON_RECIP_HANTAB20MS_32K;

// ---- Butterworth sections for AudioCommonFilt16Order2, Q20: A feedback, B numerator ----

// These high-passes halve the signal. The chain makes up for it in the spectrum's exponent.
extern TALKWELL_API const AudioCommonHighPassTable G_AUDIO_COMMON_HPFILTERCOEFA_8K, G_AUDIO_COMMON_HPFILTERCOEFA_16K,
    G_AUDIO_COMMON_HPFILTERCOEFA_32K, G_AUDIO_COMMON_HPFILTERCOEFB_8K, G_AUDIO_COMMON_HPFILTERCOEFB_16K,
    G_AUDIO_COMMON_HPFILTERCOEFB_32K;
// Crossovers at 500, 1000, 2000 and 4000 Hz: feedback, high-pass, low-pass
extern TALKWELL_API const std::array<std::array<int32_t, 2>, 4> G_AUDIO_COMMON_CROSSOVER_FILTER_A_16K;
extern TALKWELL_API const std::array<std::array<int32_t, 4>, 4> G_AUDIO_COMMON_CROSSOVER_FILTER_B2H_16K,
    G_AUDIO_COMMON_CROSSOVER_FILTER_B2L_16K;
// The low-pass of a narrow-band call's comfort noise
extern TALKWELL_API const std::array<int32_t, 2> G_AUDIO_COMMON_CNNOISE_LPFCOEFA_16K,
    G_AUDIO_COMMON_CNNOISE_LPFCOEFB_16K;

// ---- Gains, Q10 ----

// -20 ... 20 dB
extern TALKWELL_API const std::array<int16_t, 41> G_AUDIO_COMMON_GAINTAB;
// 0 ... -20 dB in steps of 2, then -25, -30, -35, -40, -50 dB
extern TALKWELL_API const std::array<int16_t, 16> G_AUDIO_COMMON_CN_GAINTAB;

// ---- Level measures ----

// The bins that the noise type looks at, counted from bin 16
extern TALKWELL_API const std::array<int16_t, 22> G_AUDIO_COMMON_SSPECIND;
// ln(0.003 i) in Q11; entry 0 is ln(0.0001)
extern TALKWELL_API const std::array<int16_t, 101> G_AUDIO_COMMON_SLOGSPECH;
// How much each band (column) masks a band (row), Q15
extern TALKWELL_API const std::array<std::array<int32_t, 6>, 6> G_AUDIO_COMMON_SUBBANDRMSCOEF;
// The root of the A-weighting at 31.25 (i + 1) Hz, Q12
extern TALKWELL_API const std::array<int16_t, 256> G_AUDIO_COMMON_AWEIGHTSQRTCOEF;

// ---- Seeds of the Kalman filter's reciprocals: 1 / (0.5 + (2i + 1) / 512) in Q62 ----

extern TALKWELL_API const std::array<int64_t, 128> G_AUDIO_COMMON_TAB_INVQ62;

}  // extern "C"

namespace fixed_frame {

// Bins are 31.25 Hz apart at every rate.
struct Geometry {
    int32_t rateHz;
    int16_t frameLen;  // 10 ms
    int16_t fftLen;
    int16_t win30Len;
    int16_t win20Len;
    const int16_t* analysis30Q15;
    const int16_t* synthesis30Q15;
    const int16_t* sqrtHann20Q15;
    const int16_t* reciprocal30Q7;
    const int16_t* reciprocal20Q7;
    const AudioCommonHighPassTable* highPassFeedbackQ20;
    const AudioCommonHighPassTable* highPassNumeratorQ20;
};

// Any index but 0 and 1 counts as 32 kHz.
const Geometry& geometry(int32_t rate_index);

}  // namespace fixed_frame
