// Is the far end talking? Each judge compares a smoothed magnitude with a threshold
// and holds its yes for a few frames.
#include <algorithm>

#include "algo/aec_car/framing.h"
#include "algo/common/float/floatmath.h"

using namespace car_aec;

namespace {

struct Temper {
    float keep;  // of the smoothed magnitude, each frame
    float take;
    int max_hold_frames;
};
constexpr Temper kSpectral = {0.7f, 0.3f, 3};
constexpr Temper kSlow = {0.96f, 0.04f, 10};
constexpr Temper kQuick = {0.7f, 0.3f, 5};

constexpr int kFirstBin = 4;   // 125 Hz
constexpr int kLastBin = 203;  // 6.3 kHz
constexpr float kSpectrumEnergyPerSample = 65280.0f;
constexpr float kFullScaleDb = 90.3f;

// Finite for silence too: the root of 0 is 3.4e-20.
float level_db(float magnitude)
{
    return 20.0f * approx::log10(magnitude) - kFullScaleDb;
}

float magnitude_of(const int16_t* samples)
{
    int64_t energy = 0;
    for (int i = 0; i < kHop10ms; ++i) {
        energy += samples[i] * samples[i];
    }
    return approx::root(static_cast<float>(energy) / kHop10ms);
}

bool is_active(SreCarAecJudge& judge, const Temper& temper, float magnitude, int8_t threshold_db)
{
    judge.magnitude = temper.keep * judge.magnitude + temper.take * magnitude;
    const int step = level_db(judge.magnitude) > static_cast<float>(threshold_db) ? 1 : -1;
    judge.hold_frames = static_cast<int16_t>(std::clamp(judge.hold_frames + step, 0, temper.max_hold_frames));
    return judge.hold_frames > 0;
}

}  // namespace

extern "C" {

int32_t AudioSrecarCommonFrqEchojudge(SreCarAecCommon* common, const float* spectrum)
{
    float energy = 0.0f;
    for (int k = kFirstBin; k <= kLastBin; ++k) {
        energy += spectrum[2 * k] * spectrum[2 * k] + spectrum[2 * k + 1] * spectrum[2 * k + 1];
    }
    const float magnitude = approx::root(energy / kSpectrumEnergyPerSample);
    common->far_end_level_db = level_db(magnitude);
    return is_active(common->spectral_judge, kSpectral, magnitude, common->activity_threshold_db);
}

int32_t ZelvoSreCarAecIsEcho(SreCarAecCommon* common, const int16_t* samples)
{
    const float magnitude = magnitude_of(samples);
    common->far_end_level_db = level_db(magnitude);
    return is_active(common->slow_judge, kSlow, magnitude, common->activity_threshold_db);
}

int32_t ZelvoSreCarAecIsEchoLessSm(SreCarAecCommon* common, const int16_t* samples)
{
    return is_active(common->quick_judge, kQuick, magnitude_of(samples), common->quick_threshold_db);
}

}  // extern "C"
