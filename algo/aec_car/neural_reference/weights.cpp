// STAND-INS, NOT A MODEL: nothing here was trained. Trained weights replace this file.
//
// These make a wire of the network. The signal goes through one channel, so small that
// the logistic function is the line 1/2 + x/4; another channel carries the bare 1/2,
// which the next layer subtracts. The output is the input 100 samples later, within 3
// units up to ±20,000. The second set has the two channels the other way round, so that
// nothing comes through if the sets are mixed up, and two more samples of delay.
#include "algo/aec_car/neural_reference/weights.h"

#include <cstddef>
#include <initializer_list>
#include <utility>

namespace {

template <size_t kSize>
constexpr std::array<float, kSize> zeros_but(std::initializer_list<std::pair<size_t, float>> entries)
{
    std::array<float, kSize> table{};
    for (const auto& [index, value] : entries) {
        table[index] = value;
    }
    return table;
}

// The tables of one wire.
struct Wire {
    size_t signal, half;  // channels
    size_t delay;         // in the decimator and in the output filter, each

    constexpr auto shrink() const { return zeros_but<50>({{10 * signal + 9, 0.005f}}); }
    constexpr auto pass() const { return zeros_but<125>({{25 * signal + 20 + signal, 1.0f}}); }
    constexpr auto undo_logistic() const
    {
        return zeros_but<125>({{25 * signal + 20 + signal, 4.0f}, {25 * signal + 20 + half, -4.0f}});
    }
    constexpr auto undo_logistic_and_shrink() const { return zeros_but<5>({{signal, 800.0f}, {half, -800.0f}}); }
    constexpr auto pick_input_samples() const { return zeros_but<151>({{149 - 2 * delay, 1.0f}}); }
    constexpr auto input_to_output_unit() const { return zeros_but<256>({{255 - delay, 4.3758003f}}); }
};
constexpr Wire kWire = {0, 1, 0};
constexpr Wire kSecondWire = {1, 0, 1};

}  // namespace

extern "C" {

constinit const std::array<float, 50> kernel = kWire.shrink();
constinit const std::array<float, 125> kernel2 = kWire.pass();
constinit const std::array<float, 5> bias = {};
constinit const std::array<float, 125> kernel2_2 = kWire.undo_logistic();
constinit const std::array<float, 125> kernel2_3 = kWire.pass();
constinit const std::array<float, 5> bias_2 = {};
constinit const std::array<float, 5> kernel3 = kWire.undo_logistic_and_shrink();
constinit const std::array<float, 1> bias2 = {};
constinit const std::array<float, 151> lowpassDecimate3fir = kWire.pick_input_samples();
constinit const std::array<float, 256> kernel5 = kWire.input_to_output_unit();

constinit const std::array<float, 50> kernel_top = kSecondWire.shrink();
constinit const std::array<float, 125> kernel2_top = kSecondWire.pass();
constinit const std::array<float, 5> bias_top = {};
constinit const std::array<float, 125> kernel2_2_top = kSecondWire.undo_logistic();
constinit const std::array<float, 125> kernel2_3_top = kSecondWire.pass();
constinit const std::array<float, 5> bias_2_top = {};
constinit const std::array<float, 5> kernel3_top = kSecondWire.undo_logistic_and_shrink();
constinit const std::array<float, 1> bias2_top = {};
constinit const std::array<float, 151> lowpassDecimate3fir_top = kSecondWire.pick_input_samples();
constinit const std::array<float, 256> kernel5_top = kSecondWire.input_to_output_unit();

}  // extern "C"
