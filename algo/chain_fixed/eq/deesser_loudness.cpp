// Zwicker's loudness: each critical band has a core loudness, and masks the bands above it along a slope.
//
//   sone/Bark |    ___
//             | __|   \__     ____
//             ||         \___|    \_
//             +----------------------- Bark
#include <algorithm>

#include "algo/chain_fixed/eq/deesser_state.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"

using namespace fix;

namespace fixed_deesser {
namespace {

constexpr int kLowCriticalBands = 3;
constexpr int kLowGroupEnds[kLowCriticalBands] = {6, 9, kLowThirdOctaves};
constexpr int32_t kLoudDecadesQ10 = 4 * 1024;  // from 40 dB above the threshold, the threshold's term is left out

int32_t tenth_of(int64_t x)
{
    return sat32((x * 102) >> 10);
}

// ---- Core loudness ----

// Weighted as the ear does it at this level. It clamps at 48 dB.
int32_t low_intensity_q15(int third_octave, int32_t level_db)
{
    int range = 0;
    while (range + 1 < kLevelRanges && level_db > zelvo_deesser_RAP[range] - zelvo_deesser_DLL[range][third_octave]) {
        ++range;
    }
    const int32_t decades_q15 = (level_db + zelvo_deesser_DLL[range][third_octave]) * q15(0.1);
    return decades_q15 >= 0 ? exp10_q15(decades_q15) : divide_q(kOneQ15, exp10_q15(-decades_q15), 15);
}

int32_t critical_level_db_q10(const std::array<int32_t, kThirdOctaves>& levels_db, int band)
{
    if (band >= kLowCriticalBands) {
        return levels_db[band - kLowCriticalBands + kLowThirdOctaves] * 1024;
    }
    // Each third octave counts twice as much as the next one: the thresholds were tuned with that.
    int32_t intensity_q15 = 0;
    for (int i = band == 0 ? 0 : kLowGroupEnds[band - 1]; i < kLowGroupEnds[band]; ++i) {
        intensity_q15 = sat32(2 * int64_t{intensity_q15} + low_intensity_q15(i, levels_db[i]));
    }
    return intensity_q15 > 0 ? 5 * AudioCommonLlog10(intensity_q15, 15) : 0;
}

int32_t root_q15(int32_t x_q15)
{
    return sqrt64(int64_t{x_q15} * kOneQ15);
}

// MP1 ((0.75 + 0.25 * 10^(d / 10))^(1/4) - 1), d being the level above the threshold.
int32_t core_loudness_q15(int band, int32_t level_db_q10)
{
    const int32_t above_db_q10 =
        level_db_q10 - zelvo_deesser_A0[band] - zelvo_deesser_LTQ[band] - zelvo_deesser_DCB[band];
    if (level_db_q10 <= zelvo_deesser_LTQ[band] || above_db_q10 <= 0) {
        return 0;
    }
    const int32_t decades_q10 = tenth_of(above_db_q10);
    const int32_t growth_q15 = decades_q10 < kLoudDecadesQ10
                                   ? root_q15(root_q15(q15(0.75) + exp10_q15(decades_q10 * 32) / 4))
                                   : scale_q15(exp10_q15(decades_q10 * 8), q15(0.7071));
    return std::max(scale_q15(growth_q15 - kOneQ15, zelvo_deesser_MP1[band]), 0);
}

// Within the lowest band the threshold itself falls steeply: times 0.4 + 0.32 N^0.2, at most 1.
int32_t corrected_lowest_q15(int32_t loudness_q15)
{
    const int32_t fifth_root_q15 = AudioCommonExp10W32(AudioCommonLlog10(loudness_q15, 15) * (1 << 14) / 5);
    return scale_q15(loudness_q15, std::min(q15(0.4) + scale_q15(fifth_root_q15, q15(0.32)), kOneQ15));
}

// ---- The pattern, drawn from the bottom up ----

struct Pen {
    int32_t* patternQ15;  // entry k lies at step k + 1
    int step = 0;
    int32_t loudnessQ15 = 0;
    int range = kLoudnessRanges - 1;
    int32_t areaQ15 = 0;
};

// A line from where the pen stands; it writes over the last line's end.
void draw(Pen& pen, int end_step, int32_t end_q15, int32_t slope_q15)
{
    for (int step = std::max(pen.step, 1); step <= end_step; ++step) {
        pen.patternQ15[step - 1] = pen.loudnessQ15 - tenth_of(int64_t{step - pen.step} * slope_q15);
    }
    pen.areaQ15 = add32(pen.areaQ15, tenth_of((end_step - pen.step) * (int64_t{pen.loudnessQ15} + end_q15) / 2));
    if (end_q15 == zelvo_deesser_RNS[pen.range]) {
        pen.range = std::min(pen.range + 1, kLoudnessRanges - 1);
    }
    pen.step = end_step;
    pen.loudnessQ15 = end_q15;
}

void draw_core(Pen& pen, int32_t core_q15, int band_end)
{
    if (core_q15 > pen.loudnessQ15) {
        // The lowest range begins at 0, so there always is one.
        pen.range = 0;
        while (zelvo_deesser_RNS[pen.range] > core_q15) {
            ++pen.range;
        }
    }
    pen.loudnessQ15 = core_q15;
    draw(pen, band_end, core_q15, 0);
}

// Down to the core, to the next range or to the band's end, whichever comes first.
void draw_slope(Pen& pen, int32_t core_q15, int band_end, int group)
{
    const int32_t slope_q15 = zelvo_deesser_USL[pen.range][group];
    const int32_t goal_q15 = std::max(zelvo_deesser_RNS[pen.range], core_q15);
    const int64_t barks_q15 = divide_q(pen.loudnessQ15 - goal_q15, slope_q15, 15);
    const int32_t steps = std::max(sat32(shr_round64(10 * barks_q15, 15)), 1);
    const int room = band_end - pen.step;
    if (steps <= room) {
        draw(pen, pen.step + steps, goal_q15, slope_q15);
    } else {
        draw(pen, band_end, pen.loudnessQ15 - tenth_of(int64_t{room} * slope_q15), slope_q15);
    }
}

// The standard's thousandths of a sone, and hundredths from 16 sone up.
int32_t rounded_total_q15(int32_t total_q15)
{
    if (total_q15 <= 16 * kOneQ15) {
        return (std::max(total_q15, 0) + 16) & ~31;
    }
    const int32_t rounded_q15 = add32(total_q15, 92) & ~255;
    return rounded_q15 > total_q15 ? rounded_q15 + 72 : rounded_q15;
}

}  // namespace

int32_t loudness_pattern(const std::array<int32_t, kThirdOctaves>& levels_db, int32_t* pattern_q15)
{
    Pen pen{pattern_q15};
    // One more band, without a core, takes the last slope.
    for (int band = 0; band <= kCriticalBands; ++band) {
        int32_t core_q15 = band < kCriticalBands ? core_loudness_q15(band, critical_level_db_q10(levels_db, band)) : 0;
        if (band == 0) {
            core_q15 = corrected_lowest_q15(core_q15);
        }
        const int band_end = zelvo_deesser_ZUP[band] >> 15;
        while (pen.step < band_end) {
            if (core_q15 >= pen.loudnessQ15) {
                draw_core(pen, core_q15, band_end);
            } else {
                draw_slope(pen, core_q15, band_end, std::clamp(band - 1, 0, kSlopeGroups - 1));
            }
        }
    }
    return rounded_total_q15(pen.areaQ15);
}

}  // namespace fixed_deesser
