// What the level modules work out alike: a peak's envelope, its level, and the factor for a gain.
#pragma once

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"

// Weights of the old envelope, for each sample: it follows within a few samples, and only
// takes the edge off a lone spike.
constexpr int16_t kEnvelopeAttackQ8 = fix::qn(0.3, 8);
constexpr int16_t kEnvelopeReleaseQ8 = fix::qn(0.7, 8);
constexpr int32_t kFirstEnvelope = 16384;  // of the DRC and the limiter: half of full scale

constexpr int32_t next_envelope(int32_t envelope, int32_t magnitude, int16_t attack_q8, int16_t release_q8)
{
    using namespace fix;
    return blend_q31(envelope, magnitude, magnitude > envelope ? shl32(attack_q8, 23) : shl32(release_q8, 23));
}

// Re 2^full_scale_bits; -200 dB for 0.
inline int32_t amplitude_db_q10(int32_t amplitude, int16_t full_scale_bits = 15)
{
    // The logarithm's Q11 read as Q10 makes the factor 20.
    return 10 * AudioCommonLlog10(amplitude, full_scale_bits);
}

// The DRC's and the limiter's. The AGC has its own, which rounds differently.
inline int32_t linear_gain_q15(int32_t gain_db_q10)
{
    using namespace fix;
    // 410 / 256 takes dB in Q10 to twentieths in Q15.
    const int32_t amplitude_q15 = exp10_q15(scale_q(abs32(gain_db_q10), 410, 8));
    return gain_db_q10 < 0 ? divide_q(kOneQ15, amplitude_q15, 15) : amplitude_q15;
}
