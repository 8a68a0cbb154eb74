// How much echo the linear filters left in each bin: their own estimate, with the
// harmonics that distortion would add, weighed by the coherences and held for a while;
// then scaled down where somebody talks and up where nobody does.
#include "algo/aec_car/nonlinear/stage_tools.h"
#include "algo/aec_car/shared_routines.h"

using namespace car_aec;

namespace {

constexpr int kHarmonicsFirstBin = 28;  // 875 Hz
constexpr float kHarmonicsShare = 0.2f;
constexpr float kEstimateMemory = 0.9f;
constexpr Band kPathBand = {26, 129};  // 800 Hz to 4 kHz: where the path is judged

// ---- Scaling ----
constexpr Band kMismatchBand = {38, 128};  // 1.2 to 4 kHz
// The count must exceed this, so trust drops with the eleventh frame in a row, after 176 ms.
constexpr int kLongExcessFrames = 10;
// From 2.4 to 4.8, 6, 7.2 and 8 kHz.
constexpr Band kUpperBandBins[kUpperBands] = {{76, 153}, {154, 192}, {193, 230}, {231, kBins - 1}};
// In force until the first frame with a loud far end and echo alone lets the factors be measured.
constexpr float kFirstBandFactors[kUpperBands] = {1.0f, 1.0f, 2.0f, 3.0f};
constexpr float kBandFarRangeDb = 10.0f;

constexpr Band kFirstFormantBand = {19, 38};   // 600 to 1200 Hz
constexpr Band kSecondFormantBand = {39, 76};  // to 2400 Hz
constexpr Band kVoiceBand = {7, 230};          // 200 Hz to 7.2 kHz
constexpr float kFirstFormantFactor = 0.5f;
constexpr float kSparingFactor = 0.01f;
constexpr float kTopFactor = 3.0f;
constexpr float kTalkerCoherence = 0.6f;
constexpr float kLikelyTalkerCoherence = 0.7f;
constexpr float kLikelyTalkerFactor = 0.05f;

constexpr int kOverestimateHighFirstBin = 57;  // 1.8 kHz
constexpr float kCoherentBin = 0.15f;
constexpr float kVeryCoherentBin = 0.3f;
// Beside an audible output, a coherent bin's factor grows with its coherence.
constexpr float kCoherentWeight = 1.5f;
// The multiplier runs from about 1.9 just above the coherence threshold to 4 at full coherence.
constexpr float kWeightPerCoherence = 2.5f;
// In a quiet output.
constexpr float kVeryCoherentFactor = 2.0f;
constexpr float kCoherentFactor = 1.0f;
constexpr float kIncoherentFactor = 0.5f;

void fill_band(float* values, Band band, float value)
{
    // A band includes its last bin, while std::fill stops before its end.
    std::fill(values + band.first, values + band.last + 1, value);
}

bool microphone_is_all_echo(const CarAecNonlinearState& stage, const RatioLevels& levels)
{
    // A detected microphone with an output far above the noise speaks for a talker and overrules
    // the levels.
    const bool strong_talker = stage.activity.micDetected && stage.activity.outFarAboveNoise;
    return too_quiet_for_near_talk(levels, stage.path.updates) && !strong_talker && far_end_is_present(stage);
}

// Picks how fast the path is learnt. An output down at the noise freezes it, since it would teach
// only noise; echo alone past the far end's onset allows the quick pace; otherwise learnPath and a
// usual far-end level are needed, and the levels decide the pace.
float choose_memory(const CarAecNonlinearState& stage, const RatioLevels& levels)
{
    if (!stage.activity.outAboveNoise) {
        return kFrozenRatioMemory;
    }
    if (stage.talk.nearEnd == kOutputIsEcho && far_end_is_present(stage) && stage.activity.onsetHoldFrames == 0) {
        return kQuickRatioMemory;
    }
    if (!stage.talk.learnPath || !far_end_is_at_its_usual_level(stage)) {
        return kFrozenRatioMemory;
    }
    return wary_ratio_memory(levels, stage.path.updates);
}

// Below 1 when the scaled residual has long been more than the path's mismatch explains.
float trust_in_residual(EchoPath& path, const float* residual, const float* mismatch, int bins)
{
    float scaled = 0.0f;
    float explained = 0.0f;
    for (int k = kMismatchBand.first; k <= kMismatchBand.last && k < bins; ++k) {
        scaled += path.residualRatio[k] * residual[k];
        explained += 2.0f * mismatch[k];
    }
    // Two zero sums end here too, so the division below has a divisor above 0.
    if (scaled <= explained) {
        path.excessFrames = 0;
        return 1.0f;
    }
    count_up(path.excessFrames);
    // A scaled residual of 400 against an explained 100 gives a trust of 0.25. One frame without
    // excess starts the count again.
    return path.excessFrames > kLongExcessFrames ? explained / scaled : 1.0f;
}

void use_learnt_ratios(const EchoPath& path, float trust, float* factors)
{
    const auto set = [&](Band band, float factor) {
        for (int k = band.first; k <= band.last; ++k) {
            // The cap at 1 means that learnt ratios can lower the residual but not raise it.
            factors[k] = std::min(factor * trust * path.residualRatio[k], 1.0f);
        }
    };
    // The upper bands go first because the formant band written later shares bin 76 with them.
    // Bins below 19 are in no band and keep the caller's value.
    for (int band = 0; band < kUpperBands; ++band) {
        set(kUpperBandBins[band], path.bandFactor[band]);
    }
    set(kFirstFormantBand, kFirstFormantFactor);
    set(kSecondFormantBand, 1.0f);  // takes bin 76 from the band above
}

void weigh_against_echo(const CarAecNonlinearState& stage, float* factors)
{
    const float upper = factor_for_echo_alone(stage.now.erleDb, stage.activity.onsetHoldFrames);
    fill_band(factors, {kSecondFormantBand.first, kBins - 1}, upper);
    // Without a strong near end, the bins below 39 keep factor 1.
    if (!stage.activity.outFarAboveNoise) {
        return;
    }
    // The less coherent the low band, the more the talker is spared: below 0.6 bins 0 to 38 get
    // 0.01; from 0.6 to below 0.7 bins 0 to 25 get 0.05.
    if (stage.now.lowCoherence < kTalkerCoherence) {
        fill_band(factors, {0, kFirstFormantBand.last}, kSparingFactor);
    } else if (stage.now.lowCoherence < kLikelyTalkerCoherence) {
        fill_band(factors, {0, kPathBand.first - 1}, kLikelyTalkerFactor);
    }
}

float overestimation(const CarAecNonlinearState& stage, int k)
{
    const NonlinearSettings& settings = stage.settings;
    const float coherence = stage.spectra.outEchoCoherence[k];
    // The hold comes first and applies one factor to all bins, whatever their own coherence.
    if (stage.activity.coherentHoldFrames != 0) {
        return settings.overestimateHeld;
    }
    if (stage.activity.outAudible) {
        const float factor = k < kOverestimateHighFirstBin ? settings.overestimateLow : settings.overestimateHigh;
        // A coherence of 0.4 multiplies the setting by 1.5 + 2.5 * 0.4 = 2.5.
        return coherence > kCoherentBin ? factor * (kCoherentWeight + kWeightPerCoherence * coherence) : factor;
    }
    if (coherence > kCoherentBin) {
        return std::min(settings.overestimateHeld,
                        coherence > kVeryCoherentBin ? kVeryCoherentFactor : kCoherentFactor);
    }
    return kIncoherentFactor;
}

}  // namespace

extern "C" {

// Turns the echo estimate into a residual power for each bin and holds its peaks: a rise counts at
// once, a fall is drawn out by `memory`.
void CarAecResEstimate(SreCarAecState* state, const float* echo, float* residual, int32_t bins, SreCarAecCommon* common,
                       float memory)
{
    CarAecNonlinearState& stage = state->nonlinear;
    bins = usable_bins(bins);
    float harmonics[kSpectrumFloats] = {};
    for (int k = 0; k < bins; ++k) {
        residual[k] = power_of(bin_at(echo, k));
        // The echo's power goes in as a real spectrum; rectifying it spreads power to where
        // distortion would put harmonics.
        set_bin(harmonics, k, {residual[k], 0.0f});
    }
    rectify(harmonics, 2 * bins, common);
    for (int k = kHarmonicsFirstBin; k < bins; ++k) {
        residual[k] = std::max(residual[k], kHarmonicsShare * std::fabs(bin_at(harmonics, k).re));
    }

    // The clamp keeps the share of the new value within 0 to 1 even for a memory outside that
    // range.
    const float rate = std::clamp(1.0f - memory, 0.0f, 1.0f);
    float* const held = stage.path.heldResidual;
    const bool first_frame = is_first_frame(*state);
    for (int k = 0; k < bins; ++k) {
        const float now = residual[k] * stage.spectra.residualWeight[k];
        // On the first frame the old value is replaced by the new one, so the hold starts at the
        // present level. Later, with a memory of 0.9, a held 100 and silence now leave about 90.
        held[k] = faded(memory * (first_frame ? now : held[k]) + rate * now);
        residual[k] = std::max(now, held[k]);
    }
}

// The order matters: the smoothed residual is the divisor in the update, and the adjustment reads
// the ratios and the count that the update has just changed.
void CarAecErlEst(SreCarAecState* state, const float* reference, const float* echo, float* residual, int32_t bins)
{
    CarAecNonlinearState& stage = state->nonlinear;
    bins = usable_bins(bins);
    // Bins beyond `bins` stay 0, as the band factors read the reference power up to the last bin.
    float reference_power[kBins] = {};
    float mismatch[kBins] = {};  // between the echo that the path's gain predicts and the filters' estimate
    CarAudioVqeAecPowerFloat(reference, reference_power, static_cast<int16_t>(bins));
    for (int k = 0; k < bins; ++k) {
        const float predicted = stage.path.gain[k] * reference_power[k];
        const float estimated = power_of(bin_at(echo, k));
        // This is the square of the difference in amplitude: 100 predicted and 64 estimated give
        // (10 - 8)² = 4. The next line caps it at the prediction, so 100 against 900 gives 100 and
        // not 400, and lifts a rounding error below 0 to 0.
        const float difference = predicted + estimated - 2.0f * std::sqrt(predicted) * std::sqrt(estimated);
        mismatch[k] = std::max(std::min(predicted, difference), 0.0f);
        stage.path.smoothedResidual[k] = blended(stage.path.smoothedResidual[k], residual[k], kEstimateMemory);
    }
    CarAecErlUpdate(state);
    CarAecResAdjust(state, residual, reference_power, mismatch, bins);
    for (int k = 0; k < bins; ++k) {
        // Comes last, so it also scales the mismatch that may have replaced a residual.
        residual[k] *= overestimation(stage, k);
    }
}

// Learns the echo path's power gain and the ratio of the actual to the estimated residual, both
// with the noise taken off. It may also raise learnPath, which later steps of the same frame read.
void CarAecErlUpdate(SreCarAecState* state)
{
    CarAecNonlinearState& stage = state->nonlinear;
    EchoPath& path = stage.path;
    float gain[kBins];
    float ratio[kBins];
    for (int k = 0; k < kBins; ++k) {
        const float noise = stage.noise.noisePsd[k];
        // The divisor of at least 1 covers a silent reference, and the floor covers a microphone
        // below the noise estimate.
        gain[k] = std::max((stage.spectra.mic[k] - noise) / std::max(stage.spectra.reference[k], 1.0f), kLeastRatio);
        ratio[k] = std::max((stage.spectra.second[k] - noise) / std::max(path.smoothedResidual[k], 1.0f), kLeastRatio);
    }
    const auto db = [state](const float* ratios) { return band_level_db(*state, ratios, kPathBand); };
    // Taken before the blending, so the old path is compared with this frame's measurement.
    const RatioLevels levels = {db(path.gain), db(gain), db(path.residualRatio), db(ratio)};
    if (microphone_is_all_echo(stage, levels)) {
        stage.talk.learnPath = true;
    }
    const float memory = choose_memory(stage, levels);
    // The frozen memory is a marker, not a pace: neither the path nor its count of updates
    // changes.
    if (memory == kFrozenRatioMemory) {
        return;
    }
    count_up(path.updates);
    for (int k = stage.talk.learnLowPath ? 0 : kPathBand.first; k < kBins; ++k) {
        path.gain[k] = blended(path.gain[k], gain[k], memory);
        path.residualRatio[k] = blended(path.residualRatio[k], ratio[k], memory);
    }
}

void CarAecResAdjust(SreCarAecState* state, float* residual, const float* reference_power, const float* mismatch,
                     int32_t bins)
{
    CarAecNonlinearState& stage = state->nonlinear;
    bins = usable_bins(bins);
    // Computed even when the trust goes unused, so that the count of excess frames goes on. It
    // needs the residual before scaling.
    const float trust = trust_in_residual(stage.path, residual, mismatch, bins);
    CarAecErlTh(state, reference_power);
    float factors[kBins];
    CarAecResAdjustRatio(state, factors, stage.holds.residualMemory == kUsualRoomMemory ? trust : 1.0f);
    for (int k = 0; k < bins; ++k) {
        residual[k] *= factors[k];
    }
    // With echo alone, the mismatch is a lower bound from 1.2 kHz up to the middle bin, so small
    // ratios cannot hide echo that the path predicts.
    if (stage.path.updates >= kRatiosKnownFrames && stage.talk.nearEnd == kOutputIsEcho) {
        for (int k = kMismatchBand.first; k < bins / 2; ++k) {
            residual[k] = std::max(residual[k], mismatch[k]);
        }
    }
}

void CarAecErlTh(SreCarAecState* state, const float* reference_power)
{
    CarAecNonlinearState& stage = state->nonlinear;
    EchoPath& path = stage.path;
    // Must precede the early return, or the factors would be missing when the first frame has no
    // loud far end.
    if (is_first_frame(*state)) {
        std::ranges::copy(kFirstBandFactors, path.bandFactor);
    }
    // Loud means present and less than 10 dB below the far end's usual level.
    const bool far_end_is_loud = far_end_is_present(stage) && stage.now.farDb > stage.tracks.farDb - kBandFarRangeDb;
    if (!stage.talk.learnPath || stage.talk.nearEnd != kOutputIsEcho || !far_end_is_loud ||
        stage.activity.onsetHoldFrames != 0) {
        return;
    }
    float echo_left[kBins];
    for (int k = 0; k < kBins; ++k) {
        echo_left[k] = std::max(stage.spectra.second[k] - stage.noise.noisePsd[k], 0.0f);
    }
    for (int band = 0; band < kUpperBands; ++band) {
        path.bandFactor[band] = CarAecErlThAfla(state, 0, kUpperBandBins[band].first, kUpperBandBins[band].last,
                                                echo_left, reference_power, &path.bandLevelDb[band]);
    }
}

float CarAecErlThAfla(const SreCarAecState* state, int32_t origin, int32_t first, int32_t last, const float* power,
                      const float* reference_power, float* level_db)
{
    last = std::min(last, kBins - 1);
    // With the reference silent in this band, the tracked level is kept and the factor follows
    // from the kept level.
    if (band_level_db(*state, reference_power, {first, last}) > state->nonlinear.settings.farPresentDb) {
        *level_db = tracked(*level_db, band_level_db(*state, power, {first - origin, last - origin}), kPeakPace);
    }
    return band_factor(*level_db);
}

// Chooses by who talks. Echo alone is weighed upwards; otherwise the learnt ratios apply once
// there are enough updates. Before that, a lasting talker gets fixed small factors in the voice
// band, and a talker who has only begun leaves factor 1.
void CarAecResAdjustRatio(const SreCarAecState* state, float* factors, float trust)
{
    const CarAecNonlinearState& stage = state->nonlinear;
    std::fill_n(factors, kBins, 1.0f);
    // Long decays have been counted although the hold is the short one, so the learnt ratios are
    // not used.
    const bool hold_is_too_short = stage.holds.residualMemory == kDryRoomMemory && stage.reverb.longRuns != 0;
    if (stage.talk.nearEnd == kOutputIsEcho) {
        weigh_against_echo(stage, factors);
    } else if (stage.path.updates >= kRatiosKnownFrames && !hold_is_too_short) {
        use_learnt_ratios(stage.path, trust, factors);
    } else if (stage.talk.nearEnd == kNearTalkLasts) {
        fill_band(factors, kVoiceBand, kSparingFactor);
        fill_band(factors, {kVoiceBand.last + 1, kBins - 1}, kTopFactor);
    }
}

}  // extern "C"
