// How much echo the linear filters left in each bin: their own estimate, with the
// harmonics that distortion would add, weighed by the coherences and held for a while;
// then scaled down where somebody talks and up where nobody does.
#include "algo/aec_car/nonlinear/stage_tools.h"
#include "algo/aec_car/shared_routines.h"

using namespace car_aec;

namespace {

constexpr int kHarmonicsFirstBin = 28;  // 875 Hz
constexpr float kHarmonicsShare = 0.2f;
constexpr float kResidualKeep = 0.9f;

// ---- Learning the path ----
constexpr Band kPathBand = {26, 129};  // 800 Hz to 4 kHz
constexpr float kLeastRatio = 1e-5f;
constexpr float kFirstPathGainDb = -30.0f;
constexpr int32_t kYoungPathUpdates = 10;
constexpr int32_t kKnownPathUpdates = 20;
constexpr float kFrozenKeep = 1.0f;
constexpr float kWaryKeep = 0.98f;
constexpr float kLearningKeep = 0.9f;
constexpr float kEagerKeep = 0.6f;
constexpr float kSuspectRiseDb = 3.0f;  // of the residual ratio
constexpr float kTalkerRiseDb = 5.0f;

// ---- Scaling ----
constexpr Band kMismatchBand = {38, 128};
constexpr int kLongExcessFrames = 10;
constexpr Band kUpperBandBins[kUpperBands] = {{76, 153}, {154, 192}, {193, 230}, {231, kBins - 1}};
constexpr float kFirstBandFactors[kUpperBands] = {1.0f, 1.0f, 2.0f, 3.0f};
constexpr float kBandFarRangeDb = 10.0f;
constexpr float kLoudBandDb = 40.0f;
constexpr float kBandFactorOriginDb = 35.0f;
constexpr float kBandFactorPerDb = 0.2f;

constexpr Band kFirstFormantBand = {19, 38};
constexpr Band kSecondFormantBand = {39, 76};
constexpr Band kVoiceBand = {7, 230};
constexpr float kFirstFormantFactor = 0.5f;
constexpr float kSparingFactor = 0.01f;
constexpr float kTopFactor = 3.0f;
constexpr float kPoorErleDb = 10.0f;
constexpr float kNoErleFactor = 5.0f;
constexpr float kFactorPerErleDb = 0.4f;
constexpr float kOnsetFactor = 2.0f;
constexpr float kTalkerCoherence = 0.6f;
constexpr float kLikelyTalkerCoherence = 0.7f;
constexpr float kLikelyTalkerFactor = 0.05f;

constexpr int kOverestimateHighFirstBin = 57;  // 1.8 kHz
constexpr float kCoherentBin = 0.15f;
constexpr float kVeryCoherentBin = 0.3f;

void fill_band(float* values, Band band, float value)
{
    std::fill(values + band.first, values + band.last + 1, value);
}

struct PathLevels {
    float gain_db;  // what is known
    float ratio_db;
    float new_gain_db;  // what this frame shows
    float new_ratio_db;
};

// A path gain below the known one can't come from a talker.
bool path_gain_has_fallen(const CarAecNonlinearState& stage, const PathLevels& levels)
{
    const float mark_db = stage.path.updates < kYoungPathUpdates ? kFirstPathGainDb : levels.gain_db;
    const bool strong_talker = stage.activity.mic_detected && stage.activity.out_far_above_noise;
    return levels.new_gain_db < mark_db && !strong_talker && far_end_is_present(stage);
}

float path_keep(const CarAecNonlinearState& stage, const PathLevels& levels)
{
    if (!stage.activity.out_above_noise) {
        return kFrozenKeep;
    }
    if (stage.talk.near_end == kNoNearEnd && far_end_is_present(stage) && stage.activity.onset_hold_frames == 0) {
        return kEagerKeep;
    }
    if (!stage.talk.learn_path || !far_end_is_at_its_usual_level(stage)) {
        return kFrozenKeep;
    }
    if (stage.path.updates <= kYoungPathUpdates) {
        return stage.path.updates == 0 ? 0.0f : kLearningKeep;
    }
    if (levels.new_gain_db < levels.gain_db) {
        return kEagerKeep;
    }
    const float rise_db = levels.new_ratio_db - levels.ratio_db;
    return rise_db > kTalkerRiseDb ? kFrozenKeep : rise_db > kSuspectRiseDb ? kWaryKeep : kLearningKeep;
}

// Below 1 when the scaled residual has long been more than the path's mismatch explains.
float trust_in_residual(EchoPath& path, const float* residual, const float* mismatch, int bins)
{
    float scaled = 0.0f;
    float explained = 0.0f;
    for (int k = kMismatchBand.first; k <= kMismatchBand.last && k < bins; ++k) {
        scaled += path.residual_ratio[k] * residual[k];
        explained += 2.0f * mismatch[k];
    }
    if (scaled <= explained) {
        path.excess_frames = 0;
        return 1.0f;
    }
    count_up(path.excess_frames);
    return path.excess_frames > kLongExcessFrames ? explained / scaled : 1.0f;
}

void use_learnt_ratios(const EchoPath& path, float trust, float* factors)
{
    const auto set = [&](Band band, float factor) {
        for (int k = band.first; k <= band.last; ++k) {
            factors[k] = std::min(factor * trust * path.residual_ratio[k], 1.0f);
        }
    };
    for (int band = 0; band < kUpperBands; ++band) {
        set(kUpperBandBins[band], path.band_factor[band]);
    }
    set(kFirstFormantBand, kFirstFormantFactor);
    set(kSecondFormantBand, 1.0f);  // takes bin 76 from the band above
}

void weigh_against_echo(const CarAecNonlinearState& stage, float* factors)
{
    float upper = stage.activity.onset_hold_frames >= 2 ? kOnsetFactor : 1.0f;
    if (stage.now.erle_db < kPoorErleDb) {
        upper = std::max(kNoErleFactor - kFactorPerErleDb * stage.now.erle_db, 1.0f);
    }
    fill_band(factors, {kSecondFormantBand.first, kBins - 1}, upper);
    if (!stage.activity.out_far_above_noise) {
        return;
    }
    if (stage.now.low_coherence < kTalkerCoherence) {
        fill_band(factors, {0, kFirstFormantBand.last}, kSparingFactor);
    } else if (stage.now.low_coherence < kLikelyTalkerCoherence) {
        fill_band(factors, {0, kPathBand.first - 1}, kLikelyTalkerFactor);
    }
}

float overestimation(const CarAecNonlinearState& stage, int k)
{
    const NonlinearSettings& settings = stage.settings;
    const float coherence = stage.spectra.out_echo_coherence[k];
    if (stage.activity.coherent_hold_frames != 0) {
        return settings.overestimate_held;
    }
    if (stage.activity.out_audible) {
        const float factor = k < kOverestimateHighFirstBin ? settings.overestimate_low : settings.overestimate_high;
        return coherence > kCoherentBin ? factor * (1.5f + 2.5f * coherence) : factor;
    }
    if (coherence > kCoherentBin) {
        return std::min(settings.overestimate_held, coherence > kVeryCoherentBin ? 2.0f : 1.0f);
    }
    return 0.5f;
}

}  // namespace

extern "C" {

void CarAecResEstimate(SreCarAecState* state, const float* echo, float* residual, int32_t bins, SreCarAecCommon* common,
                       float keep)
{
    CarAecNonlinearState& stage = state->nonlinear;
    bins = usable_bins(bins);
    float harmonics[kSpectrumFloats] = {};
    for (int k = 0; k < bins; ++k) {
        residual[k] = power_of(bin_at(echo, k));
        set_bin(harmonics, k, {residual[k], 0.0f});
    }
    rectify(harmonics, 2 * bins, common);
    for (int k = kHarmonicsFirstBin; k < bins; ++k) {
        residual[k] = std::max(residual[k], kHarmonicsShare * std::fabs(bin_at(harmonics, k).re));
    }

    const float take = std::clamp(1.0f - keep, 0.0f, 1.0f);
    float* const held = stage.path.held_residual;
    const bool first_frame = is_first_frame(*state);
    for (int k = 0; k < bins; ++k) {
        const float now = residual[k] * stage.spectra.residual_weight[k];
        held[k] = faded(keep * (first_frame ? now : held[k]) + take * now);
        residual[k] = std::max(now, held[k]);
    }
}

void CarAecErlEst(SreCarAecState* state, const float* reference, const float* echo, float* residual, int32_t bins)
{
    CarAecNonlinearState& stage = state->nonlinear;
    bins = usable_bins(bins);
    float reference_power[kBins] = {};
    float mismatch[kBins] = {};  // between the echo that the path's gain predicts and the filters' estimate
    CarAudioVqeAecPowerFloat(reference, reference_power, static_cast<int16_t>(bins));
    for (int k = 0; k < bins; ++k) {
        const float predicted = stage.path.gain[k] * reference_power[k];
        const float estimated = power_of(bin_at(echo, k));
        const float difference = predicted + estimated - 2.0f * std::sqrt(predicted) * std::sqrt(estimated);
        mismatch[k] = std::max(std::min(predicted, difference), 0.0f);
        stage.path.smoothed_residual[k] = blended(stage.path.smoothed_residual[k], residual[k], kResidualKeep);
    }
    CarAecErlUpdate(state);
    CarAecResAdjust(state, residual, reference_power, mismatch, bins);
    for (int k = 0; k < bins; ++k) {
        residual[k] *= overestimation(stage, k);
    }
}

void CarAecErlUpdate(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    EchoPath& path = stage.path;
    float gain[kBins];
    float ratio[kBins];
    for (int k = 0; k < kBins; ++k) {
        const float noise = stage.noise.estimate[k];
        gain[k] = std::max((stage.spectra.mic[k] - noise) / std::max(stage.spectra.reference[k], 1.0f), kLeastRatio);
        ratio[k] = std::max((stage.spectra.second[k] - noise) / std::max(path.smoothed_residual[k], 1.0f), kLeastRatio);
    }
    const PathLevels levels = {band_level_db(*state, path.gain, kPathBand),
                               band_level_db(*state, path.residual_ratio, kPathBand),
                               band_level_db(*state, gain, kPathBand), band_level_db(*state, ratio, kPathBand)};
    if (path_gain_has_fallen(stage, levels)) {
        stage.talk.learn_path = true;
    }
    const float keep = path_keep(stage, levels);
    if (keep == kFrozenKeep) {
        return;
    }
    count_up(path.updates);
    for (int k = stage.talk.learn_low_path ? 0 : kPathBand.first; k < kBins; ++k) {
        path.gain[k] = blended(path.gain[k], gain[k], keep);
        path.residual_ratio[k] = blended(path.residual_ratio[k], ratio[k], keep);
    }
}

void CarAecResAdjust(SreCarAecState* state, float* residual, const float* reference_power, const float* mismatch,
                     int32_t bins)
{
    CarAecNonlinearState& stage = state->nonlinear;
    bins = usable_bins(bins);
    const float trust = trust_in_residual(stage.path, residual, mismatch, bins);
    CarAecErlTh(state, reference_power);
    float factors[kBins];
    CarAecResAdjustRatio(state, factors, stage.holds.residual_keep == kUsualKeep ? trust : 1.0f);
    for (int k = 0; k < bins; ++k) {
        residual[k] *= factors[k];
    }
    if (stage.path.updates > kKnownPathUpdates && stage.talk.near_end == kNoNearEnd) {
        for (int k = kMismatchBand.first; k < bins / 2; ++k) {
            residual[k] = std::max(residual[k], mismatch[k]);
        }
    }
}

void CarAecErlTh(SreCarAecState* state, const float* reference_power)
{
    CarAecNonlinearState& stage = state->nonlinear;
    EchoPath& path = stage.path;
    if (is_first_frame(*state)) {
        std::ranges::copy(kFirstBandFactors, path.band_factor);
    }
    const bool far_end_is_loud = far_end_is_present(stage) && stage.now.far_db > stage.tracks.far_db - kBandFarRangeDb;
    if (!stage.talk.learn_path || stage.talk.near_end != kNoNearEnd || !far_end_is_loud ||
        stage.activity.onset_hold_frames != 0) {
        return;
    }
    float echo_left[kBins];
    for (int k = 0; k < kBins; ++k) {
        echo_left[k] = std::max(stage.spectra.second[k] - stage.noise.estimate[k], 0.0f);
    }
    for (int band = 0; band < kUpperBands; ++band) {
        path.band_factor[band] = CarAecErlThAfla(state, 0, kUpperBandBins[band].first, kUpperBandBins[band].last,
                                                 echo_left, reference_power, &path.band_level_db[band]);
    }
}

float CarAecErlThAfla(const SreCarAecState* state, int32_t origin, int32_t first, int32_t last, const float* power,
                      const float* reference_power, float* level_db)
{
    last = std::min(last, kBins - 1);
    if (band_level_db(*state, reference_power, {first, last}) > state->nonlinear.settings.far_present_db) {
        *level_db = tracked(*level_db, band_level_db(*state, power, {first - origin, last - origin}), kPeakPace);
    }
    return *level_db < kLoudBandDb ? 1.0f : (*level_db - kBandFactorOriginDb) * kBandFactorPerDb;
}

void CarAecResAdjustRatio(const SreCarAecState* state, float* factors, float trust)
{
    const CarAecNonlinearState& stage = state->nonlinear;
    std::fill_n(factors, kBins, 1.0f);
    const bool hold_is_too_short = stage.holds.residual_keep == kDryKeep && stage.reverberation.long_runs != 0;
    if (stage.talk.near_end == kNoNearEnd) {
        weigh_against_echo(stage, factors);
    } else if (stage.path.updates > kKnownPathUpdates && !hold_is_too_short) {
        use_learnt_ratios(stage.path, trust, factors);
    } else if (stage.talk.near_end == kNearEndLingers) {
        fill_band(factors, kVoiceBand, kSparingFactor);
        fill_band(factors, {kVoiceBand.last + 1, kBins - 1}, kTopFactor);
    }
}

}  // extern "C"
