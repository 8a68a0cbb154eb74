// The microphone management's memory and stages. Flags are 0 or 1.
#pragma once

#include <array>

#include "algo/chain_fixed/mic/mic_management.h"
#include "algo/fixed_frame/common_param.h"

namespace fixed_mc {

constexpr int kMics = kCommonMaxMics;
constexpr int kPositions = kCommonMaxMics;
constexpr int kBands = 4;  // of 1 kHz each
constexpr int kLongestFrame = 320;
constexpr int kPeriodicityFrames = 16;
constexpr int32_t kOneDbQ15 = 32768;
constexpr int32_t kFloorDbQ15 = -70 * kOneDbQ15;  // nothing below this is taken for a sound

constexpr int16_t kUnityQ10 = 1024;

using Bands = std::array<int32_t, kBands>;

constexpr bool is_mic(int index)
{
    return index >= 0 && index < kMics;
}

// Follows whether the second microphone is steadily the louder one.
struct LevelDelta {
    int32_t smoothDbQ15[2];
    int32_t previousDbQ15[2];
    int16_t calls;
    int16_t flag;
    int16_t evidence;  // frames
    int16_t hold;      // frames for which the flag outlasts its cause
};

// Frames that spoke for a microphone. They are forgotten after a run of frames that didn't.
struct Evidence {
    int16_t frames;
    int16_t missed;
};

// What the main-microphone change knows of one of the first two microphones.
struct Contender {
    int32_t noiseDbQ15;
    int32_t speechDbQ15;  // follows within a frame or two
    int32_t voiceDbQ15;   // of the frames that stand out from the noise at both
    Evidence louder;
    Evidence lessNoisy;
};

struct MainMicChange {
    Contender mics[2];
    LevelDelta delta;
    int16_t farEndHold;  // frames; below 1 only the near end is heard
    int16_t event;       // a flag changed in this frame
    int16_t secondGainQ10;
    int16_t forNoise;  // the second microphone is preferred for the first one's noise
    uint8_t forLevel;  // or for its own level
    int16_t secondPreferred;
};

}  // namespace fixed_mc

// Microphones.
struct AudioMcPair {
    int8_t current;
    int8_t candidate;
};

struct AudioMcState {
    uint32_t headGuard[2];
    AudioMcParams params;
    AudioMcOptions options;
    uint32_t frames;
    int16_t frameLen;
    int16_t history[fixed_mc::kMics][2 * fixed_mc::kLongestFrame];  // the previous frame and this one
    uint32_t middleGuard[2];

    // ---- By microphone ----
    fixed_mc::Bands rawDbQ15[fixed_mc::kMics];
    fixed_mc::Bands nearDbQ15[fixed_mc::kMics];   // smoothed while the far end is silent
    fixed_mc::Bands echoDbQ15[fixed_mc::kMics];   // and while it talks
    fixed_mc::Bands noiseDbQ15[fixed_mc::kMics];  // `nearDbQ15` of the stretches without a voice
    int16_t periodicityQ15[fixed_mc::kMics];
    int16_t meanPeriodicityQ15[fixed_mc::kMics];
    int16_t periodicityHistoryQ15[fixed_mc::kMics][fixed_mc::kPeriodicityFrames];

    // ---- By position ----
    int8_t micAt[fixed_mc::kPositions];           // -1: none
    int32_t lowDbQ15[fixed_mc::kPositions];       // below 1 kHz; rises faster than it falls
    int32_t upperMidDbQ15[fixed_mc::kPositions];  // 2 to 3 kHz, likewise
    int16_t suspectFrames[fixed_mc::kPositions];
    int16_t releaseFrames[fixed_mc::kPositions];
    int16_t disabledCount[fixed_mc::kPositions];
    uint8_t blocked[fixed_mc::kPositions];
    uint8_t disabled[fixed_mc::kPositions];

    // ---- The frame as a whole ----
    int16_t topPeriodicityQ15;  // of all microphones
    int16_t smoothPeriodicityQ15;
    uint8_t periodic;
    int32_t farEndDbQ15;
    int16_t farEndFrames;  // 0 ... 15: up while it talks, down after
    uint8_t farEndActive;
    int32_t rumble[2];  // of the first two microphones: mean |bin| up to 125 Hz, Q8
    int32_t rubCount;   // 0 ... 10: something rubs over the second microphone

    // ---- Switches ----
    AudioMcPair noEchoPair;
    uint8_t noEchoSwitchState;  // the two change places
    int16_t noEchoCount;
    AudioMcPair echoPair;
    uint8_t echoSwitchState;   // the candidate replaces the current microphone
    uint8_t echoSwitchPulse;   // from this frame on
    uint8_t echoSwitchActive;  // on the way there, the two are averaged
    int16_t echoCount;

    fixed_mc::MainMicChange change;

    // Set by the pre-processing's own level tests.
    uint8_t handsfreeLevelFlag;
    uint8_t handsetLevelFlag;
    uint8_t handsetDiffFlag;
    uint32_t tailGuard[2];
};
constexpr uint32_t kAudioMcStateBytes = 5840;
static_assert(sizeof(AudioMcState) <= kAudioMcStateBytes);

namespace fixed_mc {

void run_switches(AudioMcState& state, AudioCommonState& common);
void end_switches(AudioMcState& state);

}  // namespace fixed_mc

extern "C" {

// ---- features.cpp ----

TALKWELL_API int32_t AudioMcFeature(AudioMcState* state, AudioCommonState* common, const int16_t* const* frames,
                                    const int16_t* far_end, int32_t ignored, int32_t mic_count, void* scratch);
// Smooths the periodicities and lets the noise levels follow `levels_db_q15`. Returns 1 while there is a voice.
TALKWELL_API int32_t AudioMcFeatureSmooth(AudioMcState* state, const fixed_mc::Bands* levels_db_q15, int32_t mic_count);
// 1 when the second microphone rumbles far more than the first. `work` holds 5 words.
TALKWELL_API int32_t AudioMcMicRubJudge(AudioMcState* state, const AudioCommonState* common, int32_t* work);
// The level of n words of a spectrum with exponent 6; n counts in fours.
TALKWELL_API int32_t AudioMcCalcEnergy(int32_t n, const int32_t* values);

// ---- judgements.cpp ----

TALKWELL_API void AudioMcProcess(AudioMcState* state, int32_t ignored, const AudioCommonState* common);

// ---- switches.cpp; `current` and `candidate` are microphones ----

TALKWELL_API void AudioMcCheckNoEchoMicSwitch(AudioMcState* state, int32_t current, int32_t candidate,
                                              int16_t threshold_db);
TALKWELL_API void AudioMcCheckEchoSwitch(AudioMcState* state, int32_t current, int32_t candidate, int16_t threshold_db);

// ---- main_mic_change.cpp ----

TALKWELL_API void AudioMcMicChange(AudioCommonState* common, AudioMcState* state, const int16_t* first_frame,
                                   const int16_t* second_frame, uint8_t hfnr_enabled, const int16_t* ignored);
// Returns 1 when a flag changes.
TALKWELL_API int16_t AudioMcDetMicChg(AudioMcState* state, int16_t margin_db, int32_t voicing_q15,
                                      const int16_t* first_frame, const int16_t* second_frame, int16_t near_end_only);
TALKWELL_API void AudioMcGetMicDelta(AudioMcState* state, int16_t threshold_db, int32_t voicing_q15,
                                     int32_t first_db_q15, int32_t second_db_q15, int16_t active);

}  // extern "C"
