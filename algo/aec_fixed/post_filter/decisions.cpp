// What happens to the Wiener gains before they reach the spectrum. A few open bins among
// closed ones are heard as chirps, so most of these rules make bands and frames all of a piece.
#include <numeric>

#include "algo/aec_fixed/state.h"

using namespace aec_fixed;

namespace {

// ---- The nonlinear gain ----
constexpr int kHnlmFirstBins[] = {0, 19, 45, 128, 160, 184};  // of each hnlmUpExp
constexpr int kLastTunedBin = 128;                            // outside hands-free mode
constexpr int32_t kUpperMultiplierQ15 = qn(32, 15);
constexpr int16_t kHnlmRiseKeepQ15 = q15(0.001);
constexpr int16_t kHnlmRiseTakeQ15 = q15(0.999);

// ---- Settling, frames ----
constexpr int kSettlingFrames = 200;
constexpr int kClearEchoFrames = 10;
constexpr int16_t kClearEchoQ15 = q15(0.8);
constexpr int8_t kNewMicrophoneFrames = 30;
constexpr int16_t kBlockedMicrophoneFrames = 80;
constexpr int kTestToneFrames = 406;

// ---- Closing upwards ----
struct Scan {
    Band band;
    int16_t closedQ15;  // a gain up to this is closed
    int longRun;        // closed bins after which an open one doesn't end the run
    int leastClosed;    // so many closed bins, with a run longer than that, close all above
};
constexpr Scan kVoiceScan = {{10, 38}, 1637, 7, 20};     // 300 ... 1200 Hz; 0.05
constexpr Scan kHighScan = {{128, 179}, 22936, 13, 23};  // 4 ... 5.6 kHz; 0.7
// While the filters settle, less than that closes the whole frame.
constexpr int kUnsettledClosed = 10;
constexpr int kUnsettledRun = 4;

// ---- Whole frames ----
constexpr int16_t kNoEchoQ15 = 1637;  // 0.05
constexpr int16_t kNoNearTalkQ15 = q15(0.5);
constexpr int16_t kRemovingMuchDbQ8 = db_q8(15);
constexpr int16_t kRemovingSomeDbQ8 = db_q8(6);
constexpr int16_t kSparedInNearTalk = 20;  // groups of four bins: 2.5 kHz
constexpr int32_t kLowBandKeepQ31 = q31(0.9);
constexpr int16_t kMostlyClosedQ15 = q15(0.5);
constexpr int kBinsPerKhz = 32;

// Hands-free the loudspeaker is tuned band by band; so is a handset whose main microphone is blocked.
bool tuned_by_band(const AudioAecState& state)
{
    return hands_free(state) || (state.devMode == kVoiceHandset && state.nrNoiseFlag == 1);
}

// A band's multiplier is 4 << hnlmUpExp in Q15, so an exponent of 13 gives 32768, which is 1. The
// bands below bin 184 are written in full even for fewer bins, so the buffer needs at least 184
// places.
void fill_multipliers(const AudioAecState& state, int32_t* multipliers_q15)
{
    constexpr int kBands = std::ssize(kHnlmFirstBins);
    for (int band = 0; band < kBands; ++band) {
        const int first = kHnlmFirstBins[band];
        const int end = band + 1 < kBands ? kHnlmFirstBins[band + 1] : std::max<int>(state.binCount, first);
        std::fill(multipliers_q15 + first, multipliers_q15 + end, shl32(4, state.tuning.hnlmUpExp[band]));
    }
}

// 1 - echo / error, not below 0. Most bins are at one end or the other, and need no division.
int16_t share_without_echo_q15(int64_t echo_power, int64_t error_power)
{
    if (echo_power <= 0) {
        return kMax16;
    }
    // An echo of more than twice the error gives 0 without a division. Between one and two times,
    // sat16 holds the ratio at 32767, which leaves 0 too. An echo of 600000 against an error of
    // 1200000 is 16384, and leaves 16383.
    return echo_power / 2 > error_power ? int16_t{0} : sub16(kMax16, sat16(ratio32(echo_power, error_power, 15)));
}

struct Closed {
    int count = 0;
    int run = 0;
};

// Counts the closed bins of the scan's band and, if there are enough, clears the gains from the
// cut to the top. The cut is the last open bin met after a long enough run, or else the band's
// last bin. With bins 10 to 20 and 22 to 38 closed under kVoiceScan, bin 21 follows a run of 11
// and becomes the cut; the run goes on to 28, and everything from 21 up is closed.
Closed close_above(int16_t* gain_q15, int bins, const Scan& scan)
{
    Closed closed;
    int cut = scan.band.last;
    for (int k = scan.band.first; k <= scan.band.last; ++k) {
        if (gain_q15[k] <= scan.closedQ15) {
            ++closed.count;
            ++closed.run;
        } else if (closed.run >= scan.longRun) {
            cut = k;
        } else {
            closed.run = 0;
        }
    }
    if (closed.count >= scan.leastClosed && closed.run > scan.longRun) {
        std::fill(gain_q15 + cut, gain_q15 + bins, 0);
    }
    return closed;
}

void combine_with_nonlinear_gain(const AudioAecState& state, int16_t* gain_q15)
{
    if (state.tuning.hnlmFlagA != 1 || !near_end_is_surely_present(state)) {
        return;
    }
    const int16_t* const nonlinear_q15 = state.post.hnlmGain;
    if (state.tuning.postFlagF == 0) {
        std::transform(gain_q15, gain_q15 + state.binCount, nonlinear_q15, gain_q15, std::ranges::max);
    } else {
        std::transform(gain_q15, gain_q15 + state.binCount, nonlinear_q15, gain_q15, std::ranges::min);
    }
}

bool low_band_is_quiet(AudioAecState& state, const int32_t* spectrum)
{
    constexpr int kSumShift = 5;
    const int64_t sum = band_sum(kLowBand, kSumShift, [spectrum](int k) { return power_at(spectrum, k); });
    // The shift gives back the 5 bits taken from the sum and drops the 2 * specExp fraction bits
    // of a power, as the average has none.
    const int64_t power = ratio64(sum, kLowBand.count(), kSumShift - 2 * state.specExp);
    int64_t& smooth = state.post.lowBandPowSmooth;
    smooth = blended(smooth, power, kLowBandKeepQ31);
    const int16_t now_db = AecPow2DbScalar(&power, 0, state.winLen);
    const int16_t smooth_db = AecPow2DbScalar(&smooth, 0, state.winLen);
    // A smoothed level below 0 dB is quiet whatever this frame holds. Otherwise this frame must be
    // low as well, so a sudden sound ends the quiet although the average lags behind.
    return smooth_db < 0 ||
           (smooth_db < state.thresholds.quietSmoothedDbQ8 && now_db < state.thresholds.quietFrameDbQ8);
}

// postGainA holds one flag per kHz, the lowest bit for bins 0 to 31: 0x82 picks bins 32 to 63 and
// 224 to 255. A shift count of 0 stands for silence, not for an unchanged band. The gains follow
// the spectrum, so that the means taken later include this step.
void turn_down_chosen_bands(const AudioAecState& state, int16_t* gain_q15, int32_t* spectrum)
{
    const int bits = state.tuning.postByteE;
    for (int k = 0; k < state.binCount; ++k) {
        if (((state.tuning.postGainA >> (k / kBinsPerKhz)) & 1) != 0) {
            gain_q15[k] = bits == 0 ? int16_t{0} : shr16(gain_q15[k], bits);
            spectrum[2 * k] = bits == 0 ? 0 : spectrum[2 * k] >> bits;
            spectrum[2 * k + 1] = bits == 0 ? 0 : spectrum[2 * k + 1] >> bits;
        }
    }
}

int16_t mean_gain(const int16_t* gain_q15, int count)
{
    return rounded_mean(std::accumulate(gain_q15, gain_q15 + count, 0), count);
}

}  // namespace

void AecHnlmGain(AudioAecState* state)
{
    const int bins = state->binCount;
    int32_t multipliers_q15[kMaxBins];
    fill_multipliers(*state, multipliers_q15);
    // Without tuning by band, the first band's multiplier serves all bins. The next step must come
    // after this one, or its value above bin 128 would be overwritten.
    if (state->tuning.hnlmFlagA != 1 || !tuned_by_band(*state)) {
        std::ranges::fill(multipliers_q15, int32_t{multipliers_q15[0]});
    }
    if (!hands_free(*state)) {
        std::fill(multipliers_q15 + kLastTunedBin + 1, std::end(multipliers_q15), kUpperMultiplierQ15);
    }

    const AecStatistics& s = state->stats;
    for (int k = 0; k < bins; ++k) {
        // An echo estimate above the microphone's own power can't be right, so it is dropped and
        // explains nothing.
        const int64_t found = s.echoPowAdapt[k] <= s.micPowAdapt[k] ? s.echoPowAdapt[k] : 0;
        const int64_t left = scaled(s.farPowAdapt[k], multipliers_q15[k], 15) - found;
        const int16_t now_q15 = share_without_echo_q15(left, s.errPowAdapt[k]);
        int16_t& gain_q15 = state->post.hnlmGain[k];
        // The gain falls at once but rises by 0.999 of the way: from 0 towards 16383 it reaches
        // 16366, then 16382.
        gain_q15 = now_q15 > gain_q15 ? add16(mul_q15(gain_q15, kHnlmRiseKeepQ15), mul_q15(now_q15, kHnlmRiseTakeQ15))
                                      : now_q15;
    }
}

// Each call moves the counters, so it must run once per frame. The filters are settling during the
// first 199 frames, and later in frames with an active far end until 200 of those have been
// counted. Ten clear echoes in a row set the latch that ends both waits, but not the holds after
// trouble with a microphone.
int16_t AecPostGetEcho(AudioAecState* state)
{
    AecPostFilterState& p = state->post;
    const bool learning = state->stats.farActive == 1 && p.farActiveCount < kSettlingFrames;
    if (learning) {
        count_up(p.farActiveCount);
    }
    p.cohHighCount = state->stats.cohFarMicMax > kClearEchoQ15 ? add16(p.cohHighCount, 1) : int16_t{0};
    if (p.cohHighCount == kClearEchoFrames) {
        p.cohHighLatch = 1;
    }
    p.postHoldCount =
        state->commonPostFlag == 1 ? kNewMicrophoneFrames : static_cast<int8_t>(std::max(p.postHoldCount - 1, 0));
    // Counting down comes before the hold is set, so the frame that starts it is the first of a
    // full 80. noiseHoldOn keeps a flag that stays up from starting it again.
    count_down(p.noiseHoldCount);
    if (state->nrNoiseFlag == 1 && p.noiseHoldOn == 0) {
        p.noiseHoldCount = kBlockedMicrophoneFrames;
        p.noiseHoldOn = 1;
    }
    const bool settled = p.cohHighLatch == 1 || (!learning && state->frameCount >= kSettlingFrames);
    return !settled || p.postHoldCount != 0 || p.noiseHoldCount > 0;
}

// The voice scan's counts serve twice: 20 closed bins close what lies above the cut, while an
// unsettled frame closes entirely from 10 with a run of 4. The high scan needs all 256 bins, as it
// reads up to bin 179.
void AecHighFreqProc2(int16_t* gain_q15, int16_t echo_flag, int32_t bins)
{
    const Closed voice = close_above(gain_q15, bins, kVoiceScan);
    if (echo_flag == 1 && voice.count >= kUnsettledClosed && voice.run >= kUnsettledRun) {
        std::fill_n(gain_q15, bins, 0);
    }
    if (bins == kMaxBins) {
        close_above(gain_q15, bins, kHighScan);
    }
}

// While the window is on, each call counts one frame. Quiet frames before the far end's first
// sound are counted too, but that sound clears them, so the length starts there at 1. Results run
// from 1 to 405; the 406th frame closes the window and gives 0.
int16_t AecDtRealPro(AudioAecState* state)
{
    AecPostFilterState& p = state->post;
    if (p.dtWindowOn != 1) {
        return 0;
    }
    const bool far_end_sounds = state->refFrameDb > state->thresholds.toneFarEndDbQ8;
    count_up(far_end_sounds ? p.dtFarCount : p.dtQuietCount);
    if (p.dtFarCount == 0) {
        return 0;
    }
    if (far_end_sounds && p.dtFarCount == 1) {
        p.dtQuietCount = 0;
    }
    const int16_t frames = add16(p.dtFarCount, p.dtQuietCount);
    if (frames >= kTestToneFrames) {
        p.dtWindowOn = p.dtFarCount = p.dtQuietCount = 0;
        return 0;
    }
    return frames;
}

void AecDtdtcPro(AudioAecState* state, int16_t* gain_q15)
{
    state->post.dtFlag = AecDtRealPro(state) > 0;
    if (state->post.dtFlag == 1 && state->devMode == kVoiceHandset) {
        std::fill_n(gain_q15, state->binCount, kMax16);
    }
}

// A later rule overwrites the gains of an earlier one, so a frame that meets the last condition is
// closed even within the test tone's window.
void AecPostCalcGain(AudioAecState* state, int16_t* gain_q15)
{
    const AecStatistics& s = state->stats;
    AecDtdtcPro(state, gain_q15);
    if (s.cohFarMicMean <= kNoEchoQ15) {
        std::fill_n(gain_q15, state->binCount, kMax16);
    }
    if (s.cohFarMicMean > state->talk.cohFarMicEnv / 2 && s.cohErrMicMean < kNoNearTalkQ15 &&
        s.micErrDiffDb > kRemovingMuchDbQ8) {
        std::fill_n(gain_q15, state->binCount, 0);
    }
}

int16_t AecPostGetTest(const AudioAecState* state)
{
    return state->stats.cohFarMicMin < state->thresholds.nearTalkFarMicQ15 &&
           state->stats.cohErrMicMax > state->thresholds.nearTalkErrMicQ15;
}

int16_t AecPostGetFrq(const AudioAecState* state, int16_t near_talk, int16_t* gain_q15)
{
    const int bins = state->binCount;
    // Squaring pushes half-open gains down, 0.5 to 0.25, and hardly touches open ones. With a near
    // talker, the bins below postByteC keep their gain.
    for (int k = near_end_is_present(*state) ? state->tuning.postByteC : 0; k < bins; ++k) {
        gain_q15[k] = mul_round_q15(gain_q15[k], gain_q15[k]);
    }
    const AecStatistics& s = state->stats;
    const bool talker_under_echo = s.cohErrMicMax - s.cohErrMicMean > state->thresholds.spareErrMicPeakQ15 &&
                                   s.micErrDiffDb > kRemovingSomeDbQ8 &&
                                   s.cohFarMicMin < state->thresholds.spareFarMicQ15;
    if (!talker_under_echo) {
        return 0;
    }
    return near_talk != 0 ? kSparedInNearTalk : state->tuning.postByteD;
}

void AecPostMultGain(AudioAecState* state, int16_t* gain_q15, int32_t* spectrum)
{
    const int bins = state->binCount;
    AecPostFilterState& post = state->post;
    const int16_t near_talk = AecPostGetTest(state);
    // This squares the gains in place, so it must run before the nonlinear gain, which isn't
    // squared, is combined with them. The spared bins are the lowest and skip the multiplication:
    // 2 groups leave bins 0 to 7 as they were.
    const int spared_bins = 4 * AecPostGetFrq(state, near_talk, gain_q15);
    combine_with_nonlinear_gain(*state, gain_q15);
    apply_gains(gain_q15, spectrum, spectrum, spared_bins, bins);

    // Called in each frame because it also moves the running average, and before the chosen bands
    // are turned down, so that their reduction doesn't pass for quiet.
    const bool quiet = low_band_is_quiet(*state, spectrum);
    if (near_talk == 0 && tuned_by_band(*state) && state->stats.farVad == 1) {
        turn_down_chosen_bands(*state, gain_q15, spectrum);
    }
    // Both means are taken before the muting below, so a muted frame still reports the gains it
    // had.
    post.postGainAvg = mean_gain(gain_q15, bins);
    post.meanPostGain = mean_gain(gain_q15 + bins - kBinsPerKhz, kBinsPerKhz);

    const bool only_echo = hands_free(*state)
                               ? near_talk == 0 && state->stats.micErrDiffDb > state->thresholds.muteRemovedDbQ8
                               : post.postGainAvg < kMostlyClosedQ15;
    if (quiet && only_echo) {
        std::fill_n(spectrum, 2 * bins, 0);
    }
}

// ---- For hosts: nothing in the library calls these ----

void AecHnlmGainUpValue(const AudioAecState* state)
{
    // These are the bands' own multipliers; AecHnlmGain may still spread the first over all bins
    // or put 32 above bin 128.
    fill_multipliers(*state, state->frame.input);
}
