// Is the far end talking? Each judge compares a smoothed magnitude with a threshold
// and holds its yes for a few frames.
#include "algo/aec_car/bins.h"
#include "algo/aec_car/framing.h"
#include "algo/common/counters.h"
#include "algo/common/float/floatmath.h"

using namespace car_aec;

namespace {

struct Temper {
    float memory;  // of the smoothed magnitude, each frame
    float rate;    // of the new one; not quite 1 - memory, in floats
    int maxHoldFrames;
};
constexpr Temper kSpectral = {0.7f, 0.3f, 3};

constexpr int kFirstBin = 4;   // 125 Hz
constexpr int kLastBin = 203;  // 6.3 kHz
constexpr float kSpectrumEnergyPerSample = 65280.0f;
constexpr float kFullScaleDb = 90.3f;

// Finite for silence too: the root of 0 is 3.4e-20.
float level_db(float magnitude)
{
    return 20.0f * approx::log10(magnitude) - kFullScaleDb;
}

bool is_active(SreCarAecJudge& judge, const Temper& temper, float magnitude, int8_t threshold_db)
{
    judge.magnitude = temper.memory * judge.magnitude + temper.rate * magnitude;
    const int step = level_db(judge.magnitude) > static_cast<float>(threshold_db) ? 1 : -1;
    count_by(judge.holdFrames, step, temper.maxHoldFrames);
    return judge.holdFrames > 0;
}

}  // namespace

extern "C" {

int32_t AudioSrecarCommonFrqEchojudge(SreCarAecCommon* common, const float* spectrum)
{
    float energy = 0.0f;
    for (int k = kFirstBin; k <= kLastBin; ++k) {
        energy += power_of(bin_at(spectrum, k));
    }
    const float magnitude = approx::root(energy / kSpectrumEnergyPerSample);
    common->farEndLevelDb = level_db(magnitude);
    return is_active(common->spectralJudge, kSpectral, magnitude, common->activityThresholdDb);
}

}  // extern "C"

// ---- For hosts: nothing in the library calls these ----

namespace {

constexpr Temper kSlow = {0.96f, 0.04f, 10};
constexpr Temper kQuick = {0.7f, 0.3f, 5};

float magnitude_of(const int16_t* samples)
{
    int64_t energy = 0;
    for (int i = 0; i < kHop10ms; ++i) {
        energy += samples[i] * samples[i];
    }
    return approx::root(static_cast<float>(energy) / kHop10ms);
}

}  // namespace

extern "C" {

int32_t ZelvoSreCarAecIsEcho(SreCarAecCommon* common, const int16_t* samples)
{
    const float magnitude = magnitude_of(samples);
    common->farEndLevelDb = level_db(magnitude);
    return is_active(common->slowJudge, kSlow, magnitude, common->activityThresholdDb);
}

int32_t ZelvoSreCarAecIsEchoLessSm(SreCarAecCommon* common, const int16_t* samples)
{
    return is_active(common->quickJudge, kQuick, magnitude_of(samples), common->quickThresholdDb);
}

}  // extern "C"
