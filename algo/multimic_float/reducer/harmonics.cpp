// Finds the bins below 4 kHz that lie on harmonics of a voice. The cepstrum gives each
// of 101 pitch periods a likelihood; the best path through them and one unvoiced state
// is followed from frame to frame; the likely periods, transformed back, are a comb.
//
//   power   . /\ . /\ . .. . /\ .      A bin is flagged when it lies on a tooth and
//   comb    _|  |_|  |_|  |_|  |_      above the background, and a neighbouring
//   flags     11   11                  tooth has such a bin too.
#include "algo/common/fft/fft.h"
#include "algo/common/mmhf/comb.h"
#include "algo/multimic_float/reducer/bin_math.h"
#include "algo/multimic_float/reducer/stages.h"

using namespace mmhf_float;
using mmhf_tables::kShortestPeriod;

namespace {

// A drop of 4 in the natural logarithm is a factor of about 0.018 in power.
constexpr float kNyquistDrop = 4.0f;  // natural logarithm of the power

constexpr int kLongestTrackedPeriod = 109;  // samples at 8 kHz: 73 Hz
// Multiplies a path's score at a change between voiced and unvoiced; a smaller weight makes both
// changes rarer.
constexpr float kFirstSwitchWeight = 1.0e-4f;
constexpr float kSwitchWeightAfterVoice = 1.0e-5f;
// Reached at a shortfall of about -2.94 or lower, since 1 / (1 + exp(-2.94)) is 0.95.
constexpr float kCombLikelihood = 0.95f;
constexpr float kBackgroundMemory = 0.9f;
constexpr float kCombSnr = 0.1f;    // the least power of a flagged bin, over its noise
constexpr int kBelievedFrames = 2;  // with flags, in a row
constexpr int kVoicedBins = 2;      // flagged, of those of a voice

// The comb of one pitch has its teeth within a quarter turn of a whole one.
constexpr int kTurn = 2 * kLowBins;

// A voice has a harmonic between 150 and 570 Hz.
constexpr int kFirstVoiceBin = 5;
// Exclusive: bins 5 to 18 count, at 31.25 Hz a bin 156 to 562 Hz.
constexpr int kVoiceBinsEnd = 19;

// The plain search, in samples at 16 kHz: 516 to 70 Hz.
constexpr int kShortestSearched = 31;
constexpr int kLongestSearched = 227;
constexpr float kClearPitchPeak = 0.36f;

// The first kLowBins floats of cepstrumWork take the logarithms, the 2 * kLowBins + 2 behind them
// serve the inverse transform. The cepstrum holds, in turn, a half spectrum, the samples and the
// comb, hence its two extra floats.
struct TrackerArrays {
    float cepstrum[2 * kLowBins + 2];
    float cepstrumWork[3 * kLowBins + 2];
    float likelihood[kPitchStates];
    uint8_t teeth[kLowBins];
};

void clear(uint8_t* flags, int first, int end)
{
    std::fill(flags + first, flags + end, uint8_t{0});
}

}  // namespace

// Lays the logarithms out as bins + 1 complex values with zero imaginary parts and transforms them
// in place into 2 * bins samples. The cepstrum needs room for 2 * bins + 2 floats and must not
// overlap log_power.
void mmhf_float::cepstrum_of(const float* log_power, int bins, float* cepstrum, float* fft_work)
{
    for (int k = 0; k < bins; ++k) {
        cepstrum[2 * k] = log_power[k];
        cepstrum[2 * k + 1] = 0.0f;
    }
    // log_power ends at bins - 1, but the half spectrum needs one value more; it is taken from the
    // last bin, less the drop.
    cepstrum[2 * bins] = log_power[bins - 1] - kNyquistDrop;
    cepstrum[2 * bins + 1] = 0.0f;
    AudioVqeVoiceCommonIFFTFloat(cepstrum, cepstrum, 2 * bins, fft_work);
}

void mmhf_float::log_spectrum_of(float* cepstrum, int bins)
{
    cepstrum[bins] = 0.0f;
    // Mirrors the samples: with 128 bins, sample 129 becomes a copy of 127 and 255 of 1. An even
    // sequence has a real spectrum, so readers need just the float at 2 * k.
    std::reverse_copy(cepstrum + 1, cepstrum + bins, cepstrum + bins + 1);
    AudioVqeVoiceCommonFFTFloatQ0(static_cast<int16_t>(2 * bins), cepstrum, cepstrum, nullptr);
}

extern "C" {

uint32_t AudioVoiceMmhfHarmVecSumInt8(const uint8_t* flags, int32_t first, int32_t end)
{
    uint32_t total = 0;
    for (int k = first; k < end; ++k) {
        total += flags[k];
    }
    return total;
}

int32_t AudioMmhfHarmIsCludeZero(const uint8_t* flags, int32_t first, int32_t end)
{
    return AudioVoiceMmhfHarmVecSumInt8(flags, first, end) == 0;
}

// Sets neither the path scores nor the background nor flaggedFrames, so the tracker must be zeroed
// before, as AudioVoiceMmhfInit does. With the voiced scores at 0 and the unvoiced one at 1,
// tracking starts unvoiced.
void AudioVoiceMmhfHarmInit(MmhfHarmTracker* tracker, int32_t fft_length)
{
    tracker->firstLag = kShortestPeriod + 1;
    tracker->lastLag = kShortestPeriod + kPitchStates;
    tracker->flagBins = tracker->cepstrumBins = static_cast<int16_t>(fft_length / 4);
    tracker->switchWeight = kFirstSwitchWeight;
    tracker->unvoicedScore = 1.0f;
}

void AudioMmhfHarmonicsCalCeps(const float* __restrict power, float* cepstrum, float* __restrict work)
{
    for (int k = 0; k < kLowBins; ++k) {
        work[k] = approx::log(power[k]);
    }
    cepstrum_of(work, kLowBins, cepstrum, work + kLowBins);
}

// Turns each state's scaled distance below its centre into a likelihood, 0.5 at the centre itself,
// and returns the likeliest period in samples, not its state number. Of equal states the shortest
// period wins.
int16_t AudioMmhfHarmonicsCalMaxIdx(const float* __restrict cepstrum, float* __restrict likelihood)
{
    // Shares the output's storage, so the minimum has to be found before the second loop
    // overwrites it.
    float* const shortfall = likelihood;
    for (int state = 0; state < kPitchStates; ++state) {
        shortfall[state] = g_MMHF_HARM_CEP_VAR_SQRT_DIS_FLOAT[state] *
                           (g_MMHF_HARM_CENTER_FLOAT[state] - cepstrum[kShortestPeriod + state]);
    }
    const auto likeliest = std::min_element(shortfall, shortfall + kPitchStates) - shortfall;
    for (int state = 0; state < kPitchStates; ++state) {
        likelihood[state] = 1.0f / (1.0f + bounded_exp(shortfall[state]));
    }
    return static_cast<int16_t>(kShortestPeriod + likeliest);
}

// One step of the best-path search. A steady pitch of likelihood 0.9, all others near 0, gains a
// factor of 0.9 / 0.1 = 9 on the unvoiced state per frame; from 0.0001 * 9 in the first frame it
// overtakes in the fifth. The best voiced state is returned even when unvoiced wins.
int32_t AudioMmhfHarmonicsCalCoefPart1(MmhfHarmTracker* tracker, const float* likelihood, int32_t* unvoiced)
{
    const float from_unvoiced = tracker->switchWeight * tracker->unvoicedScore;
    // Kept apart from the tracker's scores, which later states still read as those of the frame
    // before.
    float score[kPitchStates];
    float best_before = 0.0f;
    float no_pitch = 1.0f;
    int best_state = 0;
    for (int state = 0; state < kPitchStates; ++state) {
        float path = from_unvoiced;
        for (int before = g_MMHF_PITCH_INDEX_START[state]; before <= g_MMHF_PITCH_INDEX_END[state]; ++before) {
            path = at_least(tracker->score[before], path);
        }
        score[state] = path * at_least(likelihood[state], kTiny);
        best_state = score[state] > score[best_state] ? state : best_state;
        best_before = at_least(tracker->score[state], best_before);
        // Ends as the probability that no state holds a pitch: two likelihoods of 0.5 and the rest
        // at 0 give 0.25.
        no_pitch *= 1.0f - likelihood[state];
    }
    const float unvoiced_score = at_least(tracker->unvoicedScore, tracker->switchWeight * best_before) * no_pitch;
    const float best = at_least(score[best_state], unvoiced_score);
    // Scales the best path to 1. The comparisons don't depend on a common factor, and without it
    // the products would shrink towards zero from frame to frame.
    for (int state = 0; state < kPitchStates; ++state) {
        tracker->score[state] = score[state] / best;
    }
    tracker->unvoicedScore = unvoiced_score / best;
    *unvoiced = unvoiced_score > score[best_state];
    return best_state;
}

// Updates the background between the best state's harmonics, then replaces the cepstrum by the
// comb, so nothing may need the cepstrum afterwards.
void AudioMmhfHarmonicsCalCoefPart2(MmhfHarmTracker* tracker, const float* power, const float* likelihood,
                                    int32_t best_state, float* cepstrum)
{
    const mmhf_tables::HarmonicRow& row = g_MMHF_HARM_HARMONICS_TRACKING_MASK_K128[best_state];
    for (int k = 0; k < kLowBins; ++k) {
        if (!mmhf_tables::on_harmonic(row, k)) {
            tracker->background[k] = smooth(tracker->background[k], power[k], kBackgroundMemory);
        }
    }
    float* const periods = cepstrum + kShortestPeriod;
    // This also clears sample 0, the mean of the logarithms, so the comb swings around zero and
    // its sign can tell teeth from gaps.
    std::fill(cepstrum, periods, 0.0f);
    std::fill(periods + kPitchStates, cepstrum + kLowBins, 0.0f);
    for (int state = 0; state < kPitchStates; ++state) {
        // The best state stays whatever its likelihood, so at least one period shapes the comb.
        periods[state] = state == best_state || likelihood[state] >= kCombLikelihood ? periods[state] : 0.0f;
    }
    log_spectrum_of(cepstrum, kLowBins);
}

// The tooth around 0 Hz is no harmonic.
void AudioMmhfHarmonicsSelType0(uint8_t* flags, const float* comb, const float* background, const float* power,
                                uint8_t* teeth)
{
    bool past_first_tooth = false;
    for (int k = 0; k < kLowBins; ++k) {
        // A comb of 3, 1, -2, -1, 2, 1 gives the teeth 0, 0, 0, 0, 1, 1.
        past_first_tooth |= comb[2 * k] < 0.0f;
        teeth[k] = past_first_tooth & (comb[2 * k] > 0.0f);
        flags[k] = teeth[k] & (background[k] < power[k]);
    }
    AudioMmhfHarmonicsSelPostProc(flags, teeth);
}

void AudioMmhfHarmonicsSelType1(uint8_t* __restrict flags, const float* lag, const float* signal, const float* noise,
                                uint8_t* __restrict teeth)
{
    const float period = *lag + 1.0f;
    // Half the distance between harmonics, to leave out the tooth around 0 Hz. A lag of 49 gives 6
    // / 2 = 3, which drops bins 0 and 1.
    const int first_bin = fix::to_int32(kTurn / *lag + 1.0f) / 2;
    for (int k = 0; k < kLowBins; ++k) {
        // For a lag of 49 bins 3 to 7 have the phases 150, 200, 250, 44 and 94, so 4, 5 and 6 form
        // a tooth. The mask needs kTurn to be a power of two.
        const int phase = fix::to_int32(static_cast<float>(k) * period) & (kTurn - 1);
        teeth[k] = (k >= first_bin) & ((phase < kTurn / 4) | (phase > 3 * kTurn / 4));
        flags[k] = teeth[k] & (kCombSnr * noise[k] < signal[k]);
    }
    AudioMmhfHarmonicsSelPostProc(flags, teeth);
}

void AudioMmhfHarmonicsSelPostProc(uint8_t* flags, const uint8_t* teeth)
{
    clear_lone_teeth(flags, teeth, kLowBins);
}

// A voice is believed from its second frame on.
void AudioMmhfHarmonicsPostProc(MmhfHarmTracker* tracker, uint8_t* flags, int32_t unvoiced)
{
    if (unvoiced != 0 || AudioMmhfHarmIsCludeZero(flags, kFirstVoiceBin, kVoiceBinsEnd) == 1) {
        tracker->flaggedFrames = 0;
    } else {
        count_up(tracker->flaggedFrames);
    }
    if (tracker->flaggedFrames < kBelievedFrames) {
        clear(flags, 0, kBins);
        return;
    }
    tracker->switchWeight = kSwitchWeightAfterVoice;
    // One flagged bin of the voice range keeps the run of frames going, but it takes two to flag
    // the bins from 4 kHz up.
    const uint8_t voiced = AudioVoiceMmhfHarmVecSumInt8(flags, kFirstVoiceBin, kVoiceBinsEnd) >= kVoicedBins;
    std::fill(flags + kLowBins, flags + kBins, voiced);
}

void AudioMmhfHarmonicsTrack(MmhfHarmTracker* tracker, const float* power, int16_t* lag, uint8_t* flags, float* work)
{
    auto& arrays = arrays_in<TrackerArrays, kTrackerWorkFloats>(work);
    AudioMmhfHarmonicsCalCeps(power, arrays.cepstrum, arrays.cepstrumWork);
    *lag = AudioMmhfHarmonicsCalMaxIdx(arrays.cepstrum, arrays.likelihood);
    // Such a frame leaves the scores, the background and the count of flagged frames as they were,
    // though the lag is still reported.
    if (*lag > kLongestTrackedPeriod) {
        clear(flags, 0, kBins);
        return;
    }
    int32_t unvoiced = 0;
    const int32_t best_state = AudioMmhfHarmonicsCalCoefPart1(tracker, arrays.likelihood, &unvoiced);
    AudioMmhfHarmonicsCalCoefPart2(tracker, power, arrays.likelihood, best_state, arrays.cepstrum);
    AudioMmhfHarmonicsSelType0(flags, arrays.cepstrum, tracker->background, power, arrays.teeth);
    AudioMmhfHarmonicsPostProc(tracker, flags, unvoiced);
}

int32_t AudioMmhfSearchPicth(float* cepstrum, const float* power, float* fft_work)
{
    // The last two bins are not read: one is set below its neighbour, the other stays zero.
    constexpr int kHeardBins = kBins - 2;
    float spectrum[2 * kBins] = {};  // two floats more than `cepstrum` has
    for (int k = 0; k < kHeardBins; ++k) {
        spectrum[2 * k] = approx::log(power[k] + kTiny);
        spectrum[2 * k + 1] = 0.0f;
    }
    spectrum[2 * kHeardBins] = spectrum[2 * (kHeardBins - 1)] - kNyquistDrop;
    AudioVqeVoiceCommonIFFTFloat(spectrum, cepstrum, 2 * (kBins - 1), fft_work);
    // Takes the first period above the threshold, not the highest peak, so a pitch is found before
    // its multiples.
    for (int period = kShortestSearched; period <= kLongestSearched; ++period) {
        if (cepstrum[period] > kClearPitchPeak) {
            return period;
        }
    }
    return kNoPitch;
}

}  // extern "C"
