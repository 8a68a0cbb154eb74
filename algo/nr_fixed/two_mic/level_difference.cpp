// How much louder the main microphone is than the second: some 10 dB for the talker, about
// nothing for all that is further away.
#include <algorithm>

#include "algo/common/counters.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/nr_fixed/shared/coherence.h"
#include "algo/nr_fixed/two_mic/tmnr_state.h"

using namespace fix;

namespace {

// The whole frame.
constexpr TmnrBins kDifferenceBins = {4, 47};          // 125 Hz...1.5 kHz
constexpr TmnrBins kRatioBins = {4, 67};               // 125 Hz...2.1 kHz
constexpr int32_t kMostPauseActivityQ15 = 3276;        // 0.1, by the AGC
constexpr int32_t kPauseDifferenceTakeQ31 = 21474837;  // 0.01
constexpr int32_t kRatioTakeQ31 = q31(0.1);

// The bins follow faster while the talker is plainly there.
constexpr int32_t kPlainRatioNowQ15 = 52430;  // 1.6
constexpr int32_t kPlainRatioQ15 = qn(2.0, 15);
constexpr int16_t kFastKeepQ15 = q15(0.5);
constexpr int16_t kSlowKeepQ15 = q15(0.8);

// The bypass.
constexpr int32_t kPauseRatioQ15 = 39321;  // 1.2
constexpr int32_t kTalkerRatioQ15 = qn(1.5, 15);
constexpr int32_t kStartFrames = 50;
constexpr int kPauseFollowShift = 3;
constexpr int kSpeechFollowShift = 8;
constexpr int16_t kFramesBeforeHold = 3;

// Reliability: none at a difference of 4 dB, full at 6 dB.
constexpr TmnrBins kReliabilityBins = {9, 68};  // 280 Hz...2.1 kHz
constexpr int32_t kClearVoiceQ15 = q15(0.18);
constexpr int32_t kLongTermKeepQ31 = q31(0.9);
constexpr int32_t kSpeechKeepQ31 = 1503238553;  // 0.7
constexpr int32_t kSpeechDifferenceKeepQ31 = q31(0.99);
constexpr int32_t kUnreliableQ15 = q15(0.23);
constexpr int32_t kReliableQ15 = q15(0.33);

// The trackers of each bin.
constexpr int32_t kTrackerStartFrames = 2;
constexpr int16_t kNoiseKeepQ15 = 31087;  // 0.949; coherence raises it to 1.0
constexpr int16_t kHurryQ15 = 31129;      // 0.95
constexpr int32_t kNoVoiceQ15 = q15(0.1);
constexpr int16_t kOneSourceQ15 = q15(0.8);
constexpr int32_t kFarthestFromSpeechQ15 = q15(0.6);

int32_t difference_of_q15(int32_t main, int32_t second)
{
    // For magnitudes this lies between -1 and 1. Twice the level, 6 dB, gives (2 - 1) / (2 + 1) =
    // 0.33; 10 dB gives 0.52.
    return divide_q(sub32(main, second), add32(main, second), 15);
}

int32_t follow(int32_t mean, int32_t fresh, int32_t take_q31)
{
    return add32(mean, mul_round_q31(sub32(fresh, mean), take_q31));
}

void track_quiet_level(AudioTmnrState& state, int32_t ratio_q15, int32_t main_sum)
{
    int32_t& level = state.level.quietLevel;
    // In a pause, and through the start, the level follows both ways by an eighth: from 8000, a
    // sum of 16000 takes it to 9000. With a talker it may only sink, by 1/256 per frame, so that
    // speech doesn't pass for a louder room.
    if (ratio_q15 < kPauseRatioQ15 || state.frames < kStartFrames) {
        level = add32(level - (level >> kPauseFollowShift), main_sum >> kPauseFollowShift);
    } else if (level >= main_sum) {
        level = add32(level - (level >> kSpeechFollowShift), main_sum >> kSpeechFollowShift);
    }
}

// keep_q15 is not negative, so the result lies between the two.
int16_t follow_difference(int16_t tracker_q15, int16_t difference_q15, int16_t keep_q15)
{
    // The product just fits in 32 bits: the widest gap of two 16-bit values, 65535, times 32767
    // plus the rounding stays below 2^31.
    return static_cast<int16_t>(difference_q15 + (((tracker_q15 - difference_q15) * keep_q15 + 0x4000) >> 15));
}

// How far a difference is from the talker's, and how far that of noise is.
struct Way {
    Way(int32_t difference_q15, int32_t noise_q15, int32_t speech_q15)
        : partQ15(speech_q15 - difference_q15), wholeQ15(std::max(speech_q15 - noise_q15, 1))
    {
    }
    // Below 0 for a part that is short enough.
    int32_t excess_q30() const { return std::max(partQ15, 0) * 32768 - kFarthestFromSpeechQ15 * wholeQ15; }
    // Only this near the limit can the division's own error decide.
    bool close_call() const { return std::abs(excess_q30()) <= 2 * wholeQ15; }

    int32_t partQ15;
    // At least 1, so that it can serve as a divisor even where the noise tracker has reached or
    // passed the speech tracker.
    int32_t wholeQ15;
};

// A bin is near if its way to the speech tracker is less than 0.6 of the way from noise to speech.
// With noise at 1000 and speech at 16000, a difference of 8000 is 8000 / 15000 = 0.53 away and
// near; one of 6000 is 0.67 away and not. The first pass decides by multiplication, the second
// repeats the narrow cases with the real division.
void flag_near_bins(const int16_t* difference_q15, const int16_t* noise_q15, const int16_t* speech_q15, int bins,
                    int16_t* near)
{
    const auto flag = [=](int k, bool short_way) {
        const bool beyond_noise = difference_q15[k] < noise_q15[k];
        const bool trackers_crossed = noise_q15[k] >= speech_q15[k];
        // Where the trackers have crossed, the bin is near on either side: below the noise by the
        // first term, and above it because the difference is then also past the speech tracker.
        // Where they haven't, a difference below the noise is never near.
        near[k] = (beyond_noise & trackers_crossed) | (!beyond_noise & short_way) ? kMax16 : int16_t{0};
    };
    int close_calls = 0;
    for (int k = 0; k < bins; ++k) {
        const Way way(difference_q15[k], noise_q15[k], speech_q15[k]);
        flag(k, way.excess_q30() < 0);
        close_calls += way.close_call() ? 1 : 0;
    }
    // Only the count ends this loop. It must therefore see the same inputs as the first pass, so
    // that it meets just as many close calls before k leaves the arrays.
    for (int k = 0; close_calls > 0; ++k) {
        if (const Way way(difference_q15[k], noise_q15[k], speech_q15[k]); way.close_call()) {
            flag(k, divide_q(way.partQ15, way.wholeQ15, 15) < kFarthestFromSpeechQ15);
            --close_calls;
        }
    }
}

}  // namespace

// Needs 2 * n words of work: the differences go into the first half, the sums into the second.
void tmnr_level_differences(const int32_t* main, const int32_t* second, int n, int16_t* difference_q15, int32_t* work)
{
    for (int k = 0; k < n; ++k) {
        work[k] = main[k] - second[k];
        work[n + k] = add32(main[k], second[k]);
    }
    AudioCommonVecvec2sLdivideQ(work, work + n, 15, n, difference_q15);
}

// Sets the bypass flag for frames in which an echo state of 1 or a talker in a quiet room calls
// for it, and for a while after. The quiet level is updated first, since the talker test compares
// it with the setting.
void TMNR_HSNRJudge(AudioTmnrState* state, int32_t ratio_q15, int32_t main_sum)
{
    TmnrLevels& level = state->level;
    track_quiet_level(*state, ratio_q15, main_sum);
    const int32_t quiet = state->settings.quietLevel;
    const bool talker_in_quiet = level.quietLevel < quiet && ratio_q15 > kTalkerRatioQ15 && main_sum > 4 * quiet;
    if (state->echoState == 1 || talker_in_quiet) {
        level.bypass = 1;
        count_up(level.bypassRunFrames);
        // Only the fourth frame of a run arms the hold, so a shorter burst ends its bypass at once
        // unless an earlier hold still runs.
        if (level.bypassRunFrames > kFramesBeforeHold) {
            level.bypassHoldFrames = state->settings.bypassHoldFrames;
        }
    } else {
        // Tested before it is counted down, so a hold of 10 gives ten more frames of bypass. The
        // counter goes on below zero, which reads the same as no hold.
        level.bypass = level.bypassHoldFrames > 0 ? 1 : 0;
        level.bypassRunFrames = 0;
        level.bypassHoldFrames = sub16(level.bypassHoldFrames, 1);
    }
    // Overrides only the flag. The run and the hold have been counted as usual, so a hold that is
    // still running takes effect again once the scene class allows it.
    if (tmnr_has(*state, kTmnrSceneRules) && state->sceneClass != kTmnrClass0) {
        level.bypass = 0;
    }
}

int32_t TMNR_CalcMagILD(AudioTmnrState* state, const AudioCommonState* common, const void*, const void*, const void*,
                        int32_t* main, const int32_t* second, const int32_t* third, int16_t* difference_q15,
                        int32_t* work)
{
    TmnrLevels& level = state->level;
    if (common->agcWord.correlationQ15 <= kMostPauseActivityQ15) {
        // Learnt only while the AGC sees next to no activity, and by a hundredth per frame, so
        // that it shows how the microphones differ without the talker.
        const int32_t now_q15 = difference_of_q15(tmnr_sum(main, kDifferenceBins), tmnr_sum(second, kDifferenceBins));
        level.pauseDifferenceQ15 = follow(level.pauseDifferenceQ15, now_q15, kPauseDifferenceTakeQ31);
    }
    const int32_t main_sum = tmnr_sum(main, kRatioBins);
    const int32_t ratio_now_q15 = divide_q(main_sum, tmnr_sum(second, kRatioBins), 15);
    level.ratioQ15 = state->frames == 1 ? ratio_now_q15 : follow(level.ratioQ15, ratio_now_q15, kRatioTakeQ31);
    // The judge and the ratio before it have to see the main microphone on its own, so both come
    // before the third is merged into main.
    TMNR_HSNRJudge(state, level.ratioQ15, main_sum);

    if (tmnr_has(*state, kTmnrThirdMic)) {
        // Writes into the caller's array, which holds the merged magnitudes after this call.
        AudioCommonVecBiggerInt32(main, third, state->bins, main);
    }
    // Both the present ratio and its mean must be high: the mean alone would stay up for a while
    // after the last word, the present one alone would jump at a single loud frame.
    const bool talker = ratio_now_q15 >= kPlainRatioNowQ15 && level.ratioQ15 > kPlainRatioQ15;
    const int16_t keep_q15 = talker ? kFastKeepQ15 : kSlowKeepQ15;
    const TmnrVectors& v = state->perBin;
    AudioCommonSmoothAmplitude(v.smoothedMain, v.smoothedMain, main, keep_q15, state->bins);
    AudioCommonSmoothAmplitude(v.smoothedSecond, v.smoothedSecond, second, keep_q15, state->bins);
    tmnr_level_differences(v.smoothedMain, v.smoothedSecond, state->bins, difference_q15, work);
    return level.ratioQ15;
}

int16_t TMNR_CalcILDReliability(AudioTmnrState* state, const int32_t* main, const int32_t* second)
{
    TmnrLevels& level = state->level;
    const int32_t main_sum = tmnr_sum(main, kReliabilityBins);
    const int32_t second_sum = tmnr_sum(second, kReliabilityBins);
    if (state->frames == 1) {
        level.longTerm = level.speechMain = main_sum;
        level.speechSecond = second_sum;
        // Starts at full reliability. Even if the speech levels then showed no difference at all,
        // it would take some 110 frames at 0.99 each to sink below 0.33.
        level.speechDifferenceQ15 = kMax16;
    }
    level.longTerm = blend_q31(level.longTerm, main_sum, kLongTermKeepQ31);
    // The speech levels move only in voiced frames that are louder than the long-term mean; in
    // between they stand still, and the difference keeps drawing towards their last values.
    if (level.longTerm < main_sum && state->pitch.voicingQ15 > kClearVoiceQ15) {
        level.speechMain = blend_q31(level.speechMain, main_sum, kSpeechKeepQ31);
        level.speechSecond = blend_q31(level.speechSecond, second_sum, kSpeechKeepQ31);
    }
    const int32_t now_q15 = difference_of_q15(level.speechMain, level.speechSecond);
    level.speechDifferenceQ15 = std::max(blend_q31(level.speechDifferenceQ15, now_q15, kSpeechDifferenceKeepQ31), 0);

    const int32_t above_q15 = std::max(level.speechDifferenceQ15 - kUnreliableQ15, 0);
    // Between the limits the reliability rises in a straight line: a difference of 0.28 is 0.05
    // above the lower one, half of the 0.10 between them, and gives 0.5.
    level.reliabilityQ15 = level.speechDifferenceQ15 >= kReliableQ15
                               ? kMax16
                               : sat16(divide_q(above_q15, kReliableQ15 - kUnreliableQ15, 15));
    return level.reliabilityQ15;
}

void AudioTmnrCalcIldVad(AudioTmnrState* state, const int16_t* difference_q15, int16_t* near, const void*)
{
    if (state->frames <= kTrackerStartFrames) {
        // The trackers have nothing to go by yet, so every bin counts as near and they stay
        // untouched.
        std::fill_n(near, state->bins, kMax16);
        return;
    }
    const int bins = state->bins;
    const bool no_voice = state->pitch.voicingQ15 <= kNoVoiceQ15;
    // Without voicing the limit is the largest 16-bit value. No coherence can exceed it, so the
    // speech tracker stands still.
    const int16_t one_source_q15 = state->pitch.voicingQ15 >= kTmnrVoicedQ15 ? kOneSourceQ15 : kMax16;
    const int16_t* const coherence_q15 = state->perBin.coherenceQ15;
    int16_t* const noise_q15 = state->perBin.noiseDifferenceQ15;
    int16_t* const speech_q15 = state->perBin.speechDifferenceQ15;
    for (int k = 0; k < bins; ++k) {
        // The sum saturates from a coherence of 0.41 on: 13440 / 8 = 1680, and 31087 + 1680 =
        // 32767. Where the microphones agree that much, the noise tracker hardly moves unless one
        // of the next two lines speeds it up.
        int16_t keep_q15 = add16(kNoiseKeepQ15, static_cast<int16_t>(coherence_q15[k] >> 3));
        keep_q15 = no_voice ? mul_round_q15(keep_q15, kHurryQ15) : keep_q15;
        // Down faster than up, and on top of the hurry without voice: with no coherence, 0.949
        // becomes 0.90 and then 0.86.
        keep_q15 = noise_q15[k] >= difference_q15[k] ? mul_round_q15(keep_q15, kHurryQ15) : keep_q15;
        noise_q15[k] = follow_difference(noise_q15[k], difference_q15[k], keep_q15);
    }
    for (int k = 0; k < bins; ++k) {
        // The coherence itself is the share kept, so just above the limit of 0.8 a bin takes
        // nearly a fifth of the new difference, and at 0.9 a tenth. Where coherence is lower, the
        // next line drops the result.
        const int16_t followed_q15 = follow_difference(speech_q15[k], difference_q15[k], coherence_q15[k]);
        speech_q15[k] = coherence_q15[k] > one_source_q15 ? followed_q15 : speech_q15[k];
    }
    // Comes after both loops, so the bins are judged by trackers that already contain this frame.
    flag_near_bins(difference_q15, noise_q15, speech_q15, bins, near);
}

// ---- For hosts: nothing in the library calls these ----

namespace {

constexpr int kFirstUnevenNarrowBin = 96;  // 3 kHz
constexpr int kFirstUnevenWideBin = 160;   // 5 kHz
constexpr int kUnevenBins = 32;
constexpr int32_t kUnevenQ15 = q15(0.8);
constexpr int16_t kCoherentQ15 = q15(0.4);
constexpr int16_t kUnvoicedFrames = 80;

// The mean distance from the mean, over the mean.
int32_t unevenness_q15(const int32_t* values)
{
    int64_t sum = 0;
    for (int i = 0; i < kUnevenBins; ++i) {
        sum += values[i];
    }
    int64_t distances = 0;
    for (int i = 0; i < kUnevenBins; ++i) {
        // The shift by 5 divides by kUnevenBins, so the two have to change together.
        distances += std::abs(values[i] - (sum >> 5));
    }
    // Equal values give 0. If a share p of the bins holds one value and the others 0, the result
    // is 2 * (1 - p): 20 of 32 give 0.75 and stay below kUnevenQ15, 19 give 0.81 and don't.
    return AudioTmnrDiv64BitQ15(distances, sum);
}

}  // namespace

int32_t AudioTmnrCombineCohIldVAD(AudioTmnrState* state, const int32_t* weights_q31, const int16_t* first,
                                  const int16_t* second, int16_t* out, int32_t* work)
{
    const int first_bin = state->bins > kTmnrNarrowBins ? kFirstUnevenWideBin : kFirstUnevenNarrowBin;
    for (int i = 0; i < kUnevenBins; ++i) {
        // The flags are Q15 and 65536 lifts them to Q31; the largest, 32767, still fits in 32
        // bits.
        work[i] = mul_round_q31(first[first_bin + i] * 65536, weights_q31[first_bin + i]);
    }
    const int32_t uneven_q15 = unevenness_q15(work);

    // Long after the last voice, scattered flags of the first kind count only where the microphones agree.
    TmnrLevels& level = state->level;
    const bool voiced = state->pitch.voicingQ15 > kTmnrVoicedQ15;
    // Saturates at the bottom, so even a very long silence can't wrap the countdown round to a
    // positive value.
    level.unvoicedCountdown = voiced ? kUnvoicedFrames : sub16(level.unvoicedCountdown, 1);
    level.anyCueCounts = level.unvoicedCountdown > 0 || uneven_q15 < kUnevenQ15 ? 1 : 0;
    for (int k = 0; k < state->bins; ++k) {
        const int coherent = state->perBin.coherenceQ15[k] > kCoherentQ15 ? kMax16 : 0;
        // The flags are 0 or all 15 bits, so bitwise operators combine them. While any cue counts,
        // coherence above 0.4 is enough to set a bin, even without the first flag; otherwise it
        // takes both. The second flag sets its bin in either case.
        out[k] =
            static_cast<int16_t>((level.anyCueCounts != 0 ? first[k] | coherent : first[k] & coherent) | second[k]);
    }
    return uneven_q15;
}
