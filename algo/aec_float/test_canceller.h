// The canceller between buffers like the chain's, for tests and benchmarks. Every buffer
// has exactly its promised size, so that the address sanitizer sees a step beyond it.
#pragma once

#include <deque>
#include <vector>

#include "algo/aec_float/state.h"
#include "algo/common/test_modules.h"
#include "algo/common/test_signals.h"
#include "algo/float_frame/windows.h"

namespace aec_float {

inline AudioVqeAecParams defaults_for_one_reference()
{
    AudioVqeAecParams params = AUDIO_VQE_AEC_CFG_TAB;
    // With one reference, 0 is the only valid index, so the second stage has to share it with the
    // first.
    params.nlmsRef[1] = params.klmRef[1] = 0;
    return params;
}

struct TestCanceller {
    struct Shape {
        int16_t frame = 256;  // or 160
        uint8_t mics = 1;
        uint8_t refs = 1;
        int bands = 1;
    };

    // The energy of each frame's lowest band, of the last microphone.
    struct Energies {
        std::vector<double> mic, main, second;
    };

    explicit TestCanceller(Shape its_shape)
        : shape(its_shape),
          fft(shape.frame == 160 ? 512 : 1024),
          memory(AudioVqeAecGetSize() / 8),
          scratch(static_cast<size_t>((shape.mics + 5) * (fft + 2))),
          state(*reinterpret_cast<AudioVqeAecState*>(memory.data()))
    {
        // Init comes before anything that uses the state, analyse included, which borrows its
        // transform. Without the other constructor the values set by Init remain until a test
        // calls SetParams.
        require_ok(AudioVqeAecInit(&state, shape.refs, shape.mics, shape.mics, fft, shape.frame));
        mics.bandMode = shape.bands > 1;
        for (int band = 0; band < shape.bands; ++band) {
            for (int mic = 0; mic < shape.mics; ++mic) {
                mics.entries[mic][band] = buffer(fft + 2);
                out.entries[kSetA + mic][band] = buffer(fft + 2);
                out.entries[kSetB + mic][band] = buffer(fft + 2);
            }
            for (int ref = 0; ref < shape.refs; ++ref) {
                // A reference goes in as one frame of samples, while microphones go in as spectra;
                // the canceller writes the reference's spectrum to the entry below.
                refs.entries[ref][band] = buffer(shape.frame);
                refs.entries[kReferenceSpectra + ref][band] = buffer(fft + 2);
            }
        }
    }
    TestCanceller(Shape its_shape, const AudioVqeAecParams& params) : TestCanceller(its_shape)
    {
        require_ok(AudioVqeAecSetParams(&state, &params));
    }

    // Hands back the status, so that a test can expect a refusal; step insists on success instead.
    int32_t apply() { return AudioVqeAecApply(&state, &mics, &refs, &out, scratch.data()); }

    // Counts whole frames only: 3 s are 48000 samples, or 187 frames of 256.
    size_t frames_in(double seconds) const { return signals::samples_in(seconds, kRateHz) / shape.frame; }

    // The spectrum of the window that ends with that frame.
    void analyse(const signals::Signal& signal, size_t frame, float* spectrum)
    {
        const float* const window = fft == 512 ? AUDIO_VQE_VOICE_WA_512.data() : AUDIO_VQE_VOICE_WA_1024.data();
        // Negative while the window reaches back before the signal: with a window of 1024 the
        // first frame of 256 starts at -768. Those samples count as silence.
        const auto first = static_cast<ptrdiff_t>((frame + 1) * shape.frame) - state.winLen;
        for (int i = 0; i < fft + 2; ++i) {
            // The test for winLen comes first, so neither table nor signal is read beyond the
            // window; the rest is padded with zeros.
            spectrum[i] = i < state.winLen && first + i >= 0 ? window[i] * signal[first + i] : 0.0f;
        }
        to_spectrum(state.fft, spectrum);
    }

    // Each signal must reach to the end of this frame, as nothing here checks it. Buffers of
    // channels that are not passed keep what they held.
    void step(const std::vector<signals::Signal>& microphones, const std::vector<signals::Signal>& references,
              size_t frame)
    {
        for (size_t mic = 0; mic < microphones.size(); ++mic) {
            analyse(microphones[mic], frame, mics.entries[mic][0]);
        }
        for (size_t ref = 0; ref < references.size(); ++ref) {
            std::copy_n(&references[ref][frame * shape.frame], shape.frame, refs.entries[ref][0]);
        }
        require_ok(apply());
    }

    // The first microphone sets the number of frames, and a remainder shorter than a frame is
    // dropped. References must be at least as long. State carries over from one call to the next.
    Energies play(const std::vector<signals::Signal>& microphones, const std::vector<signals::Signal>& references)
    {
        Energies energies;
        const size_t last = microphones.size() - 1;
        for (size_t frame = 0; frame < microphones[0].size() / shape.frame; ++frame) {
            step(microphones, references, frame);
            energies.mic.push_back(energy(mics.entries[last][0]));
            energies.main.push_back(energy(out.entries[kSetA + last][0]));
            energies.second.push_back(energy(out.entries[kSetB + last][0]));
        }
        return energies;
    }

    double energy(const float* spectrum) const
    {
        double sum = 0;
        // Stops before the last two floats of the spectrum, for input and outputs alike, so that
        // their ratio stays fair.
        for (int i = 0; i < fft; ++i) {
            sum += static_cast<double>(spectrum[i]) * spectrum[i];
        }
        return sum;
    }

    // How far `after` is below `before` between two times, dB; no number if any frame was none.
    double loss_db(const std::vector<double>& before, const std::vector<double>& after, double from_s,
                   double to_s) const
    {
        double sum_before = 0;
        // Keeps a perfectly silent output from dividing by zero. Energies of 100 before and 1
        // after give 20 dB.
        double sum_after = 1e-30;
        for (size_t frame = frames_in(from_s); frame < frames_in(to_s); ++frame) {
            // Access by at() throws if the time asked for lies beyond what was played.
            sum_before += before.at(frame);
            sum_after += after.at(frame);
        }
        return 10 * std::log10(sum_before / sum_after);
    }

    const Shape shape;
    // The order of these members matters: fft follows from shape, scratch from both, and state
    // refers into memory.
    const int16_t fft;
    std::vector<uint64_t> memory;
    std::vector<float> scratch;
    // A copy of this object would still refer to the first one's state and buffers.
    AudioVqeAecState& state;
    VqeFreqData mics = {}, refs = {}, out = {};

private:
    // The floats start at zero. The entries hold bare pointers, which stay valid because buffers_
    // only grows and lives as long as the object.
    float* buffer(int floats) { return buffers_.emplace_back(static_cast<size_t>(floats)).data(); }

    std::deque<std::vector<float>> buffers_;
};

}  // namespace aec_float
