// A handset frame of the fixed-point chain as a share of real time on one core: each direction
// passing through, with nothing but a flat equaliser, with one module more, and as the example phone has it.
#include <benchmark/benchmark.h>

#include "algo/chain_fixed/test_chain.h"
#include "bench/real_time.h"
#include "phone/sets.h"

namespace {

// Runs the handset's chain in one direction, one frame per iteration, and reports the whole call's
// share of real time. Each benchmark has a function that makes its parameters, and run() builds a
// new TestChain from them. The conversation is made once and shared. A module's entry has the flat
// equaliser on as well, so its cost is the difference from the entry with that equaliser alone.
constexpr int kRate = 16000;
// Must agree with the rate and the duration: 16000 * 0.01 = 160 samples.
constexpr size_t kFrame = 160;
constexpr double kFrameSeconds = 0.01;
constexpr uint32_t kScratchBytes = 61440;  // as the entry layer gives

// Each talks for a while, then both, then nobody.
struct Conversation {
    // The far end talks from 0 to 2 s and the near end from 1.5 to 3.5 s. Both talk for half a
    // second, and the last half second has neither.
    Conversation()
    {
        const auto talker = [](uint32_t seed, double from_s, double level_db) {
            return signals::mix(
                signals::followed_by(signals::silence(kRate, from_s), signals::speech(kRate, 2, seed, level_db)),
                signals::silence(kRate, 4));
        };
        const signals::Signal far = talker(2, 0, -20);
        const signals::Signal near = talker(1, 1.5, -26);
        // talker_db scales only the near talker, not the echo or the noise. The second
        // microphone's -12 dB leaves about a quarter of the amplitude, and its own seed gives it
        // another echo path and other noise.
        const auto microphone = [&](uint32_t seed, double talker_db) {
            const signals::Signal echo = signals::heard_in({.seed = seed, .rt60_s = 0.03, .gain_db = -15}, far, kRate);
            return signals::to_int16(signals::mix(signals::mix(signals::scaled(near, talker_db), echo),
                                                  signals::noise(kRate, 4, seed, -52, 0.9)));
        };
        far_end = signals::to_int16(far);
        main_mic = microphone(1, 0);
        second_mic = microphone(2, -12);
    }
    std::vector<int16_t> far_end, main_mic, second_mic;
};

void run(benchmark::State& state, const AudioVoiceParams& params, bool up)
{
    // Made on the first run, before the clock starts, and only read after that.
    static const Conversation call;
    TestChain chain(params, voice_config(), kScratchBytes);
    int16_t main_mic[kFrame], second_mic[kFrame], far_end[kFrame], out[kFrame];
    // The chain gets these addresses once, and the loop refills the arrays behind them.
    chain.io.mic0 = main_mic;
    chain.io.mics = second_mic;
    chain.io.ref = far_end;
    size_t at = 0;
    const double start = cpu_seconds();
    for (auto _ : state) {
        std::copy_n(&call.main_mic[at], kFrame, main_mic);
        std::copy_n(&call.second_mic[at], kFrame, second_mic);
        std::copy_n(&call.far_end[at], kFrame, far_end);
        // Four seconds are 64000 samples, or 400 whole frames, so `at` returns to exactly 0. A
        // length that isn't a multiple of 160 would make the last copy read past the end.
        at = (at + kFrame) % call.far_end.size();
        const uint32_t code = up ? AudioVoiceApplyUp(&chain.io, out, &chain.trace, &chain.dynamic, &chain.exported)
                                 : AudioVoiceApplyDown(&chain.io, far_end, out, &chain.trace, &chain.dynamic);
        if (code != kVoiceOk) {
            state.SkipWithError("failed");
            return;
        }
    }
    report_share_of_real_time(state, cpu_seconds() - start, kFrameSeconds);
}

// The phone's records where it has these modules on, else the mildest.
AudioVoiceParams with_modules(uint16_t up, uint16_t down)
{
    AudioVoiceParams params = example_phone::handset(kRate);
    // True if the phone has every wanted module on. With 0110 enabled, a wanted 0100 leaves no
    // bits, while 1000 leaves 1000 and so takes the ready-made parameters.
    const bool tuned = (up & ~params.enables.up) == 0 && (down & ~params.enables.down) == 0;
    if (!tuned) {
        return ready_voice_params(up | kVoiceUpEq, down | kVoiceDnEq);
    }
    const AudioVoiceParams flat = ready_voice_params();
    // Replaces the phone's enables and doesn't add to them, so its other modules are off.
    params.enables = {static_cast<uint16_t>(up | kVoiceUpEq), static_cast<uint16_t>(down | kVoiceDnEq)};
    // The phone's own equaliser would cost something else than the flat one, and the difference
    // would no longer be the module's.
    params.eqUp = flat.eqUp;
    params.eqDn = flat.eqDn;
    return params;
}

template <typename MakeParams>
void add(bool up, const std::string& name, MakeParams make)
{
    // `make` is copied into the callback, which runs after register_all() has returned. The
    // parameters are made there, before the timing.
    benchmark::RegisterBenchmark(((up ? "handset uplink/" : "handset downlink/") + name).c_str(),
                                 [=](benchmark::State& state) { run(state, make(), up); });
}

bool register_all()
{
    const struct {
        const char* name;
        uint16_t up, down;
    } modules[] = {{"pre-gain", kVoiceUpDpga, 0},
                   {"microphone management", kVoiceUpMc, 0},
                   {"echo canceller", kVoiceUpAec, 0},
                   {"two-microphone reducer", kVoiceUpTmnr, 0},
                   {"comfort noise with both", kVoiceUpAec | kVoiceUpTmnr, 0},
                   {"one-microphone reducer", kVoiceUpAnr, kVoiceDnAnr},
                   {"AGC", kVoiceUpAgc, kVoiceDnAgc},
                   {"DRC", kVoiceUpDrc, kVoiceDnDrc},
                   {"multi-band compressor", 0, kVoiceDnDdrc},
                   {"de-esser", 0, kVoiceDnDeesser},
                   {"adaptive volume", 0, kVoiceDnAve},
                   {"limiter", kVoiceUpLimiter, kVoiceDnLimiter}};
    for (const bool up : {true, false}) {
        add(up, "passing through", [] { return ready_voice_params(); });
        add(up, "flat equaliser", [] { return ready_voice_params(kVoiceUpEq, kVoiceDnEq); });
        for (const auto& module : modules) {
            // A 0 in the table means that the module has no entry in this direction.
            if ((up ? module.up : module.down) != 0) {
                add(up, module.name, [=] { return up ? with_modules(module.up, 0) : with_modules(0, module.down); });
            }
        }
        add(up, "example phone", [] { return example_phone::handset(kRate); });
    }
    return true;
}

const bool g_registered = register_all();

}  // namespace
