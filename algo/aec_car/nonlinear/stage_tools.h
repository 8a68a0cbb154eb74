// What the files of the nonlinear stage share.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "algo/aec_car/bins.h"
#include "algo/aec_car/nonlinear/nonlinear_stage.h"
#include "algo/common/counters.h"

namespace car_aec {

// Both bins are included.
struct Band {
    int first;
    int last;
};
constexpr Band kWideBand = {16, 230};  // 500 Hz to 7.2 kHz
constexpr Band kLowBand = {6, 76};     // 200 Hz to 2.4 kHz

constexpr int kFftWorkFloats = 2 * kFftLength + 24;

constexpr float kJumpDb = 15.0f;  // a level so far above its track replaces it

constexpr Pace kFloorPace = {0.99f, 0.9f};
constexpr Pace kPeakPace = {0.9f, 0.99f};

// For a track that is 0 until its first value.
inline void begin_at(float& track, float value)
{
    if (track == 0.0f) {
        track = value;
    }
}

inline void jump_up_to(float& track_db, float level_db)
{
    if (level_db - track_db > kJumpDb) {
        track_db = level_db;
    }
}

inline int usable_bins(int32_t bins)
{
    return std::clamp(bins, 0, kBins);
}

// One after the other; aec_float sums in four lanes, which rounds differently.
inline float band_sum(const float* values, Band band)
{
    float sum = 0.0f;
    for (int k = band.first; k <= band.last; ++k) {
        sum += values[k];
    }
    return sum;
}

inline float band_level_db(const SreCarAecState& state, const float* power, Band band)
{
    return CarAecPow2dB(power, band.first, std::min(band.last, kBins - 1), state.windowLen);
}

inline bool is_first_frame(const SreCarAecState& state)
{
    return state.frameCount == 1 || state.nonlinear.joining;
}

inline bool far_end_is_present(const CarAecNonlinearState& stage)
{
    return stage.now.farDb > stage.settings.farPresentDb;
}

inline bool far_end_is_at_its_usual_level(const CarAecNonlinearState& stage)
{
    constexpr float kRangeDb = 15.0f;  // to either side
    return far_end_is_present(stage) && std::fabs(stage.now.farDb - stage.tracks.farDb) < kRangeDb;
}

float power_to_db(float power);

// The real cepstrum, n + 2 floats, of the first n / 2 bins of a log power spectrum.
void cepstrum_of(const float* log_power, int n, float* cepstrum, SreCarAecCommon* common);
void log_power_of(const float* spectrum, float* log_power);

// Cuts off the negative half of a spectrum's waveform, which gives it harmonics. In place.
void rectify(float* spectrum, int n, SreCarAecCommon* common);

// Counts the frame as one of the event's kind and learns its margins.
void note_event(MarginEvent& event, Margins margins);

}  // namespace car_aec
