// The post filter's order, and its first two opinions on the ratio of near talker to echo.
#include "algo/aec_fixed/state.h"
#include "algo/common/fixed/fixblocks.h"

using namespace aec_fixed;

namespace {

constexpr int32_t kFirstRatioShareQ31 = 429496729;  // 0.2, against the harmonics' ratio

struct Work {
    int16_t gainQ15[kMaxBins];
    int32_t xiQ15[kMaxBins];
    int32_t spectra[kCepstrumWorkWords];
};
static_assert(sizeof(Work) <= kWorkBytes);
static_assert(kMaxBins / 2 % kBlockValues == 0, "the bins of both bands are whole blocks");

}  // namespace

// Blends the last frame's output power with what this frame's error has beyond the echo, and
// divides by the echo, which counts as at least 1 to keep the divisor from being 0. With equal
// weights, an echo of 100, an error power of 500 and a previous power of 200 give 300 / 100, or
// 98304 in Q15.
void AecDecisionDirected2(const AudioAecState* state, int32_t* xi_q15, const int32_t* error, const int64_t* res_echo,
                          const int64_t* previous_power)
{
    const int bins = state->binCount;
    const int32_t keep_q31 = state->post.ddAlpha;
    const int32_t least_q15 = state->post.xiMin;
    for (int k = 0; k < bins; ++k) {
        const int64_t echo = std::max<int64_t>(res_echo[k], 1);
        const int64_t excess = std::max<int64_t>(power_at(error, k) - echo, 0);
        xi_q15[k] = std::max(ratio32(blended(previous_power[k], excess, keep_q31), echo, 15), least_q15);
    }
}

void AecGainCalculation2(const AudioAecState* state, const int32_t* xi_q15, int16_t* gain_q15)
{
    const int32_t least_q15 = state->post.postGainMin;
    for (int first = 0; first < state->binCount; first += kBlockValues) {
        int32_t xi_plus_1_q15[kBlockValues];
        for (int k = 0; k < kBlockValues; ++k) {
            // The upper limit leaves room for adding 1, here 32767, without overflow; the lower
            // one keeps the divisor above 0.
            xi_plus_1_q15[k] = std::clamp(xi_q15[first + k], 0, kMax32 - kMax16) + kMax16;
        }
        Recips recips;
        make_recips(xi_plus_1_q15, kBlockValues, recips);
        uint32_t halves[kBlockValues];  // of the gain's last place
        for (int k = 0; k < kBlockValues; ++k) {
            const uint32_t xi = static_cast<uint32_t>(xi_plus_1_q15[k] - kMax16) << recips.shift[k];
            halves[k] = static_cast<uint32_t>((uint64_t{xi} * recips.value_q30[k]) >> 45);
        }
        for (int k = 0; k < kBlockValues; ++k) {
            // halves has one bit more than the gain, so adding 1 before the shift rounds. A ratio
            // of 1 gives 16384; a very large one may round to 32768, which sat16 brings back to
            // 32767.
            gain_q15[first + k] = sat16(std::max(static_cast<int32_t>((halves[k] + 1) >> 1), least_q15));
        }
    }
}

void AecHarmonicRestore2(const AudioAecState* state, void* work, int32_t* xi_q15, const int32_t* speech,
                         const int64_t* res_echo)
{
    auto* const harmonics = static_cast<int32_t*>(work);
    std::copy_n(speech, state->fftLen, harmonics);
    rectify(harmonics, state->fftLen, true);
    for (int k = 0; k < state->binCount; ++k) {
        // The signal's negative half is what its positive half leaves of it.
        const int64_t negative_half =
            power64(sub32(speech[2 * k], harmonics[2 * k]), sub32(speech[2 * k + 1], harmonics[2 * k + 1]));
        // 14 bits instead of 15 halve the sum of both powers while the result stays in Q15.
        const int32_t half_ratio_q15 = ratio32(add64(negative_half, power_at(harmonics, k)), res_echo[k], 14);
        xi_q15[k] = blend_q31(xi_q15[k], half_ratio_q15, kFirstRatioShareQ31);
    }
}

void AecPostFilter2(AudioAecState* state, void* work_area, const int64_t* res_echo, int16_t pitch_lag)
{
    Work& work = *static_cast<Work*>(work_area);
    const int bins = state->binCount;
    int32_t* const speech = state->frame.error;
    int32_t* const output = state->frame.weighted;
    int64_t* const previous_power = state->post.ddPrevPow;

    AecHnlmGain(state);
    // With no earlier output, the echo itself stands in, so the first frame's previous power
    // amounts to a ratio of 1.
    if (state->frameCount == 1) {
        std::copy_n(res_echo, bins, previous_power);
    }
    AecDecisionDirected2(state, work.xiQ15, state->frame.error, res_echo, previous_power);
    AecGainCalculation2(state, work.xiQ15, work.gainQ15);
    apply_gains(work.gainQ15, output, work.spectra, 0, bins);
    // The next frame's ratio builds on the output after this first gain, not the final one. It
    // must be saved here, since work.spectra is scratch space for the steps below.
    for (int k = 0; k < bins; ++k) {
        previous_power[k] = power_at(work.spectra, k);
    }

    if (pitch_lag != 0) {
        apply_gains(work.gainQ15, state->frame.error, speech, 0, bins);
        AecHarmonicRestore2(state, work.spectra, work.xiQ15, speech, res_echo);
        AecGainCalculation2(state, work.xiQ15, work.gainQ15);
    }

    // speech shares its memory with the frame's error, which is overwritten here. output keeps the
    // ungained spectrum until AecPostMultGain, so the gains of the stages don't multiply up.
    apply_gains(work.gainQ15, output, speech, 0, bins);
    AecCepstralPrioriSnrOrsa2(state, work.spectra, work.xiQ15, speech, res_echo);
    AecGainCalculation2(state, work.xiQ15, work.gainQ15);

    AecHighFreqProc2(work.gainQ15, AecPostGetEcho(state), bins);
    AecPostCalcGain(state, work.gainQ15);
    AecPostMultGain(state, work.gainQ15, output);
}
