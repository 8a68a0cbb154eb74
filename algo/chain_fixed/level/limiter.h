// The last level stage of both directions of the fixed-point chain. After an optional
// high-pass and low-pass it gives each frame one gain:
//
//   peak above the threshold   pulled down to the limit level
//   peak below it              attenuated as a small signal, which keeps the pauses quiet
//   always                     gain times peak stays under a ceiling
//
// The peak includes the one predicted for the next frame, so the gain, which ramps over a
// frame, is down before the peak arrives. Levels are dB re 32768.
#pragma once

#include <array>
#include <cstdint>

#include "algo/fixed_frame/common_state.h"
#include "talkwell/export.h"

// The chain adds 800 in the uplink and 2400 in the downlink.
enum AudioLimiterCode : int32_t {
    kAudioLimiterOk = 0,
    kAudioLimiterNoState = -1,
    kAudioLimiterBadRate = -2,
    kAudioLimiterNoParams = -3,
    kAudioLimiterThresholdAboveZero = -5,
    kAudioLimiterSmallGainAboveZero = -6,
    kAudioLimiterNoInput = -12,
    kAudioLimiterNoOutput = -13,
    kAudioLimiterGuardBroken = -14,
    kAudioLimiterBadFilter = -15,
    kAudioLimiterLimitAboveZero = -16,
    kAudioLimiterBadClassMask = -17,
    kAudioLimiterNoiseAboveThreshold = -18,
    kAudioLimiterNoCommon = -19,
};

enum AudioLimiterModeBits : uint8_t {
    kAudioLimiterClassBits = 0x07,         // the noise classes that get classGainDb
    kAudioLimiterForbiddenBit = 0x08,      // there is no fourth class
    kAudioLimiterNoiseAdapt = 0x10,        // in loud noise a frame under the limit keeps the small-signal gain
    kAudioLimiterThresholdFollows = 0x20,  // and threshold and small-signal gain rise with the noise
    kAudioLimiterForceLimit = 0x40,        // no small-signal gain while TMNR is bypassed
};

struct AudioLimiterParams {
    int8_t thresholdDb;  // at most 0: frames whose peak stays below it are small signals; the ceiling is half of it
    // Below 0: the attenuation grows over so many dB below the threshold. Else it is whole from the threshold
    // down; keep thresholdDb + rampDb below 0, or it comes and goes with every frame.
    int8_t rampDb;
    int8_t smallGainDb;    // at most 0: quiets the pauses, and eats soft onsets; 0: no small-signal stage
    uint8_t smoothWeight;  // of each frame's small-signal gain, in 1/1024: less sinks more slowly; 0: at once
    int8_t floorDb;        // re full scale: small signals are not pushed below this
    // At most 0x66; 0 is off. Low nibble: high-pass at 80, 120, 150, 200, 300, 500 Hz (7 and more: off).
    // High nibble: low-pass at 97.5, 95, ... 85 % of half the rate.
    uint8_t filterSel;
    uint8_t modeBits;     // AudioLimiterModeBits
    int8_t classGainDb;   // added to smallGainDb in the chosen classes
    int8_t limitLevel;    // half dB, at most 0: where the peaks above the threshold end
    int8_t noiseThrDb;    // the noise is loud from here; at most thresholdDb, or 0 for never
    int8_t longWeight;    // read without sign; not 0: replaces smoothWeight on the ramp after 20 small frames
    uint8_t peakDetect;   // not 0: the peak of a fast envelope; 0: the largest sample
    int8_t altCeilingDb;  // below 0: the uplink's ceiling while the AGC hears a whisper or a soft voice
    uint8_t unread;
};
static_assert(sizeof(AudioLimiterParams) == 14);

struct AudioLimiterState {
    uint32_t guardHead;
    // The parameters. The scene classifier changes thresholdDb and smallGainDb between frames.
    int8_t thresholdDb;
    int8_t rampDb;
    int8_t smallGainDb;
    uint8_t smoothWeight;
    int8_t floorDb;
    uint8_t modeBits;
    int8_t classGainDb;
    uint8_t filterSel;
    int8_t limitLevel;
    int8_t longWeight;
    int8_t noiseThrDb;
    uint8_t peakDetect;
    int8_t altCeilingDb;
    int32_t altCeiling;     // samples in Q15
    int32_t ceilingSmooth;  // samples in Q15
    int32_t levelIn;        // the predicted peak, samples
    int16_t classWord;      // the reducer's noise class
    const int16_t* coefA;   // rows of the filter that runs
    const int16_t* coefB;
    int32_t rate;  // Hz
    int32_t frameLen;
    int16_t attackCoef;  // the envelope's weights on its old value, Q8
    int16_t releaseCoef;
    int32_t envelope;    // samples
    int32_t gainState;   // at the end of the last frame, Q15
    int32_t targetGain;  // Q15
    int32_t hpfX[2], hpfY[2], lpfX[2], lpfY[2];
    uint8_t hpfIdx;
    uint8_t lpfIdx;
    int16_t smallActive;  // 1 while the small-signal stage holds the gain
    int32_t rampRatio;    // dB of gain for each dB of level on the ramp, Q10
    int32_t ceiling;      // samples in Q15
    int32_t levelSmooth;  // the peak, dB in Q10
    int32_t prevGainDb;   // Q10
    int16_t dir;          // 0 uplink, 1 downlink
    int32_t noiseFlag;    // 1 in a frame of noise alone
    int32_t levelRatio;   // frameLevel over noiseLevel, Q10
    int32_t noiseLevel;   // RMS, dB in Q10
    int32_t frameLevel;
    int32_t smallCount;  // small frames in a row, up to 19
    uint8_t noiseAdapt;  // these four from modeBits
    uint8_t thrFollow;
    uint8_t classMask;
    uint8_t forceLimit;
    int16_t tmnrWord;  // 1 while TMNR is bypassed
    uint32_t guardTail;
};
static_assert(sizeof(AudioLimiterState) == 168);

// Six rows for AudioCommonFiltOrder2, Q12.
using AudioLimiterFilterTable = std::array<std::array<int16_t, 4>, 6>;

// What SetParams would refuse of a record.
int32_t limiter_check_params(const AudioLimiterParams& params);

extern "C" {

// All answer an AudioLimiterCode.
TALKWELL_API int32_t AudioLimiterInit(AudioLimiterState* state, uint16_t rate_index, int16_t direction);
// Starts again from a gain of 1.
TALKWELL_API int32_t AudioLimiterSetParams(AudioLimiterState* state, const AudioLimiterParams* params);
TALKWELL_API int32_t AudioLimiterGetParams(const AudioLimiterState* state, AudioLimiterParams* params);
// One frame of samples in 32 bits; `in` may be `out`. At 8 kHz a downlink frame is a 16 kHz one.
TALKWELL_API int32_t AudioLimiterApply(AudioLimiterState* state, AudioCommonState* common, const int32_t* in,
                                       int32_t* out, AudioMaintainTrace* trace);

// ---- Their checks ----

TALKWELL_API int32_t AudioLimiterCheckMem(const AudioLimiterState* state);
TALKWELL_API int32_t AudioLimiterSetCheckPst(const AudioLimiterState* state, const AudioLimiterParams* params);
TALKWELL_API int32_t AudioLimiterSetCheckRange(const AudioLimiterParams* params);  // all but the class mask
TALKWELL_API int32_t AudioLimiterApplyCheckPst(const AudioLimiterState* state, const AudioCommonState* common,
                                               const int32_t* in, const int32_t* out);

// ---- The steps of a frame ----

TALKWELL_API void AudioLimiterHpfSet(AudioLimiterState* state);
TALKWELL_API void AudioLimiterLpfSet(AudioLimiterState* state);
TALKWELL_API void AudioLimiterCommonGet(AudioLimiterState* state, AudioCommonState* common);
TALKWELL_API void AudioLimiterGainApply(AudioLimiterState* state, const int32_t* in, int32_t* out,
                                        const AudioCommonState* common);
// The peak of the envelope, or the predicted one if that is higher.
TALKWELL_API int32_t AudioLimiterFrameLevel(AudioLimiterState* state, const int32_t* samples, int32_t n);
TALKWELL_API void AudioLimiterGainCalc(AudioLimiterState* state, int32_t peak, const AudioCommonState* common);
// The gain of a frame below the threshold, dB in Q10.
TALKWELL_API int32_t AudioLimiterSmallSignalGain(AudioLimiterState* state, int32_t level_db_q10,
                                                 int32_t threshold_db_q10, int32_t ramp_ratio_q10,
                                                 int32_t small_gain_db);
// Cuts the gain to the ceiling and makes it the target.
TALKWELL_API void AudioLimiterClipControl(AudioLimiterState* state, const AudioCommonState* common, int32_t gain_q15,
                                          int32_t peak);

extern TALKWELL_API const AudioLimiterFilterTable G_AUDIO_COMMON_HPF_COEFA_8K, G_AUDIO_COMMON_HPF_COEFA_16K,
    G_AUDIO_COMMON_HPF_COEFA_32K, G_AUDIO_COMMON_HPF_COEFB_8K, G_AUDIO_COMMON_HPF_COEFB_16K,
    G_AUDIO_COMMON_HPF_COEFB_32K, G_AUDIO_COMMON_LPF_COEFA_8K, G_AUDIO_COMMON_LPF_COEFA_16K,
    G_AUDIO_COMMON_LPF_COEFA_32K, G_AUDIO_COMMON_LPF_COEFB_8K, G_AUDIO_COMMON_LPF_COEFB_16K,
    G_AUDIO_COMMON_LPF_COEFB_32K;

}  // extern "C"
