// The first stage of both directions: from the caller's samples to the frames, spectra
// and pitch in the frame record.
//
// Uplink: each microphone gets its gain, high-pass and delay and is transformed; the
// second and third are calibrated; the echo references get gain and high-pass; the
// microphone management judges the microphones, and its verdicts are carried out, so
// that slot 0 always holds the best one.
// Downlink: gain, high-pass, transform, pitch, power spectrum, tone detector.
//
// The caller has pointed the slots' `spectrum` at kCommonSpectrumWords each.
#pragma once

#include <cstdint>

#include "algo/fixed_frame/common_state.h"
#include "talkwell/export.h"

struct AudioVoiceState;

constexpr uint32_t kPreProcScratchBytes = 6400;
constexpr int32_t kPreProcMcBase = 1000;  // added to a code of the microphone management

extern "C" {

// Only the first `micNum` microphones are read. `references` is one frame, or two after
// each other; at 32 kHz with a reference gain of 0 dB each is overwritten by its low band.
// The scratch must also do for the microphone management.
TALKWELL_API int32_t AudioCommonPreProcUp(AudioVoiceState* state, const int16_t* mic0, const int16_t* mic1,
                                          const int16_t* mic2, const int16_t* mic3, int16_t* references,
                                          AudioMaintainTrace* trace, void* scratch);
TALKWELL_API int32_t AudioCommonPreProcDn(AudioCommonState* common, const int16_t* in, AudioMaintainTrace* trace,
                                          void* scratch);

}  // extern "C"
