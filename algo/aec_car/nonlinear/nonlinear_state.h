// What the nonlinear stage remembers. Frames have 16 ms. A level is a band's mean power
// per sample in dB, on the 16-bit scale: full scale is 90 dB. Counts stop at their
// largest value.
#pragma once

#include <cstdint>

#include "algo/aec_car/geometry.h"
#include "algo/float_frame/detectors.h"
#include "algo/float_frame/residual_rules.h"
#include "algo/float_frame/talk_rules.h"

struct CarAecNoiseEstimator : float_frame::NoiseTracker<car_aec::kBins> {};

namespace car_aec {

using namespace float_frame;

struct NonlinearSettings {
    float farActiveDb;   // below it the far end is taken for silent
    float farPresentDb;  // below it there is no echo to learn from
    float strongEchoDb;
    uint8_t overNoiseMarginDb;
    float overestimateLow;   // factors on the residual: up to 1.75 kHz,
    float overestimateHigh;  // above,
    float overestimateHeld;  // and while the output is coherent with the echo
    int16_t noiseFirstBin;   // the band in which output and noise are compared
    int16_t noiseLastBin;
    int16_t minDecayFrames;    // of a reverberant tail
    uint8_t decisionDirected;  // 1: the post filter begins with a decision-directed gain
};

// Averages over 10 frames: of powers, and of one spectrum by the conjugate of another. `second`
// is the linear filters' output.
struct NonlinearSpectra {
    float mic[kBins];
    float reference[kBins];
    float second[kBins];
    float out[kBins];
    float echo[kBins];
    float micByReference[2 * kBins];
    float outByEcho[2 * kBins];
    float micBySecond[2 * kBins];
    float outEchoCoherence[kBins];  // 0 .. 1
    float residualWeight[kBins];    // the share of the echo estimate still in the output
};

// This frame's measurements, 500 Hz to 7.2 kHz unless they say otherwise.
struct FrameMeasures {
    float micDb;
    float farDb;
    float smoothedFarDb;
    float outLowDb;  // 200 Hz to 2.4 kHz
    float erleDb;
    float limitedOutDb;  // these two in the settings' band
    float noiseDb;
    Margins margins;
    CoherenceRange coherence;  // in windows of 1.2 kHz
    float lowCoherence;        // 600 to 1200 Hz
    float outEchoCoherence;    // the best window of 1.6 kHz
    int16_t pitchLag;          // samples + 1; 0 without a pitch
};

struct LastFrame {
    float micDb;
    float outLowDb;
    Margins margins;
    CoherenceRange coherence;
    int16_t pitchLag;
};

struct LevelTracks {
    float farDb;  // while it is active
    float farFloorDb;
    float micFloorDb;
    float secondLowFloorDb;
    float secondLowAverageDb;  // not read
    float nearSpeechDb;
    int32_t nearSpeechFrames;
};

struct Activity {
    AecVadState farDetector;
    AecVadState micDetector;
    bool farDetected;
    bool micDetected;
    bool farActive;         // detected for 11 frames
    bool outFarAboveNoise;  // by 24 dB: a strong near end
    bool outAboveNoise;     // by 5 dB, until it is below
    bool outAudible;        // by the settings' margin
    int16_t farQuietFrames;
    int16_t onsetHoldFrames;     // after the far end has begun
    int16_t coherentHoldFrames;  // after the output was coherent with the echo estimate
};

// The margins of frames with echo alone, or of those with the near talker.
struct MarginEvent {
    bool now;  // this frame has gone into them
    UsualMargins usual;
};

// Three opinions on whether the echo is alone or both ends talk.
struct DoubleTalk {
    float coherenceEnvelope;
    int32_t coherenceEnvelopeFrames;
    int32_t coherentFrames;  // in a row
    float coherenceGap;      // the last change that such a frame showed

    bool shortTerm;     // echo alone, by the coherence
    Trend trend;        // by the post filter's last frame and the margins' course
    bool longTerm;      // echo alone, by the usual margins
    bool any;           // one of the three says echo alone
    bool combined;      // the same, held while nothing speaks against it
    bool learnPath;     // sure enough to learn the echo path
    bool learnLowPath;  // and below 800 Hz too

    MarginEvent echoEvent;
    MarginEvent nearEvent;
    Margins marginEnvelope;
    int32_t marginEnvelopeFrames;  // not read
    float outLowEnvelopeDb;        // what the echo alone leaves
    int32_t outLowEnvelopeFrames;
    OutputDuration nearEnd;

    OutputVerdict lastOutput;  // what the post filter's last output looked like
    int32_t suppressedFrames;
    float outPowerAverage;
};

enum DecayPhase : int16_t { kDecayIdle = 0, kEchoSounds = 1, kEchoDecays = -1, kDecayOver = -2 };

// The microphone's fall after the far end has stopped.
struct Decay {
    int16_t steadyFrames;
    int16_t runFrames;
    int16_t flatFrames;
    int16_t pitchFrames;
    int16_t longestRunFrames;
    float firstSmoothedDb;
    float firstMicDb;
    float lastSmoothedDb;
    float lastMicDb;
};

struct Reverb {
    DecayPhase phase;
    float smoothedMicDb;
    Decay decay;
    int16_t longRuns;
    int16_t shortRuns;
    Reverberation degree;
};

enum SceneKind : int16_t { kSceneUnknown = 0, kSceneRestless = 1, kSceneSteady = 2 };
constexpr int kSceneRingFrames = 100;

// How evenly the echo's coherence runs: a steady path allows a short residual hold.
struct Scene {
    bool tracing;  // the coherence is near its envelope
    int16_t jumpFrames;
    float ring[kSceneRingFrames];  // from `newest` upwards, older and older
    int16_t newest;
    int32_t frames;  // in this stretch
    int32_t lastFrames;
    float runningMax;
    float runningMin;
    float largestRange;
    float lastLargestRange;
    int16_t restlessStretches;
    bool doubted;  // one stretch since was neither restless nor steady
    SceneKind kind;
};

struct Holds {
    int32_t strongEchoFrames;
    bool strongEcho;
    int16_t dryFrames;          // of a short residual hold
    int16_t reverberantFrames;  // of a long one
    float residualMemory;       // of its peak hold: one of the room memories
};

constexpr int kUpperBands = 4;

struct EchoPath {
    float gain[kBins];           // power, from the reference to the microphone
    float residualRatio[kBins];  // what is left over what was estimated to be left
    int32_t updates;
    float bandFactor[kUpperBands];
    float bandLevelDb[kUpperBands];
    int16_t excessFrames;  // in which the residual exceeded the path's mismatch
    float smoothedResidual[kBins];
    float heldResidual[kBins];
};

struct PostFilter {
    float lastSpeechPower[kBins];
    float lowCepstrum[kBins / 2];
    float fullCepstrum[kBins];
    float meanGain;
};

}  // namespace car_aec

struct CarAecNonlinearState {
    car_aec::NonlinearSettings settings;
    bool joining;  // this is the stage's first frame
    car_aec::NonlinearSpectra spectra;
    car_aec::FrameMeasures now;
    car_aec::LastFrame last;
    car_aec::LevelTracks tracks;
    car_aec::Activity activity;
    CarAecNoiseEstimator noise;
    car_aec::DoubleTalk talk;
    car_aec::Reverb reverb;
    car_aec::Scene scene;
    car_aec::Holds holds;
    car_aec::EchoPath path;
    car_aec::PostFilter post;
    float gainLimit[car_aec::kBins];  // from the linear stage: 1 with its Kalman filters, else 0
};
