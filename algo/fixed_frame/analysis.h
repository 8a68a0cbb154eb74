// The steps of the pre-processing that need nothing but the frame record: from samples to
// frames, spectra and pitch. The chain puts the microphone management between them; the
// modules' tests run them as they are. The slots' `spectrum` pointers are the caller's to set.
#pragma once

#include <cstdint>

#include "algo/fixed_frame/common_state.h"

constexpr uint32_t kAnalysisScratchBytes = 6400;

// Gain, high-pass, delay and, at 32 kHz, the band split of one channel.
//   delay_ms   up to 20, in a line of two frames; no delay without a line
//   downlink   0 or 1: whose high-pass
extern "C" void AudioCommonPreProcChannel(const AudioCommonState* common, const int16_t* in, AudioCommonMicSlot* slot,
                                          int32_t gain_db, int32_t delay_ms, int32_t downlink, int16_t* delay_line,
                                          void* scratch);

namespace fixed_frame {

// Frames and spectra of the first `micNum` slots.
void analyse_microphones(AudioCommonState& common, const int16_t* const (&inputs)[kCommonMaxMics], void* scratch);

// `refFrame`, from one frame or two after each other. At 32 kHz and a gain of 0 dB each is
// overwritten by its low band.
void prepare_references(AudioCommonState& common, int16_t* references, void* scratch);

// `refActive` and `refQuiet`, where no microphone management provides them.
void track_reference_level(AudioCommonState& common);

// `micAmplitude` and `upPitch`, of whichever microphone is in slot 0 by now.
void measure_main_microphone(AudioCommonState& common, void* scratch);

// `dn`, `dnPitch`, `dnPower` and `tone`.
void analyse_downlink(AudioCommonState& common, const int16_t* in, void* scratch);

// The slot's frame at 16 kHz or less, and its length.
inline const int16_t* low_band(const AudioCommonState& common, const AudioCommonMicSlot& slot)
{
    return common.rateIndex == kRateIndex32k ? slot.lowBand : slot.frame;
}
inline int32_t low_band_len(const AudioCommonState& common)
{
    return common.rateIndex == kRateIndex32k ? kCommonBandFrame : common.frameLen;
}

}  // namespace fixed_frame
