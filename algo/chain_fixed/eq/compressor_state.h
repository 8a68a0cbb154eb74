// The multi-band compressor's state and steps, for its own files. Energies and powers are in Q27, where 1 is a sine at
// full scale.
#pragma once

#include <array>
#include <cstdint>

#include "algo/chain_fixed/eq/compressor.h"

constexpr int kDdrcMaxBands = 10;
constexpr int kDdrcKnees = 4;

struct DdrcKnee {
    int32_t levelDbQ19;
    int32_t gainDbQ19;
};
using DdrcCurve = std::array<DdrcKnee, kDdrcKnees>;

struct DdrcPreset {
    int16_t strengthPercent;  // of the curves' gains; 0 switches the compressor off
    int16_t adaptiveGate;     // not 0: the two lowest knees rise with the noise
    int32_t quietRiseQ31;     // weight of the old gain while it rises in a quiet band
};

struct DdrcSettings {
    int32_t gateDepthDbQ19;
    int32_t noiseRiseQ31;
    int32_t noiseFallQ31;
    int32_t noiseCeilingDbQ19;
};

struct DdrcBand {
    int32_t lastBin;
    DdrcCurve preset;
    DdrcCurve curve;       // the preset as this frame uses it
    int32_t slopeQ26;      // between the two middle knees
    int32_t riseRatioQ31;  // a gain below this share of the wanted one jumps to it
    int32_t energy;        // of this frame
    int32_t power;         // smoothed
    int32_t levelDbQ19;
    int32_t noiseDbQ19;
    int32_t gainQ26;
    int32_t gainDbQ19;
};

struct DdrcCompressor {
    int16_t enabled;
    int16_t adaptiveGate;
    int32_t quietRiseQ31;
    int32_t bandCount;
    int32_t refreshedBand;  // counted from 1: whose rise ratio was renewed last
    DdrcBand bands[kDdrcMaxBands];
};

struct AudioDdrcState {
    DdrcSettings settings;
    DdrcCompressor gate;
    DdrcCompressor ceiling;
    int16_t hangoverFrames;  // after voice, in which the noise isn't measured
    int16_t fftLen;
    int32_t lastLevel;
    int32_t lastOffsets[kDdrcMaxBands];
};
static_assert(sizeof(AudioDdrcState) <= kAudioDdrcStateBytes);

extern "C" {

// ---- Set-up. The edges end with a 0; there is one curve more than edges. ----

TALKWELL_API void Zelvo_D_DRC_compressor_init(DdrcCompressor* compressor, const DdrcPreset* preset,
                                              const DdrcCurve* curves, const int32_t* edges_hz,
                                              int32_t first_noise_db_q19, int32_t fft_length);
TALKWELL_API void Zelvo_D_DRC_calc_bins(DdrcCompressor* compressor, const int32_t* edges_hz, int32_t fft_length);

// ---- A frame ----

// Sets the gate's depth, and moves the noise levels with the gains in front of the compressor.
TALKWELL_API void Zelvo_D_DRC_agc_noise_gate_adj(DdrcCompressor* compressor, int32_t depth_db_q19,
                                                 const int32_t* offsets, int32_t* last_offsets, int32_t level,
                                                 int32_t* last_level);
// Finds the gains, in the four steps below. A scale of 0 leaves nothing of the curves but the gate.
TALKWELL_API void Zelvo_D_DRC_compressor_pre(const int32_t* spectrum, int32_t exponent, DdrcCompressor* compressor,
                                             int32_t voiced, int32_t scale_q26, const DdrcSettings* settings,
                                             int32_t hangover_frames, int32_t fft_length, int32_t* work);
TALKWELL_API void Zelvo_D_DRC_noise_estimate(DdrcCompressor* compressor, int32_t rise_q31, int32_t fall_q31,
                                             int32_t hangover_frames, int32_t ceiling_db_q19);
TALKWELL_API void Zelvo_D_DRC_adaptive_noise_gate(DdrcCompressor* compressor);
TALKWELL_API void Zelvo_D_DRC_band_pow_update(DdrcCompressor* compressor, const int32_t* spectrum, int32_t exponent,
                                              int32_t fft_length, int32_t* work);
TALKWELL_API void Zelvo_D_DRC_calc_gains(DdrcCompressor* compressor);
// Applies them as a designed response.
TALKWELL_API void Zelvo_D_DRC_compressor_post_fliter(int32_t* spectrum, const DdrcCompressor* compressor,
                                                     int32_t fft_length, int32_t* work);

// ---- One band ----

TALKWELL_API int32_t Zelvo_D_DRC_drc_gain(int32_t level_db_q19, const DdrcKnee* knees);
TALKWELL_API int32_t Zelvo_D_DRC_at_re_update_gain(int32_t wanted_q26, int32_t old_q26, int32_t rise_q31,
                                                   int32_t fall_q31, int32_t rise_ratio_q31);
TALKWELL_API int32_t Zelvo_D_DRC_pow_at_re_update(int32_t energy, int32_t power, int32_t attack_q31,
                                                  int32_t release_q31, int32_t drop_q31);

// ---- Arithmetic; it clamps ----

TALKWELL_API int32_t zelvo_common_power2dB(int32_t x, int32_t q_in, int32_t q_out);  // 10 log10(x)
TALKWELL_API int32_t zelvo_common_db2decimal(int32_t x, int32_t divisor, int32_t q_in,
                                             int32_t q_out);  // 10^(x / divisor)

// ---- For hosts: nothing in the library calls these ----

// A cheaper way to apply the gains: bin by bin, with cross-fades.
TALKWELL_API void Zelvo_D_DRC_compressor_post(int32_t* spectrum, const DdrcCompressor* compressor, int32_t fft_length);
// last_bins: of each band but the last, which ends with the spectrum.
TALKWELL_API void Zelvo_D_DRC_apply_gains(int32_t* spectrum, const int16_t* last_bins, const int32_t* gains_q26,
                                          int32_t bands, int32_t fft_length);
TALKWELL_API decltype(Zelvo_D_DRC_apply_gains) Zelvo_D_DRC_apply_gains_base;
// The cross-fade: a raised cosine over eight bins, Q31.
extern TALKWELL_API const std::array<int32_t, 8> V_DRC_GAIN_SMOOTHING_COEFFS;

// Arithmetic on vectors; it clamps.
TALKWELL_API void Zelvo_D_DRC_int64_vec_power_cplx_int32(int64_t* out, const int32_t* bins, int32_t n);  // 2 |z|^2
TALKWELL_API int64_t Zelvo_D_DRC_int64_vec_sum_int64(const int64_t* values, int32_t n);
// a b 2^q / 2^31
TALKWELL_API void Zelvo_D_DRC_int32_vec_mult_shl_int32_int32(int32_t* out, const int32_t* a, const int32_t* b,
                                                             int32_t q, int32_t n);

}  // extern "C"
