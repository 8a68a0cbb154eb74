// The gain that is heard. Steady and diffuse noise are fused, a Wiener pass gives the
// a-priori SNR, the cepstrum smooths it, and a rule for spectral amplitudes turns it
// into a gain above the bin's floor.
#include <cmath>

#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;

namespace {

// How much of the diffuse power's excess counts as noise.
constexpr float kMostDiffuseWeight = 0.05f;
constexpr float kLowNoiseDiffuseWeight = 0.3f;  // below 1 kHz, between the harmonics

// In loud noise the bins below 500 Hz count as noisier, unless they are very loud already.
constexpr int kBoostedBins = 15;
constexpr float kLowBinBoost = 3.0f;
constexpr float kLoudestBoostedNoise = 41943040.0f;  // bin power

constexpr float kNoiseLevelDivisor = 120.0f;  // of the mean bin power
constexpr float kNoiseFullScaleDb = 84.16f;   // of that quotient
constexpr float kFloorMemory = 0.999f;
constexpr float kFastFloorOffsetDb = 6.0f;
constexpr float kBoundedFloorMemory = 0.98f;
constexpr float kFallingEstimateMemory = 0.9f;
constexpr float kRisingEstimateMemory = 0.99f;
constexpr int kStartUpFrames = 20;
constexpr int kPauseFrames = 10;  // since the last harmonic
constexpr int kLongPauseFrames = 30;
constexpr int kLongJumpFrames = 10;

// The pitch is emphasised up to 2 kHz; without the talker, up to 625 Hz.
constexpr int16_t kSplitBin = kBinAt2kHz;
constexpr int16_t kSplitBinWithoutTalker = 20;

// The gain is the positive root of (xi + offset) G² - xi G - weight xi / gamma = 0.
constexpr double kGainSnrOffset = 0.7;
constexpr double kGainWeight = 0.1;
constexpr float kShallowestMappedFloorDb = -1.0f;  // 10 log10 of a gain, like the map's depth

struct FinalArrays {
    float fusedNoise[kBins + 1];
    float priorSnr[kBins];
    float posteriorSnr[kBins];
    float enhanced[2 * kBins];
    float smoother[kSmootherWorkFloats];
};

void add_diffuse_noise(const MmhfFloatBandState& __restrict band, const float* __restrict noise,
                       const float* __restrict power, float* __restrict fused)
{
    const int careful_bins = band.scene.lowNoise == 1 ? kBinAt1kHz : 0;
    for (int k = 0; k < kBins; ++k) {
        const float trust = band.speech.weight[k] * band.limits.diffuseTrust[k];
        const bool gap = (k < careful_bins) & (band.harmonics.flags[k] == 0) & (trust < kLowNoiseDiffuseWeight);
        const float weight = gap ? kLowNoiseDiffuseWeight : at_most(trust, kMostDiffuseWeight);
        const float raised = noise[k] + weight * at_least(band.coherence.diffusePower[k] - noise[k], 0.0f);
        fused[k] = at_most(at_most(raised, power[k]), band.limits.noiseCap);
    }
}

void boost_low_noise(float* fused)
{
    for (int k = 0; k < kBoostedBins; ++k) {
        fused[k] *= fused[k] > kLoudestBoostedNoise ? 1.0f : kLowBinBoost;
    }
}

void remember_for_next_frame(MmhfFloatBandState& __restrict band, const float* __restrict spectrum,
                             const float* __restrict noise)
{
    for (int k = 0; k < kBins; ++k) {
        band.finalPass.speech[k] = band.gain[k] * band.gain[k] * bin_power(spectrum, k);
        band.finalPass.noise[k] = noise[k];
    }
}

}  // namespace

extern "C" {

void AudioMmhfDecideVad(MmhfFloatBandState* band, const float* noise, float* noise_dbfs, float* frame_dbfs)
{
    *noise_dbfs = decibels(mean(noise, kLowBins) / kNoiseLevelDivisor) - kNoiseFullScaleDb;
    *frame_dbfs = band->levels.frameDbfs;

    NoiseFloors& floors = band->floors;
    const float estimate = *noise_dbfs + kFastFloorOffsetDb;
    const float bounded = at_most(*noise_dbfs, *frame_dbfs) + kFastFloorOffsetDb;
    if (band->frame == 1) {
        floors.boundedDbfs = bounded;
        floors.estimateDbfs = estimate;
    } else if (band->levels.active == 0) {
        floors.boundedDbfs = smooth(floors.boundedDbfs, bounded, kBoundedFloorMemory);
        const float memory = estimate < floors.estimateDbfs ? kFallingEstimateMemory : kRisingEstimateMemory;
        floors.estimateDbfs = smooth(floors.estimateDbfs, estimate, memory);
    }
}

void AudioMmhfCalcSpecDb(MmhfFloatBandState* band, const float* noise)
{
    float noise_dbfs = 0.0f;
    float frame_dbfs = 0.0f;
    AudioMmhfDecideVad(band, noise, &noise_dbfs, &frame_dbfs);

    NoiseFloors& floors = band->floors;
    const int32_t pause = band->harmonics.framesSince;
    const bool calm = band->limits.jumpFrames == 0 && band->frame > kStartUpFrames;
    if (pause > 0) {
        floors.lowerDbfs = smooth(floors.lowerDbfs, at_most(noise_dbfs, frame_dbfs), kFloorMemory);
    }
    if (pause > (calm ? kPauseFrames : kLongPauseFrames)) {
        floors.upperDbfs = smooth(floors.upperDbfs, frame_dbfs, kFloorMemory);
    }
    const bool starting = band->frame < kStartUpFrames;
    if (starting && (band->coherence.speechFrames == 0 || pause > kPauseFrames)) {
        floors.lowerDbfs = frame_dbfs;
    }
    if (starting || band->limits.jumpFrames > kLongJumpFrames) {
        floors.upperDbfs = floors.lowerDbfs;
    }
}

void AudioMmhfNoiseFusion(MmhfFloatBandState* band, const VqeSharedFloatArea* shared, const float* noise,
                          const float* power, float* fused)
{
    const bool music = shared->musicHold > 0 && shared->musicDetected == 1;
    if (band->micCount == 1 || music) {
        std::copy_n(noise, kBins, fused);
    } else {
        add_diffuse_noise(*band, noise, power, fused);
        if (band->scene.noiseDbfs > kLoudNoiseDbfs) {
            boost_low_noise(fused);
        }
    }
    // The floors decide about the blocking filter, and so must not hear its residual.
    AudioMmhfCalcSpecDb(band, band->tuning.blockingFilter && band->scene.lowNoise == 0 ? noise : fused);
}

// It passes 1 in a bin that is much weaker than expected.
void AudioMmhfGainCalcSm(float* __restrict gain, const float* prior_snr, const float* posterior_snr, const float* floor,
                         int32_t bins)
{
    for (int k = 0; k < bins; ++k) {
        const double xi = prior_snr[k];
        const double gamma = at_least(posterior_snr[k], kTiny);
        const double root = std::sqrt(xi * xi + 4 * kGainWeight * (xi / gamma) * (xi + kGainSnrOffset));
        gain[k] = at_least(static_cast<float>((xi + root) / (2 * (xi + kGainSnrOffset))), floor[k]);
    }
}

// Linear in dB: the floor becomes `depth`, 1 stays, and nothing passes 1.
void AudioMmhfGainMap(float* __restrict gain, const float* floor, float depth, int32_t bins)
{
    const float depth_db = decibels(depth);
    for (int k = 0; k < bins; ++k) {
        const float stretch = depth_db / at_most(decibels(floor[k]), kShallowestMappedFloorDb);
        gain[k] = power_of_ten(at_most(approx::log10(gain[k]) * stretch, 0.0f));
    }
}

void AudioMmhfNr(MmhfFloatBandState* band, const VqeSharedFloatArea* shared, const float* noise, const float* spectrum,
                 const float* power, float* work)
{
    auto& arrays = arrays_in<FinalArrays>(work);
    AudioMmhfNoiseFusion(band, shared, noise, power, arrays.fusedNoise);
    band->pass = kFinalPass;
    AudioMmhfNrGain(band, arrays.fusedNoise, power, spectrum, arrays.priorSnr, arrays.posteriorSnr, arrays.enhanced);
    if (band->limits.smoothingAllowed == 1) {
        const bool no_talker = band->blocking.active == 0.0f && band->coherence.talkerShare < kTalkerPresent;
        band->smoother.splitBin = no_talker ? kSplitBinWithoutTalker : kSplitBin;
        if (shared->musicHold == 0) {
            AudioMmhfTcs(band, arrays.priorSnr, arrays.enhanced, arrays.fusedNoise, arrays.smoother);
        }
    }
    AudioMmhfGainCalcSm(band->gain, arrays.priorSnr, arrays.posteriorSnr, band->limits.floor, kBins);
    remember_for_next_frame(*band, spectrum, arrays.fusedNoise);
    if (band->tuning.gainMap) {
        AudioMmhfGainMap(band->gain, band->limits.floor, band->tuning.gainMapDepth, kBins);
    }
}

}  // extern "C"
