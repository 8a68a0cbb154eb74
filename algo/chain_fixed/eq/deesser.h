// Finds sharp "s" sounds on the downlink and says which band to lower by how much.
//
//   third octaves --> loudness of each critical band --> pattern over 24 Bark (ISO 532 B)
//                 --> sharpness --> above the threshold? --> a band around the sharpest place
//
// It changes no sound: the equaliser lowers that band in the next frame.
#pragma once

#include <cstdint>

#include "talkwell/export.h"

struct AudioDeesserState;

enum AudioDeesserCode : int32_t {
    kAudioDeesserOk = 0,
    kAudioDeesserNoState = -1,
    kAudioDeesserBadRate = -2,
    kAudioDeesserNoParams = -3,
    kAudioDeesserNoSpectrum = -4,
    kAudioDeesserNoWork = -5,
    kAudioDeesserTooStrong = -6,
    kAudioDeesserLowestBarkTooLow = -7,
    kAudioDeesserBarksOutOfOrder = -8,
    kAudioDeesserTooWide = -9,
};

constexpr uint32_t kAudioDeesserStateBytes = 64;

struct AudioDeesserParams {
    uint8_t sharpnessAboveOneQ7;  // 0 ... 255: the threshold is 1 acum and this; lower catches more, and lisps
    uint8_t lowestDeciBark;       // of the band's centre, 128 ... 255
    uint8_t highestDeciBark;      // not below the lowest
    uint8_t strengthDb;           // attenuation at twice the threshold, 0 ... 30
    uint8_t halfWidthBins;        // 0 ... 32, of 31.25 Hz
    uint8_t inputGainQ8;          // 0 ... 255: how loud the signal is taken to be at the ear; 255: full scale is 87 dB
};
static_assert(sizeof(AudioDeesserParams) == 6);

// What SetParams would refuse of a record.
int32_t deesser_check_params(const AudioDeesserParams& params);

extern "C" {

TALKWELL_API int32_t AudioDeesserInit(AudioDeesserState* state, uint16_t rate_index);
TALKWELL_API int32_t AudioDeesserSetParams(AudioDeesserState* state, const AudioDeesserParams* params);
TALKWELL_API int32_t AudioDeesserGetParams(const AudioDeesserState* state, AudioDeesserParams* params);
// work: 480 words and one for each bin.
TALKWELL_API int32_t Zelvo_DEESSER_Apply(const int32_t* spectrum, const int32_t* exponent, AudioDeesserState* state,
                                         int32_t* work);

}  // extern "C"
