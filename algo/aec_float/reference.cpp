// The far end's way into the canceller: the same window and FFT as the microphones
// get from the chain, an optional mix of two references, and the ring of past spectra.
#include <algorithm>

#include "algo/aec_float/state.h"
#include "algo/common/float/floatmath.h"
#include "algo/float_frame/windows.h"

using namespace aec_float;

namespace {

// Any other refMixMode, 0 included, leaves the spectra unmixed.
enum MixMode : uint8_t { kMixIntoFirst = 1, kMixIntoSecond = 2 };

// Works in the caller's buffers, so the steps after it see the mixture in one reference and the
// other one unchanged.
void mix_references(const AudioVqeAecState& state, float* const* spectra)
{
    const uint8_t mode = state.params.refMixMode;
    if (state.refCount < 2 || (mode != kMixIntoFirst && mode != kMixIntoSecond)) {
        return;
    }
    float* const into = spectra[mode == kMixIntoFirst ? 0 : 1];
    const float* const from = spectra[mode == kMixIntoFirst ? 1 : 0];
    const float gain = state.refMixGain;
    for (int i = 0; i < state.fftLen; ++i) {
        into[i] += gain * from[i];
    }
}

void push_into_ring(AudioVqeAecState& state, const float* const* spectra)
{
    // One step back per frame for all references together, before the copy, because past_spectrum
    // adds a spectrum's age to this position. With 20 slots, 0 wraps to 19.
    state.refRingPos = static_cast<int16_t>((state.refRingPos == 0 ? state.ringSlots : state.refRingPos) - 1);
    const int floats = spectrum_floats(state);
    for (int reference = 0; reference < state.refCount; ++reference) {
        std::copy_n(spectra[reference], floats, state.refRing[reference] + state.refRingPos * floats);
    }
}

float delayed_energy_db(const AudioVqeAecState& state)
{
    const int reference = state.params.refMixMode == kMixIntoSecond ? 1 : 0;
    // A delay beyond the longest one, 19 frames at 16 ms, counts as none.
    const int delay = state.refDelayFrames <= frames_of_longest_delay(state) ? state.refDelayFrames : 0;
    PerBin power;
    AudioVqeAecPowerFloat(past_spectrum(state, reference, delay), power.data(), state.binCount);
    // kTiny keeps the logarithm finite when the far end is silent.
    return 10.0f * approx::log10(band_sum(power.data(), 0, state.binCount - 1) + kTiny);
}

}  // namespace

void AudioVqeAecAddWin(AudioVqeAecState* state, const float* const* ref_frames, const float* const*,
                       float* const* ref_spectra)
{
    const int length = state->winLen;
    const float* const window = length == std::ssize(AUDIO_VQE_AEC_AF_WA16K_480) ? AUDIO_VQE_AEC_AF_WA16K_480.data()
                                                                                 : AUDIO_VQE_AEC_AF_WA16K_1024.data();
    for (int reference = 0; reference < state->refCount; ++reference) {
        float* const history = state->refHistory[reference];
        float* const spectrum = ref_spectra[reference];
        // The new frame takes the end of the history: with a window of 1024 and frames of 256,
        // samples 768 to 1023.
        std::copy_n(ref_frames[reference], state->frameLen, history + length - state->frameLen);
        for (int i = 0; i < length; ++i) {
            spectrum[i] = window[i] * history[i];
        }
        // The transform works in place, so whatever the buffer held beyond the window must go
        // first.
        std::fill(spectrum + length, spectrum + spectrum_floats(*state), 0.0f);
        to_spectrum(state->fft, spectrum);
    }
}

void AudioVqeAecChangeSignal(AudioVqeAecState* state, float* const* ref_spectra)
{
    // Mixing comes first so that the ring keeps mixed spectra, and measuring last because a delay
    // of 0 reads the one just stored.
    mix_references(*state, ref_spectra);
    push_into_ring(*state, ref_spectra);
    state->delayedRefDb = delayed_energy_db(*state);
}

void AudioVqeAecRefreshBuff(AudioVqeAecState* state)
{
    for (int reference = 0; reference < state->refCount; ++reference) {
        float* const history = state->refHistory[reference];
        // The ranges may overlap, which std::copy allows towards the front. The last frameLen
        // samples stay stale until AudioVqeAecAddWin overwrites them.
        std::copy(history + state->frameLen, history + state->winLen, history);
    }
}
