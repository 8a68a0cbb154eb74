// The canceller's state and frame, for its own files. arithmetic.h has the number formats.
//
// The record below is the head of the caller's block. The arrays that grow with the
// rate lie behind it (memory.cpp), and the stages reach them through pointers.
#pragma once

#include <cstdint>

#include "algo/aec_fixed/arithmetic.h"
#include "algo/aec_fixed/echo_canceller.h"
#include "algo/aec_fixed/linear/linear.h"
#include "algo/aec_fixed/measures.h"
#include "algo/aec_fixed/post_filter/post_filter.h"
#include "algo/aec_fixed/residual/residual.h"
#include "algo/aec_fixed/scene/scene.h"
#include "algo/fixed_frame/common_state.h"

constexpr uint32_t kAecTagInitialised = 0x41454349;  // "AECI"
constexpr uint32_t kAecTagConfigured = 0x41454350;   // "AECP"

// The parameters that the stages compare with, as levels and coherences. AudioAecTuning says what each does.
struct AecThresholds {
    int16_t tonePulseDbQ8;       // dtdMicLevel
    int16_t toneFarEndDbQ8;      // dtdFarLevel
    int16_t quietSmoothedDbQ8;   // postA
    int16_t quietFrameDbQ8;      // postB
    int16_t muteRemovedDbQ8;     // postC
    int16_t spareErrMicPeakQ15;  // postStepA
    int16_t spareFarMicQ15;      // postStepB
    int16_t nearTalkFarMicQ15;   // postStepC
    int16_t nearTalkErrMicQ15;   // postStepD
    int16_t nearPresentQ15;      // resLevel
};

// What this frame's stages work on; valid during AudioAecApply.
struct AecFrame {
    const int16_t* reference;
    const int16_t* secondReference;  // null without one
    int32_t* input;                  // of the filters' current pass
    const int32_t* mic;              // D
    const int32_t* far;              // X: the reference at the echo's delay
    const int32_t* far2;             // the second reference, or the first again
    int32_t* error;                  // E: what the filters leave of D
    const int32_t* echo;             // D - E
    int32_t* weighted;               // E, less what the Kalman filter would now explain; at last the output
};

struct AudioAecState {
    uint32_t headGuard;
    uint32_t tag;

    // ---- Init ----
    int16_t band;      // 0: 8 kHz, 1: 16 kHz
    int16_t devMode;   // AudioDeviceMode
    int16_t fftLen;    // 256, 512
    int16_t specExp;   // 8, 7: fraction bits of all spectra
    int16_t fftOrder;  // 8, 9
    int16_t winLen;    // 30 ms
    int16_t frameLen;
    int16_t binCount;  // 128, 256
    int16_t frameMs;
    int16_t sampleRate;  // Hz

    // ---- SetParams ----
    AudioAecTuning tuning;
    AecThresholds thresholds;
    int16_t refDelay;  // samples
    uint32_t paramsGuard;

    // ---- Of the frame ----
    int32_t frameCount;      // 1 in the first
    int16_t nrNoiseFlag;     // 1 while the main microphone is blocked
    int16_t commonPostFlag;  // 1 when the chain has just changed the microphone
    int16_t secondRefOn;     // 1 while both filter channels run
    int16_t micFrameDb;      // levels of the samples
    int16_t refFrameDb;
    int16_t nearDb;        // level of the microphone's speech band
    int16_t pitchLag;      // samples; 0 without a pitch, and on the handset
    int16_t farActiveOut;  // 1 while the far end talks
    int32_t micZcr;        // zero crossings for each sample, Q31
    // The last sample of the frame before, and this frame.
    int16_t micWindow[1 + kCommonBandFrame];
    AecFrame frame;
    uint32_t frameGuard;

    AecLinear linear;
    uint32_t linearGuard;

    AecCadence cadence;
    AecStatistics stats;
    AecTalk talk;
    AecReverb reverb;
    AecRoomClassifier room;
    AecOutputJudge output;
    AecPreviousFrame previous;
    uint32_t sceneGuard;

    AecResidual residual;
    AecErlChangeTracker erlChange;
    AecErl erl;
    AecPostFilterState post;
    uint32_t tailGuard;
};

extern "C" {

// One frame, from `state->frame`'s references and the shared record to `aecOut`.
TALKWELL_API void AecProcess(AudioAecState* state, AudioCommonState* common, void* scratch);

}  // extern "C"

namespace aec_fixed {

constexpr int kOutputWords = 1026;  // of `aecOut`, which has room for 32 kHz at every rate

// What is left of the scratch behind the frame's four spectra, at a multiple of 8.
constexpr size_t kWorkBytes = 5656;

// Clears the block, points at its arrays and sets the guard words.
void lay_out(AudioAecState* state, bool wide_band, bool second_channel);

inline bool hands_free(const AudioAecState& state)
{
    return state.devMode == kVoiceHandsFree;
}

inline int16_t band_level(const AudioAecState& state, const int64_t* power, Band band)
{
    return AecPow2Db(power, 2 * state.specExp, band.first, band.last, state.winLen);
}

inline int16_t power_level(const AudioAecState& state, int64_t power)
{
    return AecPow2DbScalar(&power, 2 * state.specExp, state.winLen);
}

inline bool far_end_is_loud(const AudioAecState& state)
{
    return state.stats.farDb > state.stats.farActiveDb;
}

// The near end has talked alone for long enough to trust nearSpeechDb.
inline bool near_level_is_known(const AecStatistics& stats)
{
    constexpr int kLeastFrames = 21;
    return stats.nearLevelCount >= kLeastFrames;
}

// The error follows the microphone more closely than it does with echo alone.
inline bool near_end_is_present(const AudioAecState& state)
{
    return state.thresholds.nearPresentQ15 < state.stats.cohErrMicMax - state.stats.cohErrMicFloor;
}

// In the far end's first word after a pause the coherences still tell of the pause.
inline bool near_end_is_surely_present(const AudioAecState& state)
{
    return state.stats.farMuteHold == 0 && near_end_is_present(state);
}

}  // namespace aec_fixed
