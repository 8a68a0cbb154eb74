// AGC, DRC and equaliser of the fixed-point chain at 16 kHz, as a share of real time on one core: the way
// back to time alone, then with one module at a time, then with all. The aim for all of them in both
// directions together is 0.6 %.
#include <benchmark/benchmark.h>

#include <ctime>

#include "algo/voice/level/test_stages.h"

namespace {

using namespace level_test;

enum Module { kAgc = 1, kDrc = 2, kEq = 4, kDynamicEq = 8, kLevelEq = 16, kCompressor = 32, kDeesser = 64 };
constexpr int kAll = 127;

void switch_on(Stages& stages, int modules)
{
    if ((modules & kAgc) != 0) {
        AudioAgcTuning agc = steady_agc(20);
        agc.targetQuarterDb = -12 * 4;
        agc.speechThresholdDb = -50;
        agc.gainStepCentiDb = 8;
        agc.toneShareQ7 = 90;
        stages.use(agc);
    }
    if ((modules & kDrc) != 0) {
        stages.use(AudioDrcParams{{-90, -60, -24, 0}, {-90, -56, -24, -12}, -55, 4, 20, 100, 0, 0, 0, 0});
    }
    if ((modules & kEq) != 0) {
        AudioEqFirTuning eq = flat_eq();
        eq.gainsDb[10] = 3;
        if ((modules & kDynamicEq) != 0) {
            eq.dynamic = {5, 0, {}, 0, 24, 1, 4};
        }
        if ((modules & kLevelEq) != 0) {
            eq.level.upperHz = {500, 2000, 4000};
            eq.level.regions[0] = {kAudioEqRegionLimitBins, 0, 0, 24, 0, 0, 8};
            eq.level.regions[2] = {kAudioEqRegionCurve, 12, 45, 20, 2, 0, 8};
        }
        stages.use(eq);
    }
    if (stages.direction == kDown && (modules & kCompressor) != 0) {
        stages.use(AudioDdrcParams{6, 10, -45});
    }
    if (stages.direction == kDown && (modules & kDeesser) != 0) {
        stages.use(AudioDeesserParams{96, 160, 210, 10, 32, 128});
    }
}

// The pre-processing is done beforehand.
struct Analysed {
    std::vector<int32_t> bins;
    int32_t exponent;
    AudioCommonPitchState pitch;
};

void run(benchmark::State& state, Direction direction, int modules)
{
    Stages stages(direction);
    switch_on(stages, modules);
    AudioCommonPitchState& pitch = direction == kUp ? stages.common().upPitch : stages.common().dnPitch;
    const std::vector<int16_t> talk = signals::to_int16(signals::followed_by(
        signals::mix(signals::speech(stages.rate, 4, 3, -26), signals::noise(stages.rate, 4.5, 1, -60)),
        signals::silence(stages.rate, 0.5)));
    std::vector<Analysed> frames;
    for (size_t at = 0; at < talk.size(); at += stages.frames.frame_len()) {
        const fixed_frame::Spectrum spectrum = stages.analyse(&talk[at]);
        frames.push_back({{spectrum.bins, spectrum.bins + stages.common().fftLen + 2}, spectrum.exponent, pitch});
    }

    size_t next = 0;
    const std::clock_t start = std::clock();
    for (auto _ : state) {
        const Analysed& frame = frames[next++ % frames.size()];
        pitch = frame.pitch;
        stages.finish({frame.bins.data(), frame.exponent});
    }
    const double seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    state.counters["% of real time"] = 100 * seconds / (0.01 * static_cast<double>(state.iterations()));
}

bool register_all()
{
    const std::pair<const char*, int> sets[] = {{"all off", 0},
                                                {"AGC", kAgc},
                                                {"DRC", kDrc},
                                                {"EQ", kEq},
                                                {"EQ, dynamic", kEq | kDynamicEq},
                                                {"EQ, level-dependent", kEq | kLevelEq},
                                                {"EQ, compressor", kEq | kCompressor},
                                                {"EQ, de-esser", kEq | kDeesser},
                                                {"AGC, DRC, EQ", kAgc | kDrc | kEq},
                                                {"all on", kAll}};
    for (const Direction direction : {kUp, kDown}) {
        for (const auto& [name, modules] : sets) {
            if (direction == kDown || modules == kAll || modules < kCompressor) {
                const std::string title =
                    std::string(direction == kUp ? "fixed level up/" : "fixed level down/") + name;
                benchmark::RegisterBenchmark(title.c_str(), run, direction, modules);
            }
        }
    }
    return true;
}

const bool kRegistered = register_all();

}  // namespace
