#include "algo/aec_car/shared_routines.h"

#include <algorithm>

#include "algo/common/alias.h"

namespace {

constexpr int kVoiceFirstBin = 19;  // 600 Hz
constexpr int kVoiceLastBin = 76;   // 2400 Hz
constexpr double kShutGain = 0.05;
constexpr int kMostShutBins = 38;  // of the 58
constexpr int kLongRunBins = 15;

}  // namespace

extern "C" {

void CarAudioVqeAecPowerFloat(const float* spectrum, float* power, int16_t count)
{
    for (int k = 0; k < count; ++k) {
        power[k] = spectrum[2 * k] * spectrum[2 * k] + spectrum[2 * k + 1] * spectrum[2 * k + 1];
    }
}

void CarAecHighFreqProc(float* gains, int32_t bins)
{
    int shut = 0;
    int run = 0;
    int cut = bins - 1;
    for (int k = kVoiceFirstBin; k <= kVoiceLastBin && k < bins; ++k) {
        if (gains[k] < kShutGain) {
            ++shut;
            ++run;
        } else if (run >= kLongRunBins) {
            cut = k;
        } else {
            run = 0;
        }
    }
    if (shut > kMostShutBins && run > kLongRunBins) {
        std::fill(gains + std::min(cut, kVoiceLastBin), gains + bins, 0.0f);
    }
}

}  // extern "C"

TALKWELL_ALIAS(CarAecPower, CarAudioVqeAecPowerFloat);
TALKWELL_ALIAS(AecPower, CarAudioVqeAecPowerFloat);
TALKWELL_ALIAS(AudioVqeAiresHighFreqProc, CarAecHighFreqProc);
