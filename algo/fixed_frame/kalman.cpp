// In each bin, with P the uncertainty, S the references' power and Phi the error's:
//
//   K = P / (Phi + S P)      tap += 2 K E conj(R)      P += 0.0001 - P K S / 3
//
// Powers are doubled squares. They span 63 bits, so K is a mantissa and a shift.
//
// The bins go through in blocks. Only K is worked out bin by bin; whatever happens once for
// each tap is a loop over the block without a branch, which becomes vector code. Those loops
// are kept out of line: the compiler would else join two taps' loops into one that stays scalar.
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
    int32_t tapCount;
    int32_t rowBins;
    int32_t first;
    int32_t count;

    const int32_t* reference(int32_t tap) const { return references[tap] + 2 * first; }
    template <typename Word>
    Word* row(Word* taps_q28, int32_t tap) const
    {
        return taps_q28 + 2 * (tap * rowBins + first);
    }
};

// ---- Filtering ----

// How many bits the largest of n words has beside its sign.
int bits_used(const int32_t* x, int32_t n)
{
    int32_t any = 0;
    for (int32_t i = 0; i < n; ++i) {
        any |= x[i] ^ (x[i] >> 31);
    }
    return std::bit_width(static_cast<uint32_t>(any));
}

// They do unless taps and references are both near full scale.
bool sums_fit_64_bits(const Block& block, const int32_t* taps_q28)
{
    const int room = 63 - std::bit_width(2 * static_cast<uint32_t>(block.tapCount));
    for (int32_t t = 0; t < block.tapCount; ++t) {
        const int32_t words = 2 * block.count;
        if (bits_used(block.row(taps_q28, t), words) + bits_used(block.reference(t), words) > room) {
            return false;
        }
    }
    return true;
}

template <typename Sum>
[[gnu::noinline]] void add_products(const int32_t* taps_q28, const int32_t* reference, int32_t count,
                                    Sum* __restrict re_q28, Sum* __restrict im_q28)
{
    for (int32_t k = 0; k < count; ++k) {
        const int64_t tap_re = taps_q28[2 * k];
        const int64_t tap_im = taps_q28[2 * k + 1];
        re_q28[k] += Sum{tap_re * reference[2 * k]} - tap_im * reference[2 * k + 1];
        im_q28[k] += Sum{tap_re * reference[2 * k + 1]} + tap_im * reference[2 * k];
    }
}

template <typename Sum>
void filter_block(const Block& block, const int32_t* taps_q28, const int32_t* in, int32_t* out)
{
    Sum re_q28[kBlockBins];
    Sum im_q28[kBlockBins];
    std::fill_n(re_q28, block.count, 0);
    std::fill_n(im_q28, block.count, 0);
    for (int32_t t = 0; t < block.tapCount; ++t) {
        add_products(block.row(taps_q28, t), block.reference(t), block.count, re_q28, im_q28);
    }
    int32_t predicted[2 * kBlockBins];
    for (int32_t k = 0; k < block.count; ++k) {
        predicted[2 * k] = sat32(static_cast<int64_t>(re_q28[k] >> kTapBits));
        predicted[2 * k + 1] = sat32(static_cast<int64_t>(im_q28[k] >> kTapBits));
    }
    std::transform(in, in + 2 * block.count, predicted, out, [](int32_t x, int32_t y) { return sub32(x, y); });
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
    phi += static_cast<int64_t>((Wide{power2_64(error[0], error[1]) - phi} * kErrorFollowQ31) >> 31);
}

[[gnu::noinline]] void add_half_powers(const int32_t* reference, int32_t count, uint64_t* __restrict sums)
{
    for (int32_t k = 0; k < count; ++k) {
        sums[k] = std::min(sums[k] + half_power(reference, k), kMostHalfPower);
    }
}

// ---- The gain ----

// For each bin of a block. K is 0 where the references are silent.
struct Gains {
    int32_t mantissa[kBlockBins];  // K = mantissa / 2^shift
    int32_t shift[kBlockBins];
    int32_t power[kBlockBins];  // S = power * 2^(32 - powerNorm)
    int64_t powerNorm[kBlockBins];
    int64_t shareShift[kBlockBins];

    // K times a power of at most S, given like S. The result is at most 1.
    int32_t explained_share_q31(int32_t k, int32_t power_mantissa) const
    {
        return static_cast<int32_t>(
            std::min<int64_t>((int64_t{mantissa[k]} * power_mantissa) >> shareShift[k], kMax32));
    }
};

// Three short loops, so that the processor overlaps the long chains of neighbouring bins.
void find_gains(const Block& block, const uint32_t* uncertainty_q31, const int64_t* error_power, Gains& gains)
{
    uint64_t half_powers[kBlockBins] = {};
    for (int32_t t = 0; t < block.tapCount; ++t) {
        add_half_powers(block.reference(t), block.count, half_powers);
    }

    int64_t divisors_q63[kBlockBins];
    for (int32_t k = 0; k < block.count; ++k) {
        const int64_t phi = std::max<int64_t>(error_power[k], 0);
        const int64_t total = std::max<int64_t>(doubled(half_powers[k]), 1);
        const int norm = headroom64(total);
        gains.power[k] = high32(total << norm);
        gains.powerNorm[k] = norm;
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
        gains.shareShift[k] = std::min<int64_t>(gains.shift[k] + gains.powerNorm[k] - 63, 63);
    }
}

// The product over the taps of 1 - K times the tap's power.
void find_remaining_shares(const Block& block, const Gains& gains, int32_t* factor_q31)
{
    int32_t remaining_q31[kBlockBins];
    std::ranges::fill(remaining_q31, kMax32);
    for (int32_t t = 0; t < block.tapCount; ++t) {
        // Joined into one loop, the products would be of 64 bits by 64, for which there is no vector code.
        const int32_t* const reference = block.reference(t);
        int32_t power[kBlockBins];
        int32_t left_q31[kBlockBins];
        for (int32_t k = 0; k < block.count; ++k) {
            power[k] = static_cast<int32_t>(
                std::min<uint64_t>((half_power(reference, k) << gains.powerNorm[k]) >> 31, kMax32));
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
    int32_t pairs[2 * kBlockBins];
    int32_t shift[kBlockBins];  // takes a step times a reference to Q29; 0 ... 63
};

uint32_t next_uncertainty_q31(uint32_t uncertainty_q31, int64_t explained_q31)
{
    const int64_t learned_q31 = (((explained_q31 * kLearnQ31) >> 31) * uncertainty_q31) >> 31;
    return static_cast<uint32_t>(std::min<int64_t>(uncertainty_q31 - learned_q31 + kDriftQ31, kMax32));
}

// The rare step that needs a shift to the left: a faint reference under a loud error.
void move_taps_far(const Block& block, int32_t* taps_q28, int32_t k, int64_t step_re, int64_t step_im, int left_shift)
{
    for (int32_t t = 0; t < block.tapCount; ++t) {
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
    steps.pairs[2 * k] = re;
    steps.pairs[2 * k + 1] = im;
    steps.shift[k] = std::min(shift - 1, 63);
}

// adapting: a flag for each bin of the block, or null for all of them.
void learn(const Block& block, const Gains& gains, const int16_t* adapting, const int32_t* error,
           uint32_t* uncertainty_q31, int32_t* taps_q28)
{
    Steps steps{};
    for (int32_t k = 0; k < block.count; ++k) {
        if (adapting != nullptr && adapting[k] == 0) {
            continue;
        }
        uncertainty_q31[k] = next_uncertainty_q31(uncertainty_q31[k], gains.explained_share_q31(k, gains.power[k]));
        if (taps_q28 != nullptr) {
            plan_step(block, taps_q28, k, gains, error + 2 * k, steps);
        }
    }
    for (int32_t t = 0; taps_q28 != nullptr && t < block.tapCount; ++t) {
        fixed_frame::move_taps(block.row(taps_q28, t), steps.pairs, steps.shift, block.reference(t), block.count);
    }
}

}  // namespace

void fixed_frame::move_taps(int32_t* __restrict taps, const int32_t* steps, const int32_t* shifts,
                            const int32_t* reference, int32_t bins)
{
    for (int32_t k = 0; k < bins; ++k) {
        const int64_t re = steps[2 * k];
        const int64_t im = steps[2 * k + 1];
        const int64_t shift = shifts[k];
        const int64_t halves_re = (re * reference[2 * k] + im * reference[2 * k + 1]) >> shift;
        const int64_t halves_im = (im * reference[2 * k] - re * reference[2 * k + 1]) >> shift;
        taps[2 * k] = sat32(taps[2 * k] + ((halves_re + 1) >> 1));
        taps[2 * k + 1] = sat32(taps[2 * k + 1] + ((halves_im + 1) >> 1));
    }
}

extern "C" {

void AudioCommonFiltering(const int32_t* in, const int32_t* const* references, const int32_t* taps_q28, int32_t* out,
                          int32_t tap_count, int32_t bins)
{
    for (int32_t first = 0; first < bins; first += kBlockBins) {
        const Block block = {references, tap_count, bins, first, std::min(bins - first, kBlockBins)};
        const auto filter = sums_fit_64_bits(block, taps_q28) ? filter_block<int64_t> : filter_block<Wide>;
        filter(block, taps_q28, in + 2 * first, out + 2 * first);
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
        const int16_t* const adapting = force != 0 ? nullptr : adapt + first;
        const bool learns =
            force != 0 || std::any_of(adapting, adapting + block.count, [](int16_t on) { return on != 0; });
        if (!learns && factor_q31 == nullptr) {
            continue;
        }
        Gains gains;
        find_gains(block, uncertainty_q31 + first, error_power + first, gains);
        if (learns) {
            learn(block, gains, adapting, error + 2 * first, uncertainty_q31 + first, taps_q28);
        }
        if (factor_q31 != nullptr) {
            find_remaining_shares(block, gains, factor_q31 + first);
        }
    }
}

// ---- For hosts: nothing in the library calls these ----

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
