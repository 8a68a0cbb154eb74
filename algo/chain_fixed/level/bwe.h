// The bandwidth extension: makes 16 kHz of an 8 kHz downlink. It runs on every such frame, on
// the equaliser's windowed block. A zero after each sample doubles the rate, and mirrors the
// spectrum at 4 kHz:
//
//   plain      ~~~~~~~~~~~~\                 the image is taken out
//   extended   ~~~~~~~~~~~~~--..__--._       it is kept up to a cut-off, under two falling curves
//              0           4    5.5   7 kHz
//
// The image makes speech easier to follow in noise, and is harsh without. So it is kept only
// when the extension is enabled, and the noise-adaptive volume reports noise and boosts 2 to 4 kHz.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioBweState;
struct AudioCommonState;

enum AudioBweCode : int16_t {
    kAudioBweOk = 0,
    kAudioBweNoState = -1,    // or no frame record
    kAudioBweBadParams = -2,  // none, or one out of its range
    kAudioBweNoScratch = -3,
    kAudioBweNoInput = -4,
    kAudioBweNoOutput = -5,
    kAudioBweNotInitialised = -7,
    kAudioBweGuardBroken = -8,
};

constexpr uint32_t kAudioBweStateBytes = 2624;
constexpr uint32_t kAudioBweScratchBytes = 5688;

// A curve starts at (slope * class + offset) / 256 of the image, at 1 at most; the class is that of the
// near end's noise. Larger is brighter, and harsher.
struct AudioBweParams {
    uint8_t cutoffBins;      // 0 ... 96 of 31.25 Hz: the image ends so far above 4 kHz
    uint8_t lowGainSlope;    // 0 ... 11; the curve from 4 to 5.5 kHz
    uint8_t lowGainOffset;   // 0 ... 255
    uint8_t highGainSlope;   // 0 ... 11; the curve above
    uint8_t highGainOffset;  // 0 ... 255
    uint8_t unused[6];       // only stored; the fourth is below 239
    uint8_t alwaysExtend;    // 0, or 1: in quiet too, as for the fallback class
    uint8_t fallbackClass;   // 0 ... 23
    // What counts as noise that is worth extending for; all three must be met.
    uint8_t minClassBits;        // bwe_min_classes
    uint8_t minTiltQ10;          // 0 ... 255: the noise's power from 2 to 4 kHz over that below 500 Hz
    uint8_t minPresenceBoostDb;  // the noise-adaptive volume lifts 2 to 4 kHz by 2 dB and this
};
static_assert(sizeof(AudioBweParams) == 16);

// The lowest classes of the near end's noise that allow the extension, 0 ... 15 each.
constexpr uint8_t bwe_min_classes(int a_weighted, int high_frequency)
{
    return static_cast<uint8_t>(a_weighted | high_frequency << 4);
}

// What SetParams would refuse of a record.
int16_t bwe_check_params(const AudioBweParams& params);

extern "C" {

// Leaves the overlap histories, so that it may be called between two frames, and `minPresenceBoostDb`:
// clear a new state's memory first.
TALKWELL_API int16_t AudioBweInit(AudioBweState* state);
TALKWELL_API int16_t AudioBweSetParams(AudioBweState* state, const AudioBweParams* params);
TALKWELL_API int16_t AudioBweGetParams(const AudioBweState* state, AudioBweParams* params);
//   frame  the equaliser's 80 samples; must be there, but isn't read
//   block  the equaliser's block before the overlap-add
//   out    160 samples; may be `frame`
TALKWELL_API int16_t AudioBweApply(AudioBweState* state, AudioCommonState* common, const int32_t* frame,
                                   const int32_t* block, int32_t* out, int32_t enable, void* scratch);

}  // extern "C"
