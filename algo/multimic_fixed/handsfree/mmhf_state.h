// What the hands-free noise reducer remembers. The stages talk to each other only through
// this record, in which each has its own group; what a later stage writes, an earlier one
// reads a frame late.
//
// Spectra have the exponent 7. A power is 2 (re^2 + im^2) of such a bin: the true power in Q15.
#pragma once

#include <cstdint>

#include "algo/common/mmhf/mmhf.h"
#include "algo/common/mmhf/mmhf_tables.h"
#include "algo/fixed_frame/levels.h"
#include "algo/multimic_fixed/bins.h"
#include "algo/multimic_fixed/handsfree/mmhf.h"
#include "algo/nr_fixed/shared/steered_high_band.h"
#include "algo/nr_fixed/shared/voicing.h"

namespace mmhf_fixed {

using namespace multimic_fixed;

constexpr int kExponent = 7;
constexpr int kPowerBits = 15;
constexpr int kMagnitudeBits = 6;  // of the magnitudes in the shared record

constexpr int kLowBins = kBinAt4kHz;  // where harmonics are looked for
constexpr int kWideBins = 256;
constexpr int kBinRoom = 260;  // of every array of bins: the vector kernels work on pairs

constexpr int kReverbTaps = 5;
constexpr int kReverbBins = kBinAt6kHz;
constexpr int16_t kNoPitch = -1;
using mmhf_tables::kPitchStates;

// Read as bytes: "ICEA", "PCEA".
enum Tag : uint32_t { kInitialised = 0x41454349, kReady = 0x41454350 };

enum Scene : int16_t { kNormal = 0, kQuiet = 1, kLoud = 2 };

// The parameters that the stages want in another form.
struct Tuning {
    int32_t presenceCapQ31;
    int32_t snrKeepQ31;
    int32_t snrFloorQ15;
    int32_t firstPassFloorQ31;
    int32_t leastDiffuseWeightQ31;
    int32_t pitchEmphasisQ15;
    int32_t lowCutGainQ14;
    int16_t gainFloorQ15;
    int16_t mapDepthQ15;
    int16_t levelRefDbQ8;
    int16_t allowedNoiseDbQ8[kBinRoom];  // with the talker at levelRefDbQ8
};

struct Levels {
    int32_t echoFreeQ31;  // 0.005 while the far end talks ... 0.25 while it is silent
    int32_t previousEchoFreeQ31;
    int16_t frameDbfsQ8;  // of the main microphone
    int16_t previousFrameDbfsQ8;
    int16_t micDifferenceDbQ8;  // smoothed, without sign
    int16_t snrVotes;           // -2 ... 2: the latest frames stood out from the noise, or didn't
    int16_t aboveNoise;         // what they have decided
    int16_t active;             // 1: the frame stands out, or has a pitch
    int16_t replacedFrames;     // left in which a replaced microphone is not trusted
};

struct NoiseTracker {
    int64_t power[kBinRoom];
    int32_t localSnrQ15[kBinRoom];         // smoothed over time and 3 bins
    int32_t globalSnrQ15[kBinRoom];        // over time and 17 bins
    int32_t presenceQ31[kBinRoom];         // of speech, smoothed
    int32_t voiced[5];                     // newest first: 1 for a frame with a pitch
    int16_t suppressedFrames[kBinAt2kHz];  // -2 ... 12: voiced frames in which the bin's diffuse power had no weight
    int16_t onsetFrames[kBinAt2kHz];       // 0 ... 30: for how long that count has been at 1 ... 9
};

// What the decision-directed SNR keeps of the frame before.
struct WienerMemory {
    int32_t snrQ15[kBinRoom];  // the power behind the gain over the noise
};

struct HarmonicTracker {
    int32_t switchWeightQ31;         // of a step between voiced and unvoiced
    int32_t scoreQ31[kPitchStates];  // of the best path into each state; the best of all has 1.0
    int32_t unvoicedScoreQ31;
    int32_t flaggedFrames;         // in a row
    int64_t background[kLowBins];  // re^2 + im^2 between the harmonics
};

struct Speech {
    int16_t harmonicsBelow2kHz;  // flagged bins
    int32_t harmonics;           // below 4 kHz
    int32_t framesSinceHarmonics;
    int16_t frameDbQ8;  // mean power of the harmonics, when last measured
    int16_t levelDbQ8;  // that, smoothed
    int16_t frames;     // that went into it, up to 400
};

struct Coherence {
    int64_t mainPower[kBinRoom];  // these three are undoubled products, smoothed over a few frames
    int64_t secondPower[kBinRoom];
    int64_t crossPower[2 * kBinRoom];
    int16_t ofSpeechQ15[kBinRoom];  // squared coherence, as it usually is on harmonics
    int16_t ofNoiseQ15[kBinRoom];   // and between them
    int16_t midMaximumQ15;          // of this frame, 0.5 to 3.6 kHz
    int16_t midMeanQ15;
    int32_t speechFrames;

    int32_t halfDiffuseShareQ31[kBinRoom];
    int32_t lowDiffuseShareQ31;  // mean of 60 to 470 Hz

    int32_t windowStartBin;  // the bins in which speech is most coherent
    int16_t windowMeanQ15;   // of `ofSpeechQ15` there
    int16_t pauseTrackQ15;   // the window's coherence between the words
    int16_t fastTrackQ15;    // and at all times
    int16_t talker;          // 1: a coherent talker is heard
    int32_t talkerShareQ31;  // that, smoothed
};

struct GainLimits {
    int16_t noiseDbQ8[kBinRoom];  // smoothed
    int16_t floorQ15[kBinRoom];   // of the final gain
    int16_t activeDbfsQ8;         // level of the active frames
    int16_t activeFrames;
    int16_t jumpFrames;        // in a row, far above that level and not voiced
    int16_t afterDropFrames;   // 1 ... 100: since the level fell to the noise; -1: it is falling
    int32_t diffuseFrames;     // with far more diffuse power than steady noise
    int32_t holdFrames;        // left after either, 0 ... 50
    int16_t smoothingAllowed;  // 1: in the cepstrum
    int16_t incoherentFrames;
    int16_t coherentFrames;   // in a row
    int64_t incoherentNoise;  // mean bin power
    int64_t noiseCap;         // of a bin's power
};

struct BlockingFilter {
    int32_t weightsQ28[2 * kBinRoom];  // complex: the talker's way from the second to the main microphone
    int32_t varianceQ31[kBinRoom];
    int32_t processNoiseQ31[kBinRoom];
    int64_t residualPower[kBinRoom];  // re^2 + im^2
};

// How well the filter blocks the talker, and what is left then.
struct Blocking {
    int16_t lastDbQ8;        // attenuation of the harmonics, when last measured
    int16_t peakDbQ8;        // follows the better frames
    int16_t meanDbQ8;        // follows all in which it blocks
    int16_t talkerDbQ8;      // level of the harmonics while the talker is heard
    int16_t activeQ15;       // 1.0 while the residual stands for the noise, and in little noise; else 0
    int16_t babbleScore;     // above 0: the noise is other people's voices
    int32_t harmonicPauses;  // frames without the talker that had harmonics all the same
    int32_t pauses;          // of so many
    int32_t babbleFrames;    // for which the residual stands for that noise

    AudioCommonNoiseTypeState classifier;
    uint8_t classifierThreshold;   // the shared record's, a frame late
    int16_t classifierRestFrames;  // for which it is left alone
    int16_t noiseType;             // an AudioCommonNoiseType: its verdict, but slow to become undecided
    int16_t undecidedFrames;
};

// Spectra lie one behind the other, each as long as the band that is filtered.
struct ReverbFilter {
    int32_t weightsQ28[kReverbTaps][2 * kReverbBins];
    int32_t varianceQ31[kReverbBins];
    int32_t history[kReverbTaps * 2 * kReverbBins];    // 5 to 9 frames ago, newest first
    int32_t delayLine[kReverbTaps * 2 * kReverbBins];  // the last 5 frames, oldest first
};

struct CepstralSmoother {
    uint16_t frames;            // in which it ran; it starts anew when this wraps
    int16_t wideBand;           // 1: there are bins above 4 kHz
    int16_t splitBin;           // below it the pitch is emphasised
    int32_t keepQ31[kLowBins];  // for each quefrency
    int32_t lowQ24[kLowBins];   // smoothed cepstrum of 0 to 4 kHz
    int32_t lowPeakQ24[kLowBins];
    int32_t wideQ24[kWideBins];  // smoothed cepstrum of 0 to 8 kHz
};

struct SceneTracker {
    int16_t noiseDbfsQ8;
    int16_t speechDbfsQ8;
    VoicedRing voicing;
    int16_t silentFrames;  // in a row
    int16_t speechFrames;  // that went into speechDbfsQ8
    int16_t quietFrames;
    int16_t normalFrames;
    int16_t loudFrames;
    Scene scene;
    int16_t lowNoise;  // 1: little noise, and the reducer is careful with the low bins
};

struct UpperBand {
    AnrHighBandState bands;
    AnrSplitterState splitter;
    int32_t allowedMagnitude;  // of a kHz: that of the quieter of the low band's last two
};

}  // namespace mmhf_fixed

struct AudioMmhfState {
    uint32_t guard1;
    mmhf_fixed::Tag tag;
    int16_t frameLen;
    int16_t lastBin;  // 128 or 256: half the transform's length
    int16_t frames;   // 1 in the first frame; stops counting at 32760
    mmhf_fixed::Levels levels;
    uint32_t guard2;
    mmhf_fixed::Coherence coherence;
    uint32_t guard3;
    mmhf_fixed::WienerMemory finalPass;
    uint32_t guard4;
    mmhf_fixed::WienerMemory firstPass;
    uint32_t guard5;
    mmhf_fixed::HarmonicTracker harmonics;
    uint32_t guard6;
    mmhf_fixed::Speech speech;
    uint32_t guard7;
    mmhf_fixed::GainLimits limits;
    uint32_t guard8;
    mmhf_fixed::Tuning tuning;
    uint32_t guard9;
    int32_t diffuseWeightQ31[mmhf_fixed::kBinRoom];  // of the diffuse power in the final noise
    uint32_t guard10;
    mmhf_fixed::SceneTracker scene;
    uint32_t guard11;
    mmhf_fixed::NoiseTracker noise;
    uint32_t guard12;
    mmhf_fixed::CepstralSmoother smoother;
    uint32_t guard13;
    AudioMmhfParams params;
    uint8_t reverbLevel;
    uint32_t guard14;
    MmhfLevels floors;  // of the noise
    uint32_t guard15;
    int64_t power[mmhf_fixed::kBinRoom];  // of the main microphone, in this frame
    uint32_t guard16;
    int16_t gainQ15[mmhf_fixed::kBinRoom];
    mmhf_fixed::UpperBand upperBand;
    uint32_t guard17;
    mmhf_fixed::BlockingFilter blockingFilter;
    mmhf_fixed::Blocking blocking;
    mmhf_fixed::ReverbFilter reverb;
    uint32_t guard18;

    int bins() const { return lastBin + 1; }
    int paired_bins() const { return lastBin + 2; }  // for the vector kernels; the last means nothing
};
static_assert(sizeof(AudioMmhfState) <= kAudioMmhfStateBytes);
