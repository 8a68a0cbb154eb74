// One band of the Wiener reducer: its state and its stages. "Bins" are 0 to
// FFT/2 - 1, a multiple of four; powers are those of the spectra, at the scale of
// 16-bit samples.
//
// Reciprocals, roots and exponentials that wait for each other get a loop each. In one
// loop the chain is so long that the processor can't begin the next bins meanwhile.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "algo/common/fft/fft.h"
#include "algo/common/float/floatmath.h"
#include "algo/common/float/lanes.h"
#include "algo/float_frame/harmonics.h"
#include "algo/nr_float/wiener/wiener_nr.h"

namespace pmwf {

constexpr int kMaxBins = 512;
constexpr int kBinRoom = kMaxBins + 4;  // with bin FFT/2, in whole groups of four
constexpr int kSlots = 8;               // frames in the covariance and presence rings
constexpr int kHistoryFrames = 20;      // of the harmonics and of the minimum
constexpr float kTinyPower = 0x1p-52f;  // added to every power, so that it has a logarithm

// A Hermitian 2x2 matrix as four real numbers. Element 01 is X0·conj(X1).
enum Term { k00, k01Re, k01Im, k11, kTerms };
// The filter's coefficients for the two microphones.
enum Coefficient { kW0Re, kW0Im, kW1Re, kW1Im, kCoefficients };

enum PitchVerdict : int32_t { kUnvoiced = -1, kVoiced = 1 };

enum Tag : uint32_t { kSettingUp = 0x264D5043, kInitialised = 0x264D5047, kReady = 0x264D5051 };

}  // namespace pmwf

// The rings have the slot before the bin, so that four bins are one load.
struct PmwfBandState {
    uint32_t guard1;
    int32_t frameCount;   // with this frame
    uint16_t sampleRate;  // of the call, Hz
    uint16_t fftLength;
    int16_t cepMinLag;  // the pitch lags, in samples at 8 kHz
    int16_t cepMaxLag;
    int16_t tcsLag;   // the pitch that the cepstrum smoothing found last
    int16_t ddaBins;  // below it the prior SNR's smoothing adapts
    int16_t cepBins;  // below it the cepstrum is smoothed
    uint32_t guard2;

    PmwfParams params;
    float gainFloor;
    float xiFloor;          // the least prior SNR
    float harmThreshold;    // tooth over valley, both in dB
    float sapPsiThreshold;  // params.presenceFrameThreshold
    float sapXiThreshold;   // params.presenceTraceThreshold
    float attenGain;        // the most gain of limited highs
    int32_t micsUsed;
    uint32_t guard3;

    int32_t noiseHold;  // 1: this frame has echo
    AudioVoiceHarmState harmMic0;
    AudioVoiceHarmState harmTcs;  // lends its lag range and its mask to the cepstrum smoothing

    // The two-microphone filter
    float wfFilter[pmwf::kCoefficients][pmwf::kBinRoom];
    float covRing[pmwf::kTerms][pmwf::kSlots][pmwf::kBinRoom];  // each frame's own covariance
    float wfNoiseCov[pmwf::kTerms][pmwf::kBinRoom];             // the noise by sppRingWf, for the filter
    float noiseCov[pmwf::kTerms][pmwf::kBinRoom];               // the noise by sppRingDsa, for sppRingWf
    float sppRingWf[pmwf::kSlots][pmwf::kBinRoom];              // speech presence from both microphones, 0 .. 1
    float sppRingDsa[pmwf::kSlots][pmwf::kBinRoom];             // and from the noise estimate
    int32_t frameSlot;                                          // this frame's place in the rings

    // The gain
    float enhSpec[2 * pmwf::kMaxBins + 2];  // the filter's output, later times the gain
    float enhPowIn[pmwf::kBinRoom];         // its power before the gain
    uint32_t tag;                           // a pmwf::Tag
    uint32_t guard4;
    float enhPow[pmwf::kMaxBins];     // and after; the frame before's until the gain is applied
    float noisePrev[pmwf::kMaxBins];  // the frame before's noise until the prior SNR is found
    float priorSnr[pmwf::kMaxBins];   // ξ, a ratio of powers
    float postSnr[pmwf::kMaxBins];    // γ, likewise

    // The cepstrum smoothing
    float cepSmooth[pmwf::kMaxBins];
    float cepBuffer[2 * pmwf::kMaxBins + 2];
    float cepKeepThreshold;  // a cepstral value above it is not smoothed
    float cepBoost;          // and is raised by this factor in voiced frames
    uint32_t guard5;
    uint32_t guard6;

    // The noise estimate
    float noisePsd[pmwf::kBinRoom];   // λ
    float snrLocal[pmwf::kBinRoom];   // γ of microphone 0, over time and shortWindow bins
    float snrGlobal[pmwf::kBinRoom];  // and over longWindow bins
    float sppSmooth[pmwf::kBinRoom];  // speech presence over time, 0 .. 1
    int16_t shortWindow;              // bins
    int16_t longWindow;
    int16_t shortHalf;  // bins to each side
    int16_t longHalf;
    int32_t harmHistory[pmwf::kHistoryFrames];               // harmonic bins of each frame, newest last
    float minPow[pmwf::kBinRoom];                            // the least power of about 20 frames
    float powHistory[pmwf::kHistoryFrames][pmwf::kMaxBins];  // a ring
    int32_t powHistorySlot;                                  // the oldest frame in it
    int16_t minCount[pmwf::kMaxBins];                        // frames since minPow fell or was renewed
    int16_t accelCount[pmwf::kMaxBins];                      // frames of unbroken speech presence

    int32_t bandIndex;  // 0 .. 2
    int16_t attenFlag;  // 1: the highs of this frame are limited
    uint8_t fftTables[8192];
    uint8_t halfFftTables[16384];
    AudioVqeVoiceFloatFftCfg halfFft;  // FFT/2 points: cepstra of 0 to 4 kHz
    AudioVqeVoiceFloatFftCfg fft;      // FFT points: the cepstrum of the whole band
    uint32_t guard7;
    uint32_t guard8;

    int bins() const { return fftLength / 2; }
};

constexpr uint32_t kPmwfStateBytes = 808744;

struct PmwfState {
    PmwfBandState* bandTable[kMaxBands];  // 1 and 2 are null at 16 kHz
    int32_t sampleRate;
    PmwfBandState bands[kMaxBands];
    uint8_t reserved[kPmwfStateBytes - 32 - kMaxBands * sizeof(PmwfBandState)];
};
static_assert(sizeof(PmwfState) == kPmwfStateBytes);

// One band frame's spectra and results.
struct PmwfBandFrame {
    const float* mic0;
    const float* mic1;  // not read with one microphone
    float* gains;       // for each bin
    float* indicator;   // for each bin: 1 where it stands out from the noise, else 0
};

namespace pmwf {

// approx::exp on four lanes, held within the range that it has.
inline FloatX4 exp(FloatX4 x)
{
    constexpr float kLimit = 87.0f;
    x = max4(splat4(-kLimit), min4(splat4(kLimit), x));
    const IntX4 n = truncate4(x * approx::kLog2E);
    const FloatX4 r = fma4(to_float4(n), splat4(-approx::kLn2), x);
    const auto pair = [r](int i) { return fma4(splat4(approx::kExpSeries[i + 1]), r, splat4(approx::kExpSeries[i])); };
    const FloatX4 r2 = r * r;
    const FloatX4 p = fma4(fma4(pair(6), r2, pair(4)), r2 * r2, fma4(pair(2), r2, pair(0)));
    return floats4(bits4(p) + n * (1 << 23));
}

// The sums of `window` values, from each of sixteen places on. Each is made anew: a running
// sum would be no faster, and would carry the rounding of a loud bin into the quiet ones
// above it. Four groups at a time, so that no addition waits for the one before.
constexpr int kSumGroups = 4;
inline std::array<FloatX4, kSumGroups> window_sums(const float* values, int window)
{
    std::array<FloatX4, kSumGroups> sums = {};
    for (int j = 0; j < window; ++j) {
        for (int g = 0; g < kSumGroups; ++g) {
            sums[g] += load4(values + 4 * g + j);
        }
    }
    return sums;
}

// The gain, at most 1, that turns one power into another.
inline float gain_between(float power_after, float power_before)
{
    return approx::root(std::min(power_after / std::max(power_before, kTinyPower), 1.0f));
}

}  // namespace pmwf

extern "C" {

// ---- Set-up (wiener_nr.cpp); a band comes zeroed ----

TALKWELL_API void AudioVoicePmwfSubBandInit(PmwfBandState* band, int32_t band_index, uint8_t channels,
                                            int16_t fft_length, uint32_t rate);
// What follows from the stored FFT length and rate.
TALKWELL_API void AudioVoicePmwfSubBandInitPara(PmwfBandState* band);
TALKWELL_API void AudioVoicePmwfParamSetCopy(PmwfBandState* band, const PmwfParams* params);

// ---- The frame and its gain (band_frame.cpp) ----

TALKWELL_API void AudioVoicePMWFWfnrApply(PmwfBandState* band, const PmwfBandFrame* frame, int32_t half_length,
                                          void* work);
TALKWELL_API void AudioVoicePmwfHarmSumCal(PmwfBandState* band, int32_t fft_length);
// The decision-directed prior SNR of all bins, and of those from ddaBins on.
TALKWELL_API void AudioVoicePmwfDDA(const PmwfBandState* band, const float* power, const float* noise,
                                    float* prior_snr);
TALKWELL_API void AudioVoicePmwfDDAHighBand(const PmwfBandState* band, const float* power, const float* noise,
                                            float* prior_snr);
// The final gain, on enhSpec; renews enhPow and may set attenFlag.
TALKWELL_API void AudioVoiceNRoutAfterTCS(PmwfBandState* band, const float* post_snr, const float* prior_snr);
// |X|² + kTinyPower, for whole groups of four bins.
TALKWELL_API void AudioPmwfCalPow(const float* spectrum, int32_t unused, float* power, int32_t count);

// ---- The noise power (noise_estimate.cpp) ----
//
// `power` has bin FFT/2 too, as 0; `presence` has FFT/2 + 4 values.

TALKWELL_API void AudioVoicePmwfDSANoiseEstimate(PmwfBandState* band, const float* power, void* work);
// Answers a pmwf::PitchVerdict.
TALKWELL_API int32_t AudioVoicePmwfPitchJudge(PmwfBandState* band, const float* power, void* work);
TALKWELL_API void AudioVoicePostSNRCal(const PmwfBandState* band, const float* power, float* post_snr);
// `padded_snr` has longHalf free places before and behind its FFT/2 + 1 values.
TALKWELL_API void AudioVoiceSNRpostSmooth(PmwfBandState* band, float* padded_snr, void* unused_work);
// smoothed[k] moves towards the mean of values[k] to values[k + window - 1].
TALKWELL_API void ZELVO_PMWF_DSA_MeanFilter(const float* values, float* smoothed, int32_t window, int32_t count,
                                            float factor);
TALKWELL_API void AudioVoiceDSAspeechProbLocalCalculate(const PmwfBandState* band, float* presence);
TALKWELL_API void AudioVoiceDSAspeechProbGlobalMultiply(const PmwfBandState* band, float* presence);
TALKWELL_API void AudioVoiceSpeechProbSmooth(PmwfBandState* band, float* presence);
TALKWELL_API void AudioVqePmwfSigalPwrMinTrack(PmwfBandState* band, const float* power);
TALKWELL_API void ZelvoDsaNoiseMinUpdate(PmwfBandState* band, int32_t bin);
TALKWELL_API void ZelvoDsaNoiseTrackAcceleration(PmwfBandState* band, const float* presence);
TALKWELL_API void AudioVoiceDSAnoiseEstiSmooth(PmwfBandState* band, const float* power, const float* presence,
                                               int32_t pitch, int32_t harmonic_frames);

// ---- The prior SNR below 4 kHz, from a smoothed cepstrum (cepstrum_smoothing.cpp) ----

extern TALKWELL_API const std::array<float, 256> g_PMWF_ALPHA_CEP_512_FFT;
extern TALKWELL_API const std::array<float, 512> g_PMWF_ALPHA_CEP_1024_FFT;

TALKWELL_API void AudioPmwfTempCespSmooth(PmwfBandState* band, const float* clean_power, const float* noise,
                                          float* prior_snr, void* work);
TALKWELL_API void AudioPmwfSpec2CepSpectrum(PmwfBandState* band, const float* clean_power, float* cepstrum,
                                            float* scratch);
TALKWELL_API void AudioPmwfSpecTo10Log10Spectrum(const PmwfBandState* band, const float* clean_power, float* level_db);
// Renews cepSmooth and makes two cepstra of it, in which the pitch is not smoothed.
// Returns the number of harmonic bins.
TALKWELL_API int32_t AudioVoiceCeptrumJudge(PmwfBandState* band, const float* cepstrum, float* smoothed, float* boosted,
                                            const float* pitch_probability);
// In place: `length` quefrencies become as many logarithms; room for 2 length + 2.
TALKWELL_API void AudioVoiceCepstrumToLogSpectrum(PmwfBandState* band, float* cepstrum, int32_t length);
// The same, and the lower half of the result goes into `log_spectrum`.
TALKWELL_API void AudioVoiceCepstrumHarmEnhance(PmwfBandState* band, float* log_spectrum, float* cepstrum,
                                                int32_t length);
TALKWELL_API void AudioPmwfTCSOutCal(const PmwfBandState* band, const float* log_spectrum, float* prior_snr,
                                     const void* unused, const float* noise);

// ---- For hosts: nothing in the library calls these ----

// A first gain, for an estimate of the clean power; renews noisePrev.
TALKWELL_API void AudioVoiceNRoutBeforeTCS(PmwfBandState* band, const float* noise, float* post_snr,
                                           const float* prior_snr, float* clean_power);
// The gain rule for one bin; the reducer's own is that of mu = 1.
TALKWELL_API float AudioPmwfGainCalc(float mu, float xi, float gamma, float floor);
TALKWELL_API FloatX4 ZelvoPmwfLogF32q(FloatX4 x);
TALKWELL_API FloatX4 ZelvoPmwfExpF32q(FloatX4 x);
TALKWELL_API FloatX4 ZelvoPmwfInverse32F32q(FloatX4 x);
TALKWELL_API FloatX4 ZelvoPmwfInSqrt32F32q(FloatX4 x);

}  // extern "C"
