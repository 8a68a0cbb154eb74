// The steady noise of the main microphone. Each bin follows its power as far as speech is
// unlikely in it, which is judged by the SNR of its close and of its wide neighbourhood, and
// by how diffuse it was. Frames with a pitch hardly count.
#include "algo/common/rules.h"
#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

constexpr int kStartUpFrames = 10;  // taken for noise
constexpr int32_t kStartUpKeepQ31 = q31(0.9);
constexpr int32_t kKeepNoiseQ31 = 0x70f5a893;  // 0.8825
constexpr int32_t kSurePresenceQ31 = q31(0.999);

// Periods in samples: 516 to 70 Hz.
constexpr int kShortestWidePeriod = 31;
constexpr int kLongestWidePeriod = 227;
constexpr int32_t kClearPitchPeakQ31 = 773094114;  // 0.36

constexpr int32_t kKeepSnrQ31 = q31(2.0 / 3);
constexpr int32_t kKeepPresenceQ31 = q31(0.93943);
constexpr int32_t kTakePresenceQ31 = q31(0.06059);
constexpr int32_t kUsualPresenceCapQ31 = q31(0.95);

// The log-likelihood ratio of speech is a line over the SNR.
struct Likelihood {
    int32_t slope, offset;
    int fractionBits;
};
constexpr int kFirstTabledBin = 14;
constexpr Likelihood kGlobalBelow500Hz = {qn(19.5255, 25), qn(-36.6498, 25), 25};
constexpr Likelihood kGlobalAbove500Hz = {qn(1.0029, 28), qn(-1.8824, 28), 28};
constexpr int32_t kLargestLogRatioQ16 = qn(10, 16);
constexpr int32_t kLogOfSpeechOddsQ16 = qn(1.0986123, 16);  // 3 to 1 before anything is heard

// Rumble: little speech above it, far louder than the rest, diffuse.
constexpr int32_t kRumblePresenceQ31 = q31(0.3);
constexpr int16_t kRumbleExcessDbQ8 = db_q8(10);
constexpr int32_t kRumbleDiffuseShareQ31 = q31(0.8);
constexpr int kDoubtRampBins = 32;            // from 2 kHz on
constexpr int32_t kMostDoubtQ31 = q31(0.01);  // as a factor of the presence

// A vowel's onset: a bin that has lately been suppressed in voiced frames, but not for long.
constexpr int32_t kSuppressedWeightQ31 = q31(0.1);
constexpr int kClearlyVoicedBins = 5;
constexpr int kSuppressedFall = -2;  // frames, for each other frame; also the count's lower end
constexpr int kMostSuppressedFrames = 12;
constexpr int kLastingSuppressedFrames = 9;
constexpr int kFirstOnsetFrame = 3;
constexpr int kLastOnsetFrame = 14;
constexpr int kMostOnsetFrames = 30;
constexpr int16_t kKeepAtOnsetQ15 = q15(0.99);  // of the noise at 0 Hz,
constexpr int kKeepAtOnsetPerKhzQ15 = 149;      // and up to 0.999 at 2 kHz

// The sigmoid's argument for the probability of speech.
int32_t absence_exponent_q16(int32_t snr_q15, const Likelihood& line)
{
    const int64_t log_ratio_q16 = (((int64_t{line.slope} * snr_q15) >> 15) + line.offset) >> (line.fractionBits - 16);
    return -static_cast<int32_t>(std::min<int64_t>(log_ratio_q16, kLargestLogRatioQ16)) - kLogOfSpeechOddsQ16;
}

// `snr_q15` reaches kReach bins beyond both ends.
template <int kReach>
void smooth_snr(int32_t* smoothed_q15, const int32_t* snr_q15, int bins)
{
    constexpr int kWidth = 2 * kReach + 1;
    int64_t sum = 0;
    for (int k = -kReach; k < kReach; ++k) {
        sum += snr_q15[k];
    }
    for (int k = 0; k < bins; ++k) {
        sum += snr_q15[k + kReach];
        smoothed_q15[k] = blend_q31(smoothed_q15[k], static_cast<int32_t>(sum / kWidth), kKeepSnrQ31);
        sum -= snr_q15[k - kReach];
    }
}

void measure_snr(AudioMmhfState& state, const int64_t* power, EstimatorWork& work)
{
    NoiseTracker& noise = state.noise;
    int32_t* const snr_q15 = work.snrQ15 + kSnrReach;
    Zelvo_MMHF_L64_divide_vec(power, noise.power, snr_q15, 15, state.paired_bins());
    std::fill_n(work.snrQ15, kSnrReach, snr_q15[0]);
    std::fill_n(snr_q15 + state.bins(), kSnrReach, snr_q15[state.lastBin]);
    smooth_snr<1>(noise.localSnrQ15, snr_q15, state.bins());
    smooth_snr<kSnrReach>(noise.globalSnrQ15, snr_q15, state.bins());
}

void judge_local_presence(const AudioMmhfState& state, int32_t* presence_q31, EstimatorWork& work)
{
    const bool wide = is_wide(state);
    const int32_t* const slope =
        wide ? Zelvo_MMHF_afGLRexpLocal_16k_fix.data() : Zelvo_MMHF_afGLRexpLocal_8k_fix.data();
    const int32_t* const offset =
        wide ? Zelvo_MMHF_afLogGLRFactLocal_16k_fix.data() : Zelvo_MMHF_afLogGLRFactLocal_8k_fix.data();
    for (int k = 0; k < state.bins(); ++k) {
        const int entry = std::max(k - kFirstTabledBin, 0);
        work.exponentQ16[k] = absence_exponent_q16(state.noise.localSnrQ15[k], {slope[entry], offset[entry], 28});
    }
    work.exponentQ16[state.bins()] = 0;
    Zelvo_MMHF_Sigmoid_HIFI(presence_q31, work.exponentQ16, state.paired_bins());
}

void weigh_by_global_presence(const AudioMmhfState& state, int32_t* presence_q31, EstimatorWork& work)
{
    for (int k = 0; k < state.paired_bins(); ++k) {
        work.exponentQ16[k] =
            absence_exponent_q16(state.noise.globalSnrQ15[k], k < kBinAt500Hz ? kGlobalBelow500Hz : kGlobalAbove500Hz);
    }
    Zelvo_MMHF_Sigmoid_HIFI(work.globalPresenceQ31, work.exponentQ16, state.paired_bins());
    for (int k = 0; k < state.bins(); ++k) {
        presence_q31[k] = mul_round_q31(presence_q31[k], work.globalPresenceQ31[k]);
    }
}

// Speech that never ends is noise that has risen, and must get into the estimate.
void cap_lasting_presence(AudioMmhfState& state, int32_t* presence_q31)
{
    const int32_t cap_q31 = state.limits.holdFrames > 0 ? state.tuning.presenceCapQ31 : kUsualPresenceCapQ31;
    for (int k = 0; k < state.bins(); ++k) {
        int32_t& lasting_q31 = state.noise.presenceQ31[k];
        lasting_q31 =
            add32(mul_round_q31(lasting_q31, kKeepPresenceQ31), mul_round_q31(presence_q31[k], kTakePresenceQ31));
        presence_q31[k] = lasting_q31 > cap_q31 ? std::min(presence_q31[k], cap_q31) : presence_q31[k];
    }
}

void judge_presence(AudioMmhfState& state, const int64_t* power, int32_t* presence_q31, EstimatorWork& work)
{
    measure_snr(state, power, work);
    judge_local_presence(state, presence_q31, work);
    // In little noise a single harmonic is believed without its neighbourhood.
    if (state.scene.lowNoise != 1 || state.speech.harmonicsBelow2kHz <= 1) {
        weigh_by_global_presence(state, presence_q31, work);
    }
    cap_lasting_presence(state, presence_q31);
}

bool low_bins_are_rumble(const AudioMmhfState& state, const int64_t* power, const int32_t* presence_q31)
{
    if (state.coherence.lowDiffuseShareQ31 < kRumbleDiffuseShareQ31 || std::ranges::count(state.noise.voiced, 1) > 0) {
        return false;
    }
    const int upper_bins = state.bins() - kBinAt500Hz;
    int64_t presence_sum_q31 = 0;
    for (int k = kBinAt500Hz; k < state.bins(); ++k) {
        presence_sum_q31 += presence_q31[k];
    }
    const int excess_db_q8 = Zelvo_MMHF_Power_opt(power, kBinAt500Hz) -
                             Zelvo_MMHF_Power_opt(power + kBinAt500Hz, static_cast<uint32_t>(upper_bins));
    return presence_sum_q31 < int64_t{kRumblePresenceQ31} * upper_bins && excess_db_q8 > kRumbleExcessDbQ8;
}

// What was more than two thirds diffuse in the last frame is hardly speech.
void doubt_diffuse_bins(const AudioMmhfState& state, const int64_t* power, int32_t* presence_q31)
{
    const auto doubted_q31 = [&](int k) {
        const int64_t factor_q31 = 6 * int64_t{q31(0.5) - state.coherence.halfDiffuseShareQ31[k]};
        return mul_round_q31(presence_q31[k], std::max(sat32(factor_q31), kMostDoubtQ31));
    };
    if (low_bins_are_rumble(state, power, presence_q31)) {
        for (int k = 0; k < kBinAt500Hz; ++k) {
            presence_q31[k] = doubted_q31(k);
        }
    }
    for (int step = 1; step <= kDoubtRampBins; ++step) {
        const int k = kBinAt2kHz + step - 1;
        presence_q31[k] = blend_q31(doubted_q31(k), presence_q31[k], shl32(step * step, 31 - 10));
    }
    for (int k = kBinAt2kHz + kDoubtRampBins; k < state.bins(); ++k) {
        presence_q31[k] = doubted_q31(k);
    }
}

void follow_noise(AudioMmhfState& state, const int64_t* power, const int32_t* presence_q31, bool pitched)
{
    for (int k = 0; k < state.bins(); ++k) {
        int64_t& noise = state.noise.power[k];
        const int64_t expected = smooth64(noise, power[k], pitched ? kSurePresenceQ31 : presence_q31[k]);
        noise = std::max<int64_t>(smooth64(noise, expected, kKeepNoiseQ31), 1);
    }
}

}  // namespace

extern "C" {

int16_t Zelvo_MMHF_SearchPicth_HIFI(const AudioMmhfState* state, const int32_t* spectrum, int32_t first, int32_t last)
{
    int32_t cepstrum[kWideCepstrumWords];
    const int fraction_bits = Zelvo_MMHF_GetCepstrum_HIFI(spectrum, cepstrum, state->lastBin, nullptr);
    for (int32_t period = first; period <= last; ++period) {
        if (shl32(cepstrum[period], 31 - fraction_bits) >= kClearPitchPeakQ31) {
            return static_cast<int16_t>(period);
        }
    }
    return kNoPitch;
}

// Keeps the onset of a vowel out of the noise in the low bins, and lets that sink a little. A
// bin that stays in this state for long is noise after all.
void Zelvo_MMHF_NoiseRecede_HIFI(AudioMmhfState* state, int64_t* noise, int32_t* presence_q31)
{
    const bool voiced = state->speech.harmonicsBelow2kHz >= kClearlyVoicedBins;
    for (int k = 0; k < kBinAt2kHz; ++k) {
        int16_t& suppressed = state->noise.suppressedFrames[k];
        int16_t& onset = state->noise.onsetFrames[k];
        const bool marked = voiced && state->diffuseWeightQ31[k] < kSuppressedWeightQ31;
        suppressed = static_cast<int16_t>(
            std::clamp(suppressed + (marked ? 1 : kSuppressedFall), kSuppressedFall, kMostSuppressedFrames));
        if (outside(suppressed, 1, kLastingSuppressedFrames)) {
            onset = 0;
            continue;
        }
        count_up(onset, kMostOnsetFrames);
        if (marked && onset >= kFirstOnsetFrame && onset <= kLastOnsetFrame) {
            const auto keep_q15 = static_cast<int16_t>(kKeepAtOnsetQ15 + kKeepAtOnsetPerKhzQ15 * k / kBinAt1kHz);
            noise[k] = scale64(noise[k], q31_from_q15(keep_q15));
            presence_q31[k] = kSurePresenceQ31;
        }
    }
}

int16_t Zelvo_MMHF_GetNoiseEstimate_HIFI(AudioMmhfState* state, const int32_t* spectrum, const int64_t* power,
                                         int64_t* noise, EstimatorWork* work, int32_t* presence_q31)
{
    NoiseTracker& tracker = state->noise;
    const int halving = is_wide(*state) ? 0 : 1;
    const int16_t pitch =
        Zelvo_MMHF_SearchPicth_HIFI(state, spectrum, kShortestWidePeriod >> halving, kLongestWidePeriod >> halving);
    const bool pitched = pitch != kNoPitch;
    std::shift_right(std::begin(tracker.voiced), std::end(tracker.voiced), 1);
    tracker.voiced[0] = pitched;

    if (state->frames <= kStartUpFrames) {
        for (int k = 0; k < state->bins(); ++k) {
            tracker.power[k] = std::max<int64_t>(smooth64(tracker.power[k], power[k], kStartUpKeepQ31), 1);
        }
    } else {
        judge_presence(*state, power, presence_q31, *work);
        if (!pitched) {
            doubt_diffuse_bins(*state, power, presence_q31);
        }
        if (state->scene.lowNoise == 1) {
            Zelvo_MMHF_NoiseRecede_HIFI(state, tracker.power, presence_q31);
        }
        follow_noise(*state, power, presence_q31, pitched);
    }
    std::copy_n(tracker.power, state->bins(), noise);
    return pitch;
}

// ---- For hosts: nothing in the library calls these ----

void Zelvo_MMHF_SNRPost_Index(const int32_t* snr_q15, int32_t* log_ratio_q16, int16_t q, int32_t count,
                              const int32_t* slope_pair, int32_t offset)
{
    for (int32_t k = 0; k < count; ++k) {
        const int64_t log_ratio = ((int64_t{slope_pair[k % 2]} * snr_q15[k]) >> 15) + offset;
        log_ratio_q16[k] = sat32(shr_round64(std::min(log_ratio, shl64(20, q)), q - 16));
    }
}

}  // extern "C"
