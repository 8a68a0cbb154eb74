/*
 * Gives each frame one gain and ramps the samples to it, after up to two optional filters. A frame
 * first collects levels and flags from the common state, then finds its peak, follows the levels
 * of signal and noise, and takes a gain in dB from one of two branches, limiting or small-signal;
 * the last step makes it linear and holds it under a ceiling. The branches share the last gain, an
 * active flag and a frame counter, so a result depends on the frames before. Initialise first,
 * then set the parameters, then process frames, because initialising wipes the parameters.
 */
#include "algo/chain_fixed/level/limiter.h"

#include <algorithm>

#include "algo/chain_fixed/level/level_math.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/rules.h"
#include "algo/fixed_frame/frame_ops.h"
#include "algo/fixed_frame/idioms.h"
#include "algo/fixed_frame/level_words.h"

using namespace fix;

namespace {

constexpr int32_t kOneDbQ10 = 1024;
constexpr int32_t kFullScaleDbQ10 = 92476;  // 20 log10(32768)
constexpr uint8_t kLargestFilterChoice = 0x66;
constexpr uint8_t kFilterRows = 6;
constexpr int16_t kUplink = 0;
constexpr int16_t kDownlink = 1;

constexpr int32_t kFirstLevelDbQ10 = db_q10(-80);
constexpr int32_t kLevelFollowQ31 = q31(0.5);     // of frame and noise level, for each frame
constexpr int32_t kCeilingFollowQ31 = q31(0.05);  // for each frame
// Both levels are negative: a frame level of at least this share of the noise's is little above the noise.
constexpr int32_t kNearNoiseRatioQ10 = qn(0.8, 10);
constexpr int32_t kLargestNoiseRiseDb = 30;
constexpr int32_t kLongPauseFrames = 20;

// 2^30 * 10^(db / 20) for db <= 0; with 14 for `q`, of half as many dB.
int32_t ceiling_q15(int32_t db, int q)
{
    // Raises 10 to the positive exponent and takes the reciprocal. For -20 dB, 15 gives 10^1 and
    // so 0.1, a ceiling of 3277 samples; 14 halves the exponent and gives 0.316, or 10362 samples.
    return shl32(divide_q(kOneQ15, exp10_q15(divide_q(-db, 20, q)), 15), 15);
}

int32_t rms_db_q10(const int32_t* samples, int32_t n)
{
    // The logarithms of root and length are subtracted instead of dividing the energy. 160 samples
    // of 1000 have a root of 12649: 82.04 dB less 22.04 is 60, and less 90.31 for full scale it is
    // -30.31 dB.
    const int32_t root = sqrt64(energy2_64(samples, n) / 2);
    return ((20 * AudioCommonLlog10(root, 0) - 10 * AudioCommonLlog10(n, 0)) >> 1) - kFullScaleDbQ10;
}

// The range check compares the whole filter byte with 0x66, so a low nibble of 7 to 15 can pass
// it, as in 0x0F. Such a choice names no row and leaves the filter off.
bool names_a_row(uint8_t choice)
{
    return choice >= 1 && choice <= kFilterRows;
}

// Feedback and numerator at one rate.
struct FilterTables {
    const AudioLimiterFilterTable* feedback;
    const AudioLimiterFilterTable* numerator;
};
constexpr FilterTables kHighPasses[] = {{&G_AUDIO_COMMON_HPF_COEFA_8K, &G_AUDIO_COMMON_HPF_COEFB_8K},
                                        {&G_AUDIO_COMMON_HPF_COEFA_16K, &G_AUDIO_COMMON_HPF_COEFB_16K},
                                        {&G_AUDIO_COMMON_HPF_COEFA_32K, &G_AUDIO_COMMON_HPF_COEFB_32K}};
constexpr FilterTables kLowPasses[] = {{&G_AUDIO_COMMON_LPF_COEFA_8K, &G_AUDIO_COMMON_LPF_COEFB_8K},
                                       {&G_AUDIO_COMMON_LPF_COEFA_16K, &G_AUDIO_COMMON_LPF_COEFB_16K},
                                       {&G_AUDIO_COMMON_LPF_COEFA_32K, &G_AUDIO_COMMON_LPF_COEFB_32K}};

// Both filters share coefA and coefB, so this has to run right before the filter that reads them.
// Choice 1 is row 0. A choice without a row leaves the pointers alone, and a rate other than 16 or
// 32 kHz takes the 8 kHz tables.
void choose_row(AudioLimiterState& state, const FilterTables (&by_rate)[3], uint8_t choice)
{
    if (names_a_row(choice)) {
        const FilterTables& tables = by_rate[state.rate == 32000   ? kRateIndex32k
                                             : state.rate == 16000 ? kRateIndex16k
                                                                   : kRateIndex8k];
        state.coefA = (*tables.feedback)[choice - 1u].data();
        state.coefB = (*tables.numerator)[choice - 1u].data();
    }
}

void set_rate(AudioLimiterState& state, int32_t rate_index)
{
    state.rate = fixed_frame::geometry(rate_index).rateHz;
    state.frameLen = fixed_frame::geometry(rate_index).frameLen;
}

// Between the parameter record and the state, either way.
template <typename From, typename To>
void copy_fields(const From& from, To& to)
{
    // Goes by name, since the two structs order their fields differently. `unread` has no
    // counterpart in the state, so AudioLimiterGetParams leaves it as the caller had it.
    to.thresholdDb = from.thresholdDb;
    to.rampDb = from.rampDb;
    to.smallGainDb = from.smallGainDb;
    to.smoothWeight = from.smoothWeight;
    to.floorDb = from.floorDb;
    to.filterSel = from.filterSel;
    to.modeBits = from.modeBits;
    to.classGainDb = from.classGainDb;
    to.limitLevel = from.limitLevel;
    to.noiseThrDb = from.noiseThrDb;
    to.longWeight = from.longWeight;
    to.peakDetect = from.peakDetect;
    to.altCeilingDb = from.altCeilingDb;
}

// Derives what the parameters imply and resets gain, envelope and levels. Filter memories, the
// smoothed peak and the small-signal flag and counter keep their values.
void restart(AudioLimiterState& state)
{
    state.hpfIdx = state.filterSel & 15;
    state.lpfIdx = state.filterSel >> 4;
    state.attackCoef = kEnvelopeAttackQ8;
    state.releaseCoef = kEnvelopeReleaseQ8;
    state.envelope = kFirstEnvelope;
    state.gainState = state.targetGain = kOneQ15;
    state.ceiling = state.ceilingSmooth = ceiling_q15(state.thresholdDb, 14);
    if (state.altCeilingDb < 0) {
        state.altCeiling = ceiling_q15(state.altCeilingDb, 15);
    }
    // Only a negative ramp has a slope, and the test also keeps the divisor away from 0. A gain of
    // -20 dB over a ramp of -10 dB gives 2 dB per dB, 2048 in Q10.
    if (state.rampDb < 0) {
        state.rampRatio = divide_q(state.smallGainDb, state.rampDb, 10);
    }
    state.prevGainDb = 0;
    state.noiseLevel = state.frameLevel = kFirstLevelDbQ10;
}

void track_levels(AudioLimiterState& state, const int32_t* samples)
{
    const int32_t rms_q10 = rms_db_q10(samples, state.frameLen);
    // Only frames of noise alone move the noise level, so speech doesn't pull it up; the frame
    // level follows each frame.
    if (state.noiseFlag == 1) {
        state.noiseLevel = blend_q31(rms_q10, state.noiseLevel, kLevelFollowQ31);
    }
    state.frameLevel = blend_q31(rms_q10, state.frameLevel, kLevelFollowQ31);
    // Both are negative, so a louder frame gives a smaller ratio: with noise at -60 dB, a frame at
    // -48 dB gives 0.8 and one at -40 dB 0.67.
    state.levelRatio = divide_q(state.frameLevel, state.noiseLevel, 10);
}

bool only_loud_noise(const AudioLimiterState& state)
{
    return state.noiseAdapt == 1 && state.noiseThrDb != 0 && state.noiseLevel >= state.noiseThrDb * kOneDbQ10 &&
           state.levelRatio >= kNearNoiseRatioQ10;
}

// The curve below the threshold.
struct SmallSignalCurve {
    int32_t thresholdDb;
    int32_t gainDb;
    int32_t rampRatioQ10;
};

// Loud noise stays below the threshold, and is pumped less.
SmallSignalCurve raised_by_noise(const AudioLimiterState& state, SmallSignalCurve curve)
{
    // Not negative, because only_loud_noise has found the noise at or above noiseThrDb. Noise at
    // -45 dB over a noiseThrDb of -60 raises the threshold by 15 dB and turns a gain of -20 dB
    // into -5; a gain of -12 dB ends at 0, which switches the small-signal stage off for the
    // frame. The ramp keeps its width, so its ratio has to be worked out again.
    const int32_t rise_db = std::min((state.noiseLevel >> 10) - state.noiseThrDb, kLargestNoiseRiseDb);
    curve.thresholdDb += rise_db;
    if (curve.gainDb != 0) {
        curve.gainDb = std::min(curve.gainDb + rise_db, 0);
        if (state.rampDb < 0) {
            curve.rampRatioQ10 = divide_q(curve.gainDb, state.rampDb, 10);
        }
    }
    return curve;
}

int32_t limiting_gain_db_q10(AudioLimiterState& state, int32_t peak_db_q10, bool in_loud_noise)
{
    // limitLevel counts half dB: -6 is -3 dB, so a peak at -1 dB gets a gain of -2 dB and one at
    // -10 dB gets 0. Limiting also ends the small-signal stage, whereas the early return keeps its
    // flag, counter and gain.
    const int32_t limit_db_q10 = state.limitLevel * (kOneDbQ10 / 2);
    if (peak_db_q10 < limit_db_q10 && in_loud_noise && state.smallActive == 1) {
        return state.prevGainDb;  // a swell of the noise doesn't open the gate
    }
    state.smallCount = 0;
    state.smallActive = 0;
    return std::min(limit_db_q10 - peak_db_q10, 0);
}

int32_t class_gain_db_q10(const AudioLimiterState& state)
{
    // The range is tested first, as a shift by a negative count is undefined.
    // AudioLimiterSetParams leaves only bits 0 to 2 in the mask, so classes 3 to 7 don't match.
    const bool chosen = state.classWord >= 0 && state.classWord < 8 && ((state.classMask >> state.classWord) & 1) != 0;
    return chosen ? state.classGainDb * kOneDbQ10 : 0;
}

}  // namespace

int32_t limiter_check_params(const AudioLimiterParams& params)
{
    // A range error takes precedence; the class bit is reported only for a record that is
    // otherwise in order.
    const int32_t code = AudioLimiterSetCheckRange(&params);
    const bool fourth_class = (params.modeBits & kAudioLimiterForbiddenBit) != 0;
    return code == kAudioLimiterOk && fourth_class ? kAudioLimiterBadClassMask : code;
}

extern "C" {

// ---- Operations ----

int32_t AudioLimiterInit(AudioLimiterState* state, uint16_t rate_index, int16_t direction)
{
    if (state == nullptr) {
        return kAudioLimiterNoState;
    }
    *state = {};
    state->dir = direction;
    // Written before the rate is judged, so after a refused rate the state is cleared and has its
    // guards, but its frame length is 0.
    state->guardHead = state->guardTail = kGuardWord;
    if (rate_index > kRateIndex32k) {
        return kAudioLimiterBadRate;
    }
    set_rate(*state, rate_index);
    return kAudioLimiterOk;
}

int32_t AudioLimiterSetParams(AudioLimiterState* state, const AudioLimiterParams* params)
{
    // Both checks come before the first write, so a refused record leaves the running parameters
    // in force. The pointer check must be first, since the next one reads the record.
    if (const int32_t code = AudioLimiterSetCheckPst(state, params); code != kAudioLimiterOk) {
        return code;
    }
    if (const int32_t code = limiter_check_params(*params); code != kAudioLimiterOk) {
        return code;
    }
    copy_fields(*params, *state);
    // The bits are unpacked here for the frame steps, while state->modeBits stays whole for
    // AudioLimiterGetParams.
    state->classMask = params->modeBits & kAudioLimiterClassBits;
    state->noiseAdapt = (params->modeBits & kAudioLimiterNoiseAdapt) != 0 ? 1 : 0;
    state->thrFollow = (params->modeBits & kAudioLimiterThresholdFollows) != 0 ? 1 : 0;
    state->forceLimit = (params->modeBits & kAudioLimiterForceLimit) != 0 ? 1 : 0;
    restart(*state);
    return kAudioLimiterOk;
}

int32_t AudioLimiterGetParams(const AudioLimiterState* state, AudioLimiterParams* params)
{
    if (const int32_t code = AudioLimiterSetCheckPst(state, params); code != kAudioLimiterOk) {
        return code;
    }
    copy_fields(*state, *params);
    return kAudioLimiterOk;
}

int32_t AudioLimiterApply(AudioLimiterState* state, AudioCommonState* common, const int32_t* in, int32_t* out,
                          AudioMaintainTrace*)
{
    if (const int32_t code = AudioLimiterApplyCheckPst(state, common, in, out); code != kAudioLimiterOk) {
        return code;
    }
    // The guards are checked before a frame changes anything and again at its end. A failure at
    // the end is reported although `out` has been written.
    if (const int32_t code = AudioLimiterCheckMem(state); code != kAudioLimiterOk) {
        return code;
    }
    // The bandwidth extension has doubled the rate.
    if (state->dir == kDownlink && state->rate == 8000) {
        // Takes effect once: the rate is 16000 afterwards, so the test fails until the next
        // AudioLimiterInit at 8 kHz. It comes before the filters because they need the new frame
        // length and tables.
        set_rate(*state, kRateIndex16k);
    }
    // Each filter writes to `out`, and the next step reads from there. `in` is therefore left
    // alone unless the caller passes one buffer for both.
    if (names_a_row(state->hpfIdx)) {
        AudioLimiterHpfSet(state);
        AudioCommonFiltOrder2(in, out, state->coefA, state->coefB, state->hpfX, state->hpfY, state->frameLen);
        in = out;
    }
    if (names_a_row(state->lpfIdx)) {
        AudioLimiterLpfSet(state);
        AudioCommonFiltOrder2(in, out, state->coefA, state->coefB, state->lpfX, state->lpfY, state->frameLen);
        in = out;
    }
    AudioLimiterCommonGet(state, common);
    AudioLimiterGainApply(state, in, out, common);
    return AudioLimiterCheckMem(state);
}

// ---- Their checks ----

int32_t AudioLimiterCheckMem(const AudioLimiterState* state)
{
    // One guard stands at each end of the struct, so a stray write running in from either side
    // shows.
    return state->guardHead == kGuardWord && state->guardTail == kGuardWord ? kAudioLimiterOk
                                                                            : kAudioLimiterGuardBroken;
}

int32_t AudioLimiterSetCheckPst(const AudioLimiterState* state, const AudioLimiterParams* params)
{
    if (state == nullptr) {
        return kAudioLimiterNoState;
    }
    return params == nullptr ? kAudioLimiterNoParams : kAudioLimiterOk;
}

int32_t AudioLimiterSetCheckRange(const AudioLimiterParams* params)
{
    // Reads the record without a null check, which is the caller's part. Fields not listed pass
    // with any value; a rampDb or altCeilingDb of 0 or more selects a different behaviour and is
    // no error.
    return first_failure({
        {params->limitLevel > 0, kAudioLimiterLimitAboveZero},
        {params->thresholdDb > 0, kAudioLimiterThresholdAboveZero},
        {params->smallGainDb > 0, kAudioLimiterSmallGainAboveZero},
        {params->filterSel > kLargestFilterChoice, kAudioLimiterBadFilter},
        {params->noiseThrDb != 0 && params->noiseThrDb > params->thresholdDb, kAudioLimiterNoiseAboveThreshold},
    });
}

int32_t AudioLimiterApplyCheckPst(const AudioLimiterState* state, const AudioCommonState* common, const int32_t* in,
                                  const int32_t* out)
{
    // The whole list is evaluated before the call, so its conditions may compare the pointers but
    // must not follow them.
    return first_failure({
        {state == nullptr, kAudioLimiterNoState},
        {in == nullptr, kAudioLimiterNoInput},
        {out == nullptr, kAudioLimiterNoOutput},
        {common == nullptr, kAudioLimiterNoCommon},
    });
}

// ---- The steps of a frame ----

void AudioLimiterHpfSet(AudioLimiterState* state)
{
    choose_row(*state, kHighPasses, state->hpfIdx);
}

void AudioLimiterLpfSet(AudioLimiterState* state)
{
    choose_row(*state, kLowPasses, state->lpfIdx);
}

void AudioLimiterCommonGet(AudioLimiterState* state, AudioCommonState* common)
{
    if (state->dir == kUplink) {
        state->levelIn = common->upFrameLvl.level;
        // Only the uplink sets this. In the downlink it stays 0 from AudioLimiterInit, so
        // kAudioLimiterForceLimit does nothing there.
        state->tmnrWord = common->tmnrOut.bypass;
        state->noiseFlag = common->exchangeWords.noiseFlag;
        state->classWord = common->nrClass;
        common->limWords.upPeakDetect = state->peakDetect;
        return;
    }
    state->levelIn = speakers_next_level(*common).level;
    state->noiseFlag = common->dnVad;
    state->classWord = common->dnFlag;
    speakers_peak_detect(*common) = state->peakDetect;
}

void AudioLimiterGainApply(AudioLimiterState* state, const int32_t* in, int32_t* out, const AudioCommonState* common)
{
    const int32_t n = state->frameLen;
    // Either way the predicted peak is the lower bound, so the gain can come down a frame ahead.
    const int32_t peak = state->peakDetect != 0 ? AudioLimiterFrameLevel(state, in, n)
                                                : std::max(state->levelIn, AudioCommonMaxAbs32Vec(in, n));
    // Has to run before the gain is calculated, since only_loud_noise reads the levels and the
    // ratio set here.
    track_levels(*state, in);
    AudioLimiterGainCalc(state, peak, common);
    // The ramp starts from the gain at which the last frame ended, so there is no step between
    // frames.
    AudioCommonTimeGainCtrl(in, out, &state->gainState, state->targetGain, 15, n);
}

int32_t AudioLimiterFrameLevel(AudioLimiterState* state, const int32_t* samples, int32_t n)
{
    // Carries on from the last frame's envelope, so a decay runs across the frame border. Starting
    // the peak at levelIn makes the prediction count even in a silent frame.
    int32_t envelope = state->envelope;
    int32_t peak = state->levelIn;
    for (int32_t i = 0; i < n; ++i) {
        envelope = next_envelope(envelope, abs32(samples[i]), state->attackCoef, state->releaseCoef);
        peak = std::max(peak, envelope);
    }
    state->envelope = envelope;
    return peak;
}

void AudioLimiterGainCalc(AudioLimiterState* state, int32_t peak, const AudioCommonState* common)
{
    const int32_t peak_db_q10 = amplitude_db_q10(peak);
    const bool in_loud_noise = only_loud_noise(*state);
    SmallSignalCurve curve = {state->thresholdDb, state->smallGainDb, state->rampRatio};
    if (in_loud_noise && state->thrFollow == 1) {
        curve = raised_by_noise(*state, curve);
    }
    // The mean of the new peak and the old value: a jump from -60 to -20 dB gives -40, so a sudden
    // peak may still take the small-signal branch. The ceiling is applied to the unsmoothed peak
    // and catches it in the same frame.
    state->levelSmooth = (state->levelSmooth + peak_db_q10) >> 1;
    // Counts the frame as small in advance; limiting sets the counter back to 0.
    ++state->smallCount;

    const int32_t threshold_db_q10 = curve.thresholdDb * kOneDbQ10;
    if (state->levelSmooth >= threshold_db_q10 || (state->tmnrWord != 0 && state->forceLimit == 1)) {
        state->prevGainDb = limiting_gain_db_q10(*state, peak_db_q10, in_loud_noise);
    } else {
        // The call smooths from the old prevGainDb, which its result then replaces.
        state->prevGainDb =
            AudioLimiterSmallSignalGain(state, state->levelSmooth, threshold_db_q10, curve.rampRatioQ10, curve.gainDb);
    }
    AudioLimiterClipControl(state, common, linear_gain_q15(state->prevGainDb), peak);
}

int32_t AudioLimiterSmallSignalGain(AudioLimiterState* state, int32_t level_db_q10, int32_t threshold_db_q10,
                                    int32_t ramp_ratio_q10, int32_t small_gain_db)
{
    const int32_t ramp_db_q10 = state->rampDb * kOneDbQ10;
    // The first small frame smooths from 0 dB, not from the gain that limiting left behind.
    if (state->smallActive == 0) {
        state->prevGainDb = 0;
    } else if (ramp_db_q10 >= 0) {
        threshold_db_q10 = add32(threshold_db_q10, ramp_db_q10);
    }
    // With a threshold of -5 dB and a ramp of +6 dB, an active stage arrives here at +1 and shuts
    // down; the next frame starts it again at -5.
    if (threshold_db_q10 >= 0 || small_gain_db == 0) {
        state->smallActive = 0;
        state->prevGainDb = 0;
        return 0;
    }
    state->smallActive = 1;

    int64_t gain_db_q10 = int64_t{small_gain_db} * kOneDbQ10 + class_gain_db_q10(*state);
    int64_t weight_q10 = state->smoothWeight;
    // The height of the level above the foot of the ramp. With a threshold of -40 dB, a ramp of
    // -10 and a gain of -20, the foot is at -50 and the ratio is 2: a level of -45 is 5 dB up and
    // gets -20 + 10 = -10 dB, and at the threshold the gain reaches 0. Below the foot the whole
    // -20 dB applies.
    const int32_t up_the_ramp_q10 = sub32(level_db_q10, add32(threshold_db_q10, ramp_db_q10));
    if (ramp_db_q10 < 0 && up_the_ramp_q10 > 0) {
        gain_db_q10 += shr_round64(int64_t{up_the_ramp_q10} * ramp_ratio_q10, 10);
        if (state->smallCount >= kLongPauseFrames && state->longWeight != 0) {
            // Without sign: a negative weight would drive the gain away from its aim without end.
            weight_q10 = static_cast<uint8_t>(state->longWeight);
        }
    }
    // With a floor of -60 dB, a level of -55 and a gain of -20 would end at -75, so the gain
    // becomes -5 dB. A level already under the floor yields a positive number, which the next test
    // turns into 0.
    const int32_t floor_db_q10 = state->floorDb * kOneDbQ10;
    if (level_db_q10 + gain_db_q10 < floor_db_q10 && floor_db_q10 < threshold_db_q10) {
        gain_db_q10 = int64_t{floor_db_q10} - level_db_q10;
    }

    // This stage doesn't amplify. The counter starts again, but smallActive stays 1.
    if (gain_db_q10 >= 0) {
        state->smallCount = 0;
        return 0;
    }
    // A weight of 64 moves the gain by 64/1024, a sixteenth of the way: from 0 towards -16 dB the
    // first frame gives -1 dB. With smoothWeight 0 longWeight has no effect either.
    if (state->smoothWeight != 0) {
        gain_db_q10 = (weight_q10 * gain_db_q10 + (1024 - weight_q10) * state->prevGainDb) >> 10;
    }
    return sat32(gain_db_q10);
}

void AudioLimiterClipControl(AudioLimiterState* state, const AudioCommonState* common, int32_t gain_q15, int32_t peak)
{
    // altCeiling is computed only for a negative altCeilingDb, so that test has to stay with its
    // use below.
    const bool soft_talker = state->dir == kUplink && state->altCeilingDb < 0 && talker_kind(*common) != kTalkerNormal;
    state->ceilingSmooth =
        blend_q31(soft_talker ? state->altCeiling : state->ceiling, state->ceilingSmooth, kCeilingFollowQ31);
    // Gain in Q15 times a peak in samples has the ceiling's format; the product needs 64 bits.
    // With the ceiling at 10362 samples, a peak of 20000 and a gain of 1, the target becomes
    // 0.518. A peak of 0 can't exceed the ceiling, so it doesn't become the divisor.
    state->targetGain =
        int64_t{gain_q15} * peak > state->ceilingSmooth ? divide_q(state->ceilingSmooth, peak, 0) : gain_q15;
    // Takes 20 back to 19, so the counter doesn't grow, yet the next small frame reaches 20 again.
    // From the twentieth small frame on, longWeight therefore applies to each one on the ramp.
    if (state->smallCount >= kLongPauseFrames) {
        --state->smallCount;
    }
}

}  // extern "C"
