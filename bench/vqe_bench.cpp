// One frame of the float chains as a share of real time on one core: each chain
// plain and fully on, then plain with one stage at a time.
#include <benchmark/benchmark.h>

#include <cmath>

#include "algo/vqe/call_fixture.h"
#include "bench/real_time.h"

namespace {

// Times whole float chains on 16 ms frames, with the same frame of sound in each iteration. A
// benchmark keeps its own copy of a parameter blob, from which run() takes the frame's length and
// initialises one Direction. talk() fills the slots with a sine plus pseudo-random numbers, and
// its seed runs on from slot to slot so that their noise differs.
void talk(std::vector<int16_t>& frame, uint32_t& seed)
{
    for (size_t i = 0; i < frame.size(); ++i) {
        seed = seed * 1664525 + 1013904223;
        // The top 11 bits of the seed add 0 to 2047, so samples stay between -6000 and 8047 and
        // fit 16 bits.
        frame[i] = static_cast<int16_t>(6000 * std::sin(0.1 * static_cast<double>(i)) + (seed >> 21));
    }
}

void run(benchmark::State& state, const Blob& blob, bool up)
{
    constexpr double kFrameSeconds = 0.016;
    // Gives 256 samples at 16 kHz and 768 at 48 kHz, which both last kFrameSeconds.
    const size_t frame = static_cast<size_t>(read_param_blob(&blob.params).uplinkRate) / 1000 * 16;
    Direction direction = up ? Direction::uplink() : Direction::downlink();
    if ((up ? direction.init_up(blob) : direction.init_down(blob)) != 0) {
        state.SkipWithError("refused");
        return;
    }
    uint32_t seed = 1;
    for (const int slot : {0, 1, kVqeOutputSlot}) {
        talk(direction.frame(slot, frame), seed);
    }
    const std::vector<int16_t> speech = direction.frames[1];
    const double start = cpu_seconds();
    for (auto _ : state) {
        // Both vectors have the same size, so this copies samples without a new allocation. It is
        // part of the measured time.
        direction.frames[1] = speech;  // the pre-gain changes it
        const int32_t result = up ? direction.apply_up() : direction.apply_down();
        if (result != 0) {
            state.SkipWithError("failed");
            return;
        }
    }
    report_share_of_real_time(state, cpu_seconds() - start, kFrameSeconds);
}

void add(const std::string& name, const Blob& blob, bool up)
{
    // The blob is captured by value, since the callers pass temporaries that are gone when the
    // benchmark runs.
    benchmark::RegisterBenchmark(name.c_str(), [blob, up](benchmark::State& state) { run(state, blob, up); });
}

bool register_all()
{
    const struct {
        const char* name;
        uint16_t bits;
    } uplink[] = {{"echo canceller", kUpEchoCanceller},
                  {"Wiener filter", kUpWienerNr},
                  {"comfort noise with both", kUpEchoCanceller | kUpWienerNr | kUpComfortNoise},
                  {"AGC", kUpAgc},
                  {"DRC", kUpDrc},
                  {"EQ", kUpEq},
                  {"limiter", kUpLimiter},
                  {"DPGA", kUpDpga}},
      downlink[] = {{"Wiener filter", kDownWienerNr},
                    {"AGC", kDownAgc},
                    {"DRC", kDownDrc},
                    {"EQ", kDownEq},
                    {"limiter", kDownLimiter}};
    // Each rate gets a plain and a full chain per direction and 8 + 5 single stages, so 17
    // benchmarks, and 34 in all.
    for (const int32_t rate : {16000, 48000}) {
        const std::string khz = rate == 16000 ? "/16 kHz/" : "/48 kHz/";
        add("vqe uplink" + khz + "plain", plain_blob(rate), true);
        add("vqe uplink" + khz + "all", shaping_blob(rate), true);
        for (const auto& stage : uplink) {
            // Only the enable bits change, so the stage runs with the settings that it has in
            // "all".
            add("vqe uplink" + khz + stage.name, shaping_blob(rate).set(&ParamBlob::uplinkEnable, stage.bits), true);
        }
        add("vqe downlink" + khz + "plain", plain_blob(rate), false);
        add("vqe downlink" + khz + "all", shaping_blob(rate), false);
        for (const auto& stage : downlink) {
            Blob blob = shaping_blob(rate);
            // The downlink's enable bits are in an array, of which this sets the first element.
            blob.fields.downlinkEnable[0] = stage.bits;
            add("vqe downlink" + khz + stage.name, blob, false);
        }
    }
    return true;
}

const bool g_registered = register_all();

}  // namespace
