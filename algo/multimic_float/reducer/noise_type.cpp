// Tells steady from changing noise by its long-term spectral variability: 22 bins each
// have an entropy over the last 30 frames, and in steady noise all have the same.
#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;

namespace {

// Each frame that is strong enough and not on hold renews 22 smoothed magnitudes, then does half
// of the entropy work. One such frame stores the magnitudes in the history and computes the first
// entropies; the next computes the rest and, from all of them, the variability. Both kinds of
// frame are then counted as changing or steady by the latest variability, and the two counts
// decide the type. The halves are tied together by phase and entropySum, so they have to
// alternate.
constexpr float kLeastTotalMagnitude = 15000.0f;  // weaker frames are not judged
constexpr float kFeatureMemory = 0.9f;
constexpr int kFirstLateFeature = 12;              // from here on the entropies wait for the next frame
constexpr float kChangingVariance = 6.0f / 32768;  // of the entropies
constexpr int kHalvingFrames = 200;
constexpr int kLeastJudgedFrames = 50;
constexpr int kChangingMajority = 3;  // times the steady frames

// The logarithm of a share comes from the table up to here, and from a line from there to 1.
constexpr float kMostTabledShare = 0.3f;
// The greatest index is 0.3 * 334 = 100.2, which gives 100, the last of the table's 101 entries.
constexpr float kEntriesPerShare = 334.0f;
constexpr float kLogSlope = 3.4375f;

float log_of_share(float share)
{
    return share < kMostTabledShare
               ? g_AUDIO_MMHF_SLOGSPECH[static_cast<size_t>(fix::to_int32(share * kEntriesPerShare))]
               : (share - 1.0f) * kLogSlope;
}

}  // namespace

extern "C" {

void AudioMmhfCalcEntropy(MmhfNoiseFeatures* features, int32_t first, int32_t end)
{
    for (int feature = first; feature < end; ++feature) {
        // Starting from 1 keeps the division below defined when the whole history of a feature is
        // 0.
        float total = 1.0f;
        for (const auto& past : features->history) {
            total += past[feature];
        }
        const float scale = 1.0f / total;
        float entropy = 0.0f;
        for (const auto& past : features->history) {
            const float share = at_most(scale * past[feature], 1.0f);
            entropy -= share * log_of_share(share);
        }
        features->entropy[feature] = entropy;
        // Adds to what is there: the first half resets the sum, and the second continues it.
        features->entropySum += entropy;
    }
}

void AudioMmhfBeginCalcLtsv(MmhfNoiseFeatures* features)
{
    if (features->phase == 2) {
        features->phase = 0;
        // Steps backwards through the ring, onto the oldest row. Adding kFeatureHistory keeps the
        // remainder from turning negative at 0.
        features->newest = static_cast<int16_t>((features->newest + kFeatureHistory - 1) % kFeatureHistory);
        std::ranges::copy(features->magnitude, features->history[features->newest]);
        features->entropySum = 0.0f;
        AudioMmhfCalcEntropy(features, 0, kFirstLateFeature);
    } else if (features->phase == 1 && features->ready == 1) {
        // The history has not moved since the first half, so both halves describe the same rows.
        AudioMmhfCalcEntropy(features, kFirstLateFeature, kFeatures);
        const float mean_entropy = features->entropySum / kFeatures;
        features->variability = 0.0f;
        for (const float entropy : features->entropy) {
            features->variability += (entropy - mean_entropy) * (entropy - mean_entropy);
        }
    }
}

void AudioMmhfEndCalcLtsv(MmhfNoiseFeatures* features, float threshold)
{
    features->ready = 1;
    int16_t& changing = features->changingFrames;
    int16_t& steady = features->steadyFrames;
    // The variability is a sum of squares, not a mean, so the threshold is scaled up instead: 22 *
    // 6 / 32768 is about 0.004.
    count_up(features->variability >= threshold * kFeatures ? changing : steady);
    if (++features->frames >= kHalvingFrames) {
        features->frames = 0;
        // Halving both counts nearly keeps their ratio while newer frames gain weight: 150 and 50
        // become 75 and 25.
        changing /= 2;
        steady /= 2;
    }
    if (changing + steady < kLeastJudgedFrames) {
        features->type = kUndecided;
    } else {
        // Against 40 changing frames, 10 steady ones give kChanging (40 > 30), 20 give kUndecided
        // and 40 give kStationary.
        features->type = changing > kChangingMajority * steady ? kChanging
                         : steady >= changing                  ? kStationary
                                                               : kUndecided;
    }
}

void AudioMmhfCalcSpecFeature(MmhfFloatBandState* band, const float* magnitudes, float total)
{
    // A skipped frame leaves the phase, the history, the counts and the type as they are, so the
    // last verdict stands.
    if (total <= kLeastTotalMagnitude || band->blocking.featureHold != 0) {
        return;
    }
    MmhfNoiseFeatures& features = band->features;
    for (int i = 0; i < kFeatures; ++i) {
        const float now = magnitudes[kBinAt500Hz + g_AUDIO_MMHF_SSPECIND[i]];
        features.magnitude[i] = smooth(features.magnitude[i], now, kFeatureMemory);
    }
    ++features.phase;
    AudioMmhfBeginCalcLtsv(&features);
    AudioMmhfEndCalcLtsv(&features, kChangingVariance);
}

void AudioMmhfNoiseType(MmhfFloatBandState* band, const float* magnitudes, int32_t count)
{
    // Counted down before it is tested, so the frame that brings the hold to 0 can already be
    // judged.
    count_down(band->blocking.featureHold);
    AudioMmhfCalcSpecFeature(band, magnitudes, AudioMmhfVecSumAll(magnitudes, count));
}

}  // extern "C"
