// STAND-INS, NOT A TRAINED MODEL. With these five tables the classifier answers "no scene"
// whatever it hears, and the parameter set's own tuning stays in force. Whoever has trained
// tables replaces this file, and nothing else.
//
// All zeros wouldn't do: the last layer's biases alone choose class 6. So every LSTM unit is
// given a steady positive output, and only the score of "no scene" listens to the units.
#include <algorithm>

#include "algo/chain_fixed/scene/model.h"

using namespace scene_model;

namespace {

constexpr int kCandidateRow = 2;

// Zeros, but for one row of kUnits values.
template <size_t kSize>
constexpr std::array<int16_t, kSize> one_row(int row, int16_t value)
{
    std::array<int16_t, kSize> table{};
    std::fill_n(table.begin() + row * kUnits, kUnits, value);
    return table;
}

}  // namespace

extern "C" {

constinit decltype(sConv2d_3_weights) sConv2d_3_weights = {};
constinit decltype(sLstm_3_weights) sLstm_3_weights = {};
constinit decltype(sLstm_3_recurrent_weights) sLstm_3_recurrent_weights = {};
constinit decltype(sLstm_3_bias) sLstm_3_bias = one_row<kGateRows>(kCandidateRow, 1 << 13);
constinit decltype(sDense_3_weights) sDense_3_weights = one_row<kDnnClasses * kUnits>(kDnnNoScene, 1 << 12);

}  // extern "C"
