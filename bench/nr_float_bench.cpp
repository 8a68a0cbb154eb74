// One frame of the float noise reducers, dereverberations and music detector at
// 16 kHz, as a share of real time on one core. The networks have random weights.
// "Silence" comes after speech, when the states have decayed as far as floats go.
#include <benchmark/benchmark.h>

#include <functional>
#include <string>

#include "algo/nr_float/dereverb/multichannel.h"
#include "algo/nr_float/dereverb/wpe.h"
#include "algo/nr_float/music/music_detection.h"
#include "algo/nr_float/neural/test_weights.h"
#include "algo/nr_float/test_frames.h"
#include "algo/nr_float/wiener/wiener_nr.h"
#include "bench/real_time.h"
#include "phone/sets.h"

namespace {

using namespace nr_test;

constexpr size_t kStateBytes = 1 << 20;  // enough for each
constexpr int kFramesToDecay = 3000;

struct Bench {
    Bench(benchmark::State& benchmark_state, int fft_length, bool in_silence)
        : state(benchmark_state), fft(fft_length), silent(in_silence)
    {
        const signals::Signal talker = signals::speech(kRate, 3, 1, -26);
        for (const uint32_t mic : {0, 1}) {
            const signals::Signal heard = signals::heard_in({mic + 1, 1, 0.4, 0}, talker, kRate);
            frames[mic] = frames_of(signals::mix(heard, signals::noise(kRate, 3, mic, -45, 0.9)), fft);
            data.entries[kSetA + mic][0] = data.entries[kSetB + mic][0] = spectra[mic].data();
        }
        data.gains[0] = gains.data();
    }

    void run(const std::function<int32_t()>& frame)
    {
        size_t count = 0;
        int32_t errors = 0;
        const auto step = [&] {
            for (const int mic : {0, 1}) {
                if (silent && count >= frames[0].size()) {
                    std::ranges::fill(spectra[mic], 0.0f);
                } else {
                    std::ranges::copy(frames[mic][count % frames[0].size()], spectra[mic].begin());
                }
            }
            count++;
            errors |= frame();
        };
        while (count < frames[0].size() + (silent ? kFramesToDecay : 0)) {
            step();
        }
        const double start = cpu_seconds();
        for (auto _ : state) {
            step();
        }
        report_share_of_real_time(state, cpu_seconds() - start, static_cast<double>(hop_of(fft)) / kRate);
        if (errors != 0) {
            state.SkipWithError("failed");
        }
    }

    benchmark::State& state;
    int fft;
    bool silent;
    Frames frames[2];
    Frames spectra = Frames(2, Spectrum(1026));
    std::vector<float> gains = std::vector<float>(512, 1.0f);
    VqeFreqData data = {};
    Block memory = Block::state(kStateBytes);
    Block scratch = Block::scratch(kAiNrScratchFloats * sizeof(float));
};

template <uint8_t kMics>
void wiener(Bench& bench)
{
    auto* const state = bench.memory.as<PmwfState>();
    alignas(8) PmwfParams params = example_phone::loudspeaker(kRate).wienerNr;
    params.micsUsed = kMics;
    AudioVoicePmwfInit(state, kMics, kRate, static_cast<int16_t>(bench.fft));
    AudioVoicePmwfSetParams(state, &params);
    bench.run([&] { return AudioVoicePmwfApply(state, nullptr, &bench.data, kMics, 0, bench.scratch.as<void>()); });
}

template <int kMics>
void wpe(Bench& bench)
{
    auto* const state = bench.memory.as<WpeDrbState>();
    alignas(8) const WpeDrbParams params = {6, 10};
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
                   {"multichannel dereverberation, two microphones", multichannel},
                   {"neural", neural},
                   {"music", music}};
    const struct {
        const char* name;
        int fft;
        bool silent;
    } sounds[] = {{"16 ms", 1024, false}, {"10 ms", 512, false}, {"16 ms, silence", 1024, true}};
    for (const auto& module : modules) {
        for (const auto& sound : sounds) {
            const std::string name = std::string("nr_float/") + module.name + "/" + sound.name;
            benchmark::RegisterBenchmark(name.c_str(), [module, sound](benchmark::State& state) {
                Bench bench(state, sound.fft, sound.silent);
                module.run(bench);
            });
        }
    }
    return true;
}

const bool g_registered = register_all();

}  // namespace
