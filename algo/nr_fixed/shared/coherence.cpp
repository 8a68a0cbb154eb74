/*
 * Follows the powers of two spectra and their cross-spectrum as running 64-bit means for each bin,
 * and turns these into a magnitude-squared coherence. The means live in the caller's arrays and
 * carry over from frame to frame; a call first updates them for all bins and then divides them
 * block by block on 32-bit mantissas. The remaining functions keep no state: they sum powers,
 * divide 64-bit numbers, and sum products over three short spectra stored one after the other.
 */
#include "algo/nr_fixed/shared/coherence.h"

#include <algorithm>

#include "algo/common/fixed/fixblocks.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;

namespace {

// An eighth of the way. Products of halved words are at most 2^61, and so is their mean.
int64_t follow(int64_t mean, int64_t fresh)
{
    return mean - (mean >> 3) + (fresh >> 3);
}

// Has the headroom of x, and is not negative.
int64_t size_of(int64_t x)
{
    // Flipping the bits cannot overflow at the most negative value, as negating would: -8 becomes
    // 7, which has as many spare bits.
    return x ^ (x >> 63);
}

// headroom64 without its tests, for a value that is not negative. 0 counts as 1.
int headroom_of(int64_t size)
{
    return std::countl_zero(static_cast<uint64_t>(size | 1)) - 1;
}

// |cross|^2 / (power1 power2) on 31-bit mantissas, for at most kBlockValues bins.
void divide_powers(const int64_t* power1, const int64_t* power2, const int64_t* cross, int32_t bins,
                   int16_t* coherence_q15)
{
    // Few vector units count the zeros of 64 bits: this loop does nothing else, and the others become vector code.
    int32_t mantissas1[kBlockValues];
    int32_t mantissas2[kBlockValues];
    int32_t re[kBlockValues];
    int32_t im[kBlockValues];
    int32_t q[kBlockValues];
    for (int32_t k = 0; k < bins; ++k) {
        const int norm1 = headroom_of(power1[k]);
        const int norm2 = headroom_of(power2[k]);
        // One shift for both parts, set by the larger, keeps their proportion and so the
        // magnitude.
        const int cross_norm = headroom_of(size_of(cross[2 * k]) | size_of(cross[2 * k + 1]));
        mantissas1[k] = high32(power1[k] << norm1);
        mantissas2[k] = high32(power2[k] << norm2);
        re[k] = high32(cross[2 * k] << cross_norm);
        im[k] = high32(cross[2 * k + 1] << cross_norm);
        // The left shift that brings the mantissas' quotient to Q15: 15, one more for the halved
        // numerator, and the normalising shifts undone. The cross shift counts twice because the
        // numerator is a square.
        q[k] = 16 + norm1 + norm2 - 2 * cross_norm;
    }
    int32_t numerators[kBlockValues];  // halved: 2^27 ... 2^30, or 0
    int32_t denominators[kBlockValues] = {};
    for (int32_t k = 0; k < bins; ++k) {
        // A part of -2^31 has the square 2^62, and two of those would overflow 64 bits; hence each
        // is halved before the sum.
        numerators[k] = high32((int64_t{re[k]} * re[k] >> 1) + (int64_t{im[k]} * im[k] >> 1));
        denominators[k] = high32(int64_t{mantissas1[k]} * mantissas2[k]);
    }
    Recips recips;
    make_recips(denominators, bins, recips);

    // divide_by, knowing the numerators' range.
    for (int32_t k = 0; k < bins; ++k) {
        // Lifts the numerator to at least 2^30: 2^27 is below all three limits and moves by 3.
        const int32_t norm = (numerators[k] < 1 << 30) + (numerators[k] < 1 << 29) + (numerators[k] < 1 << 28);
        // A bin whose power is 0 in one of the spectra has no denominator and gets coherence 0.
        numerators[k] = denominators[k] > 0 ? numerators[k] << norm : 0;
        // From here on q is a right shift, so its old value enters negatively. The clamp keeps it
        // valid for a 32-bit word.
        q[k] = std::clamp(30 + norm - q[k] - recips.shift[k], 0, 31);
    }
    for (int32_t k = 0; k < bins; ++k) {
        const auto quotient =
            static_cast<int32_t>((uint64_t{static_cast<uint32_t>(numerators[k])} * recips.value_q30[k]) >> 31);
        // Full coherence would be 32768 in Q15 and becomes 32767.
        coherence_q15[k] = sat16(quotient >> q[k]);
    }
}

}  // namespace

// The three means must move by the same eighth, as this is what holds the quotient to 1.0. With a
// state of 0 the first frame reads about 1.0 for unrelated sounds too; only averaging over further
// frames lowers it.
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
    }
    for (int32_t k = 0; k < bins; k += kBlockValues) {
        divide_powers(power1 + k, power2 + k, cross + 2 * k, std::min(bins - k, kBlockValues), coherence_q15 + k);
    }
}

int64_t AudioTmnrSumPower64BitFp(const int32_t* spectrum, int16_t shift, int32_t bins)
{
    constexpr int32_t kBlockWords = 4 * kBlockValues;
    int64_t sum = 0;
    for (int32_t first = 0; first < 2 * bins; first += kBlockWords) {
        const int32_t count = std::min(2 * bins - first, kBlockWords);
        int32_t words[kBlockWords];
        std::transform(spectrum + first, spectrum + first + count, words,
                       [shift](int32_t x) { return shr32(x, shift); });
        sum = add64(sum, energy2_64(words, count));
    }
    return sum;
}

int32_t AudioTmnrDiv64BitQ15(int64_t a, int64_t b)
{
    b = std::max<int64_t>(b, 1);
    // A common shift keeps the ratio. The numerator gets one bit less, which the 16 fraction bits
    // make up for: a = b gives one half in Q16, and that is 32768, 1.0 in Q15.
    const int headroom = std::min(headroom64(a), headroom64(b));
    return divide_q(round_high32(shl64(a, headroom - 1)), round_high32(shl64(b, headroom)), 16);
}

void TMNR_Complex_Conj_Mult(const int32_t* x, const int32_t* y, int32_t last_bin, int32_t* cross)
{
    for (int32_t k = 0; k <= last_bin; ++k) {
        int64_t twice_re = 0;
        int64_t twice_im = 0;
        for (int block = 0; block < kCoherenceBlocks; ++block) {
            // Bin 3 is read at the words 6, 136 and 266. A last_bin above 64 would run into the
            // next block.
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
    // Rounding up lets 129 and 130 words both mean 65 bins.
    for (int32_t k = 0; k < (words + 1) / 2; ++k) {
        int64_t sum = 0;
        for (int block = 0; block < kCoherenceBlocks; ++block) {
            const int32_t* const bin = x + 2 * (block * kCoherenceBlockBins + k);
            sum = add64(sum, power64(bin[0], bin[1]));
        }
        power[k] = sat32(sum);
    }
}
