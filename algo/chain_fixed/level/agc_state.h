// The AGC's state and stages, for its own files.
#pragma once

#include <array>
#include <cstdint>

#include "algo/chain_fixed/level/agc.h"
#include "algo/chain_fixed/level/leveller.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/level_words.h"

namespace fixed_agc {

constexpr int32_t kOneDbQ10 = 1024;
constexpr int32_t kQuarterDbQ10 = 256;
constexpr int32_t kSilenceDbQ10 = -100 * kOneDbQ10;
constexpr int32_t kUnityGainQ10 = 1024;

constexpr int kLevelHistoryFrames = 20;
constexpr int kSlopes = 28;
constexpr int16_t kNoTone = -1;
constexpr int16_t kNoRestore = -1;

// Behind the two-microphone reducer, the first sure speech after SetParams sets two averages straight.
enum FirstSpeech : int8_t { kAwaited, kHeard, kUsed };

// A limit that falls as the noise rises.
struct NoiseLine {
    int32_t noiseDbQ10;
    int32_t slopeDbQ10;  // for each dB of noise; 0 without two knees in order
};

// Lone clicks in a silent line are lowered to the level around them.
struct Clicks {
    int32_t peak;  // amplitudes of this frame, the next and the last
    int32_t nextPeak;
    int32_t lastPeak;
    int32_t quietFrames;
    int32_t factorQ15;
    bool active;
};

}  // namespace fixed_agc

struct AudioAgcState {
    uint32_t headGuard;
    int32_t startGainDbQ10;
    AudioAgcTuning tuning;
    int32_t boostAimDbQ10;

    bool downlink;
    int16_t fftLen;
    int16_t frameLen;
    int16_t windowLen;
    int16_t lookAheadLen;
    const int16_t* windowQ15;
    const int16_t* reciprocalWindowQ7;

    // ---- This frame ----
    int16_t exponent;
    uint16_t mode;
    int32_t meanDbQ10;
    int32_t levelDbQ10;   // the peak before the gain, its rise limited
    int32_t outputDbQ10;  // what the recent peaks come to with the main gain
    int32_t speechToFloorDbQ11;
    int16_t toneBin;
    int16_t lastToneBin;
    bool voice;
    int8_t voicedRun;  // frames in a row that sounded like speech, up to 3
    fixed_agc::Clicks clicks;

    // ---- Its past ----
    int16_t slopes[fixed_agc::kSlopes];
    int32_t slopeEnergy;
    int32_t correlationQ15;  // of the spectral slopes of one frame and the next
    int32_t longTermCorrelationQ15;
    int32_t slowLevelDbQ10;
    int32_t twoMicGainSumQ15;
    int32_t twoMicLevelRatioQ15;
    int32_t levelHistoryDbQ10[fixed_agc::kLevelHistoryFrames];  // oldest first
    uint32_t historyGuard;

    // ---- Limits ----
    int32_t pauseOutputDbQ10;         // level and main gain between words
    int32_t boostedPauseOutputDbQ10;  // with the boost too
    fixed_agc::NoiseLine maxGainLine;
    fixed_agc::NoiseLine maxBoostLine;
    int32_t maxGainDbQ10;
    int32_t maxBoostDbQ10;

    // ---- Gain law ----
    int32_t talkerDbQ10;  // long-term output level of speech
    int16_t talkerFastFrames;
    fixed_agc::FirstSpeech firstSpeech;
    uint8_t speechHangFrames;
    int16_t lowLevelFrames;
    int16_t toneFrames;
    int16_t toneHoldFrames;
    int16_t restoreFrames;  // until a low start gain is given up
    int32_t mainGainDbQ10;
    int32_t toneCutDbQ10;
    int32_t boostDbQ10;
    int32_t lastGainQ10;  // linear, at the end of the last ramp
    bool mute;            // nothing sets it

    AudioAgcVolState leveller;
    uint32_t overlapGuard;
    int32_t overlap[2 * kCommonMaxFrame];  // of the blocks that the level is measured on
    uint32_t tailGuards[3];
};
static_assert(sizeof(AudioAgcState) <= kAudioAgcStateBytes[kRateIndex8k]);

namespace fixed_agc {

// Where a call starts, and what a low start gain returns to.
inline int32_t start_gain_db_q10(const AudioAgcTuning& tuning)
{
    constexpr int32_t kHighestStartDbQ10 = 20 * kOneDbQ10;
    return std::min(tuning.maxGainQuarterDb * kQuarterDbQ10, kHighestStartDbQ10);
}

// Where the boost takes a quiet talker.
int32_t boost_aim_db_q10(const AudioAgcParams& params);

inline int32_t target_db_q10(const AudioAgcState& s)
{
    return s.tuning.targetQuarterDb * kQuarterDbQ10;
}

// The stages that follow the voice decision.
void follow_noise(AudioAgcState& s, const AudioCommonState& common);
void find_click(Clicks& clicks);

}  // namespace fixed_agc

extern "C" {

// Bins at which a loud tone makes the loudspeaker distort.
extern TALKWELL_API const std::array<int16_t, 5> g_ZelvoAgcDistortionFreq;

// One frame, in this order. `block` and `work` hold one FFT length and two words each.
void Zelvo_AGC_GetHFNRGain(const int16_t* gains_q15, int32_t fft_length, int32_t* spectrum);
void ZelvoAgcPreProc(AudioAgcState* state, int32_t* spectrum, int32_t* block, int32_t* work);
void AudioAgcVoiceParaCalc(AudioAgcState* state, const AudioCommonState* common, const int32_t* spectrum,
                           int32_t* work);
void Zelvo_AGC_GetXcorrCoe(AudioAgcState* state, const int32_t* magnitudes);
void Zelvo_AGC_GainCalc(AudioAgcState* state, AudioCommonState* common);
void ZelvoAgcPostProc(const AudioAgcState* state, int32_t* block);
void ZelvoAgcAddWin32(int32_t* block, const int16_t* window_q15, int32_t count);
// gain_bits, if given, gets the bits by which the gain lifts the frame.
void Zelvo_AGC_TimeGainControl(AudioAgcState* state, int32_t* block, int16_t* gain_bits, int32_t extra_db_q10);

// ---- For hosts: nothing in the library calls these ----

// A grouping of the bins into zones: where each zone ends, the bins in each of its groups, and its groups.
extern TALKWELL_API const std::array<int16_t, 5> g_ZelvoAgcSubBandFreqPoint, g_ZelvoAgcSubBandStep,
    g_ZelvoAgcSubBandNumInZone;

}  // extern "C"
