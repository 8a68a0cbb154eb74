// The car's echo canceller: takes what two loudspeaker channels play out of two
// microphones. It works on time samples, ahead of the uplink's own analysis.
//
//   microphones ─ window, FFT ─┬─ adaptive filters ─ coherence gain ─ inverse FFT ─ outputs 0, 1
//   references ── window, FFT ─┘          └─ their error, or the microphones ───── outputs 2, 3
//
// A frame has 8 ms at 16 kHz, the filters span 96 ms, and the outputs come 24 ms
// after the inputs. At 48 kHz only the band below 8 kHz is cleaned; the bands above
// wait for it, and the chain scales them by car_high_band_ratio().
//
// The caller keeps two blocks, 8-byte aligned and never moved: the state
// (car_aec_state.h) with the filters and the common block (framing.h) with the frames.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct SreCarAecState;
struct SreCarAecCommon;

enum CarAecCode : int32_t {
    kCarAecOk = 0,
    kCarAecNoBlock = -1,  // the state or the common block
    kCarAecNoParams = -3,
    kCarAecLevelOutOfRange = -6,
    kCarAecStepOutOfRange = -7,
    kCarAecNoWorkArea = -8,
    kCarAecNoReference0 = -9,
    kCarAecNoReference1 = -10,
};

enum CarAecSwitch : uint8_t {
    kCarAecTwoReferences = 1,
    kCarAecCoherenceGain = 2,
    kCarAecKalman = 4,
};

// For hosts that drive the canceller themselves; the uplink keeps what Init sets:
// all three switches, and the error from before the update.
struct __attribute__((packed)) SreCarAecParams {
    uint8_t switches;       // of CarAecSwitch
    uint8_t reservedLevel;  // 0 .. 200; no effect, reads back as 0
    uint16_t stepValue;     // 0 .. 1024; no effect
    uint8_t keepLowBands;   // 0: the references exchange their bins below 400 Hz
    uint8_t outputGainOn;   // not 0: the filters' second output passes the bin gains
    // 0: the error is taken again after the weights have changed. GetParams answers
    // the opposite: 1 where it is taken again.
    uint8_t aPrioriError;
};
static_assert(sizeof(SreCarAecParams) == 7);

// How the neural residual-echo suppressor weighs the canceller's coherences. Nothing reads
// the result: no value here changes the sound.
struct CarAecNlpParams {
    uint8_t on;  // 1: it does
    uint8_t reserved[3];
    int16_t factorsPct[16];  // any; one for each kHz: 8 for the error, 8 for the microphone
};
static_assert(sizeof(CarAecNlpParams) == 36);

constexpr uint32_t kCarAecWorkBytes = 41008;                       // for Apply
constexpr uint32_t kCarAecScratchBytes = 4112 + kCarAecWorkBytes;  // for the frame drivers

// How much of 5 to 7 kHz the last frame left to a microphone, 0 .. 1.
float car_high_band_ratio(const SreCarAecCommon* common, int microphone);

extern "C" {

TALKWELL_API uint32_t ZelvoSreCarAECGetSize();
TALKWELL_API uint32_t ZelvoSreCarAECCommonGetSize();
TALKWELL_API int32_t ZelvoSreCarAECInit(SreCarAecState* state);
TALKWELL_API int32_t AudioSrecarCommonInit(SreCarAecCommon* common, int32_t rate);
TALKWELL_API int32_t ZelvoSreCarAECSetParams(SreCarAecState* state, const SreCarAecParams* params);
TALKWELL_API int32_t ZelvoSreCarAECGetParams(const SreCarAecState* state, SreCarAecParams* params);
// Selector: outputs 2 and 3 are the filters' errors (0) or the microphones (else).
TALKWELL_API int32_t CarAecNLPSetParams(SreCarAecState* state, const CarAecNlpParams* params, int32_t selector);

// One frame from spectra to spectra, both in the common block, for up to four microphones.
TALKWELL_API int32_t ZelvoSreCarAECApply(SreCarAecState* state, SreCarAecCommon* common, void* work,
                                         const int16_t* ref0, const int16_t* ref1, int32_t microphones,
                                         float frame_value);

// ==== Frame drivers: from samples to samples ====
//
// `out` takes `channels` frames, four at most, one after the other. Without the
// references that the state expects, the microphones pass. All answer 0.

// 128 samples.
TALKWELL_API int32_t TKV_AEC_Process8ms(SreCarAecState* state, SreCarAecCommon* common, const int16_t* mic0,
                                        const int16_t* mic1, const int16_t* ref0, const int16_t* ref1, void* scratch,
                                        int16_t* out, int32_t channels);
// 256 samples.
TALKWELL_API int32_t TKV_AEC_Process_16ms(SreCarAecState* state, SreCarAecCommon* common, const int16_t* mic0,
                                          const int16_t* mic1, const int16_t* ref0, const int16_t* ref1, void* scratch,
                                          int16_t* out, int32_t channels);
// 768 samples at 48 kHz; always writes four channels.
TALKWELL_API int32_t TKV_AEC_Process_16ms_48k(SreCarAecState* state, SreCarAecCommon* common, const int16_t* mic0,
                                              const int16_t* mic1, const int16_t* ref0, const int16_t* ref1,
                                              void* scratch, int16_t* out, int32_t channels);

// ---- For hosts: nothing in the library calls these ----

// 128 samples of the spectra that the last frame left; cancels nothing.
TALKWELL_API int32_t TKV_AEC_HIGH_Process8ms(SreCarAecState* state, SreCarAecCommon* common, const int16_t* mic0,
                                             const int16_t* mic1, const int16_t* ref0, const int16_t* ref1,
                                             void* scratch, int16_t* out, int32_t channels);

// 160 and 320 samples, a microphone for each channel. Only for a common block that
// no 8 ms driver has seen: those change its frame length for good.
TALKWELL_API int32_t TKV_AEC_Process(SreCarAecState* state, SreCarAecCommon* common, const int16_t* mic0,
                                     const int16_t* mic1, const int16_t* mic2, const int16_t* mic3, const int16_t* ref0,
                                     const int16_t* ref1, void* scratch, int16_t* out, int32_t channels);
TALKWELL_API decltype(TKV_AEC_Process) TKV_AEC_Process_20ms;

// 128 and 256 samples through analysis and synthesis alone: the microphones, as late
// as the canceller's outputs.
TALKWELL_API int32_t TKV_Mic_Process8ms(SreCarAecCommon* common, const int16_t* mic0, const int16_t* mic1,
                                        const int16_t* mic2, const int16_t* mic3, void* scratch, int16_t* out,
                                        int32_t channels);
TALKWELL_API decltype(TKV_Mic_Process8ms) TKV_Mic_Process_16ms;

}  // extern "C"
