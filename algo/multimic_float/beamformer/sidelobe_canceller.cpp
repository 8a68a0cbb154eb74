// Takes out of the centre beam what the side beams know of other sources.
//
//   first side ───(−)── blocked ──► cancelling ─┐
//            blocking ▲                         ▼
//   centre ───────────┼────────────────────────(−)──(−)──► refined centre
//            blocking ▼                              ▲
//   second side ──(−)── blocked ──► cancelling ──────┘
//
// The blocking filters learn while the talker is in his sector, the cancelling ones
// while somebody else is louder. No filter may make a bin louder than it was.
#include <algorithm>
#include <cmath>

#include "algo/common/float/lanes.h"
#include "algo/float_frame/idioms.h"
#include "algo/multimic_float/beamformer/state.h"

using namespace mic_array;

namespace {

constexpr float kHarmonicRatio = 3.0f;   // of a harmonic's power over that of its valleys
constexpr float kDominance = 2.0f;       // of one beam's power over another's
constexpr int kSideDominanceBins = 200;  // at both FFT lengths: up to 6.25 or 3.1 kHz

// Of the caller's weights.
constexpr float kTrustedWeight = 0.6f;
constexpr float kFadingWeight = 0.2f;

constexpr float kErrorRate = 0.15f;  // per frame and step
constexpr float kLeastUncertainty = 0.01f;
constexpr float kUncertaintyFall = 0.5f;  // times the error's power over the filter's divisor
constexpr float kUncertaintyGrowth = 0.0001f;

constexpr Beam kSides[] = {kFirstSide, kSecondSide};

void choose_steps(const BeamformState& state, const float* weights, bool in_sector,
                  BeamformCancellerWork& __restrict work)
{
    const int bins = state.bins;
    for (int k = 0; k < bins; ++k) {
        const float centre = work.beamPower[kCentre][k];
        const float side = std::max(work.beamPower[kFirstSide][k], work.beamPower[kSecondSide][k]);
        const bool trusted = weights[k] > kTrustedWeight;
        const bool centre_dominates = trusted & (centre > kDominance * side);
        const bool side_dominates = trusted & (side > kDominance * centre) & (k < kSideDominanceBins);
        work.blockingStep[k] = in_sector & ((state.harmonics.harmonicMask[k] != 0) | centre_dominates);
        work.sideDominates[k] = side_dominates;
        work.cancellingStep[k] = static_cast<uint8_t>(weights[k] >= kTrustedWeight ? !in_sector + side_dominates : 0);
    }
}

float limiting_gain(float power, float limit)
{
    return std::sqrt(std::min(power, limit) / power);
}

// Where the side beam dominates it holds little of the talker, and serves as it is.
void shape_reference(const float* side, const float* side_power, const float* weights, const uint8_t* side_dominates,
                     const float* blocked_power, int bins, float* __restrict blocked)
{
    for (int k = 0; k < bins; ++k) {
        const float limiting = limiting_gain(blocked_power[k], side_power[k]);
        const float gain = weights[k] < kFadingWeight ? weights[k] : limiting;
        const float side_re = side[2 * k];
        const float side_im = side[2 * k + 1];
        blocked[2 * k] = side_dominates[k] != 0 ? side_re : gain * blocked[2 * k];
        blocked[2 * k + 1] = side_dominates[k] != 0 ? side_im : gain * blocked[2 * k + 1];
    }
}

void limit_power(const float* limit, int bins, float* __restrict spectrum, float* __restrict power)
{
    for (int k = 0; k < bins; ++k) {
        const float gain = limiting_gain(power[k], limit[k]);
        spectrum[2 * k] *= gain;
        spectrum[2 * k + 1] *= gain;
        power[k] = std::min(power[k], limit[k]);
    }
}

ComplexX4 load_parts(const BeamformFilter::Parts& parts, int k)
{
    return {load4(parts.re + k), load4(parts.im + k)};
}

void store_parts(BeamformFilter::Parts& parts, int k, ComplexX4 value)
{
    store4(parts.re + k, value.re);
    store4(parts.im + k, value.im);
}

}  // namespace

extern "C" {

void AudioCalPow(const float* spectrum, float* power, int32_t bins)
{
    for (int k = 0; k < bins; ++k) {
        power[k] = float_frame::bin_power(spectrum, k) + kLeastPower;
    }
}

void Zelvo_Adaptive_Filter(const BeamformState* state, BeamformFilter* filter, const float* desired, const float* input,
                           const uint8_t* step, float* error, float* error_power)
{
    const int bins = state->bins;
    for (int k = 0; k < bins; k += 4) {
        const ComplexX4 x[kTaps] = {load_complex4(input + 2 * k), load_parts(filter->input[0], k),
                                    load_parts(filter->input[1], k)};
        ComplexX4 w[kTaps];
        ComplexX4 e = load_complex4(desired + 2 * k);
        FloatX4 input_power = splat4(0.0f);
        for (int tap = 0; tap < kTaps; ++tap) {
            store_parts(filter->input[tap], k, x[tap]);
            w[tap] = load_parts(filter->weight[tap], k);
            e.re -= w[tap].re * x[tap].re - w[tap].im * x[tap].im;
            e.im -= w[tap].re * x[tap].im + w[tap].im * x[tap].re;
            input_power += x[tap].re * x[tap].re + x[tap].im * x[tap].im;
        }
        const FloatX4 power = e.re * e.re + e.im * e.im;
        store_complex4(error + 2 * k, e);
        store4(error_power + k, power + kLeastPower);

        const FloatX4 mu = to_float4(IntX4{step[k], step[k + 1], step[k + 2], step[k + 3]});
        const FloatX4 rate = kErrorRate * mu;
        const FloatX4 smoothed = rate * power + (1.0f - rate) * load4(filter->errorPower + k);
        const FloatX4 uncertainty = max4(load4(filter->uncertainty + k), splat4(kLeastUncertainty));
        // The step goes in first: in a resting bin without input, the error over the
        // divisor alone would be infinite.
        const FloatX4 gain = mu / max4(input_power + smoothed / uncertainty, splat4(kLeastPower));
        for (int tap = 0; tap < kTaps; ++tap) {
            store_parts(filter->weight[tap], k,
                        {w[tap].re + gain * (x[tap].re * e.re + x[tap].im * e.im),
                         w[tap].im + gain * (x[tap].re * e.im - x[tap].im * e.re)});
        }
        store4(filter->errorPower + k, smoothed);
        store4(filter->uncertainty + k,
               uncertainty - kUncertaintyFall * uncertainty * power * gain + kUncertaintyGrowth * mu);
    }
}

void Zelvo_BF_GSC(BeamformState* state, const Spectrum* beams, const float* weights, int32_t in_sector,
                  BeamformCancellerWork* work)
{
    const int bins = state->bins;
    for (int beam = 0; beam < kBeams; ++beam) {
        AudioCalPow(beams[beam], work->beamPower[beam], bins);
    }
    AudioVoiceHarmonicsTrack(&state->harmonics, work->beamPower[kCentre], &work->harmonics, kHarmonicRatio);
    choose_steps(*state, weights, in_sector != 0, *work);

    for (int i = 0; i < 2; ++i) {
        Zelvo_Adaptive_Filter(state, &state->blocking[i], beams[kSides[i]], beams[kCentre], work->blockingStep,
                              work->blocked[i], work->blockedPower[i]);
        shape_reference(beams[kSides[i]], work->beamPower[kSides[i]], weights, work->sideDominates,
                        work->blockedPower[i], bins, work->blocked[i]);
    }

    Zelvo_Adaptive_Filter(state, &state->cancelling[0], beams[kCentre], work->blocked[0], work->cancellingStep,
                          work->halfCancelled, work->cancelledPower[0]);
    limit_power(work->beamPower[kCentre], bins, work->halfCancelled, work->cancelledPower[0]);
    Zelvo_Adaptive_Filter(state, &state->cancelling[1], work->halfCancelled, work->blocked[1], work->cancellingStep,
                          state->cancelled, work->cancelledPower[1]);
    limit_power(work->cancelledPower[0], bins, state->cancelled, work->cancelledPower[1]);
}

}  // extern "C"
