// The frame for an analysis of the extended sound. Its steps are empty, and nothing depends on them.
#include <algorithm>

#include "algo/chain_fixed/level/bwe_state.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/table_tools.h"

void fixed_bwe::analyse(AudioBweState& state, const int32_t* frame, const int32_t* spectrum, int32_t exponent,
                        int32_t periodicity_q15, int16_t pitch_lag, AnalysisScratch& scratch, int32_t* work)
{
    int16_t* const fresh = std::ranges::copy(state.analysisHistory, scratch.window).out;
    AudioCommonSaturate16Vec(frame, fresh, kNarrowFrame);
    std::copy_n(scratch.window + kNarrowFrame, kAnalysisHistory, state.analysisHistory);

    Zelvo_BWE_Autocorr(kNarrowFrame, fresh - kLpcOrder, kLpcOrder, scratch.autocorrelation, work);
    scratch.lpc[0] = 0;
    Zelvo_BWE_Levinson(scratch.autocorrelation, scratch.lpc);
    const int32_t zero_crossings = Zelvo_BWE_cal_zeroCross(fresh);
    const int32_t tilt = Zelvo_BWE_cal_tilt(fresh);

    int32_t energy = 0;
    int32_t variance = 0;
    AudioCommonQuickAmplitude(spectrum, kBins, -exponent, scratch.amplitudes);
    Zelvo_BWE_cal_ener_lb(&energy, scratch.amplitudes);
    int32_t mode = Zelvo_BWE_mode_determin(zero_crossings, periodicity_q15, tilt, pitch_lag);
    mode = Zelvo_BWE_mode_modify(&state, &energy, periodicity_q15, tilt, pitch_lag, mode);
    mode = Zelvo_BWE_prevent_classify_fast(&state, &energy, periodicity_q15, tilt, pitch_lag, mode);
    Zelvo_BWE_cal_avrg_vari(scratch.amplitudes, &variance);
    Zelvo_BWE_modify_mdctWB(&state, scratch.amplitudes, work, &energy, variance, scratch.lpc[0], mode);
}

extern "C" {

constinit const std::array<int16_t, 48> Zelvo_BWE_unvoiced =
    fixed_frame::rounded_table<int16_t, 48>([](int i) { return 1024 + (5480.0 - 1024) * i / 47; });
constinit const std::array<int16_t, 80> Zelvo_BWE_win_80 =
    fixed_frame::rounded_table<int16_t, 80>([](int i) { return 32768 * constmath::sin_turn(i, 160); });

void Zelvo_BWE_Autocorr(int32_t, const int16_t*, int32_t, int32_t*, int32_t*) {}

void Zelvo_BWE_Levinson(const int32_t*, int32_t*) {}

int32_t Zelvo_BWE_cal_zeroCross(const int16_t*)
{
    return 0;
}

int32_t Zelvo_BWE_cal_tilt(const int16_t*)
{
    return 0;
}

void Zelvo_BWE_cal_ener_lb(int32_t*, const int32_t*) {}

int32_t Zelvo_BWE_mode_determin(int32_t, int32_t, int32_t, int16_t)
{
    return 0;
}

int32_t Zelvo_BWE_mode_modify(AudioBweState*, const int32_t*, int32_t, int32_t, int16_t, int32_t)
{
    return 0;
}

int32_t Zelvo_BWE_prevent_classify_fast(AudioBweState*, const int32_t*, int32_t, int32_t, int16_t, int32_t)
{
    return 0;
}

void Zelvo_BWE_cal_avrg_vari(const int32_t*, int32_t*) {}

void Zelvo_BWE_modify_mdctWB(AudioBweState*, const int32_t*, int32_t*, const int32_t*, int32_t, int32_t, int32_t) {}

}  // extern "C"
