// The decision-directed Wiener gain. It runs twice in a frame, each time with a memory of its
// own: against the steady noise, to lay the harmonics bare, and against the final noise.
#include "algo/multimic_fixed/handsfree/bin_math.h"
#include "algo/multimic_fixed/handsfree/stages.h"

using namespace mmhf_fixed;

namespace {

// Turns power over noise into an a-priori ratio blended with the memory, then into the gain snr /
// (1 + snr), and scales both parts of each bin by it. The pass picks the memory and the floor.
void wiener_pass(AudioMmhfState& state, int32_t pass, int bins, const int64_t* noise, const int64_t* power,
                 const int32_t* spectrum, int32_t* enhanced, int32_t* posterior_q15, int32_t* prior_q15,
                 WienerWork& work)
{
    const Tuning& tuning = state.tuning;
    const bool first = pass == kFirstPass;
    WienerMemory& memory = first ? state.firstPass : state.finalPass;

    // The count is rounded up to an even one, 129 to 130, so these three arrays need room for one
    // more bin when bins is odd.
    Zelvo_MMHF_L64_divide_vec(power, noise, posterior_q15, 15, (bins + 1) & ~1);
    for (int k = 0; k < bins; ++k) {
        // Taking the maximum before the subtraction gives a bin quieter than the noise an excess
        // of zero, not a negative one.
        const int32_t excess_q15 = std::max(posterior_q15[k], kOneQ15) - kOneQ15;
        const int32_t snr_q15 =
            std::max(blend_q31(memory.snrQ15[k], excess_q15, tuning.snrKeepQ31), tuning.snrFloorQ15);
        // The first pass reports the ratio remembered from the frame before, so this has to be
        // read before the loop below overwrites it.
        prior_q15[k] = first ? memory.snrQ15[k] : snr_q15;
        work.priorPlusOneQ15[k] = add32(snr_q15, kOneQ15);
    }

    // A numerator in Q46 over a divisor in Q15 gives Q31: for a ratio of 3.0 the divisor is 4.0,
    // or 2^17, and the reciprocal 2^29, which is 0.25.
    AudioCommonSclvec2iLdivideQ(1, work.priorPlusOneQ15, 15 + 31, bins, work.reciprocalQ31);
    for (int k = 0; k < bins; ++k) {
        const int32_t floor_q31 = first ? tuning.firstPassFloorQ31 : q31_from_q15(state.limits.floorQ15[k]);
        // One minus the reciprocal is the gain, 0.75 for a ratio of 3.0. kMax32 takes the place of
        // 1.0, which Q31 can't hold.
        const int32_t gain_q31 = std::max(kMax32 - work.reciprocalQ31[k], floor_q31);
        enhanced[2 * k] = mul_round_q31(spectrum[2 * k], gain_q31);
        enhanced[2 * k + 1] = mul_round_q31(spectrum[2 * k + 1], gain_q31);
        // The final pass remembers the gain that is heard, which isn't known yet.
        if (first) {
            // The gain squared turns the noisy ratio into that of the enhanced bin: 4.0 at a gain
            // of 0.75 leaves 2.25 for the next frame.
            memory.snrQ15[k] = mul_round_q31(posterior_q15[k], mul_round_q31(gain_q31, gain_q31));
        }
    }
}

}  // namespace

// The tracker gets the spectrum that the first pass has cleaned, so the pass must run before it.
// The lag stays kNoLag unless the tracker sets it.
int16_t mmhf_fixed::find_harmonics(AudioMmhfState& state, int bins, const int64_t* noise, const int64_t* power,
                                   const int32_t* spectrum, uint8_t* flags, int32_t* enhanced, FirstPassWork& work)
{
    wiener_pass(state, kFirstPass, bins, noise, power, spectrum, enhanced, work.posteriorQ15, work.priorQ15,
                work.wiener);
    int16_t lag = kNoLag;
    Zelvo_MMHF_HarmonicsTracking_HIFI(&state.harmonics, enhanced, flags, &lag, &work.tracker);
    state.speech.harmonicsBelow2kHz = count_flags(flags, 0, kBinAt2kHz);
    return lag;
}

extern "C" {

void Zelvo_MMHF_NRGain_HIFI(AudioMmhfState* state, const int64_t* noise, const int64_t* power, const int32_t* spectrum,
                            int32_t* enhanced, int32_t* posterior_q15, int32_t* prior_q15, WienerWork* work,
                            int32_t pass)
{
    wiener_pass(*state, pass, state->bins(), noise, power, spectrum, enhanced, posterior_q15, prior_q15, *work);
}

// ---- For hosts: nothing in the library calls these ----

int16_t Zelvo_MMHF_PreNR_HIFI(AudioMmhfState* state, const int64_t* noise, const int64_t* power,
                              const int32_t* spectrum, uint8_t* flags, int32_t* enhanced, FirstPassWork* work)
{
    // This moves the first pass's memory on by one frame, as find_harmonics does.
    return find_harmonics(*state, state->bins(), noise, power, spectrum, flags, enhanced, *work);
}

}  // extern "C"
