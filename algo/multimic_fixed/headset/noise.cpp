// The noise in one spectrum: each bin follows its magnitude the more slowly, the likelier
// it is that speech is present. That needs no pauses, but lags behind a sudden rise.
#include <algorithm>

#include "algo/common/fixed/fixed.h"
#include "algo/fixed_frame/table_tools.h"
#include "algo/multimic_fixed/headset/mmhes_state.h"

using namespace fix;
using namespace mmhes;
using fixed_frame::rounded_table;

namespace {

constexpr int32_t kStartShareQ31 = q31(0.84);  // of the magnitude
constexpr int32_t kStartSlowKeepQ31 = q31(0.97);
constexpr int32_t kHandoverShareQ31 = q31(0.84);  // of the noise before a change of method

// The presence of speech.
constexpr int32_t kLargestExponentQ16 = qn(10, 16);
constexpr int32_t kPriorOddsQ15 = 2344;    // 0.7 / 0.3, over 1 + 15 dB
constexpr int32_t kMappingTopQ15 = 34406;  // 1.05
constexpr int32_t kPresenceKeepQ15 = q15(0.9);
// Once the smoothed presence passes this, the momentary one is capped here too. The keep factor
// then tops out at 0.65 + 0.35 * 0.98 = 0.993 instead of 1.0, so 0.7 % of the magnitude still gets
// in each frame and the noise can climb out.
constexpr int16_t kStuckPresenceQ15 = q15(0.98);
constexpr int32_t kSpeechlessKeepQ15 = q15(0.65);
constexpr int32_t kSpeechlessSlowKeepQ15 = q15(0.9);

// The estimator's own gain.
constexpr int32_t kPriorKeepQ31 = q31(0.94);
constexpr int32_t kLeastPriorQ15 = q15(0.05);
constexpr int32_t kLeastGainQ15 = q15(0.05);

// In a quiet place the noise counts from a half to nearly all.
constexpr int kLevelSpanBits = 4;
constexpr int32_t kMostLevelShareQ15 = q15(0.99);

// Scratch laid over the caller's block. num and den are reused under several names within one
// function, so each value must be used up before the next name for the same array is written.
struct Work {
    int64_t exponentQ16[kMmhesMaxBins];
    int32_t num[kMmhesMaxBins];  // the vector divisions' two sides; either may take a result
    int32_t den[kMmhesMaxBins];
    int16_t presenceQ15[kMmhesMaxBins];
};

void begin(MmhesEstimator& e, const int32_t* magnitude, const int16_t* harmonics, int bins)
{
    for (int k = 0; k < bins; ++k) {
        // Harmonic bins hold speech, so they start from zero and not from the talker's magnitude.
        e.smoothed[k] = harmonics[k] != 0 ? 0 : magnitude[k];
    }
    std::copy_n(magnitude, bins, e.slowNoise);
    std::fill_n(e.presenceQ15, bins, q15(0.5));
}

// A call is taken to begin without speech.
void start_up(MmhesEstimator& e, const int32_t* magnitude, int bins, int32_t keep_q31)
{
    for (int k = 0; k < bins; ++k) {
        // On the first frame the keep factor is 0.62. A plain bin of magnitude 1000 gives 620 +
        // 0.38 * 840 = 939, and a harmonic bin, which began at zero, gives 319.
        e.noise[k] = e.smoothed[k] = follow_q31(e.smoothed[k], times_share(magnitude[k], kStartShareQ31), keep_q31);
        e.slowNoise[k] = follow_q31(e.slowNoise[k], magnitude[k], kStartSlowKeepQ31);
    }
}

// Leaves it in work.presenceQ15.
void find_presence(AudioMmhesState& state, const int32_t* magnitude, Work& work)
{
    const int bins = state.bins;
    MmhesEstimator& e = state.estimator;
    const int32_t share_q31 = state.settings.presence.shareQ31;
    const int32_t largest_q16 = kLargestExponentQ16 - state.settings.presence.logRestQ15;

    int32_t* const ratio_q15 = work.num;
    // Compares with the noise as the previous frame left it, so this must run before follow()
    // updates e.smoothed.
    AudioCommonVecvec2iLdivideQ(magnitude, e.smoothed, 15, bins, ratio_q15);
    for (int k = 0; k < bins; ++k) {
        e.posteriorQ15[k] =
            follow_q31(e.posteriorQ15[k], scale_q15(ratio_q15[k], ratio_q15[k]), ZELVO_MMHES_HEND_SNRPOST_SMOOTH[k]);
        // Q15 times Q31, shifted by 30, lands in Q16. The bound keeps the exponential within its
        // range.
        work.exponentQ16[k] = std::min<int64_t>((int64_t{e.posteriorQ15[k]} * share_q31) >> 30, largest_q16);
    }

    // p = odds / (odds + 1)
    int32_t* const p_q15 = work.num;
    AudioCommonVecExpoQs(p_q15, work.exponentQ16, bins, 15);
    for (int k = 0; k < bins; ++k) {
        // With an exponent of 0 the odds are 0.0715 and p is 0.067. The mapping below turns that
        // into 1.05 - 0.966 = 0.084, the least presence there is.
        p_q15[k] = scale_q15(p_q15[k], kPriorOddsQ15);
        work.den[k] = p_q15[k] + kOneQ15;
    }
    AudioCommonVecvec2iLdivideQ(p_q15, work.den, 15, bins, p_q15);

    // 1.05 - sqrt(1 - p) stays low for longer, and then reaches 1.0.
    int32_t* const root_q15 = work.den;
    for (int k = 0; k < bins; ++k) {
        // Doubling makes it Q16: the root of a value with an even number of fraction bits has a
        // whole number of them.
        root_q15[k] = 2 * (kOneQ15 - p_q15[k]);
    }
    AudioCommonVecSqrti32(root_q15, 0, 9, bins, root_q15);
    for (int k = 0; k < bins; ++k) {
        const int16_t now_q15 = sat16(kMappingTopQ15 - root_q15[k]);
        e.presenceQ15[k] = static_cast<int16_t>(per_bin::smoothed(e.presenceQ15[k], now_q15, kPresenceKeepQ15));
        // Speech that never ends is a noise that has risen.
        work.presenceQ15[k] = e.presenceQ15[k] > kStuckPresenceQ15 ? std::min(now_q15, kStuckPresenceQ15) : now_q15;
    }
}

// From `speechless_q15` to 1.0.
int32_t keep_by_presence_q15(int32_t speechless_q15, int32_t presence_q15)
{
    return speechless_q15 + ((kOneQ15 - speechless_q15) * presence_q15 >> 15);
}

void follow(AudioMmhesState& state, const int32_t* magnitude, const int16_t* harmonics, const int16_t* presence_q15)
{
    const int bins = state.bins;
    MmhesEstimator& e = state.estimator;
    // In the quiet mode the whole spectrum is held while the voice hold runs, and not just the
    // flagged bins.
    const bool all_frozen = state.modes.mode == kMmhesQuiet && state.voice.holdFrames > 0;
    for (int k = 0; k < bins; ++k) {
        // The flags of the upper half are only the pitch's multiples, untested.
        const bool frozen = all_frozen | ((k < bins / 2) & (harmonics[k] != 0));
        const int32_t keep_q15 = frozen ? kMax16 : keep_by_presence_q15(kSpeechlessKeepQ15, presence_q15[k]);
        e.smoothed[k] = per_bin::smoothed(e.smoothed[k], magnitude[k], keep_q15);
        // Not frozen under harmonics or in the quiet mode: only the presence slows it.
        // make_own_gain measures against this slower estimate.
        e.slowNoise[k] = per_bin::smoothed(e.slowNoise[k], magnitude[k],
                                           keep_by_presence_q15(kSpeechlessSlowKeepQ15, presence_q15[k]));
    }
}

void hold_up_after_change(AudioMmhesState& state)
{
    int32_t* const smoothed = state.estimator.smoothed;
    for (int k = 0; k < state.bins; ++k) {
        // Written into the smoothed state itself, so the raised value carries over into the next
        // frames. With 1000 at the change, a bin cannot start the new method below 840.
        smoothed[k] = std::max(smoothed[k], times_share(state.choice.noiseAtChange[k], kHandoverShareQ31));
    }
}

void make_own_gain(MmhesEstimator& e, const int32_t* magnitude, int bins, Work& work)
{
    int32_t* const prior_q15 = work.num;
    int32_t* const ratio_q15 = work.den;
    AudioCommonVecvec2iLdivideQ(magnitude, e.slowNoise, 15, bins, ratio_q15);
    for (int k = 0; k < bins; ++k) {
        // Last frame's posterior times its gain squared is the speech power that was let through.
        // It has to be read before the next line overwrites the posterior.
        const int32_t last_q15 = scale_q15(e.slowPosteriorQ15[k], e.gainQ15[k] * e.gainQ15[k] >> 15);
        e.slowPosteriorQ15[k] = scale_q15(ratio_q15[k], ratio_q15[k]);
        const int32_t now_q15 = std::max(e.slowPosteriorQ15[k] - kOneQ15, 0);
        // Weighs 0.94 of last frame's result against 0.06 of what now exceeds the noise. The gain
        // is prior / (prior + 1): a prior of 3 gives 0.75, and the least prior of 0.05 gives
        // 0.048, which is then raised to 0.05.
        prior_q15[k] = std::max(follow_q31(last_q15, now_q15, kPriorKeepQ31), kLeastPriorQ15);
        work.den[k] = add32(prior_q15[k], kOneQ15);
    }
    AudioCommonVecvec2iLdivideQ(prior_q15, work.den, 15, bins, e.gainQ15);
    for (int k = 0; k < bins; ++k) {
        e.gainQ15[k] = std::max(e.gainQ15[k], kLeastGainQ15);
    }
}

int32_t noise_weight_q15(const AudioMmhesState& state)
{
    const int32_t level_q16 = state.voice.slowLevelQ16;
    if (level_q16 >= state.settings.fullNoiseLevelQ16) {
        return kMax16;
    }
    // The shift by 4 takes Q16 to Q15 and divides by 8, so the share runs from 0 to 1 over 8 units
    // of level. At 4 units above halfNoiseLevelQ16 it is 0.5 and the weight 0.75; at or below that
    // level the weight is 0.5.
    const int32_t share_q15 = (level_q16 - state.settings.halfNoiseLevelQ16) >> kLevelSpanBits;
    return q15(0.5) + std::clamp(share_q15, 0, kMostLevelShareQ15) / 2;
}

}  // namespace

constexpr std::array<int32_t, kMmhesStartFrames + 1> ZELVO_MMHES_HEND_START_SMOOTH =
    rounded_table<int32_t, kMmhesStartFrames + 1>([](int frame) { return (0.62 + 0.02 * frame) * 0x1p31; });

// None below 2 kHz, then a line from 0.1 to 0.8.
constexpr std::array<int32_t, kMmhesMaxBins> ZELVO_MMHES_HEND_SNRPOST_SMOOTH =
    rounded_table<int32_t, kMmhesMaxBins>([](int k) {
        return k < kBinAt2kHz ? 0 : (0.1 + 0.7 * (k - kBinAt2kHz) / (kMmhesMaxBins - 1 - kBinAt2kHz)) * 0x1p31;
    });

void AudioMmhesHendrixNoiseEst(AudioMmhesState* state, const int32_t* magnitude, const int16_t* harmonics,
                               int16_t single, int32_t /*frames*/, int32_t* work)
{
    const int bins = state->bins;
    MmhesEstimator& e = state->estimator;
    Work& own = work_as<Work>(work);
    if (state->frames <= 1) {
        begin(e, magnitude, harmonics, bins);
    }
    if (state->frames <= kMmhesStartFrames) {
        // Frames 0 and 1 both take the first entry.
        start_up(e, magnitude, bins, ZELVO_MMHES_HEND_START_SMOOTH[std::max(state->frames - 1, 0)]);
    } else {
        find_presence(*state, magnitude, own);
        follow(*state, magnitude, harmonics, own.presenceQ15);
        // Each method has its own count, so an estimate is held up only after a change towards the
        // method that it is made for.
        if ((single == 1 ? state->choice.singleHandoverFrames : state->choice.dualHandoverFrames) > 0) {
            hold_up_after_change(*state);
        }
        for (int k = 0; k < bins; ++k) {
            // The noise may not exceed what is heard now, but e.smoothed keeps its value for the
            // following frames.
            e.noise[k] = std::min(magnitude[k], e.smoothed[k]);
        }
    }
    // Needed during the start as well, and after slowNoise has taken in this frame, since the gain
    // divides by it.
    make_own_gain(e, magnitude, bins, own);
}

void AudioMmhesHsnr(AudioMmhesState* state, const int32_t* magnitude, int32_t* /*work*/)
{
    // Comes first, so that the choice of noise below already uses this frame's mode.
    AudioMmhesModeAdapt(state);
    const int bins = state->bins;
    const bool quiet = state->modes.mode == kMmhesQuiet;
    // Outside the quiet mode the noise is weighted in place: gains.noise must be filled anew for
    // each frame, as AudioMmhesBias does, or the weight would be applied twice.
    const int32_t* const noise = quiet ? state->estimator.noise : state->gains.noise;
    const int32_t weight_q15 = quiet ? kOneQ15 : noise_weight_q15(*state);
    for (int k = 0; k < bins; ++k) {
        state->gains.noise[k] = std::min(magnitude[k], scale_round_q15(noise[k], weight_q15));
    }
}
