// A car canceller with its memory, for tests and benchmarks.
#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "algo/aec_car/car_aec_state.h"
#include "algo/aec_car/car_echo_canceller.h"
#include "algo/aec_car/framing.h"
#include "algo/common/test_signals.h"

inline SreCarAecParams switched(uint8_t switches, bool a_priori_error = true)
{
    SreCarAecParams params{};
    params.switches = switches;
    params.aPrioriError = a_priori_error;
    return params;
}

// Every block is an allocation of its exact size, so that the sanitizer sees a step beyond it.
struct TestCar {
    using Samples = std::vector<int16_t>;
    using Outputs = std::array<Samples, 4>;

    explicit TestCar(int rate_hz = 16000) : rate(rate_hz)
    {
        ZelvoSreCarAECInit(state.get());
        AudioSrecarCommonInit(common.get(), rate);
    }

    void set(const SreCarAecParams& params) const { ZelvoSreCarAECSetParams(state.get(), &params); }

    // In frames of 16 ms. An empty reference is passed as null.
    Outputs run(const signals::Signal& mic0, const signals::Signal& mic1, const signals::Signal& ref0,
                const signals::Signal& ref1)
    {
        const Samples in[] = {signals::to_int16(mic0), signals::to_int16(mic1), signals::to_int16(ref0),
                              signals::to_int16(ref1)};
        const size_t length = static_cast<size_t>(rate) / 1000 * 16;
        Samples frames(4 * length);
        Outputs outputs;
        for (size_t at = 0; at + length <= mic0.size(); at += length) {
            const auto input = [&](int i) { return in[i].empty() ? nullptr : &in[i][at]; };
            (rate == 48000 ? TKV_AEC_Process_16ms_48k : TKV_AEC_Process_16ms)(
                state.get(), common.get(), input(0), input(1), input(2), input(3), scratch.data(), frames.data(), 4);
            for (size_t channel = 0; channel < 4; ++channel) {
                const int16_t* const frame = &frames[channel * length];
                outputs[channel].insert(outputs[channel].end(), frame, frame + length);
            }
        }
        return outputs;
    }

    // Frame number `frame` of 8 ms, with one microphone for both and reference 1 silent.
    void step(const Samples& mic, const Samples& reference, size_t frame)
    {
        const int16_t silence[car_aec::kHop8ms] = {};
        const size_t at = frame * car_aec::kHop8ms;
        TKV_AEC_Process8ms(state.get(), common.get(), &mic[at], &mic[at], &reference[at], silence, scratch.data(),
                           nullptr, 0);
    }

    int rate;
    std::unique_ptr<SreCarAecState> state{new SreCarAecState};
    std::unique_ptr<SreCarAecCommon> common{new SreCarAecCommon};
    std::vector<float> scratch = std::vector<float>(kCarAecScratchBytes / sizeof(float));
};
