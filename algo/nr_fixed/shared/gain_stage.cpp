// Applies a reducer's gains; measures a level; finds pauses.
#include "algo/nr_fixed/shared/gain_stage.h"

#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/bin_math.h"
#include "algo/nr_fixed/shared/coherence.h"
#include "algo/nr_fixed/shared/vectors.h"

using namespace fix;
using namespace per_bin;

namespace {

constexpr int32_t kMostUnvoicedQ15 = 3931;  // 0.12

// At 32 kHz, stretches of 1 kHz by their first bin.
constexpr int kStretchBins = 32;
constexpr int kFiveKhzBin = 160;
constexpr int kSixKhzBin = 192;
constexpr int kSevenKhzBin = 224;
// With five bits off, a word is at most 2^26, so twice the sum of a stretch's 64 squares stays
// within 2^59. Callers that compare with reference_level need the same shift.
constexpr int16_t kEnergyShift = 5;

// The level meter.
constexpr int kLevelBins = 128;
constexpr int32_t kLevelOffsetDbQ15 = db_q15(6.0) - db_q15(90.3);
constexpr int32_t kLevelKeepQ15 = q15(0.98);

// The pause detector: ratios of magnitude to noise, below and above 1.6 kHz.
constexpr int kFirstSppBin = 2;
constexpr int kFirstUpperSppBin = 50;
constexpr int32_t kSpeechRatioQ15 = 82309;      // 10^0.4
constexpr int32_t kLowerPauseRatioQ15 = 34709;  // 10^0.025
constexpr int32_t kUpperPauseRatioQ15 = 41252;  // 10^0.1
// The counters start here instead of at 0, so a signal that begins with a pause is reported in
// frame 14, when 12 + 14 exceeds 25, and not in frame 26.
constexpr int16_t kFirstPauseFrames = 12;
constexpr int16_t kPauseFrames = 25;

int64_t stretch_energy(const int32_t* spectrum, int first_bin)
{
    return AudioTmnrSumPower64BitFp(spectrum + 2 * first_bin, kEnergyShift, kStretchBins);
}

// Dividing sums instead of averaging ratios keeps a single bin with hardly any noise from deciding
// the result.
int32_t ratio_of_sums_q15(const int32_t* numerators, const int32_t* denominators, int first, int end)
{
    return divide_q(sum32(numerators, first, end), sum32(denominators, first, end), 15);
}

int16_t count_while(bool condition, int16_t count)
{
    return condition ? add16(count, 1) : int16_t{0};
}

}  // namespace

// Scales all bins by their floored gains first. At 32 kHz it then measures the scaled output and
// does the top 32 bins again from a saved copy of the input, with a limit on their gains. The
// speech, residual and weighted SNR come from the gains before that limit.
int64_t AudioCommonCalcNrSpec(int16_t floor_q15, int32_t* residual, uint16_t features, int32_t voicing_q15,
                              int32_t* reference_level, const int32_t* in, int32_t* out, const int32_t* magnitudes,
                              int32_t* speech, const int32_t* posterior_q15, int32_t* weighted_snr_q15,
                              const int16_t* gains_q15, int16_t bins, int16_t rate_index, int16_t plain)
{
    const int top = bins - kStretchBins;
    // Saved because out may be the same array as in, and the top bins are scaled a second time
    // from their original values. The extra bin is the last one, at index bins.
    int32_t top_in[2 * (kStretchBins + 1)];
    std::copy_n(in + 2 * top, std::size(top_in), top_in);

    const bool complement = plain == 0 && (features & kNrSpecComplementBit) != 0;
    const auto gain_of = [=](int k) { return std::max(gains_q15[k], floor_q15); };
    // The complement of a gain of 24575 is 8192: three quarters kept leave one quarter removed.
    const auto applied = [complement](int32_t gain_q15) { return complement ? kMax16 - gain_q15 : gain_q15; };
    // The last bin has no gain of its own and borrows that of its neighbour.
    const auto scale_last_bin = [&](int16_t cap_q15) {
        scale_bin_q15(top_in + 2 * kStretchBins, plain == 1 ? 0 : applied(std::min(gain_of(bins - 1), cap_q15)),
                      out + 2 * bins);
    };

    for (int k = 0; k < bins; ++k) {
        speech[k] = times_gain(magnitudes[k], gain_of(k));
    }
    // Always in place: with two pointers that may be the same, the loop would not be vector code.
    if (in != out) {
        std::copy_n(in, 2 * bins, out);
    }
    for (int k = 0; k < bins; ++k) {
        times_gain(Bin::of(out, k), applied(gain_of(k))).store(out, k);
    }
    scale_last_bin(kMax16);
    if (voicing_q15 <= kMostUnvoicedQ15) {
        for (int k = 0; k < bins; ++k) {
            residual[k] = magnitudes[k] - speech[k];
        }
    }
    if (plain == 0) {
        for (int k = 0; k < bins; ++k) {
            weighted_snr_q15[k] = times_gain(posterior_q15[k], gain_of(k));
        }
    }
    // At the other rates reference_level is not written.
    if (rate_index != kRateIndex32k) {
        return 0;
    }

    const int64_t energy = stretch_energy(out, kFiveKhzBin);
    const int32_t allowed = sqrt64(energy);
    const int32_t top_level = sqrt64(stretch_energy(out, kSevenKhzBin));
    // The limit is the level of 5...6 kHz over that of the top: 1000 against 4000 gives 8192, a
    // quarter. The + 1 keeps the divisor above 0 and the quotient below 1.0 when the top is the
    // quieter one. Silence in 5...6 kHz gives 0, which the floor replaces.
    const int16_t cap_q15 = std::max(floor_q15, sat16(divide_q(allowed, std::max(top_level, add32(allowed, 1)), 15)));
    // The limit replaces larger gains and is not multiplied in: with a limit of 0.25, a gain of
    // 0.5 becomes 0.25 and one of 0.2 stays.
    for (int k = top; k < bins; ++k) {
        scale_bin_q15(top_in + 2 * (k - top), applied(std::min(gain_of(k), cap_q15)), out + 2 * k);
    }
    scale_last_bin(cap_q15);
    *reference_level = std::min(allowed, sqrt64(stretch_energy(out, kSixKhzBin)));
    return energy;
}

void AudioCommonCalcSpecDb(int32_t* level_db_q15, int32_t frames, const int32_t* magnitudes, int16_t smooth)
{
    // Twice the sum of 128 squares over 256 is their mean.
    const int64_t energy = energy2_64(magnitudes, kLevelBins) >> 8;
    const int headroom = headroom64(energy);
    const int32_t now_db_q15 = add32(
        AudioCommon10xlog10Sq(high32(shl64(energy, headroom)), static_cast<int16_t>(headroom - 20)), kLevelOffsetDbQ15);
    *level_db_q15 = smooth != 0 && frames >= 2 ? smooth_q15(*level_db_q15, now_db_q15, kLevelKeepQ15) : now_db_q15;
}

// Compares held magnitudes with smoothed noise in two bands and counts the frames in which each
// band stays near the noise. The state, counters included, must be passed on unchanged from frame
// to frame.
int16_t AudioCommonSpp(int32_t* smoothed_noise, int32_t* held_magnitudes, int16_t* counters, int32_t frames,
                       const int32_t* magnitudes, const int32_t* noise, int32_t* scratch)
{
    int16_t& lower_frames = counters[0];
    int16_t& upper_frames = counters[1];
    if (frames == 1) {
        std::copy_n(noise, kSppBins, smoothed_noise);
        std::fill_n(held_magnitudes, kSppBins, 0);
        lower_frames = upper_frames = kFirstPauseFrames;
    }

    int32_t* const noise_now = scratch;
    int32_t* const magnitudes_now = scratch + kSppBins;
    Zelvo_ANR_SmoothMagSpec(noise, kSppBins, noise_now);
    Zelvo_ANR_SmoothMagSpec(magnitudes, kSppBins, magnitudes_now);
    for (int k = 0; k < kSppBins; ++k) {
        // Halving before adding leaves no sum that could overflow.
        smoothed_noise[k] = (smoothed_noise[k] >> 1) + (noise_now[k] >> 1);
        // Rises at once and falls by half the distance: from 800, a magnitude of 1000 gives 1000,
        // and one of 200 gives 500. Short gaps in speech therefore do not look like a pause.
        held_magnitudes[k] = std::max((held_magnitudes[k] >> 1) + (magnitudes_now[k] >> 1), magnitudes_now[k]);
    }
    const int32_t lower_q15 = ratio_of_sums_q15(held_magnitudes, smoothed_noise, kFirstSppBin, kFirstUpperSppBin);
    const int32_t upper_q15 = ratio_of_sums_q15(held_magnitudes, smoothed_noise, kFirstUpperSppBin, kSppBins);

    // It takes less to stay in a pause than to begin one.
    if (lower_frames > 0 && lower_q15 > kSpeechRatioQ15) {
        // Speech in the lower band ends the count of both bands at once.
        lower_frames = upper_frames = 0;
        return 0;
    }
    // A running count has passed the test against 2.5 above and simply goes on; a new one needs a
    // ratio of at most 1.06. A ratio of 1.5 thus prolongs a pause but cannot begin one.
    lower_frames = count_while(lower_frames > 0 || lower_q15 <= kLowerPauseRatioQ15, lower_frames);
    upper_frames =
        count_while(upper_frames > 0 ? upper_q15 <= kSpeechRatioQ15 : lower_q15 < kUpperPauseRatioQ15, upper_frames);
    return lower_frames > kPauseFrames && upper_frames > kPauseFrames ? 1 : 0;
}
