// What the post filter remembers, one record for each of its stages. A stage writes its
// own record and reads the others'. Flags are 0 or 1; levels are dB as AecPow2dB gives them.
//
// The spectra, as the names of the fields abbreviate them:
//   X  the far end      D   the microphone            Y  the echo estimate
//   E  the main output  E1  the a-priori output, both of the linear stages
#pragma once

#include <cstdint>

#include "algo/aec_float/bins.h"
#include "algo/float_frame/detectors.h"
#include "algo/float_frame/residual_rules.h"
#include "algo/float_frame/talk_rules.h"

struct AecMcra2State : float_frame::NoiseTracker<aec_float::kMaxBins> {};

namespace aec_float {

// Measurements (features.cpp). Levels are of 250 to 3600 Hz unless they say otherwise.
struct Features {
    PerBin psdD, psdX, psdE1, psdE, psdY;  // smoothed powers
    Spectrum crossXD, crossEY, crossE1D;   // smoothed cross-powers
    PerBin cohEY;                          // 0 .. 1
    PerBin echoPresence;                   // 0 .. 1: the filters changed the bin, and it still resembles the echo

    float nearDb;
    float farDb;
    float farSmoothDb;
    float outDbLow;     // E, 100 to 1200 Hz
    float farToOutDb;   // smoothed
    float echoToOutDb;  // smoothed: what the filters removed over what they left
    float erleDb;       // D over E in this frame

    int16_t noiseBandLo;  // bins
    int16_t noiseBandHi;
    float outScaledDb;  // in the noise band: E less the echo that the Kalman filters expect in it
    float noiseDb;      // in the noise band
    int16_t highSnr;
    int16_t snrState;  // the output is above the noise, with hysteresis
    AecMcra2State noiseMcra;

    float farSilenceThr;  // dB
    float farActiveThr;   // dB
    AecVadState farVadState;
    AecVadState nearVadState;
    int16_t farVad;
    int16_t nearVad;
    int16_t farActive;  // farVad has lasted
    float farSpeechLevel;
    float farNoiseLevel;
    float nearSpeechLevel;
    int32_t nearSpeechCount;  // frames that went into it
    float nearNoiseLevel;
    float e1NoiseFloor;     // 100 to 1200 Hz
    int16_t farSilenceRun;  // frames
    int16_t farOnsetHang;   // frames left since the far end began to talk

    // Coherence of X and D, 0 .. 1: in the best and the worst window, and at 300 to 600 Hz.
    float cohXdMax;
    float cohXdMin;
    float cohXdLowMean;
    uint16_t cohEYHang;  // frames left since the output resembled the echo
    int16_t pitchLag;    // of E, samples; 0: none
};

// Three opinions on who talks (talk.cpp). A "dt" flag says that the far end's echo
// dominates the microphone; the "St" averages are of frames with the near talker.
struct Talk {
    float cohEnv;  // slow upper envelope of cohXdMax
    int32_t cohEnvCount;
    int32_t dtCohCount;  // frames of high coherence in a row
    float cohStep;       // its latest change from frame to frame
    int16_t dtCohFlag;
    Trend dtTrendState;
    int16_t dtLevelFlag;
    int16_t dtRecentFlag;  // one of the three, or they were and nothing has dropped since
    OutputDuration outDurState;

    // Of farToOutDb and echoToOutDb: upper envelopes, and averages over two kinds of frame.
    float levelEnvFar, levelEnvEcho;
    float trackDtFar, trackDtEcho;
    float trackStFar, trackStEcho;
    int32_t trackDtCount, trackStCount;  // frames that went into them
    int16_t trackDtDone, trackStDone;    // this frame has

    float outLevelTrack;  // outDbLow while the echo dominates
    int16_t outLevelCount;
};

enum ReverbTrack : int16_t { kDecayInterrupted = -2, kDecaying = -1, kNoDecay = 0, kEchoSounding = 1 };

// How the microphone's level dies away after the far end's words (reverb.cpp).
struct Reverb {
    int16_t reverbMinLen;  // frames
    ReverbTrack reverbTrack;
    float nearDbSmooth;

    // The current episode, in frames ...
    int16_t cohSteadyFrames, decayFrames, plateauFrames, pitchSteadyFrames, maxDecayFrames;
    // ... and nearDbSmooth and nearDb at both ends of its decay.
    float decayStartSmooth, decayStartNear, decayLastSmooth, decayLastNear;

    int16_t longDecayScore, shortDecayScore;  // over episodes
    Reverberation reverbState;
};

constexpr int kTraceLength = 100;  // frames

enum EchoPath : int16_t { kNeitherPath = -1, kPathUndecided = 0, kPathFluctuates = 1, kPathSteady = 2 };

// Recordings of cohXdMax while the far end talks alone (scene.cpp).
struct Scene {
    int16_t traceFlag;              // this frame is worth recording
    int16_t traceHang;              // frames left after a jump
    float traceRing[kTraceLength];  // written backwards
    int16_t traceIndex;             // of the newest
    int16_t traceCount, prevTraceCount;
    float traceMax, traceMin;
    float traceSpread, prevTraceSpread;
    int16_t sceneStable;      // recordings in a row that fluctuated
    int16_t sceneStableHeld;  // one that did not has been forgiven
    EchoPath scene;           // stands for one frame
};

enum EchoState : int32_t { kNoRecentEcho = 1, kRecentEcho = 2 };

// What follows from all that (verdicts.cpp).
struct Verdicts {
    float echoThr;  // dB
    int32_t echoHoldFrames;
    EchoState echoState;
    int16_t gainHoldLinear;  // frames left of kDryRoomMemory
    int16_t gainHoldNear;    // frames left of kLiveRoomMemory
    float resGainFactor;     // how long the residual echo is believed to last: one of the room memories
    int16_t dtMain;          // the echo dominates; AecErlUpdate may set it too
    int16_t dtStrict;        // the same, on better evidence
    int16_t outAboveNoise;

    // Of the post filter's output.
    float outPowSmooth;
    int16_t lowOutRun;  // frames
    OutputVerdict afterState;
};

struct PreviousFrame {
    float prevCohMax, prevCohMin;
    float prevFarToOutDb, prevEchoToOutDb;
    float prevOutDbLow;
    float prevNearDb;
    int16_t prevPitchLag;
};

constexpr int kErlBands = 4;  // from 1200 to 2400, 3000, 3600 and 6800 Hz

// The echo that the linear stages leave (residual.cpp, erl.cpp).
struct Residual {
    float erlCoefA, erlCoefB, erlCoefC, resCoef;  // the parameters of these names, as factors
    PerBin resPsdSmooth;                          // its decaying tail
    PerBin resEchoSmooth;                         // the estimate before any correction
    PerBin erlMic;                                // echo power at the microphone over far-end power
    PerBin erlOut;                                // echo power in E1 over resEchoSmooth
    int16_t erlCount;                             // frames that went into them
    float erlThr[kErlBands];                      // factors, from 1 up
    float erlThrTrack[kErlBands];                 // level of the echo in E1, dB
    int16_t resHighCount;                         // frames in a row with an implausibly high estimate
};

// From there to a gain for each bin (gains.cpp, cepstrum.cpp).
struct Gains {
    float ddAlpha;   // memory of the decision-directed ratio
    float ddMinSnr;  // its floor
    float gainFloor;
    int16_t cepLen;      // lowest quefrency of a pitch peak
    float cepThrA;       // least height of one that is emphasised
    float cepThreshold;  // least height of one that gives pitchLag
    float cepScale;      // the emphasis
    PerBin pfPrevPower;  // of the previous frame's E after its first gain
    float cepSmoothLow[kMaxBins / 2];
    PerBin cepSmoothFull;
    float meanGain;
};

}  // namespace aec_float
