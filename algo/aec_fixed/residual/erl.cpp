// The echo path's power gain, learnt from powers alone while the far end talks by itself.
// It needs no phase, so it is right sooner than the filters are, and the distance between
// its prediction and theirs is what they have missed.
#include "algo/aec_fixed/state.h"

using namespace aec_fixed;

namespace {

constexpr int32_t kEstimateKeepQ31 = q31(0.9);
constexpr Band kGainBand = {13, 64};  // 400 ... 2000 Hz
constexpr int kLowBins = 14;          // hands-free they learn from sure frames only

// ---- How fast the gain moves ----
constexpr int32_t kAtOnceQ31 = 0;
constexpr int32_t kFallQ31 = q31(0.6);
constexpr int32_t kUsualQ31 = q31(0.9);
constexpr int32_t kWaryQ31 = q31(0.98);
constexpr int32_t kSlowQ31 = q31(0.99);
constexpr int32_t kVerySlowQ31 = q31(0.999);
// The largest factor there is, so a maximum with any other leaves it frozen. AecErlUpdate2 looks
// for exactly this value and then learns nothing.
constexpr int32_t kFrozenQ31 = kMax32;

constexpr int kFirstUpdates = 10;
constexpr int16_t kFirstReferenceDbQ8 = db_q8(-30);
constexpr int16_t kUsualLevelSpanDbQ8 = db_q8(15);
constexpr int16_t kHandsetGainDbQ8 = db_q8(-25);  // less than this can't be a near talker
constexpr int16_t kImpossibleGainDbQ8 = db_q8(5);
constexpr int16_t kRiseDbQ8 = db_q8(3);
constexpr int16_t kLargeRiseDbQ8 = db_q8(6);
constexpr int16_t kFlatDbQ8 = db_q8(2);
constexpr int16_t kVeryCoherentQ15 = 29490;  // 0.9

// ---- Divergence ----
constexpr Band kDivergenceBand = {19, 77};  // 600 ... 2400 Hz
constexpr int16_t kMissedOverFoundDbQ8 = db_q8(9);
constexpr int16_t kFoundOverMissedDbQ8 = db_q8(3);
constexpr int kMissedBins = 10;

constexpr int16_t kBelowFarSpeechDbQ8 = db_q8(10);
constexpr Keep kPeakKeep = {q31(0.9), q31(0.99)};
constexpr int16_t kLoudPredictionDbQ8 = db_q8(50);
constexpr int16_t kLoudResidualDbQ8 = db_q8(70);
constexpr int16_t kCalmResidualDbQ8 = db_q8(65);
constexpr int16_t kRemovingLittleDbQ8 = db_q8(15);
constexpr int16_t kRemovingWellDbQ8 = db_q8(20);

struct Work {
    int64_t echoPower[kAecErlBins];
    int64_t predicted[kAecErlBins];
    int64_t farPower[kMaxBins];
};
static_assert(sizeof(Work) <= kWorkBytes);

// (sqrt(caused) - sqrt(found))^2, at most `caused`
int64_t missed_power(int64_t caused, int64_t found)
{
    // The even shift uses the headroom for precision and is halved exactly by the root, so
    // shifting the square back by the same bits is right. A caused power of 100 with 25 found
    // gives (10 - 5)^2 = 25. With 900 found the square is 400, and the minimum brings it down to
    // 100.
    const int bits = std::max(headroom64(std::max(caused, found)) - 1, 0) & ~1;
    const int64_t difference = int64_t{sqrt64(caused << bits)} - sqrt64(found << bits);
    return std::min((difference * difference) >> bits, caused);
}

void gains_over_noise(const AudioAecState& state, const int64_t* power, const int64_t* cause, int bins,
                      int32_t* gain_q21)
{
    for (int k = 0; k < bins; ++k) {
        gain_q21[k] = ratio32(power[k] - state.stats.noise.noisePow[k], cause[k], kAecErlBits);
    }
}

int16_t gain_level(const int32_t* gain_q21)
{
    return AecNumMean2Db(gain_q21, kAecErlBits, kGainBand.first, kGainBand.last);
}

// Once the gain is known, a higher one is more likely a near talker than a new path.
bool rises_are_suspect(const AudioAecState& state)
{
    const bool surely_echo = state.devMode == kVoiceHandset && state.stats.cohFarMicMax > kVeryCoherentQ15 &&
                             state.talk.singleTalkStrong == 1;
    return state.erl.erlUpdateCount >= kErlKnownFrames && !surely_echo;
}

void learn_warily(AudioAecState& state, const int32_t* gain_q21, int32_t keep_q31)
{
    AecErl& erl = state.erl;
    const bool suspect = rises_are_suspect(state);
    const int32_t rise_keep_q31 = suspect ? std::max(keep_q31, kSlowQ31) : keep_q31;
    const int32_t leap_keep_q31 = suspect ? std::max(keep_q31, kVerySlowQ31) : keep_q31;
    for (int k = 0; k < kAecErlBins; ++k) {
        int32_t& learnt = erl.erlGain[k];
        const int32_t now = gain_q21[k];
        learnt = blend_q31(learnt, now, learnt < now / 2 ? leap_keep_q31 : learnt < now ? rise_keep_q31 : keep_q31);
    }
    // raise_to_prediction uses this above the learnt bins, so it has to follow each change of the
    // gains here.
    erl.erlGainMax = std::ranges::max(erl.erlGain);
}

}  // namespace

// AecErlUpdate2 may raise singleTalkStrong in the current frame, so ask after it, as AecErlEst2
// does. Asked earlier, the answer can miss a frame that would serve.
bool aec_fixed::echo_is_measurable(const AudioAecState& state)
{
    const AecStatistics& s = state.stats;
    return state.talk.singleTalkStrong == 1 && state.talk.echoScene == kAecNoNearTalk && far_end_is_loud(state) &&
           s.farDb > s.farSpeechDb - kBelowFarSpeechDbQ8 && s.farMuteHold == 0;
}

// A near talker adds power to the microphone, so a gain below the learnt one speaks for echo
// alone. Until 10 updates are in, -30 dB takes the place of the learnt gain. The flag is only
// raised here, not cleared.
void AecEerToSigleTalk(AudioAecState* state, int16_t now_db, int16_t learnt_db)
{
    const int16_t reference_db = state->erl.erlUpdateCount >= kFirstUpdates ? learnt_db : kFirstReferenceDbQ8;
    if (now_db < reference_db && far_end_is_loud(*state) &&
        (state->stats.errOverNoise == 0 || state->stats.nearVad == 0)) {
        state->talk.singleTalkStrong = 1;
    }
}

int32_t AecErlUpdateAlphaInit(const AudioAecState* state, int16_t now_db, int16_t learnt_db)
{
    const AecStatistics& s = state->stats;
    const bool echo_alone = state->talk.singleTalkStrong > 0 && std::abs(s.farSpeechDb - s.farDb) < kUsualLevelSpanDbQ8;
    const bool too_weak_for_a_talker = state->devMode == kVoiceHandset &&
                                       now_db < std::min(learnt_db, kHandsetGainDbQ8) &&
                                       state->talk.echoScene == kAecNoNearTalk;
    if (!far_end_is_loud(*state) || !(echo_alone || too_weak_for_a_talker)) {
        return kFrozenQ31;
    }
    // The first update takes the measurement whole, as nothing has been learnt yet that is worth
    // keeping.
    return state->erl.erlUpdateCount != 0 ? kUsualQ31 : kAtOnceQ31;
}

// The order counts. An impossible gain freezes the learning before anything else is asked. A fall
// is then followed quickly, since near talk doesn't lower the gain, and a suspect rise of more
// than 3 dB is slowed. A frozen base stays frozen throughout.
int32_t AecErlUpdateAlphaHs(const AudioAecState* state, int16_t now_db, int16_t learnt_db, int32_t base_q31)
{
    if (now_db > kImpossibleGainDbQ8 || state->stats.errNoiseHyst == 0) {
        return kFrozenQ31;
    }
    if (now_db < learnt_db && base_q31 != kFrozenQ31) {
        return kFallQ31;
    }
    return now_db > learnt_db + kRiseDbQ8 && rises_are_suspect(*state) ? std::max(base_q31, kSlowQ31) : base_q31;
}

int32_t AecErlUpdateAlphaHf(const AudioAecState* state, int16_t now_db, int16_t learnt_db, int16_t hf_now_db,
                            int16_t hf_learnt_db, int32_t base_q31)
{
    const AecErlChangeTracker& change = state->erlChange;
    if (state->stats.errNoiseHyst == 0) {
        return kFrozenQ31;
    }
    // This stands before the checks on rises, which could hold the gain at its old value just when
    // the path is changing. With echo alone it even thaws a frozen base.
    if (change.erlChangeState != kAecErlSteady) {
        const bool echo_alone =
            state->talk.echoScene == kAecNoNearTalk && far_end_is_loud(*state) && state->stats.farMuteHold == 0;
        return echo_alone ? kFallQ31 : base_q31;
    }
    if (state->erl.erlUpdateCount < kErlRoughlyKnownFrames) {
        return base_q31;
    }
    if (now_db < learnt_db && base_q31 != kFrozenQ31) {
        return kFallQ31;
    }
    // erlSmooth2 trails erlSmooth, so a small difference means that the residual hasn't been
    // rising against the far end, and a higher microphone gain isn't borne out by it. From a
    // learnt -20 dB, a measured -16 dB keeps at least 0.9 of the old gain, and -13 dB freezes it.
    if (now_db > learnt_db + kRiseDbQ8 && change.erlSmooth - change.erlSmooth2 < kFlatDbQ8) {
        return now_db > learnt_db + kLargeRiseDbQ8 ? kFrozenQ31 : std::max(base_q31, kUsualQ31);
    }
    if (hf_now_db > hf_learnt_db + kRiseDbQ8) {
        return hf_now_db > hf_learnt_db + kLargeRiseDbQ8 ? kFrozenQ31 : std::max(base_q31, kWaryQ31);
    }
    return base_q31;
}

int32_t AecErlUpdateAlpha(const AudioAecState* state, int16_t now_db, int16_t learnt_db, int16_t hf_now_db,
                          int16_t hf_learnt_db)
{
    const int32_t base_q31 = AecErlUpdateAlphaInit(state, now_db, learnt_db);
    return hands_free(*state) ? AecErlUpdateAlphaHf(state, now_db, learnt_db, hf_now_db, hf_learnt_db, base_q31)
                              : AecErlUpdateAlphaHs(state, now_db, learnt_db, base_q31);
}

void AecErlUpdateHf(AudioAecState* state, const int32_t* gain_q21, const int32_t* hf_gain_q21, int32_t keep_q31)
{
    AecErl& erl = state->erl;
    const bool sure = state->talk.singleTalkTrend == 1 || state->erlChange.erlChangeState != kAecErlSteady;
    const int first = sure ? 0 : kLowBins;
    for (int k = first; k < kAecErlBins; ++k) {
        erl.erlGain[k] = blend_q31(erl.erlGain[k], gain_q21[k], keep_q31);
    }
    for (int k = first; k < state->binCount; ++k) {
        erl.hfErlGain[k] = blend_q31(erl.hfErlGain[k], hf_gain_q21[k], keep_q31);
    }
}

void AecErlUpdate2(AudioAecState* state)
{
    const AecStatistics& s = state->stats;
    AecErl& erl = state->erl;
    int32_t gain_q21[kAecErlBins];
    int32_t hf_gain_q21[kMaxBins];
    int16_t hf_now_db = 0;
    int16_t hf_learnt_db = 0;
    gains_over_noise(*state, s.micPowSmooth, s.farPowSmooth, kAecErlBins, gain_q21);
    if (hands_free(*state)) {
        // The error's power over the smoothed estimate, which tells how much of the estimate is
        // really there. AecClcAfla later builds its factors on the estimate from this gain.
        gains_over_noise(*state, s.errPowSmooth, erl.resEchoSmooth, state->binCount, hf_gain_q21);
        hf_now_db = gain_level(hf_gain_q21);
        hf_learnt_db = gain_level(erl.hfErlGain);
    }
    const int16_t now_db = gain_level(gain_q21);
    const int16_t learnt_db = gain_level(erl.erlGain);

    // May raise singleTalkStrong, which the next call reads to decide whether to learn at all.
    AecEerToSigleTalk(state, now_db, learnt_db);
    const int32_t keep_q31 = AecErlUpdateAlpha(state, now_db, learnt_db, hf_now_db, hf_learnt_db);
    // Leaves before the count, so erlUpdateCount grows with learnt frames only, and limits on it
    // such as kErlKnownFrames measure experience, not time.
    if (keep_q31 == kFrozenQ31) {
        return;
    }
    count_up(erl.erlUpdateCount);
    if (hands_free(*state)) {
        AecErlUpdateHf(state, gain_q21, hf_gain_q21, keep_q31);
    } else {
        learn_warily(*state, gain_q21, keep_q31);
    }
}

// Reads the peak figures that measure_peak stored, so AecResEstimate2 has to run earlier in the
// frame. The flag has a dead zone: setting it takes less than 15 dB removed, clearing it more than
// 20 dB removed and a residual below 65 dB. In between it stays as it was.
void AecHfDiverge(AudioAecState* state, const int64_t* predicted)
{
    AecErl& erl = state->erl;
    const AecResidual& r = state->residual;
    const int16_t peak_db =
        power_level(*state, *std::max_element(predicted + kPeakBand.first, predicted + kPeakBand.last + 1));
    if (echo_is_measurable(*state)) {
        follow(erl.resPeakAvgDb, peak_db, kPeakKeep);
    }
    const bool much_is_left = r.resPeakDb > kLoudResidualDbQ8 || state->erlChange.erlChangeState != kAecErlSteady;
    if (peak_db > kLoudPredictionDbQ8 && r.resPeakRatioDb < kRemovingLittleDbQ8 && much_is_left) {
        if (state->talk.echoScene == kAecNoNearTalk) {
            erl.filterDiverged = 1;
        }
    } else if (r.resPeakDb < kCalmResidualDbQ8 && r.resPeakRatioDb > kRemovingWellDbQ8 && far_end_is_loud(*state) &&
               state->stats.farDb - state->stats.farSpeechDb < kUsualLevelSpanDbQ8) {
        erl.filterDiverged = 0;
    }
}

int16_t AecOtherDiverge(AudioAecState* state, const int64_t* predicted, const int64_t* echo_power)
{
    AecErl& erl = state->erl;
    if (erl.erlUpdateCount < kErlRoughlyKnownFrames || state->talk.echoScene != kAecNoNearTalk) {
        return 0;
    }
    const int16_t found_db = band_level(*state, echo_power, kDivergenceBand);
    const int16_t missed_db = band_level(*state, predicted, kDivergenceBand);
    const int16_t noise_db = band_level(*state, state->stats.noise.noisePow, kDivergenceBand);
    // The band has 59 bins. At least 11 of them must have found less than half the missed power,
    // so a few strong bins can't report divergence by themselves.
    const int64_t missed_bins =
        band_sum(kDivergenceBand, 0, [&](int k) { return echo_power[k] < predicted[k] / 2 ? 1 : 0; });
    // 50 dB missed against 40 dB found is more than 9 dB apart and can set the flag; 40 dB missed
    // against 44 dB found clears it. Between these limits it keeps its value, so it doesn't
    // flicker.
    if (missed_db - found_db > kMissedOverFoundDbQ8 && missed_bins > kMissedBins && far_end_is_loud(*state) &&
        noise_db < missed_db) {
        erl.filterDiverged = 1;
        return missed_db;
    }
    if (found_db - missed_db > kFoundOverMissedDbQ8) {
        erl.filterDiverged = 0;
    }
    return sub16(found_db, missed_db);
}

int16_t AecFilterDiverge(AudioAecState* state, const int64_t* predicted, const int64_t* echo_power)
{
    if (!hands_free(*state)) {
        return AecOtherDiverge(state, predicted, echo_power);
    }
    AecHfDiverge(state, predicted);
    return 0;
}

void AecErlEst2(AudioAecState* state, void* work_area, const int32_t* far, const int32_t* echo, int64_t* res_echo)
{
    Work& work = *static_cast<Work*>(work_area);
    for (int k = 0; k < state->binCount; ++k) {
        work.farPower[k] = power_at(far, k);
    }
    for (int k = 0; k < kAecErlBins; ++k) {
        work.echoPower[k] = power_at(echo, k);
        work.predicted[k] =
            missed_power(scaled(work.farPower[k], state->erl.erlGain[k], kAecErlBits), work.echoPower[k]);
    }
    if (hands_free(*state)) {
        // Has to come before AecErlUpdate2, which divides by the smoothed value, and before the
        // adjustment. Otherwise the gain would be measured against an estimate that already
        // carries factors made from that gain.
        AecSmooth2(res_echo, state->erl.resEchoSmooth, kEstimateKeepQ31, state->binCount);
    }
    AecErlUpdate2(state);
    // Stands between learning and adjusting: it may need the single-talk flag that the update has
    // just raised, and the adjustment reads filterDiverged.
    const int16_t divergence_db = AecFilterDiverge(state, work.predicted, work.echoPower);
    if (hands_free(*state)) {
        AecResAdjust2(state, res_echo, work.farPower, work.predicted);
    } else {
        AecResAdjusts(state, res_echo, work.farPower, work.predicted, divergence_db);
    }
}
