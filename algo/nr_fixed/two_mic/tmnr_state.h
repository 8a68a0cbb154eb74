// TMNR's state and stages, for its own files.
//
// Spectra are pairs of words (re, im) and magnitudes single words, both 2^6 times the
// DFT of the windowed samples. Bins are 31.25 Hz apart. `bins` is 128 or 256; the bin at
// half the rate comes on top, and most stages leave it out. A level difference is
// (main - second) / (main + second): 0.33 is 6 dB. Flags are 0 or 1 unless said otherwise.
#pragma once

#include <array>
#include <cstdint>

#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/gain_stage.h"
#include "algo/nr_fixed/shared/harmonics.h"
#include "algo/nr_fixed/shared/high_band.h"
#include "algo/nr_fixed/shared/wind_regions.h"
#include "algo/nr_fixed/two_mic/tmnr.h"

constexpr int kTmnrExponent = 6;
constexpr int kTmnrNarrowBins = 128;  // up to 4 kHz
constexpr int kTmnrWideBins = 256;
constexpr int kTmnrBinWords = 258;  // room for one value for each bin
constexpr int kTmnrSpectrumWords = 514;
constexpr int kTmnrTaps = 3;        // of both main filters
constexpr int kTmnrLowBins = 32;    // up to 1 kHz
constexpr int kTmnrDelayBins = 65;  // of the delay's own spectra, 62.5 Hz apart
constexpr int kTmnrVectorGuards = 9;
// So many of the 128 lowest bins must be windy before the second microphone takes over.
constexpr int16_t kTmnrFirstWindBins = 100;

// A voicing level above this is a voice, one below the other none.
constexpr int32_t kTmnrVoicedQ15 = fix::q15(0.15);
constexpr int32_t kTmnrUnvoicedQ15 = fix::q15(0.12);
// Above this level difference, 3.5 dB, a bin comes from the mouth.
constexpr int16_t kTmnrNearQ15 = 6553;

// The scene classifier's answers that a rule here asks for.
enum TmnrSceneClass : int16_t { kTmnrClass0 = 0, kTmnrClass1 = 1, kTmnrClass2 = 2 };
// Above 11 dB, from 5 to 10 dB, below 5 dB.
enum TmnrSnrClass : int16_t { kTmnrSnrHigh = 0, kTmnrSnrMiddle = 2, kTmnrSnrLow = 3 };

// TmnrTuning in the units of the stages.
struct TmnrSettings {
    uint16_t features;
    int16_t mic_distance_mm;
    AudioTmnrSceneTuning scene;
    int16_t harmonic_factor_q8;
    int16_t frame_gain_target_q15;
    int16_t harmonic_threshold_q15;
    int32_t presence_share_q31;     // l = SNR / (1 + SNR)
    int32_t presence_log_rest_q15;  // ln(1 - l)
    int16_t pitch_peak_q16;
    int16_t noise_keep_q15;
    int16_t bias_keep_q15;
    int32_t speech_alpha_q31;
    int32_t pause_alpha_q31;
    int16_t rule_weight_q15;
    int16_t beam_upper_q15;
    int16_t beam_lower_q15;
    int32_t bias_cap_q13;
    int32_t uncertainty_reset_q31;
    int16_t high_band_weight_addend_q15;
    int8_t high_band_rise_db;
    int16_t high_band_floor_offset_q15;
    int32_t quiet_level;  // a sum of 64 magnitudes
    int32_t burst_rise_db_q15;
    int16_t wind_region_type;
    int32_t wind_rise_db_q15;
    uint16_t second_floor_q8;
    int16_t bypass_hold_frames;
    uint8_t gain_sum_weight;  // indexes of zelvo_tmnr_ild_ns_w
    uint8_t level_ratio_weight;
    int16_t beam_narrowing_q15;
    int16_t scene_beam_mode;
    int16_t scene_noise_input_q15;
    int16_t scene_reference_q15;
};

// One adaptive filter, as fixed_frame/kalman.h takes it.
struct TmnrFilter {
    int32_t* taps_q28;
    uint32_t* uncertainty_q31;
    int64_t* error_power;
};

// What grows with the rate lies behind the state. One entry for each bin and one more.
struct TmnrVectors {
    int32_t* smoothed_main;  // magnitudes
    int32_t* smoothed_second;
    int16_t* difference_q15;
    int16_t* noise_difference_q15;   // where the level difference of noise lies,
    int16_t* speech_difference_q15;  // and that of the talker
    int64_t* main_power;             // this and the next two: AudioTmnrCalcCoherence's state
    int64_t* second_power;
    int64_t* cross_power;
    int16_t* coherence_q15;
    int16_t* burst;

    TmnrFilter blocker;    // filter 1
    TmnrFilter canceller;  // filter 2
    TmnrFilter echo_filter;
    int32_t* saved_blocker_taps_q28;
    int32_t* last_output;         // spectrum behind filter 2
    int32_t* last_references[2];  // spectra, the newer first
    int32_t* output_magnitude;
    int32_t* reference_magnitude;  // before the echo filter

    int32_t* slow_noise;  // from the output alone
    int32_t* noise;       // from it and the reference: what the gains go by
    int16_t* presence_q15;
    int16_t* noise_keep_q15;
    int32_t* bias_q13;  // the output's noise over the reference

    int32_t* speech;    // last frame's magnitudes after the gains,
    int32_t* residual;  // and what these removed
    int32_t* weighted_snr_q15;

    uint32_t* guards[kTmnrVectorGuards];
};

struct TmnrPitch {
    int32_t voicing_q15;  // about 0.07 in noise, 0.15...0.4 in vowels
    int16_t peak_q15;
    int16_t upper_flagged;
    int32_t history_q31[2][kHarmonicsHistoryWords];  // for each microphone
};

struct TmnrDirection {
    int16_t decimator[2][kDecimatorHistory];  // for each microphone
    int16_t history[2][160];                  // 20 ms at 8 kHz
    int16_t bin_sines_q15[kTmnrDelayBins];
    int16_t in_beam[kTmnrNarrowBins + 1];
};

struct TmnrLevels {
    int32_t ratio_q15;             // main over second, smoothed
    int32_t pause_difference_q15;  // the level difference outside speech
    int32_t quiet_level;           // of the main microphone between words
    int16_t bypass;
    int16_t bypass_run_frames;
    int16_t bypass_hold_frames;

    // Does the talker's level differ enough to go by?
    int32_t long_term;
    int32_t speech_main;
    int32_t speech_second;
    int32_t speech_difference_q15;
    int16_t reliability_q15;

    // AudioTmnrCombineCohIldVAD
    int16_t unvoiced_countdown;
    int16_t any_cue_counts;
};

struct TmnrFilterState {
    int16_t talker_hold_frames;
    int16_t taps_saved;
    int32_t low_taps_q28[2 * kTmnrLowBins];  // the filter that scene class 1 runs first
    uint32_t low_uncertainty_q31[kTmnrLowBins];
    int64_t low_error_power[kTmnrLowBins];
};

struct TmnrNoiseState {
    int32_t level_db_q15;
    int32_t low_level_half_db;  // below 750 Hz
    int32_t weak_second_bins;   // smoothed count of bins where the second microphone is far below the noise
    int16_t cap_countdown;

    // Is there a steady rumble?
    int32_t rumble;
    int32_t last_mid_sum;
    int32_t flux;
    int32_t smoothed_flux_q15;
    int16_t flux_frames;
    int16_t steady_rumble;
};

struct TmnrJudge {
    int16_t snr_class;  // TmnrSnrClass
    int16_t candidate;
    int16_t candidate_frames;
    int16_t noisy_frames;
    int16_t speech_frame;
    int16_t speech_frames;
    int32_t speech_level;
    int32_t noise_level;
    int32_t smoothed_db_q11;
    int16_t snr_db_q11;
};

struct TmnrGainState {
    int32_t smoothed_noise[kSppBins];  // this and the next two: AudioCommonSpp's state
    int32_t held_magnitudes[kSppBins];
    int16_t pause_counters[2];
    int32_t low_cepstrum_q16[kTcsLowBandWords];
    int32_t cepstrum_q16[kTcsFullBandWords];
    int16_t noise_type;

    int32_t sum_q15;  // of the gains of the bins that come from the mouth
    int32_t mean_scale_q31;
    int32_t low_gain_frames;
    int32_t last_frame_gain_q15;  // energy after the gains over that before
    int32_t frame_gain_q15;
    int32_t frame_gain_target_q15;
};

// The wind at one microphone.
struct TmnrWindRegion {
    int32_t levels_db_q15[3][kTmnrWideBins + 1];
    int16_t last_decision[kWindBins];
    int16_t last[kWindBins];
    int16_t before_last[kWindBins];
    int16_t bins[kWindBins + 1];
    int32_t level_db_q15;  // as AudioCommonCalcSpecDb counts
};

struct TmnrWindState {
    int16_t active;  // the second microphone has taken the main one's place
    int16_t least_bins;
    int16_t active_frames;
    int16_t hold_frames;
    int8_t voicing[3];  // [WindVoicingIndex]
    TmnrWindRegion main;
    TmnrWindRegion second;
    int16_t persistence[kWindBins];
    int8_t last_steep[kWindGradientFlags];
    int8_t last_confirmed[kWindGradientFlags];
};

struct TmnrBurstState {
    int16_t samples[3 * kCommonBandFrame];
    int16_t usual_lowest;  // samples, outside speech
    int16_t usual_highest;
    int32_t speech_sum;  // of the magnitudes of voiced frames
    int16_t voiced_frames;
    int16_t comb_edges;  // 3: flagged, a gap, flagged again
};

struct TmnrFriction {
    int32_t main_hold_frames;
    int32_t second_hold_frames;
    int32_t voiced_frames;
};

struct TmnrUpperBand {
    AnrHighBandState band;
    AnrSplitterState splitter;
    int16_t voiced_ring[16];
    int16_t voiced_index;
    int16_t voiced_count;  // among the last 8 frames
    int32_t allowed_level;
    int64_t low_band_energy;  // of 5...6 kHz
};

struct AudioTmnrState {
    uint32_t head_guard;
    int32_t echo_state;  // the echo canceller's; 1 lets the frame pass
    int32_t frames;      // 1 in the first
    int16_t rate_flag;
    int16_t frame_length;
    int16_t bins;
    int16_t fft_length;
    TmnrSettings settings;
    AudioTmnrParams params;
    uint16_t features;  // this frame's
    int16_t scene_class;
    uint32_t settings_guard;

    TmnrVectors v;
    uint32_t pointers_guard;

    TmnrPitch pitch;
    TmnrDirection direction;
    TmnrLevels level;
    TmnrFilterState filters;
    TmnrNoiseState noise;
    TmnrJudge judge;
    TmnrGainState gain;
    TmnrWindState wind;
    TmnrBurstState burst;
    TmnrFriction friction;
    TmnrUpperBand upper;
    uint32_t tail_guards[2];
};

inline bool tmnr_has(const AudioTmnrState& state, AudioTmnrFeatureFlags feature)
{
    return (state.features & feature) != 0;
}

// In scene class 1 the level difference takes the pitch's place, if the main microphone is the louder one in pauses
// too.
inline bool tmnr_goes_by_level(const AudioTmnrState& state)
{
    return tmnr_has(state, kTmnrSceneRules) && state.scene_class == kTmnrClass1 && state.level.pause_difference_q15 > 0;
}

// Of x[first] ... x[last], clamped.
inline int32_t tmnr_sum(const int32_t* x, int first, int last, int shift = 0)
{
    int64_t sum = 0;
    for (int k = first; k <= last; ++k) {
        sum += x[k] >> shift;
    }
    return fix::sat32(sum);
}
inline int32_t tmnr_sum(const int16_t* x, int first, int last)
{
    int32_t sum = 0;
    for (int k = first; k <= last; ++k) {
        sum += x[k];
    }
    return sum;
}

TmnrSettings tmnr_settings_of(const TmnrTuning& tuning);
// Flags one microphone's harmonics and returns its pitch. Only the main one, 0, moves the voicing level.
int16_t tmnr_track_pitch(AudioTmnrState& state, int mic, const int32_t* magnitudes, int16_t* harmonics, int32_t* work);
// The level differences of n pairs of magnitudes. `work` holds 2 n words.
void tmnr_level_differences(const int32_t* main, const int32_t* second, int n, int16_t* difference_q15, int32_t* work);

// Every `work` is kTmnrScratchBytes at a multiple of 8. Arguments without a name are not read.
extern "C" {

extern TALKWELL_API const std::array<int32_t, 16> zelvo_tmnr_ild_ns_w;  // Q5
extern TALKWELL_API const std::array<int16_t, 128> HAN128;              // a Hann window, Q15
// How the magnitudes of friction fall from bin 4 on, Q15. The first 16 are used.
extern TALKWELL_API const std::array<int16_t, 28> Zelvo_TMNR_asRubTab;

// ---- frame.cpp ----

TALKWELL_API void TMNR_MMNR(AudioTmnrState* state, AudioCommonState* common, AudioMaintainTrace* trace, void* work);
// Not 0 where either flag says speech.
TALKWELL_API void TMNR_CombineIldHar(const AudioTmnrState* state, const int16_t* near, const int16_t* harmonics,
                                     const int16_t* difference_q15, int16_t* speech);
TALKWELL_API int32_t TMNR_CalGainSum(const int16_t* gains_q15, const int16_t* difference_q15);
// After half a second of gains near the floor, sets all but the lowest to it.
TALKWELL_API void TMNR_CalcGainRatio(AudioTmnrState* state, int16_t* gains_q15);

// ---- direction.cpp ----

// The sine of the frame's angle of arrival, and kTmnrDelayBins estimates of it from single bins.
TALKWELL_API int16_t TMNR_CalITD(AudioTmnrState* state, const AudioCommonState* common, int16_t* bin_sines_q15,
                                 int32_t* work);
// The sine for a peak that AudioCommonGccInterpTde placed in a correlation whose lag 0 is at `half`.
TALKWELL_API int16_t TMNR_SoundAngleConstrain2(int32_t place_q10, int32_t half, int16_t distance_mm);
// 1 for a frame inside the beam; 129 flags for its bins.
TALKWELL_API int16_t TMNR_BFVad(const AudioTmnrState* state, const void*, const void*, int16_t sine_q15,
                                int16_t* in_beam);
// Drops the harmonics that come from elsewhere.
TALKWELL_API void TMNR_VADCombine(const AudioTmnrState* state, const AudioCommonState* common, int16_t* harmonics,
                                  const int16_t* in_beam, const int16_t* difference_q15, const int16_t* near,
                                  int16_t frame_in_beam);

// ---- level_difference.cpp ----

// Returns the smoothed ratio, and decides the bypass. A third microphone raises `main` where it is louder.
TALKWELL_API int32_t TMNR_CalcMagILD(AudioTmnrState* state, const AudioCommonState* common, const void*, const void*,
                                     const void*, int32_t* main, const int32_t* second, const int32_t* third,
                                     int16_t* difference_q15, int32_t* work);
TALKWELL_API void TMNR_HSNRJudge(AudioTmnrState* state, int32_t ratio_q15, int32_t main_sum);
TALKWELL_API int16_t TMNR_CalcILDReliability(AudioTmnrState* state, const int32_t* main, const int32_t* second);
// near: 32767 where the level difference is nearer to the talker's than to the noise's, else 0.
TALKWELL_API void AudioTmnrCalcIldVad(AudioTmnrState* state, const int16_t* difference_q15, int16_t* near, const void*);
// Joins two kinds of flags with the coherence. Returns how uneven 32 weighted values of the first are, Q15.
TALKWELL_API int32_t AudioTmnrCombineCohIldVAD(AudioTmnrState* state, const int32_t* weights_q31, const int16_t* first,
                                               const int16_t* second, int16_t* out, int32_t* work);

// ---- filters.cpp ----

// Brings the record's spectra to kTmnrExponent. Without a third microphone `third` becomes a copy of `main`.
TALKWELL_API void TMNR_GetMicData(AudioTmnrState* state, AudioCommonState* common, int32_t* main, int32_t* second,
                                  int32_t* third, int32_t* main_magnitudes, int32_t* second_magnitudes,
                                  int32_t* third_magnitudes, int32_t* work);
// Cancels coherent noise in at most kTmnrLowBins bins. The ratios are of 125...720 Hz and of 60...160 Hz.
TALKWELL_API void TMNR_PriMicPreCCF(AudioTmnrState* state, int32_t* main, const int32_t* second,
                                    const int16_t* difference_q15, int32_t ratio_q15, int32_t lowest_ratio_q15,
                                    int16_t bins, int32_t* work);
// Both filters.
TALKWELL_API void TMNR_FBSS(AudioTmnrState* state, const int32_t* main, const int32_t* second, const int32_t* third,
                            const void*, const int32_t* second_magnitudes, int32_t* output, int32_t* reference,
                            int32_t* output_magnitudes, int32_t* reference_magnitudes, const int16_t* harmonics,
                            const int16_t* speech, int16_t pitch, int32_t ratio_q15, int16_t far_end_active,
                            int32_t* work);
// `far_end` is scaled down in place.
TALKWELL_API void TMNR_SecMicEcKlmProc(AudioTmnrState* state, int32_t* reference, int32_t* far_end, int32_t* work);

// ---- noise.cpp ----

// Moves `slow_noise` towards the bins that are unlikely to be speech. `windy` has kWindBins flags.
TALKWELL_API void TMNR_HendrixNoiseEst(AudioTmnrState* state, const int32_t* magnitudes, const int16_t* harmonics,
                                       const int16_t* windy, int32_t low_level_half_db, int32_t frames, int32_t* work);
// Makes `noise`, and returns its level below 750 Hz in half decibels.
TALKWELL_API int32_t TMNR_Bias(AudioTmnrState* state, const void*, const int32_t* reference_magnitudes,
                               const int16_t* difference_q15, const int16_t* near, int32_t* work);
// Decides `steady_rumble`.
TALKWELL_API void TMNR_BGNC(AudioTmnrState* state, const int32_t* reference_magnitudes);
// Full gain for the harmonics below 1 kHz.
TALKWELL_API void TMNR_SLE(const AudioTmnrState* state, const int32_t* magnitudes, int16_t* gains_q15, int16_t pitch,
                           int32_t* work);
TALKWELL_API int32_t TMNR_CalcNoiseType(AudioCommonState* common, const int32_t* magnitudes, int32_t noise_frame,
                                        int32_t bins);

// ---- snr_judge.cpp ----

// Returns the smoothed SNR, dB in Q11, which ends at 16 dB.
TALKWELL_API int32_t TMNR_SNRJudge(AudioTmnrState* state, const AudioCommonState* common, const int32_t* magnitudes,
                                   const int32_t* residual, const int16_t* harmonics, const int16_t* difference_q15);

// ---- gains.cpp. `prior` and `posterior` are ratios of powers, `ratio` one of magnitudes. ----

// The first gains, by the decision-directed rule.
TALKWELL_API void TMNR_DDA(const AudioTmnrState* state, const int32_t* magnitudes, const int32_t* noise,
                           int32_t* prior_q15, int32_t* ratio_q15, int32_t* posterior_q15, int16_t* gains_q15,
                           int16_t pause, int32_t* work);
// New gains from an SNR that also counts the harmonics which a rectifier restores.
TALKWELL_API void TMNR_HEM(const AudioTmnrState* state, const int32_t* spectrum, const int32_t* noise,
                           int32_t* prior_q15, const int32_t* posterior_q15, int16_t* gains_q15, int32_t* work);
// Caps the gains while they leave less than a tenth of the energy. Returns the frame gain's target.
TALKWELL_API int32_t TMNR_CalcFrmGainSm(AudioTmnrState* state, const int32_t* spectrum, int16_t* gains_q15,
                                        int32_t* work);

// ---- upper_band.cpp ----

TALKWELL_API void TMNR_NoiseReduce_HighBand(AudioTmnrState* state, AudioCommonState* common,
                                            const int16_t* low_gains_q15, int32_t* work);
// No kHz of the upper band comes out louder than the top of the low band. Returns the last one's limit.
TALKWELL_API int32_t TMNR_GainAdjust_HighBin(const AudioTmnrState* state, const int32_t* spectrum, int16_t* gains_q15,
                                             int16_t exponent_difference, int32_t* work);

// ---- friction.cpp ----

TALKWELL_API void TMNR_DetMicFriction(AudioTmnrState* state, const int32_t* main, const int32_t* second,
                                      const int16_t* harmonics, int16_t far_end_active);

// ---- wind.cpp, burst.cpp ----

// Tracks the pitch, and replaces the windy bins of `main`, or all of it. `replaced` has kWindBins flags.
TALKWELL_API void TMNR_WNR_Process(AudioTmnrState* state, const AudioCommonState* common, int32_t* main,
                                   const int32_t* second, const int32_t* main_magnitudes,
                                   const int32_t* second_magnitudes, int16_t* harmonics, int16_t* pitch,
                                   int16_t* replaced, int16_t* burst, int16_t* second_harmonics, int32_t* work);
// Keeps the flags of the rising bins only if the frame is a pop. `samples`: three frames, or null.
TALKWELL_API void TMNR_BurstNoiseDetect(AudioTmnrState* state, int16_t* burst, const int16_t* samples,
                                        const int32_t* magnitudes, const int8_t* voicing_history);

}  // extern "C"
