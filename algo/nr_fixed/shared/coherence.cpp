#include "algo/nr_fixed/shared/coherence.h"

#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;

namespace {

// An eighth of the way. Products of halved words are at most 2^61, and so is their mean.
int64_t follow(int64_t mean, int64_t fresh)
{
    return mean - (mean >> 3) + (fresh >> 3);
}

// |cross|^2 / (power1 power2) on 31-bit mantissas.
int16_t coherence_of(int64_t power1, int64_t power2, int64_t cross_re, int64_t cross_im)
{
    if (power1 <= 0 || power2 <= 0) {
        return 0;
    }
    const int norm1 = headroom64(power1);
    const int norm2 = headroom64(power2);
    const int cross_norm = std::min(headroom64(cross_re), headroom64(cross_im));
    const int64_t re = high32(cross_re << cross_norm);
    const int64_t im = high32(cross_im << cross_norm);
    const int32_t numerator = high32((re * re >> 1) + (im * im >> 1));  // halved
    const int32_t denominator = high32(int64_t{high32(power1 << norm1)} * high32(power2 << norm2));
    return sat16(divide_q(numerator, denominator, 16 + norm1 + norm2 - 2 * cross_norm));
}

}  // namespace

void AudioTmnrCalcCoherence(const int32_t* spectrum1, const int32_t* spectrum2, int64_t* power1, int64_t* power2,
                            int64_t* cross, int16_t* coherence_q15, int32_t bins)
{
    for (int32_t k = 0; k < bins; ++k) {
        const int64_t re1 = spectrum1[2 * k] >> 1;
        const int64_t im1 = spectrum1[2 * k + 1] >> 1;
        const int64_t re2 = spectrum2[2 * k] >> 1;
        const int64_t im2 = spectrum2[2 * k + 1] >> 1;
        power1[k] = follow(power1[k], re1 * re1 + im1 * im1);
        power2[k] = follow(power2[k], re2 * re2 + im2 * im2);
        cross[2 * k] = follow(cross[2 * k], re1 * re2 + im1 * im2);
        cross[2 * k + 1] = follow(cross[2 * k + 1], im1 * re2 - re1 * im2);
        coherence_q15[k] = coherence_of(power1[k], power2[k], cross[2 * k], cross[2 * k + 1]);
    }
}

int64_t AudioTmnrSumPower64BitFp(const int32_t* spectrum, int16_t shift, int32_t bins)
{
    int64_t sum = 0;
    for (int32_t k = 0; k < bins; ++k) {
        sum = add64(sum, power2_64(shr32(spectrum[2 * k], shift), shr32(spectrum[2 * k + 1], shift)));
    }
    return sum;
}

int32_t AudioTmnrDiv64BitQ15(int64_t a, int64_t b)
{
    b = std::max<int64_t>(b, 1);
    const int headroom = std::min(headroom64(a), headroom64(b));
    return divide_q(round_high32(shl64(a, headroom - 1)), round_high32(shl64(b, headroom)), 16);
}

void TMNR_Complex_Conj_Mult(const int32_t* x, const int32_t* y, int32_t last_bin, int32_t* cross)
{
    for (int32_t k = 0; k <= last_bin; ++k) {
        int64_t twice_re = 0;
        int64_t twice_im = 0;
        for (int block = 0; block < kCoherenceBlocks; ++block) {
            const int32_t* const a = x + 2 * (block * kCoherenceBlockBins + k);
            const int32_t* const b = y + 2 * (block * kCoherenceBlockBins + k);
            twice_re = add64(add64(twice_re, mul2_32(a[0], b[0])), mul2_32(a[1], b[1]));
            twice_im = sub64(add64(twice_im, mul2_32(a[1], b[0])), mul2_32(a[0], b[1]));
        }
        cross[2 * k] = sat32(twice_re >> 1);
        cross[2 * k + 1] = sat32(twice_im >> 1);
    }
}

void TMNR_Complex_Conj_MultSelf(const int32_t* x, int32_t words, int32_t* power)
{
    for (int32_t k = 0; k < (words + 1) / 2; ++k) {
        int64_t sum = 0;
        for (int block = 0; block < kCoherenceBlocks; ++block) {
            const int32_t* const bin = x + 2 * (block * kCoherenceBlockBins + k);
            sum = add64(sum, power64(bin[0], bin[1]));
        }
        power[k] = sat32(sum);
    }
}
