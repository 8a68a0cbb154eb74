// The level-dependent EQ: four regions of the spectrum, each flat, or compressed bin by bin, or with one gain
// from a curve over its level. The gains fall fast and rise slowly.
#include <algorithm>

#include "algo/chain_fixed/eq/eq_state.h"
#include "algo/chain_fixed/eq/fir_design.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/table_tools.h"

using namespace fix;
using namespace fixed_eq;

namespace {

// Weights of the old gain.
constexpr int32_t kFallSmoothingQ31 = 0x0cccccc8;  // 0.1
constexpr int32_t kRiseSmoothingQ31 = 0x59999978;  // 0.7
constexpr int32_t kHoldFrames = 10;                // for the gains to return after the last active frame

constexpr int kThresholdStepDb = 3;

constexpr std::array<int32_t, 16> thresholds_from(int first_step)
{
    constexpr double kLoudest = 14988214;
    return fixed_frame::rounded_table<int32_t, 16>(
        [first_step](int i) { return kLoudest * fixed_frame::amplitude_of_db(-kThresholdStepDb * (first_step + i)); });
}

}  // namespace

// Entry i of the downlink's table equals entry i + 1 of the uplink's, so for the same knee the
// downlink's threshold lies 3 dB lower.
constexpr std::array<int32_t, 16> Zelvo_AEQ_exp_r7 = thresholds_from(0);
constexpr std::array<int32_t, 16> Zelvo_AEQ_exp_r10 = thresholds_from(1);

namespace {

// Quarters of a dB.
struct Point {
    int32_t in;
    int32_t out;
};

struct Knees {
    Point floor, lower, upper;
};

// Turns a knee's distance below full scale and its gain, in steps of 2 dB, into a point. 20 dB
// down with a gain of 3 gives in = -80 and out = 4 * (6 - 20) = -56, which is 6 dB more. The floor
// has no gain, so the curve starts from out = in.
Knees knees_of(const AudioEqRegionTuning& t)
{
    const auto knee = [](int db_down, int gain_two_db) { return Point{-4 * db_down, 4 * (2 * gain_two_db - db_down)}; };
    return {knee(5 * t.floorFiveDbDown, 0), knee(t.lowerKneeDbDown, t.lowerKneeGainTwoDb),
            knee(t.upperKneeDbDown, t.upperKneeGainTwoDb)};
}

int32_t top_slope_q12(const AudioEqRegionTuning& tuning)
{
    return tuning.slopeQ4 * 256;
}

CurveSegment segment_from(Point from, int32_t slope_q12)
{
    // The intercept makes the line pass through the point. From (-40, -40) with a slope of 2048,
    // which is one half, it is -163840 + 81920 = -81920, or -20 in Q12.
    return {from.in, slope_q12, sat32(int64_t{from.out} * kUnityQ12 - int64_t{slope_q12} * from.in)};
}

// Two points at one level, which only a region without a curve may have, give a slope without a meaning.
CurveSegment segment_between(Point from, Point to)
{
    const int32_t run = to.in - from.in;
    const int32_t rise = to.out - from.out;
    // Equal rise and run are caught before the division, which also covers two identical points,
    // where it would be 0 / 0. in_order lets such a pair through.
    return segment_from(from, rise == run ? kUnityQ12 : divide_q(rise, run, 12));
}

bool in_order(Point from, Point to)
{
    return to.in > from.in || (to.in == from.in && to.out == from.out);
}

// Places the regions in the spectrum. Their curves are drawn once they are accepted.
Regions lay_regions(const AudioLevelEqTuning& tuning, const AudioEqFirState& s)
{
    // Upper bins are inclusive, and the last region takes whatever is left up to the last bin. An
    // edge at 1000 Hz gives 1000 * 4 / 125 = bin 32.
    Regions regions{};
    for (int r = 0; r < kAudioEqRegions; ++r) {
        regions[r].tuning = tuning.regions[r];
        // 4 / 125 bins for each Hz; the division rounds otherwise than bin_of does.
        regions[r].upperBin =
            static_cast<uint16_t>(r + 1 < kAudioEqRegions ? divide_q(tuning.upperHz[r], 125, 2) : s.bins - 1);
    }
    return regions;
}

int32_t check_regions(const Regions& regions)
{
    // A region that is in use answers for the one above it.
    for (int r = 0; r + 1 < kAudioEqRegions; ++r) {
        // A first region that holds bin 0 alone counts as empty too.
        const bool empty = regions[r + 1].upperBin <= regions[r].upperBin || (r == 0 && regions[r].upperBin == 0);
        if (regions[r].tuning.mode != kAudioEqRegionFlat && empty) {
            return kAudioEqRegionEmpty;
        }
    }
    for (const Region& region : regions) {
        const Knees knees = knees_of(region.tuning);
        if (region.tuning.mode == kAudioEqRegionCurve &&
            !(in_order(knees.floor, knees.lower) && in_order(knees.lower, knees.upper))) {
            return kAudioEqKneesOutOfOrder;
        }
    }
    return kAudioEqOk;
}

void draw_curve(Region& region, const AudioEqFirState& s, bool downlink)
{
    const Knees knees = knees_of(region.tuning);
    region.segments[0] = segment_between(knees.floor, knees.lower);
    region.segments[1] = segment_between(knees.lower, knees.upper);
    region.segments[2] = segment_from(knees.upper, top_slope_q12(region.tuning));

    // The magnitude of a tone grows with the block, and so with the rate.
    const std::array<int32_t, 16>& thresholds = downlink ? Zelvo_AEQ_exp_r10 : Zelvo_AEQ_exp_r7;
    // The knee is rounded down to a step of 3 dB: 20 dB down takes entry 6. Knees of 45 dB and
    // more share the last entry. The shift is 3 at 8 kHz, 2 at 16 kHz and 1 at 32 kHz.
    region.threshold = thresholds[std::min(region.tuning.upperKneeDbDown / kThresholdStepDb, 15)] >> (3 - s.rateIndex);
}

// The ratios go into the design as roots, so they act twice.
bool compress_bins(const Region& region, const int32_t* spectrum, int32_t exponent, int count, int32_t* gains_q24)
{
    const int32_t ratio_q12 = top_slope_q12(region.tuning);
    const int32_t offset = mul_shift(region.threshold, kUnityQ12 - ratio_q12, 12);
    // The magnitudes are put where the gains will go; each is read just before its gain replaces
    // it.
    AudioCommonQuickAmplitude(spectrum, static_cast<uint32_t>(count), 0, gains_q24);
    bool active = false;
    for (int k = 0; k < count; ++k) {
        const int32_t magnitude = shr32(gains_q24[k], exponent);
        gains_q24[k] = kUnityQ24;
        if (magnitude > region.threshold) {
            // This is threshold + ratio * (magnitude - threshold). With a ratio of one half and a
            // threshold of 1000, a magnitude of 3000 becomes 2000 and its root gain 0.667. The
            // minimum keeps a slope above 1 from raising a bin.
            const int32_t compressed = std::min(add32(mul_shift(magnitude, ratio_q12, 12), offset), magnitude);
            gains_q24[k] = divide_q(compressed, magnitude, 24);
            active = true;
        }
    }
    return active;
}

int32_t level_quarter_db(const AudioEqFirState& s, const int32_t* spectrum, int32_t exponent, int count)
{
    // At least 1, because silence has no logarithm. That puts the lowest level at about -72 dB, or
    // -289 quarters.
    const int32_t power_q24 = Zelvo_EQ_FIR_get_POWER(spectrum, exponent, s.fftLen, count, s.blockLen, &s);
    return shr_round32(10 * AudioCommonLlog10(std::max(power_q24, 1), 24), 9);
}

// Returns whether any region wants a gain.
bool find_gains(const AudioEqFirState& s, const int32_t* spectrum, int32_t exponent, int32_t* gains_q24)
{
    // Regions only ever set this, so one active region is enough, wherever it lies.
    int32_t active = 0;
    int first = 0;
    for (int r = 0; r < kAudioEqRegions; ++r) {
        const Region& region = s.level.regions[r];
        const int end = std::min(region.upperBin + 1, s.bins);
        const int count = std::max(end - first, 0);
        if (region.tuning.mode == kAudioEqRegionLimitBins) {
            active |= compress_bins(region, spectrum + 2 * first, exponent, count, gains_q24 + first) ? 1 : 0;
        } else if (region.tuning.mode == kAudioEqRegionCurve) {
            const int32_t level = level_quarter_db(s, spectrum + 2 * first, exponent, count);
            std::fill_n(gains_q24 + first, count, Zelvo_AEQ_Gain_Calc_LogDomain(level, r, &active, &s));
        } else {
            std::fill_n(gains_q24 + first, count, kUnityQ24);
        }
        // This may step backwards. With upper bins 10, 5 and 20 the second region gets no bins,
        // and the third starts at bin 6 and overwrites the first one's gains from there to bin 10.
        // Since the last region ends at the last bin, no gain is left unwritten.
        first = end;
    }
    return active != 0;
}

void smooth_gains(int32_t* smoothed_q24, const int32_t* wanted_q24, int bins)
{
    for (int k = 0; k < bins; ++k) {
        // From 1.0 towards 0.5 the first frame already reaches 0.1 * 1.0 + 0.9 * 0.5 = 0.55. On
        // the way back the next frame gets only to 0.7 * 0.55 + 0.3 = 0.685.
        const int32_t keep_q31 = smoothed_q24[k] <= wanted_q24[k] ? kRiseSmoothingQ31 : kFallSmoothingQ31;
        smoothed_q24[k] = blend_q31(smoothed_q24[k], wanted_q24[k], keep_q31);
    }
}

}  // namespace

int32_t fixed_eq::check_level_eq(const AudioLevelEqTuning& tuning, const AudioEqFirState& s)
{
    return check_regions(lay_regions(tuning, s));
}

int32_t Zelvo_AEQ_SetParams(AudioEqFirState* state, int32_t direction, const AudioEqFirParams* params)
{
    // Laid out in a local copy, so a refused set leaves the state as it was. The smoothed gains
    // aren't touched even by an accepted one, and the next active frame goes on from them.
    const Regions regions = lay_regions(unpack_eq_params(*params).level, *state);
    if (const int32_t code = check_regions(regions); code != kAudioEqOk) {
        return code;
    }
    LevelEq& level = state->level;
    level.params = params->level;
    level.holdFrames = 0;
    level.regions = regions;
    for (Region& region : level.regions) {
        draw_curve(region, *state, direction != 0);
    }
    return kAudioEqOk;
}

int32_t Zelvo_AEQ_GetParams(const AudioEqFirState* state, AudioEqFirParams* params)
{
    params->level = state->level.params;
    return kAudioEqOk;
}

int32_t Zelvo_AEQ_Gain_Calc_LogDomain(int32_t level_quarter_db, int32_t region, int32_t* active,
                                      const AudioEqFirState* state)
{
    const auto& segments = state->level.regions[region].segments;
    // From the top segment down, so the first one that starts below the level is the right one. A
    // level at or under the floor finds none and keeps unity. With the upper knee at (-40, -40)
    // and a slope of one half, a level of -20 comes out at -30, a gain of -10 quarters or -2.5 dB.
    for (auto segment = std::rbegin(segments); segment != std::rend(segments); ++segment) {
        if (level_quarter_db > segment->above) {
            const int64_t out_q12 = int64_t{segment->slopeQ12} * level_quarter_db + segment->interceptQ12;
            *active = 1;
            return Zelvo_EQ_FIR_get_gain(sat32(shr_round64(out_q12, 12) - level_quarter_db), 2);
        }
    }
    return kUnityQ24;
}

int32_t Zelvo_AEQ_Apply(int32_t* spectrum, const int32_t* exponent, AudioEqFirState* state, int32_t* work)
{
    AudioEqFirState& s = *state;
    LevelEq& level = s.level;
    if (s.fftLen / 2 + 1 > kMaxBins) {
        return kAudioEqSpectrumTooLong;
    }
    // An active frame sets the count to 10. The next nine quiet frames still smooth and may
    // filter; the tenth reaches zero and leaves the spectrum alone. By then a gain has covered all
    // but 0.7^9, about 4 percent, of its way back to unity.
    level.holdFrames = find_gains(s, spectrum, *exponent, work) ? kHoldFrames : std::max(level.holdFrames - 1, 0);
    if (level.holdFrames == 0) {
        return kAudioEqOk;
    }
    // Comes before the check of activity, so the gains keep following the signal while the filter
    // is held off.
    smooth_gains(level.gainsQ24, work, s.bins);
    if (level.params.onlyWhileActive == 1 && level.activity == 0) {
        return kAudioEqOk;
    }
    auto* const response_q13 = reinterpret_cast<int16_t*>(work);
    // The design overwrites the wanted gains in the work area, which the smoothing has finished
    // with. The smoothed gains stay in the state for the next frame.
    Zelvo_DEQ_Init_Coe_FFT_common(response_q13, level.gainsQ24, s.rateHz, kAdaptiveQ, 0, work);
    Zelvo_DEQ_FIR_Filter_Q(spectrum, response_q13, kAdaptiveQ, s.bins);
    return kAudioEqOk;
}

// ---- For hosts: nothing in the library calls these ----

int32_t Zelvo_AEQ_CheckParams(const AudioEqFirState* state)
{
    return check_regions(state->level.regions);
}
