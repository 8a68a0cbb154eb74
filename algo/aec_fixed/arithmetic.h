// The canceller's numbers, and the few operations on them that all its stages share.
//
//   spectrum    pairs of words (re, im): the windowed frame's DFT times 2^specExp
//   power       64 bits for each bin, re^2 + im^2 of such a spectrum
//   level       dB in Q8 above one step of a 16-bit sample: full scale is 90
//   coherence   Q15, and so are gains
//   keep        Q31: the old value's weight in an average, for each 10 ms frame
#pragma once

#include <cstdint>

#include "algo/common/counters.h"
#include "algo/common/mmhf/mmhf_core.h"
#include "algo/fixed_frame/idioms.h"

namespace aec_fixed {

using namespace fix;

constexpr int kMaxBins = 256;
constexpr int kSpectrumWords = 2 * kMaxBins + 2;

// Bins are 31.25 Hz apart at both rates. Both ends belong to a band.
struct Band {
    int first;
    int last;

    constexpr int count() const { return last - first + 1; }
};
constexpr Band kSpeechBand = {8, 115};  // 250 ... 3600 Hz
constexpr Band kMidBand = {8, 64};      // 250 ... 2000 Hz
constexpr Band kLowBand = {3, 38};      // 100 ... 1200 Hz
constexpr Band kPeakBand = {38, 96};    // 1200 ... 3000 Hz, where a small loudspeaker is loudest

// ---- Levels and coherences ----

inline int16_t smoothed(int16_t old, int16_t fresh, int32_t keep_q31)
{
    return sat16(shr_round32(blend_q31(old * 65536, fresh * 65536, keep_q31), 16));
}

// An average that rises and falls at different speeds.
struct Keep {
    int32_t risingQ31;
    int32_t fallingQ31;
};
inline void follow(int16_t& average, int16_t fresh, Keep keep)
{
    average = smoothed(average, fresh, fresh > average ? keep.risingQ31 : keep.fallingQ31);
}

inline int16_t rounded_mean(int32_t sum, int32_t count)
{
    return static_cast<int16_t>(add32(divide_q(sum, count, 16), 0x8000) >> 16);
}

// 10 log10(power * 2^octaves / divisor). A power below 1 counts as 1.
inline int16_t level_of(int64_t power, int32_t divisor, int octaves)
{
    const Normalised num = normalise(std::max<int64_t>(power, 1));
    const Normalised den = normalise(std::max(divisor, 1));
    const Normalised ratio = normalise(int64_t{num.mantissa} * recip_q30(den.mantissa));
    return level_db_q8(ratio.mantissa, octaves + 1 - ratio.norm + den.norm - num.norm);
}

// ---- Powers ----

using Wide = __int128;

inline int64_t power_at(const int32_t* spectrum, int bin)
{
    return power64(spectrum[2 * bin], spectrum[2 * bin + 1]);
}

// value * factor / 2^q
inline int64_t scaled(int64_t value, int32_t factor, int q)
{
    return static_cast<int64_t>(std::clamp<Wide>((Wide{value} * factor) >> q, kMin64, kMax64));
}

// The same for a factor below 1.
inline int64_t share_of(int64_t value, int32_t share_q31)
{
    return static_cast<int64_t>((Wide{value} * share_q31) >> 31);
}

// For values of one sign; it lies between them, so nothing has to be clamped.
inline int64_t blended(int64_t old, int64_t fresh, int32_t keep_q31)
{
    return fresh + share_of(old - fresh, keep_q31);
}

// As normalise, but rounded down, for a value that is not negative.
inline Normalised leading_word(int64_t value)
{
    const int norm = std::countl_zero(static_cast<uint64_t>(value)) - 1;
    return {high32(value << norm), norm};
}

// num * 2^q / den by the table of reciprocals, clamped. A divisor below 1 counts as 1,
// a dividend below 0 as 0.
inline int64_t ratio64(int64_t num, int64_t den, int q)
{
    return num > 0 ? quotient(normalise(num), normalise(std::max<int64_t>(den, 1)), q) : 0;
}
inline int32_t ratio32(int64_t num, int64_t den, int q)
{
    // Mantissas that are cut off need no clamping, and nor does a product that only moves right.
    const Normalised a = leading_word(std::max<int64_t>(num, 0));
    const Normalised b = leading_word(std::max<int64_t>(den, 1));
    const int64_t product = int64_t{a.mantissa} * recip_q30(b.mantissa);
    return static_cast<int32_t>(std::min<int64_t>(product >> std::clamp(61 + a.norm - b.norm - q, 0, 63), kMax32));
}

// The sum of power(bin) / 2^shift over a band.
template <typename Power>
int64_t band_sum(Band band, int shift, Power power)
{
    int64_t sum = 0;
    for (int k = band.first; k <= band.last; ++k) {
        sum = add64(sum, power(k) >> shift);
    }
    return sum;
}

// Completes a spectrum of natural logarithms with `bits` fraction bits: the bin at half the
// rate, which nothing measures, lies 17 dB below its neighbour.
inline void add_top_bin(int32_t* log_power, int bins, int bits)
{
    log_power[2 * bins] = sub32(log_power[2 * bins - 2], shl32(4, bits));
    log_power[2 * bins + 1] = 0;
}

}  // namespace aec_fixed
