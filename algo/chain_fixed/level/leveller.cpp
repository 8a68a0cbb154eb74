/*
 * Measures how loud the incoming frames are and, when its rule is enabled, works out a gain that
 * draws them towards a target. Half of each frame is joined to the half kept from the frame
 * before, weighted by two filters and reduced to an energy; that feeds a short and a long sliding
 * sum, whose decibel values the gain rule reads. Both initialisers must have run before the first
 * frame: one sets the filters and the frame length, the other the guard words, counters and
 * limits. The gain is only reported, and the caller's frame is left as it is.
 */
#include "algo/chain_fixed/level/leveller.h"

#include <algorithm>
#include <span>

#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/tables.h"

using namespace fix;

namespace {

constexpr uint32_t kLevellerGuard = 0xc8c8c8c8;

constexpr int kMomentaryWarmUpFrames = 5;
constexpr int kShortTermWarmUpFrames = 25;
constexpr int32_t kReferenceDbQ25 = qn(-23, 25);
constexpr int32_t kFloorDbQ25 = qn(-50, 25);
constexpr int32_t kSumToLufsDbQ25 = 1029819072;  // 30.691: the sums' scale, and the standard's 0.691

// Loudness is relative to -23 LUFS, so this is -63 LUFS. The floor lies below it, so frames before
// the warm-up count as quiet.
constexpr int32_t kQuietDbQ25 = qn(-40, 25);
constexpr int32_t kFallingDbQ25 = -1677721;  // -0.05 in three frames
constexpr int32_t kPullTimeQ24 = qn(4.0, 24);
constexpr int32_t kReleaseTimeQ24 = qn(2.4, 24);
constexpr int32_t kTargetDbQ24 = qn(20, 24);
constexpr int32_t kMaxGainDbQ24 = qn(120, 24);
constexpr int32_t kMaxAttenuationDbQ24 = qn(6, 24);

constexpr int32_t kOneQ28 = 1 << 28;
constexpr int kSampleShift = 11;  // 16-bit samples to Q26

// Both stages of the K-weighting at each rate, Q28.
struct Weighting {
    uint32_t shelfB[3];
    uint32_t shelfA[2];
    uint32_t highPassA[2];
};
// Rows follow the rate index: 8, 16 and 32 kHz. The words are unsigned because a hexadecimal
// literal with its top bit set would be a narrowing error in a signed field; passing them to
// make_section makes those coefficients negative.
constexpr Weighting kWeightings[] = {
    {{0x1525FA6C, 0xF45F3BAD, 0x04C4A860}, {0xFB4CBDEF, 0x02FD208B}, {0xE10B6BB6, 0x0EFD0988}},
    {{0x171825DF, 0xE2B0FB04, 0x0AE7EDCE}, {0xEE5F8914, 0x0651859D}, {0xE085BE7B, 0x0F7C6798}},
    {{0x182E0FF3, 0xD88F5EC1, 0x10AA81AF}, {0xE75FDFA9, 0x0A0810BC}, {0xE042E05A, 0x0FBDAA49}},
};

AudioAgcVolSection make_section(int32_t b0, int32_t b1, int32_t b2, int32_t a1, int32_t a2)
{
    return {{b0, b1, b2, b2}, {kOneQ28, a1, a2, a2}, {}};
}

int32_t decibels(int32_t power_q15, int q)
{
    int32_t db = 0;
    AudioCommonVec10log1032x32(&db, &power_q15, q, 1);
    return db;
}

int32_t natural_log_q25(int32_t x_q15)
{
    return shl32(ZelvoCommonLogeW32(x_q15), 5);
}

// 0.08 / time
int32_t share_of_frame_q31(int32_t time_q24)
{
    int32_t mantissa = 0;
    const int32_t exponent = AudioCommonDivide32(q31(0.01), time_q24, &mantissa);
    return shl32(mantissa, exponent - 4);
}

// Brings the limits into the domain of gainQ25, natural logarithms in Q25, so that pull_gain can
// subtract and compare them directly. The attenuation is kept as a positive number and negated
// there.
void set_rule_limits(AudioAgcVolState& s, int32_t target_db_q24, int32_t gain_db_q24, int32_t attenuation_db_q24)
{
    const auto to_natural_log = [](int32_t db, int32_t decades_per_db_q31) {
        return natural_log_q25(AudioCommonExp10W32(mul_round_q31(db, decades_per_db_q31)));
    };
    s.targetQ25 = to_natural_log(target_db_q24, q31(0.1));
    s.maxGainQ25 = to_natural_log(gain_db_q24, q31(0.05));
    s.maxAttenuationQ25 = to_natural_log(attenuation_db_q24, q31(0.05));
}

int32_t gain_in_db_q10(int32_t gain_q25)
{
    return AudioCommon10log10(ZelvoCommonExpeW32(gain_q25)) >> 5;
}

void push(std::span<int32_t> history, int32_t newest)
{
    std::shift_left(history.begin(), history.end(), 1);
    history.back() = newest;
}

// The sum with weights 1, 2, 3, 4 ... 4, 3, 2, 1 over `length` frames, the last being `newest`.
int32_t trapezoid(std::span<const int32_t> history, int32_t newest, int length)
{
    // Weights up to 4 don't fit Q31, so the sum is built from quarters of them and multiplied by 4
    // at the end. For 8 frames the loop picks 1, 2, 3, 4, 4, 3, 2, and `newest` has the last 1.
    constexpr int32_t kQuartersQ31[] = {q31(0.25), q31(0.5), q31(0.75), q31(1.0)};
    const std::span<const int32_t> older = history.last(length - 1);
    int32_t sum = mul_round_q31(newest, kQuartersQ31[0]);
    for (int i = 0; i < length - 1; ++i) {
        sum = add32(sum, mul_round_q31(older[i], kQuartersQ31[std::min({i, length - 1 - i, 3})]));
    }
    return shl32(sum, 2);
}

// Moves such a sum on in time: `weights` says what its oldest frames lose and its newest ones gain.
int32_t slide_trapezoid(int32_t sum, std::span<const int32_t> history, int32_t newest, std::span<const int> weights)
{
    // `history` must still end with the frame before `newest`, so callers push afterwards. When 8
    // frames move on by one, the four oldest each lose 1 and the four newest each gain 1; the flat
    // middle cancels out.
    const std::span<const int32_t> newer = history.last(weights.size() - 1);
    int64_t change = 0;
    for (size_t i = 0; i < weights.size(); ++i) {
        change += weights[i] * (int64_t{i < newer.size() ? newer[i] : newest} - history[i]);
    }
    return sat32(sum + change);
}

int32_t loudness_db_q25(int32_t sum)
{
    // At least 1, as zero has no logarithm. A silent window gives 1 in Q15, or -45.15 dB; less
    // 7.69 for scale and reference that is -52.84, which the floor lifts to -50.
    const int32_t db_q25 = decibels(std::max(sum >> 6, 1), 25);
    return std::max(sub32(db_q25, kSumToLufsDbQ25 + kReferenceDbQ25), kFloorDbQ25);
}

void measure_momentary(AudioAgcVolState& s, int32_t energy)
{
    constexpr int kOneFrameOn[] = {1, 1, 1, 1};
    // Up to the fourth frame the level stays at the floor. The fifth adds up the whole window,
    // three slots of which are still zero; from the sixth on the sum only slides.
    if (s.momentaryFrames >= kMomentaryWarmUpFrames) {
        s.momentarySum = s.momentaryFrames == kMomentaryWarmUpFrames
                             ? trapezoid(s.momentaryEnergies, energy, kAudioAgcVolMomentaryFrames)
                             : slide_trapezoid(s.momentarySum, s.momentaryEnergies, energy, kOneFrameOn);
        s.momentaryDbQ25 = loudness_db_q25(s.momentarySum);
    }
    push(s.momentaryEnergies, energy);
}

void measure_short_term(AudioAgcVolState& s, int32_t energy)
{
    // Three frames on, the six oldest weights go from 1, 2, 3, 4, 4, 4 to 0, 0, 0, 1, 2, 3, which
    // gives these losses; the newest six gain in mirror image. The history is two frames longer
    // than the window so that the oldest of them is still there.
    constexpr int kThreeFramesOn[] = {1, 2, 3, 3, 2, 1};
    if (s.shortTermFrames >= kShortTermWarmUpFrames && s.shortTermPhase == 1) {
        s.shortTermSum = s.shortTermFrames == kShortTermWarmUpFrames
                             ? trapezoid(s.shortTermEnergies, energy, kAudioAgcVolShortTermFrames)
                             : slide_trapezoid(s.shortTermSum, s.shortTermEnergies, energy, kThreeFramesOn);
        s.shortTermDbQ25 = loudness_db_q25(s.shortTermSum);
    }
    push(s.shortTermEnergies, energy);
}

// With the weights from ZelvoAgcVolInit, 0.02 for the distance and 0.96 for the old gain, the gain
// settles where 0.04 x gain = 0.02 x distance. That is half the distance, because half the
// logarithm of a power is that of the amplitude.
void pull_gain(AudioAgcVolState& s, int32_t loudness_db_q25)
{
    const int32_t power_q15 = std::max(AudioCommonExp10W32(mul_round_q31(loudness_db_q25, q31(0.1))), 1);
    const int32_t distance_q25 = sub32(s.targetQ25, natural_log_q25(power_q15));
    const int32_t gain_q25 = add32(mul_round_q31(s.gainQ25, s.keepQ31), mul_round_q31(distance_q25, s.pullQ31));
    s.gainQ25 = std::max(std::min(gain_q25, s.maxGainQ25), neg32(s.maxAttenuationQ25));
}

void run_gain_rule(AudioAgcVolState& s)
{
    if (s.momentaryDbQ25 < kQuietDbQ25) {
        // A positive gain shrinks by a thirtieth in each quiet frame. An attenuation goes to 0 dB
        // at once, as its product is negative.
        s.gainQ25 = std::max(mul_round_q31(s.gainQ25, kMax32 - s.releaseQ31), 0);
    } else if (s.shortTermFrames >= kShortTermWarmUpFrames) {
        // The end of a word is no reason to turn up.
        if (sub32(s.shortTermDbQ25, s.shortTermHistoryDbQ25[0]) >= kFallingDbQ25) {
            pull_gain(s, s.shortTermDbQ25);
        }
    } else if (s.momentaryFrames >= kMomentaryWarmUpFrames) {
        pull_gain(s, s.momentaryDbQ25);
    }
}

}  // namespace

int32_t Zelvo_Common_log10W32(int32_t x_q15)
{
    return mul_round_q31(decibels(x_q15, 22), q31(0.1));
}

int32_t ZelvoCommonLogeW32(int32_t x_q15)
{
    // ln 10 = 2.3026 is too large for Q31, a quarter of it isn't; the result therefore has two
    // fraction bits fewer, Q20 instead of Q22. For x = 10 the logarithm 4194304 becomes 2414435,
    // which is 2.3026 in Q20.
    constexpr int32_t kQuarterLn10Q31 = 1236190958;
    return mul_round_q31(Zelvo_Common_log10W32(x_q15), kQuarterLn10Q31);
}

int32_t ZelvoCommonExpeW32(int32_t x_q25)
{
    constexpr int32_t kLog10OfEQ31 = 932640298;
    return AudioCommonExp10W32(mul_round_q31(x_q25, kLog10OfEQ31));
}

void ZelvoAgcVolEbuInit(AudioAgcVolState* state)
{
    AudioAgcVolState& s = *state;
    // An unknown rate index gets the filters, scales and frame length of 32 kHz; s.rateIndex
    // itself keeps its value.
    const int rate_index =
        s.rateIndex == kRateIndex8k || s.rateIndex == kRateIndex16k ? s.rateIndex : int{kRateIndex32k};
    const Weighting& w = kWeightings[rate_index];
    s.shelf = make_section(w.shelfB[0], w.shelfB[1], w.shelfB[2], w.shelfA[0], w.shelfA[1]);
    // The numerator 1, -2, 1 has both zeros at 0 Hz, so a constant offset adds no loudness.
    s.highPass = make_section(kOneQ28, -2 * kOneQ28, kOneQ28, w.highPassA[0], w.highPassA[1]);
    s.frameLen = fixed_frame::geometry(rate_index).frameLen;
    // Each trapezoid's weights and this scale together give the same sum for the same loudness.
    s.momentaryScaleQ31 = q31(50.0 / 80) >> rate_index;
    // The momentary weights add up to 20 and these to 100, and 20 x 50/80 = 100 x 10/80 = 12.5.
    // The shift makes up for the samples, which double with each rate index.
    s.shortTermScaleQ31 = q31(10.0 / 80) >> rate_index;
    s.momentaryDbQ25 = s.shortTermDbQ25 = kFloorDbQ25;
    std::ranges::fill(s.momentaryEnergies, 0);
    std::ranges::fill(s.shortTermEnergies, 0);
}

void ZelvoAgcVolInit(AudioAgcVolState* state)
{
    constexpr int32_t kNearSilenceQ26 = 123;
    AudioAgcVolState& s = *state;
    s.pullQ31 = share_of_frame_q31(kPullTimeQ24);
    s.releaseQ31 = share_of_frame_q31(kReleaseTimeQ24);
    s.keepQ31 = kMax32 - 2 * mul_round_q31(s.pullQ31, kMax32);
    set_rule_limits(s, kTargetDbQ24, kMaxGainDbQ24, kMaxAttenuationDbQ24);
    s.gainQ25 = 0;
    s.gainDbQ10 = gain_in_db_q10(s.gainQ25);
    // Only the first half of this reaches the filters, since ZelvoAgcVolApply overwrites the
    // second before it copies the buffer.
    std::ranges::fill(s.samplesQ26, kNearSilenceQ26);
    s.momentaryFrames = s.shortTermFrames = 0;
    s.shortTermPhase = 1;
    s.momentarySum = s.shortTermSum = 0;
    std::ranges::fill(s.guard, kLevellerGuard);
}

int32_t ZelvoAgcVolSetParams(AudioAgcVolState* state, AudioAgcVolParams* params)
{
    // Each call shifts the record again, so it has to be filled anew before it is passed a second
    // time.
    params->targetDbQ24 = sub32(params->targetDbQ24, kReferenceDbQ25);
    set_rule_limits(*state, params->targetDbQ24, params->maxGainDbQ24, params->maxAttenuationDbQ24);
    return kAudioAgcVolOk;
}

void ZelvoAgcVolShelf2ndeqProc(AudioAgcVolSection* section, int32_t count, int32_t* samples)
{
    constexpr AudioCommonFilterFormat kFormat = {.bQ = 28, .aQ = 28, .inQ = 26, .outQ = 26, .mode = 0};
    AudioCommonFilter(section->bQ28, section->aQ28, samples, samples, section->state, 0, &kFormat, 0, count);
}

void ZelvoAgcVolLoudCalc(AudioAgcVolState* state, const int32_t* weighted_q26)
{
    int64_t sum = 0;
    // The first half is the previous frame's and was counted then. Squares of Q26 samples are
    // rounded to Q21 and added in 64 bits.
    for (int i = state->frameLen / 2; i < state->frameLen; ++i) {
        sum += (int64_t{weighted_q26[i]} * weighted_q26[i] + (1 << 30)) >> 31;
    }
    const int32_t energy = sat32(2 * sum);
    measure_momentary(*state, mul_round_q31(energy, state->momentaryScaleQ31));
    measure_short_term(*state, mul_round_q31(energy, state->shortTermScaleQ31));
}

void ZelvoAgcVolProcessing(AudioAgcVolState* state)
{
    push(state->shortTermHistoryDbQ25, state->shortTermDbQ25);
    if (state->ruleEnabled == 1) {
        run_gain_rule(*state);
    }
    state->gainDbQ10 = gain_in_db_q10(state->gainQ25);
}

int32_t ZelvoAgcVolApply(AudioAgcVolState* state, const int32_t* frame, int32_t* scratch)
{
    AudioAgcVolState& s = *state;
    if (s.guard[0] != kLevellerGuard || s.guard[1] != kLevellerGuard) {
        return kAudioAgcVolGuardBroken;
    }
    // Stopping one above the warm-up keeps "just reached", which adds up a whole window, apart
    // from "past it", which slides, and the counters can't overflow.
    s.momentaryFrames = std::min(s.momentaryFrames + 1, kMomentaryWarmUpFrames + 1);
    s.shortTermFrames = std::min(s.shortTermFrames + 1, kShortTermWarmUpFrames + 1);
    // The phase stays at 1 through the warm-up, so frame 25 measures; then it runs 2, 0, 1, and
    // frames 28, 31 and so on measure.
    if (s.shortTermFrames > kShortTermWarmUpFrames) {
        s.shortTermPhase = (s.shortTermPhase + 1) % kAudioAgcVolShortTermPeriod;
    }

    const int half = s.frameLen / 2;
    AudioCommonShr32Vec(frame, half, -kSampleShift, s.samplesQ26 + half);
    // The filters work in place, so they get a copy: samplesQ26 must stay unfiltered, as its
    // second half opens the next frame.
    std::copy_n(s.samplesQ26, s.frameLen, scratch);
    std::copy_n(s.samplesQ26 + half, half, s.samplesQ26);
    ZelvoAgcVolShelf2ndeqProc(&s.shelf, s.frameLen, scratch);
    ZelvoAgcVolShelf2ndeqProc(&s.highPass, s.frameLen, scratch);

    ZelvoAgcVolLoudCalc(state, scratch);
    ZelvoAgcVolProcessing(state);
    return kAudioAgcVolOk;
}

// ---- For hosts: nothing in the library calls these ----

int32_t ZelvoAgcLookupMaxValue(const int32_t* values, int32_t count)
{
    return count < 1 ? 0 : AudioCommonMaxAbs32Vec(values, count);
}
