// The three fixed beams. Their nulls only hold for equal microphones, so each is first
// brought to the long-term level of the third, bin by bin.
#include <algorithm>
#include <cmath>

#include "algo/float_frame/idioms.h"
#include "algo/multimic_float/beamformer/state.h"

using namespace mic_array;

namespace {

// Indexes the third microphone, so the state must hold at least three.
constexpr int kReferenceMic = 2;
constexpr float kMagnitudeMemory = 0.97f;
constexpr float kLeastMagnitude = 1.0e-30f;

void follow_magnitude(const float* __restrict x, int bins, float* __restrict magnitude)
{
    for (int k = 0; k < bins; ++k) {
        const float now = std::sqrt(float_frame::bin_power(x, k));
        // The floor keeps each magnitude above zero, because match_level divides by it. A bin that
        // falls silent loses 3 percent per frame until it gets there.
        magnitude[k] = std::max(kMagnitudeMemory * magnitude[k] + (1.0f - kMagnitudeMemory) * now, kLeastMagnitude);
    }
}

void match_level(const float* x, const float* own, const float* wanted, int bins, float* __restrict matched)
{
    for (int k = 0; k < bins; ++k) {
        // The reference microphone divides by itself and passes with a gain of 1. One at half its
        // level gets a gain of 2.
        const float gain = wanted[k] / own[k];
        matched[2 * k] = gain * x[2 * k];
        matched[2 * k + 1] = gain * x[2 * k + 1];
    }
}

// Adds the conjugate of the weight times the input, so a weight of i turns an input of 1 into -i.
// The beam must be cleared before the first microphone.
void add_steered(const float* x, const float* w_re, const float* w_im, int bins, float* __restrict beam)
{
    for (int k = 0; k < bins; ++k) {
        beam[2 * k] += w_re[k] * x[2 * k] + w_im[k] * x[2 * k + 1];
        beam[2 * k + 1] += w_re[k] * x[2 * k + 1] - w_im[k] * x[2 * k];
    }
}

}  // namespace

extern "C" {

void Zelvo_BF_GetMicData(BeamformState* state, const float* const* spectra, Spectrum* matched)
{
    for (int mic = 0; mic < state->micCount; ++mic) {
        // All magnitudes are renewed first, or the microphones before the reference would be
        // matched to its level of the previous frame.
        follow_magnitude(spectra[mic], state->bins, state->magnitude[mic]);
    }
    for (int mic = 0; mic < state->micCount; ++mic) {
        match_level(spectra[mic], state->magnitude[mic], state->magnitude[kReferenceMic], state->bins, matched[mic]);
    }
}

void Zelvo_BF_SDB(const BeamformState* state, const Spectrum* matched, Spectrum* beams)
{
    // The steering table holds all real parts, beam by beam and microphone by microphone, then all
    // imaginary parts in the same order. That is why row runs on across beams without a reset.
    const int imaginary = kBeams * state->micCount * state->bins;
    const float* row = state->steering;
    for (int beam = 0; beam < kBeams; ++beam) {
        std::fill_n(beams[beam], state->fftLength, 0.0f);
        for (int mic = 0; mic < state->micCount; ++mic, row += state->bins) {
            add_steered(matched[mic], row, row + imaginary, state->bins, beams[beam]);
        }
    }
}

int16_t Zelvo_BF_Process(BeamformState* state, const float* const* spectra, BeamformWork* work)
{
    Zelvo_BF_GetMicData(state, spectra, work->matched);
    Zelvo_BF_SDB(state, work->matched, work->beams);
    int16_t angle = kBroadside;
    // The search gets the unmatched spectra, as it does its own calibration. Without it, or if it
    // refuses the microphone count, the answer stays kBroadside.
    if (state->cancellerOn == 1) {
        Zelvo_qel_tv_doa_Process(&state->direction, spectra, &angle, &work->direction);
    }
    return angle;
}

}  // extern "C"
