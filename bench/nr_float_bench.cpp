// One frame of the float noise reducers, dereverberations and music detector at
// 16 kHz, as a share of real time on one core. The networks have random weights.
// "Silence" comes after speech, when the states have decayed as far as floats go.
// "Slowest frame" times each frame of that speech and of the way into that silence on its
// own: the share of its duration that the slowest takes, and which it is, counted from 1.
#include <benchmark/benchmark.h>

#include <chrono>
#include <functional>
#include <string>

#include "algo/float_frame/test_frames.h"
#include "algo/nr_float/dereverb/multichannel.h"
#include "algo/nr_float/dereverb/wpe.h"
#include "algo/nr_float/music/music_detection.h"
#include "algo/nr_float/neural/test_weights.h"
#include "algo/nr_float/wiener/wiener_nr.h"
#include "bench/real_time.h"
#include "phone/sets.h"

namespace {

using namespace float_test;

// Runs eight modules through five measurements each. A Bench makes the frames of two microphones
// and owns the state, the scratch memory and the record of pointers through which modules find
// their data. A module's function sets up its state in bench.memory, then gives run() a callback
// that processes the frame that load() has just put into `spectra`. Depending on the sound, run()
// times many frames together after a warm-up, or each frame by itself over several playings.
constexpr size_t kStateBytes = 1 << 20;  // enough for each
// These are 30 s at 10 ms a frame and 48 s at 16 ms.
constexpr size_t kFramesToDecay = 3000;
// More playings make it likelier that each frame is undisturbed in at least one of them.
constexpr int kPlayings = 5;

// kSpeech starts over at its end, while the other two go on with zeros. Only kSpeechThenSilence is
// timed frame by frame.
enum Sound { kSpeech, kSilence, kSpeechThenSilence };

struct Measurement {
    const char* name;
    int fft;
    Sound sound;
};

// `data` points into `spectra` and `gains`, so these must keep their storage as long as the Bench
// is in use. load() therefore overwrites the spectra in place and doesn't replace the vectors.
struct Bench {
    Bench(benchmark::State& benchmark_state, const Measurement& measurement)
        : state(benchmark_state), fft(measurement.fft), sound(measurement.sound)
    {
        const signals::Signal talker = signals::speech(kRate, 3, 1, -26);
        for (const uint32_t mic : {0, 1}) {
            const signals::Signal heard = signals::heard_in({mic + 1, 1, 0.4, 0}, talker, kRate);
            frames[mic] = frames_of(signals::mix(heard, signals::noise(kRate, 3, mic, -45, 0.9)), fft);
            // Sets A and B share one buffer per microphone, so a module finds the same frame in
            // either. The members declared below already exist here, as they are initialised
            // before the constructor's body.
            data.entries[kSetA + mic][0] = data.entries[kSetB + mic][0] = spectra[mic].data();
        }
        data.gains[0] = gains.data();
    }

    void run(const std::function<int32_t()>& frame)
    {
        // An error in any frame, the warm-up included, makes the result nonzero, but it is
        // reported only after the timing.
        if ((sound == kSpeechThenSilence ? time_each(frame) : time_all(frame)) != 0) {
            state.SkipWithError("failed");
        }
    }

    void load(size_t index)
    {
        for (const int mic : {0, 1}) {
            // With 300 frames, index 300 is frame 0 again for kSpeech and zeros for the other
            // sounds.
            if (sound != kSpeech && index >= frames[mic].size()) {
                std::ranges::fill(spectra[mic], 0.0f);
            } else {
                std::ranges::copy(frames[mic][index % frames[mic].size()], spectra[mic].begin());
            }
        }
    }

    double frame_seconds() const { return static_cast<double>(hop_of(fft)) / kRate; }

    // This and the next return the module's errors, or 0.
    int32_t time_all(const std::function<int32_t()>& frame)
    {
        size_t index = 0;
        int32_t errors = 0;
        // For speech the warm-up stops at the sound's end, so the timed loop begins at its first
        // frame again, with a module that has already adapted. For silence it stops 3000 frames
        // into the zeros.
        while (index < frames[0].size() + (sound == kSilence ? kFramesToDecay : 0)) {
            load(index++);
            errors |= frame();
        }
        const double start = cpu_seconds();
        for (auto _ : state) {
            // This copy is inside the timed stretch, unlike in time_each(), which loads before it
            // reads the clock.
            load(index++);
            errors |= frame();
        }
        report_share_of_real_time(state, cpu_seconds() - start, frame_seconds());
        return errors;
    }

    // Each playing starts from the same state, and a frame's time is its least in all of
    // them: what else the machine does is not the frame's fault.
    int32_t time_each(const std::function<int32_t()>& frame)
    {
        // Starting from infinity lets the first playing set each frame's time through std::min.
        std::vector<double> seconds(frames[0].size() + kFramesToDecay, HUGE_VAL);
        // run() is called after the module's initialisation and parameters, so this copy holds
        // them too. It goes back to the same address, which keeps pointers into the block valid.
        const std::vector<uint8_t> fresh(memory.as<uint8_t>(), memory.as<uint8_t>(kStateBytes));
        int32_t errors = 0;
        for (auto _ : state) {
            std::ranges::copy(fresh, memory.as<uint8_t>());
            for (size_t index = 0; index < seconds.size(); ++index) {
                load(index);
                // This is elapsed time, not the processor time of time_all(), so it also counts
                // interruptions. Taking the least of the playings removes them.
                const auto start = std::chrono::steady_clock::now();
                errors |= frame();
                const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
                seconds[index] = std::min(seconds[index], time.count());
            }
        }
        const auto slowest = std::ranges::max_element(seconds);
        // A slowest frame of 0.2 ms in 16 ms gives 1.25 %.
        state.counters["% of its duration"] = 100 * *slowest / frame_seconds();
        // Of equal times the first counts. A number above frames[0].size() means that the slowest
        // frame lies in the silence.
        state.counters["frame"] = static_cast<double>(slowest - seconds.begin() + 1);
        return errors;
    }

    benchmark::State& state;
    int fft;
    Sound sound;
    Frames frames[2];
    // Holds the longer transform's 513 bins as pairs, 1026 numbers; a shorter frame fills only the
    // beginning.
    Frames spectra = Frames(2, Spectrum(1026));
    std::vector<float> gains = std::vector<float>(512, 1.0f);
    VqeFreqData data = {};
    Block memory = Block::state(kStateBytes);
    Block scratch = Block::scratch(kAiNrScratchFloats * sizeof(float));
};

// The number of microphones is a template argument so that each variant is a plain function of a
// Bench, as the table in register_all() needs.
template <uint8_t kMics>
void wiener(Bench& bench)
{
    auto* const state = bench.memory.as<PmwfState>();
    alignas(8) PmwfParams params = example_phone::loudspeaker(kRate).wienerNr;
    // The example phone's set may use another number of microphones, so it is made to agree with
    // the one given to the initialisation and to each call.
    params.micsUsed = kMics;
    AudioVoicePmwfInit(state, kMics, kRate, static_cast<int16_t>(bench.fft));
    AudioVoicePmwfSetParams(state, &params);
    bench.run([&] { return AudioVoicePmwfApply(state, nullptr, &bench.data, kMics, 0, bench.scratch.as<void>()); });
}

template <int kMics, uint16_t kOrder = 10>
void wpe(Bench& bench)
{
    auto* const state = bench.memory.as<WpeDrbState>();
    alignas(8) const WpeDrbParams params = {6, kOrder};
    AudioVqeWpeDrbInit(state, kMics, bench.fft, kRate);
    AudioVqeWpeDrbSetParams(state, &params, kMics);
    Spectrum out(1026);
    bench.run([&] {
        return AudioVqeVoiceWpeDrbApply(state, &bench.data, kMics, 0, out.data(), bench.fft / 2 + 1,
                                        bench.scratch.as<float>());
    });
}

void multichannel(Bench& bench)
{
    auto* const state = bench.memory.as<DereverbState>();
    AudioVqeDereverbInit(state, 2, bench.fft);
    bench.run([&] { return AudioVqeVoiceDereverbApply(state, &bench.data, 2, 0, bench.scratch.as<float>()); });
}

void neural(Bench& bench)
{
    auto* const state = bench.memory.as<AiNrV2State>();
    // The weights live until run() has returned, so it doesn't matter whether the state copies
    // them or keeps the pointer.
    const std::vector<float> weights = random_noise_reduction_weights();
    AudioVqeVoiceAiNrV2Init(state);
    AudioVqeVoiceAiNrV2SetParam(state, weights.data());
    Frames mask(3, Spectrum(kAiNrPositions));
    bench.run([&] {
        return AudioVqeVoiceAiNrV2Apply(state, bench.spectra[0].data(), bench.spectra[1].data(), mask[0].data(),
                                        mask[1].data(), mask[2].data(), bench.scratch.as<float>()) |
               AudioVqeVoiceAiNrV2GainApply(bench.fft, &bench.data, mask[0].data(), mask[1].data());
    });
}

void music(Bench& bench)
{
    MusicDetectionState* state = nullptr;
    alignas(8) const MusicDetectionParams params = AUDIOVQE_MUSICDETECTION_PARAMS_TAB;
    const std::vector<float> weights = random_floats(kMusicWeightCount, 1, 0.2);
    // The state is laid into bench.memory, where time_each() can save and restore it.
    AudioVqeMusicDetectionCreate(&state, bench.memory.as<void>(), kStateBytes);
    AudioVqeMusicDetectionInit(state);
    if (AudioVqeMusicDetectionSetParams(state, &params, weights.data()) != 0) {
        bench.state.SkipWithError("refused");
        return;
    }
    float probability = 0;
    bench.run([&] { return AudioVqeMusicDetectionProcess(state, bench.spectra[0].data(), &probability); });
}

bool register_all()
{
    const struct {
        const char* name;
        void (*run)(Bench&);
    } modules[] = {{"Wiener, one microphone", wiener<1>},
                   {"Wiener, two microphones", wiener<2>},
                   {"WPE, one microphone", wpe<1>},
                   {"WPE, two microphones", wpe<2>},
                   {"WPE, two microphones, highest order", wpe<2, 20>},
                   {"multichannel dereverberation, two microphones", multichannel},
                   {"neural", neural},
                   {"music", music}};
    const Measurement measurements[] = {{"16 ms", 1024, kSpeech},
                                        {"10 ms", 512, kSpeech},
                                        {"16 ms, silence", 1024, kSilence},
                                        {"16 ms, slowest frame", 1024, kSpeechThenSilence},
                                        {"10 ms, slowest frame", 512, kSpeechThenSilence}};
    for (const auto& module : modules) {
        for (const Measurement& measurement : measurements) {
            const std::string name = std::string("nr_float/") + module.name + "/" + measurement.name;
            // The callback holds copies of both table rows, because it runs after this function
            // has returned and its arrays are gone. It builds a new Bench each time, so no state
            // passes from one benchmark to the next.
            auto* const each =
                benchmark::RegisterBenchmark(name.c_str(), [module, measurement](benchmark::State& state) {
                    Bench bench(state, measurement);
                    module.run(bench);
                });
            // One iteration here is a playing of the whole sound, so the count is fixed. The
            // others time one frame per iteration and leave the count to the library.
            if (measurement.sound == kSpeechThenSilence) {
                each->Iterations(kPlayings)->Unit(benchmark::kMillisecond);
            }
        }
    }
    return true;
}

const bool g_registered = register_all();

}  // namespace
