// The stages of the multi-microphone noise reducer, file by file, and their tables.
// Arguments are trusted. Unless said otherwise an array has 257 bins, a spectrum is
// interleaved, and no two arrays of a call overlap. `work` is kStageWorkFloats floats
// that hold nothing before or after the call.
#pragma once

#include <array>
#include <cstdint>

#include "algo/multimic_float/reducer/state.h"

namespace mmhf_float {

constexpr int kGainFloats = 516;
constexpr int kStageWorkFloats = 4096;
constexpr int kEstimatorWorkFloats = 3100;
constexpr int kTrackerWorkFloats = 1100;
constexpr int kSmootherWorkFloats = 2560;

// The work area of a band's frame.
struct FrameWork {
    float main[2 * kHighBins];
    float second[2 * kBins];
    float mainPower[kBins];
    float secondPower[kBins];
    float coherence[2 * kBins];
    float squaredCoherence[kBins];
    float noise[kBins];
    float stage[kStageWorkFloats];
};
static_assert(kGainFloats * sizeof(float) + sizeof(FrameWork) <= kMmhfFloatScratchBytes);

// Lays a stage's arrays over its work area.
template <typename Arrays, int kFloats = kStageWorkFloats>
Arrays& arrays_in(float* work)
{
    static_assert(sizeof(Arrays) <= kFloats * sizeof(float) && alignof(Arrays) == alignof(float));
    return *reinterpret_cast<Arrays*>(work);
}

// The real cepstrum of `bins` logarithms, 2 * bins values. The Nyquist bin is taken to lie
// 17 dB below its neighbour. Both buffers hold 2 * bins + 2 floats.
void cepstrum_of(const float* log_power, int bins, float* cepstrum, float* fft_work);

// The way back, in place: mirrors the first `bins` values and leaves the logarithms in the
// even places. `cepstrum` holds 2 * bins + 2 floats.
void log_spectrum_of(float* cepstrum, int bins);

}  // namespace mmhf_float

extern "C" {

// ==== tables.cpp ====

extern TALKWELL_API const std::array<float, 104> g_MMHF_HARM_CENTER_FLOAT, g_MMHF_HARM_CEP_VAR_SQRT_DIS_FLOAT;
extern TALKWELL_API const std::array<uint8_t, 101> g_MMHF_PITCH_INDEX_START, g_MMHF_PITCH_INDEX_END;
extern TALKWELL_API const std::array<mmhf_tables::HarmonicRow, 101> g_MMHF_HARM_HARMONICS_TRACKING_MASK_K128;
extern TALKWELL_API const std::array<float, 243> g_AUDIO_MMHF_GLREXPLOCAL_512, g_AUDIO_MMHF_LOGGLRFACTLOCAL_512;
extern TALKWELL_API const std::array<float, 4> g_AUDIO_MMHF_SPEECH_PROB;
extern TALKWELL_API const std::array<float, 256> g_AUDIO_MMHF_CNN_WB;
extern TALKWELL_API const std::array<int16_t, 22> g_AUDIO_MMHF_SSPECIND;
extern TALKWELL_API const std::array<float, 101> g_AUDIO_MMHF_SLOGSPECH;
extern TALKWELL_API const std::array<float, 16> g_AUDIO_MMHF_CEP;

// ==== multimic_nr.cpp: the pieces of Init, on zeroed memory, and of Apply ====

TALKWELL_API void AudioVoiceMmhfSvadInit(MmhfSimpleVad* vad);
TALKWELL_API void AudioVoiceMmhfTcsInit(MmhfFloatBandState* band);
TALKWELL_API void AudioVoiceMmhfInitSetVal(MmhfFloatBandState* band);     // single values
TALKWELL_API void AudioVoiceMmhfInitSetValSub(MmhfFloatBandState* band);  // arrays
TALKWELL_API void AudioVoiceMmhfInitSetProtectVal(MmhfFloatBandState* band);

TALKWELL_API int32_t AudioVoiceMmhfApplyPreCheck(const MmhfFloatState* state, const VqeSharedFloatArea* shared,
                                                 const VqeFreqData* data, uint16_t channels, const float* scratch);
TALKWELL_API int32_t AudioVoiceMmhfApplyProtectCheck(const MmhfFloatBandState* band);
TALKWELL_API int32_t AudioVoiceMmhfApplyDataCheck(const MmhfFloatBandState* band, const float* main,
                                                  const float* second);
TALKWELL_API int32_t AudioVoiceMmhfApplyOutCheck(const MmhfFloatBandState* band, const VqeFreqData* data,
                                                 uint32_t use_set_b, uint16_t channels);
TALKWELL_API void AudioVoiceMmhfGainApply(const MmhfFloatBandState* band, const VqeSharedFloatArea* shared,
                                          float* spectrum, uint32_t use_dereverb, const float* gain);

// ==== frame.cpp ====

// gain: 257 values for the lowest band, 513 for the others. work: a FrameWork. Returns 0.
TALKWELL_API int32_t AudioVoiceMmhfFnrApply(MmhfFloatBandState* band, VqeSharedFloatArea* shared, float* gain,
                                            float* speech_mask, float* work);
TALKWELL_API void AudioMmhfMicDifLevel(MmhfFloatBandState* band, const float* main_power, const float* second_power);
TALKWELL_API void AudioMmhfEchoDetect(MmhfFloatBandState* band, const float* reference);
TALKWELL_API int16_t AudioMmhffSimpleVad(MmhfSimpleVad* vad, const float* power, const float* noise);

// ==== noise_estimate.cpp ====

// Returns the pitch period in samples at 16 kHz, or -1.
TALKWELL_API int32_t AudioMmhfNoiseEstimate(MmhfFloatBandState* band, VqeSharedFloatArea* shared, const void* unused,
                                            const float* power, float* noise, float* work);
// snr: 257 + 16 values; the first and the last bin are repeated eight times.
TALKWELL_API void AudioMmhfCalSnrPost(const float* power, const float* noise, float* snr);
TALKWELL_API void AudioMmhfCalLoclPh1(const float* local_snr, float* presence);
// Multiplies the global presence into bins 0 to 15 when `low_bins`, else into the others.
TALKWELL_API void AudioMmhfCalPh(const float* global_snr, float* presence, int32_t low_bins);
TALKWELL_API void AudioMmhfNoiseRecede(MmhfFloatBandState* band, float* presence);
TALKWELL_API void AudioMmhfCalNoise(MmhfFloatBandState* band, float* noise, const float* power, float* presence,
                                    int32_t pitch);
TALKWELL_API void AudioMmhfNnNoiseMdf(MmhfFloatBandState* band, const float* mask, float* noise, const void* unused,
                                      const float* power);

// ==== wiener.cpp ====

// In the first pass `prior_snr` is that of the frame before.
TALKWELL_API void AudioMmhfNrGain(MmhfFloatBandState* band, const float* noise, const float* power,
                                  const float* spectrum, float* prior_snr, float* posterior_snr, float* enhanced);
// Both renew the harmonic flags and return the pitch lag.
TALKWELL_API int16_t AudioMmhfPreNr(MmhfFloatBandState* band, const VqeSharedFloatArea* shared, const float* noise,
                                    const float* power, const float* spectrum, float* work);
TALKWELL_API int16_t AudioMmhfPreNnNr(MmhfFloatBandState* band, const float* mask, const float* noise,
                                      const float* power, const float* spectrum, float* work);

// ==== harmonics.cpp; arrays of 128 bins or 101 states ====

TALKWELL_API void AudioVoiceMmhfHarmInit(MmhfHarmTracker* tracker, int32_t fft_length);  // 512
// flags: 257. work: kTrackerWorkFloats.
TALKWELL_API void AudioMmhfHarmonicsTrack(MmhfHarmTracker* tracker, const float* power, int16_t* lag, uint8_t* flags,
                                          float* work);
// cepstrum: 258 floats. work: 386.
TALKWELL_API void AudioMmhfHarmonicsCalCeps(const float* power, float* cepstrum, float* work);
// Returns the period that this frame alone suggests.
TALKWELL_API int16_t AudioMmhfHarmonicsCalMaxIdx(const float* cepstrum, float* likelihood);
// Advances the paths; returns the best voiced state.
TALKWELL_API int32_t AudioMmhfHarmonicsCalCoefPart1(MmhfHarmTracker* tracker, const float* likelihood,
                                                    int32_t* unvoiced);
// Renews the background, and turns `cepstrum` into the comb of the likely pitches: a spectrum.
TALKWELL_API void AudioMmhfHarmonicsCalCoefPart2(MmhfHarmTracker* tracker, const float* power, const float* likelihood,
                                                 int32_t best_state, float* cepstrum);
TALKWELL_API void AudioMmhfHarmonicsSelType0(uint8_t* flags, const float* comb, const float* background,
                                             const float* power, uint8_t* teeth);
TALKWELL_API void AudioMmhfHarmonicsSelType1(uint8_t* flags, const float* lag, const float* signal, const float* noise,
                                             uint8_t* teeth);
TALKWELL_API void AudioMmhfHarmonicsSelPostProc(uint8_t* flags, const uint8_t* teeth);
TALKWELL_API void AudioMmhfHarmonicsPostProc(MmhfHarmTracker* tracker, uint8_t* flags, int32_t unvoiced);  // 257 flags
// Both over first .. end - 1; the second answers 1 when all are 0.
TALKWELL_API uint32_t AudioVoiceMmhfHarmVecSumInt8(const uint8_t* flags, int32_t first, int32_t end);
TALKWELL_API int32_t AudioMmhfHarmIsCludeZero(const uint8_t* flags, int32_t first, int32_t end);
// The shortest clear pitch period in samples at 16 kHz, or -1. cepstrum: 512 floats, power: 255, fft_work: 514.
TALKWELL_API int32_t AudioMmhfSearchPicth(float* cepstrum, const float* power, float* fft_work);

// ==== coherence.cpp ====

// Smoothed into `smoothed`: the real part of x conj(y), and all of it.
TALKWELL_API void AudioMmhfAutoCorrelationA(const float* x, const float* y, float* smoothed, int32_t bins);
TALKWELL_API void AudioMmhfCalcCoh(const float* x, const float* y, float* smoothed, int32_t bins);
TALKWELL_API void AudioMmhfCalcCohx(const float* cross, const float* x_power, const float* y_power, int32_t bins,
                                    float* coherence);
TALKWELL_API void AudioMmhfUpdateCohc(MmhfFloatBandState* band, const float* squared, const uint8_t* flags);
// share: 258 values, the part of each bin's power that is diffuse. Ends with the coherence VAD.
TALKWELL_API void AudioMmhfNsEst(MmhfFloatBandState* band, const float* coherence, const float* squared,
                                 const float* power, float* share);
TALKWELL_API int32_t AudioVoiceMmhfCohRange(MmhfFloatBandState* band, int32_t start, int32_t* width);
TALKWELL_API void AudioVoiceMmhfCohVad(MmhfFloatBandState* band, const float* squared);

// ==== gain_limits.cpp ====

TALKWELL_API void AudioMmhfSpPowerAftPreNr(MmhfFloatBandState* band, const float* power);
TALKWELL_API void AudioMmhfFrmSpCalc(MmhfFloatBandState* band, const float* power);
// lowest_floor: 260 floats of work. Returns the trust of the last bin.
TALKWELL_API float AudioMmhfMultMicPara(MmhfFloatBandState* band, const float* noise, const float* power,
                                        float* lowest_floor);
TALKWELL_API void AudioMmhfNrAdjust(MmhfFloatBandState* band, const float* noise);

// ==== blocking_filter.cpp ====

// magnitudes: 260 floats of work.
TALKWELL_API void AudioMmhfFilterModify(MmhfFloatBandState* band, const float* main, const float* second,
                                        float* magnitudes);
TALKWELL_API void AudioMmhfFilter(MmhfFloatBandState* band, const float* main, const float* second);
TALKWELL_API void AudioMmhfFilterKalmanAbf(MmhfFloatBandState* band, const float* main, const float* second,
                                           float* residual, int32_t adapt);  // 256 bins
TALKWELL_API void AudioMmhfFilterCheck(MmhfFloatBandState* band, const float* main);
TALKWELL_API void AudioMmhfFilterLinear(MmhfFloatBandState* band);
TALKWELL_API void AudioMmhfSr(MmhfFloatBandState* band);
TALKWELL_API void AudioMmhfBabbleDet(MmhfFloatBandState* band);
TALKWELL_API void AudioMmhfFilterUseDet(MmhfFloatBandState* band);
TALKWELL_API void AudioMmhfNoiseMagMdf(MmhfFloatBandState* band);

// ==== noise_type.cpp ====

TALKWELL_API void AudioMmhfNoiseType(MmhfFloatBandState* band, const float* magnitudes, int32_t count);
TALKWELL_API void AudioMmhfCalcSpecFeature(MmhfFloatBandState* band, const float* magnitudes, float total);
TALKWELL_API void AudioMmhfBeginCalcLtsv(MmhfNoiseFeatures* features);
TALKWELL_API void AudioMmhfCalcEntropy(MmhfNoiseFeatures* features, int32_t first, int32_t end);
// threshold: the variance of the entropies from which a frame's noise counts as changing.
TALKWELL_API void AudioMmhfEndCalcLtsv(MmhfNoiseFeatures* features, float threshold);

// ==== final_gain.cpp ====

TALKWELL_API void AudioMmhfNr(MmhfFloatBandState* band, const VqeSharedFloatArea* shared, const float* noise,
                              const float* spectrum, const float* power, float* work);
TALKWELL_API void AudioMmhfNoiseFusion(MmhfFloatBandState* band, const VqeSharedFloatArea* shared, const float* noise,
                                       const float* power, float* fused);
TALKWELL_API void AudioMmhfCalcSpecDb(MmhfFloatBandState* band, const float* noise);
TALKWELL_API void AudioMmhfDecideVad(MmhfFloatBandState* band, const float* noise, float* noise_dbfs,
                                     float* frame_dbfs);
TALKWELL_API void AudioMmhfGainCalcSm(float* gain, const float* prior_snr, const float* posterior_snr,
                                      const float* floor, int32_t bins);
TALKWELL_API void AudioMmhfGainMap(float* gain, const float* floor, float depth, int32_t bins);

// ==== cepstral_smoothing.cpp; low cepstra hold 258 floats, the wide one 514 ====

// Rewrites bins 0 to 255 of prior_snr. work: kSmootherWorkFloats.
TALKWELL_API void AudioMmhfTcs(MmhfFloatBandState* band, float* prior_snr, const float* enhanced, const float* noise,
                               float* work);
// Leaves 256 logarithms and the low cepstrum; returns the count of bins on the pitch's comb. work: 514 floats.
TALKWELL_API int32_t AudioMmhfTcsCalAuc(const MmhfFloatBandState* band, const float* enhanced, const float* noise,
                                        float* log_power, float* cepstrum, float* work);
TALKWELL_API void AudioMmhfTcsCepsSmLowFreq(MmhfFloatBandState* band, float* plain, float* emphasised,
                                            const float* cepstrum, int32_t comb_bins);
TALKWELL_API void AudioMmhfTcsCepsSmHighFreq(MmhfFloatBandState* band, const float* log_power, float* cepstrum,
                                             float* fft_work);
// Each overwrites its cepstrum, and sets the SNR of its bins: below the split, from there to 4 kHz, and above.
TALKWELL_API void AudioMmhfTcsFixSnrLowFreqP1(const MmhfFloatBandState* band, float* prior_snr, float* emphasised,
                                              const float* noise);
TALKWELL_API void AudioMmhfTcsFixSnrLowFreqP2(const MmhfFloatBandState* band, float* prior_snr, float* plain,
                                              const float* noise);
TALKWELL_API void AudioMmhfTcsFixSnrHighFreq(float* prior_snr, float* cepstrum, const float* noise);

// ==== scene.cpp ====

TALKWELL_API void AudioMmhfModeAdapt(MmhfFloatBandState* band, int32_t pitch);

// ==== high_band.cpp; arrays of 513 bins or 9 sub-bands ====

TALKWELL_API void AudioMmhfNoiseReduceHighBand(MmhfFloatBandState* band, const float* spectrum,
                                               const VqeSharedFloatArea* shared, float* gain, float* work);
TALKWELL_API void AudioMmhfHighBin2Band(const float* power, float* magnitude, int32_t sub_bands);
TALKWELL_API void AudioMmhfHighBin2BandHi(const float* power, float* magnitude, int32_t sub_bands);
// Returns 1 for a frame of noise.
TALKWELL_API int32_t AudioMmhfHighFrameVad(MmhfHighBandState* high, uint32_t no_harmonics);
TALKWELL_API void AudioMmhfHighNoiseLevelEst(MmhfHighBandState* high, int32_t frame, int32_t noise_frame, float* work);
TALKWELL_API void AudioMmhfHighCalGain(const MmhfFloatBandState* band, MmhfHighBandState* high, float* gain,
                                       float* work);
TALKWELL_API void AudioMmhfCalXiPostSnr(MmhfHighBandState* high, float* over_noise);
TALKWELL_API void AudioMmhfCalcMinGain(const MmhfHighBandState* high, float* floor);
TALKWELL_API void AudioMmhfCalcGh1(const float* over_noise, float* speech_gain);
TALKWELL_API void AudioMmhfCalEterm(MmhfHighBandState* high, const float* over_noise, const float* speech_gain);
// sub_band_gain: 10 values; the last is that of the Nyquist bin.
TALKWELL_API void AudioMmhfBand2HighBin(const float* sub_band_gain, float* gain);

// ==== vectors.cpp; here an output may be one of the inputs, but for the smoothing across bins ====

TALKWELL_API void AudioMmhfCalPow(const float* spectrum, float* power, int32_t bins);  // never 0
TALKWELL_API decltype(AudioMmhfCalPow) AudioMmhfCalPowHighBand;
TALKWELL_API void AudioMmhfQuickAmp(const float* spectrum, int32_t bins, float* magnitude);  // within 0.7 %
TALKWELL_API float AudioMmhfPowerOpt(const float* power, int32_t count);                     // mean, dB, 0 at least
TALKWELL_API float AudioMmhfVecSumAll(const float* x, int32_t count);
TALKWELL_API float AudioMmhVecMean(const float* x, int32_t first, int32_t end);
TALKWELL_API void AudioMmhfMaxCommonValue(float* x, int32_t count, float least);
// out = y + a (x - y)
TALKWELL_API void AudioMmhfVecSmooth(float* out, const float* x, const float* y, int32_t count, float a);
TALKWELL_API decltype(AudioMmhfVecSmooth) AudioMmhfSmoothAmplitude;
// Smooths the mean of x[k] .. x[k + width - 1] into smoothed[k].
TALKWELL_API void AudioMmhfMeanFilter(float* smoothed, const float* x, int32_t count, int32_t width, float memory);
// Across bins by 1/4, 1/2, 1/4. The first has nothing beyond the ends; the second keeps the
// first value, ends on the mean of the last two and has a floor between them.
TALKWELL_API void AudioMmhfSmoothMagSpec(const float* x, float* out, int32_t count);
TALKWELL_API void AudioMmhfThreePointSmooth(const float* x, float* out, int32_t count, float floor);
// 0 up to `low`, 1 from `high`, a ramp to 0.995 between.
TALKWELL_API float AudioMmhfCalcSnrDbProb(float x, float low, float high);

// ---- For hosts: nothing in the library calls these ----

// The squared magnitude of what AudioMmhfCalcCohx gives.
TALKWELL_API void AudioMmhfCalcCohc(const float* cross, const float* x_power, const float* y_power, int32_t bins,
                                    float* squared);
// Lowers gains 128 to 511 so that no float of `spectrum` at their place would pass `limit`.
TALKWELL_API void AudioMmhfHighGainAjust(float* gain, const float* spectrum, float limit);
// AudioMmhfVecSmooth with a memory for each value.
TALKWELL_API void AudioMmhfVecSmoothByFrm(float* smoothed, const float* x, const float* memory, int32_t count);

}  // extern "C"
