// The first estimate of the residual echo, and the watch for a jump in it.
#include "algo/aec_fixed/state.h"

using namespace aec_fixed;

namespace {

// ---- Distortion ----
constexpr int kFirstDistortedBin = 14;        // 440 Hz
constexpr int kFirstBinInNearTalk = 80;       // 2.5 kHz
constexpr int16_t kNearTalkQ15 = 19660;       // 0.6, of error and microphone
constexpr int16_t kSurelyEchoQ15 = q15(0.8);  // of far end and microphone
constexpr int16_t kProbablyEchoQ15 = 11468;   // 0.35
constexpr int kPeakHalfWidth = 6;             // bins

// ---- Jumps ----
constexpr Keep kLevelKeep = {q31(0.9), q31(0.99)};
constexpr int32_t kRatioKeepQ31 = q31(0.98);
constexpr int32_t kFloorKeepQ31 = 2109902684;  // 0.9825
constexpr int32_t kFloorKeepPerDbQ31 = q31(0.0083);
constexpr int16_t kJumpDbQ8 = db_q8(10);
constexpr int16_t kFallBackDbQ8 = db_q8(5);
constexpr int16_t kLoudResidualDbQ8 = db_q8(60);

// A loudspeaker that distorts puts echo between and above the far end's harmonics.
// Rectifying the autocorrelation spreads the spectrum in the same way.
struct SpreadPower {
    // The work area takes a real and an imaginary part for each bin and must outlive this object,
    // which goes on reading from it.
    SpreadPower(const AudioAecState& state, const int64_t* power, int32_t* work) : spectrum(work)
    {
        const int bins = state.binCount;
        const int norm = headroom64(*std::max_element(power, power + bins));
        for (int k = 0; k < bins; ++k) {
            work[2 * k] = round_high32(power[k] << norm);
            work[2 * k + 1] = 0;
        }
        // Takes back the shift up by norm, the 32 low bits dropped above and the scaling that
        // rectify reports.
        shift = 32 - norm - rectify(work, state.fftLen, false);
    }
    // The spectrum of a rectified correlation can turn negative, which a power can't, hence the
    // magnitude.
    int64_t operator[](int bin) const { return shl64(abs32(spectrum[2 * bin]), shift); }

    const int32_t* spectrum;
    int shift;
};

void allow_for_distortion(int64_t* res_echo, const SpreadPower& spread, Band band, int32_t weight_q31)
{
    for (int k = band.first; k <= band.last; ++k) {
        res_echo[k] = std::max(res_echo[k], share_of(spread[k], weight_q31));
    }
}

void measure_peak(AudioAecState& state, const int64_t* res_echo)
{
    int peak = kPeakBand.first;
    for (int k = kPeakBand.first; k <= kPeakBand.last; ++k) {
        peak = res_echo[k] >= res_echo[peak] ? k : peak;
    }
    const Band around = {peak - kPeakHalfWidth, peak + kPeakHalfWidth};
    state.residual.resPeakBin = static_cast<int16_t>(peak);
    state.residual.resPeakDb = band_level(state, res_echo, around);
    state.residual.resPeakRatioDb =
        sub16(band_level(state, state.stats.micPowSmooth, around), band_level(state, state.stats.errPowSmooth, around));
}

void estimate_hands_free(AudioAecState& state, int64_t* res_echo, const SpreadPower& spread)
{
    // Where error and microphone are much alike, the near talker is probably in both, so the
    // spread power stays out of the bins below 2.5 kHz.
    const int first = state.stats.cohErrMicMean > kNearTalkQ15 ? kFirstBinInNearTalk : kFirstDistortedBin;
    allow_for_distortion(res_echo, spread, {first, kPeakBand.last}, state.tuning.resEstLevel * 65536);
    for (int k = kPeakBand.last + 1; k < state.binCount; ++k) {
        res_echo[k] = spread[k];
    }
    weigh_by_coherence(state, res_echo, state.binCount);
    // Judged after the weighting and before add_tail, so that the dying tail of earlier frames
    // doesn't count towards the level or the peak.
    AecErlChange(&state, res_echo, state.linear.farLag1Corr[state.linear.peakSlot]);
    measure_peak(state, res_echo);
}

// It rises at once and dies away as the room does.
void add_tail(AudioAecState& state, int64_t* res_echo)
{
    const int bins = state.binCount;
    int64_t* const tail = state.residual.resSmooth;
    if (state.frameCount == 1) {
        std::copy_n(res_echo, bins, tail);
    }
    // resLimitC is the share of the tail that stays from frame to frame. With 0.5, an echo of 1000
    // that stops leaves 500, then 250. When the echo rises, the maximum below passes the new value
    // at once.
    AecSmooth2(res_echo, tail, state.residual.resLimitC, bins);
    std::transform(res_echo, res_echo + bins, tail, res_echo, std::ranges::max);
}

// Falls faster than it rises.
void follow_floor(int16_t& floor_db, int16_t level_db)
{
    // A difference of 1 dB is 256, and 256 << 23 is full scale in Q31. So the floor keeps 0.9825 -
    // 0.0083 = 0.9742 of itself when it lies 1 dB or more above the level, and 0.9908 when it lies
    // that far below.
    const int32_t above_q31 = shl32(sub16(floor_db, level_db), 23);  // 1 dB at most
    const int32_t keep_q31 = sub32(kFloorKeepQ31, mul_round_q31(kFloorKeepPerDbQ31, above_q31));
    floor_db = smoothed(floor_db, level_db, keep_q31);
}

// A jump needs both the ratio and the level, as a louder far end alone raises only the level.
// Afterwards the raised state lasts until the ratio is 5 dB below that of the last jump: from -10
// dB, it is still raised at -14 dB and steady at -15 dB.
AecErlChangeState judge_change(const AecErlChangeTracker& t)
{
    if (t.lvlSmooth <= kLoudResidualDbQ8) {
        return kAecErlSteady;
    }
    if (t.erlSmooth - t.erlSlow > kJumpDbQ8 && t.lvlSmooth - t.lvlSlow > kJumpDbQ8) {
        return kAecErlJumps;
    }
    return t.erlChangeState != kAecErlSteady && t.erlAtJump - t.erlSmooth < kFallBackDbQ8 ? kAecErlRaised
                                                                                          : kAecErlSteady;
}

}  // namespace

void aec_fixed::weigh_by_coherence(const AudioAecState& state, int64_t* res_echo, int bins)
{
    for (int k = 0; k < bins; ++k) {
        res_echo[k] = share_of(res_echo[k], state.stats.residualCoherence[k] * 65536);
    }
}

void AecResData(const AudioAecState* state, int32_t* limit_a, int32_t* limit_b, int32_t* limit_c)
{
    const AecStatistics& s = state->stats;
    const AecTalk& t = state->talk;
    *limit_a = kMax32;
    *limit_b = q31(0.98);
    *limit_c = kAecDryRoomQ31;
    if (!hands_free(*state)) {
        // The weight is full above a coherence of 0.8, the coherence itself down to 0.35, and its
        // square below that: 0.5 stays 0.5, while 0.3 becomes 0.09.
        if (s.cohFarMicLow <= kSurelyEchoQ15) {
            *limit_a =
                s.cohFarMicLow > kProbablyEchoQ15 ? s.cohFarMicLow * 65536 : mul2_16(s.cohFarMicLow, s.cohFarMicLow);
        }
        return;
    }
    if (t.echoScene == kAecNoNearTalk && (s.farMuteHold > 1 || t.singleTalkTrend == 1)) {
        *limit_b = q31(0.8);
    } else if (t.echoScene == kAecNoNearTalk && t.singleTalk == 1) {
        *limit_b = q31(0.9);
    }
    if (s.lowCohErr != 1) {
        *limit_c = std::max(state->reverb.residualFactor, t.singleTalkHold == 1 ? kAecUsualRoomQ31 : 0);
    }
}

void AecResEstimate2(AudioAecState* state, void* work, const void*, int64_t* res_echo)
{
    const int bins = state->binCount;
    for (int k = 0; k < bins; ++k) {
        res_echo[k] = power_at(state->frame.echo, k);
    }
    // Copies the powers into the work area, so the spread still describes the untouched echo while
    // res_echo is being changed.
    const SpreadPower spread(*state, res_echo, static_cast<int32_t*>(work));
    if (hands_free(*state)) {
        estimate_hands_free(*state, res_echo, spread);
    } else {
        allow_for_distortion(res_echo, spread, {kFirstDistortedBin, bins - 1}, state->residual.resLimitA);
    }
    add_tail(*state, res_echo);
}

int16_t AecErlChange(AudioAecState* state, const int64_t* power, int32_t far_correlation_q31)
{
    const int16_t level_db = band_level(*state, power, kMidBand);
    // Without enough far end the ratio would mean nothing, so the trackers stand still and only
    // the level is returned.
    if (far_correlation_q31 <= 0 || state->stats.farMidDb < state->stats.farActiveDb) {
        return level_db;
    }
    AecErlChangeTracker& t = state->erlChange;
    const int16_t ratio_db = sub16(level_db, state->stats.farMidDb);
    count_up(t.erlTrackCount);
    t.erlFirst = t.erlFirst == 0 ? ratio_db : t.erlFirst;
    t.lvlSmooth = t.lvlSmooth == 0 ? level_db : t.lvlSmooth;
    follow(t.lvlSmooth, level_db, kLevelKeep);
    t.erlSmooth = smoothed(t.erlSmooth, ratio_db, kRatioKeepQ31);
    t.erlSmooth2 = smoothed(t.erlSmooth2, t.erlSmooth, kRatioKeepQ31);
    // The floors start at the smoothed values. Started from elsewhere, their distance to them
    // could pass for a jump.
    if (t.erlTrackCount == 1) {
        t.erlSlow = t.erlSmooth;
        t.lvlSlow = t.lvlSmooth;
    }
    follow_floor(t.erlSlow, t.erlSmooth);
    follow_floor(t.lvlSlow, t.lvlSmooth);

    // Judging needs the previous state and the ratio of an earlier jump, so both are written only
    // afterwards.
    t.erlChangeState = judge_change(t);
    if (t.erlChangeState == kAecErlJumps) {
        t.erlAtJump = t.erlSmooth;
    }
    return level_db;
}
