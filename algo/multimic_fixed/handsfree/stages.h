// The stages of the hands-free noise reducer in the order of a frame, their tables, and the
// scratch that each takes. They check nothing.
//
// Arrays of bins have kBinRoom entries, spectra twice as many words. Harmonic flags have one
// byte for each bin; those from 4 kHz up all say whether the frame is voiced.
#pragma once

#include <array>
#include <cstdint>

#include "algo/multimic_fixed/handsfree/mmhf_state.h"

namespace mmhf_fixed {

constexpr int kLowCepstrumWords = 2 * kLowBins + 2;
constexpr int kWideCepstrumWords = 2 * kWideBins + 2;
constexpr int kCepstrumBits = 24;
constexpr int kPitchCandidates = kPitchStates + 1;
constexpr int kSnrReach = 8;  // bins to each side that the noise estimate looks at
constexpr int16_t kNoLag = INT16_MIN;

enum WienerPass : int32_t { kFirstPass = 0, kFinalPass = 1 };
enum CombSource : int32_t { kCombFromSpectrum = 0, kCombFromLag = 1 };

struct Pitch {
    int16_t lag;          // samples at 8 kHz
    const int32_t* comb;  // complex bins whose real part is above 0 on the harmonics
};

// ---- Scratch ----

struct EstimatorWork {
    int32_t snrQ15[kBinRoom + 2 * kSnrReach];
    int32_t exponentQ16[kBinRoom];
    int32_t globalPresenceQ31[kBinRoom];
};

struct WienerWork {
    int32_t priorPlusOneQ15[kBinRoom];
    int32_t reciprocalQ31[kBinRoom];
};

struct TrackerWork {
    int64_t power[kLowBins];
    int32_t cepstrum[kLowCepstrumWords];
    int32_t shortfallQ16[kPitchCandidates];
    int32_t likelihoodQ31[kPitchCandidates];
    uint8_t teeth[kLowBins];
};

struct FirstPassWork {
    int32_t posteriorQ15[kBinRoom];
    int32_t priorQ15[kBinRoom];
    union {
        WienerWork wiener;
        TrackerWork tracker;
    };
};

struct CoherenceWork {
    int16_t coherenceQ15[2 * kBinRoom];
    int16_t squaredQ15[kBinRoom];
    int32_t shareQ31[kBinRoom];
};

struct LimitsWork {
    int16_t noiseDbQ8[kBinRoom];
    int32_t decadesQ15[kBinRoom];
    int16_t wantedQ15[kBinRoom];
};

struct SmootherWork {
    int32_t wide[kWideCepstrumWords];
    int32_t plain[kLowCepstrumWords];
    union {
        struct {
            int64_t power[kLowBins];
            uint8_t flags[kLowBins];
            uint8_t teeth[kLowBins];
        } comb;
        int32_t emphasised[kLowCepstrumWords];
    };
};

struct FinalWork {
    int32_t posteriorQ15[kBinRoom];
    int32_t priorQ15[kBinRoom];
    int32_t enhanced[2 * kBinRoom];
    union {
        WienerWork wiener;
        SmootherWork smoother;
        int64_t rootsQ15[kBinRoom];
        int32_t mapped[kBinRoom];
    };
};

struct ReverbWork {
    int32_t direct[2 * kBinRoom];
    int32_t magnitude[kReverbBins];
};

// ---- Harmonics ----

// The first Wiener pass over the first `bins` bins, of which the harmonics need only kLowBins, and
// the harmonics behind it. Returns their lag.
int16_t find_harmonics(AudioMmhfState& state, int bins, const int64_t* noise, const int64_t* power,
                       const int32_t* spectrum, uint8_t* flags, int32_t* enhanced, FirstPassWork& work);

// ---- Cepstra ----

// `values` holds {ln power, 0} of `bins` bins with so many fraction bits, and two words more. It
// becomes their cepstrum, of which the fraction bits are returned.
int cepstrum_of_logs(int32_t* values, int bins, int fraction_bits);
// From the first `bins` quefrencies in Q24 back to {ln power, 0} in Q16, in place.
void logs_of_cepstrum(int32_t* cepstrum, int bins);

// ---- Dereverberation ----

// One gain for each of the first `bins` bins; `magnitudes` are the main microphone's, |bin| * 2^6.
void reverberation_gains(AudioMmhfState& state, const int32_t* main, const int32_t* magnitudes, int bins,
                         int16_t* gain_q15, ReverbWork& work);

// ---- Above 8 kHz ----

// The magnitude of the kHz that begins at `first_bin`.
int32_t magnitude_of_khz(const int32_t* spectrum, int first_bin, int exponent);

}  // namespace mmhf_fixed

extern "C" {

// ==== Tables ====

// The log-likelihood ratio of speech is slope * SNR + offset, Q28; entry 0 belongs to bin 14.
extern TALKWELL_API const std::array<int32_t, 243> Zelvo_MMHF_afGLRexpLocal_16k_fix,
    Zelvo_MMHF_afLogGLRFactLocal_16k_fix;
extern TALKWELL_API const std::array<int32_t, 115> Zelvo_MMHF_afGLRexpLocal_8k_fix, Zelvo_MMHF_afLogGLRFactLocal_8k_fix;
// The coherence of a diffuse field, Q31; entry 0 belongs to bin 1.
extern TALKWELL_API const std::array<int32_t, 256> Zelvo_MMHF_Cnn_WB_fix;
extern TALKWELL_API const std::array<int32_t, 128> Zelvo_MMHF_Cnn_NB_fix;
// For each pitch state: the cepstral value at which it is as likely as not (Q15), how steeply its
// likelihood rises there (Q25), the states that lead to it, and its harmonics.
extern TALKWELL_API const std::array<int16_t, 104> Zelvo_MMHF_HARM_CENTER_fix;
extern TALKWELL_API const std::array<int32_t, 104> Zelvo_MMHF_HARM_CEP_VAR_SQRT_DIS_fix;
extern TALKWELL_API const std::array<uint8_t, 101> ZELVO_MMHF_gPitchIdexStart, ZELVO_MMHF_gPitchIdexEnd;
extern TALKWELL_API const std::array<mmhf_tables::HarmonicRow, 101> Zelvo_MMHF_HARM_HarmonicsTracking_Mask_K128;
// What the first quefrencies keep of the last frame, Q31; all others as the last of them.
extern TALKWELL_API const std::array<int32_t, 16> ZELVO_MMHF_CEP_fix;
// 1, 1/2 ... 1/6 in Q31.
extern TALKWELL_API const std::array<int32_t, 6> Zelvo_MMHF_OneCentB;

// ==== frame.cpp ====

TALKWELL_API void Zelvo_MMHF_Process(AudioMmhfState* state, AudioCommonState* common, const int16_t* main_mic,
                                     const int16_t* second_mic, const int16_t* reference, int16_t* out, void* scratch,
                                     AudioMaintainTrace* trace);

// ==== levels.cpp ====

TALKWELL_API void Zelvo_MMHF_EchoDetect_HIFI(AudioMmhfState* state, const int16_t* reference);
// Returns the second microphone's level, dB in Q8.
TALKWELL_API int16_t Zelvo_MMHF_MicDifLevel_HIFI(AudioMmhfState* state, const int32_t* main, const int32_t* second);
// Follows the talker's level, and writes the flags from 4 kHz up. Harmonics below that level get
// weights down to 0.1, all other bins 1.0.
TALKWELL_API void Zelvo_MMHF_TraceSpPowerAftPreNR_HIFI(AudioMmhfState* state, uint8_t* flags, const int64_t* power,
                                                       int16_t* weight_q15);
// The mean of values[first ... last], or with `invert` 1 what it lacks of 32767; 0 without values.
TALKWELL_API int16_t Zelvo_MMHF_AvgFunction(const int16_t* values, int32_t first, int32_t last, int32_t invert);

// ==== noise_estimate.cpp ====

// Returns the pitch period in samples, or kNoPitch. The first ten frames leave the presence alone.
TALKWELL_API int16_t Zelvo_MMHF_GetNoiseEstimate_HIFI(AudioMmhfState* state, const int32_t* spectrum,
                                                      const int64_t* power, int64_t* noise,
                                                      mmhf_fixed::EstimatorWork* work, int32_t* presence_q31);
// The shortest period of first ... last with a clear peak in the cepstrum, or kNoPitch.
TALKWELL_API int16_t Zelvo_MMHF_SearchPicth_HIFI(const AudioMmhfState* state, const int32_t* spectrum, int32_t first,
                                                 int32_t last);
TALKWELL_API void Zelvo_MMHF_NoiseRecede_HIFI(AudioMmhfState* state, int64_t* noise, int32_t* presence_q31);

// ==== wiener.cpp ====

// The first pass leaves last frame's SNR in `prior`, the final one this frame's a-priori SNR.
TALKWELL_API void Zelvo_MMHF_NRGain_HIFI(AudioMmhfState* state, const int64_t* noise, const int64_t* power,
                                         const int32_t* spectrum, int32_t* enhanced, int32_t* posterior_q15,
                                         int32_t* prior_q15, mmhf_fixed::WienerWork* work, int32_t pass);

// ==== harmonics.cpp ====

// Of `bins` bins, 128 or 256, into 2 bins + 2 words. Returns the fraction bits. Needs no work area.
TALKWELL_API int16_t Zelvo_MMHF_GetCepstrum_HIFI(const int32_t* spectrum, int32_t* cepstrum, int32_t bins, void* work);
// Writes kLowBins flags and the likeliest lag, 19 ... 120, voiced or not.
TALKWELL_API void Zelvo_MMHF_HarmonicsTracking_HIFI(mmhf_fixed::HarmonicTracker* tracker, const int32_t* spectrum,
                                                    uint8_t* flags, int16_t* lag, mmhf_fixed::TrackerWork* work);
// `source` is a CombSource; `teeth` is a work area of kLowBins bytes.
TALKWELL_API void Zelvo_MMHF_fHarmonicsSelection_HIFI(uint8_t* flags, const mmhf_fixed::Pitch* pitch, int32_t source,
                                                      const int64_t* signal, const int64_t* noise, int32_t unused,
                                                      uint8_t* teeth);

// ==== coherence.cpp ====

TALKWELL_API void Zelvo_MMHF_CohNR_HIFI(AudioMmhfState* state, const int32_t* main, const int32_t* second,
                                        const uint8_t* flags, const int64_t* power, int64_t* diffuse_power,
                                        mmhf_fixed::CoherenceWork* work);
// `cross` and the coherence are complex.
TALKWELL_API void Zelvo_MMHF_Calc_Cohx_HIFI(const int64_t* cross, const int64_t* main_power,
                                            const int64_t* second_power, int32_t bins, int16_t* coherence_q15);
TALKWELL_API void Zelvo_MMHF_UpDateCohc_HIFI(AudioMmhfState* state, const int16_t* squared_q15, const uint8_t* flags);
// Both arrays begin at bin 1.
TALKWELL_API void Zelvo_MMHF_CalcNoiseProb_HIFI(const int16_t* coherence_q15, int32_t bins, int32_t* share_q31);
// Returns the first bin of the talker's window, which is widened if noise is coherent up to `start`.
TALKWELL_API int32_t Zelvo_MMHF_COHRange(AudioMmhfState* state, int32_t start, int32_t* width);
TALKWELL_API void Zelvo_MMHF_COHVAD(AudioMmhfState* state, const int16_t* squared_q15);

// ==== gain_limits.cpp ====

// Sets the floor of the final gain. `trust` is how far the diffuse power may raise the noise.
TALKWELL_API void Zelvo_MMHF_MultMicPara_HIFI(AudioMmhfState* state, const int64_t* noise, const int64_t* power,
                                              int16_t* trust_q15, mmhf_fixed::LimitsWork* work);
TALKWELL_API void Zelvo_MMHF_NR_Adjust(AudioMmhfState* state, const int64_t* diffuse_power, const int64_t* noise,
                                       int16_t* trust_q15, int16_t* weight_q15);

// ==== blocking_filter.cpp ====

// `residual` is the main microphone without the talker; 0 in the last bin.
TALKWELL_API void Zelvo_MMHF_Filter(AudioMmhfState* state, const int32_t* main, const int32_t* second,
                                    const uint8_t* flags, int32_t* residual);
TALKWELL_API void Zelvo_MMHF_FilterKalmanABF(const AudioMmhfState* state, mmhf_fixed::BlockingFilter* filter,
                                             const int32_t* main, const int32_t* second, const uint8_t* flags,
                                             int32_t adapt, int32_t* residual);
// `magnitudes` are |bin| * 2^6. With `run` 0 the classifier rests for 40 frames.
TALKWELL_API void Zelvo_MMHF_CalcNoiseType(AudioMmhfState* state, int32_t run, const int32_t* magnitudes, int32_t bins);
// In loud noise, puts the residual in the place of the diffuse power.
TALKWELL_API void Zelvo_MMHF_SR(AudioMmhfState* state, int16_t* trust_q15, const int32_t* residual,
                                int64_t* diffuse_power);

// ==== final_gain.cpp, cepstral_smoothing.cpp ====

// `diffuse_power` becomes the noise that the gain was made for.
TALKWELL_API void Zelvo_MMHF_NR_HIFI(AudioMmhfState* state, const uint8_t* flags, int64_t* diffuse_power,
                                     const int64_t* noise, const int16_t* trust_q15, const int16_t* weight_q15,
                                     const int32_t* spectrum, const int64_t* power, int16_t lag, int16_t* gain_q15,
                                     mmhf_fixed::FinalWork* work);
// `posterior` becomes the gain in Q31, without the floor. The work areas here have a value for each bin.
TALKWELL_API void Zelvo_MMHF_GainCalc_HIFI(const int32_t* prior_q15, int32_t* posterior_q15, const int16_t* floor_q15,
                                           int16_t* gain_q15, int32_t bins, int64_t* work);
// For an even number of bins.
TALKWELL_API void Zelvo_MMHF_GainMap_HIFI(int16_t* gain_q15, const int16_t* floor_q15, int16_t depth_q15, int32_t bins,
                                          int32_t* work);
// Replaces the a-priori SNR of all bins but the last.
//   talker_q31     how closely a pitch peak is followed
//   emphasis_q15   its weight in the low bins
TALKWELL_API void Zelvo_MMHF_CepstralPrioriSNROrsa_HIFI(mmhf_fixed::CepstralSmoother* smoother, int32_t* prior_q15,
                                                        const int32_t* enhanced, const int64_t* noise, int16_t lag,
                                                        int32_t talker_q31, int32_t emphasis_q15,
                                                        mmhf_fixed::SmootherWork* work);

// ==== dereverberation.cpp ====
//
// Spectra have `words` words, at most 2 kReverbBins; `taps` is 1 ... kReverbTaps. Neither needs a work area.

// `direct` is `spectrum` without what the spectra of `history` predict of it.
TALKWELL_API void Zelvo_MMHF_FilterKalmanABF_Reverb(const AudioMmhfState* state, mmhf_fixed::ReverbFilter* filter,
                                                    const int32_t* spectrum, const int32_t* history, int32_t words,
                                                    int32_t unused, int32_t taps, int32_t* direct, void* work);
// The same on the state's history, which first takes `delayed`. Clears `direct` up to 2 kBinRoom words.
TALKWELL_API void Zelvo_MMHF_Reverb(AudioMmhfState* state, const int32_t* delayed, const int32_t* spectrum,
                                    int32_t taps, int32_t words, int32_t* direct, void* work);

// ==== scene.cpp ====

// Returns 1 for a frame with a pitch.
TALKWELL_API int16_t Zelvo_MMHF_ModeAdapt(AudioMmhfState* state, int16_t pitch);

// ==== upper_band.cpp ====

// Writes bins 256 ... 512 of `nrOut`. `work`: kHighBandBins words.
TALKWELL_API void Zelvo_MMHF_NoiseReduce_HighBand(AudioMmhfState* state, AudioCommonState* common,
                                                  const int16_t* low_gains_q15, int16_t voiced, int32_t* work);
TALKWELL_API void Zelvo_MMHF_GainAdjust_HighBin(const AudioMmhfState* state, const int32_t* spectrum,
                                                int16_t* band_gains_q15, int16_t exponent);

// ---- For hosts: nothing in the library calls these ----

// slope * SNR + offset, both in Qq, at most 20. Even values take the first slope, odd ones the second.
TALKWELL_API void Zelvo_MMHF_SNRPost_Index(const int32_t* snr_q15, int32_t* log_ratio_q16, int16_t q, int32_t count,
                                           const int32_t* slope_pair, int32_t offset);
// find_harmonics over all bins.
TALKWELL_API int16_t Zelvo_MMHF_PreNR_HIFI(AudioMmhfState* state, const int64_t* noise, const int64_t* power,
                                           const int32_t* spectrum, uint8_t* flags, int32_t* enhanced,
                                           mmhf_fixed::FirstPassWork* work);

}  // extern "C"
