// The neural suppressor of the echo that the car echo canceller leaves.
//
//   second output of microphone 0 ─► log magnitudes ─┐
//                                                    ├─► network ─► 257 gains ─► rules ─┐
//   spectrum of reference 0 ───────► log magnitudes ─┘                                  ▼
//   second output of each channel ────────────────────────────────────────────────────► × ─► main output
//
// The gains lie 31.25 Hz apart, whatever the FFT length. While the far end is quiet the
// main outputs are left as they are.
//
// The state points into itself and into the weights: neither may move or go while it is used.
#pragma once

#include <cstdint>

#include "algo/float_frame/freq_data.h"
#include "talkwell/export.h"

struct AudioVqeAiResState;
struct SreCarAecState;  // of the car's echo canceller

constexpr int kAiResWeightCount = 210753;  // floats in voip_aires.prm
constexpr int kAiResScratchFloats = 10682;
constexpr int kAiResGains = 257;  // the file ends with the last layer's bias for each

// Only the first three switches act. The rest is checked and stored, and has no effect:
// that is why the factors go by letters.
struct AudioVqeAiResParams {
    uint8_t nlpOn;       // 1: watch the far end; 0: always apply the network's gains as they are
    uint8_t forceGain;   // 1: apply them also while the far end is quiet
    uint8_t postGainOn;  // 1: square them where the voice band is mostly shut
    uint8_t depthOn;     // must be 0
    uint8_t reservedSwitches[4];
    uint16_t nlpLowHz;     // 0 .. nlpHighHz
    uint16_t nlpHighHz;    // nlpLowHz .. 8000
    uint8_t spareValue;    // any
    uint8_t spareSwitch;   // 0, 1
    uint16_t factorA;      // 1 .. 10000, thousandths
    uint16_t factorB;      // 1 .. 10000, thousandths
    uint16_t depthFactor;  // 1 .. 10000, hundredths; see AudioVqeAiResAdjGain
    uint16_t factorC;      // 1 .. 10000, thousandths
    uint16_t factorD;      // 1 .. 30000, thousandths
    uint8_t reserved[16];
};
static_assert(sizeof(AudioVqeAiResParams) == 40);

enum AudioVqeAiResCode : int32_t {
    kAiResNoSize = -4,
    kAiResInitNoState = -13,
    kAiResInitStateMisaligned = -14,

    kAiResBadNlpOn = -21,
    kAiResBadForceGain = -22,
    kAiResBadPostGainOn = -23,
    kAiResBadDepthOn = -24,
    kAiResBandReversed = -25,
    kAiResBandTooHigh = -26,
    kAiResBadSpareSwitch = -27,
    kAiResBadFactorA = -28,
    kAiResBadFactorB = -29,
    kAiResBadDepthFactor = -30,
    kAiResBadFactorC = -31,
    kAiResBadFactorD = -32,

    kAiResSetNoState = -41,
    kAiResSetStateMisaligned = -42,
    kAiResNoParams = -45,
    kAiResNoWeights = -47,  // the file is missing, or has another size
    kAiResWeightsMisaligned = -48,

    kAiResNoReferenceSpectrum = -50,
    kAiResReferenceSpectrumMisaligned = -51,
    kAiResNoNetwork = -52,
    kAiResNetworkMisaligned = -53,
    kAiResBadRate = -54,
    kAiResGuardOverwritten = -55,
    kAiResParamsNotSet = -57,
    kAiResApplyNoState = -58,
    kAiResApplyStateMisaligned = -59,
    kAiResNoRecord = -60,  // or no second output in it
    kAiResRecordMisaligned = -61,
    kAiResNoScratch = -62,
    kAiResScratchMisaligned = -63,
};

extern "C" {

extern TALKWELL_API const AudioVqeAiResParams AUDIO_VQE_AIRES_CFG_TAB;  // the only set in use

TALKWELL_API int32_t AudioVqeVoiceAiResGetSize(uint32_t* size);
//   fft_size   512 or 1024
TALKWELL_API int32_t AudioVqeVoiceAiResInit(AudioVqeAiResState* state, int32_t channels, int32_t fft_size,
                                            int32_t rate);
// May come again during a call: the network keeps its memory.
TALKWELL_API int32_t AudioVqeVoiceAiResSetParams(AudioVqeAiResState* state, const AudioVqeAiResParams* params,
                                                 const float* weights, int32_t fft_size, int32_t rate);
// One frame, from set B of `out` to its set A. `car` may be null.
TALKWELL_API int32_t AudioVqeVoiceAiResApply(AudioVqeAiResState* state, SreCarAecState* car, const VqeFreqData* refs,
                                             VqeFreqData* out, float* scratch);

}  // extern "C"
