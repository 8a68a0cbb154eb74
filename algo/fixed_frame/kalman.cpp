// In each bin, with P the uncertainty, S the references' power and Phi the error's:
//
//   K = P / (Phi + S P)      tap += 2 K E conj(R)      P += 0.0001 - P K S / 3
//
// Powers are doubled squares. They span 63 bits, so K is a mantissa and a shift.
//
// The bins go through in blocks. Only K is worked out bin by bin; whatever happens once for
// each tap is a loop over the block without a branch, which becomes vector code.
#include "algo/fixed_frame/kalman.h"

#include <algorithm>

#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/tables.h"

using namespace fix;

namespace {

constexpr int32_t kLeastUncertaintyQ31 = q31(0.01);
constexpr int32_t kDriftQ31 = q31(0.0001);  // what each frame adds: the path may have moved
constexpr int32_t kLearnQ31 = q31(1.0 / 3);
constexpr int32_t kErrorFollowQ31 = 1288490188;  // 0.6
constexpr int kTapBits = 28;
constexpr int32_t kBlockBins = 64;

using Wide = __int128;

// 1 / m in Q62 for m in Q63 from 0.5 to 1: a seed of eight bits and two Newton steps.
int64_t reciprocal_q62(int64_t m_q63)
{
    int64_t y = G_AUDIO_COMMON_TAB_INVQ62[static_cast<size_t>(m_q63 >> 55) & 127];
    for (int step = 0; step < 2; ++step) {
        const int64_t error_q61 = (int64_t{1} << 61) - static_cast<int64_t>((Wide{m_q63} * y) >> 64);
        y += 8 * static_cast<int64_t>((Wide{y} * error_q61) >> 64);
    }
    return y;
}

// Some neighbouring bins of a filter.
struct Block {
    const int32_t* const* references;
    int32_t tap_count;
    int32_t row_bins;
    int32_t first;
    int32_t count;

    const int32_t* reference(int32_t tap) const { return references[tap] + 2 * first; }
    template <typename Word>
    Word* row(Word* taps_q28, int32_t tap) const
    {
        return taps_q28 + 2 * (tap * row_bins + first);
    }
};

// ---- Filtering ----

// Sums that may pass 64 bits: their low 64 bits, and the sums of their terms' upper words.
struct LongSums {
    uint64_t wrapped[kBlockBins];
    int64_t upper[kBlockBins];

    void add(int32_t k, int64_t term)
    {
        wrapped[k] += static_cast<uint64_t>(term);
        upper[k] += term >> 32;
    }
    int32_t without_tap_bits(int32_t k) const
    {
        const uint64_t lower = wrapped[k] - (static_cast<uint64_t>(upper[k]) << 32);
        return sat32(upper[k] * (1 << (32 - kTapBits)) + static_cast<int64_t>(lower >> kTapBits));
    }
};

void filter_block(const Block& block, const int32_t* taps_q28, const int32_t* in, int32_t* out)
{
    // An imaginary term can be 2^63, one more than fits: each lacks a unit, which is made up at the end.
    LongSums re_q28{}, im_q28{};
    for (int32_t t = 0; t < block.tap_count; ++t) {
        const int32_t* const taps = block.row(taps_q28, t);
        const int32_t* const reference = block.reference(t);
        for (int32_t k = 0; k < block.count; ++k) {
            const int64_t tap_re = taps[2 * k];
            const int64_t tap_im = taps[2 * k + 1];
            re_q28.add(k, tap_re * reference[2 * k] - tap_im * reference[2 * k + 1]);
            im_q28.add(k, tap_re * reference[2 * k + 1] - 1 + tap_im * reference[2 * k]);
        }
    }
    for (int32_t k = 0; k < block.count; ++k) {
        im_q28.add(k, std::max(block.tap_count, 0));
    }
    for (int32_t k = 0; k < block.count; ++k) {
        const int32_t re = sub32(in[2 * k], re_q28.without_tap_bits(k));
        const int32_t im = sub32(in[2 * k + 1], im_q28.without_tap_bits(k));
        out[2 * k] = re;
        out[2 * k + 1] = im;
    }
}

// ---- Powers ----

constexpr uint64_t kMostHalfPower = uint64_t{1} << 62;

uint64_t half_power(const int32_t* spectrum, int32_t k)
{
    const int64_t re = spectrum[2 * k];
    const int64_t im = spectrum[2 * k + 1];
    return static_cast<uint64_t>(re * re) + static_cast<uint64_t>(im * im);
}

int64_t doubled(uint64_t half)
{
    return static_cast<int64_t>(std::min(half, kMostHalfPower) * 2 - (half >= kMostHalfPower ? 1 : 0));
}

void follow_error_power(int64_t& phi, const int32_t* error)
{
    phi = std::max<int64_t>(phi, 0);
    phi += static_cast<int64_t>((Wide{doubled(half_power(error, 0)) - phi} * kErrorFollowQ31) >> 31);
}

void sum_half_powers(const Block& block, uint64_t (&sums)[kBlockBins])
{
    for (int32_t t = 0; t < block.tap_count; ++t) {
        const int32_t* const reference = block.reference(t);
        for (int32_t k = 0; k < block.count; ++k) {
            sums[k] = std::min(sums[k] + half_power(reference, k), kMostHalfPower);
        }
    }
}

// ---- The gain ----

// For each bin of a block. K is 0 where the references are silent.
struct Gains {
    int32_t mantissa[kBlockBins];  // K = mantissa / 2^shift
    int32_t shift[kBlockBins];
    int32_t power[kBlockBins];  // S = power * 2^(32 - power_norm)
    int64_t power_norm[kBlockBins];
    int64_t share_shift[kBlockBins];

    // K times a power of at most S, given like S. The result is at most 1.
    int32_t explained_share_q31(int32_t k, int32_t power_mantissa) const
    {
        return static_cast<int32_t>(
            std::min<int64_t>((int64_t{mantissa[k]} * power_mantissa) >> share_shift[k], kMax32));
    }
};

// Three short loops, so that the processor overlaps the long chains of neighbouring bins.
void find_gains(const Block& block, const uint32_t* uncertainty_q31, const int64_t* error_power, Gains& gains)
{
    uint64_t half_powers[kBlockBins] = {};
    sum_half_powers(block, half_powers);

    int64_t divisors_q63[kBlockBins];
    for (int32_t k = 0; k < block.count; ++k) {
        const int64_t phi = std::max<int64_t>(error_power[k], 0);
        const int64_t total = std::max<int64_t>(doubled(half_powers[k]), 1);
        const int norm = headroom64(total);
        gains.power[k] = high32(total << norm);
        gains.power_norm[k] = norm;
        // Both terms times 2^(scale - 1), each below 2^62.
        const int scale = headroom64(phi | total);
        const int64_t divisor =
            ((phi << scale) >> 1) + ((int64_t{gains.power[k]} * uncertainty_q31[k]) >> (norm - scale));
        const int divisor_norm = headroom64(divisor);
        divisors_q63[k] = divisor << divisor_norm;
        gains.shift[k] = 94 - scale - divisor_norm;
    }
    for (int32_t k = 0; k < block.count; ++k) {
        divisors_q63[k] = reciprocal_q62(divisors_q63[k]);
    }
    for (int32_t k = 0; k < block.count; ++k) {
        const int uncertainty_norm = std::countl_zero(uncertainty_q31[k]) - 1;
        const int64_t reciprocal_q30 = half_powers[k] != 0 ? divisors_q63[k] >> 32 : 0;
        gains.mantissa[k] = static_cast<int32_t>((reciprocal_q30 * (uncertainty_q31[k] << uncertainty_norm)) >> 31);
        gains.shift[k] += uncertainty_norm;
        gains.share_shift[k] = std::min<int64_t>(gains.shift[k] + gains.power_norm[k] - 63, 63);
    }
}

// The product over the taps of 1 - K times the tap's power.
void find_remaining_shares(const Block& block, const Gains& gains, int32_t* factor_q31)
{
    int32_t remaining_q31[kBlockBins];
    std::ranges::fill(remaining_q31, kMax32);
    for (int32_t t = 0; t < block.tap_count; ++t) {
        // Joined into one loop, the products would be of 64 bits by 64, for which there is no vector code.
        const int32_t* const reference = block.reference(t);
        int32_t power[kBlockBins];
        int32_t left_q31[kBlockBins];
        for (int32_t k = 0; k < block.count; ++k) {
            power[k] = static_cast<int32_t>(
                std::min<uint64_t>((half_power(reference, k) << gains.power_norm[k]) >> 31, kMax32));
        }
        for (int32_t k = 0; k < block.count; ++k) {
            left_q31[k] = kMax32 - gains.explained_share_q31(k, power[k]);
        }
        for (int32_t k = 0; k < block.count; ++k) {
            remaining_q31[k] = static_cast<int32_t>((int64_t{remaining_q31[k]} * left_q31[k] + (1 << 30)) >> 31);
        }
    }
    for (int32_t k = 0; k < block.count; ++k) {
        factor_q31[k] = gains.mantissa[k] != 0 ? remaining_q31[k] : kMax32;
    }
}

// ---- Learning ----

// 2 K E for each bin of a block; 0 where the taps stay.
struct Steps {
    int32_t re[kBlockBins];
    int32_t im[kBlockBins];
    int64_t shift[kBlockBins];  // takes a step times a reference to Q29; 0 ... 63
};

uint32_t next_uncertainty_q31(uint32_t uncertainty_q31, int64_t explained_q31)
{
    const int64_t learned_q31 = (((explained_q31 * kLearnQ31) >> 31) * uncertainty_q31) >> 31;
    return static_cast<uint32_t>(std::min<int64_t>(uncertainty_q31 - learned_q31 + kDriftQ31, kMax32));
}

// The rare step that needs a shift to the left: a faint reference under a loud error.
void move_taps_far(const Block& block, int32_t* taps_q28, int32_t k, int64_t step_re, int64_t step_im, int left_shift)
{
    for (int32_t t = 0; t < block.tap_count; ++t) {
        const int32_t* const reference = block.reference(t) + 2 * k;
        int32_t* const tap = block.row(taps_q28, t) + 2 * k;
        tap[0] = sat32(add64(tap[0], shl64(step_re * reference[0] + step_im * reference[1], left_shift)));
        tap[1] = sat32(add64(tap[1], shl64(step_im * reference[0] - step_re * reference[1], left_shift)));
    }
}

void plan_step(const Block& block, int32_t* taps_q28, int32_t k, const Gains& gains, const int32_t* error, Steps& steps)
{
    const int error_norm = std::min(headroom32(error[0]), headroom32(error[1]));
    const auto re = static_cast<int32_t>((int64_t{gains.mantissa[k]} * (error[0] << error_norm)) >> 31);
    const auto im = static_cast<int32_t>((int64_t{gains.mantissa[k]} * (error[1] << error_norm)) >> 31);
    const int shift = gains.shift[k] + error_norm - 31 - kTapBits - 1;
    if (shift < 1) {
        move_taps_far(block, taps_q28, k, re, im, -shift);
        return;
    }
    steps.re[k] = re;
    steps.im[k] = im;
    steps.shift[k] = std::min(shift - 1, 63);
}

void move_taps(const Block& block, int32_t* taps_q28, const Steps& steps)
{
    for (int32_t t = 0; t < block.tap_count; ++t) {
        int32_t* const taps = block.row(taps_q28, t);
        const int32_t* const reference = block.reference(t);
        for (int32_t k = 0; k < block.count; ++k) {
            const int64_t step_re = steps.re[k];
            const int64_t step_im = steps.im[k];
            const int64_t re_q29 = (step_re * reference[2 * k] + step_im * reference[2 * k + 1]) >> steps.shift[k];
            const int64_t im_q29 = (step_im * reference[2 * k] - step_re * reference[2 * k + 1]) >> steps.shift[k];
            taps[2 * k] = sat32(taps[2 * k] + ((re_q29 + 1) >> 1));
            taps[2 * k + 1] = sat32(taps[2 * k + 1] + ((im_q29 + 1) >> 1));
        }
    }
}

}  // namespace

extern "C" {

void AudioCommonFiltering(const int32_t* in, const int32_t* const* references, const int32_t* taps_q28, int32_t* out,
                          int32_t tap_count, int32_t bins)
{
    for (int32_t first = 0; first < bins; first += kBlockBins) {
        filter_block({references, tap_count, bins, first, std::min(bins - first, kBlockBins)}, taps_q28, in + 2 * first,
                     out + 2 * first);
    }
}

void AudioCommonFilterKalman(int32_t* taps_q28, uint32_t* uncertainty_q31, int64_t* error_power, int32_t tap_count,
                             const int32_t* const* references, const int32_t* error, int32_t* factor_q31,
                             const int16_t* adapt, int32_t force, int32_t bins)
{
    for (int32_t bin = 0; bin < bins; ++bin) {
        uncertainty_q31[bin] = std::clamp<uint32_t>(uncertainty_q31[bin], kLeastUncertaintyQ31, kMax32);
        if (force != 0 || adapt[bin] == 0) {
            follow_error_power(error_power[bin], error + 2 * bin);
        }
    }
    for (int32_t first = 0; first < bins; first += kBlockBins) {
        const Block block = {references, tap_count, bins, first, std::min(bins - first, kBlockBins)};
        Gains gains;
        find_gains(block, uncertainty_q31 + first, error_power + first, gains);

        Steps steps{};
        bool moves = false;
        for (int32_t k = 0, bin = first; k < block.count; ++k, ++bin) {
            if (force == 0 && adapt[bin] == 0) {
                continue;
            }
            uncertainty_q31[bin] =
                next_uncertainty_q31(uncertainty_q31[bin], gains.explained_share_q31(k, gains.power[k]));
            if (taps_q28 != nullptr) {
                plan_step(block, taps_q28, k, gains, error + 2 * bin, steps);
                moves = true;
            }
        }
        if (moves) {
            move_taps(block, taps_q28, steps);
        }
        find_remaining_shares(block, gains, factor_q31 + first);
    }
}

int64_t AudioCommonRecipf64(uint64_t x, int32_t in_exponent, int32_t out_exponent)
{
    if (x == 0) {
        return kMax64;
    }
    const int zeros = std::countl_zero(x);
    const auto m_q63 = static_cast<int64_t>((x << zeros) >> 1);
    return shl64(reciprocal_q62(m_q63), sat32(int64_t{in_exponent} + zeros - 2 - out_exponent));
}

}  // extern "C"
