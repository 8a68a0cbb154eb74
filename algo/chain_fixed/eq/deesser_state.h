// The de-esser's state, tables and loudness model, for the equaliser's own files.
#pragma once

#include <array>
#include <cstdint>

#include "algo/chain_fixed/eq/deesser.h"

struct AudioDeesserState {
    AudioDeesserParams params;
    bool firstFrame;
    bool sibilant;
    int32_t rateIndex;
    int32_t inputGainQ15;
    int32_t thresholdQ15;  // acum, as is the sharpness
    int32_t sharpnessQ15;
    int32_t lastGainDbQ15;  // 0 after a frame that wasn't sibilant

    // For the equaliser: this gain, 0 dB at most, on the bins above the lower one up to the upper one.
    int32_t gainDbQ15;
    int32_t lowerBin;
    int32_t upperBin;
};
static_assert(sizeof(AudioDeesserState) <= kAudioDeesserStateBytes);

namespace fixed_deesser {

constexpr int kThirdOctaves = 28;     // 25 Hz to 12.5 kHz
constexpr int kLowThirdOctaves = 11;  // up to 250 Hz; they make three critical bands
constexpr int kCriticalBands = 20;
constexpr int kLevelRanges = 8;
constexpr int kLoudnessRanges = 18;
constexpr int kSlopeGroups = 8;
constexpr int kBarkSteps = 240;  // of 0.1 Bark

// Zwicker's method (ISO 532 B). From whole dB in each third octave to the specific loudness at each step,
// sone/Bark in Q15; returns the total, sone in Q15.
int32_t loudness_pattern(const std::array<int32_t, kThirdOctaves>& levels_db, int32_t* pattern_q15);

}  // namespace fixed_deesser

// The tables in capitals are the standard's, under its names.
extern "C" {

// Third octave b has the bins from entry b to entry b + 1.
extern TALKWELL_API const std::array<int16_t, fixed_deesser::kThirdOctaves + 1> zelvo_deesser_indexBandsFreq;
// Level ranges, and in each the corrections of the low third octaves, dB.
extern TALKWELL_API const std::array<int8_t, fixed_deesser::kLevelRanges> zelvo_deesser_RAP;
extern TALKWELL_API const std::array<std::array<int8_t, fixed_deesser::kLowThirdOctaves>, fixed_deesser::kLevelRanges>
    zelvo_deesser_DLL;
// dB in Q10: threshold in quiet, the outer ear's transmission, third octave to critical band, and the
// diffuse field (not used).
extern TALKWELL_API const std::array<int16_t, fixed_deesser::kCriticalBands> zelvo_deesser_LTQ, zelvo_deesser_A0,
    zelvo_deesser_DCB, zelvo_deesser_DDF;
// 0.0635 * 10^(0.025 LTQ), Q15
extern TALKWELL_API const std::array<int16_t, fixed_deesser::kCriticalBands> zelvo_deesser_MP1;
// Upper limits of the critical bands, fifths of a Bark in Q16.
extern TALKWELL_API const std::array<int32_t, fixed_deesser::kCriticalBands + 1> zelvo_deesser_ZUP;
// Ranges of specific loudness, and in each how steeply it falls for each Bark upwards, Q15.
extern TALKWELL_API const std::array<int32_t, fixed_deesser::kLoudnessRanges> zelvo_deesser_RNS;
extern TALKWELL_API const std::array<std::array<int32_t, fixed_deesser::kSlopeGroups>, fixed_deesser::kLoudnessRanges>
    zelvo_deesser_USL;
// Of each step: its weight in the sharpness (Q14), and its bin.
extern TALKWELL_API const std::array<int16_t, fixed_deesser::kBarkSteps> zelvo_deesser_sharpCoe, zelvo_deesser_bark2Hz;

}  // extern "C"
