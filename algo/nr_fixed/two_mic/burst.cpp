// A pop, as from a puff of air or a knock: a frame that rises in most bins at once, is
// louder than the talker, and has no pitch. Its bins get the least gain.
#include <algorithm>

#include "algo/nr_fixed/shared/coherence.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;

namespace {

// The samples.
constexpr int32_t kUsualKeepQ31 = q31(0.999);
// In sample units, added on both sides of the usual range.
constexpr int kOutlierMargin = 2000;
constexpr int kWidestQuietSpan = 1999;

// The spectrum. Shares are of the bin count.
constexpr int32_t kStrongVoiceQ15 = q15(0.25);
constexpr int32_t kLeastFlaggedShareQ15 = q15(0.6);
// Noise that is equally strong in all bins has its centroid near 0.5, inside these limits. A low
// thump or a high hiss falls outside.
constexpr int32_t kLowestCentroidQ15 = q15(0.3);
constexpr int32_t kHighestCentroidQ15 = q15(0.6);

// The talker.
constexpr int32_t kStartFrames = 100;
constexpr int32_t kSpeechKeepQ31 = q31(0.99);
constexpr int32_t kLeastTalkerVoicingQ15 = 3913;  // 0.119
constexpr int16_t kOnsetFrames = 5;
// Full, empty, full: three windows in turn make a comb.
constexpr int kCombWindow = 6;
constexpr int16_t kCombEdges = 3;

// The default depth of 0 makes an empty slot shallower than any real dip, which is always
// negative.
struct Dip {
    int16_t depth = 0;
    int place = -1;
};

struct TimeVerdict {
    bool outlier;
    bool popShape;
};

// A pop swings down once and dies away, so its first dip is among its deepest.
bool first_dip_is_deep(const int16_t* samples, int from, int n, int lowest_place, int frame_length)
{
    int first = -1;
    Dip deepest[3];
    // Starts at the first outlier, and two samples in from either end, because each sample is
    // compared with two neighbours on both sides.
    for (int i = std::max(from, 2); i < n - 2; ++i) {
        // A dip lies below zero and strictly below all four neighbours, so a flat bottom isn't
        // one.
        if (samples[i] >= std::min({int16_t{0}, samples[i - 2], samples[i - 1], samples[i + 1], samples[i + 2]})) {
            continue;
        }
        first = first < 0 ? i : first;
        Dip dip = {samples[i], i};
        // Keeps the three deepest in order; a dip that is displaced moves on to the next slot.
        // With -500, -300 and -100 kept, -400 takes the second slot, -300 the third, and -100
        // drops out.
        for (Dip& kept : deepest) {
            if (dip.depth < kept.depth) {
                std::swap(dip, kept);
            }
        }
    }
    // The lowest sample of all may not be a listed dip, for instance when it comes before the
    // outlier or has a flat bottom. It counts as the bottom then.
    const int bottom = samples[lowest_place] < deepest[0].depth ? lowest_place : deepest[0].place;
    return first >= 0 && (first == bottom || first == deepest[1].place ||
                          (first == deepest[2].place && std::abs(first - bottom) <= frame_length / 2));
}

// Looks at three frames of samples and learns their usual extremes as it goes. The first frame
// sets them to its own, so it can't have an outlier.
TimeVerdict judge_samples(AudioTmnrState& state, const int16_t* samples, int voiced_frames)
{
    TmnrBurstState& burst = state.burst;
    const int n = 3 * state.frameLength;
    const int16_t* const lowest = std::min_element(samples, samples + n);
    const int16_t highest = *std::max_element(samples, samples + n);
    if (state.frames == 1) {
        burst.usualLowest = *lowest;
        burst.usualHighest = highest;
    }
    // Voiced frames don't take part, or speech would widen the range until a pop fits in. A pop
    // itself moves it little: one at -20000 shifts a usual lowest of -500 to about -520.
    if (state.pitch.voicingQ15 < kTmnrUnvoicedQ15) {
        burst.usualLowest = sat16(blend_q31(burst.usualLowest, *lowest, kUsualKeepQ31));
        burst.usualHighest = sat16(blend_q31(burst.usualHighest, highest, kUsualKeepQ31));
    }

    const int16_t* const outlier = std::find_if(samples, samples + n, [&](int sample) {
        return sample < burst.usualLowest - kOutlierMargin || sample > burst.usualHighest + kOutlierMargin;
    });
    // The shape is trusted only out of silence: a narrow usual range and none of the last three
    // frames voiced.
    const bool out_of_quiet = burst.usualHighest - burst.usualLowest <= kWidestQuietSpan && voiced_frames == 0;
    return {outlier != samples + n, tmnr_has(state, kTmnrBurstShape) && out_of_quiet &&
                                        first_dip_is_deep(samples, static_cast<int>(outlier - samples), n,
                                                          static_cast<int>(lowest - samples), state.frameLength)};
}

void keep_bins_above_noise(const AudioTmnrState& state, const int32_t* magnitudes, int16_t* flags)
{
    for (int k = 0; k <= state.bins; ++k) {
        // A bin must reach 1.4 times its slow noise to keep its flag: 140 over a noise of 100. The
        // products are 64 bits wide so that large magnitudes don't overflow.
        flags[k] = int64_t{5} * magnitudes[k] >= int64_t{7} * state.perBin.slowNoise[k] ? flags[k] : int16_t{0};
    }
}

bool broad_and_unvoiced(const AudioTmnrState& state, const int32_t* magnitudes, const int16_t* flags)
{
    const int bins = state.bins;
    // With 256 bins, 153 flags are too few and 154 are enough.
    if (tmnr_sum(flags, {0, bins - 1}) * 32768 < kLeastFlaggedShareQ15 * bins ||
        state.pitch.voicingQ15 > kStrongVoiceQ15) {
        return false;
    }
    int64_t moment = 0;
    int64_t sum = 0;
    for (int k = 0; k < bins; ++k) {
        // Bins are weighted from 1, so the quotient is a bin position in Q15, and the limits below
        // are scaled by the bin count to match.
        moment += int64_t{k + 1} * magnitudes[k];
        sum += magnitudes[k];
    }
    const int32_t centroid_q15 = AudioTmnrDiv64BitQ15(moment, sum);
    return centroid_q15 >= kLowestCentroidQ15 * bins && centroid_q15 <= kHighestCentroidQ15 * bins;
}

void track_talker(AudioTmnrState& state, int32_t sum)
{
    TmnrBurstState& burst = state.burst;
    const int32_t voicing_q15 = state.pitch.voicingQ15;
    if (voicing_q15 > kTmnrVoicedQ15 && state.frames > kStartFrames) {
        // A sum of 0 means that no talker has been heard; the first voiced frame after the start
        // then sets it outright.
        burst.speechSum = blend_q31(burst.speechSum == 0 ? sum : burst.speechSum, sum, kSpeechKeepQ31);
    }
    const bool talker = voicing_q15 >= kLeastTalkerVoicingQ15 && state.level.ratioQ15 > kOneQ15;
    // Counts talker frames in a row; a single frame without one starts it again.
    burst.voicedFrames = talker ? add16(burst.voicedFrames, 1) : int16_t{0};
}

// A syllable rises in its formants, with gaps between them; a pop rises everywhere.
void count_comb_edges(AudioTmnrState& state, const int16_t* flags)
{
    // The count isn't reset on entry: a comb kept from the previous frame stands at 3 and ends the
    // scan at once. Only a frame with at most two thirds of its bins flagged clears it.
    int16_t& edges = state.burst.combEdges;
    if (3 * tmnr_sum(flags, {0, state.bins - 1}) <= 2 * state.bins) {
        edges = 0;
        return;
    }
    for (int k = 0; k + kCombWindow <= kWindBins && edges < kCombEdges; ++k) {
        // Waits for a window of six flagged bins, then for six empty ones, then for six flagged
        // ones again.
        const int awaited = edges % 2 == 0 ? kCombWindow : 0;
        edges = add16(edges, tmnr_sum(flags, {k, k + kCombWindow - 1}) == awaited ? 1 : 0);
    }
}

}  // namespace

// `burst` comes in as flags for the bins that rise and goes out as the bins of the pop, all 0 if
// there is none. No path returns early, so the talker's level and the comb are kept up on each
// frame. Without samples, the spectrum decides alone.
void TMNR_BurstNoiseDetect(AudioTmnrState* state, int16_t* burst, const int16_t* samples, const int32_t* magnitudes,
                           const int8_t* voicing_history)
{
    const auto clear = [&] { std::fill_n(burst, state->bins + 1, int16_t{0}); };
    const int32_t voicing_q15 = state->pitch.voicingQ15;
    const int voiced_frames =
        voicing_history[kWindVoicedBeforeLast] + voicing_history[kWindVoicedLast] + voicing_history[kWindVoicedNow];
    const TimeVerdict time =
        samples != nullptr ? judge_samples(*state, samples, voiced_frames) : TimeVerdict{true, false};
    // Must come before the test of breadth, which counts only the flags that are left.
    keep_bins_above_noise(*state, magnitudes, burst);
    const bool vowel = voiced_frames == 3 && voicing_q15 > kStrongVoiceQ15;
    if (!time.outlier || vowel || !(time.popShape || broad_and_unvoiced(*state, magnitudes, burst))) {
        clear();
    }

    TmnrBurstState& own = state->burst;
    const int32_t sum = tmnr_sum(magnitudes, {0, kWindBins - 1});
    // Updates the talker's level before the comparison below, so a voiced frame is already part of
    // the level it is held against.
    track_talker(*state, sum);
    // After a clear above, the flags are empty and the count falls back to 0.
    count_comb_edges(*state, burst);
    const bool onset = own.voicedFrames <= kOnsetFrames && voicing_q15 > kTmnrVoicedQ15;
    // Nothing passes in the first 100 frames, nor when the frame is quieter than the talker, nor
    // in the first voiced frames of a talker, whose onset also rises in many bins.
    const bool ruled_out = sum < own.speechSum || state->frames < kStartFrames || onset;
    const bool comb = own.combEdges == kCombEdges;
    if (ruled_out || comb) {
        clear();
    }
    // A comb that didn't have to decide this frame still counts for the next.
    own.combEdges = ruled_out && comb ? kCombEdges : int16_t{0};
}
