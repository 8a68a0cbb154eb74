// The reducer and the beamformer with their memory, and spectra to feed them: for
// tests and benchmarks.
#pragma once

#include <array>
#include <cmath>
#include <complex>
#include <limits>
#include <vector>

#include "algo/float_frame/test_frames.h"
#include "algo/multimic_float/beamformer/state.h"
#include "algo/multimic_float/reducer/stages.h"

namespace multimic_rigs {

using namespace float_test;

constexpr float kNoNumber = std::numeric_limits<float>::quiet_NaN();  // scratch may hold anything

// ---- The reducer ----

constexpr MmhfFloatParams kPlainParams = {.adaptiveFilterMode = 0,
                                          .levelRefDb = 60,
                                          .noiseRefDb = 30,
                                          .gainMapEnable = 0,
                                          .gainMapDepthDb = 20,
                                          .nnMaskThreshPct = 0,
                                          .snrFloorDb = 15,
                                          .spectralSmoothQ4 = 9000,
                                          .micNum = 2,
                                          .mmGainFloorDb = 20,
                                          .preNrGainFloorDb = 20,
                                          .musicHoldFrames = 0,
                                          .musicNoiseLevel = 0,
                                          .musicProbPct = 0};

// Works on its own copy, so kPlainParams stays as it is and calls can be nested to change several
// fields. The cast narrows silently: a value must fit the type of its field.
inline MmhfFloatParams with(MmhfFloatParams params, auto MmhfFloatParams::*field, int value)
{
    params.*field = static_cast<std::remove_reference_t<decltype(params.*field)>>(value);
    return params;
}

// Owns all the memory that the reducer works on, and keeps `data` pointing into its own vectors.
// The state lives on from one apply to the next, so a test that wants a fresh start needs a new
// rig.
struct Reducer {
    explicit Reducer(int fft_length = 512, const MmhfFloatParams& params = kPlainParams, int rate = kRate)
        : fft(fft_length)
    {
        // The state must be initialised before it can take parameters.
        require_ok(AudioVoiceMmhfInit(state(), 2, rate, fft, 480));
        require_ok(set(params));
        // A mask of ones takes nothing away; a test that wants the mask to act writes its own
        // values here.
        std::ranges::fill(shared.mask, 1.0f);
        data.bandMode = rate > kRate;
        data.gains[0] = speechMask.data();
        for (int mic = 0; mic < 2; ++mic) {
            for (int index = 0; index < kMaxBands; ++index) {
                // Real and imaginary parts of fft / 2 + 1 bins: 514 floats for 257 bins at a
                // length of 512. The next line keeps the bare pointer, so these vectors must not
                // be resized later.
                spectra[mic][index].resize(fft + 2);
                data.entries[kSetA + mic][index] = spectra[mic][index].data();
            }
        }
    }
    // A copy would have `data` pointing into the spectra of the original. This rules out moving as
    // well.
    Reducer(const Reducer&) = delete;

    // The vector holds 64-bit words because the state needs an alignment of 8 bytes.
    MmhfFloatState* state() { return reinterpret_cast<MmhfFloatState*>(memory.data()); }
    MmhfFloatBandState& band(int index = 0) { return state()->instances[index]; }

    int32_t set(const MmhfFloatParams& params, uint32_t neural_nr = 0)
    {
        // The caller's parameters may be aligned less strictly than this copy.
        alignas(8) const MmhfFloatParams aligned = params;
        return AudioVoiceMmhfSetParams(state(), &aligned, neural_nr);
    }
    int32_t apply(uint16_t channels = 2)
    {
        return AudioVoiceMmhfApply(state(), &shared, &data, channels, scratch.data());
    }
    // The same in every band.
    int32_t apply(const Spectrum& main, const Spectrum& second)
    {
        for (int index = 0; index < data.bands(); ++index) {
            // Copies into the existing storage rather than assigning the vector, so that the
            // pointers in `data` stay valid. The frames must not be longer than fft + 2 floats.
            std::ranges::copy(main, spectra[0][index].begin());
            std::ranges::copy(second, spectra[1][index].begin());
        }
        return apply();
    }
    // The main microphone's frames of one band.
    Frames run(const Frames& main, const Frames& second, int index = 0)
    {
        // `second` needs at least as many frames as `main`. The state is not reset, so a second
        // run continues where the first ended.
        Frames out;
        for (size_t frame = 0; frame < main.size(); ++frame) {
            require_ok(apply(main[frame], second[frame]));
            // The reducer writes its result over the main spectrum, and the next frame overwrites
            // that, so it is copied out here.
            out.push_back(spectra[0][index]);
        }
        return out;
    }

    int fft;
    std::vector<uint64_t> memory = std::vector<uint64_t>(kMmhfFloatStateBytes / 8);
    // NaN spreads through arithmetic, so a stage that reads scratch before writing it tends to
    // show up in the output.
    std::vector<float> scratch = std::vector<float>(kMmhfFloatScratchBytes / 4, kNoNumber);
    std::vector<float> speechMask = std::vector<float>(257, 1.0f);
    Spectrum spectra[2][kMaxBands];
    VqeSharedFloatArea shared{};
    VqeFreqData data{};
};

// ---- The beamformer ----

// By how much a plane wave from `degrees` is ahead at `place_m` on the array's axis.
inline std::complex<float> lead(double place_m, double degrees, double hz)
{
    // signals::sine counts in turns, and a quarter turn more makes it a cosine. From 0 degrees, a
    // place at 0.171 m is ahead by 1000 * 0.171 / 342 = half a turn at 1 kHz; from 90 degrees the
    // wave reaches every place at once.
    const double turns = hz * place_m * signals::sine(degrees / 360 + 0.25) / 342;
    return {static_cast<float>(signals::sine(turns + 0.25)), static_cast<float>(signals::sine(turns))};
}

struct Source {
    Frames frames;
    double degrees;
};

// For each frame, the spectrum at each microphone.
inline std::vector<Frames> heard_by_array(const std::vector<Source>& sources, int mics, double spacing_m)
{
    // Leaves out the last complex bin, so 514 floats become 512. The first source sets the size
    // for all: the others need at least as many frames, and as many floats in each.
    const size_t floats = sources[0].frames[0].size() - 2;
    // Starts at zero, since the sources are added up in place.
    std::vector<Frames> heard(sources[0].frames.size(), Frames(mics, Spectrum(floats)));
    for (const Source& source : sources) {
        for (int mic = 0; mic < mics; ++mic) {
            for (size_t i = 0; i < floats; i += 2) {
                const double hz = static_cast<double>(i / 2 * kRate) / static_cast<double>(floats);
                // The turn depends on microphone and bin but not on the frame, so it is worked out
                // once outside the innermost loop.
                const std::complex<float> turn = lead(mic * spacing_m, source.degrees, hz);
                for (size_t frame = 0; frame < heard.size(); ++frame) {
                    const float* const x = &source.frames[frame][i];
                    // A complex product: the turn shifts the phase of the bin and leaves its
                    // magnitude alone.
                    heard[frame][mic][i] += turn.real() * x[0] - turn.imag() * x[1];
                    heard[frame][mic][i + 1] += turn.real() * x[1] + turn.imag() * x[0];
                }
            }
        }
    }
    return heard;
}

// Delay-and-sum beams towards 30, 90 and 150 degrees.
inline std::vector<float> steering_for(int mics, double spacing_m)
{
    // The table has all real parts first, then all imaginary parts from this index on.
    const int imaginary = 3 * mics * kSteeringBins;
    std::vector<float> table(2 * imaginary);
    for (int i = 0; i < imaginary; ++i) {
        // Rows run through the microphones of one beam before the next beam begins. With 4
        // microphones, row 6 is microphone 2 of beam 1, which looks towards 30 + 1 * 60 = 90
        // degrees.
        const int row = i / kSteeringBins;
        const std::complex<float> turn = lead(row % mics * spacing_m, 30 + row / mics * 60, i % kSteeringBins * 15.625);
        // Divided by the number of microphones, so that contributions in phase add up to a gain of
        // 1.
        table[i] = turn.real() / static_cast<float>(mics);
        table[imaginary + i] = turn.imag() / static_cast<float>(mics);
    }
    return table;
}

// The counterpart of Reducer, with the same rules: it owns its memory, keeps its state between
// frames and cannot be copied.
struct Beamformer {
    Beamformer(int fft, const BeamformParams& params)
    {
        require_ok(AudioBeamformInit(state(), fft));
        // The steering is built from the same parameters that are set, with the spacing turned
        // from millimetres into metres, so table and microphone count agree.
        require_ok(set(params, steering_for(params.micCount, params.spacingMm / 1e3)));
    }
    Beamformer(const Beamformer&) = delete;

    BeamformState* state() { return reinterpret_cast<BeamformState*>(memory.data()); }

    int32_t set(const BeamformParams& params, const std::vector<float>& steering)
    {
        alignas(8) const BeamformParams aligned = params;
        return AudioBeamformSetParams(state(), &aligned, steering.data());
    }
    int32_t apply(const Frames& microphones, int32_t output = kBeamformCentre)
    {
        // The beamformer writes into its input, so it is given a copy and the caller's frames stay
        // intact.
        spectra = microphones;
        // Room for 8 microphones at most, as the transform below does not check; places without
        // one stay null.
        float* pointers[8] = {};
        std::ranges::transform(spectra, pointers, [](Spectrum& bins) { return bins.data(); });
        return AudioBeamformApply(state(), pointers, weights.data(), output, scratch.data());
    }
    // The centre beam.
    Frames run(const std::vector<Frames>& heard)
    {
        Frames out;
        for (const Frames& microphones : heard) {
            require_ok(apply(microphones));
            // The beam comes out in the place of the first microphone.
            out.push_back(spectra[0]);
        }
        return out;
    }

    std::vector<uint64_t> memory = std::vector<uint64_t>(kBeamformStateBytes / 8);
    std::vector<float> scratch = std::vector<float>(kBeamformScratchBytes / 4, kNoNumber);
    std::vector<float> weights = std::vector<float>(mic_array::kMostBins, 1.0f);
    Frames spectra;
};

}  // namespace multimic_rigs
