// Shortens the room's tail. A Kalman filter predicts each bin from the same bin 50 to 90 ms
// earlier; what can be predicted so late is reverberation, and the gain takes it out.
#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

// Added each frame. While the history is silent nothing is learnt, so the variance climbs by this
// alone, about 9600 frames from 0.03 to 0.99.
constexpr int32_t kProcessNoiseQ31 = q31(0.0001);
constexpr int32_t kLeastVarianceQ31 = q31(0.03);
constexpr int32_t kMostVarianceQ31 = q31(0.99);

// One bin of the filter: the words of its taps lie `words` apart.
struct Taps {
    // The weights have a fixed row of 2 * kReverbBins words per tap, but the history is packed:
    // with 258 words, tap 2 of word 10 lies at 526. `words` must therefore stay the same from
    // frame to frame.
    int32_t (*weightsQ28)[2 * kReverbBins];
    const int32_t* history;
    int words;
    int count;

    const int32_t* earlier(int tap, int word) const { return history + tap * words + word; }
};

void take_out_prediction(const Taps& taps, int word, const int32_t* spectrum, int32_t* direct)
{
    // The sums stay in 64 bits over all taps and are clipped once at the end, so a large partial
    // sum does no harm.
    int64_t re = spectrum[word];
    int64_t im = spectrum[word + 1];
    for (int tap = 0; tap < taps.count; ++tap) {
        const Complex64 tail = product(taps.weightsQ28[tap] + word, taps.earlier(tap, word));
        re -= tail.re >> kWeightBits;
        im -= tail.im >> kWeightBits;
    }
    direct[word] = sat32(re);
    direct[word + 1] = sat32(im);
}

// Expects in `direct` the residual of the old weights; its power stands for what the filter cannot
// explain. With variance 0.5, history power 4 and residual power 2, the gain is 0.5 / (0.5 * 4 +
// 2) = 0.125.
void adapt(const Taps& taps, int word, const int32_t* direct, int32_t& variance_q31)
{
    int64_t history_power = 0;
    for (int tap = 0; tap < taps.count; ++tap) {
        const int32_t* const earlier = taps.earlier(tap, word);
        history_power = add64(history_power, power64(earlier[0], earlier[1]));
    }
    const int64_t uncertain_power = scale64(history_power, variance_q31);
    const Reciprocal gain(variance_q31, add64(uncertain_power, power64(direct[word], direct[word + 1])));
    for (int tap = 0; tap < taps.count; ++tap) {
        const Complex64 gradient = product_with_conjugate(direct + word, taps.earlier(tap, word));
        int32_t* const weight = taps.weightsQ28[tap] + word;
        weight[0] = add32(weight[0], gain.times(gradient.re, kWeightBits));
        weight[1] = add32(weight[1], gain.times(gradient.im, kWeightBits));
    }
    // In that example the learnt part is 0.125 * 2 = 0.25, before the table scales it by the
    // number of taps, which must be at least 1.
    const int32_t learnt_q31 =
        mul_round_q31(gain.times(uncertain_power, 31), Zelvo_MMHF_OneCentB[static_cast<size_t>(taps.count - 1)]);
    // The lower limit keeps the gain from dying out, so the weights can still follow a changed
    // room.
    variance_q31 = std::clamp(variance_q31 - learnt_q31 + kProcessNoiseQ31, kLeastVarianceQ31, kMostVarianceQ31);
}

}  // namespace

void mmhf_fixed::reverberation_gains(AudioMmhfState& state, const int32_t* main, const int32_t* magnitudes, int bins,
                                     int16_t* gain_q15, ReverbWork& work)
{
    const int words = 2 * bins;
    int32_t* const delay_line = state.reverb.delayLine;
    // Must run before the shift below: the front of the delay line is still the frame kReverbTaps
    // back, and tap t sees the one t frames older.
    Zelvo_MMHF_Reverb(&state, delay_line, main, kReverbTaps, words, work.direct, nullptr);
    std::copy_n(main, words, std::shift_left(delay_line, delay_line + kReverbTaps * words, words));

    AudioCommonQuickAmplitude(work.direct, static_cast<uint32_t>(bins), kMagnitudeBits - kExponent, work.magnitude);
    AudioCommonVecvec2sLdivideQ(work.magnitude, magnitudes, 15, bins, gain_q15);
}

extern "C" {

void Zelvo_MMHF_FilterKalmanABF_Reverb(const AudioMmhfState* /*state*/, ReverbFilter* filter, const int32_t* spectrum,
                                       const int32_t* history, int32_t words, int32_t /*unused*/, int32_t taps,
                                       int32_t* direct, void* /*work*/)
{
    const Taps all = {filter->weightsQ28, history, words, taps};
    for (int word = 0; word + 1 < words; word += 2) {
        // The first pass gives the error to learn from, the second the output with the weights
        // just improved.
        take_out_prediction(all, word, spectrum, direct);
        adapt(all, word, direct, filter->varianceQ31[word / 2]);
        take_out_prediction(all, word, spectrum, direct);
    }
}

void Zelvo_MMHF_Reverb(AudioMmhfState* state, const int32_t* delayed, const int32_t* spectrum, int32_t taps,
                       int32_t words, int32_t* direct, void* work)
{
    int32_t* const history = state->reverb.history;
    // Frees tap 0 for the newest delayed frame and drops the oldest.
    std::shift_right(history, history + taps * words, words);
    std::copy_n(delayed, words, history);
    // The filter writes only `words` words; the rest must read as zero.
    std::fill_n(direct, 2 * kBinRoom, 0);
    Zelvo_MMHF_FilterKalmanABF_Reverb(state, &state->reverb, spectrum, history, words, /*unused=*/0, taps, direct,
                                      work);
}

}  // extern "C"
