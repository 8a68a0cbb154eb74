// ANR's state and stages, for its own files. Band magnitudes and noise are |X| * 2^9
// and levels are in level units, both as shared/band_rules.h defines them.
//
//   bins    0...47 | 48...95 | 96...191 | 192...255 | 256        at 8 kHz the fours
//   width      1   |    2    |    4     |     8     |  1         end with bin 127, and
//   bands   0...47 | 48...71 | 72...95  |  96...103 | 104        band 80 is bin 128
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "algo/fixed_frame/common_state.h"
#include "algo/nr_fixed/shared/band_rules.h"
#include "algo/nr_fixed/shared/high_band.h"
#include "algo/nr_fixed/shared/splitter.h"
#include "algo/nr_fixed/single_mic/anr.h"

constexpr int kAnrNarrowBands = 81;    // up to 4 kHz: all there are at 8 kHz
constexpr int kAnrFirstPairBand = 48;  // 1.5 kHz
constexpr int kAnrFirstQuadBand = 72;  // 3 kHz
constexpr int kAnrBinWords = 258;      // room for one value for each bin up to 8 kHz
constexpr int kAnrSpectrumWords = 514;
constexpr int kAnrSummaries = 22;  // coarse bands up to 4 kHz
constexpr int kAnrTonalBands = 64;
constexpr int kAnrPitchRing = 8;
constexpr int kAnrSegments = 11;
constexpr int kAnrPostGainBins = 19;
constexpr int kAnrLowestPitchBand = 3;                        // 90 Hz
constexpr int32_t kAnrHalfLevelUnitQ16 = anr_level_q16(0.5);  // of the tuning's levels

// The scene classifier's answers that a rule here asks for. In every other class, and
// in the 10 that stands before its first answer, none of these rules acts.
enum AnrNoiseClass : int16_t { kAnrNoClass = 0, kAnrClass1 = 1, kAnrClass2 = 2, kAnrClass3 = 3 };

struct AnrLevels {
    int32_t previousQ16;
    int32_t currentQ16;
    int32_t slowQ16;
};

struct AnrPitch {
    int16_t band;          // of the fundamental, 2...12; 0 in a frame without a sure one
    int16_t smoothedBand;  // at least 3
    int16_t voicedCount;   // among the last 8 frames
    int16_t strengthQ15;   // the shared record's rawPeak
    int16_t smoothPeakQ15;
    int16_t periodicityQ15;  // of the samples; 0 where that isn't measured
    int16_t lowBandCount;    // uplink: the bands below this one lie under the voice
    int16_t unpitchedScore;  // 0...30: high between words
    int16_t voicedIndex;
    int16_t binIndex;
    int16_t voicedRing[kAnrVoicedRing];  // 0 or 1
    int16_t binRing[kAnrPitchRing];      // the fundamental's bin; 0 in an unvoiced frame
    int16_t history[320];                // two frames of samples
};

struct AnrMode {
    int16_t mode;  // AnrNoiseMode
    int16_t confirmed;
    int16_t quietFrames;  // the evidence for each mode
    int16_t normalFrames;
    int16_t loudFrames;
    int16_t silentFrames;    // of digital silence, forgotten after
    int16_t soundingFrames;  // 100 frames of sound
    int16_t speechFrames;    // voiced frames so far
    int16_t pauseFrames;     // in a row
    int32_t noiseLevelQ16;
    int32_t speechLevelQ16;
    int32_t noiseMeasureQ16;  // of the delivered noise, for speechLevelThr
    int16_t toneCountdown;    // positive after a tone or music

    // What the mode chooses for this frame, Q15.
    int16_t minGainQ15;
    int16_t presenceThresholdQ15;
    int16_t lowWeightQ15;   // of the posterior SNR below the fundamental
    int16_t highWeightQ15;  // and from it on
    int8_t tooQuietForMusic;
};

struct AnrVadState {
    // First detector: the four octaves' levels.
    anr::SteadyCount steady;
    int16_t silentScore;
    int16_t framesSinceBackground;
    int32_t backgroundDbQ15[anr::kOctaves];
    AnrSplitterState splitter;

    // Third detector: see anr::Minima.
    int32_t tracked[kAnrMaxBands];
    int32_t slowMinimum[kAnrMaxBands];
    int32_t windowMinimum[kAnrMaxBands];
    uint32_t minimaGuard;
    int32_t storedMinima[kAnrStoredMinima][kAnrMaxBands];
    int16_t windowFrames;
    int16_t windowSlot;
    int32_t presenceSumQ15;
    int16_t trackedKeepQ15;
    int16_t presenceQ15[kAnrMaxBands];

    // Second detector: the distance between the shapes of frame and noise.
    int16_t mostDeviation;  // whole units
    int16_t mostDistance;
    uint32_t distancesGuard;
    int32_t distancesQ15[kAnrDistances];
    int16_t distanceIndex;
    int32_t heldDeviationQ15;
    int16_t holdFrames;
};

struct AnrTonalState {
    int32_t lastMagnitude[kAnrTonalBands];
    int16_t log2Q10[kAnrTonalBands];         // of this frame's and the last one's magnitudes together
    int16_t lastPeaksQ10[kAnrTonalBands];    // how far they stood above the line through their valleys
    int16_t correlationQ15[kAnrTonalBands];  // of those heights from frame to frame, smoothed
    int8_t steadyHistory[40];
    int32_t thresholdQ15;  // these four are for the sum of the correlations
    int32_t referenceQ15;
    int32_t highestThresholdQ15;
    int32_t lowestThresholdQ15;
    int16_t runFrames;
    int16_t holdFrames;
    int8_t started;
    int8_t tonal;
};

struct AnrMusicState {
    int32_t levelHistoryQ16[60];  // oldest first
    int8_t pitchedHistory[40];    // likewise
    int8_t pitchedOf40;
    int8_t pitchedOf10;
    int8_t score;        // up to 100
    int8_t levelChange;  // 0...60
    int8_t music;
};

// Levels the rest of the noise; see Zelvo_ANR_GainModify.
struct AnrLeveller {
    int16_t hissScore;  // 0...8
    int32_t lastLowSum;
    int32_t lastHighSum;
    int32_t segmentLevel[kAnrSegments];
};

struct AnrPostGain {
    int16_t weightQ15;
    int16_t factorQ15[kAnrPostGainBins];
    int16_t gainQ15[kAnrPostGainBins];
};

struct AudioAnrState {
    uint32_t headGuards[2];
    AnrTuning tuning;

    int32_t frames;  // 1 in the first
    int16_t bandIndex;
    int16_t windowLength;
    int16_t frameLength;
    int16_t fftLength;
    int16_t bandCount;
    int16_t rateIndex;  // the chain's
    AnrLevels level;
    AnrPitch pitch;
    AnrMode mode;

    int16_t secondMicChosen;  // hands-free: the microphone management's state,
    int16_t micChanged;       // and its event
    int16_t deviceMode;
    int32_t handOverOn;
    int8_t carriedOver;  // the minima are those of an earlier downlink
    AnrVadState vad;

    int32_t noiseDbQ15[2];  // hands-free: up to 4 kHz, and the same from 310 Hz on
    int16_t downlink;       // of the last frame
    AnrTonalState tonal;

    uint32_t magnitudeGuard;
    int32_t magnitude[kAnrMaxBands];
    int32_t micRatioQ15[kAnrMaxBands];  // hands-free: second over first microphone
    int32_t smoothed[kAnrMaxBands];     // what the noise estimate follows
    uint32_t gainMagnitudeGuard;
    int32_t gainMagnitude[kAnrMaxBands];   // the uplink gain rule's own smoothed magnitude
    int32_t deliveredNoise[kAnrMaxBands];  // the estimate after smoothing and limits
    int32_t noise[kAnrMaxBands];
    int32_t longTermNoise[kAnrMaxBands];
    uint32_t snrGuard;
    int32_t snrMemoryQ15[kAnrMaxBands];  // last frame's SNR after the gain
    int32_t smoothedPriorQ15[kAnrMaxBands];
    uint32_t priorGuard;
    int32_t cepstrumQ15[kAnrBinWords];
    int16_t minGainsQ15[kAnrMaxBands];
    int32_t steadyMagnitude[kAnrTonalBands];  // for the test for spectral lines
    AnrLeveller leveller;
    AnrMusicState music;

    AnrHighBandState highBand;
    int32_t guardMagnitude;     // what a kHz of the upper band may have
    int32_t groupMagnitude[8];  // of each kHz of the low band
    int16_t hiss;               // the sound lies at the top of the low band
    int8_t callerPlaysMusic;
    int8_t bypass;
    int16_t tonalPeakBin;
    AnrPostGain postGain;
    uint32_t tailGuards[2];
};
static_assert(sizeof(AudioAnrState) <= kAnrStateBytes);

// The large work vectors of the cepstral smoothing, which the other stages borrow.
struct AnrCepstrumWork {
    int32_t noise[kAnrBinWords];
    int32_t speech[kAnrBinWords];
    int32_t cepstrum[kAnrSpectrumWords];
    int32_t transform[kAnrSpectrumWords];
};

inline int anr_bins(const AudioAnrState& state)
{
    return state.fftLength / 2 + 1;
}

// Was the frame `frames_ago` voiced?
inline bool anr_voiced(const AudioAnrState& state, int frames_ago = 0)
{
    return state.pitch.voicedRing[(state.pitch.voicedIndex + kAnrVoicedRing - frames_ago) % kAnrVoicedRing] != 0;
}

// No voice now, and hardly any just before: magnitudes may be smoothed over time.
inline bool anr_between_words(const AudioAnrState& state)
{
    return state.pitch.voicedCount <= anr::kMostChanceVoicedFrames && !anr_voiced(state) && !anr_voiced(state, 1);
}

inline bool anr_tone_plays(const AudioAnrState& state)
{
    return state.mode.toneCountdown > 0;
}

// At 32 kHz: the downlink's gains from gainCapBin on are capped in this frame.
inline bool anr_caps_hiss(const AudioAnrState& state)
{
    constexpr int kNoCapBin = 128;
    return state.downlink != 0 && state.hiss != 0 && state.tuning.gainCapBin > kNoCapBin;
}

// The bands below this one lie under the fundamental.
inline int anr_first_voice_band(const AudioAnrState& state)
{
    return std::max(state.pitch.band - 2, kAnrLowestPitchBand);
}

// The wind module's magnitudes count: always in its mode 0, in mode 1 during a gust.
inline bool anr_wind_reported(const AudioCommonState& common)
{
    return common.windActive != 0 && (common.windMode == 0 || (common.windMode == 1 && common.tmnrBurstFlag == 1));
}

// In these, `noisy` is Zelvo_ANR_CalcNoiseLevel's answer, and a detector's 1 means noise.
// A `void* work` is not touched: vectors of bands lie on the stack.
extern "C" {

// ---- anr.cpp ----

TALKWELL_API void Zelvo_ANR_InitMemDetect(AudioAnrState* state);
TALKWELL_API int32_t Zelvo_ANR_MemErrDetect(const AudioAnrState* state);
TALKWELL_API void zelvo_save_handle_to_global(const AudioAnrState* state);
TALKWELL_API void zelvo_load_global_to_handle(AudioAnrState* state);

// ---- frame.cpp ----

// couple_mics: 1 lets a hands-free uplink compare its two microphones in this frame.
TALKWELL_API void Zelvo_ANR_Process(AudioAnrState* state, AudioCommonState* common, int16_t* time_out,
                                    int32_t* spectrum_out, int16_t* exponent_out, int16_t one, int8_t downlink,
                                    int16_t couple_mics, int16_t* mode_out, int16_t* hfnr_gains_q15, int8_t hfnr_on,
                                    AudioMaintainTrace* trace, void* scratch);
TALKWELL_API void Zelvo_ANR_UpdataIdx(AudioAnrState* state);

// ---- spectrum.cpp ----

// The uplink gives back to the voice's peaks what the echo canceller took, and measures
// `spectrum`, `power`, both exponents and the band magnitudes anew; the downlink leaves
// them, its powers having `power_exponent`. At 32 kHz both look at the low band's top.
TALKWELL_API void Zelvo_ANR_PrepareSpectrum(AudioAnrState* state, AudioCommonState* common, int32_t* magnitude_out,
                                            int16_t* exponent_out, int16_t* power_exponent_out, int16_t power_exponent,
                                            int32_t* power, int32_t* spectrum, int16_t pre_shift, int16_t fft_length,
                                            int16_t bins, int8_t downlink);
TALKWELL_API void Zelvo_ANR_WnrMagToAnrMag(const AudioAnrState* state, AudioCommonState* common, int8_t downlink,
                                           AnrCepstrumWork* work);

// ---- bands.cpp ----

extern TALKWELL_API const std::array<int16_t, 31> zelvo_anr_xi_win_global;

TALKWELL_API void Zelvo_ANR_BinToBand(const int32_t* power, int32_t* magnitude, int16_t band_index,
                                      int16_t power_exponent, void* work);
// First raises the band gains, in place, to the state's least gains.
TALKWELL_API void Zelvo_ANR_BandToBin(const AudioAnrState* state, int16_t* band_gains_q15, int32_t unused,
                                      int16_t* bin_gains_q15);
TALKWELL_API void Zelvo_ANR_BandToBin_INT(const int32_t* band_values, int16_t band_index, int32_t* bin_values);
TALKWELL_API void Zelvo_ANR_DecSubbands(const int32_t* magnitude, int32_t* summaries);
// `work` holds n + 30 words.
TALKWELL_API void Zelvo_ANR_Smooth31Point(const int32_t* in, const int16_t* window_q15, int32_t n, int32_t* out,
                                          int32_t* work);
// 5 ln(x / 2^e) in Q16; 0 for x <= 1.
TALKWELL_API int32_t zelvo_anr_10log_sq(int32_t x, int16_t e);
// The levels of the bands 0...79 and 10...79, less 6 dB for each step of `shift`.
TALKWELL_API void Zelvo_ANR_CalcSpecDb(const AudioAnrState* unused, const int32_t* bands, int16_t shift,
                                       int32_t* full_db_q15, int32_t* upper_db_q15, void* work);

// ---- pitch.cpp ----

TALKWELL_API void Zelvo_ANR_DetectPitch(AudioAnrState* state, const AudioCommonPitchState* record,
                                        int16_t* strength_q15, int16_t* smooth_peak_q15, int16_t noise_class,
                                        const int32_t* unused_power);
// Returns the periodicity, Q15. `work` holds 160 samples.
TALKWELL_API int16_t Zelvo_ANR_TimePitchPro(AudioAnrState* state, AudioCommonState* common, int8_t downlink,
                                            const AudioCommonMicSlot* channel, int16_t* work, int16_t smooth_peak_q15,
                                            void* work2);

// ---- detectors.cpp ----

TALKWELL_API int16_t Zelvo_ANR_VAD1_Frame(AnrVadState* vad, const int32_t* energies, int16_t voiced,
                                          int16_t pause_frames, int8_t downlink, int32_t frames, int16_t* early_noise,
                                          int16_t noise_class, int16_t relax_on);
// Weights both summaries in place.
TALKWELL_API int16_t Zelvo_ANR_VAD2_Frame(AnrVadState* vad, int32_t frames, int32_t* frame_summaries,
                                          int32_t* noise_summaries, int16_t noisy, int16_t pitch_band,
                                          int16_t voiced_count);
TALKWELL_API int16_t Zelvo_ANR_VAD3_Subband(AnrVadState* vad, const int32_t* magnitude, const int32_t* delivered_noise,
                                            int16_t bands, int32_t frames, int16_t downlink_frames, void* work,
                                            int16_t tonal, int16_t rise_q15, int8_t downlink, int16_t pitched,
                                            int16_t voiced, int16_t voiced_count, int16_t mode, int16_t bias_q7,
                                            int16_t table_index);

// ---- tones.cpp ----

// 1 while the spectral peaks below 2.5 kHz stay where they are.
TALKWELL_API int16_t Zelvo_ANR_TonalStabDet(AnrTonalState* tonal, const int32_t* magnitude, int16_t band_index,
                                            void* work);
// Returns how many valleys it has listed; at most 32.
TALKWELL_API int32_t ANR_TonalDet_MiniFreqEnerg(AnrTonalState* tonal, const int32_t* magnitude, int16_t* valleys);
TALKWELL_API void ANR_TonalDet_EnergDev_Relation(const AnrTonalState* tonal, const int16_t* valleys,
                                                 int32_t valley_count, int16_t* peaks_q10, int16_t* correlation_q15);
// Returns the sum of the smoothed correlations.
TALKWELL_API int32_t ANR_EngerDev_Smooth(int16_t* smoothed_q15, const int16_t* correlation_q15, int16_t* largest_q15);
TALKWELL_API int16_t ANR_LongVoiceJudge(AnrTonalState* tonal, int16_t steady);
// 1 if the spectrum has several steep, lasting lines.
TALKWELL_API int16_t Zelvo_ANR_MusicCheck(AudioAnrState* state);

// ---- modes.cpp ----

extern TALKWELL_API const std::array<int16_t, 16> zelvo_anr_overEst_Coef;

TALKWELL_API void Zelvo_ANR_ModeAdapt(AudioAnrState* state, int16_t vad3);
TALKWELL_API void Zelvo_ANR_ModeParaAdjust(AudioAnrState* state, int16_t* vad1, int16_t* vad2, int16_t noisy,
                                           int8_t downlink);

// ---- noise.cpp ----

// 1 if the noise is above speechLevelThr.
TALKWELL_API int16_t Zelvo_ANR_CalcNoiseLevel(AudioAnrState* state, const int32_t* noise_summaries);
// Between words the memory is smoothed over time and bands, and the flag set; else it is `fresh`.
TALKWELL_API void Zelvo_ANR_InterFrameSmooth(const AudioAnrState* state, void* work, const int32_t* fresh,
                                             int32_t* memory, int16_t n, int16_t* smoothed_flag);
// Reads neither the powers, their count and exponent, nor `work`.
TALKWELL_API void Zelvo_ANR_EstimateNoiseLevel(AudioAnrState* state, int16_t vad1, int16_t vad2, const int32_t* power,
                                               int16_t bins, int16_t power_exponent, int16_t noisy, int8_t downlink,
                                               void* work);
// The long-term noise follows the delivered one, up to the ceiling times a fixed shape.
TALKWELL_API void Zelvo_ANR_ModifyNoiseLevel(AudioAnrState* state, int32_t ceiling_q15, void* work);
// The hands-free chain's two noise levels follow the delivered noise, except in sure speech.
TALKWELL_API void Zelvo_ANR_CalcModeMsg(AudioAnrState* state, int16_t vad1, int16_t vad2, int16_t pre_shift);

// ---- gains.cpp ----

// Writes the band gains, the Wiener gains before floors and presence, and the weighted posterior SNR.
// With tcsGainModes it also makes cepstrally smoothed bin gains from the bins' magnitudes.
// Reads neither the powers nor the class.
TALKWELL_API void Zelvo_ANR_CalcGain(AudioAnrState* state, const AudioCommonState* common, int16_t* gains_q15,
                                     int16_t noisy, int16_t* wiener_q15, int32_t* posterior_q15, int8_t downlink,
                                     int16_t noise_exponent, const int32_t* bin_magnitudes, AnrCepstrumWork* work,
                                     int16_t* bin_gains_q15, const int32_t* power, int16_t noise_class, void* work2);

// ---- cepstral_gains.cpp. `cepstrum` and `transform` hold FFT length + 2 words. ----

// Returns the block exponent of `out`, for an input in Q16. Overwrites `data`.
TALKWELL_API int16_t Zelvo_ANR_FFT(int16_t n, int32_t* data, int32_t* out, int16_t* exponent_out);
// The smoothed speech over the noise, as a ratio of magnitudes. `prior_q15` may be `speech`.
TALKWELL_API void Zelvo_ANR_Cepstral_PriSnr(AudioAnrState* state, const int32_t* speech, const int32_t* noise,
                                            int32_t unused, int32_t* prior_q15, int32_t* transform, int32_t* cepstrum);
// `speech` is work for one value for each bin.
TALKWELL_API void zelvo_ANR_TcsProcess(AudioAnrState* state, const int32_t* bin_magnitudes, const int32_t* noise,
                                       int32_t* speech, int16_t* bin_gains_q15, int32_t* transform, int32_t* cepstrum);

// ---- post_gains.cpp ----

// In pauses no band stays far above what its neighbourhood has been left with.
TALKWELL_API void Zelvo_ANR_GainModify(AudioAnrState* state, int16_t* gains_q15);
TALKWELL_API void Zelvo_ANR_UseGainModify(AudioAnrState* state, int16_t* gains_q15);

// ---- upper_band.cpp ----

// level times the mean of 64 gains.
TALKWELL_API int32_t Zelvo_ANR_sumEnergy68k(const int16_t* gains_q15, int32_t level);
// Fills the record, and replaces the upper band's verdict by vad1 in quiet mode or under a tone.
TALKWELL_API void Zelvo_ANR_ModeParaAdjust_HighBand(const AudioAnrState* state, AnrHighBandNoiseParams* params,
                                                    int16_t vad1, int16_t* noise_frame);
TALKWELL_API void Zelvo_ANR_GainModify_HighBand(const AudioAnrState* state, int16_t* gains_q15);

}  // extern "C"

// What the frame's stages have found.
struct AnrVerdicts {
    int16_t vad1;
    int16_t vad2;
    int16_t vad3;
    int16_t earlyNoise;  // the first detector's, after two steady frames
    int16_t noisy;
    int16_t tonal;
    int16_t pitched;      // the fundamental lies between 125 and 470 Hz
    int16_t voicedCount;  // among the last 16 frames
};

// bands.cpp: 5 ln(sum / 2^e), Q16.
int32_t anr_level_of_sum(int64_t sum, int e);
// pitch.cpp: is the frame far enough from a voice for the cepstrally smoothed gains?
bool anr_count_unpitched(AudioAnrState& state, int noise_class);
// music.cpp: the uplink's verdict on music in the room.
void anr_listen_for_music(AudioAnrState& state);
// spectrum.cpp: powers and band magnitudes of a spectrum; returns the powers' exponent.
int16_t anr_measure_bands(const AudioAnrState& state, const int32_t* spectrum, int exponent, int32_t* power,
                          int32_t* magnitude);
// post_gains.cpp
void anr_blend_from_two_mic_gains(int16_t* bin_gains_q15, int bins);
void anr_deepen_low_bins(AudioAnrState& state, int noise_class, int16_t* bin_gains_q15);
// upper_band.cpp: `in` and `out` are whole 32 kHz spectra.
void anr_reduce_upper_band(AudioAnrState& state, const AnrVerdicts& verdicts, const int16_t* low_gains_q15,
                           int16_t* samples, const int32_t* in, int exponent, int32_t* out, AnrCepstrumWork& work);
