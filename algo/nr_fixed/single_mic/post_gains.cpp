// What may still happen to the gains after the gain rule; each has its switch.
#include <algorithm>

#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/nr_fixed/shared/vectors.h"
#include "algo/nr_fixed/single_mic/anr_state.h"

using namespace fix;

namespace {

// Levelling.
constexpr int kSegmentBands = 10;
// Up to this frame number the segment levels are set rather than smoothed, so they don't have to
// climb from their initial values.
constexpr int32_t kSegmentStartFrames = 3;
constexpr int32_t kSegmentKeepQ15 = q15(0.99);
constexpr int32_t kAllowedOverSegmentQ15 = 4 * 11469;  // 1.4
// During speech only gains up to this are limited; higher ones are left alone so that speech is
// not cut.
constexpr int16_t kClosedGainQ15 = 3603;               // 0.11
constexpr int kLeastSpeechShare = 10;                  // a tenth of the input is left
// A hiss sound: the upper bands' output is above this sum, and five times the lower ones'.
constexpr int64_t kLeastHissSum = 6553600;
constexpr int64_t kHissOverLow = 5;
// From 0, the third hiss frame in a row is the first to count. From the top score of 8, five
// frames without hiss still count and the sixth, at 2, does not.
constexpr int kHissScore = 2;
constexpr int kMostHissScore = 8;

// The extra depth in the low bins.
constexpr int kFirstDeepenedBin = 7;
// From 0 the weight needs about 40 frames to reach full scale.
constexpr int16_t kWeightRiseQ15 = q15(0.025);
constexpr int32_t kDeepFactorQ15 = q15(0.08);
constexpr int kHistoryShift = 3;

// Indexed by bin number, so the entries below the first deepened bin exist only to keep the index
// plain.
constexpr std::array<int32_t, kFirstDeepenedBin + kAnrPostGainBins> flat_thresholds()
{
    std::array<int32_t, kFirstDeepenedBin + kAnrPostGainBins> table{};
    table.fill(32768);
    return table;
}

}  // namespace

// For each bin, the band magnitude from which on its noise is worth the extra depth.
extern "C" TALKWELL_API const std::array<int32_t, kFirstDeepenedBin + kAnrPostGainBins> zelvo_anr_casa_thd;
// The extern declaration above gives the table external linkage, which a constexpr object would
// not have by itself.
constexpr std::array<int32_t, kFirstDeepenedBin + kAnrPostGainBins> zelvo_anr_casa_thd = flat_thresholds();

namespace {

// Judges this frame alone and also averaged with the one before, then moves a score up or down by
// one, so that a single frame neither starts nor ends a hiss.
bool count_hiss(AudioAnrState& state, const int32_t* output)
{
    AnrLeveller& leveller = state.leveller;
    const int32_t low = sum32(output, 0, kAnrFirstPairBand);
    const int32_t high =
        sum32(output, state.bandIndex == 0 ? kAnrFirstPairBand : kAnrFirstQuadBand - 1, state.bandCount - 1);
    // In 64 bits because five times a 32-bit sum may not fit. A high sum of 8,000,000 passes
    // beside a low one of 1,000,000 but not beside 2,000,000.
    const auto hisses = [](int64_t high_sum, int64_t low_sum) {
        return high_sum > kLeastHissSum && high_sum > kHissOverLow * low_sum;
    };
    const bool hiss = hisses(high, low) ||
                      hisses((int64_t{high} + leveller.lastHighSum) / 2, (int64_t{low} + leveller.lastLowSum) / 2);
    const int score = leveller.hissScore + (hiss ? 1 : -1);
    leveller.hissScore = static_cast<int16_t>(std::clamp(score, 0, kMostHissScore));
    // Stored only after the averaged test has used the previous frame's sums.
    leveller.lastLowSum = low;
    leveller.lastHighSum = high;
    return score > kHissScore;
}

// The caller skips this during speech, so the levels follow what remains of the noise.
void follow_segments(AudioAnrState& state, const int32_t* output)
{
    // There must be at least one whole segment, or the copy after the loop would read before the
    // array.
    const int whole = state.bandCount / kSegmentBands;
    int32_t* const level = state.leveller.segmentLevel;
    for (int s = 0; s < whole; ++s) {
        const int32_t mean =
            Zelvo_ANR_vecMeanSegment(output, s * kSegmentBands, (s + 1) * kSegmentBands, q15(1.0 / kSegmentBands));
        level[s] = state.frames <= kSegmentStartFrames ? mean : smooth_q15(level[s], mean, kSegmentKeepQ15);
    }
    // Bands beyond the last whole segment borrow its level. With 44 bands, bands 40 to 43 look up
    // segment 4, which repeats segment 3.
    level[whole] = level[whole - 1];
}

// Limits the gains up to `highest_q15`.
void limit_to_segments(const AudioAnrState& state, int16_t highest_q15, int16_t* gains_q15)
{
    const int n = state.bandCount;
    int32_t allowed[kAnrMaxBands] = {};
    for (int b = 0; b < n; ++b) {
        allowed[b] = scale_round_q15(state.leveller.segmentLevel[b / kSegmentBands], kAllowedOverSegmentQ15);
    }
    int16_t limit_q15[kAnrMaxBands];
    // The limit is the gain that would bring a band to its allowed level: a segment level of 100
    // allows 140, so a magnitude of 700 may have a gain of 0.2.
    AudioCommonVecvec2sLdivideQ(allowed, state.magnitude, 15, n, limit_q15);
    for (int b = 0; b < n; ++b) {
        gains_q15[b] = gains_q15[b] <= highest_q15 ? std::min(gains_q15[b], limit_q15[b]) : gains_q15[b];
    }
}

void follow(int16_t& history_q15, int32_t fresh_q15)
{
    // Goes an eighth of the way. The shift rounds down, so a falling value reaches its target
    // while a rising one stops up to 7 short of it.
    history_q15 = sat16(history_q15 + ((fresh_q15 - history_q15) >> kHistoryShift));
}

}  // namespace

void Zelvo_ANR_GainModify(AudioAnrState* state, int16_t* gains_q15)
{
    const int n = state->bandCount;
    int32_t output[kAnrMaxBands] = {};
    for (int b = 0; b < n; ++b) {
        output[b] = scale_round_q15(state->magnitude[b], gains_q15[b]);
    }
    // Compared in 64 bits, as ten times the sum could pass 32.
    const bool much_left = int64_t{kLeastSpeechShare} * sum32(output, 0, n) >= sum32(state->magnitude, 0, n);
    // Called on its own line, not inside the condition below, because its score and last sums must
    // advance on every frame.
    const bool hiss = count_hiss(*state, output);
    const bool speech = much_left && (hiss || Zelvo_ANR_vecSum32Int16(state->pitch.voicedRing, kAnrVoicedRing) > 0);
    if (!speech) {
        follow_segments(*state, output);
    }
    // Leaves only after the levels and the hiss score have been updated, so that they are current
    // when normal mode returns.
    if (state->mode.mode != kAnrModeNormal) {
        return;
    }
    limit_to_segments(*state, speech ? kClosedGainQ15 : kMax16, gains_q15);
    if (!speech) {
        // The limits differ from band to band, so the gains are smoothed afterwards, from a copy
        // because they are also the destination.
        int16_t rough_q15[kAnrMaxBands];
        std::copy_n(gains_q15, n, rough_q15);
        ANR_SmoothGain(rough_q15, n, gains_q15);
    }
}

void Zelvo_ANR_UseGainModify(AudioAnrState* state, int16_t* gains_q15)
{
    if (state->tuning.gainModifyOn == 1) {
        Zelvo_ANR_GainModify(state, gains_q15);
    }
}

// Fades from the gains left in the shared g_stAudioNrGain to the new ones. Each call uses up one
// step of the countdown, so call it once a frame.
void anr_blend_from_two_mic_gains(int16_t* bin_gains_q15, int bins)
{
    AudioNrGain& left = g_stAudioNrGain;
    if (left.countdown <= 0) {
        return;
    }
    // Falls by one step a frame. With a step of 3277, a countdown of 10 gives 32770, held to
    // 32767, and a countdown of 5 gives one half.
    const int16_t old_share_q15 = sat16(left.countdown * left.stepQ15);
    for (int k = 0; k < bins; ++k) {
        bin_gains_q15[k] = sat16(smooth_q15(left.gainsQ15[k], bin_gains_q15[k], old_share_q15));
    }
    --left.countdown;
}

void anr_deepen_low_bins(AudioAnrState& state, int noise_class, int16_t* bin_gains_q15)
{
    AnrPostGain& post = state.postGain;
    // Class 3 sets the weight outright; in other classes it climbs, so the extra depth fades out
    // rather than stopping at once.
    post.weightQ15 = noise_class == kAnrClass3 ? state.tuning.mpcWeight : add16(post.weightQ15, kWeightRiseQ15);
    // At full weight the factor would have no part left. The saturating add is what lets the
    // weight meet kMax16 exactly.
    if (noise_class != kAnrClass3 && post.weightQ15 == kMax16) {
        return;
    }
    for (int i = 0; i < kAnrPostGainBins; ++i) {
        const int k = kFirstDeepenedBin + i;
        const int32_t magnitude = state.smoothed[k];
        // Loud enough to matter, yet less than 1.5 times the noise estimate. At a magnitude of
        // 65536 the factor heads for 0.5 * 0.08 = 0.04.
        const bool loud_noise = magnitude > zelvo_anr_casa_thd[k] && magnitude < scale_q15(state.noise[k], qn(1.5, 15));
        follow(post.factorQ15[i],
               loud_noise ? scale_q15(divide_q(zelvo_anr_casa_thd[k], magnitude, 15), kDeepFactorQ15) : kMax16);
        follow(post.gainQ15[i], bin_gains_q15[k]);
        // The two weights add up to kMax16, so the sum fits in 32 bits. A weight of 0.75 with a
        // gain of 0.4 and a factor of 0.04 gives 0.31.
        bin_gains_q15[k] =
            sat16((post.weightQ15 * post.gainQ15[i] + (kMax16 - post.weightQ15) * post.factorQ15[i]) >> 15);
    }
}
