// The car's echo canceller as a share of real time on one core.
#include <benchmark/benchmark.h>

#include "algo/aec_car/neural_reference/network_state.h"
#include "algo/aec_car/nonlinear/nonlinear_stage.h"
#include "algo/aec_car/test_car.h"
#include "bench/real_time.h"

namespace {

using namespace signals;

constexpr double kFrameSeconds = 0.016;
constexpr size_t kFrames = 250;  // of the signals, which are played in a loop

// Calls `frame` with 0 to 249 over and over, and divides the processor time of the whole loop by
// frames of 16 ms. Whatever `frame` does is timed, so preparation belongs before this call.
template <typename Frame>
void measure(benchmark::State& state, Frame frame)
{
    size_t count = 0;
    const double start = cpu_seconds();
    for (auto _ : state) {
        frame(count++ % kFrames);
    }
    report_share_of_real_time(state, cpu_seconds() - start, kFrameSeconds);
}

// Two microphones, two references. With `silent`, in a silence so long after speech
// that every average has run out.
void car_echo_canceller(benchmark::State& state, int rate, bool silent)
{
    // 250 frames of 16 ms make 4 s of signal.
    const double seconds = kFrames * kFrameSeconds;
    const Signal left = speech(rate, seconds, 1, -22);
    const Signal right = speech(rate, seconds, 2, -22);
    // The order is two microphones, then the two references. Each microphone hears both
    // references, through paths of its own.
    TestCar::Samples in[] = {to_int16(mix(heard_in({1}, left, rate), heard_in({2}, right, rate))),
                             to_int16(mix(heard_in({3}, left, rate), heard_in({4}, right, rate))), to_int16(left),
                             to_int16(right)};
    TestCar car(rate);
    const size_t length = samples_in(kFrameSeconds, rate);
    TestCar::Samples out(4 * length);
    // Looks up `in` afresh at each call, so it also plays samples that were replaced after the
    // lambda was made.
    const auto frame = [&](size_t number) {
        const size_t at = number * length;
        (rate == 48000 ? TKV_AEC_Process_16ms_48k : TKV_AEC_Process_16ms)(car.state.get(), car.common.get(), &in[0][at],
                                                                          &in[1][at], &in[2][at], &in[3][at],
                                                                          car.scratch.data(), out.data(), 4);
    };
    // Warm-up for the silent case alone: 13 rounds of 250 frames are 52 s, of which the first 4 s
    // are speech and the other 48 s silence. Without `silent` the loop ends at once.
    for (size_t number = 0; silent && number < 13 * kFrames; ++number) {
        if (number == kFrames) {
            // The inputs stay zero from here on, so the timed frames are silent too. The length is
            // kept because frame numbers still run up to 249.
            std::ranges::fill(in, TestCar::Samples(kFrames * length));
        }
        frame(number % kFrames);
    }
    measure(state, frame);
}

void car_neural_reference(benchmark::State& state)
{
    const TestCar::Samples far = to_int16(speech(16000, kFrames * kFrameSeconds, 1, -22));
    const auto network = std::make_unique<AudioAecNNRefState>();
    AudioAecNNRefInit(network.get());
    // The size is given in bytes, the vector counts floats.
    std::vector<float> scratch(kNeuralReferenceScratchBytes / sizeof(float));
    int16_t out[kNeuralReferenceFrame];
    measure(state, [&](size_t number) {
        AudioAecNNRefApply(&far[number * kNeuralReferenceFrame], out, network.get(), scratch.data());
    });
}

void car_nonlinear_stage(benchmark::State& state)
{
    TestCar car;
    // The signal generator serves as a source of spectra: with the spectrum's size as rate and the
    // frame count as seconds, it yields one spectrum for each frame.
    const Signal echo = noise(car_aec::kSpectrumFloats, kFrames, 1, -10);
    const Signal error = noise(car_aec::kSpectrumFloats, kFrames, 2, -30);
    const Signal mic = mix(echo, error);
    float out[car_aec::kSpectrumFloats];
    measure(state, [&](size_t number) {
        const size_t at = number * car_aec::kSpectrumFloats;
        // Every call starts from the frame's own error spectrum, not from what the last call left
        // in `out`. This small copy is timed as well.
        std::copy_n(&error[at], car_aec::kSpectrumFloats, out);
        CarAudioVqeVoiceAecNonlinearProcessing(car.state.get(), &mic[at], &error[at], &error[at], out, &echo[at],
                                               car.common.get());
    });
}

BENCHMARK_CAPTURE(car_echo_canceller, 16k, 16000, false);
BENCHMARK_CAPTURE(car_echo_canceller, 16k_silence, 16000, true);
BENCHMARK_CAPTURE(car_echo_canceller, 48k, 48000, false);
BENCHMARK(car_neural_reference);
BENCHMARK(car_nonlinear_stage);

}  // namespace
