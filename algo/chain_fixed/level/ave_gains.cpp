// The noise-adaptive volume's rules: from the two ends' levels to a boost and a gain for each band.
#include <algorithm>

#include "algo/chain_fixed/level/ave_state.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/common_state.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/level_words.h"

using namespace fix;

namespace {

constexpr int32_t kOneDbQ15 = 32768;

constexpr uint32_t kUnmeasuredFrames = 10;
constexpr uint32_t kRampInFrames = 200;
constexpr int32_t kHoldFrames = 3000;     // without gain, after a test tone
// In Q31, 0.01 * 2^31 rounded up.
constexpr int32_t kFollowQ31 = 21474837;  // 0.01: the weight of a frame
constexpr int32_t kMiddleClassGainDbQ15 = db_q15(3);
constexpr int32_t kLargestLeadDb = 30;

// These are the upper edges. With 256 bins up to 8 kHz a bin is 31.25 Hz wide, so 16 bins reach
// 0.5 kHz.
constexpr int16_t kBandEdges[kAudioAveBands] = {16, 32, 64, 128, 192, 256};  // bins
// At 8 kHz the bands end at 4 kHz, so four are enough; at 32 kHz a seventh takes all above 8 kHz.
constexpr int kBandCounts[] = {4, kAudioAveBands, kAudioAveBands + 1};       // by rate index

using BandGains = std::array<int32_t, kAudioAveBands + 1>;

// The class is the number of thresholds that the level has reached, found by binary search, so a
// table must ascend. With the A-weighted table -46 dB gives 0 and -45 gives 1. At -2 dB all 24 are
// reached and the result is held at 23, the highest class.
int32_t class_of(int32_t level_db, const std::array<int32_t, kAudioAveClasses>& thresholds_db)
{
    const auto reached = std::ranges::upper_bound(thresholds_db, level_db) - thresholds_db.begin();
    return std::min(static_cast<int32_t>(reached), kAudioAveClasses - 1);
}

// step: sixteenths of a dB in a second.
int32_t step_towards(int32_t from_db_q15, int32_t to_db_q15, int step)
{
    // At 100 frames in a second, 16 sixteenths make 16 * 2048 / 100 = 327 for a frame, close to 1
    // dB in a second. The clamp below returns the target itself once it is within a step, so the
    // value never overshoots; a step of 0 freezes it.
    const int32_t step_db_q15 = step * (kOneDbQ15 / 16) / 100;
    return std::clamp(to_db_q15, sub32(from_db_q15, step_db_q15), add32(from_db_q15, step_db_q15));
}

int32_t boost_target_db_q15(const AudioAveState& state, const AudioCommonSubbandRmsState& levels, bool voice)
{
    const AudioAveTuning& tuning = state.tuning;
    if (state.aWeightClass < tuning.lowerClass) {
        return 0;
    }
    // In a pause the far end's level says nothing about its speech, so the target is the present
    // boost. The fixed mode doesn't depend on that level and goes on through pauses.
    if (tuning.fixedLeadDb == 0 && !voice) {
        return state.boostDbQ15;
    }
    const int32_t lead_db = tuning.fixedLeadDb != 0 ? tuning.fixedLeadDb : sub32(levels.totalDbA, levels.totalDb);
    // The lack of lead is never negative, so a loud far end isn't turned down. A wanted lead of 20
    // dB with speech at -16 over noise at -30 lacks 6 dB. The target goes only a hundredth of the
    // way there from the present boost, and the caller applies the upper limit.
    return blend_q31(shl32(std::max(sub32(tuning.wantedLeadDb, lead_db), 0), 15), state.boostDbQ15, kFollowQ31);
}

// Returns the mean need.
int32_t follow_band_needs(AudioAveState& state, const AudioCommonSubbandRmsState& levels, int bands)
{
    // A band's lead counts the boost it already gets, in whole dB, so the need shrinks as the
    // boost grows. The limit on the lead keeps a band with hardly any noise from pulling its need
    // down too fast, and the need itself stops at 0. The band count must not be 0, as it divides
    // the sum.
    int64_t sum_db_q15 = 0;
    for (int band = 0; band < bands; ++band) {
        const int32_t lead_db =
            std::min(sub32(add32(levels.bandDbA[band], state.boostDbQ15 >> 15), levels.bandDb[band]), kLargestLeadDb);
        const int32_t lack_db_q15 = shl32(sub32(state.tuning.wantedBandLeadDb[band], lead_db), 15);
        state.bandNeedDbQ15[band] = std::max(blend_q31(lack_db_q15, state.bandNeedDbQ15[band], kFollowQ31), 0);
        sum_db_q15 += state.bandNeedDbQ15[band];
    }
    return static_cast<int32_t>(sum_db_q15 / bands);
}

struct Tilt {
    int32_t cutDbQ15[2];
    int32_t makeupDbQ15;
};

Tilt tilt_of(const AudioAveState& state, const AudioCommonSubbandRmsState& levels)
{
    constexpr int32_t kTwentiethQ11 = 102;
    Tilt tilt{};
    const int32_t* const powers = levels.bandPowCopy;
    // Bands 2 and 3 go into both sums uncut, so the makeup weighs the two cut bands against these
    // neighbours. The bands above them don't count.
    int32_t before = add32(powers[2], powers[3]);
    int32_t after = before;
    for (int band = 0; band < 2; ++band) {
        const AudioAveTilt& given = state.tuning.tilt[band];
        // The cut grows with the noise class and stays at its full value from the full class on.
        tilt.cutDbQ15[band] = state.aWeightClass < given.fullClass ? state.tiltSlopeDbQ15[band] * state.aWeightClass
                                                                   : given.cutDb * kOneDbQ15;
        // 102 / 2048 stands for 1/20, so this is 10 to the power of -cut/20; a cut of 6 dB gives
        // about a half.
        const int16_t factor_q15 = sat16(divide_q(kOneQ15, exp10_q15(tilt.cutDbQ15[band] * kTwentiethQ11 >> 11), 15));
        before = add32(before, powers[band]);
        after = add32(after, scale_q15(powers[band], factor_q15));
    }
    const int32_t ratio_q15 = divide_q(before, after, 15);
    // The makeup is rounded to whole dB. Sums of 10000 before and 6000 after give 4.4 dB, hence 4.
    // A ratio of 0, which has no logarithm, counts as 1 and gives no makeup.
    tilt.makeupDbQ15 = shr_round32(20 * AudioCommonLlog10(ratio_q15 != 0 ? ratio_q15 : kOneQ15, 15), 11) * kOneDbQ15;
    return tilt;
}

BandGains wanted_gains_db_q15(AudioAveState& state, const AudioCommonSubbandRmsState& levels, bool voice)
{
    const AudioAveTuning& tuning = state.tuning;
    BandGains gains_db_q15{};
    // In the middle classes all bands get the same gain, and the bands' needs are neither used nor
    // followed: they wait unchanged until the noise leaves these classes.
    if (state.aWeightClass >= tuning.lowerClass && state.aWeightClass <= tuning.upperClass) {
        gains_db_q15.fill(std::min(state.boostDbQ15, kMiddleClassGainDbQ15));
        return gains_db_q15;
    }
    gains_db_q15.fill(state.boostDbQ15);  // all that the band above 8 kHz gets
    const int bands = std::min(levels.bandCount, kAudioAveBands);
    const int32_t mean_need_db_q15 = voice ? follow_band_needs(state, levels, bands) : 0;
    const Tilt tilt = tuning.tiltOn ? tilt_of(state, levels) : Tilt{};
    // A limit of 0 makes the clamp below return 0, so in the fixed mode no band departs from the
    // boost for its need.
    const int32_t limit_db_q15 = tuning.fixedLeadDb == 0 ? tuning.deviationLimitDb * kOneDbQ15 : 0;
    for (int band = 0; band < bands; ++band) {
        gains_db_q15[band] += std::clamp(state.bandNeedDbQ15[band] - mean_need_db_q15, -limit_db_q15, limit_db_q15) +
                              tilt.makeupDbQ15 - (band < 2 ? tilt.cutDbQ15[band] : 0);
    }
    return gains_db_q15;
}

}  // namespace

void withdraw_ave_gains(AudioCommonState& common)
{
    // Only the words shared with the equaliser are cleared; the volume's own boost and gains are
    // out of reach here.
    AudioCommonSubbandRmsState& levels = common.subbandRms[speaker_of(common)];
    levels.active = 0;
    std::ranges::fill(levels.bandGainDbQ15, 0);
}

extern "C" {

constinit const std::array<int32_t, kAudioAveClasses> zelvo_ave_neHighFreqClass = {
    -40, -39, -37, -35, -34, -32, -30, -29, -27, -25, -23, -22, -20, -18, -17, -15, -13, -12, -10, -8, -6, -5, -3, -1};
constinit const std::array<int32_t, kAudioAveClasses> zelvo_ave_neAWeightClass = {
    -45, -44, -42, -40, -38, -36, -34, -32, -30, -28, -26, -25, -23, -21, -19, -17, -15, -13, -11, -9, -7, -6, -4, -2};

// Both classes come from the same A-weighted level and differ only in their tables. Through the
// first 10 frames they stay 0, as the level isn't relied on yet.
void Zelvo_AVE_neTrack(AudioAveState* state, const AudioCommonSubbandRmsState* levels,
                       AudioCommonBweWords* for_extension)
{
    const bool measured = state->frames > kUnmeasuredFrames;
    for_extension->highFreqClass = state->highFreqClass =
        measured ? class_of(levels->aDb, zelvo_ave_neHighFreqClass) : 0;
    for_extension->aWeightClass = state->aWeightClass = measured ? class_of(levels->aDb, zelvo_ave_neAWeightClass) : 0;
    for_extension->tiltQ20 = levels->tiltQ20;
}

void Zelvo_AVE_feTrack(AudioAveState* state, const int16_t* frame)
{
    // A silent frame counts as a peak of 1, since 0 has no logarithm.
    const int32_t peak = std::max<int32_t>(Zelvo_AVE_vecFindAbsMaxINT16(frame, state->frameLen), 1);
    std::shift_left(std::begin(state->peakDbQ15), std::end(state->peakDbQ15), 1);
    state->peakDbQ15[kAvePeakFrames - 1] = 2 * AudioCommon10log10(peak << 15) - kLargestSampleDbQ15;
}

void Zelvo_AVE_feGainCalc(AudioAveState* state, const AudioCommonSubbandRmsState* levels, int32_t voice)
{
    const AudioAveTuning& tuning = state->tuning;
    // The limit acts on the target and not on the boost, so after a new tuning with a lower limit
    // the boost walks down by steps instead of jumping.
    state->targetDbQ15 = std::min(boost_target_db_q15(*state, *levels, voice != 0), tuning.maxBoostDb * kOneDbQ15);
    const int32_t moved_db_q15 =
        step_towards(state->boostDbQ15, state->targetDbQ15, voice != 0 ? tuning.voiceStep : tuning.pauseStep);
    // The ramp works on the stored boost, so the boost hardly starts before the ramp's end.
    const auto ramp_q15 = static_cast<int32_t>(std::min(state->frames, kRampInFrames) * kOneQ15 / kRampInFrames);
    // The factor hits the whole stored boost in each frame, not just the new step. Halfway through
    // the ramp a step of 307 can't build up: 307 + 307 halved is 307 again, about 0.01 dB. From
    // frame 200 on the factor is 1 and the steps add up.
    state->boostDbQ15 = scale_q15(moved_db_q15, ramp_q15);
}

void Zelvo_AVE_BandGain(AudioAveState* state, AudioCommonSubbandRmsState* levels, int32_t voice)
{
    // The count must be set before the gains are worked out, which read it. One edge fewer is
    // copied than there are bands, because the last band is open at the top.
    levels->bandCount = kBandCounts[state->rateIndex];
    std::copy_n(kBandEdges, levels->bandCount - 1, levels->bandEdges);
    const BandGains wanted_db_q15 = wanted_gains_db_q15(*state, *levels, voice != 0);
    for (int band = 0; band < levels->bandCount; ++band) {
        // The state keeps its own copy of the gains as the starting point of the next step, so
        // clearing the shared ones during a hold doesn't disturb it.
        state->bandGainDbQ15[band] =
            step_towards(state->bandGainDbQ15[band], wanted_db_q15[band], state->tuning.bandStep);
        levels->bandGainDbQ15[band] = state->bandGainDbQ15[band];
    }
}

void Zelvo_AVE_Process(AudioAveState* state, AudioCommonState* common, const int32_t* in, int16_t* out)
{
    AudioCommonSubbandRmsState& levels = common->subbandRms[speaker_of(*common)];
    AudioCommonBweWords& for_extension = common->bweWords[speaker_of(*common)];
    const AudioAveTuning& tuning = state->tuning;

    const bool tested = common->aecState == 1;
    state->holdFrames = tested ? kHoldFrames : std::max(state->holdFrames - 1, 0);
    Zelvo_AVE_neTrack(state, &levels, &for_extension);
    // This overrides what the tracking has just written, so it must come after it. The extension
    // is told of no noise, while the volume takes the class above the upper one, where the 3 dB
    // limit of the middle classes doesn't apply.
    if (tuning.fixedLeadDb != 0) {
        for_extension.aWeightClass = 0;
        state->aWeightClass = tuning.upperClass + 1;
    }
    // The tracking below reads 16-bit samples, so the frame must be clamped into the output first.
    // No gain is applied to it here.
    AudioCommonSaturate16Vec(in, out, state->frameLen);
    Zelvo_AVE_feTrack(state, out);

    levels.voice = common->dnPitch.smoothPeak > kVoicedPeakQ15 ? 1 : 0;
    Zelvo_AVE_feGainCalc(state, &levels, levels.voice);
    // The gains stay active until the boost has come down to 0, so that it fades out after the
    // noise has gone instead of being cut off.
    levels.active = state->aWeightClass >= tuning.lowerClass || state->boostDbQ15 != 0 ? 1 : 0;
    Zelvo_AVE_BandGain(state, &levels, levels.voice);
    // Only the shared words are cleared. The boost and the state's gains were updated as usual
    // above, so they are back at once when the hold ends.
    if (state->holdFrames > 0) {
        std::ranges::fill(levels.bandGainDbQ15, 0);
        for_extension.aWeightClass = 0;
    }
}

int16_t Zelvo_AVE_vecFindAbsMaxINT16(const int16_t* x, int32_t n)
{
    return n > 0 ? AudioCommonMaxAbs16Vec(x, n) : int16_t{0};
}

// ---- For hosts: nothing in the library calls these ----

int64_t zelvo_ave_Mul_f32x32(int32_t a, int32_t b)
{
    return mul2_32(a, b);
}

int64_t zelvo_ave_Shl64s(int64_t x, int16_t count)
{
    return shl64(x, count);
}

int64_t zelvo_ave_Shr64s(int64_t x, int16_t count)
{
    return shr64(x, count);
}

}  // extern "C"
