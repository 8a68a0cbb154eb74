// TMNR's state and stages, for its own files.
//
// Spectra are pairs of words (re, im) and magnitudes single words, both 2^6 times the
// DFT of the windowed samples. Bins are 31.25 Hz apart. `bins` is 128 or 256; the bin at
// half the rate comes on top, and most stages leave it out. A level difference is
// (main - second) / (main + second): 0.33 is 6 dB. Flags are 0 or 1 unless said otherwise.
#pragma once

#include <array>
#include <cstdint>
#include <numeric>

#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/gain_stage.h"
#include "algo/nr_fixed/shared/harmonics.h"
#include "algo/nr_fixed/shared/steered_high_band.h"
#include "algo/nr_fixed/shared/voicing.h"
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

// Bins lose so many bits before their energies are summed for a whole frame.
constexpr int16_t kTmnrEnergyShift = 12;

// The scene classifier's answers that a rule here asks for.
enum TmnrSceneClass : int16_t { kTmnrClass0 = 0, kTmnrClass1 = 1, kTmnrClass2 = 2 };
// Above 11 dB, from 5 to 10 dB, below 5 dB.
enum TmnrSnrClass : int16_t { kTmnrSnrHigh = 0, kTmnrSnrMiddle = 2, kTmnrSnrLow = 3 };

// TmnrTuning in the units of the stages.
struct TmnrSettings {
    uint16_t features;
    int16_t micDistanceMm;
    AudioTmnrSceneTuning scene;
    int16_t harmonicFactorQ8;
    int16_t frameGainTargetQ15;
    int16_t harmonicThresholdQ15;
    PresencePrior presence;
    int16_t pitchPeakQ16;
    int16_t noiseKeepQ15;
    int16_t biasKeepQ15;
    int32_t speechAlphaQ31;
    int32_t pauseAlphaQ31;
    int16_t ruleWeightQ15;
    int16_t beamUpperQ15;
    int16_t beamLowerQ15;
    int32_t biasCapQ13;
    int32_t uncertaintyResetQ31;
    int16_t highBandWeightAddendQ15;
    int8_t highBandRiseDb;
    int16_t highBandFloorOffsetQ15;
    int32_t quietLevel;  // a sum of 64 magnitudes
    int32_t burstRiseDbQ15;
    int16_t windRegionType;
    int32_t windRiseDbQ15;
    uint16_t secondFloorQ8;
    int16_t bypassHoldFrames;
    uint8_t gainSumWeight;  // indexes of zelvo_tmnr_ild_ns_w
    uint8_t levelRatioWeight;
    int16_t beamNarrowingQ15;
    int16_t sceneBeamMode;
    int16_t sceneNoiseInputQ15;
    int16_t sceneReferenceQ15;
};

// One adaptive filter, as fixed_frame/kalman.h takes it.
struct TmnrFilter {
    int32_t* tapsQ28;
    uint32_t* uncertaintyQ31;
    int64_t* errorPower;
};

// What grows with the rate lies behind the state. One entry for each bin and one more.
struct TmnrVectors {
    int32_t* smoothedMain;  // magnitudes
    int32_t* smoothedSecond;
    int16_t* differenceQ15;
    int16_t* noiseDifferenceQ15;   // where the level difference of noise lies,
    int16_t* speechDifferenceQ15;  // and that of the talker
    int64_t* mainPower;            // this and the next two: AudioTmnrCalcCoherence's state
    int64_t* secondPower;
    int64_t* crossPower;
    int16_t* coherenceQ15;
    int16_t* burst;

    TmnrFilter blocker;    // filter 1
    TmnrFilter canceller;  // filter 2
    TmnrFilter echoFilter;
    int32_t* savedBlockerTapsQ28;
    int32_t* lastOutput;         // spectrum behind filter 2
    int32_t* lastReferences[2];  // spectra, the newer first
    int32_t* outputMagnitude;
    int32_t* referenceMagnitude;  // before the echo filter

    int32_t* slowNoise;  // from the output alone
    int32_t* noise;      // from it and the reference: what the gains go by
    int16_t* presenceQ15;
    int16_t* noiseKeepQ15;
    int32_t* biasQ13;  // the output's noise over the reference

    int32_t* speech;    // last frame's magnitudes after the gains,
    int32_t* residual;  // and what these removed
    int32_t* weightedSnrQ15;

    uint32_t* guards[kTmnrVectorGuards];
};

struct TmnrPitch {
    int32_t voicingQ15;  // about 0.07 in noise, 0.15...0.4 in vowels
    int16_t peakQ15;
    int16_t upperFlagged;
    int32_t historyQ31[2][kHarmonicsHistoryWords];  // for each microphone
};

struct TmnrDirection {
    int16_t decimator[2][kDecimatorHistory];  // for each microphone
    int16_t history[2][160];                  // 20 ms at 8 kHz
    int16_t binSinesQ15[kTmnrDelayBins];
    int16_t inBeam[kTmnrNarrowBins + 1];
};

struct TmnrLevels {
    int32_t ratioQ15;            // main over second, smoothed
    int32_t pauseDifferenceQ15;  // the level difference outside speech
    int32_t quietLevel;          // of the main microphone between words
    int16_t bypass;
    int16_t bypassRunFrames;
    int16_t bypassHoldFrames;

    // Does the talker's level differ enough to go by?
    int32_t longTerm;
    int32_t speechMain;
    int32_t speechSecond;
    int32_t speechDifferenceQ15;
    int16_t reliabilityQ15;

    // AudioTmnrCombineCohIldVAD
    int16_t unvoicedCountdown;
    int16_t anyCueCounts;
};

struct TmnrFilterState {
    int16_t talkerHoldFrames;
    int16_t tapsSaved;
    int32_t lowTapsQ28[2 * kTmnrLowBins];  // the filter that scene class 1 runs first
    uint32_t lowUncertaintyQ31[kTmnrLowBins];
    int64_t lowErrorPower[kTmnrLowBins];
};

struct TmnrNoiseState {
    int32_t levelDbQ15;
    int32_t lowLevelHalfDb;  // below 750 Hz
    int32_t weakSecondBins;  // smoothed count of bins where the second microphone is far below the noise
    int16_t capCountdown;

    // Is there a steady rumble?
    int32_t rumble;
    int32_t lastMidSum;
    int32_t flux;
    int32_t smoothedFluxQ15;
    int16_t fluxFrames;
    int16_t steadyRumble;
};

struct TmnrJudge {
    int16_t snrClass;  // TmnrSnrClass
    int16_t candidate;
    int16_t candidateFrames;
    int16_t noisyFrames;
    int16_t speechFrame;
    int16_t speechFrames;
    int32_t speechLevel;
    int32_t noiseLevel;
    int32_t smoothedDbQ11;
    int16_t snrDbQ11;
};

struct TmnrGainState {
    int32_t smoothedNoise[kSppBins];  // this and the next two: AudioCommonSpp's state
    int32_t heldMagnitudes[kSppBins];
    int16_t pauseCounters[2];
    int32_t lowCepstrumQ16[kTcsLowBandWords];
    int32_t cepstrumQ16[kTcsFullBandWords];
    int16_t noiseType;

    int32_t sumQ15;  // of the gains of the bins that come from the mouth
    int32_t meanScaleQ31;
    int32_t lowGainFrames;
    int32_t lastFrameGainQ15;  // energy after the gains over that before
    int32_t frameGainQ15;
    int32_t frameGainTargetQ15;
};

// The wind at one microphone.
struct TmnrWindRegion {
    int32_t levelsDbQ15[3][kTmnrWideBins + 1];
    int16_t lastDecision[kWindBins];
    int16_t last[kWindBins];
    int16_t beforeLast[kWindBins];
    int16_t bins[kWindBins + 1];
    int32_t levelDbQ15;  // as AudioCommonCalcSpecDb counts
};

struct TmnrWindState {
    int16_t active;  // the second microphone has taken the main one's place
    int16_t leastBins;
    int16_t activeFrames;
    int16_t holdFrames;
    int8_t voicing[3];  // [WindVoicingIndex]
    TmnrWindRegion main;
    TmnrWindRegion second;
    int16_t persistence[kWindBins];
    int8_t lastSteep[kWindGradientFlags];
    int8_t lastConfirmed[kWindGradientFlags];
};

struct TmnrBurstState {
    int16_t samples[3 * kCommonBandFrame];
    int16_t usualLowest;  // samples, outside speech
    int16_t usualHighest;
    int32_t speechSum;  // of the magnitudes of voiced frames
    int16_t voicedFrames;
    int16_t combEdges;  // 3: flagged, a gap, flagged again
};

struct TmnrFriction {
    int32_t mainHoldFrames;
    int32_t secondHoldFrames;
    int32_t voicedFrames;
};

struct TmnrUpperBand {
    AnrHighBandState band;
    AnrSplitterState splitter;
    VoicedRing voicing;
    int32_t allowedLevel;
    int64_t lowBandEnergy;  // of 5...6 kHz
};

struct AudioTmnrState {
    uint32_t headGuard;
    int32_t echoState;  // `aecState`: 1 lets the frame pass
    int32_t frames;     // 1 in the first
    int16_t rateFlag;
    int16_t frameLength;
    int16_t bins;
    int16_t fftLength;
    TmnrSettings settings;
    AudioTmnrParams params;
    uint16_t features;  // this frame's
    int16_t sceneClass;
    uint32_t settingsGuard;

    TmnrVectors perBin;
    uint32_t pointersGuard;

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
    uint32_t tailGuards[2];
};

inline bool tmnr_has(const AudioTmnrState& state, AudioTmnrFeatureFlags feature)
{
    return (state.features & feature) != 0;
}

// In scene class 1 the level difference takes the pitch's place, if the main microphone is the
// louder one in pauses too.
inline bool tmnr_goes_by_level(const AudioTmnrState& state)
{
    return tmnr_has(state, kTmnrSceneRules) && state.sceneClass == kTmnrClass1 && state.level.pauseDifferenceQ15 > 0;
}

// A stretch of bins, with both its ends.
struct TmnrBins {
    int first;
    int last;
};

// Clamped.
inline int32_t tmnr_sum(const int32_t* x, TmnrBins bins, int shift = 0)
{
    int64_t sum = 0;
    for (int k = bins.first; k <= bins.last; ++k) {
        sum += x[k] >> shift;
    }
    return fix::sat32(sum);
}
inline int32_t tmnr_sum(const int16_t* x, TmnrBins bins)
{
    return std::accumulate(x + bins.first, x + bins.last + 1, 0);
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

// Moves `slowNoise` towards the bins that are unlikely to be speech. `windy` has kWindBins flags.
TALKWELL_API void TMNR_HendrixNoiseEst(AudioTmnrState* state, const int32_t* magnitudes, const int16_t* harmonics,
                                       const int16_t* windy, int32_t low_level_half_db, int32_t frames, int32_t* work);
// Makes `noise`, and returns its level below 750 Hz in half decibels.
TALKWELL_API int32_t TMNR_Bias(AudioTmnrState* state, const void*, const int32_t* reference_magnitudes,
                               const int16_t* difference_q15, const int16_t* near, int32_t* work);
// Decides `steadyRumble`.
TALKWELL_API void TMNR_BGNC(AudioTmnrState* state, const int32_t* reference_magnitudes);
// Full gain for the harmonics below 1 kHz.
TALKWELL_API void TMNR_SLE(const AudioTmnrState* state, const int32_t* magnitudes, int16_t* gains_q15, int16_t pitch,
                           int32_t* work);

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

// ---- For hosts: nothing in the library calls these ----

// Joins two kinds of flags with the coherence. Returns how uneven 32 weighted values of the first are, Q15.
TALKWELL_API int32_t AudioTmnrCombineCohIldVAD(AudioTmnrState* state, const int32_t* weights_q31, const int16_t* first,
                                               const int16_t* second, int16_t* out, int32_t* work);
// AudioCommonCalcNoiseType, with its arguments in another order.
TALKWELL_API int32_t TMNR_CalcNoiseType(AudioCommonState* common, const int32_t* magnitudes, int32_t noise_frame,
                                        int32_t bins);

}  // extern "C"
