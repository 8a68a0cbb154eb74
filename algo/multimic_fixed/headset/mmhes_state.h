// MMHES from the inside: its state and its stages.
//
// Spectra are pairs of words (re, im) at exponent 6, and magnitudes and noise are |X| * 2^6.
// SNRs are ratios of powers in Q15. `harmonics` are the pitch tracker's flags, 1 in a bin
// that holds speech. Vectors have `bins` entries; a microphone's have one more.
// `work` is kMmhesWorkWords at a multiple of 8 bytes, and holds nothing between stages.
#pragma once

#include <array>
#include <cstdint>

#include "algo/common/counters.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/multimic_fixed/bins.h"
#include "algo/multimic_fixed/headset/mmhes.h"
#include "algo/nr_fixed/shared/bin_math.h"
#include "algo/nr_fixed/shared/gain_stage.h"
#include "algo/nr_fixed/shared/harmonics.h"
#include "algo/nr_fixed/shared/steered_high_band.h"
#include "algo/nr_fixed/shared/voicing.h"
#include "algo/nr_fixed/shared/wind_regions.h"

constexpr int kMmhesMaxBins = 256;  // of 31.25 Hz; half as many at 8 kHz
constexpr int16_t kMmhesExponent = 6;
constexpr int kMmhesWorkWords = kTcsScratchWords;
constexpr int kMmhesBands = 30;  // in which the calibration compares the microphones
constexpr int kMmhesBandBins = 7;
constexpr int kMmhesTaps = 3;  // frames of the reference that predict the main microphone's noise
constexpr int kMmhesStartFrames = 14;
constexpr int kMmhesSegments = 17;  // in which the rest of the noise is levelled
constexpr int kMmhesWindSmoothedBins = 96;

constexpr int32_t kMmhesVoicedQ15 = fix::q15(0.15);             // a voicing level above this is a voice
constexpr int16_t kMmhesMostIncoherentQ15 = fix::q15(0.4) - 1;  // up to here the microphones hear different things

// MmhesTuning in the formats of the stages.
struct MmhesSettings {
    int16_t gainFloorQ15;
    int32_t speechKeepQ31;
    int32_t pauseKeepQ31;
    int16_t priorFloorQ15;
    int16_t ruleWeightQ15;
    int16_t pitchPeakQ16;
    PresencePrior presence;
    int32_t halfNoiseLevelQ16;
    int32_t fullNoiseLevelQ16;
    int16_t harmonicContrastQ8;
    int16_t voicingThresholdQ15;
    int32_t uncertaintyQ31;
    int32_t referenceKeepQ31;
    int32_t singleMarginQ11;
    int16_t singleFrames;
    bool thirdSlotOn;

    bool calibrationOn;
    int16_t calibrationScaleQ6;
    int16_t leastBandRatioQ8;
    int16_t mostBandRatioQ4;
    int16_t oddBands;
    int16_t oddFrames;
    int16_t disagreeingBands;
    int16_t mostUpperRatioQ6;
    int32_t leastMagnitudeSum;  // of |X| itself

    int16_t quietNoiseDbQ1;
    int16_t quietSnrDbQ1;
    int16_t quietWait;
    int16_t loudNoiseDbQ1;

    bool windOn;
    int32_t windRiseDbQ15;
    int16_t windLoudnessType;

    int16_t upperFloorOffsetQ15;
    int16_t upperWeightAddendQ15;
    int8_t upperRiseDb;
    uint8_t spare;
};

// What is known about the voice in the main microphone.
struct MmhesVoice {
    int32_t evidenceQ31[kHarmonicsHistoryWords];
    int32_t voicingQ15;
    int32_t slowVoicingQ15;
    int16_t peakQ15;  // these two are the pitch tracker's own
    int16_t upperFlagged;
    int16_t harmonicBins;  // of this frame
    int16_t holdFrames;    // above 0 in speech and shortly after
    int32_t slowLevelQ16;  // 10 log10 of the sum of |X| below 4 kHz
    int16_t levelDbQ8;     // of the frame, about dBFS + 9
    int16_t previousLevelDbQ8;
    VoicedRing ring;
};

// The calibration's view of one microphone.
struct MmhesMicLevels {
    int32_t bands[kMmhesBands];  // smoothed
    int32_t bandFloors[kMmhesBands];
    int32_t upperSum;  // smoothed, 2...7 kHz
    int32_t wholeSum;
    int32_t* floor;
    int32_t* noise;  // the floor, smoothed over the frames that are fit for calibration
};

struct MmhesCalibration {
    MmhesMicLevels main;
    MmhesMicLevels second;
    int32_t* gainsQ20;  // for the second microphone
    int32_t disagreeingBandsQ8;
    // Evidence in frames; it rises slowly and falls fast.
    int16_t oddFrames;
    int16_t upperRatioFrames;
    int16_t disagreeingFrames;
    int16_t speechFrames;
    bool diffuseNoise;  // the frame is fit for calibration
};

enum MmhesMethod : uint16_t {
    kMmhesSingle = 1,
    kMmhesDual = 2,
    kMmhesToDual = 3,  // these two for the frame of the change
    kMmhesToSingle = 4,
};

struct MmhesChoice {
    MmhesMethod method;
    int16_t singleHandoverFrames;  // left
    int16_t dualHandoverFrames;
    int32_t* noiseAtChange;
    int32_t mainSpeechQ11;  // 10 log10 of the harmonics' sum of |X|, 1...4 kHz
    int32_t secondSpeechQ11;
    int16_t speechRunFrames;
    int16_t speechHoldFrames;
    int16_t noiseRunFrames;
    int16_t singleEvidenceFrames;  // in which the talker was louder at the second microphone
};

struct MmhesKalman {
    uint32_t* uncertaintyQ31;
    int64_t* errorPower;
};

struct MmhesReference {
    // The talker's way from the main microphone to the second, learnt in the harmonics.
    int64_t* mainPower;
    int64_t* crossPower;   // pairs
    int32_t* transferQ15;  // pairs
    MmhesKalman leak;      // how much of the reference the main microphone still explains

    MmhesKalman canceller;
    int32_t* tapsQ28;
    int32_t* earlier[kMmhesTaps - 1];  // the reference of the last frame, and of the one before

    // Brings the reference to the level of the noise in the main microphone,
    int32_t* mainNoise;
    int32_t* magnitude;
    int32_t* scaleQ25;
    // and from there to that of the noise which the canceller leaves.
    int32_t* leftNoise;
    int32_t* scaledMagnitude;
    int16_t* biasQ13;
};

// The noise estimate from one spectrum alone.
struct MmhesEstimator {
    int32_t* smoothed;
    int32_t* noise;  // never above the frame's magnitude, once it has started
    int32_t* posteriorQ15;
    int16_t* presenceQ15;
    // A Wiener gain of its own against a slower estimate, which tells the bias where speech is.
    int32_t* slowNoise;
    int32_t* slowPosteriorQ15;
    int32_t* gainQ15;
};

enum MmhesMode : uint16_t { kMmhesNormal = 0, kMmhesQuiet = 1, kMmhesLoud = 2 };

struct MmhesModes {
    MmhesMode mode;
    int32_t noiseDbQ16;  // about dBFS + 106
    int32_t speechDbQ16;
    int16_t unvoicedRunFrames;
    int16_t voicedFrames;
    int16_t quietFrames;
    int16_t normalFrames;
    int16_t loudFrames;
};

struct MmhesGains {
    int32_t* noise;  // what the gains are made from
    int32_t* previousNoise;
    int32_t* previousSpeech;
    int32_t pauseNoise[kSppBins];  // these three are the pause detector's
    int32_t pausePeaks[kSppBins];
    int16_t pauseCounters[2];
    int32_t cepstraQ16[kTcsFullBandWords];
    int32_t removed[kMmhesMaxBins + 1];  // the magnitudes that the gains take away

    // Of what the gains leave.
    int32_t segmentMeans[kMmhesSegments];
    int32_t previousLowerSum;
    int32_t previousUpperSum;
    int32_t hissEvidence;
    int16_t speechHoldFrames;
};

struct MmhesMicWind {
    int32_t levelsDbQ15[3][kWindBins + 1];
    int16_t lastDecision[kWindBins + 1];
    int16_t lastRegion[kWindBins + 1];
    int16_t regionBeforeLast[kWindBins + 1];
    int16_t region[kWindBins + 1];  // 1 in the bins with wind
    int16_t windyBins;
    int32_t levelDbQ15;  // about dBFS + 30
};

struct MmhesWind {
    MmhesMicWind main;
    MmhesMicWind second;
    int32_t secondEvidenceQ31[kHarmonicsHistoryWords];
    int16_t secondHarmonics[kWindBins];
    int8_t voiced[3];  // [WindVoicingIndex]

    int64_t mainPower[kWindBins];
    int64_t secondPower[kWindBins];
    int64_t crossPower[2 * kWindBins];
    int16_t coherenceQ15[kWindBins];
    int16_t slowCoherenceQ15[kMmhesWindSmoothedBins];
    bool incoherent;  // enough of the main microphone's wind is not heard at the second

    int16_t slopeFrames[kWindBins];
    int8_t lastSteep[kWindGradientFlags];
    int8_t lastConfirmed[kWindGradientFlags];

    int16_t substitutionEvidence;
    int16_t substitutionFrames;  // left in which the second microphone stands in below 1 kHz

    int32_t smoothed[kWindBins];
    int32_t floor[kWindBins];  // of the main microphone; the comfort noise's level
    int16_t seed;
};

struct MmhesUpperBand {
    AnrHighBandState reducer;
    AnrSplitterState splitter;
    int32_t allowedLevel;  // for one kHz: what the top of the low band has
};

// The vectors that the pointers name lie behind this record.
struct AudioMmhesState {
    uint32_t headGuards[2];
    int32_t frames;    // 1 in the first
    int16_t rateFlag;  // 0: the spectrum ends at 4 kHz, 1: at 8 kHz
    int16_t bins;
    MmhesSettings settings;
    int32_t* mainMagnitude;
    MmhesVoice voice;
    MmhesCalibration calibration;
    MmhesWind wind;
    MmhesChoice choice;
    MmhesReference reference;
    MmhesEstimator estimator;
    MmhesModes modes;
    MmhesGains gains;
    MmhesUpperBand upper;
    int32_t initialised;
    uint32_t tailGuards[2];
};

namespace mmhes {

using namespace multimic_fixed;
using per_bin::times_share;

// As per_bin::smoothed, with a weight in Q31. It rounds once, where blend_q31 rounds each of two products.
constexpr int32_t follow_q31(int32_t old, int32_t fresh, int32_t keep_q31)
{
    return fresh + times_share(old - fresh, keep_q31);
}

// A stage's own temporaries.
template <typename Work>
Work& work_as(int32_t* work)
{
    static_assert(sizeof(Work) <= kMmhesWorkWords * sizeof(int32_t) && alignof(Work) <= 8);
    return *reinterpret_cast<Work*>(work);
}

MmhesSettings default_settings();
int32_t check(const AudioMmhesParams& params);
MmhesSettings settings_of(const MmhesTuning& tuning);
MmhesTuning tuning_of(const MmhesSettings& settings);

// Flags the harmonics of one microphone, in at least 129 entries, and returns the pitch.
// Only the main microphone moves the voicing level.
int16_t track_harmonics(AudioMmhesState& state, bool main, const int32_t* magnitude, int16_t* harmonics, int32_t* work);
// Are some bins below 2 kHz the same at both microphones?
bool hears_a_common_source(const MmhesWind& wind);

}  // namespace mmhes

extern "C" {

// ---- The frame ----

TALKWELL_API void AudioMmhesProcess(AudioMmhesState* state, AudioCommonState* common, AudioMaintainTrace* trace,
                                    void* scratch);
// Measures the frame's level, and brings the spectra to exponent 6. Without a third microphone
// its slot gets a copy of the main one, and its magnitudes are not written.
TALKWELL_API void AudioMmhesGetMicData(AudioMmhesState* state, AudioCommonState* common, int32_t* main, int32_t* second,
                                       int32_t* third, int32_t* main_magnitude, int32_t* second_magnitude,
                                       int32_t* third_magnitude, int32_t* work);
// Returns the number of harmonic bins.
TALKWELL_API int16_t AudioMmhesFrameVad(AudioMmhesState* state, const int16_t* harmonics, const int32_t* magnitude);
// Each leaves the spectrum that the gains are for in `noisy`, and its noise in the state.
TALKWELL_API void AudioMmhesSingleChanNoiseEstimation(AudioMmhesState* state, const int32_t* main,
                                                      const int16_t* harmonics, int32_t* noisy,
                                                      int32_t* noisy_magnitude, int32_t* work);
TALKWELL_API void AudioMmhesDualChanNoiseEstimation(AudioMmhesState* state, const int32_t* main, const int32_t* second,
                                                    const int16_t* harmonics, int32_t* noisy, int32_t* noisy_magnitude,
                                                    int32_t* reference, int32_t* reference_magnitude, int32_t* work);

// ---- Calibration ----

extern TALKWELL_API const std::array<int32_t, kMmhesMaxBins> ZELVO_MMHES_MIC_CALIB_GAIN_OFF_LINE;  // Q20
// The bands' first bins, and the weights of a band's bins in Q15.
extern TALKWELL_API const std::array<int16_t, kMmhesBands> ZELVO_MMHES_NSEG_FREQINF_16_K;
extern TALKWELL_API const std::array<int16_t, kMmhesBands> ZELVO_MMHES_NSEG_FREQINF_8_K;
extern TALKWELL_API const std::array<int16_t, kMmhesBandBins> ZELVO_MMHES_NSEG_BAND_WIN;

// Is there only noise in the frame, and the same at both microphones?
TALKWELL_API void AudioMmhesNoiseSegDet(AudioMmhesState* state, const int32_t* main_magnitude,
                                        const int32_t* second_magnitude, int32_t* work);
TALKWELL_API void AudioMmhesFloorTracking(AudioMmhesState* state, const int32_t* main_magnitude,
                                          const int32_t* second_magnitude);
// Learns the gains and applies them. The harmonics are not read.
TALKWELL_API void AudioMmhesMicCalibration(AudioMmhesState* state, const int16_t* harmonics,
                                           const int32_t* main_magnitude, int32_t* second_magnitude, int32_t* second,
                                           int32_t* work);
// Only applies them.
TALKWELL_API void AudioMmhesMicCalibrationOffline(AudioMmhesState* state, int32_t* second_magnitude, int32_t* second);

// ---- Method and mode ----

extern TALKWELL_API const std::array<int16_t, 4> ZELVO_MMHES_MODE_ADAPT;  // frames before quiet mode

TALKWELL_API void AudioMmhesNsMethodChg(AudioMmhesState* state, const int16_t* harmonics, const int32_t* main_magnitude,
                                        const int32_t* second_magnitude);
TALKWELL_API void AudioMmhesModeAdapt(AudioMmhesState* state);

// ---- Noise reference ----

// reference = second - transfer * main. The transfer, pairs in Q15, is copied out unless the pointer is null.
TALKWELL_API void AudioMmhesDMWF(AudioMmhesState* state, const int32_t* main, const int32_t* second,
                                 const int16_t* harmonics, int32_t* reference, int32_t* transfer_q15);
// Makes the reference, and cancels it from the main microphone. The first flags say where the
// transfer is learnt, the second where speech is to be spared. What has no name is not read.
TALKWELL_API void AudioMmhesFbss(AudioMmhesState* state, const int32_t* main, const int32_t* second, const int32_t*,
                                 const int32_t*, const int32_t*, int32_t* cancelled, int32_t* reference,
                                 int32_t* cancelled_magnitude, int32_t* reference_magnitude,
                                 const int16_t* learning_harmonics, const int16_t* harmonics, int16_t, int16_t, int16_t,
                                 int32_t* work);
// Scales the reference's magnitudes, in place.
TALKWELL_API void AudioMmhesZSpecCompensation(AudioMmhesState* state, const int16_t* harmonics,
                                              const int32_t* main_magnitude, const int32_t* noise,
                                              int32_t* reference_magnitude, int32_t* work);
// Makes the gains' noise from the scaled reference.
TALKWELL_API void AudioMmhesBias(AudioMmhesState* state, const int32_t* cancelled_magnitude,
                                 const int32_t* reference_magnitude, const int32_t* estimator_gain_q15,
                                 const int16_t* harmonics, int32_t* work);

// ---- Noise estimate ----

// Weights of the old value, Q31: by frame at the start, and by bin for the posterior SNR.
extern TALKWELL_API const std::array<int32_t, kMmhesStartFrames + 1> ZELVO_MMHES_HEND_START_SMOOTH;
extern TALKWELL_API const std::array<int32_t, kMmhesMaxBins> ZELVO_MMHES_HEND_SNRPOST_SMOOTH;

// single: 1 for the main microphone's magnitudes, 0 for the canceller's. `frames` is not read.
TALKWELL_API void AudioMmhesHendrixNoiseEst(AudioMmhesState* state, const int32_t* magnitude, const int16_t* harmonics,
                                            int16_t single, int32_t frames, int32_t* work);
// Chooses the mode, and gives the gains' noise its last form.
TALKWELL_API void AudioMmhesHsnr(AudioMmhesState* state, const int32_t* magnitude, int32_t* work);

// ---- Gains ----

// The decision-directed a priori SNR and its Wiener gain. ratio_q15: magnitude / noise; it may be `posterior_q15`.
TALKWELL_API void AudioMmhesDda(AudioMmhesState* state, const int32_t* magnitude, const int32_t* noise,
                                int32_t* prior_q15, int32_t* ratio_q15, int32_t* posterior_q15, int16_t* gains_q15,
                                int16_t pause, int32_t* work);
// In a pause that is turned far down, cuts what stands out of the rest of the noise.
TALKWELL_API void AudioMmhesGainReCalc(AudioMmhesState* state, const int32_t* magnitude, int16_t* gains_q15,
                                       int32_t* work);

// ---- Above 8 kHz ----

TALKWELL_API void AudioMmhesNoiseReduceHighBand(AudioMmhesState* state, AudioCommonState* common,
                                                const int16_t* low_gains_q15, int32_t* work);
// No kHz comes out louder than the top of the low band. `shift` takes the spectrum to the output's exponent.
TALKWELL_API void AudioMmhesGainAdjustHighBin(AudioMmhesState* state, const int32_t* spectrum, int16_t* band_gains_q15,
                                              int16_t shift, int32_t* work);

// ---- Wind, in the lowest kWindBins ----

extern TALKWELL_API const std::array<int16_t, kWindBins> ZELVO_MMHES_WNR_RAMP;  // the floor's rise in a frame, Q14

// Finds the harmonics and the wind of both microphones. The shared record and the spectra are not read.
TALKWELL_API void AudioMmhesWnrDet(AudioMmhesState* state, AudioCommonState* common, const int32_t* main,
                                   const int32_t* second, const int32_t* main_magnitude,
                                   const int32_t* second_magnitude, int16_t* harmonics, int16_t* pitch, int16_t unused,
                                   int32_t* work);
TALKWELL_API void AudioMmhesTraceNoise(AudioMmhesState* state, const int32_t* main_magnitude, int32_t* work);
// Repairs spectra and magnitudes, in place.
TALKWELL_API void AudioMmhesWnrPro(AudioMmhesState* state, AudioCommonState* common, int32_t* main, int32_t* second,
                                   int32_t* main_magnitude, int32_t* second_magnitude, const int16_t* harmonics,
                                   int16_t unused, int32_t* work);
// Adds the share of the floor's power that the gains have taken. `work`: kWindBins / 2 words.
TALKWELL_API void AudioMmhesWnrComfortNoise(MmhesWind* wind, int32_t* spectrum, const int32_t* gains_q15,
                                            int32_t* work);

}  // extern "C"
