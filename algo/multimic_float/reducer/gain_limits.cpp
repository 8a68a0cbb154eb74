// Levels become limits for the final gain. Noise is taken down only as far as needed to
// lie a set distance below the talker: that is the floor of each bin. Sudden changes of
// the level decide how far the diffuse power is believed, and whether the cepstrum is
// smoothed.
#include <limits>

#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;

namespace {

// Memories are per frame.
constexpr float kSpeechLevelMemory = 0.9921875f;
constexpr float kEarlySpeechLevelMemory = 0.875f;
constexpr int kEarlySpeechLevelFrames = 20;
constexpr int kMostSpeechLevelFrames = 400;
constexpr float kWeakestHarmonicDb = 10.0f;  // below the speech level; a harmonic weighs 1 over its distance

constexpr float kNoiseLevelMemory = 0.984375f;
constexpr float kTrustPerGain = 30.0f;
// A talker who is 10 to 20 dB weaker than nominal is far away, and half diffuse himself.
constexpr float kFarTalkerDb = -20.0f;
constexpr float kNearnessRangeDb = 10.0f;

// In little noise the floor is higher below 4 kHz, most of all at the bottom. Gains.
struct FloorLift {
    float atFirstBin;
    float fallPerBin;
};
constexpr FloorLift kLiftBelow2kHz = {0.1f, 0.0004f};
constexpr FloorLift kLiftAbove2kHz = {0.075f, 0.0007f};
constexpr float kLiftOffset = -0.035f;

// The level of the active frames rises fast, and falls the slower the further a frame lies below it.
constexpr float kRisingLevelMemory = 0.9f;
constexpr float kCloseDb = 2.0f;
constexpr float kCloseLevelMemory = 0.99f;
constexpr float kDistantDb = 5.0f;
constexpr float kFallingLevelMemory = 0.995f;
constexpr float kDistantLevelMemory = 0.9995f;

constexpr int kStartUpFrames = 199;
constexpr float kStartUpFloor = 0.1f;

// Of the diffuse power over the steady noise.
constexpr float kSomeExcessDb = 5.0f;
constexpr float kLargeExcessDb = 10.0f;

constexpr float kJumpDb = 10.0f;
constexpr int kSettledFrames = 10;  // of any run or count here
constexpr int kDoubtedJumpFrames = 20;
constexpr int kHoldAfterDiffuseFrames = 20;
constexpr int kHoldAfterJumpFrames = 50;

constexpr float kSteepDropDb = 10.0f;
constexpr float kDropDb = 8.0f;
constexpr float kNoiseMarginDb = 4.0f;
constexpr float kWidestNoiseMarginDb = 10.0f;  // for a lesser drop the margin is half the SNR
constexpr int kFalling = -1;
constexpr int kLongestAfterDropFrames = 100;

// Squared coherence, from 0.5 to 3.6 kHz.
constexpr float kCoherentMean = 0.3f;
constexpr float kCoherentPeak = 0.9f;

constexpr float kVeryLowNoiseDbfs = -70.0f;
constexpr int kForgetNoiseFrames = 6000;
constexpr float kCapMemory = 0.02f;

void set_lowest_floor(const MmhfFloatBandState& band, float* floor)
{
    std::fill_n(floor, kBins, band.tuning.gainFloor);
    if (band.scene.lowNoise != 1) {
        return;
    }
    const float base = band.tuning.gainFloor + kLiftOffset;
    const auto lift = [=](int first, int end, FloorLift line) {
        for (int k = first; k < end; ++k) {
            floor[k] = base + (line.atFirstBin - line.fallPerBin * static_cast<float>(k - first));
        }
    };
    lift(0, kBinAt2kHz, kLiftBelow2kHz);
    lift(kBinAt2kHz, kLowBins + 1, kLiftAbove2kHz);
}

float active_level_memory(const GainLimits& limits, float above_db)
{
    if (above_db > 0.0f) {
        const bool doubted_jump =
            above_db > kJumpDb && limits.activeFrames > kSettledFrames && limits.jumpFrames < kDoubtedJumpFrames;
        return doubted_jump ? kDistantLevelMemory : kRisingLevelMemory;
    }
    return above_db > -kCloseDb     ? kCloseLevelMemory
           : above_db > -kDistantDb ? kFallingLevelMemory
                                    : kDistantLevelMemory;
}

void track_active_level(MmhfFloatBandState& band)
{
    GainLimits& limits = band.limits;
    const float level = band.levels.frameDbfs;
    if (band.frame == 1) {
        limits.activeDbfs = level;
    } else if (band.levels.active == 1) {
        limits.activeDbfs = smooth(limits.activeDbfs, level, active_level_memory(limits, level - limits.activeDbfs));
        count_up(limits.activeFrames);
    }
}

// A jump is a frame far louder than the talker, out of an unvoiced past, that is not coherent.
void watch_jumps(MmhfFloatBandState& band, bool may_be_noise)
{
    GainLimits& limits = band.limits;
    if (band.levels.frameDbfs > limits.activeDbfs + kJumpDb && band.scene.voicing[band.scene.oldest] == 0 &&
        limits.activeFrames > kSettledFrames && may_be_noise) {
        count_up(limits.jumpFrames);
    } else {
        limits.jumpFrames = 0;
    }
    if (limits.holdFrames > 0) {
        --limits.holdFrames;
    } else if (limits.diffuseFrames > kSettledFrames) {
        limits.holdFrames = kHoldAfterDiffuseFrames;
    } else if (limits.jumpFrames > kSettledFrames) {
        limits.holdFrames = kHoldAfterJumpFrames;
    }
}

// At the start, and where the diffuse power is plainly more than the steady noise, it is believed in full.
void loosen_limits(MmhfFloatBandState& band, float excess_db)
{
    const bool starting = band.frame <= kStartUpFrames;
    if (starting) {
        for (float& floor : band.limits.floor) {
            floor = at_most(floor, kStartUpFloor);
        }
    }
    if (starting || excess_db > kSomeExcessDb) {
        std::ranges::fill(band.limits.diffuseTrust, 1.0f);
    }
    if (starting || excess_db > kLargeExcessDb) {
        std::ranges::fill(band.speech.weight, 1.0f);
    }
}

int16_t next_after_drop(const MmhfFloatBandState& band)
{
    const int before = band.limits.afterDropFrames;
    const float level = band.levels.frameDbfs;
    const float drop = band.levels.previousFrameDbfs - level;
    const float noise = band.scene.noiseDbfs;
    const bool fell_below_noise = drop > kSteepDropDb && level < noise - kNoiseMarginDb;
    if (!fell_below_noise) {
        const float margin_db = at_most((band.scene.speechDbfs - noise) / 2, kWidestNoiseMarginDb);
        const bool begins_to_fall = drop > kDropDb && level < noise - margin_db;
        if (begins_to_fall || (before == kFalling && drop > 0.0f)) {
            return kFalling;
        }
        if (before == 0 || level >= noise + kNoiseMarginDb) {
            return 0;
        }
    }
    return static_cast<int16_t>(before < kLongestAfterDropFrames ? std::max(before, 0) + 1 : 0);
}

// A coherent sound in a quiet place needs no smoothing, which would only blur it.
bool is_clean(const MmhfFloatBandState& band)
{
    const bool coherent = band.coherence.midMean > kCoherentMean || band.coherence.midMaximum > kCoherentPeak;
    const bool quiet =
        band.scene.scene == kQuiet || (band.scene.noiseDbfs < kVeryLowNoiseDbfs && band.limits.holdFrames < 1);
    return coherent && quiet && band.limits.afterDropFrames == 0;
}

// Then no bin has more noise than the last incoherent frames had on average.
void cap_noise(GainLimits& limits, float mid_coherence, const float* noise, bool clean)
{
    if (mid_coherence < kCoherentMean) {
        limits.coherentFrames = 0;
        count_up(limits.incoherentFrames);
        limits.incoherentNoise = smooth(limits.incoherentNoise, AudioMmhVecMean(noise, kBinAt500Hz, kBins), kCapMemory);
    } else {
        count_up(limits.coherentFrames);
        if (limits.coherentFrames > kForgetNoiseFrames) {
            limits.incoherentFrames = 0;
        }
    }
    const bool capped = clean && limits.incoherentFrames >= kSettledFrames;
    limits.noiseCap = capped ? limits.incoherentNoise : std::numeric_limits<float>::max();
}

}  // namespace

extern "C" {

void AudioMmhfSpPowerAftPreNr(MmhfFloatBandState* band, const float* power)
{
    Harmonics& harmonics = band->harmonics;
    harmonics.count = static_cast<int32_t>(AudioVoiceMmhfHarmVecSumInt8(harmonics.flags, 0, kLowBins));
    if (harmonics.count > 0) {
        harmonics.framesSince = 0;
    } else {
        count_up(harmonics.framesSince);
    }
    std::ranges::fill(band->speech.weight, 1.0f);
    AudioMmhfFrmSpCalc(band, power);
}

void AudioMmhfFrmSpCalc(MmhfFloatBandState* band, const float* __restrict power)
{
    if (band->harmonics.count < kClearlyVoicedBins || band->levels.echoFreeWeight <= kLittleEcho) {
        return;
    }
    SpeechLevel& speech = band->speech;
    float harmonic_power[kLowBins];
    for (int k = 0; k < kLowBins; ++k) {
        const bool flagged = band->harmonics.flags[k] != 0;
        const float below_db = speech.harmonicDb - decibels(at_least(power[k], kTiny));
        const float weight = 1.0f / within(below_db, 1.0f, kWeakestHarmonicDb);
        speech.weight[k] = flagged ? weight : speech.weight[k];
        harmonic_power[k] = flagged ? power[k] : 0.0f;
    }
    const float mean_power = sum(harmonic_power, kLowBins) / static_cast<float>(band->harmonics.count);
    const float level = decibels(at_least(mean_power, kTiny));
    count_up(speech.frames, kMostSpeechLevelFrames);
    speech.harmonicDb = smooth(speech.harmonicDb, level, kSpeechLevelMemory);
    if (speech.frames < kEarlySpeechLevelFrames) {
        speech.harmonicDb = smooth(speech.harmonicDb, level, kEarlySpeechLevelMemory);
    }
}

float AudioMmhfMultMicPara(MmhfFloatBandState* band, const float* __restrict noise, const float* power,
                           float* __restrict lowest_floor)
{
    GainLimits& limits = band->limits;
    if (band->frame == 1) {
        for (int k = 0; k < kBins; ++k) {
            limits.noiseDb[k] = decibels(at_least(noise[k], kTiny));
        }
        std::ranges::fill(limits.diffuseTrust, 0.0f);
        band->speech.harmonicDb = decibels(sum(power, kBins) / (2 * kBins - 1));
        return 0.0f;
    }
    const float talker_db = band->speech.harmonicDb - band->tuning.levelRefDb;
    const float nearness = within(talker_db / kNearnessRangeDb - kFarTalkerDb / kNearnessRangeDb, 0.0f, 1.0f);
    set_lowest_floor(*band, lowest_floor);
    for (int k = 0; k < kBins; ++k) {
        limits.noiseDb[k] = smooth(limits.noiseDb[k], decibels(at_least(noise[k], kTiny)), kNoiseLevelMemory);
        const float needed_db = talker_db + band->tuning.allowedNoiseDb[k] - limits.noiseDb[k];
        const float needed_gain = power_of_ten(at_most(needed_db, -kTiny) / 20.0f);
        const float trust = at_most(kTrustPerGain * needed_gain, 1.0f);
        limits.floor[k] = at_least(needed_gain, lowest_floor[k]);
        limits.diffuseTrust[k] = nearness * trust * trust;
    }
    return limits.diffuseTrust[kBins - 1];
}

void AudioMmhfNrAdjust(MmhfFloatBandState* band, const float* noise)
{
    GainLimits& limits = band->limits;
    const float diffuse_db = AudioMmhfPowerOpt(band->coherence.diffusePower, kBins);
    const float excess_db = diffuse_db - AudioMmhfPowerOpt(noise, kBins);
    if (excess_db > kLargeExcessDb) {
        count_up(limits.diffuseFrames);
    } else if (excess_db <= kSomeExcessDb) {
        limits.diffuseFrames = 0;
    }
    track_active_level(*band);
    watch_jumps(*band, approx::abs(diffuse_db) < kTiny || excess_db > kSomeExcessDb);
    loosen_limits(*band, excess_db);
    if (band->frame > 1) {
        limits.afterDropFrames = next_after_drop(*band);
    }
    const bool clean = is_clean(*band);
    limits.smoothingAllowed = !clean;
    cap_noise(limits, band->coherence.midMean, noise, clean);
}

}  // extern "C"
