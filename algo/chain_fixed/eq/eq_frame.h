// The equaliser's frame: shapes the AGC's block in its spectrum, and adds the blocks up to 10 ms frames.
//
//   block -+- spectrum - compressor - static - compensation - dynamic or whisper EQ -,
//          |                                                                         |
//          |   ,- de-esser's analysis - level-dependent EQ - sub-band and "s" gains -'
//          |   |
//          +- time - overlap-add --> frame, and the next frame's peak for the limiter
//
// The overlap-add runs on every frame, enabled or not. Compressor, sub-band gains and de-esser belong to
// the downlink. An enabled equaliser delays the sound: 1 ms on the uplink, 2 to 4 ms on the downlink.
#pragma once

#include <array>
#include <cstdint>

#include "algo/chain_fixed/eq/compressor.h"
#include "algo/chain_fixed/eq/deesser.h"
#include "algo/chain_fixed/eq/eq_params.h"
#include "talkwell/export.h"

struct AudioCommonState;
struct AudioEqFirState;
struct AudioMaintainTrace;

enum AudioEqCode : int32_t {
    kAudioEqOk = 0,
    kAudioEqGainOutOfRange = -1,
    kAudioEqRegionEmpty = -2,
    kAudioEqKneesOutOfOrder = -3,
    kAudioEqDeadZoneAboveLimit = -6,
    kAudioEqDeviationTooLarge = -7,
    kAudioEqGuardBroken = -8,
    kAudioEqTapShiftTooLarge = -9,
    kAudioEqBadRange = -10,
    kAudioEqBlockTooLong = -11,
    kAudioEqBadFftLength = -12,
    kAudioEqOctavesOfOtherRate = -13,
    kAudioEqSegmentBeyondSpectrum = -14,
    kAudioEqSpectrumTooLong = -15,
    kAudioEqExtensionTooLong = -16,
    kAudioEqBadFrameLength = -17,
};

// Bytes to reserve for a state, by rate index.
constexpr uint32_t kAudioEqFirStateBytes[3] = {5256, 7176, 11016};

// What SetParams would answer, without setting anything.
int32_t eq_check_params(const AudioEqFirState* state, const AudioEqFirParams& params, int32_t direction);

// The parameter that the equaliser keeps for the downlink chain: 1 runs the loudspeaker's biquads.
uint8_t eq_compensation_biquads(const AudioEqFirState* state);

// The loudspeaker's compensation response, one gain for each bin, and its format. The chain designs
// it into this place between frames.
int16_t* eq_compensation_response(AudioEqFirState* state);
void eq_set_compensation_q(AudioEqFirState* state, int32_t q);

extern "C" {

extern TALKWELL_API const std::array<int32_t, kAudioEqBands + kAudioEqHighBands> Zelvo_EQ_FIR_Band;  // upper edges, Hz
extern TALKWELL_API const std::array<int8_t, 16> Zelvo_EQ_FIR_32K_GAIN;                              // dB, by step + 8

// Everywhere below, direction 0 is the uplink and any other the downlink.
TALKWELL_API int32_t AudioEqFirInit(AudioEqFirState* state, uint16_t rate_index);
// scratch: 2N + 6 words.
TALKWELL_API int32_t AudioEqFirSetParams(AudioEqFirState* state, const AudioEqFirParams* params, int32_t direction,
                                         void* scratch);
// Leaves the range, and whatever the rate doesn't use, as the caller had it.
TALKWELL_API int32_t AudioEqFirGetParams(const AudioEqFirState* state, AudioEqFirParams* params, int32_t direction);
//   deesser, ddrc  may be null
//   in, out        a block and a frame; may be the same
//   scratch        3N + 268 words. The equalised block is left at its start, rounded up to 8 bytes:
//                  the bandwidth extension reads it there.
TALKWELL_API int32_t AudioEqFirApply(AudioEqFirState* state, AudioCommonState* common, AudioDeesserState* deesser,
                                     AudioDdrcState* ddrc, const int32_t* in, int32_t* out, int32_t eq_on,
                                     int32_t deesser_on, int16_t ignored, int32_t direction, AudioMaintainTrace* trace,
                                     void* scratch);
TALKWELL_API int32_t Zelvo_EQ_FIR_CheckMem(const AudioEqFirState* state);

}  // extern "C"
