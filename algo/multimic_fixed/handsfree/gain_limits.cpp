// How far the reducer may go. Noise is brought down to a level that moves with the talker's,
// and no further: that is each bin's floor. The diffuse power is trusted where there is little
// steady noise to take out, and everywhere when the noise seems to have jumped.
#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

constexpr int32_t kKeepNoiseLevelQ31 = q31(63.0 / 64);
constexpr int32_t kDecadesPerDbQ15 = q15(0.05);
// A talker so far below the nominal level is diffuse too; the trust is whole 10 dB higher.
constexpr int16_t kDistantTalkerDbQ8 = db_q8(20);

constexpr int kStartUpFrames = 199;
constexpr int16_t kStartUpFloorQ15 = q15(0.1);

// Diffuse power over steady noise.
constexpr int16_t kDiffuseExcessDbQ8 = db_q8(5);
constexpr int16_t kLargeDiffuseExcessDbQ8 = db_q8(10);

// The active frames' level rises quickly. It falls the more slowly the softer a frame is, and hardly follows a jump.
constexpr int32_t kKeepActiveIfLouderQ31 = q31(0.9);
constexpr int32_t kKeepActiveIfNearQ31 = q31(0.99);
constexpr int32_t kKeepActiveIfSofterQ31 = q31(0.995);
constexpr int32_t kKeepActiveIfFarQ31 = q31(0.9995);
constexpr int16_t kNearActiveDbQ8 = db_q8(-2);
constexpr int16_t kFarBelowActiveDbQ8 = db_q8(-5);

constexpr int16_t kJumpDbQ8 = db_q8(10);  // over the active frames' level
constexpr int kSettledFrames = 11;        // until that level, an excess or a jump is believed
constexpr int kLongJumpFrames = 20;
constexpr int kHoldAfterExcessFrames = 20;
constexpr int kHoldAfterJumpFrames = 50;

constexpr int16_t kSteepDropDbQ8 = db_q8(10);  // from one frame to the next
constexpr int16_t kDropDbQ8 = db_q8(8);
constexpr int16_t kNearNoiseDbQ8 = db_q8(4);
constexpr int16_t kMostHalfwayDbQ8 = db_q8(10);  // from the noise up towards the speech
constexpr int kAfterDropFrames = 100;
constexpr int16_t kFalling = -1;

constexpr int16_t kIncoherentMeanQ15 = q15(0.3);
constexpr int16_t kCoherentBinQ15 = q15(0.9);
constexpr int32_t kKeepIncoherentNoiseQ31 = q31(0.98);
constexpr int kFewestIncoherentFrames = 10;
constexpr int kForgetIncoherentFrames = 6000;

// In little noise the floor is up to 0.064 higher, falling in two lines to nothing near 4 kHz.
int32_t low_noise_lift_q15(int k)
{
    return k < kBinAt2kHz ? 2113 - 13 * k : k <= kLowBins ? 1294 - 23 * (k - kBinAt2kHz) : 0;
}

// The gain that brings each bin's noise to the level that is allowed beside this talker.
void find_wanted_gains(AudioMmhfState& state, const int64_t* noise, int16_t talker_db_q8, LimitsWork& work)
{
    Zelvo_MMHF_10Log10_HIFI(noise, kPowerBits, work.noiseDbQ8, state.bins());
    for (int k = 0; k < state.bins(); ++k) {
        int16_t& noise_db_q8 = state.limits.noiseDbQ8[k];
        noise_db_q8 = smooth16(noise_db_q8, work.noiseDbQ8[k], kKeepNoiseLevelQ31);
        const int16_t gain_db_q8 = add16(sub16(state.tuning.allowedNoiseDbQ8[k], noise_db_q8), talker_db_q8);
        work.decadesQ15[k] = (std::min<int32_t>(gain_db_q8, -1) * kDecadesPerDbQ15) >> 8;
    }
    work.decadesQ15[state.bins()] = 0;
    Zelvo_MMHF_L_exp10_i_vec(work.decadesQ15, work.wantedQ15, state.paired_bins());
}

int32_t active_level_keep_q31(const GainLimits& limits, int above_db_q8)
{
    const bool jumped = limits.activeFrames >= kSettledFrames && above_db_q8 > kJumpDbQ8;
    if ((jumped && limits.jumpFrames < kLongJumpFrames) || above_db_q8 <= kFarBelowActiveDbQ8) {
        return kKeepActiveIfFarQ31;
    }
    return above_db_q8 > 0                 ? kKeepActiveIfLouderQ31
           : above_db_q8 > kNearActiveDbQ8 ? kKeepActiveIfNearQ31
                                           : kKeepActiveIfSofterQ31;
}

void follow_active_level(AudioMmhfState& state)
{
    GainLimits& limits = state.limits;
    const int16_t frame_dbfs_q8 = state.levels.frameDbfsQ8;
    if (state.frames == 1) {
        limits.activeDbfsQ8 = frame_dbfs_q8;
    } else if (state.levels.active == 1) {
        const int32_t keep_q31 = active_level_keep_q31(limits, frame_dbfs_q8 - limits.activeDbfsQ8);
        limits.activeDbfsQ8 = smooth16(limits.activeDbfsQ8, frame_dbfs_q8, keep_q31);
        count_up(limits.activeFrames);
    }
}

void count_jump(AudioMmhfState& state, bool could_be_noise)
{
    GainLimits& limits = state.limits;
    const bool far_above = state.levels.frameDbfsQ8 > limits.activeDbfsQ8 + kJumpDbQ8;
    const bool voiced = oldest_was_voiced(state.scene.voicing);
    if (far_above && !voiced && could_be_noise && limits.activeFrames >= kSettledFrames) {
        count_up(limits.jumpFrames);
    } else {
        limits.jumpFrames = 0;
    }
}

void hold_after_new_noise(GainLimits& limits)
{
    if (limits.holdFrames > 0) {
        --limits.holdFrames;
    } else if (limits.diffuseFrames >= kSettledFrames) {
        limits.holdFrames = kHoldAfterExcessFrames;
    } else if (limits.jumpFrames >= kSettledFrames) {
        limits.holdFrames = kHoldAfterJumpFrames;
    }
}

int16_t frames_after_drop(const AudioMmhfState& state)
{
    const SceneTracker& scene = state.scene;
    const int16_t before = state.limits.afterDropFrames;
    const int drop_db_q8 = state.levels.previousFrameDbfsQ8 - state.levels.frameDbfsQ8;
    const int over_noise_db_q8 = state.levels.frameDbfsQ8 - scene.noiseDbfsQ8;
    const int halfway_db_q8 = std::min<int>((scene.speechDbfsQ8 - scene.noiseDbfsQ8) / 2, kMostHalfwayDbQ8);
    const bool near_noise = over_noise_db_q8 < kNearNoiseDbQ8;
    const auto counted = static_cast<int16_t>(before >= kAfterDropFrames ? 0 : std::max(before + 1, 1));
    if (drop_db_q8 > kSteepDropDbQ8 && near_noise) {
        return counted;
    }
    if ((drop_db_q8 > kDropDbQ8 && over_noise_db_q8 < halfway_db_q8) || (before == kFalling && drop_db_q8 > 0)) {
        return kFalling;
    }
    return before != 0 && near_noise ? counted : 0;
}

// Smoothing blurs the voice a little, so a clear one in little noise goes without.
bool smoothing_helps(const AudioMmhfState& state)
{
    const Coherence& coherence = state.coherence;
    const bool incoherent = coherence.midMeanQ15 <= kIncoherentMeanQ15 && coherence.midMaximumQ15 < kCoherentBinQ15;
    const bool noisy = state.scene.noiseDbfsQ8 >= state.params.adjustCepNoiseDb * 256 || state.limits.holdFrames > 0;
    return state.limits.afterDropFrames != 0 || incoherent || (noisy && state.scene.scene != kQuiet);
}

void follow_incoherent_noise(AudioMmhfState& state, const int64_t* noise)
{
    GainLimits& limits = state.limits;
    if (state.coherence.midMeanQ15 < kIncoherentMeanQ15) {
        limits.incoherentNoise =
            smooth64(limits.incoherentNoise, mean_power(noise, kBinAt500Hz, state.bins()), kKeepIncoherentNoiseQ31);
        count_up(limits.incoherentFrames);
        limits.coherentFrames = 0;
        return;
    }
    count_up(limits.coherentFrames);
    if (limits.coherentFrames > kForgetIncoherentFrames) {
        limits.incoherentFrames = 0;
    }
}

// The cap is lifted by 12 dB for every 1.25 dB of noise above the limit.
int64_t noise_cap(const AudioMmhfState& state)
{
    const GainLimits& limits = state.limits;
    const int above_db = std::max((state.scene.noiseDbfsQ8 >> 8) - state.params.adjustNoiseCapDb, 0);
    const int octaves = 4 * (4 * above_db / 5);
    const bool capped = limits.smoothingAllowed == 0 && limits.incoherentFrames >= kFewestIncoherentFrames;
    return capped && octaves <= 62 ? shl64(limits.incoherentNoise, octaves) : kMax64;
}

}  // namespace

extern "C" {

void Zelvo_MMHF_MultMicPara_HIFI(AudioMmhfState* state, const int64_t* noise, const int64_t* power, int16_t* trust_q15,
                                 LimitsWork* work)
{
    GainLimits& limits = state->limits;
    if (state->frames == 1) {
        Zelvo_MMHF_10Log10_HIFI(noise, kPowerBits, limits.noiseDbQ8, state->bins());
        state->speech.levelDbQ8 = power_db_q8(mean_power(power, 0, state->bins()));
        std::fill_n(trust_q15, state->bins(), 0);
        return;
    }
    const int16_t talker_db_q8 = sub16(state->speech.levelDbQ8, state->tuning.levelRefDbQ8);
    const int16_t nearness_q15 = sat16(std::clamp(talker_db_q8 / 10 + kDistantTalkerDbQ8 / 10, 0, 256) << 7);
    find_wanted_gains(*state, noise, talker_db_q8, *work);

    const bool low_noise = state->scene.lowNoise == 1;
    for (int k = 0; k < state->bins(); ++k) {
        const int16_t least_q15 = sat16(state->tuning.gainFloorQ15 + (low_noise ? low_noise_lift_q15(k) : 0));
        limits.floorQ15[k] = std::max(least_q15, work->wantedQ15[k]);
        const int16_t mildness_q15 = sat16(state->params.mmGainScale * work->wantedQ15[k]);
        trust_q15[k] = mul_round_q15(nearness_q15, mul_round_q15(mildness_q15, mildness_q15));
    }
}

void Zelvo_MMHF_NR_Adjust(AudioMmhfState* state, const int64_t* diffuse_power, const int64_t* noise, int16_t* trust_q15,
                          int16_t* weight_q15)
{
    GainLimits& limits = state->limits;
    const int bins = state->bins();
    const int16_t diffuse_db_q8 = Zelvo_MMHF_Power_opt(diffuse_power, static_cast<uint32_t>(bins));
    const int excess_db_q8 = diffuse_db_q8 - Zelvo_MMHF_Power_opt(noise, static_cast<uint32_t>(bins));
    const bool excess = excess_db_q8 > kDiffuseExcessDbQ8;
    const bool large_excess = excess_db_q8 > kLargeDiffuseExcessDbQ8;
    if (large_excess) {
        count_up(limits.diffuseFrames);
    } else if (!excess) {
        limits.diffuseFrames = 0;
    }
    follow_active_level(*state);
    count_jump(*state, excess || diffuse_db_q8 == 0);
    hold_after_new_noise(limits);

    const bool starting = state->frames <= kStartUpFrames;
    if (starting) {
        for (int16_t& floor_q15 : limits.floorQ15) {
            floor_q15 = std::min(floor_q15, kStartUpFloorQ15);
        }
    }
    if (starting || excess) {
        std::fill_n(trust_q15, bins, kMax16);
    }
    if (starting || large_excess) {
        std::fill_n(weight_q15, bins, kMax16);
    }

    if (state->frames > 1) {
        limits.afterDropFrames = frames_after_drop(*state);
    }
    limits.smoothingAllowed = smoothing_helps(*state);
    follow_incoherent_noise(*state, noise);
    limits.noiseCap = noise_cap(*state);
}

}  // extern "C"
