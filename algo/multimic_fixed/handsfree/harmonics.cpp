// Finds the bins below 4 kHz that lie on harmonics of a voice. The cepstrum gives each of 101
// pitch periods a likelihood; the best path through them and one unvoiced state is followed
// from frame to frame; the likely periods, transformed back, are a comb.
//
//   power   . /\ . /\ . .. . /\ .      A bin is flagged when it lies on a tooth and
//   comb    _|  |_|  |_|  |_|  |_      above the background, and a neighbouring
//   flags     11   11                  tooth has such a bin too.
#include "algo/common/mmhf/comb.h"
#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;
using mmhf_tables::kShortestPeriod;

namespace {

constexpr int kLongestTrackedPeriod = 109;  // samples at 8 kHz: 73 Hz
constexpr int32_t kSwitchWeightAfterVoiceQ31 = q31(1.0e-5);
constexpr int32_t kCombLikelihoodQ31 = q31(0.95);
constexpr int32_t kKeepBackgroundQ31 = q31(0.9);
constexpr int kCombNoiseRatio = 10;  // a known pitch's harmonics may lie so far below the noise

// A voice has a harmonic between 150 and 570 Hz.
constexpr int kFirstVoiceBin = 5;
constexpr int kVoiceBinsEnd = 19;

struct Path {
    int bestState;
    bool unvoiced;
};

// Returns the likeliest period.
int16_t rate_periods(const int32_t* cepstrum_q24, TrackerWork& work)
{
    int32_t* const shortfall_q16 = work.shortfallQ16;
    for (size_t i = 0; i < kPitchCandidates; ++i) {
        const int32_t centre_q24 = Zelvo_MMHF_HARM_CENTER_fix[i] << (kCepstrumBits - 15);
        const int64_t below_q24 = sub32(centre_q24, cepstrum_q24[kShortestPeriod + i]);
        shortfall_q16[i] =
            static_cast<int32_t>((below_q24 * Zelvo_MMHF_HARM_CEP_VAR_SQRT_DIS_fix[i]) >> (24 + 25 - 16));
    }
    const auto likeliest = std::min_element(shortfall_q16, shortfall_q16 + kPitchCandidates) - shortfall_q16;
    for (int32_t& shortfall : work.shortfallQ16) {
        shortfall = std::clamp(shortfall, -kLargestExponentQ16, kLargestExponentQ16);
    }
    Zelvo_MMHF_Sigmoid_HIFI(work.likelihoodQ31, shortfall_q16, kPitchCandidates);
    return static_cast<int16_t>(kShortestPeriod + likeliest);
}

// No likelihood counts as 0: once all scores were, no path could ever begin again.
Path follow_paths(HarmonicTracker& tracker, const int32_t* likelihood_q31)
{
    const int32_t from_unvoiced_q31 = mul_round_q31(tracker.switchWeightQ31, tracker.unvoicedScoreQ31);
    int64_t score_q62[kPitchStates];
    int32_t no_pitch_q31 = kMax32;
    for (size_t state = 0; state < kPitchStates; ++state) {
        int32_t path_q31 = from_unvoiced_q31;
        for (int before = ZELVO_MMHF_gPitchIdexStart[state]; before <= ZELVO_MMHF_gPitchIdexEnd[state]; ++before) {
            path_q31 = std::max(path_q31, tracker.scoreQ31[before]);
        }
        score_q62[state] = int64_t{path_q31} * std::max(likelihood_q31[state], 1);
        no_pitch_q31 = mul_round_q31(no_pitch_q31, kMax32 - likelihood_q31[state]);
    }
    const int32_t from_voiced_q31 = mul_round_q31(tracker.switchWeightQ31, std::ranges::max(tracker.scoreQ31));
    const int64_t unvoiced_q62 =
        int64_t{std::max(tracker.unvoicedScoreQ31, from_voiced_q31)} * std::max(no_pitch_q31, 1);

    const int64_t* const best_voiced = std::ranges::max_element(score_q62);
    const Reciprocal best(kMax32, std::max(*best_voiced, unvoiced_q62));
    for (int state = 0; state < kPitchStates; ++state) {
        tracker.scoreQ31[state] = best.times(score_q62[state], 31);
    }
    tracker.unvoicedScoreQ31 = best.times(unvoiced_q62, 31);
    return {static_cast<int>(best_voiced - score_q62), unvoiced_q62 > *best_voiced};
}

void learn_background(HarmonicTracker& tracker, const int64_t* power, int best_state)
{
    const mmhf_tables::HarmonicRow& row = Zelvo_MMHF_HARM_HarmonicsTracking_Mask_K128[static_cast<size_t>(best_state)];
    for (int k = 0; k < kLowBins; ++k) {
        if (!mmhf_tables::on_harmonic(row, k)) {
            tracker.background[k] = smooth64(tracker.background[k], power[k], kKeepBackgroundQ31);
        }
    }
}

void make_comb(int32_t* cepstrum_q24, const int32_t* likelihood_q31, int best_state)
{
    int32_t* const periods = cepstrum_q24 + kShortestPeriod;
    std::fill(cepstrum_q24, periods, 0);
    std::fill(periods + kPitchStates, cepstrum_q24 + kLowBins, 0);
    for (int state = 0; state < kPitchStates; ++state) {
        periods[state] = state == best_state || likelihood_q31[state] >= kCombLikelihoodQ31 ? periods[state] : 0;
    }
    logs_of_cepstrum(cepstrum_q24, kLowBins);
}

// The tooth around 0 Hz is no harmonic, here and in the next.
void teeth_of_comb(const int32_t* comb, uint8_t* teeth)
{
    bool past_first_tooth = false;
    for (int k = 0; k < kLowBins; ++k) {
        past_first_tooth = past_first_tooth || comb[2 * k] < 0;
        teeth[k] = past_first_tooth && comb[2 * k] > 0;
    }
}

void teeth_of_lag(int lag, uint8_t* teeth)
{
    const int first_bin = (2 * kLowBins / std::max(lag, 1) + 1) / 2;
    for (int k = 0; k < kLowBins; ++k) {
        teeth[k] = k >= first_bin && mmhf_tables::near_multiple_of_pitch(k, lag + 1);
    }
}

// A voice is believed from its second frame on.
void confirm_voice(HarmonicTracker& tracker, uint8_t* flags, bool unvoiced)
{
    if (unvoiced || count_flags(flags, kFirstVoiceBin, kVoiceBinsEnd) == 0) {
        tracker.flaggedFrames = 0;
    } else {
        count_up(tracker.flaggedFrames);
    }
    if (tracker.flaggedFrames < 2) {
        std::fill_n(flags, kLowBins, uint8_t{0});
    } else {
        tracker.switchWeightQ31 = kSwitchWeightAfterVoiceQ31;
    }
}

}  // namespace

int mmhf_fixed::cepstrum_of_logs(int32_t* values, int bins, int fraction_bits)
{
    values[2 * bins] = values[2 * bins - 2];  // half the rate is taken for the bin below it
    values[2 * bins + 1] = 0;
    return fraction_bits + MMHF_Realifft_opt(values, 2 * bins);
}

void mmhf_fixed::logs_of_cepstrum(int32_t* cepstrum, int bins)
{
    cepstrum[bins] = cepstrum[2 * bins] = cepstrum[2 * bins + 1] = 0;
    std::reverse_copy(cepstrum + 1, cepstrum + bins, cepstrum + bins + 1);
    MMHF_Realfft(cepstrum, 2 * bins, 16 - kCepstrumBits);
}

extern "C" {

int16_t Zelvo_MMHF_GetCepstrum_HIFI(const int32_t* spectrum, int32_t* cepstrum, int32_t bins, void* /*work*/)
{
    const int fraction_bits = Zelvo_MMHF_VecPowLn_Q_HIFI(cepstrum, spectrum, kExponent, bins);
    return static_cast<int16_t>(cepstrum_of_logs(cepstrum, bins, fraction_bits));
}

void Zelvo_MMHF_fHarmonicsSelection_HIFI(uint8_t* flags, const Pitch* pitch, int32_t source, const int64_t* signal,
                                         const int64_t* noise, int32_t /*unused*/, uint8_t* teeth)
{
    const bool from_lag = source == kCombFromLag;
    if (from_lag) {
        teeth_of_lag(pitch->lag, teeth);
    } else {
        teeth_of_comb(pitch->comb, teeth);
    }
    for (int k = 0; k < kLowBins; ++k) {
        flags[k] = teeth[k] != 0 && noise[k] < (from_lag ? times(signal[k], kCombNoiseRatio) : signal[k]);
    }
    clear_lone_teeth(flags, teeth, kLowBins);
}

void Zelvo_MMHF_HarmonicsTracking_HIFI(HarmonicTracker* tracker, const int32_t* spectrum, uint8_t* flags, int16_t* lag,
                                       TrackerWork* work)
{
    int32_t* const cepstrum = work->cepstrum;
    const int fraction_bits = Zelvo_MMHF_GetCepstrum_HIFI(spectrum, cepstrum, kLowBins, nullptr);
    AudioCommonShr32Vec(cepstrum, kLowBins, sat16(fraction_bits - kCepstrumBits), cepstrum);
    *lag = rate_periods(cepstrum, *work);
    if (*lag > kLongestTrackedPeriod) {
        std::fill_n(flags, kLowBins, uint8_t{0});
        return;
    }
    for (int k = 0; k < kLowBins; ++k) {
        work->power[k] = power64(spectrum[2 * k], spectrum[2 * k + 1]);
    }
    const Path path = follow_paths(*tracker, work->likelihoodQ31);
    learn_background(*tracker, work->power, path.bestState);
    if (!path.unvoiced) {
        make_comb(cepstrum, work->likelihoodQ31, path.bestState);
        const Pitch pitch = {*lag, cepstrum};
        Zelvo_MMHF_fHarmonicsSelection_HIFI(flags, &pitch, kCombFromSpectrum, work->power, tracker->background, 0,
                                            work->teeth);
    }
    confirm_voice(*tracker, flags, path.unvoiced);
}

}  // extern "C"
