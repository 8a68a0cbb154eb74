/*
 * Fixed-point rules that take a spectrum to band gains and back. Bin powers become band
 * magnitudes. Those feed the minimum trackers behind a Minima view, and, divided by the noise,
 * give SNRs, speech presence and Wiener gains. For minima, smooth_for_minima must come first in a
 * frame, then start_minima or track_minima, then advance_window, as each reads what the one before
 * wrote. The gain rule carries `memory_q15` from frame to frame: ANR_Calc_Xi_postSnr and
 * ANR_Calc_GH1 read last frame's value, and ANR_CalcEterm must run last to renew it. Scratch
 * arrays hold kAnrMaxBands values, so callers must keep to that limit.
 */
#include "algo/nr_fixed/shared/band_rules.h"

#include <algorithm>
#include <span>

#include "algo/common/constmath.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/bin_math.h"
#include "algo/nr_fixed/shared/vectors.h"

using namespace fix;
using namespace per_bin;

namespace {

// The first detector.
constexpr int kMostStalledFrames = 5;
constexpr int32_t kBackgroundTakeQ15 = q15(0.2);
constexpr int32_t kLeastBackgroundDbQ15 = db_q15(-25);
constexpr int32_t kSilentBassDbQ15 = -800000;  // -24.4 dB

// Minima and presence.
constexpr int kWindowFrames = 15;
constexpr int32_t kMinimumUnderTone = 1000;
constexpr int32_t kSureSmoothedRatioQ15 = 39321;  // 1.2
constexpr int32_t kSureRatioQ15 = 52428;          // 1.6
// This must equal kSureRatioQ15 + 1 - 1.0, here 52428 + 1 - 32768 = 19661, or ramp_presence no
// longer falls to 0 at a ratio of 1.0. Change the two together.
constexpr int32_t kRampWidthQ15 = 19661;          // 0.6
constexpr int32_t kLargestExponentQ15 = 744219330;

// The gain rule.
constexpr int32_t kFirstPriorKeepQ15 = 31129;     // 0.95
constexpr int32_t kSmoothedPriorKeepQ15 = 22937;  // 0.7
constexpr int32_t kLeastFirstPriorQ15 = 105;      // -25 dB
constexpr int32_t kLeastPriorQ15 = 184;           // -22.5 dB
constexpr int32_t kAbsentDbQ15 = db_q15(-10);
constexpr int32_t kPresentDbQ15 = db_q15(-5);
// This and the next limit lie just outside kAbsentDbQ15 and kPresentDbQ15, so the shortcut in
// presence_of_prior gives what the logarithm and ramp would. Move them along with those levels.
constexpr int32_t kSurelyAbsentPriorQ15 = q15(0.099);  // -10.04 dB
constexpr int32_t kSurelyPresentPriorQ15 = q15(0.32);  // -4.95 dB
constexpr int32_t kRampTopQ15 = 32604;                 // 0.995
// The least gain falls between these squared noise magnitudes, over 2^15.
constexpr int32_t kWeakNoiseSquare = 1638400;
constexpr int32_t kLoudNoiseSquare = 16384000;

constexpr std::array<int16_t, 33> pow2_table()
{
    std::array<int16_t, 33> table{};
    for (size_t k = 0; k < table.size(); ++k) {
        // The last entry would be 2.0, or 32768 in Q14, and is held at 32767 to fit 16 bits. It
        // exists so that zelvo_anr_powe can read the entry after number 31.
        table[k] = sat16(constmath::round(16384 * constmath::exp2(static_cast<double>(k) / 32)));
    }
    return table;
}

// The decision-directed estimate: what the posterior has over 1.0, drawn towards the memory.
int32_t prior_snr_q15(int32_t posterior_q15, int32_t memory_q15, int32_t keep_q15)
{
    // A posterior below 1.0 counts as no excess at all, so the estimate then decays towards 0 and
    // can't turn negative.
    return smoothed(memory_q15, std::max(posterior_q15, kOneQ15) - kOneQ15, keep_q15);
}

}  // namespace

constexpr std::array<int16_t, 33> zelvo_anr_pow2table = pow2_table();
const std::array<int32_t, 3> zelvo_anr_glRexp = {27820, 27820, 27820};  // 0.849
const std::array<int32_t, 3> zelvo_anr_logXi = {33423, 33423, 33423};   // 1.02

// Works as 2^(1.4427 x): the whole octaves become a shift, the top five bits of the fraction pick
// a table entry, and the low ten interpolate to the next. For x = 1.0 there are 47274 / 32768
// octaves, that is one octave, entry 14 and a remainder of 170. Between 22188 and 22674 this gives
// 1459400448 in Q30, and a shift by 14 leaves 89075, or 2.718.
int32_t zelvo_anr_powe(int32_t x_q15)
{
    if (x_q15 <= 0) {
        return kOneQ15;
    }
    const int32_t octaves_q15 = scale_q15(x_q15, qn(1.4427, 15));
    const size_t entry = (octaves_q15 >> 10) & 31;
    const int32_t step = zelvo_anr_pow2table[entry + 1] - zelvo_anr_pow2table[entry];
    // The sum stays below 32767 * 2^16, the value of the last entry, so it fits 32 bits.
    const int32_t power_q30 = (zelvo_anr_pow2table[entry] << 16) + step * ((octaves_q15 & 1023) << 6);
    return shr_round32(power_q30, 15 - (octaves_q15 >> 15));
}

void zelvo_anr_vec_powe(const int32_t* x_q15, int32_t n, int32_t* out_q15)
{
    for (int32_t i = 0; i < n; ++i) {
        out_q15[i] = zelvo_anr_powe(x_q15[i]);
    }
}

int16_t zelvo_anr_CalcNoisyPow(const int32_t* spectrum, int32_t* power, int32_t n, int16_t e, void* /*scratch*/)
{
    // Squaring twice is cheaper than storing 64-bit powers; only the top bit of the largest matters.
    const auto power_of = [spectrum](int32_t k) {
        return static_cast<uint64_t>(int64_t{spectrum[2 * k]} * spectrum[2 * k]) +
               static_cast<uint64_t>(int64_t{spectrum[2 * k + 1]} * spectrum[2 * k + 1]);
    };
    uint64_t bits = 0;
    for (int32_t k = 0; k < n; ++k) {
        // The OR of all powers has the same top bit as the largest one, which is all that the
        // choice of the shift needs.
        bits |= power_of(k);
    }
    const int headroom = headroom64(static_cast<int64_t>(std::min<uint64_t>(bits, kMax64)));
    // The last term adds one more shift when the returned exponent would be odd, because
    // magnitudes_of_powers halves it. With a headroom of 22 and e = 12, a shift of 11 would leave
    // 1, so it becomes 12 and the exponent 0.
    const int shift = 33 - headroom + ((e + headroom - 33) & 1);
    if (shift > 0) {
        const uint64_t half = uint64_t{1} << (shift - 1);
        for (int32_t k = 0; k < n; ++k) {
            power[k] = static_cast<int32_t>((power_of(k) + half) >> shift);
        }
    } else {
        for (int32_t k = 0; k < n; ++k) {
            power[k] = static_cast<int32_t>(power_of(k) << -shift);
        }
    }
    return sat16(e - shift);
}

int32_t Zelvo_ANR_sumEnergy_Mag(const int32_t* power, int32_t n, int16_t power_exponent)
{
    // Powers are added before the one root is taken, so this is the root of the band's power and
    // not a sum of bin magnitudes.
    const int32_t sum = sum32(power, 0, n);
    int32_t magnitude = 0;
    anr::magnitudes_of_powers(&sum, 1, power_exponent, &magnitude);
    return magnitude;
}

void zelvo_anr_GetNrSpec(int32_t length, const int16_t* gains_q15, const int32_t* spectrum, int32_t* out)
{
    // The bin at length / 2 is included, so a length of 512 needs 257 gains.
    for (int32_t k = 0; k <= length / 2; ++k) {
        times_gain(Bin::of(spectrum, k), gains_q15[k]).store(out, k);
    }
}

void ANR_Calc_Xi_postSnr(const int32_t* magnitude, const int32_t* noise, const int32_t* memory_q15, int32_t n,
                         int32_t* posterior_q15, int32_t* smoothed_prior_q15)
{
    AudioCommonVecvec2iLdivideQ(magnitude, noise, 15, n, posterior_q15);
    for (int32_t b = 0; b < n; ++b) {
        // The division gives a ratio of magnitudes, and squaring makes it one of powers: a
        // magnitude of twice the noise becomes 4.0, an excess of 3.0.
        posterior_q15[b] = squared_q15(posterior_q15[b]);
        const int32_t prior_q15 =
            std::max(prior_snr_q15(posterior_q15[b], memory_q15[b], kFirstPriorKeepQ15), kLeastFirstPriorQ15);
        smoothed_prior_q15[b] = smoothed(smoothed_prior_q15[b], prior_q15, kSmoothedPriorKeepQ15);
    }
}

void ANR_CalcSnrDb(const int32_t* snr_q15, int32_t n, int32_t* levels_db_q15)
{
    for (int32_t b = 0; b < n; ++b) {
        levels_db_q15[b] = snr_q15[b] > 0 ? AudioCommon10log10(snr_q15[b]) : db_q15(-100);
    }
}

void ANR_CalcSnrDbProb(int32_t* presence_q15, int32_t n, int32_t low_db_q15, int32_t high_db_q15,
                       const int32_t* levels_db_q15)
{
    for (int32_t b = 0; b < n; ++b) {
        const int64_t level = levels_db_q15[b];
        if (level <= low_db_q15) {
            presence_q15[b] = 0;
        } else if (level >= high_db_q15) {
            presence_q15[b] = kOneQ15;
        } else {
            // The product needs 64 bits: a span of 5 dB is 163840, and times 32604 it exceeds
            // 2^31. The divisor is positive here even if the caller's limits coincide or are
            // swapped, as one of the branches above then takes every level.
            presence_q15[b] =
                static_cast<int32_t>((level - low_db_q15) * kRampTopQ15 / (int64_t{high_db_q15} - low_db_q15));
        }
    }
}

void ANR_CalcMinGain(const int32_t* noise, int16_t* floor_q15, int32_t n, int32_t offset_q15)
{
    for (int32_t b = 0; b < n; ++b) {
        const int32_t square = std::clamp(squared_q15(noise[b]), kWeakNoiseSquare, kLoudNoiseSquare);
        // The floor falls linearly with the noise power, not with its magnitude. At the weak end
        // (16384000 - 1638400) >> 13 adds 1800, or 0.055; at the loud end nothing is added.
        floor_q15[b] = sat16(add32(offset_q15, (kLoudNoiseSquare - square) >> 13));
    }
}

void ANR_Calc_GH1(int32_t* posterior_q15, const int16_t* weights_q15, int16_t keep_q15, int32_t n, int32_t* memory_q15,
                  int16_t* wiener_q15)
{
    int32_t prior_q15[kAnrMaxBands] = {};
    for (int32_t b = 0; b < n; ++b) {
        posterior_q15[b] = times_gain(posterior_q15[b], weights_q15[b]);
        prior_q15[b] = std::max(prior_snr_q15(posterior_q15[b], memory_q15[b], keep_q15), kLeastPriorQ15);
        // From here `memory_q15` is the divisor of the Wiener gain and no longer last frame's SNR.
        // With a weighted posterior of 3.0, a memory of 1.0 and a keep of 0.5, the prior is 1.5,
        // the memory 2.5 and the gain 0.6.
        memory_q15[b] = add32(prior_q15[b], kOneQ15);
    }
    AudioCommonVecvec2sLdivideQ(prior_q15, memory_q15, 15, n, wiener_q15);
}

void ANR_CalcEterm(const int16_t* wiener_q15, const int32_t* posterior_q15, const int32_t* presence_q15,
                   int16_t threshold_q15, const int16_t* floor_q15, int32_t n, int32_t* memory_q15, int16_t* gains_q15)
{
    for (int32_t b = 0; b < n; ++b) {
        gains_q15[b] = presence_q15[b] > threshold_q15 ? std::max(floor_q15[b], wiener_q15[b]) : floor_q15[b];
        // Uses the Wiener gain even where the floor was chosen, so the floor doesn't feed into the
        // next frame's prior. A posterior of 3.0 and a gain of 0.6 leave 1.08.
        memory_q15[b] = times_gain(posterior_q15[b], mul_round_q15(wiener_q15[b], wiener_q15[b]));
    }
}

void Zelvo_ANR_Wiener_Gain(const int32_t* prior_q15, int32_t n, int16_t* gains_q15)
{
    constexpr int32_t kBlock = 64;  // even, as the division works on pairs
    int32_t one_more_q15[kBlock] = {};
    for (int32_t first = 0; first < n; first += kBlock) {
        // The last block may be shorter: 150 values go as 64, 64 and 22.
        const int32_t count = std::min(kBlock, n - first);
        for (int32_t i = 0; i < count; ++i) {
            one_more_q15[i] = add32(prior_q15[first + i], kOneQ15);
        }
        AudioCommonVecvec2sLdivideQ(prior_q15 + first, one_more_q15, 15, count, gains_q15 + first);
    }
}

void ANR_Smooth_AEint32(int32_t* state, const int32_t* fresh, int16_t keep_q15)
{
    state[0] = smooth_q15(state[0], fresh[0], keep_q15);
    state[1] = smooth_q15(state[1], fresh[1], keep_q15);
}

namespace anr {

void magnitudes_of_powers(const int32_t* sums, int n, int power_exponent, int32_t* magnitudes)
{
    // The root comes in Q16 and is |X| * 2^(exponent / 2 - 6).
    AudioCommonVecSqrti32(sums, 0, sat16(power_exponent / 2 + 16 - 6 - kAnrMagnitudeBits), n, magnitudes);
}

void smooth_over_time_and_bands(int32_t* memory, const int32_t* fresh, int n, int32_t take_q15)
{
    int32_t moved[kAnrMaxBands] = {};
    for (int b = 0; b < n; ++b) {
        // Here the weight belongs to the fresh value, whereas smooth_for_minima gives it to the
        // old one.
        moved[b] = smoothed(fresh[b], memory[b], take_q15);
    }
    Zelvo_ANR_SmoothMagSpec(moved, n, memory);
}

void restart_if_stalled(SteadyCount& count)
{
    // A count at its limit stands still without having stalled.
    const bool stalled = count.frames == count.previousFrames && count.frames != kMax16;
    // A single change of the count ends the run, so only consecutive stalled frames add up.
    count.stalledFrames = stalled ? add16(count.stalledFrames, 1) : int16_t{0};
    if (count.stalledFrames > kMostStalledFrames) {
        count = {};
    }
    count.previousFrames = count.frames;
}

OctaveLevels measure_octaves(const int32_t* energies, int32_t frames, int32_t* background_db_q15, SteadyCount& count)
{
    OctaveLevels levels;
    AudioCommonVec10log10(levels.eachDbQ15, kOctaves, energies);
    if (frames <= kBackgroundStartFrames) {
        // Must come before the rise is taken: with the background equal to the frame, the rise is
        // 0 during these frames.
        std::ranges::copy(levels.eachDbQ15, background_db_q15);
        count.previousFrames = count.frames;
    }
    levels.sumDbQ15 = Zelvo_ANR_vecSum32Int32(levels.eachDbQ15, kOctaves);
    levels.riseDbQ15 = sub32(levels.sumDbQ15, Zelvo_ANR_vecSum32Int32(background_db_q15, kOctaves));
    levels.silentBass = levels.eachDbQ15[0] < kSilentBassDbQ15;
    return levels;
}

void follow_background(int32_t* background_db_q15, const int32_t* levels_db_q15)
{
    for (int k = 0; k < kOctaves; ++k) {
        // The limit applies to the level before smoothing, so a lower background climbs to it
        // gradually: from -40 dB a frame at -60 dB moves it to -37 dB.
        background_db_q15[k] =
            smooth_q15(std::max(levels_db_q15[k], kLeastBackgroundDbQ15), background_db_q15[k], kBackgroundTakeQ15);
    }
}

void smooth_for_minima(const Minima& minima, const int32_t* magnitude, int32_t frames, int32_t keep_q15)
{
    int32_t fresh[kAnrMaxBands];
    Zelvo_ANR_SmoothMagSpec(magnitude, minima.bands, fresh);
    // A weight of 0 takes the fresh values whole, so what the vector held before the first frames
    // doesn't matter.
    const int32_t keep = frames < 2 ? 0 : keep_q15;
    const Minima m = minima;
    for (int b = 0; b < m.bands; ++b) {
        m.smoothed[b] = smoothed(m.smoothed[b], fresh[b], keep);
    }
}

void start_minima(const Minima& minima, bool tonal)
{
    for (int b = 0; b < minima.bands; ++b) {
        minima.slow[b] = minima.window[b] = tonal ? kMinimumUnderTone : minima.smoothed[b];
    }
    for (int slot = 0; slot < kAnrStoredMinima; ++slot) {
        // Every row is filled, since advance_window takes the minimum over all of them, including
        // those no window has reached yet. A low start therefore lasts: in bands that don't rise,
        // it leaves `slow` only when the ninth window ends.
        std::copy_n(minima.slow, minima.bands, minima.stored + slot * minima.rowWords);
    }
}

void track_minima(const Minima& minima, int first_rising, int32_t rise_q15)
{
    const Minima m = minima;
    for (int32_t* const tracker : {m.slow, m.window}) {
        for (int b = 0; b < m.bands; ++b) {
            tracker[b] = std::min(tracker[b], m.smoothed[b]);
        }
        for (int b = first_rising; b < m.bands; ++b) {
            // After the minimum above, the tracker is at most the smoothed magnitude, so this step
            // can only raise it. At a rise of 0.01, a tracker of 1000 under a magnitude of 3000
            // becomes 1020.
            tracker[b] = smoothed(m.smoothed[b], tracker[b], rise_q15);
        }
    }
}

void advance_window(const Minima& minima)
{
    if (++*minima.windowFrames < kWindowFrames) {
        return;
    }
    *minima.windowFrames = 0;
    // The finished window must be stored before `slow` is rebuilt below, or its minimum would be
    // missing from it.
    std::copy_n(minima.window, minima.bands, minima.stored + *minima.slot * minima.rowWords);
    *minima.slot = static_cast<int16_t>((*minima.slot + 1) % kAnrStoredMinima);

    // Rebuilding from the rows is what lets `slow` rise again once an old minimum has been
    // overwritten. Between rebuilds track_minima lowers it directly, so it spans 120 to 134
    // frames.
    std::copy_n(minima.stored, minima.bands, minima.slow);
    for (int slot = 1; slot < kAnrStoredMinima; ++slot) {
        for (int b = 0; b < minima.bands; ++b) {
            minima.slow[b] = std::min(minima.slow[b], minima.stored[slot * minima.rowWords + b]);
        }
    }
    std::copy_n(minima.smoothed, minima.bands, minima.window);
}

void ramp_presence(const Minima& minima, const int32_t* magnitude, int32_t bias_q7, int16_t* presence_q15)
{
    const int n = minima.bands;
    int32_t reference[kAnrMaxBands] = {};
    for (int b = 0; b < n; ++b) {
        // A minimum of 0 counts as 1, which keeps the divisor above 0 for a bias of 1.0 (128) or
        // more.
        reference[b] = sat32((int64_t{std::max(minima.slow[b], 1)} * bias_q7) >> 7);
    }
    int32_t ratio_q15[kAnrMaxBands];
    int32_t smoothed_ratio_q15[kAnrMaxBands];
    AudioCommonVecvec2iLdivideQ(magnitude, reference, 15, n, ratio_q15);
    AudioCommonVecvec2iLdivideQ(minima.smoothed, reference, 15, n, smoothed_ratio_q15);
    for (int b = 0; b < n; ++b) {
        const bool sure = smoothed_ratio_q15[b] > kSureSmoothedRatioQ15 || ratio_q15[b] > kSureRatioQ15;
        // The clamp keeps this between 1 and 19661, so the product with 1.0 on the next line fits
        // 32 bits.
        const int32_t short_of_sure = kSureRatioQ15 + 1 - std::clamp(ratio_q15[b], kOneQ15, kSureRatioQ15);
        // A ratio of 1.3 (42598) is 9831 short, which gives 32767 - 16384 = 16383, or one half. At
        // 1.0 the difference is -1, hence the limit at 0.
        const int32_t ramp = std::max(kMax16 - short_of_sure * kOneQ15 / kRampWidthQ15, 0);
        presence_q15[b] = sure ? kMax16 : static_cast<int16_t>(ramp);
    }
}

void gaussian_presence(const Minima& minima, const int32_t* magnitude, const int32_t* noise, int table_index,
                       int16_t* presence_q15)
{
    const int n = minima.bands;
    const auto entry = static_cast<size_t>(std::clamp<int>(table_index, 0, zelvo_anr_glRexp.size() - 1));
    int32_t divisor[kAnrMaxBands] = {};
    for (int b = 0; b < n; ++b) {
        // The larger of the two estimates is the divisor, so a noise estimate that lags below the
        // tracked minimum doesn't raise the presence.
        divisor[b] = std::max(minima.slow[b], noise[b]);
    }
    int32_t odds_q15[kAnrMaxBands];
    AudioCommonVecvec2iLdivideQ(magnitude, divisor, 15, n, odds_q15);
    const int32_t noise_odds_q15 = zelvo_anr_powe(zelvo_anr_logXi[entry]);
    for (int b = 0; b < n; ++b) {
        const int32_t exponent_q15 = scale_q15(squared_q15(odds_q15[b]), zelvo_anr_glRexp[entry]);
        odds_q15[b] = std::min(exponent_q15, kLargestExponentQ15);
    }
    zelvo_anr_vec_powe(odds_q15, n, odds_q15);
    for (int b = 0; b < n; ++b) {
        divisor[b] = add32(odds_q15[b], noise_odds_q15);
    }
    // Presence is e^x / (e^x + e^1.02), with x = 0.849 times the squared ratio. A ratio of 1 gives
    // 2.34 / 5.11 = 0.46, and a ratio of 2 gives 29.8 / 32.6 = 0.92.
    AudioCommonVecvec2sLdivideQ(odds_q15, divisor, 15, n, presence_q15);
}

void presence_of_prior(int32_t* prior_then_presence_q15, int n)
{
    // Most bands are well off the ramp, and need no logarithm.
    for (int32_t& value_q15 : std::span(prior_then_presence_q15, n)) {
        if (value_q15 <= kSurelyAbsentPriorQ15) {
            value_q15 = 0;
        } else if (value_q15 >= kSurelyPresentPriorQ15) {
            value_q15 = kOneQ15;
        } else {
            // The value is replaced first by its level and then by its presence: 0.18 becomes
            // -7.45 dB and then about 0.51.
            ANR_CalcSnrDb(&value_q15, 1, &value_q15);
            ANR_CalcSnrDbProb(&value_q15, 1, kAbsentDbQ15, kPresentDbQ15, &value_q15);
        }
    }
}

}  // namespace anr
