// The estimate of the residual echo by who talks: generous while the far end is alone,
// sparing while the near talker would suffer from it.
#include "algo/aec_fixed/state.h"

using namespace aec_fixed;

namespace {

// ---- Handset and headset ----

enum Talk : int16_t { kEchoAlone = 0, kUnclear = 1, kNearTalk = 2 };

constexpr int16_t kSurelyEchoQ15 = 26213;  // 0.8
constexpr int kFirstEchoBin = 3;
constexpr int kFirstFarFrames = 20;         // before anything is learnt, the echo is taken to be
constexpr int kFirstLossBits = 3;           // 9 dB below the far end
constexpr int kNearTalkCapBits = 2;         // 6 dB above the prediction
constexpr int16_t kEchoAloneRaiseBits = 2;  // the prediction is raised by 6 dB,
constexpr int16_t kDivergedRaiseBits = 1;   // or by 3
constexpr Band kRatioBand = {19, 64};
constexpr int32_t kLeastRatioQ15 = q15(0.125);

// Can only raise the estimate. No prediction reaches above the learnt bins, so the far end's power
// times the largest learnt gain stands in there, with one bit less of raise: for bits = 2 the low
// bins get 4 times the prediction, the high ones 2 times that product.
void raise_to_prediction(const AudioAecState& state, int64_t* res_echo, const int64_t* far_power,
                         const int64_t* predicted, int bits)
{
    for (int k = kFirstEchoBin; k < kAecErlBins; ++k) {
        res_echo[k] = std::max(res_echo[k], shl64(predicted[k], bits));
    }
    for (int k = kAecErlBins; k < state.binCount; ++k) {
        res_echo[k] = std::max(res_echo[k], scaled(far_power[k], state.erl.erlGainMax, kAecErlBits + 1 - bits));
    }
}

// 16 times the prediction's share of the estimate, less where the microphone doesn't follow the far end.
int32_t headset_ratio_q15(const AudioAecState& state, const int64_t* res_echo, const int64_t* predicted)
{
    // Both sums are shifted alike, so the shift drops out of the ratio. The share has 19
    // fractional bits and is then read as Q15, which is the factor of 16: a share of 1/32 becomes
    // 16384, or 0.5, and a coherence of 0.5 makes that 0.25.
    constexpr int kSumShift = 5;
    const int32_t share_q19 = ratio32(band_sum(kRatioBand, kSumShift, [predicted](int k) { return predicted[k]; }),
                                      band_sum(kRatioBand, kSumShift, [res_echo](int k) { return res_echo[k]; }), 19);
    return std::clamp(scale_q15(share_q19, state.stats.cohFarMicLow), kLeastRatioQ15, qn(1, 15));
}

// The ratio has to be taken before the cap. Afterwards the estimate would be at most 4 times the
// prediction in that band, the share at least 1/4, and the ratio would tell nothing but the
// coherence.
void lower_to_prediction(const AudioAecState& state, int64_t* res_echo, const int64_t* predicted, int16_t talk)
{
    const int32_t ratio_q15 = headset_ratio_q15(state, res_echo, predicted);
    for (int k = 0; k < kAecErlBins; ++k) {
        res_echo[k] = std::min(res_echo[k], shl64(predicted[k], kNearTalkCapBits));
    }
    if (state.devMode != kVoiceHandset) {
        // Under sure near talk the learnt bins have only the cap, and the ratio acts above them;
        // in unclear frames it acts on all bins.
        for (int k = talk == kNearTalk ? kAecErlBins : 0; k < state.binCount; ++k) {
            res_echo[k] = scaled(res_echo[k], ratio_q15, 15);
        }
    }
}

// ---- Hands-free ----

constexpr int16_t kFactorBits = 28;
constexpr int16_t kLoudEchoDbQ8 = db_q8(60);
constexpr int kLastBin400Hz = 13;
constexpr int kLastBin600Hz = 19;
constexpr int kLastBin2kHz = 64;
constexpr Band kLowVoiceBand = {10, 19};
constexpr Band kVoiceBand = {20, 38};

// The bands of erlThA...D: where their level is measured, and where it acts.
constexpr Band kMeasuredBands[kAecErlBands] = {{38, 77}, {78, 96}, {97, 115}, {116, 218}};
// These bands follow kLowVoiceBand and kVoiceBand without gap or overlap, so bins 10 to 218 are
// each set once. A gap would leave its bins at whatever factor they had before.
constexpr Band kWeightedBands[kAecErlBands] = {{39, 77}, {78, 96}, {97, 114}, {115, 218}};
constexpr int kWideBand = kAecErlBands - 1;
constexpr int32_t kFirstBandThresholdsQ15[kAecErlBands] = {qn(1, 15), qn(1, 15), qn(2, 15), qn(3, 15)};
constexpr Keep kBandLevelKeep = {q31(0.9), q31(0.99)};
constexpr int16_t kThresholdUnitDbQ8 = db_q8(5);

// Loud low bins that don't follow the far end are the near talker's.
constexpr int16_t kForeignQ15 = 19660;        // 0.6
constexpr int16_t kFairlyForeignQ15 = 22936;  // 0.7
constexpr int32_t kForeignFactorQ31 = q31(0.05);
constexpr int32_t kFairlyForeignFactorQ31 = q31(0.01);

enum BandMode : int32_t { kByShift = 0, kByThreshold = 1 };

// One frame's factors. From `top` on the loudspeaker has little but distortion.
struct Factors {
    Factors(const AudioAecState& state, int32_t* first, int q)
        : values(first), top(state.band == 1 ? 218 : 115), end(state.binCount), one(shl32(1, q))
    {
    }
    void set(Band band, int32_t factor) const { std::fill_n(values + band.first, band.count(), factor); }
    // `low` in the band, `high` above it, and no less than that from `top` on.
    void fill(Band band, int32_t low, int32_t high) const
    {
        set(band, low);
        set({band.last + 1, std::max(top - 1, band.last)}, high);
        // AecResAdjustRatio2 has already put 1.5 here. The maximum keeps that when high is 1 and
        // lifts it when high is 2.
        for (int k = top; k < end; ++k) {
            values[k] = std::max(values[k], high);
        }
    }

    int32_t* values;
    int top;
    int end;
    int32_t one;
};

// Returns the last bin that it has set, or -1.
int spare_foreign_low_bins(const AecStatistics& s, const Factors& factors)
{
    // The result tells AecResAdjustRatio2 where its own filling may begin: at bin 0 after -1, at
    // 14 after 13, and not at all after 19.
    if (s.errOverNoise != 1 || s.cohFarMicLow > kFairlyForeignQ15) {
        return -1;
    }
    const bool foreign = s.cohFarMicLow < kForeignQ15;
    const int last = foreign ? kLastBin600Hz : kLastBin400Hz;
    factors.set({0, last}, mul_round_q31(factors.one, foreign ? kForeignFactorQ31 : kFairlyForeignFactorQ31));
    return last;
}

// AecClcAfla takes its bins and its mode from the state's limits, so they are set before each
// call. This overwrites what AecResEstimate2 reads from the same fields as distortion weight and
// tail decay, so those must be set anew before the next estimate.
void use_learnt_factors(AudioAecState& state, int32_t* factors, int16_t q, int32_t base_q15)
{
    const auto set_band = [&](Band band, BandMode mode, int32_t b) {
        state.residual.resLimitA = band.first;
        state.residual.resLimitB = band.last;
        state.residual.resLimitC = mode;
        AecClcAfla(&state, factors, q, b, base_q15);
    };
    set_band(kLowVoiceBand, kByShift, -1);
    set_band(kVoiceBand, kByShift, 0);
    for (int band = 0; band < kWideBand + state.band; ++band) {
        set_band(kWeightedBands[band], kByThreshold, state.erl.erlBandThr[band]);
    }
}

void set_factors_for_near_talk(AudioAecState& state, const Factors& factors, int16_t q, int32_t base_q15)
{
    const AecReverb& reverb = state.reverb;
    const bool usual_room = reverb.residualFactor == kAecUsualRoomQ31;
    const bool dry_room = reverb.residualFactor == kAecDryRoomQ31;
    // A room that is neither usual nor dry passes neither test; only its foreign low bins are then
    // touched.
    const bool no_long_tails = usual_room ? reverb.tailLongCount == 0 : dry_room;
    const bool short_tails = usual_room ? reverb.tailShortCount >= 2 : dry_room;
    if (state.erl.erlUpdateCount >= kErlKnownFrames && no_long_tails) {
        use_learnt_factors(state, factors.values, q, base_q15);
    } else if (state.talk.echoScene == kAecNearTalkLingers && short_tails) {
        factors.set(kLowVoiceBand, factors.one / 2);
    }
    // Comes last because it must win in the low bins: both branches above can set bins 10 to 19
    // too.
    spare_foreign_low_bins(state.stats, factors);
}

void learn_band_threshold(AudioAecState& state, const int64_t* far_power, int band)
{
    const AecStatistics& s = state.stats;
    const Band bins = kMeasuredBands[band];
    int16_t& level_db = state.erl.erlBandLevel[band];
    if (band_level(state, far_power, bins) > s.farActiveDb) {
        int64_t echo[kMaxBins];
        for (int k = bins.first; k <= bins.last; ++k) {
            // Negative differences are cut to 0 except in the widest band, where they stay and can
            // offset chance peaks of the noise in the sum. Bins outside the band are left unset,
            // so the level may be asked for this band only.
            echo[k] = std::max<int64_t>(s.echoPowSmooth[k] - s.noise.noisePow[k], band == kWideBand ? kMin64 : 0);
        }
        follow(level_db, band_level(state, echo, bins), kBandLevelKeep);
    }
    const AudioAecTuning& t = state.tuning;
    const int16_t tuned_db[kAecErlBands] = {t.erlThA, t.erlThB, t.erlThC, t.erlThD};
    // The margin is counted in units of 5 dB and goes from Q8 to Q15 by the shift of 7. A level 10
    // dB over the tuned one is 2560, a fifth of it 512, and 512 << 7 is 65536, or 2.0. The lower
    // bound of 5 dB keeps the threshold at 1.0 or more.
    const int32_t margin_db = std::max<int32_t>(level_db - tuned_db[band] * db_q8(1), kThresholdUnitDbQ8);
    state.erl.erlBandThr[band] = shl32(mul_round_q31(margin_db, q31(0.2)), 7);
}

}  // namespace

// A near talker outranks all signs of echo. A resFlag of 1 turns unclear frames into echo alone,
// so that they raise the estimate instead of lowering it.
int16_t AecRseJudgeDt(const AudioAecState* state)
{
    if (state->talk.echoScene != kAecNoNearTalk) {
        return kNearTalk;
    }
    const bool echo_alone = state->stats.cohFarMicLow > kSurelyEchoQ15 || state->talk.singleTalk != 0;
    return echo_alone || state->tuning.resFlag == 1 ? kEchoAlone : kUnclear;
}

// Besides choosing the raise it counts the loud far-end frames, and that count ends the start-up
// case of AecResAdjusts. Call it once a frame, even where the raise isn't needed; more calls would
// end that case early.
int16_t AecResAlfaq(AudioAecState* state)
{
    if (far_end_is_loud(*state)) {
        count_up(state->erl.resFarActiveRun);
    }
    if (state->talk.singleTalk == 1) {
        return kEchoAloneRaiseBits;
    }
    return state->erl.filterDiverged == 1 ? kDivergedRaiseBits : int16_t{0};
}

void AecResAdjusts(AudioAecState* state, int64_t* res_echo, const int64_t* far_power, const int64_t* predicted, int16_t)
{
    const int16_t talk = AecRseJudgeDt(state);
    const int16_t bits = AecResAlfaq(state);
    if (state->erl.erlUpdateCount >= kErlRoughlyKnownFrames) {
        if (talk == kEchoAlone) {
            raise_to_prediction(*state, res_echo, far_power, predicted, bits);
        } else {
            lower_to_prediction(*state, res_echo, predicted, talk);
        }
    } else if (state->erl.resFarActiveRun < kFirstFarFrames && talk != kNearTalk) {
        for (int k = kFirstEchoBin; k < state->binCount; ++k) {
            res_echo[k] = std::max(res_echo[k], far_power[k] >> kFirstLossBits);
        }
    }
    if (near_end_is_surely_present(*state)) {
        weigh_by_coherence(*state, res_echo, state->binCount);
    }
}

int32_t AecResAdjustSer(const AudioAecState* state)
{
    return state->erl.resPeakAvgDb > kLoudEchoDbQ8 ? qn(2, 15) : qn(1, 15);
}

void AecErlThAfla2(AudioAecState* state, const int64_t* far_power)
{
    if (state->band == 1) {
        learn_band_threshold(*state, far_power, kWideBand);
    }
}

void AecErlTh2(AudioAecState* state, const int64_t* far_power)
{
    if (state->frameCount == 1) {
        std::ranges::copy(kFirstBandThresholdsQ15, state->erl.erlBandThr);
    }
    if (echo_is_measurable(*state)) {
        for (int band = 0; band < kWideBand; ++band) {
            learn_band_threshold(*state, far_power, band);
        }
        AecErlThAfla2(state, far_power);
    }
}

void AecClcAfla(const AudioAecState* state, int32_t* factors, int16_t q, int32_t b, int32_t c_q15)
{
    const AecResidual& r = state->residual;
    // Both forms give the weight 30 fractional bits. By threshold, two Q15 numbers are multiplied;
    // by shift, the base is scaled by 2^b: for a base of 1.0 and b = -1, 32768 << 14 is 2^29, or
    // 0.5. The shift below then removes the gain's bits and the normalisation again.
    const Normalised weight_q30 = normalise(r.resLimitC == kByThreshold ? int64_t{b} * c_q15 : shl64(c_q15, b + 15));
    const int shift = kAecErlBits + 30 - q + weight_q30.norm - 32;
    for (int k = r.resLimitA; k <= r.resLimitB; ++k) {
        const int64_t factor = shr_round64(int64_t{state->erl.hfErlGain[k]} * weight_q30.mantissa, shift);
        factors[k] = std::min(sat32(factor), shl32(1, q));
    }
}

// The array must come in filled with 1.0, since some paths leave bins untouched, such as those
// from 20 up to the top when bins 0 to 19 are spared. q may be 29 at most, or 2.0 no longer fits
// in 32 bits.
void AecResAdjustRatio2(AudioAecState* state, int32_t* values, int16_t q, int32_t base_q15)
{
    const Factors factors(*state, values, q);
    const int32_t one = factors.one;
    const int32_t one_and_a_half = add32(one, one / 2);
    const int32_t two = add32(one, one);
    const bool near_talk = state->talk.echoScene != kAecNoNearTalk;
    const bool diverged = state->erl.filterDiverged == 1;

    factors.set({factors.top, factors.end - 1}, one_and_a_half);
    // A changing echo path outranks even a near talker, while divergence alone doubles the
    // estimate only if nobody talks at the near end.
    if (state->erlChange.erlChangeState != kAecErlSteady || (diverged && !near_talk)) {
        factors.set({0, factors.end - 1}, two);
    } else if (diverged) {
        factors.fill({0, kLastBin2kHz}, one, one_and_a_half);
    } else if (near_talk) {
        set_factors_for_near_talk(*state, factors, q, base_q15);
    } else if (const int spared = spare_foreign_low_bins(state->stats, factors); spared < kLastBin600Hz) {
        factors.fill({spared + 1, kLastBin600Hz}, one, state->stats.farMuteHold < 2 ? one : two);
    }
}

// Overwrites factors instead of multiplying them, so it has to run after AecResAdjustRatio2, whose
// values it replaces in these bins.
void AecResAdjustAlfa(const AudioAecState* state, int32_t* factors_q28)
{
    if (state->stats.lowCohErr == 1) {
        const Factors factors(*state, factors_q28, kFactorBits);
        factors.set({kFirstEchoBin, kLastBin600Hz}, factors.one / 32);
        factors.set({kLastBin600Hz + 1, kSpeechBand.last}, factors.one / 8);
    }
}

void AecResAdjust2(AudioAecState* state, int64_t* res_echo, const int64_t* far_power, const int64_t* predicted)
{
    const int32_t base_q15 = AecResAdjustSer(state);
    AecErlTh2(state, far_power);
    int32_t factors_q28[kMaxBins];
    std::ranges::fill(factors_q28, qn(1, kFactorBits));
    AecResAdjustRatio2(state, factors_q28, kFactorBits, base_q15);
    AecResAdjustAlfa(state, factors_q28);
    for (int k = 0; k < state->binCount; ++k) {
        res_echo[k] = scaled(res_echo[k], factors_q28[k], kFactorBits);
    }

    // The floor comes after the factors, so none of them can push the estimate below the
    // prediction in these bins while no near talker is heard.
    if (state->erl.erlUpdateCount >= kErlKnownFrames && state->talk.echoScene == kAecNoNearTalk) {
        for (int k = kLastBin600Hz; k < kAecErlBins; ++k) {
            res_echo[k] = std::max(res_echo[k], predicted[k]);
        }
    }
    if (near_end_is_surely_present(*state) && state->stats.lowCohErr == 1) {
        weigh_by_coherence(*state, res_echo, state->binCount >> state->tuning.resMode);
    }
}
