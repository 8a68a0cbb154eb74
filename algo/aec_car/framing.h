// The way into and out of the canceller's spectra, and the common block that holds
// it: framing, windows, transforms, overlap-add, and the judges of far-end activity.
//
// A spectrum is the FFT of sample * window, unscaled, (re, im) interleaved.
#pragma once

#include <cstdint>

#include "algo/aec_car/geometry.h"
#include "algo/common/fft/fft.h"
#include "algo/float_frame/three_band.h"
#include "talkwell/export.h"

namespace car_aec {

constexpr int kMicChannels = 10;
constexpr int kReferenceChannel = kMicChannels;
constexpr int kOutputs = 4;
constexpr int kDelayFrames = kWindow8ms / kHop8ms - 1;  // from input to output, of 8 ms

}  // namespace car_aec

// One input on its way to a spectrum.
struct SreCarAecChannel {
    int16_t samples[car_aec::kHop10ms];                       // this frame's
    int16_t history[car_aec::kWindow8ms - car_aec::kHop8ms];  // those before, oldest first
    int16_t fftResult;
    float spectrum[car_aec::kSpectrumFloats];
    int32_t gainDb;  // -20 .. 30
};

// One output on its way back to samples.
struct SreCarAecOutput {
    float frame[car_aec::kFftLength];
    int32_t windowed[car_aec::kFftLength];
    int32_t sum[car_aec::kHop10ms];
};

// The far end is active while the count is above 0.
struct SreCarAecJudge {
    float magnitude;  // smoothed, on the 16-bit scale
    int16_t holdFrames;
};

// Points into itself: it can't be copied or moved.
struct SreCarAecCommon {
    uint16_t rateHz;
    int16_t gainDb;  // of the microphones, -20 .. 30
    int16_t hop;     // the 8 ms drivers change this and the window's length
    int16_t fftLen;
    int16_t windowLen;
    const int16_t* micInputs[car_aec::kMicChannels];  // this frame's
    const int16_t* referenceInputs[car_aec::kReferences];

    const int16_t* analysisWindowQ15;
    const int16_t* synthesisWindowQ15;  // of 10 ms frames, as is the next
    const float* synthesisWindow;
    int16_t binCount;  // with the Nyquist bin
    const int16_t* highPassA[2];
    const int16_t* highPassB[2];

    float outputSpectrum[car_aec::kMicChannels][car_aec::kSpectrumFloats];
    int32_t overlap[car_aec::kMicChannels][car_aec::kWindow8ms];
    SreCarAecChannel channels[car_aec::kMicChannels + 1];  // the last is reference 0
    int16_t farEndActive;
    SreCarAecOutput outputs[car_aec::kOutputs];

    SreCarAecJudge spectralJudge;
    int8_t activityThresholdDb;  // re full scale
    int8_t quickThresholdDb;     // of the quick judge
    float farEndLevelDb;         // of the last judged frame, re full scale
    SreCarAecJudge slowJudge;
    SreCarAecJudge quickJudge;

    uint8_t fft512Tables[6 * 512 + 128];
    uint8_t fft1024Tables[6 * 1024 + 128];
    uint8_t fft256Tables[6 * 256 + 128];
    AudioVqeVoiceFloatFftCfg fft512;
    AudioVqeVoiceFloatFftCfg fft256;
    AudioVqeVoiceFloatFftCfg fft1024;

    float frameValue;                                   // not read
    float linearError[car_aec::kMaxMicrophones][1026];  // before the coherence gain
    int32_t bandCount;
    float highBandRatio[car_aec::kMaxMicrophones];
    // Each splits one input (microphones 0, 1, references 0, 1) and merges one output.
    VqeThreeBandState threeBand[6];

    // The microphones' bands above 8 kHz, waiting for the low band.
    int16_t upperBands[car_aec::kDelayFrames][2][2 * car_aec::kHop8ms];
    int32_t oldestUpperBands;
    // The last three windowed frames of the 10 ms driver's outputs.
    int32_t pastFrames[car_aec::kOutputs][3][car_aec::kWindow10ms];

    uint8_t spare[470372];  // hosts size their memory for the whole
};
static_assert(sizeof(SreCarAecCommon) == 629832);

constexpr int32_t kCarAecUnknownFftLength = -1;

extern "C" {

// ==== Analysis ====

// One hop of up to ten microphones, and of reference 0 if there is one, into their
// channels' spectra. Scratch: 7,264 bytes.
TALKWELL_API int32_t AudioSrecarVoipCommonPreProc(SreCarAecCommon* common, void* scratch, const int16_t* const* mics,
                                                  int32_t channels, int16_t gain_db, const int16_t* const* references);
TALKWELL_API int32_t AudioSrecarCommonPreProcFft(SreCarAecCommon* common, SreCarAecChannel* channel, int32_t unused,
                                                 void* scratch);
// frame = history, samples; the history then takes the frame's end.
TALKWELL_API void AudioSrecarCommonFramed(const int16_t* samples, int16_t* history, int32_t history_length, int32_t hop,
                                          int16_t* frame);
// Q15 by Q15 to Q31 for `count` values, then zeros up to `total`.
TALKWELL_API void AudioSrecarCommonWindowPre(const int16_t* samples, const int16_t* window_q15, int32_t count,
                                             int32_t total, int32_t* out);

// ==== Transforms of 256, 512 or 1024 points; 0 or kCarAecUnknownFftLength ====

TALKWELL_API int32_t CarAudioCommonFftPro(int32_t n, float* spectrum, const float* in, SreCarAecCommon* common,
                                          float* work);
// Of in / 2^shift. `in` has n + 2 values and may be `spectrum`; `work` 2n + 24.
TALKWELL_API int32_t AudioCommonFftProFloat(int32_t n, const float* in, float* spectrum, int32_t shift,
                                            SreCarAecCommon* common, float* work);
TALKWELL_API int32_t AudioCommonFftProInt2float(int32_t n, const int32_t* in, float* spectrum, int32_t shift,
                                                SreCarAecCommon* common, float* work);
// Scaled: returns the samples themselves. `work` has n + 16 values.
TALKWELL_API int32_t CarCommonIfftPro(const float* spectrum, float* out, int32_t n, SreCarAecCommon* common,
                                      float* work);

// ==== Overlap-add: a window's length in, a hop out ====

TALKWELL_API void AudioSrecarCommonOverlapOut(const int32_t* frame, int32_t* out, SreCarAecCommon* common,
                                              int32_t channel);

// ==== The judge: 1 while the far end is active ====

TALKWELL_API int32_t AudioSrecarCommonFrqEchojudge(SreCarAecCommon* common, const float* spectrum);

// ---- For hosts: nothing in the library calls these ----

// Overlap-add that keeps whole frames instead of their sum.
struct SreCarAecOverlapFrames {
    int16_t shift;        // of the sum, to the right
    int16_t hop;          // samples put out
    int16_t frameLen;     // at most four hops
    int32_t* history[3];  // newest first
};

TALKWELL_API void AudioSrecarCommonOverlap3Frame(const int32_t* frame, int32_t* out,
                                                 const SreCarAecOverlapFrames* frames);
// Judges on 160 samples: a slow one, and a quick one with a threshold of its own.
TALKWELL_API int32_t ZelvoSreCarAecIsEcho(SreCarAecCommon* common, const int16_t* samples);
TALKWELL_API int32_t ZelvoSreCarAecIsEchoLessSm(SreCarAecCommon* common, const int16_t* samples);

}  // extern "C"
