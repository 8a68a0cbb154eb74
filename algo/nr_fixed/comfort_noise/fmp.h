// FMP, the last stage of every fixed-point uplink before the AGC. It always runs:
// it is what hands the spectrum on.
//
// Where the echo canceller has emptied a bin, the far end would hear the room fall
// silent each time it talks. So, when canceller and a noise reducer are both on, FMP
// follows the noise that the reducer leaves, in Bark bands and only between words
// and echoes, and fills the emptied bins with noise of that size and random phase.
// It also publishes that floor's level and how far the speech stands above it.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioCommonState;
struct AudioFmpState;
struct AudioMaintainTrace;

// At a multiple of 8. band_index: 0 for 8 kHz, 1 for 16 and 32 kHz.
constexpr uint32_t fmp_state_bytes(int band_index)
{
    return band_index == 0 ? 1336 : 1448;
}
constexpr uint32_t kFmpScratchBytes = 11520;  // at a multiple of 4

enum FmpCode : int32_t {
    kFmpOk = 0,
    kFmpNoArgument = -1,
    kFmpGuardDamaged = -13,
    kFmpSwitchOutOfRange = -14,
    kFmpLevelOutOfRange = -15,
    kFmpPullDownOutOfRange = -18,
};

struct AudioFmpParams {
    uint8_t comfortNoiseOn;  // 0, 1: with 0 the emptied bins stay empty
    uint8_t comfortLevel;    // 1...10: the noise has (level + 1) / 2 times the floor's magnitude
    int8_t skipOn;           // non-zero: no comfort noise while `aecState` is 1, nor while the far end is silent
    int8_t pullDown;         // -1 (never)...127: the floor sinks to a weaker band by (this + 1) / 128 a frame
};
static_assert(sizeof(AudioFmpParams) == 4);

// One call's context, on the caller's stack. AudioFmpStruParaInit fills the first
// four fields, the frame the rest. Magnitudes are |X| * 2^8, one for each bin.
struct AudioFmpStruPara {
    int8_t aecOn;
    int8_t nrOn;
    AudioMaintainTrace* trace;  // not used
    void* scratch;

    int32_t* comfortLevel;
    int32_t* aecMagnitude;
    int32_t* referenceMagnitude;  // the main microphone's behind ANR, else the reducer's
    int32_t* nrSpectrum;          // a copy, which takes the comfort noise
    int32_t* aecSpectrum;         // a copy
    int32_t* nrMagnitude;
    int32_t echo;  // 1: the frame is mostly echo
    int32_t hold;  // 1: the floor must not follow this frame
    int16_t fftLength;
    void* scratchBase;
};

extern "C" {

// Leaves all parameters 0: no comfort noise.
TALKWELL_API int32_t AudioFmpInit(AudioFmpState* state, uint16_t band_index, int16_t device_mode);
TALKWELL_API int32_t AudioFmpSetParams(AudioFmpState* state, const AudioFmpParams* params);
TALKWELL_API int32_t AudioFmpGetParams(const AudioFmpState* state, AudioFmpParams* params);

TALKWELL_API int32_t AudioFmpStruParaInit(AudioFmpStruPara* para, int8_t aec_on, int8_t nr_on, void* scratch,
                                          AudioMaintainTrace* trace);
// One frame: from `aecOut` and `nrOut` to `out`, whose exponent goes into `fmpWords`.
//   anr_on   1 if the reducer has published its bin gains and flags
//   out      FFT length + 2 words of the chain's rate; may be microphone 0's spectrum, or null
TALKWELL_API int32_t AudioFmpApply(AudioFmpState* state, AudioCommonState* common, int8_t anr_on, int32_t* out,
                                   AudioFmpStruPara* para);

}  // extern "C"
