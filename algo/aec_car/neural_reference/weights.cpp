// STAND-INS, NOT A MODEL: nothing here was trained. Trained weights replace this file.
//
// These make a wire of the network. The signal goes through channel 0, so small that
// the logistic function is the line 1/2 + x/4; channel 1 carries the bare 1/2, which
// the next layer subtracts. The output is the input 100 samples later, within 3 units
// up to ±20,000.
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

constexpr auto kShrink = zeros_but<50>({{9, 0.005f}});
constexpr auto kPass = zeros_but<125>({{20, 1.0f}});
constexpr auto kUndoLogistic = zeros_but<125>({{20, 4.0f}, {21, -4.0f}});
constexpr auto kUndoLogisticAndShrink = zeros_but<5>({{0, 800.0f}, {1, -800.0f}});
constexpr auto kPickInputSamples = zeros_but<151>({{149, 1.0f}});
constexpr auto kInputToOutputUnit = zeros_but<256>({{255, 4.3758003f}});

}  // namespace

extern "C" {

constinit const std::array<float, 50> kernel = kShrink;
constinit const std::array<float, 125> kernel2 = kPass;
constinit const std::array<float, 5> bias = {};
constinit const std::array<float, 125> kernel2_2 = kUndoLogistic;
constinit const std::array<float, 125> kernel2_3 = kPass;
constinit const std::array<float, 5> bias_2 = {};
constinit const std::array<float, 5> kernel3 = kUndoLogisticAndShrink;
constinit const std::array<float, 1> bias2 = {};
constinit const std::array<float, 151> lowpassDecimate3fir = kPickInputSamples;
constinit const std::array<float, 256> kernel5 = kInputToOutputUnit;

constinit const std::array<float, 50> kernel_top = kShrink;
constinit const std::array<float, 125> kernel2_top = kPass;
constinit const std::array<float, 5> bias_top = {};
constinit const std::array<float, 125> kernel2_2_top = kUndoLogistic;
constinit const std::array<float, 125> kernel2_3_top = kPass;
constinit const std::array<float, 5> bias_2_top = {};
constinit const std::array<float, 5> kernel3_top = kUndoLogisticAndShrink;
constinit const std::array<float, 1> bias2_top = {};
constinit const std::array<float, 151> lowpassDecimate3fir_top = kPickInputSamples;
constinit const std::array<float, 256> kernel5_top = kInputToOutputUnit;

}  // extern "C"
