// For hosts: nothing in the library calls these.
#include "algo/chain_fixed/level/bwe_state.h"
#include "algo/fixed_frame/table_tools.h"

extern "C" {

// Both ends are included: 1024 at entry 0 and 5480 at entry 47, in steps of about 94.8.
constinit const std::array<int16_t, 48> Zelvo_BWE_unvoiced =
    fixed_frame::rounded_table<int16_t, 48>([](int i) { return 1024 + (5480.0 - 1024) * i / 47; });
// Entry i is the sine of i / 160 of a turn: 0 at the start, the peak at entry 40, and the closing
// 0 would be entry 80.
constinit const std::array<int16_t, 80> Zelvo_BWE_win_80 =
    fixed_frame::rounded_table<int16_t, 80>([](int i) { return 32768 * constmath::sin_turn(i, 160); });

// Looks at neither the flag nor the guards; `state` must not be null.
int16_t Zelvo_BWE_CheckParams(const AudioBweState* state)
{
    return bwe_check_params(state->params);
}

// The parameters have no names since nothing reads them. Output buffers keep what they held.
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
