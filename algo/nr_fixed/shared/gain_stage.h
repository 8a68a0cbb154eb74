// The last steps of the reducers that give every bin a gain of its own: cepstral
// smoothing of the gains, their application, a level meter and a pause detector.
//
// Magnitudes and noise are |X| * 2^6, X being the DFT of the windowed 16-bit samples;
// only the level meter depends on that scale. SNRs are ratios of powers in Q15.
// `bins` is 128 at 8 kHz and 256 above: half the FFT length, without the last bin.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;

// The smoothed cepstra of the natural logarithm of the magnitude, Q16; 0 at the start.
constexpr int kTcsLowBandWords = 64;    // of 0...2 kHz
constexpr int kTcsFullBandWords = 256;  // of 0...4 kHz, then of 4...8 kHz
constexpr int kTcsScratchWords = 1288;  // behind the offset

constexpr int kSppBins = 128;
constexpr int kSppScratchWords = 2 * kSppBins;

// In the feature word of AudioCommonCalcNrSpec: put out what is removed instead of what is kept.
constexpr uint16_t kNrSpecComplementBit = 0x8000;

extern "C" {

// The weight of the old value for the quefrencies 0...15; the last one holds for all above. Q15.
extern TALKWELL_API const std::array<int16_t, 16> G_AUDIO_COMMON_SMOOTH_COEF;

// Temporal cepstrum smoothing. The speech that the gains would leave keeps its envelope and
// its pitch peak, while its other fine structure, which is heard as musical noise, is averaged
// over seconds. The result is a new a-priori SNR, and from it AudioCommonMapGain's gains.
//   scratch_offset     words at the start of the scratch that are left alone
//   pitch_peak_q16     cepstral values above this are kept; a vowel's peak has 0.15...0.5
//   judge_on           1: halves that in SNR classes above 0, and classifies the residual's noise type
//   snr_class          above 0: 90...470 Hz also get a smoothing of their own, if that is louder
//   residual           out, bins + 1: what the incoming gains remove
//   magnitudes         bins + 1
//   prior_q15          out
//   gains_q15          in and out
//   full_band_only     non-zero: neither noise type nor low band; `common`, `noise_type` and
//                      `low_band_q16` may then be null
TALKWELL_API void AudioCommonTcs(AudioCommonState* common, int16_t bins, int16_t scratch_offset, int16_t pitch_peak_q16,
                                 int16_t judge_on, int16_t snr_class, int32_t* residual, int16_t* noise_type,
                                 int32_t* low_band_q16, int32_t* full_band_q16, int16_t rule_weight_q15,
                                 int16_t floor_q15, const int32_t* magnitudes, const int32_t* noise, int32_t* prior_q15,
                                 const int32_t* posterior_q15, int16_t* gains_q15, int32_t* scratch,
                                 int8_t full_band_only);

// out = max(gain, floor) * in, for bins + 1 complex bins; may work in place. At 32 kHz the top
// kHz is also kept from being louder than 5...6 kHz, and the energy there is returned; else 0.
//   residual          out: what is removed, but only while voicing_q15 is at most 0.12
//   reference_level   out at 32 kHz: what the upper band may have in 32 bins, as the root of
//                     AudioTmnrSumPower64BitFp with shift 5, at the spectrum's exponent
//   speech            out: gain * magnitude
//   weighted_snr_q15  out: gain * posterior
//   plain             1: no complement, no weighted SNR (both pointers may be null), and the last bin is 0
TALKWELL_API int64_t AudioCommonCalcNrSpec(int16_t floor_q15, int32_t* residual, uint16_t features, int32_t voicing_q15,
                                           int32_t* reference_level, const int32_t* in, int32_t* out,
                                           const int32_t* magnitudes, int32_t* speech, const int32_t* posterior_q15,
                                           int32_t* weighted_snr_q15, const int16_t* gains_q15, int16_t bins,
                                           int16_t rate_index, int16_t plain);

// The level of 128 magnitudes. White noise at 16 kHz reads 30 dB above its dBFS.
// With `smooth` it moves by 2 % a frame; frames 0 and 1 set it.
TALKWELL_API void AudioCommonCalcSpecDb(int32_t* level_db_q15, int32_t frames, const int32_t* magnitudes,
                                        int16_t smooth);

// 1 after 26 frames in which the magnitudes have kept near the noise, until they rise to 2.5 times it.
//   smoothed_noise, held_magnitudes   the state, kSppBins each, with two counters
//   frames                            the state starts anew when this is 1
TALKWELL_API int16_t AudioCommonSpp(int32_t* smoothed_noise, int32_t* held_magnitudes, int16_t* counters,
                                    int32_t frames, const int32_t* magnitudes, const int32_t* noise, int32_t* scratch);

}  // extern "C"
