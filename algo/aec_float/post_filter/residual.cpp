// The power of the echo that is still in the output, for each bin. It begins as the power
// of the echo estimate, as far as the output resembles it, and is then weighted: up while
// the far end talks alone, far down while the near talker is heard.
#include <algorithm>
#include <functional>

#include "algo/aec_car/shared_routines.h"
#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

constexpr float kDistortionShare = 0.2f;
constexpr float kEstimateMemory = 0.9f;

// ---- Against the far end's own prediction ----
constexpr float kPlausibleExcess = 2.0f;
constexpr int kImplausibleFrames = 11;

// ---- By who talks ----
constexpr float kLowBandShare = 0.5f;  // of erlOut, at 300 to 600 Hz
constexpr float kNearTalkVoiceRatio = 0.01f;
constexpr float kNearTalkHighRatio = 3.0f;
// Loud low bins that don't follow the far end are the near talker's.
constexpr float kForeignCoherence = 0.6f;
constexpr float kForeignRatio = 0.01f;
constexpr float kFairlyForeignCoherence = 0.7f;
constexpr float kFairlyForeignRatio = 0.05f;

// ---- By each bin's resemblance to the echo ----
constexpr double kSomeResemblance = 0.15;
constexpr double kClearResemblance = 0.3;
constexpr float kSomeResemblanceWeight = 1.5f;
constexpr float kClearResemblanceWeight = 2.5f;
constexpr float kWeightPerResemblance = 3.5f;
constexpr float kRampToTop = 10.0f;

void scale_band(float* values, int first, int end, float factor)
{
    for (int k = first; k < end; ++k) {
        values[k] *= factor;
    }
}

// A loudspeaker that distorts puts echo between and above the far end's harmonics.
// Rectifying the autocorrelation spreads the spectrum in the same way.
void allow_for_distortion(AudioVqeAecState& state, float* power, int count)
{
    // The buffer holds pairs of real and imaginary parts. The power goes into the real slots with
    // zero imaginary parts, so the inverse transform yields the autocorrelation of the signal that
    // has this power spectrum.
    Spectrum spread = {};
    for (int k = 0; k < count; ++k) {
        spread[2 * k] = power[k];
    }
    to_samples(state.fft, spread.data());
    for (int i = 0; i < 2 * count; ++i) {
        spread[i] = at_least(spread[i], 0.0f);
    }
    to_spectrum(state.fft, spread.data());
    // Bins below bin450 keep their power. Above, a fifth of the spread magnitude takes over where
    // it is larger, so this step never lowers a bin: with power 10, a magnitude of 80 gives 16,
    // while one of 40 gives 8 and the 10 stays.
    for (int k = state.freqDict.bin450; k < count; ++k) {
        power[k] = at_least(kDistortionShare * std::abs(spread[2 * k]), power[k]);
    }
}

// The echo that the far end should cause, less the one that the filters found: (√c − √u)².
void predict_residual(const Residual& r, const PerBin& far_power, const float* echo, int count, PerBin& direct)
{
    for (int k = 0; k < count; ++k) {
        const float caused = r.erlMic[k] * far_power[k];
        const float found = power_of(bin_at(echo, k));
        // With caused 9 and found 4 this is 9 + 4 - 2 * 6 = 1. The cap matters when the filters
        // find far more than was caused: 4 and 100 would give 64, and 4 is kept. The floor of 0
        // catches a difference that rounding has made slightly negative.
        direct[k] = at_least(at_most(caused + found - 2.0f * std::sqrt(caused * found), caused), 0.0f);
    }
}

// Below 1 once the estimate has stayed well above the prediction.
float judge_plausibility(AudioVqeAecState& state, const float* residual, const float* direct)
{
    Residual& r = state.residual;
    const int first = state.freqDict.bin600;
    const int last = state.freqDict.bin2000;
    // It is filled from first to last only, both included, so a sum over it must stay within that
    // range.
    PerBin corrected;
    std::transform(residual + first, residual + last + 1, &r.erlOut[first], &corrected[first], std::multiplies());
    const float estimated = band_sum(corrected.data(), first, last);
    const float plausible = kPlausibleExcess * band_sum(direct, first, last);
    // Equality takes this way out too, and so do two silent bands. The division below is therefore
    // reached only with an estimate above zero.
    if (!(estimated > plausible)) {
        r.resHighCount = 0;
        return 1.0f;
    }
    count_up(r.resHighCount);
    // The excess must have lasted for 11 frames in a row, and the room memory must be exactly the
    // usual one. With a direct sum of 10 the plausible limit is 20, so an estimate of 80 gives
    // 0.25.
    const bool counts = r.resHighCount >= kImplausibleFrames && state.verdicts.resGainFactor == kUsualRoomMemory;
    return counts ? plausible / estimated : 1.0f;
}

void use_learnt_ratios(const AudioVqeAecState& state, float plausibility, float* ratios)
{
    const FreqDict& hz = state.freqDict;
    const Residual& r = state.residual;
    // The bands must stand in rising order, because k runs on from one to the next. A bin on the
    // border belongs to the lower band.
    const struct {
        int lastBin;
        float factor;
    } bands[] = {{hz.bin600, kLowBandShare}, {hz.bin1200, 1.0f},        {hz.bin2400, r.erlThr[0]},
                 {hz.bin3000, r.erlThr[1]},  {hz.bin3600, r.erlThr[2]}, {hz.bin6800, r.erlThr[3]}};
    // Bins below bin300 and above bin6800 keep the ratio that the caller put there, which is 1
    // when AecResAdjust calls. The limit of 1 means that learnt ratios can lower the residual but
    // not raise it.
    int k = hz.bin300;
    for (const auto& band : bands) {
        for (; k <= band.lastBin; ++k) {
            ratios[k] = at_most(band.factor * plausibility * r.erlOut[k], 1.0f);
        }
    }
}

// Learnt ratios come first, once enough frames have taught them and the room memory doesn't
// contradict the long decays that were counted. Otherwise the fixed ratios apply, but only while
// near talk lasts. If neither holds, the ratios stay as they came in.
void set_ratios_for_near_talk(const AudioVqeAecState& state, float plausibility, float* ratios)
{
    const FreqDict& hz = state.freqDict;
    const bool room_misjudged = state.reverb.longDecayScore != 0 && state.verdicts.resGainFactor == kDryRoomMemory;
    if (!room_misjudged && state.residual.erlCount >= kRatiosKnownFrames) {
        use_learnt_ratios(state, plausibility, ratios);
    } else if (state.talk.outDurState == kNearTalkLasts) {
        // The bins up to and including bin100 are left alone. The voice band falls to a hundredth,
        // while everything above bin3600 is tripled, so there the residual grows even in near
        // talk.
        std::fill(ratios + hz.bin100 + 1, ratios + hz.bin3600 + 1, kNearTalkVoiceRatio);
        std::fill(ratios + hz.bin3600 + 1, ratios + state.binCount, kNearTalkHighRatio);
    }
}

void weigh_for_near_talk(const AudioVqeAecState& state, float* residual)
{
    const int voice_end = state.freqDict.bin3600;
    scale_band(residual, 0, state.splitBin, state.residual.erlCoefA);
    scale_band(residual, state.splitBin, voice_end, state.residual.erlCoefB);
    for (int k = 0; k < voice_end; ++k) {
        const float resemblance = state.features.cohEY[k];
        // A resemblance of 0.5 gives 1.5 + 3.5 * 0.5 = 3.25, and full resemblance gives 5. At 0.15
        // or less the factor is 1, so the weight jumps to about 2 just past the threshold. It
        // comes on top of the band factors above.
        const float weight = kSomeResemblanceWeight + kWeightPerResemblance * resemblance;
        residual[k] *= resemblance > static_cast<float>(kSomeResemblance) ? weight : 1.0f;
    }
}

void weigh_for_quiet_output(const AudioVqeAecState& state, float* residual)
{
    const Residual& r = state.residual;
    // erlCoefC can only reduce these two weights: at 2 they are 2 and 1.5, at 1 both are 1. The
    // weight for bins without resemblance is resCoef and has no such cap.
    const float clear = std::min(r.erlCoefC, kClearResemblanceWeight);
    const float some = std::min(r.erlCoefC, kSomeResemblanceWeight);
    const float none = r.resCoef;
    for (int k = 0; k < state.freqDict.bin3600; ++k) {
        // The comparison is made in double here. The float nearest to 0.15 lies slightly above the
        // double 0.15, so a coherence of exactly 0.15f counts as some resemblance here, but not in
        // weigh_for_near_talk, which compares floats.
        const double resemblance = state.features.cohEY[k];
        residual[k] *= resemblance > kClearResemblance ? clear : resemblance > kSomeResemblance ? some : none;
    }
}

void weigh_high_band(const AudioVqeAecState& state, float* residual, int count)
{
    const int split = state.splitBin;
    if (split < state.freqDict.bin5000) {
        for (int k = split; k < count; ++k) {
            // The ramp starts at 1 on the split bin and ends just below 11 on the last. With a
            // split at 100 and a count of 200, bin 150 gets 1 + 10 * 50 / 100 = 6. The division
            // needs no guard, since the loop is empty when split reaches count.
            residual[k] *= 1.0f + kRampToTop * static_cast<float>(k - split) / static_cast<float>(count - split);
        }
    }
    // This applies whether or not there was a ramp, and multiplies with it. It begins at bin3600,
    // where the weighting by resemblance in AecErlEst stops.
    scale_band(residual, state.freqDict.bin3600, count, state.residual.erlCoefC);
}

}  // namespace

void AecResEstimate(AudioVqeAecState* state, const float* echo, float* residual, int16_t count, float, float,
                    float memory)
{
    CarAudioVqeAecPowerFloat(echo, residual, count);
    allow_for_distortion(*state, residual, count);
    for (int k = 0; k < count; ++k) {
        residual[k] *= state->features.echoPresence[k];
    }

    // It rises at once and dies away as the room does.
    PerBin& tail = state->residual.resPsdSmooth;
    // The first frame seeds the tail. Otherwise the tail would have to climb from its start value
    // and would die away too early after the first echo.
    if (post_filter_begins(*state)) {
        std::copy_n(residual, count, tail.begin());
    }
    // A memory of 1 or more gives new power no weight, and one below 0 can't give it more than
    // full weight.
    const float weight = std::clamp(1.0f - memory, 0.0f, 1.0f);
    for (int k = 0; k < count; ++k) {
        tail[k] = faded(memory * tail[k] + weight * residual[k]);
        // With a memory of 0.9 and a tail of 100, a new power of 200 brings the tail to 110 but is
        // passed on as 200. A new power of 0 passes on the tail, 90.
        residual[k] = at_least(tail[k], residual[k]);
    }
}

void AecResAdjustRatio(const AudioVqeAecState* state, float* ratios, float plausibility)
{
    const Features& f = state->features;
    const FreqDict& hz = state->freqDict;
    if (state->talk.outDurState != kOutputIsEcho) {
        set_ratios_for_near_talk(*state, plausibility, ratios);
    } else {
        // Up to bin600 the residual passes unchanged while the output is echo. The factor for echo
        // alone applies above that.
        std::fill_n(ratios, hz.bin600 + 1, 1.0f);
        std::fill(ratios + hz.bin600 + 1, ratios + state->binCount, factor_for_echo_alone(f.erleDb, f.farOnsetHang));
    }
    // This comes last on purpose of its effect: it overwrites the low bins whichever branch filled
    // them. A mean coherence of 0.5 puts 0.01 on the bins up to bin600, and 0.65 puts 0.05 on
    // those up to bin400 only.
    if (f.highSnr == 1 && f.cohXdLowMean < kForeignCoherence) {
        std::fill_n(ratios, hz.bin600 + 1, kForeignRatio);
    } else if (f.highSnr == 1 && f.cohXdLowMean < kFairlyForeignCoherence) {
        std::fill_n(ratios, hz.bin400 + 1, kFairlyForeignRatio);
    }
}

void AecResAdjust(AudioVqeAecState* state, float* residual, const float* far_power, const float* direct, int16_t count)
{
    // The plausibility must be judged on the residual before the ratios are multiplied into it
    // below.
    const float plausibility = judge_plausibility(*state, residual, direct);
    AecErlTh(state, far_power);

    // Starting from 1 is required, because AecResAdjustRatio can leave some or all bins unwritten.
    PerBin ratios;
    ratios.fill(1.0f);
    AecResAdjustRatio(state, ratios.data(), plausibility);
    std::transform(residual, residual + count, ratios.begin(), residual, std::multiplies());

    // While the output is echo, the ratios may not push the residual below the prediction. The
    // floor covers bin600 up to half the spectrum, and waits until the ratios count as known.
    if (state->residual.erlCount >= kRatiosKnownFrames && state->talk.outDurState == kOutputIsEcho) {
        for (int k = state->freqDict.bin600; k < state->binCount / 2; ++k) {
            residual[k] = at_least(direct[k], residual[k]);
        }
    }
}

void AecErlEst(AudioVqeAecState* state, const float* far_end, const float* echo, float* residual, int16_t count)
{
    PerBin far_power;
    PerBin direct;
    CarAudioVqeAecPowerFloat(far_end, far_power.data(), count);
    // The prediction is made before AecErlUpdate runs, so it rests on the erlMic values that stood
    // at the start of this call.
    predict_residual(state->residual, far_power, echo, count, direct);
    AecSmooth(residual, state->residual.resEchoSmooth.data(), count, kEstimateMemory);
    AecErlUpdate(state);
    AecResAdjust(state, residual, far_power.data(), direct.data(), count);

    // Exactly one of the three weightings runs, and the hang takes precedence over the verdict on
    // the output. In the hang the voice band gets the same flat erlCoefC that weigh_high_band puts
    // on the bins above.
    if (state->features.cohEYHang != 0) {
        scale_band(residual, 0, state->freqDict.bin3600, state->residual.erlCoefC);
    } else if (state->verdicts.outAboveNoise == 1) {
        weigh_for_near_talk(*state, residual);
    } else {
        weigh_for_quiet_output(*state, residual);
    }
    if (state->params.resSwitch == 1) {
        weigh_high_band(*state, residual, count);
    }
}
