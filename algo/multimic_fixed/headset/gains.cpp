// The gains before the cepstral smoothing, and what is done to them after it.
#include <algorithm>

#include "algo/common/fixed/fixed.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"
#include "algo/nr_fixed/shared/vectors.h"

using namespace fix;
using namespace mmhes;

namespace {

constexpr int kFloorlessBins = 4;  // below any voice

// A hiss has no harmonics: it is told by what the gains leave above 1.5 or 2.2 kHz.
constexpr int kLowerSumBins = 48;
constexpr int kFirstUpperSumBin[] = {48, 71};  // by rate flag
constexpr int64_t kLeastHissSum = 32001;
constexpr int64_t kHissOverLower = 5;
constexpr int kMostHissEvidence = 8;
constexpr int kSureHissEvidence = 3;

// The levelling of the rest.
constexpr int32_t kSpeechVoicingQ15 = 9831;  // 0.3
constexpr int16_t kSpeechHoldFrames = 30;
constexpr int64_t kDeepPauseRatio = 8;  // 18 dB
constexpr int kSegmentBins = 15;
constexpr int32_t kMeanKeepQ15 = q15(0.99);
constexpr int32_t kMostOverMeanQ13 = qn(1.4, 13);
static_assert(kMmhesSegments == kMmhesMaxBins / kSegmentBins);

struct Work {
    int32_t left[kMmhesMaxBins];  // by the gains
    int32_t allowed[kMmhesMaxBins];
    int16_t gainsQ15[kMmhesMaxBins];
};

// Tests the frame alone and the mean of it and the last one, so a hiss split between two frames is
// still found. It must run once a frame to keep its memory in step.
bool hisses(AudioMmhesState& state, const int32_t* left)
{
    MmhesGains& gains = state.gains;
    const int32_t lower = sum32(left, 0, kLowerSumBins);
    const int32_t upper = sum32(left, kFirstUpperSumBin[state.rateFlag], state.bins - 1);
    const int64_t mean_lower = (int64_t{lower} + gains.previousLowerSum) / 2;
    const int64_t mean_upper = (int64_t{upper} + gains.previousUpperSum) / 2;
    const bool now = (upper >= kLeastHissSum && kHissOverLower * lower < upper) ||
                     (mean_upper >= kLeastHissSum && kHissOverLower * mean_lower < mean_upper);
    gains.previousLowerSum = lower;
    gains.previousUpperSum = upper;
    const int32_t evidence = gains.hissEvidence + (now ? 1 : -1);
    gains.hissEvidence = std::clamp(evidence, 0, kMostHissEvidence);
    // Three hissing frames are needed from nothing. From the full count of 8, the answer stays
    // true for five more frames without a hiss.
    return evidence >= kSureHissEvidence;
}

bool speech_was_heard(AudioMmhesState& state)
{
    const bool speech = state.voice.slowVoicingQ15 >= kSpeechVoicingQ15 || state.voice.harmonicBins > 0;
    count_by(state.gains.speechHoldFrames, speech ? kSpeechHoldFrames : -1, kSpeechHoldFrames);
    return state.gains.speechHoldFrames > 0;
}

bool is_turned_far_down(const int32_t* magnitude, const int32_t* left, int bins)
{
    // The sums are 64 bits wide, so the factor of 8 can't overflow.
    const auto total = [bins](const int32_t* x) { return int64_t{sum32(x, 0, bins)} + x[bins - 1]; };
    // With a total of 1000, what is left must be below 125. Silence compares zero with zero and
    // doesn't count as turned down.
    return kDeepPauseRatio * total(left) < total(magnitude);
}

// The bins beyond the last whole segment go with it.
void find_allowed(AudioMmhesState& state, Work& work)
{
    const int segments = state.bins / kSegmentBins;
    for (int s = 0; s < segments; ++s) {
        const int first = s * kSegmentBins;
        const int32_t now = scale_round_q15(
            Zelvo_ANR_vecMeanSegment(work.left, first, first + kSegmentBins, q15(1.0 / kSegmentBins)), kMax16);
        int32_t& mean = state.gains.segmentMeans[s];
        // Means start afresh in the first two frames and then move by 1 % of the difference, so
        // one loud frame hardly raises what is allowed.
        mean = state.frames <= 2 ? now : per_bin::smoothed(mean, now, kMeanKeepQ15);
        // With 128 bins there are eight segments, and the last one fills 23 bins from the mean of
        // its first 15.
        std::fill_n(work.allowed + first, s + 1 < segments ? kSegmentBins : state.bins - first,
                    sat32(shr_round64(int64_t{mean} * kMostOverMeanQ13, 13)));
    }
}

}  // namespace

void AudioMmhesDda(AudioMmhesState* state, const int32_t* magnitude, const int32_t* noise, int32_t* prior_q15,
                   int32_t* ratio_q15, int32_t* posterior_q15, int16_t* gains_q15, int16_t pause, int32_t* work)
{
    const int bins = state->bins;
    const MmhesSettings& settings = state->settings;
    const int32_t keep_q31 = pause > 0 ? settings.pauseKeepQ31 : settings.speechKeepQ31;
    const int32_t least_prior_q15 = settings.priorFloorQ15;

    // The two halves of work hold one value a bin each, so it must have room for twice the bins.
    int32_t* const last_ratio_q15 = work;
    int32_t* const prior_plus_1_q15 = work + bins;
    AudioCommonVecvec2iLdivideQ(magnitude, noise, 15, bins, ratio_q15);
    AudioCommonVecvec2iLdivideQ(state->gains.previousSpeech, state->gains.previousNoise, 15, bins, last_ratio_q15);
    for (int k = 0; k < bins; ++k) {
        posterior_q15[k] = scale_q15(ratio_q15[k], ratio_q15[k]);
    }
    for (int k = 0; k < bins; ++k) {
        const int32_t last_q15 = scale_q15(last_ratio_q15[k], last_ratio_q15[k]);
        // A bin below the noise counts as having no speech, not a negative amount.
        const int32_t now_q15 = std::max(posterior_q15[k] - kOneQ15, 0);
        prior_q15[k] = std::max(follow_q31(last_q15, now_q15, keep_q31), least_prior_q15);
        prior_plus_1_q15[k] = add32(prior_q15[k], kOneQ15);
    }
    AudioCommonVecvec2sLdivideQ(prior_q15, prior_plus_1_q15, 15, bins, gains_q15);
    // The first four bins are left out and may be turned down below the floor.
    Zelvo_ANR_SetMinShort(gains_q15 + kFloorlessBins, bins - kFloorlessBins, settings.gainFloorQ15);
    // Stored at the end, because the division above still needs the noise of the frame before.
    std::copy_n(noise, bins, state->gains.previousNoise);
}

void AudioMmhesGainReCalc(AudioMmhesState* state, const int32_t* magnitude, int16_t* gains_q15, int32_t* work)
{
    const int bins = state->bins;
    Work& own = work_as<Work>(work);
    for (int k = 0; k < bins; ++k) {
        own.left[k] = scale_round_q15(magnitude[k], gains_q15[k]);
    }
    // Kept out of the condition below, where speech would skip the call and leave the hiss memory
    // behind.
    const bool hiss = hisses(*state, own.left);
    if (speech_was_heard(*state) || hiss || !is_turned_far_down(magnitude, own.left, bins)) {
        return;
    }
    find_allowed(*state, own);
    // Gives the gain that would bring a bin down to the allowed level: 140 over a magnitude of
    // 1000 is 0.14.
    AudioCommonVecvec2sLdivideQ(own.allowed, magnitude, 15, bins, own.gainsQ15);
    for (int k = 0; k < bins; ++k) {
        // The smaller gain wins, so the levelling pulls down bins that stick out and doesn't raise
        // the others.
        own.gainsQ15[k] = std::min(own.gainsQ15[k], gains_q15[k]);
    }
    ANR_SmoothGain(own.gainsQ15, bins, gains_q15);
}
