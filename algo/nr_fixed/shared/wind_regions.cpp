/*
 * Turns the levels of three frames into flags for the bins that wind fills, first by growing a
 * region over bins whose level rises, then by striking out bins and whole stretches. The decision
 * step alone shifts the level history, so it has to run before the slope step reads that history
 * for the same frame. The adjusted region returns to the next decision as the last region, which
 * lets a region resume beyond a gap. The slope step carries its own flags and counts between
 * frames in the caller's arrays.
 */
#include "algo/nr_fixed/shared/wind_regions.h"

#include <algorithm>

#include "algo/common/alias.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/vectors.h"

using namespace fix;

namespace {

constexpr int32_t kUnvoicedRiseDbQ15 = db_q15(1);
constexpr int kRootBins = 10;       // a region must reach below 310 Hz,
constexpr int kVoicedRootBins = 5;  // in a voiced frame below 160 Hz
constexpr int kFirstHarmonicBin = 6;

// How loud a bin must be, by region type.
constexpr int32_t kLeastMagnitude[] = {32000, 64000, 96000, 160000, 320000, 640000, 960000};
constexpr int kUsualType = 4;
constexpr int kOneSidedType = 2;
constexpr int32_t kLeastOneSidedMagnitude = 9600;
constexpr int32_t kQuietOtherMagnitude = 16000;

// A gap in the wind ends a region: a narrow one only where wind is unlikely.
struct Gap {
    int firstBin;  // where it may begin
    int bins;
};
constexpr Gap kNarrowGap = {2, 5};
constexpr Gap kWideGap = {1, 10};
constexpr int kWideWindBins = 64;
constexpr int kRecentHoldFrames = 2;

// The slope across bins.
constexpr int32_t kSteepSumDbQ15 = 4 * db_q15(3) + 3;  // of four gradients, so that their mean is above 3 dB
constexpr int32_t kFlatDbQ15 = db_q15(5);
constexpr int32_t kRaggedSquareDbQ15 = db_q15(50);
constexpr int kLeastSlopeBins = 32;
constexpr int kRaggedKeepsBins = 64;
constexpr int32_t kSlopeStartFrames = 3;
constexpr int kFirstPersistenceBin = 6;
constexpr int kMostPersistence = 10;

bool any_flag(const int16_t* flags, int n)
{
    return Zelvo_ANR_vecSum32Int16(flags, n) != 0;
}

// ---- Decision ----

void push_levels(const WindLevelHistory& history, const int32_t* levels_db_q15, int n)
{
    // Oldest first: copying in the other order would put the newest levels into all three frames.
    std::copy_n(history.middleDbQ15, n, history.oldestDbQ15);
    std::copy_n(history.newestDbQ15, n, history.middleDbQ15);
    std::copy_n(levels_db_q15, n, history.newestDbQ15);
}

void measure_rise(const WindLevelHistory& history, int last_bin, int32_t* rise_db_q15)
{
    const auto change = [&history](int k) { return int64_t{history.newestDbQ15[k]} - history.oldestDbQ15[k]; };
    rise_db_q15[0] = sat32(change(0));
    // Weights of 1, 2 and 1 across neighbouring bins: at the edge of a 2 dB stretch the last bin
    // inside gets (2 + 4 + 0) / 4 = 1.5 dB and the first one outside 0.5 dB.
    for (int k = 1; k < last_bin; ++k) {
        rise_db_q15[k] = sat32((change(k - 1) + 2 * change(k) + change(k + 1)) >> 2);
    }
    // The last bin has no upper neighbour, so weights of 1 and 2 are divided by 3; the lower
    // neighbour enters already smoothed. 6 dB in both gives (6 + 12) / 3 = 6 dB.
    rise_db_q15[last_bin] = mul_round_q31(sat32(rise_db_q15[last_bin - 1] + 2 * change(last_bin)), q31(1.0 / 3));
}

// ---- Adjustment ----

bool loud_enough(int type, int32_t magnitude, int32_t noise, int32_t other_magnitude)
{
    const bool known = type >= 0 && type < static_cast<int>(std::size(kLeastMagnitude));
    // The limit is 1.4 times the noise: a magnitude of 32000 passes against 22000 (160000 to
    // 154000) but not against 23000 (161000).
    const bool above_noise = sat32(int64_t{5} * magnitude) >= sat32(int64_t{7} * noise);
    if (above_noise && magnitude >= kLeastMagnitude[known ? type : kUsualType]) {
        return true;
    }
    // This second way in skips the noise test. 9600 passes beside 9000 at the other microphone,
    // while 20000 beside 16000 fails, as the other one must be below 16000.
    return type == kOneSidedType && magnitude >= kLeastOneSidedMagnitude &&
           other_magnitude < std::min(magnitude, kQuietOtherMagnitude);
}

// ---- Cut ----

// Clears the region behind the first such gap.
void cut_above_gap(const int16_t* wind, Gap gap, int bins, int16_t* region)
{
    for (int start = gap.firstBin; start + gap.bins < bins - 1; ++start) {
        if (!any_flag(wind + start, gap.bins)) {
            // The gap's own bins keep their flags: with wind in 0 to 19 and 25 to 59, the narrow
            // gap starts at 20 and clearing begins at 25.
            std::fill(region + start + gap.bins, region + bins, int16_t{0});
            return;
        }
    }
}

// ---- Slope ----

void measure_gradient(const WindLevelHistory& history, WindDeltaYWork& work)
{
    // Flags 0, 1, 128 and 129 are not set below and stay 0; the two at the top let bin 127 look at
    // its upper neighbour.
    std::fill_n(work.steep, kWindGradientFlags, int8_t{0});
    for (int k = 0; k < kWindBins - 2; ++k) {
        const auto gradient = [k](const int32_t* levels) { return int64_t{levels[k + 2]} - levels[k]; };
        const int32_t sum =
            sat32(gradient(history.oldestDbQ15) + 2 * gradient(history.middleDbQ15) + gradient(history.newestDbQ15));
        work.gradientDbQ15[k] = sum >> 2;
        // The gradient is stored at its lower bin, the flag at its upper one. The limit's + 3
        // covers what >> 2 drops: the sum must reach 4 * 3 dB + 4 for the mean to exceed 3 dB.
        work.steep[k + 2] = sum > kSteepSumDbQ15 ? 1 : 0;
    }
}

// The slope is judged up to the region's first bin above 1 kHz.
int slope_bins(const int16_t* region)
{
    for (int k = kLeastSlopeBins + 1; k < kWindBins; ++k) {
        if (region[k] != 0) {
            return (k + 1) | 1;
        }
    }
    return kLeastSlopeBins;
}

// The variance of the gradients, small ones counting as 0; dB squared in Q15.
int32_t raggedness_q15(WindDeltaYWork& work, int bins)
{
    // For an odd bins this equals bins - 3, the divisor: 35 gives 32, and 129 gives 126, which is
    // the whole gradient array.
    const int count = 2 * (bins / 2 - 1);
    const int divisor = bins - 3;
    int32_t* const gradient = work.gradientDbQ15;
    for (int k = 0; k < count; ++k) {
        gradient[k] = abs32(gradient[k]) < kFlatDbQ15 ? 0 : gradient[k];
    }
    work.meanDbQ15 = divide_q(Zelvo_ANR_vecSum32Int32(gradient, count), divisor << 15, 15);

    int64_t squares_q30 = 0;
    for (int k = 0; k < count; ++k) {
        const int64_t deviation = sub32(gradient[k], work.meanDbQ15);
        squares_q30 = add64(squares_q30, deviation * deviation);
    }
    // Squares of Q15 values are Q30, so the shift brings the result back to Q15.
    return sat32((squares_q30 >> 15) / divisor);
}

bool beside(const int8_t* flags, int k)
{
    return flags[k - 1] == 1 || flags[k + 1] == 1;
}

// A steep bin counts if another one is next to it, in frequency or in time.
void confirm_steep_bins(WindDeltaYWork& work, const int8_t* last_steep, int top)
{
    for (int k = 1; k <= top; ++k) {
        const bool supported = beside(work.steep, k) || beside(last_steep, k) || last_steep[k] == 1;
        work.confirmed[k] = work.steep[k] == 1 && supported ? 1 : 0;
    }
    // Only after the loop, since bin top has looked at steep[top + 1]. What remains becomes
    // last_steep for the next frame.
    std::fill(work.steep + top + 1, work.steep + kWindGradientFlags, int8_t{0});
}

void count_persistence(const int8_t* confirmed, const int8_t* last_confirmed, int top, bool ragged,
                       int16_t* persistence)
{
    for (int k = kFirstPersistenceBin; k <= top; ++k) {
        // In a ragged spectrum a bin confirmed in both frames is enough; otherwise it also needs a
        // confirmed neighbour in each of them. One miss sets the count back to 0.
        const bool persists = confirmed[k] == 1 && last_confirmed[k] == 1 &&
                              (ragged || (beside(confirmed, k) && beside(last_confirmed, k)));
        persistence[k] = static_cast<int16_t>(persists ? std::min(persistence[k] + 1, kMostPersistence) : 0);
    }
    std::fill(persistence + top + 1, persistence + kWindBins, int16_t{0});
}

}  // namespace

void AudioCommonWnRegionDecision(const int32_t* levels_db_q15, const WindLevelHistory* history, int16_t* region,
                                 int16_t harmonic_top_bin, int16_t bins, const int16_t* last_region,
                                 const int16_t* harmonics, int8_t voiced, int16_t* burst, int32_t burst_db_q15,
                                 int32_t voiced_rise_db_q15, int16_t burst_on, int16_t wide, WindDecisionWork* work)
{
    const bool with_burst = burst != nullptr && burst_on == 1;
    // Bursts may need bins up to 256, the region no more than 128; without burst flags the levels
    // past 128 are not read, whatever wide says.
    const int last_bin = with_burst && wide == 1 ? 2 * kWindBins : kWindBins;
    push_levels(*history, levels_db_q15, last_bin + 1);
    measure_rise(*history, last_bin, work->riseDbQ15);
    if (with_burst) {
        for (int k = 0; k <= last_bin; ++k) {
            burst[k] = work->riseDbQ15[k] > burst_db_q15 ? 1 : 0;
        }
    }

    const int32_t least_rise_db_q15 = voiced != 0 ? voiced_rise_db_q15 : kUnvoicedRiseDbQ15;
    for (int k = 0; k <= kWindBins; ++k) {
        work->rising[k] = work->riseDbQ15[k] >= least_rise_db_q15 ? 1 : 0;
    }

    std::fill_n(region, kWindBins + 1, int16_t{0});
    std::copy_n(work->rising, 2, region);
    // Must go upwards, as each bin rests on the two below. A rising bin may bridge a gap of one
    // bin, or resume where last_region is set, unless it is a harmonic.
    for (int k = 2; k <= std::min(bins - 1, kWindBins); ++k) {
        const bool harmonic = voiced == 1 && k <= harmonic_top_bin && harmonics[k] > 0;
        const bool bridged = region[k - 2] != 0 || (k < kWindBins && last_region[k] != 0);
        region[k] = work->rising[k] != 0 && (region[k - 1] != 0 || (bridged && !harmonic)) ? 1 : 0;
    }
    if (!any_flag(region, kRootBins)) {
        std::fill_n(region, kWindBins + 1, int16_t{0});
    }
}

void AudioCommonWnRegionAdjust(int16_t type, const int32_t* noise, const int32_t* magnitudes,
                               const int32_t* other_magnitudes, const int16_t* decision, const int8_t* voicing_history,
                               int16_t* last_decision, int16_t* last_region, int16_t* region_before_last,
                               int16_t* region, const int16_t* harmonics, int8_t voiced, int16_t* /*work*/)
{
    // A single voiced frame was a false alarm, and has cut holes into its region.
    const bool false_alarm = voicing_history[kWindVoicedBeforeLast] == 0 && voicing_history[kWindVoicedLast] == 1 &&
                             voicing_history[kWindVoicedNow] == 0;
    // In the pattern unvoiced, voiced, unvoiced, the region from before the voiced frame takes the
    // place of the last one.
    const int16_t* const earlier = false_alarm ? region_before_last : last_region;
    const bool voice_about = std::count(voicing_history, voicing_history + 3, 1) > 0;

    std::copy_n(decision, kWindBins, last_decision);
    for (int k = 0; k < kWindBins; ++k) {
        const bool suspected = last_decision[k] != 0 || earlier[k] != 0;
        const bool harmonic = voice_about && k >= kFirstHarmonicBin && harmonics[k] != 0;
        region[k] = suspected && !harmonic && loud_enough(type, magnitudes[k], noise[k], other_magnitudes[k]) ? 1 : 0;
    }
    if (voiced == 1 && !any_flag(region, kVoicedRootBins)) {
        std::fill_n(region, kWindBins, int16_t{0});
    }
    // Shifted only now: earlier points to one of these two arrays, and last_region must be saved
    // before it is overwritten.
    std::copy_n(last_region, kWindBins, region_before_last);
    std::copy_n(region, kWindBins, last_region);
}

void AudioCommonWnRegiondelete(int16_t* wind1, int16_t* wind2, int16_t* region1, int16_t* region2, int8_t voiced,
                               int16_t hold, const int16_t* coherence_q15, int16_t bins)
{
    for (int k = 0; k < bins; ++k) {
        const bool incoherent = coherence_q15[k] < kLeastCoherentQ15;
        wind1[k] = region1[k] == 1 && incoherent ? 1 : 0;
        wind2[k] = region2[k] == 1 && incoherent ? 1 : 0;
    }
    const bool wind_unlikely = (hold == 0 && Zelvo_ANR_vecSum32Int16(wind1, bins) < kWideWindBins) ||
                               (voiced == 1 && hold < kRecentHoldFrames);
    if (wind_unlikely) {
        cut_above_gap(wind1, kNarrowGap, bins, region1);
        cut_above_gap(wind2, kNarrowGap, bins, region2);
    }
    cut_above_gap(wind1, kWideGap, bins, region1);
    cut_above_gap(wind2, kWideGap, bins, region2);
}

void AudioCommonDeltaYcalc(const int8_t* voicing_history, int16_t* persistence, int8_t* last_steep,
                           int8_t* last_confirmed, int16_t* region, const WindLevelHistory* history, int32_t frames,
                           WindDeltaYWork* work, int16_t clear_all)
{
    measure_gradient(*history, *work);
    const int bins = slope_bins(region);
    const int32_t raggedness = raggedness_q15(*work, bins);
    if (raggedness > kRaggedSquareDbQ15) {
        const int kept = clear_all != 0 && voicing_history[kWindVoicedNow] != 1 ? 0 : kRaggedKeepsBins;
        std::fill(region + kept, region + kWindBins, int16_t{0});
    }

    std::fill_n(work->confirmed, kWindGradientFlags, int8_t{0});
    // In the first three frames the counts stay untouched and confirmed is stored as 0, but steep
    // is still handed on for the comparison in time.
    if (frames > kSlopeStartFrames) {
        const int top = std::min(bins + 3, kWindBins - 1);
        confirm_steep_bins(*work, last_steep, top);
        count_persistence(work->confirmed, last_confirmed, top, raggedness >= kRaggedSquareDbQ15, persistence);
    }
    std::copy_n(work->confirmed, kWindGradientFlags, last_confirmed);
    std::copy_n(work->steep, kWindGradientFlags, last_steep);
}
TALKWELL_ALIAS(TMNR_DeltaYCalc, AudioCommonDeltaYcalc);
