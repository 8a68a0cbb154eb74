// Finds the pitch of voiced speech and marks the bins of its harmonics, so that the
// reducers neither learn noise from them nor turn them down.
//
// Bins are 31.25 Hz apart at every rate. A pitch is given as its period in samples at
// 8 kHz PLUS ONE, 20...120: its harmonics lie 256 / (pitch - 1) bins apart.
// `magnitudes` may have any scale; |X| * 2^6 is the reducers'. Flags are 0 or 1.
#pragma once

#include <array>
#include <cstdint>

#include "talkwell/export.h"

// The evidence for each period from 19 samples on, Q31; the last word is spare.
// The owner starts all at kHarmonicsFirstEvidence.
constexpr int kHarmonicsHistoryWords = 102;
constexpr int32_t kHarmonicsFirstEvidence = INT32_MAX;

// Scratch in 32-bit words: the selection's, and the tracker's behind its offset.
constexpr int kHarmSelectionScratchWords = 258;
constexpr int kHarmonicsScratchWords = 774;

extern "C" {

// The spread of the cepstrum without a pitch, for the periods 20...119, Q31.
extern TALKWELL_API const std::array<int32_t, 100> G_AUDIO_COMMON_CEP_VAR_SQRT;
// How likely a period is the pitch, by its cepstral value over that spread from -10 in steps of 0.5, Q31.
extern TALKWELL_API const std::array<int32_t, 71> G_AUDIO_COMMON_B_TABLE;

// Flags the bins near multiples of the pitch, and keeps those runs of them that, like
// a neighbouring run, stand factor_q8 times above the valleys beside them.
//   flags   end + 1 entries are written, the last one 0
//   end     bins looked at, at most 256
TALKWELL_API void AudioCommonHarmSelection(int16_t pitch, const int32_t* magnitudes, int16_t factor_q8, int16_t* flags,
                                           int16_t end, int32_t* scratch);

// One frame of the pitch tracker, on bins 0...127. Returns the likeliest pitch, voiced or not.
//   bins             128 or 256
//   scratch_offset   words at the start of the scratch that are left alone
//   voicing_q15      in and out, 0 at the start: the cepstral peak, smoothed. About 0.07 in
//                    noise and 0.15...0.4 in vowels
//   peak_q15         out: the evidence for the pitch; up to threshold_q15 nothing is flagged
//   upper_flagged    out: 1 when bins from 128 on were flagged
//   extend           if it reads 1, a clear pitch also flags the bins from 128 on, untested
//   spectrum         not read
//   flags            `bins` entries, but at least 129
//   update_level     0 leaves voicing_q15 and upper_flagged alone
TALKWELL_API int16_t AudioCommonHarmonicsTracking(int16_t bins, int16_t scratch_offset, int32_t* voicing_q15,
                                                  int16_t* peak_q15, int16_t threshold_q15, int16_t factor_q8,
                                                  int16_t* upper_flagged, const int16_t* extend, int32_t* history_q31,
                                                  const int32_t* spectrum, const int32_t* magnitudes, int16_t* flags,
                                                  int16_t update_level, int32_t* scratch);
// The tracker's last step alone: the flags from bin 128 on.
TALKWELL_API void AudioHarmonicsTrackHi(int16_t bins, int16_t* flags, int16_t pitch, int16_t update_level,
                                        int16_t* upper_flagged);

}  // extern "C"
