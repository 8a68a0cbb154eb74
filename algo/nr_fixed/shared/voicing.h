// What the reducers with two microphones (TMNR, MMHF, MMHES) expect and remember of a voice.
#pragma once

#include <cstdint>

#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"

// The SNR, xi, that a bin is expected to have when speech is present in it.
struct PresencePrior {
    int32_t shareQ31;    // xi / (1 + xi)
    int32_t logRestQ15;  // ln(1 / (1 + xi))
};

inline PresencePrior presence_prior(int snr_db)
{
    const int32_t snr_q15 = AudioCommonLexp10i(snr_db * fix::q15(0.1));
    const int32_t share_q31 = AudioCommonLdivideQ(snr_q15, snr_q15 + fix::kOneQ15, 31);
    return {share_q31, AudioCommonLog((fix::kMax32 - share_q31) >> 16)};
}

constexpr int kVoicedRingFrames = 16;
constexpr int kRecentlyVoicedFrames = 8;

struct VoicedRing {
    int16_t voiced[kVoicedRingFrames];  // 1 for a frame with a pitch
    int16_t oldest;                     // its place
    int16_t recentlyVoicedFrames;       // of the newest kRecentlyVoicedFrames
};

constexpr void note_voiced(VoicedRing& ring, bool voiced)
{
    ring.voiced[ring.oldest] = voiced ? 1 : 0;
    int count = 0;
    for (int age = 0; age < kRecentlyVoicedFrames; ++age) {
        count += ring.voiced[(ring.oldest + kVoicedRingFrames - age) % kVoicedRingFrames];
    }
    ring.recentlyVoicedFrames = static_cast<int16_t>(count);
    ring.oldest = static_cast<int16_t>((ring.oldest + 1) % kVoicedRingFrames);
}

constexpr bool oldest_was_voiced(const VoicedRing& ring)
{
    return ring.voiced[ring.oldest] != 0;
}
