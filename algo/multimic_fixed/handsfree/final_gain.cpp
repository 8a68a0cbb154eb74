// The gain that is heard. Steady and diffuse noise are fused, a Wiener pass gives the a-priori
// SNR, the cepstrum smooths it, and a rule for spectral amplitudes turns it into a gain above
// the bin's floor. In loud noise the lowest bins are turned down further.
#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

constexpr int32_t kLowNoiseDiffuseWeightQ31 = q31(0.3);  // at least, below 1 kHz between the harmonics

// The low noise's boost loses steps in a bin that is this loud (76, 77.7 and 78.7 dB).
constexpr int kBoostedBins = 15;
constexpr struct {
    int64_t fromPower;
    int lostSteps;
} kBoostLimits[] = {{0x14000000008, 4}, {0x1c000000008, 3}, {0x23000000008, 2}};

// The pitch is emphasised up to 2 kHz; without the talker, up to 625 Hz.
constexpr int16_t kSplitBin = kBinAt2kHz;
constexpr int16_t kSplitBinWithoutTalker = 20;
constexpr int32_t kMostEmphasisWhileBlockingQ15 = qn(1.3, 15);

constexpr int32_t kRuleOffsetQ15 = 22937;  // 0.7
constexpr int32_t kRuleWeightQ31 = q31(0.4);

constexpr int16_t kHighestMappedFloorDbQ8 = db_q8(-1);

// The low cut's gain rises from 0.40 at 0 Hz to 0.57 at 340 Hz. It is milder while the noise is below `lowCutLevelDb`.
constexpr int32_t kLowCutQ14[] = {6516, 6741, 7031, 7341, 7634, 7889, 8078, 8193, 8351, 8634, 8979, 9401};
struct LowCutStep {
    int16_t noiseAboveDbQ8;
    int32_t factorQ14;
};
constexpr LowCutStep kLowCutSteps[] = {{0, qn(1.0, 14)}, {db_q8(-3), qn(1.3, 14)}, {db_q8(-6), qn(1.6, 14)}};
constexpr int32_t kOneQ14 = 1 << 14;

void fuse_noise(AudioMmhfState& state, const uint8_t* flags, int64_t* diffuse_power, const int64_t* noise,
                const int16_t* trust_q15, const int16_t* weight_q15, const int64_t* power)
{
    const int careful_bins = state.scene.lowNoise == 1 ? kBinAt1kHz : 0;
    for (int k = 0; k < state.bins(); ++k) {
        state.diffuseWeightQ31[k] = mul2_16(trust_q15[k], weight_q15[k]);
        const bool gap = k < careful_bins && flags[k] == 0;
        const int32_t weight_q31 =
            std::max(state.diffuseWeightQ31[k], gap ? kLowNoiseDiffuseWeightQ31 : state.tuning.leastDiffuseWeightQ31);
        const int64_t raised = noise[k] + scale64(std::max<int64_t>(diffuse_power[k] - noise[k], 0), weight_q31);
        diffuse_power[k] = std::min({raised, power[k], state.limits.noiseCap});
    }
}

int noise_over_low_cut_level_db_q8(const AudioMmhfState& state)
{
    return state.scene.noiseDbfsQ8 - state.params.lowCutLevelDb * 256;
}

void boost_low_noise(int64_t* noise, int steps)
{
    for (int k = 0; k < kBoostedBins; ++k) {
        int lost = 0;
        for (const auto& [from_power, lost_steps] : kBoostLimits) {
            lost = noise[k] >= from_power ? lost_steps : lost;
        }
        noise[k] = times(noise[k], 1 + std::max(steps - lost, 0));
    }
}

void follow_noise_floors(AudioMmhfState& state, const int64_t* noise)
{
    MmhfLevels& floors = state.floors;
    floors.frames = state.frames;
    floors.micLevelDbQ8 = state.levels.frameDbfsQ8;
    std::ranges::copy(state.scene.voicing.voiced, floors.voicing);
    floors.oldestVoicing = state.scene.voicing.oldest;
    floors.hold = state.levels.active;
    floors.jumpFrames = state.limits.jumpFrames;
    floors.framesSinceHarmonics = state.speech.framesSinceHarmonics;
    floors.speechFrames = state.coherence.speechFrames;
    Zelvo_MMHF_CalcSpecDb(&floors, noise);
}

void smooth_prior_snr(AudioMmhfState& state, const int64_t* noise, int16_t lag, FinalWork& work)
{
    const int16_t blocking_q15 = state.blocking.activeQ15;
    const int32_t talker_q31 = std::max(state.coherence.talkerShareQ31, q31_from_q15(blocking_q15));
    const int32_t emphasis_q15 =
        std::min(state.tuning.pitchEmphasisQ15, blocking_q15 != 0 ? kMostEmphasisWhileBlockingQ15 : kMax32);
    state.smoother.splitBin = talker_q31 < kTalkerPresentQ31 ? kSplitBinWithoutTalker : kSplitBin;
    Zelvo_MMHF_CepstralPrioriSNROrsa_HIFI(&state.smoother, work.priorQ15, work.enhanced, noise, lag, talker_q31,
                                          emphasis_q15, &work.smoother);
}

// And remembers for the next frame what SNR it leaves.
void apply_gain_rule(AudioMmhfState& state, int16_t* gain_q15, FinalWork& work)
{
    int32_t* const snr_q15 = state.finalPass.snrQ15;
    std::copy_n(work.posteriorQ15, state.bins(), snr_q15);
    Zelvo_MMHF_GainCalc_HIFI(work.priorQ15, work.posteriorQ15, state.limits.floorQ15, gain_q15, state.bins(),
                             work.rootsQ15);
    for (int k = 0; k < state.bins(); ++k) {
        snr_q15[k] = mul_round_q31(snr_q15[k], mul2_16(gain_q15[k], gain_q15[k]));
    }
}

void cut_low_bins(const AudioMmhfState& state, int16_t* gain_q15)
{
    const int over_db_q8 = noise_over_low_cut_level_db_q8(state);
    const auto reached = [&](const LowCutStep& step) { return over_db_q8 > step.noiseAboveDbQ8; };
    const LowCutStep* const step = std::ranges::find_if(kLowCutSteps, reached);
    if (step == std::end(kLowCutSteps)) {
        return;
    }
    const int32_t level_q14 = mul_shift(state.tuning.lowCutGainQ14, step->factorQ14, 14);
    for (size_t k = 0; k < std::size(kLowCutQ14); ++k) {
        gain_q15[k] = sat16(mul_shift(gain_q15[k], std::min(mul_shift(level_q14, kLowCutQ14[k], 14), kOneQ14), 14));
    }
}

}  // namespace

extern "C" {

// The positive root of (xi + 0.7) G^2 - xi G - 0.1 xi / gamma = 0, at most 1.
void Zelvo_MMHF_GainCalc_HIFI(const int32_t* prior_q15, int32_t* posterior_q15, const int16_t* floor_q15,
                              int16_t* gain_q15, int32_t bins, int64_t* roots_q15)
{
    // Three short loops, so that the processor overlaps the long steps of neighbouring bins.
    int32_t* const ratio_q15 = posterior_q15;
    AudioCommonVecvec2iLdivideQ(prior_q15, posterior_q15, 15, bins, ratio_q15);
    for (int k = 0; k < bins; ++k) {
        const int64_t xi = prior_q15[k];
        const int64_t square = xi * xi + mul_round_q31(ratio_q15[k], kRuleWeightQ31) * (xi + kRuleOffsetQ15);
        roots_q15[k] = square >= int64_t{1} << 62 ? 2 * int64_t{sqrt64(square / 4)} : sqrt64(square);
    }
    for (int k = 0; k < bins; ++k) {
        const int64_t xi = prior_q15[k];
        posterior_q15[k] = ratio(xi + roots_q15[k], 2 * (xi + kRuleOffsetQ15), 31);
        gain_q15[k] = std::max(sat16(shr_round32(posterior_q15[k], 16)), floor_q15[k]);
    }
}

// Linear in dB: the floor becomes the depth, and 1 stays.
void Zelvo_MMHF_GainMap_HIFI(int16_t* gain_q15, const int16_t* floor_q15, int16_t depth_q15, int32_t bins,
                             int32_t* work)
{
    std::copy_n(gain_q15, bins, work);
    AudioCommonVec10log10(work, bins, work);
    const int32_t depth_db_q8 = AudioCommon10log10(depth_q15) >> 7;
    int32_t decades_per_db_q15 = 0;
    for (int k = 0; k < bins; ++k) {
        if (k == 0 || floor_q15[k] != floor_q15[k - 1]) {  // in noise, most bins share the deepest floor
            const int32_t floor_db_q8 =
                std::min<int32_t>(AudioCommon10log10(floor_q15[k]) >> 7, kHighestMappedFloorDbQ8);
            decades_per_db_q15 = divide_q(depth_db_q8, 10 * floor_db_q8, 15);
        }
        work[k] = std::min(scale_round_q15(work[k], decades_per_db_q15), 0);
    }
    Zelvo_MMHF_L_exp10_i_vec(work, gain_q15, bins);
}

void Zelvo_MMHF_NR_HIFI(AudioMmhfState* state, const uint8_t* flags, int64_t* diffuse_power, const int64_t* noise,
                        const int16_t* trust_q15, const int16_t* weight_q15, const int32_t* spectrum,
                        const int64_t* power, int16_t lag, int16_t* gain_q15, FinalWork* work)
{
    fuse_noise(*state, flags, diffuse_power, noise, trust_q15, weight_q15, power);
    int64_t* const fused = diffuse_power;
    if (noise_over_low_cut_level_db_q8(*state) > 0) {
        boost_low_noise(fused, state->params.lowNoiseBoost);
    }
    // The floors decide about the blocking filter, and so must not hear its residual.
    follow_noise_floors(*state, state->params.abfEnable == 1 && state->scene.lowNoise != 1 ? noise : fused);

    Zelvo_MMHF_NRGain_HIFI(state, fused, power, spectrum, work->enhanced, work->posteriorQ15, work->priorQ15,
                           &work->wiener, kFinalPass);
    if (state->limits.smoothingAllowed == 1) {
        smooth_prior_snr(*state, fused, lag, *work);
    }
    apply_gain_rule(*state, gain_q15, *work);
    if (state->params.gainMapEnable == 1) {
        Zelvo_MMHF_GainMap_HIFI(gain_q15, state->limits.floorQ15, state->tuning.mapDepthQ15, state->paired_bins(),
                                work->mapped);
    }
    cut_low_bins(*state, gain_q15);
}

}  // extern "C"
