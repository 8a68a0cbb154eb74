/*
 * Squares spectrum bins into powers and cuts the gains above a voice band that is already shut,
 * with thin wrappers over shared helpers that are exported under further names as well.
 */
#include "algo/aec_car/shared_routines.h"

#include "algo/aec_car/bins.h"
#include "algo/common/alias.h"
#include "algo/float_frame/residual_rules.h"

using namespace car_aec;

namespace {

constexpr int kVoiceFirstBin = 19;  // 600 Hz
constexpr int kVoiceLastBin = 76;   // 2400 Hz

}  // namespace

extern "C" {

void CarAudioVqeAecPowerFloat(const float* spectrum, float* power, int16_t count)
{
    // A count of 0 or less leaves `power` untouched.
    for (int k = 0; k < count; ++k) {
        power[k] = power_of(bin_at(spectrum, k));
    }
}

void CarAecHighFreqProc(float* gains, int32_t bins)
{
    cut_above_shut_voice(gains, kVoiceFirstBin, kVoiceLastBin, bins);
}

}  // extern "C"

TALKWELL_ALIAS(CarAecPower, CarAudioVqeAecPowerFloat);
TALKWELL_ALIAS(AecPower, CarAudioVqeAecPowerFloat);
TALKWELL_ALIAS(AudioVqeAiresHighFreqProc, CarAecHighFreqProc);
