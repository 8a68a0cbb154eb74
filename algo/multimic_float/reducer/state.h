// What the multi-microphone noise reducer remembers. The stages talk to each other
// only through the record of their band, in which each has its own group; what a
// later stage writes, an earlier one reads a frame late.
//
// Powers are those of unscaled bins. Levels in "dBFS" have 107.96 dB taken off, the
// bin power of a full-scale signal.
#pragma once

#include <cstdint>

#include "algo/common/mmhf/mmhf_tables.h"
#include "algo/multimic_float/reducer/multimic_nr.h"

namespace mmhf_float {

constexpr int kBins = 257;     // 0 to 8 kHz in steps of 31.25 Hz, at both FFT lengths
constexpr int kLowBins = 128;  // below 4 kHz, where harmonics are looked for
constexpr int kBinAt500Hz = 16;
constexpr int kBinAt1kHz = 32;
constexpr int kBinAt2kHz = 64;
constexpr int kHighBins = 513;  // of an upper band
constexpr int kSubBands = 9;    // of an upper band
constexpr int kReferenceSamples = 160;
constexpr int kProtectedBins = kBinAt2kHz;
constexpr int kVoicingFrames = 16;
constexpr int kFeatures = 22;
constexpr int kFeatureHistory = 15;
constexpr int kNoPitch = -1;
constexpr int kRumbleBins = 5;  // up to 125 Hz, where noise counts with this weight:
constexpr float kRumbleWeight = 10.0f;
using mmhf_tables::kPitchStates;

// Steps of Levels::echoFreeWeight. What learns from two microphones waits for one of the middle two.
constexpr float kLeastEchoFreeWeight = 0.01f;
constexpr float kLittleEcho = 0.2f;
constexpr float kEchoFree = 0.4f;
constexpr float kFullEchoFreeWeight = 0.5f;

constexpr int kClearlyVoicedBins = 5;   // on harmonics, at least
constexpr float kTalkerPresent = 0.5f;  // Coherence::talkerShare; below it he pauses
constexpr float kLoudNoiseDbfs = -40.0f;

// Read as bytes: "CPM&", "GPM&", "QPM&".
enum Tag : uint32_t { kInitialising = 0x264D5043, kInitialised = 0x264D5047, kReady = 0x264D5051 };

enum Scene : int16_t { kNormal = 0, kQuiet = 1, kLoud = 2 };
enum NoiseType : int16_t { kStationary = 1, kUndecided = 2, kChanging = 3 };
enum WienerPass : int32_t { kFirstPass = 0, kFinalPass = 1 };

// The parameters as the stages want them.
struct Tuning {
    bool blockingFilter;
    bool gainMap;
    bool neuralNr;
    float levelRefDb;
    float allowedNoiseDb[kBins + 1];  // with the talker at levelRefDb
    float gainMapDepth;               // a gain
    float maskThreshold;
    float snrFloor;
    float snrMemory;  // 0.5 .. 1
    float gainFloor;
    float firstPassFloor;
    int32_t musicHoldFrames;
    float musicNoiseLevel;
    float musicProbability;
};

struct Levels {
    float frameDbfs;  // of the main microphone
    float previousFrameDbfs;
    float micDifferenceDb;  // smoothed, without sign
    float echoFreeWeight;   // 0.01 while the far end talks .. 0.5 while it is silent
    float previousEchoFreeWeight;
    int16_t active;  // 1: the frame has speech or music
    float reference[kReferenceSamples];
};

// The harmonic flags have one byte for each bin. Those from 4 kHz up all say whether
// the frame is voiced.
struct Harmonics {
    uint8_t flags[kBins];        // with the neural reducer: either of the next two
    uint8_t wienerFlags[kBins];  // found behind the first pass
    uint8_t maskedFlags[kBins];  // found behind the neural mask
    int32_t countBelow2kHz;      // of `flags`
    int32_t count;               // below 4 kHz
    int32_t framesSince;         // the last frame with any
    int16_t pitchLag;            // samples at 8 kHz, 19 .. 119
};

struct NoiseTracker {
    float power[kBins];
    float localSnr[kBins];                     // smoothed over time and 3 bins
    float globalSnr[kBins];                    // over time and 17 bins
    float presence[kBins];                     // of speech, smoothed; for diagnosis
    float maskedPower[kBins];                  // of what the neural mask calls noise
    int16_t suppressedFrames[kProtectedBins];  // -2 .. 12: voiced frames in which the bin counted as noise
    int16_t onsetFrames[kProtectedBins];       // 0 .. 30: for how long that count has been at 1 .. 9
};

// What the decision-directed SNR keeps of the frame before.
struct WienerMemory {
    float speech[kBins];
    float noise[kBins];
};

struct Coherence {
    float mainPower[kBins - 1];  // these three are smoothed over a few frames
    float secondPower[kBins - 1];
    float crossPower[2 * (kBins - 1)];
    float ofSpeech[kBins];  // squared coherence, as it usually is on harmonics
    float ofNoise[kBins];   // and between them
    float midMaximum;       // of this frame, 0.5 to 3.6 kHz
    float midMean;
    int32_t speechFrames;  // up to 32766

    float diffusePower[kBins];      // of this frame: the noise that two microphones reveal
    float halfDiffuseShare[kBins];  // 0 .. 0.5; for diagnosis, like the next
    float lowDiffuseShare;          // mean of 60 to 470 Hz

    int32_t windowStart;  // the bins in which speech is most coherent
    float windowMean;     // of `ofSpeech` there
    float pauseTrack;     // the window's coherence between the words
    float fastTrack;      // and at all times
    int16_t talker;       // 1: a coherent talker is heard
    float talkerShare;    // that, smoothed
};

struct SpeechLevel {
    float harmonicDb;     // mean power of the harmonics
    int32_t frames;       // that went into it, up to 400
    float weight[kBins];  // 0.1 .. 1: less on harmonics that are weaker than that
};

struct GainLimits {
    float noiseDb[kBins];       // smoothed
    float floor[kBins];         // of the final gain
    float diffuseTrust[kBins];  // 0 .. 1: how far the diffuse power may raise the noise
    float activeDbfs;           // level of the active frames
    int16_t activeFrames;
    int16_t jumpFrames;        // in a row, far above that level and not voiced
    int32_t diffuseFrames;     // in a row, with far more diffuse power than steady noise
    int32_t holdFrames;        // left after either
    int16_t afterDropFrames;   // 1 .. 100: frames since the level fell below the noise; -1: it is falling
    int16_t smoothingAllowed;  // 1: the cepstrum may be smoothed
    int16_t incoherentFrames;
    int16_t coherentFrames;
    float incoherentNoise;  // mean bin power
    float noiseCap;         // bin power; the largest float while there is none
};

struct BlockingFilter {
    float weights[2 * (kBins - 1)];  // complex: the talker's way from the second to the main microphone
    float variance[kBins - 1];
    float processNoise[kBins - 1];
    float residualPower[kBins - 1];
    float residual[2 * kBins];  // the main microphone without the talker; 0 in the last bin
    float lastBlockingDb;       // attenuation of the harmonics, when last measured
    float frameBlockingDb;      // 0 when not measured
    float peakBlockingDb;       // follows the better frames
    float meanBlockingDb;
    float active;             // 0, 1
    int32_t harmonicPauses;   // frames without the talker that had harmonics all the same
    int32_t pauses;           // of so many
    int16_t babbleScore;      // above 0: the noise is other people's voices
    int32_t babbleCountdown;  // frames for which the residual stands for that noise
    int16_t featureHold;      // frames for which the noise type is left alone
};

struct SceneTracker {
    float noiseDbfs;
    float speechDbfs;
    int16_t voicing[kVoicingFrames];  // ring: 1 for a frame with a pitch
    int16_t oldest;                   // its place
    int16_t silentFrames;             // in a row
    int16_t speechFrames;             // that went into speechDbfs
    int16_t quietFrames;
    int16_t normalFrames;
    int16_t loudFrames;
    Scene scene;
    int16_t lowNoise;  // 1: little noise, and the reducer is careful with the low bins
};

struct NoiseFloors {
    float lowerDbfs;     // follows the noise estimate, or the frame where that is less
    float upperDbfs;     // follows the frames between the words
    float boundedDbfs;   // faster than these, and 6 dB up: the estimate, bounded by the frame
    float estimateDbfs;  // and unbounded. Far apart, the estimate has lost the noise
};

struct CepstralSmoother {
    uint16_t frames;         // in which it ran; it starts anew when this wraps
    int16_t splitBin;        // below it the pitch is emphasised
    float memory[kLowBins];  // 0 .. 1 for each quefrency
    float low[kLowBins];     // smoothed cepstrum of 0 to 4 kHz
    float lowPeak[kLowBins];
    float wide[2 * kLowBins];  // smoothed cepstrum of 0 to 8 kHz
};

}  // namespace mmhf_float

struct MmhfSimpleVad {
    int16_t counter;   // frames above the noise count up, the others down
    int16_t decision;  // 1: the frame has more than the noise
    int16_t firstBin;
    int16_t lastBin;
    int16_t powerRatio;  // over the noise, that counts as more
    int16_t upperLimit;  // of the counter
    int16_t lowerLimit;  // without its sign
};

struct MmhfHarmTracker {
    int16_t firstLag;  // samples at 8 kHz; a state's period is one less than its lag
    int16_t lastLag;
    int16_t flagBins;
    int16_t cepstrumBins;
    float switchWeight;                     // of a step between voiced and unvoiced
    int32_t flaggedFrames;                  // in a row
    float score[mmhf_float::kPitchStates];  // of the best path into each state; the best of all has 1
    float unvoicedScore;
    float background[mmhf_float::kLowBins];  // power between the harmonics
};

// The long-term spectral variability of the noise.
struct MmhfNoiseFeatures {
    float magnitude[mmhf_float::kFeatures];
    float history[mmhf_float::kFeatureHistory][mmhf_float::kFeatures];
    int16_t newest;  // place in the history
    float entropy[mmhf_float::kFeatures];
    float entropySum;
    float variability;
    int16_t phase;  // 1, 2: the work is spread over two frames
    int16_t ready;
    int16_t frames;  // since the counts were halved
    int16_t changingFrames;
    int16_t steadyFrames;
    mmhf_float::NoiseType type;
};

struct MmhfHighBandState {
    float magnitude[mmhf_float::kSubBands];  // of this frame
    float smoothed[mmhf_float::kSubBands];
    float noise[mmhf_float::kSubBands];  // a magnitude too
    float previousSnr[mmhf_float::kSubBands];
    float priorSnr[mmhf_float::kSubBands];
    float referenceDb[mmhf_float::kSubBands];  // the level of frames without speech
    int32_t vadFrames;                         // up to the end of the start-up
};

// One band of 8 kHz. The upper ones use `high` alone.
struct alignas(8) MmhfFloatBandState {
    uint32_t guard1;
    int32_t frame;  // 1 in the first frame; goes on at 1000 when it is full
    uint16_t rate;
    uint16_t windowLength;  // the caller's; only recorded
    int16_t fftLength;
    uint32_t guard2;
    int32_t micCount;
    uint32_t guard3;

    MmhfFloatParams params;  // as accepted
    mmhf_float::Tuning tuning;
    mmhf_float::Levels levels;
    MmhfSimpleVad vad;
    mmhf_float::SpeechLevel speech;
    mmhf_float::Coherence coherence;
    mmhf_float::GainLimits limits;
    mmhf_float::BlockingFilter blocking;
    MmhfNoiseFeatures features;
    mmhf_float::SceneTracker scene;
    mmhf_float::CepstralSmoother smoother;
    MmhfHarmTracker wienerTracker;
    MmhfHarmTracker maskedTracker;

    mmhf_float::Tag tag;
    uint32_t guard4, guard5, guard6;

    mmhf_float::NoiseTracker noise;
    mmhf_float::Harmonics harmonics;
    mmhf_float::WienerPass pass;
    mmhf_float::WienerMemory firstPass;
    mmhf_float::WienerMemory finalPass;
    mmhf_float::NoiseFloors floors;
    MmhfHighBandState high;

    int32_t index;              // 0 .. 2
    const float* mainSpectrum;  // of this frame
    const float* secondSpectrum;
    float gain[mmhf_float::kBins];
    uint32_t guard7, guard8, guard9;
};

struct MmhfFloatState {
    MmhfFloatBandState* bands[kMaxBands];  // null where the rate has none
    int32_t rate;
    MmhfFloatBandState instances[kMaxBands];
};
static_assert(sizeof(MmhfFloatState) <= kMmhfFloatStateBytes);
