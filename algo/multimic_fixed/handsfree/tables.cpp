// The reducer's tables, built by the compiler.
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/table_tools.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_tables;
using fix::q31;
using fixed_frame::rounded_table;

namespace {

// Scales to Q31. A value of 1.0 becomes 2^31, one more than int32_t holds, so these tables rely on
// rounded_table to bring it into range.
constexpr double kTwo31 = 2147483648.0;

template <int kEntries>
constexpr auto likelihood_q28(double (*line)(int, int))
{
    // Q28 in 32 bits leaves room for values from -8 to just below 8. The line also receives the
    // table's length, so one function serves both sample rates.
    return rounded_table<int32_t, kEntries>([line](int entry) { return line(entry, kEntries) * (1 << 28); });
}

// Of a diffuse field at two microphones 16 cm apart: sin x / x.
template <int kEntries>
constexpr auto diffuse_coherence_q31(double radians_per_bin)
{
    return rounded_table<int32_t, kEntries>([radians_per_bin](int entry) {
        // The angle is counted in steps of 2^-40 turn. At 0.09222 radians an entry, the last of
        // 256 lies near 3.7 turns, so the count needs 64 bits.
        constexpr int64_t kTurn = int64_t{1} << 40;
        const double x = radians_per_bin * entry;
        const double sine = constmath::sin_turn(constmath::round(x / (2 * constmath::kPi) * kTurn), kTurn);
        // Entry 0 would divide 0 by 0, so it gets the limit, 1. Entry 1 gives about 0.9986, and
        // the first zero crossing comes just after entry 34, where x passes pi.
        return kTwo31 * (entry == 0 ? 1 : sine / x);
    });
}

}  // namespace

extern "C" {

// The extern declarations in stages.h give these constexpr arrays external linkage; without that
// include they would be local to this file. From bin 14 on, 243 entries reach bin 256 and 115
// reach bin 128.
constexpr std::array<int32_t, 243> Zelvo_MMHF_afGLRexpLocal_16k_fix = likelihood_q28<243>(likelihood_slope);
constexpr std::array<int32_t, 243> Zelvo_MMHF_afLogGLRFactLocal_16k_fix = likelihood_q28<243>(likelihood_offset);
constexpr std::array<int32_t, 115> Zelvo_MMHF_afGLRexpLocal_8k_fix = likelihood_q28<115>(likelihood_slope);
constexpr std::array<int32_t, 115> Zelvo_MMHF_afLogGLRFactLocal_8k_fix = likelihood_q28<115>(likelihood_offset);

// The step is 2 pi * 31.25 Hz * 0.16 m over a speed of sound near 340 m/s, about 0.092. Both rates
// have the same bin spacing, hence the nearly equal steps.
constexpr std::array<int32_t, 256> Zelvo_MMHF_Cnn_WB_fix = diffuse_coherence_q31<256>(0.09222);
constexpr std::array<int32_t, 128> Zelvo_MMHF_Cnn_NB_fix = diffuse_coherence_q31<128>(0.09258);

constexpr std::array<int16_t, 104> Zelvo_MMHF_HARM_CENTER_fix =
    rounded_table<int16_t, kPitchTableEntries>([](int state) { return pitch_peak_centre(state) * (1 << 15); });
constexpr std::array<int32_t, 104> Zelvo_MMHF_HARM_CEP_VAR_SQRT_DIS_fix =
    rounded_table<int32_t, kPitchTableEntries>([](int state) { return pitch_peak_steepness(state) * (1 << 25); });
constexpr std::array<uint8_t, 101> ZELVO_MMHF_gPitchIdexStart = tabulate<uint8_t, kPitchStates>(first_predecessor);
constexpr std::array<uint8_t, 101> ZELVO_MMHF_gPitchIdexEnd = tabulate<uint8_t, kPitchStates>(last_predecessor);
constexpr std::array<HarmonicRow, 101> Zelvo_MMHF_HARM_HarmonicsTracking_Mask_K128 =
    tabulate<HarmonicRow, kPitchStates>(harmonic_row);

// The spectral envelope follows at once, the fine structure hardly at all.
constexpr std::array<int32_t, 16> ZELVO_MMHF_CEP_fix = {0,        0,         0,         0,         0,        0,
                                                        q31(0.1), q31(0.4),  q31(0.6),  q31(0.8),  q31(0.8), q31(0.85),
                                                        q31(0.9), q31(0.95), q31(0.95), q31(0.997)};

// Entry i is the reciprocal of i + 1, so a divisor n is looked up at n - 1: entry 2 holds
// 715827883 for 1/3.
constexpr std::array<int32_t, 6> Zelvo_MMHF_OneCentB =
    rounded_table<int32_t, 6>([](int i) { return kTwo31 / (i + 1); });

}  // extern "C"
