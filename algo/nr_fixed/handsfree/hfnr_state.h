// The hands-free beam's state and stages, for its own files.
//
// A value with an exponent e stands for mantissa * 2^-e.
#pragma once

#include <array>
#include <cstdint>

#include "algo/nr_fixed/handsfree/hfnr.h"

namespace hfnr {

enum Microphone { kMic1, kMic2, kMic3, kMics };
constexpr int kPairs = 2;  // microphones 1 and 2, each with microphone 3

// At 16 kHz; at 8 kHz half of each is used.
constexpr int kMaxFrame = 160;
constexpr int kMaxFft = 512;
constexpr int kMaxBins = kMaxFft / 2 + 1;
constexpr int kMaxShortFft = 256;  // of the direction finder
constexpr int kMaxShortBins = kMaxShortFft / 2 + 1;
constexpr int kShortBlocks = 3;

constexpr int kDegreeQ5 = 32;
constexpr int16_t kNoAngle = -100 * kDegreeQ5;

struct Complex32 {
    int32_t re, im;
};

template <int kFft>
struct SpectrumOf {
    int32_t words[kFft + 2];  // re, im
    int32_t exponent;

    Complex32 operator[](int bin) const { return {words[2 * bin], words[2 * bin + 1]}; }
};
using Spectrum = SpectrumOf<kMaxFft>;
using ShortSpectrum = SpectrumOf<kMaxShortFft>;

// kParts: 1 for powers, 2 for complex values.
template <int kParts>
struct ScaledBins {
    int32_t mantissas[kParts * kMaxShortBins];
    int8_t exponents[kMaxShortBins];
};

// One bin's Hermitian matrix of E[Xi conj(Xj)].
struct Covariance {
    int32_t r11, r22, r33;
    Complex32 r21, r31, r32;
    int32_t exponent;
};

struct HighPass {
    int32_t x2Q30, x1Q30;  // the input two samples and one sample ago
    int32_t y2Q30, y1Q30;  // and the output
};

struct LevelTracker {
    int32_t energy;
    int32_t framesBelowSpeech;
    int32_t framesAboveNoise;
    int32_t speechDbQ15;
    int32_t noiseDbQ15;
};

struct DirectionWork {
    ShortSpectrum blocks[kMics][kShortBlocks];
    ScaledBins<1> powers[kMics];
    ScaledBins<2> crosses[kPairs];
    int16_t cosinesQ15[kPairs][kMaxBins];
    int32_t buffers[2][kMaxShortFft + 2];
};

// One frame's spectra, in the caller's scratch.
struct Frame {
    Spectrum spectra[kMics];
    int32_t windowed[kMaxFft + 2];
    int32_t reference[kMaxBins];  // magnitudes
    int32_t beam[kMaxBins];
    int32_t limitsQ15[kMaxBins];
    int16_t beamGainsQ15[kMaxBins];
};
static_assert(sizeof(Frame) <= kAudioHfnrScratchBytes);

}  // namespace hfnr

struct alignas(8) AudioHfnrState {
    uint32_t headGuards[2];
    uint32_t frameCount;
    int16_t windowLength;  // 30 ms
    int16_t frameLength;
    int16_t histories[hfnr::kMics][2 * hfnr::kMaxFrame];
    uint32_t historyGuard;

    AudioHfnrParams params;
    uint16_t band;
    hfnr::HighPass highPasses[hfnr::kMics];
    int32_t frameEnergy;  // of microphone 1
    int16_t updateCount;  // of the noise covariance
    int16_t steeringDegreesQ5;
    int16_t fftLength;
    int16_t bins;
    int16_t shortFftLength;
    hfnr::Covariance noise[hfnr::kMaxBins];
    hfnr::Complex32 steeringQ31[hfnr::kMaxBins][hfnr::kPairs];  // microphone 3 has 1
    bool noiseFrame;

    uint32_t guardBeforeGains;
    int16_t furtherGainsQ15[hfnr::kMaxBins];  // beyond the beam's, smoothed
    int16_t meanGainQ15;
    int16_t depthQ15;   // goes to floorDepthQ8 in noise, to 0 in speech
    int16_t keepQ15;    // of the further gains
    int16_t meanShift;  // log2 of the bins in a mean
    uint32_t guardAfterGains;

    hfnr::LevelTracker levels;
    hfnr::DirectionWork direction;
    bool noiseBins[hfnr::kMaxBins];  // of a noise frame, those that come from elsewhere too
    uint32_t workGuard;

    int16_t windows[hfnr::kMics][hfnr::kMaxFft];  // 30 ms, then zeros
    hfnr::Spectrum beam;
    uint32_t tailGuard;
};
static_assert(sizeof(AudioHfnrState) <= kAudioHfnrStateBytes);

extern "C" {

// ---- hfnr.cpp ----

TALKWELL_API void zelvo_HFNR_InitMemDetect(AudioHfnrState* state);

// ---- analysis.cpp ----

// The high-pass, Q20: A feedback with its sign, B numerator. It halves the signal.
extern TALKWELL_API const std::array<int32_t, 3> zelvo_hfnr_hpFilterCoefA_16k, zelvo_hfnr_hpFilterCoefB_16k,
    zelvo_hfnr_hpFilterCoefA_8k, zelvo_hfnr_hpFilterCoefB_8k;

// Fills the state's windows and frame energy.
void Zelvo_Hfnr_PreProcess(AudioHfnrState* state, const int16_t* const* frames);
// Of samples in Q16, which it overwrites. Returns the exponent.
int32_t Zelvo_hfnr_FFT(int32_t length, int32_t* samples_q16, int32_t* spectrum);
// Overwrites the spectrum. Returns the exponent.
int32_t Zelvo_hfnr_IFFT(int32_t length, int32_t* spectrum, int32_t* samples);
void Zelvo_Hfnr_CalcSpec(const hfnr::Spectrum* spectrum, int32_t bins, int32_t fraction_bits, int32_t* magnitudes);
void zelvo_ssl_snrJudge(hfnr::LevelTracker* levels, int32_t frame_energy);

// ---- direction.cpp: a cosine is positive when the sound reaches microphone 3 first ----

// The direction finder's windows: sin^2(pi (n + 1) / (N + 1)), Q15.
extern TALKWELL_API const std::array<int16_t, 256> zelvo_hfnr_mvdrWinCoef_16k;
extern TALKWELL_API const std::array<int16_t, 128> zelvo_hfnr_mvdrWinCoef_8k;
// Each bin's metres to the radian at 344 m/s, Q14.
extern TALKWELL_API const std::array<int16_t, 257> zelvo_hfnr_phasic_diff_reciprocal;

// The first of the largest values.
TALKWELL_API int32_t zelvo_Hfnr_VecMaxItemInt32(const int32_t* values, int32_t count, int32_t* index);
// cross / sqrt(a b) in Q16, of values mantissa * 2^-exponent. `work` holds two words for each bin.
TALKWELL_API void zelvo_Hfnr_Gcc_Cxy(const int32_t* auto_a, const int32_t* auto_b, const int32_t* cross,
                                     const int8_t* exponents_a, const int8_t* exponents_b,
                                     const int8_t* cross_exponents, int32_t* out_q16, int32_t bins, int32_t* work);
int16_t Zelvo_Hfnr_Gcc_Angle(AudioHfnrState* state, int pair, int32_t spacing_metres_q15);
void zelvo_Hfnr_PhaseUnwrapScale(const int32_t* cross, int32_t short_bins, int32_t spacing_metres_q15,
                                 int16_t* cosines_q15);

// ---- beam.cpp ----

// Each bin's radians to the metre, Q7.
extern TALKWELL_API const std::array<int16_t, 257> zelvo_hfnr_phasic_diff;

// Finds the directions, learns the noise and fills the state's beam.
void Zelvo_Hfnr_Mvdr(AudioHfnrState* state, const hfnr::Spectrum* spectra);

// ---- gains.cpp ----

TALKWELL_API void Zelvo_HFNR_vecCopyINT16ToINT32(const int16_t* from, int32_t count, int32_t* to);

}  // extern "C"

namespace hfnr {

// Sets noiseFrame and noiseBins.
void find_directions(AudioHfnrState& state);

// From the beam to the gains of the caller's record. Returns their mean before the caller's limit.
int16_t find_gains(AudioHfnrState& state, Frame& frame, int16_t* gains_q15);

}  // namespace hfnr

// ---- For hosts: nothing in the library calls these ----

extern "C" {

// The power of each bin as mantissa * 2^-exponent, of a spectrum * 2^-spectrum_exponent.
TALKWELL_API void zelvo_Hfnr_Complex_Conj_MultSelf(const int32_t* spectrum, int32_t bins, int32_t spectrum_exponent,
                                                   int32_t* mantissas, int8_t* exponents);

}  // extern "C"
