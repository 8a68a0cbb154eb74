/*
 * Takes the cepstrum of a frame's log magnitudes, rates every candidate period by how far its
 * cepstral value stands out, and blends that with evidence from earlier frames to choose a pitch.
 * If the evidence passes the threshold, bins near multiples of the pitch are flagged, and runs of
 * them that do not rise above their surroundings are dropped again. Bins from 128 on are flagged
 * last, from the pitch alone, as they depend on the flags below. The evidence and the voicing
 * level belong to the caller and persist between frames; the scratch is reused by one step after
 * another.
 */
#include "algo/nr_fixed/shared/harmonics.h"

#include <algorithm>

#include "algo/common/fft/fft.h"
#include "algo/common/fixed/fixcore.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/harmonic_tables.h"
#include "algo/nr_fixed/shared/cepstrum.h"
#include "algo/nr_fixed/shared/vectors.h"

using namespace fix;

namespace {

constexpr int kShortestPeriod = 19;  // samples at 8 kHz
constexpr int kPeriods = 101;
// Another value would add the same constant to each logarithm of a non-zero magnitude. A constant
// lands in quefrency 0, far from the periods searched.
constexpr int kLogFractionBits = 5;

// The voicing level: the highest smoothed cepstral value between 286 and 70 Hz.
constexpr int kFirstVoicingPeriod = 28;
// The five weights reach two samples to either side, so quefrencies 26...117 are read.
constexpr int kLastVoicingPeriod = 115;
constexpr int32_t kVoicingWeightsQ31[5] = {178885388, 536870912, 715756300, 536870912, 178885388};  // 1 3 4 3 1 / 12
constexpr int32_t kVoicingKeepQ31 = q31(0.6);
constexpr int32_t kVoicingTakeQ31 = q31(0.4);

// Has a constant of its own because the table of spreads begins at period 20.
constexpr int32_t kShortestPeriodSpreadQ31 = q31(harmonic_tables::kFirstCepstrumSpread / 5);
// Makes -10 the first step: (-10 + 10.5) in halves is 1, a value of 0 gives 21, and 25 gives 71,
// the last.
constexpr int32_t kLikelihoodOffsetQ16 = qn(10.5, 16);
constexpr int32_t kLoserKeepQ31 = q31(0.1);

// A voice has a harmonic from 60 to 470 Hz, and a clear one has more than one flagged bin up to 600 Hz.
constexpr int kFirstGateBin = 2;
constexpr int kGateBins = 14;
constexpr int kClearPitchBins = 19;

constexpr int kMeanShift = 6;  // room for a sum

// The cepstrum here is half that of the power, and the likelihood's steps are 2.5 times as wide.
constexpr std::array<int32_t, 100> spread_table()
{
    std::array<int32_t, 100> table{};
    for (size_t k = 0; k < table.size(); ++k) {
        table[k] = sat32(constmath::round(0x1p31 * harmonic_tables::kCepstrumSpread[k + 1] / 5));
    }
    return table;
}

constexpr std::array<int32_t, 71> likelihood_table()
{
    // A probability of 1.0 would be 2^31, one more than a word holds; hence the clamp.
    std::array<int32_t, 71> table{};
    for (size_t i = 0; i < table.size(); ++i) {
        table[i] = sat32(constmath::round(0x1p31 * harmonic_tables::kPitchProbability[i]));
    }
    return table;
}

// Below the fundamental's flank the rule of near_harmonic would take 0 Hz for a harmonic.
int first_candidate_bin(int pitch)
{
    // For pitch 64, bin 1 would lie at place 63 and pass for a harmonic, so the search starts at
    // bin 2. For pitch 65 it lies at 64, which fails by itself, and bin 1 may be the start.
    constexpr int kLastPitchOfBin[] = {64, 42, 32, 25, 21};  // of the bins 2...6
    return 1 + static_cast<int>(std::ranges::count_if(kLastPitchOfBin, [pitch](int last) { return pitch <= last; }));
}

// Less than a quarter of their distance away from one.
int16_t near_harmonic(int pitch, int bin)
{
    // The position between two harmonics in 1/256 of their distance. At pitch 41 they are 6.4 bins
    // apart: bins 5, 6 and 7 have the places 200, 240 and 24 and are flagged, while 4 and 8 have
    // 160 and 64 and are not.
    const int place_q8 = ((pitch - 1) * bin) & 255;
    return place_q8 < 64 || place_q8 > 192 ? 1 : 0;
}

// Short runs and valleys are many, but all of a few lengths: each reciprocal is worked out once.
struct Means {
    int32_t of(int32_t sum, int length)
    {
        if (length >= std::ssize(known)) {
            return divide_q(sum, length, 0);
        }
        // A value of 0 marks a reciprocal not yet worked out.
        if (known[length].value_q30 == 0) {
            known[length] = make_recip(length);
        }
        return divide_by(sum, norm32(sum), known[length], 0);
    }

    Recip known[8] = {};
};

// Returns the number of runs, and leaves the mean of each and of the valley before it.
int measure_runs(const int32_t* magnitudes, const int16_t* flags, int end, int32_t* peaks, int32_t* valleys)
{
    Means means;
    int runs = 0;
    // Bin 0 is left out of the first valley. For pitches 20...120 bin 1 is not flagged, so that
    // valley has at least one bin and no length is 0.
    int edge = 1;
    int64_t sum = 0;
    // Going on to `end`, where the flag must be 0, closes a run that reaches the last bin. A
    // valley behind the last run is not stored.
    for (int k = 1; k <= end; ++k) {
        if (flags[k] != flags[k - 1]) {
            (flags[k] != 0 ? valleys[runs] : peaks[runs++]) = means.of(sat32(sum), k - edge);
            edge = k;
            sum = 0;
        }
        sum += k < end ? magnitudes[k] >> kMeanShift : 0;
    }
    return runs;
}

void update_voicing(const int32_t* cepstrum_q16, int32_t& voicing_q15)
{
    // Starting at 0 keeps a frame without a positive cepstral value from making the level
    // negative.
    int32_t highest = 0;
    for (int period = kFirstVoicingPeriod; period <= kLastVoicingPeriod; ++period) {
        int64_t sum = 0;
        for (int i = 0; i < 5; ++i) {
            sum += int64_t{cepstrum_q16[period - 2 + i]} * kVoicingWeightsQ31[i];
        }
        highest = std::max(highest, static_cast<int32_t>(shr_round64(sum, 31)));
    }
    // A steady peak of 0.3 takes the level from 0 to 0.12, 0.19 and 0.24 in three frames.
    voicing_q15 = add32(mul_round_q31(voicing_q15, kVoicingKeepQ31), mul_round_q31(highest, kVoicingTakeQ31));
}

void period_likelihoods(const int32_t* cepstrum_q16, int32_t* likelihood_q31)
{
    // Both names stand for the same words: the loop below replaces each normalised value by its
    // likelihood after reading it.
    int32_t* const normalised_q16 = likelihood_q31;
    normalised_q16[0] = divide_q(cepstrum_q16[kShortestPeriod], kShortestPeriodSpreadQ31, 31);
    AudioCommonVecvec2iLdivideQ(cepstrum_q16 + kShortestPeriod + 1, G_AUDIO_COMMON_CEP_VAR_SQRT.data(), 31,
                                kPeriods - 1, normalised_q16 + 1);
    for (int k = 0; k < kPeriods; ++k) {
        const int32_t step = shr_round32(add32(normalised_q16[k], kLikelihoodOffsetQ16), 15);
        likelihood_q31[k] = G_AUDIO_COMMON_B_TABLE[std::clamp<int>(step, 1, G_AUDIO_COMMON_B_TABLE.size()) - 1];
    }
}

// Half the evidence is this frame's and half the past's, in which a neighbouring
// period counts half. Only the winner keeps its own. Returns the winner's index.
int weigh_evidence(const int32_t* likelihood_q31, int32_t* history_q31)
{
    // Holds the old evidence of the period before, which the loop has already overwritten.
    int32_t shorter = 0;
    for (int k = 0; k < kPeriods; ++k) {
        const int32_t longer = k + 1 < kPeriods ? history_q31[k + 1] : 0;
        const int32_t prior = std::max({history_q31[k], shorter >> 1, longer >> 1});
        shorter = history_q31[k];
        // A likelihood of 0.8 and a prior of 0.6 give 0.7. In the first frame the priors are all
        // equal, so the likelihoods alone decide.
        history_q31[k] = (prior >> 1) + (likelihood_q31[k] >> 1);
    }
    int32_t best = 0;
    const int winner = AudioCommonMaxId32Vec(history_q31, 0, kPeriods - 1, &best);
    // The losers fall to a tenth, 0.5 to 0.05, so a rival must be supported by fresh evidence. The
    // winner is scaled as well and then restored.
    for (int k = 0; k < kHarmonicsHistoryWords; ++k) {
        history_q31[k] = mul_round_q31(history_q31[k], kLoserKeepQ31);
    }
    history_q31[winner] = best;
    return winner;
}

}  // namespace

// The extern declarations in the header give these tables external linkage; constexpr alone would
// keep them local.
constexpr std::array<int32_t, 100> G_AUDIO_COMMON_CEP_VAR_SQRT = spread_table();
constexpr std::array<int32_t, 71> G_AUDIO_COMMON_B_TABLE = likelihood_table();

void AudioCommonHarmSelection(int16_t pitch, const int32_t* magnitudes, int16_t factor_q8, int16_t* flags, int16_t end,
                              int32_t* scratch)
{
    // The flag at `end` stays 0 and serves as the stop for measure_runs and for the loops over
    // runs below.
    std::fill_n(flags, end + 1, int16_t{0});
    for (int k = first_candidate_bin(pitch); k < end; ++k) {
        flags[k] = near_harmonic(pitch, k);
    }

    // Runs are at least one bin apart, so 256 bins hold at most 128 of them, and each half has 129
    // words.
    int32_t* const peaks = scratch;
    int32_t* const valleys = scratch + kHarmSelectionScratchWords / 2;
    const int runs = measure_runs(magnitudes, flags, end, peaks, valleys);
    // An index beyond either end counts as not standing out, so a lone run is dropped, however
    // strong it is.
    const auto stands_out = [&](int run) {
        if (run < 0 || run >= runs) {
            return false;
        }
        // The higher of the two valleys is the stricter test. The last run has only the valley
        // before it.
        const int32_t valley = run + 1 < runs ? std::max(valleys[run], valleys[run + 1]) : valleys[run];
        // With a factor of 384, which is 1.5, and a valley of 100, a peak of 151 passes and one of
        // 150 does not.
        return int64_t{factor_q8} * valley < shl32(peaks[run], 8);
    };

    // Flags may be cleared during this walk because the verdicts depend only on the stored means,
    // and k never goes back.
    int k = 0;
    for (int run = 0; run < runs; ++run) {
        while (flags[k] == 0) {
            ++k;
        }
        const bool kept = stands_out(run) && (stands_out(run - 1) || stands_out(run + 1));
        for (; flags[k] != 0; ++k) {
            flags[k] = kept ? 1 : 0;
        }
    }
}

void AudioHarmonicsTrackHi(int16_t bins, int16_t* flags, int16_t pitch, int16_t update_level, int16_t* upper_flagged)
{
    // Counts the flags of bins 1...19, so these must be final before the call.
    const bool clear_pitch = Zelvo_ANR_vecSum32Int16(flags + 1, kClearPitchBins) > 1;
    for (int k = cepstrum::kBins; k < bins; ++k) {
        flags[k] = clear_pitch ? near_harmonic(pitch, k) : int16_t{0};
    }
    if (update_level == 1) {
        *upper_flagged = clear_pitch ? 1 : 0;
    }
}

int16_t AudioCommonHarmonicsTracking(int16_t bins, int16_t scratch_offset, int32_t* voicing_q15, int16_t* peak_q15,
                                     int16_t threshold_q15, int16_t factor_q8, int16_t* upper_flagged,
                                     const int16_t* extend, int32_t* history_q31, const int32_t* /*spectrum*/,
                                     const int32_t* magnitudes, int16_t* flags, int16_t update_level, int32_t* scratch)
{
    static_assert(kHarmonicsScratchWords >= cepstrum::kWords + cepstrum::kWorkWords);
    int32_t* const cepstrum_q16 = scratch + scratch_offset;
    // Used three times: by the transform, for the likelihoods, and as the selection's scratch.
    // Each use is over before the next begins, while the cepstrum before it stays intact.
    int32_t* const work = cepstrum_q16 + cepstrum::kWords;

    cepstrum::log_spectrum(magnitudes, kLogFractionBits, cepstrum_q16);
    AudioCommonRealIfft(cepstrum_q16, 2 * cepstrum::kBins, work);
    if (update_level == 1) {
        update_voicing(cepstrum_q16, *voicing_q15);
        *upper_flagged = 0;
    }

    period_likelihoods(cepstrum_q16, work);
    const int winner = weigh_evidence(work, history_q31);
    *peak_q15 = static_cast<int16_t>(history_q31[winner] >> 16);
    const auto pitch = static_cast<int16_t>(kShortestPeriod + winner + 1);

    // Brings the threshold to Q31; even 32767 * 65536 still fits an int.
    const bool evident = history_q31[winner] > threshold_q15 * 65536;
    if (evident) {
        AudioCommonHarmSelection(pitch, magnitudes, factor_q8, flags, cepstrum::kBins, work);
    }
    // Without enough evidence the flags have not been written in this frame; the order of the two
    // tests keeps them from being read.
    if (!evident || Zelvo_ANR_vecSum32Int16(flags + kFirstGateBin, kGateBins) == 0) {
        std::fill_n(flags, std::max<int>(bins, cepstrum::kBins + 1), int16_t{0});
    }
    // Must follow the gate: if that has cleared the flags, the pitch is not clear, and the upper
    // bins are cleared too.
    if (*extend == 1) {
        AudioHarmonicsTrackHi(bins, flags, pitch, update_level, upper_flagged);
    }
    return pitch;
}
